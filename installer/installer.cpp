/*
 * Carries out one installer request from the lock to the exit code. Installer::run takes the lock,
 * settles whether a window is needed and possible, and hands over to the job, which asks its
 * questions, closes the running main program and lets m_installation do the work. An outcome with
 * trouble in it is shown by succeeds() and becomes false, which travels back up as exit code 1.
 * The lock is held for the whole run, except that restartMainProgram gives it up before it starts
 * the program. m_closedMainProgram remembers across the steps whether there is something to start
 * again.
 */
#include "installer/installer.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <QGuiApplication>
#include <iostream>

#include "common/base/places.h"
#include "common/desktop/desktop_places.h"
#include "common/desktop/dialogs/side_program.h"
#include "common/desktop/menu_choices.h"
#include "common/files/folders.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "installer/core/file_managers.h"
#include "installer/dialogs/questions.h"
#include "installer/dialogs/shell_settings_dialog.h"
#include "installer/dialogs/wizard.h"

namespace fs = std::filesystem;

namespace {

constexpr char withoutSudo[] =
    "sudo を付けずに実行してください。Kavoro は実行したユーザー用にインストールされ、管理者の権限は不要です。";
constexpr char usage[] =
    "使い方:\n"
    "  install                 ウィザードでインストールします。\n"
    "  install /silent [/q]    ウィンドウを開かずにインストールします。/q "
    "を付けると、ダブルクリックした書庫をすぐに解凍します。\n"
    "  install /s              関連付けとアイコンを設定します。\n"
    "  install /c              ファイルマネージャのメニューの項目を設定します。\n"
    "  install /shext:1        ファイルマネージャのメニューを有効にします。/shext:0 は無効にします。\n"
    "  install /commands:1     五つの固定コマンドを有効にします。/commands:0 は無効にします。\n"
    "  install /d              アンインストールします。\n"
    "終了コード: 0 成功、1 失敗または中止、2 指定の誤り。";

// True when there was nothing to tell.
template <typename Work>
bool succeeds(Work work, QWidget* owner = nullptr) {
    // Qt stacks override cursors, so each one set needs its own restore. That happens before the
    // message, which would otherwise stand under a wait cursor.
    if (HasDisplay()) QGuiApplication::setOverrideCursor(Qt::WaitCursor);
    const Outcome trouble = work();
    if (HasDisplay()) QGuiApplication::restoreOverrideCursor();
    if (trouble) TellTrouble(*trouble, owner);
    return !trouble;
}

// Lets a caller tell the trouble and leave with false in one statement.
bool refuse(const Trouble& trouble) {
    TellTrouble(trouble);
    return false;
}

// Each word gets a space in front, so {"zip", "lzh"} becomes " zip lzh" and can follow a colon or
// a command directly. An empty list gives an empty text.
QString spaced(const std::vector<std::string>& words) {
    QString text;
    for (const std::string& word : words) text += " " + ToQString(word);
    return text;
}

// Compares the choices with what the desktop really opens, so it is of use only after the
// associations have been applied.
QString notesAboutTypes(const InstallChoices& choices) {
    const std::vector<std::string> kinds = KindsNotTaken(choices);
    if (kinds.empty()) return {};
    return "\n\n次の種類は、デスクトップの設定により別のプログラムで開かれます:" + spaced(kinds);
}

QString notesAboutMenus(const InstallChoices& choices) {
    if (!choices.shellExt) return {};
    QString notes = "\n右クリックメニューは、ファイルマネージャを起動し直すと表示されます。";
    if (const std::vector<std::string> packages = MissingMenuPackages(); !packages.empty())
        notes += "\n\nメニューの表示には、次のパッケージが必要です:\nsudo apt install" + spaced(packages);
    return notes;
}

// An administrator may take it for an installation for everybody.
QString noteAboutRoot() {
    if (geteuid() != 0) return {};
    return "\n\nroot 用にインストールしました。ほかのユーザーが使うには、それぞれのユーザーで install "
           "を実行してください。";
}

// As after "sudo -E". The user could neither update nor remove what root makes there.
bool isRootInHomeOfUser() {
    // The owner is read only after stat has succeeded; a home that cannot be examined counts as
    // not being a user's. With effective user 0 and a home owned by 1000 the result is true, with
    // a home owned by 0 it is false.
    struct stat home {};
    return geteuid() == 0 && stat(UserFolder(UserPlace::Home).c_str(), &home) == 0 && home.st_uid != 0;
}

// Then Kavoro would be in root's menus, where the user would not look for it.
bool isCalledBySudo() {
    // sudo stores the caller's number in decimal, so a leading 0 can only be root itself, for whom
    // no question is needed.
    const char* const caller = getenv("SUDO_UID");
    return geteuid() == 0 && caller && *caller != '0';
}

}  // namespace

