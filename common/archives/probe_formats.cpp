#include <bit>

#include "common/archives/floppy_table.h"
#include "common/archives/probe_parts.h"
#include "common/text/names.h"

namespace {

using Format = SevenZipFormatId;

constexpr size_t TrailerSize = 512;

bool isDiskImageMark(Bytes bytes) {
    return bytes.starts("koly\0\0\0\4\0\0\2\0");
}

Format archiveOrPackage(Bytes head) {
    if (head.has(4, "\xEF\xBE\xAD\xDENullsoftInst")) return Format::Nsis;
    if (head.starts("\xD0\xCF\x11\xE0\xA1\xB1\x1A\xE1")) return Format::Compound;
    if (isDiskImageMark(head) || head.starts("\x78\xDA\x63\x60\x18\x05\x43\x18")) return Format::Dmg;
    if (head.starts("\x8F\xAF\xAC\x84")) return Format::Ppmd;
    if (head.starts("\xED\xAB\xEE\xDB")) return Format::Rpm;
    if (head.starts("!<arch>\n")) return Format::Ar;
    if (head.starts("07070") || head.starts("\xC7\x71") || head.starts("\x71\xC7")) return Format::Cpio;
    if (head.starts("MSWIM\0\0\0")) return Format::Wim;
    if (head.starts("ITSF\3\0\0\0\x60\0\0\0")) return Format::Chm;
    if (head.starts("ITOLITLS\1\0\0\0\x28\0\0\0")) return Format::Hxs;
    if (head.starts("xar!\0\x1C")) return Format::Xar;
    return Format::None;
}

// A disk that got partitions later may keep the table and the name of the FAT that it had.
bool hasPartitions(Bytes head) {
    constexpr size_t tableAt = 446, entrySize = 16, tableEnd = 510, kindAt = 4, beginAt = 8, lengthAt = 12;
    constexpr uint8_t active = 0x80;
    bool isAny = false;
    for (size_t entry = tableAt; entry < tableEnd; entry += entrySize) {
        if (head.at(entry) != 0 && head.at(entry) != active) return false;
        isAny |= head.at(entry + kindAt) != 0 && head.u32(entry + beginAt) != 0 && head.u32(entry + lengthAt) != 0;
    }
    return isAny;
}

// Disks that old versions of DOS have formatted only have the table that describes them: bytes of a sector, sectors of
// a cluster, number of FATs, kind of disk. Where a disk has partitions, program code or zeros stand there.
bool hasFatTable(Bytes head) {
    const uint16_t sector = head.u16(11);
    return sector >= 512 && std::has_single_bit(sector) && std::has_single_bit(head.at(13)) &&
           (head.at(16) == 1 || head.at(16) == 2) && head.at(21) >= 0xF0;
}

// The list of a floppy disk's clusters begins with the kind of disk. Its first sector may have been lost, or be a
// program's own, as the oldest ones are. Of the kinds, FF is also what empty memory chips hold.
bool hasClusterListAt(Bytes head, size_t at) {
    const uint8_t kind = head.at(at);
    return (kind == 0xF0 || (kind >= 0xF8 && kind < 0xFF)) && head.has(at + 1, "\xFF\xFF");
}

bool isFat(Bytes head) {
    return head.has(54, "FAT") || head.has(82, "FAT") || hasFatTable(head);
}

Format fileSystemOrDisk(Bytes head) {
    if (head.starts("hsqs") || head.starts("sqsh") || head.starts("qshs") || head.starts("shsq"))
        return Format::SquashFs;
    if (head.has(16, "Compressed ROMFS")) return Format::CramFs;
    if (head.starts("KDMV")) return Format::Vmdk;
    if (head.has(64, "\x7F\x10\xDA\xBE")) return Format::Vdi;
    if (head.starts("QFI\xFB\0\0\0")) return Format::Qcow;
    if (head.starts("vhdxfile")) return Format::Vhdx;
    if (head.starts("conectix")) return Format::Vhd;
    if (head.has(512, "EFI PART\0\0\1\0")) return Format::Gpt;
    if (head.has(3, "NTFS    \0")) return Format::Ntfs;
    // The superblocks of Ext and HFS begin at 1024.
    if (head.has(1080, "\x53\xEF")) return Format::Ext;
    if ((head.has(1024, "BD") || head.has(1024, "H+") || head.has(1024, "HX")) &&
        (head.has(1026, "\0\4") || head.has(1026, "\0\5")))
        return Format::Hfs;
    // Every first sector from which a PC can start ends so.
    if (head.has(510, "\x55\xAA")) return isFat(head) && !hasPartitions(head) ? Format::Fat : Format::Mbr;
    // PC-98, MSX, X68000 and Atari ST use the FAT without that. Its name alone may also stand in a script in front of
    // an archive.
    return hasFatTable(head) ? Format::Fat : Format::None;
}

// Ids of capsules at the start and of firmware volumes behind 16 zero bytes, in their order on disk.
bool isUefiCapsule(Bytes head) {
    return head.starts("\xBD\x86\x66\x3B\x76\x0D\x30\x40\xB7\x0E\xB5\x51\x9E\x2F\xC5\xA0") ||
           head.starts("\x8B\xA6\x3C\x4A\x23\x77\xFB\x48\x80\x3D\x57\x8C\xC1\xFE\xC4\x4D") ||
           head.starts("\xB9\x82\x91\x53\xB5\xAB\x91\x43\xB6\x9A\xE3\xA9\x43\xF7\x2F\xCC");
}

bool isUefiVolume(Bytes head) {
    return head.has(16, "\xD9\x54\x93\x7A\x68\x04\x4A\x44\x81\xCE\x0B\xF6\x17\xD8\x90\xDF") ||
           head.has(16, "\x78\xE5\x8C\x8C\x3D\x8A\x1C\x4F\x99\x35\x89\x61\x85\xC3\x2D\xD3");
}

Format programOrMedia(Bytes head) {
    if (head.starts("\xCE\xFA\xED\xFE") || head.starts("\xCF\xFA\xED\xFE") || head.starts("\xFE\xED\xFA\xCE") ||
        head.starts("\xFE\xED\xFA\xCF"))
        return Format::MachO;
    if (head.starts("\xCA\xFE\xBA\xBE\0\0\0") || head.starts("\xB9\xFA\xF1\x0E")) return Format::Mub;
    if (isUefiCapsule(head)) return Format::UefiCapsule;
    if (isUefiVolume(head)) return Format::UefiVolume;
    if (head.starts("SZDD\x88\xF0\x27\x33\x41")) return Format::MsLz;
    if (head.starts("FLV\1")) return Format::Flv;
    return Format::None;
}

// Two or three bytes say too little; the name must agree.
Format withExtension(Bytes head, std::string_view path) {
    const std::string_view extension = extensionOf(path);
    const auto named = [extension](std::string_view wanted) { return EqualNoCase(extension, wanted); };
    if (head.starts("FWS") && named(".swf")) return Format::Swf;
    if ((head.starts("CWS") || head.starts("ZWS")) && named(".swf")) return Format::SwfCompressed;
    if (head.starts("VZ") && named(".te")) return Format::Te;
    if (head.starts("ER") && named(".apm")) return Format::Apm;
    if ((head.starts("\x64\x86") || head.starts("\x4C\x01")) && (named(".obj") || named(".o"))) return Format::Coff;
    return Format::None;
}

Format byTrailer(const ProbedFile& file) {
    if (file.depth() == ProbeDepth::Quick || file.size() < TrailerSize) return Format::None;
    const std::string trailer = file.read(file.size() - TrailerSize, TrailerSize);
    if (isDiskImageMark(Bytes(trailer))) return Format::Dmg;
    if (Bytes(trailer).starts("conectix")) return Format::Vhd;
    return Format::None;
}

}  // namespace

