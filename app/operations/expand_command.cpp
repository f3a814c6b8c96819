/*
 * Takes the selected entries whose names end in "_" out into a work folder and has them expanded
 * from there into the destination. The settings fill an ExtractPlan, and the dialog may replace it
 * before anything is taken out.
 */
#include "app/operations/expand_command.h"

#include "app/dialogs/extract_dialog.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/work_copies.h"
#include "app/tools/expand/expand_files.h"
#include "common/files/disk_names.h"
#include "common/files/private_folder.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// None when the user has been told why not.
std::vector<std::string> takeOut(CKAVORODoc& document, const std::vector<uint32_t>& entries,
                                 const std::string& folder) {
    // Lasts as long as this function, so the operation is over before the caller starts to expand.
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    return ExtractToTemp(*running.tab, entries, folder, CopyPaths::OwnNames, running);
}

}  // namespace

void ExpandEntries(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& selected,
                   const std::string& proposed) {
    const TabData& tab = document.current();
    std::vector<uint32_t> packed;
    // Of "SETUP.EX_", "readme.txt" and a folder "old_", the first alone is taken. When none is
    // left, nothing is asked.
    for (const uint32_t entry : selected) {
        if (!tab.entries->isFolder(entry) && tab.entries->name(entry).ends_with('_')) packed.push_back(entry);
    }
    if (packed.empty()) return;
    ExtractPlan plan;
    plan.folder = proposed;
    plan.folderPerArchive = GetProfileInt({"Option", "MKFolder"});
    plan.opensFolder = GetProfileInt({"Option", "Exploler"});
    if (!GetProfileInt({"Option", "ExtractMsg"})) {
        const Shown<CMeltDlg> dialog(owner, CMeltDlg::Restore, tab, plan);
        if (!dialog.ask(0)) return;
        // Replaces the whole plan: what was read from the settings served the dialog as its first
        // values.
        plan = dialog->plan();
    }
    const std::string folder =
        plan.folderPerArchive ? MakeArchiveFolderPath(tab.path, plan.folder, plan.choices.withoutNumber.value_or(false))
                              : plan.folder;
    const PrivateFolder work("decode");
    if (work.reason) return ShowSystemErrorBox(work.reason, Tr(Str::CannotCreateFolder), owner);
    const std::vector<std::string> files = takeOut(document, packed, work.path);
    // An empty list means that nothing was taken out, and there is nothing to expand.
    if (!files.empty()) ExpandFiles(owner, files, folder, plan);
}
