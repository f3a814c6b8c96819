#include "common/modules/icons.h"

#include "common/testing/folder_test.h"

namespace {

IconImage bitmap(int side, int depth) {
    std::string bytes(100, '\0');
    bytes[0] = 40;
    bytes[4] = static_cast<char>(side);
    bytes[8] = static_cast<char>(2 * side);
    bytes[12] = 1;
    bytes[14] = static_cast<char>(depth);
    return {side, side, depth, false, bytes};
}

using IconsTest = FolderTest;

TEST_F(IconsTest, AnIconFileIsReadWholeOrNotAtAll) {
    const std::string file = IconFileOf({bitmap(16, 8), bitmap(32, 8), bitmap(32, 4), bitmap(48, 32)});
    write(folder / "whole.ico", file);
    const auto group = ReadIcoFile(folder / "whole.ico");
    ASSERT_TRUE(group);
    EXPECT_EQ(IconFileOf(*group), file);
    EXPECT_EQ(BestIconImage(*group, 24), &(*group)[1]);
    EXPECT_EQ(BestIconImage(*group, 64), &(*group)[3]);

    write(folder / "cut.ico", file.substr(0, file.size() - 1));
    EXPECT_FALSE(ReadIcoFile(folder / "cut.ico"));
    EXPECT_FALSE(CountIconGroups(folder / "whole.ico"));
}

}  // namespace
