/*
 * Reads the folders of a UDF volume into a DiscTree, or only finds where its partitions end.
 * Volume goes from an anchor to a list of descriptors, which gives the partitions and the place of
 * the file set, and from there through the top folder down the tree. Each step checks the
 * descriptor it reads and falls back on another anchor or the reserve list as long as no folders
 * were found. Places in the volume count within a partition, so readSequence must have filled
 * m_partitions before offset() can turn them into bytes of the image. Below the top folder, damage
 * is noted in the tree and reading goes on with what is left.
 */
#include "engine/formats/disc/udf.h"

#include <algorithm>
#include <array>
#include <optional>
#include <vector>

#include "common/archives/bytes.h"
#include "common/text/coding.h"

namespace {

// Compared with the answer of tagOf. An empty answer equals none of them, so a descriptor with a
// wrong check fails each comparison without a test of its own.
enum Tag : uint16_t {
    Anchor = 2,
    Pointer = 3,
    Partition = 5,
    LogicalVolume = 6,
    FileSet = 256,
    FileIdentifier = 257,
    MoreExtents = 258,
    FileEntry = 261,
    LongFileEntry = 266
};

// 0x40000800 is an extent of kind 1 with 0x800 = 2048 bytes.
constexpr uint32_t lengthBits = 0x3FFFFFFF;  // of an extent; above them stands its kind
// Lengths come from the image; without a limit a damaged one would ask for up to a gigabyte of
// memory.
constexpr size_t mostBytes = 1024 * 1024;    // of anything but a folder
// Descriptors can point back to earlier ones, and without a limit such a ring would never end.
constexpr int mostLinks = 1000;              // in a chain of descriptors

// CRC with the polynomial 0x1021, highest bit first, beginning with 0. The table holds the effect
// of each byte: 1 is shifted up to 0x8000, and the eighth step drops that bit and leaves 0x1021.
// Bits above the sixteenth gather in value on the way and are cut off by the cast.
uint16_t crcOf(std::string_view bytes) {
    static const auto table = [] {
        std::array<uint16_t, 256> values{};
        for (unsigned byte = 0; byte < values.size(); ++byte) {
            unsigned value = byte << 8;
            for (int bit = 0; bit < 8; ++bit) value = value << 1 ^ (value & 0x8000 ? 0x1021 : 0);
            values[byte] = static_cast<uint16_t>(value);
        }
        return values;
    }();
    uint16_t crc = 0;
    for (const char byte : bytes)
        crc = static_cast<uint16_t>(crc << 8 ^ table[(crc >> 8 ^ static_cast<uint8_t>(byte)) & 0xFF]);
    return crc;
}

// substr throws when it begins behind the end, so the place is held to the size.
uint16_t u16(std::string_view bytes, size_t at) {
    return ByteReader(bytes.substr(std::min(at, bytes.size()))).u16();
}
uint32_t u32(std::string_view bytes, size_t at) {
    return ByteReader(bytes.substr(std::min(at, bytes.size()))).u32();
}

// The kind of descriptor that stands here; nothing when its check is wrong.
std::optional<uint16_t> tagOf(std::string_view bytes) {
    constexpr size_t own = 16;
    if (bytes.size() < own) return std::nullopt;
    const size_t length = u16(bytes, 10);
    // The check covers only the bytes behind the tag, as many as the tag says. A sector of zeros
    // passes, with length 0 and check 0, but gives kind 0, which is none of those in Tag.
    if (length > bytes.size() - own || crcOf(bytes.substr(own, length)) != u16(bytes, 8)) return std::nullopt;
    return u16(bytes, 0);
}

// The length still has the kind of the extent in its two highest bits; whoever uses it must mask
// them. The partition is an index into m_partitions, not the number that the partition's own
// descriptor bears.
struct Place {  // within a partition
    uint32_t length = 0, block = 0;
    uint16_t partition = 0;
};

Place longPlace(std::string_view bytes, size_t at) {
    return {u32(bytes, at), u32(bytes, at + 4), u16(bytes, at + 8)};
}

class Volume {
public:
    Volume(const DiscFile& file, DiscTree& tree) : m_file(file), m_tree(tree) {}

