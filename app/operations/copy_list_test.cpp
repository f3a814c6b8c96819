/*
 * Writes two tabs with copies and files beside them, reads them back, and then checks that no
 * shortened file yields a tab.
 */
#include "app/operations/copy_list.h"

#include <gtest/gtest.h>

#include "common/testing/folder_test.h"

using CopyList = FolderTest;

TEST_F(CopyList, CountsOnlyWhenItIsWhole) {
    std::vector<TabData> archives(2);
    for (TabData& archive : archives) {
        archive.path = "/docs/a.zip";
        archive.toldBeside["/work/doc.pdf"] = 1;
        archive.openedItems = {{.entry = "doc", .file = "/work/doc"}, {.entry = "other", .file = "/work/other"}};
    }
    ASSERT_TRUE(WriteCopyList(folder / "list", archives));
    const std::vector<TabData> all = ReadCopyList(folder / "list");
    ASSERT_EQ(all.size(), 2u);
    EXPECT_EQ(all[1].path, "/docs/a.zip");
    EXPECT_EQ(all[1].toldBeside, archives[1].toldBeside);
    EXPECT_EQ(all[1].openedItems.at(1).file, "/work/other");
    const std::string whole = read(folder / "list");
    // Cuts at each length from 0 to one byte short. A cut in the second tab must not leave the
    // first one as a result.
    for (size_t length = 0; length < whole.size(); ++length) {
        write(folder / "half", whole.substr(0, length));
        EXPECT_TRUE(ReadCopyList(folder / "half").empty()) << length;
    }
}
