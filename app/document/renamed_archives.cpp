#include "app/document/renamed_archives.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <regex>
#include <thread>

#include "app/archiver/may_change.h"
#include "app/core/volumes.h"
#include "common/base/places.h"
#include "common/files/own_disk.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t mostFiles = 10'000;  // to look at; a slow network takes its time for each

// How many words there tell that somebody has put the file aside. Programs that synchronise folders tell so what two
// computers have changed.
ptrdiff_t wordsOfBackups(const std::string& folded) {
    static const std::regex words("(^|[^a-z])(bak|backups?|old|orig)(?![a-z])|conflict|競合|バックアップ");
    return std::distance(std::sregex_iterator(folded.begin(), folded.end(), words), {});
}

// Backups get another ending, as "a.zip~", or one more word, as in "a.bak.zip" or "backups/a.zip", and files for a
// moment are hidden. A new archive is to have the old name soon. But "backup 1.zip" and "backup 2.zip" are names like
// others.
bool isSetAside(const fs::path& name, const fs::path& before) {
    const std::string folded = FoldCase(name.native());
    return folded.starts_with('.') || wordsOfBackups(folded) > wordsOfBackups(FoldCase(before.native()));
}

// Empty: it is not there, or it has several names, of which each may be the one that the user means. `files` counts
// what was looked at.
std::string placeIn(const fs::path& folder, const ArcFile& lost, size_t& files) {
    const fs::path before = lost.path;
    std::string place;
    std::error_code reason;
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        if (++files > mostFiles) return {};
        struct stat status {};
        const bool isIt = EqualNoCase(at->path().extension().native(), before.extension().native()) &&
                          lstat(at->path().c_str(), &status) == 0 && S_ISREG(status.st_mode) &&
                          StampOf(status) == lost.stamp && !isSetAside(at->path().filename(), before.filename());
        if (!isIt) continue;
        if (status.st_nlink != 1 || !place.empty()) return {};
        place = at->path();
    }
    return reason ? std::string() : place;
}

// Where people move an archive to by hand: the folders beside it, the one above, those beside its own, which may have
// got another name itself, and the desktop. Only on disks of this machine, which answer at once, and not above the
// home or the place where the disk is mounted.
std::vector<fs::path> foldersNearby(const fs::path& folder, size_t& files) {
    const std::vector<std::string> mounts = PlacesOfDisks("/proc/self/mounts");
    const auto isMount = [&](const fs::path& path) { return std::ranges::find(mounts, path.native()) != mounts.end(); };
    const auto isOnOwnDisk = [](const fs::path& path) {
        struct statfs disk {};
        return statfs(path.c_str(), &disk) == 0 && IsOwnDisk(disk.f_type);
    };
    std::vector<fs::path> nearby;
    const auto addThoseIn = [&](const fs::path& outer) {
        std::error_code reason;
        for (fs::directory_iterator at(outer, reason), end; !reason && at != end; at.increment(reason)) {
            if (++files > mostFiles) return;
            std::error_code unknown;
            const bool isFolder = !at->is_symlink(unknown) && at->is_directory(unknown);
            if (isFolder && at->path() != folder && !isMount(at->path()) &&
                !isSetAside(at->path().filename(), folder.filename()))
                nearby.push_back(at->path());
        }
    };
    if (isOnOwnDisk(folder)) addThoseIn(folder);
    const fs::path above = folder.parent_path();
    if (folder != UserFolder(UserPlace::Home) && !isMount(folder) && above.has_relative_path() && isOnOwnDisk(above)) {
        nearby.push_back(above);
        addThoseIn(above);
    }
    if (const fs::path desktop = UserFolder(UserPlace::Desktop); isOnOwnDisk(desktop)) nearby.push_back(desktop);
    return nearby;
}

std::string placeOf(const ArcFile& lost) {
    const fs::path folder = fs::path(lost.path).parent_path();
    size_t files = 0;
    std::string place = placeIn(folder, lost, files);
    if (!place.empty()) return place;
    for (const fs::path& other : foldersNearby(folder, files)) {
        place = placeIn(other, lost, files);
        if (!place.empty()) break;
    }
    return place;
}

std::map<std::string, std::string> look(const std::vector<ArcFile>& open) {
    std::map<std::string, std::string> renamed;
    for (const ArcFile& file : open) {
        std::error_code ignored;
        if (fs::symlink_status(file.path, ignored).type() != fs::file_type::not_found) continue;
        ArcFile now = file;
        now.path = placeOf(file);
        const bool isTaken = std::ranges::find(open, now.path, &ArcFile::path) != open.end();
        if (now.path.empty() || isTaken || IsSplitArchive(file) || IsSplitArchive(now)) continue;
        renamed.emplace(file.path, now.path);
    }
    return renamed;
}

}  // namespace

std::map<std::string, std::string> FindRenamed(const std::vector<ArcFile>& open) {
    // Who saves by renaming puts the old file aside just before the new one gets its name.
    constexpr std::chrono::milliseconds pause(300);
    std::map<std::string, std::string> renamed = look(open);
    if (renamed.empty()) return renamed;
    std::this_thread::sleep_for(pause);
    return look(open) == renamed ? renamed : std::map<std::string, std::string>();
}
