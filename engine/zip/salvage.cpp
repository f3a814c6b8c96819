#include "engine/zip/salvage.h"

#include <algorithm>
#include <map>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "common/archives/bytes.h"
#include "common/text/coding.h"
#include "engine/codecs/file_part.h"
#include "engine/zip/methods.h"
#include "engine/zip/reader.h"
#include "engine/zip/scan.h"

namespace {

constexpr size_t longestName = 4160;

bool isPlausibleName(const std::string& name) {
    return name.size() <= longestName && name.find('\0') == name.npos;
}

bool isReadableName(const std::string& name) {
    return !name.empty() && isPlausibleName(name) && IsValidUtf8(name);
}

// Programs that read archives hold the mark, too. Behind that of a header stands the version that unpacks the entry, of
// which the usual 10 is a line feed.
bool beginsLikeLocalHeader(std::string_view bytes) {
    constexpr char oldest = 10, newest = 63;
    return bytes.size() > 5 && bytes[4] >= oldest && bytes[4] <= newest && (bytes[5] == 0 || bytes[5] == '\n');
}

struct Central {
    ZipRecord record;
    uint64_t at;
    bool isUsed = false;
};

class Salvage {
public:
    Salvage(EngineRun& run, const ZipDirectory& archive)
        : m_run(run),
          m_archive(archive),
          m_size(archive.fileSize()),
          m_reader(archive, [&run] { return run.cancelledLately(); }),
          m_marks(FindZipMarks(archive.bytes(), [&run] { return run.cancelledLately(); })),
          m_patience(8 * m_size + (64 << 20)) {}

    std::vector<SalvagedEntry> all() {
        readCentrals();
        readJoined();
        findBorders();
        for (const uint64_t at : m_marks.locals) {
            if (m_run.cancelledLately()) return {};
            if (at >= m_reached) takeLocal(at);
        }
        for (Central& central : m_centrals) {
            if (m_run.cancelledLately()) return {};
            if (!central.isUsed && !isInsideEntry(central.at)) takeCentral(central);
        }
        nameUnreadable();
        wrapInnerArchives();
        markNames();
        std::vector<SalvagedEntry> entries;
        for (auto& [at, entry] : m_found) entries.push_back(std::move(entry));
        return entries;
    }
    // Afterwards. Archives among the entries have directories of their own.
    bool hasDirectoryRest() const {
        return std::ranges::any_of(m_marks.centrals, [this](uint64_t at) { return !isInsideEntry(at); });
    }

private:
    // Only the lost headers told the system, by which other programs judge a name that is not marked as UTF-8.
    void markNames() {
        NameCoding names;
        for (const auto& [at, entry] : m_found) {
            if (!(entry.record.flags & ZipFlagUtf8)) names.look(entry.record.name);
        }
        for (auto& [at, entry] : m_found) {
            const std::string& name = entry.record.name;
            if (m_unlisted.contains(at) && !IsAscii(name) && IsValidUtf8(name) && names.text(name) == name)
                entry.record.flags |= ZipFlagUtf8;
        }
    }

    // Those in front of an earlier end record, or of a local header, belong to an archive within this one.
    uint64_t directoryFrom() const {
        if (m_marks.centrals.empty()) return m_size;
        uint64_t from = 0;
        for (const auto* others : {&m_marks.ends, &m_marks.locals}) {
            const auto behind = std::ranges::lower_bound(*others, m_marks.centrals.back());
            if (behind != others->begin()) from = std::max(from, *std::prev(behind));
        }
        return from;
    }

