/*
 * Rebuilds the description of a FAT floppy from a list of known disks, one of which must match in
 * both image size and kind byte.
 */
#include "common/archives/floppy_table.h"

#include "common/archives/bytes.h"

std::string FloppyTable(uint64_t imageSize, Bytes head) {
    constexpr uint8_t tables = 2;
    constexpr uint16_t reserved = 1;
    static constexpr struct {
        uint16_t sectors, sectorSize;
        uint8_t kind, inCluster;
        uint16_t topEntries, tableSectors;
    } disks[] = {
        {2880, 512, 0xF0, 1, 224, 9}, {5760, 512, 0xF0, 2, 240, 9},  {2400, 512, 0xF9, 1, 224, 7},
        {1440, 512, 0xF9, 2, 112, 3}, {1280, 512, 0xFB, 2, 112, 2},  {720, 512, 0xFD, 2, 112, 2},
        {360, 512, 0xFC, 1, 64, 2},   {1232, 1024, 0xFE, 1, 192, 2},  // the latter of PC-98
        {320, 512, 0xFE, 1, 64, 1},
    };
    for (const auto& disk : disks) {
        // With one reserved sector, the table of clusters begins one sector into the image. The
        // kind byte alone is ambiguous: 0xF0 fits two rows, and only 2880 * 512 = 1474560 bytes
        // picks the first.
        const bool isThisKind = head.at(disk.sectorSize) == disk.kind && head.has(disk.sectorSize + 1, "\xFF\xFF");
        if (imageSize != uint64_t{disk.sectors} * disk.sectorSize || !isThisKind) continue;
        ByteWriter table;
        table.u16(disk.sectorSize).u8(disk.inCluster).u16(reserved).u8(tables).u16(disk.topEntries).u16(disk.sectors);
        table.u8(disk.kind).u16(disk.tableSectors);
        return table.bytes;
    }
    return {};
}
