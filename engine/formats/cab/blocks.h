#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "engine/formats/cab/cabinet.h"

constexpr size_t CabBlockSize = 32768;  // of unpacked bytes; only a folder's last block is shorter

uint32_t CabChecksum(std::string_view bytes, uint32_t seed);

// A packed block with its header, which has `reserve` free bytes.
std::string MakeCabBlock(std::string_view packed, uint16_t length, uint8_t reserve);

// Reads the packed blocks of a folder one after another. A block that is split between two volumes comes whole.
class CabBlockReader {
public:
    enum State { Good, End, BadChecksum, Damaged, Cut };

    CabBlockReader(const Cabinet& cabinet, const CabFolder& folder) : m_cabinet(cabinet), m_folder(folder) {}
    State next();  // after BadChecksum the next block can be read all the same

    std::string_view packed() const { return m_block; }
    uint16_t length() const { return m_unpackedLength; }
    uint32_t number() const { return m_count; }  // of the blocks so far
    uint32_t total() const { return m_folder.blocks(); }
    // The stretch of the file in which the last read data stands.
    uint64_t begin() const { return m_dataAt; }
    uint64_t end() const { return m_at; }

private:
    bool enterPart();
    bool take(size_t length, std::string& bytes);  // adds the next ones

    const Cabinet& m_cabinet;
    const CabFolder& m_folder;
    Descriptor m_file;
    size_t m_part = 0;
    uint16_t m_left = 0;  // blocks in this part
    uint64_t m_at = 0, m_dataAt = 0;
    std::string m_buffer;  // a stretch of the file
    uint64_t m_bufferAt = 0;
    std::string m_block;
    uint16_t m_unpackedLength = 0;
    uint32_t m_count = 0;
};
