/*
 * Asks for the name of an archive in a small dialog and carries the answer back in the caller's
 * ArchiveNameRequest. The constructor shows the proposal, already changed by the menu choice that
 * was stored last time. Each choice from the menu goes through ApplyArchiveNameChoice(), which
 * lets nameBy() work out the new text of the field. accept() gives the name the archive's
 * extension, checks it, lets settleExisting() ask about a file in the way, and only then writes
 * the name, the history and the choice.
 */
#include "app/dialogs/archive_name_dialog.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QToolButton>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/core/file_dialogs.h"
#include "app/dialogs/name_menu.h"
#include "app/widgets/parts.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

enum Control { FolderField = 1599, NameField = 1333, MenuButton = 1572 };

class ArchiveNameDialog : public QDialog {
public:
    ArchiveNameDialog(QWidget* owner, ArchiveNameRequest& request)
        : QDialog(owner), m_request(request), m_extension(ToQString(request.extension)) {
        setWindowTitle("書庫名を入力");
        // Joining with an empty part ends the shown path with a slash: "/home/x" becomes
        // "/home/x/".
        auto* folder = Numbered(new QLineEdit(ToQString(fs::path(request.folder) / "")), FolderField);
        folder->setReadOnly(true);
        m_name->setMinimumWidth(LetterWidth(fontMetrics()) * 48);
        m_name->setEditText(ToQString(request.name));
        m_name->installEventFilter(this);
        QToolButton* menu = IconButton(MenuButton, "edit-rename", "書庫名の変更");
        menu->setShortcut(Qt::ALT | Qt::Key_V);
        connect(menu, &QToolButton::clicked, this, &ArchiveNameDialog::showMenu);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &ArchiveNameDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);

        auto* nameLabel = new QLabel("ファイル名(&N):");
        nameLabel->setBuddy(m_name);
        auto* layout = new QFormLayout(this);
        layout->addRow("作成先フォルダ:", folder);
        layout->addRow(nameLabel, Row({m_name, menu}, false));
        layout->addRow(ButtonRow({ok, cancel}));

        // Needs the text of the field to be set already, as nameBy() starts from it. Numbers
        // outside 1 to 7 leave the proposal alone.
        const auto stored = static_cast<NameMenu>(GetProfileInt({"ShellExt", "ArcnameMenu"}));
        if (stored > NameMenu::None && stored <= NameMenu::NameAndDate) m_choice = ApplyArchiveNameChoice(stored);
        m_name->setFocus();
        // Comes last because setting a new text drops the selection.
        m_name->lineEdit()->selectAll();
    }

    void accept() override {
        const QString typed = m_name->currentText().trimmed();
        // With ".zip" as the extension, "report" and "report.rar" both become "report.zip", while
        // "report.ZIP" stays.
        const std::string chosen = FromQString(stemOf(typed) + extensionOf(typed));
        // Tests `typed` for being empty, because `chosen` has at least the extension. The
        // comparison refuses a name that the disk of the folder would take only in a changed form.
        if (typed.isEmpty() || typed.contains('/') ||
            SanitizeExtractPath(chosen, fs::path(m_request.folder)) != chosen) {
            AppMessageBox(typed.isEmpty() ? Str::EnterNewArchiveName : Str::NameForbiddenCharacters, Box::Error, this);
            return;
        }
        // On false the dialog either stays open for another name or has already been rejected.
        if (!settleExisting(chosen)) return;
        // The proposal must stay in the request until here, since nameBy() goes back to it for
        // Restore and NameAndDate.
        m_request.name = chosen;
        SaveHistoryCombo(m_name, chosen, {"CompressDirHistory", "File%d"});
        WriteProfileInt({"ShellExt", "ArcnameMenu"}, static_cast<int>(m_choice));
        QDialog::accept();
    }