Installer::Installer(InstallerRequest request, fs::path source) : m_request(request), m_source(std::move(source)) {}

int Installer::run() {
    using enum InstallerJob;
    constexpr int done = 0, failed = 1, wrongCall = 2;
    // Answered before the lock is taken, so the help is available while another installer runs.
    if (m_request.job == Help) return std::cout << usage << "\n", done;
    if (!takeLock()) return failed;
    // Without a display there is no desktop to ask, and the stored setting decides.
    m_installation.setDark(HasDisplay() ? IsDarkMode() : GetProfileInt({"Option", "AllWaysDarkMode"}) == 1);
    // Uninstall is left out because it can ask its questions without a window.
    const bool needsWindow = !m_request.silent && m_request.job != Uninstall;
    if (m_request.job == Unknown || (needsWindow && !HasDisplay())) {
        // A wrong call gets the usage alone and code 2. A correct call that lacks a display gets
        // the reason in front of the usage and code 1.
        const QString reason = m_request.job == Unknown ? "" : "ウィンドウを開くにはディスプレイが必要です。\n";
        AppMessageBox(reason + usage);
        return m_request.job == Unknown ? wrongCall : failed;
    }
    // The order matters: silent is also set for a silent installation, so Install has to be sorted
    // out before silent is taken to mean a switch of the menus or fixed commands.
    const bool isDone = m_request.job == Install     ? install()
                        : m_request.job == Uninstall ? uninstall()
                        : m_request.silent           ? switchShellPart()
                                                     : changeSettings();
    return isDone ? done : failed;
}

