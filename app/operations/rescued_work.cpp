/*
 * Finds work that earlier runs left unsaved and returns the files that hold it. LateEditsOf first
 * notes what the document still has in hand; RescueLeftWork then cleans the work folders, names
 * the nameless archives and goes through the laid folders of closed archives, leaving out what is
 * offered elsewhere.
 */
#include "app/operations/rescued_work.h"

#include <algorithm>
#include <string>

#include "app/core/volumes.h"
#include "app/document/document.h"
#include "app/operations/later_runs.h"
#include "app/operations/save_as.h"
#include "common/archives/probe.h"
#include "common/base/descriptor.h"
#include "common/files/disk_names.h"
#include "common/files/laid_folder.h"
#include "common/files/move_file.h"
#include "common/files/rescue.h"
#include "common/files/run_folders.h"
#include "common/files/times.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// Keeps the old path when the file cannot be probed or moved, so the work is returned either way.
fs::path withName(const fs::path& file) {
    std::error_code trouble;
    const ArcFile archive = probeArchive(file, ProbeDepth::Full, trouble);
    const std::string time = FormatDateTimeText(file, "%Y-%m-%d %H.%M").value_or("");
    const std::string name = "保存されていない書庫 " + time + UsualExtension(archive);
    const fs::path named = file.parent_path() / MakeUniqueName(file.parent_path(), name);
    return !trouble && MoveFile(file, named, false, trouble) ? named : file;
}

}  // namespace

LateEdits LateEditsOf(const CKAVORODoc& document) {
    LateEdits late{document.closedCopies().laidFolders(), {}, {}};
    const auto note = [&](const std::string& copy) {  // there may be very many elsewhere
        // Only copies below one of the laid folders matter to the rescue, which keeps the set
        // small.
        const auto holdsIt = [&](const fs::path& laid) { return IsBelow(copy, laid); };
        if (std::ranges::any_of(late.folders, holdsIt)) late.offered.insert(copy);
    };
    std::ranges::for_each(document.closedCopies().elsewhere(), note);
    for (const auto& tab : document.tabs()) {
        late.open.insert(tab->path);
        std::ranges::for_each(tab->openedItems, note, &OpenedItem::file);
        for (const auto& [beside, refused] : tab->toldBeside) note(beside);  // it is offered once more
    }
    return late;
}

std::vector<fs::path> RescueLeftWork(Cleaning cleaning, const LateEdits& late) {
    const std::string placeholder = GetText(Str::NewArchivePlaceholder);
    if (cleaning.onlyEnded) cleaning.waiting = EditsThatWait(late.folders, late.open);
    std::vector<fs::path> files = CleanTempWorkFolders(cleaning);
    for (fs::path& file : files) {
        if (file.filename().native().starts_with(placeholder)) file = withName(file);
    }
    for (const fs::path& laid : late.folders) {
        // A laid folder lies two levels below the folder of its run.
        const fs::path run = laid.parent_path().parent_path();
        // Lives to the end of the round, so a lock put into it is held while the work is rescued.
        Descriptor lock;
        if (IsOwnRun(run) || !IsRunOver(run, lock)) continue;
        std::vector<fs::path> work = LaidFolder(laid).work();
        // These are still offered in an open tab or wait for another archive; rescuing them would
        // offer them twice.
        std::erase_if(
            work, [&](const fs::path& file) { return late.offered.contains(file) || cleaning.waiting.contains(file); });
        RescueAll(work, files);
    }
    return files;
}
