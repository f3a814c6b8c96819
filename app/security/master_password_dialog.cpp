#include "app/security/master_password_dialog.h"

#include <QCheckBox>
#include <QFormLayout>
#include <QLineEdit>

#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

using Mode = MasterPasswordMode;
namespace Number = MasterPasswordControl;

constexpr int mostCharacters = 128, mostBytes = 126, fieldLetters = 32;

std::string textOf(const QLineEdit* field) {
    return FromQString(field->text()).substr(0, mostBytes);
}

class MasterPasswordDialog : public QDialog {
public:
    MasterPasswordDialog(QWidget* owner, Mode mode, bool* authenticateOnly)
        : QDialog(owner), m_mode(mode), m_authenticateOnly(authenticateOnly) {
        setWindowTitle(mode == Mode::Change ? Tr(Str::ChangeMasterPassword).remove("(&A)").remove('&')
                                            : Label("マスターパスワードの指定", "Master password"));
        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(20, 20, 20, 16);
        column->setSpacing(14);
        auto* question = new QHBoxLayout;
        question->setSpacing(16);
        question->addWidget(IconLabel("dialog-password"));
        question->addWidget(new QLabel(Label("マスターパスワードを入力してください。", "Enter the master password.")),
                            1);
        column->addLayout(question);
        column->addLayout(fields());
        column->addLayout(buttons());
        column->setSizeConstraint(QLayout::SetFixedSize);
    }

    void accept() override {
        if (!isTypedRightly() || !(m_mode == Mode::Unlock ? unlock() : store())) return;
        if (m_onlyBox) {
            *m_authenticateOnly = m_onlyBox->isChecked();
            WriteProfileInt({"Option", "PassManageAuthOnly"}, *m_authenticateOnly);
        }
        done(Button::Ok);
    }

private:
    QLayout* fields() {
        auto* form = new QFormLayout;
        const auto add = [&](const QString& label, int number) {
            auto* field = Numbered(new QLineEdit, number);
            field->setEchoMode(QLineEdit::Password);
            field->setMaxLength(mostCharacters);
            field->setMinimumWidth(LetterWidth(fontMetrics()) * fieldLetters);
            form->addRow(label, field);
            return field;
        };
        const bool changes = m_mode == Mode::Change;
        if (changes) m_current = add(Label("現在のパスワード(&O):", "&Old password:"), Number::Current);
        m_password = add(changes ? Label("変更後のパスワード(&N):", "&New password:") : Tr(Str::MasterPasswordLabel),
                         Number::Password);
        if (m_mode != Mode::Unlock)
            m_confirmation = add(Label("パスワードの確認(&P):", "Confirm the &password:"), Number::Confirmation);
        if (changes && GetAuthentication() == Authentication::IdentityGate) {  // that key was never typed
            m_current->setText("????????????????");
            m_current->setEnabled(false);
        }

        auto* readable = Numbered(new QCheckBox(Label("パスワードをマスクしない(&N)", "Do not mas&k the password")),
                                  Number::Readable);
        connect(readable, &QCheckBox::toggled, this, [this](bool shown) {
            for (QLineEdit* field : findChildren<QLineEdit*>()) {
                if (field->isEnabled()) field->setEchoMode(shown ? QLineEdit::Normal : QLineEdit::Password);
            }
        });
        form->addRow(QString(), readable);
        if (m_authenticateOnly) {
            m_onlyBox = Numbered(new QCheckBox(Label("認証のみをおこなう(&A)", "&Authenticate only")),
                                 Number::AuthenticateOnly);
            m_onlyBox->setChecked(GetProfileInt({"Option", "PassManageAuthOnly"}) != 0);
            form->addRow(QString(), m_onlyBox);
        }
        return form;
    }

    QLayout* buttons() {
        auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton(Label("キャンセル(&C)", "&Cancel"), this), Button::Cancel);
        auto* help = Numbered(new QPushButton(Label("ヘルプ(&H)", "&Help"), this), Number::Help);
        connect(ok, &QPushButton::clicked, this, [this] { accept(); });
        connect(cancel, &QPushButton::clicked, this, [this] { reject(); });
        connect(help, &QPushButton::clicked, this, [] { ShowOnlineHelp("ARC_MASTERPASS.htm"); });
        return ButtonRow({ok, cancel, help});
    }

    bool refuse(Str text, QLineEdit* field, int icon = Box::Warning) {
        AppMessageBox(Tr(text).trimmed(), icon, this);
        field->setFocus();
        field->selectAll();
        return false;
    }

    bool isTypedRightly() {
        const bool checksCurrent = m_current && m_current->isEnabled();
        if (textOf(m_password).empty()) return refuse(Str::EnterPassword, m_password, Box::Error);
        if (checksCurrent && textOf(m_current).empty()) return refuse(Str::EnterPassword, m_current);
        if (m_confirmation && textOf(m_confirmation).empty()) return refuse(Str::EnterPasswordAgain, m_confirmation);
        if (m_confirmation && textOf(m_confirmation) != textOf(m_password))
            return refuse(Str::WrongPassword, m_confirmation);
        if (checksCurrent && !IsMasterKey(textOf(m_current))) return refuse(Str::WrongMasterPassword, m_current);
        return true;
    }

    // Typing again helps only against a wrong password.
    bool unlock() {
        const StoreResult result = ArcPasswords().unlock(textOf(m_password));
        if (result.code == StoreResult::WrongKey) return refuse(Str::WrongPassword, m_password);
        TellStoreResult(result, this);
        return true;
    }

    bool store() { return ChangeMasterKey(this, textOf(m_password), Authentication::MasterPassword); }

    const Mode m_mode;
    bool* const m_authenticateOnly;
    QLineEdit *m_current = nullptr, *m_password = nullptr, *m_confirmation = nullptr;
    QCheckBox* m_onlyBox = nullptr;
};

}  // namespace

void ShowMasterPasswordDialog(QWidget* owner, MasterPasswordMode mode, bool* authenticateOnly) {
    Shown<MasterPasswordDialog>(owner, mode, authenticateOnly).ask(Button::Cancel);
}
