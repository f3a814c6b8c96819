/*
 * Unpacks one folder block by block up to a wanted length, and keeps account of the stretches that
 * came out sound. UnpackCabFolder hands Quantum and LZX on and treats stored and MSZIP blocks
 * itself; their data goes through a Target, which cuts off what lies beyond the length. If the
 * caller accepts losses, a bad block of full length is passed over and unpacking goes on with
 * unknown bytes in its place. CabSoundData can then tell whether a file lies wholly in known data.
 */
#include "engine/formats/cab/unpack.h"

#include <algorithm>
#include <cstring>

#include "engine/codecs/block_inflater.h"
#include "engine/formats/cab/window_methods.h"

namespace {

// Meant for states other than Good. The end of the folder counts as cut, because blocks are asked
// for just while data is still wanted.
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

// Hands on the data up to the wanted length.
class Target {
public:
    Target(uint64_t length, const std::function<bool(std::string_view)>& sink, const std::function<void(size_t)>& lost)
        : m_left(length), m_sink(sink), m_lost(lost) {}

    bool isDone() const { return m_left == 0; }
    bool take(std::string_view bytes) {
        const size_t length = next(bytes.size());
        return length == 0 || m_sink(bytes.substr(0, length));
    }
    bool canLose() const { return static_cast<bool>(m_lost); }
    // An empty m_lost would throw when called, so canLose() has to be asked before the first loss.
    void lose(size_t length) {
        if ((length = next(length))) m_lost(length);
    }

private:
    size_t next(size_t length) {
        length = static_cast<size_t>(std::min<uint64_t>(length, m_left));
        m_left -= length;
        return length;
    }

    uint64_t m_left;
    const std::function<bool(std::string_view)>& m_sink;
    const std::function<void(size_t)>& m_lost;
};

// Each block is Deflate data of its own, which may refer to the bytes of the block before. When that one is lost, what
// was copied from it is not known, nor what is copied from there on; everything else is.
class MsZipUnpacker {
public:
    CabData block(std::string_view packed, size_t length, Target& target) {
        if (!m_lacksBytes) {
            const char* const bytes = inflate(m_bytes, packed, length);
            if (!bytes) return CabData::Damaged;
            return target.take({bytes, length}) ? CabData::Good : CabData::Stopped;
        }
        const uint16_t* const symbols = inflate(m_symbols, packed, length);
        if (!symbols) return CabData::Damaged;
        const auto isKnown = [](uint16_t symbol) { return symbol != unknown; };
        // Unknown and known runs take turns: two unknown symbols followed by a and b lose 2 and
        // hand on "ab". Either run may be empty, which Target passes over without a call.
        for (const uint16_t *at = symbols, *const end = symbols + length; at < end;) {
            const uint16_t* const known = std::find_if(at, end, isKnown);
            target.lose(static_cast<size_t>(known - at));
            at = std::find(known, end, unknown);
            if (!target.take(std::string(known, at))) return CabData::Stopped;
        }
        return CabData::Good;
    }

    // Puts a block of unknown symbols where the lost one would be, so that what is copied from it
    // is unknown as well. It also discards what a failed inflate() left half done, so it must
    // follow such a failure before the next block.
    void lose() {
        m_lacksBytes = true;
        m_symbols.size = 0;
        std::fill_n(m_symbols.reserve(CabBlockSize), CabBlockSize, unknown);
        m_symbols.size = CabBlockSize;
    }

private:
    static constexpr uint16_t unknown = 256;  // no byte

    // Null: the data is damaged.
    template <typename Symbol>
    const Symbol* inflate(InflateRoom<Symbol>& room, std::string_view packed, size_t length) {
        constexpr size_t mostKept = 1 << 20;
        if (!packed.starts_with("CK")) return nullptr;
        // Deflate reaches back 32768 bytes at most, so the last block is enough to keep. From an
        // empty room, 32 full blocks fill the 1 MiB, and the 33rd first moves the last of them to
        // the front.
        if (room.size + length > mostKept) {
            Symbol* const symbols = room.symbols.get();
            memmove(symbols, symbols + room.size - CabBlockSize, CabBlockSize * sizeof(Symbol));
            room.size = CabBlockSize;
        }
        m_padded.assign(packed.substr(2)).append(InflatePadding, '\0');
        InflateBits bits({m_padded.data(), packed.size() - 2}, 0);
        const size_t begin = room.size;
        // One cabinet block may consist of several Deflate blocks. Each gets the room that is
        // left, and the last one must fill it exactly, or the data is damaged.
        BlockInflater::End end = BlockInflater::Next;
        while (end == BlockInflater::Next) end = m_inflater.block(bits, room, begin + length - room.size);
        if (end != BlockInflater::Last || room.size != begin + length) return nullptr;
        return room.symbols.get() + begin;
    }

    BlockInflater m_inflater;
    InflateRoom<char> m_bytes;
    InflateRoom<uint16_t> m_symbols;  // in place of the bytes once some are not known
    bool m_lacksBytes = false;
    std::string m_padded;
};

}  // namespace

CabData UnpackCabFolder(CabBlockReader& blocks, const CabFolder& folder, uint64_t length,
                        const std::function<bool(std::string_view)>& sink, const std::function<void(size_t)>& lost) {
    const CabMethod method = folder.method();
    // The callback for losses is not passed on here, so with these methods no loss is reported to
    // the caller.
    if (method == CabMethod::Quantum || method == CabMethod::Lzx)
        return UnpackWindowMethod(blocks, folder.type, length, sink);
    if (method != CabMethod::Stored && method != CabMethod::MsZip) return CabData::Unsupported;
    Target target(length, sink, lost);
    MsZipUnpacker unpacker;
    CabData result = CabData::Good;
    while (!target.isDone()) {
        const auto state = blocks.next();
        CabData end = CabData::Good;
        if (state != CabBlockReader::Good)
            end = troubleOf(state);
        else if (method == CabMethod::MsZip)
            end = unpacker.block(blocks.packed(), blocks.length(), target);
        else if (blocks.packed().size() != blocks.length())
            end = CabData::Damaged;
        else if (!target.take(blocks.packed()))
            end = CabData::Stopped;
        if (end == CabData::Good) continue;
        if (end == CabData::Stopped) return end;
        // The first trouble stays the answer, whatever the blocks behind it turn out to be.
        if (result == CabData::Good) result = end;
        // Only behind a block whose lengths can be right is the next one where it seems to be.
        const bool isPassable = state == CabBlockReader::Good || state == CabBlockReader::BadChecksum;
        const bool hasLengths = blocks.length() == CabBlockSize &&
                                (method == CabMethod::MsZip || blocks.packed().size() == blocks.length());
        if (!target.canLose() || !isPassable || !hasLengths) return result;
        target.lose(blocks.length());
        unpacker.lose();
    }
    return result;
}

// Lengthens the last stretch if it ends at the present position, else begins a new one. With 100
// and 50 sound bytes, a gap of 30 and 20 more, the stretches are 0 to 150 and 180 to 200; a file
// of 50 bytes at 140 fits into neither.
void CabSoundData::sound(size_t length) {
    if (m_stretches.empty() || m_stretches.back().second != m_length) m_stretches.emplace_back(m_length, m_length);
    m_length += length;
    m_stretches.back().second = m_length;
}

bool CabSoundData::has(const CabFile& file) const {
    return file.size == 0 || std::ranges::any_of(m_stretches, [&](const auto& stretch) {
               return stretch.first <= file.offset && uint64_t{file.offset} + file.size <= stretch.second;
           });
}
