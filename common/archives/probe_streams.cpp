#include <bzlib.h>
#include <lzma.h>
#include <zlib.h>
#include <zstd.h>
#include <zstd_errors.h>

#include <algorithm>
#include <array>
#include <bit>

#include "common/archives/probe_parts.h"
#include "common/archives/small_decoders.h"
#include "common/text/names.h"

namespace {

constexpr size_t TarBlock = 512;
constexpr size_t ChunkSize = 64 * 1024;
// A bzip2 block gives nothing before its last byte: 900 KB and a little more when they cannot be packed.
constexpr uint64_t LongestWait = 2 * 1024 * 1024;
constexpr uint64_t MostMemory = 512 * 1024 * 1024;

// CannotTell: an old version of the format, or it wants more memory than a look is worth.
enum class Step { More, End, Broken, CannotTell };

struct Room {
    std::array<char, TarBlock> bytes{};
    size_t filled = 0;
};

class GzipSource {
public:
    GzipSource() : m_ready(inflateInit2(&m_stream, 16 + MAX_WBITS) == Z_OK) {}
    ~GzipSource() { inflateEnd(&m_stream); }
    GzipSource(const GzipSource&) = delete;
    GzipSource& operator=(const GzipSource&) = delete;

    Step feed(std::string& input, Room& room) {
        if (!m_ready) return Step::Broken;
        m_stream.next_in = reinterpret_cast<Bytef*>(input.data());
        m_stream.avail_in = static_cast<uInt>(input.size());
        m_stream.next_out = reinterpret_cast<Bytef*>(room.bytes.data() + room.filled);
        m_stream.avail_out = static_cast<uInt>(TarBlock - room.filled);
        const int answer = inflate(&m_stream, Z_NO_FLUSH);
        room.filled = TarBlock - m_stream.avail_out;
        if (answer == Z_STREAM_END) return Step::End;
        return answer == Z_OK || answer == Z_BUF_ERROR ? Step::More : Step::Broken;
    }

private:
    z_stream m_stream{};
    bool m_ready;
};

class BzipSource {
public:
    BzipSource() : m_ready(BZ2_bzDecompressInit(&m_stream, 0, 0) == BZ_OK) {}
    ~BzipSource() { BZ2_bzDecompressEnd(&m_stream); }
    BzipSource(const BzipSource&) = delete;
    BzipSource& operator=(const BzipSource&) = delete;

    Step feed(std::string& input, Room& room) {
        if (!m_ready) return Step::Broken;
        m_stream.next_in = input.data();
        m_stream.avail_in = static_cast<unsigned>(input.size());
        m_stream.next_out = room.bytes.data() + room.filled;
        m_stream.avail_out = static_cast<unsigned>(TarBlock - room.filled);
        const int answer = BZ2_bzDecompress(&m_stream);
        room.filled = TarBlock - m_stream.avail_out;
        if (answer == BZ_STREAM_END) return Step::End;
        return answer == BZ_OK ? Step::More : Step::Broken;
    }

private:
    bz_stream m_stream{};
    bool m_ready;
};

class LzmaSource {
public:
    explicit LzmaSource(bool hasMark)  // as .xz and lzip's files have one
        : m_ready((hasMark ? lzma_auto_decoder(&m_stream, MostMemory, 0) : lzma_alone_decoder(&m_stream, MostMemory)) ==
                  LZMA_OK) {}
    ~LzmaSource() { lzma_end(&m_stream); }
    LzmaSource(const LzmaSource&) = delete;
    LzmaSource& operator=(const LzmaSource&) = delete;

    Step feed(std::string& input, Room& room) {
        if (!m_ready) return Step::Broken;
        m_stream.next_in = reinterpret_cast<uint8_t*>(input.data());
        m_stream.avail_in = input.size();
        m_stream.next_out = reinterpret_cast<uint8_t*>(room.bytes.data() + room.filled);
        m_stream.avail_out = TarBlock - room.filled;
        const lzma_ret answer = lzma_code(&m_stream, LZMA_RUN);
        room.filled = TarBlock - m_stream.avail_out;
        if (answer == LZMA_STREAM_END) return Step::End;
        if (answer == LZMA_MEMLIMIT_ERROR || answer == LZMA_MEM_ERROR) return Step::CannotTell;
        return answer == LZMA_OK || answer == LZMA_BUF_ERROR ? Step::More : Step::Broken;
    }

private:
    lzma_stream m_stream = LZMA_STREAM_INIT;
    bool m_ready;
};

class ZstdSource {
public:
    ZstdSource() : m_stream(ZSTD_createDStream()) {}
    ~ZstdSource() { ZSTD_freeDStream(m_stream); }
    ZstdSource(const ZstdSource&) = delete;
    ZstdSource& operator=(const ZstdSource&) = delete;

