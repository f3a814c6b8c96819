#pragma once

#include <cstdint>
#include <memory>
#include <mutex>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "common/archives/command.h"
#include "common/archives/entry.h"
#include "common/archives/kinds.h"
#include "common/text/spellings.h"

struct ListTotals {
    uint64_t size, packedSize;
    uint32_t files, folders;
    ArchiveTypeCode type;
};

// The table of one archive: entries in archive order, found by their exact path, with made-up folders where the archive
// has none of its own. Built to hold a million entries in little more than 100 MB.
class ArcEntryMap {
public:
    static constexpr uint32_t None = UINT32_MAX, MadeUp = MadeUpEntry;

    ArcEntryMap();

    uint32_t size() const { return m_count; }
    const ArcEntry& operator[](uint32_t entry) const { return m_blocks[entry / BlockEntries][entry % BlockEntries]; }
    // The first entry with exactly this path, else with the same letters: see Spellings.
    uint32_t find(std::string_view path) const;
    uint32_t findNext(uint32_t entry) const;           // the next one with the same path
    uint32_t findFolder(std::string_view path) const;  // also beside a file of that path
    // The entry that was named, perhaps from an earlier listing. None: it has gone, or others have taken its place.
    uint32_t findNamed(const ArcName& name) const;
    ArcName nameOf(uint32_t entry) const;    // for commands; a folder with all that is below it
    std::string path(uint32_t entry) const;  // "docs/readme.txt", folders without '/'
    std::string_view name(uint32_t entry) const;
    std::string_view linkTarget(uint32_t entry) const;
    std::string_view method(uint32_t entry) const { return m_methods[(*this)[entry].method]; }
    bool isFolder(uint32_t entry) const { return (*this)[entry].kind & EntryFolder; }
    std::span<const uint32_t> children(uint32_t folder) const;  // None: the top level
    ListTotals totals(uint32_t folder) const;                   // everything below it

    // Gives the new entry, or the folder of that path that takes the facts over. None when the path has no parts ("./")
    // or the table is full. Parent, name, link and method of the facts are filled in here.
    uint32_t add(std::string_view path, const ArcEntry& facts, std::string_view method = {},
                 std::string_view linkTarget = {});
    void finish();                           // children, totals; after the last add
    void takeMarks(const ArcEntryMap& old);  // of the same entries, after finish

    FileStamp stamp = {};        // the state of the archive that this shows
    std::vector<uint8_t> marks;  // the views' own byte per entry

private:
    static constexpr uint32_t BlockEntries = 1 << 14, BlockBytes = 1 << 20;
    struct Folder {
        uint32_t firstChild = 0, childCount = 0, files = 0, folders = 0;
        uint64_t size = 0, packedSize = 0;
    };

    ArcEntry& at(uint32_t entry) { return m_blocks[entry / BlockEntries][entry % BlockEntries]; }
    size_t slotOf(uint32_t parent, std::string_view name) const;
    uint32_t child(uint32_t parent, std::string_view name) const;
    uint32_t findExactly(std::string_view path) const;
    const Spellings& spellings() const;
    uint32_t childFolder(uint32_t parent, std::string_view name) const;
    uint32_t folderFor(std::string_view path);  // made up when missing
    uint32_t append(uint32_t parent, std::string_view name, const ArcEntry& facts);
    void findTwins(const ArcEntryMap& old, uint32_t first, std::vector<uint32_t>& here) const;
    bool store(std::string_view text, uint32_t& place);
    void growIndex();
    uint16_t methodNumber(std::string_view text);
    const Folder& record(uint32_t folder) const;

    uint32_t m_count = 0;
    std::vector<std::unique_ptr<ArcEntry[]>> m_blocks;
    std::vector<std::unique_ptr<char[]>> m_texts;  // a text never spans two blocks
    uint32_t m_textUsed = BlockBytes;              // of the last block
    std::vector<uint32_t> m_index;                 // hash over parent and name; the first entry of each path
    uint32_t m_indexed = 0;
    std::unordered_map<uint32_t, uint32_t> m_nextSame, m_lastSame;  // entries that share a path
    std::vector<std::string> m_methods;
    std::unordered_map<std::string, uint16_t> m_methodNumbers;
    std::string m_lastFolderPath;  // neighbours mostly lie in one folder
    uint32_t m_lastFolder = None;

    std::vector<uint32_t> m_childList, m_folderNumber;  // made by finish
    std::vector<Folder> m_folders;                      // the first one is the top level
    struct LetterIndex {
        std::once_flag isMade;
        Spellings paths;
    };
    std::unique_ptr<LetterIndex> m_letters;  // made for the first path that is not there by its bytes
};
