/*
 * Checks that a written selection comes back unchanged, that lists made elsewhere are read and
 * stay, and that a pipe cut off midway is refused. The lists are real files, and the expected
 * numbers hold only while the runtime folder has no other list.
 */
#include "common/files/list_file.h"

#include <gtest/gtest.h>

#include <fstream>

#include "common/base/descriptor.h"
#include "common/files/whole_file.h"
#include "common/files/wide_text.h"

namespace fs = std::filesystem;

TEST(ListFile, CarriesEveryNameAndGoesWhenItIsRead) {
    const fs::path folder = fs::temp_directory_path() / "listed";
    fs::create_directories(folder / "docs");
    std::vector<std::string> paths = {folder / "docs"};
    // Each name tries the format: one looks like the folder beside it with its ending, one has
    // quotes and a line break, one needs two wide characters for a sign, and one isn't valid
    // UTF-8.
    for (const char* name : {"a.txt", "docs\\*.*", "x\"\r\n\"y", "-😀 *", "\xFF\xC3"}) {
        std::ofstream(folder / name) << "x";
        paths.push_back(folder / name);
    }
    std::error_code reason;
    const fs::path plain = WriteSelectionListFile({paths[1], paths[0]}, reason);
    EXPECT_EQ(plain.filename(), "ARC_EX00.$$$");
    EXPECT_EQ(ReadWholeFile(plain, 9999, reason),
              WideTextToBytes(ToWideText("\"" + paths[1] + "\"\r\n\"" + paths[0] + "\\*.*\"\r\n")));

    // The first list was read but not taken, so it still holds number 00.
    const fs::path list = WriteSelectionListFile(paths, reason);
    EXPECT_EQ(list.filename(), "ARC_EX01.$$$");
    EXPECT_EQ(TakeSelectionListFile(list, {}, reason), paths);
    EXPECT_FALSE(fs::exists(list));
    EXPECT_TRUE(WriteSelectionListFile({folder / "gone"}, reason).empty());
    EXPECT_EQ(reason, std::errc::no_such_file_or_directory);
}

TEST(ListFile, ReadsListsOfOthersAndLeavesThem) {
    const fs::path list = fs::temp_directory_path() / "ARC_EX00.$$$";
    std::ofstream(list) << WideTextToBytes(u"\"a b\" dropped\r\n\r\nsub\\*\r\n/full/c d");
    std::error_code reason;
    EXPECT_EQ(TakeSelectionListFile(list, "/base", reason),
              (std::vector<std::string>{"/base/a b", "/base/sub", "/full/c d"}));

    // This throws if the list is gone, so it also shows that the reading left it there.
    fs::permissions(list, fs::perms::others_write, fs::perm_options::add);
    EXPECT_FALSE(TakeSelectionListFile(list, {}, reason));
    EXPECT_EQ(reason, std::errc::permission_denied);
    // Otherwise the rights would be refused before the missing mark is noticed.
    fs::permissions(list, fs::perms::others_write, fs::perm_options::remove);
    std::ofstream(list) << "\"a\"\r\n";
    EXPECT_FALSE(TakeSelectionListFile(list, {}, reason));
    EXPECT_EQ(reason, std::errc::illegal_byte_sequence);
}

TEST(ListFile, ComesThroughAPipeWhole) {
    const std::string whole = WideTextToBytes(u"/a/b\r\n/a/c d\r\n");
    // Two bytes less lack only the line feed. Eight less end in "/a/c", a believable but wrong
    // path.
    for (const size_t size : {whole.size(), whole.size() - 2, whole.size() - 8, WideTextMark.size()}) {
        int ends[2];
        ASSERT_EQ(pipe(ends), 0);
        const Descriptor reader(ends[0]);
        // The writing end closes with this statement; while it was open, the reader would wait for
        // more.
        ASSERT_EQ(write(Descriptor(ends[1]).get(), whole.data(), size), static_cast<ssize_t>(size));
        std::error_code reason;
        const auto items = TakeSelectionListFile("/dev/fd/" + std::to_string(reader.get()), {}, reason);
        if (size == whole.size()) {
            EXPECT_EQ(items, (std::vector<std::string>{"/a/b", "/a/c d"}));
        } else if (size == WideTextMark.size()) {
            EXPECT_EQ(items, std::vector<std::string>());
        } else {
            EXPECT_FALSE(items) << size;
        }
    }
}