    // The file set is read as part of the search, so that a list which leads to no folders is
    // given up for the next one.
    bool read() {
        return find([this] { return readFileSet(); });
    }
    // Here any list with usable partitions will do; 0 says that there is none.
    uint64_t end() {
        return find([] { return true; }) ? m_end : 0;
    }

private:
    // The first list of descriptors that can be read and is the right one.
    template <typename IsRight>
    bool find(const IsRight& isRight) {
        for (const uint64_t sector : anchors()) {
            std::string bytes;
            if (!m_file.read(sector * SectorSize, SectorSize, bytes) || tagOf(bytes) != Anchor) continue;
            constexpr size_t first = 16, reserve = 24;
            // An anchor names two copies of the list, each by length and then sector.
            for (const size_t sequence : {first, reserve}) {
                if (readSequence(u32(bytes, sequence + 4), u32(bytes, sequence)) && isRight()) return true;
            }
        }
        return false;
    }

    std::vector<uint64_t> anchors() const {
        const uint64_t sectors = m_file.size() / SectorSize;
        std::vector<uint64_t> places = {m_file.session() + 256};
        // The size must be tested first, as the subtraction would wrap around on a small image.
        // One of 1000 sectors whose session begins at 0 is tried at 256, 999 and 743.
        if (sectors > 257) places.insert(places.end(), {sectors - 1, sectors - 257});
        return places;
    }

    // The descriptors that say where the partitions and the first folder are.
    bool readSequence(uint64_t sector, uint64_t length) {
        struct Start {
            uint16_t number;
            uint32_t sector;
        };
        std::vector<Start> starts;
        std::string volume, bytes;
        int links = 0;
        // The limit counts every descriptor, not only the pointers. A sector that cannot be read
        // gives up the whole list, so that find() can try the other copy.
        for (uint64_t end = sector + length / SectorSize; sector < end && ++links < mostLinks; ++sector) {
            if (!m_file.read(sector * SectorSize, SectorSize, bytes)) return false;
            const auto tag = tagOf(bytes);
            if (tag == Partition) {
                starts.push_back({u16(bytes, 22), u32(bytes, 188)});
                // A partition from sector 257 with 1000 sectors ends at 1257, the first sector
                // behind it.
                m_end = std::max(m_end, uint64_t{u32(bytes, 188)} + u32(bytes, 192));
            }
            if (tag == LogicalVolume) volume = bytes;
            if (tag == Pointer && u32(bytes, 20)) {
                end = uint64_t{u32(bytes, 24)} + u32(bytes, 20) / SectorSize;
                // One less, because the loop adds one before it reads again. For a target of 0 the
                // unsigned number wraps around and comes back to 0.
                sector = uint64_t{u32(bytes, 24)} - 1;
            }
        }
        constexpr size_t blockSize = 212, fileSetAt = 248, mapCount = 268, maps = 440, mapSize = 6;
        // offset() multiplies blocks by SectorSize, so a volume with blocks of another size cannot
        // be read.
        if (volume.empty() || u32(volume, blockSize) != SectorSize) return false;
        m_fileSet = longPlace(volume, fileSetAt);
        m_partitions.clear();
        size_t at = maps;
        // Maps of other types stand for virtual partitions, which nothing here reads.
        for (uint32_t map = 0; map < u32(volume, mapCount) && at + mapSize <= volume.size() && volume[at] == 1; ++map) {
            // Places name a partition by its position among the maps, while the map gives the
            // number in the partition's descriptor. If the first map says 5, partition 0 of a
            // Place is the one with number 5.
            const auto start = std::find_if(starts.begin(), starts.end(),
                                            [&](const Start& start) { return start.number == u16(volume, at + 4); });
            if (start == starts.end()) return false;
            m_partitions.push_back(start->sector);
            at += mapSize;
        }
        // readFileSet calls offset() with this place without another test.
        return m_fileSet.partition < m_partitions.size();
    }

