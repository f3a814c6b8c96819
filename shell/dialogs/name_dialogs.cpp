/*
 * Asks for a file name in a small modal dialog that stays open until the name passes a check or
 * the user cancels. The two public functions build a NameDialog, add what is special to them and
 * hand ask a check, which accept runs at each OK. The check shows its own message, and the dialog
 * then selects the text for another try.
 */
#include "shell/dialogs/name_dialogs.h"

#include <QLineEdit>
#include <functional>

#include "common/desktop/dialogs/side_program.h"
#include "common/files/disk_names.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace fs = std::filesystem;

namespace {

class NameDialog : public QDialog {
public:
    NameDialog(const QString& title, const QString& icon, const QString& text, const std::string& name) {
        setWindowTitle(title);
        field->setText(ToQString(name));
        field->selectAll();
        DropLineBreaks(field);
        field->setMinimumWidth(LetterWidth(fontMetrics()) * 48);
        grid->setSizeConstraint(QLayout::SetFixedSize);
        grid->setSpacing(10);
        grid->addWidget(IconLabel(icon), 0, 0, 2, 1, Qt::AlignTop);
        grid->addWidget(new QLabel(text), 0, 1);
        row->addWidget(field);
        grid->addLayout(row, 1, 1);
    }

    // `isGood` tells the user what is wrong, if anything.
    std::optional<std::string> ask(QLayout* buttons, std::function<bool(const std::string&)> isGood) {
        grid->addLayout(buttons, 2, 0, 1, 2);
        m_isGood = std::move(isGood);
        field->setFocus();
        return RunDialog(this) == Accepted ? std::optional(FromQString(field->text())) : std::nullopt;
    }

    // The OK button ends here, so a refused name never closes the dialog. Cancelling goes through
    // reject and skips the check.
    void accept() override {
        if (m_isGood(FromQString(field->text()))) return QDialog::accept();
        field->setFocus();
        field->selectAll();
    }

    QGridLayout* grid = new QGridLayout(this);
    QHBoxLayout* row = new QHBoxLayout;
    QLineEdit* field = Numbered(new QLineEdit, nameField);

private:
    std::function<bool(const std::string&)> m_isGood;
};

bool isAllowed(const fs::path& folder, const std::string& name, Str refusal, QWidget* owner) {
    // The slash needs its own test because SanitizeExtractPath works on whole paths and would let
    // "a/b" through. A name that it would alter counts as forbidden, so the user gets exactly the
    // name typed or a refusal.
    if (name.find('/') == name.npos && SanitizeExtractPath(name, folder) == name) return true;
    AppMessageBox(refusal, Box::Error, owner);
    return false;
}

std::string withoutLastBlanks(const std::string& name) {
    // For a name of blanks only, find_last_not_of gives npos, and npos + 1 wraps to 0, so the
    // result is empty. "what? " becomes "what?".
    return name.substr(0, name.find_last_not_of(' ') + 1);
}

}  // namespace

std::optional<std::string> AskNewFolderName(const fs::path& folder, const std::string& proposed) {
    NameDialog dialog("フォルダを作成して解凍", "folder", "以下のフォルダを作成し、そこへ解凍します。", proposed);
    const auto name = dialog.ask(OkCancelRow(&dialog), [&](const std::string& typed) {
        const std::string name = withoutLastBlanks(typed);
        if (!name.empty()) return isAllowed(folder, name, Str::FolderNameHasForbiddenCharacters, &dialog);
        AppMessageBox(Str::EnterFolderName, Box::Error, &dialog);
        // An empty entry brings the proposal back, and accept then selects it.
        dialog.field->setText(ToQString(proposed));
        return false;
    });
    // The check saw the name without its last blanks, but ask returns the text of the field, so
    // they are cut again here.
    return name ? std::optional(withoutLastBlanks(*name)) : std::nullopt;
}

std::optional<std::string> AskLinkName(const fs::path& folder, const std::string& taken) {
    NameDialog dialog("リンク名の指定", "dialog-question",
                      "作成先には同じ名前のファイルが存在します。\n下記のファイル名以外のリンク名を指定してください。",
                      taken);
    auto* label = new QLabel("リンク名(&F):");
    // The buddy makes the label's access key F move the focus to the field.
    label->setBuddy(dialog.field);
    dialog.row->insertWidget(0, label);
    return dialog.ask(OkCancelRow(&dialog, "&OK", "キャンセル(&C)"), [&](const std::string& name) {
        // An empty or unchanged name is refused without a message; the dialog just stays open with
        // the text selected.
        return !name.empty() && name != taken && isAllowed(folder, name, Str::LinkNameHasForbiddenCharacters, &dialog);
    });
}
