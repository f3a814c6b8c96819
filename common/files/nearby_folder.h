#pragma once

#include <filesystem>
#include <functional>
#include <optional>
#include <system_error>

#include "common/base/descriptor.h"
#include "common/files/unfinished.h"

// A private hidden folder beside a target, in which its successor is made: a rename puts it in place. It goes with this
// object, and one that a killed run left when the next is made for that target. As with SafeFile, a second one for a
// target is refused while the first lives.
class NearbyFolder {
public:
    NearbyFolder(const std::filesystem::path& target, std::error_code& reason);
    ~NearbyFolder();
    NearbyFolder(const NearbyFolder&) = delete;
    NearbyFolder& operator=(const NearbyFolder&) = delete;

    const std::filesystem::path path;

private:
    bool take();
    const UnfinishedNote m_note;
    Descriptor m_lock;
};

// For a new file whose name is looked for: takes the name together with the folder. False: something has it, or another
// run is making it. With a reason there is no folder for any name.
bool ClaimFreeName(const std::filesystem::path& target, const std::function<bool()>& isThere,
                   std::optional<NearbyFolder>& folder, std::error_code& reason);
