#pragma once

#include <cstdint>
#include <cstring>
#include <string>
#include <string_view>

// Packs a text whose runs are counted already (see Bzip2Runs) into one block, from its mark on. A block ends at any
// bit, so one more byte follows that tells how many bits fill the last one. The text must not be empty.
std::string PackBzip2Block(std::string_view text);

inline uint64_t Bzip2BitsOfBlock(std::string_view packed) {
    return (packed.size() - 1) * 8 - static_cast<uint8_t>(packed.back());
}

// Bits in the order of bzip2: the highest of each value and of each byte first.
class Bzip2BitWriter {
public:
    void put(uint32_t value, unsigned count) {  // 32 at most
        m_pending = m_pending << count | value;
        m_pendingBits += count;
        if (m_pendingBits < 32) return;
        m_pendingBits -= 32;
        const uint32_t word = __builtin_bswap32(static_cast<uint32_t>(m_pending >> m_pendingBits));
        if (m_used + sizeof word > m_bytes.size()) m_bytes.resize(2 * m_used + 1024);
        memcpy(m_bytes.data() + m_used, &word, sizeof word);
        m_used += sizeof word;
    }
    void putMark(uint64_t mark) {
        put(static_cast<uint32_t>(mark >> 32), 16);
        put(static_cast<uint32_t>(mark), 32);
    }
    unsigned fillByte() {  // gives the number of zeros that it took
        const unsigned missing = (8 - m_pendingBits % 8) % 8;
        put(0, missing);
        return missing;
    }
    std::string takeBytes() {  // the whole ones
        std::string taken = m_bytes.substr(0, m_used);
        for (m_used = 0; m_pendingBits >= 8;) taken += static_cast<char>(m_pending >> (m_pendingBits -= 8));
        return taken;
    }

private:
    std::string m_bytes;
    size_t m_used = 0;
    uint64_t m_pending = 0;
    unsigned m_pendingBits = 0;
};