bool endsLikeMacImage(const ProbedFile& file) {
    return byTrailer(file) == Format::Dmg;
}

bool isUnreadDisk(const ProbedFile& file) {
    const Bytes head = file.head();
    if (head.starts("DOS") && head.at(3) < 8) return true;  // of the Amiga
    // The emulators' headers: FDI and HDI tell their own size and the disk's, D88 where its first track begins.
    constexpr uint32_t headerSize = 4096, firstTrack = 0x2B0;
    const uint32_t diskSize = head.u32(12);
    const bool isAnex = head.u32(8) == headerSize && diskSize != 0 &&
                        diskSize == uint64_t{head.u32(16)} * head.u32(20) * head.u32(24) * head.u32(28);
    const bool isD88 = head.has(17, "\0\0\0\0\0\0\0\0\0") && head.u32(32) == firstTrack;
    const bool isMac = (head.has(1024, "BD") && head.has(1024 + 23, "\0")) ||  // its blocks are multiples of 512
                       (head.starts("ER") && head.has(512, "PM\0\0"));         // with partitions, as on CDs
    // Quiet sounds and bright pictures have such bytes, too, but with an archive behind them hardly ever such a length.
    const bool lacksTable =
        !head.starts("MZ") && file.size() % 512 == 0 && (hasClusterListAt(head, 512) || hasClusterListAt(head, 1024));
    const bool isCopiedFloppy = head.starts("TD\0") || head.starts("IMD ") || head.starts("DMS!") ||
                                head.starts("2IMG") || head.starts("T98FDDIMAGE") || head.starts("VFD1.") ||
                                head.starts("\x0E\x0F\0");  // of an Atari ST
    const bool isLinux = head.starts("XFSB") || head.starts("-rom1fs-") || head.has(1024, "\xE2\xE1\xF5\xE0");
    return isAnex || isD88 || isMac || lacksTable || isCopiedFloppy || isLinux || head.has(171, "DIFC HEADER");
}

std::optional<Finding> sevenZipFamily(const ProbedFile& file) {
    const Bytes head = file.head();
    Format format = archiveOrPackage(head);
    // Images of whole disks hold file systems: what stands at their end is asked before what stands inside.
    if (format == Format::None) format = byTrailer(file);
    if (format == Format::None) format = fileSystemOrDisk(head);
    if (format == Format::None && !FloppyTable(file.size(), head).empty()) format = Format::Fat;
    if (format == Format::None) format = programOrMedia(head);
    if (format == Format::None) format = withExtension(head, file.path());
    if (format == Format::None) return {};
    return Finding{ArchiveTypeCode::SevenZip, TarArchiveKind::Unknown, format};
}
