#include "common/text/terminal.h"

#include <gtest/gtest.h>

#include <sstream>

TEST(TerminalGuard, ShowsControlCharactersAsSigns) {
    const std::pair<const char*, const char*> cases[] = {
        {"\x1B]0;title\a", "^[]0;title^G"},
        {"good\revil\b\x7F", "good^Mevil^H^?"},
        {"\u009B2J", "^?2J"},
        {"書庫\t£\r\nnext\n", "書庫\t£\r\nnext\n"},
    };
    for (const auto& [written, shown] : cases) {
        std::ostringstream stream;
        {
            const TerminalGuard guard(stream);
            stream << written;
        }
        EXPECT_EQ(stream.str(), shown);
    }
}
