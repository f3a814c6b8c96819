#include "common/files/safe_file.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

#include <cerrno>
#include <cstdio>
#include <fstream>
#include <optional>
#include <string>

#include "common/base/last_error.h"
#include "common/files/access_list.h"
#include "common/files/file_attribute.h"
#include "common/files/fresh_stamp.h"
#include "common/files/full_disk.h"
#include "common/files/hash.h"
#include "common/files/lent_file.h"
#include "common/files/own_disk.h"
#include "common/files/rename_file.h"
#include "common/files/webdav_folder.h"
#include "common/files/windows_share.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

constexpr std::string_view partBegin = ".kavoro-", partEnd = ".part";

// Shares that are mounted outside the kernel, as by SSHFS or a file manager, know only the locks of their own mount.
// There another machine's part file would pass for a leftover, so each mount has names of its own.
std::string ownMount(const fs::path& folder, const struct stat& status) {
    const bool isDevice = major(status.st_dev) != 0;
    if (isDevice || !IsOutsideKernel(folder)) return {};
    static const std::string machine = [] {
        std::string id;
        std::ifstream("/proc/sys/kernel/random/boot_id") >> id;
        return id;
    }();
    return "/" + machine + "/" + std::to_string(status.st_dev);
}

// Makes the part file and locks it for as long as this writer lives. What lies there unlocked was left by a killed
// writer or planted by a stranger: it goes, and nothing is ever written into it.
Descriptor makePart(const fs::path& path, mode_t mode, std::error_code& reason) {
    for (int tries = 0; tries < 100; ++tries) {
        Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
        if (file) {
            // Another writer may have taken it for a leftover before it was locked.
            if (!IsLockedElsewhere(file.get()) && IsNamed(file.get(), path)) return file;
            continue;
        }
        if (errno != EEXIST) {
            reason = lastError();
            return {};
        }
        const Descriptor left = OpenToLock(path);
        if (left && IsLockedElsewhere(left.get())) break;
        if (left && !IsNamed(left.get(), path)) continue;
        if (unlink(path.c_str()) != 0 && errno != ENOENT) {
            reason = lastError();
            return {};
        }
    }
    reason = std::make_error_code(std::errc::device_or_resource_busy);
    return {};
}

// Owner first: changing it clears bits of the mode.
void takeOver(int from, int to) {
    struct stat status = {};
    if (fstat(from, &status) != 0) return;
    const bool sameOwner = fchown(to, status.st_uid, status.st_gid) == 0;
    if (!sameOwner && fchown(to, -1, status.st_gid) != 0) errno = 0;  // only root and members of the group may
    TakeAccessList(from, to);
    fchmod(to, status.st_mode & (sameOwner ? 07777 : 0777));
    CopyAttributes(from, to);
    if (!sameOwner) KeepFormerOwners(to, status);
}

// Some shares send a file to their server only when that gets another name, and a server that is full or takes no large
// files refuses it then. An old file that somebody has open would be lost: it is put aside before such a rename, and
// goes when it is closed, whatever has become of the new one. So that one is sent under a free name.
// Not on a Windows share: RenameOver() keeps the old file there, and Samba hides for good what has once got a name with
// a dot in front.
bool sendToShare(const fs::path& part, std::error_code& reason) {
    const fs::path sent = PartPath(part);
    const UnfinishedNote note(sent);  // sending may take minutes, in which the program can be killed
    unlink(sent.c_str());             // a killed writer's
    if (rename(part.c_str(), sent.c_str()) == 0 && rename(sent.c_str(), part.c_str()) == 0) return true;
    failWithLastError(reason);
    // The server has no such file: it did not take it.
    if (reason == std::errc::no_such_file_or_directory) reason = std::make_error_code(std::errc::io_error);
    unlink(sent.c_str());  // also when only the server's answer was lost
    return false;
}

