#include "common/files/awaited_edits.h"

#include <algorithm>
#include <iterator>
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

bool isAmong(const fs::path& archive, const std::vector<fs::path>& items) {
    return std::ranges::any_of(items, [&](const fs::path& item) {
        // The name first: another archive may lie on a disk that does not answer.
        return archive.native().starts_with((item / "").native()) ||
               (archive.filename() == item.filename() && IsSameFile(archive, item));
    });
}

}  // namespace

// It lies among the copies of the other one's entries.
fs::path OutermostArchive(fs::path archive) {
    while (LiesInWorkFolder("opened", archive)) archive = ArchivePathOf(LaidFolder::around(archive).path.parent_path());
    return archive;
}

std::vector<fs::path> ArchivesAwaitingEdits(const std::vector<std::string>& items) {
    std::set<fs::path> awaiting;
    std::vector<fs::path> full;  // there may be very many items, and mostly nothing is edited
    for (const fs::path& opened : openedElsewhere()) {
        const fs::path archive = OutermostArchive(ArchivePathOf(opened));
        const auto isEdited = [](const fs::path& laid) { return LaidFolder(laid).isEdited(); };
        if (archive.empty() || std::ranges::none_of(FoldersIn(opened), isEdited)) continue;
        if (full.empty()) std::ranges::transform(items, std::back_inserter(full), FullPath);
        if (isAmong(archive, full)) awaiting.insert(archive);
    }
    return {awaiting.begin(), awaiting.end()};
}
