/*
 * Shows a FAT image in a form that the 7-Zip engine accepts, and looks for signs of damage or use
 * in one. AsFatOfPc gathers a mended first sector and, for lost sectors of the first table, those
 * of the second, and has WithOtherBlocks lay them over the image. HasLostFolders and
 * HasUsedClusters only read, and answer false where the layout is not known. The three share
 * Layout, which works out from the first sector where tables, top folder and clusters lie.
 */
#include "engine/formats/sevenzip/fat_image.h"

#include <algorithm>
#include <bit>
#include <set>
#include <string>
#include <vector>

#include "common/archives/floppy_table.h"
#include "common/archives/placed_bytes.h"
#include "engine/formats/sevenzip/other_blocks.h"
#include "engine/formats/sevenzip/streams.h"

namespace sz {

namespace {

constexpr size_t block = 512;  // the smallest sector

// Places and sizes are in bytes. With sectors of 512, one reserved sector, two tables of 9 sectors
// and 224 entries on top, tableAt is 512, topAt 9728, topSize 7168 and firstClusterAt 16896.
struct Layout {
    uint64_t cluster = 0, tableAt = 0, tableSize = 0, topAt = 0, topSize = 0, firstClusterAt = 0;
    unsigned tables = 0;
    bool hasTable = false, isKnown = false;  // the latter with a top folder in front of the clusters