    // The partition must have been checked against m_partitions. With a partition from sector 257,
    // block 2 is sector 259.
    uint64_t offset(const Place& place) const {
        return (uint64_t{m_partitions[place.partition]} + place.block) * SectorSize;
    }

    bool readFileSet() {
        std::string bytes;
        constexpr size_t topFolder = 400;
        const size_t before = m_tree.entries.size();
        Node node;
        const bool isThere = m_file.read(offset(m_fileSet), SectorSize, bytes) && tagOf(bytes) == FileSet &&
                             readNode(longPlace(bytes, topFolder), node) && node.isFolder;
        if (isThere)
            readFolder(node, longPlace(bytes, topFolder), DiscTree::Top, 0);
        else
            m_tree.damaged = true;
        // An empty volume is right as long as nothing was damaged. After damage, a list counts
        // only when it brought entries.
        return !m_tree.damaged || m_tree.entries.size() > before;
    }

    struct Node {
        std::vector<DiscExtent> extents;
        uint64_t size = 0;
        FileTime writeTime = NoTime;
        bool isFolder = false, isStrange = false;
    };

    bool readNode(const Place& place, Node& node) const {
        const uint32_t length = place.length & lengthBits;
        std::string bytes;
        if (length == 0 || length > mostBytes || place.partition >= m_partitions.size()) return false;
        const uint64_t at = offset(place);
        if (!m_file.read(at, length, bytes)) return false;
        const auto tag = tagOf(bytes);
        const bool isLong = tag == LongFileEntry;
        // A descriptor also says in which block it stands. When that is another one, it was not
        // written for this place, even if its check is right.
        if ((tag != FileEntry && !isLong) || u32(bytes, 12) != place.block) return false;
        enum Type : uint8_t { Folder = 4, File = 5, Recording = 249 };  // recorders of video make the last one
        const auto type = static_cast<uint8_t>(bytes[27]);
        node.isFolder = type == Folder;
        // Type 0 passes as a file. Other unknown types stay in the tree, marked as strange, so
        // that they are listed but not extracted.
        node.isStrange = !node.isFolder && type != File && type != Recording && type != 0;
        node.size = ByteReader(std::string_view(bytes).substr(56)).u64();
        node.writeTime = readTime(std::string_view(bytes).substr(isLong ? 92 : 84));
        const size_t lengths = isLong ? 208 : 168;
        // Behind the fixed part stand two lengths, then the extended attributes, then the extents.
        // A FileEntry with 20 bytes of attributes has its extents at 168 + 8 + 20 = 196. In 64
        // bits the sum cannot wrap around.
        const uint64_t extentsAt = uint64_t{lengths} + 8 + u32(bytes, lengths), room = u32(bytes, lengths + 4);
        if (extentsAt > bytes.size() || room > bytes.size() - extentsAt) return false;
        const int kind = u16(bytes, 34) & 7;
        constexpr int inside = 3;
        // Small contents stand in the descriptor itself, in place of the list of extents. They
        // become one extent that points there, and need not begin with a sector.
        if (kind == inside)
            node.extents.push_back({at + extentsAt, room});
        else if (!readExtents(bytes.substr(extentsAt, room), kind, place.partition, node.extents))
            node.isStrange = true;
        fitExtents(node);
        return true;
    }

    // A file's last extent may have room behind the file.
    static void fitExtents(Node& node) {
        // With a size of 3000, two extents of 2048 become 2048 and 952. With a size of 1000 the
        // second becomes 0 and is removed. When the extents hold less than the size, the file is
        // marked as strange.
        uint64_t left = node.size;
        for (DiscExtent& extent : node.extents) {
            extent.length = std::min(extent.length, left);
            left -= extent.length;
        }
        if (left > 0) node.isStrange = true;
        std::erase_if(node.extents, [](const DiscExtent& extent) { return extent.length == 0; });
    }

