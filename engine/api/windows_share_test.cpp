#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <filesystem>

#include "common/files/change_lock.h"
#include "engine/frontend/archive_test.h"

namespace fs = std::filesystem;

static bool isOnShare = false, isFileManagers = false;

// These take the place of the system's functions and behave as on a Windows share.
extern "C" int statfs(const char* path, struct statfs* status) noexcept {
    const int result = static_cast<int>(syscall(SYS_statfs, path, status));
    if (isOnShare) status->f_type = isFileManagers ? FUSE_SUPER_MAGIC : CIFS_SUPER_MAGIC;
    return result;
}

// What a file manager's share does with the time of an open file comes to the same: it has gone when that is closed.
extern "C" int futimens(int file, const timespec* times) noexcept {
    return isFileManagers ? 0 : static_cast<int>(syscall(SYS_utimensat, file, nullptr, times, 0));
}

// Such a share closes a file a moment after the program did, at the latest when the file gets another name.
extern "C" int rename(const char* from, const char* to) noexcept {
    if (isFileManagers) syscall(SYS_utimensat, AT_FDCWD, from, nullptr, 0);
    return static_cast<int>(syscall(SYS_rename, from, to));
}

// It has no files without a name.
extern "C" int linkat(int from, const char* source, int to, const char* target, int flags) noexcept {
    if (!isFileManagers) return static_cast<int>(syscall(SYS_linkat, from, source, to, target, flags));
    errno = EPERM;
    return -1;
}

// An old server deletes nothing that is open.
extern "C" int unlink(const char* path) noexcept {
    std::error_code closed;
    for (const fs::directory_entry& open : fs::directory_iterator("/proc/self/fd")) {
        if (!isOnShare || fs::read_symlink(open, closed) != path) continue;
        errno = EBUSY;
        return -1;
    }
    return static_cast<int>(syscall(SYS_unlink, path));
}

// What is locked can only be read where it was locked.
extern "C" ssize_t pread(int file, void* to, size_t length, off_t from) {
    if (!isOnShare || flock(file, LOCK_SH | LOCK_NB) == 0) return syscall(SYS_pread64, file, to, length, from);
    errno = EACCES;
    return -1;
}

namespace {

class WindowsShares : public ArchiveTest {
protected:
    WindowsShares() : ArchiveTest(ArchiveTypeCode::Zip, "a.zip") {}
    void TearDown() override { isOnShare = isFileManagers = false; }
};

class CabinetsOnWindowsShares : public ArchiveTest {
protected:
    CabinetsOnWindowsShares() : ArchiveTest(ArchiveTypeCode::Cab, "a.cab") {}
    void TearDown() override { isOnShare = false; }
};

}  // namespace

TEST_F(WindowsShares, AChangedArchiveLeavesNoOldOne) {
    ASSERT_EQ(create(), ArcDone) << failures();
    isOnShare = true;
    put("new.txt", "new");
    EXPECT_EQ(run('a', {{"new.txt"}}), ArcDone) << failures();
    EXPECT_FALSE(fs::exists(archive.string() + ".old"));
    EXPECT_NE(list().find("new.txt"), std::string::npos);
}

TEST_F(WindowsShares, ExtractedFilesKeepTheirTimesOnAFileManagersShare) {
    const fs::path file = source / "readme.txt";
    fs::last_write_time(file, fs::last_write_time(file) - std::chrono::hours(24));
    ASSERT_EQ(create(), ArcDone) << failures();
    out = folder / "smb-share:server=nas";
    isOnShare = isFileManagers = true;
    for (const char* when : {"new", "replaced"}) {
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_LT(fs::last_write_time(out / "readme.txt"), fs::last_write_time(file) + std::chrono::seconds(2)) << when;
    }
}

TEST_F(WindowsShares, ChangesInAWebDavFolderTakeTurnsWithoutAFileThere) {
    const fs::path mounted = folder / "gvfs/dav:host=nas";
    fs::create_directories(mounted);
    isOnShare = isFileManagers = true;
    const auto isFree = [&](const char* name) { return ChangeLock().take(mounted / name, [] { return false; }); };
    ChangeLock held;
    ASSERT_TRUE(held.take(mounted / "a.zip", [] { return false; }));
    EXPECT_FALSE(isFree("a.zip"));
    EXPECT_TRUE(isFree("b.zip"));
    EXPECT_TRUE(fs::is_empty(mounted));
}

TEST_F(CabinetsOnWindowsShares, ACabinetIsCutIntoVolumes) {
    isOnShare = true;
    EXPECT_EQ(run('a', {{"readme.txt"}}, {"-v=64"}), ArcDone) << failures();
    EXPECT_TRUE(fs::exists(folder / "a001.CAB"));
}
