/*
 * Picks the decoder or encoder for a coding and works out how much memory packing may take. The
 * caller keeps the packed source or sink, gets the coder as an owning pointer, and pulls the
 * contents out of it or pushes them into it. Two codings have small decoders that fetch their
 * input through a callback; an adapter here makes byte sources of them. The memory is a quarter of
 * the least that the address limit, the control groups and the machine itself allow.
 */
#include "engine/codecs/coders.h"

#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>

#include "common/archives/small_decoders.h"
#include "common/files/whole_file.h"
#include "engine/codecs/coder_parts.h"
#include "engine/codecs/parallel_inflate.h"

namespace {

template <typename Decoder>
class SmallSource : public ByteSource {
public:
    // The callback holds `this`, so the object must stay where it was made, and `packed` must
    // outlive it.
    explicit SmallSource(ByteSource& packed)
        : m_packed(packed), m_decoder([this](char* buffer, size_t room) { return more(buffer, room); }) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        const ptrdiff_t got = m_decoder.read(buffer, room);
        // What was unpacked before a failed read is still given; only the 0 behind it becomes -1.
        return got == 0 && m_isUnreadable ? -1 : got;
    }
    std::string trouble() const override {
        const std::string why = m_isUnreadable ? m_packed.trouble() : "";
        return why.empty() ? DamagedDataText : why;
    }

private:
    ptrdiff_t more(char* buffer, size_t room) {
        const ptrdiff_t got = m_packed.read(buffer, room);
        m_isUnreadable |= got < 0;
        return got;
    }

    ByteSource& m_packed;
    bool m_isUnreadable = false;  // the decoders take that for the end
    // Stands last, so that the source and the flag are ready before the decoder can ask for bytes.
    Decoder m_decoder;
};

// What the group behind `mark`, or one of those that hold it, allows in one tree of groups.
uint64_t leastInTree(std::string_view lines, std::string_view mark, const std::filesystem::path& tree,
                     const char* limitName) {
    uint64_t least = MachineMemory();
    const size_t line = lines.find(mark);
    if (line == lines.npos) return least;
    const std::string_view path = lines.substr(line + mark.size());
    // The mark has taken the leading slash, so the path is relative and ends up empty:
    // user.slice/own, user.slice, then the tree itself. An absolute one would replace `tree` and
    // never become empty.
    for (std::filesystem::path group = path.substr(0, path.find('\n'));; group = group.parent_path()) {
        const std::string limit = ReadWhatIsThere(tree / group / limitName);  // "max" where there is none
        uint64_t bytes = 0;
        // A missing file, "max" and a number too large for 64 bits all fail here and leave the
        // limit as it was.
        if (std::from_chars(limit.data(), limit.data() + limit.size(), bytes).ec == std::errc())
            least = std::min(least, bytes);
        if (group.empty()) return least;
    }
}

}  // namespace

uint64_t MachineMemory() {
    return static_cast<uint64_t>(sysconf(_SC_PHYS_PAGES)) * static_cast<uint64_t>(sysconf(_SC_PAGESIZE));
}

uint64_t GroupMemory(std::string_view own, const std::filesystem::path& root) {
    // The line break in front lets a mark that begins with one match the first line too.
    const std::string lines = "\n" + std::string(own);
    return std::min(leastInTree(lines, "\n0::/", root, "memory.max"),
                    leastInTree(lines, ":memory:/", root / "memory", "memory.limit_in_bytes"));  // of older systems
}

uint64_t EncoderMemory() {
    rlimit addresses{};
    getrlimit(RLIMIT_AS, &addresses);  // RLIM_INFINITY is the largest number
    return std::min<uint64_t>(addresses.rlim_cur, GroupMemory(ReadWhatIsThere("/proc/self/cgroup"), "/sys/fs/cgroup")) /
           4;
}

std::unique_ptr<ByteSource> MakeDecoder(StreamCoding coding, ByteSource& packed, unsigned threads) {
    switch (coding) {
        case StreamCoding::Gzip:
            return MakeGzipDecoder(packed, ParallelInflateSource::pays(threads) ? threads : 1);
        case StreamCoding::Bzip2:
            return MakeBzip2Decoder(packed, threads);
        case StreamCoding::Xz:
            return MakeLzmaDecoder(packed, true, threads);
        case StreamCoding::Lzma:
            return MakeLzmaDecoder(packed, false, 1);
        case StreamCoding::Zstd:
            return MakeZstdDecoder(packed);
        case StreamCoding::Compress:
            return std::make_unique<SmallSource<CompressDecoder>>(packed);
        case StreamCoding::Pack:
            return std::make_unique<SmallSource<PackDecoder>>(packed);
    }
    return nullptr;
}

std::unique_ptr<ByteSink> MakeEncoder(StreamCoding coding, ByteSink& packed, const EncoderOptions& options) {
    switch (coding) {
        case StreamCoding::Gzip:
            return MakeGzipEncoder(packed, options);
        case StreamCoding::Bzip2:
            return MakeBzip2Encoder(packed, options);
        case StreamCoding::Xz:
        case StreamCoding::Lzma:
            return MakeLzmaEncoder(packed, coding == StreamCoding::Xz, options);
        case StreamCoding::Zstd:
            return MakeZstdEncoder(packed, options);
        default:
            return nullptr;
    }
}
