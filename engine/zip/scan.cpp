#include <algorithm>

#include "engine/codecs/bytes.h"
#include "engine/codecs/file_part.h"
#include "engine/zip/directory.h"

namespace {

// A file seen through a window that moves forward.
class Window {
public:
    Window(int file, uint64_t size, size_t room) : file(file), size(size), room(room) {}

    // At least `wanted` bytes from there on, fewer only at the file's end.
    std::string_view at(uint64_t position, size_t wanted) {
        if (position >= size) return {};
        const uint64_t there = std::min<uint64_t>(wanted, size - position);
        if (position < start || position + there > start + bytes.size()) {
            start = position;
            bytes.resize(std::min<uint64_t>(std::max<uint64_t>(wanted, room), size - position));
            if (!ReadAt(file, start, bytes.data(), bytes.size())) bytes.clear();
        }
        return std::string_view(bytes).substr(std::min<uint64_t>(position - start, bytes.size()));
    }

private:
    int file;
    uint64_t size, start = 0;
    size_t room;
    std::string bytes;
};

struct LocalHeader {
    uint16_t neededBy, flags, method;
    uint32_t time, crc;
    uint64_t packedSize, size;
    std::string name, extra;
    uint64_t dataAt;
};

bool readHeader(Window& window, uint64_t at, LocalHeader& header) {
    ByteReader fixed(window.at(at, ZipLocalSize).substr(0, ZipLocalSize));
    if (fixed.u32() != ZipLocalMark) return false;
    header.neededBy = fixed.u16();
    header.flags = fixed.u16();
    header.method = fixed.u16();
    header.time = fixed.u32();
    header.crc = fixed.u32();
    header.packedSize = fixed.u32();
    header.size = fixed.u32();
    const uint16_t nameLength = fixed.u16(), extraLength = fixed.u16();
    if (!fixed.ok() || header.method >= 100 || nameLength == 0 || header.neededBy >= 0x7FFF) return false;
    ByteReader texts(window.at(at + ZipLocalSize, nameLength + extraLength));
    header.name = texts.text(nameLength);
    header.extra = texts.text(extraLength);
    header.dataAt = at + ZipLocalSize + nameLength + extraLength;
    return texts.ok();
}

// Local headers hold both long sizes in their field, whichever needs it.
void readLongSizes(LocalHeader& header) {
    ByteReader extra(header.extra);
    while (extra.left() >= 4) {
        const uint16_t id = extra.u16(), size = extra.u16();
        ByteReader field(extra.text(size));
        if (id != 1 || size < 16) continue;
        const uint64_t original = field.u64(), packed = field.u64();
        if (header.size == UINT32_MAX) header.size = original;
        if (header.packedSize == UINT32_MAX) header.packedSize = packed;
    }
}

// Sizes that follow the data: in front of the next header stands a record whose packed size leads back to the data.
bool readDescriptor(std::string_view before, uint64_t at, LocalHeader& header) {
    for (const size_t length : {24, 16, 20, 12}) {
        if (before.size() < length || at < header.dataAt + length) continue;
        ByteReader record(before.substr(before.size() - length));
        const bool marked = length == 24 || length == 16;
        if (marked && record.u32() != ZipDescriptorMark) continue;
        const uint32_t crc = record.u32();
        const bool isLong = length == 24 || length == 20;
        const uint64_t packed = isLong ? record.u64() : record.u32(), size = isLong ? record.u64() : record.u32();
        if (packed != at - length - header.dataAt) continue;
        header.crc = crc;
        header.packedSize = packed;
        header.size = size;
        return true;
    }
    return false;
}

constexpr uint64_t nowhere = UINT64_MAX;

// Where the next accepted mark stands.
template <typename Accept>
uint64_t findMark(Window& window, uint64_t from, uint64_t size, const std::function<bool()>& cancelled, Accept accept) {
    while (from < size && !cancelled()) {
        const std::string_view bytes = window.at(from, 64 * 1024);
        if (bytes.size() < 4) break;
        for (size_t at = bytes.find("PK"); at != bytes.npos; at = bytes.find("PK", at + 1)) {
            if (at + 4 > bytes.size()) break;
            if (accept(ByteReader(bytes.substr(at)).u32(), from + at)) return from + at;
        }
        from += bytes.size() - 3;
        if (bytes.size() == 3 || from + 3 >= size) break;
    }
    return nowhere;
}

// Finds the end of data whose length stands behind it; gives where the next header begins.
uint64_t findDataEnd(int file, Window& window, uint64_t size, const std::function<bool()>& cancelled,
                     LocalHeader& header) {
    const auto ends = [&](uint64_t at) {
        char bytes[24];
        const size_t length = std::min<uint64_t>(sizeof bytes, at - header.dataAt);
        return ReadAt(file, at - length, bytes, length) && readDescriptor({bytes, length}, at, header);
    };
    const uint64_t found = findMark(window, header.dataAt, size, cancelled, [&](uint32_t mark, uint64_t at) {
        return (mark == ZipLocalMark || mark == ZipCentralMark || mark == ZipEndMark) && ends(at);
    });
    return found != nowhere || !ends(size) ? found : size;
}

void writeCentral(ByteWriter& out, const LocalHeader& header, uint64_t at) {
    ByteWriter longSizes;
    const auto place = [&](uint64_t value) {
        if (value < UINT32_MAX) return static_cast<uint32_t>(value);
        longSizes.u64(value);
        return UINT32_MAX;
    };
    const uint32_t size = place(header.size), packedSize = place(header.packedSize), offset = place(at);
    // The old field with long sizes gives way to the new one, which comes first.
    ByteWriter extra;
    if (!longSizes.bytes.empty()) extra.u16(1).u16(static_cast<uint16_t>(longSizes.bytes.size())).text(longSizes.bytes);
    ByteReader fields(header.extra);
    while (fields.left() >= 4) {
        const uint16_t id = fields.u16(), length = fields.u16();
        const std::string_view field = fields.text(length);
        if (!fields.ok() || extra.bytes.size() + field.size() + 4 > UINT16_MAX) break;
        if (id != 1) extra.u16(id).u16(length).text(field);
    }
    const uint32_t attributes = header.name.ends_with('/') ? 0x10 : 0;
    out.u32(ZipCentralMark).u16(header.neededBy & 0xFF).u16(header.neededBy).u16(header.flags).u16(header.method);
    out.u32(header.time).u32(header.crc).u32(packedSize).u32(size);
    out.u16(static_cast<uint16_t>(header.name.size())).u16(static_cast<uint16_t>(extra.bytes.size())).u16(0);
    out.u16(0).u16(0).u32(attributes).u32(offset).text(header.name).text(extra.bytes);
}

}  // namespace

