/*
 * Checks the listings against the sha256sum tool and zlib as independent judges. The tests go from
 * the exact text of a small folder, over files larger than a block, to unreadable files and a
 * cancel.
 */
#include "app/tools/hash/hash_files.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <zlib.h>

#include <random>

#include "common/process/process.h"
#include "common/testing/folder_test.h"
#include "common/text/texts.h"

namespace {

class Hashing : public FolderTest {
protected:
    // The tool prints 64 hexadecimal digits and then a file name, which is cut off.
    static std::string sha256sum(const std::string& bytes) {
        std::error_code trouble;
        return RunConsoleTool({"sha256sum"}, {.input = bytes}, trouble).output.substr(0, 64);
    }
    const std::string dashes = std::string(45, '-');
};

}  // namespace

TEST_F(Hashing, ListsFilesInNaturalOrderWithTheirTotal) {
    // By plain characters a10 would come before a9. The pipe and the link back to the parent
    // folder must leave no trace, or the listing would not be whole.
    write(folder / "in/a10", "123456789");
    write(folder / "in/a9", "");
    mkfifo((folder / "in/pipe").c_str(), 0600);
    std::filesystem::create_directory_symlink(folder, folder / "in/circle");
    const HashListing listing = HashFiles({folder / "in"}, HashCrc::Crc16);
    EXPECT_TRUE(listing.isWhole());
    const std::string digits = sha256sum("123456789");
    EXPECT_EQ(listing.text,
              folder.string() + "/...\r\n" + dashes +
                  "\r\nファイル名: in/a9\r\nサイズ: 0 (0 バイト)\r\nSHA256: " + sha256sum("") +
                  "\r\nCRC16: 0000\r\n\r\nファイル名: in/a10\r\nサイズ: 9 (9 バイト)\r\nSHA256: " + digits +
                  "\r\nCRC16: BB3D\r\n" + dashes +
                  "\r\nTotal 2 file(s)\r\n合計サイズ: 9 (9 バイト)\r\n\r\nデータ全体のハッシュ値の合計\r\n"
                  "CRC32: CBF43926\r\nSHA256: " +
                  digits + "\r\n");
    EXPECT_TRUE(HashFiles({folder / "in/a10"}, HashCrc::None)
                    .text.ends_with(digits + "\r\n" + dashes + "\r\nTotal 1 file(s)\r\n"));
}

TEST_F(Hashing, FilesOfSeveralBlocksFromSeveralFolders) {
    // Exactly two blocks of 4 MiB, so the end shows only with a further read that gives nothing.
    std::string first(8 << 20, '\0');
    std::mt19937 random;
    // Scattered random bytes make the blocks differ, so that a swapped or repeated one changes the
    // digest.
    for (size_t i = 0; i < first.size(); i += 100) first[i] = static_cast<char>(random());
    // One full block and 7 bytes, the last being too small for threads. The total is first +
    // second, although b is named before a below, because the files are sorted.
    const std::string second = first.substr(1, (4 << 20) + 7), both = first + second;
    write(folder / "a/same", first);
    write(folder / "b/same", second);
    const std::string text = HashFiles({folder / "b/same", folder / "a/same"}, HashCrc::Crc32).text;
    EXPECT_TRUE(text.starts_with("SHA256 hash value...\r\n"));
    for (const std::string& bytes : {first, second, both}) {
        const uint64_t crc = crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
        EXPECT_NE(text.find(sha256sum(bytes)), text.npos);
        EXPECT_NE(text.find(FormatTextValues("CRC32: %08X", {crc})), text.npos);
    }
}

TEST_F(Hashing, WhatIsNotReadGetsNoDigest) {
    write(folder / "a", "text");
    // This opens, but reading at its start fails, unlike the missing file, which fails before it
    // is opened.
    std::filesystem::create_symlink("/proc/self/mem", folder / "unreadable");
    std::filesystem::create_symlink("/sys/kernel/uevent_seqnum", folder / "short");  // ends before its size
    const HashListing listing =
        HashFiles({folder / "a", folder / "missing", folder / "unreadable", folder / "short"}, HashCrc::None);
    EXPECT_EQ(listing.failures.size(), 3u);
    // The search from the front and the one from the back meet at the same place: only the
    // readable file has a digest, and there is none for the whole.
    EXPECT_EQ(listing.text.find("SHA256: "), listing.text.rfind("SHA256: "));
    EXPECT_NE(listing.text.find("Total 1 file(s)\r\n3 個の項目を読み込めなかった"), std::string::npos);

    std::atomic<bool> cancel = false;
    // The cancel comes after the only block has been digested, and even then the digest must not
    // be listed.
    const HashWatcher watcher{.advanced = [&](uint64_t) { cancel = true; }, .cancel = &cancel};
    EXPECT_TRUE(HashFiles({folder / "a"}, HashCrc::None, watcher).text.ends_with("バイト)\r\n\r\n\r\nAborted.\r\n"));
}
