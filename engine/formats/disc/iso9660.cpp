#include "engine/formats/disc/iso9660.h"

#include <sys/stat.h>

#include <algorithm>
#include <utility>

#include "common/archives/bytes.h"
#include "common/text/coding.h"
#include "engine/formats/disc/rock_ridge.h"

namespace {

constexpr size_t leastRecord = 34;

struct Record {
    uint64_t at = 0, length = 0;
    FileTime writeTime = NoTime;
    uint8_t flags = 0;
    bool isInterleaved = false;
    std::string_view name, field;

    enum : uint8_t { Hidden = 0x01, Folder = 0x02, Associated = 0x04, GoesOn = 0x80 };
};

// The bytes begin with a record. False when it does not fit into them.
bool parse(std::string_view bytes, Record& record) {
    const size_t size = bytes.empty() ? 0 : static_cast<uint8_t>(bytes[0]);
    if (size < leastRecord || size > bytes.size()) return false;
    ByteReader reader(bytes.substr(1, size - 1));
    const uint8_t ownAttributes = reader.u8();  // sectors in front of the contents
    record.at = (uint64_t{reader.u32()} + ownAttributes) * SectorSize;
    reader.skip(4);  // every number stands there in both byte orders
    record.length = reader.u32();
    reader.skip(4);
    record.writeTime = ReadIsoTime(reader.text(7));
    record.flags = reader.u8();
    record.isInterleaved = reader.u8() != 0;
    reader.skip(5);
    record.name = reader.text(reader.u8());
    if (record.name.size() % 2 == 0) reader.skip(1);
    const bool isWhole = record.name.size() <= size - 33;
    record.field = reader.text(reader.left());
    return isWhole;
}

// "README.TXT;1": the version is no part of the name. Neither is a point with nothing behind it.
void cutVersion(std::string& name, bool withPoint) {
    const size_t mark = name.find_last_of(";:");
    if (mark == name.npos || mark == 0 || mark + 1 == name.size()) return;
    if (name.find_first_not_of("0123456789", mark + 1) != name.npos) return;
    name.resize(mark);
    if (withPoint && name.size() > 1 && name.back() == '.') name.pop_back();
}

class Walk {
public:
    Walk(const DiscFile& file, bool isJoliet, DiscTree& tree) : m_file(file), m_isJoliet(isJoliet), m_tree(tree) {}

    void top(const IsoVolumes::Folder& folder) {
        std::string sector;
        Record self;
        const bool isThere = m_file.read(folder.at, SectorSize, sector) && parse(sector, self);
        if (!m_isJoliet && isThere) m_fieldBegin = RockRidgeBegin(self.field);
        walk(folder.at, folder.length, DiscTree::Top, 0);
        // Where the sectors have moved, other bytes may look like a folder that holds nothing, not even itself.
        const bool isFolder = isThere && self.name == std::string_view("\0", 1);
        m_tree.damaged |= !isFolder && m_tree.entries.empty();
    }

private:
    void walk(uint64_t at, uint64_t length, uint32_t folder, unsigned depth) {
        constexpr uint64_t block = 32 * SectorSize;
        if (length == 0 || !m_tree.enter(at, length, depth)) return;
        std::string bytes;
        Sectors sectors;
        for (uint64_t done = 0; done < length; done += block) {
            if (!m_file.read(at + done, std::min(block, length - done), bytes)) {
                m_tree.damaged = true;
                return;
            }
            for (size_t sector = 0; sector < bytes.size(); sector += SectorSize) {
                if (m_tree.stopped()) return;
                readSector(std::string_view(bytes).substr(sector, SectorSize), folder, depth, sectors);
            }
        }
    }

    // What the earlier sectors of a folder say about the next one.
    struct Sectors {
        bool goesOn = false;           // the last record's file has more parts
        bool wasEmpty = false;         // the last sector
        size_t room = 0, longest = 0;  // what it left, and the longest record so far
    };

    // No record crosses the end of a sector; a zero where one should begin ends it.
    void readSector(std::string_view sector, uint32_t folder, unsigned depth, Sectors& known) {
        // A folder begins with itself, and only its end may be empty, when one more record would have fitted in front
        // of that. Programs that copy a scratched disc put zeros where they could not read it.
        const bool isEmpty = sector[0] == 0;
        if (isEmpty ? !known.wasEmpty && known.room <= known.longest : known.wasEmpty) m_tree.damaged = true;
        known.wasEmpty = isEmpty;
        while (!sector.empty() && sector[0] != 0) {
            Record record;
            if (!parse(sector, record)) {
                m_tree.damaged = true;
                return;
            }
            const auto size = static_cast<uint8_t>(sector[0]);
            sector.remove_prefix(size);
            known.room = sector.size();
            known.longest = std::max<size_t>(known.longest, size);
            const bool isSelfOrAbove = record.name.size() == 1 && static_cast<uint8_t>(record.name[0]) <= 1;
            // What a Mac keeps beside a file's data has the same name, and stands in front of it.
            if (isSelfOrAbove || record.flags & Record::Associated) continue;
            if (known.goesOn)
                addExtent(m_tree.entries.back(), record);
            else if (!add(record, folder, depth))
                continue;
            known.goesOn = record.flags & Record::GoesOn;
        }
    }

