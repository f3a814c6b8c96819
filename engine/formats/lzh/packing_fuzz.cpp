/*
 * Sends the input through encoder and decoder and aborts on a difference; its first two bytes
 * choose method and piece size.
 */
#include <cstdlib>

#include "engine/formats/lzh/packed_data.h"

// What is packed comes out again.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* bytes, size_t size) {
    if (size < 2) return 0;
    constexpr LzhMethod methods[] = {LzhMethod::Lh5, LzhMethod::Lh6, LzhMethod::Lh7};
    const LzhMethod method = methods[bytes[0] % 3];
    // From 100 to 51100, so never 0, with which PackLzhData would not get on.
    const size_t pieceSize = 100 + bytes[1] * 200;
    std::string data(reinterpret_cast<const char*>(bytes) + 2, size - 2), unpacked;
    if (bytes[1] & 1) data += data + data;
    const std::string packed = PackLzhData(data, method, pieceSize);
    if (UnpackLzhData(packed, method, data.size(), unpacked) != LzhDataState::Good || unpacked != data) abort();
    return 0;
}
