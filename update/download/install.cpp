/*
 * Installs or saves a downloaded file according to the dialog's mode. Run calls SaveToFolder and
 * InstallPackage as needed and returns the worse outcome, by which downloadOne decides whether the
 * file stays. InstallPackage reads the facts of the package, then on a worker either starts the
 * program's installer and leaves it running, or runs the renewer for a library or module and waits
 * for its exit code. Questions and messages appear over the dialog, on the calling thread.
 */
#include "update/download/install.h"

#include <QApplication>
#include <QDesktopServices>
#include <QFileDialog>
#include <QUrl>

#include "common/archives/probe.h"
#include "common/desktop/dialogs/side_program.h"
#include "common/files/move_file.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/outside_libraries.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "update/download/update_folder.h"
#include "update/packages/package.h"
#include "update/packages/renewal.h"

namespace fs = std::filesystem;

namespace {

ArchiveTypeCode typeOf(const fs::path& package) {
    std::error_code ignored;
    return probeArchive(package, ProbeDepth::Quick, ignored).type;
}

// The installer asks the running windows to close, this one too, so it is not waited for.
bool startInstaller(const fs::path& package, std::string& reason) {
    UpdateFolder folder;
    std::error_code trouble = folder.reason;
    if (!trouble && !UnpackPackage(package, folder.path, reason)) return false;
    std::vector<std::string> arguments = {folder.path / "install"};
    if (!SessionHasDisplay()) arguments.push_back("/silent");
    if (trouble || !StartProgram(arguments, folder.path, trouble)) {
        reason = SystemErrorText(trouble);
        return false;
    }
    WriteProfileString({"Freshkit", "DownedFileName"}, arguments.front());
    // The installer runs from this folder, so it must outlast the object; on the earlier returns
    // it is removed.
    return folder.isKept = true;
}

bool runRenewer(const fs::path& package, const PackageFacts& facts, bool libraryMode, std::string& reason) {
    const bool isModule = facts.kind == PackageFacts::Module;  // it has no documents to keep
    // A module gets a folder beside the package, which goes with the download, and is meant for
    // the program's folder whatever UseOtherFolder says. A library gets the folder of its name and
    // follows that setting.
    std::vector<std::string> arguments =
        RenewalArguments({.package = package,
                          .folder = isModule ? package.parent_path() / "unpacked" : LibraryPackageFolder(facts.name),
                          .library = facts.name,
                          .intoProgramFolder = isModule || GetProfileInt({"Freshkit", "UseOtherFolder"}) != 0,
                          .type = static_cast<int>(typeOf(package)),
                          .libraryMode = isModule || libraryMode});
    arguments.insert(arguments.begin(), "renewer");
    std::error_code trouble;
    const ConsoleResult result = RunConsoleTool(arguments, {}, trouble);
    // Holds why the tool did not start, or else its output, which InstallPackage shows on failure.
    reason = trouble ? "renewer: " + SystemErrorText(trouble) : result.output;
    return result.exitCode == 0;
}

// Tries KavoroDownLoadFolder for the program if that is switched on, then DownLoadFolder, then the
// desktop; an empty setting counts as none.
fs::path downloadFolder(bool forProgram) {
    const bool hasOwn = forProgram && GetProfileInt({"Freshkit", "UseKavoroDownDir"}) != 0;
    std::string folder = hasOwn ? GetProfileString({"Freshkit", "KavoroDownLoadFolder"}) : "";
    if (folder.empty()) folder = GetProfileString({"Freshkit", "DownLoadFolder"});
    return folder.empty() ? UserFolder(UserPlace::Desktop) : fs::path(folder);
}

}  // namespace

// m_isProgram is judged from m_file, since the parameter has been moved from by then, so m_file
// has to stay declared before it.
CInstall::CInstall(DownloadDialog& dialog, fs::path file, const Wish& wish)
    : m_dialog(dialog),
      m_file(std::move(file)),
      m_wish(wish),
      m_isProgram(m_file.filename().string().starts_with("kavo")) {}

int CInstall::tell(const QString& text, int flags, const char* caption) {
    return AppMessageBox(text, flags, &m_dialog, {.caption = caption});
}

