/*
 * Unpacks the data of one member. Stored data is copied; for the rest a loop takes items from the
 * coding of the method and puts them into a window, which passes the bytes on to the sink. The
 * codings are interchangeable because they offer the same three calls. For a match these must come
 * in the order item, position, length, since some codings read the length along with the position.
 */
#include "engine/formats/lzh/decoder.h"

#include <array>

#include "engine/formats/lzh/adaptive_code.h"
#include "engine/formats/lzh/bits.h"
#include "engine/formats/lzh/block_code.h"
#include "engine/formats/lzh/window.h"

namespace {

// Each coding gives characters (up to 255) and matches (above), and for each match how far back it begins: 0 is the
// byte before. Codes count from 3 bytes on at 256.

// "-lzs-": a bit before each item.
class LzsCode {
public:
    LzsCode(LzhBits& bits, const LzhWindow& window) : m_bits(bits), m_window(window) {}
    int item() {
        m_bits.fill();
        return m_bits.take(1) ? static_cast<int>(m_bits.take(8)) : Match;
    }
    // Keeps the length for matchLength(). In "b0d89fbd80", once two letters are out, the place is
    // 2031 and the length field 6: (2 - 2031 - 18) & 2047 is 1, so 8 bytes are copied from two
    // bytes back.
    size_t position() {
        const size_t place = m_bits.take(11);
        m_length = m_bits.take(4) + 2;
        // Places count from the beginning of a buffer of 2048 bytes, in which the first byte stands 17 before the end.
        return (m_window.produced() - place - 18) & 2047;
    }
    size_t matchLength(int) const { return m_length; }

private:
    static constexpr int Match = 256;
    LzhBits& m_bits;
    const LzhWindow& m_window;
    size_t m_length = 0;
};

// "-lz5-": a byte before each eight items.
class Lz5Code {
public:
    Lz5Code(LzhBits& bits, LzhWindow& window) : m_bits(bits), m_window(window) {
        // The archiver LArc had this in its buffer before the first byte, and the first copies may come from there.
        std::array<char, 4096> history;
        history.fill(' ');
        std::fill_n(history.begin(), 18, '\0');
        // The array begins with the 18 places from the one where the first byte goes to the end of
        // the buffer, so place 0 is history[18]. The steps below end at 3986, and the last 110
        // bytes keep the spaces from fill().
        size_t at = 18;
        for (int byte = 0; byte < 256; ++byte) {
            for (int i = 0; i < 13; ++i) history[at++] = static_cast<char>(byte);
        }
        for (int byte = 0; byte < 256; ++byte) history[at++] = static_cast<char>(byte);
        for (int byte = 255; byte >= 0; --byte) history[at++] = static_cast<char>(byte);
        for (int i = 0; i < 128; ++i) history[at++] = 0;
        window.setHistory({history.data(), history.size()});
    }
    int item() {
        // The bit 0x100 marks the end of the flags: 0x07 becomes 0x107 and is down to 1 after
        // eight shifts, when the next byte is due. The 0 at the start has the same effect.
        if (m_flags <= 1) m_flags = m_bits.take(8) | 0x100;
        const bool isCharacter = m_flags & 1;
        m_flags >>= 1;
        return isCharacter ? static_cast<int>(m_bits.take(8)) : Match;
    }
    size_t position() {
        // Twelve bits of place and four of length share two bytes: EE F3 gives place 0xFEE, which
        // is 4078, and length 3 + 3 = 6.
        const size_t low = m_bits.take(8), high = m_bits.take(8);
        m_length = (high & 15) + 3;
        // As above, but the buffer has 4096 bytes and the first byte stands 18 before its end.
        return (m_window.produced() - (low | (high >> 4) << 8) - 19) & 4095;
    }
    size_t matchLength(int) const { return m_length; }

private:
    static constexpr int Match = 256;
    LzhBits& m_bits;
    const LzhWindow& m_window;
    unsigned m_flags = 0;
    size_t m_length = 0;
};

template <typename Code>
LzhDataState unpack(Code&& code, LzhBits& bits, LzhWindow& window, const LzhDecoder::Sink& sink) {
    while (!window.isComplete()) {
        for (const size_t limit = window.limit(); window.at < limit;) {
            const int item = code.item();
            // A coding reports a code it cannot read as a negative item.
            if (item < 0) return LzhDataState::BadData;
            if (item < 256) {
                window.literal(static_cast<unsigned>(item));
            } else {
                const size_t distance = code.position() + 1;
                if (distance > LzhWindow::History) return LzhDataState::BadData;
                window.match(distance, code.matchLength(item));
            }
            // The loop otherwise ends when `size` bytes are there, so a size that is too large
            // needs this way out. What was unpacked since the last flush does not reach the sink
            // then.
            if (bits.exhausted()) return LzhDataState::Cut;
        }
        if (!window.flush(sink)) return LzhDataState::Stopped;
    }
    return LzhDataState::Good;
}

LzhDataState copy(ByteSource& source, uint64_t size, const LzhDecoder::Sink& sink, std::vector<char>& buffer,
                  uint16_t& crc) {
    while (size) {
        const ptrdiff_t length =
            source.read(buffer.data(), static_cast<size_t>(std::min<uint64_t>(size, buffer.size())));
        // A failed read and an early end are treated alike. With a size of 0 nothing is read and
        // the result is Good.
        if (length <= 0) return LzhDataState::Cut;
        const std::string_view piece(buffer.data(), static_cast<size_t>(length));
        crc = Crc16(crc, piece);
        if (!sink(piece)) return LzhDataState::Stopped;
        size -= piece.size();
    }
    return LzhDataState::Good;
}

}  // namespace

