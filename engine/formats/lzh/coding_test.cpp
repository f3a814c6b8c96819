/*
 * Checks packing and unpacking from outside, through whole strings. The old methods are tried on
 * fixed packed bytes, while the methods that can be written are packed and unpacked again with an
 * upper bound on the size. Further tests feed input that must not be accepted, and join checksums
 * of two parts. The helpers use fixed seeds, so the sizes can be compared with fixed bounds.
 */
#include <gtest/gtest.h>

#include <random>

#include "engine/formats/lzh/packed_data.h"

namespace {

// Digits are taken in pairs, so "b0d8" gives the two bytes B0 and D8; the text needs an even
// number of them.
std::string bytesOf(std::string_view hex) {
    std::string bytes;
    for (size_t i = 0; i < hex.size(); i += 2)
        bytes += static_cast<char>(std::stoi(std::string(hex.substr(i, 2)), nullptr, 16));
    return bytes;
}

// Bytes without any pattern hardly shrink, which is why the bounds for them below lie a little
// above the size of the data.
std::string noise(size_t size) {
    std::mt19937 random(7);
    std::string bytes(size, '\0');
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

std::string prose(size_t size) {
    std::mt19937 random(3);
    // The factor of 0 or 1 turns about half of the words into "word0", the others carry a number
    // up to 2999. That leaves much to match, but not everything.
    std::string text;
    while (text.size() < size) text += "word" + std::to_string(random() % 3000 * (random() % 2)) + ' ';
    return text.substr(0, size);
}

}  // namespace

// The packed bytes were accepted by other programs.
TEST(LzhCoding, MethodsThatNobodyWritesAnyMore) {
    std::string text;
    for (int i = 0; i < 3; ++i) text += "Thirty years of archives: the old methods still open. ";
    text += "0123456789 the old methods, the old archives; ";
    // These 80 letters can be packed as a copy that begins two bytes back and runs into its own
    // output.
    for (int i = 0; i < 40; ++i) text += "ab";
    text += " and so on, and so on.";
    const struct {
        LzhMethod method;
        std::string packed, text;
    } cases[] = {
        {LzhMethod::Lh1,
         "f07d3ebfe0005d6607c7db85ffbffdfcaddedbf7e261815f5e71ae60d7ab45dfe3e147e6c52b33eb67d346aceae994d4fe49"
         "fadd3fc035f78d779bddf6ff81c1e170f89c5c289b717c085e489e3be0fba68037b00be24e3b7b2dbdb5f1b7d054d8",
         text},
        {LzhMethod::Lh2,
         "182c2d36383df26e1492ef1bed999569d9d24fc1be75b5b1fed5bb971dfae6051798e6c19eee4ddc2fe3b9956b0c4695997c"
         "a63099afd3ebf6fbfe3f3fafdff3fa509be1f521f609ffca7935b1701953b89538229c522abe82adc0",
         text},
        {LzhMethod::Lh3,
         "0057000000009000aaaad6b5ad6b5ad6b5000000a80052b5a4eaa50a5693aa93a2a540000000000000000000000000000000"
         "00056b505400051a31b08f63b254101ee150d98de893211610372c705161ad0245ae703e49f389261ad14d55d96dd7e18fe4"
         "d37a21e2139856b22e010a7ac21837cdf054e0",
         text},
        // Two letters, then eight more from there.
        {LzhMethod::Lzs, "b0d89fbd80", "ababababab"},
        // Three letters, six more from there, six of the zeros that the window begins with.
        {LzhMethod::Lz5, "07414243eef30003", std::string("ABCABCABC") + std::string(6, '\0')},
    };
    for (const auto& [method, packed, expected] : cases) {
        std::string unpacked;
        EXPECT_EQ(UnpackLzhData(bytesOf(packed), method, expected.size(), unpacked), LzhDataState::Good);
        EXPECT_EQ(unpacked, expected) << static_cast<int>(method);
    }
}

TEST(LzhCoding, WhatIsPackedComesOutAgain) {
    std::string everyByte;
    for (int i = 0; i < 256; ++i) everyByte += static_cast<char>(i);
    const struct {
        // A `pieceSize` below the size of the data has it packed in several pieces, which costs
        // some room: the same prose may take 5000 bytes more in pieces of 40'000.
        std::string data;
        size_t pieceSize, most;  // bytes that it may take
    } cases[] = {{"a", 100, 20},
                 {std::string(100'000, 'a'), 100'000, 100},
                 {everyByte, 1000, 400},
                 {noise(70'000), 70'000, 70'200},
                 {prose(300'000), 300'000, 110'000},
                 {prose(300'000), 40'000, 115'000},
                 {noise(60'000) + noise(60'000), 50'000, 120'300}};
    for (const LzhMethod method : {LzhMethod::Lh5, LzhMethod::Lh6, LzhMethod::Lh7}) {
        for (const auto& [data, pieceSize, most] : cases) {
            const std::string packed = PackLzhData(data, method, pieceSize);
            EXPECT_LE(packed.size(), most);
            std::string unpacked;
            EXPECT_EQ(UnpackLzhData(packed, method, data.size(), unpacked), LzhDataState::Good);
            // Compared outside the macro, so that a failure does not print hundreds of thousands
            // of bytes.
            EXPECT_TRUE(unpacked == data) << data.size() << " bytes with method " << static_cast<int>(method);
        }
    }
}

TEST(LzhCoding, DamagedDataEnds) {
    const std::string packed = PackLzhData(prose(50'000), LzhMethod::Lh5, 50'000);
    std::string unpacked;
    // No 3000 bytes can yield 2^60, so unpacking has to end by itself, at the end of the input or
    // at a bad code, and before it has produced 20 million bytes.
    const uint64_t lie = uint64_t{1} << 60;
    for (const LzhMethod method : {LzhMethod::Lh1, LzhMethod::Lh2, LzhMethod::Lh3, LzhMethod::Lh5, LzhMethod::Lzs,
                                   LzhMethod::Lz5, LzhMethod::Stored}) {
        EXPECT_NE(UnpackLzhData(std::string_view(packed).substr(0, 3000), method, lie, unpacked), LzhDataState::Good);
        EXPECT_LT(unpacked.size(), 20'000'000u);
    }
    // A code of length 17, and codes that leave room.
    EXPECT_EQ(UnpackLzhData(bytesOf("00010ffffffffff0"), LzhMethod::Lh5, 10, unpacked), LzhDataState::BadData);
    EXPECT_EQ(UnpackLzhData(bytesOf("0001112000000000"), LzhMethod::Lh5, 10, unpacked), LzhDataState::BadData);
}

TEST(LzhCoding, ChecksumsJoin) {
    const std::string data = noise(5000);
    EXPECT_EQ(Crc16(0, "123456789"), 0xBB3D);
    // The cuts at 0 and 5000 leave one part empty, which must not change the joined checksum.
    for (const size_t cut : {0u, 1u, 17u, 4096u, 5000u}) {
        const std::string_view a = std::string_view(data).substr(0, cut), b = std::string_view(data).substr(cut);
        EXPECT_EQ(JoinCrc16(Crc16(0, a), Crc16(0, b), b.size()), Crc16(0, data));
    }
}
