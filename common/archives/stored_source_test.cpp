#include "common/archives/stored_source.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;

// The largest files of a laboratory are moved into .gz files, which tell only the lower 32 bits of the size.
TEST(StoredSource, AFileAbove4GBMayBeInAGzipFile) {
    const fs::path source = fs::temp_directory_path() / "reads.fastq";
    std::ofstream(source).close();
    fs::resize_file(source, (uint64_t{1} << 32) + 7);
    const std::atomic<bool> cancel{false};
    const auto stateOf = [&](int64_t size) {
        ArcEntry entry{};
        entry.size = size;
        return CompareWithEntry(source, entry, "", true, cancel);
    };
    EXPECT_EQ(stateOf(7), StoredState::Undecided) << "its contents decide";
    EXPECT_EQ(stateOf(8), StoredState::Missing);
    EXPECT_EQ(stateOf(0), StoredState::Missing);
    fs::remove(source);
}
