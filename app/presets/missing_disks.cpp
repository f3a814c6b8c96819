#include "app/presets/missing_disks.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <map>
#include <set>

#include "app/archiver/entries.h"
#include "app/core/volumes.h"
#include "app/presets/older_archives.h"
#include "common/files/folders.h"
#include "common/files/times.h"
#include "common/look/worker.h"

namespace fs = std::filesystem;

namespace {

constexpr FileTime anyTime = NoTime + 1;  // older than all that archives tell

std::set<std::string> emptyFoldersOf(const PresetJobOptions& job) {
    std::set<std::string> folders;
    for (const std::string& entry : job.files) {
        fs::path path = job.itemPath(entry);
        if (!IsThere(path) && IsPatternEntry(path)) path = path.parent_path();
        std::error_code ignored;
        if (fs::is_directory(path, ignored) && fs::is_empty(path, ignored)) folders.insert(path);
    }
    return folders;
}

// Since when the folder has been as it was made. NoTime: it has had contents, or the disk does not tell.
FileTime unusedSince(const std::string& folder) {
    struct statx bare {};
    if (statx(AT_FDCWD, folder.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &bare) != 0) return NoTime;
    return FromStatxTime(bare.stx_mtime) == BirthTimeOf(bare) ? FromStatxTime(bare.stx_ctime) : NoTime;
}

// When something was last deleted or changed on the way to where a link leads, which is nowhere now. A file that was
// deleted there cannot be newer, as one on a missing disk can. `anyTime`: nothing was deleted there.
FileTime unchangedSince(const std::string& link, const char* table) {
    std::error_code unseen, ignored;
    FileTime changed = NoTime;
    const auto noteChange = [&](const fs::path& path) {
        struct stat status {};
        if (lstat(path.c_str(), &status) == 0) changed = std::max(changed, WriteTimeOf(status));
    };
    fs::path target = link, there = link;
    while (!fs::exists(there, unseen)) {
        if (unseen) return anyTime;  // the connection has broken off, or a folder was locked
        if (fs::is_symlink(fs::symlink_status(there, ignored))) {
            noteChange(there);
            there = target = there.parent_path() / fs::read_symlink(there, ignored);
        } else {
            there = there.parent_path();
        }
    }
    // GNOME's file manager shows a share only there, and only while it is open.
    const auto isInShare = [](const fs::path& path) { return path.native().find("/gvfs/") != std::string::npos; };
    if ((isInShare(target) && !isInShare(there)) || LacksItsDisk(target, table)) return anyTime;
    if (fs::is_empty(there, ignored) && unusedSince(there) != NoTime) return anyTime;
    noteChange(fs::canonical(there, ignored));
    return changed;
}

bool hasNewer(const ArcEntryMap& entries, uint32_t folder, FileTime time) {
    return std::ranges::any_of(entries.children(folder), [&](uint32_t entry) {
        return entries[entry].writeTime > time || (entries.isFolder(entry) && hasNewer(entries, entry, time));
    });
}

// And no link.
bool hasNewerFile(const ArcEntryMap& entries, const std::string& name, FileTime time) {
    const uint32_t entry = entries.find(name);
    return entry != ArcEntryMap::None && !entries.isFolder(entry) && !S_ISLNK(entries[entry].mode) &&
           entries[entry].writeTime > time;
}

// The last archive, and behind it those of other days when the job's archives have the date in their names.
std::vector<std::string> archivesOf(const PresetJobOptions& job, const std::string& lastArchive) {
    std::vector<std::string> archives;
    std::error_code reason;
    const fs::path folder = fs::path(lastArchive).parent_path();
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        const std::string path = at->path();
        if (path != lastArchive && IsNameOfSomeDay(job.archivePath(), path)) archives.push_back(path);
    }
    std::ranges::sort(archives, std::greater());  // mostly the newest first, which is the likeliest to have the files
    archives.insert(archives.begin(), lastArchive);
    return archives;
}

}  // namespace

std::vector<std::string> ItemsWithoutTheirDisk(const PresetJobOptions& job, const std::vector<std::string>& hollowLinks,
                                               const std::string& lastArchive, const char* table) {
    std::set<std::string> missing;
    std::map<std::string, FileTime> suspects;  // missing when an archive has something from there that is newer
    RunOnWorker([&] {
        for (const std::string& folder : emptyFoldersOf(job)) {
            const FileTime since = unusedSince(folder);
            if (LacksItsDisk(folder, table))
                missing.insert(folder);
            else if (since != NoTime)
                suspects.emplace(folder, since);
        }
        for (const std::string& place : PlacesOfDisks(table)) {
            if (job.packs(place) && LacksItsDisk(place, table)) suspects.emplace(place, NoTime);
        }
        for (const std::string& link : hollowLinks) {
            std::error_code unknown;
            if (!fs::exists(link, unknown))
                suspects.emplace(link, unchangedSince(link, table));
            else if (LacksItsDisk(link, table))
                suspects.emplace(link, NoTime);
        }
    });
    if (suspects.empty()) return {missing.begin(), missing.end()};
    const std::vector<std::string> archives = RunOnWorker([&] { return archivesOf(job, lastArchive); });
    // There may be hundreds, and a folder that was always empty is in none. Ever larger steps back, the last one to the
    // oldest, soon reach one from before the disk was missing.
    const size_t oldest = archives.size() - 1;
    for (size_t at = 0; !suspects.empty(); at = std::min(2 * at + 1, oldest)) {
        const std::shared_ptr<ArcEntryMap> entries = ReadOlderArchive(archives[at]);
        const auto isMissing = [&](const auto& suspect) {
            const auto& [folder, since] = suspect;
            const bool isBase = folder == job.itemPath("");  // all entries are from there, and it has none itself
            const std::string name = job.nameInArchive(folder);
            if (hasNewerFile(*entries, name, since)) return true;
            const uint32_t stored = isBase ? ArcEntryMap::None : entries->findFolder(name);
            return (isBase || stored != ArcEntryMap::None) && hasNewer(*entries, stored, since);
        };
        for (const auto& suspect : suspects) {
            if (entries && isMissing(suspect)) missing.insert(suspect.first);
        }
        // Below the named folders a disk may come and go from day to day: there only the last archive counts.
        std::erase_if(suspects, [&](const auto& suspect) {
            return (suspect.second == NoTime && entries) || missing.contains(suspect.first);
        });
        if (at == oldest) break;
    }
    return {missing.begin(), missing.end()};
}
