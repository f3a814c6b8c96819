#include "engine/zip/reader.h"

#include <algorithm>
#include <memory>

#include "common/text/texts.h"
#include "engine/codecs/bytes.h"
#include "engine/codecs/file_part.h"
#include "engine/codecs/write_behind.h"

std::string ZipStateText(ZipState state, const ZipEntry& entry) {
    switch (state) {
        case ZipState::Encrypted:
        case ZipState::UnknownMethod:
            return GetText(Str::FormatNotSupported) + " (" + ZipMethodText(entry) + ")";
        case ZipState::OnOtherVolume:
            return GetText(Str::FormatNotSupported) + " (multivolume)";
        case ZipState::BadHeader:
        case ZipState::Overlapping:
            return GetText(Str::HeaderOffsetsInvalidOrUnsupported);
        case ZipState::Cut:
            return GetText(Str::ArchiveIsBroken);
        case ZipState::BadData:
            return "CRC error!!";
        case ZipState::Good:
        case ZipState::Stopped:
            break;
    }
    return {};
}

void ZipReader::prepare(uint64_t from, uint64_t to) {
    if (room.size() < to - from) room.resize(to - from);
    blockAt = from;
    block = ReadAt(directory.file(), from, room.data(), to - from) ? std::string_view(room).substr(0, to - from)
                                                                   : std::string_view();
}

bool ZipReader::bytesAt(uint64_t at, size_t length, std::string_view& bytes) {
    if (at >= blockAt && at - blockAt <= block.size() && length <= block.size() - (at - blockAt)) {
        bytes = block.substr(at - blockAt, length);
        return true;
    }
    if (single.size() < length) single.resize(length);
    bytes = std::string_view(single).substr(0, length);
    return ReadAt(directory.file(), at, single.data(), length);
}

ZipState ZipReader::locate(const ZipEntry& entry, uint64_t limit, uint64_t& dataAt) {
    if (entry.encrypted()) return ZipState::Encrypted;
    if (entry.method != 0 && entry.method != 8) return ZipState::UnknownMethod;
    if (directory.volumes() > 1) return ZipState::OnOtherVolume;
    std::string_view bytes;
    if (entry.headerAt > directory.fileSize() || directory.fileSize() - entry.headerAt < ZipLocalSize)
        return ZipState::Cut;
    if (!bytesAt(entry.headerAt, ZipLocalSize, bytes)) return ZipState::Cut;
    ByteReader header(bytes);
    if (header.u32() != ZipLocalMark) return ZipState::BadHeader;
    header.skip(4);
    if (header.u16() != entry.method) return ZipState::BadHeader;
    header.skip(16);
    const uint16_t nameLength = header.u16(), extraLength = header.u16();
    dataAt = entry.headerAt + ZipLocalSize + nameLength + extraLength;
    if (dataAt > directory.fileSize() || entry.packedSize > directory.fileSize() - dataAt) return ZipState::Cut;
    if (dataAt > limit || entry.packedSize > limit - dataAt) return ZipState::Overlapping;
    if (entry.method == 0 && entry.size > entry.packedSize) return ZipState::BadData;
    return ZipState::Good;
}

ZipState ZipReader::contents(const ZipEntry& entry, uint64_t limit, std::string_view& contents) {
    if (entry.size > Small || entry.packedSize > Small) return ZipState::BadData;
    uint64_t dataAt = 0;
    const ZipState state = locate(entry, limit, dataAt);
    if (state != ZipState::Good) return state;
    if (!bytesAt(dataAt, entry.packedSize, contents)) return ZipState::Cut;
    if (entry.method == 8) {
        if (unpacked.size() < entry.size) unpacked.resize(entry.size);
        if (!inflater.run(contents, unpacked.data(), entry.size)) return ZipState::BadData;
        contents = unpacked;
    }
    contents = contents.substr(0, entry.size);  // stored data may have something behind it
    return Crc32(0, contents) == entry.crc ? ZipState::Good : ZipState::BadData;
}

ZipState ZipReader::stream(const ZipEntry& entry, uint64_t limit, const Sink& sink) {
    uint64_t dataAt = 0;
    const ZipState state = locate(entry, limit, dataAt);
    if (state != ZipState::Good) return state;
    FilePart packed(directory.file(), dataAt, entry.method == 0 ? entry.size : entry.packedSize);
    std::unique_ptr<InflateSource> inflated;
    if (entry.method == 8) inflated = std::make_unique<InflateSource>(packed);
    ByteSource& source = inflated ? static_cast<ByteSource&>(*inflated) : packed;

    uint64_t left = entry.size;
    uint32_t crc = 0;
    WriteBehind output([&](std::string_view bytes) {
        crc = Crc32(crc, bytes);
        return sink(bytes);
    });
    while (char* room = output.room()) {
        const ptrdiff_t got = source.read(room, WriteBehind::PieceSize);
        if (got < 0 || static_cast<uint64_t>(got) > left) return ZipState::BadData;
        if (got == 0) break;
        left -= static_cast<uint64_t>(got);
        output.put(static_cast<size_t>(got));
    }
    if (!output.finish()) return ZipState::Stopped;
    return left == 0 && crc == entry.crc ? ZipState::Good : ZipState::BadData;
}
