/*
 * Uploads local files to a site, compares a site's folder with its local counterpart, and changes
 * the properties of entries. Each function fills an ArcCommand, hands it to the engine and turns
 * the result into a sound, message, log window or updated tab. The upload works in the caller's
 * operation; the other two claim a RunningOperation on the document first and return quietly if
 * they don't get it.
 */
#include "app/operations/site_operations.h"

#include <QApplication>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/dialogs/log_window.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/sites/open_sites.h"
#include "common/archives/failures.h"
#include "common/archives/ftp.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

// The log names the files that differ; what could not be compared is said here. Nobody looks for local files that the
// site lacks, which the user must know who asks whether all of an upload has arrived.
QString verdictOf(ArcResult result) {
    const QString limit = "※ ローカル側だけにあるファイルは、調べていません。";
    if (result.code == ArcDone)
        return QString("ホスト側の %1 個のファイルは、すべてローカル側と同じです。\n").arg(result.files) + limit;
    // Takes the differing files out of this function's own copy of the result and counts them. Of
    // three failures with two differing files, the text gives the number 2 and one line for the
    // third.
    const size_t different = std::erase_if(result.failures, [](const ArcFailure& failure) {
        return failure.reason == GetText(Str::CompareDifferent) || failure.reason == GetText(Str::CompareFileMissing);
    });
    const QString count = different ? QString("%1 個のファイルが一致しません。\n").arg(different) + limit : QString();
    return (count + "\n" + ToQString(FailureLines(result.failures))).trimmed();
}

}  // namespace

bool StartFtpUpload(QWidget* owner, CMyFtp site, const std::vector<std::string>& files, const std::string& baseFolder,
                    ArcOperation& operation) {
    // Must be set before CollectFiles, which gets these choices with the operation.
    operation.choices.filter = {0, 0};  // what the settings keep out of archives is uploaded too
    ArcSources sources = GetArc().CollectFiles(files, {.type = ArchiveTypeCode::Ftp}, operation);
    if (sources.names.empty()) return false;
    ArcCommand command{.type = ArchiveTypeCode::Ftp,
                       .letter = 'a',
                       .baseFolder = baseFolder.empty() ? sources.baseFolder : baseFolder,
                       .outputFolder = site.uploadDir,
                       .overwrite = StoredUploadRule()};
    // Names are rebased from the collected base to the wanted one: "c/d" below "/a/b" becomes
    // "b/c/d" for the base "/a". Without a given base they stay as they are.
    for (const ArcName& name : sources.names)
        command.names.push_back(
            {(std::filesystem::path(sources.baseFolder) / name.path).lexically_relative(command.baseFolder)});
    const ArcResult result = GetArc().FtpUpload(site, command, operation);
    // Passes on only the code and the counts; the log is shown from the local result below.
    operation.result = {.code = result.code, .files = result.files, .skipped = result.skipped};
    if (result.code == ArcDone) QApplication::beep();
    if (result.code == ArcCancelled) AppMessageBox(Str::UploadStopped, Box::Warning, owner);
    if (GetProfileInt({"FtpSite", "LogOut"}) && !result.log.empty())
        ShowLogWindow(owner, {.text = result.log, .isOfSite = true});
    // An upload in which only some files failed gives false as well.
    return result.code == ArcDone;
}

void CompareWithLocalFiles(CKAVORODoc& document, QWidget* owner, std::vector<ArcName> names) {
    const TabData& tab = document.current();
    const CMyFtp* site = FindOpenSite(tab.path);
    if (!site) return;
    const std::optional<std::string> local = site->localPathOf(tab.currentFolder);
    // Starts out with the reason why no comparison is possible; the engine's log replaces it if
    // one runs.
    CLogWindowParam log{.text = GetText(site->sftp ? Str::NotOverSftp : Str::OutsideSyncFolder),
                        .type = LogWindowType::Compare};
    if (local && !site->sftp) {
        // Lives only in this block, so it is gone before the log window opens.
        RunningOperation running(document, OperationKind::Test);
        if (!running) return;
        ArcCommand command = GetArc().MakeCommand(running.kind, tab);
        // Without names, the shown folder is compared with all that lies below it.
        command.names = names.empty() ? std::vector<ArcName>{{tab.currentFolder, ArcName::Tree}} : std::move(names);
        command.baseFolder = tab.currentFolder;
        command.outputFolder = *local;
        const ArcResult result = GetArc().Command(command, running);
        log.text = result.log;
        log.isGood = result.code == ArcDone;
        // After a cancelled run there is no verdict, as not all files were looked at.
        if (result.code != ArcCancelled) log.verdict = verdictOf(result);
    }
    if (!log.text.empty()) ShowLogWindow(owner, log);
}

void ShowSiteProperties(CKAVORODoc& document, std::vector<ArcName> names) {
    RunningOperation running(document, OperationKind::Change);
    if (!running) return;
    const TabData& tab = *running.tab;
    ArcCommand command{.type = tab.type, .letter = 'p', .archive = tab.path};
    command.names = names.empty() ? std::vector<ArcName>{{tab.currentFolder, ArcName::Tree}} : std::move(names);
    // Even a run that failed in part has changed the site if it counts any file. This has to be
    // known before finish is called.
    running.changesArchive = GetArc().Command(command, running).files > 0;
    running.finish();
}
