/*
 * Holds what a walk through a disc image finds, and merges two such trees of the same disc.
 * Folders are numbered by their index and point to the one above, while entries name a folder by
 * number and their contents as a run in the shared extents. A walker calls enter before it reads a
 * folder's contents, and addMissing has foldersOf translate the other tree's folder numbers first.
 * The functions at the end turn times and names as stored into usable ones.
 */
#include "engine/formats/disc/disc_tree.h"

#include <algorithm>
#include <chrono>
#include <map>
#include <unordered_map>
#include <unordered_set>

#include "common/text/coding.h"
#include "common/text/names.h"

// The folder above must have its number already, so a number is higher than that of its parent;
// foldersOf relies on this.
uint32_t DiscTree::addFolder(uint32_t above, std::string_view name) {
    m_folders.push_back({above, std::string(name)});
    return static_cast<uint32_t>(m_folders.size() - 1);
}

std::string DiscTree::path(const DiscEntry& entry) const {
    return entry.folder == Top ? entry.name : folderPath(entry.folder) + "/" + entry.name;
}

std::string DiscTree::folderPath(uint32_t folder) const {
    std::vector<std::string_view> parts;
    for (; folder != Top; folder = m_folders[folder].above) parts.push_back(m_folders[folder].name);
    std::string path;
    for (auto part = parts.rbegin(); part != parts.rend(); ++part) {
        if (!path.empty()) path += '/';
        path += *part;
    }
    return path;
}

bool DiscTree::enter(uint64_t at, uint64_t length, unsigned depth) {
    // Drops what is left of folders walked earlier at this depth or below: entering at depth 1
    // after a walk at depth 2 keeps just the top. So siblings may share contents, and only a
    // folder inside itself is refused.
    m_entered.resize(std::min<size_t>(depth, m_entered.size()));
    if (depth > deepest || length > m_left || std::ranges::find(m_entered, at) != m_entered.end()) {
        damaged = true;
        return false;
    }
    m_entered.push_back(at);
    // This is not given back on leaving, so it bounds the sum over all folders.
    m_left -= length;
    return true;
}

std::vector<uint32_t> DiscTree::foldersOf(const DiscTree& other) {
    std::unordered_map<uint64_t, uint32_t>
        holders;  // by the place of the contents; Top where several folders have them
    for (const DiscEntry& entry : entries) {
        if (!entry.extents) continue;
        const auto [holder, isNew] = holders.emplace(placeOf(entry), entry.folder);
        // Top gives no evidence below, so an ambiguous place matches nothing.
        if (!isNew && holder->second != entry.folder) holder->second = Top;
    }
    std::vector<uint32_t> same(other.m_folders.size(), Top);
    for (const DiscEntry& entry : other.entries) {
        const auto holder = entry.extents ? holders.find(other.placeOf(entry)) : holders.end();
        uint32_t theirs = entry.folder, own = holder == holders.end() ? Top : holder->second;
        // Climbs both trees in step: a file in their A/B and our X/Y pairs B with Y, then A with
        // X. The first match of a folder stays.
        for (; theirs != Top && own != Top && same[theirs] == Top; own = m_folders[own].above) {
            same[theirs] = own;
            theirs = other.m_folders[theirs].above;
        }
    }
    std::map<std::pair<uint32_t, std::string>, uint32_t> named;
    for (uint32_t folder = Top + 1; folder < folderCount(); ++folder)
        named.emplace(std::pair(m_folders[folder].above, FoldCase(m_folders[folder].name)), folder);
    for (uint32_t folder = Top + 1; folder < same.size(); ++folder) {  // a folder comes behind the one above
        if (same[folder] != Top) continue;
        const uint32_t above = same[other.m_folders[folder].above];
        const std::string& name = other.m_folders[folder].name;
        // folderCount() is the number that addFolder will return, so the map is right for later
        // folders too.
        const auto [place, isNew] = named.emplace(std::pair(above, FoldCase(name)), folderCount());
        same[folder] = isNew ? addFolder(above, name) : place->second;
    }
    return same;
}

void DiscTree::addMissing(const DiscTree& other) {
    std::unordered_set<uint64_t> known;
    for (const DiscEntry& entry : entries) {
        if (entry.extents) known.insert(placeOf(entry));
    }
    const std::vector<uint32_t> folders = foldersOf(other);
    std::vector<DiscEntry> missing;
    for (const DiscEntry& entry : other.entries) {
        if (!entry.extents || known.contains(other.placeOf(entry))) continue;
        const auto first = other.extents.begin() + entry.firstExtent;
        missing.push_back(entry);
        missing.back().folder = folders[entry.folder];
        // Taken before the extents are appended, as the other tree's index means nothing here.
        missing.back().firstExtent = static_cast<uint32_t>(extents.size());
        extents.insert(extents.end(), first, first + entry.extents);
    }
    entries.insert(entries.begin(), missing.begin(), missing.end());  // of two with one name the last one comes out
}

FileTime DiscTime::time() const {
    using namespace std::chrono;
    constexpr int64_t earliest = 82'080'000;  // seconds since 1970
    const year_month_day date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                              std::chrono::day(static_cast<unsigned>(day))};
    if (year <= 0 || !date.ok() || hour > 23 || minute > 59 || second > 60) return NoTime;
    // Local time minus the zone is UTC: 12:00 at zone 120 becomes 10:00. Second 60 rolls into the
    // next minute.
    const seconds moment = sys_days(date).time_since_epoch() + hours(hour) + minutes(minute - zone) + seconds(second);
    return moment.count() < earliest ? NoTime : FromUnixTime(moment.count());
}

std::string DecodeBigEndian(std::string_view name) {
    std::u16string text;
    for (size_t at = 0; at + 1 < name.size(); at += 2) {
        // Without the casts to uint8_t, a byte from 0x80 up could be sign-extended and spoil the
        // upper half. An odd last byte is ignored.
        text += static_cast<char16_t>(static_cast<uint8_t>(name[at]) << 8 | static_cast<uint8_t>(name[at + 1]));
    }
    if (text.starts_with(u'\xFEFF') || text.starts_with(u'\xFFFE')) text.erase(0, 1);
    return Utf16ToUtf8(text);
}

std::string DiscName(std::string name) {
    name.resize(std::min(name.find('\0'), name.size()));
    // A slash inside a name would read as another folder level in path().
    std::replace(name.begin(), name.end(), '/', '_');
    return name;
}
