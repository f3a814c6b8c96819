/*
 * Holds ReadWhatIsThere to returning text without a throw for a failing read, a folder and a file
 * of /proc.
 */
#include "common/files/whole_file.h"

#include <gtest/gtest.h>

TEST(WholeFile, WhatCannotBeReadToItsEndThrowsNothing) {
    EXPECT_EQ(ReadWhatIsThere("/proc/self/mem"), "") << "fails as the files of a program do that ends meanwhile";
    EXPECT_EQ(ReadWhatIsThere("/usr"), "");
    EXPECT_NE(ReadWhatIsThere("/proc/self/cmdline"), "") << "whose size is told as 0";
}
