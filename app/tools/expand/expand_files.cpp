/*
 * Takes packed files through the whole job: make the target folder, expand on a worker, then
 * print, warn or show the folder. The shell entry first settles a plan, with a display from the
 * profile and a dialog, and hands it to the common function.
 */
#include "app/tools/expand/expand_files.h"

#include <filesystem>
#include <iostream>

#include "app/core/desktop.h"
#include "app/dialogs/extract_dialog.h"
#include "app/tools/expand/expand_lz.h"
#include "common/archives/probe.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"

bool ExpandFiles(QWidget* owner, const std::vector<std::string>& packed, const std::string& folder,
                 const ExtractPlan& plan) {
    if (std::error_code trouble; !MakeFolderTree(folder, trouble)) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), owner);
        return false;
    }
    // A plan without a choice counts as Ask, so replacing without a question takes an explicit
    // other choice.
    const bool asks = plan.choices.overwrite.value_or(Overwrite::Ask) == Overwrite::Ask;
    const ExpandedFiles expanded = RunOnWorker([&] { return ExpandLzFile(packed, folder, asks); });
    if (!HasDisplay()) {
        for (const std::string& path : expanded.files) std::cout << path << "\n";
    }
    // One failure is enough for false, even when other files were expanded, and then the folder is
    // not opened.
    if (!expanded.failures.empty()) {
        QString text = Tr(Str::CouldNotExpand) + "\n";
        for (const ArcFailure& failure : expanded.failures)
            text += ToQString("\n" + failure.path + ": " + failure.reason);
        AppMessageBox(text, Box::Warning, owner);
        return false;
    }
    if (!expanded.files.empty() && HasDisplay()) {
        if (plan.opensFolder)
            OpenFolderWindow(folder, plan.folderPerArchive);
        else
            AppMessageBox(Tr(Str::ExtractedTo, folder), Box::Information, owner);
    }
    // A cancelled run without failures ends here with false. Files expanded before the cancel stay
    // and are still shown.
    return !expanded.cancelled;
}

bool ExpandLzFromShell(const std::vector<std::string>& packed) {
    ExtractPlan plan;
    if (HasDisplay()) plan.folder = GetProfileString({"Folders", "ExtractDir"});
    // Needs at least one packed file, as does the dialog below.
    if (plan.folder.empty()) plan.folder = std::filesystem::path(packed.front()).parent_path();
    plan.opensFolder = GetProfileInt({"Option", "ExplorfromExt"});
    if (HasDisplay()) {
        const Shown<CMeltDlg> dialog(nullptr, CMeltDlg::Restore, ArcFile{.path = packed.front()}, plan);
        if (!dialog.ask(0)) return false;
        plan = dialog->plan();
    }
    return ExpandFiles(nullptr, packed, plan.folder, plan);
}
