#include "common/files/work_folders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/stat.h>

#include <atomic>
#include <cerrno>
#include <mutex>
#include <set>
#include <utility>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/times.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* lockName = ".lock";

// One run of one copy of this library: a folder with a locked file in it for as long as the process lives.
struct Run {
    fs::path place, folder;
    Descriptor lock;
};

struct OwnRuns {
    std::mutex guard;
    std::vector<Run> all;
    pid_t process = getpid();

    // A folder that is empty at the end goes; one with something in it waits for CleanTempWorkFolders. What a forked
    // process does at its end is no concern of its parent's folders.
    ~OwnRuns() {
        if (getpid() != process) return;
        for (const Run& run : all) {
            unlink((run.folder / lockName).c_str());
            rmdir(run.folder.c_str());
        }
    }
};

OwnRuns& ownRuns() {
    static OwnRuns runs;
    return runs;
}

std::string randomName() {
    unsigned char bytes[12];
    if (getrandom(bytes, sizeof bytes, 0) != static_cast<ssize_t>(sizeof bytes)) return std::to_string(getpid());
    std::string name;
    for (const unsigned char byte : bytes) name += "abcdefghijklmnopqrstuvwxyz012345"[byte & 31];
    return name;
}

// Held while run folders are made or cleaned, so that a fresh one is never taken for a dead one.
Descriptor lockFolder(const fs::path& folder) {
    Descriptor lock(open((folder / lockName).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (lock) flock(lock.get(), LOCK_EX);
    return lock;
}

Run makeRun(const fs::path& work, std::error_code& reason) {
    Run run{work};
    if (!MakeFolderTree(work, reason)) return run;
    chmod(work.c_str(), 0700);
    const Descriptor guard = lockFolder(work);
    run.folder = work / randomName();
    if (mkdir(run.folder.c_str(), 0700) == 0) {
        run.lock.reset(open((run.folder / lockName).c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    }
    if (!run.lock || flock(run.lock.get(), LOCK_EX | LOCK_NB) != 0) reason = {errno, std::generic_category()};
    return run;
}

fs::path defaultPlace() {
    return UserFolder(UserPlace::Cache) / "work";
}

// What is packed may need more room than the home folder's disk has.
fs::path placeFor(std::string_view purpose) {
    const bool packs = purpose == "stage" || purpose == "convert" || purpose == "sfx";
    if (!packs || GetProfileInt({"Unlha32", "UseTemp"}) != 1) return defaultPlace();
    const std::string chosen = GetProfileString({"Unlha32", "LhaTempDir"});
    return chosen.empty() ? defaultPlace() : fs::path(chosen) / ("kavoro-work-" + std::to_string(getuid()));
}

std::vector<fs::path> foldersIn(const fs::path& folder) {
    std::vector<fs::path> found;
    std::error_code reason;
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        std::error_code ignored;
        if (at->symlink_status(ignored).type() == fs::file_type::directory) found.push_back(at->path());
    }
    return found;
}

fs::path runFolder(const fs::path& place, std::error_code& reason) {
    OwnRuns& runs = ownRuns();
    const std::lock_guard guard(runs.guard);
    if (std::exchange(runs.process, getpid()) != getpid()) runs.all.clear();  // a forked process has runs of its own
    std::erase_if(runs.all, [](const Run& run) { return !IsThere(run.folder); });  // somebody tidied the cache
    for (const Run& run : runs.all) {
        if (run.place == place) return run.folder;
    }
    Run run = makeRun(place, reason);
    if (reason) return {};
    return runs.all.emplace_back(std::move(run)).folder;
}

// When the folder was made, or at the latest its run's beginning where the file system does not know.
FileTime madeAt(const fs::path& folder) {
    struct statx status = {};
    if (statx(AT_FDCWD, folder.c_str(), AT_SYMLINK_NOFOLLOW, STATX_BTIME, &status) == 0 &&
        status.stx_mask & STATX_BTIME) {
        return FromUnixTime(status.stx_btime.tv_sec, status.stx_btime.tv_nsec);
    }
    struct stat lock = {};
    return stat((folder.parent_path() / lockName).c_str(), &lock) == 0 ? WriteTimeOf(lock) : NoTime;
}

// Extraction gives a file the write time it had when it was packed, which lies before its work folder was made. Only
// somebody's change makes it younger.
std::vector<fs::path> worthRescuing(const fs::path& folder) {
    const std::string purpose = folder.filename().string();
    const bool isNew = purpose.starts_with("new-");
    if (!isNew && !purpose.starts_with("opened-")) return {};
    const FileTime made = madeAt(folder);
    std::vector<fs::path> files;
    std::error_code reason;
    for (fs::recursive_directory_iterator at(folder, fs::directory_options::skip_permission_denied, reason), end;
         !reason && at != end; at.increment(reason)) {
        struct stat status = {};
        const bool isFile = lstat(at->path().c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_size > 0;
        const bool isOfficeLock = at->path().filename().native().starts_with(".~lock.");
        if (isFile && !isOfficeLock && (isNew || WriteTimeOf(status) >= made)) files.push_back(at->path());
    }
    return files;
}

// False when something could not be brought to safety; the run's folder must stay then.
bool rescue(const fs::path& run, std::vector<fs::path>& rescued) {
    std::error_code reason;
    for (const fs::path& purpose : foldersIn(run)) {
        for (const fs::path& file : worthRescuing(purpose)) {
            const fs::path folder = UserFolder(UserPlace::Data) / "rescued";
            if (!MakeFolderTree(folder, reason)) return false;
            const fs::path target = folder / MakeUniqueName(folder, file.filename().string());
            if (!MoveFile(file, target, false, reason)) return false;
            rescued.push_back(target);
        }
    }
    return true;
}

// Whether the run's program is gone. Its lock file may be missing when it ended in the middle of making or removing it.
bool isOver(const fs::path& run, Descriptor& lock) {
    lock.reset(open((run / lockName).c_str(), O_RDWR | O_CLOEXEC));
    return lock ? flock(lock.get(), LOCK_EX | LOCK_NB) == 0 : errno == ENOENT;
}

}  // namespace

fs::path CreateTempWorkFolder(std::string_view purpose, std::error_code& reason) {
    static std::atomic<unsigned> next = 1;
    reason.clear();
    const fs::path run = runFolder(placeFor(purpose), reason);
    if (reason) return {};
    const fs::path folder = run / (std::string(purpose) + "-" + std::to_string(next++));
    if (mkdir(folder.c_str(), 0700) != 0) reason = {errno, std::generic_category()};
    return reason ? fs::path() : folder;
}

fs::path GetUniqueTempPath(std::string_view purpose, const std::string& name, std::error_code& reason) {
    const fs::path folder = CreateTempWorkFolder(purpose, reason);
    return reason ? fs::path() : folder / name;
}

std::vector<fs::path> CleanTempWorkFolders() {
    std::vector<fs::path> rescued;
    for (const fs::path& place : std::set{defaultPlace(), placeFor("stage")}) {
        if (!IsThere(place)) continue;
        const Descriptor guard = lockFolder(place);
        for (const fs::path& run : foldersIn(place)) {
            Descriptor lock;
            std::error_code ignored;
            if (isOver(run, lock) && rescue(run, rescued)) RemoveFolderTree(run, ignored);
        }
    }
    return rescued;
}

void RemoveOwnWorkFolders() {
    OwnRuns& runs = ownRuns();
    const std::lock_guard guard(runs.guard);
    for (const Run& run : runs.all) {
        std::error_code ignored;
        RemoveFolderTree(run.folder, ignored);
    }
    runs.all.clear();
}
