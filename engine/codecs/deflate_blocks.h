#pragma once

#include <cstddef>
#include <string_view>

// Where the last block of Deflate data begins and ends, in bits. Joining streams needs both, and the fast packers do
// not tell. Only for data that we have packed ourselves, with room behind it as for any InflateBits.
struct DeflateEnd {
    size_t lastBlock = 0, end = 0;
};
DeflateEnd FindDeflateEnd(std::string_view packed);
