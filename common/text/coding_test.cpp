/*
 * Compares conversions with fixed bytes, many of them in both directions, and checks `lossy` both
 * where it has to stay false and where it has to become true. One Japanese sample, written in each
 * coding, serves several tests. Those that use Old with it count on settings whose old page is the
 * Japanese one.
 */
#include "common/text/coding.h"

#include <gtest/gtest.h>
#include <sys/resource.h>

#include <thread>

#include "common/settings/profile.h"

namespace {

using namespace std::string_literals;

// With the characters that converters like to disagree about, and one whose second byte is a backslash.
const std::string sample = "日本～－①ｱ表";
const std::string asOld = "\x93\xFA\x96\x7B\x81\x60\x81\x7C\x87\x40\xB1\x95\x5C";
const std::string asEucJp = "\xC6\xFC\xCB\xDC\xA1\xC1\xA1\xDD\xAD\xA1\x8E\xB1\xC9\xBD";
// Goes from Kanji to Kana, back to Kanji and at the end to ASCII, so each change of mode has its
// escape.
const std::string asJis = "\x1B$B\x46\x7C\x4B\x5C\x21\x41\x21\x5D\x2D\x21\x1B(I\x31\x1B$B\x49\x3D\x1B(B";

TEST(Coding, ConvertsJapaneseBothWays) {
    const std::pair<TextCoding, std::string> cases[] = {
        {TextCoding::Old, asOld}, {TextCoding::EucJp, asEucJp}, {TextCoding::Jis, asJis}, {TextCoding::Utf8, sample}};
    for (const auto& [coding, bytes] : cases) {
        // New for each case, since a conversion never sets it back. Both directions share it, as
        // neither may lose anything.
        bool lossy = false;
        EXPECT_EQ(DecodeText(bytes, coding, &lossy), sample) << static_cast<int>(coding);
        EXPECT_EQ(EncodeText(sample, coding, &lossy), bytes) << static_cast<int>(coding);
        EXPECT_FALSE(lossy) << static_cast<int>(coding);
    }
    EXPECT_EQ(DecodeText("\x1B$@\x46\x7C\x1B(Ja\x1B*I\x31\x1B*B", TextCoding::Jis), "日aｱ");
    // The escape back to ASCII is missing, and the line break does its work.
    EXPECT_EQ(DecodeText("\x1B$B\x46\x7C\nab", TextCoding::Jis), "日\nab");
}

// Names of people have them, and so have the files that they send: JIS has these Kanji in the rows that NEC added.
TEST(Coding, KnowsTheKanjiOfIbmInJis) {
    const std::string names = "髙橋 山﨑 纊黑 ⅰⅹ￤＂",
                      jis = "\x1B$B|b66\x1B(B \x1B$B;3yu\x1B(B \x1B$By!|n\x1B(B \x1B$B|q|z|||~\x1B(B";
    bool lossy = false;
    EXPECT_EQ(DecodeText(jis, TextCoding::Jis, &lossy), names);
    // The converter gives the letters behind the rows, so this fails without placeInRows.
    EXPECT_EQ(EncodeText(names, TextCoding::Jis, &lossy), jis);
    EXPECT_FALSE(lossy);
    // U+E000 is F040 in CP932, place 8836, the first one behind the last row.
    EXPECT_EQ(EncodeText("\uE000a", TextCoding::Jis, &lossy), "_a");
    EXPECT_TRUE(lossy);
}

// Their converters wait for a mark behind the last letter.
TEST(Coding, KeepsTheLastLetterOfHebrewAndVietnameseNames) {
    // Without the last round of Converter::run, the second letter would be missing.
    EXPECT_EQ(DecodeText("\xE0\xE1", 1255), "אב");
    // EA is the letter and F2 the mark below it; together they come out as one.
    EXPECT_EQ(DecodeText("vi\xEA\xF2t.txt", 1258), "việt.txt");
}

// The system has no converter for it.
TEST(Coding, ConvertsNamesFromArabicWindows) {
    // E3 is place 99 in the table.
    const std::string bytes = "\xE3\xE7\xA7 12.txt", text = "عقد 12.txt";
    bool lossy = false;
    EXPECT_EQ(DecodeText(bytes, 720, &lossy), text);
    EXPECT_EQ(EncodeText(text, 720, &lossy), bytes);
    EXPECT_FALSE(lossy);
    // Three bytes of UTF-8, but one letter and so one "_".
    EXPECT_EQ(EncodeText("日a", 720, &lossy), "_a");
    EXPECT_TRUE(lossy);
}

// The converters are files that are loaded when they are first needed.
TEST(Coding, ConvertsAgainAfterTooManyFilesWereOpen) {
    std::string later;
    // What needs a file only once has to be opened before the limit falls, so that in the thread
    // only the converter is missing.
    DecodeText("\x82", 437);  // the system lists its converters only once
    ListProfileSections("");  // opens the settings, which name the old coding
    std::thread([&later] {    // each thread opens its own
        rlimit usual{};
        getrlimit(RLIMIT_NOFILE, &usual);
        // Only the soft limit becomes 0. The hard one stays, or the usual limit could not be set
        // again.
        const rlimit none{0, usual.rlim_max};
        setrlimit(RLIMIT_NOFILE, &none);
        // Fails to open its converter and leaves that failure in the thread's map, where the next
        // call has to try again.
        DecodeText(asOld, TextCoding::Old);
        setrlimit(RLIMIT_NOFILE, &usual);
        later = DecodeText(asOld, TextCoding::Old);
    })
        .join();
    EXPECT_EQ(later, sample);
}

TEST(Coding, Guesses) {
    // The last two look like UTF-8 but are not valid: a slash in two bytes and a surrogate.
    const std::pair<std::string, TextCoding> cases[] = {{"", TextCoding::Old},
                                                        {"plain", TextCoding::Old},
                                                        {"\0\xE6\x97\xA5"s, TextCoding::Old},
                                                        {asOld, TextCoding::Old},
                                                        {asJis, TextCoding::Jis},
                                                        {sample, TextCoding::Utf8},
                                                        {"\xEF\xBB\xBF"
                                                         "a",
                                                         TextCoding::Utf8Mark},
                                                        {"\xC0\xAF", TextCoding::Old},
                                                        {"\xED\xA0\x80", TextCoding::Old}};
    for (const auto& [bytes, coding] : cases) EXPECT_EQ(GuessTextCoding(bytes), coding) << bytes;
    EXPECT_EQ(DecodeText(asJis, TextCoding::Guess), sample);
    EXPECT_EQ(DecodeText(asOld, TextCoding::Guess), sample);
}

TEST(Coding, MarksOnlyPartsThatNeedIt) {
    // "a" and "b" are ASCII and get no mark.
    const std::string marked = "a/\xEF\xBB\xBF日/b/\xEF\xBB\xBF本";
    EXPECT_EQ(EncodeText("a/日/b/本", TextCoding::Utf8Mark), marked);
    EXPECT_EQ(DecodeText(marked, TextCoding::Utf8Mark), "a/日/b/本");
}

TEST(Coding, TellsWhatWasLost) {
    struct Case {
        std::string result, wanted;
        // True when the flag came out as it should; cases that lose nothing therefore store its
        // opposite.
        bool lossy;
    };
    // Values in braces are worked out from left to right, so each conversion has set its flag
    // before the same case reads it.
    bool flags[6] = {};
    const Case cases[] = {
        {EncodeText("a😀b한", TextCoding::Old, &flags[0]), "a_b_", flags[0]},
        {EncodeText("a😀", TextCoding::Jis, &flags[1]), "a_", flags[1]},
        {EncodeText("é", 437, &flags[2]), "\x82", !flags[2]},
        {DecodeText("a\x81", 932, &flags[3]), "a\uFFFD", flags[3]},
        {DecodeText("a\xFF"
                    "b",
                    TextCoding::Utf8, &flags[4]),
         "a\uFFFDb", flags[4]},
        {DecodeText("\x82", 437, &flags[5]), "é", !flags[5]},
    };
    for (const Case& c : cases) {
        EXPECT_EQ(c.result, c.wanted);
        EXPECT_TRUE(c.lossy) << c.wanted;
    }
}

TEST(Coding, Utf16) {
    EXPECT_EQ(Utf8ToUtf16("a日😀\xFF"), u"a日😀\uFFFD");
    EXPECT_EQ(Utf16ToUtf8(u"a日😀"), "a日😀");
    // One half without its second and one without its first. They are given as numbers, since a
    // literal can't name a surrogate.
    EXPECT_EQ(Utf16ToUtf8(std::u16string{0xD800, u'a', 0xDC00}), "\uFFFDa\uFFFD");
}

}  // namespace
