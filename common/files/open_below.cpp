/*
 * Opens folders and files below a starting folder without passing a link on the way. Both public
 * functions hand that part of the path to openInside, which asks openat2 and turns to openByParts
 * where the call is refused. OpenFolderBelow can also make what is missing, outermost folder
 * first, by calling itself for the parent. Failures travel as -1 with errno up to the public
 * functions, which turn errno into the reason.
 */
#include "common/files/open_below.h"

#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <cerrno>
#include <string>

#include "common/base/last_error.h"
#include "common/text/path_words.h"

namespace {

constexpr int asFolder = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

// Only a whole part counts, so "a..b" passes, while "real/../x" is refused although it would end
// inside. For "a/.." the parts are "a" and "..".
bool leadsOut(std::string_view path) {
    if (path.starts_with('/')) return true;
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        if (path.substr(start, end - start) == "..") return true;
        start = end + 1;
    }
    return false;
}

// For sandboxes that refuse openat2: part by part, each opened without following links.
int openByParts(int folder, const std::string& path, int flags) {
    Descriptor reached;
    size_t start = 0;
    for (size_t end = path.find('/'); end != std::string::npos; start = end + 1, end = path.find('/', start)) {
        // An empty part, as in "a//b", names nothing and would fail.
        if (end == start) continue;
        const int from = reached ? reached.get() : folder;
        Descriptor next(
            openat(from, path.substr(start, end - start).c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!next) return -1;
        reached = std::move(next);
    }
    return openat(reached ? reached.get() : folder, path.c_str() + start, flags | O_NOFOLLOW);
}

int openInside(int folder, const std::string& path, int flags = asFolder) {
    open_how how{};
    how.flags = static_cast<unsigned>(flags);
    how.resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS;
    for (int tries = 0; tries < 100; ++tries) {  // EAGAIN: something in the path was renamed meanwhile
        const long opened = syscall(SYS_openat2, folder, path.c_str(), &how, sizeof how);
        if (opened >= 0) return static_cast<int>(opened);
        // The fallback gives the same kind of result, so callers need not know which way was
        // taken.
        if (errno == ENOSYS || errno == EPERM) return openByParts(folder, path, flags);
        if (errno != EAGAIN) return -1;
    }
    return -1;
}

}  // namespace

Descriptor OpenFolderBelow(int folder, std::string_view relative, MissingFolders missing, std::error_code& reason) {
    reason.clear();
    if (leadsOut(relative)) {
        reason = std::make_error_code(std::errc::permission_denied);
        return {};
    }
    relative = WithoutSlash(relative);
    const std::string path = relative.empty() ? "." : std::string(relative);
    Descriptor opened(openInside(folder, path));
    // Only ENOENT leads to making folders. A link or a refused permission ends here, or mkdirat
    // would be tried behind it.
    if (opened || errno != ENOENT || missing == MissingFolders::Refuse) {
        if (!opened) reason = lastError();
        return opened;
    }
    const std::string last(LastPart(relative));
    // For "new/er" this first makes "new", whose own parent is the empty path: that opens the
    // outer folder itself and ends the recursion.
    const Descriptor parent = OpenFolderBelow(folder, FolderOf(relative), missing, reason);
    if (!parent) return {};
    // With EEXIST somebody else was faster. Whether it is a true folder shows when it is opened
    // below, again through no link.
    if (mkdirat(parent.get(), last.c_str(), 0777) != 0 && errno != EEXIST) {
        reason = lastError();
        return {};
    }
    opened.reset(openInside(parent.get(), last));
    if (!opened) reason = lastError();
    return opened;
}

Descriptor OpenFoundFile(const std::string& path, size_t followed, std::error_code& reason) {
    constexpr int flags = O_RDONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC;  // a pipe must not stop us
    Descriptor file;
    reason.clear();
    // Nothing is left to guard when `followed` covers the whole path, as npos does, or only
    // slashes come after it.
    const size_t below = path.find_first_not_of('/', followed);
    if (below == path.npos) {
        file.reset(open(path.c_str(), flags));
        if (!file) reason = lastError();
        return file;
    }
    // With "/a/b/f" and 2 followed bytes, "/a" is opened with its links and "b/f" without any.
    // With 0 the guarded part begins at the root or the current folder.
    const std::string start = followed ? path.substr(0, followed) : path.starts_with('/') ? "/" : ".";
    const Descriptor top(open(start.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    // The folders are only passed: they may be ones that nobody may list, and a share would list each for every file.
    if (top) file.reset(openInside(top.get(), path.substr(below), flags));
    if (!file) reason = lastError();
    return file;
}