    Step feed(std::string& input, Room& room) {
        if (!m_stream) return Step::Broken;
        ZSTD_inBuffer in{input.data(), input.size(), 0};
        ZSTD_outBuffer out{room.bytes.data(), TarBlock, room.filled};
        while (in.pos < in.size && out.pos < out.size) {
            const size_t answer = ZSTD_decompressStream(m_stream, &out, &in);
            if (ZSTD_isError(answer)) {
                const ZSTD_ErrorCode code = ZSTD_getErrorCode(answer);
                const bool beyondUs = code == ZSTD_error_frameParameter_windowTooLarge ||
                                      code == ZSTD_error_memory_allocation || code == ZSTD_error_prefix_unknown;
                return beyondUs ? Step::CannotTell : Step::Broken;
            }
        }
        room.filled = out.pos;
        return Step::More;
    }

private:
    ZSTD_DStream* m_stream;
};

// Feeds the file to a decoder until the first block is there or the stream ends.
template <typename Source>
Step firstBlock(const ProbedFile& file, Source& source, Room& room) {
    const bool quick = file.depth() == ProbeDepth::Quick;
    uint64_t offset = 0;
    while (room.filled < TarBlock && offset < LongestWait) {
        std::string input = offset == 0 ? std::string(file.head().text()) : file.read(offset, ChunkSize);
        if (input.empty()) break;
        offset += input.size();
        if (file.head().starts("\x1F\x9E") && offset == input.size()) input[1] = '\x8B';  // early gzip, same format
        const Step step = source.feed(input, room);
        if (step != Step::More) return step;
        if (quick) break;
    }
    return Step::More;
}

struct Stream {
    TarArchiveKind alone, withTar;
};

std::optional<Finding> judge(const ProbedFile& file, const Stream& stream, Step step, const Room& room) {
    const auto answer = [](TarArchiveKind kind) { return Finding{ArchiveTypeCode::Tar, kind}; };
    const Bytes block(std::string_view(room.bytes.data(), room.filled));
    if (room.filled == TarBlock && isTarHeader(block)) return answer(stream.withTar);
    if (step == Step::Broken && room.filled == 0) return answer(TarArchiveKind::NotTar);
    // Nothing seen, because too little was read, the stream is beyond us or holds nothing: the name is all there is.
    const bool unseen = room.filled == 0;
    // A tar archive without entries is nothing but zeros.
    const bool zeros = room.filled == TarBlock && block.text().find_first_not_of('\0') == std::string_view::npos;
    return answer((unseen || zeros) && byExtension(file.path()).tarKind == stream.withTar ? stream.withTar
                                                                                          : stream.alone);
}

template <typename Source>
std::optional<Finding> look(const ProbedFile& file, const Stream& stream, Source&& source) {
    Room room;
    const Step step = firstBlock(file, source, room);
    return judge(file, stream, step, room);
}

template <typename Decoder>
std::optional<Finding> lookSmall(const ProbedFile& file, const Stream& stream) {
    std::string_view packed = file.head().text();
    Decoder decoder([&packed](char* buffer, size_t wanted) {
        const size_t length = packed.copy(buffer, wanted);
        packed.remove_prefix(length);
        return static_cast<ptrdiff_t>(length);
    });
    Room room;
    ptrdiff_t got = 0;
    while ((got = decoder.read(room.bytes.data() + room.filled, TarBlock - room.filled)) > 0) {
        room.filled += static_cast<size_t>(got);
    }
    return judge(file, stream, got < 0 ? Step::Broken : Step::End, room);
}

// pzstd begins with a frame that holds nothing but a size, and decoders pass over such frames.
bool isZstd(Bytes head) {
    constexpr size_t frameHeader = 8, sizeAt = 4;
    size_t at = 0;
    while ((head.at(at) & 0xF0) == 0x50 && head.has(at + 1, "\x2A\x4D\x18")) at += frameHeader + head.u32(at + sizeAt);
    return head.has(at, "\x28\xB5\x2F\xFD") || head.has(at, "\x25\xB5\x2F\xFD");
}

// There is no signature: only sizes that an encoder writes count.
bool isLzma(Bytes head) {
    if (!head.starts("\x5D\0\0") || head.size() < 13) return false;
    const uint32_t dictionary = head.u32(1);
    const uint32_t lowest = dictionary & (~dictionary + 1);
    const uint32_t rest = dictionary / (lowest ? lowest : 1);
    if (rest != 1 && rest != 3) return false;
    const uint64_t length = head.u64(5);
    return length == UINT64_MAX || length < (uint64_t{1} << 40);
}

// ARC and PAK begin with the first file's header: a mark, its method, and its name in 13 bytes, closed by a zero.
bool isArc(Bytes head) {
    constexpr uint8_t highestMethod = 11;
    constexpr size_t nameAt = 2, nameSize = 13;
    const std::string_view field = head.part(nameAt, nameSize);
    const std::string_view name = field.substr(0, field.find('\0'));
    return head.at(0) == 0x1A && head.at(1) >= 1 && head.at(1) <= highestMethod && !name.empty() &&
           name.size() < field.size() && std::ranges::all_of(name, [](uint8_t byte) { return byte > ' '; });
}

// CP/M's libraries begin with the entry of their own directory, which has no name and lies at 0.
bool isLbr(Bytes head) {
    return head.has(0, "\0           \0\0") && head.u16(14) != 0;
}

// What Outlook makes of a mail's attachments, "winmail.dat". With a single file nothing else is missed; pictures in the
// text are none. Each attribute has a level, an id, a length and a sum.
bool hasSeveralAttachments(const ProbedFile& file) {
    constexpr uint64_t firstAttribute = 6, headerSize = 9, sumSize = 2;
    constexpr size_t idAt = 1, lengthAt = 5, mostAttributes = 1000, numbersSize = 4096;
    constexpr uint32_t attachment = 0x00069002, properties = 0x00069005;
    // Among an attachment's properties those with a number come first. This one tells that the text shows it.
    constexpr std::string_view asFile("\1\0", 2), isInText("\3\0\x14\x37\4\0\0\0", 8);
    if (!file.head().starts("\x78\x9F\x3E\x22")) return false;
    int files = 0;
    bool isFile = false;
    uint64_t at = firstAttribute;
    for (size_t seen = 0; seen < mostAttributes; ++seen) {
        const std::string header = file.read(at, headerSize);
        if (header.size() < headerSize) break;
        const uint32_t id = Bytes(header).u32(idAt), length = Bytes(header).u32(lengthAt);
        at += headerSize;
        if (id == attachment) {
            isFile = file.read(at, asFile.size()) == asFile;
            files += isFile;
        } else if (id == properties && isFile) {
            const std::string numbers = file.read(at, std::min<size_t>(length, numbersSize));
            if (numbers.find(isInText) != std::string::npos) --files;
        }
        at += length + sumSize;
    }
    return files > 1;
}

}  // namespace