private:
    bool eventFilter(QObject* watched, QEvent* event) override {
        // The field's keys are offered to HandleNameKey() first; what it does not take goes the
        // usual way.
        return HandleNameKey(m_name->lineEdit(), event) || QDialog::eventFilter(watched, event);
    }

    // Any extension gives way to the archive's own, which stays in the case in which it was typed.
    QString stemOf(const QString& text) const {
        // The double endings are listed because the last line would cut only ".gz" from
        // "backup.tar.gz". The comparison of sizes keeps a name that is nothing but an ending from
        // becoming empty.
        for (const QString& ending : {m_extension, QString(".tar.gz"), QString(".tar.bz2")}) {
            if (text.size() > ending.size() && text.endsWith(ending, Qt::CaseInsensitive))
                return text.chopped(ending.size());
        }
        // "Report 2.1" has no extension in this sense and stays whole.
        return HasExtension(FromQString(text)) ? text.left(text.lastIndexOf('.')) : text;
    }

    QString extensionOf(const QString& text) const {
        return text.endsWith(m_extension, Qt::CaseInsensitive) ? text.right(m_extension.size()) : m_extension;
    }

    // Works out the text for a menu item without changing anything. The items for case start from
    // what is in the field, so that typed changes survive; Date, NameAndDate and Restore do not
    // use its stem.
    QString nameBy(NameMenu wish) const {
        const QString text = m_name->currentText(), stem = stemOf(text), typedExtension = extensionOf(text);
        const QString inner = ToQString(m_request.innerExtension),
                      dated = ToQString(DateForNames()) + inner + m_extension;
        switch (wish) {
            case NameMenu::UpperCase:
                return (stem + typedExtension).toUpper();
            case NameMenu::LowerCase:
                return (stem + typedExtension).toLower();
            case NameMenu::UpperExtension:
                return stem + typedExtension.toUpper();
            case NameMenu::LowerExtension:
                return stem + typedExtension.toLower();
            case NameMenu::Date:
                return dated;
            case NameMenu::NameAndDate: {
                const QString proposed = stemOf(ToQString(m_request.name));
                // Starts from the proposal, so that choosing the item twice does not add a second
                // date. The inner extension moves behind the date: "photo.jpg.xz" becomes
                // "photo_2025-01-03.jpg.xz".
                return (proposed.endsWith(inner) ? proposed.chopped(inner.size()) : proposed) + "_" + dated;
            }
            case NameMenu::Restore:
                return ToQString(m_request.name);
            case NameMenu::ClearHistory:
                return text;
            default:
                return stem + typedExtension;
        }
    }

    // Gives the choice that is to be remembered.
    NameMenu ApplyArchiveNameChoice(NameMenu wish) {
        if (wish == NameMenu::ClearHistory) ClearCompressDirHistory(m_name);
        m_name->setEditText(nameBy(wish));
        // ClearHistory (9) and Restore (10) lie above NameAndDate (7): they act once and are not
        // repeated in the next dialog.
        return wish <= NameMenu::NameAndDate ? wish : NameMenu::None;
    }

    void showMenu() {
        const NameMenu wish = ShowDateMacroMenu(m_name, m_choice);
        // DateFormat is no choice for the name. It leaves m_choice as it is and, once the pattern
        // is confirmed, applies that choice again to show the new date.
        if (wish != NameMenu::DateFormat)
            m_choice = ApplyArchiveNameChoice(wish);
        else if (DateFormatDlgProc(this))
            ApplyArchiveNameChoice(m_choice);
    }

    // The format must be one that can be added to, and the file itself must be of that type,
    // whatever its name says.
    bool canAddTo(const std::string& path) const {
        using enum CompressFormat;
        const CompressFormat kind = m_request.kind;
        std::error_code ignored;
        return (kind == Lzh || kind == Zip || kind == Cab || kind == Rar || kind == SevenZip) &&
               GetArc().GetArcType(path, ignored).type == archiveType(kind);
    }

    // False: the name is not taken.
    bool settleExisting(const std::string& chosen) {
        const std::string path = fs::path(m_request.folder) / chosen;
        // An earlier OK may have left Replace here.
        m_request.existing = CompressPlan::New;
        const bool isSet = m_request.kind == CompressFormat::CabVolumes;  // whose files are called otherwise
        if (isSet || !IsThere(path)) return true;
        std::error_code ignored;
        // A folder can be neither added to nor replaced, so there is nothing to ask.
        if (fs::is_directory(path, ignored)) {
            ShowSystemErrorBox(std::make_error_code(std::errc::is_a_directory), ToQString(path), this);
            return false;
        }
        m_request.existing = CompressPlan::Replace;
        if (!canAddTo(path)) {
            const QString question = Tr(Str::ExistsOverwriteQuestion, chosen);
            // A No keeps the dialog open, so that another name can be typed.
            return AppMessageBox(question, Box::YesNo | Box::Question, this, {.isSeenFirst = true}) == Button::Yes;
        }
        const std::optional<CompressPlan::Existing> wish = AskAddOrReplace(this, chosen);
        m_request.existing = wish.value_or(CompressPlan::Replace);
        // Cancelling this question, unlike a No to the one above, closes the whole dialog.
        if (!wish) reject();
        return wish.has_value();
    }

    // Belongs to the caller and must outlive the dialog.
    ArchiveNameRequest& m_request;
    const QString m_extension;
    QComboBox* m_name = Numbered(MakeNameField(), NameField);
    NameMenu m_choice = NameMenu::None;
};

}  // namespace

bool ArchiveNameDlgProc(QWidget* owner, ArchiveNameRequest& request) {
    return Shown<ArchiveNameDialog>(owner, request).ask(QDialog::Rejected) == QDialog::Accepted;
}

// Also serves the creation dialog. Only an outright No gives Replace, which loses the old
// contents; a box closed in another way counts as cancelled.
std::optional<CompressPlan::Existing> AskAddOrReplace(QWidget* owner, const std::string& name) {
    const QString question = Tr(Str::AddToExistingArchiveQuestion, name) + "その場合、今ある書庫の中身は失われます。\n";
    const int answer = AppMessageBox(question, Box::YesNoCancel | Box::Question, owner, {.isSeenFirst = true});
    if (answer == Button::Yes) return CompressPlan::Add;
    return answer == Button::No ? std::optional(CompressPlan::Replace) : std::nullopt;
}
