/*
 * Packs made-up text and noise with Deflater and checks that the parts inflate as one stream, that
 * data not worth packing is recognised and that two CRC-32 values can be joined. Both generators
 * have fixed seeds, so each run sees the same bytes.
 */
#include "engine/codecs/deflate.h"

#include <gtest/gtest.h>

#include <random>

#include "engine/codecs/inflate.h"

namespace {

std::string words(size_t size) {
    std::mt19937 random(1);
    std::string text;
    while (text.size() < size) text += std::to_string(random() % 5000) + " and ";
    text.resize(size);
    return text;
}

std::string noise(size_t size) {
    std::mt19937 random(2);
    std::string bytes(size, 0);
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

// Every kind of block, and ends at every bit, must join to one stream.
TEST(Deflate, PartsAreOneStream) {
    const std::string text = words(700'000), random = noise(300'000);
    for (const bool zopfli : {false, true}) {
        Deflater deflater(6, zopfli);
        std::string all, packed;
        const auto add = [&](std::string_view bytes) {
            all += bytes;
            // Copied at once, since the view from part() is valid only until the next call.
            packed += deflater.part(bytes, false);
        };
        for (size_t length = 1; length < 60; ++length) add(std::string_view(text).substr(length * 9, length));
        add("");
        // Zopfli gets only the short stretches, as it is too slow for these.
        if (!zopfli) {
            add(text);
            add(random);
            add(text + random);
            add(std::string(500'000, 'a'));
        }
        all += "end";
        packed += deflater.part("end", true);
        std::string read(all.size(), 0);
        ASSERT_TRUE(MemoryInflater().run(packed, read.data(), read.size()));
        EXPECT_EQ(read, all);
    }
}

TEST(Deflate, TellsWhatIsNotWorthPacking) {
    Deflater deflater(6, false);
    EXPECT_FALSE(deflater.isWorthIt(noise(1'000'000)));
    EXPECT_TRUE(deflater.isWorthIt(words(1'000'000)));
    // The text is only the last tenth, so the samples have to reach that far.
    EXPECT_TRUE(deflater.isWorthIt(noise(900'000) + words(100'000)));
    // Noise may grow by less than 100 bytes in a million.
    EXPECT_LT(deflater.part(noise(1'000'000), true).size(), 1'000'100u);
    const std::string first = words(1000), second = noise(500);
    EXPECT_EQ(JoinCrc32(Crc32(0, first), Crc32(0, second), second.size()), Crc32(0, first + second));
}

}  // namespace
