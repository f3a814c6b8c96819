/*
 * Makes, removes and looks up files and folders, completes typed paths and tells whether an
 * archive may be changed. Both ways to remove a tree end in one function, which deals with links,
 * plain files and missing paths itself and leaves the contents of a folder to a class that walks
 * down through open descriptors. Removal keeps the first error and succeeds only when there was
 * none.
 */
#include "common/files/folders.h"

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <vector>

#include "common/base/descriptor.h"
#include "common/base/last_error.h"
#include "common/base/places.h"
#include "common/files/lent_file.h"
#include "common/files/safe_file.h"
#include "common/files/trash.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

// Reads all names before the caller removes anything, since readdir promises nothing about entries
// that change meanwhile. The rewind lets the top folder be read once more in its next round.
std::vector<std::string> namesIn(DIR* folder) {
    std::vector<std::string> names;
    rewinddir(folder);
    while (const dirent* entry = readdir(folder)) {
        const std::string_view name = entry->d_name;
        if (name != "." && name != "..") names.emplace_back(name);
    }
    return names;
}

// Removes everything below a folder. Links are removed, never followed.
class Emptying {
public:
    // Keeps references only, so all three must live until run() is over. The reason must come in
    // empty, or no error of this run would be noted.
    Emptying(std::error_code& reason, const std::atomic<bool>& cancel, const MayGo& mayGo)
        : m_reason(reason), m_cancel(cancel), m_mayGo(mayGo) {}

    // Uses up the descriptor.
    void run(int folder, const fs::path& path) {
        m_top = folder;
        m_path = path;
        empty(folder, 0);
    }

private:
    // Each level holds a descriptor open, and a process has about a thousand.
    static constexpr int deepest = 200;

    // The first error stays. When a file can't be removed, its folder fails as well because it
    // isn't empty, and that later error would hide the cause.
    void note(int error) {
        if (!m_reason) m_reason = {error, std::generic_category()};
    }

    void empty(int folder, int depth) {
        // From here on the descriptor belongs to the stream, and closedir closes it. Only when
        // this fails must it be closed by hand, after errno has been read.
        DIR* entries = fdopendir(folder);
        if (!entries) {
            note(errno);
            close(folder);
            return;
        }
        // Folders that were moved up during a round are not among the names already read, so the
        // top is read again until a round moves none.
        do {
            if (depth == 0) m_lifted = false;
            for (const std::string& name : namesIn(entries)) remove(folder, name, depth);
        } while (depth == 0 && m_lifted);
        closedir(entries);
    }

    void remove(int folder, const std::string& name, int depth) {
        // Each name still to come ends here, so a cancelled run stops soon and reports failure.
        if (m_cancel) return note(ECANCELED);
        const size_t above = m_path.size();
        // One string grows and shrinks with the walk. It serves the question to mayGo alone; the
        // system calls use the open folder and the bare name.
        m_path += "/" + name;
        if (mayGo(folder, name))
            removeNow(folder, name, depth);
        else
            note(EBUSY);
        m_path.resize(above);
    }

    // Of a folder each item decides.
    bool mayGo(int folder, const std::string& name) const {
        if (!m_mayGo) return true;
        struct stat status = {};
        const bool isThere = fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0;
        return !isThere || S_ISDIR(status.st_mode) || m_mayGo(m_path);
    }

    void removeNow(int folder, const std::string& name, int depth) {
        // This removes everything but folders, so most files need no stat here. A name that is
        // gone already counts as removed.
        if (unlinkat(folder, name.c_str(), 0) == 0 || errno == ENOENT) return;
        const int error = errno;
        struct stat status = {};
        if (fstatat(folder, name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0 || !S_ISDIR(status.st_mode))
            return note(error);
        // To list, enter and empty a folder its owner needs all three bits. With 0500, nothing in
        // it could be removed.
        if ((status.st_mode & 0700) != 0700) fchmodat(folder, name.c_str(), 0700, 0);
        if (depth == deepest && m_mayGo) return note(ENAMETOOLONG);  // what stays must not lie elsewhere
        if (depth == deepest) {                                      // goes on at the top, in its next round
            const std::string place = ".deep-" + std::to_string(++m_lifts);
            if (renameat(folder, name.c_str(), m_top, place.c_str()) != 0) return note(errno);
            m_lifted = true;
            return;
        }
        // Should a link have taken the folder's place since the look at it, opening fails instead
        // of leading elsewhere.
        const int below = openat(folder, name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
        if (below < 0) return note(errno);
        empty(below, depth + 1);
        if (unlinkat(folder, name.c_str(), AT_REMOVEDIR) != 0) note(errno);
    }

    std::error_code& m_reason;
    const std::atomic<bool>& m_cancel;
    const MayGo& m_mayGo;
    std::string m_path;  // of what is being removed
    int m_top = -1;
    int m_lifts = 0;
    bool m_lifted = false;
};

bool removeTree(const fs::path& path, bool keepFolder, std::error_code& reason, const std::atomic<bool>& cancel,
                const MayGo& mayGo = {}) {
    reason.clear();
    // With "/" at its end the name of a link would stand for the folder behind it.
    const fs::path folder = path.has_filename() ? path : path.parent_path();
    struct stat status = {};
    if (lstat(folder.c_str(), &status) != 0) {
        // A path that isn't there is as good as removed.
        if (errno != ENOENT) reason = lastError();
        return !reason;
    }
    // lstat sees the link itself, so a link to a folder is unlinked here and what it leads to
    // stays. keepFolder makes no difference for links and files.
    if (!S_ISDIR(status.st_mode)) {
        if (unlink(folder.c_str()) != 0) reason = lastError();
        return !reason;
    }
    if ((status.st_mode & 0700) != 0700) chmod(folder.c_str(), 0700);
    const int opened = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC);
    if (opened < 0) {
        reason = lastError();
        return false;
    }
    Emptying(reason, cancel, mayGo).run(opened, folder);
    if (!keepFolder && rmdir(folder.c_str()) != 0 && !reason) reason = lastError();
    return !reason;
}

// In a folder with the sticky bit, such as one that a family shares, a file can be replaced only by its owner and by
// the folder's, whoever else may write to both.
bool isKeptForOwner(const fs::path& path, const fs::path& folder) {
    struct stat file = {}, above = {};
    const uid_t user = geteuid();
    // Root may replace everything, and without the sticky bit the folder's permissions alone
    // decide.
    if (user == 0 || stat(folder.c_str(), &above) != 0 || !(above.st_mode & S_ISVTX)) return false;
    return above.st_uid != user && stat(path.c_str(), &file) == 0 && file.st_uid != user;
}

}  // namespace

