/*
 * Fits the master password form to the password manager. The form checks the fields and asks
 * isCurrent and isKnownFromBefore about the spelling, then hands the password to take(). That
 * unlocks through UnlockPasswords, or sets and changes through ChangeMasterKey. If the caller
 * wants to know about authenticating only, a check box is added, whose state is returned and
 * stored after success.
 */
#include "app/security/master_password_dialog.h"

#include <QCheckBox>

#include "app/security/arc_passwords.h"
#include "app/security/master_key.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

using Mode = MasterPasswordMode;

class MasterPasswordDialog : public MasterPasswordForm {
public:
    MasterPasswordDialog(QWidget* owner, Mode mode, bool* authenticateOnly)
        : MasterPasswordForm(owner, {mode, "マスターパスワードの指定", "ARC_MASTERPASS.htm"}),
          m_mode(mode),
          m_authenticateOnly(authenticateOnly) {
        // The field is filled but not editable, so the form does not compare its text with the
        // key.
        if (mode == Mode::Change && GetAuthentication() == Authentication::IdentityGate)
            showCurrent("????????????????", false);  // that key was never typed
        // m_onlyBox then stays null, and take() relies on that before it writes through the
        // pointer.
        if (!authenticateOnly) return;
        m_onlyBox = Numbered(new QCheckBox("認証のみをおこなう(&A)"), MasterPasswordControl::AuthenticateOnly);
        m_onlyBox->setChecked(GetProfileInt({"Option", "PassManageAuthOnly"}) != 0);
        addOption(m_onlyBox);
    }

private:
    // A newer one than that of restored settings opens only the file (UnlockPasswords).
    bool isCurrent(const std::string& password) override {
        // When changing, only IsMasterKey decides, and the file is not tried.
        return IsMasterKey(password) || (m_mode == Mode::Unlock && PasswordFile().isOpenedBy(password));
    }

    // When the settings were lost, and the file was not.
    bool isKnownFromBefore(const std::string& password) override {
        return m_mode == Mode::Set && PasswordFile().isOpenedBy(password);
    }

    bool take(const std::string& password) override {
        // On failure the dialog stays open, and the box's state is neither returned nor stored.
        if (!(m_mode == Mode::Unlock ? unlock(password)
                                     : ChangeMasterKey(this, password, Authentication::MasterPassword)))
            return false;
        if (m_onlyBox) {
            *m_authenticateOnly = m_onlyBox->isChecked();
            WriteProfileInt({"Option", "PassManageAuthOnly"}, *m_authenticateOnly);
        }
        return true;
    }

    // Typing again helps only against a wrong password.
    bool unlock(const std::string& password) {
        const StoreResult result = UnlockPasswords(password);
        if (result.code == StoreResult::WrongKey) return refusePassword(Str::WrongPassword);
        TellStoreResult(result, this);
        // Closes the dialog after other failures too; askForKey then sees from ArcPasswords() that
        // no key is held.
        return true;
    }

    const Mode m_mode;
    // Belongs to the caller and must outlive the dialog; null when the box is not wanted.
    bool* const m_authenticateOnly;
    QCheckBox* m_onlyBox = nullptr;
};

}  // namespace

void ShowMasterPasswordDialog(QWidget* owner, MasterPasswordMode mode, bool* authenticateOnly) {
    Shown<MasterPasswordDialog>(owner, mode, authenticateOnly).ask(Button::Cancel);
}
