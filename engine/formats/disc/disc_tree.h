#pragma once

#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "common/files/times.h"
#include "engine/frontend/name_code_page.h"

struct DiscExtent {
    uint64_t at, length;
    bool isStored = true;  // otherwise so many zeros
};

struct DiscEntry {
    uint32_t folder;  // the one above, as addFolder numbered it
    std::string name, link;
    uint64_t size = 0;
    uint32_t firstExtent = 0, extents = 0;
    FileTime writeTime = NoTime;
    uint32_t mode = 0;  // Unix mode with type bits, 0: none stored
    bool isFolder = false, isHidden = false;
    bool isStrange = false;  // its contents are stored in a way that nothing here reads
};

// What a walk through an image's folders finds. Folders are numbered apart from the entries, so that a folder's entry
// may come before or after what it holds.
class DiscTree {
public:
    static constexpr uint32_t Top = 0;
    static constexpr unsigned deepest = 256;

    // `most`: no sound image has more bytes in its folders.
    explicit DiscTree(uint64_t most) : m_left(most) {}

    uint32_t addFolder(uint32_t above, std::string_view name);
    uint32_t folderCount() const { return static_cast<uint32_t>(m_folders.size()); }
    std::string folderPath(uint32_t folder) const;
    std::string path(const DiscEntry& entry) const;

    // Before a folder's contents are walked. Two folders may have the same ones. False, and the tree is damaged: it
    // leads back into itself, or all folders together claim to be larger than anything can be.
    bool enter(uint64_t at, uint64_t length, unsigned depth);

    // Takes over the files whose contents only the other tree knows, as where a sector with their names was lost here.
    // The files that both trees have tell which folders are the same, and else the folders' names.
    void addMissing(const DiscTree& other);

    std::vector<DiscEntry> entries;
    std::vector<DiscExtent> extents;
    std::function<bool()> stopped = [] { return false; };
    NameCoding names;                   // of 8-bit names
    std::vector<std::string> unmarked;  // those of them that are not ASCII
    bool damaged = false;

private:
    struct Folder {
        uint32_t above;
        std::string name;
    };
    std::vector<uint32_t> foldersOf(const DiscTree& other);  // by the other tree's numbers; made when missing
    uint64_t placeOf(const DiscEntry& entry) const { return extents[entry.firstExtent].at; }

    std::vector<Folder> m_folders = {{Top, ""}};
    std::vector<uint64_t> m_entered;  // the folder that is being walked, and those above it
    uint64_t m_left;
};

// A time as discs hold it. The zone is in minutes east of Greenwich. What is no date, or lies before there were such
// discs, is no time.
struct DiscTime {
    int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, zone = 0;
    FileTime time() const;
};

std::string DecodeBigEndian(std::string_view name);  // UTF-16 without its mark
// One part of a path: without what only separates parts; empty for a name that is none.
std::string DiscName(std::string name);
