#pragma once

#include <vector>

#include "engine/codecs/coders.h"

// What the single coders share, and how coders.cpp reaches them.

constexpr size_t CoderPiece = 128 * 1024;

inline const char* const EarlyEndText = "Unexpected end of data.";
inline const char* const DamagedDataText = "Data Error";

// What the threads of an encoder may take together. At the highest levels each needs more than a gigabyte.
uint64_t EncoderMemory();

// A decoder's packed bytes, read in pieces. Keeps why it cannot go on.
class DecoderBase : public ByteSource {
public:
    explicit DecoderBase(ByteSource& packed) : packed(packed), input(CoderPiece) {}
    std::string trouble() const override { return reason; }

protected:
    // The `given` bytes before the damage are handed out first; read() then has to answer -1 while there is a reason.
    ptrdiff_t fail(std::string why, size_t given = 0) {
        reason = std::move(why);
        return given ? static_cast<ptrdiff_t>(given) : -1;
    }
    // 0 at the end, negative when the source fails.
    ptrdiff_t refill() {
        const ptrdiff_t got = packed.read(input.data(), input.size());
        if (got < 0) reason = packed.trouble().empty() ? DamagedDataText : packed.trouble();
        return got;
    }

    ByteSource& packed;
    std::vector<char> input;
    std::string reason;
};

std::unique_ptr<ByteSource> MakeGzipDecoder(ByteSource& packed, unsigned threads);
std::unique_ptr<ByteSource> MakeBzip2Decoder(ByteSource& packed, unsigned threads);
std::unique_ptr<ByteSource> MakeLzmaDecoder(ByteSource& packed, bool xz, unsigned threads);
std::unique_ptr<ByteSource> MakeZstdDecoder(ByteSource& packed);

std::unique_ptr<ByteSink> MakeGzipEncoder(ByteSink& packed, const EncoderOptions& options);
std::unique_ptr<ByteSink> MakeBzip2Encoder(ByteSink& packed, const EncoderOptions& options);
std::unique_ptr<ByteSink> MakeLzmaEncoder(ByteSink& packed, bool xz, const EncoderOptions& options);
std::unique_ptr<ByteSink> MakeZstdEncoder(ByteSink& packed, const EncoderOptions& options);
