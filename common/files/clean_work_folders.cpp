#include "common/files/clean_work_folders.h"

#include <fcntl.h>
#include <sys/file.h>

#include <algorithm>
#include <iterator>
#include <set>
#include <system_error>
#include <utility>

#include "common/base/descriptor.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/rescue.h"
#include "common/files/run_folders.h"
#include "common/files/told_entries.h"
#include "common/files/unfinished.h"
#include "common/files/work_folders.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* cleaningName = ".cleaning";  // in each place; locked by the program that cleans there

// False: some of it must stay where it is for now.
bool rescueWork(const std::vector<fs::path>& work, const Cleaning& cleaning, std::vector<fs::path>& rescued) {
    if (!work.empty() && cleaning.unsaved == Unsaved::Stays) return false;
    return RescueAll(work, rescued);
}

bool isPasteable(const fs::path& folder, const Cleaning& cleaning) {
    const std::string inside = folder.native() + "/";
    return cleaning.clipboard &&
           std::ranges::any_of(*cleaning.clipboard, [&](const std::string& file) { return file.starts_with(inside); });
}

// An editor that still has an entry may make the folders for it anew when these have gone. Files without a record are
// otherwise left only by a run that did not end in the usual way, and that leaves its lock file, too.
void noteForeignFiles(const fs::path& folder) {
    if (!HoldsLaidFolders(folder) || HasLockFile(folder.parent_path())) return;
    for (const fs::path& laid : FoldersIn(folder)) LaidFolder(laid).noteForeign();
}

// Looks after a folder that nobody works with any more. False: it must stay for now.
bool mayGo(const fs::path& folder, const Cleaning& cleaning, std::vector<fs::path>& rescued) {
    constexpr FileTime day = 24 * 3600 * 1'000'000'000LL;
    constexpr FileTime month = 30 * day;  // many archives are opened once a week
    if (IsWorkFolderFor("unfinished", folder) && !RemoveUnfinished(folder, cleaning.stop)) return false;
    noteForeignFiles(folder);
    std::vector<fs::path> files = WorkIn(folder);
    const bool isWaiting = std::erase_if(files, [&](const fs::path& one) { return cleaning.waiting.contains(one); });
    if (!rescueWork(files, cleaning, rescued)) return false;
    if (!HoldsLaidFolders(folder)) return true;
    bool isAll = true;
    if (!rescueWork(SavedAbove(folder, isAll), cleaning, rescued) || isWaiting) return false;
    const bool isEmpty = FoldersIn(folder, isAll).empty();
    if (isEmpty || !isAll) return isAll;
    const std::optional<FileTime> closed = ClosedAt(folder);
    if (closed && files.empty()) {
        const bool isAwaited = std::ranges::any_of(FoldersIn(folder), AwaitsArchive);
        const bool isDue = Now() - *closed > (isAwaited ? month : cleaning.clipboard ? day : 7 * day);
        return isDue && !isPasteable(folder, cleaning) && ProgramsUsing(folder).empty();
    }
    MarkClosed(folder);
    return false;
}

// What is left of a folder whose records have gone would pass for work, so laid ones go as a whole.
bool removeFolder(const fs::path& folder, const Cleaning& cleaning) {
    std::error_code ignored;
    if (HoldsLaidFolders(folder)) {
        for (const fs::path& laid : FoldersIn(folder)) LaidFolder(laid).removePreviews();
    }
    const bool mayStop = cleaning.stop && !HoldsLaidFolders(folder);
    return mayStop ? RemoveFolderTree(folder, ignored, *cleaning.stop) : RemoveFolderTree(folder, ignored);
}

std::vector<fs::path> laidFoldersOf(Runs runs) {
    std::vector<fs::path> all;
    for (const fs::path& run : RunsIn(WorkPlace())) {
        Descriptor lock;
        if (!IsRunOver(run, lock) && (runs == Runs::Dead || !IsOwnRun(run))) continue;
        for (const fs::path& folder : FoldersIn(run)) {
            if (!HoldsLaidFolders(folder)) continue;
            // What this program has taken over from an earlier run ends with it, too.
            if (runs == Runs::Dead ? IsAdopted(folder) : IsAdoptedByOthers(folder)) continue;
            std::ranges::copy(FoldersIn(folder), std::back_inserter(all));
        }
    }
    return all;
}

uint64_t sizeOfFiles(const fs::path& folder) {
    uint64_t size = 0;
    std::error_code reason, ignored;
    for (fs::recursive_directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        if (at->symlink_status(ignored).type() == fs::file_type::regular) size += at->file_size(ignored);
    }
    return size;
}

}  // namespace