bool Installer::takeLock() {
    const fs::path path = UserFolder(UserPlace::Runtime) / "install.lock";
    // A lock of this kind belongs to the open file and lives as long as any descriptor for it.
    // Close-on-exec keeps started programs from inheriting it and holding it after the installer
    // has ended.
    m_lock.reset(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    // The zeros are needed: start 0 and length 0 cover the whole file, and the kernel demands a
    // process number of 0 for this kind of lock.
    struct flock whole {};
    whole.l_type = F_WRLCK;
    if (m_lock && fcntl(m_lock.get(), F_OFD_SETLK, &whole) == 0) return true;
    // errno is saved at once, before the calls that make the message can change it.
    const std::error_code reason(errno, std::generic_category());
    TellTrouble(m_lock ? Trouble{GetText(Str::InstallerAlreadyRunning)}
                       : Trouble{"ファイルを作成できませんでした。", path, reason});
    return false;
}

// Called again after every question, since the user may have started the program meanwhile. The
// flag is only ever added to: a later call that finds nothing running must not forget that an
// earlier one closed the program.
bool Installer::closeMainProgram() {
    if (OtherInstances().empty()) return true;
    const bool isClosed = CloseMainProgram();
    m_closedMainProgram |= isClosed;
    return isClosed;
}

// It opens the archives again that it noted while we held the lock.
void Installer::restartMainProgram() {
    const auto folder = InstalledFolder();
    if (!folder || !SessionHasDisplay()) return;
    // Released first, so that the started program does not find an installer at work.
    m_lock.reset();
    std::error_code reason;
    if (!StartProgram({*folder / "kavoro"}, {}, reason)) ShowSystemErrorBox(reason, ToQString(*folder / "kavoro"));
}

bool Installer::install() {
    // Both are read before any work, because a successful installation changes the answer of
    // InstalledFolder, and the restart below depends on the former state.
    const bool isPackage = IsUpdatePackageFolder(m_source), installed = InstalledFolder().has_value();
    if (m_request.silent && installed && !isPackage) return refuse({GetText(Str::AlreadyInstalled)});
    if (!IsThere(m_source / "kavoro")) return refuse({GetText(Str::StartFromMainProgramFolder)});
    if (isRootInHomeOfUser()) return refuse({withoutSudo});
    if (!m_request.silent && !installed && isCalledBySudo() &&
        !AskYesOrNo(withoutSudo + QString("\n\nroot 用にインストールしますか？"), "Install", false))
        return false;
    if (!closeMainProgram()) return false;

    bool isDone = false;
    // An update package replaces the files only where something is installed; on a new system it
    // installs like any other package. The licence is shown for a first installation with the
    // wizard, and an empty text skips that question.
    if (isPackage && installed) {
        isDone = updateFiles();
    } else if (m_request.silent) {
        isDone = installSilently();
    } else {
        const std::string license = installed ? "" : ContentsOf(m_source / "license.txt");
        isDone = (license.empty() || AskLicense(ToQString(license))) && installWithWizard();
    }
    // A program that was closed is started again even if the job failed. After an update with
    // windows it is started even if it was not running before.
    const bool isUpdated = isPackage && installed && isDone && !m_request.silent;
    if (m_closedMainProgram || isUpdated) restartMainProgram();
    return isDone;
}

bool Installer::updateFiles() {
    // A stored 0 means that the user chose to have only the files replaced from now on, and the
    // question is skipped. Cancelling the question stores nothing.
    if (!m_request.silent && GetProfileInt({"Settings", "InstOpt"}) != 0) {
        const auto choice = AskUpdateChoice(GetProfileInt({"Option", "OpenExtract"}) == 0);
        if (!choice) return false;
        WriteProfileInt({"Settings", "InstOpt"}, choice != UpdateChoice::FilesOnlyAlways);
        if (choice == UpdateChoice::Wizard) return installWithWizard();
    }
    if (!closeMainProgram()) return false;  // opened while the question stood
    // After a failure the user may choose another folder.
    if (!succeeds([&] { return m_installation.UpdateFiles(m_source); }))
        return !m_request.silent && installWithWizard();
    AppMessageBox(Str::UpdateSucceeded, Box::Information);
    return true;
}

bool Installer::installWithWizard() {
    InstallChoices choices = LoadInstallerState();
    // A copy, because the wizard changes choices.folder in place.
    const fs::path proposed = choices.folder;
    // Runs at each press of 完了 and sees the choices as the pages then have them. A false from the
    // question or from the work leaves the wizard open to correct the folder.
    return RunInstallWizard(WizardPages::All, choices, [&](QWidget* wizard) {
        const QString question = "'" + ToQString(choices.folder) + "'\n\n" + Tr(Str::GivenFolderMissingCreateQuestion);
        // The proposed folder cannot have been mistyped.
        if (choices.folder != proposed && !IsThere(choices.folder) &&
            AppMessageBox(question, Box::YesNo | Box::Question, wizard) != Button::Yes)
            return false;
        return finishInstallation(choices, wizard);
    });
}

bool Installer::installSilently() {
    // Written outright, so that a silent run does not depend on values left by an earlier
    // installation.
    WriteProfileInt({"ShellExt", "SendtoDeskTop"}, 0);
    WriteProfileInt({"ShellExt", "SendtoDir"}, 1);
    WriteProfileInt({"ShellExt", "CreateDevShortCut"}, 1);
    return finishInstallation(SilentChoices(m_request.openExtract), nullptr);
}

bool Installer::finishInstallation(const InstallChoices& choices, QWidget* owner) {
    // A window that was opened while the wizard stood would go on with libraries of another build.
    if (!closeMainProgram()) return false;
    if (!succeeds([&] { return m_installation.ApplyInstallation(m_source, choices); }, owner)) return false;
    // Put together after the work, since the notes describe the state that it left.
    const QString notes = noteAboutRoot() + notesAboutMenus(choices) + notesAboutTypes(choices);
    AppMessageBox(Tr(Str::Installed) + notes, Box::Information, owner);
    return true;
}

// Types and menus need a program that stays where it is.
bool Installer::changeSettings() {
    if (!InstalledFolder()) {
        const QString question = "Kavoro はまだインストールされていません。\nインストールしますか？";
        // With nothing installed, both settings jobs lead to the full wizard, and a refusal counts
        // as not done.
        return AppMessageBox(question, Box::YesNo | Box::Question) == Button::Yes && installWithWizard();
    }
    InstallChoices choices = LoadInstallerState();
    if (m_request.job == InstallerJob::ShellSettings) {
        // Cancel ends the expression before anything is applied.
        return AskShellSettings(choices, nullptr) &&
               succeeds([&] { return m_installation.ApplyShellExtension(choices); });
    }
    return RunInstallWizard(WizardPages::AssociationsOnly, choices, [&](QWidget* wizard) {
        if (!succeeds([&] { return m_installation.ApplyAssociations(choices); }, wizard)) return false;
        AppMessageBox(Tr(Str::AssociationsDone) + notesAboutTypes(choices), Box::Information, wizard);
        return true;
    });
}

bool Installer::switchShellPart() {
    if (!InstalledFolder()) return refuse({"Kavoro はまだインストールされていません。"});
    InstallChoices choices = LoadInstallerState();
    const char* library = m_request.job == InstallerJob::FixedCommands ? "shkavoro11.so" : "shkavoro.so";
    // The library is required only for switching on. Switching off has to work even when the file
    // is gone.
    if (m_request.on && !IsThere(choices.folder / library))
        return refuse({FormatText(Str::NamedItemNotFound, library)});
    if (m_request.job == InstallerJob::FixedCommands) {
        // The two switches are independent: each changes its own field and leaves the other as
        // loaded.
        choices.fixedCommands = m_request.on;
    } else if (choices.shellExt != m_request.on) {
        choices.shellExt = m_request.on;
        WriteProfileInt({"ShellExt", "ShellExt"}, m_request.on ? ShellExtState::On : ShellExtState::Off);
    }
    // Applied even if the switch already stood as requested, so repeating the call writes the
    // entries again.
    return succeeds([&] { return m_installation.ApplyShellExtension(choices); });
}

bool Installer::uninstall() {
    const QString title = "Uninstall";
    if (!AskYesOrNo(Tr(Str::UninstallQuestion), title, true)) return false;
    // A no to the first question ends the job with exit code 1. A no here only keeps the data, and
    // the removal goes on.
    const bool withUserData = AskYesOrNo(
        "設定、保存したパスワード、定型圧縮のリストも削除しますか？\n残しておくと、次にインストールしたときもそのまま使"
        "えます。",
        title, false);
    if (!closeMainProgram()) return false;
    // Collected before the removal, while the opened entries still lie where these programs opened
    // them.
    const std::set<std::string> editors = ProgramsWithEntries();
    if (!succeeds([&] { return m_installation.UninstallProduct(withUserData); })) return false;
    QString text = Tr(Str::UninstalledRestartHint);
    // It was never installed, or by a record that is kept elsewhere: some terminals name another data folder.
    if (IsThere(m_source / "kavoro"))
        text += "\n\n次の場所にあるプログラムは、インストールの記録にないため残しました。\n" + ToQString(m_source);
    if (const fs::path rescued = DataHome() / "kavoro/rescued"; IsThere(rescued))
        text += "\n\n保存されていなかったファイルは、次の場所に残しました。\n" + ToQString(rescued);
    if (!editors.empty())
        text += "\n\n書庫から開いたファイルを使っているプログラムがあります。続きは別の場所に保存してください。";
    for (const std::string& name : editors) text += "\n" + ToQString(name);
    // Exported passwords are mentioned only if the user wanted the data deleted, as only then
    // would they be believed gone.
    for (const fs::path& file : withUserData ? ExportedPasswords() : std::vector<fs::path>())
        text += "\n\nエクスポートしたパスワードは残しました。不要なら削除してください。\n" + ToQString(file);
    AppMessageBox(text, Box::Information, nullptr, {.caption = "successful"});
    return true;
}
