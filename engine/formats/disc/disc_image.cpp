#include "engine/formats/disc/disc_image.h"

#include <sys/stat.h>

#include <algorithm>
#include <functional>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/path_words.h"
#include "engine/formats/disc/iso9660.h"
#include "engine/formats/disc/udf.h"

namespace {

uint64_t largestSize(const DiscTree& tree) {
    uint64_t size = 0;
    for (const DiscEntry& entry : tree.entries) size = std::max(size, entry.size);
    return size;
}

// Files are known by the place of their contents, since their names may differ.
bool hasFilesOf(const DiscTree& tree, const DiscTree& other) {
    std::unordered_set<uint64_t> known;
    for (const DiscEntry& entry : tree.entries) {
        if (entry.extents) known.insert(tree.extents[entry.firstExtent].at);
    }
    return std::ranges::all_of(other.entries, [&](const DiscEntry& entry) {
        return !entry.extents || known.contains(other.extents[entry.firstExtent].at);
    });
}

// Joliet cuts names to 64 letters, some writers to 103, and replaces some letters, as all beyond U+FFFF; where an image
// has such names, its UDF ones are often made from them.
bool hasNamesBeyond(const DiscTree& other, const DiscTree& unixTree) {
    constexpr size_t longest = 64;
    const auto isReplaced = [](char16_t letter) {
        return std::u16string_view(u"*:;?\\").find(letter) != std::u16string_view::npos || (letter & 0xF800) == 0xD800;
    };
    std::unordered_set<std::string_view> known;
    return std::ranges::any_of(unixTree.entries, [&](const DiscEntry& entry) {
        const std::u16string wide = Utf8ToUtf16(entry.name);
        const bool isDoubtful = entry.mode && (wide.size() > longest || std::ranges::any_of(wide, isReplaced));
        if (!isDoubtful) return false;
        if (known.empty()) {
            for (const DiscEntry& each : other.entries) known.insert(each.name);
        }
        return !known.contains(entry.name);
    });
}

// A writer that ran without the locale of its names took each byte of them for a letter of Joliet, or put "_" there.
bool hasNamesMadeOfBytes(const DiscTree& other, const DiscTree& unixTree) {
    const auto withoutBytes = [](auto letters) {
        for (auto& letter : letters) {
            if (letter < 0 || letter > 0x7F) letter = '_';
        }
        return std::string(letters.begin(), letters.end());
    };
    std::unordered_set<std::string> known;
    for (const DiscEntry& entry : other.entries) {
        const std::u16string wide = Utf8ToUtf16(entry.name);
        if (std::ranges::all_of(wide, [](char16_t letter) { return letter <= 0xFF; })) known.insert(withoutBytes(wide));
    }
    return std::ranges::any_of(unixTree.entries, [&](const DiscEntry& entry) {
        const bool isSure = !IsAscii(entry.name) && IsValidUtf8(entry.name);  // of Latin letters Joliet knows better
        return entry.mode && isSure && known.contains(withoutBytes(entry.name));
    });
}

// Holds the folders that lie too deep for ISO 9660; they are shown where they belong.
bool isForMovedFolders(const DiscEntry& entry) {
    const std::string_view name = entry.name;
    return entry.folder == DiscTree::Top && EqualNoCase(name.substr(name.starts_with('.')), "rr_moved");
}

// Some writers leave out of Joliet's folders whatever has a path of more than about 120 letters. The place of its
// contents tells a file whatever its name is; its names, when it has several, and folders and empty files can only be
// counted.
bool hasFilesBeyond(const DiscTree& other, const DiscTree& unixTree) {
    std::unordered_map<uint64_t, size_t> known;
    size_t folders = 0, empty = 0;
    for (const DiscEntry& entry : other.entries) {
        if (entry.extents)
            ++known[other.extents[entry.firstExtent].at];
        else
            ++(entry.isFolder ? folders : empty);
    }
    return std::ranges::any_of(unixTree.entries, [&](const DiscEntry& entry) {
        if (S_ISDIR(entry.mode)) return !isForMovedFolders(entry) && folders-- == 0;
        if (!S_ISREG(entry.mode)) return false;
        return (entry.extents ? known[unixTree.extents[entry.firstExtent].at] : empty)-- == 0;
    });
}

// Some writers that join the files of earlier sessions leave such folders there in Joliet, and an empty file where they
// belong.
bool hasMovedFolders(const DiscTree& other, const DiscTree& unixTree) {
    const auto moved = std::ranges::find_if(other.entries, isForMovedFolders);
    const auto isMoved = [&](const DiscEntry& entry) {
        return entry.isFolder && other.folderPath(entry.folder) == moved->name;
    };
    return moved != other.entries.end() && std::ranges::any_of(other.entries, isMoved) &&
           std::ranges::any_of(unixTree.entries, [](const DiscEntry& entry) { return entry.mode != 0; });
}

// Where Rock Ridge has a name or a file that the other tree lacks, only its own tree is right. But in the older tree
// files from 4 GiB on may be cut.
bool isRightAlone(const DiscTree& unixTree, const DiscTree& other) {
    return !unixTree.damaged && largestSize(unixTree) >= largestSize(other) &&
           (hasNamesBeyond(other, unixTree) || hasNamesMadeOfBytes(other, unixTree) ||
            hasFilesBeyond(other, unixTree) || hasMovedFolders(other, unixTree));
}

// Whether links and files that only stand there may be lost with a damaged folder of ISO 9660. Beside UDF there may be
// no more than its first sectors.
bool mayTellMore(const DiscTree& primary, bool besideUdf) {
    return (primary.entries.empty() && !besideUdf) ||
           std::ranges::any_of(primary.entries, [](const DiscEntry& entry) { return entry.mode != 0; });
}

}  // namespace

