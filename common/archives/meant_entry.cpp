/*
 * Makes names that remember an entry's place, size, time, checksum and archive state, and later
 * finds that entry among those that have its path. While the archive's stamp is unchanged the
 * place alone decides; after a change HoldsWhatWasNamed compares contents instead. If several
 * candidates remain, the listed time narrows them, and then they must be interchangeable.
 */
#include "common/archives/meant_entry.h"

#include <algorithm>

ArcName NameOfEntry(std::string path, const ArcEntry& entry, const FileStamp& listed) {
    const bool isFolder = entry.kind & EntryFolder;
    return {.path = std::move(path),
            .kind = isFolder ? ArcName::Tree : ArcName::Entry,
            .index = entry.archiveIndex,
            .listed = listed,
            .size = entry.size,
            .writeTime = entry.writeTime,
            .crc = entry.crc};
}

bool IsListedFolder(const ArcName& name) {
    return name.kind == ArcName::Tree && name.index != ArcName().index;
}

bool HoldsWhatWasNamed(const ArcName& name, const ArcEntry& entry) {
    constexpr uint64_t mostRounding = 2'000'000'000;  // a DOS time has steps of two seconds
    if (entry.kind & EntryFolder) return name.size < 0;
    if (name.size != entry.size) return false;
    // A checksum of 0 counts as unknown on either side, and the times below decide then.
    if (name.crc && entry.crc) return name.crc == entry.crc;
    const auto [earlier, later] = std::minmax(name.writeTime, entry.writeTime);
    // Subtracting as unsigned keeps times that lie far apart from overflowing a signed difference.
    return name.writeTime == NoTime || entry.writeTime == NoTime ||
           static_cast<uint64_t>(later) - static_cast<uint64_t>(earlier) <= mostRounding;
}

std::optional<size_t> FindNamedEntry(const ArcName& name, const FileStamp& now,
                                     const std::vector<ArcEntry>& namesakes) {
    if (name.index >= MadeUpEntry) return namesakes.empty() ? std::nullopt : std::optional<size_t>(0);
    const bool isOldPlace = name.listed != now;
    std::vector<size_t> same;
    for (size_t at = 0; at < namesakes.size(); ++at) {
        const bool hasPlace = namesakes[at].archiveIndex == name.index;
        if (isOldPlace ? HoldsWhatWasNamed(name, namesakes[at]) : hasPlace) same.push_back(at);
    }
    const auto hasOtherTime = [&](size_t at) { return namesakes[at].writeTime != name.writeTime; };
    // Time only narrows the choice: if no candidate has the listed one, all stay, so an entry
    // whose time alone was changed is still found.
    if (!std::ranges::all_of(same, hasOtherTime)) std::erase_if(same, hasOtherTime);
    if (same.empty()) return std::nullopt;
    // Entries with the same contents may stand for each other, and so may folders.
    const bool areCopies =
        name.size <= 0 ||
        (name.crc && std::ranges::all_of(same, [&](size_t at) { return namesakes[at].crc == name.crc; }));
    if (same.size() > 1 && !areCopies) return std::nullopt;
    // Among copies the one at the listed index wins; if none is there, the first in archive order.
    const auto itsPlace = std::ranges::find(same, name.index, [&](size_t at) { return namesakes[at].archiveIndex; });
    return itsPlace == same.end() ? same.front() : *itsPlace;
}
