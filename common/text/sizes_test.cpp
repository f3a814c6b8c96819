/*
 * Runs one table of sizes under both values of the setting, writing it before each pass because
 * FormatSizeText reads it on every call that is not scaled.
 */
#include "common/text/sizes.h"

#include <gtest/gtest.h>

#include "common/settings/profile.h"

namespace {

TEST(Sizes, FollowTheSetting) {
    struct Case {
        uint64_t bytes;
        SizeForm form;
        const char *inKilobytes, *inBytes;
    };
    // 1,048,575 is one byte short of a megabyte, so it is still rounded up to 1,024 KB. 2^41 bytes
    // show that the short form stops at GB where the scaled one goes on to TB.
    const Case cases[] = {
        {0, SizeForm::Column, "0 KB", "0"},
        {1, SizeForm::Column, "1 KB", "1"},
        {1025, SizeForm::Column, "2 KB", "1,025"},
        {UINT64_MAX, SizeForm::Column, "18,014,398,509,481,984 KB", "18,446,744,073,709,551,615"},
        {1'048'575, SizeForm::Short, "1,024 KB", "1,048,575 bytes"},
        {1'572'864, SizeForm::Short, "1.50 MB", "1,572,864 bytes"},
        {1ull << 41, SizeForm::Short, "2048.00 GB", "2,199,023,255,552 bytes"},
        {1023, SizeForm::Scaled, "1023", "1023"},
        {1ull << 41, SizeForm::Scaled, "2.00 TB", "2.00 TB"},
    };
    for (const int setting : {1, 0}) {
        ASSERT_TRUE(WriteProfileInt({"Settings", "fFileSize"}, setting));
        for (const Case& c : cases) EXPECT_EQ(FormatSizeText(c.bytes, c.form), setting ? c.inKilobytes : c.inBytes);
    }
}

}  // namespace
