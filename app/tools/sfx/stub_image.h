#pragma once

#include <array>
#include <filesystem>
#include <optional>
#include <string>
#include <system_error>
#include <vector>

#include "app/tools/sfx/sfx_options.h"

// The program that will stand in front of the archive, in memory. The resources of a Windows program are changed in
// place, so its length stays and every new value must fit the room of the old one.
class StubImage {
public:
    // A Windows program loses its signature and its checksum, which would be wrong once something is appended.
    static std::optional<StubImage> load(const std::filesystem::path& file, std::error_code& reason);
    explicit StubImage(std::string bytes) : m_bytes(std::move(bytes)) {}

    const std::string& bytes() const { return m_bytes; }

    // How many characters each of the version texts can have; 0 where the stub has no such text.
    std::array<size_t, VersionFields.size()> versionRooms() const;
    void PatchVersionResource(const VersionTexts& texts);  // the file version gives the numeric one too
    // Image and directory as the icon picker gives them. False unless they are exactly as long as the stub's.
    bool PatchIconImage(std::string_view icon, size_t slotSize);
    bool PatchManifest(bool administrator);  // false: the stub has no level that could be changed

private:
    struct Room {
        size_t at = 0, units = 0;  // with the terminator
    };
    size_t findEven(std::string_view pattern) const;
    std::string_view versionBlock() const;
    std::vector<Room> roomsOf(const char* key) const;  // one for each language

    std::string m_bytes;
};
