/*
 * Turns the entries of a preset job into the list of what goes into its archive. A worker expands
 * them into items taken whole and folders of which only the name is stored; CollectFiles resolves
 * the former, and the remaining folder names are put in front. Problems with an entry are gathered
 * beside the result and head its list of failures. Until the last step all names are full paths,
 * since removing duplicates and sorting compare them; only then is the base folder cut off.
 */
#include "app/presets/preset_sources.h"

#include <algorithm>
#include <set>

#include "app/archiver/file_filter.h"
#include "app/operations/store_files.h"
#include "app/presets/older_archives.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// Sockets and pipes hold nothing that a backup could keep.
bool holdsNoData(const std::string& path) {
    std::error_code ignored;
    return fs::is_socket(path, ignored) || fs::is_fifo(path, ignored);
}

// Turns the entries into full paths. Folders that go in whole are left to CArc::CollectFiles.
struct Expansion {
    const PresetJobOptions& job;
    const std::string base;  // ends in "/"
    const FileFilter filter;
    const std::atomic<bool>& cancel;
    std::vector<std::string> wholeItems = {};
    std::set<std::string> bareFolders = {};  // only their names go in
    std::set<std::string> followed = {};     // links that the job names, perhaps beside the folder in which they lie
    std::vector<ArcFailure> left = {};

    void addEntry(const std::string& entry) {
        const fs::path path = job.itemPath(entry);
        std::error_code ignored;
        // The added "/" lets the base folder itself pass and keeps "/home/uwe" from counting as
        // below "/home/u/".
        if (!(path / "").string().starts_with(base)) {
            left.push_back({path, "基準フォルダの外にあります。"});
        } else if (!IsThere(path) && IsPatternEntry(path)) {
            // Only when nothing has that literal name is it a pattern, so a file really called
            // "a*.txt" goes in as itself.
            AddMatchingFiles(path.parent_path(), path.filename());
        } else if (!IsThere(path) || (entry.ends_with('/') && !fs::exists(path, ignored))) {  // or a link leads nowhere
            left.push_back({path, SystemErrorText(std::make_error_code(std::errc::no_such_file_or_directory))});
        } else if (!fs::is_directory(path, ignored)) {
            wholeItems.push_back(path);
        } else if (addFolder(path)) {
            // Where links are kept the archive would get this one itself, and then nothing of what it leads to.
            const bool keepsLinks = job.format == PresetJobOptions::Zip && GetProfileInt({"Zip32", "Symlnk"});
            if (keepsLinks && fs::is_symlink(path, ignored)) {
                bareFolders.erase(path);
                followed.insert(path);
            }
            // With recursion the direct contents go in whole. Without it only the files do, and
            // subfolders leave just their names.
            AddMatchingFiles(path, "*");
        }
    }

    // False: the settings leave it out.
    bool addFolder(const fs::path& folder) {
        // The base folder gets no name of its own in the archive, since nothing would be left of
        // it after the cut.
        if ((folder / "").string() == base) return true;
        if (filter.leavesOut(folder.string(), true)) return false;
        bareFolders.insert(folder);
        return true;
    }

    // A subfolder is entered only when its own name matches the pattern.
    void AddMatchingFiles(const fs::path& folder, const std::string& pattern) {
        // Only patterns for everything take subfolders whole. With "b*" a folder "backup" is
        // entered, and below it again only names that match "b*" are taken.
        const bool takesTrees = job.recurses && (pattern == "*" || pattern == "*.*");
        std::error_code reason, ignored;
        for (fs::directory_iterator at(folder, reason), end; !reason && at != end && !cancel; at.increment(reason)) {
            if (IsPartFile(at->path().native()) || !WildcardMatch(at->path().filename().string(), pattern)) continue;
            // is_directory follows links, so a link to a folder counts as a folder here. Unless
            // trees are taken whole it leaves only its name and is not entered, which also avoids
            // running in circles.
            if (takesTrees || !at->is_directory(ignored))
                wholeItems.push_back(at->path());
            else if (addFolder(at->path()) && job.recurses && !at->is_symlink(ignored))
                AddMatchingFiles(at->path(), pattern);
        }
        // A folder that cannot be opened or read to its end is reported, and what was found before
        // stays.
        if (reason) left.push_back({folder, SystemErrorText(reason)});
    }
};

void sortByName(std::vector<ArcName>& names) {
    std::vector<std::pair<std::string, std::string>> keyed;
    for (ArcName& name : names) keyed.emplace_back(LogicalSortKey(name.path), name.path);
    // The pairs are ordered by key and then by path, so names with equal keys still come in a
    // fixed order.
    std::ranges::sort(keyed);
    for (size_t index = 0; index < names.size(); ++index) names[index].path = std::move(keyed[index].second);
}

}  // namespace

ArcSources CollectPresetFiles(const PresetJobOptions& job, const ArcFile& archive, ArcOperation& operation,
                              std::vector<std::string>& notes) {
    const std::string base = job.baseFolder.empty() ? "/" : (FullPath(job.baseFolder) / "").string();
    Expansion found{job, base, FileFilter(operation.choices.filter), operation.cancel};
    RunOnWorker(
        [&] {
            for (const std::string& entry : job.files) found.addEntry(entry);
            std::ranges::copy(TextsOfLeftJournals(found.wholeItems), std::back_inserter(notes));
        },
        &operation.cancel);
    // Both choices must be set before CollectFiles gets the operation. The steps below need full
    // paths in the names.
    operation.choices.wholePaths = true;
    operation.choices.followed = found.followed;
    ArcSources sources;
    if (!found.wholeItems.empty()) sources = GetArc().CollectFiles(found.wholeItems, archive, operation);
    LeaveOutOlderArchives(job, sources);
    // This comes before the failures of the expansion are added, so an entry reported there is not
    // filtered out.
    std::erase_if(sources.left, [](const ArcFailure& failure) { return holdsNoData(failure.path); });
    sources.left.insert(sources.left.begin(), found.left.begin(), found.left.end());

    const Setting listsFolders =
        job.format == PresetJobOptions::Zip ? Setting("Zip32", "DirHeader") : Setting("Option", "DirHeader");
    if (!job.storesFolders || !GetProfileInt(listsFolders)) found.bareFolders.clear();
    // A folder that CollectFiles has listed already would otherwise appear twice.
    for (const ArcName& name : sources.names) found.bareFolders.erase(name.path);
    std::vector<ArcName> folders;
    for (const std::string& folder : found.bareFolders) folders.push_back({folder});
    // The set is sorted, so a folder stands before its subfolders, and all of them before the
    // collected names, unless the sort below rearranges them.
    sources.names.insert(sources.names.begin(), folders.begin(), folders.end());
    if (GetProfileInt({"Option", "CompSort"})) RunOnWorker([&] { sortByName(sources.names); });
    if (base == "/") return sources;  // whole paths
    // The base ends in "/", so parent_path() only takes off that slash.
    sources.baseFolder = fs::path(base).parent_path();
    // addEntry let nothing outside the base through, so the cut removes just that: "/home/u/" has
    // 8 characters, and "/home/u/docs/a.txt" becomes "docs/a.txt".
    for (ArcName& name : sources.names) name.path.erase(0, base.size());
    return sources;
}