std::vector<fs::path> CleanTempWorkFolders(const Cleaning& cleaning) {
    std::vector<fs::path> rescued;
    for (const fs::path& place : std::set{WorkPlace(), WorkPlaceFor("sfx")}) {
        if (!IsThere(place)) continue;
        // One at a time. Who only tidies up does not wait for somebody who rescues large files.
        const Descriptor turn(open((place / cleaningName).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        const bool waits = cleaning.unsaved == Unsaved::IsRescued;
        if (turn && flock(turn.get(), waits ? LOCK_EX : LOCK_EX | LOCK_NB) != 0) continue;
        bool isAll = true;
        rescueWork(SavedAbove(place, isAll), cleaning, rescued);
        for (const fs::path& run : RunsIn(place)) {
            Descriptor lock;
            const bool isDead = IsRunOver(run, lock);
            isAll = true;
            bool isNeeded = !isDead || !rescueWork(SavedAbove(run, isAll), cleaning, rescued);
            for (const fs::path& folder : FoldersIn(run, isAll)) {
                if (!isDead && (cleaning.onlyEnded || !ClosedAt(folder))) continue;
                if (IsAdopted(folder) || !mayGo(folder, cleaning, rescued) || !removeFolder(folder, cleaning))
                    isNeeded = true;
            }
            std::error_code ignored;
            if (!isNeeded && isAll) RemoveFolderTree(run, ignored);
        }
    }
    return rescued;
}

void RemoveOwnWorkFolders() {
    EndOwnRuns([](const fs::path& run) {
        std::error_code ignored;
        for (const fs::path& folder : FoldersIn(run)) {
            const bool isForNextStart = IsWorkFolderFor("unfinished", folder) && UnfinishedNote::isAnyLeft();
            if (isForNextStart || ClosedAt(folder)) continue;
            if (HoldsLaidFolders(folder))
                CloseOpenedFolder(folder);
            else if (WorkIn(folder).empty())
                RemoveFolderTree(folder, ignored);
        }
    });
}

void MakeCopiesSecret(const fs::path& archive) {
    std::vector<std::pair<fs::path, fs::path>> opened;  // folders, and their archives
    for (const fs::path& run : RunsIn(WorkPlace())) {
        for (const fs::path& folder : FoldersIn(run)) opened.emplace_back(folder, ArchivePathOf(folder));
    }
    std::vector<fs::path> secret = {archive};
    for (size_t next = 0; next < secret.size(); ++next) {
        const fs::path from = secret[next];
        std::erase_if(opened, [&](const auto& one) {
            const auto& [folder, source] = one;
            // The name first: another archive may lie on a disk that does not answer.
            const bool isSame = source.filename() == from.filename() && IsSameFile(source, from);
            if (!isSame && !source.native().starts_with(from.native() + "/")) return false;
            for (const fs::path& laid : FoldersIn(folder)) {
                LaidFolder(laid).makeSecret();
                secret.push_back(laid);
            }
            return true;  // an archive may have been saved beside its own opened entries
        });
    }
}

std::vector<fs::path> SecretFolders(Runs runs) {
    std::vector<fs::path> secret = laidFoldersOf(runs);
    std::erase_if(secret, [](const fs::path& one) { return !LaidFolder(one).isSecret(); });
    return secret;
}

std::vector<fs::path> CrowdingFolders(Runs runs, uint64_t more) {
    constexpr uint64_t part = 8;      // of a disk that must be free, and of what is free for these copies
    constexpr uint64_t crumb = 1000;  // the part of what is free below which a folder's end would make no room
    constexpr FileTime longestStart = 60 * 1'000'000'000LL;
    std::error_code trouble;
    const std::vector<fs::path> folders = laidFoldersOf(runs);
    const fs::space_info disk = folders.empty() ? fs::space_info{} : fs::space(folders.back(), trouble);
    if (trouble || disk.available >= disk.capacity / part + more) return {};
    std::vector<fs::path> large;  // to look for the users of each takes a while, also where its files have gone already
    for (const fs::path& folder : folders) {
        const uint64_t size = sizeOfFiles(folder);
        more += size;
        if (size > disk.available / crumb) large.push_back(folder);
    }
    if (more <= disk.available / part) return {};
    std::erase_if(large, [](const fs::path& one) {
        const FileTime lent = LaidFolder(one).lentAt();
        return lent == NoTime || Now() - lent < longestStart || AwaitsArchive(one);
    });
    return large;
}
