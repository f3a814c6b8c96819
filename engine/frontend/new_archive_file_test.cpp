#include "engine/frontend/new_archive_file.h"

#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <filesystem>
#include <functional>
#include <string>

#include "common/files/fresh_stamp.h"
#include "engine/frontend/archive_test.h"

namespace fs = std::filesystem;

// Is told what goes to the disk.
static std::function<void(const fs::path&)> whenFlushed;

extern "C" int fsync(int file) {
    if (whenFlushed) whenFlushed(fs::read_symlink("/proc/self/fd/" + std::to_string(file)));
    return static_cast<int>(syscall(SYS_fsync, file));
}

namespace {

class ChangedArchive : public ArchiveTest {
protected:
    ChangedArchive() : ArchiveTest(ArchiveTypeCode::Zip, "a.zip") {}
};

}  // namespace

// Who is told that it is done may delete the files: no power cut may bring back the archive without them.
TEST_F(ChangedArchive, HasItsNameOnTheDiskWhenItIsDone) {
    ASSERT_EQ(create(), ArcDone) << failures();
    const fs::path link = folder / "elsewhere/link.zip";
    fs::create_directory(link.parent_path());
    fs::create_symlink(archive, link);
    const FileStamp old = fileStamp(archive);
    bool isSafe = false;
    whenFlushed = [&](const fs::path& place) { isSafe |= place == folder && fileStamp(archive).inode != old.inode; };
    put("new.txt", "new");
    archive = link;
    EXPECT_EQ(run('a', {{"new.txt"}}), ArcDone) << failures();
    whenFlushed = nullptr;
    EXPECT_TRUE(isSafe);
}
