/*
 * Checks the SHA-256 digests against known values, then the failures of a missing file and of a
 * cancelled reading.
 */
#include "common/files/hash.h"

#include <gtest/gtest.h>

#include <fstream>

#include "common/files/work_folders.h"

namespace {

TEST(Hash, DigestsOfFilesAndPieces) {
    std::error_code reason;
    const auto path = GetUniqueTempPath("decode", "file", reason);
    // More than one piece of 262144 bytes, so that the file takes two full or partial reads and
    // must still match the text given at once.
    const std::string text(300'000, 'a');
    std::ofstream(path) << text;
    CCalcHash hash;
    EXPECT_EQ(hash.FinalHex(), "e3b0c44298fc1c149afbf4c8996fb92427ae41e4649b934ca495991b7852b855");
    hash.Update("a");
    hash.Update("bc");
    EXPECT_EQ(hash.FinalHex(), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    ASSERT_TRUE(hash.HashFile(path, nullptr, reason));
    const std::string ofFile = hash.FinalHex();
    hash.Update(text);
    EXPECT_EQ(ofFile, hash.FinalHex());

    EXPECT_FALSE(hash.HashFile(path.parent_path() / "missing", nullptr, reason));
    EXPECT_EQ(reason, std::errc::no_such_file_or_directory);
    // Asking for the digest also clears the failure before the next case.
    EXPECT_EQ(hash.FinalHex(), "");
    const std::atomic<bool> cancel = true;
    EXPECT_FALSE(hash.HashFile(path, &cancel, reason));
    EXPECT_EQ(reason, std::errc::operation_canceled);

    EXPECT_EQ(Xxh64Text(""), "ef46db3751d8e999");
}

}  // namespace
