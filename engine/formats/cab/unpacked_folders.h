#pragma once

#include <optional>
#include <string>

#include "common/base/descriptor.h"
#include "common/files/nearby_folder.h"
#include "engine/formats/cab/unpack.h"
#include "engine/frontend/run.h"

// The data of folders that are to be packed again, in a private file that goes away with this.
class UnpackedFolders {
public:
    struct Data {
        uint64_t at = 0;  // in the file
        CabSoundData sound;
    };
    explicit UnpackedFolders(EngineRun& run) : m_run(run) {}
    ~UnpackedFolders();
    UnpackedFolders(const UnpackedFolders&) = delete;
    UnpackedFolders& operator=(const UnpackedFolders&) = delete;

    Data add(const Cabinet& cabinet, uint32_t folder, uint64_t length);  // a full disk ends the run
    const std::string& path() const { return m_name; }

private:
    bool open();

    EngineRun& m_run;
    std::optional<NearbyFolder> m_chosen;  // in the work folder that the command names
    std::string m_name;
    Descriptor m_file;
    uint64_t m_size = 0;
};
