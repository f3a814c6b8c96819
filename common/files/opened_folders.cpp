#include "common/files/opened_folders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <map>
#include <mutex>
#include <system_error>
#include <utility>

#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/lock_alone.h"
#include "common/files/told_entries.h"
#include "common/files/work_folders.h"

namespace fs = std::filesystem;

namespace {

// Lies in a folder whose archive is closed; its time is the closing's.
constexpr const char* closedName = ".closed";

// Closed folders in which this process goes on, each with a lock on its mark.
struct Adopted {
    std::mutex guard;
    std::map<fs::path, Descriptor> all;
};

Adopted& adopted() {
    static Adopted folders;
    return folders;
}

Descriptor holdClosed(const fs::path& folder) {
    Descriptor mark(open((folder / closedName).c_str(), O_RDONLY | O_CLOEXEC));
    if (mark && flock(mark.get(), LOCK_SH) != 0) mark.reset();
    return mark;
}

bool holdsFiles(const fs::path& folder) {
    std::error_code reason, ignored;
    for (fs::recursive_directory_iterator at(folder, fs::directory_options::skip_permission_denied, reason), end;
         !reason && at != end; at.increment(reason)) {
        if (at->symlink_status(ignored).type() == fs::file_type::regular) return true;
    }
    return reason && reason != std::errc::no_such_file_or_directory;  // nobody can say that it holds none
}

}  // namespace

void DisownTakenFiles(const fs::path& folder, const std::unordered_set<std::string>& kept) {
    for (const fs::path& laid : FoldersIn(folder)) LaidFolder(laid).disownTaken(kept);
}

Descriptor LeaveOpenedFolder(const fs::path& folder) {
    MarkClosed(folder);
    Descriptor mark = holdClosed(folder);
    const std::lock_guard guard(adopted().guard);
    adopted().all.erase(folder);
    return mark;
}

void CloseOpenedFolder(const fs::path& folder) {
    {
        const std::lock_guard guard(adopted().guard);
        adopted().all.erase(folder);
    }
    bool isAll = true;
    bool isNeeded = !SavedAbove(folder, isAll).empty();
    for (const fs::path& one : FoldersIn(folder, isAll)) {
        const LaidFolder laid(one);
        // An empty folder may have been copied, too. A file manager that has moved everything leaves none.
        const bool holdsCopies = holdsFiles(one) || (!laid.isSecret() && !FoldersIn(one).empty());
        const bool stays = laid.isLent() ? holdsCopies : !laid.work().empty();
        if (!stays) laid.remove();
        isNeeded |= stays;
    }
    std::error_code ignored;  // what is left goes with the run's folder
    if (isNeeded || !isAll)
        MarkClosed(folder);
    else
        RemoveFolderTree(folder, ignored);
}

bool AdoptOpenedFolder(const fs::path& folder) {
    Descriptor mark = holdClosed(folder);
    if (!mark) return false;
    const std::lock_guard guard(adopted().guard);
    adopted().all.insert_or_assign(folder, std::move(mark));
    return true;
}

bool IsAdopted(const fs::path& folder) {
    // On a network disk only a file that is open for writing can be locked for one program alone.
    const Descriptor mark(open((folder / closedName).c_str(), O_RDWR | O_CLOEXEC));
    return mark && !LockAlone(mark.get());
}

bool IsAdoptedByOthers(const fs::path& folder) {
    const std::lock_guard guard(adopted().guard);
    return !adopted().all.contains(folder) && IsAdopted(folder);
}

bool AwaitsArchive(const fs::path& laid) {
    // Who deletes the decrypted file that he was told of must not leave another one.
    if (LaidFolder(laid).isSecret() || LaidFolder(laid).rescued().empty()) return false;
    const fs::path folder = laid.parent_path();
    if (IsAdopted(folder)) return true;  // that window has the list, and leaves another one
    std::error_code reason;
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        if (at->path().filename().native().starts_with(ListForLaterRun)) return true;
    }
    return false;
}

void MarkClosed(const fs::path& folder) {
    std::error_code ignored;  // without the mark it goes with its run
    const fs::path mark = folder / closedName;
    if (WriteFileOrFolder(mark, std::nullopt, ignored)) SetFileTimes(mark, Now(), NoTime, ignored);
}

std::optional<FileTime> ClosedAt(const fs::path& folder) {
    struct stat status = {};
    if (lstat((folder / closedName).c_str(), &status) != 0) return std::nullopt;
    return WriteTimeOf(status);
}
