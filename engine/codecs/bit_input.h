#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>

#include "engine/codecs/bit_buffer.h"
#include "engine/codecs/stream.h"

// The bits of a source. Zeros follow the end, so that a decoder need not ask isOver()
// after every code.
class BitInput : public BitBuffer {
public:
    explicit BitInput(ByteSource& source) : source(source), bytes(new char[roomSize]) {}

    // At least 56 bits can be looked at and taken afterwards.
    void refill() {
        if (end - at < 8) return refillSlowly();
        load(at);
    }
    void skipToByte() { skip(count % 8); }
    // More was taken than the source had, or it could not be read.
    bool isOver() const { return failed || count < padding; }

private:
    static constexpr size_t roomSize = 64 * 1024;

    void refillSlowly() {
        for (; count < LeastBits; count += 8) {
            if (at == end && padding == 0) {
                const ptrdiff_t got = source.read(bytes.get(), roomSize);
                failed = got < 0;
                at = bytes.get();
                end = at + (failed ? 0 : got);
            }
            if (at == end)
                padding += 8;
            else
                buffer |= uint64_t{static_cast<uint8_t>(*at++)} << count;
        }
    }

    ByteSource& source;
    std::unique_ptr<char[]> bytes;
    const char *at = nullptr, *end = nullptr;
    uint64_t padding = 0;  // how many zero bits were put behind the end
    bool failed = false;
};
