/*
 * Asks for the key to something encrypted, which is either a typed password or the path of a key
 * file. Two radio buttons decide which of the fields counts, and key() turns either into one
 * string, with KeyFileMark in front of a path. accept keeps the dialog open while that string is
 * empty. AskPasswordOrKeyFile hands the string to the caller.
 */
#include <QFileDialog>
#include <QRadioButton>

#include "common/archives/key_file.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "engine/dialogs/dialog.h"
#include "engine/dialogs/password_edit.h"
#include "engine/dialogs/questions.h"

namespace {

constexpr int passwordField = 1005, fileField = 1006, passwordChoice = 1007, fileChoice = 1008, browseButton = 1010;
// Counted in characters of the field, not in bytes. It limits the password only, not the path of a
// key file.
constexpr int longestPassword = 128;

class KeyDialog : public EngineDialog {
public:
    KeyDialog(QWidget* owner, const std::string& name, bool wrong) : EngineDialog(owner, "パスワードの入力") {
        QString question = QString("'%1'\n\nは暗号化されています。").arg(ToQString(name));
        if (wrong) question += "\n" + Tr(Str::WrongPassword);
        addQuestion(IconLabel("dialog-password"), new TextPane(question, 8));

        auto* byPassword = Numbered(new QRadioButton("パスワード(&P)"), passwordChoice);
        auto* browse = Numbered(new QPushButton("参照(&B)"), browseButton);
        QCheckBox* show = UnmaskBox(m_password);
        m_password->setMaxLength(longestPassword);
        // Push buttons in a dialog are auto-default, so Enter could otherwise open the file dialog
        // instead of pressing OK.
        browse->setAutoDefault(false);
        auto* grid = new QGridLayout;
        grid->setColumnMinimumWidth(0, 16);
        grid->setColumnMinimumWidth(1, 260);
        grid->addWidget(byPassword, 0, 0, 1, 3);
        grid->addWidget(m_password, 1, 1, 1, 2);
        grid->addWidget(show, 2, 1, 1, 2);
        grid->addWidget(m_byFile, 3, 0, 1, 3);
        grid->addWidget(m_file, 4, 1);
        grid->addWidget(browse, 4, 2);
        column->addLayout(grid);
        auto* ok = Numbered(new QPushButton("&OK", this), okButton);
        connect(ok, &QPushButton::clicked, this, [this] { accept(); });
        column->addLayout(ButtonRow({ok, addAnswer(CancelText(), cancelButton)}));

        // The radio buttons exclude each other, so a choice of the key file also toggles this one,
        // and one connection serves both directions.
        connect(byPassword, &QRadioButton::toggled, this, [=, this](bool on) {
            for (QWidget* each : std::initializer_list<QWidget*>{m_password, show}) each->setEnabled(on);
            for (QWidget* each : std::initializer_list<QWidget*>{m_file, browse}) each->setEnabled(!on);
        });
        connect(browse, &QPushButton::clicked, this, [this] {
            const QString chosen =
                QFileDialog::getOpenFileName(this, Tr(Str::ChooseKeyFile), m_file->text(), "All files (*)");
            // A cancelled file dialog returns an empty string, which must not wipe out the path
            // chosen before.
            if (!chosen.isEmpty()) m_file->setText(chosen);
        });
        // Must come after the connection above: the toggled signal it sends is what disables the
        // file field and its button at the start.
        byPassword->setChecked(true);
        m_password->setFocus();
    }

    // An empty path gives an empty string without the mark. accept can therefore test both choices
    // in the same way.
    std::string key() const {
        if (!m_byFile->isChecked()) return FromQString(m_password->text());
        return m_file->text().isEmpty() ? "" : std::string(KeyFileMark) + FromQString(m_file->text());
    }

    void accept() override {
        if (!key().empty()) return done(okButton);
        const bool wantsFile = m_byFile->isChecked();
        // The message and the focus follow the selected choice, so the user lands in the field
        // that is still empty.
        AppMessageBox(Tr(wantsFile ? Str::ChooseKeyFile : Str::EnterPassword), Box::Warning, this);
        (wantsFile ? m_file : m_password)->setFocus();
    }

private:
    QLineEdit *m_password = Numbered(PasswordField(), passwordField), *m_file = Numbered(new QLineEdit, fileField);
    QRadioButton* m_byFile = Numbered(new QRadioButton("キーファイル入力(&K)"), fileChoice);
};

}  // namespace

ZelborAnswer AskPasswordOrKeyFile(QWidget* owner, const std::string& name, bool wrong, std::string& password) {
    const Shown<KeyDialog> dialog(owner, name, wrong);
    const bool isGiven = dialog.ask(cancelButton) == okButton;
    // Overwritten in either case, so after a cancel the caller's string holds no earlier password.
    password = isGiven ? dialog->key() : std::string();
    return isGiven ? ZelborYes : ZelborCancel;
}
