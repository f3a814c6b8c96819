#include "app/search/text_search.h"

#include <gtest/gtest.h>

using namespace std::string_literals;

namespace {

bool holds(std::string_view file, const CTextSearch& search, size_t pieceSize) {
    TextScan scan(search);
    for (size_t at = 0; at < file.size(); at += pieceSize) scan.write(file.substr(at, pieceSize));
    return scan.finish();
}

}  // namespace

TEST(TextSearch, FindsTheTextInEveryCodingWhereverThePiecesEnd) {
    const struct {
        std::string start, contents, text;
        bool ignoreCase, found;
    } cases[] = {
        {"", "書庫 abc", "書庫 abc", false, true},
        {"\xEF\xBB\xBF", "書庫", "書庫", false, true},
        {"", "\x8F\x91\x8C\xC9", "書庫", false, true},
        {"\xFF\xFE",
         "\xF8\x66\xAB\x5E"
         "A\0"s,
         "書庫a", true, true},
        {"\xFE\xFF", "\x66\xF8\x5E\xAB\0A"s, "書庫a", true, true},
        {"\xFF\xFE", "書庫", "書庫", false, false},
        {"", "xNeeDLE", "needle", true, true},
        {"", "NeeDLE", "needle", false, false},
        {"", "{", "[", true, false},
        {"", "q", "q", false, true},
        {"", "\x83\x61", "ア", true, false},         // ヂ differs from it like "a" from "A"
        {"", "_", "\xF0\x9F\x98\x80", true, false},  // what the code page lacks is not looked for in it
        {"", "4月～6月", "4月〜6月", true, true},    // as Windows and as others write one sign
        {"\xFE\xFF", "\x00\x34\x30\x1C"s, "4～", true, true},
        {"", "加藤 花子", "加藤　花子", false, true},  // an input method gives a wide blank
        {"", "加藤　花子", "加藤 花子", false, true},
        {"", "\x89\xC1\x93\xA1 \x89\xD4\x8E\x71", "加藤　花子", false, true},
        {"", "加藤 花子　様", "加藤 花子　様", false, true},
        {"", "a b", "a　b", false, false},
        {"é", "é", "ﾃｩ", true, false},  // the same bytes in the code page, but the file is UTF-8
    };
    for (const auto& one : cases) {
        const CTextSearch search(one.text, one.ignoreCase);
        for (const size_t before : {0, 1020, 1022, 2046, 4090}) {
            const std::string file = one.start + std::string(before, '.') + one.contents;
            for (const size_t pieceSize : {1, 3, 1024, 100'000}) {
                EXPECT_EQ(holds(file, search, pieceSize), one.found) << one.text << " " << before << " " << pieceSize;
                EXPECT_EQ(holds(file + std::string(40, '.'), search, pieceSize), one.found)
                    << one.text << " " << before;
            }
        }
    }
    EXPECT_FALSE(holds("", CTextSearch("a", true), 1));
}
