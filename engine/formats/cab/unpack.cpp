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
        if (m_bytes.size + length > room) {
            memmove(m_bytes.symbols.get(), m_bytes.symbols.get() + m_bytes.size - CabBlockSize, CabBlockSize);
            m_bytes.size = CabBlockSize;
        }
        m_padded.assign(packed.substr(2)).append(InflatePadding, '\0');
        InflateBits bits({m_padded.data(), packed.size() - 2}, 0);
        const size_t begin = m_bytes.size;
        BlockInflater::End end = BlockInflater::Next;
        while (end == BlockInflater::Next) end = m_inflater.block(bits, m_bytes, begin + length - m_bytes.size);
        if (end != BlockInflater::Last || m_bytes.size != begin + length) return {};
        return {m_bytes.symbols.get() + begin, length};
    }

private:
    BlockInflater m_inflater;
    InflateRoom<char> m_bytes;
    std::string m_padded;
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
