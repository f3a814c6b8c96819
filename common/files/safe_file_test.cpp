/*
 * Runs file writing, copying, moving and flushing on real files while libc functions such as
 * rename, stat and fsync, defined here under their own names, answer like other kinds of disks.
 * Global switches choose the kind of disk. Hooks let another program act at one exact moment, or
 * watch what is flushed. A test sets them, runs the operation, and then looks at the error, the
 * contents and the number of entries in the folder. The switches belong to the process and not to
 * the fixture, so one that stays set reaches the next test in the same process.
 */
#include "common/files/safe_file.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/inotify.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <functional>
#include <iterator>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "common/files/clean_work_folders.h"
#include "common/files/folders.h"
#include "common/files/move_file.h"
#include "common/testing/folder_test.h"
#include "common/testing/pretended_disk.h"
#include "common/testing/refused_call.h"

namespace fs = std::filesystem;

static bool isNetworkDisk = false;

// Over NFS an exclusive lock needs a file that is open for writing.
extern "C" int flock(int file, int operation) noexcept {
    // LOCK_EX is tested as a bit, so LOCK_EX | LOCK_NB is caught as well. O_RDONLY is 0 and can't
    // be tested that way, hence the comparison under O_ACCMODE.
    if (isNetworkDisk && operation & LOCK_EX && (fcntl(file, F_GETFL) & O_ACCMODE) == O_RDONLY) {
        errno = EBADF;
        return -1;
    }
    // The raw system call is needed here and in the functions below: calling flock by its name
    // would end up in this function again.
    return static_cast<int>(syscall(SYS_flock, file, operation));
}

// What lies below a folder of this name passes for another disk.
static bool isOnOtherMount(const char* path) {
    // Both slashes count: "x/mount/a.zip" is on the other disk, while the folder "x/mount" itself
    // still belongs to the first one.
    return std::string_view(path).find("/mount/") != std::string_view::npos;
}

// Only a question by path gets the changed device number. What fstat tells of an open descriptor
// keeps the true one, so the two can be made to disagree about the same file.
extern "C" int stat(const char* path, struct stat* status) noexcept {
    const int result = fstatat(AT_FDCWD, path, status, 0);
    if (isOnOtherMount(path)) ++status->st_dev;
    return result;
}

// What another machine has done in a folder over NFS. It shows here when the server is asked for the folder.
static std::function<void()> doneElsewhere;

extern "C" int statx(int folder, const char* path, int flags, unsigned mask, struct statx* facts) noexcept {
    // The hook is emptied before it runs, so it acts once, and a statx made by its own work can't
    // start it again. It runs before the system call, so the answer already shows the change. A
    // question about a plain file leaves it waiting.
    if (doneElsewhere && flags & AT_STATX_FORCE_SYNC && fs::is_directory(path)) std::exchange(doneElsewhere, nullptr)();
    return static_cast<int>(syscall(SYS_statx, folder, path, flags, mask, facts));
}

// LocalDisk passes renames on. PlainSftp refuses an existing target. WindowsShare does so too, but
// the target loses its name on the way. FullShare refuses each rename. LostAnswers carries a
// rename out and reports EIO, and KilledShare ends the process right after it.
static enum { LocalDisk, PlainSftp, LostAnswers, WindowsShare, FullShare, KilledShare } renamesOn = LocalDisk;

// What another computer does in the last moment.
static std::function<void()> beforeRename;

// Samba keeps such a file hidden, whatever it is called later.
static bool hasGotHiddenName = false;

// As on a share that a file manager has opened.
static bool forgetsTimesOfOpenFiles = false;

extern "C" int close(int file) {
    // Has to be asked before the close, after which the descriptor has no flags to tell.
    const bool isWritten = (fcntl(file, F_GETFL) & O_ACCMODE) != O_RDONLY;
    // A null pointer sets both times to now. Times given through the open descriptor are thus lost
    // at the close, and only those set afterwards last.
    if (forgetsTimesOfOpenFiles && isWritten) futimens(file, nullptr);
    return static_cast<int>(syscall(SYS_close, file));
}

// A server that lacks the extension of OpenSSH replaces nothing.
extern "C" int rename(const char* from, const char* to) noexcept {
    // Runs before IsThere(to) is asked below, so a file that the hook puts at the target already
    // counts as one that is in the way.
    if (const auto others = std::exchange(beforeRename, nullptr)) others();
    const bool isApart = isOnOtherMount(from) != isOnOtherMount(to);
    const bool isFull = renamesOn == FullShare, isShare = renamesOn == WindowsShare || isFull;
    // A file called "refused" can't be renamed on a share even to a free name, which allows one
    // failing rename while others on the same share work.
    const bool isBarred = isFull || (isShare && fs::path(from).filename() == "refused");
    const bool isRefused = isApart || isBarred || ((isShare || renamesOn == PlainSftp) && IsThere(to));
    if (isRefused && isShare) unlink(to);  // the kernel's way out, which is none for an open file
    const int result = isRefused ? -1 : static_cast<int>(syscall(SYS_rename, from, to));
    // Set after the unlink above, which may change errno itself. A rename across mounts gives
    // EXDEV, even where the share would have refused it too.
    if (isRefused) errno = isApart ? EXDEV : EPERM;
    // Counts only renames that were carried out, and stays true once it is, so a test has to clear
    // it before it starts to watch.
    hasGotHiddenName |= result == 0 && fs::path(to).filename().native().starts_with('.');
    // Comes after the system call: the file has its new name, but the caller gets no chance to
    // tidy up.
    if (renamesOn == KilledShare) raise(SIGKILL);
    if (renamesOn != LostAnswers) return result;
    errno = EIO;
    return -1;
}

