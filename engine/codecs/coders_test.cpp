/*
 * Checks the coders against the usual command-line tools, one side packing and the other
 * unpacking, and against streams built or altered by hand. Helpers turn a whole stream into one
 * string, which holds "!" and the reason instead when the decoder reports damage, so that a check
 * can be a plain comparison. A table of the codings that can be written drives many of the tests.
 * The tools are run through the shell and must be installed, or the tests that use them fail.
 */
#include "engine/codecs/coders.h"

#include <gtest/gtest.h>
#include <isa-l/crc.h>

#include <cstdlib>
#include <fstream>
#include <sstream>

#include "common/archives/bytes.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/testing/address_limit.h"
#include "common/testing/no_more_threads.h"
#include "engine/codecs/bzip2_block.h"
#include "engine/codecs/coder_parts.h"
#include "engine/codecs/inflate.h"
#include "engine/codecs/text_source.h"

namespace fs = std::filesystem;

namespace {

std::string pack(StreamCoding coding, std::string_view text, const EncoderOptions& options) {
    TextSink packed;
    const auto encoder = MakeEncoder(coding, packed, options);
    for (size_t at = 0; at < text.size(); at += 100'000) EXPECT_TRUE(encoder->write(text.substr(at, 100'000)));
    // An empty piece must be taken without an error and must not spoil the stream that finish()
    // then completes.
    EXPECT_TRUE(encoder->write({}));
    EXPECT_TRUE(encoder->finish());
    return packed.text;
}

// Everything the decoder gives; what went wrong instead when it reports damage.
std::string contentsOf(ByteSource& decoder, size_t room = 70'000) {
    std::string all, buffer(room, 0);
    while (const ptrdiff_t got = decoder.read(buffer.data(), room)) {
        // Drops what came before the damage; soundPartOf keeps it.
        if (got < 0) return "!" + decoder.trouble();
        all.append(buffer, 0, static_cast<size_t>(got));
    }
    return all;
}

// Everything that comes before the end or the damage.
std::string soundPartOf(ByteSource& decoder, size_t room = 70'000) {
    std::string all, buffer(room, 0);
    for (ptrdiff_t got = 0; (got = decoder.read(buffer.data(), room)) > 0;)
        all.append(buffer, 0, static_cast<size_t>(got));
    return all;
}

// A disk that cannot be read from some place on.
class BadSector : public ByteSource {
public:
    explicit BadSector(std::string_view readable) : m_readable(readable, 5000) {}
    ptrdiff_t read(char* buffer, size_t room) override {
        const ptrdiff_t got = m_readable.read(buffer, room);
        m_failed |= got == 0;
        // Turns the end of the readable part into a failure. Until that happens trouble() stays
        // empty, as it would on a good disk.
        return got ? got : -1;
    }
    std::string trouble() const override { return m_failed ? "bad sector" : ""; }

private:
    TextSource m_readable;
    bool m_failed = false;
};

// `piece` goes to the source of the packed bytes and `room` is the buffer for the contents, so
// tests can move the borders of both independently.
std::string unpack(StreamCoding coding, std::string_view packed, size_t piece = 5000, size_t room = 70'000,
                   unsigned threads = 1) {
    TextSource source(packed, piece);
    return contentsOf(*MakeDecoder(coding, source, threads), room);
}

std::string sample(int lines) {
    std::string text;
    // Gives "0" and 300 dashes, then "7919,", "15838," and so on, with dashes again after each
    // hundredth number. The text begins with "0", so a leading "!" in a result can only be a
    // report of damage.
    for (int i = 0; i < lines; ++i) text += std::to_string(i * 7919) + (i % 100 ? "," : std::string(300, '-'));
    return text;
}

// Compress and Pack are absent because MakeEncoder gives null for them. One tool serves both Xz
// and Lzma.
const struct {
    StreamCoding coding;
    const char *extension, *tool;
} writable[] = {{StreamCoding::Gzip, ".gz", "gzip"},
                {StreamCoding::Bzip2, ".bz2", "bzip2"},
                {StreamCoding::Xz, ".xz", "xz"},
                {StreamCoding::Lzma, ".lzma", "xz"},
                {StreamCoding::Zstd, ".zst", "zstd"}};