// Saving comes first, since the installer of the program ends us.
CInstall::Outcome CInstall::Run() {
    // Read after the download, so that a change during the transfer counts; both steps then use
    // the same value.
    const AfterDownloadMode mode = m_dialog.mode();
    const Outcome saved = mode == AfterDownloadMode::Install ? Done : SaveToFolder();
    const Outcome installed = mode == AfterDownloadMode::SaveOnly ? Done : InstallPackage();
    if (saved == Done && installed == Done && HasDisplay()) QApplication::beep();
    // Relies on the order Done, Refused, Failed in the enum: Refused from saving and Done from
    // installing give Refused. A save that went wrong does not keep the package from being
    // installed.
    return std::max(saved, installed);
}

CInstall::Outcome CInstall::InstallPackage() {
    std::string reason = GetText(Str::DownloadIsNoArchive);
    const auto facts = typeOf(m_file) == ArchiveTypeCode::Unknown ? std::nullopt : ReadPackageFacts(m_file, reason);
    // Without facts the reason itself refuses: the preset one for an unknown type, or what
    // ReadPackageFacts left there. With facts, an empty optional lets the package pass.
    if (const auto refusal = facts ? ReasonAgainstPackage(*facts, m_wish.offer) : reason) {
        tell(ToQString(*refusal), Box::Error, "Install");
        return Refused;
    }
    const bool done = RunOnWorker([&] {
        return facts->kind == PackageFacts::Program ? startInstaller(m_file, reason)
                                                    : runRenewer(m_file, *facts, m_wish.libraryMode, reason);
    });
    if (!done) {
        tell(Tr(Str::LibraryInstallFailed) + "\n\n" + ToQString(m_file) + "\n\n" + ToQString(reason).trimmed(),
             Box::Error, "Download");
        return Failed;
    }
    if (facts->kind == PackageFacts::Library) offerReadme(facts->name);
    if (facts->kind == PackageFacts::Module) {
        tell("モジュールを更新しました。Kavoro を次に起動したときから有効になります。", Box::Information, "Install");
    }
    return Done;
}

void CInstall::offerReadme(const std::string& library) {
    if (m_wish.libraryMode || GetProfileInt({"Freshkit", "NotOpenDocument"}) != 0) return;
    const auto readme = FindLibraryReadme(library);
    // The question comes only when a readme was found.
    if (readme && tell(Tr(Str::OpenReadmeQuestion, library), Box::YesNo | Box::Question, "Install") == Button::Yes)
        QDesktopServices::openUrl(QUrl::fromLocalFile(ToQString(*readme)));
}

fs::path CInstall::askSavePath(const fs::path& proposed) {
    const QString ending = "*" + ToQString(proposed.extension());
    return ToPath(QFileDialog::getSaveFileName(&m_dialog, {}, ToQString(proposed),
                                               "Archive file (" + ending + ");;all files (*)"));
}

CInstall::Outcome CInstall::SaveToFolder() {
    constexpr int question = Box::YesNo | Box::Question;
    fs::path target = downloadFolder(m_isProgram) / m_file.filename();
    if (GetProfileInt({"Freshkit", "OverWrite"}) == 0 && IsThere(target) &&
        tell(Tr(Str::DownloadExistsOverwriteQuestion), question, "Confirm") != Button::Yes) {
        if (!HasDisplay()) return Refused;
        fs::path chosen;
        // An empty path means that the file dialog was cancelled. Only No to discarding opens it
        // again; another answer or a stop gives Refused.
        while ((chosen = askSavePath(target)).empty()) {
            if (m_dialog.stopped() || tell(Tr(Str::DiscardDownloadQuestion), question, "Confirm") != Button::No)
                return Refused;
        }
        // getSaveFileName asks by itself before it accepts an existing file, so the new target is
        // not asked about again.
        target = chosen;
    }
    std::error_code reason;
    if (MakeFolderTree(target.parent_path(), reason) && CopyFile(m_file, target, reason)) return Done;
    tell(Tr(Str::CopyingDownloadFailed) + "\n\n" + ToQString(m_file) + "\n\n" + ToQString(SystemErrorText(reason)),
         Box::Warning, "Copy error");
    return Failed;
}