std::string ScanLocalHeaders(int file, uint64_t fileSize, const std::function<bool()>& cancelled) {
    Window window(file, fileSize, 256 * 1024);
    ByteWriter out;
    LocalHeader header;
    const auto isHeader = [&](uint32_t mark, uint64_t at) {
        Window look(file, fileSize, 512);  // the search goes on in its own
        return mark == ZipLocalMark && readHeader(look, at, header);
    };
    uint64_t at = findMark(window, 0, fileSize, cancelled, isHeader);
    while (at != nowhere && !cancelled() && readHeader(window, at, header)) {
        readLongSizes(header);
        uint64_t next = header.dataAt + header.packedSize;
        if (header.flags & ZipFlagDescriptor && header.packedSize == 0) {
            next = findDataEnd(file, window, fileSize, cancelled, header);
        }
        const bool cut = next > fileSize || next < header.dataAt;
        if (cut && header.packedSize == 0) header.packedSize = fileSize - header.dataAt;
        writeCentral(out, header, at);
        if (cut) break;
        // After the data may come a record with its sizes; what else stands between two entries is passed over.
        const uint32_t mark = ByteReader(window.at(next, 4)).u32();
        if (mark == ZipCentralMark || mark == ZipEndMark) break;
        at = mark == ZipLocalMark ? next : findMark(window, next, fileSize, cancelled, isHeader);
    }
    return std::move(out.bytes);
}