    void addExtent(DiscEntry& entry, const Record& record) {
        if (record.isInterleaved) entry.isStrange = true;
        if (record.length == 0) return;
        m_tree.extents.push_back({record.at, record.length});
        entry.size += record.length;
        ++entry.extents;
    }

    std::string nameOf(const Record& record, const RockRidge& more) {
        const bool isFolder = record.flags & Record::Folder;
        std::string name;
        if (m_isJoliet) {
            name = DecodeBigEndian(record.name);
            cutVersion(name, false);
        } else {
            const std::string_view bytes = more.name.empty() ? record.name : more.name;
            if (!IsAscii(bytes)) m_tree.unmarked.emplace_back(bytes);
            name = m_tree.names.text(bytes);
            if (more.name.empty() && !isFolder) cutVersion(name, true);
        }
        return DiscName(std::move(name));
    }

    // True when the last entry is this record's file now.
    bool add(const Record& record, uint32_t folder, unsigned depth) {
        RockRidge more;
        if (!m_isJoliet && record.field.size() > m_fieldBegin)
            more = ReadRockRidge(m_file, record.field.substr(m_fieldBegin));
        m_tree.damaged |= more.isCut;
        m_hasMoved |= more.isMoved;
        if (more.isMoved) return false;
        DiscEntry entry;
        entry.folder = folder;
        entry.name = nameOf(record, more);
        if (entry.name.empty()) return false;
        entry.isFolder = record.flags & Record::Folder || more.movedTo;
        entry.isHidden = record.flags & Record::Hidden;
        entry.isStrange = more.isPacked;
        entry.writeTime = more.writeTime != NoTime ? more.writeTime : record.writeTime;
        entry.mode = more.mode;
        if (S_ISLNK(more.mode)) entry.link = m_tree.names.text(more.link);
        entry.firstExtent = static_cast<uint32_t>(m_tree.extents.size());
        const bool isFolder = entry.isFolder;
        if (!isFolder) addExtent(entry, record);
        m_tree.entries.push_back(std::move(entry));
        if (!isFolder) return true;
        const uint32_t below = m_tree.addFolder(folder, m_tree.entries.back().name);
        const size_t before = m_tree.entries.size();
        m_hasMoved = false;
        if (more.movedTo)
            walkMoved(uint64_t{more.movedTo} * SectorSize, below, depth);
        else
            walk(record.at, record.length, below, depth + 1);
        // It was made only to hold folders that lie too deep for ISO 9660, and these are shown where they belong.
        if (std::exchange(m_hasMoved, false) && m_tree.entries.size() == before) m_tree.entries.pop_back();
        return false;
    }

    // Only the folder itself knows how long it is.
    void walkMoved(uint64_t at, uint32_t folder, unsigned depth) {
        std::string sector;
        Record self;
        if (m_file.read(at, SectorSize, sector) && parse(sector, self))
            walk(at, self.length, folder, depth + 1);
        else
            m_tree.damaged = true;
    }

    const DiscFile& m_file;
    const bool m_isJoliet;
    DiscTree& m_tree;
    size_t m_fieldBegin = 0;
    bool m_hasMoved = false;  // the folder that is being walked has such that belong elsewhere
};

}  // namespace

IsoVolumes FindIsoVolumes(const DiscFile& file) {
    enum Kind : uint8_t { Boot, Primary, Supplementary, Partition };
    constexpr size_t sectors = 80, blockSize = 128, topFolder = 156, escapes = 88;
    IsoVolumes found;
    std::string sector;
    for (uint64_t number = 0; file.readDescriptor(number, sector); ++number) {
        if (sector.find_first_not_of('\0') == sector.npos) {
            found.lacksSome = true;
            continue;
        }
        if (sector.compare(1, 5, "CD001") != 0) break;
        const auto kind = static_cast<uint8_t>(sector[0]);
        if (kind > Partition) break;
        Record top;
        if (kind == Boot || kind == Partition || !parse(std::string_view(sector).substr(topFolder), top)) continue;
        if (ByteReader(std::string_view(sector).substr(blockSize)).u16() != SectorSize) continue;
        const bool isJoliet = sector[escapes] == '%' && sector[escapes + 1] == '/' &&
                              std::string_view("@CE").find(sector[escapes + 2]) != std::string_view::npos;
        if (!found.sectors && (kind == Primary || isJoliet))
            found.sectors = ByteReader(std::string_view(sector).substr(sectors)).u32();
        if (kind == Primary && !found.primary) found.primary = {top.at, top.length};
        if (kind == Supplementary && isJoliet) found.joliet = {top.at, top.length};
    }
    return found;
}

void ReadIsoFolders(const DiscFile& file, const IsoVolumes::Folder& top, bool isJoliet, DiscTree& tree) {
    Walk(file, isJoliet, tree).top(top);
}
