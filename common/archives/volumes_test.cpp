/*
 * Checks how one volume's name leads to the others, and which files on disk count as one set.
 * Tests of names alone compare tables of input and expected result. The others create real files
 * or a pipe in the system's temporary folder, because a set also depends on what lies there and
 * what the headers say.
 */
#include "common/archives/volumes.h"

#include <gtest/gtest.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <map>

TEST(Volumes, EachNameLeadsToTheNext) {
    // Numbers keep their width until they overflow: part09 becomes part10, part99 becomes part100,
    // and r99 carries into the letter as s00. After .exe comes .rar, but .run stays. Digits in a
    // folder's name, as in a.001/b, do not count.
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

TEST(Volumes, ASetIsAllItsFiles) {
    namespace fs = std::filesystem;
    using namespace std::string_literals;
    using enum ArchiveTypeCode;
    const fs::path folder = fs::temp_directory_path() / "volumes_test";
    const struct {
        const char* opened;
        ArchiveTypeCode type;
        std::vector<const char*> files;  // those of the set, in their order
    } cases[] = {{"a.7z.001", SevenZip, {"a.7z.001", "a.7z.002", "a.7z.003"}},
                 {"b.zip", Zip, {"b.z01", "b.z02", "b.zip"}},
                 {"c.z01", Zip, {"c.z01", "c.z02"}},  // that lost its last one
                 {"c.part1.rar", Rar, {"c.part1.rar", "c.part2.rar"}},
                 {"d.rar", Rar, {"d.rar", "d.r00", "d.r01"}},
                 {"e.arj", Arj, {"e.arj", "e.a01"}},
                 {"data1.cab", InstallShield, {"data1.cab", "data2.cab", "data1.hdr"}},
                 {"whole.zip", Zip, {"whole.zip"}},
                 {"one1.cab", Cab, {"one1.cab"}}};  // "one2.cab" is another one
    for (const auto& [opened, type, files] : cases) {
        fs::remove_all(folder);
        fs::create_directory(folder);
        // These strangers lie beside every set: the gap before a.7z.005 must end the first set at
        // a.7z.003, and other.z01 must not join b.zip or c.z01.
        for (const char* other : {"one2.cab", "other.z01", "a.7z.005"}) std::ofstream(folder / other) << other;
        std::vector<std::string> expected;
        for (const char* file : files) {
            std::ofstream(folder / file) << file;
            expected.push_back(folder / file);
        }
        EXPECT_EQ(FilesOfSet({.path = folder / opened, .type = type}), expected) << opened;
    }
    // These say themselves that they are whole, whatever they and their neighbours are called.
    const std::string first = folder / "trip.part1.rar", second = folder / "trip.part2.rar";
    // The s suffix keeps the zero bytes, at which a plain C string would end. Each text is a RAR
    // signature, of the older or newer format, and a main header whose flags are zero.
    for (const std::string& whole : {"Rar!\x1A\x07\0\0\0\x73\0\0\x0D\0"s, "Rar!\x1A\x07\1\0\0\0\0\0\3\1\0\0"s}) {
        for (const std::string& archive : {first, second}) std::ofstream(archive, std::ios::binary) << whole;
        for (const std::string& archive : {first, second})
            EXPECT_EQ(FilesOfSet({.path = archive, .type = Rar}), std::vector{archive});
        EXPECT_FALSE(hasMoreParts(first));
    }
    // Each part of a split WIM image has the set's identifier and its own number.
    const std::pair<const char*, std::string> parts[] = {{"f.swm", "A\1"}, {"f2.swm", "A\2"}, {"f3.swm", "B\3"}};
    // The identifier fills 16 bytes from offset 24, and the part's number follows at 40. f3.swm
    // has the next number but another identifier, so the set ends at f2.swm.
    for (const auto& [name, facts] : parts)
        std::ofstream(folder / name) << "MSWIM\0\0\0"s + std::string(16, 0) + std::string(16, facts[0]) + facts[1];
    const std::vector<std::string> image = {folder / "f.swm", folder / "f2.swm"};
    EXPECT_EQ(FilesOfSet({.path = image[0], .type = SevenZip}), image);
    // "g.a02" is left of a longer set, and "h.a01" an older archive of its own.
    const std::pair<const char*, char> volumes[] = {
        {"g.arj", 4}, {"g.a01", 0}, {"g.a02", 0}, {"h.arj", 0}, {"h.a01", 0}};
    // Being a char, the flag is written as one raw byte, at offset 8. The 4 in g.arj announces
    // another volume and the 0 in g.a01 none, so g.a02 stays out.
    for (const auto& [name, flags] : volumes) std::ofstream(folder / name) << "\x60\xEA______" << flags;
    const std::vector<std::string> set = {folder / "g.arj", folder / "g.a01"};
    EXPECT_EQ(FilesOfSet({.path = set[0], .type = Arj}), set);
    for (const std::string whole : {folder / "h.arj", folder / "h.a01"})
        EXPECT_EQ(FilesOfSet({.path = whole, .type = Arj}), std::vector{whole});
    fs::remove_all(folder);
}

TEST(Volumes, ArjVolumesCountOn) {
    // After a99 the letter gives way to a third digit, and 999 has no follower.
    const std::pair<const char*, const char*> following[] = {
        {"x.y/a.arj", "x.y/a.a01"}, {"A.ARJ", "A.A01"}, {"a.a09", "a.a10"}, {"a.a99", "a.100"},
        {"a.001", "a.002"},         {"a.exe", "a.e01"}, {"a.999", ""},
    };
    for (const auto& [volume, next] : following) EXPECT_EQ(FollowingArjVolume(volume), next) << volume;
    const std::pair<const char*, const char*> beginning[] = {
        {"a.a12", "a.arj"}, {"A.A01", "A.ARJ"}, {"a.arj", "a.arj"}, {"a.012", "a.012"}, {"a.e02", "a.exe"}};
    for (const auto& [volume, first] : beginning) EXPECT_EQ(FirstArjVolume(volume), first) << volume;
}

// It would wait for a program that writes into the pipe.
TEST(Volumes, TheNamesOfASetTellThatTheyBelongTogether) {
    const std::vector<std::vector<const char*>> sets = {
        {"a.part1.rar", "a.part2.rar", "A.PART10.RAR", "a.part1.exe"},
        {"a.rar", "a.r00", "a.s01"},
        {"a.zip", "a.z01", "a.z100"},
        {"a.7z.001", "a.7z.002"},
        {"a.arj", "a.a01"},
        {"a.swm", "a2.swm"},
        {"a001.CAB", "a002.CAB"},
        {"b.zip"},
        {"dir.z01/a.zip"},
    };
    std::map<std::string, size_t> setOf;
    for (size_t at = 0; at < sets.size(); ++at) {
        // An existing entry is left alone and returned, so a text that an earlier set has stored
        // brings back that set's index and fails the comparison.
        for (const char* name : sets[at]) EXPECT_EQ(setOf.emplace(SetNameOf(name), at).first->second, at) << name;
    }
    // Two different texts from one set would both pass above with the same index; only the count,
    // nine texts for nine sets, shows it.
    EXPECT_EQ(setOf.size(), sets.size());
    for (const char* alone : {"a.txt", "a1.cab", "a.exe", "a", "", "a.mp3", "a.h264"}) EXPECT_EQ(SetNameOf(alone), "");
}

// Opening a FIFO for reading normally blocks until a writer comes, and none does here, so a
// regression shows as a hang rather than a failed check.
TEST(Volumes, ANamedPipeIsNotOpened) {
    const std::string pipe = std::filesystem::temp_directory_path() / "volumes_test.pipe";
    std::filesystem::remove(pipe);
    ASSERT_EQ(mkfifo(pipe.c_str(), 0600), 0);
    EXPECT_EQ(BeginningOfSet(pipe), pipe);
    std::filesystem::remove(pipe);
}
