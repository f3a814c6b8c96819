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

// The folders whose archives were closed and are not open again. What a killed run had open is rescued.
std::vector<fs::path> closedAnywhere() {
    std::vector<fs::path> closed;
    for (const fs::path& run : RunsIn(WorkPlace())) {
        for (const fs::path& folder : FoldersIn(run)) {
            if (ClosedAt(folder) && !IsAdopted(folder) && HoldsLaidFolders(folder)) closed.push_back(folder);
        }
    }
    return closed;
}

// Whoever has closed the archives, or opened others that have copies there.
std::vector<fs::path> laidAnywhere() {
    std::vector<fs::path> folders;
    for (const fs::path& run : RunsIn(WorkPlace()))
        std::ranges::copy_if(FoldersIn(run), std::back_inserter(folders), HoldsLaidFolders);
    return folders;
}

bool isAmong(const fs::path& archive, const std::vector<fs::path>& items) {
    return std::ranges::any_of(items, [&](const fs::path& item) {
        // The name first: another archive may lie on a disk that does not answer.
        return archive.native().starts_with((item / "").native()) ||
               (archive.filename() == item.filename() && IsSameFile(archive, item));
    });
}

using CopiesOfKind = std::vector<fs::path> (LaidFolder::*)() const;

std::vector<fs::path> archivesOf(CopiesOfKind copies, const std::vector<fs::path>& folders,
                                 const std::vector<std::string>& items) {
    std::set<fs::path> edited;
    for (const fs::path& opened : folders) {
        for (const fs::path& laid : FoldersIn(opened)) {
            for (const fs::path& copy : (LaidFolder(laid).*copies)()) {
                const fs::path moved = ArchiveOfMoved(copy);
                edited.insert(OutermostArchive(moved.empty() ? ArchivePathOf(opened) : moved));
            }
        }
    }
    edited.erase(fs::path());  // not known
    if (edited.empty()) return {};
    std::vector<fs::path> full;  // there may be very many
    std::ranges::transform(items, std::back_inserter(full), FullPath);
    std::erase_if(edited, [&](const fs::path& archive) { return !isAmong(archive, full); });
    return {edited.begin(), edited.end()};
}

}  // namespace

// It lies among the copies of the other one's entries. So does one that was saved beside its own.
fs::path OutermostArchive(fs::path archive) {
    std::set<fs::path> passed;
    while (LiesInWorkFolder("opened", archive) && passed.insert(archive).second)
        archive = ArchivePathOf(LaidFolder::around(archive).path.parent_path());
    return archive;
}

std::vector<fs::path> ArchivesAwaitingEdits(const std::vector<std::string>& items) {
    const std::vector<fs::path> opened = openedElsewhere();
    std::vector<fs::path> awaiting = archivesOf(&LaidFolder::edited, opened, items);
    // What was rescued before such an archive was opened is offered there all the same.
    for (const fs::path& archive : archivesOf(&LaidFolder::rescuedEdits, opened, items)) {
        if (std::ranges::find(awaiting, archive) == awaiting.end()) awaiting.push_back(archive);
    }
    return awaiting;
}

std::vector<fs::path> ArchivesEditedSinceClosing(const std::vector<std::string>& items) {
    return archivesOf(&LaidFolder::edited, closedAnywhere(), items);
}

std::vector<fs::path> ArchivesOfRescuedEdits(const std::vector<std::string>& items) {
    return archivesOf(&LaidFolder::rescuedEdits, laidAnywhere(), items);
}