std::optional<Finding> compressedStream(const ProbedFile& file) {
    const Bytes head = file.head();
    using Kind = TarArchiveKind;
    if (head.starts("\x1F\x8B") || head.starts("\x1F\x9E")) return look(file, {Kind::Gz, Kind::TarGz}, GzipSource());
    if (head.starts("\x1F\x9D")) return lookSmall<CompressDecoder>(file, {Kind::Z, Kind::TarZ});
    if (head.starts("\x1F\x1E")) return lookSmall<PackDecoder>(file, {Kind::NotTar, Kind::TarZ});
    if (head.starts("BZh") && head.at(3) >= '1' && head.at(3) <= '9')
        return look(file, {Kind::Bz2, Kind::TarBz2}, BzipSource());
    if (head.starts("\xFD"
                    "7zXZ\0"))
        return look(file, {Kind::Xz, Kind::TarXz}, LzmaSource(true));
    if (isZstd(head)) return look(file, {Kind::Zst, Kind::TarZst}, ZstdSource());
    if (head.starts("LZIP\1")) {  // of its files ".tlz" means only archives
        const auto found = look(file, {Kind::NotTar, Kind::TarLzma}, LzmaSource(true));
        return found && found->tarKind == Kind::TarLzma ? found : std::nullopt;
    }
    if (isLzma(head)) return look(file, {Kind::Lzma, Kind::TarLzma}, LzmaSource(false));
    return {};
}

bool holdsArchivesUnseen(const ProbedFile& file) {
    const Bytes head = file.head();
    constexpr std::string_view rawDisc("\0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF\0", 12);
    // The first two are of lz4, the next ones of lzip, lzop, lrzip and zpaq. "TAPE" begins a backup made by Windows.
    constexpr std::string_view marks[] = {"\x04\x22M\x18", "\x02\x21L\x18", "LZIP", "\x89LZO", "LRZI", "7kSt\xA0",
                                          "zPQ",           "ALZ\1",         "EGGA", "StuffIt", "SIT!", "ZOO ",
                                          "HLSQZ",         "LZX",           "TAPE", rawDisc};
    const bool isOfPhone = head.starts("ANDROID BACKUP\n") || head.starts("MIUI BACKUP\n");
    return isOfPhone || isArc(head) || isLbr(head) || hasSeveralAttachments(file) ||
           std::ranges::any_of(marks, [&](std::string_view mark) { return head.text().starts_with(mark); });
}