bool DiscImage::read(const std::function<bool()>& stopped, const NameCoding& coding) {
    bool isKnown = readSession(stopped, coding);
    // Programs that leave out what they cannot read leave out the gap in front of a later session, too.
    if (m_tree.damaged && m_tree.entries.empty() && m_file.goToFirstSession()) {
        m_lacksSession = true;
        isKnown = readSession(stopped, coding);
    }
    m_tree.damaged |= m_lacksSession;
    return isKnown;
}

bool DiscImage::readSession(const std::function<bool()>& stopped, const NameCoding& coding) {
    constexpr uint64_t mostInFolders = uint64_t{1} << 30;
    const auto emptyTree = [&] {
        DiscTree empty(std::min(m_file.size(), mostInFolders));
        empty.stopped = stopped;
        empty.names = coding;
        return empty;
    };
    const IsoVolumes volumes = FindIsoVolumes(m_file);
    m_isShort = m_file.size() / SectorSize < volumes.sectors;
    const uint64_t volume = volumes.sectors * SectorSize;
    m_surplus = volume > 0 && m_file.size() > volume ? m_file.size() - volume : 0;
    m_tree = emptyTree();
    m_names = "";
    // The next kind of names serves when the top folder of a better one is damaged.
    const auto isMissing = [&] { return !*m_names || (m_tree.entries.empty() && m_tree.damaged); };
    const auto begin = [&](const char* names) -> DiscTree& {
        const bool isDamaged = m_tree.damaged;
        m_tree = emptyTree();
        m_tree.damaged = isDamaged;
        m_names = names;
        return m_tree;
    };
    DiscTree primary = emptyTree();
    if (volumes.primary) ReadIsoFolders(m_file, *volumes.primary, false, primary);
    bool hasUdf = IsUdf(m_file);
    if (hasUdf) {
        const bool isKnown = ReadUdfFolders(m_file, begin("Udf")) || m_tree.damaged;
        // Some writers join a later session's files with the older ones only in the folders of ISO 9660. In UDF these
        // are missing, or empty.
        if (m_file.session() > 0 && (primary.damaged || !hasFilesOf(m_tree, primary))) {
            m_tree = emptyTree();
            m_names = "";
            hasUdf = false;
        } else if (!isKnown) {
            // The 7-Zip engine reads some kinds of UDF that are unknown here. Where the top folder of ISO 9660 is
            // lost, too, it would show an empty disc.
            if (!primary.damaged || !primary.entries.empty()) return false;
            m_tree.damaged = true;
        }
    }
    if (isMissing() && volumes.joliet) ReadIsoFolders(m_file, *volumes.joliet, true, begin("Joliet"));
    if (!volumes.primary) {  // what only Rock Ridge tells is lost with it
        m_tree.damaged |= volumes.lacksSome && volumes.joliet;
        return !isMissing();
    }
    m_unmarked = primary.unmarked;
    const bool isRight = isRightAlone(primary, m_tree);
    if (isRight || isMissing()) {
        primary.damaged |= !isRight && m_tree.damaged;
        // Short names may be all that is left where a descriptor was lost; Rock Ridge's are whole without others.
        const auto isOfUnix = [](const DiscEntry& entry) { return entry.mode != 0; };
        primary.damaged |= volumes.lacksSome && std::ranges::none_of(primary.entries, isOfUnix);
        m_tree = std::move(primary);
        m_names = "Iso";
    } else {
        if (m_tree.damaged) {  // the files of a folder that was lost may stand in those of the other names
            if (hasUdf && volumes.joliet) {
                DiscTree joliet = emptyTree();
                ReadIsoFolders(m_file, *volumes.joliet, true, joliet);
                m_tree.addMissing(joliet);
            }
            m_tree.addMissing(primary);
        }
        m_tree.damaged |= primary.damaged && mayTellMore(primary, hasUdf);
        joinUnixFacts(primary);
    }
    return true;
}

