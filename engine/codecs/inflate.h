#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>

#include "engine/codecs/stream.h"

uint32_t Crc32(uint32_t crc, std::string_view bytes);  // begins with 0

// Raw Deflate data that is in memory as a whole. One object serves any number of pieces.
class MemoryInflater {
public:
    MemoryInflater();
    ~MemoryInflater();
    // True when the data is sound and gives exactly `size` bytes.
    bool run(std::string_view packed, char* result, size_t size);

private:
    struct libdeflate_decompressor* m_decoder;
};

// Raw Deflate data of any length, read as a stream.
class InflateSource : public ByteSource {
public:
    explicit InflateSource(ByteSource& packed);
    ~InflateSource() override;
    // Begins within a stream: behind the last bytes before, and where `used` bits of a byte are done with.
    void beginAt(std::string_view window, uint8_t byte, unsigned used);
    ptrdiff_t read(char* buffer, size_t room) override;
    bool endsEarly() const { return m_isCut; }  // after a failure: the packed data breaks off
    std::string unused() const;                 // at the end: what was read already of the bytes behind the stream

private:
    struct State;
    ByteSource& m_packed;
    std::unique_ptr<State> m_state;
    bool m_isDamaged = false, m_isCut = false;
};