    bool readExtents(std::string bytes, int kind, uint16_t partition, std::vector<DiscExtent>& extents) const {
        enum Kind { Short, Long };
        enum State : uint32_t { Recorded, NotRecorded, NotAllocated, Continued };
        if (kind != Short && kind != Long) return false;
        // A short form lacks the partition and means that of the descriptor itself; a long one
        // names its own.
        const size_t step = kind == Short ? 8 : 16;
        int links = 0;
        for (size_t at = 0; at + step <= bytes.size();) {
            const Place place =
                kind == Short ? Place{u32(bytes, at), u32(bytes, at + 4), partition} : longPlace(bytes, at);
            const uint32_t length = place.length & lengthBits, state = place.length >> 30;
            at += step;
            if (length == 0) break;
            if (place.partition >= m_partitions.size()) return false;
            // Both kinds without recorded contents become extents that are not stored, and are
            // written as holes.
            if (state != Continued) {
                extents.push_back({offset(place), length, state == Recorded});
                continue;
            }
            std::string more;
            if (++links > mostLinks || length > mostBytes || !m_file.read(offset(place), length, more)) return false;
            constexpr size_t header = 24;
            if (tagOf(more) != MoreExtents || more.size() < header) return false;
            // The continuation replaces the list, so whatever stood behind the reference to it is
            // dropped, and reading starts again at its first extent.
            bytes = more.substr(header, u32(more, 20));
            at = 0;
        }
        return true;
    }

    static FileTime readTime(std::string_view bytes) {
        ByteReader reader(bytes);
        constexpr int unknownZone = -2047;
        int zone = reader.u16() & 0xFFF;
        // The zone is a signed number of 12 bits, in minutes: 0xFC4 is 4036, and less 4096 gives
        // -60, one hour west.
        if (zone >= 0x800) zone -= 0x1000;
        // Initializers in braces are evaluated from left to right, so the reader takes the bytes
        // in the order in which they stand.
        DiscTime time{.year = reader.u16(), .month = reader.u8(), .day = reader.u8(), .hour = reader.u8()};
        time.minute = reader.u8();
        time.second = reader.u8();
        time.zone = zone == unknownZone ? 0 : zone;
        return time.time();
    }

    static std::string decodeName(std::string_view bytes) {
        enum : uint8_t { OneByte = 8, TwoBytes = 16 };
        if (bytes.size() < 2) return {};
        const auto form = static_cast<uint8_t>(bytes[0]);
        bytes.remove_prefix(1);
        if (form == TwoBytes) return DiscName(DecodeBigEndian(bytes));
        // In this form each byte is a character of its own, from U+0000 to U+00FF. A name in an
        // unknown form comes back empty, and readChildren leaves it out.
        std::u16string text;
        for (const char letter : bytes) text += static_cast<uint8_t>(letter);
        return form == OneByte ? DiscName(Utf16ToUtf8(text)) : "";
    }

    struct Child {
        std::string name;
        Place place;
        bool isHidden;
    };

    void readFolder(const Node& folder, const Place& place, uint32_t number, unsigned depth) {
        if (!m_tree.enter(offset(place), folder.size, depth)) return;
        // By its own number: the contents need it before the folder's entry is made.
        for (const Child& child : readChildren(folder)) {
            if (m_tree.stopped()) return;
            Node node;
            if (!readNode(child.place, node)) {
                // A child that cannot be read costs only itself; the others in the folder are
                // still taken.
                m_tree.damaged = true;
                continue;
            }
            if (node.isFolder) readFolder(node, child.place, m_tree.addFolder(number, child.name), depth + 1);
            add(child, node, number);
        }
    }

