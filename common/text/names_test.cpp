/*
 * Checks how names are ordered, matched, folded and composed. Ordering, matching and folding are
 * tried on fixed inputs. The composing test also writes the profile setting that NfdToNfcName
 * reads at each call, so its writes and expectations have to stay in their order.
 */
#include "common/text/names.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "common/settings/profile.h"

namespace {

TEST(Names, NaturalOrder) {
    // Each stands before the next: numbers by value, a folder's contents together, case and width only as the last
    // word.
    const std::vector<std::string> ordered = {"_x",  "[a]", "1", "01.txt",    "2.txt",    "10.txt",
                                              "A/1", "A/b", "a", "a/2.txt",   "a/10.txt", "a/b/c",
                                              "a b", "B",   "b", "ファイル2", "ﾌｧｲﾙ2",    "ファイル10"};
    // The seed is fixed, so a failure shows up the same way in the next run.
    std::vector<std::string> sorted = ordered;
    std::shuffle(sorted.begin(), sorted.end(), std::mt19937(1));
    std::sort(sorted.begin(), sorted.end(), [](const auto& a, const auto& b) { return ComparePathsLogical(a, b) < 0; });
    EXPECT_EQ(sorted, ordered);
    // Compares each pair both ways round. Only a name with itself may give 0: "B" and "b" are
    // equal to the collator, but the bytes that follow in the key put 0x42 before 0x62.
    for (const std::string& a : ordered) {
        for (const std::string& b : ordered) {
            EXPECT_EQ(ComparePathsLogical(a, b) == 0, a == b);
            EXPECT_EQ(LogicalSortKey(a) < LogicalSortKey(b), ComparePathsLogical(a, b) < 0) << a << " " << b;
        }
    }
}

TEST(Names, Wildcards) {
    struct Case {
        const char *text, *pattern;
        bool matches;
    };
    // "abab" with "*ab" needs the way back to the star: the first "ab" uses up the pattern with
    // text left over, so the star takes one character more, then another, until the last "ab"
    // fits.
    const Case cases[] = {{"Photo.JPG", "*.jpg", true},
                          {"photo.jpg.txt", "*.jpg", false},
                          {"Makefile", "*.*", true},
                          {"Makefile", "*.", false},
                          {"写真", "??", true},
                          {"写真", "?", false},
                          {"ＡＢ", "ａ*", true},
                          {"", "*", true},
                          {"", "?", false},
                          {"aXbXc", "a*x*c", true},
                          {"abab", "*ab", true},
                          {"a[1].txt", "a[1].*", true},
                          {"フ\u309Aレセ\u3099ン.ppt", "*プレゼン*", true},
                          {"1～2〜3.txt", "1〜2～3.*", true}};
    for (const Case& c : cases) EXPECT_EQ(WildcardMatch(c.text, c.pattern), c.matches) << c.text << " " << c.pattern;

    EXPECT_TRUE(MatchAnyPattern("a.PNG", " *.jpg ; *.png;"));
    EXPECT_FALSE(MatchAnyPattern("a.gif", "*.jpg;;*.png; "));
    EXPECT_FALSE(MatchAnyPattern("a", ""));
}

TEST(Names, FoldsCase) {
    EXPECT_TRUE(EqualNoCase("ÀÉ Ω Я Ａ 写真.ZIP", "àé ω я ａ 写真.zip"));
    // 0xFF is not valid UTF-8, so only A to Z are folded and that byte stays as it is.
    EXPECT_TRUE(EqualNoCase("A\xFF", "a\xFF"));
    EXPECT_FALSE(EqualNoCase("か", "が"));
}

TEST(Names, ComposesOnlyWhenWanted) {
    const std::string apart = "か\u3099.txt", composed = "が.txt";
    EXPECT_EQ(NfdToNfcName(apart, true), composed);
    EXPECT_EQ(NfdToNfcName(composed, true), composed);
    ASSERT_TRUE(WriteProfileInt({"Option", "NfdToNfc"}, 0));
    EXPECT_EQ(NfdToNfcName(apart), apart);
    ASSERT_TRUE(WriteProfileInt({"Option", "NfdToNfc"}, 1));
    EXPECT_EQ(NfdToNfcName(apart), composed);
}

}  // namespace