// Images for Unix describe their files a second time, with modes and with links, which the other names turn into empty
// files or leave out.
void DiscImage::joinUnixFacts(const DiscTree& unixTree) {
    std::unordered_map<uint64_t, const DiscEntry*> files;  // by the place of the contents
    std::map<std::string, const DiscEntry*> links;
    for (const DiscEntry& entry : unixTree.entries) {
        if (!entry.link.empty())
            links.emplace(unixTree.path(entry), &entry);
        else if ((entry.mode || entry.isStrange) && entry.extents)
            files.emplace(unixTree.extents[entry.firstExtent].at, &entry);
    }
    for (DiscEntry& entry : m_tree.entries) {
        if (entry.isFolder) continue;
        if (entry.extents) {
            const auto same = files.find(m_tree.extents[entry.firstExtent].at);
            if (same == files.end()) continue;
            entry.mode = same->second->mode;
            entry.isStrange |= same->second->isStrange;  // only Rock Ridge tells that the contents are packed
        } else if (!links.empty()) {
            const auto link = links.find(m_tree.path(entry));
            if (link == links.end()) continue;
            entry.link = link->second->link;
            entry.mode = link->second->mode;
            links.erase(link);
        }
    }
    if (links.empty()) return;
    std::unordered_map<std::string, uint32_t> folders;
    for (uint32_t folder = 0; folder < m_tree.folderCount(); ++folder)
        folders.emplace(m_tree.folderPath(folder), folder);
    for (const auto& [path, link] : links) {
        const auto folder = folders.find(FolderOf(path));
        if (folder == folders.end()) continue;
        DiscEntry entry = *link;
        entry.folder = folder->second;
        entry.firstExtent = entry.extents = 0;
        m_tree.entries.push_back(std::move(entry));
    }
}

bool DiscImage::isSound(const DiscEntry& entry) const {
    const auto first = m_tree.extents.begin() + entry.firstExtent;
    return std::all_of(first, first + entry.extents, [&](const DiscExtent& extent) {
        return !extent.isStored || m_file.holds(extent.at, extent.length);
    });
}

bool DiscImage::hasText(uint64_t at, uint64_t length) const {
    std::string bytes;
    return m_file.read(at, length, bytes) && bytes.find_first_not_of('\0') != bytes.npos;
}

// Where the last files end that end within a sector, the last one first. They have moved wherever the gap is.
std::vector<uint64_t> DiscImage::lastEnds() const {
    constexpr size_t enough = 64;
    std::vector<uint64_t> ends;
    for (const DiscExtent& extent : m_tree.extents) {
        const uint64_t end = extent.at + extent.length;
        if (extent.isStored && extent.at % SectorSize == 0 && end % SectorSize != 0) ends.push_back(end);
    }
    const size_t count = std::min(enough, ends.size());
    std::partial_sort(ends.begin(), ends.begin() + static_cast<ptrdiff_t>(count), ends.end(), std::greater());
    ends.resize(count);
    return ends;
}

// Zeros fill up the last sector of a file. Where the files have moved, something of the next one stands there.
bool DiscImage::lacksBytes() const {
    if (!m_isShort) return false;
    if (m_file.size() % SectorSize != 0) return true;
    return std::ranges::any_of(lastEnds(), [&](uint64_t end) { return hasText(end, SectorSize - end % SectorSize); });
}

// Sound images may go on behind their volume, and some discs have other filling than zeros behind some files. So the
// files have moved only when the last ones end just as far behind their places as the image is too long.
bool DiscImage::hasAddedBytes() const {
    if (m_surplus == 0) return false;
    for (const uint64_t end : lastEnds()) {
        const uint64_t used = end % SectorSize, filling = SectorSize - used;
        const bool mayEndThere = hasText(end + m_surplus - used, used) && !hasText(end + m_surplus, filling);
        if (!mayEndThere) return false;
        if (hasText(end, filling)) return true;
    }
    return false;
}
