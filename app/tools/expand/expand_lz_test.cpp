/*
 * Checks the expander against files made by mscompress and against a hand-built file of the newer
 * kind. The first test covers good, shortened, foreign and padded input, a full disk and the
 * user's answers; the second covers memory use. A replaced fopen imitates the locks of a Windows
 * share while the first batch runs.
 */
#include "app/tools/expand/expand_lz.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/file.h>
#include <sys/resource.h>
#include <zlib.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <filesystem>
#include <fstream>

#include "app/core/scripted_user.h"
#include "common/archives/bytes.h"
#include "common/base/descriptor.h"
#include "common/look/message_box.h"
#include "common/testing/full_disk.h"

namespace fs = std::filesystem;

// Read by the replaced fopen below. It is set just around the call under test, so that other opens
// in this program behave as usual.
static bool isOnShare = false;

// In the place of the system's function, which the library calls. On a Windows share nobody else can write to a locked
// file.
extern "C" [[gnu::visibility("default")]] FILE* openOnShare(const char* path, const char* mode) asm("fopen");
FILE* openOnShare(const char* path, const char* mode) {
    // A second descriptor for the same file conflicts with a lock held through another one, even
    // within one process. Opened without truncating, it leaves the contents alone when the lock is
    // refused. A file that does not exist yet gives no descriptor and goes straight on.
    const Descriptor file(isOnShare && *mode == 'w' ? open(path, O_RDWR | O_CLOEXEC) : -1);
    if (file && flock(file.get(), LOCK_EX | LOCK_NB) != 0) {
        errno = EACCES;
        return nullptr;
    }
    // Looks up the fopen that comes after this one in the search order; a plain call by name would
    // come back here without end.
    static const auto next = reinterpret_cast<decltype(&openOnShare)>(dlsym(RTLD_NEXT, "fopen"));
    return next(path, mode);
}

TEST(ExpandLzFile, ExpandsAllAndNamesWhatFails) {
    const fs::path folder = fs::temp_directory_path() / "expanding";
    fs::remove_all(folder);
    fs::create_directories(folder / "out");
    const std::string text = "old installation disks " + std::string(5000, 'x') + " end";
    for (const char* name : {"setup.txt", "other.txt"}) std::ofstream(folder / name) << text;
    ASSERT_EQ(std::system(("cd '" + folder.string() +
                           "' && mscompress setup.txt other.txt > /dev/null && "
                           "mv setup.txt_ setup.tx_ && mv other.txt_ other.tx_")
                              .c_str()),
              0);
    fs::copy_file(folder / "other.tx_", folder / "short.tx_");
    // The header survives the cut and still tells the full length, so the shortfall shows when the
    // written bytes are compared with it.
    fs::resize_file(folder / "short.tx_", 40);
    std::ofstream(folder / "text.tx_") << "not packed";
    // Recovered files end where their last cluster does.
    std::ofstream(folder / "other.tx_", std::ios::app) << std::string(3000, '\0');

    // Set after the padding was appended, since that write would bring the time of other.tx_ back
    // to now.
    const auto packedAt = fs::file_time_type::clock::now() - std::chrono::years(30);
    for (const char* name : {"setup.tx_", "other.tx_"}) fs::last_write_time(folder / name, packedAt);

    std::vector<std::string> packed;
    // The two bad files stand between the good ones, which shows that a failure does not end the
    // batch.
    for (const char* name : {"setup.tx_", "short.tx_", "text.tx_", "other.tx_"}) packed.push_back(folder / name);
    isOnShare = true;
    ExpandedFiles done = ExpandLzFile(packed, folder / "out", true);
    isOnShare = false;
    ASSERT_EQ(done.files.size(), 2u);
    for (const std::string& path : done.files) {
        std::ifstream file(path);
        EXPECT_EQ(std::string(std::istreambuf_iterator<char>(file), {}), text) << path;
        EXPECT_EQ(fs::last_write_time(path), packedAt) << path;
    }
    ASSERT_EQ(done.failures.size(), 2u);
    EXPECT_EQ(done.failures[0].path, "short.tx_");
    EXPECT_EQ(done.failures[1].path, "text.tx_");
    EXPECT_EQ(std::distance(fs::directory_iterator(folder / "out"), {}), 2) << "nothing half made stays";

    {
        // The text has 23 + 5000 + 4 = 5027 bytes, too many for this limit. The system's own
        // reason must come out, not the message for a broken archive.
        const FullDisk full(1000);
        done = ExpandLzFile({packed[0]}, folder / "out", false);
    }
    ASSERT_EQ(done.failures.size(), 1u);
    EXPECT_EQ(done.failures[0].reason, SystemErrorText(std::make_error_code(std::errc::file_too_large)));

    // Both targets exist by now. No skips the first file, Cancel ends the batch at the second, and
    // the third is not asked about: two questions in all.
    ScriptedUser user({{Button::No}, {Button::Cancel}});
    done = ExpandLzFile({packed[0], packed[3], packed[0]}, folder / "out", true);
    EXPECT_TRUE(done.cancelled);
    EXPECT_EQ(user.said.size(), 2u);
}

// Two megabytes of the newer kind may hold gigabytes.
TEST(ExpandLzFile, LargeContentsTakeLittleMemory) {
    const fs::path folder = fs::temp_directory_path() / "large";
    fs::create_directories(folder);
    constexpr size_t blockSize = 1 << 15, blocks = 5'000;
    std::string packed(compressBound(blockSize), '\0');
    z_stream stream{};
    // Negative window bits give bare deflate data without the zlib header and checksum, as the
    // blocks below need it.
    ASSERT_EQ(deflateInit2(&stream, 9, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY), Z_OK);
    std::string zeros(blockSize, '\0');
    stream.next_in = reinterpret_cast<Bytef*>(zeros.data());
    stream.avail_in = blockSize;
    stream.next_out = reinterpret_cast<Bytef*>(packed.data());
    stream.avail_out = static_cast<uInt>(packed.size());
    ASSERT_EQ(deflate(&stream, Z_FINISH), Z_STREAM_END);
    packed.resize(stream.total_out);
    deflateEnd(&stream);
    ByteWriter file;
    // The signature of 8 bytes and three fields of 2 end at 14, where the data starts. Without
    // optional fields no length is recorded, so the expander cannot compare it and the test checks
    // the size itself.
    constexpr uint16_t asInCabinets = 4, dataAt = 14, noFields = 0;
    file.text("KWAJ\x88\xF0\x27\xD1").u16(asInCabinets).u16(dataAt).u16(noFields);
    // The same block serves 5000 times, each with its length counted from "CK" on; a length of 0
    // ends the file.
    for (size_t i = 0; i < blocks; ++i) file.u16(static_cast<uint16_t>(packed.size() + 2)).text("CK").text(packed);
    std::ofstream(folder / "a.tx_", std::ios::binary) << file.u16(0).bytes;

    rusage before{}, after{};
    getrusage(RUSAGE_SELF, &before);
    const ExpandedFiles done = ExpandLzFile({folder / "a.tx_"}, folder, false);
    getrusage(RUSAGE_SELF, &after);
    ASSERT_EQ(done.files.size(), 1u);
    EXPECT_EQ(fs::file_size(done.files[0]), blocks * blockSize);
    // The contents are 5000 × 32 KiB = 160,000 KiB, so holding them all in memory would break this
    // limit.
    EXPECT_LT(after.ru_maxrss - before.ru_maxrss, 100'000) << "kilobytes";
    fs::remove_all(folder);
}
