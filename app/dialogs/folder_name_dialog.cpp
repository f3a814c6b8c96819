/*
 * Asks for one folder name and returns it as text; nothing on disk is created or renamed here.
 * Creating and renaming share the window, and the flag decides its words, the proposed name and
 * the folder against which the name is checked. OK closes the dialog only if the name passes that
 * check, so a result with text in it has passed, and cancelling gives an empty string.
 */
#include "app/dialogs/folder_name_dialog.h"

#include <QLineEdit>
#include <QVBoxLayout>

#include "app/dialogs/control_numbers.h"
#include "common/files/disk_names.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

// One name, and one that the disk takes.
bool IsFolderName(const std::string& name, const std::string& folder) {
    // A slash would make this a path of several parts, and the two dot names stand for folders
    // that exist already. A name that sanitizing would alter is refused, not quietly replaced.
    const bool isOne = !name.empty() && name != "." && name != ".." && name.find('/') == std::string::npos;
    return isOne && SanitizeExtractPath(name, std::filesystem::path(folder)) == name;
}

class FolderNameDialog : public QDialog {
public:
    // With `rename`, the check runs against the folder above, where the new name will stand.
    FolderNameDialog(QWidget* owner, const std::string& folder, bool rename)
        : QDialog(owner), m_folder(rename ? UpToLastPart(folder) : folder) {
        setWindowTitle(rename ? "フォルダ名変更" : "新規フォルダ作成");
        m_name = Numbered(new QLineEdit, FolderNameControl::Name);
        m_name->setText(ToQString(rename ? LastPart(folder) : MakeUniqueName(folder, GetText(Str::NewFolderName))));
        m_name->selectAll();
        DropLineBreaks(m_name);
        m_name->setMinimumWidth(36 * LetterWidth(fontMetrics()));
        const QString task = rename ? "新しい名前を指定してください。" : "の下にフォルダを作成します。";
        auto* text = new QVBoxLayout;
        text->addWidget(Numbered(new TextPane(ToQString(folder), 3), FolderNameControl::Parent));
        text->addWidget(Numbered(new QLabel(task), FolderNameControl::Task));
        text->addWidget(m_name);
        auto* top = new QHBoxLayout;
        top->setSpacing(16);
        top->addWidget(Numbered(IconLabel("dialog-question"), FolderNameControl::Icon), 0, Qt::AlignTop);
        top->addLayout(text, 1);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &FolderNameDialog::finish);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 16, 20, 16);
        layout->setSpacing(14);
        layout->addLayout(top);
        layout->addLayout(ButtonRow({ok, cancel}));
        m_name->setFocus();
    }
    // The check and the caller both get the name through this conversion, so what was checked is
    // what is returned.
    std::string name() const { return NfdToNfcName(FromQString(m_name->text())); }

private:
    void finish() {
        if (IsFolderName(name(), m_folder)) return accept();
        AppMessageBox(Str::NameForbiddenCharacters, Box::Error, this);
        m_name->setFocus();
    }

    std::string m_folder;
    QLineEdit* m_name;
};

}  // namespace

std::string FolderNameDlgProc(QWidget* owner, const std::string& folder, bool rename) {
    const Shown<FolderNameDialog> dialog(owner, folder, rename);
    // Rejected is 0, so cancelling takes the empty branch.
    return dialog.ask(0) ? dialog->name() : std::string();
}
