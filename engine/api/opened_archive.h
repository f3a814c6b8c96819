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

    const std::vector<Item>& items() const { return m_entries; }
    const Item* current() const { return m_at < m_entries.size() ? &m_entries[m_at] : nullptr; }
    // The one that proves a password with the least work, if possible one with contents. Null when none is encrypted.
    const Item* cheapestEncrypted() const;
    // The next entry that matches; -1 at the end. Then current() is that entry.
    int findFirst(const std::string& pattern, ArcItemInfo& info);
    int findNext(ArcItemInfo& info);

private:
    void fill(ArcItemInfo& info);

    int m_type = 0;
    std::string m_path;
    std::vector<Item> m_entries;
    std::vector<ZipPlace> m_places;  // of a ZIP archive, read when the first entry is found
    std::string m_wanted;
    uint32_t m_found = 0;  // since findFirst
    size_t m_at = SIZE_MAX;
    std::u16string m_wideName;  // of the current entry
};
