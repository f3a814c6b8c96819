#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "engine/codecs/coders.h"

// What the single coders share, and how coders.cpp reaches them.

constexpr size_t CoderPiece = 128 * 1024;

inline const char* const EarlyEndText = "Unexpected end of data.";
inline const char* const DamagedDataText = "Data Error";
inline const char* const UnreadableEndText = "末尾に読み取れないデータがあります。";

uint64_t MachineMemory();
// What the threads of an encoder may take together: a part of what this program may have. At the highest levels each
// needs more than a gigabyte.
uint64_t EncoderMemory();
// What the innermost of the control groups, one of those that hold it, or the whole machine allows. `own` is a text
// like /proc/self/cgroup, and `root` the folder of the groups' tree.
uint64_t GroupMemory(std::string_view own, const std::filesystem::path& root);

// A decoder's packed bytes, read in pieces. Keeps why it cannot go on.
//
// A packed file is one or more members (streams, frames). It has ended soundly when behind a whole member there is
// nothing but zeros, which fill up blocks and tapes. Anything else there is a member whose beginning is damaged.
class DecoderBase : public ByteSource {
public:
    explicit DecoderBase(ByteSource& packed) : packed(packed), input(CoderPiece) {}
    std::string trouble() const override { return reason; }
    bool isWholeSoFar() const override { return m_isBehindMember; }

protected:
    // The `given` bytes before the damage are handed out first; read() then has to answer -1 while there is a reason.
    ptrdiff_t fail(std::string why, size_t given = 0) {
        reason = m_unreadable.empty() ? std::move(why) : m_unreadable;
        return given ? static_cast<ptrdiff_t>(given) : -1;
    }
    // 0 at the end. Where the source cannot be read the packed data end, too, so that all that stands before comes
    // out; fail() tells the true reason then.
    size_t refill() {
        const ptrdiff_t got = m_unreadable.empty() ? packed.read(input.data(), input.size()) : 0;
        if (got < 0) m_unreadable = packed.trouble().empty() ? DamagedDataText : packed.trouble();
        return got > 0 ? static_cast<size_t>(got) : 0;
    }
    // Behind a member, where no other one begins. `next` is the first byte behind the zeros, negative at the end.
    ptrdiff_t endBehindMember(int next) {
        if (next < 0 && m_unreadable.empty()) return 0;
        m_isBehindMember = true;
        return fail(UnreadableEndText);
    }

    ByteSource& packed;
    std::vector<char> input;
    std::string reason;

private:
    std::string m_unreadable;  // why the source failed
    bool m_isBehindMember = false;
};

std::unique_ptr<ByteSource> MakeGzipDecoder(ByteSource& packed, unsigned threads);
std::unique_ptr<ByteSource> MakeBzip2Decoder(ByteSource& packed, unsigned threads);
std::unique_ptr<ByteSource> MakeLzmaDecoder(ByteSource& packed, bool xz, unsigned threads);
std::unique_ptr<ByteSource> MakeZstdDecoder(ByteSource& packed);

std::unique_ptr<ByteSink> MakeGzipEncoder(ByteSink& packed, const EncoderOptions& options);
std::unique_ptr<ByteSink> MakeBzip2Encoder(ByteSink& packed, const EncoderOptions& options);
std::unique_ptr<ByteSink> MakeLzmaEncoder(ByteSink& packed, bool xz, const EncoderOptions& options);
std::unique_ptr<ByteSink> MakeZstdEncoder(ByteSink& packed, const EncoderOptions& options);