// Giving a new large file its name takes as long as the disk needs to find a place for its contents. Until then the old
// one is still to be seen there, and a rename of ours would wait and then replace the new one. Onto itself a rename
// does nothing but wait.
void waitForRenames(const fs::path& part) {
    rename(part.c_str(), part.c_str());
}

// Why the file that is open no longer has its name: its disk was pulled out, its folder was deleted, or somebody took
// the file away.
std::error_code whyLost(int descriptor, const fs::path& path) {
    struct stat file = {}, folder = {};
    if (stat(path.has_parent_path() ? path.parent_path().c_str() : ".", &folder) != 0) return lastError();
    const bool isOnDisk = fstat(descriptor, &file) == 0 && file.st_dev == folder.st_dev;
    return std::make_error_code(isOnDisk ? std::errc::device_or_resource_busy : std::errc::no_such_device);
}

}  // namespace

fs::path BehindLinks(fs::path path) {
    for (int links = 0; links < 40; ++links) {
        std::error_code reason;
        const fs::path next = fs::read_symlink(path, reason);
        if (reason) break;
        path = next.is_absolute() ? next : path.parent_path() / next;
    }
    return path;
}

bool WriteAll(int descriptor, std::string_view bytes, std::error_code& reason) {
    while (!bytes.empty()) {
        const ssize_t written = ::write(descriptor, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return failWithLastError(reason);
        bytes.remove_prefix(written);
    }
    return true;
}

Descriptor OpenToLock(const fs::path& path) {
    constexpr int flags = O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC;
    Descriptor file(open(path.c_str(), O_RDWR | flags));
    if (!file) file.reset(open(path.c_str(), O_RDONLY | flags));
    return file;
}

bool IsLockedElsewhere(int descriptor) {
    if (flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return true;
    // What a machine locks that gets this disk over NFS shows here as the lock of a record, and it sees only such ones.
    struct statfs disk = {};
    if (fstatfs(descriptor, &disk) != 0 || !IsOwnDisk(disk.f_type)) return false;
    struct flock all = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
    if (fcntl(descriptor, F_OFD_SETLK, &all) == 0) return false;
    if (errno != EBADF) return errno == EAGAIN || errno == EACCES;
    return fcntl(descriptor, F_OFD_GETLK, &all) == 0 && all.l_type != F_UNLCK;  // it is open for reading only
}

// A network disk may know the names of a folder from half a minute ago. It asks its server again when the folder turns
// out to have changed.
bool IsNamed(int descriptor, const fs::path& path) {
    struct statx ignored = {};
    statx(AT_FDCWD, path.has_parent_path() ? path.parent_path().c_str() : ".", AT_STATX_FORCE_SYNC, STATX_BASIC_STATS,
          &ignored);
    struct stat opened = {}, named = {};
    return fstat(descriptor, &opened) == 0 && lstat(path.c_str(), &named) == 0 && opened.st_dev == named.st_dev &&
           opened.st_ino == named.st_ino;
}

// Some disks cannot flush folders, and others nothing at all: they keep names and contents by other means.
static bool isFlushed(int answer) {
    return answer == 0 || errno == EINVAL || errno == ENOTSUP;
}

// On FAT the name of a new folder reaches the disk only with the folder above: all follow, up to the disk's root.
static bool flushFoldersOf(const fs::path& path, std::error_code& reason) {
    const fs::path lowest = path.has_parent_path() ? path.parent_path() : ".";
    struct stat below = {}, status = {};
    for (Descriptor folder(open(lowest.c_str(), O_RDONLY | O_CLOEXEC)); folder;
         folder.reset(openat(folder.get(), "..", O_RDONLY | O_CLOEXEC))) {
        if (fstat(folder.get(), &status) != 0) return failWithLastError(reason);
        const bool isPastRoot = status.st_dev != below.st_dev || status.st_ino == below.st_ino;
        if (below.st_ino != 0 && isPastRoot) return true;
        if (!isFlushed(fsync(folder.get()))) return failWithLastError(reason);
        below = status;
    }
    return errno == EACCES || failWithLastError(reason);  // nobody has just made a folder in one that he may not read
}

bool FlushFile(const fs::path& path, std::error_code& reason) {
    reason.clear();
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    return file && isFlushed(fsync(file.get())) ? flushFoldersOf(path, reason) : failWithLastError(reason);
}

bool FlushContents(const fs::path& path, const std::function<bool()>& isStopped, std::error_code& reason) {
    constexpr off_t piece = 4 * 1024 * 1024;
    constexpr unsigned writeAndWait = SYNC_FILE_RANGE_WAIT_BEFORE | SYNC_FILE_RANGE_WRITE | SYNC_FILE_RANGE_WAIT_AFTER;
    reason.clear();
    const Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC));
    const off_t size = file ? lseek(file.get(), 0, SEEK_END) : 0;
    for (off_t at = 0; at < size; at += piece) {
        if (isStopped()) {
            reason = std::make_error_code(std::errc::operation_canceled);
            return false;
        }
        // What the disk has refused is told only once, so it counts here. Where there are no pieces, all comes below.
        const bool isWritten = sync_file_range(file.get(), at, piece, writeAndWait) == 0;
        if (!isWritten && (errno == EIO || errno == ENOSPC || errno == EDQUOT)) return failWithLastError(reason);
        if (!isWritten) break;
    }
    return file && isFlushed(fdatasync(file.get())) ? flushFoldersOf(path, reason) : failWithLastError(reason);
}

