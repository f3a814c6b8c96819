#include "app/operations/extract_command.h"

#include <optional>

#include "app/archiver/arc.h"
#include "app/core/desktop.h"
#include "app/dialogs/quick_extract_dialog.h"
#include "app/document/document.h"
#include "app/operations/running.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

std::optional<Str> reasonAgainst(const ArcFile& archive, const ArcSelection& what) {
    if (archive.type == ArchiveTypeCode::Dgca && !what.isAll()) return Str::DgcaNoSingleExtraction;
    if (archive.type == ArchiveTypeCode::Ftp && what.isAll()) return Str::CannotDownloadEverything;
    return std::nullopt;
}

bool askDialog(QWidget* owner, const ArcFile& archive, bool isAll, ExtractPlan& plan) {
    const Shown<CMeltDlg> dialog(owner, isAll ? CMeltDlg::Everything : CMeltDlg::Selection, archive, plan);
    if (!dialog.ask(0)) return false;
    plan = dialog->plan();
    WriteProfileInt("Option", "MKFolder", plan.folderPerArchive);
    WriteProfileInt("Option", "Exploler", plan.opensFolder);
    return true;
}

bool ask(QWidget* owner, const ArcFile& archive, bool isAll, ExtractWay way, ExtractPlan& plan) {
    if (way == ExtractWay::Quick) return QuickExtractDlgProc(owner, archive, plan);
    return way == ExtractWay::AtOnce || GetProfileInt("Option", "ExtractMsg") || askDialog(owner, archive, isAll, plan);
}

// The folder that receives the files, made when missing. False: the user has cancelled, or was told.
bool settleFolder(QWidget* owner, const ArcFile& archive, const ArcEntryMap& entries, bool isAll, const ExtractPlan& plan,
                  std::string& folder, RunningOperation& running) {
    folder = plan.folder;
    running.choices.folderPerArchive = plan.folderPerArchive;
    // Laid flat, or only a part: what the archive holds at its top says nothing then.
    const bool asItIs = isAll && !plan.choices.withoutFolders.value_or(false);
    if (asItIs && !GetArc().ResolveExtractFolder(archive, &entries, folder, running)) return false;
    if (!asItIs && plan.folderPerArchive) {
        const bool short_ = plan.choices.withoutNumber.value_or(false);
        const std::string name = archive.path.substr(archive.path.rfind('/') + 1);
        folder = short_ ? folder + "/" + StripNameSuffix(name) : MakeArchiveFolderPath(archive.path, folder);
    }
    std::error_code trouble;
    if (MakeFolderTree(folder, trouble)) return true;
    ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder) + "\n" + ToQString(folder), owner);
    return false;
}

}  // namespace

ExtractOutcome ExtractFiles(CKAVORODoc& document, QWidget* owner, const ArcSelection& what, const std::string& folder,
                            ExtractWay way) {
    const bool isAll = what.isAll();
    RunningOperation running(document, isAll ? OperationKind::ExtractAll : OperationKind::Extract);
    if (!running) return {};
    const ArcFile archive = *running.tab;
    const std::shared_ptr<ArcEntryMap> entries = running.tab->entries;
    if (const auto reason = reasonAgainst(archive, what)) {
        AppMessageBox(*reason, Box::Warning, owner);
        return {};
    }
    ExtractPlan plan;
    plan.folder = folder;
    plan.folderPerArchive = archive.type != ArchiveTypeCode::Ftp && GetProfileInt("Option", "MKFolder");
    plan.opensFolder = GetProfileInt("Option", "Exploler");
    if (!ask(owner, archive, isAll, way, plan)) return {};
    running.choices = plan.choices;
    std::string target;
    if (!settleFolder(owner, archive, *entries, isAll, plan, target, running)) return {};

    ArcCommand command = GetArc().MakeCommand(running.kind, archive, running.choices);
    command.names = what.names;
    command.baseFolder = what.baseFolder;
    command.outputFolder = target;
    const ArcResult result = GetArc().Command(command, running);
    running.finish();
    if (result.code == ArcCancelled) return {false, Label("解凍を中止しました。", "The extraction was stopped.")};
    if (result.code != ArcDone) return {false, Tr(Str::CouldNotExtract)};
    if (way == ExtractWay::Quick) RememberExtractFolder(plan.folder);
    if (plan.opensFolder) OpenFolderWindow(target, target != plan.folder);
    return {true, Tr(Str::ExtractedTo, target)};
}
