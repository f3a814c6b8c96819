/*
 * Builds headers byte by byte as archivers leave them and checks what ParseLzhHeader makes of
 * them, then sends headers through MakeLzhHeader and back. chainOf makes the extended headers;
 * oldHeader makes levels 0 and 1 with a right size and sum, newHeader level 2 without a CRC unless
 * the case brings one. A case that should fail spoils one thing in such a header, so that the
 * state tells which check met it.
 */
#include "engine/formats/lzh/header.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "common/archives/entry.h"

namespace {

using namespace std::string_literals;

using Extended = std::vector<std::pair<uint8_t, std::string>>;

std::string chainOf(const Extended& headers) {
    ByteWriter out;
    // 3 is the type and a next size of 2 bytes, so this chain suits levels 1 and 2 but not 3. A
    // code page of 4 bytes gives 7.
    for (const auto& [type, data] : headers) out.u16(static_cast<uint16_t>(data.size() + 3)).u8(type).text(data);
    return out.u16(0).bytes;
}

// A header as an old archiver leaves it.
std::string oldHeader(uint8_t level, const std::string& name, const std::string& behind, uint8_t system = 'M',
                      const Extended& extended = {}) {
    ByteWriter out;
    const std::string chain = level == 1 ? chainOf(extended) : "";
    // The first size of the chain belongs to the base header, so only the rest counts as packed
    // data. parseOld takes it off again and comes to 0.
    out.u16(0).text("-lh0-").u32(static_cast<uint32_t>(chain.empty() ? 0 : chain.size() - 2)).u32(0);
    out.u32(0x3D9F645C).u8(0x20).u8(level).u8(static_cast<uint8_t>(name.size())).text(name).text(behind);
    if (level == 1) out.u8(system).text(chain.substr(0, 2));
    uint8_t sum = 0;
    // Runs before the rest of the chain is added, as the sum covers the base header alone, without
    // its first two bytes.
    for (size_t i = 2; i < out.bytes.size(); ++i) sum = static_cast<uint8_t>(sum + static_cast<uint8_t>(out.bytes[i]));
    out.bytes[0] = static_cast<char>(out.bytes.size() - 2);
    out.bytes[1] = static_cast<char>(sum);
    return out.bytes + (level == 1 ? chain.substr(2) : "");
}

std::string newHeader(const Extended& extended, uint8_t system = 'M') {
    ByteWriter out;
    const std::string chain = chainOf(extended);
    // 24 bytes stand before the chain: 2 of whole size, 5 of method, 12 for two sizes and the
    // time, 2 for attributes and level, 2 of CRC and the system's letter.
    out.u16(static_cast<uint16_t>(24 + chain.size())).text("-lh0-").u32(0).u32(0).u32(1262304000).u8(0x20).u8(2);
    return out.u16(0).u8(system).text(chain).bytes;
}

std::string codePage(uint32_t page) {
    return ByteWriter().u32(page).bytes;
}

}  // namespace

TEST(LzhHeader, NamesOfManyMakers) {
    const std::string crc("\x12\x34", 2);
    const std::string table = "\x95\x5C", kana = "\xC3\xBD\xC3\xBD";  // 表 ends in a backslash; ﾃｽﾃｽ looks like UTF-8
    const std::pair<std::string, std::string> cases[] = {
        {oldHeader(0, "DIR\\" + table + "\\A.TXT", crc), "DIR/表/A.TXT"},
        {oldHeader(0,
                   "DIR\xFF"
                   "A.TXT",
                   crc),
         "DIR/A.TXT"},
        {oldHeader(0, "日本.txt", crc), "日本.txt"},
        {oldHeader(0, "a", ""), "a"},  // without a CRC
        {oldHeader(0, "a\0a note"s, crc), "a"},
        {oldHeader(1, "b.txt", crc, 'A',
                   {{2,
                     "sub\xFF"
                     "deep"}}),
         "sub/deep/b.txt"},
        {oldHeader(1, "b.txt", crc, 'U', {{2, "./sub\xFF"}}), "sub/b.txt"},
        {oldHeader(1, "a/b:c", crc, 'm'), "a:b/c"},
        {newHeader({{1, table}, {2, table + "\xFF"}}), "表/表"},
        {newHeader({{1, kana}, {0x46, codePage(932)}}), "ﾃｽﾃｽ"},
        {newHeader({{1, "日本"}, {0x46, codePage(65001)}}), "日本"},
        {newHeader({{1, "_.txt"}, {0x44, "\x2D\x4E\x87\x65\x09\0x\0"s}, {0x45, "\x00\xAC\xFF\xFF"s}}), "가/中文"},
        {newHeader({{1, "a.txt"}, {2, "_\xFF"}, {0x45, "\x00\xAC\xFF\xFF"s}}), "가/a.txt"},
        {newHeader({{1, "_"}, {2, "sub\xFF"}, {0x44, "\x00\xAC"s}}), "sub/가"},
        {newHeader({{1, "back\\slash"}}, 'U'), "back\\slash"},
        {newHeader({{1, "back\\slash"}}), "back/slash"},
        {newHeader({{1, "a\0a note"s}}), "a"},
    };
    for (const auto& [bytes, path] : cases) {
        LzhHeader header;
        EXPECT_EQ(ParseLzhHeader(bytes, LzhNames(), header), LzhHeaderState::Good) << path;
        EXPECT_EQ(header.path, path);
        EXPECT_EQ(header.comment, bytes.find("note") == bytes.npos ? "" : "a note");
    }
}

