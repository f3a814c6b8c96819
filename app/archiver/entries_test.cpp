/*
 * Fills tables through add() and finish(), then checks what lookups, totals and marks give back.
 * The first tests use a handful of entries, so their sums and order can be worked out by hand. Two
 * tests pair an old table with a new one, because marks pass from one listing to the next. The
 * last one fills a table that spans many blocks and samples it. Children and totals are made by
 * finish(), so each table is finished before it is queried.
 */
#include "app/archiver/entries.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {
ArcEntry fileOf(int64_t size, uint32_t index = 0) {
    ArcEntry entry{};
    entry.size = size;
    // Integer division drops the half: a size of 5 gives 2, so the packed sizes of the first test
    // add up to 5 + 15 + 2 = 22.
    entry.packedSize = size / 2;
    entry.archiveIndex = index;
    return entry;
}

ArcEntry folderOf(uint32_t index) {
    // The size of -1 must stay out of the sums: "docs/" is listed with it, and the total below is
    // still 10 + 30 = 40.
    ArcEntry entry = fileOf(-1, index);
    entry.kind = EntryFolder | EntryOwnFolder;
    return entry;
}

std::vector<std::string> paths(const ArcEntryMap& table) {
    std::vector<std::string> all;
    for (uint32_t entry = 0; entry < table.size(); ++entry) all.push_back(table.path(entry));
    return all;
}
}  // namespace

TEST(ArcEntryMap, MakesUpFoldersAndAddsEverythingUp) {
    ArcEntryMap table;
    table.add("docs/a/one.txt", fileOf(10, 0), "Deflate");
    // The leading slash and the empty and "." parts drop out, which leaves docs/two.txt. A ".." is
    // kept as a folder of its own.
    table.add("/docs//./two.txt", fileOf(30, 1), "AES:256+Deflate", "../target");
    table.add("docs/", folderOf(2));
    table.add("../odd", fileOf(5, 3), "Deflate");
    EXPECT_EQ(table.add("./", folderOf(4)), ArcEntryMap::None);
    table.finish();

    // A made-up folder is numbered just before the entry that needs it, so docs is 0 and docs/a is
    // 1. Adding "docs/" later gives no seventh entry.
    EXPECT_EQ(paths(table),
              (std::vector<std::string>{"docs", "docs/a", "docs/a/one.txt", "docs/two.txt", "..", "../odd"}));
    const uint32_t docs = table.find("docs"), two = table.find("docs/two.txt");
    EXPECT_EQ(table[docs].archiveIndex, 2u);  // the listed folder took the made-up one over
    EXPECT_EQ(table[table.find("docs/a")].archiveIndex, ArcEntryMap::MadeUp);
    EXPECT_EQ(table.method(two), "AES:256+Deflate");
    EXPECT_EQ(table.linkTarget(two), "../target");
    EXPECT_EQ(table.linkTarget(docs), "");
    // Case counts, a file has nothing below it, and the empty path is no entry, although None
    // stands for the top level in children() and totals().
    EXPECT_EQ(table.find("Docs"), ArcEntryMap::None);
    EXPECT_EQ(table.find("docs/two.txt/x"), ArcEntryMap::None);
    EXPECT_EQ(table.find(""), ArcEntryMap::None);

    const ListTotals all = table.totals(ArcEntryMap::None), below = table.totals(docs);
    EXPECT_EQ(std::tuple(all.size, all.packedSize, all.files, all.folders), std::tuple(45u, 22u, 3u, 3u));
    EXPECT_EQ(std::tuple(below.size, below.packedSize, below.files, below.folders), std::tuple(40u, 20u, 2u, 1u));
    EXPECT_TRUE(std::ranges::equal(table.children(docs), std::vector{table.find("docs/a"), two}));
    EXPECT_EQ(table.children(ArcEntryMap::None).size(), 2u);
    EXPECT_TRUE(table.children(two).empty());
}

// Macs write accents and voice marks as characters of their own.
TEST(ArcEntryMap, FindsPathsByTheirBytesElseByTheirLetters) {
    // The lookups write the folder with joined marks and the table holds it with separate ones, so
    // no whole path matches by its bytes. Where both spellings of a file name exist, the one
    // written like the request must still win.
    ArcEntryMap table;
    for (const char* path :
         {"フ\u309Aレセ\u3099ン/が.txt", "フ\u309Aレセ\u3099ン/か\u3099.txt", "フ\u309Aレセ\u3099ン/き\u3099.txt"})
        table.add(path, fileOf(1, table.size()));
    table.finish();
    EXPECT_EQ(table.name(table.find("プレゼン/が.txt")), "が.txt");
    EXPECT_EQ(table.name(table.find("プレゼン/か\u3099.txt")), "か\u3099.txt");
    EXPECT_EQ(table.name(table.find("プレゼン/ぎ.txt")), "き\u3099.txt");
    EXPECT_EQ(table.find("プレゼン/か.txt"), ArcEntryMap::None);
}

