/*
 * Checks EntryCategories with small tables built in memory: one file at a time for the category it
 * gets, several together for the order of the list. Titles are compared, so the digit that sets
 * the place shows only through the order. The expected texts are Japanese, and the tests count on
 * that language being in use.
 */
#include "app/views/column_filter.h"

#include <gtest/gtest.h>

#include "common/look/text.h"
#include "common/testing/daytime.h"

namespace {

ArcEntryMap oneFile(const std::string& name, const ArcEntry& facts) {
    ArcEntryMap table;
    table.add(name, facts, "Deflate");
    table.finish();
    return table;
}

// A packed size of -1 stands for unknown, and both times are left unset, so a case has just the
// facts it names.
ArcEntry sized(int64_t size, int64_t packed = -1) {
    ArcEntry facts{};
    facts.size = size;
    facts.packedSize = packed;
    facts.writeTime = facts.createTime = NoTime;
    return facts;
}

}  // namespace

TEST(ColumnFilter, EveryFileFallsIntoOneCategory) {
    constexpr int64_t mega = 1 << 20;
    // Some cases sit at a limit: 10 * 1024 - 1 is the last size in its step, and 599 of 1000 the
    // last ratio below 60 percent. A size of 0 allows no ratio and so expects nothing.
    const struct {
        Column column;
        const char* name;
        ArcEntry facts;
        const char* category;
    } cases[] = {
        {Column::Name, "beta.txt", sized(1), "A - H"},
        {Column::Name, "Quartz", sized(1), "Q - Z"},
        {Column::Name, "42.log", sized(1), "0 - 9"},
        {Column::Name, "_x", sized(1), "その他"},
        {Column::Name, "ｱｲｳ.txt", sized(1), "半角カナ"},
        {Column::Name, "さくら", sized(1), "かな"},
        {Column::Name, "カメラ", sized(1), "カナ"},
        {Column::Name, "資料.txt", sized(1), "漢字"},
        {Column::Name, "a한국", sized(1), "Unicode [NFC]"},
        {Column::Name, "cafe\u0301", sized(1), "Unicode [NFD]"},
        {Column::Size, "x", sized(-1), "????"},
        {Column::Size, "x", sized(10 * 1024 - 1), "0 - 10 KB"},
        {Column::Size, "x", sized(200 * mega), "128 - 256 MB"},
        {Column::Size, "x", sized(1024 * mega), "1 GB -"},
        {Column::Ratio, "x", sized(1000, 599), "40% - 59.9%"},
        {Column::Ratio, "x", sized(1000, 1000), "100% [非圧縮]"},
        {Column::Ratio, "x", sized(0, 0), ""},
        {Column::Method, "x", sized(1), "Deflate"},
        {Column::Modified, "x", sized(1), ""},
        {Column::Crc, "x", sized(1), ""},
    };
    for (const auto& one : cases) {
        const ArcEntryMap table = oneFile(one.name, one.facts);
        EXPECT_EQ(FromQString(EntryCategories::title(EntryCategories(table, one.column).of(0))), one.category)
            << one.name;
    }
}

TEST(ColumnFilter, AgesCountFromNow) {
    LiveByDay();
    const struct {
        int64_t days;
        const char* category;
    } cases[] = {{0, "今日"}, {1, "１週間以内"}, {8, "１ヶ月以内"}, {400, "３年以内"}, {9000, "かなり前"}};
    // One day is 86400 seconds and still within the first limit; it leaves today because the day
    // of the month differs. 8 lies between 7 and 30, 400 between 365 and 1095, and 9000 past the
    // last limit of 1825.
    for (const auto& [days, category] : cases) {
        ArcEntry facts = sized(1);
        facts.writeTime = FromUnixTime(time(nullptr) - days * 86400);
        const ArcEntryMap table = oneFile("x", facts);
        EXPECT_EQ(FromQString(EntryCategories::title(EntryCategories(table, Column::Modified).of(0))), category)
            << days;
    }
}

TEST(ColumnFilter, CategoriesStandInTheirOrder) {
    ArcEntryMap table;
    // By name and by size alike the rows come in reverse, so the expected order must be the work
    // of among.
    const std::vector<uint32_t> rows = {table.add("さくら", sized(2 << 20)), table.add("42", sized(200 << 10)),
                                        table.add("zoo", sized(1))};
    table.finish();
    const auto titles = [&](Column column) {
        QString text;
        for (const QString& category : EntryCategories(table, column).among(rows))
            text += EntryCategories::title(category) + "|";
        return text;
    };
    EXPECT_EQ(titles(Column::Name), "Q - Z|0 - 9|かな|");
    // Also catches place and title being read as one number, where 2100 would come after 31.
    EXPECT_EQ(titles(Column::Size), "0 - 10 KB|100 KB - 1 MB|1 - 16 MB|");
}