// What another program does just before a file goes.
static std::function<void()> beforeUnlink;

extern "C" int unlink(const char* path) noexcept {
    // At this moment the file still has its name. The hook is emptied first, so files that it
    // deletes itself don't call it again.
    if (const auto others = std::exchange(beforeUnlink, nullptr)) others();
    return static_cast<int>(syscall(SYS_unlink, path));
}

// Is told what goes to the disk; its false is a disk that fails.
static std::function<bool(const fs::path&)> whenFlushed;

extern "C" int fsync(int file) {
    // The link in /proc turns the descriptor into a path, so tests can compare what is flushed by
    // name. Folders come through here as well as files. fdatasync is another call and isn't seen.
    if (!whenFlushed || whenFlushed(fs::read_symlink("/proc/self/fd/" + std::to_string(file))))
        return static_cast<int>(syscall(SYS_fsync, file));
    errno = EIO;
    return -1;
}

namespace {

// Each test starts with a single file, archive.zip, that holds "old". A count of 1 at the end
// therefore means that no hidden or half-written file was left beside it.
class SafeFiles : public FolderTest {
protected:
    std::error_code reason;
    fs::path target = folder / "archive.zip";

    void SetUp() override { put(target, "old"); }

    // Opening the stream empties an existing file in place, so it stays the same file with its
    // rights and other names. The temporary stream is closed when the statement ends, so the text
    // can be read at once.
    static void put(const fs::path& path, const std::string& text) { std::ofstream(path) << text; }
    // Follows links and cuts off the file type, so 0100640 becomes 0640. A missing file gives 0,
    // which can't be told from a file without rights.
    static mode_t modeOf(const fs::path& path) {
        struct stat status = {};
        return stat(path.c_str(), &status) == 0 ? status.st_mode & 07777 : 0;
    }
    // Counts hidden entries too, but doesn't look into subfolders.
    size_t count() const { return std::distance(fs::directory_iterator(folder), {}); }
};

TEST_F(SafeFiles, ReplacesBehindLinksAndKeepsAttributes) {
    const fs::path link = folder / "link";
    fs::create_symlink("archive.zip", link);
    chmod(target.c_str(), 0640);
    // Some disks have no attributes of this kind. The check at the end then passes without asking
    // for the note.
    const bool attributes = setxattr(target.c_str(), "user.note", "x", 1, 0) == 0;
    {
        SafeFile file(link, reason);
        ASSERT_TRUE(file) << reason.message();
        // The target gives nothing to others, so the new contents must be closed to them while
        // they are still being written, and not just after the commit.
        EXPECT_EQ(modeOf(file.path()) & 07, 0u);
        ASSERT_TRUE(file.write("new", reason));
        EXPECT_EQ(read(target), "old");
        ASSERT_TRUE(file.commit(reason)) << reason.message();
    }
    EXPECT_TRUE(fs::is_symlink(link));
    EXPECT_EQ(read(target), "new");
    EXPECT_EQ(modeOf(target), 0640u);
    char note = 0;
    EXPECT_TRUE(!attributes || getxattr(target.c_str(), "user.note", &note, 1) == 1);
    // The archive and the link. The block above has ended the SafeFile, so whatever it failed to
    // remove would be counted.
    EXPECT_EQ(count(), 2u);
}

TEST_F(SafeFiles, WithoutCommitNothingHappened) {
    { EXPECT_TRUE(SafeFile(target, reason).write("new", reason)); }
    EXPECT_EQ(read(target), "old");
    EXPECT_EQ(count(), 1u);
}

TEST_F(SafeFiles, WhoseDiskOrFolderHasGoneIsToldSo) {
    // In the first case the folder stays away. In the second it is back, but its path contains
    // "/mount/", so stat reports a device number one higher than the descriptor's. In the third a
    // new folder has the old name on the same disk.
    const struct {
        const char* place;
        bool hasFolder;
        std::errc reason;
    } cases[] = {{"folder", false, std::errc::no_such_file_or_directory},
                 {"mount/stick", true, std::errc::no_such_device},  // there the folder shows another disk
                 {"folder", true, std::errc::device_or_resource_busy}};
    for (const auto& test : cases) {
        const fs::path place = folder / test.place;
        fs::create_directories(place);
        SafeFile file(place / "new", reason);
        ASSERT_TRUE(file.write("new", reason));
        fs::remove_all(place);
        // remove_all takes just the last folder of the path, so "mount" is still there and one
        // create_directory is enough.
        if (test.hasFolder) fs::create_directory(place);
        EXPECT_FALSE(file.commit(reason, SafeFile::Keep, SafeFile::Later));
        EXPECT_EQ(reason, test.reason) << test.place;
    }
}

TEST_F(SafeFiles, OneWriterAtATimeAndNoneForever) {
    const pid_t writer = fork();
    if (writer == 0) {
        SafeFile file(target, reason);
        file.write("half", reason);
        // SIGKILL runs no destructors, so the half-written file stays behind, while the kernel
        // drops the locks of the dead process.
        raise(SIGKILL);
    }
    // Without the wait the count below could come before the child has written anything.
    waitpid(writer, nullptr, 0);
    ASSERT_EQ(count(), 2u) << "the killed writer should have left something";

    SafeFile file(target, reason);
    ASSERT_TRUE(file) << reason.message();
    // The second round makes flock refuse an exclusive lock on a file opened for reading with
    // EBADF. The caller must still hear that the file is busy, and not that odd error.
    for (const bool isNetwork : {false, true}) {
        isNetworkDisk = isNetwork;
        std::error_code busy;
        // This second writer is in the same process as the first. Record locks owned by a process
        // would let it in, so they can't be what keeps writers apart.
        EXPECT_FALSE(SafeFile(target, busy)) << isNetwork;
        EXPECT_EQ(busy, std::errc::device_or_resource_busy);
    }
    isNetworkDisk = false;
    ASSERT_TRUE(file.write("new", reason) && file.commit(reason));
    EXPECT_EQ(read(target), "new");
    EXPECT_EQ(count(), 1u);
}

// The server of an NFS share locks records of a file for them, and that is all they see of its own programs.
TEST_F(SafeFiles, MachinesThatGetThisDiskOverTheNetworkAreWriters) {
    const fs::path part = PartPath(target);
    put(part, "half of theirs");
    // The word struct is needed because a function has the same name. The length stays 0, which
    // means up to the end of the file however long it grows, and l_pid stays 0, as F_OFD_SETLK
    // demands.
    struct flock all = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
    {
        // An F_OFD_SETLK lock belongs to this open file and not to the process, so it stands
        // against a SafeFile in the same process. It goes when the descriptor is closed at the end
        // of the block.
        const Descriptor theirs(open(part.c_str(), O_RDWR | O_CLOEXEC));
        ASSERT_EQ(fcntl(theirs.get(), F_OFD_SETLK, &all), 0);
        for (const mode_t mode : {0600, 0400}) {  // whoever isn't root opens the second one for reading only
            chmod(part.c_str(), mode);
            EXPECT_FALSE(SafeFile(target, reason));
            EXPECT_EQ(reason, std::errc::device_or_resource_busy);
            EXPECT_EQ(read(part), "half of theirs");
        }
    }
    const SafeFile file(target, reason);
    ASSERT_TRUE(file);
    const Descriptor theirs(open(part.c_str(), O_RDWR | O_CLOEXEC));
    // The other way round: while a SafeFile is at work, a program that knows only record locks
    // must be kept out too.
    EXPECT_NE(fcntl(theirs.get(), F_OFD_SETLK, &all), 0);
}

// Otherwise a writer would delete the file of the next one, and both would be at work.
TEST_F(SafeFiles, AFileWhoseNameAnotherMachineHasTakenIsNotNamedSo) {
    const Descriptor file(open(target.c_str(), O_RDONLY | O_CLOEXEC));
    ASSERT_TRUE(IsNamed(file.get(), target));
    put(folder / "theirs", "new");
    // Puts another file under the name after IsNamed has been called, but before the folder's
    // answer arrives. An IsNamed that didn't ask with AT_STATX_FORCE_SYNC would still find the old
    // file there and return true.
    doneElsewhere = [&] { fs::rename(folder / "theirs", target); };
    EXPECT_FALSE(IsNamed(file.get(), target));
    doneElsewhere = nullptr;
}

// The next one would take the hidden file for a leftover, and its own, of the same name, would go with the first one.
TEST_F(SafeFiles, AWriterThatEndsHoldsItsFileUntilThatHasGone) {
    std::error_code busy;
    // Tries to start a second writer at the very moment when the first deletes its file. The error
    // code in busy, checked below, also shows that the hook has run at all.
    beforeUnlink = [&] { EXPECT_FALSE(SafeFile(target, busy)); };
    { EXPECT_TRUE(SafeFile(target, reason).write("half", reason)); }
    EXPECT_EQ(busy, std::errc::device_or_resource_busy);
}

// As a disk in a network may tell it when the connection has ended.
TEST_F(SafeFiles, WhatEndsTooEarlyIsNotMoved) {
    const fs::path other = folder / "mount/archive.zip";
    fs::create_directory(other.parent_path());
    const auto move = [&] { EXPECT_FALSE(MoveFile(target, other, reason)); };
    // For read and copy_file_range a 0 means the end of the file, though this one still has three
    // bytes. A move that believed it would delete the source for an empty copy. With ioctl
    // refused, a clone can't do the work instead.
    RunWithRefusedCall(SYS_ioctl, ENOTTY, [&] {
        RunWithRefusedCall(SYS_copy_file_range, 0, [&] { RunWithRefusedCall(SYS_read, 0, move); });
    });
    EXPECT_EQ(reason, std::errc::io_error);
    EXPECT_EQ(read(target), "old");
    EXPECT_FALSE(IsThere(other));
}

// Two machines that write into one folder of a share do not see each other's locks.
TEST_F(SafeFiles, MountsOutsideTheKernelHaveNamesOfTheirOwn) {
    std::set<fs::path> names = {PartPath(target).filename()};
    for (const fs::path& machine : {folder / "one", folder / "two"}) {
        fs::create_directory(machine);
        // Nothing is inserted during this loop, so begin() is the name found on the local disk.
        // Before they are mounted, both folders must give that same name.
        EXPECT_EQ(PartPath(machine / "archive.zip").filename(), *names.begin()) << "here locks are seen by all";
        const std::string image = "'" + machine.string() + ".img'", mounted = "'" + machine.string() + "'";
        // The steps hang together by &&, so a missing tool or missing rights at any of them gives
        // a result other than 0, and the test is skipped.
        const std::string mount = "exec >/dev/null 2>&1; truncate -s 8M " + image + " && mkfs.ntfs -FQq " + image +
                                  " && ntfs-3g " + image + " " + mounted;
        if (std::system(mount.c_str()) != 0) GTEST_SKIP() << "only root can mount a disk";
    }
    for (const char* machine : {"one", "two"}) {
        names.insert(PartPath(folder / machine / "archive.zip").filename());
        EXPECT_EQ(std::system(("umount '" + (folder / machine).string() + "'").c_str()), 0);
    }
    // The local name and one for each of the two mounts. If both mounts gave the same name, the
    // set would have two members.
    EXPECT_EQ(names.size(), 3u);
}

TEST_F(SafeFiles, NeverWritesIntoWhatLiesInTheWay) {
    // The temporary SafeFile is gone when this statement ends, so its path is known and free for
    // the link made below.
    const fs::path part = SafeFile(target, reason).path(), precious = folder / "precious";
    put(precious, "precious");
    // The part file's name now leads to the contents of the precious file. Emptying or writing
    // what is found there would destroy them, so the name has to be removed first.
    fs::create_hard_link(precious, part);
    EXPECT_TRUE(SafeFile(target, reason).write("x", reason));
    // This throws if the name is still taken, so it also checks that the writer before has cleared
    // away the hard link.
    fs::create_symlink(precious, part);
    EXPECT_TRUE(SafeFile(target, reason).write("x", reason));
    EXPECT_EQ(read(precious), "precious");
}

TEST_F(SafeFiles, FullDiskKeepsTheOldFile) {
    // Unless ignored, this signal would end the whole test run at the limit. Ignored, it leaves
    // write to fail with EFBIG.
    signal(SIGXFSZ, SIG_IGN);
    rlimit old{};
    getrlimit(RLIMIT_FSIZE, &old);
    // Only the soft limit is lowered. The hard one stays, so the old value can be set again
    // without special rights.
    const rlimit small{1000, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    // The limit lets 1000 of the 5000 bytes through, so a single large write can come back short
    // instead of failing. That must not pass for success.
    EXPECT_FALSE(SafeFile(target, reason).write(std::string(5000, 'x'), reason));
    setrlimit(RLIMIT_FSIZE, &old);
    EXPECT_TRUE(reason);
    EXPECT_EQ(read(target), "old");
    EXPECT_EQ(count(), 1u);
}

TEST_F(SafeFiles, ADiskThatTellsOnlyAtTheCloseThatItIsFull) {
    for (const SafeFile::Flush flush : {SafeFile::ToDisk, SafeFile::Later}) {
        SafeFile file(target, reason);
        ASSERT_TRUE(file.write("new", reason));
        // The refusal covers just the commit. Since the old contents must survive, the file has to
        // be closed, and the result looked at, before it takes the target's name, with or without
        // a flush.
        RunWithRefusedCall(SYS_close, ENOSPC, [&] { EXPECT_FALSE(file.commit(reason, SafeFile::Replace, flush)); });
        EXPECT_EQ(reason, std::errc::no_space_on_device);
        EXPECT_EQ(read(target), "old");
    }
    EXPECT_EQ(count(), 1u);
}

TEST_F(SafeFiles, RefusesWhatIsNoFile) {
    // A device, a folder, and a name in a folder where no file can be created.
    for (const char* path : {"/dev/null", "/proc", "/proc/new.zip"}) {
        EXPECT_FALSE(SafeFile(path, reason)) << path;
        EXPECT_TRUE(reason) << path;
    }
}

TEST_F(SafeFiles, ACopyCanHaveTheRightsOfItsPlace) {
    // With this mask a new file gets 0664, which is what the table below expects of a free place.
    // The mask belongs to the process, so it is put back at the end.
    const mode_t before = umask(002);
    const fs::path copy = folder / "copy";
    // A 0 in the middle means that no file is replaced. The rights come from the place, execution
    // from the source, and whoever may do nothing with the source gets nothing. So 0750 at a free
    // place starts as 0664, becomes 0775 with execution, and ends as 0770 without the others.
    const struct {
        mode_t source, replaced, made;
    } cases[] = {{0644, 0664, 0664}, {0644, 0600, 0600}, {0600, 0664, 0600}, {0755, 0664, 0775},
                 {0644, 0, 0664},    {0600, 0, 0600},    {0750, 0, 0770}};
    for (const auto& [source, replaced, made] : cases) {
        chmod(target.c_str(), source);
        fs::remove(copy);
        if (replaced) put(copy, "other");
        if (replaced) chmod(copy.c_str(), replaced);
        // The final rights must be there when the flush begins, not just at the end. The check
        // holds for whatever is flushed here, so a flushed folder would fail it too.
        whenFlushed = [expected = made](const fs::path& part) {  // which may take minutes
            EXPECT_EQ(modeOf(part), expected);
            return true;
        };
        EXPECT_TRUE(CopyFile(target, copy, true, reason, {}, CopyRights::OfPlace)) << reason.message();
        whenFlushed = nullptr;
        EXPECT_EQ(modeOf(copy), made) << std::oct << source << " onto " << replaced;
        EXPECT_EQ(read(copy), "old");
    }
    umask(before);
}

TEST_F(SafeFiles, CopiesWithTimesButNotOntoItself) {
    const fs::path copy = folder / "copy", twin = folder / "twin";
    chmod(target.c_str(), 0750);
    // The first entry is the time of reading and the second that of writing, so 2000 seconds and 7
    // nanoseconds must arrive in the copy.
    const timespec times[2] = {{1000, 5}, {2000, 7}};
    utimensat(AT_FDCWD, target.c_str(), times, 0);
    ASSERT_TRUE(CopyFile(target, copy, reason)) << reason.message();
    struct stat status = {};
    stat(copy.c_str(), &status);
    EXPECT_EQ(status.st_mtim.tv_sec, 2000);
    EXPECT_EQ(status.st_mtim.tv_nsec, 7);
    EXPECT_EQ(modeOf(copy), 0750u);
    EXPECT_EQ(read(copy), "old");

    // Source and copy now differ, so an overwrite that should have been refused would show.
    put(target, "new");
    EXPECT_FALSE(CopyFile(target, copy, false, reason));
    EXPECT_EQ(reason, std::errc::file_exists);
    EXPECT_EQ(read(copy), "old");
    // Both names now lead to one file. A copy that emptied its target first would lose the source
    // with it.
    fs::create_hard_link(target, twin);
    EXPECT_FALSE(CopyFile(target, twin, reason));
    EXPECT_EQ(read(target), "new");
    EXPECT_TRUE(CopyFile("/proc/version", copy, reason));  // a file that says it has no size
    EXPECT_EQ(read(copy), read("/proc/version"));
}

TEST_F(SafeFiles, AStoppedCopyLeavesNothing) {
    put(target, std::string(3'000'000, 'x'));
    uint64_t copied = 0;
    // A false from the callback stops the copy. The number it was given must be above 0, so the
    // stop comes after some bytes have been copied and there is something to clean up.
    EXPECT_FALSE(CopyFile(target, folder / "copy", true, reason, [&](uint64_t bytes) {
        copied = bytes;
        return false;
    }));
    EXPECT_GT(copied, 0u);
    EXPECT_EQ(reason, std::errc::operation_canceled);
    EXPECT_EQ(count(), 1u);
}

TEST_F(SafeFiles, NobodyElseReadsAPrivateFileWhileItIsCopied) {
    chmod(target.c_str(), 0600);
    mode_t during = 0600;
    const auto look = [&](uint64_t) {
        // Whatever else lies in the folder is the copy on its way, so the test needs no knowledge
        // of its temporary name.
        for (const auto& file : fs::directory_iterator(folder))
            if (file.path() != target) during = modeOf(file.path());
        return true;
    };
    EXPECT_TRUE(CopyFile(target, folder / "copy", true, reason, look));
    EXPECT_EQ(during, 0600u);
}

TEST_F(SafeFiles, MovesAlsoToAnotherDisk) {
    std::string other = "/dev/shm/kavoro-test-XXXXXX";
    // The first round stays in the folder, the second goes to /dev/shm, which is usually a disk of
    // its own. mkdtemp writes the real name into the string, which the removal at the end uses.
    for (const fs::path& there : {folder, fs::path(mkdtemp(other.data()) ? other : folder.string())}) {
        const fs::path moved = there / "moved", link = folder / "link", movedLink = there / "moved link";
        put(moved, "in the way");
        // The link leads nowhere, so a move that followed it would find nothing to move. The link
        // itself has to arrive with its text unchanged.
        fs::create_symlink("nowhere", link);
        EXPECT_FALSE(MoveFile(target, moved, false, reason));
        EXPECT_EQ(reason, std::errc::file_exists);
        EXPECT_EQ(read(moved), "in the way");
        EXPECT_TRUE(MoveFile(target, moved, reason)) << reason.message();
        EXPECT_EQ(read(moved), "old");
        EXPECT_FALSE(IsThere(target));
        EXPECT_TRUE(MoveFile(link, movedLink, false, reason)) << reason.message();
        EXPECT_EQ(fs::read_symlink(movedLink), "nowhere");
        EXPECT_FALSE(IsThere(link));
        put(target, "old");
    }
    RemoveFolderTree(other, reason);
}

// FAT writes the name of a new folder only with the folder above it.
TEST_F(SafeFiles, FlushesAFileWithAllFoldersAboveIt) {
    const fs::path deep = folder / "new/deep", file = deep / "archive.zip";
    fs::create_directories(deep);
    put(file, "new");
    std::vector<fs::path> flushed;
    // While this is empty no flush fails. The hook sees it by reference, so setting it later makes
    // the same hook fail for one folder.
    fs::path broken;
    whenFlushed = [&](const fs::path& place) {
        flushed.push_back(place);
        return place != broken;
    };
    EXPECT_TRUE(FlushFile(file, reason)) << reason.message();
    // Cuts off folders above the test folder. If fewer than four were flushed, empty paths are
    // added instead and the comparison fails.
    flushed.resize(4);
    EXPECT_EQ(flushed, (std::vector<fs::path>{file, deep, deep.parent_path(), folder}));
    broken = deep.parent_path();
    EXPECT_FALSE(FlushFile(file, reason));
    EXPECT_EQ(reason, std::errc::io_error);
    whenFlushed = nullptr;
}

TEST_F(SafeFiles, ADiskThatCannotFlushHasNotFailed) {
    put(target, "old");
    // ENOTSUP says that the disk doesn't know the call, which is no loss of data, unlike the EIO
    // in the test above.
    RunWithRefusedCall(SYS_fsync, ENOTSUP, [&] { EXPECT_TRUE(FlushFile(target, reason)) << reason.message(); });
}

// The file itself is not flushed with its time of reading, which would cost each test of an old archive a write.
TEST_F(SafeFiles, FlushingContentsCanBeStopped) {
    put(target, std::string(5 * 1024 * 1024, 'x'));
    std::vector<fs::path> flushed;
    whenFlushed = [&](const fs::path& place) {
        flushed.push_back(place);
        return true;
    };
    int asked = 0;
    // Says no at the first question and yes at the second, so the stop comes when the work has
    // already begun.
    const auto soon = [&] { return ++asked == 2; };
    const auto never = [] { return false; };
    EXPECT_FALSE(FlushContents(target, soon, reason));
    EXPECT_EQ(reason, std::errc::operation_canceled);
    EXPECT_TRUE(flushed.empty());
    EXPECT_TRUE(FlushContents(target, never, reason)) << reason.message();
    whenFlushed = nullptr;
    ASSERT_FALSE(flushed.empty());
    // The first place given to fsync is the folder. The contents go by fdatasync, which the hook
    // doesn't see, and whose failure must be reported, as the last line checks.
    EXPECT_EQ(flushed.front(), target.parent_path());
    RunWithRefusedCall(SYS_fdatasync, EIO, [&] { EXPECT_FALSE(FlushContents(target, never, reason)); });
}

// The power fails when the source has gone: then the copy must be known by its own name.
TEST_F(SafeFiles, AMoveToAnotherDiskFlushesTheNameBeforeTheSourceGoes) {
    const fs::path moved = folder / "mount/moved.zip";
    fs::create_directory(moved.parent_path());
    bool isSafe = false;
    whenFlushed = [&](const fs::path& place) {
        // One flush of the target's folder is enough, but it must come while both names exist.
        // Because of |= later flushes, after the source has gone, can't undo the finding.
        isSafe |= place == moved.parent_path() && IsThere(moved) && IsThere(target);
        return true;
    };
    EXPECT_TRUE(MoveFile(target, moved, reason)) << reason.message();
    whenFlushed = nullptr;
    EXPECT_TRUE(isSafe);
    EXPECT_FALSE(IsThere(target));
}

// Another window adds to an archive while it is moved to a stick.
TEST_F(SafeFiles, AMoveToAnotherDiskTakesNobodysChangeWithIt) {
    std::string other = "/dev/shm/kavoro-test-XXXXXX";
    ASSERT_TRUE(mkdtemp(other.data()));
    // Called while the copy is being made. It replaces the source and returns true, so the copy
    // goes on to its end, and the move itself has to notice that the source is no longer what it
    // read.
    const auto change = [&](uint64_t) { return WriteFileOrFolder(target, "changed", reason); };
    EXPECT_FALSE(MoveFile(target, fs::path(other) / "moved", false, reason, change));
    EXPECT_EQ(reason, std::errc::device_or_resource_busy);
    EXPECT_EQ(read(target), "changed");
    EXPECT_TRUE(fs::is_empty(other));
    RemoveFolderTree(other, reason);
}

// A share may be mounted by the system and by a file manager.
TEST_F(SafeFiles, AMoveOntoItselfThroughAnotherMountLosesNothing) {
    // The path through this link leads to the same file, yet stat gives it another device number
    // and rename answers EXDEV. A move that trusted those would copy the file onto itself and then
    // delete it.
    fs::create_directory_symlink(folder, folder / "mount");
    EXPECT_FALSE(MoveFile(target, folder / "mount/archive.zip", true, reason));
    EXPECT_EQ(reason, std::errc::file_exists);
    EXPECT_EQ(read(target), "old");
    EXPECT_TRUE(MoveFile(target, folder / "mount/other.zip", true, reason));
    EXPECT_EQ(read(folder / "other.zip"), "old");
}

TEST_F(SafeFiles, AMoveToAnotherDiskDoesNotMindWhatAKilledRunLeftBesideTheSource) {
    const fs::path moved = folder / "mount/archive.zip";
    fs::create_directory(moved.parent_path());
    put(PartPath(target), "half");
    // The second round replaces what the first one moved, so the leftover must not get in the way
    // of a move onto an existing file either.
    for (const char* contents : {"first", "second"}) {
        put(target, contents);
        EXPECT_TRUE(MoveFile(target, moved, true, reason)) << reason.message();
        EXPECT_EQ(read(moved), contents);
    }
}

// Mounted cloud storage knows no rename that keeps an existing target, and stores a file only after it was closed. An
// empty one that was opened under the target's name would arrive there last.
TEST_F(SafeFiles, AMoveToAFreeNameOpensNothingThere) {
    const fs::path free = folder / "free.zip", other = folder / "other.zip";
    put(other, "other");
    const Descriptor opened(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    ASSERT_GE(inotify_add_watch(opened.get(), folder.c_str(), IN_OPEN | IN_CLOSE), 0);
    // EINVAL is what renameat2 gives on a disk that doesn't know its flags, so the move has to
    // keep the existing target by other means.
    RunWithRefusedCall(SYS_renameat2, EINVAL, [&] {
        EXPECT_FALSE(MoveFile(target, other, false, reason));
        EXPECT_EQ(reason, std::errc::file_exists);
        EXPECT_TRUE(MoveFile(target, free, false, reason)) << reason.message();
    });
    char events[4096];
    // Nothing to read means that no file here was opened or closed. This must come before the
    // checks below, which open files themselves. The colons are needed because the fixture has a
    // read of its own.
    EXPECT_LT(::read(opened.get(), events, sizeof events), 0);
    EXPECT_EQ(read(free), "old");
    EXPECT_EQ(read(other), "other");
    EXPECT_EQ(count(), 2u);
}

// Thunar 4.18 drops from its window what is replaced from another folder, until it hears of the name again.
TEST_F(SafeFiles, FileManagersHearOfWhatIsReplacedFromAnotherFolder) {
    const fs::path beside = folder / "beside";
    fs::create_directory(beside);
    const Descriptor opened(inotify_init1(IN_NONBLOCK | IN_CLOEXEC));
    ASSERT_GE(inotify_add_watch(opened.get(), folder.c_str(), IN_MOVED_TO | IN_ATTRIB), 0);
    // Returns the kind of the last event and takes all read ones out of the queue. With no events
    // read returns -1, the loop doesn't run, and the result is 0.
    const auto lastNews = [&] {
        alignas(inotify_event) char events[4096];
        const ssize_t size = ::read(opened.get(), events, sizeof events);
        uint32_t last = 0;
        for (ssize_t at = 0; at < size;) {
            const auto* event = reinterpret_cast<const inotify_event*>(events + at);
            last = event->mask;
            // Events differ in length, as the name follows the fixed part with padding:
            // "archive.zip" takes 12 bytes with its zero, padded to 16, so the next event starts
            // 32 bytes on.
            at += static_cast<ssize_t>(sizeof *event + event->len);
        }
        return last;
    };
    put(beside / "archive.zip", "new");
    const auto time = fs::last_write_time(beside / "archive.zip");
    ASSERT_TRUE(MoveFile(beside / "archive.zip", target, reason)) << reason.message();
    // The notice about attributes must follow the one about the move. It may not come from a new
    // time of writing, as the next line checks.
    EXPECT_EQ(lastNews(), IN_ATTRIB);
    EXPECT_EQ(fs::last_write_time(target), time);

    put(beside / "free.zip", "new");  // on a disk where an empty file holds the place
    RunWithRefusedCall(SYS_renameat2, EINVAL,
                       [&] { EXPECT_TRUE(MoveFile(beside / "free.zip", folder / "free.zip", false, reason)); });
    EXPECT_EQ(lastNews(), IN_ATTRIB);
}

TEST_F(SafeFiles, AMoveToAFreeNameNeedsNoDiskThatReplacesFiles) {
    const fs::path other = folder / "other.zip";
    put(other, "other");
    // Together with the refused renameat2 this leaves a plain rename that replaces nothing.
    // Holding the name with an empty file and renaming over it would fail here.
    renamesOn = PlainSftp;
    RunWithRefusedCall(SYS_renameat2, EINVAL, [&] {
        EXPECT_FALSE(MoveFile(target, other, false, reason));
        EXPECT_TRUE(MoveFile(target, folder / "free.zip", false, reason)) << reason.message();
    });
    renamesOn = LocalDisk;
    EXPECT_EQ(read(folder / "free.zip"), "old");
    EXPECT_EQ(read(other), "other");
}

TEST_F(SafeFiles, AMoveWhoseAnswerIsLostLosesNothing) {
    renamesOn = LostAnswers;
    // The file has moved although EIO is reported. A move that cleaned up the target after the
    // error would delete the only copy.
    RunWithRefusedCall(SYS_renameat2, EINVAL, [&] { EXPECT_FALSE(MoveFile(target, folder / "b", false, reason)); });
    renamesOn = LocalDisk;
    EXPECT_EQ(read(folder / "b"), "old");
}

// Else a power cut within the next half a minute takes both the old and the new archive from a stick.
TEST_F(SafeFiles, OnFatTheOldFileKeepsItsPlaceUntilTheNewOneIsOnTheDisk) {
    const auto isHeld = [&] {
        const fs::directory_iterator opened("/proc/self/fd");
        return std::any_of(begin(opened), end(opened), [&](const fs::path& file) {
            std::error_code closed;
            // /proc adds this ending to the path of an open file that has lost its name. The error
            // code is there because a listed descriptor may be closed before its link is read,
            // which would otherwise throw.
            return fs::read_symlink(file, closed) == target.string() + " (deleted)";
        });
    };
    std::vector<fs::path> flushed;
    whenFlushed = [&](const fs::path& place) {
        // Notes only flushes made when the new file already has the name and the old one is still
        // held open, since its space can't be used again until then.
        if (read(target) == "new" && isHeld()) flushed.push_back(place);
        return true;
    };
    pretendedDisk = MSDOS_SUPER_MAGIC;
    EXPECT_TRUE(WriteFileOrFolder(target, "new", reason)) << reason.message();
    pretendedDisk = 0;
    whenFlushed = nullptr;
    const auto first = std::ranges::find(flushed, folder), second = std::ranges::find(flushed, target);
    // The folder has to be flushed before the file, and both while the old file is held. If the
    // file is missing from the list, the second condition fails.
    EXPECT_TRUE(first < second && second != flushed.end());
    EXPECT_FALSE(isHeld());
}

// An archive is open while it is changed.
TEST_F(SafeFiles, ReplacesAnOpenFileOnAWindowsShare) {
    constexpr std::pair<unsigned, const char*> shares[] = {{CIFS_SUPER_MAGIC, "mounted"},
                                                           {FUSE_SUPER_MAGIC, "smb-share:server=nas"}};
    for (const auto& [disk, name] : shares) {
        const fs::path share = folder / name;
        fs::create_directory(share);
        // The fixture's own target is moved into the share, so the rest of the loop works on the
        // file there.
        target = share / "archive.zip";
        put(target, "old");
        pretendedDisk = disk;
        renamesOn = WindowsShare;
        hasGotHiddenName = false;
        {
            SafeFile file(target, reason);
            EXPECT_TRUE(file.write("new", reason) && file.commit(reason)) << name << reason.message();
        }
        EXPECT_EQ(read(target), "new") << name;
        EXPECT_FALSE(hasGotHiddenName) << name;
        put(share / "refused", "newer");
        // The pretended rename takes the old file's name away before it refuses. The old contents
        // must be back under that name all the same, and nothing besides the two files may remain.
        EXPECT_FALSE(MoveFile(share / "refused", target, reason)) << name;
        EXPECT_EQ(read(target), "new") << name;
        EXPECT_EQ(std::distance(fs::directory_iterator(share), {}), 2) << name;
        renamesOn = LocalDisk;
        pretendedDisk = 0;
    }
}

TEST_F(SafeFiles, KeepsTheTimeOfACopyOnAFileManagersShare) {
    const fs::path share = folder / "smb-share:server=nas";
    fs::create_directory(share);
    // A day back, so that a time set to now by the close can't be mistaken for the one that should
    // be kept.
    const auto before = fs::last_write_time(target) - std::chrono::hours(24);
    fs::last_write_time(target, before);
    pretendedDisk = FUSE_SUPER_MAGIC;
    forgetsTimesOfOpenFiles = true;
    for (const bool replaces : {false, true}) {
        EXPECT_TRUE(CopyFile(target, share / "copy.zip", replaces, reason)) << reason.message();
        EXPECT_EQ(fs::last_write_time(share / "copy.zip"), before) << replaces;
    }
    // A server tells when the writing of an open file began. An archive has the time of its end.
    SafeFile file(share / "new.zip", reason);
    ASSERT_TRUE(file.write("new", reason));
    // A moment in 2001, far before the one compared with below. If the commit left this time in
    // place, the last check would fail.
    const timespec begin = {.tv_sec = 1'000'000'000, .tv_nsec = 0}, times[2] = {begin, begin};
    futimens(file.descriptor(), times);
    EXPECT_TRUE(file.commit(reason));
    EXPECT_GT(fs::last_write_time(share / "new.zip"), before);
    forgetsTimesOfOpenFiles = false;
    pretendedDisk = 0;
}

TEST_F(SafeFiles, WhatAnotherComputerPutsOnAShareInTheLastMomentStays) {
    pretendedDisk = CIFS_SUPER_MAGIC;
    {
        SafeFile file(target, reason);
        ASSERT_TRUE(file.write("new", reason));
        // Acts inside the commit at its first rename. Checks made only before that rename can't
        // see the colleague's file, so the commit must find it afterwards and leave it in place.
        beforeRename = [&] { put(target, "from a colleague"); };
        EXPECT_FALSE(file.commit(reason));
    }
    EXPECT_EQ(reason, std::errc::device_or_resource_busy);
    EXPECT_EQ(read(target), "from a colleague");
    EXPECT_EQ(count(), 1u);
    pretendedDisk = 0;
}

// A file manager learns from its server only at the rename whether that takes the file.
TEST_F(SafeFiles, AShareThatTakesNoMoreKeepsTheOldFile) {
    pretendedDisk = FUSE_SUPER_MAGIC;
    // The full share comes first, so that the old contents are still there to be kept. The second
    // round then shows that the same kind of disk takes the file when there is room.
    for (const bool isFull : {true, false}) {
        SafeFile file(target, reason);
        ASSERT_TRUE(file.write("new", reason));
        renamesOn = isFull ? FullShare : LocalDisk;
        EXPECT_EQ(file.commit(reason), !isFull);
        renamesOn = LocalDisk;
        EXPECT_EQ(read(target), isFull ? "old" : "new");
    }
    EXPECT_EQ(count(), 1u);
    pretendedDisk = 0;
}

TEST_F(SafeFiles, NothingStaysOfWhatWasOnItsWayToAShare) {
    pretendedDisk = FUSE_SUPER_MAGIC;
    // The enum of renamesOn has no name, hence the auto. The disk changes before the writing
    // starts, and is put back while the SafeFile still exists, so its cleaning up meets ordinary
    // renames.
    const auto send = [&](auto how) {
        SafeFile file(target, reason);
        renamesOn = how;
        EXPECT_FALSE(file.write("new", reason) && file.commit(reason));
        renamesOn = LocalDisk;
    };
    const pid_t writer = fork();
    // The child is killed inside the rename and never comes back from send. Otherwise it would go
    // on through the rest of the tests as a second process.
    if (writer == 0) send(KilledShare);
    waitpid(writer, nullptr, 0);
    EXPECT_EQ(count(), 2u);
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_EQ(count(), 1u);
    // Here the writer lives on and sees an error, so it has to remove its own traces, without the
    // cleaning that the killed one needed.
    send(LostAnswers);
    EXPECT_EQ(count(), 1u);
    EXPECT_EQ(read(target), "old");
    pretendedDisk = 0;
}

TEST_F(SafeFiles, OnlyWhoMayReadTheOriginalMayReadWhatHoldsTheSame) {
    // Rights of the original, of the file before, and of the file after. Whoever may do nothing
    // with the original loses everything, and others keep what the place gave: with 0640, a file
    // of 0775 becomes 0770, and the group keeps its 7 although the original gives it only 4.
    constexpr mode_t cases[][3] = {{0600, 0664, 0600}, {0640, 0775, 0770}, {0644, 0664, 0664}};
    const fs::path original = folder / "original", file = folder / "file";
    std::ofstream(original) << "text";
    std::ofstream(file) << "text";
    for (const auto& [shown, ofPlace, expected] : cases) {
        chmod(original.c_str(), shown);
        chmod(file.c_str(), ofPlace);
        HideLike(original, file);
        EXPECT_EQ(fs::status(file).permissions(), fs::perms(expected)) << std::oct << shown;
    }
}

TEST_F(SafeFiles, WriteFileOrFolder) {
    const fs::path list = folder / "list";
    EXPECT_TRUE(WriteFileOrFolder(list, std::nullopt, reason));
    EXPECT_EQ(fs::file_size(list), 0u);
    EXPECT_TRUE(WriteFileOrFolder(list, "a long list", reason));
    EXPECT_TRUE(WriteFileOrFolder(list, "short", reason));
    // Without contents a missing file is created empty, but an existing one keeps what it has.
    EXPECT_TRUE(WriteFileOrFolder(list, std::nullopt, reason));
    EXPECT_EQ(read(list), "short");
    // The slash at the end asks for a folder, and the missing one above it is made too. Without
    // the slash, the name of an existing folder is refused below, as is a folder inside a file.
    EXPECT_TRUE(WriteFileOrFolder(folder / "a/b/", std::nullopt, reason));
    EXPECT_TRUE(fs::is_directory(folder / "a/b"));
    EXPECT_FALSE(WriteFileOrFolder(folder / "a", std::nullopt, reason));
    EXPECT_FALSE(WriteFileOrFolder(list / "c/", std::nullopt, reason));
    EXPECT_TRUE(reason);
}

}  // namespace