TEST(ArcEntryMap, KeepsEntriesThatShareAPath) {
    ArcEntryMap table;
    for (uint32_t index = 0; index < 3; ++index) table.add("a/b", fileOf(1, index));
    table.add("a/b/c", fileOf(1, 3));  // "b" is a folder, too
    table.finish();
    std::vector<uint32_t> indexes;
    // Entries of one path are chained in the order they were added. The folder made up for "a/b/c"
    // joins the chain last, after the three files.
    for (uint32_t entry = table.find("a/b"); entry != ArcEntryMap::None; entry = table.findNext(entry)) {
        indexes.push_back(table[entry].archiveIndex);
    }
    EXPECT_EQ(indexes, (std::vector<uint32_t>{0, 1, 2, ArcEntryMap::MadeUp}));
    ASSERT_NE(table.find("a/b/c"), ArcEntryMap::None);
    EXPECT_EQ(table.path(table.find("a/b/c")), "a/b/c");
}

TEST(ArcEntryMap, CarriesMarksOverByPath) {
    ArcEntryMap old, now;
    for (const char* path : {"gone", "x/1", "x/2", "x/2"}) old.add(path, fileOf(1));
    old.finish();
    old.marks[old.find("gone")] = 2;
    old.marks[old.find("x")] = 0x20;
    old.marks[old.findNext(old.find("x/2"))] = 2;
    for (const char* path : {"new", "x/2", "x/2", "x/0"}) now.add(path, fileOf(1));
    now.finish();
    // The mark of "gone" has nowhere to go. The two "x/2" entries have equal facts, so the mark of
    // the second must land on the second.
    now.takeMarks(old);
    EXPECT_EQ(now.marks[now.find("x")], 0x20);
    EXPECT_EQ(now.marks[now.find("x/2")], 0);
    EXPECT_EQ(now.marks[now.findNext(now.find("x/2"))], 2);
    EXPECT_EQ(std::ranges::count(now.marks, 0), now.size() - 2);
}

TEST(ArcEntryMap, MarksStayWithTheirEntryAmongNamesakes) {
    // Matching by position would put the mark of size 2 on the new second entry, which has size 3.
    // It has to follow the size to the first.
    ArcEntryMap old, now;
    for (const int64_t size : {1, 2, 3}) old.add("doc", fileOf(size));
    for (const int64_t size : {2, 3}) now.add("doc", fileOf(size));
    old.finish();
    now.finish();
    old.marks = {0, 2, 0};
    now.takeMarks(old);
    EXPECT_EQ(now.marks, (std::vector<uint8_t>{2, 0}));
}

TEST(ArcEntryMap, HoldsAMillionEntries) {
    constexpr uint32_t Many = 1'000'000;
    const auto pathOf = [](uint32_t number) {
        const std::string text = std::to_string(number);
        return "projects/archive-manager/folder-" + std::to_string(number / 1000) + "/document number " + text + ".txt";
    };
    ArcEntryMap table;
    for (uint32_t number = 0; number < Many; ++number) table.add(pathOf(number), fileOf(2, number), "Deflate");
    table.finish();
    // A thousand numbers share a folder, which makes 1000 folders, plus "projects" and
    // "archive-manager".
    EXPECT_EQ(table.size(), Many + 1002);
    const ListTotals all = table.totals(ArcEntryMap::None);
    EXPECT_EQ(std::tuple(all.size, all.files, all.folders), std::tuple(2u * Many, Many, 1002u));
    // A step of 997 has no factor in common with 1000, so the samples fall on changing places
    // within the folders.
    for (uint32_t number = 0; number < Many; number += 997) {
        const uint32_t entry = table.find(pathOf(number));
        ASSERT_NE(entry, ArcEntryMap::None);
        ASSERT_EQ(table[entry].archiveIndex, number);
        ASSERT_EQ(table.path(entry), pathOf(number));
    }
    EXPECT_EQ(table.children(table.find("projects/archive-manager/folder-7")).size(), 1000u);
}
