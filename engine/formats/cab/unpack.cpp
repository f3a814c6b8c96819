#include "engine/formats/cab/unpack.h"

#include <algorithm>
#include <cstring>

#include "engine/codecs/block_inflater.h"
#include "engine/formats/cab/window_methods.h"

namespace {

CabData troubleOf(CabBlockReader::State state) {
    switch (state) {
        case CabBlockReader::BadChecksum:
            return CabData::BadChecksum;
        case CabBlockReader::Damaged:
            return CabData::Damaged;
        default:
            return CabData::Cut;
    }
}

// Each block is Deflate data of its own, which may refer to the bytes of the block before.
class MsZipUnpacker {
public:
    // Empty: the data is damaged.
    std::string_view block(std::string_view packed, size_t length) {
        constexpr size_t room = 1 << 20;
        if (!packed.starts_with("CK")) return {};
        if (bytes.size + length > room) {
            memmove(bytes.symbols.get(), bytes.symbols.get() + bytes.size - CabBlockSize, CabBlockSize);
            bytes.size = CabBlockSize;
        }
        padded.assign(packed.substr(2)).append(InflatePadding, '\0');
        InflateBits bits({padded.data(), packed.size() - 2}, 0);
        const size_t begin = bytes.size;
        BlockInflater::End end = BlockInflater::Next;
        while (end == BlockInflater::Next) end = inflater.block(bits, bytes, begin + length - bytes.size);
        if (end != BlockInflater::Last || bytes.size != begin + length) return {};
        return {bytes.symbols.get() + begin, length};
    }

private:
    BlockInflater inflater;
    InflateRoom<char> bytes;
    std::string padded;
};

}  // namespace

CabData UnpackCabFolder(CabBlockReader& blocks, const CabFolder& folder, uint64_t length,
                        const std::function<bool(std::string_view)>& sink) {
    const CabMethod method = folder.method();
    if (method == CabMethod::Quantum || method == CabMethod::Lzx)
        return UnpackWindowMethod(blocks, folder.type, length, sink);
    if (method != CabMethod::Stored && method != CabMethod::MsZip) return CabData::Unsupported;
    MsZipUnpacker unpacker;
    while (length > 0) {
        const auto state = blocks.next();
        if (state != CabBlockReader::Good) return troubleOf(state);
        const bool isPacked = method == CabMethod::MsZip;
        const std::string_view bytes = isPacked ? unpacker.block(blocks.packed(), blocks.length()) : blocks.packed();
        if (bytes.size() != blocks.length()) return CabData::Damaged;
        const std::string_view wanted = bytes.substr(0, static_cast<size_t>(std::min<uint64_t>(length, bytes.size())));
        if (!sink(wanted)) return CabData::Stopped;
        length -= wanted.size();
    }
    return CabData::Good;
}