    // The headers that begin between the two places.
    std::vector<Central> centralsIn(uint64_t from, uint64_t to) const {
        std::vector<Central> all;
        uint64_t end = from;
        for (auto mark = std::ranges::lower_bound(m_marks.centrals, from); mark != m_marks.centrals.end(); ++mark) {
            const uint64_t at = *mark;
            if (at >= to) break;
            std::string bytes(ZipCentralSize, 0);
            if (at < end || m_run.cancelledLately() || !m_archive.readAt(at, bytes.data(), bytes.size())) continue;
            // A damaged length must not hide the headers that follow.
            const auto next = std::ranges::upper_bound(m_marks.centrals, at + ZipCentralSize);
            bytes.resize(
                std::min<uint64_t>(ZipCentralLength(bytes), (next == m_marks.centrals.end() ? m_size : *next) - at));
            std::string_view rest = bytes;
            ZipEntry entry;
            if (!m_archive.readAt(at, bytes.data(), bytes.size()) || !ParseCentralHeader(rest, entry)) continue;
            all.push_back({ZipRecordOf(entry, bytes), at});
            end = at + bytes.size();
        }
        return all;
    }

    void readCentrals() {
        m_centrals = centralsIn(directoryFrom(), m_size);
        for (Central& central : m_centrals) {
            m_byPlace[central.record.headerAt] = &central;
            m_byName[central.record.name] = &central;
        }
    }

    // Whole archives from the beginning on, with others behind them, are often older states of the last one, with the
    // same names. Only its own directory tells what an entry is.
    void readJoined() {
        const auto& locals = m_marks.locals;
        for (const uint64_t at : m_marks.ends) {
            if (m_run.cancelledLately()) return;
            const std::optional<ZipExtent> extent = ZipEndingAt(m_archive.bytes(), m_marks, at);
            const auto first = std::ranges::lower_bound(locals, m_begin);
            // In front of an archive within an entry stands that entry's header, or what is left of it.
            if (!extent || first == locals.end() || extent->from != (m_begin > 0 ? *first : 0)) continue;
            const bool isLast = m_centrals.empty() || m_centrals.front().at < at;
            if (isLast && m_begin > 0) m_begin = *first;
            if (isLast) break;
            for (const Central& central : centralsIn(extent->directoryAt, at))
                m_joined[extent->from + central.record.headerAt] = central;
            m_begin = at + ZipEndSize;
        }
        m_shift = m_begin;
    }

    void findBorders() {
        m_borders = {m_size};
        for (const auto* each : {&m_marks.locals, &m_marks.centrals, &m_marks.ends})
            m_borders.insert(m_borders.end(), each->begin(), each->end());
        // First those whose end is known: the first half of a long record also reads as a short one, of an empty file.
        for (const uint64_t at : m_borders) noteDescriptors(at);
        for (const uint64_t at : m_marks.descriptors) {  // the header behind one may be gone
            for (const uint64_t end : {at + 16, at + ZipLongestDescriptor}) noteDescriptors(end);
        }
        m_borders.insert(m_borders.end(), m_marks.descriptors.begin(), m_marks.descriptors.end());
        std::ranges::sort(m_borders);
    }

    void noteDescriptors(uint64_t end) {
        if (end > m_size || m_run.cancelledLately()) return;
        for (const ZipDescriptor& each : ZipDescriptorsBefore(m_archive.bytes(), end)) {
            const auto [first, isNew] = m_descriptors.try_emplace(each.dataAt, each);
            if (!isNew && first->second.size != each.size) m_otherDescriptors.try_emplace(each.dataAt, each);
        }
    }

    uint64_t nextBorder(uint64_t at) const { return *std::ranges::lower_bound(m_borders, std::min(at, m_size)); }

    // Whether a record begins where this data ends, or behind a descriptor without a mark.
    bool endsAtBorder(const SalvagedEntry& entry) const {
        if (entry.dataAt > m_size || entry.record.packedSize > m_size - entry.dataAt) return false;
        const uint64_t end = entry.dataAt + entry.record.packedSize, gap = nextBorder(end) - end;
        return gap == 0 || (entry.record.sizesFollow() && (gap == 12 || gap == 20));
    }

