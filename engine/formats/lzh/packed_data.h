/*
 * Takes data through the LZH encoder in pieces and back through the decoder, so that a test can
 * compare both ends.
 */
#pragma once

#include <string>
#include <string_view>

#include "common/archives/crc16.h"
#include "engine/codecs/text_source.h"
#include "engine/formats/lzh/decoder.h"
#include "engine/formats/lzh/encoder.h"

// For tests: the way through encoder and decoder.

inline std::string PackLzhData(std::string_view data, LzhMethod method, size_t pieceSize) {
    LzhEncoder encoder(method == LzhMethod::Lh7 ? 16 : method == LzhMethod::Lh6 ? 15 : 13);
    LzhBitString bits;
    for (size_t at = 0; at < data.size(); at += pieceSize) {
        LzhBitString piece;
        // The encoder sees all earlier data as history for each piece; 250 bytes in pieces of 100
        // give 100, 100 and 50.
        encoder.pack(data.substr(0, at), data.substr(at, pieceSize), piece);
        bits.append(piece);
    }
    return bits.finish();
}

inline LzhDataState UnpackLzhData(std::string_view packed, LzhMethod method, uint64_t size, std::string& data) {
    TextSource source(packed);
    uint16_t crc = 0;
    data.clear();
    const LzhDataState state = LzhDecoder().run(
        method, source, size,
        [&](std::string_view piece) {
            data += piece;
            return true;
        },
        crc);
    // A sum that does not match overrides even a Good state.
    return crc == Crc16(0, data) ? state : LzhDataState::BadData;
}
