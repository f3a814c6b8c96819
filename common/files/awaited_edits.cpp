#include "common/files/awaited_edits.h"

#include <algorithm>
#include <set>

#include "common/base/descriptor.h"
#include "common/files/copy_origin.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/opened_folders.h"
#include "common/files/run_folders.h"
#include "common/files/told_entries.h"
#include "common/files/work_folders.h"

namespace fs = std::filesystem;

namespace {

// The folders whose archives are open in other windows, also in one that has taken them over.
std::vector<fs::path> openedElsewhere() {
    std::vector<fs::path> opened;
    for (const fs::path& run : RunsIn(WorkPlace())) {
        Descriptor lock;
        const bool isOthers = !IsOwnRun(run) && !IsRunOver(run, lock);
        for (const fs::path& folder : FoldersIn(run)) {
            const bool isOpen = (isOthers && !ClosedAt(folder)) || IsAdoptedByOthers(folder);
            if (isOpen && HoldsLaidFolders(folder)) opened.push_back(folder);
        }
    }
    return opened;
}

// One that was opened from inside another lies among the copies of that one's entries. So does one that was saved
// beside its own.
fs::path outermostArchive(const fs::path& opened) {
    fs::path archive = ArchivePathOf(opened);
    std::set<fs::path> passed;
    while (LiesInWorkFolder("opened", archive) && passed.insert(archive).second)
        archive = ArchivePathOf(LaidFolder::around(archive).path.parent_path());
    return archive;
}

bool isAmong(const fs::path& archive, const std::vector<std::string>& items) {
    return std::ranges::any_of(items, [&](const std::string& given) {
        const fs::path item = FullPath(given);
        // The name first: another archive may lie on a disk that does not answer.
        return archive.native().starts_with((item / "").native()) ||
               (archive.filename() == item.filename() && IsSameFile(archive, item));
    });
}

}  // namespace

std::vector<fs::path> ArchivesAwaitingEdits(const std::vector<std::string>& items) {
    std::set<fs::path> awaiting;
    for (const fs::path& opened : openedElsewhere()) {
        const fs::path archive = outermostArchive(opened);
        const auto isEdited = [](const fs::path& laid) { return LaidFolder(laid).isEdited(); };
        if (!archive.empty() && isAmong(archive, items) && std::ranges::any_of(FoldersIn(opened), isEdited))
            awaiting.insert(archive);
    }
    return {awaiting.begin(), awaiting.end()};
}