    Central* centralOf(const ZipRecord& local) {
        const auto placed = m_byPlace.find(local.headerAt - m_shift);
        const auto named = m_byName.find(local.name);
        const bool isPlaced = placed != m_byPlace.end() && !placed->second->isUsed;
        if (isPlaced && placed->second->record.name == local.name) return placed->second;
        if (named != m_byName.end() && !named->second->isUsed) return named->second;
        const bool isSameData = isPlaced && (local.sizesFollow() || placed->second->record.crc == local.crc);
        return isSameData && placed->second->record.dosTime == local.dosTime ? placed->second : nullptr;
    }

    // Another file of the same name, as from an archive that a lost entry holds.
    bool isNamesake(const Central& central, const SalvagedEntry& entry) const {
        const bool isMoved = central.record.headerAt != entry.record.headerAt - m_shift;
        return isMoved && entry.state == SalvagedEntry::Sound && central.record.crc != entry.record.crc;
    }

    // What the directory tells of these contents under this name, which several entries may have.
    Central* unusedFor(const ZipRecord& record) {
        if (!m_byName.contains(record.name)) return nullptr;
        const auto found = std::ranges::find_if(m_centrals, [&](const Central& each) {
            return !each.isUsed && each.record.crc == record.crc && each.record.name == record.name;
        });
        return found == m_centrals.end() ? nullptr : &*found;
    }

    // What the entry's data may be, the most credible first.
    std::vector<SalvagedEntry> readings(const ZipLocalHeader& local, const Central* central) const {
        std::vector<SalvagedEntry> all;
        const auto add = [&](uint32_t crc, uint64_t packedSize, uint64_t unpackedSize) -> ZipRecord& {
            ZipRecord& record = all.emplace_back(SalvagedEntry{.record = local.record, .dataAt = local.dataAt}).record;
            record.crc = crc;
            record.packedSize = packedSize;
            record.size = unpackedSize;
            return record;
        };
        const ZipRecord& own = local.record;
        const bool hasSizes = !own.sizesFollow() || own.packedSize || own.name.ends_with('/');
        if (hasSizes) add(own.crc, own.packedSize, own.size);
        for (uint64_t missing = 0; own.sizesFollow() && missing < m_size; missing += ZipNumberEnd) {
            for (const auto* descriptors : {&m_descriptors, &m_otherDescriptors}) {
                const auto behind = descriptors->find(local.dataAt + missing);
                if (behind != descriptors->end())
                    add(behind->second.crc, behind->second.packedSize + missing, behind->second.size);
            }
        }
        if (central) {
            ZipRecord& record = add(central->record.crc, central->record.packedSize, central->record.size);
            // That of AES entries stands in the field that this header has.
            if (own.method != ZipMethodAes) record.method = central->record.method;
            record.flags = central->record.flags;
        }
        return all;
    }

    // When no record tells the packed size rightly, the data may just reach to the next one. Only a check can prove it.
    std::optional<SalvagedEntry> guessLength(const ZipLocalHeader& local) {
        SalvagedEntry guess{SalvagedEntry::Sound, local.record, local.dataAt};
        if (local.record.name.ends_with('/') && !local.record.size && local.record.method != ZipMethodAes) {
            // A folder has no data. Some programs only announce the head of its encryption.
            guess.record.packedSize = 0;
            guess.record.method = ZipMethodStored;
            guess.record.flags &= static_cast<uint16_t>(~ZipFlagEncrypted);
            return guess;
        }
        guess.record.packedSize = local.record.method ? nextBorder(local.dataAt) - local.dataAt : local.record.size;
        return local.record.crc && check(guess) == SalvagedEntry::Sound ? std::optional(guess) : std::nullopt;
    }

