#include "engine/formats/sevenzip/archive_end.h"

#include <algorithm>
#include <string>

#include "common/archives/bytes.h"
#include "common/archives/probe.h"
#include "engine/bridge/values.h"
#include "engine/formats/sevenzip/fat_image.h"
#include "engine/formats/sevenzip/outcome.h"

namespace sz {

namespace {

// Whether joined pieces are named like an archive that would have been opened in their place if it began as it should.
bool promisesArchive(std::string_view firstPiece) {
    using enum ArchiveTypeCode;
    constexpr ArchiveTypeCode withMark[] = {Lzh, Zip, Cab, Rar};
    const Finding joined = byExtension(firstPiece.substr(0, firstPiece.rfind('.')));
    return std::ranges::count(withMark, joined.type) || joined.format == SevenZipFormatId::SevenZip;
}

// The last entry of a cpio archive is only a mark, by its name. Other archives may follow, as those of a kernel's disk
// do.
bool endsWithTrailer(FileReader& stream, uint64_t end) {
    constexpr uint64_t longestFilling = 64 * 1024;
    const uint64_t from = end - std::min(end, longestFilling);
    std::string last = stream.bytesAt(from, end - from);
    last.resize(last.find_last_not_of('\0') + 1);
    return last.ends_with("TRAILER!!!");
}

// Since version 3 a block of its own stands at the end of a RAR archive. Before version 5 their reader takes some
// damaged headers for the end, too, and what follows for foreign data. Nobody sees the block where the archive's first
// one says that all others are encrypted.
bool mayEndWithRarBlock(FileReader& stream, uint64_t begin, uint64_t end) {
    constexpr uint64_t flagsAt = 10;
    constexpr char areEncrypted = '\x80';
    const std::string flags = stream.bytesAt(begin + flagsAt, 1);
    if (!flags.empty() && flags[0] & areEncrypted) return true;
    constexpr size_t shortest = 7, longest = 20, typeAt = 2, sizeAt = 5;
    constexpr char endType = 0x7B;
    const uint64_t from = end - std::min<uint64_t>(end, longest);
    const std::string last = stream.bytesAt(from, end - from);
    for (size_t size = shortest; size <= last.size(); ++size) {
        const std::string_view block = std::string_view(last).substr(last.size() - size);
        if (block[typeAt] == endType && ByteReader(block.substr(sizeAt)).u16() == size) return true;
    }
    return false;
}

// Whether the same mark stands at both places. What was recovered from a disk goes on with the rest of a cluster, which
// is empty, and with the next file.
bool beginsAgain(FileReader& file, uint64_t begin, uint64_t end) {
    constexpr size_t markSize = 6, largestCluster = 128 * 1024;
    const std::string behind = file.bytesAt(end, largestCluster);
    const size_t next = behind.find_first_not_of('\0');
    return next != behind.npos && behind.substr(next, markSize) == file.bytesAt(begin, markSize);
}

}  // namespace

ArchiveEnd LookAtEnd(InArchive& archive, SevenZipFormatId kind, std::string_view path, FileReader& file) {
    using Format = SevenZipFormatId;
    if (kind == Format::Split) return {.isCut = promisesArchive(path)};  // its reader doesn't look at what pieces hold
    uint64_t fileSize = 0;
    file.GetSize(&fileSize);
    const auto number = [&](Property property, uint64_t usual) {
        OwnValue value;
        archive.GetArchiveProperty(property, &value);
        return value.asNumber().value_or(usual);
    };
    const uint64_t promised = number(ArchiveSize, fileSize);
    switch (kind) {
        case Format::Arj:
            return {.isCut = IsCutOff(archive, file), .isFollowed = file.bytesAt(promised, 2) == "\x60\xEA"};
        case Format::Ar:  // has no end mark; the byte that fills up its last member may be missing
            return {.isCut = promised > fileSize + 1 || fileSize > promised + 1};
        case Format::Rar:
        case Format::Rar5:
        case Format::SevenZip: {
            const uint64_t begin = number(Offset, 0), end = begin + promised;
            return {.isCut = kind == Format::Rar && end < fileSize && !mayEndWithRarBlock(file, begin, end),
                    .isFollowed = end < fileSize && beginsAgain(file, begin, end)};
        }
        case Format::Fat: {
            // Some images lack only empty sectors at their end. But others were copied without those that could not be
            // read, and the files behind these have moved, as they have where a part of a sector is missing, or where
            // a transfer as text has given each line feed a carriage return.
            constexpr uint64_t sectorSize = 512;
            return {.isCut = (promised != fileSize && fileSize % sectorSize != 0) || HasLostFolders(file),
                    .lacksEmptySectors = promised > fileSize};
        }
        case Format::Rpm:
            return {.isCut = promised > fileSize};
        case Format::UefiVolume: {
            constexpr uint64_t markAt = 40;
            return {.isCut = promised > fileSize, .isFollowed = file.bytesAt(promised + markAt, 4) == "_FVH"};
        }
        case Format::Cpio:
            return {.isCut = promised > fileSize || !endsWithTrailer(file, promised),
                    .isFollowed = promised <= fileSize && !file.hasOnlyZerosFrom(promised)};
        default:
            return {};
    }
}

}  // namespace sz
