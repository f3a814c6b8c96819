/*
 * Writes text through a guard into a string stream and compares what arrives, once for a reader
 * and once for a script.
 */
#include "common/text/terminal.h"

#include <gtest/gtest.h>

#include <sstream>

TEST(TerminalGuard, ShowsControlCharactersAsSigns) {
    const std::pair<const char*, const char*> cases[] = {
        {"\x1B]0;title\a", "^[]0;title^G"},
        {"good\revil\b\x7F", "good^Mevil^H^?"},
        {"\u009B2J", "^?2J"},
        {"書庫\t£\r\nnext\n", "書庫\t£\r\nnext\n"},
        {"a\u202Egpj.exe \u2067b\u2069 “–”", "a\uFFFDgpj.exe \uFFFDb\uFFFD “–”"},
    };
    for (const auto& [written, shown] : cases) {
        std::ostringstream stream;
        {
            // The guard gets a block of its own, so the comparison comes after its end.
            const TerminalGuard guard(stream);
            stream << written;
        }
        EXPECT_EQ(stream.str(), shown);
    }
}

TEST(TerminalGuard, LeavesNamesForScriptsAsTheyAre) {
    std::ostringstream stream;
    {
        // With no reader U+202E passes unchanged, but the bell still becomes "^G".
        const TerminalGuard guard(stream, false);
        stream << "a\u202Egpj.exe\a";
    }
    EXPECT_EQ(stream.str(), "a\u202Egpj.exe^G");
}
