#include "common/files/safe_file.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <sys/file.h>
#include <sys/ioctl.h>
#include <sys/sendfile.h>
#include <sys/stat.h>
#include <sys/xattr.h>

#include <cerrno>
#include <cstdio>
#include <string>
#include <vector>

#include "common/files/folders.h"
#include "common/files/hash.h"

namespace fs = std::filesystem;

namespace {

std::error_code lastError() { return {errno, std::generic_category()}; }

bool fail(std::error_code& reason) {
    reason = lastError();
    return false;
}

// Where the link leads, also when nothing is there yet.
fs::path behindLinks(fs::path path) {
    for (int links = 0; links < 40; ++links) {
        std::error_code reason;
        const fs::path next = fs::read_symlink(path, reason);
        if (reason) break;
        path = next.is_absolute() ? next : path.parent_path() / next;
    }
    return path;
}

// The name is made from the target's, so that the next writer finds what a killed one left.
fs::path partPath(const fs::path& target) {
    return target.parent_path() / (".kavoro-" + Xxh64Text(target.filename().string()) + ".part");
}

// Opens the part file and locks it for as long as this writer lives.
Descriptor openPart(const fs::path& path, std::error_code& reason) {
    for (int tries = 0; tries < 10; ++tries) {
        Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666));
        if (!file) {
            reason = lastError();
            return {};
        }
        if (flock(file.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
            reason = std::make_error_code(std::errc::device_or_resource_busy);
            return {};
        }
        struct stat opened{}, named{};
        fstat(file.get(), &opened);
        // Its former owner may have removed or renamed it between our two calls.
        if (lstat(path.c_str(), &named) == 0 && opened.st_ino == named.st_ino) {
            if (ftruncate(file.get(), 0) == 0) return file;
            reason = lastError();
            return {};
        }
    }
    reason = std::make_error_code(std::errc::device_or_resource_busy);
    return {};
}

void copyAttributes(int from, int to) {
    std::vector<char> names(flistxattr(from, nullptr, 0) > 0 ? 65536 : 0);
    const ssize_t length = names.empty() ? 0 : flistxattr(from, names.data(), names.size());
    for (const char* name = names.data(); name < names.data() + std::max<ssize_t>(length, 0); name += std::string_view(name).size() + 1) {
        std::vector<char> value(65536);
        const ssize_t size = fgetxattr(from, name, value.data(), value.size());
        if (size >= 0) fsetxattr(to, name, value.data(), size, 0);
    }
}

// Owner first: changing it clears bits of the mode.
void takeOver(int from, int to) {
    struct stat status{};
    if (fstat(from, &status) != 0) return;
    if (fchown(to, status.st_uid, status.st_gid) != 0 && fchown(to, -1, status.st_gid) != 0) errno = 0;
    fchmod(to, status.st_mode & 07777);
    copyAttributes(from, to);
}

bool copyContents(int from, int to, std::error_code& reason) {
    if (ioctl(to, FICLONE, from) == 0) return true;
    while (true) {
        const ssize_t copied = copy_file_range(from, nullptr, to, nullptr, 1 << 30, 0);
        if (copied == 0) return true;
        if (copied < 0) break;
    }
    std::vector<char> buffer(1 << 20);
    while (true) {
        const ssize_t count = read(from, buffer.data(), buffer.size());
        if (count == 0) return true;
        if (count < 0 && errno == EINTR) continue;
        if (count < 0) return fail(reason);
        if (!WriteAll(to, {buffer.data(), static_cast<size_t>(count)}, reason)) return false;
    }
}

// Some file systems know no rename that keeps an existing target; there a link does the same.
bool renameWithoutReplacing(const fs::path& from, const fs::path& to, std::error_code& reason) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL && errno != ENOSYS) return fail(reason);
    if (link(from.c_str(), to.c_str()) != 0) return fail(reason);
    unlink(from.c_str());
    return true;
}

}  // namespace

bool WriteAll(int descriptor, std::string_view bytes, std::error_code& reason) {
    while (!bytes.empty()) {
        const ssize_t written = ::write(descriptor, bytes.data(), bytes.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return fail(reason);
        bytes.remove_prefix(written);
    }
    return true;
}

SafeFile::SafeFile(const fs::path& wanted, std::error_code& reason) : target(behindLinks(wanted)), part(partPath(target)) {
    reason.clear();
    struct stat status{};
    if (stat(target.c_str(), &status) == 0 && S_ISDIR(status.st_mode)) {
        reason = std::make_error_code(std::errc::is_a_directory);
        return;
    }
    file = openPart(part, reason);
}

SafeFile::~SafeFile() {
    if (file) unlink(part.c_str());
}

bool SafeFile::write(std::string_view bytes, std::error_code& reason) { return WriteAll(file.get(), bytes, reason); }

bool SafeFile::commit(std::error_code& reason, Target existing, Flush flush) {
    if (!file) {
        reason = std::make_error_code(std::errc::bad_file_descriptor);
        return false;
    }
    if (existing == Replace && !ownAttributes) {
        const Descriptor old(open(target.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
        if (old) takeOver(old.get(), file.get());
    }
    if (flush == ToDisk && fsync(file.get()) != 0) return fail(reason);
    if (existing == Keep) {
        if (!renameWithoutReplacing(part, target, reason)) return false;
    } else if (rename(part.c_str(), target.c_str()) != 0) {
        return fail(reason);
    }
    file.reset();
    return true;
}

bool CopyFile(const fs::path& source, const fs::path& target, bool replace, std::error_code& reason) {
    reason.clear();
    const Descriptor from(open(source.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status{}, there{};
    if (!from || fstat(from.get(), &status) != 0) return fail(reason);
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
    if (!file || !copyContents(from.get(), file.descriptor(), reason)) return false;
    file.keepAttributes();
    fchmod(file.descriptor(), status.st_mode & 0777);
    copyAttributes(from.get(), file.descriptor());
    const timespec times[2] = {status.st_atim, status.st_mtim};
    futimens(file.descriptor(), times);
    return file.commit(reason, replace ? SafeFile::Replace : SafeFile::Keep, replaces ? SafeFile::ToDisk : SafeFile::Later);
}

bool MoveFile(const fs::path& source, const fs::path& target, bool replace, std::error_code& reason) {
    reason.clear();
    if (!replace) {
        if (renameWithoutReplacing(source, target, reason)) return true;
    } else if (rename(source.c_str(), target.c_str()) == 0) {
        return true;
    } else {
        reason = lastError();
    }
    if (reason != std::errc::cross_device_link) return false;
    struct stat status{};
    if (lstat(source.c_str(), &status) != 0) return fail(reason);
    if (S_ISLNK(status.st_mode)) {
        const fs::path leadsTo = fs::read_symlink(source, reason);
        if (reason) return false;
        if (replace) unlink(target.c_str());
        if (symlink(leadsTo.c_str(), target.c_str()) != 0) return fail(reason);
    } else {
        if (!CopyFile(source, target, replace, reason)) return false;
        const Descriptor copied(open(target.c_str(), O_RDONLY | O_CLOEXEC));
        if (!copied || fsync(copied.get()) != 0) return fail(reason);
    }
    return unlink(source.c_str()) == 0 || fail(reason);
}