// What a tool makes of a file.
std::string byTool(const std::string& command, const std::string& input) {
    std::error_code reason;
    const fs::path folder = CreateTempWorkFolder("coders", reason);
    // The stream is a temporary and closes at the end of the statement, so the file is complete
    // before the tool reads it.
    std::ofstream(folder / "in", std::ios::binary) << input;
    EXPECT_EQ(std::system((command + " < " + (folder / "in").string() + " > " + (folder / "out").string()).c_str()), 0)
        << command;
    std::ostringstream text;
    text << std::ifstream(folder / "out", std::ios::binary).rdbuf();
    RemoveFolderTree(folder, reason);
    return text.str();
}

}  // namespace

TEST(Coders, AgreeWithTheUsualToolsInBothDirections) {
    const std::string text = sample(100'000);
    for (const auto& [coding, extension, tool] : writable) {
        // `extension + 1` skips the dot: ".lzma" gives " --format=lzma". Without the option xz
        // would write its own format in both cases.
        const std::string format = std::string(tool) == "xz" ? std::string(" --format=") + (extension + 1) : "";
        // Once with the size unknown, once with the exact size announced.
        for (const int64_t size : {int64_t{-1}, static_cast<int64_t>(text.size())}) {
            const std::string packed = pack(coding, text, {.threads = 4, .size = size, .name = "a"});
            EXPECT_LT(packed.size(), text.size() / 2) << extension;
            EXPECT_TRUE(byTool(std::string(tool) + " -dc" + format, packed) == text) << extension;
            EXPECT_TRUE(unpack(coding, packed, 1'000'000, 1'000'000, 4) == text) << extension;
        }
        const std::string empty = pack(coding, "", {.size = 0});
        EXPECT_EQ(byTool(std::string(tool) + " -dc" + format, empty), "") << extension;
        EXPECT_EQ(unpack(coding, empty), "") << extension;

        const std::string theirs = byTool(std::string(tool) + " -c" + format, text);
        // Small, odd pieces make fields and codes lie across the borders of reads.
        EXPECT_TRUE(unpack(coding, theirs, 1777, 333) == text) << extension;
        // An Lzma stream has no mark by which a second one could be recognised. For the others, a
        // member without contents in the middle must not pass for the end.
        if (coding != StreamCoding::Lzma) {
            EXPECT_TRUE(unpack(coding, theirs + empty + theirs) == text + text) << extension;
        }
        EXPECT_EQ(unpack(coding, theirs.substr(0, theirs.size() / 2))[0], '!') << extension;
        EXPECT_EQ(unpack(coding, "noise, nothing but noise")[0], '!') << extension;
    }
}

TEST(Coders, WorkWhereNoMoreThreadsCanBeMade) {
    const std::string text = sample(250'000);
    // Made after the text and in force until the test ends, so it covers packing and unpacking.
    const NoMoreThreads limit;
    for (const auto& [coding, extension, tool] : writable) {
        SCOPED_TRACE(extension);
        const auto size = static_cast<int64_t>(text.size());
        // std::thread throws when the system refuses a thread; that must not reach the caller.
        EXPECT_NO_THROW(
            EXPECT_TRUE(unpack(coding, pack(coding, text, {.threads = 4, .size = size}), 5000, 70'000, 4) == text));
    }
}

TEST(Coders, ReadWholeGzipHeadersAndRefuseWrongSums) {
    // Six bytes of Deflate data, the CRC-32 in four and the size, 4, in four. The length is given
    // because the bytes contain zeros.
    const std::string data("\x2B\x49\x2D\x2E\x01\0\x0C\x7E\x7F\xD8\x04\0\0\0", 14);  // "test"
    // The flags 1E are 2 + 4 + 8 + 16: a sum of the header, an extra field, a name and a comment.
    const std::string start("\x1F\x8B\x08\x1E\0\0\0\0\0\x03", 10);
    const std::string fields("\x03\0abcname\0comment\0\x79\x71", 20);  // extra field, name, comment, sum of the header
    for (const size_t piece : {1, 7, 1000}) {
        // Two members of 10 + 20 + 14 = 44 bytes each, then zeros as padding.
        std::string packed = start + fields + data + start + fields + data + std::string(20, '\0');
        EXPECT_EQ(unpack(StreamCoding::Gzip, packed, piece), "testtest") << piece;
        // Header and fields take 30 bytes, the data 6 and the CRC-32 4, so byte 40 is the lowest
        // of the first member's size: 4 becomes 5.
        packed[40] ^= 1;
        EXPECT_EQ(unpack(StreamCoding::Gzip, packed, piece)[0], '!') << piece;
    }
}

TEST(Coders, ReadXzWithALargeDictionary) {
    constexpr size_t headerAt = 12;  // of the first block; its length in words, without its sum, comes first
    constexpr char gigabyteAndAHalf = 37;
    std::string packed = byTool("xz -c", "text");
    // The byte counts words of four and leaves out the sum: 2 would mean 8 bytes, with the sum in
    // the 4 behind them.
    const size_t length = 4 * static_cast<size_t>(packed[headerAt]);
    // 21 is the LZMA2 filter and 1 the length of its properties; the byte behind them codes the
    // dictionary. An odd 37 means 3 << (37 / 2 + 11) = 3 << 29, or 1.5 GiB.
    packed[packed.find("\x21\1", headerAt) + 2] = gigabyteAndAHalf;
    ByteWriter sum;
    // The header has changed, so its sum must be made anew, or the decoder would refuse it before
    // it looks at the dictionary.
    sum.u32(Crc32(0, std::string_view(packed).substr(headerAt, length)));
    packed.replace(headerAt + length, sum.bytes.size(), sum.bytes);
    for (const unsigned threads : {1, 4}) EXPECT_EQ(unpack(StreamCoding::Xz, packed, 5000, 70'000, threads), "text");
}

TEST(Coders, TakeAPartOfTheMemoryThatTheProgramMayHave) {
    std::error_code reason;
    const fs::path groups = CreateTempWorkFolder("test", reason);
    fs::create_directories(groups / "user.slice/own");
    std::ofstream(groups / "user.slice/memory.max") << "400000000\n";
    std::ofstream(groups / "user.slice/own/memory.max") << "max\n";
    fs::create_directories(groups / "memory/container");  // the tree of older systems
    std::ofstream(groups / "memory/container/memory.limit_in_bytes") << "300000000\n";
    // In the first case "max" sets no limit, so that of the parent counts. In the second,
    // memory/container/own does not exist and its parent gives 300,000,000. The fifth looks for
    // memory/user.slice, which is not there, and must not take the limit from the other tree. The
    // numbers hold only on a machine with at least 400,000,000 bytes.
    for (const auto& [own, memory] : {std::pair<const char*, uint64_t>{"0::/user.slice/own\n", 400'000'000},
                                      {"4:memory:/container/own\n0::/\n", 300'000'000},
                                      {"1:name=systemd:/\n0::/user.slice\n", 400'000'000},
                                      {"0::/\n", MachineMemory()},
                                      {"4:memory:/user.slice\n", MachineMemory()},
                                      {"", MachineMemory()}})
        EXPECT_EQ(GroupMemory(own, groups), memory) << own;
    RemoveFolderTree(groups, reason);

    constexpr uint64_t addresses = 1'000'000'000;
    const AddressLimit limit(addresses);
    if (limit.holds()) {
        // Not an exact match: a control group or the machine may allow less still.
        EXPECT_LE(EncoderMemory(), addresses / 4);
    }
}

TEST(Coders, GiveWhatIsSoundBeforeDamage) {
    const std::string text = sample(40'000);
    for (const auto& [coding, extension, tool] : writable) {
        if (coding == StreamCoding::Lzma) continue;  // it has no sum
        // Only a bit behind the packed data is flipped, so the contents can still be unpacked in
        // full. The last 8 bytes of a .gz file are sum and size; the sixth from the end is the
        // third byte of the sum.
        std::string packed = byTool(std::string(tool) + " -c", text);
        // Behind the sum a .gz file has its size, and an .xz file an index and a footer.
        packed[packed.size() - (coding == StreamCoding::Xz ? 28 : coding == StreamCoding::Zstd ? 2 : 6)] ^= 1;
        // With all input in one piece and room for twice the text, the decoder can meet the damage
        // in its very first read and must still give the contents first.
        TextSource source(packed, packed.size());
        const auto decoder = MakeDecoder(coding, source);
        const std::string given = soundPartOf(*decoder, 2 * text.size());
        EXPECT_TRUE(given == text) << extension << " " << given.size();
        EXPECT_NE(decoder->trouble(), "") << extension;
        EXPECT_FALSE(decoder->isWholeSoFar()) << extension;
    }
}

TEST(Coders, GiveBeforeABadSectorWhatACutFileGives) {
    const std::string text = sample(250'000);
    for (const auto& [coding, extension, tool] : writable) {
        const std::string packed = pack(coding, text, {.threads = 2, .size = static_cast<int64_t>(text.size())});
        // One cut falls into the data, the other takes just the last byte.
        for (const size_t length : {packed.size() / 2, packed.size() - 1}) {
            for (const unsigned threads : {1, 4}) {
                const std::string_view readable = std::string_view(packed).substr(0, length);
                // MakeDecoder may fall back to one thread for gzip, so the gzip decoder is made
                // directly to keep all four. `coding = coding` is there because a structured
                // binding cannot be captured plainly before C++20.
                const auto decoderOf = [coding = coding, threads](ByteSource& source) {
                    return coding == StreamCoding::Gzip ? MakeGzipDecoder(source, threads)
                                                        : MakeDecoder(coding, source, threads);
                };
                TextSource cut(readable, 5000);
                BadSector bad(readable);
                const auto fromCut = decoderOf(cut), fromBad = decoderOf(bad);
                const std::string expected = soundPartOf(*fromCut), given = soundPartOf(*fromBad);
                EXPECT_TRUE(given == expected) << extension << given.size() << " of " << expected.size();
                // Two empty results would be equal as well; this makes sure that a fair part
                // arrives.
                EXPECT_GT(given.size(), text.size() / 8) << extension;
                // The reason of the source must come through, not a complaint about data that end
                // too soon.
                EXPECT_EQ(fromBad->trouble(), "bad sector") << extension << length;
            }
        }
    }
}

// Zeros fill up the last block. Anything else was a member whose beginning is damaged.
TEST(Coders, OnlyZerosMayFollowTheLastMember) {
    const std::string text = sample(2000);
    for (const auto& [coding, extension, tool] : writable) {
        const std::string packed = pack(coding, text, {.size = static_cast<int64_t>(text.size())});
        std::string damaged = packed;
        // The first byte no longer fits, so this is not taken for another member.
        ++damaged[0];
        for (const unsigned threads : {1, 4}) {
            // At 5000 bytes a piece the zeros alone fill sixty, so skipping them must go on across
            // reads.
            EXPECT_TRUE(unpack(coding, packed + std::string(300'000, '\0'), 5000, 70'000, threads) == text)
                << extension;
            for (const std::string& behind : {damaged, std::string("\n"), std::string(1000, '\0') + damaged}) {
                const std::string all = packed + behind;
                TextSource source(all, 5000);
                const auto decoder = MakeDecoder(coding, source, threads);
                EXPECT_TRUE(soundPartOf(*decoder) == text) << extension;
                EXPECT_EQ(decoder->trouble(), UnreadableEndText) << extension;
                // The members before the foreign bytes were complete, unlike after a wrong sum,
                // where this is false.
                EXPECT_TRUE(decoder->isWholeSoFar()) << extension;
            }
        }
    }
}

TEST(Coders, ThreadsReadGzipAsOneDoes) {
    const std::string text = sample(250'000), theirs = byTool("gzip -c", text), small = byTool("gzip -c", "small");
    std::string wrongSum = theirs, wrongSize = theirs, damaged = theirs;
    // The first byte of the sum; the next line changes the highest byte of the size, which is then
    // off by 16,777,216.
    wrongSum[theirs.size() - 8] ^= 1;
    wrongSize[theirs.size() - 1] ^= 1;
    // The tool reads standard input and stores no name, so the header has 10 bytes and byte 10
    // begins the first block. Its lowest bit marks the last block and the next two give the kind:
    // setting all three makes it kind 3.
    damaged[10] |= 7;  // no such kind of block
    // Taking 5 bytes off removes the size and the last byte of the sum: the contents are all
    // there, but cannot be checked.
    const struct {
        const char* what;
        std::string packed, expected;
    } cases[] = {{"one member", theirs, text},
                 {"several members and padding", theirs + small + theirs + '\0', text + "small" + text},
                 {"a small one first", small + theirs, "small" + text},
                 {"a wrong sum", wrongSum, "!CRC error!"},
                 {"a wrong size", wrongSize, "!CRC error!"},
                 {"no sum", theirs.substr(0, theirs.size() - 5), "!Unexpected end of data."},
                 {"a cut", theirs.substr(0, theirs.size() / 2), "!Unexpected end of data."},
                 {"damage", damaged, "!Data Error"}};
    for (const auto& [what, packed, expected] : cases) {
        for (const unsigned threads : {1, 4}) {
            TextSource source(packed, 5000);
            // Made directly, since MakeDecoder may choose one thread even when four are asked for.
            const std::string found = contentsOf(*MakeGzipDecoder(source, threads));
            EXPECT_TRUE(found == expected) << what << ", threads: " << threads << ", " << found.substr(0, 50);
        }
    }
}

TEST(Coders, Bzip2BlocksAreFullAndFoundAtAnyBit) {
    std::string runs, periodic, marked;
    // Runs of 1 to 1499 equal bytes pass both 4, from where bzip2 counts repeats, and 255, where
    // it begins a new run.
    for (size_t length = 1; length < 1500; ++length) runs.append(length, static_cast<char>(length % 3)).append("abcd");
    while (periodic.size() < 250'000) periodic += "abcdefg";
    // A header tells which of the byte values occur, in rows of sixteen. These make it look like a block's mark.
    for (int value = 0; value < 48; ++value) {
        // Value 0 takes the highest of the 48 bits and value 47 the lowest, which fills three
        // rows.
        if (Bzip2BlockMark >> (47 - value) & 1) marked += static_cast<char>(value);
    }
    while (marked.size() < 250'000) marked += marked;
    for (const std::string& text :
         {sample(60'000), runs, periodic, marked, std::string(12'000'000, 'z'), std::string("a")}) {
        // Level 1 has blocks of 100,000 bytes, so texts of 250,000 without long runs need several.
        const std::string theirs = byTool("bzip2 -1", text),
                          ours = pack(StreamCoding::Bzip2, text, {.level = 1, .threads = 3});
        // One percent and 8 bytes of tolerance; blocks left partly empty would cost more on the
        // longer texts.
        EXPECT_LE(ours.size(), theirs.size() + theirs.size() / 100 + 8) << text.size();
        EXPECT_TRUE(byTool("bzip2 -d", ours) == text) << text.size();
        EXPECT_TRUE(unpack(StreamCoding::Bzip2, theirs + ours + '\0', 5000, 70'000, 3) == text + text) << text.size();
        // Behind "BZh1" and the 6 bytes of the block's mark, byte 11 lies in the sum of the first
        // block. The second last byte lies in the sum of the whole stream.
        for (const size_t at : {size_t{11}, theirs.size() / 2, theirs.size() - 2}) {
            std::string damaged = theirs;
            damaged[at] ^= 0x10;
            EXPECT_EQ(unpack(StreamCoding::Bzip2, damaged, 5000, 70'000, 3)[0], '!') << text.size() << " " << at;
        }
    }
}

TEST(Coders, ReadTheRandomisedBlocksOfEarlyBzip2) {
    std::string text;
    while (text.size() < 1400) text += "abcde";
    std::string packed = byTool("bzip2", text);
    // In a randomised block the decoder flips the lowest bit at fixed places, in this length at
    // 617 and 1337. The packed data stay as they are, so the contents to expect are the text with
    // these two bytes changed. It has no runs of four, so counting repeats does not shift the
    // places.
    text[617] ^= 1;
    text[1337] ^= 1;
    // Bzip2 takes the highest bit first in its sums, unlike gzip, so the CRC-32 used for gzip
    // would not fit.
    const uint32_t crc = crc32_ieee(0, reinterpret_cast<const unsigned char*>(text.data()), text.size());
    // The end mark has 48 bits and the sum 32; up to 7 bits of filling follow. The search
    // therefore starts 80 bits before the end and goes back.
    size_t end = 8 * packed.size() - 80;
    while (Bzip2BitsAt(packed, end, Bzip2MarkBits) != Bzip2EndMark) --end;
    const auto put = [&](size_t bit, uint32_t value, unsigned count) {
        // `count` is already lowered inside the loop, so the highest of the wanted bits is written
        // first.
        for (; count--; ++bit) {
            if (Bzip2BitsAt(packed, bit, 1) != (value >> count & 1))
                packed[bit / 8] ^= static_cast<char>(0x80 >> bit % 8);
        }
    };
    // The stream's head takes 32 bits and the block's mark 48, so the block's sum begins at bit 80
    // and the bit for randomising follows at 112.
    put(80, crc, 32);
    put(112, 1, 1);
    // With a single block the sum of the stream equals that of the block.
    put(end + Bzip2MarkBits, crc, 32);
    EXPECT_EQ(byTool("bzip2 -d", packed), text);
    EXPECT_EQ(unpack(StreamCoding::Bzip2, packed), text);
}

TEST(Coders, PackWithZopfli) {
    const std::string text = sample(3000);
    const std::string packed = pack(StreamCoding::Gzip, text, {.zopfli = true});
    EXPECT_LT(packed.size(), pack(StreamCoding::Gzip, text, {.level = 9}).size());
    EXPECT_TRUE(byTool("gzip -dc", packed) == text);
}

TEST(Coders, ReadCompressFilesOfAllWidths) {
    std::string text = sample(60'000);
    // `i * i` passes 32 bits from 65,536 on; unsigned numbers wrap, so the text is the same on
    // each run.
    for (unsigned i = 0; i < 300'000; ++i) text += static_cast<char>((i * i) >> 7);  // makes the table start again
    for (const char* width : {"10", "12", "16"}) {
        const std::string packed = byTool(std::string("compress -c -b ") + width, text);
        EXPECT_TRUE(unpack(StreamCoding::Compress, packed, 999) == text) << width;
        // With room for 7 bytes, a string that one code stands for may have to be given out over
        // several reads.
        EXPECT_TRUE(unpack(StreamCoding::Compress, packed, 100'000, 7) == text) << width;
    }
    // The lower five bits of 91 are 17, and codes have at most 16 bits.
    EXPECT_EQ(unpack(StreamCoding::Compress, "\x1F\x9D\x91 too wide")[0], '!');
}

// Old databases hold files of many megabytes, and each read asks the disk or a share.
TEST(Coders, ReadCompressFilesInLargePieces) {
    class CountedSource : public ByteSource {
    public:
        explicit CountedSource(std::string_view bytes) : m_bytes(bytes) {}
        // Counts each call, the one that finds the end included.
        ptrdiff_t read(char* buffer, size_t room) override { return ++reads, m_bytes.read(buffer, room); }
        size_t reads = 0;

    private:
        MemorySource m_bytes;
    };
    const std::string text = sample(60'000), packed = byTool("compress -c", text);
    CountedSource source(packed);
    EXPECT_TRUE(contentsOf(*MakeDecoder(StreamCoding::Compress, source, 1), 70'000) == text);
    // On average a read must fetch more than 1000 bytes.
    EXPECT_LT(source.reads, packed.size() / 1000);
}

TEST(Coders, ReadPackFiles) {
    // Codes: a 1, b 01, c 000, end 001.
    const std::string packed("\x1F\x1E\0\0\0\4\3\1\1\0abc\xAC\x80", 15);
    // AC 80 is 1 01 01 1 001 and seven bits of filling: a, b, b, a, end. The four letters match
    // the size in the header.
    EXPECT_EQ(unpack(StreamCoding::Pack, packed), "abba");
}
