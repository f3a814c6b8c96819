/*
 * Makes numbered folders below the folder of the running program, named by purpose and number, and
 * later tells from such a name what a folder may hold. WorkIn and SavedAbove build on that to list
 * what a user would miss.
 */
#include "common/files/work_folders.h"

#include <sys/stat.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <iterator>

#include "common/files/laid_folder.h"
#include "common/files/left_beside.h"
#include "common/files/run_folders.h"
#include "common/files/told_entries.h"

namespace fs = std::filesystem;

fs::path CreateTempWorkFolder(std::string_view purpose, std::error_code& reason) {
    // Atomic, so that two threads get different numbers; one counter serves all purposes.
    static std::atomic<unsigned> next = 1;
    reason.clear();
    const fs::path run = OwnRunFolder(WorkPlaceFor(purpose), reason);
    if (reason) return {};
    const fs::path folder = run / (std::string(purpose) + "-" + std::to_string(next++));
    // mkdir fails where the name exists, so a folder that somebody else made is not taken over.
    if (mkdir(folder.c_str(), 0700) != 0) reason = {errno, std::generic_category()};
    return reason ? fs::path() : folder;
}

fs::path GetUniqueTempPath(std::string_view purpose, const std::string& name, std::error_code& reason) {
    const fs::path folder = CreateTempWorkFolder(purpose, reason);
    return reason ? fs::path() : folder / name;
}

// Compares paths without following links. For run-a/opened-3/item/x below the work place, the
// second part, opened-3, decides.
bool LiesInWorkFolder(std::string_view purpose, const fs::path& file) {
    const fs::path inside = file.lexically_relative(WorkPlaceFor(purpose));
    if (inside.empty() || *inside.begin() == "..") return false;
    const auto folder = std::next(inside.begin());  // below the folder of the run
    return folder != inside.end() && IsWorkFolderFor(purpose, *folder);
}

bool IsWorkFolderFor(std::string_view purpose, const fs::path& folder) {
    // The hyphen belongs to the test: without it a purpose would also match a longer one that
    // begins alike.
    return folder.filename().native().starts_with(std::string(purpose) + "-");
}

bool HoldsLaidFolders(const fs::path& folder) {
    return IsWorkFolderFor("opened", folder) || IsWorkFolderFor("copy", folder);
}

std::vector<fs::path> WorkIn(const fs::path& folder) {
    const bool holdsArchive = IsWorkFolderFor("new", folder);
    if (!holdsArchive && !HoldsLaidFolders(folder)) return {};
    std::vector<fs::path> work;
    bool isAll = true;
    if (holdsArchive) work = FilesIn(folder, isAll);  // each lies alone in a folder of its own
    for (const fs::path& laid : FoldersIn(folder, isAll))
        std::ranges::move(LaidFolder(laid).work(), std::back_inserter(work));
    // An empty list would mean that the folder may go. After an incomplete look the folder itself
    // is named instead.
    if (work.empty() && !isAll) work.push_back(folder);  // all of it may be
    return work;
}

// The program itself keeps only records of laid folders there, and empty files.
std::vector<fs::path> SavedAbove(const fs::path& folder, bool& isAll) {
    std::vector<fs::path> files = FilesIn(folder, isAll);
    std::erase_if(files, [](const fs::path& file) {
        return LaidFolder::isRecord(file) || IsLeftByEditors(file.filename().native());
    });
    return files;
}
