#include "common/files/run_folders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <mutex>
#include <string>
#include <utility>

#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/lock_alone.h"
#include "common/files/own_disk.h"
#include "common/files/times.h"
#include "common/files/told_entries.h"
#include "common/files/whole_file.h"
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

    // What a forked process does at its end is no concern of its parent's folders.
    ~OwnRuns() {
        if (getpid() == process) end(false);
    }

    // A folder that is empty goes; one with something in it waits for CleanTempWorkFolders. When nobody has tidied it,
    // its lock file stays, too, and tells that half made files may lie there.
    void end(bool isTidied) {
        for (Run& run : all) {
            const fs::path file = run.folder / lockName;
            unlink(file.c_str());
            run.lock.reset();  // over NFS an open file stays in its folder under another name
            if (rmdir(run.folder.c_str()) != 0 && !isTidied)
                Descriptor(open(file.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
        }
        all.clear();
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

// The end of a run folder's name. The nodes of a cluster start from one image, and then only their names differ.
const std::string& machineMark() {
    static const std::string mark = [] {
        constexpr size_t length = 12, longestId = 100;
        std::error_code missing;
        const std::string id = ReadWholeFile("/etc/machine-id", longestId, missing).value_or("");
        std::array<char, HOST_NAME_MAX + 1> host = {};
        gethostname(host.data(), host.size() - 1);
        return "-" + id.substr(0, length) + "-" + Xxh64Text(host.data());
    }();
    return mark;
}

bool hasOthersMark(const fs::path& run) {
    const std::string name = run.filename();
    const size_t mark = name.find('-');
    // The version before this one noted the id alone.
    return mark != name.npos && !machineMark().starts_with(std::string_view(name).substr(mark));
}

// Machines may share a home folder on a disk that locks for each of them alone. A run of another one cannot be seen to
// be over then. What it has left is looked at when nothing has come for a month: that machine may be gone. On a disk of
// this machine whoever else has an id of his own, as a container or the system before, has the same locks.
bool isOfOtherMachine(const fs::path& run) {
    constexpr FileTime month = 30 * 24 * 3600 * 1'000'000'000LL;
    struct stat status = {};
    return hasOthersMark(run) && !IsOnOwnDisk(run) && lstat(run.c_str(), &status) == 0 &&
           Now() - WriteTimeOf(status) < month;
}

// Held while a run folder is made or looked at, so that a fresh one is never taken for a dead one.
Descriptor lockFolder(const fs::path& folder) {
    Descriptor lock(open((folder / lockName).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (lock) flock(lock.get(), LOCK_EX);
    return lock;
}

// In a folder such as /tmp somebody else may have made ours first, to read what will lie in it. Some disks know no
// modes: there it is as private as the disk.
bool makePrivate(const fs::path& folder, std::error_code& reason) {
    if (!MakeFolderTree(folder, reason)) return false;
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status = {};
    const bool isOurs = opened && fstat(opened.get(), &status) == 0 && status.st_uid == geteuid();
    if (isOurs)
        fchmod(opened.get(), 0700);
    else
        reason = std::make_error_code(std::errc::permission_denied);
    return isOurs;
}

Run makeRun(const fs::path& work, std::error_code& reason) {
    Run run{work};
    if (!makePrivate(work, reason)) return run;
    const Descriptor guard = lockFolder(work);
    run.folder = work / (randomName() + machineMark());
    if (mkdir(run.folder.c_str(), 0700) == 0) {
        run.lock.reset(open((run.folder / lockName).c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    }
    // Some disks know no locks. There no run counts as over, and what a killed one leaves stays.
    if (!run.lock || (flock(run.lock.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK))
        reason = {errno, std::generic_category()};
    return run;
}

}  // namespace

fs::path WorkPlace() {
    return UserFolder(UserPlace::Cache) / "work";
}

// What is packed may need more room than the home folder's disk has. On a disk of Windows, entries that go on into
// another archive would lose their names, links and rights.
fs::path WorkPlaceFor(std::string_view purpose) {
    const bool holdsEntries = purpose == "stage" || purpose == "convert";
    if ((!holdsEntries && purpose != "sfx") || GetProfileInt({"Unlha32", "UseTemp"}) != 1) return WorkPlace();
    const std::string chosen = GetProfileString({"Unlha32", "LhaTempDir"});
    if (chosen.empty() || (holdsEntries && DiskRulesOf(chosen) == DiskRules::Windows)) return WorkPlace();
    return fs::path(chosen) / ("kavoro-work-" + std::to_string(getuid()));
}

fs::path OwnRunFolder(const fs::path& place, std::error_code& reason) {
    OwnRuns& runs = ownRuns();
    const std::lock_guard guard(runs.guard);
    if (std::exchange(runs.process, getpid()) != getpid()) runs.all.clear();  // a forked process has runs of its own
    // Somebody may have tidied the cache. It may also be the disk that has a bad moment: the lock of a run that seems
    // to be gone is kept, or another program would take what lies there for left behind.
    for (const Run& run : runs.all) {
        if (run.place == place && IsThere(run.folder)) return run.folder;
    }
    Run run = makeRun(place, reason);
    if (reason) return {};
    return runs.all.emplace_back(std::move(run)).folder;
}

bool IsOwnRun(const fs::path& run) {
    OwnRuns& runs = ownRuns();
    const std::lock_guard guard(runs.guard);
    return std::ranges::find(runs.all, run, &Run::folder) != runs.all.end();
}

void EndOwnRuns(const std::function<void(const fs::path&)>& tidy) {
    OwnRuns& runs = ownRuns();
    const std::lock_guard guard(runs.guard);
    for (const Run& run : runs.all) tidy(run.folder);
    runs.end(true);
}

std::vector<fs::path> RunsIn(const fs::path& place) {
    std::vector<fs::path> runs = FoldersIn(place);
    std::erase_if(runs, isOfOtherMachine);
    return runs;
}

// The lock file may be missing when the run ended in the middle of making or removing it.
bool IsRunOver(const fs::path& run, Descriptor& lock) {
    const Descriptor guard = lockFolder(run.parent_path());
    lock.reset(open((run / lockName).c_str(), O_RDWR | O_CLOEXEC));
    return lock ? LockAlone(lock.get()) : errno == ENOENT;
}

bool HasLockFile(const fs::path& run) {
    return IsThere(run / lockName);
}

bool MayBeOtherMachines(const fs::path& file) {
    const fs::path run = file.parent_path().parent_path();
    return isOfOtherMachine(run) || (hasOthersMark(run) && !IsThere(run));
}
