#pragma once

// Archivers on old Macs put each file into a frame that also holds what the Mac keeps beside its data (MacBinary).
// Numbers have their highest byte first.
//
//    0    1  0
//    1   64  length of the name, the name, zeros
//   65   18  type, maker, place in the window; the bytes at 74 and 82 are 0
//   83    4  length of the data
//   87    4  length of the rest
//  101   27  zeros, where later versions have sums of their own
//  128       the data, then the rest, each filled up to a multiple of 128 bytes

#include <string>
#include <string_view>

#include "engine/formats/lzh/header.h"

// Takes a member's contents as they come and gives what the user knows as the file.
class MacFrame {
public:
    explicit MacFrame(const LzhHeader& header);
    std::string_view data(std::string_view piece);
    // After the whole contents: what the Mac kept beside the data, as the file in which today's Macs keep it
    // (AppleDouble). Empty when that is nothing.
    std::string besideData() const;

private:
    bool isFrame(std::string_view start);

    const LzhHeader& m_header;
    bool m_isFirst = true, m_isThere = false;
    uint64_t m_left = 0, m_gap = 0, m_restLeft = 0;  // of the data, of the zeros behind it, of the rest
    std::string m_finderInfo, m_rest;
};