    std::vector<Child> readChildren(const Node& folder) {
        std::string bytes, part;
        std::vector<Child> children;
        // The extents are joined before anything is read from them, because a record may go over
        // the end of one. If one is lost, the places of later records are uncertain, and the
        // folder is left without children.
        for (const DiscExtent& extent : folder.extents) {
            if (!extent.isStored || !m_file.read(extent.at, extent.length, part)) {
                m_tree.damaged = true;
                return children;
            }
            bytes += part;
        }
        std::string_view rest = bytes;
        enum : uint8_t { Hidden = 1, Deleted = 4, Above = 8 };
        constexpr size_t fixed = 38;
        while (rest.size() >= fixed) {
            const size_t nameLength = static_cast<uint8_t>(rest[19]), nameAt = fixed + u16(rest, 36);
            // Records are filled up to a multiple of four: a name of 11 bytes with nothing in
            // front of it gives 38 + 11 = 49, and so 52.
            const size_t size = (nameAt + nameLength + 3) & ~size_t{3};
            // Only zeros may follow the last name. Programs that copy a scratched disc put them where they could not
            // read a sector, too.
            const bool isSectorsBegin = (bytes.size() - rest.size()) % SectorSize == 0;
            // Zeros from the beginning of a sector on do not end the loop here. They go on to the
            // next test, where they are no FileIdentifier, and so the folder is marked as damaged.
            if (!isSectorsBegin && rest.find_first_not_of('\0') == rest.npos) break;
            // The check may cover more bytes than the record seems to have, so tagOf gets the
            // longer of the two; substr holds it to what is left.
            if (size > rest.size() ||
                tagOf(rest.substr(0, std::max(size, 16 + size_t{u16(rest, 10)}))) != FileIdentifier) {
                m_tree.damaged = true;
                break;
            }
            const auto flags = static_cast<uint8_t>(rest[18]);
            std::string name = decodeName(rest.substr(nameAt, nameLength));
            // Deleted records and the one for the folder above are still checked and passed over
            // by their size, but are no children.
            if (!(flags & (Deleted | Above)) && !name.empty())
                children.push_back({std::move(name), longPlace(rest, 20), (flags & Hidden) != 0});
            rest.remove_prefix(size);
        }
        return children;
    }

    void add(const Child& child, const Node& node, uint32_t folder) {
        DiscEntry entry;
        entry.folder = folder;
        entry.name = child.name;
        entry.writeTime = node.writeTime;
        entry.isFolder = node.isFolder;
        entry.isHidden = child.isHidden;
        entry.isStrange = node.isStrange;
        if (!node.isFolder) {
            entry.size = node.size;
            // Taken before the node's extents are appended, so that it is the index of the first
            // of them.
            entry.firstExtent = static_cast<uint32_t>(m_tree.extents.size());
            entry.extents = static_cast<uint32_t>(node.extents.size());
            m_tree.extents.insert(m_tree.extents.end(), node.extents.begin(), node.extents.end());
        }
        m_tree.entries.push_back(std::move(entry));
    }

    const DiscFile& m_file;
    DiscTree& m_tree;
    std::vector<uint32_t> m_partitions;  // first sectors, by the number in a Place
    uint64_t m_end = 0;                  // the sector behind the last one of any partition
    Place m_fileSet;
};

}  // namespace

bool IsUdf(const DiscFile& file) {
    std::string sector;
    bool lacksOne = false;
    for (uint64_t number = 0; file.readDescriptor(number, sector); ++number) {
        const std::string_view mark = std::string_view(sector).substr(1, 5);
        if (mark == "NSR02" || mark == "NSR03") return true;
        // A descriptor lost on the way here may have been the mark of UDF, so a volume with such a
        // gap is taken for one. Without a gap it is known to have none.
        if (mark == "TEA01") return lacksOne;  // the last one
        const bool isLost = sector.find_first_not_of('\0') == sector.npos;
        lacksOne |= isLost;
        if (!isLost && mark != "CD001" && mark != "BEA01" && mark != "BOOT2" && mark != "CDW02") return false;
    }
    return false;
}

bool ReadUdfFolders(const DiscFile& file, DiscTree& tree) {
    return Volume(file, tree).read();
}

uint64_t UdfEnd(const DiscFile& file) {
    // The tree stays empty, since end() stops before any folder is read.
    DiscTree none(0);
    return Volume(file, none).end();
}
