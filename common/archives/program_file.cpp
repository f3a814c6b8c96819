/*
 * Parses Windows programs from bytes in memory, with two thin readers that fetch those bytes from
 * disk. peInfo works on the head that ProbedFile keeps, so a section entry beyond it is left out.
 * sfxBlock judges a block by its first letters, and ReadSfxBlock tries both block sizes before the
 * archive until one fits.
 */
#include "common/archives/program_file.h"

#include <fcntl.h>

#include <algorithm>

#include "common/archives/probe_parts.h"
#include "common/archives/sfx_settings.h"
#include "common/base/descriptor.h"

namespace {

constexpr uint16_t LibraryFlag = 0x2000;

// Where the entry for the certificates stands, counted from the PE header; 0 for machines without a name.
uint32_t certificateEntry(uint16_t machine) {
    switch (machine) {
        case 0x014C:  // i386
        case 0x01C0:  // ARM
            return 152;
        case 0x8664:  // AMD64
        case 0x0200:  // IA64
        case 0xAA64:  // ARM64
        case 0xA641:  // ARM64EC
        case 0xA64E:  // ARM64X
            return 168;
        default:
            return 0;
    }
}

}  // namespace

std::optional<PeInfo> peInfo(Bytes head) {
    const uint32_t header = head.u32(0x3C);
    if (!head.starts("MZ") || header == 0 || !head.has(header, "PE\0\0")) return {};
    PeInfo info;
    info.machine = head.u16(header + 4);
    info.isLibrary = head.u16(header + 22) & LibraryFlag;
    info.fileAlignment = head.u32(header + 60);
    // With 0 for an unknown machine the checksum and certificate fields stay 0, while the sections
    // are still read.
    if (const uint32_t entry = certificateEntry(info.machine)) {
        info.checksumAt = header + 88;
        info.checksum = head.u32(info.checksumAt);
        info.certificateTableAt = header + entry;
        info.certificateOffset = head.u32(info.certificateTableAt);
        info.certificateSize = head.u32(info.certificateTableAt + 4);
    }
    // With the header at 128 and an optional header of 240 bytes, the table of sections begins at
    // 392.
    const size_t sections = header + 24 + head.u16(header + 20);
    for (size_t i = 0; i < head.u16(header + 6); ++i) {
        const size_t section = sections + i * 40;
        if (section + 40 > head.size()) break;
        const uint64_t size = head.u32(section + 16), offset = head.u32(section + 20);
        // Sections may stand in any order, so the furthest end wins: 512 bytes at 1024 and 256 at
        // 1536 give 1792.
        if (size) info.end = std::max(info.end, offset + size);
        if (size && head.has(section, ".rsrc")) info.resources = offset;
    }
    return info;
}

std::optional<PeInfo> ReadPeInfo(int descriptor) {
    const ProbedFile file(descriptor);
    return peInfo(file.head());
}

std::optional<SfxBlock> sfxBlock(Bytes block) {
    if (!block.starts("BUDLHA") && !block.starts("BUDZIP") && !block.starts("BUDCAB")) return {};
    const bool wide = block.at(7) == 'U';
    return SfxBlock{wide, block.u32(wide ? 800 : 412)};
}

std::optional<SfxBlock> ReadSfxBlock(const ArcFile& archive) {
    if (archive.container != ArcFile::SelfExtractor) return {};
    const Descriptor descriptor(::open(archive.path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY));
    if (!descriptor) return {};
    const ProbedFile file(descriptor.get());
    for (const size_t size : {SfxBlockSize, WideSfxBlockSize}) {
        // Keeps the unsigned subtraction below from wrapping.
        if (archive.dataOffset < size) continue;
        const std::string bytes = file.read(archive.dataOffset - size, size);
        const std::optional<SfxBlock> block = sfxBlock(Bytes(bytes));
        // The letters could stand at the other size's distance by chance, so a block counts only
        // when its own mark agrees with the size it was read as.
        if (block && block->wide == (size == WideSfxBlockSize)) return block;
    }
    return {};
}
