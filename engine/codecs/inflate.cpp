#include "engine/codecs/inflate.h"

#include <isa-l/igzip_lib.h>
#include <libdeflate.h>

#include <algorithm>
#include <new>

uint32_t Crc32(uint32_t crc, std::string_view bytes) {
    return bytes.empty() ? crc : libdeflate_crc32(crc, bytes.data(), bytes.size());  // which begins anew without data
}

MemoryInflater::MemoryInflater() : m_decoder(libdeflate_alloc_decompressor()) {
    if (!m_decoder) throw std::bad_alloc();
}

MemoryInflater::~MemoryInflater() {
    libdeflate_free_decompressor(m_decoder);
}

bool MemoryInflater::run(std::string_view packed, char* result, size_t size) {
    return libdeflate_deflate_decompress(m_decoder, packed.data(), packed.size(), result, size, nullptr) ==
           LIBDEFLATE_SUCCESS;
}

struct InflateSource::State {
    inflate_state decoder;
    uint8_t input[128 * 1024];
};

InflateSource::InflateSource(ByteSource& packed) : m_packed(packed), m_state(std::make_unique_for_overwrite<State>()) {
    isal_inflate_init(&m_state->decoder);
    m_state->decoder.crc_flag = ISAL_DEFLATE;
}

InflateSource::~InflateSource() = default;

void InflateSource::beginAt(std::string_view window, uint8_t byte, unsigned used) {
    inflate_state& decoder = m_state->decoder;
    if (!window.empty()) {
        isal_inflate_set_dict(&decoder, reinterpret_cast<uint8_t*>(const_cast<char*>(window.data())),
                              static_cast<uint32_t>(window.size()));
    }
    if (used == 0) return;
    decoder.read_in = byte >> used;
    decoder.read_in_length = static_cast<int32_t>(8 - used);
}

ptrdiff_t InflateSource::read(char* buffer, size_t room) {
    if (m_isDamaged) return -1;
    inflate_state& decoder = m_state->decoder;
    const auto size = static_cast<uint32_t>(std::min<size_t>(room, 1 << 30));
    decoder.next_out = reinterpret_cast<uint8_t*>(buffer);
    decoder.avail_out = size;
    while (decoder.avail_out == size && decoder.block_state != ISAL_BLOCK_FINISH) {
        bool ended = false;
        if (decoder.avail_in == 0) {
            const ptrdiff_t got = m_packed.read(reinterpret_cast<char*>(m_state->input), sizeof m_state->input);
            ended = got <= 0;  // what stands before a place that cannot be read comes out, too
            decoder.next_in = m_state->input;
            decoder.avail_in = ended ? 0 : static_cast<uint32_t>(got);
        }
        m_isDamaged = isal_inflate(&decoder) != ISAL_DECOMP_OK;
        if (m_isDamaged && decoder.avail_out == size) return -1;
        if (m_isDamaged) break;  // what is sound goes first
        // Bits that were taken earlier may still give bytes after the last input; nothing at all means a cut stream.
        m_isCut = ended && decoder.avail_out == size && decoder.block_state != ISAL_BLOCK_FINISH;
        if (m_isCut) return -1;
    }
    return size - decoder.avail_out;
}

std::string InflateSource::unused() const {
    const inflate_state& decoder = m_state->decoder;
    std::string bytes;
    // Whole bytes among the bits that were taken; the first of them may be left of the stream's last byte.
    for (int32_t left = decoder.read_in_length / 8; left > 0; --left)
        bytes += static_cast<char>(decoder.read_in >> (decoder.read_in_length - 8 * left));
    return bytes.append(reinterpret_cast<const char*>(decoder.next_in), decoder.avail_in);
}
