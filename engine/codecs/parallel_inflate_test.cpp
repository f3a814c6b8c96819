/*
 * Packs texts with zlib, or puts a stream together by hand, and checks that ParallelInflateSource
 * gives the same bytes back. packed() makes the stream and inflated() reads it to its end; an
 * empty result stands for failure, which works because none of the expected texts is empty.
 */
#include "engine/codecs/parallel_inflate.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <random>

#include "common/testing/no_more_threads.h"

namespace {

std::string packed(const std::string& text, int level, int strategy) {
    z_stream stream{};
    // Negative window bits give raw Deflate, without zlib's header and checksum.
    EXPECT_EQ(deflateInit2(&stream, level, Z_DEFLATED, -15, 9, strategy), Z_OK);
    std::string result(deflateBound(&stream, text.size()), 0);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(text.data()));
    stream.avail_in = static_cast<uInt>(text.size());
    stream.next_out = reinterpret_cast<Bytef*>(result.data());
    stream.avail_out = static_cast<uInt>(result.size());
    EXPECT_EQ(deflate(&stream, Z_FINISH), Z_STREAM_END);
    result.resize(stream.total_out);
    deflateEnd(&stream);
    return result;
}

// Empty when the source reports damage.
std::string inflated(const std::string& stream, size_t room) {
    MemorySource source(stream);
    // Stretches of 256 KiB instead of 1 MiB let shorter streams span several.
    ParallelInflateSource inflater(source, 4, 256 * 1024);
    std::string all, buffer(room, 0);
    while (const ptrdiff_t got = inflater.read(buffer.data(), room)) {
        if (got < 0) return {};
        all.append(buffer, 0, static_cast<size_t>(got));
    }
    return all;
}

}  // namespace

TEST(ParallelInflate, GivesWhatWasPacked) {
    std::mt19937 random(1);
    // The zeros exceed a piece's 15 << 18 = 3,932,160 bytes but stay below the 9 << 20 = 9,437,184
    // allowed for a first block.
    std::string words, noise, mixed, zeros(9'000'000, 0);
    while (words.size() < 3'000'000) words += std::to_string(random() % 5000) + ' ';
    while (noise.size() < 1'000'000) noise += static_cast<char>(random());
    for (size_t at = 0; at < words.size(); at += 300'000)
        mixed +=
            words.substr(at, 300'000) + noise.substr(random() % 900'000, 300'000) + std::string(random() % 90'000, 'x');
    const struct {
        const char* what;
        const std::string& text;
        int level, strategy;
    } cases[] = {
        {"words", words, 6, Z_DEFAULT_STRATEGY},  {"words, quickly", words, 1, Z_DEFAULT_STRATEGY},
        {"noise", noise, 6, Z_DEFAULT_STRATEGY},  {"mixed", mixed, 3, Z_DEFAULT_STRATEGY},
        {"fixed codes", words, 3, Z_FIXED},       {"literals alone", words, 3, Z_HUFFMAN_ONLY},
        {"stored", words, 0, Z_DEFAULT_STRATEGY}, {"zeros", zeros, 6, Z_DEFAULT_STRATEGY},
    };
    for (const auto& each : cases) {
        const std::string stream = packed(each.text, each.level, each.strategy);
        // Compared outside the macro, so that a mismatch does not print megabytes.
        EXPECT_TRUE(inflated(stream, 500'000) == each.text) << each.what;
        // The cut takes away the end of the last block, so reading has to fail even though sound
        // bytes come first.
        EXPECT_TRUE(inflated(stream.substr(0, stream.size() * 2 / 3), 500'000).empty()) << each.what;
    }
    // With room for 3 bytes the text comes as "sho" and "rt".
    EXPECT_EQ(inflated(packed("short", 6, Z_DEFAULT_STRATEGY), 3), "short");
}

TEST(ParallelInflate, WorksWhereNoMoreThreadsCanBeMade) {
    // While this stands, fill() has to defer its work, which then runs on the reading thread.
    const NoMoreThreads limit;
    const std::string text(3'000'000, 'x');
    EXPECT_NO_THROW(EXPECT_TRUE(inflated(packed(text, 6, Z_DEFAULT_STRATEGY), 500'000) == text));
}

// Without a limit to the search each of these takes longer than a test may.
TEST(ParallelInflate, DoesNotSearchWithoutEnd) {
    using namespace std::string_literals;
    std::string bait;
    for (int i = 0; i < 32; ++i)
        bait +=
            "\xEC\xE1\x01\x82\x24\x49\x92\x24\x49\x22\xB1\xA8\x79\x64\xF5\xEC\xBD\xFB\xDD\xF7\x11\0\0\0\0\0\0\0\0\0\0"s;
    std::string stream, text;
    for (int i = 0; i < 6000; ++i) {
        // 992 is below the 1024 that beginsStored() asks for, so the search goes on into the bait.
        stream += "\0\xE0\x03\x1F\xFC"s + bait;  // a stored block of 992 bytes
        text += bait;
    }
    // Each takes 3 + 7 bits, so four fill 5 bytes; together they add 3,000,000 packed bytes and no
    // text.
    for (int i = 0; i < 600'000; ++i) stream += "\x02\x08\x20\x80\0"s;  // four empty blocks with the fixed codes
    EXPECT_TRUE(inflated(stream + "\x03\0"s, 500'000) == text);
}
