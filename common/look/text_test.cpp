/*
 * Checks that names come back from QString byte for byte, and that marks which turn the order of
 * letters are made visible.
 */
#include "common/look/text.h"

#include <gtest/gtest.h>

TEST(QStringBorder, KeepsEveryByte) {
    std::string all;
    for (int byte = 1; byte < 256; ++byte) all += static_cast<char>(byte);
    // Valid and broken texts, marks of byte order at the start and further on, and each byte from
    // 1 to 255.
    for (const std::string& name : {std::string("日本語 a\n'\"*.txt"), std::string("\xF0\x9F\x98\x80"),
                                    std::string("\xEF\xBB\xBF\xEF\xBB\xBFmark"), std::string("\x93\xFA\x96\x7B.txt"),
                                    std::string("a\xED\xA0\x80\xED\xB2\x80z"), std::string("é\xE9\xEF\xBB\xBF"), all}) {
        EXPECT_EQ(FromQString(ToQString(name)), name);
        EXPECT_EQ(ToPath(ToQString(std::filesystem::path(name))).native(), name);
    }
    EXPECT_EQ(ToQString("日本語"), QString::fromUtf8("日本語"));
}

TEST(QStringBorder, NeverMakesAZeroByteOfABrokenText) {
    // Turned back into a byte, this code would give zero, which would cut a file name short.
    EXPECT_EQ(FromQString(QString(QChar(0xDC00))).find('\0'), std::string::npos);
}

TEST(WithoutTurns, ADisguisedNameReadsAsItIs) {
    EXPECT_EQ(WithoutTurns(ToQString("a\u202Egpj.exe")), ToQString("a\uFFFDgpj.exe"));
    EXPECT_EQ(WithoutTurns(ToQString("\u2067gpj\u2069.exe")), ToQString("\uFFFDgpj\uFFFD.exe"));
    // Right-to-left letters and U+200F are ordinary text and stay.
    EXPECT_EQ(WithoutTurns(ToQString("日本語\n\u05D0\u200F")), ToQString("日本語\n\u05D0\u200F"));
}