fs::path PartPath(const fs::path& target) {
    constexpr unsigned mostNames = 1000;
    const fs::path folder = target.parent_path(), there = folder.empty() ? "." : folder;
    struct stat above = {}, taken = {};
    const bool isKnown = stat(there.c_str(), &above) == 0, isShared = isKnown && above.st_mode & S_ISVTX;
    const std::string name = target.filename().native() + (isKnown ? ownMount(there, above) : "");
    std::string source = name;
    for (unsigned number = 1;; ++number) {
        fs::path part = folder / std::string(partBegin).append(Xxh64Text(source)).append(partEnd);
        const bool isTaken = isShared && lstat(part.c_str(), &taken) == 0 && taken.st_uid != geteuid();
        if (!isTaken || number == mostNames) return part;
        source = name + "/" + std::to_string(number);  // no other target is called so
    }
}

bool IsPartFile(std::string_view path) {
    const std::string_view name = LastPart(path);
    return name.size() >= partBegin.size() + 16 + partEnd.size() && name.starts_with(partBegin) &&
           name.ends_with(partEnd);
}

SafeFile::SafeFile(const fs::path& wanted, std::error_code& reason)
    : m_target(BehindLinks(wanted)), m_part(PartPath(m_target)), m_note(m_part) {
    reason.clear();
    struct stat status = {};
    const bool exists = stat(m_target.c_str(), &status) == 0;
    if (exists && !S_ISREG(status.st_mode)) {
        reason =
            std::make_error_code(S_ISDIR(status.st_mode) ? std::errc::is_a_directory : std::errc::invalid_argument);
        return;
    }
    m_note.hurry();
    // Nobody may read the new contents who may not read the old ones.
    m_file = makePart(m_part, exists ? (status.st_mode & 0777) | 0600 : 0666, reason);
    const Descriptor old(m_file && exists ? open(m_target.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC) : -1);
    if (old) TakeAccessList(old.get(), m_file.get());
    struct stat made = {};  // whose group may be another one until the end
    if (m_file && exists && fstat(m_file.get(), &made) == 0 && made.st_gid != status.st_gid)
        fchmod(m_file.get(), made.st_mode & 0707);
}

