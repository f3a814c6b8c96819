#pragma once

// Decoders for the files of `compress` (.Z) and `pack` (.z), which few still write. Neither has a sum.
//
//   .Z  1F 9D
//       1 byte   the width of the longest codes, 9 to 16; the highest bit: code 256 clears the table
//                LZW codes, the lowest bit first. They begin with 9 bits and become wider when the table is full. Codes
//                of one width stand in groups of eight, and what is left of the last group is filled up.
//   .z  1F 1E
//       4 bytes  size of the contents, the highest first
//       1 byte   length of the longest codes
//                for each length how many bytes have it, two less for the longest
//                the bytes in the order of their codes; the last code stands for the end
//                the codes, the highest bit first

#include <array>
#include <cstddef>
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Gives the next packed bytes: 0 at the end, negative when they cannot be read.
using MorePacked = std::function<ptrdiff_t(char* buffer, size_t room)>;

// Reads much at a time, though the decoders take few bytes.
class PackedInput {
public:
    explicit PackedInput(MorePacked more) : m_more(std::move(more)) {}
    std::string_view take(size_t most);  // at least one byte, valid until the next call; nothing at the end

private:
    MorePacked m_more;
    std::array<char, 4096> m_bytes;
    std::string_view m_left;
};

// Both read a whole file of their kind from its first byte on. read() gives 0 at the end and a negative number when the
// data make no sense.

class CompressDecoder {
public:
    explicit CompressDecoder(MorePacked more) : m_input(std::move(more)) {}
    ptrdiff_t read(char* buffer, size_t room);

private:
    enum class State { Fresh, Going, Ended, Damaged };
    State begin();
    State expand();
    bool next(uint32_t& code);
    size_t fill(char* buffer, size_t wanted);

    static constexpr uint32_t none = UINT32_MAX;
    PackedInput m_input;
    State m_state = State::Fresh;
    std::vector<uint16_t> m_before;  // each text is an older one and a last byte
    std::vector<uint8_t> m_last;
    std::string m_waiting;                // decoded bytes, the next one at its end
    std::array<uint8_t, 16 + 4> m_group;  // eight codes of one width stand together
    size_t m_groupBits = 0, m_bit = 0;
    unsigned m_width = 9, m_widest = 0;
    bool m_clears = false;
    uint32_t m_firstFree = 256, m_free = 256, m_previous = none;
    uint8_t m_firstByte = 0;
};

class PackDecoder {
public:
    explicit PackDecoder(MorePacked more) : m_input(std::move(more)) {}
    ptrdiff_t read(char* buffer, size_t room);

private:
    enum class State { Fresh, Going, Ended, Damaged };
    static constexpr size_t longestCode = 24;
    bool begin();
    int byte();            // -1 at the end
    bool endsWithZeros();  // nothing else follows the end code

    PackedInput m_input;
    State m_state = State::Fresh;
    // In each length the lower codes go on, the upper ones are bytes; the last of all is the end.
    std::array<uint32_t, longestCode + 1> m_leaves{}, m_inner{}, m_first{};
    std::string m_literals;
    size_t m_longest = 0;
    unsigned m_bits = 0, m_bitsLeft = 0;
};
