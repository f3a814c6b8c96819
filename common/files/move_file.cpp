#include "common/files/move_file.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <unistd.h>

#include <cerrno>
#include <memory>

#include "common/base/last_error.h"
#include "common/files/file_attribute.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/lent_file.h"
#include "common/files/links.h"
#include "common/files/own_disk.h"
#include "common/files/rename_file.h"
#include "common/files/safe_file.h"

namespace fs = std::filesystem;

namespace {

bool copyContents(int from, int to, const CopyWatcher& watcher, std::error_code& reason) {
    if (ioctl(to, FICLONE, from) == 0) return true;
    uint64_t done = 0;
    const auto isStopped = [&](ssize_t count) {
        done += static_cast<uint64_t>(count);
        if (!watcher || watcher(done)) return false;
        reason = std::make_error_code(std::errc::operation_canceled);
        return true;
    };
    // It gives 0 at the end, but also for files that the kernel makes up, and fails between some file systems: reading
    // goes on where it stopped.
    constexpr size_t atOnce = 1 << 25;
    for (ssize_t count = 0; (count = copy_file_range(from, nullptr, to, nullptr, atOnce, 0)) > 0;) {
        if (isStopped(count)) return false;
    }
    constexpr size_t pieceSize = 1 << 18;
    const auto buffer = std::make_unique_for_overwrite<char[]>(pieceSize);
    while (true) {
        const ssize_t count = read(from, buffer.get(), pieceSize);
        if (count == 0) return true;
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return failWithLastError(reason);
        if (!WriteAll(to, {buffer.get(), static_cast<size_t>(count)}, reason) || isStopped(count)) return false;
    }
}

// Thunar 4.18 drops a name from its window when a file from another folder replaces the one that it shows there, also
// the empty one that holds a new file's place. The next news of the file brings it back: here that its times were set,
// to what they are. From shares mounted outside the kernel no such news reaches it.
void keepInSight(const fs::path& from, const fs::path& to) {
    struct stat status = {};
    if (from.parent_path() == to.parent_path() || lstat(to.c_str(), &status) != 0) return;
    const bool isDevice = major(status.st_dev) != 0;
    if (!isDevice && IsOutsideKernel(to)) return;
    const timespec times[2] = {status.st_atim, status.st_mtim};
    utimensat(AT_FDCWD, to.c_str(), times, AT_SYMLINK_NOFOLLOW);
}

// What another program has put there since the copy began would be lost with the source.
bool isChangedSince(const fs::path& source, const struct stat& before) {
    const FileStamp then = StampOf(before), now = FreshFileStamp(source);
    return IsThere(source) && !now.hasContentsOf(then);
}

// Whatever the rights of its place: a private file stays private, and a program can be run.
void keepUse(const fs::path& source, mode_t mode, const SafeFile& copy) {
    struct stat made = {};
    const bool isProgram = mode & S_IXUSR;
    if (isProgram && fstat(copy.descriptor(), &made) == 0)
        fchmod(copy.descriptor(), (made.st_mode & 07777) | (made.st_mode & 0444) >> 2);
    HideLike(source, copy.path());
}

// A copy goes to the disk at once when something else was there before, or when the source goes afterwards.
bool copyRegular(const fs::path& source, const fs::path& target, bool replace, bool sourceGoes, std::error_code& reason,
                 const CopyWatcher& watcher, CopyRights rights) {
    reason.clear();
    const Descriptor from(open(source.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct stat status = {}, there = {};
    if (!from || fstat(from.get(), &status) != 0) return failWithLastError(reason);
    if (!S_ISREG(status.st_mode)) {
        reason =
            std::make_error_code(S_ISDIR(status.st_mode) ? std::errc::is_a_directory : std::errc::invalid_argument);
        return false;
    }
    const bool replaces = stat(target.c_str(), &there) == 0;
    if (replaces && there.st_dev == status.st_dev && there.st_ino == status.st_ino) {
        reason = std::make_error_code(std::errc::file_exists);
        return false;
    }
    if (!replace && IsThere(target)) {
        reason = std::make_error_code(std::errc::file_exists);
        return false;
    }
    SafeFile file(target, reason);
    if (!file) return false;
    // Two mounts may show one folder, as those of the system and of a file manager. There the new file, still empty,
    // lies beside the source, too: it would take the source's place, and go with it.
    std::error_code unseen;
    if (sourceGoes && replaces && source.filename() == target.filename() &&
        fs::file_size(source.parent_path() / file.path().filename(), unseen) == 0) {
        reason = std::make_error_code(std::errc::file_exists);
        return false;
    }
    const bool isOfPlace = rights == CopyRights::OfPlace;
    const bool keepsMode = !isOfPlace && !IsLentFile(source);
    // Nobody else reads a private file while it is copied.
    if (keepsMode) fchmod(file.descriptor(), (status.st_mode & 0777) | 0600);
    if (isOfPlace) HideLike(source, file.path());
    if (!copyContents(from.get(), file.descriptor(), watcher, reason)) return false;
    // A disk in a network may tell of an end where only the connection has ended.
    if (fstat(file.descriptor(), &there) == 0 && there.st_size < status.st_size) {
        reason = std::make_error_code(std::errc::io_error);
        return false;
    }
    if (isOfPlace)
        file.takeAttributes();
    else
        file.keepAttributes();
    if (keepsMode) fchmod(file.descriptor(), status.st_mode & 0777);
    CopyAttributes(from.get(), file.descriptor(), isOfPlace ? "user." : "");  // access lists are rights, too
    // Before the copy is flushed, which may take minutes.
    if (isOfPlace) keepUse(source, status.st_mode, file);
    file.setTimes({status.st_atim, status.st_mtim});
    const auto mayStay = [&] { return !sourceGoes || !isChangedSince(source, status); };
    const bool isDone = file.commit(reason, replace ? SafeFile::Replace : SafeFile::Keep,
                                    sourceGoes || replaces ? SafeFile::ToDisk : SafeFile::Later, mayStay);
    if (reason == std::errc::operation_canceled) reason = std::make_error_code(std::errc::device_or_resource_busy);
    return isDone;
}

}  // namespace

bool CopyFile(const fs::path& source, const fs::path& target, bool replace, std::error_code& reason,
              const CopyWatcher& watcher, CopyRights rights) {
    return copyRegular(source, target, replace, false, reason, watcher, rights);
}

// The new link stands before the old target goes: not every file system takes links.
bool CopyLink(const fs::path& source, const fs::path& target, bool replace, std::error_code& reason) {
    const fs::path leadsTo = fs::read_symlink(source, reason), part = PartPath(target);
    if (reason) return false;
    unlink(part.c_str());
    if (!MakeLinkAt(AT_FDCWD, part, leadsTo, reason)) return false;
    if (RenameTo(part, target, replace, reason)) return true;
    unlink(part.c_str());
    return false;
}

bool MoveFile(const fs::path& source, const fs::path& target, bool replace, std::error_code& reason,
              const CopyWatcher& watcher) {
    reason.clear();
    if (RenameTo(source, target, replace, reason)) {
        keepInSight(source, target);
        return true;
    }
    if (reason != std::errc::cross_device_link) return false;
    struct stat status = {};
    if (lstat(source.c_str(), &status) != 0) return failWithLastError(reason);
    if (S_ISLNK(status.st_mode)) {
        if (!CopyLink(source, target, replace, reason)) return false;
    } else if (!copyRegular(source, target, replace, true, reason, watcher, CopyRights::OfSource) ||
               !FlushFile(target, reason)) {
        return false;  // unflushed, a power cut may leave it its hidden name, under which the next start removes it
    }
    return unlink(source.c_str()) == 0 || failWithLastError(reason);
}
