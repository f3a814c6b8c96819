#include "common/archives/probe_parts.h"

namespace {

constexpr size_t TarBlock = 512;

bool isDigit(uint8_t byte) {
    return byte >= '0' && byte <= '9';
}

// The header's bytes with the checksum's own place counted as blanks. Old writers summed signed bytes.
bool tarChecksumIsRight(Bytes block) {
    if (block.size() < TarBlock) return false;
    uint32_t wanted = 0;
    bool digits = false;
    for (size_t i = 148; i < 156; ++i) {  // the checksum
        const uint8_t byte = block.at(i);
        if (byte >= '0' && byte <= '7') {
            wanted = wanted * 8 + (byte - '0');
            digits = true;
        } else if (byte != ' ' || digits) {
            break;
        }
    }
    if (!digits) return false;
    uint32_t sum = 0;
    int32_t signedSum = 0;
    for (size_t i = 0; i < TarBlock; ++i) {
        const uint8_t byte = i >= 148 && i < 156 ? ' ' : block.at(i);
        sum += byte;
        signedSum += static_cast<int8_t>(byte);
    }
    return wanted == sum || static_cast<int32_t>(wanted) == signedSum;
}

bool isLzhMethod(Bytes head) {
    if (head.at(2) != '-' || head.at(6) != '-' || head.at(20) > 3 || head.size() < 21) return false;
    return head.has(3, "lh") || head.has(3, "lz") || head.has(3, "pm");
}

std::optional<ArchiveTypeCode> typeBySignature(Bytes head) {
    // An entry, the end record of an empty archive, and the first volume of a split one; the last mark stays when a set
    // that was to be split came out in one file.
    if (head.starts("PK\3\4") || head.starts("PK\5\6") || head.starts("PK\7\10") || head.starts("PK00PK"))
        return ArchiveTypeCode::Zip;
    if (head.starts("MSCF")) return ArchiveTypeCode::Cab;
    // The highest byte of the version behind this mark is 1, 2 or 4.
    if (head.starts("ISc(") && (head.at(7) & 7)) return ArchiveTypeCode::InstallShield;
    if (isLzhMethod(head)) return ArchiveTypeCode::Lzh;
    // The first header is that of the archive itself: type 2, or version 1 with the flag for "/" in paths.
    if (head.starts("\x60\xEA") && ((head.at(6) == 1 && head.at(8) == 0x10) || head.at(10) == 2))
        return ArchiveTypeCode::Arj;
    if (head.starts("DGCA ")) return ArchiveTypeCode::Dgca;
    if (head.starts("GCA") && isDigit(head.at(3)) && head.has(6, "\0\0")) return ArchiveTypeCode::Gca;
    if (head.has(2, "\0\0BZ2") || head.has(2, "\0\0GZI")) return ArchiveTypeCode::Bga;
    if (head.at(5) == 0 && head.has(7, "**ACE")) return ArchiveTypeCode::Ace;
    if (head.starts("yz") && isDigit(head.at(2)) && isDigit(head.at(3)) && head.has(8, "\0"))
        return ArchiveTypeCode::Unassigned;
    return {};
}

constexpr uint64_t DiscSector = 2048;

// The descriptors follow one another from sector 16 on, those of ISO 9660 before those of UDF. With the first one
// damaged, the others may still lead to all files.
std::optional<Finding> discFrom(const ProbedFile& file, uint64_t begin) {
    constexpr uint64_t firstSector = 16, lastSector = 80;
    std::optional<Finding> found;
    for (uint64_t sector = firstSector; sector < lastSector; ++sector) {
        const std::string mark = file.read(begin + sector * DiscSector + 1, 5);
        if (mark == "NSR02" || mark == "NSR03")
            return Finding{ArchiveTypeCode::Iso, TarArchiveKind::Unknown, SevenZipFormatId::Udf, begin};
        if (mark == "CD001" || mark == "BEA01")
            found = Finding{ArchiveTypeCode::Iso, TarArchiveKind::Unknown, SevenZipFormatId::Iso, begin};
        else if (mark != "BOOT2" && mark != "CDW02" && mark != "TEA01" && sector != firstSector)
            break;
    }
    return found;
}

}  // namespace

bool isTarHeader(Bytes block) {
    return (block.has(256, "\0ustar")) || tarChecksumIsRight(block);
}

std::optional<Finding> ownFamily(const ProbedFile& file) {
    const Bytes head = file.head();
    if (isTarHeader(head)) return Finding{ArchiveTypeCode::Tar, TarArchiveKind::Tar};
    if (head.starts("Rar!\x1A\7\0"))
        return Finding{ArchiveTypeCode::Rar, TarArchiveKind::Unknown, SevenZipFormatId::Rar};
    if (head.starts("Rar!\x1A\7\1\0"))
        return Finding{ArchiveTypeCode::Rar, TarArchiveKind::Unknown, SevenZipFormatId::Rar5};
    if (head.starts("7z\xBC\xAF\x27\x1C"))
        return Finding{ArchiveTypeCode::SevenZip, TarArchiveKind::Unknown, SevenZipFormatId::SevenZip};
    if (auto type = typeBySignature(head)) return Finding{*type};
    const std::optional<Finding> stream = compressedStream(file);
    // The image of a Mac's disk begins with its first part, which may be packed with bzip2 or xz like a file of its
    // own.
    if (stream && endsLikeMacImage(file))
        return Finding{ArchiveTypeCode::SevenZip, TarArchiveKind::Unknown, SevenZipFormatId::Dmg};
    return stream;
}

std::optional<Finding> discImage(const ProbedFile& file) {
    if (const auto disc = discFrom(file, 0)) return disc;
    // Some burning programs (".nrg") also store the two seconds of silence in front of the first track.
    constexpr uint64_t pause = 150;
    const bool isSilent = file.head().text().find_first_not_of('\0') == std::string_view::npos;
    return isSilent ? discFrom(file, pause * DiscSector) : std::nullopt;
}
