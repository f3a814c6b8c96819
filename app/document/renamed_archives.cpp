#include "app/document/renamed_archives.h"

#include <sys/stat.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <iterator>
#include <regex>
#include <thread>

#include "app/archiver/may_change.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

// How many words there tell that somebody has put the file aside. Programs that synchronise folders tell so what two
// computers have changed.
ptrdiff_t wordsOfBackups(const std::string& folded) {
    static const std::regex words("(^|[^a-z])(bak|backup|old|orig)(?![a-z])|conflict|競合|バックアップ");
    return std::distance(std::sregex_iterator(folded.begin(), folded.end(), words), {});
}

// Backups get another ending, as "a.zip~", or one more word, as in "a.bak.zip", and files for a moment are hidden. A
// new archive is to have the old name soon. But "backup 1.zip" and "backup 2.zip" are names like others.
bool isSetAside(const fs::path& name, const fs::path& before) {
    const std::string folded = FoldCase(name.native());
    return folded.starts_with('.') || wordsOfBackups(folded) > wordsOfBackups(FoldCase(before.native()));
}

// Empty: it is not there, or it has several names, of which each may be the one that the user means.
std::string placeInFolder(const ArcFile& lost) {
    constexpr size_t mostFiles = 10'000;  // a slow network takes its time for each
    const fs::path before = lost.path;
    std::string place;
    size_t files = 0;
    std::error_code reason;
    for (fs::directory_iterator at(before.parent_path(), reason), end; !reason && at != end; at.increment(reason)) {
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

std::map<std::string, std::string> look(const std::vector<ArcFile>& open) {
    std::map<std::string, std::string> renamed;
    for (const ArcFile& file : open) {
        std::error_code ignored;
        if (fs::symlink_status(file.path, ignored).type() != fs::file_type::not_found) continue;
        ArcFile now = file;
        now.path = placeInFolder(file);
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