    SalvagedEntry::State check(SalvagedEntry& candidate) {
        std::string room;
        ZipEntry entry = ZipEntryOf(candidate.record, room);
        entry.dataAt = candidate.dataAt;
        if (entry.dataAt > m_size || entry.packedSize > m_size - entry.dataAt) return SalvagedEntry::Lost;
        if (entry.encrypted() || !ZipMethodIsKnown(entry.method))
            return endsAtBorder(candidate) && !isTaken(entry.dataAt, entry.dataAt + entry.packedSize)
                       ? SalvagedEntry::Unchecked
                       : SalvagedEntry::Lost;
        // A header that was wiped with zeros describes an empty file perfectly.
        if (entry.size == 0 && !entry.isFolder() && !candidate.record.dosTime && !endsAtBorder(candidate))
            return SalvagedEntry::Lost;
        if (entry.packedSize > m_patience || (entry.method == ZipMethodStored && entry.size != entry.packedSize))
            return SalvagedEntry::Lost;
        std::string_view contents;
        const bool isSmall = std::max(entry.size, entry.packedSize) <= ZipReader::Small;
        const ZipState state =
            isSmall ? m_reader.contents(entry, m_size, contents)
                    : m_reader.stream(entry, m_size, [&](std::string_view) { return !m_run.cancelledLately(); });
        if (state == ZipState::Good) {
            candidate.record.size = m_reader.sizeRead();
            return SalvagedEntry::Sound;
        }
        m_patience -= entry.packedSize;
        return SalvagedEntry::Lost;
    }

    // A reading that could be checked is better than one that could not.
    std::optional<SalvagedEntry> best(std::vector<SalvagedEntry>& candidates) {
        std::optional<SalvagedEntry> unchecked;
        for (SalvagedEntry& candidate : candidates) {
            candidate.state = check(candidate);
            if (candidate.state == SalvagedEntry::Sound) return candidate;
            if (candidate.state == SalvagedEntry::Unchecked && !unchecked) unchecked = candidate;
        }
        return unchecked;
    }

    void takeLocal(uint64_t at) {
        ZipLocalHeader local;
        const bool isRead = ReadZipLocalHeader(m_archive.bytes(), at, local);
        if (!isRead) noteCutHeader(at);
        if (!isRead || !isPlausibleName(local.record.name)) return m_unreadable.push_back(at);
        m_run.item(m_archive.names().text(local.record.name));
        const auto joined = m_joined.find(at);
        const bool isJoined = joined != m_joined.end() && joined->second.record.name == local.record.name;
        Central* central = isJoined ? &joined->second : centralOf(local.record);
        std::vector<SalvagedEntry> candidates = readings(local, central);
        std::optional<SalvagedEntry> entry = best(candidates);
        if (!entry) entry = guessLength(local);
        if (!entry) {
            m_found[at] = {.record = local.record, .dataAt = local.dataAt};
            return passLost(local, candidates, central != nullptr);
        }
        if (!isJoined && (!central || isNamesake(*central, *entry))) central = unusedFor(entry->record);
        if (central) {
            central->isUsed = true;
            m_listed.insert(at);
            if (!isJoined) m_shifts[central->record.headerAt] = m_shift = at - central->record.headerAt;
            takeOver(central->record, entry->record);
        } else {
            m_unlisted.insert(at);
        }
        reach(entry->dataAt + entry->record.packedSize, at);
        m_found[at] = std::move(*entry);
    }

    // The file ends within this header. Its entry is lost, with what can still be read of the name.
    void noteCutHeader(uint64_t at) {
        constexpr size_t nameLengthAt = 26;
        std::string header(std::min<uint64_t>(m_size - at, ZipLocalSize + UINT16_MAX), 0);
        const bool isBeforeDirectory = !m_marks.centrals.empty() && m_marks.centrals.back() > at;
        if (m_archive.hasDirectory() || at != m_marks.locals.back() || isBeforeDirectory) return;
        if (!m_archive.readAt(at, header.data(), header.size())) return;
        ByteReader lengths(std::string_view(header).substr(std::min(nameLengthAt, header.size())));
        const uint32_t nameLength = lengths.u16(), extraLength = lengths.u16();
        if (lengths.ok() && header.size() >= ZipLocalSize + nameLength + extraLength) return;
        std::string name = header.size() > ZipLocalSize ? header.substr(ZipLocalSize, nameLength) : "";
        if (!IsValidUtf8(name)) name.clear();
        m_found[at].record.name = name + "...";
    }