    explicit Layout(std::string_view start) {
        const Bytes head(start);
        constexpr size_t entrySize = 32;
        const uint16_t sector = head.u16(11);
        cluster = uint64_t{head.at(13)} * sector;
        tables = head.at(16);
        tableAt = uint64_t{head.u16(14)} * sector;
        tableSize = uint64_t{head.u16(22) ? head.u16(22) : head.u32(36)} * sector;
        topAt = tableAt + tables * tableSize;
        topSize = head.u16(17) * entrySize;
        firstClusterAt = topAt + topSize;
        // has_single_bit is false for 0, so with hasTable a cluster is never 0 bytes long and may
        // be divided by.
        const bool hasSizes = sector >= block && std::has_single_bit(sector) && std::has_single_bit(head.at(13));
        hasTable = hasSizes && tables && tableSize;
        // FAT32 tells no entries for a top folder, so it has a table but is not known here.
        isKnown = hasTable && topSize;
    }
    explicit Layout(InStream& image) : Layout(std::string_view(BytesAt(image, 0, block))) {}
};

// Programs that copy a damaged disk fill up what they cannot read, with zeros or a short text again and again.
bool isLost(std::string_view sector) {
    constexpr size_t longestText = 16;
    // Comparing the sector with itself moved by 16 bytes finds any text whose length divides 16, a
    // single byte included. The size is tested first, since substr would throw on a sector shorter
    // than 16.
    return sector.size() == block && sector.substr(longestText) == sector.substr(0, block - longestText);
}

// The first sector with all that the engine asks for. Its own is empty when it may stay.
std::string startOfPc(InStream& image, bool& isDamaged) {
    constexpr std::string_view jump = "\xEB\x3C\x90", mark = "\x55\xAA";
    constexpr size_t tableAt = 11, headSize = 4 * block;
    const std::string head = BytesAt(image, 0, headSize);
    std::string start = head.substr(0, block);
    const bool isOfPc = start.starts_with(jump) && start.ends_with(mark);
    // Empty also when the image is shorter than a sector. A sector with a known layout but without
    // the jump or the mark goes on and gets just those two.
    if (start.size() < block || (isOfPc && Layout(start).isKnown)) return {};
    if (!Layout(start).isKnown) {
        uint64_t size = 0;
        image.Seek(0, SEEK_END, &size);
        const std::string table = FloppyTable(size, Bytes(head));
        if (table.empty()) return {};
        // Has to be asked before the table is put in, which would break the repetition.
        isDamaged = isLost(start);
        start.replace(tableAt, table.size(), table);
    }
    return start.replace(0, jump.size(), jump).replace(block - mark.size(), mark.size(), mark);
}

}  // namespace

FatImage AsFatOfPc(const Ref<InStream>& image) {
    constexpr uint64_t mostOfTable = 8 << 20;  // that of a large disk would take long
    OtherBlocks others;
    bool isDamaged = false;
    std::string start = startOfPc(*image.get(), isDamaged);
    // The mended sector is used if there is one, as the image's own may lack the sizes. It is
    // moved away only after this.
    const Layout disk = start.empty() ? Layout(*image.get()) : Layout(start);
    if (!start.empty()) others[0].bytes = std::move(start);
    const uint64_t end = disk.hasTable && disk.tables > 1 ? std::min(disk.tableSize, mostOfTable) : 0;
    for (uint64_t at = 0; at < end; at += block) {
        const uint64_t first = disk.tableAt + at, second = first + disk.tableSize;
        const std::string own = BytesAt(*image.get(), first, block);
        // Entries that all end a chain are bytes of FF, which would look like a repeated text. The
        // first sector is left out of this test because its second byte is FF in any case.
        const bool holdsSmallFiles = at != 0 && own.substr(0, 2).ends_with('\xFF');  // each ends in its first cluster
        if (holdsSmallFiles || !isLost(own) || isLost(BytesAt(*image.get(), second, block))) continue;
        // A sector is a multiple of 512 bytes here, so both places divide without a remainder.
        others[first / block].from = second / block;
        // Elsewhere zeros may be true: a stick that was pulled out early can have older ones in its second table.
        isDamaged |= at == 0 || own[0] != 0;
    }
    return {WithOtherBlocks(image, block, std::move(others)), isDamaged};
}

bool HasLostFolders(InStream& image) {
    constexpr size_t entrySize = 32, typeAt = 11, clusterAt = 26, firstCluster = 2;
    constexpr uint8_t folder = 0x10, longName = 0x0F, deleted = 0xE5;
    const Layout disk(image);
    if (!disk.isKnown) return false;
    // Each first cluster is visited once, so folders that name each other cannot keep the loop
    // going.
    std::set<uint16_t> seen;
    std::vector<std::string> open = {BytesAt(image, disk.topAt, disk.topSize)};
    while (!open.empty()) {
        // Moved out before the loop, because push_back below may move the vector's strings while
        // `entries` still reads this one.
        const std::string bytes = std::move(open.back());
        open.pop_back();
        const Bytes entries(bytes);
        for (size_t at = 0; at + entrySize <= bytes.size() && entries.at(at); at += entrySize) {
            const uint8_t first = entries.at(at), type = entries.at(at + typeAt);
            const uint16_t number = entries.u16(at + clusterAt);
            const bool isFolder = first != deleted && first != '.' && type != longName && type & folder;
            if (!isFolder || number < firstCluster || !seen.insert(number).second) continue;
            // Clusters are counted from 2. With firstClusterAt 16896 and clusters of 512, number 5
            // lies at 16896 + 3 * 512 = 18432.
            const uint64_t place = disk.firstClusterAt + (number - firstCluster) * disk.cluster;
            open.push_back(BytesAt(image, place, disk.cluster));
            const uint16_t itself = Bytes(open.back()).u16(clusterAt);  // some programs leave it out
            if (!open.back().starts_with(". ") || (itself && itself != number)) return true;
        }
    }
    return false;
}

bool HasUsedClusters(InStream& image) {
    constexpr uint64_t mostOf12Bits = 4084;
    const Layout disk(image);
    if (!disk.isKnown) return false;
    uint64_t size = 0;
    image.Seek(0, SEEK_END, &size);
    const std::string bytes = BytesAt(image, disk.tableAt, disk.tableSize);
    const Bytes table(bytes);
    // Counted from the length of the image, not from what the first sector says. This also decides
    // between entries of 12 and 16 bits.
    const uint64_t clusters = size > disk.firstClusterAt ? (size - disk.firstClusterAt) / disk.cluster : 0;
    const bool isShort = clusters <= mostOf12Bits;
    for (uint64_t number = 2; number < clusters + 2; ++number) {
        // Two short entries share 3 bytes. Number 2 is read at 3 and takes the lower 12 bits,
        // number 3 at 4 and takes the upper 12.
        const unsigned pair = table.u16(isShort ? number + number / 2 : number * 2);
        const unsigned next = !isShort ? pair : number % 2 ? pair >> 4 : pair & 0xFFF;
        // 0 is a free cluster and FF7 or FFF7 a bad one, so neither counts as used.
        if (next != 0 && next != (isShort ? 0xFF7 : 0xFFF7)) return true;
    }
    return false;
}

}  // namespace sz
