#include "app/document/renamed_archives.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <regex>
#include <set>
#include <thread>

#include "app/archiver/may_change.h"
#include "app/core/volumes.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/own_disk.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

// How many words there tell that somebody has put the file aside. Programs that synchronise folders tell so what two
// computers have changed, and a NAS moves what is deleted on it to "#recycle", "@Recycle" or "trashbox".
ptrdiff_t wordsOfBackups(const std::string& folded) {
    static const std::regex words(
        "(^|[^a-z])(bak|old|orig)(?![a-z])|backup|conflict|recycle|trash|競合|バックアップ|ごみ箱|ゴミ箱");
    return std::distance(std::sregex_iterator(folded.begin(), folded.end(), words), {});
}

// Backups get another ending, as "a.zip~", or one more word, as in "a.bak.zip" or "backups/a.zip", and files for a
// moment are hidden. A new archive is to have the old name soon. But "backup 1.zip" and "backup 2.zip" are names like
// others.
bool isSetAside(const fs::path& name, const fs::path& before) {
    const std::string folded = FoldCase(name.native());
    return folded.starts_with('.') || folded.ends_with('~') ||
           wordsOfBackups(folded) > wordsOfBackups(FoldCase(before.native()));
}

class LostArchive {
public:
    explicit LostArchive(const ArcFile& file) : m_file(file) {}

    // Empty: it is not there, or it has several names, of which each may be the one that the user means.
    std::string place() {
        const fs::path before = m_file.path, folder = FolderThatIsThere(before.parent_path()),
                       missing = before.lexically_relative(folder);
        const bool lacksFolder = missing.has_parent_path();
        if (lacksFolder && holdsPlaces(folder)) return {};
        std::string place = placeIn(folder, missing);
        if (!place.empty()) return place;
        std::vector<fs::path> nearby = foldersNearby(folder);
        if (lacksFolder) nearby.push_back(folder);
        // Most keep their names. Looking at whole folders would end at the first one with thousands of archives, and
        // take long on a network.
        const std::set<fs::path> names = {missing, before.filename()};
        for (const fs::path& other : nearby) {
            for (const fs::path& name : names) {
                if (hasGoneTo(other / name)) return other / name;
            }
        }
        if (!IsOnOwnDisk(folder)) return {};
        for (const fs::path& other : nearby) {
            place = placeIn(other, before.filename());
            if (!place.empty()) break;
        }
        return place;
    }

private:
    // `missing` is where it would be in the folder. What has a new name is the archive itself or, when its folder is
    // missing, too, one of the folders above it.
    std::string placeIn(const fs::path& folder, const fs::path& missing) {
        const fs::path name = *missing.begin();
        const bool isFolder = missing != name;
        std::string place;
        std::error_code reason;
        for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
            if (isFolder ? !isFolderOfThisDisk(*at) : !isFile(*at)) continue;
            const fs::path now = isFolder ? at->path() / missing.lexically_relative(name) : at->path();
            if (!EqualNoCase(now.extension().native(), missing.extension().native())) continue;
            if (++m_looks > mostLooks) return {};
            if (!hasGoneTo(now) || isSetAside(at->path().filename(), name)) continue;
            if (!place.empty()) return {};
            place = now;
        }
        return reason ? std::string() : place;
    }

    bool hasGoneTo(const fs::path& now) const {
        struct stat status {};
        return lstat(now.c_str(), &status) == 0 && S_ISREG(status.st_mode) && status.st_nlink == 1 &&
               StampOf(status) == m_file.stamp;
    }

    // Where people move an archive or its folder to by hand: the folders beside it, the one above, those beside its
    // own, and the desktop. Only on disks of this machine, which answer at once, and on the archive's own disk or
    // share, unless that lies outside the kernel, as a phone does. Not above the home or where a disk is mounted.
    std::vector<fs::path> foldersNearby(const fs::path& folder) {
        const auto answers = [&](const fs::path& path) {
            return IsOnOwnDisk(path) || (fileStamp(path).device == m_file.stamp.device && !IsOutsideKernel(path));
        };
        std::vector<fs::path> nearby;
        const auto addThoseIn = [&](const fs::path& outer) {
            std::error_code reason;
            for (fs::directory_iterator at(outer, reason), end; !reason && at != end; at.increment(reason)) {
                if (!isFolderOfThisDisk(*at) || at->path() == folder) continue;
                if (nearby.size() == mostLooks) return;
                if (!isSetAside(at->path().filename(), folder.filename())) nearby.push_back(at->path());
            }
        };
        if (answers(folder)) addThoseIn(folder);
        const fs::path above = folder.parent_path();
        const bool isOutermost = folder == UserFolder(UserPlace::Home) || isMountPoint(folder);
        if (!isOutermost && above.has_relative_path() && answers(above)) {
            nearby.push_back(above);
            addThoseIn(above);
        }
        if (const fs::path desktop = UserFolder(UserPlace::Desktop); answers(desktop)) nearby.push_back(desktop);
        return nearby;
    }

    // Neither a link, which would show its archives a second time, nor the place of another disk, which may not answer.
    bool isFolderOfThisDisk(const fs::directory_entry& entry) const {
        std::error_code unknown;
        return !entry.is_symlink(unknown) && entry.is_directory(unknown) && !isMountPoint(entry.path());
    }

    // The folder tells what it is. Asking for more would wait for a dead network place that is mounted there.
    static bool isFile(const fs::directory_entry& entry) {
        std::error_code unknown;
        return !entry.is_symlink(unknown) && entry.is_regular_file(unknown);
    }

    bool isMountPoint(const fs::path& folder) const {
        std::error_code ignored;
        const fs::path real = fs::canonical(folder.parent_path(), ignored) / folder.filename();
        return std::ranges::find(m_mounted, real.native()) != m_mounted.end();
    }

    // Whether what is missing there was a disk or a network place. The others there may not answer.
    bool holdsPlaces(const fs::path& folder) const {
        return folder.filename() == "gvfs" || fileStamp(folder).device != m_file.stamp.device;
    }

    static constexpr size_t mostLooks = 10'000;  // at files; a slow network takes its time for each

    const ArcFile& m_file;
    const std::vector<std::string> m_mounted = PlacesOfDisks("/proc/self/mounts");
    size_t m_looks = 0;
};

std::map<std::string, std::string> look(const std::vector<ArcFile>& open) {
    std::map<std::string, std::string> renamed;
    for (const ArcFile& file : open) {
        std::error_code ignored;
        if (fs::symlink_status(file.path, ignored).type() != fs::file_type::not_found) continue;
        ArcFile now = file;
        now.path = LostArchive(file).place();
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
