#include "common/text/sizes.h"
#include <gtest/gtest.h>
#include "common/settings/profile.h"
TEST(Sizes, Column) {
    EXPECT_EQ(FormatSizeText(1025, SizeForm::Column), "2 KB");
    ASSERT_TRUE(WriteProfileInt("settings", "ffilesize", 0));
    EXPECT_EQ(FormatSizeText(1025, SizeForm::Column), "1,025");
}