    // A transfer as text adds or drops bytes within headers. Their entries are lost, unless the directory has told
    // where the data is, with the first text that stands where the name should be.
    void nameUnreadable() {
        constexpr auto isControl = [](char each) { return static_cast<unsigned char>(each) < ' '; };
        std::vector<uint64_t> known;
        for (const auto& [at, entry] : m_found) known.push_back(entry.dataAt);
        std::ranges::sort(known);
        uint64_t nextAt = 0;
        for (const uint64_t at : m_unreadable) {
            const uint64_t behind = *std::ranges::upper_bound(m_borders, at);
            const auto data = std::ranges::upper_bound(known, at);
            const bool isKnown = m_found.contains(at) || (data != known.end() && *data <= behind);
            if (at < nextAt || isKnown || isInsideEntry(at)) continue;
            std::string bytes(std::min(behind - at, ZipLocalSize + longestName), 0);
            if (!m_archive.readAt(at, bytes.data(), bytes.size()) || !beginsLikeLocalHeader(bytes)) continue;
            const auto from =
                std::find_if_not(bytes.begin() + std::min(bytes.size(), ZipLocalSize), bytes.end(), isControl);
            std::string name(from, std::find_if(from, bytes.end(), isControl));
            if (!IsValidUtf8(name)) name.clear();
            m_found[at].record.name = name + "...";
            nextAt = at + ZipLocalSize;
        }
    }

    void takeOver(const ZipRecord& central, ZipRecord& record) const {
        // Where they differ, lists have always shown the directory's, as long as there was one.
        if (isReadableName(central.name) && (m_archive.hasDirectory() || !isReadableName(record.name)))
            record.name = central.name;
        record.madeBy = central.madeBy;
        record.external = central.external;
        record.internal = central.internal;
        record.comment = central.comment;
        // Other fields must not make of the data something else than what was checked.
        const auto coding = [](const ZipRecord& of) {
            std::string room;
            const ZipEntry entry = ZipEntryOf(of, room);
            return std::pair(entry.method, entry.algorithm);
        };
        ZipRecord merged = record;
        merged.centralExtra = central.centralExtra;
        if (!merged.centralExtra.empty() && coding(merged) == coding(record)) record = std::move(merged);
    }

    // What looks like entries within a lost one belongs to an archive that it held, as far as its end is known.
    void passLost(const ZipLocalHeader& local, const std::vector<SalvagedEntry>& candidates, bool isListed) {
        const auto bordered = std::ranges::find_if(candidates, [&](const auto& each) { return endsAtBorder(each); });
        if (bordered != candidates.end())
            return reach(bordered->dataAt + bordered->record.packedSize, local.record.headerAt);
        constexpr uint64_t storedBlockHeader = 5;
        const bool holdsArchive = std::ranges::binary_search(m_marks.locals, local.dataAt) ||
                                  std::ranges::binary_search(m_marks.locals, local.dataAt + storedBlockHeader);
        const bool goesBeyondFile = candidates.empty() || candidates.front().record.packedSize > m_size - local.dataAt;
        if (holdsArchive && goesBeyondFile && !isListed)
            reach(m_size, local.record.headerAt);  // the file is cut within it
    }

    void reach(uint64_t end, uint64_t from) {
        m_run.advance(end - m_reached);
        m_covered[from] = m_reached = end;
    }

    // Whether some of these bytes belong to an entry that was found.
    bool isTaken(uint64_t from, uint64_t to) const {
        const auto behind = m_covered.lower_bound(to);
        return behind != m_covered.begin() && from < std::prev(behind)->second;
    }
    bool isInsideEntry(uint64_t at) const { return isTaken(at, at + 1); }

