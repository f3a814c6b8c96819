/*
 * Saves the settings to a file of the user's choice, packs the data folder into a ZIP archive
 * beside it, or puts saved settings back. The dialog only collects a path and an answer; the work
 * follows once it has been answered. An export first writes the settings, then remembers the
 * folder, then packs the data, and stops at the first failure. Each step that fails tells the user
 * itself, so the text handed back at the end is for success alone.
 */
#include "app/options/export_settings.h"

#include <QDate>
#include <QGridLayout>
#include <QLineEdit>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/core/application.h"
#include "app/core/file_dialogs.h"
#include "app/document/running.h"
#include "common/base/last_error.h"
#include "common/base/places.h"
#include "common/desktop/install_record.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/nearby_folder.h"
#include "common/files/rename_over.h"
#include "common/files/whole_file.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/secrets/private_file.h"
#include "common/secrets/stored_master_key.h"
#include "common/secrets/user_secrets.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"

namespace {

namespace fs = std::filesystem;

// Restore is also a result of the dialog, beside accepted and rejected, so it must differ from
// Qt's values for those, 1 and 0.
enum ControlNumber { Target = 1006, BrowseTarget = 1293, Restore = 1294 };

const std::vector<std::pair<QString, QString>> settingsFiles = {{"設定ファイル", "*.sqlite"},
                                                                {"すべてのファイル", "*.*"}};

// Ends in one of three ways: accepted with a usable target, rejected, or with Restore. It writes
// no file itself.
class ExportSettingsDialog : public QDialog {
public:
    ExportSettingsDialog(QWidget* owner, const fs::path& proposed)
        : QDialog(owner), m_target(Numbered(new QLineEdit(ToQString(proposed)), Target)) {
        setWindowTitle("Kavoro 設定の保存");
        // Measured in text lines rather than pixels, so the field grows with the font.
        m_target->setMinimumWidth(22 * fontMetrics().lineSpacing());
        auto* label = new QLabel("保存先(&F):");
        label->setBuddy(m_target);
        auto* browse = Numbered(new QPushButton("参照(&B)..."), BrowseTarget);
        // Qt makes the push buttons of a dialog candidates for the Enter key. This one and Restore
        // opt out, so that Enter in the field does not set them off.
        browse->setAutoDefault(false);
        auto* grid = new QGridLayout(this);
        grid->setContentsMargins(16, 14, 16, 14);
        grid->setSpacing(10);
        grid->addWidget(IconLabel("document-export"), 0, 0);
        grid->addWidget(new QLabel("設定をファイルにエクスポートします。"), 0, 1, 1, 2);
        grid->addWidget(label, 1, 0);
        grid->addWidget(m_target, 1, 1);
        grid->addWidget(browse, 1, 2);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        auto* restore = Numbered(new QPushButton("元に戻す(&R)...", this), Restore);
        restore->setAutoDefault(false);
        QHBoxLayout* buttons = ButtonRow({ok, cancel});
        buttons->insertWidget(0, restore);
        grid->addLayout(buttons, 2, 0, 1, 3);
        connect(restore, &QPushButton::clicked, this, [this] { done(Restore); });
        connect(browse, &QPushButton::clicked, this, &ExportSettingsDialog::browse);
        connect(ok, &QPushButton::clicked, this, &ExportSettingsDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    }

    fs::path target() const { return ToPath(m_target->text()); }

    // Closes the dialog only with a full path that ends in a file name: "x.sqlite" is not absolute
    // and "/home/" has no name, so both keep it open. An existing file needs a Yes; with any other
    // answer the user can choose again.
    void accept() override {
        if (!target().is_absolute() || !target().has_filename()) {
            AppMessageBox(Str::InvalidPathName, Box::Warning, this);
            return;
        }
        const QString question = ToQString(target()) + "\n\nは既に存在します。上書きしますか。";
        if (!IsThere(target()) ||
            AppMessageBox(question, Box::YesNo | Box::Question, this, {.isSeenFirst = true}) == Button::Yes)
            QDialog::accept();
    }

private:
    // Starts from whatever the field holds and only fills it. The question about overwriting is
    // left to accept, which also sees typed paths, so it is not asked twice. After a cancel the
    // field stays as it was.
    void browse() {
        const std::vector<std::string> chosen = ShowFileDialog({.owner = this,
                                                                .title = Tr(Str::ChooseExportFileTitle),
                                                                .start = target().parent_path(),
                                                                .types = settingsFiles,
                                                                .mode = FileRequest::Save,
                                                                .name = target().filename(),
                                                                .askOverwrite = false});
        if (!chosen.empty()) m_target->setText(ToQString(chosen.front()));
    }

    QLineEdit* m_target;
};

// Takes the settings from the store as one block of bytes instead of copying its file. A missing
// snapshot brings no reason of its own, so a general input/output error stands in for it and the
// caller has something to show.
bool copySettings(const fs::path& target, std::error_code& reason) {
    const std::optional<std::string> bytes = SettingsStore::get().snapshot();
    if (!bytes) reason = std::make_error_code(std::errc::io_error);
    return bytes && WritePrivateFile(target, *bytes, reason);
}

// The archive grows in a private folder, where nobody can open it before it has its mode. False: the user knows why.
bool packDataFolder(const fs::path& target, RunningOperation& running, QWidget* owner) {
    std::error_code trouble;
    // Made from the target's path, since the finished archive is later renamed to the target, and
    // a plain rename cannot cross from one disk to another.
    const NearbyFolder privately(target, trouble);
    if (!trouble) {
        ArcFile archive;
        archive.path = privately.path / target.filename();
        archive.type = ArchiveTypeCode::Zip;
        // Without encryption the archive holds the files as they are, which is why the closing
        // message names the secrets among them.
        running.choices = {.format = CompressFormat::Zip,
                           .encrypt = false,
                           .zipBySevenZip = false,
                           .faithful = true,
                           .filter = {0, 0}};
        ArcSources sources = GetArc().CollectFiles({UserFolder(UserPlace::Data)}, archive, running);
        if (sources.names.empty()) return false;
        // It tells what is installed here and now. Restored elsewhere or later, it would hide the installation there.
        std::erase_if(sources.names, [&](const ArcName& name) {
            return fs::path(sources.baseFolder) / name.path == InstallRecordPath();
        });
        ArcCommand command = GetArc().MakeCommand(running.kind, archive, running.choices);
        command.baseFolder = sources.baseFolder;
        command.names = sources.names;
        // A failed run leaves `trouble` empty, so the system error box would have nothing to tell;
        // this way out skips it.
        if (GetArc().Command(command, running).code != ArcDone) return false;
        std::error_code ignored;  // fails only on disks that keep no modes, like a file manager's share
        fs::permissions(archive.path, fs::perms::owner_read | fs::perms::owner_write, ignored);
        // The final name comes last, when the archive is complete and its mode is set. The error
        // is fetched right after the rename, before another call can replace it.
        if (RenameOver(archive.path, target) != 0) trouble = lastError();
    }
    // Success passes here too, with `trouble` empty.
    ShowSystemErrorBox(trouble, ToQString(target), owner);
    return !trouble;
}

// Replaces all present settings, so it asks first, with No as the default. The file is read whole
// before the store is touched, and a cancel or a read error changes nothing.
void restoreSettings(QWidget* owner) {
    // 256 times 2 to the 20th, or 268,435,456 bytes: a wrongly chosen huge file is not to be
    // loaded into memory.
    constexpr size_t mostBytes = size_t{256} << 20;
    const std::vector<std::string> chosen = ShowFileDialog({.owner = owner,
                                                            .title = "エクスポートした設定ファイルを指定してください。",
                                                            .start = GetProfileString({"Option", "RegPath"}),
                                                            .types = settingsFiles});
    if (chosen.empty()) return;
    const QString question = ToQString(chosen.front()) +
                             "\n\n今の設定を、FTP の接続先も含めてすべて、保存したときの設定に置き換えます。"
                             "マスターパスワードも保存したときのものに戻ります。よろしいですか？";
    if (AppMessageBox(question, Box::YesNo | Box::Question | Box::SecondDefault, owner) != Button::Yes) return;
    std::error_code trouble;
    const std::optional<std::string> bytes = ReadWholeFile(chosen.front(), mostBytes, trouble);
    if (!bytes || !SettingsStore::get().restore(*bytes)) {
        // Two failures meet here. If reading failed, `trouble` has the reason and the system error
        // box shows it; if it is empty, the bytes were not accepted as settings and this message
        // says so.
        if (!trouble)
            AppMessageBox(ToQString(chosen.front()) + "\n\nKavoro の設定として読み込めません。設定は変わっていません。",
                          Box::Warning, owner);
        ShowSystemErrorBox(trouble, ToQString(chosen.front()), owner);
        return;
    }
    // Tells the running program that its settings have been exchanged. It must follow the restore,
    // or listeners would read the old ones.
    if (CKAVOROApp* application = CKAVOROApp::current()) emit application->settingsApplied();
    AppMessageBox("設定を元に戻しました。ウィンドウの配置は、次に起動したときに元に戻ります。", Box::Information,
                  owner);
}

// What to tell of the saved files. Empty: the user has cancelled or been told.
QString askAndExport(CKAVORODoc& document, QWidget* owner) {
    // Taken before the dialog opens and held to the end, so it also covers a restore. If the
    // operation cannot begin, nothing is asked.
    RunningOperation running(document, OperationKind::Create);
    if (!running) return {};
    running.tab = nullptr;
    const std::string today = FromQString(QDate::currentDate().toString(Qt::ISODate));
    std::error_code trouble;
    // The folder of the last export, as stored further down; the start folder serves until there
    // is one.
    fs::path folder = GetProfileString({"Option", "RegPath"});
    if (folder.empty()) folder = StartFolder();
    const Shown<ExportSettingsDialog> dialog(owner, folder / ("Kavoro" + today + ".sqlite"));
    const int answer = dialog.ask(QDialog::Rejected);
    // A restore ends the export: Restore is not the accepted answer, so the next line returns with
    // nothing to tell.
    if (answer == Restore) restoreSettings(owner);
    if (answer != QDialog::Accepted) return {};

    const fs::path target = dialog->target(), beside = target.parent_path();
    // Only the user's own file was asked about; the data of an earlier export stay.
    const fs::path data = beside / MakeUniqueName(beside, "Kavoro-APPDATA-" + today + ".zip");
    if (!copySettings(target, trouble)) {
        ShowSystemErrorBox(trouble, ToQString(target), owner);
        return {};
    }
    // Joining an empty name adds the closing separator, so "/home/a" is stored as "/home/a/". This
    // comes after the snapshot, so the exported file still holds the earlier folder.
    WriteProfileString({"Option", "RegPath"}, (target.parent_path() / "").string());
    // If packing fails, the settings file just written stays, but no message of success appears.
    if (!packDataFolder(data, running, owner)) return {};
    QString saved = Tr(Str::SettingsSaved, target.string(), data.string());
    // The key of password.dat lies in the keyring, which is not exported.
    if (GetAuthentication() == Authentication::IdentityGate)
        saved +=
            "\n\n※書庫のパスワードは、このコンピューターのキーリングがないと開けません。"
            "ほかのコンピューターへ移すときは、[パスワード マネージャ] の [エクスポート] でも保存してください。";
    QStringList secrets;
    if (IsThere(UserKeyFile())) secrets += "定型圧縮などのパスワードを開く鍵";
    // They may come from encrypted archives.
    const fs::path rescued = UserFolder(UserPlace::Data) / "rescued";
    // On an error is_empty gives false, so a folder that cannot be read counts as filled and the
    // warning is given.
    if (IsThere(rescued) && !fs::is_empty(rescued, trouble)) secrets += "rescued フォルダに残した未保存のファイル";
    if (!secrets.isEmpty())
        saved +=
            "\n\n※2 には、" + secrets.join("と、") + "も、暗号化せずに入っています。ほかの人に渡さないでください。";
    return saved;
}

}  // namespace

// One place shows the result. An empty text covers a cancel, a restore and failures already told,
// so no second box follows them.
void ExportSettings(CKAVORODoc& document, QWidget* owner) {
    if (const QString saved = askAndExport(document, owner); !saved.isEmpty())
        AppMessageBox(saved, Box::Information, owner);
}
