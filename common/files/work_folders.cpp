#include "common/files/work_folders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/stat.h>

#include <atomic>
#include <cerrno>
#include <mutex>
#include <optional>

#include "common/files/descriptor.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* lockName = ".lock";

// One run of one copy of this library: a folder with a locked file in it for as long as the process lives.
struct Run {
    fs::path folder;
    Descriptor lock;
};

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
    Run run;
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

fs::path defaultPlace() { return UserFolder(UserPlace::Cache) / "work"; }

// What is packed may need more room than the home folder's disk has.
fs::path placeFor(std::string_view purpose) {
    const bool packs = purpose == "stage" || purpose == "convert" || purpose == "sfx";
    if (!packs || GetProfileInt("Unlha32", "UseTemp") != 1) return defaultPlace();
    const std::string chosen = GetProfileString("Unlha32", "LhaTempDir");
    return chosen.empty() ? defaultPlace() : fs::path(chosen) / "kavoro-work";
}

std::mutex runsLock;
std::vector<std::pair<fs::path, Run>>& runs() {
    static std::vector<std::pair<fs::path, Run>> all;
    return all;
}

fs::path runFolder(const fs::path& place, std::error_code& reason) {
    const std::lock_guard guard(runsLock);
    for (const auto& [where, run] : runs()) {
        if (where == place) return run.folder;
    }
    Run run = makeRun(place, reason);
    if (reason) return {};
    runs().emplace_back(place, std::move(run));
    return runs().back().second.folder;
}

bool worthRescuing(const fs::path& purposeFolder, const fs::path& file) {
    const std::string purpose = purposeFolder.filename().string();
    if (purpose.starts_with("new-")) return true;
    if (!purpose.starts_with("opened-")) return false;
    struct stat status{};
    // Extraction sets old write times; only a later change of the contents makes the two equal again.
    return stat(file.c_str(), &status) == 0 && status.st_mtim.tv_sec >= status.st_ctim.tv_sec - 1 && status.st_size > 0 &&
           [&] {
               struct stat folder{};
               return stat(purposeFolder.c_str(), &folder) == 0 && status.st_mtim.tv_sec > folder.st_ctim.tv_sec;
           }();
}

void rescue(const fs::path& run, std::vector<fs::path>& rescued) {
    std::error_code ignored;
    for (const fs::directory_entry& purpose : fs::directory_iterator(run, ignored)) {
        if (!purpose.is_directory(ignored) || purpose.is_symlink(ignored)) continue;
        for (const fs::directory_entry& file : fs::recursive_directory_iterator(purpose.path(), ignored)) {
            if (!file.is_regular_file(ignored) || file.is_symlink(ignored) || !worthRescuing(purpose.path(), file.path())) continue;
            const fs::path folder = UserFolder(UserPlace::Data) / "rescued";
            if (!MakeFolderTree(folder, ignored)) return;
            const fs::path target = folder / MakeUniqueName(folder, file.path().filename().string());
            if (MoveFile(file.path(), target, false, ignored)) rescued.push_back(target);
        }
    }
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
    for (const fs::path& place : {defaultPlace(), placeFor("stage")}) {
        std::error_code ignored;
        if (!fs::is_directory(place, ignored)) continue;
        const Descriptor guard = lockFolder(place);
        for (const fs::directory_entry& run : fs::directory_iterator(place, ignored)) {
            if (!run.is_directory(ignored) || run.is_symlink(ignored)) continue;
            const Descriptor lock(open((run.path() / lockName).c_str(), O_RDWR | O_CLOEXEC));
            if (lock && flock(lock.get(), LOCK_EX | LOCK_NB) != 0) continue;  // its program still runs
            rescue(run.path(), rescued);
            RemoveFolderTree(run.path(), ignored);
        }
    }
    return rescued;
}

void RemoveOwnWorkFolders() {
    const std::lock_guard guard(runsLock);
    for (const auto& [place, run] : runs()) {
        std::error_code ignored;
        RemoveFolderTree(run.folder, ignored);
    }
    runs().clear();
}
