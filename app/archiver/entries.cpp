/*
 * Keeps the entries of an archive as a tree that can be searched by path. add() splits a path,
 * makes the folders it needs and appends the entry; a hash index over parent and name leads to the
 * first entry of a path, and chains lead on to others with the same path. Once everything is
 * added, finish() must run: it builds the child lists and sums that children() and totals() read,
 * and makes room for the marks. The whole rests on one order: a folder has a lower number than
 * what lies in it. takeMarks() then carries marks over from an earlier state of the list.
 */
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
    // "a//./b" gives "a", then "b", then an empty view, which tells the callers to stop. ".." is a
    // part like others.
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
        // Nothing usable stood behind the slash, so the slash goes too and the search repeats:
        // "a/b/c/" becomes "a/b/c" here, and the next round finds "c".
        path = path.substr(0, start ? start - 1 : 0);
    }
    return {};
}

uint64_t addSize(uint64_t sum, int64_t size) {
    // A negative size means unknown and adds nothing.
    const uint64_t more = size > 0 ? static_cast<uint64_t>(size) : 0;
    return sum + more < sum ? UINT64_MAX : sum + more;  // sizes that lie must not wrap around
}

// For sums that are already unsigned. A sum that has reached the maximum stays there on its way up
// the tree.
uint64_t addSums(uint64_t a, uint64_t b) {
    return a + b < a ? UINT64_MAX : a + b;
}

// Stands for a folder that paths imply but the archive has not listed so far. append() fills in
// parent and name; add() replaces the rest if the folder is listed later.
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

// The size of the index must be a power of two, because slotOf() uses size - 1 as a mask. Method
// number 0 is the empty text from the start.
ArcEntryMap::ArcEntryMap()
    : m_index(64, None), m_methods(1), m_methodNumbers{{"", 0}}, m_letters(std::make_unique<LetterIndex>()) {}

// Where an entry with this parent and name stands in the index, or the free place where it belongs.
size_t ArcEntryMap::slotOf(uint32_t parent, std::string_view name) const {
    const size_t mask = m_index.size() - 1;
    // The parent is the seed, so that a name common to many folders, such as "readme.txt", spreads
    // over the index. Probing goes on to the next place and ends because append() never lets the
    // index fill up.
    size_t slot = XXH3_64bits_withSeed(name.data(), name.size(), parent) & mask;
    while (m_index[slot] != None) {
        const ArcEntry& there = (*this)[m_index[slot]];
        if (there.parent == parent && there.nameLength == name.size() && this->name(m_index[slot]) == name) break;
        slot = (slot + 1) & mask;
    }
    return slot;
}

// Gives the first entry of that name, or None; findNext() leads to the others.
uint32_t ArcEntryMap::child(uint32_t parent, std::string_view name) const {
    return m_index[slotOf(parent, name)];
}

// An archive can hold a file "a" beside files below "a/", so the folder may be the second of that name.
uint32_t ArcEntryMap::childFolder(uint32_t parent, std::string_view name) const {
    uint32_t entry = child(parent, name);
    while (entry != None && !isFolder(entry)) entry = findNext(entry);
    return entry;
}

// The parts before the last must be folders, while the last may be of either kind. A path without
// a usable part, such as "" or "/", gives None.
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

// Built at the first need, because find() wants it only after a miss outside ASCII. call_once lets
// several threads search at the same time; finish() puts in a fresh index, as this one can't be
// filled twice.
const Spellings& ArcEntryMap::spellings() const {
    std::call_once(m_letters->isMade, [this] {
        for (uint32_t entry = 0; entry < m_count; ++entry) {
            if (!IsComposed(name(entry))) m_letters->paths.add(path(entry));
        }
    });
    return m_letters->paths;
}

uint32_t ArcEntryMap::find(std::string_view path) const {
    const uint32_t entry = findExactly(path);
    // ASCII text has just one spelling, so a miss is final there. Other letters can be written
    // composed or decomposed, and the second search tries the spelling that this archive uses.
    if (entry != None || IsAscii(path)) return entry;
    const auto isKnown = [this](std::string_view other) { return findExactly(other) != None; };
    return findExactly(spellings().of(path, isKnown));
}

