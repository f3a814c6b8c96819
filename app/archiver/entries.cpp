#include "app/archiver/entries.h"

#include <xxhash.h>

#include <algorithm>
#include <cstring>

#include "common/archives/meant_entry.h"
#include "common/text/coding.h"
#include "common/text/names.h"

namespace {
// The parts of a path one after another; empty parts and "." don't count.
std::string_view takePart(std::string_view& path) {
    while (!path.empty()) {
        const size_t end = path.find('/');
        const std::string_view part = path.substr(0, end);
        path.remove_prefix(end == std::string_view::npos ? path.size() : end + 1);
        if (!part.empty() && part != ".") return part;
    }
    return {};
}

// Cuts the last part off a path: "a/b/c/" leaves "a/b/" and gives "c".
std::string_view takeLastPart(std::string_view& path) {
    while (!path.empty()) {
        const size_t slash = path.rfind('/');
        const size_t start = slash == std::string_view::npos ? 0 : slash + 1;
        const std::string_view part = path.substr(start);
        if (!part.empty() && part != ".") {
            path = path.substr(0, start);
            return part;
        }
        path = path.substr(0, start ? start - 1 : 0);
    }
    return {};
}

uint64_t addSize(uint64_t sum, int64_t size) {
    const uint64_t more = size > 0 ? static_cast<uint64_t>(size) : 0;
    return sum + more < sum ? UINT64_MAX : sum + more;  // sizes that lie must not wrap around
}

uint64_t addSums(uint64_t a, uint64_t b) {
    return a + b < a ? UINT64_MAX : a + b;
}

constexpr ArcEntry MadeUpFolder = {.size = -1,
                                   .packedSize = -1,
                                   .writeTime = NoTime,
                                   .createTime = NoTime,
                                   .parent = 0,
                                   .nameAt = 0,
                                   .linkAt = 0,
                                   .archiveIndex = ArcEntryMap::MadeUp,
                                   .crc = 0,
                                   .mode = 0,
                                   .nameLength = 0,
                                   .method = 0,
                                   .kind = EntryFolder,
                                   .attributes = 0,
                                   .encryption = EncryptState::None,
                                   .timeKind = 0,
                                   .osType = 0,
                                   .madeBy = 0,
                                   .neededBy = 0,
                                   .nameCode = 0,
                                   .spare = 0};
}  // namespace

ArcEntryMap::ArcEntryMap()
    : index(64, None), methods(1), methodNumbers{{"", 0}}, letters(std::make_unique<LetterIndex>()) {}

// Where an entry with this parent and name stands in the index, or the free place where it belongs.
size_t ArcEntryMap::slotOf(uint32_t parent, std::string_view name) const {
    const size_t mask = index.size() - 1;
    size_t slot = XXH3_64bits_withSeed(name.data(), name.size(), parent) & mask;
    while (index[slot] != None) {
        const ArcEntry& there = (*this)[index[slot]];
        if (there.parent == parent && there.nameLength == name.size() && this->name(index[slot]) == name) break;
        slot = (slot + 1) & mask;
    }
    return slot;
}

uint32_t ArcEntryMap::child(uint32_t parent, std::string_view name) const {
    return index[slotOf(parent, name)];
}

// An archive can hold a file "a" beside files below "a/", so the folder may be the second of that name.
uint32_t ArcEntryMap::childFolder(uint32_t parent, std::string_view name) const {
    uint32_t entry = child(parent, name);
    while (entry != None && !isFolder(entry)) entry = findNext(entry);
    return entry;
}

uint32_t ArcEntryMap::findExactly(std::string_view path) const {
    const std::string_view last = takeLastPart(path);
    if (last.empty()) return None;
    uint32_t parent = None;
    for (std::string_view part = takePart(path); !part.empty(); part = takePart(path)) {
        parent = childFolder(parent, part);
        if (parent == None) return None;
    }
    return child(parent, last);
}

const Spellings& ArcEntryMap::spellings() const {
    std::call_once(letters->isMade, [this] {
        for (uint32_t entry = 0; entry < count; ++entry) {
            if (!IsComposed(name(entry))) letters->paths.add(path(entry));
        }
    });
    return letters->paths;
}

uint32_t ArcEntryMap::find(std::string_view path) const {
    const uint32_t entry = findExactly(path);
    if (entry != None || IsAscii(path)) return entry;
    const auto isKnown = [this](std::string_view other) { return findExactly(other) != None; };
    return findExactly(spellings().of(path, isKnown));
}

uint32_t ArcEntryMap::findNext(uint32_t entry) const {
    if (nextSame.empty()) return None;
    const auto next = nextSame.find(entry);
    return next == nextSame.end() ? None : next->second;
}

uint32_t ArcEntryMap::findNamed(const ArcName& name) const {
    uint32_t entry = find(name.path);
    // On a site a name is enough.
    if (name.kind != ArcName::Entry || name.index >= MadeUp || stamp == FileStamp{}) {
        while (entry != None && name.kind == ArcName::Tree && !isFolder(entry)) entry = findNext(entry);
        return entry;
    }
    std::vector<uint32_t> places;
    std::vector<ArcEntry> namesakes;
    for (; entry != None; entry = findNext(entry)) {
        places.push_back(entry);
        namesakes.push_back((*this)[entry]);
    }
    const std::optional<size_t> found = FindNamedEntry(name, stamp, namesakes);
    return found ? places[*found] : None;
}