    // Where a central header's place would be now, going by the entry found before it and by the one behind it.
    std::pair<uint64_t, uint64_t> placesOf(uint64_t stated) const {
        const auto behind = m_shifts.lower_bound(stated);
        const uint64_t byFormer = behind == m_shifts.begin() ? m_begin : std::prev(behind)->second;
        return {stated + byFormer, stated + (behind == m_shifts.end() ? byFormer : behind->second)};
    }

    // Without its local header, where the data begins is told from where it must end.
    std::vector<SalvagedEntry> placings(const ZipRecord& record) const {
        const uint64_t earliest = placesOf(record.headerAt).first + ZipLocalSize + record.name.size();
        const auto following = m_byPlace.upper_bound(record.headerAt);
        const uint64_t next = following == m_byPlace.end() ? m_centrals.front().at : placesOf(following->first).second;
        // Only a check can tell that the data is all there although bytes in front of it are gone.
        const uint64_t lowest = record.flags & ZipFlagEncrypted || !ZipMethodIsKnown(record.method) ? earliest : 1;
        std::vector<SalvagedEntry> all;
        const auto add = [&](uint64_t dataAt) {
            if (dataAt >= lowest && dataAt <= m_size) all.push_back({.record = record, .dataAt = dataAt});
        };
        for (const uint64_t end : {nextBorder(earliest + record.packedSize), next}) {
            for (const uint64_t descriptor : {0, 12, 16, 20, 24}) {
                if (descriptor == 0 || record.sizesFollow()) add(end - descriptor - record.packedSize);
            }
        }
        add(earliest);
        return all;
    }

    // What was taken for entries within this one's data belongs to an archive that it holds.
    void dropContents(const ZipRecord& record) {
        const auto [byFormer, byLatter] = placesOf(record.headerAt);
        const uint64_t from = std::min(byFormer, byLatter);
        // Sound entries must not go for a size that is damaged: it has to fit the next central header's place.
        const auto following = m_byPlace.upper_bound(record.headerAt);
        const uint64_t room = following == m_byPlace.end() ? m_size : following->first - record.headerAt;
        if (record.packedSize >= room) return;
        const uint64_t end = byFormer + ZipLocalSize + record.name.size() + record.packedSize;
        for (auto inner = m_found.upper_bound(from); inner != m_found.end() && inner->first < end;) {
            const bool isOuter = m_listed.contains(inner->first) || unusedFor(inner->second.record);
            inner = isOuter ? std::next(inner) : m_found.erase(inner);
        }
    }

    void takeCentral(const Central& central) {
        const ZipRecord& record = central.record;
        // A header that was partly wiped has no name, and what it tells of the entry's place is wrong.
        if (record.name.empty() || !isPlausibleName(record.name)) return;
        const uint64_t at = placesOf(record.headerAt).first;
        std::vector<SalvagedEntry> candidates = placings(record);
        SalvagedEntry entry = best(candidates).value_or(SalvagedEntry{.record = record});
        if (!m_listed.empty()) dropContents(record);  // else nothing shows that this directory is the right one
        entry.record.localExtra = record.centralExtra;
        const auto there = m_found.find(at);
        if (there == m_found.end() || there->second.state == SalvagedEntry::Lost)
            m_found[at] = std::move(entry);
        else if (entry.state == SalvagedEntry::Lost && there->second.record.crc != record.crc)
            m_found.try_emplace(central.at, std::move(entry));  // another entry has come to stand in its place
    }

    // An archive among the entries that has lost both of its headers is still told by its end record. What was found
    // within it becomes one file again. Archives that follow one another from the file's beginning are no entries.
    void wrapInnerArchives() {
        uint64_t joinedEnd = 0;
        for (const uint64_t at : m_marks.ends) {
            if (m_run.cancelledLately()) return;
            const auto inner = isInsideEntry(at) ? std::nullopt : ZipEndingAt(m_archive.bytes(), m_marks, at);
            if (inner && inner->from == joinedEnd)
                joinedEnd = inner->to;
            else if (inner && isSurrounded(*inner))
                wrap(*inner);
        }
    }