SafeFile::~SafeFile() {
    if (!m_stayed.empty()) unlink(m_stayed.c_str());
    if (!m_file) return;
    if (!IsNamed(m_file.get(), m_part)) {
        // What has only lost its disk or share is there again when that is back.
        if (whyLost(m_file.get(), m_part) != std::errc::device_or_resource_busy) m_note.keep();
        return;
    }
    // While it is locked: unlocked, the next writer would take it for a leftover and make its own, which would go here.
    struct stat left = {};
    const bool isLock = fstat(m_file.get(), &left) == 0 && left.st_size == 0;
    const bool isInWebDav = isLock && IsWebDavFolder(m_part.parent_path());
    if ((isInWebDav ? UnlinkInWebDav(m_file.get(), m_part) : unlink(m_part.c_str())) == 0) return;
    m_file.reset();  // a full disk of Windows does not let go of an open one
    if (unlink(m_part.c_str()) != 0 && errno != ENOENT) m_note.keep();
}

bool SafeFile::write(std::string_view bytes, std::error_code& reason) {
    return WriteAll(m_file.get(), bytes, reason);
}

void SafeFile::setTimes(const std::array<timespec, 2>& times) {
    futimens(m_file.get(), times.data());
    m_times = times;
}

void SafeFile::takeAttributes() {
    const Descriptor old(open(m_target.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (old) takeOver(old.get(), m_file.get());
    m_ownAttributes = true;
}

bool SafeFile::commit(std::error_code& reason, Target existing, Flush flush, const std::function<bool()>& lastLook) {
    if (!m_file) {
        reason = std::make_error_code(std::errc::bad_file_descriptor);
        return false;
    }
    if (existing == Replace && !m_ownAttributes) takeAttributes();
    if (flush == ToDisk && fsync(m_file.get()) != 0) return failWithLastError(reason);
    if (!HasTakenAll(m_file.get(), reason)) return false;
    if (!IsNamed(m_file.get(), m_part)) {  // what has its name now is not ours
        reason = whyLost(m_file.get(), m_part);
        return false;
    }
    const bool isSentByName = existing == Replace && IsOutsideKernel(m_target) && !IsOnDesktopShare(m_target);
    const bool isSent = IsWebDavFolder(m_part.parent_path()) ? SendToWebDav(m_file.get(), m_part, reason)
                        : isSentByName                       ? sendToShare(m_part, reason)
                                                             : true;
    if (!isSent) return false;
    if (lastLook) waitForRenames(m_part);
    if (lastLook && !lastLook()) {
        reason = std::make_error_code(std::errc::operation_canceled);
        return false;
    }
    if (!RenameTo(m_part, m_target, existing == Replace, reason, &m_stayed)) return false;
    m_file.reset();
    // A share that a file manager has opened takes the time of an open file, and forgets it when that is closed.
    if (m_times && IsOnDesktopShare(m_target))
        utimensat(AT_FDCWD, m_target.c_str(), m_times->data(), AT_SYMLINK_NOFOLLOW);
    return true;
}

void TakeRightsOfPlace(const fs::path& file, const fs::path& target) {
    const Descriptor moved(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    const Descriptor old(open(target.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    std::error_code ignored;  // then the move fails, too, and tells why
    std::optional<SafeFile> fresh;
    if (!old) fresh.emplace(target, ignored);
    const int model = old ? old.get() : fresh->descriptor();
    struct stat before = {}, now = {};
    if (!moved || model < 0 || fstat(moved.get(), &before) != 0) return;
    takeOver(model, moved.get());
    const bool isProgram = before.st_mode & S_IXUSR;  // as a self-extractor, which would be written as one there, too
    if (isProgram && fstat(moved.get(), &now) == 0) fchmod(moved.get(), now.st_mode | (now.st_mode & 0444) >> 2);
}

void HideLike(const fs::path& original, const fs::path& file) {
    if (IsLentFile(original)) return;
    std::error_code ignored;  // a disk without modes
    const fs::perms shown = fs::status(original, ignored).permissions();
    fs::perms hidden = fs::perms::none;
    if ((shown & fs::perms::group_read) == fs::perms::none) hidden |= fs::perms::group_all;
    if ((shown & fs::perms::others_read) == fs::perms::none) hidden |= fs::perms::others_all;
    fs::permissions(file, hidden, fs::perm_options::remove, ignored);
}