ArcName ArcEntryMap::nameOf(uint32_t entry) const {
    return NameOfEntry(path(entry), (*this)[entry], stamp);
}

std::string ArcEntryMap::path(uint32_t entry) const {
    size_t length = 0;
    for (uint32_t part = entry; part != None; part = (*this)[part].parent) length += (*this)[part].nameLength + 1;
    if (!length) return {};
    std::string path(length - 1, '/');
    size_t end = path.size();
    for (uint32_t part = entry; part != None; part = (*this)[part].parent) {
        const std::string_view text = name(part);
        end -= text.size();
        text.copy(path.data() + end, text.size());
        if (end) --end;
    }
    return path;
}

std::string_view ArcEntryMap::name(uint32_t entry) const {
    const ArcEntry& facts = (*this)[entry];
    return {&texts[facts.nameAt / BlockBytes][facts.nameAt % BlockBytes], facts.nameLength};
}

std::string_view ArcEntryMap::linkTarget(uint32_t entry) const {
    const uint32_t place = (*this)[entry].linkAt;
    if (!place) return {};
    const char* text = &texts[place / BlockBytes][place % BlockBytes];
    uint16_t length;
    std::memcpy(&length, text, sizeof length);
    return {text + sizeof length, length};
}

bool ArcEntryMap::store(std::string_view text, uint32_t& place) {
    if (BlockBytes - textUsed < text.size()) {
        if (texts.size() == (uint64_t{1} << 32) / BlockBytes) return false;
        texts.push_back(std::make_unique_for_overwrite<char[]>(BlockBytes));
        textUsed = texts.size() == 1 ? 1 : 0;  // place 0 stands for "no text"
    }
    place = static_cast<uint32_t>((texts.size() - 1) * BlockBytes + textUsed);
    text.copy(&texts.back()[textUsed], text.size());
    textUsed += static_cast<uint32_t>(text.size());
    return true;
}

void ArcEntryMap::growIndex() {
    std::vector<uint32_t> old(index.size() * 2, None);
    old.swap(index);
    const size_t mask = index.size() - 1;
    for (const uint32_t entry : old) {
        if (entry == None) continue;
        const std::string_view text = name(entry);
        size_t slot = XXH3_64bits_withSeed(text.data(), text.size(), (*this)[entry].parent) & mask;
        while (index[slot] != None) slot = (slot + 1) & mask;
        index[slot] = entry;
    }
}

uint16_t ArcEntryMap::methodNumber(std::string_view text) {
    if (text.empty()) return 0;
    if (methods.back() == text) return static_cast<uint16_t>(methods.size() - 1);
    if (const auto known = methodNumbers.find(std::string(text)); known != methodNumbers.end()) return known->second;
    if (methods.size() > UINT16_MAX) return 0;
    methods.emplace_back(text);
    return methodNumbers[methods.back()] = static_cast<uint16_t>(methods.size() - 1);
}

uint32_t ArcEntryMap::append(uint32_t parent, std::string_view name, const ArcEntry& facts) {
    uint32_t place = 0;
    if (count >= MadeUp || !store(name, place)) return None;
    if (count % BlockEntries == 0) blocks.push_back(std::make_unique_for_overwrite<ArcEntry[]>(BlockEntries));
    const size_t slot = slotOf(parent, name);
    const uint32_t entry = count++;
    ArcEntry& mine = at(entry) = facts;
    mine.parent = parent;
    mine.nameAt = place;
    mine.nameLength = static_cast<uint16_t>(name.size());
    if (index[slot] == None) {
        index[slot] = entry;
        if (++indexed > index.size() / 4 * 3) growIndex();
    } else {  // one path again: behind the last entry that has it
        const uint32_t first = index[slot];
        const auto [last, isSecond] = lastSame.try_emplace(first, first);
        nextSame[last->second] = entry;
        last->second = entry;
    }
    return entry;
}

uint32_t ArcEntryMap::folderFor(std::string_view path) {
    if (lastFolder != None && path == lastFolderPath) return lastFolder;
    const std::string_view whole = path;
    uint32_t folder = None;
    for (std::string_view part = takePart(path); !part.empty(); part = takePart(path)) {
        part = part.substr(0, UINT16_MAX);
        uint32_t next = childFolder(folder, part);
        if (next == None) next = append(folder, part, MadeUpFolder);
        if (next == None) return MadeUp;
        folder = next;
    }
    lastFolderPath = whole;
    lastFolder = folder;
    return folder;
}

