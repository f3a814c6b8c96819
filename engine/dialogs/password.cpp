/*
 * Asks for the password of an encrypted item, which the user can also skip or cancel. OK goes
 * through accept, which closes the dialog only for a password that is neither empty nor longer
 * than the caller's limit. AskPassword turns the button's number into an answer and hands the
 * password back.
 */
#include <QLineEdit>

#include "common/look/message_box.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/dialog.h"
#include "engine/dialogs/password_edit.h"
#include "engine/dialogs/questions.h"

namespace {

class PasswordDialog : public EngineDialog {
public:
    PasswordDialog(QWidget* owner, const std::string& name, bool wrong, const std::string& old, size_t longest)
        : EngineDialog(owner, "パスワードの入力"), m_longest(longest) {
        const QString question =
            QString("'%1'\n\nは暗号化されています。パスワードを入力してください。").arg(ToQString(name));
        addQuestion(IconLabel("dialog-password"), Numbered(new TextPane(question, 8), AskPasswordControl::Question));
        m_edit = Numbered(PasswordField(ToQString(old)), AskPasswordControl::Password);
        QVBoxLayout* field = addField("&Password:", m_edit);
        if (wrong) {
            auto* message = new QHBoxLayout;
            message->addWidget(IconLabel("dialog-error", 16));
            auto* text = new QLabel(Tr(Str::WrongPassword));
            text->setObjectName("wrong");
            message->addWidget(text, 1);
            field->addLayout(message);
        }
        field->addWidget(UnmaskBox(m_edit));

        auto* ok = Numbered(new QPushButton("&OK", this), okButton);
        connect(ok, &QPushButton::clicked, this, [this] { accept(); });
        column->addLayout(ButtonRow(
            {ok, addAnswer(CancelText(), cancelButton), addAnswer("スキップ(&S)", AskPasswordControl::Skip)}));
        column->setSizeConstraint(QLayout::SetFixedSize);

        m_edit->setFocus();
        // An old password is selected as a whole, so typing replaces it and Enter takes it again.
        m_edit->selectAll();
    }

    std::string password() const { return FromQString(m_edit->text()); }

    // Password managers clear the clipboard soon, so that pasting may give nothing. That is no wish to skip the item.
    void accept() override {
        if (password().empty()) return refuse(Tr(Str::EnterPassword));
        // The limit is in bytes: three Japanese characters take 9 in UTF-8 and are refused if 8
        // are allowed.
        if (password().size() <= m_longest) return done(okButton);
        refuse(QString("パスワードが長すぎます。%1 バイト以内で入力してください。").arg(m_longest));
    }

private:
    // done is not called here, so the dialog stays open for another try.
    void refuse(const QString& why) {
        AppMessageBox(why, Box::Warning, this);
        m_edit->setFocus();
        m_edit->selectAll();
    }

    size_t m_longest;
    QLineEdit* m_edit;
};

}  // namespace

ZelborAnswer AskPassword(QWidget* owner, const std::string& name, bool wrong, std::string& password, size_t longest) {
    // A password that has just failed is not offered again. Otherwise the field starts with what
    // the caller passed in, which has to be read before the next lines overwrite it.
    const Shown<PasswordDialog> dialog(owner, name, wrong, wrong ? std::string() : password, longest);
    const int answer = dialog.ask(cancelButton);
    // After skipping or cancelling the caller's string is empty.
    password = answer == okButton ? dialog->password() : std::string();
    return answer == okButton ? ZelborYes : answer == AskPasswordControl::Skip ? ZelborNo : ZelborCancel;
}