    // By records of a greater archive; other bytes in front of an archive do not make it an entry.
    bool isSurrounded(const ZipExtent& inner) const {
        if (m_marks.locals.back() >= inner.to || m_marks.centrals.back() >= inner.to) return true;
        return !m_found.empty() && m_found.begin()->first < inner.from &&
               !m_byName.contains(m_found.begin()->second.record.name);
    }

    void wrap(const ZipExtent& inner) {
        const auto first = m_found.lower_bound(inner.from), last = m_found.lower_bound(inner.to);
        const uint64_t length = inner.to - inner.from;
        if (first == last || length > m_patience) return;
        m_patience -= length;
        SalvagedEntry whole{.state = SalvagedEntry::Unchecked, .dataAt = inner.from};  // no CRC is left to compare
        ZipRecord& record = whole.record;
        record.name = "recovered-" + std::to_string(++m_wrapped) + ".zip";
        record.size = record.packedSize = length;
        record.dosTime = first->second.record.dosTime;
        record.neededBy = record.madeBy = ZipVersionNeeded(ZipMethodStored, false, false);
        FilePart bytes(m_archive.file(), inner.from, length);
        std::string piece(std::min<uint64_t>(length, ZipReader::Small), 0);
        while (const ptrdiff_t got = bytes.read(piece.data(), piece.size())) {
            if (got < 0 || m_run.cancelledLately()) return;
            record.crc = Crc32(record.crc, {piece.data(), static_cast<size_t>(got)});
        }
        m_found.erase(first, last);
        m_found[inner.from] = std::move(whole);
    }

    EngineRun& m_run;
    const ZipDirectory& m_archive;
    const uint64_t m_size;
    ZipReader m_reader;
    const ZipMarks m_marks;
    uint64_t m_patience;  // packed bytes that may still be decoded in vain: headers can be made to overlap without end
    std::vector<Central> m_centrals;
    std::map<uint64_t, Central*> m_byPlace;
    std::unordered_map<std::string, Central*> m_byName;
    std::vector<uint64_t> m_unreadable;  // places of local headers that make no sense
    std::vector<uint64_t> m_borders;     // where a record begins, and the end of the file
    // By the beginning of their data. Where the header behind is gone, a long record may be read in two ways.
    std::unordered_map<uint64_t, ZipDescriptor> m_descriptors, m_otherDescriptors;
    // Bytes that were lost or added move the entries behind them from where the central headers say they are.
    std::map<uint64_t, uint64_t> m_shifts;
    uint64_t m_shift = 0, m_reached = 0;
    uint64_t m_begin = 0;                            // of the last archive, when others are joined to its front
    std::unordered_map<uint64_t, Central> m_joined;  // their central headers, by the places of their entries
    unsigned m_wrapped = 0;
    std::map<uint64_t, uint64_t> m_covered;  // from and to, of entries whose ends are known
    std::map<uint64_t, SalvagedEntry> m_found;
    std::unordered_set<uint64_t> m_listed,
        m_unlisted;  // places of those that a central header knows, and of the others
};

}  // namespace

SalvagedZip SalvageZipEntries(EngineRun& run, const ZipDirectory& archive) {
    Salvage salvage(run, archive);
    SalvagedZip zip{.entries = salvage.all()};
    zip.isEndKnown = archive.hasDirectory() || salvage.hasDirectoryRest();
    return zip;
}

ZipEntry ZipEntryOf(const ZipRecord& record, std::string& room) {
    room.clear();
    AppendCentralHeader(room, record);
    std::string_view header = room;
    ZipEntry entry;
    ParseCentralHeader(header, entry);
    return entry;
}