// Kept from one run to the next, so that a long row of small members does not allocate these
// buffers again and again.
struct LzhDecoder::Room {
    LzhWindow window;
    std::vector<char> input = std::vector<char>(128 * 1024);
    LzhBlockCode blocks;
    LzhAdaptiveCode adaptive;
};

LzhDecoder::LzhDecoder() : m_room(std::make_unique<Room>()) {}
// Defined here because unique_ptr needs the complete Room to delete it, and the header just
// declares it.
LzhDecoder::~LzhDecoder() = default;

LzhDataState LzhDecoder::run(LzhMethod method, ByteSource& packed, uint64_t size, const Sink& sink, uint16_t& crc) {
    crc = 0;
    if (method == LzhMethod::Stored || method == LzhMethod::Lz4) return copy(packed, size, sink, m_room->input, crc);
    LzhBits bits(packed, m_room->input);
    LzhWindow& window = m_room->window;
    window.start(size);
    // Stays as it is for a method without a case below.
    LzhDataState state = LzhDataState::BadData;
    switch (method) {
        case LzhMethod::Lh1:
        case LzhMethod::Lh2:
            m_room->adaptive.start(bits, window, method == LzhMethod::Lh2);
            state = unpack(m_room->adaptive, bits, window, sink);
            break;
        case LzhMethod::Lh3:
            state = unpack(LzhOldBlockCode(bits), bits, window, sink);
            break;
        case LzhMethod::Lh4:
        case LzhMethod::Lh5:
        case LzhMethod::Lh6:
        case LzhMethod::Lh7:
            m_room->blocks.start(bits, method == LzhMethod::Lh7 ? 16 : method == LzhMethod::Lh6 ? 15 : 13);
            state = unpack(m_room->blocks, bits, window, sink);
            break;
        case LzhMethod::Lzs:
            state = unpack(LzsCode(bits, window), bits, window, sink);
            break;
        case LzhMethod::Lz5:
            // The constructor puts its history into the window, so window.start() has to come
            // first.
            state = unpack(Lz5Code(bits, window), bits, window, sink);
            break;
        default:
            break;
    }
    crc = window.crc;
    return state;
}