uint32_t ArcEntryMap::add(std::string_view path, const ArcEntry& facts, std::string_view method,
                          std::string_view linkTarget) {
    const bool folder = facts.kind & EntryFolder || path.ends_with('/');
    const std::string_view name = takeLastPart(path).substr(0, UINT16_MAX);
    if (name.empty()) return None;
    const uint32_t parent = folderFor(path);
    if (parent == MadeUp) return None;

    ArcEntry mine = facts;
    mine.linkAt = 0;
    mine.method = methodNumber(method);
    if (folder) {
        mine.kind |= EntryFolder;
        mine.size = mine.packedSize = -1;
    }
    if (!linkTarget.empty()) {
        const uint16_t length = static_cast<uint16_t>(std::min<size_t>(linkTarget.size(), UINT16_MAX));
        std::string text(reinterpret_cast<const char*>(&length), sizeof length);
        store(text.append(linkTarget, 0, length), mine.linkAt);
    }
    if (folder) {  // a folder stands in the list once, however often it comes
        const uint32_t there = childFolder(parent, name);
        if (there != None) {
            ArcEntry& taken = at(there);
            mine.parent = taken.parent;
            mine.nameAt = taken.nameAt;
            mine.nameLength = taken.nameLength;
            taken = mine;
            return there;
        }
    }
    return append(parent, name, mine);
}

const ArcEntryMap::Folder& ArcEntryMap::record(uint32_t folder) const {
    static const Folder nothing;
    if (folders.empty()) return nothing;
    if (folder == None) return folders.front();
    return folder < folderNumber.size() && folderNumber[folder] ? folders[folderNumber[folder]] : nothing;
}

std::span<const uint32_t> ArcEntryMap::children(uint32_t folder) const {
    const Folder& mine = record(folder);
    return std::span(childList).subspan(mine.firstChild, mine.childCount);
}

ListTotals ArcEntryMap::totals(uint32_t folder) const {
    const Folder& mine = record(folder);
    return {mine.size, mine.packedSize, mine.files, mine.folders, ArchiveTypeCode::Unknown};
}

// A folder always stands before what lies in it, so one pass from the end adds everything up.
void ArcEntryMap::finish() {
    letters = std::make_unique<LetterIndex>();
    folders.assign(1, {});
    folderNumber.assign(count, 0);
    for (uint32_t entry = 0; entry < count; ++entry) {
        if (!isFolder(entry)) continue;
        folderNumber[entry] = static_cast<uint32_t>(folders.size());
        folders.emplace_back();
    }
    const auto above = [&](uint32_t entry) -> Folder& {
        const uint32_t parent = (*this)[entry].parent;
        return folders[parent == None ? 0 : folderNumber[parent]];
    };
    for (uint32_t entry = count; entry-- > 0;) {
        const ArcEntry& facts = (*this)[entry];
        Folder& parent = above(entry);
        ++parent.childCount;
        if (facts.kind & EntryFolder) {
            const Folder& mine = folders[folderNumber[entry]];
            parent.files += mine.files;
            parent.folders += mine.folders + 1;
            parent.size = addSums(parent.size, mine.size);
            parent.packedSize = addSums(parent.packedSize, mine.packedSize);
        } else {
            ++parent.files;
            parent.size = addSize(parent.size, facts.size);
            parent.packedSize = addSize(parent.packedSize, facts.packedSize);
        }
    }
    uint32_t next = 0;
    for (Folder& folder : folders) next = (folder.firstChild = next) + folder.childCount;
    childList.resize(count);
    for (uint32_t entry = 0; entry < count; ++entry) childList[above(entry).firstChild++] = entry;
    for (Folder& folder : folders) folder.firstChild -= folder.childCount;
    marks.resize(count);
}

// Where the entries that share the path of `first` stand now. Those that came through alike keep their order.
void ArcEntryMap::findTwins(const ArcEntryMap& old, uint32_t first, std::vector<uint32_t>& here) const {
    std::vector<uint32_t> now;
    for (uint32_t entry = here[first]; entry != None; entry = findNext(entry)) now.push_back(entry);
    for (uint32_t entry = first; entry != None; entry = old.findNext(entry)) {
        const ArcName name = NameOfEntry({}, old[entry], old.stamp);
        const auto same =
            std::ranges::find_if(now, [&](uint32_t other) { return HoldsWhatWasNamed(name, (*this)[other]); });
        here[entry] = same == now.end() ? None : *same;
        if (same != now.end()) now.erase(same);
    }
}

void ArcEntryMap::takeMarks(const ArcEntryMap& old) {
    if (std::all_of(old.marks.begin(), old.marks.end(), [](uint8_t mark) { return mark == 0; })) return;
    std::vector<uint32_t> here(old.size(), None);  // where each old entry stands now
    std::vector<bool> settled(old.size());
    for (uint32_t entry = 0; entry < old.size(); ++entry) {
        if (!settled[entry]) {
            const uint32_t parent = old[entry].parent;
            if (parent != None && here[parent] == None) continue;
            const uint32_t there = here[entry] = child(parent == None ? None : here[parent], old.name(entry));
            if (there != None && (findNext(there) != None || old.findNext(entry) != None)) {
                findTwins(old, entry, here);
                for (uint32_t twin = entry; twin != None; twin = old.findNext(twin)) settled[twin] = true;
            }
        }
        if (entry < old.marks.size() && here[entry] != None) marks[here[entry]] |= old.marks[entry];
    }
}
