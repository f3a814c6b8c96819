/*
 * Checks how menu paths are shortened and that separate CMyRecent objects work on one common list.
 */
#include "app/core/recent_files.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

TEST(RecentFiles, LongPathsAreShortenedForTheMenu) {
    std::string longName, start;
    for (int i = 0; i < 60; ++i) longName += "書";
    // The 34 signs fill the limit: "/home/.../" has 10 characters and "書..." has 4, so 10 + 34 + 4
    // = 48.
    for (int i = 0; i < 34; ++i) start += "書";
    const struct {
        std::string path, shown;
    } cases[] = {
        {"/data/書庫.zip", "/data/書庫.zip"},
        {"/home/hana/ダウンロード/2026/とても長い名前のフォルダ/その中のフォルダ/旅行.zip", "/home/.../旅行.zip"},
        {"/home/hana/" + longName + ".zip", "/home/.../" + start + "書..."},
    };
    // "/dat" only begins like "/data" and is no folder above it, so nothing may be cut off.
    for (const auto& [path, shown] : cases) EXPECT_EQ(CMyRecent::shortPath(path, "/dat"), shown);
    EXPECT_EQ(CMyRecent::shortPath("/data/in/書庫.zip", "/data"), "in/書庫.zip");
}

TEST(RecentFiles, WindowsKeepEachOthersArchives) {
    CMyRecent one, other;
    one.add("/a.zip");
    other.add("/b.zip");
    one.add("/c.zip");
    // Adding a known archive moves it to the front and makes no second entry.
    other.add("/a.zip");
    EXPECT_EQ(one.archives(), (std::vector<std::string>{"/a.zip", "/c.zip", "/b.zip"}));
}

TEST(RecentFiles, MissingArchivesGo) {
    const std::string there = std::filesystem::temp_directory_path() / "there.zip";
    std::ofstream(there).put('P');
    CMyRecent recent;
    recent.add(there);
    // The list keeps files that do not answer at once, so the removal is repeated until one entry
    // is left.
    recent.add("/gone.zip");
    while (recent.archives().size() > 1) recent.removeMissing();
    EXPECT_EQ(recent.archives(), std::vector{there});
}