bool MakeFolderTree(const fs::path& path, std::error_code& reason) {
    reason.clear();
    fs::create_directories(path, reason);
    std::error_code ignored;
    // What counts is that the folder is there in the end, whatever error came on the way, for
    // instance when somebody else made it meanwhile.
    if (fs::is_directory(path, ignored)) {
        reason.clear();
        return true;
    }
    if (!reason) reason = std::make_error_code(std::errc::not_a_directory);
    return false;
}

bool WriteFileOrFolder(const fs::path& path, std::optional<std::string_view> bytes, std::error_code& reason) {
    if (!path.has_filename()) return MakeFolderTree(path, reason);
    if (bytes) {
        SafeFile file(path, reason);
        return file && file.write(*bytes, reason) && file.commit(reason);
    }
    reason.clear();
    struct stat status = {};
    if (stat(path.c_str(), &status) == 0) {
        if (S_ISDIR(status.st_mode)) reason = std::make_error_code(std::errc::is_a_directory);
        return !reason;
    }
    // Without O_TRUNC and O_EXCL a file that has appeared since the stat is opened and keeps its
    // contents. A link that leads nowhere gets the file it points to.
    const Descriptor file(open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0666));
    if (!file) reason = lastError();
    return static_cast<bool>(file);
}

bool RemoveFolderTree(const fs::path& path, bool keepFolder, std::error_code& reason) {
    // The plain false becomes a flag that nobody can set, so this removal can't be cancelled.
    return removeTree(path, keepFolder, reason, false);
}

bool RemoveFolderTree(const fs::path& path, std::error_code& reason, const std::atomic<bool>& cancel,
                      const MayGo& mayGo) {
    return removeTree(path, false, reason, cancel, mayGo);
}

bool IsThere(const fs::path& path) {
    struct stat status = {};
    return lstat(path.c_str(), &status) == 0;
}

// Goes up one name at a time and ends at "/" or, for a relative path, at an empty one, since
// neither has a relative part left.
fs::path FolderThatIsThere(fs::path path) {
    std::error_code ignored;
    while (path.has_relative_path() && !fs::is_directory(path, ignored)) path = path.parent_path();
    return path;
}

bool IsSameFile(const fs::path& one, const fs::path& other) {
    std::error_code ignored;
    // Equal names are one file even when nothing is there, where equivalent would only give an
    // error.
    return one == other || fs::equivalent(one, other, ignored);
}

fs::path FullPath(const fs::path& typed) {
    const fs::path full = typed.empty() ? typed : StartFolder() / typed;
    if (!full.is_absolute()) return typed;  // the folder is gone
    // Without ".." the names alone suffice, and no link is looked up.
    if (std::find(full.begin(), full.end(), "..") == full.end()) return full.lexically_normal();
    std::error_code trouble;
    // Behind a link ".." leads elsewhere than the names say.
    const bool isFolder = full.filename() == "..";
    // Only the part above the last name is resolved, so a link at the end stays a link. A path
    // that ends in ".." has no such name and is resolved whole.
    const fs::path folder = fs::weakly_canonical(isFolder ? full : full.parent_path(), trouble);
    if (trouble) return full;  // whoever opens it is told why; the name alone would be another file
    return isFolder ? folder : folder / full.filename();
}

std::optional<fs::path> ResolveLinkTarget(const fs::path& path) {
    std::error_code reason;
    fs::path target = fs::canonical(path, reason);
    return reason ? std::nullopt : std::optional(std::move(target));
}

Access CheckFileWritable(const std::string& archive, std::error_code& reason) {
    reason.clear();
    if (IsFtpUrl(archive)) return Access::Changeable;
    // The file behind a link is what counts, together with its own folder. If that can't be found,
    // the path is taken as it stands.
    const fs::path path = ResolveLinkTarget(archive).value_or(archive);
    if (access(path.c_str(), F_OK) != 0 && errno == ENOENT) return Access::Changeable;
    if (access(path.c_str(), R_OK) != 0) {
        reason = lastError();
        return Access::Unreadable;
    }
    const fs::path folder = path.has_parent_path() ? path.parent_path() : fs::path(".");
    // The permissions alone could allow a change in these cases, so they come before access, and
    // the reason is set by hand.
    if (IsLentFile(path) || LiesInTrash(path) || isKeptForOwner(path, folder)) {
        reason = std::make_error_code(std::errc::operation_not_permitted);
        return Access::ReadOnly;
    }
    // Replacing a file makes and removes names in its folder, which takes both the right to write
    // there and the right to enter.
    if (access(path.c_str(), W_OK) == 0 && access(folder.c_str(), W_OK | X_OK) == 0) return Access::Changeable;
    reason = lastError();
    return Access::ReadOnly;
}
