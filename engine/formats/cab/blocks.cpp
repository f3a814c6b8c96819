/*
 * Makes and reads the data blocks of a cabinet. A reader goes through the parts of a folder, one
 * after another: next() takes a header and its data through take(), which reads the file in larger
 * stretches, and enterPart() moves on when the blocks of a part are used up. A block split between
 * volumes is put together in m_block on the way.
 */
#include "engine/formats/cab/blocks.h"

#include <algorithm>
#include <cstring>

#include "common/archives/bytes.h"
#include "engine/codecs/file_part.h"

namespace {

constexpr size_t stretch = 256 * 1024;
constexpr size_t longestBlock = CabBlockSize + 6144;  // packing can make data a little longer

}  // namespace

// XORs whole words, then the 1 to 3 bytes left over: 01 02 03 count as 0x010203. The result can be
// the seed for further bytes, which is how data and sizes get one sum.
uint32_t CabChecksum(std::string_view bytes, uint32_t seed) {
    const size_t words = bytes.size() / 4;
    for (size_t i = 0; i < words; ++i) {
        uint32_t word;
        memcpy(&word, bytes.data() + 4 * i, sizeof word);
        seed ^= word;
    }
    uint32_t last = 0;  // here the first byte counts most
    for (const char byte : bytes.substr(4 * words)) last = last << 8 | static_cast<uint8_t>(byte);
    return seed ^ last;
}

// The sum covers the data first and then the two sizes, as next() checks it; the reserved bytes
// stay outside. `packed` must fit 16 bits, as its size is cut to them.
std::string MakeCabBlock(std::string_view packed, uint16_t length, uint8_t reserve) {
    ByteWriter sizes, block;
    sizes.u16(static_cast<uint16_t>(packed.size())).u16(length);
    block.bytes.reserve(8 + reserve + packed.size());
    block.u32(CabChecksum(sizes.bytes, CabChecksum(packed, 0))).text(sizes.bytes).text(std::string(reserve, '\0'));
    return std::move(block.text(packed).bytes);
}

bool CabBlockReader::enterPart() {
    if (m_part == m_folder.parts.size()) return false;
    const CabFolder::Part& next = m_folder.parts[m_part++];
    m_file = m_cabinet.volumes()[next.volume].open();
    m_left = next.blocks;
    m_at = next.at;
    // Offsets start anew in each file, so bytes kept from the last volume would be taken for this
    // one's.
    m_buffer.clear();
    return true;
}

bool CabBlockReader::take(size_t length, std::string& bytes) {
    while (length > 0) {
        if (m_at < m_bufferAt || m_at >= m_bufferAt + m_buffer.size()) {
            const uint64_t fileSize = m_cabinet.volumes()[m_folder.parts[m_part - 1].volume].fileSize;
            if (m_at >= fileSize) return false;
            m_buffer.resize(std::min<uint64_t>(stretch, fileSize - m_at));
            m_bufferAt = m_at;
            // A disk with a bad sector still gives what stands before it.
            m_buffer.resize(m_file ? ReadUpTo(m_file.get(), m_at, m_buffer.data(), m_buffer.size()) : 0);
            if (m_buffer.empty()) return false;
        }
        const std::string_view there =
            std::string_view(m_buffer).substr(static_cast<size_t>(m_at - m_bufferAt)).substr(0, length);
        bytes += there;
        m_at += there.size();
        length -= there.size();
    }
    return true;
}

CabBlockReader::State CabBlockReader::next() {
    m_block.clear();
    bool isSound = true;
    while (true) {
        while (m_left == 0) {
            // The parts may end between blocks, but not while half of a split block is waiting.
            if (!enterPart()) return m_block.empty() ? End : Cut;
        }
        --m_left;
        std::string header;
        const CabVolume& volume = m_cabinet.volumes()[m_folder.parts[m_part - 1].volume];
        if (!take(size_t{8} + volume.dataReserve, header)) return Cut;
        ByteReader reader(header);
        const uint32_t checksum = reader.u32();
        const uint16_t packedLength = reader.u16();
        m_unpackedLength = reader.u16();
        const size_t before = m_block.size();
        m_dataAt = m_at;
        // The limit holds for both halves together and is checked before anything is read.
        if (before + packedLength > longestBlock || m_unpackedLength > CabBlockSize) return Damaged;
        if (!take(packedLength, m_block)) return Cut;
        const uint32_t real = CabChecksum(std::string_view(header).substr(4, 4),
                                          CabChecksum(std::string_view(m_block).substr(before), 0));
        // A stored sum of 0 means that there is none.
        isSound &= checksum == 0 || checksum == real;
        // Length 0 marks the first half of a split block; the rest follows in the next part.
        if (m_unpackedLength != 0) break;
        if (m_left != 0) return Damaged;  // only the last block of a volume goes on in the next one
    }
    ++m_count;
    return isSound ? Good : BadChecksum;
}
