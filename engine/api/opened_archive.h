#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "common/archives/command.h"
#include "engine/api/zelbor.h"
#include "engine/api/zip_places.h"

// The archive types behind the numbers that other hosts pass: what they call 7z or tar is whatever the file turns out
// to be. `kind` is the member of the tar family.
ArchiveTypeCode actualType(const std::string& archive, int type, TarArchiveKind& kind);

// One archive's entries, kept for hosts that walk them one by one.
class OpenedArchive {
public:
    OpenedArchive() = default;
    ~OpenedArchive();
    OpenedArchive(const OpenedArchive&) = delete;
    OpenedArchive& operator=(const OpenedArchive&) = delete;

    struct Item {
        ArcEntry facts;
        std::string path, method, linkTarget;
    };

    // ArcDone also when the directory is damaged and only its beginning could be read.
    int read(const std::string& archive, int type, const ZelborHost* host, const std::string& password);

    const std::vector<Item>& items() const { return entries; }
    const Item* current() const { return at < entries.size() ? &entries[at] : nullptr; }
    // The one that proves a password with the least work, if possible one with contents. Null when none is encrypted.
    const Item* cheapestEncrypted() const;
    // The next entry that matches; -1 at the end. Then current() is that entry.
    int findFirst(const std::string& pattern, ArcItemInfo& info);
    int findNext(ArcItemInfo& info);

private:
    void fill(ArcItemInfo& info);

    int type = 0;
    std::string path;
    std::vector<Item> entries;
    std::vector<ZipPlace> places;  // of a ZIP archive, read when the first entry is found
    std::string wanted;
    uint32_t found = 0;  // since findFirst
    size_t at = SIZE_MAX;
    std::u16string wideName;  // of the current entry
};
