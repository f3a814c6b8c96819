#include "common/archives/volumes.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>

TEST(Volumes, EachNameLeadsToTheNext) {
    const std::pair<const char*, const char*> cases[] = {
        {"a/b.part1.rar", "a/b.part2.rar"},
        {"b.PART09.RAR", "b.PART10.RAR"},
        {"b.part99.rar", "b.part100.rar"},
        {"b.part01.exe", "b.part02.rar"},
        {"b.part1.run", "b.part2.run"},
        {"b.rar", "b.r00"},
        {"B.RAR", "B.R00"},
        {"2024.rar", "2024.r00"},
        {"b.r99", "b.s00"},
        {"a001.CAB", "a002.CAB"},
        {"a999.CAB", "a1000.CAB"},
        {"a.cab", ""},
        {"a.zip", ""},
        {"a.001/b", ""},
        {"", ""},
    };
    for (const auto& [volume, next] : cases) EXPECT_EQ(FollowingVolume(volume), next) << volume;
    EXPECT_EQ(FirstVolume("x/a.b.cab", CompressFormat::CabVolumes), "x/a.b001.CAB");
}

// It would wait for a program that writes into the pipe.
TEST(Volumes, ANamedPipeIsNotOpened) {
    const std::string pipe = std::filesystem::temp_directory_path() / "volumes_test.pipe";
    std::filesystem::remove(pipe);
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(BeginningOfSet(pipe), pipe);
    std::filesystem::remove(pipe);
}