uint32_t ArcEntryMap::findNext(uint32_t entry) const {
    // Most lists have no path twice, so this spares the lookup.
    if (m_nextSame.empty()) return None;
    const auto next = m_nextSame.find(entry);
    return next == m_nextSame.end() ? None : next->second;
}

uint32_t ArcEntryMap::findFolder(std::string_view path) const {
    uint32_t entry = find(path);
    while (entry != None && !isFolder(entry)) entry = findNext(entry);
    return entry;
}

// Finds an entry again by a name that may come from an earlier state of the archive. A name
// without a usable index, or a list without a stamp, can be matched by path alone and gives the
// first entry of it. Otherwise FindNamedEntry picks among those that share the path, and None
// means that none of them fits.
uint32_t ArcEntryMap::findNamed(const ArcName& name) const {
    if (name.kind == ArcName::Tree) return findFolder(name.path);
    uint32_t entry = find(name.path);
    if (name.kind != ArcName::Entry || name.index >= MadeUp || stamp == FileStamp{}) return entry;  // as on a site
    std::vector<uint32_t> places;
    std::vector<ArcEntry> namesakes;
    for (; entry != None; entry = findNext(entry)) {
        // The answer is a position among the namesakes; places turns it back into an entry number.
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
    // Adds one slash per part, which is one too many: "a/b" counts 2 + 2 = 4 and is 3 long. The
    // string starts out full of slashes, so the second walk copies just the names, from the end to
    // the front.
    for (uint32_t part = entry; part != None; part = (*this)[part].parent) length += (*this)[part].nameLength + 1;
    if (!length) return {};
    std::string path(length - 1, '/');
    size_t end = path.size();
    for (uint32_t part = entry; part != None; part = (*this)[part].parent) {
        const std::string_view text = name(part);
        end -= text.size();
        text.copy(path.data() + end, text.size());
        // At the topmost part end is 0 already, and one step more would wrap around.
        if (end) --end;
    }
    return path;
}

// The view stays good while the map grows, since text blocks don't move; more blocks only move the
// pointers to them. A text lies within one block, which store() sees to.
std::string_view ArcEntryMap::name(uint32_t entry) const {
    const ArcEntry& facts = (*this)[entry];
    return {&m_texts[facts.nameAt / BlockBytes][facts.nameAt % BlockBytes], facts.nameLength};
}

std::string_view ArcEntryMap::linkTarget(uint32_t entry) const {
    const uint32_t place = (*this)[entry].linkAt;
    if (!place) return {};
    const char* text = &m_texts[place / BlockBytes][place % BlockBytes];
    uint16_t length;
    // The length stands right before the text at whatever place was free, so it may be unaligned
    // and must be copied out.
    std::memcpy(&length, text, sizeof length);
    return {text + sizeof length, length};
}

// The text must not be longer than a block. What is left of a block too small for it stays unused.
// On false, place is untouched.
bool ArcEntryMap::store(std::string_view text, uint32_t& place) {
    if (BlockBytes - m_textUsed < text.size()) {
        // Places are 32-bit numbers, so the blocks together may hold 4 GiB and no more.
        if (m_texts.size() == (uint64_t{1} << 32) / BlockBytes) return false;
        m_texts.push_back(std::make_unique_for_overwrite<char[]>(BlockBytes));
        m_textUsed = m_texts.size() == 1 ? 1 : 0;  // place 0 stands for "no text"
    }
    place = static_cast<uint32_t>((m_texts.size() - 1) * BlockBytes + m_textUsed);
    text.copy(&m_texts.back()[m_textUsed], text.size());
    m_textUsed += static_cast<uint32_t>(text.size());
    return true;
}

void ArcEntryMap::growIndex() {
    std::vector<uint32_t> old(m_index.size() * 2, None);
    old.swap(m_index);
    const size_t mask = m_index.size() - 1;
    for (const uint32_t entry : old) {
        if (entry == None) continue;
        const std::string_view text = name(entry);
        // Names are not compared here: the index holds just the first entry of each path, so no
        // two in it are alike.
        size_t slot = XXH3_64bits_withSeed(text.data(), text.size(), (*this)[entry].parent) & mask;
        while (m_index[slot] != None) slot = (slot + 1) & mask;
        m_index[slot] = entry;
    }
}

uint16_t ArcEntryMap::methodNumber(std::string_view text) {
    if (text.empty()) return 0;
    // Tries the newest method first, which saves making a string for the lookup when entries in a
    // row share it.
    if (m_methods.back() == text) return static_cast<uint16_t>(m_methods.size() - 1);
    if (const auto known = m_methodNumbers.find(std::string(text)); known != m_methodNumbers.end())
        return known->second;
    // Numbers have 16 bits. Once all are taken, further methods are shown as the empty text.
    if (m_methods.size() > UINT16_MAX) return 0;
    m_methods.emplace_back(text);
    return m_methodNumbers[m_methods.back()] = static_cast<uint16_t>(m_methods.size() - 1);
}

// Appends without asking whether the path is there already; that is up to the callers. The parent
// must have been appended before. None means that the entry numbers or the room for text have run
// out.
uint32_t ArcEntryMap::append(uint32_t parent, std::string_view name, const ArcEntry& facts) {
    uint32_t place = 0;
    if (m_count >= MadeUp || !store(name, place)) return None;
    if (m_count % BlockEntries == 0) m_blocks.push_back(std::make_unique_for_overwrite<ArcEntry[]>(BlockEntries));
    const size_t slot = slotOf(parent, name);
    const uint32_t entry = m_count++;
    ArcEntry& mine = at(entry) = facts;
    mine.parent = parent;
    mine.nameAt = place;
    mine.nameLength = static_cast<uint16_t>(name.size());
    if (m_index[slot] == None) {
        m_index[slot] = entry;
        // Keeps at least a quarter of the places free: with 64 places, the 49th path doubles the
        // index.
        if (++m_indexed > m_index.size() / 4 * 3) growIndex();
    } else {  // one path again: behind the last entry that has it
        const uint32_t first = m_index[slot];
        // At the first repetition the last entry is the first one itself. Remembering the end of
        // the chain keeps each further one cheap, even if a path comes thousands of times.
        const auto [last, isSecond] = m_lastSame.try_emplace(first, first);
        m_nextSame[last->second] = entry;
        last->second = entry;
    }
    return entry;
}

// None means the top level here, so a failure is told by MadeUp instead.
uint32_t ArcEntryMap::folderFor(std::string_view path) {
    // Entries of one folder mostly follow one another, so the last answer is kept.
    if (m_lastFolder != None && path == m_lastFolderPath) return m_lastFolder;
    const std::string_view whole = path;
    uint32_t folder = None;
    for (std::string_view part = takePart(path); !part.empty(); part = takePart(path)) {
        // Cut to what nameLength can hold, the same way as in add(), so that a long name is found
        // again under its cut form.
        part = part.substr(0, UINT16_MAX);
        uint32_t next = childFolder(folder, part);
        if (next == None) next = append(folder, part, MadeUpFolder);
        if (next == None) return MadeUp;
        folder = next;
    }
    m_lastFolderPath = whole;
    m_lastFolder = folder;
    return folder;
}

uint32_t ArcEntryMap::add(std::string_view path, const ArcEntry& facts, std::string_view method,
                          std::string_view linkTarget) {
    // Must come before takeLastPart(), which cuts off the slash at the end.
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
        // If there is no room for the text, linkAt stays 0 and the entry simply has no link
        // target.
        store(text.append(linkTarget, 0, length), mine.linkAt);
    }
    if (folder) {  // a folder stands in the list once, however often it comes
        const uint32_t there = childFolder(parent, name);
        if (there != None) {
            // The new facts replace the old, which is how a made-up folder gets its real ones. Its
            // number, parent and name stay, so what already lies in it still points to the right
            // place.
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

// Record 0 is the top level, so 0 in m_folderNumber can mean "not a folder". Files, and entries
// added since finish(), get the empty record.
const ArcEntryMap::Folder& ArcEntryMap::record(uint32_t folder) const {
    static const Folder nothing;
    if (m_folders.empty()) return nothing;
    if (folder == None) return m_folders.front();
    return folder < m_folderNumber.size() && m_folderNumber[folder] ? m_folders[m_folderNumber[folder]] : nothing;
}

// The numbers stand in the order in which the entries were added. The span points into m_childList
// and is void after the next finish().
std::span<const uint32_t> ArcEntryMap::children(uint32_t folder) const {
    const Folder& mine = record(folder);
    return std::span(m_childList).subspan(mine.firstChild, mine.childCount);
}

ListTotals ArcEntryMap::totals(uint32_t folder) const {
    const Folder& mine = record(folder);
    return {mine.size, mine.packedSize, mine.files, mine.folders, ArchiveTypeCode::Unknown};
}

// A folder always stands before what lies in it, so one pass from the end adds everything up.
void ArcEntryMap::finish() {
    // The earlier spellings may lack entries added since, and a used once_flag can't be set back.
    m_letters = std::make_unique<LetterIndex>();
    m_folders.assign(1, {});
    m_folderNumber.assign(m_count, 0);
    for (uint32_t entry = 0; entry < m_count; ++entry) {
        if (!isFolder(entry)) continue;
        m_folderNumber[entry] = static_cast<uint32_t>(m_folders.size());
        m_folders.emplace_back();
    }
    const auto above = [&](uint32_t entry) -> Folder& {
        const uint32_t parent = (*this)[entry].parent;
        return m_folders[parent == None ? 0 : m_folderNumber[parent]];
    };
    for (uint32_t entry = m_count; entry-- > 0;) {
        const ArcEntry& facts = (*this)[entry];
        Folder& parent = above(entry);
        ++parent.childCount;
        if (facts.kind & EntryFolder) {
            // Complete by now, because everything in this folder has a higher number and was
            // counted before.
            const Folder& mine = m_folders[m_folderNumber[entry]];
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
    // With 2 and 3 children, the lists start at 0 and 2. The next pass uses firstChild as the
    // place to write, which moves it to 2 and 5, and taking off the counts brings back 0 and 2.
    for (Folder& folder : m_folders) next = (folder.firstChild = next) + folder.childCount;
    m_childList.resize(m_count);
    for (uint32_t entry = 0; entry < m_count; ++entry) m_childList[above(entry).firstChild++] = entry;
    for (Folder& folder : m_folders) folder.firstChild -= folder.childCount;
    marks.resize(m_count);
}

// Where the entries that share the path of `first` stand now. Those that came through alike keep their order.
void ArcEntryMap::findTwins(const ArcEntryMap& old, uint32_t first, std::vector<uint32_t>& here) const {
    std::vector<uint32_t> now;
    // Collected before the loop below writes to here[first], which is where this chain begins.
    for (uint32_t entry = here[first]; entry != None; entry = findNext(entry)) now.push_back(entry);
    for (uint32_t entry = first; entry != None; entry = old.findNext(entry)) {
        // The path is left empty since all of them share it; the facts decide.
        const ArcName name = NameOfEntry({}, old[entry], old.stamp);
        const auto same =
            std::ranges::find_if(now, [&](uint32_t other) { return HoldsWhatWasNamed(name, (*this)[other]); });
        here[entry] = same == now.end() ? None : *same;
        // Taken out, so that two old entries can't claim the same new one.
        if (same != now.end()) now.erase(same);
    }
}

// finish() must have run on this map, as marks needs a place for each entry. Marks of entries that
// are gone are dropped, and the others are added to marks already set here.
void ArcEntryMap::takeMarks(const ArcEntryMap& old) {
    if (std::all_of(old.marks.begin(), old.marks.end(), [](uint8_t mark) { return mark == 0; })) return;
    std::vector<uint32_t> here(old.size(), None);  // where each old entry stands now
    std::vector<bool> settled(old.size());
    for (uint32_t entry = 0; entry < old.size(); ++entry) {
        if (!settled[entry]) {
            const uint32_t parent = old[entry].parent;
            // Parents come first, so here[parent] is settled by now. If the folder is gone, so is
            // what lay in it.
            if (parent != None && here[parent] == None) continue;
            const uint32_t there = here[entry] = child(parent == None ? None : here[parent], old.name(entry));
            // A path that stands once on both sides is matched by name alone, even if its contents
            // changed. If either side has it more than once, the facts must tell which is which.
            if (there != None && (findNext(there) != None || old.findNext(entry) != None)) {
                findTwins(old, entry, here);
                // Otherwise a later twin would be looked up by name again and land on the first
                // entry.
                for (uint32_t twin = entry; twin != None; twin = old.findNext(twin)) settled[twin] = true;
            }
        }
        if (entry < old.marks.size() && here[entry] != None) marks[here[entry]] |= old.marks[entry];
    }
}
