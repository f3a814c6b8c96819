#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "common/base/descriptor.h"

// The bytes of an archive. One that was split reads as if its volumes were one file.
class ZipVolumes {
public:
    // Gets the name of a volume that is missing and gives the path of one, or nothing.
    using Ask = std::function<std::optional<std::string>(const std::string& wanted)>;

    bool open(const std::string& path, std::error_code& reason);  // of a split archive the last volume, "name.zip"
    void close();                                                 // nothing can be read any more
    // Behind "name.001", the first piece of an archive that was cut without regard to its contents: "name.002" and so
    // on.
    void openPieces();
    // Opens the volumes in front of it, "name.z01" and so on. False: one is missing. Whoever can ask for it goes on
    // with what the others hold, and reading from a missing one fails.
    bool openOthers(uint32_t count, const Ask& ask);
    // Of a split archive that has lost its last volume or the end of it: those that lie beside it, since nobody knows
    // their number. The archive is "name.zip", or "name.z01" without that.
    void openFound();
    const std::string& missingVolume() const { return m_missingVolume; }  // the first one

    size_t count() const { return m_files.size(); }
    // The one behind the last piece or volume that is there; empty when the archive is no such set.
    const std::string& nextPiece() const { return m_missingPiece; }
    int file() const { return m_files.back().get(); }
    uint64_t size() const { return m_ends.back(); }
    // Where a volume begins; 0 until the others are open.
    uint64_t startOf(uint32_t volume) const { return volume && volume < m_ends.size() ? m_ends[volume - 1] : 0; }
    bool readAt(uint64_t at, char* buffer, size_t length) const;
    size_t readUpTo(uint64_t at, char* buffer, size_t length) const;  // fewer bytes where the rest cannot be read

private:
    std::string m_path, m_missingPiece, m_missingVolume;
    std::vector<Descriptor> m_files;
    std::vector<uint64_t> m_ends;
};