// MacLHA gives one file the same time in levels 1 and 2, as a DOS time and in seconds since 1970.
TEST(LzhHeader, TimesOfEveryLevelAndSystem) {
    for (const uint8_t system : {'M', 'U', 'm'}) {
        LzhHeader header;
        ASSERT_EQ(ParseLzhHeader(oldHeader(1, "a", "\x12\x34", system), LzhNames(), header), LzhHeaderState::Good);
        EXPECT_EQ(header.writeTime, FromDosTime(0x3D9F645C)) << system;
        ASSERT_EQ(ParseLzhHeader(newHeader({{1, "a"}}, system), LzhNames(), header), LzhHeaderState::Good);
        EXPECT_EQ(header.writeTime, FromUnixTime(1'262'304'000)) << system;
    }
}

TEST(LzhHeader, DamagedOnesAreRefused) {
    const std::string crc("\x12\x34", 2);
    std::string sum = oldHeader(0, "a.txt", crc), longChain = newHeader({{1, "a"}});
    // The sum stands in the second byte and is now wrong by one. In level 2 the first extended
    // size begins at 24, and 90 leads out of this header of 30 bytes.
    ++sum[1];
    longChain[24] = 90;
    // A single "x" is half a CRC. A header CRC of 0x0101 must fail both with and without the last
    // byte. The attribute header brings no name, and the method is no folder's, so the empty path
    // is refused. Zeros in a folder make makePath give up.
    const std::pair<std::string, LzhHeaderState> cases[] = {
        {sum, LzhHeaderState::Damaged},
        {oldHeader(0, "a.txt", "x"), LzhHeaderState::Unsupported},
        {longChain, LzhHeaderState::Damaged},
        {newHeader({{1, "a"}, {0, "\1\1"}}), LzhHeaderState::Damaged},
        {newHeader({{0x40, " "}}), LzhHeaderState::Suspicious},
        {oldHeader(1, "a", crc, 'U', {{2, "sub\0\0\0"s}}), LzhHeaderState::Suspicious},
    };
    for (const auto& [bytes, state] : cases) {
        LzhHeader header;
        EXPECT_EQ(ParseLzhHeader(bytes, LzhNames(), header), state);
    }
}

TEST(LzhHeader, WhatIsWrittenIsRead) {
    const auto made = [](const std::string& path, uint8_t level) {
        LzhHeader header;
        header.path = path;
        header.level = level;
        header.method = path.ends_with('/') ? "-lhd-" : "-lh5-";
        header.packedSize = 5;
        header.size = 12;
        header.crc = 0xABCD;
        header.attributes = 0x21;
        header.mode = S_IFREG | 0555;
        header.writeTime = header.createTime = FromUnixTime(1'700'000'000);
        return header;
    };
    struct Case {
        LzhHeader header;
        uint8_t level;  // that it gets
    };
    std::vector<Case> cases;
    for (const uint8_t level : {0, 1, 2, 3}) {
        cases.push_back({made("sub/a.txt", level), level});
        cases.push_back({made("sub/deep/", level), level});
        cases.push_back({made("日本/한국.txt", level), std::max<uint8_t>(level, 2)});
        // In level 0 the name, 20 counted bytes before it and 2 of CRC make 262, more than the 255
        // that one byte of size can say.
        cases.push_back({made(std::string(240, 'x'), level), std::max<uint8_t>(level, 2)});
        // Comes back whole only under a Unix-like letter, else makePath makes a "/" of the
        // backslash.
        cases.push_back({made("back\\slash", level), std::max<uint8_t>(level, 2)});
        // wideText would stop at the line break, so the name must come back from its narrow form.
        cases.push_back({made("한\n글", level), std::max<uint8_t>(level, 2)});
        cases.push_back({made("huge", level), std::max<uint8_t>(level, 2)});
        // Above 4'294'967'295, the most that 4 bytes hold, so the size must come back through
        // LongSizes.
        cases.back().header.size = 5'000'000'000;
        cases.push_back({made("next century", level), std::max<uint8_t>(level, 2)});
        // Too late for 4 bytes of seconds as well; in levels 2 and 3 only WindowsTimes can bring
        // it back.
        cases.back().header.writeTime = FromUnixTime(4'354'900'000);
    }
    // With the name the whole size grows, past values such as 256 whose low byte is zero. That
    // byte comes first in a level-2 header, where a zero means the archive's end.
    for (size_t length = 1; length < 256; ++length) cases.push_back({made(std::string(length, 'n'), 2), 2});
    for (const auto& [header, level] : cases) {
        const std::string bytes = MakeLzhHeader(header);
        LzhHeader read;
        EXPECT_NE(bytes[0], '\0') << "would end the archive";
        EXPECT_FALSE(level == 2 && bytes.ends_with(std::string_view("\0\0\0", 3))) << "7z would read no further";
        ASSERT_EQ(ParseLzhHeader(bytes, LzhNames(), read), LzhHeaderState::Good) << header.path;
        EXPECT_EQ(read.path, header.path);
        EXPECT_EQ(read.level, level) << header.path;
        EXPECT_EQ(read.method, header.method);
        EXPECT_EQ(read.packedSize, header.packedSize);
        EXPECT_EQ(read.size, header.size);
        EXPECT_EQ(read.crc, header.crc);
        EXPECT_EQ(read.attributes, header.attributes);
        EXPECT_EQ(read.writeTime, header.writeTime);
        // Level 0 gives a mode only behind the letter "U", and these headers are made with 'M'.
        EXPECT_EQ(read.mode, level ? header.mode : 0);
        // Writing what was read must give the same bytes, so reading loses nothing that the writer
        // put in.
        EXPECT_TRUE(MakeLzhHeader(read) == bytes) << header.path;
    }
}

TEST(LzhHeader, RenamedOnesOfOtherSystemsStayReadable) {
    const std::string ofUnix = "U\0"s + ByteWriter().u32(1'262'304'000).u16(S_IFREG | 0600).u32(0).bytes;
    LzhHeader header, read;
    ASSERT_EQ(ParseLzhHeader(oldHeader(0, "private", "\x12\x34" + ofUnix), LzhNames(), header), LzhHeaderState::Good);
    header.path = "renamed";
    ASSERT_EQ(ParseLzhHeader(MakeLzhHeader(header), LzhNames(), read), LzhHeaderState::Good);
    EXPECT_EQ(read.path, "renamed");
    EXPECT_EQ(read.level, 0);
    EXPECT_EQ(read.mode, S_IFREG | 0600u) << "not for everybody's eyes";

    // Readers add the two bytes that OS-9's archiver forgot, and its modes are no Unix modes.
    constexpr size_t systemAt = 23;
    const std::string ofOs9 = newHeader({{1, "a.txt"}, {0x50, "\x25\0"s}}, 'K');
    ASSERT_EQ(ParseLzhHeader(ofOs9, LzhNames(), header), LzhHeaderState::Good);
    const std::string made = MakeLzhHeader(header);
    EXPECT_EQ(made[systemAt], 'M');
    ASSERT_EQ(ParseLzhHeader(made, LzhNames(), read), LzhHeaderState::Good);
    // Under 'M' a mode header would count and 0x25 would come back, so 0 shows that the writer did
    // not pass it on.
    EXPECT_EQ(read.mode, 0u);
}
