#include "app/operations/expand_command.h"

#include <filesystem>

#include "app/core/desktop.h"
#include "app/core/worker.h"
#include "app/dialogs/extract_dialog.h"
#include "app/document/document.h"
#include "app/document/extract_place.h"
#include "app/document/running.h"
#include "app/operations/work_copies.h"
#include "app/tools/expand/expand_lz.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// None when the user has been told why not.
std::vector<std::string> takeOut(CKAVORODoc& document, const std::vector<uint32_t>& entries,
                                 const std::string& folder) {
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return {};
    return ExtractToTemp(*running.tab, entries, folder, CopyPaths::OwnNames, running);
}

void tell(QWidget* owner, const ExpandedFiles& expanded, const std::string& folder, const ExtractPlan& plan) {
    if (!expanded.failures.empty()) {
        QString text = Tr(Str::CouldNotExpand) + "\n";
        for (const ArcFailure& failure : expanded.failures)
            text += ToQString("\n" + failure.path + ": " + failure.reason);
        AppMessageBox(text, Box::Warning, owner);
    } else if (!expanded.files.empty()) {
        if (plan.opensFolder)
            OpenFolderWindow(folder, plan.folderPerArchive);
        else
            AppMessageBox(Tr(Str::ExtractedTo, folder), Box::Information, owner);
    }
}

}  // namespace

void ExpandEntries(CKAVORODoc& document, QWidget* owner, const std::vector<uint32_t>& selected) {
    const TabData& tab = document.current();
    std::vector<uint32_t> packed;
    for (const uint32_t entry : selected) {
        if (!tab.entries->isFolder(entry) && tab.entries->name(entry).ends_with('_')) packed.push_back(entry);
    }
    if (packed.empty()) return;
    ExtractPlan plan;
    plan.folder = DefaultExtractFolder(tab);
    plan.folderPerArchive = GetProfileInt({"Option", "MKFolder"});
    plan.opensFolder = GetProfileInt({"Option", "Exploler"});
    if (!GetProfileInt({"Option", "ExtractMsg"})) {
        const Shown<CMeltDlg> dialog(owner, CMeltDlg::Restore, tab, plan);
        if (!dialog.ask(0)) return;
        plan = dialog->plan();
    }
    const std::string folder =
        plan.folderPerArchive ? MakeArchiveFolderPath(tab.path, plan.folder, plan.choices.withoutNumber.value_or(false))
                              : plan.folder;
    const bool asks = plan.choices.overwrite.value_or(Overwrite::Ask) == Overwrite::Ask;

    std::error_code trouble;
    std::filesystem::path work;
    if (MakeFolderTree(folder, trouble)) work = CreateTempWorkFolder("decode", trouble);
    if (trouble) return ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), owner);
    const std::vector<std::string> files = takeOut(document, packed, work);
    if (!files.empty()) tell(owner, RunOnWorker([&] { return ExpandLzFile(files, folder, asks); }), folder, plan);
    RemoveFolderTree(work, trouble);
}
