/*
 * Keeps the master password in memory and uses it to seal and open the logins of the stored sites.
 * Nothing records whether a password is right: it counts as right when it opens at least one
 * stored login, or when none is stored. HoldsFtpMasterPassword() repeats that test on each call
 * and forgets a password that no longer fits, so the functions here ask it before they use the
 * password. Changing the password seals the stored sites anew in one transaction, and only then
 * the sites in memory and the password held.
 */
#include "app/sites/site_logins.h"

#include <algorithm>

#include "app/security/master_password_form.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/secrets/cipher.h"
#include "common/settings/profile.h"

namespace {

// An empty string means that no master password is held.
std::string& masterPassword() {
    static std::string held;
    return held;
}

// One login that it opens is enough: a damaged one must not lock the others away.
bool fitsStoredLogins(const std::string& password) {
    const std::vector<CMyFtp> sites = LoadFtpSites();
    // Without sealed logins there is nothing to test against, so whatever is typed fits.
    return !HasSealedLogins() || std::any_of(sites.begin(), sites.end(), [&](const CMyFtp& site) {
        return !site.sealedUser.empty() && CallCryptAes(password, site.sealedUser);
    });
}

// An empty block means that nothing was stored, and succeeds unchanged. Otherwise the block is
// replaced only when both opening and sealing worked, and the readable text is cleansed either
// way.
bool resealBlock(std::string& block, const std::string& old, const std::string& next) {
    if (block.empty()) return true;
    std::optional<std::string> text = CallCryptAes(old, block);
    const std::optional<std::string> sealed = text ? CryptAesBuffer(next, *text) : std::nullopt;
    if (text) Cleanse(*text);
    if (sealed) block = *sealed;
    return sealed.has_value();
}

bool reseal(CMyFtp& site, const std::string& old, const std::string& next) {
    return resealBlock(site.sealedUser, old, next) && resealBlock(site.sealedPassword, old, next);
}

// All or nothing, or two passwords would be in use. Gives the reason against it.
std::optional<QString> resealStoredSites(const std::string& old, const std::string& next) {
    ProfileTransaction together;
    for (CMyFtp& site : LoadFtpSites()) {
        // These sites are copies, so one that fails halfway is dropped with the return, before the
        // commit is reached.
        if (!reseal(site, old, next))
            return ToQString("'" + site.name +
                             "' のログイン情報を読めないため、マスターパスワードを変更しませんでした。");
        SaveFtpSite(site);
    }
    return together.commit() ? std::nullopt : std::optional(QString("設定を保存できませんでした。"));
}

MasterPasswordForm::Options formOptions(MasterPasswordMode mode, bool masked) {
    return {.mode = mode,
            .title = "FTP マスターパスワードの指定",
            .helpTopic = "OPT_FTP_MASTERPASS.htm",
            .note = mode == MasterPasswordMode::Unlock
                        ? QString()
                        : "ユーザ名とパスワードは、このパスワードで暗号化して保存されます。\n"
                          "マスターパスワード自体はどこにも保存されません。",
            .masked = masked};
}

// Another window may have changed the master password since the site was loaded.
void refreshLogin(CMyFtp& site) {
    // A login that the held password opens is up to date. Otherwise the stored site of the same
    // name and host supplies both blocks, as they are sealed with the same password.
    if (CallCryptAes(masterPassword(), site.sealedUser)) return;
    for (const CMyFtp& stored : LoadFtpSites()) {
        if (stored.name != site.name || stored.host != site.host) continue;
        site.sealedUser = stored.sealedUser;
        site.sealedPassword = stored.sealedPassword;
    }
}

class UnlockDialog : public MasterPasswordForm {
public:
    explicit UnlockDialog(QWidget* owner)
        : MasterPasswordForm(owner, formOptions(MasterPasswordMode::Unlock, GetProfileInt({"FtpSite", "MaskPass"}))) {}

private:
    bool isCurrent(const std::string& password) override { return fitsStoredLogins(password); }

    bool take(const std::string& password) override {
        // Held untested here. UnlockFtpLogins() then calls HoldsFtpMasterPassword(), which forgets
        // it again if it opens no stored login.
        masterPassword() = password;
        return true;
    }
};

class ChangeDialog : public MasterPasswordForm {
public:
    ChangeDialog(QWidget* owner, const std::vector<CMyFtp*>& loaded, bool masked)
        : MasterPasswordForm(owner,
                             formOptions(HasSealedLogins() || HoldsFtpMasterPassword() ? MasterPasswordMode::Change
                                                                                       : MasterPasswordMode::Set,
                                         masked)),
          m_loaded(loaded) {
        if (HoldsFtpMasterPassword()) showCurrent(ToQString(masterPassword()), true);
    }

private:
    bool isCurrent(const std::string& password) override { return fitsStoredLogins(password); }

    bool take(const std::string& password) override {
        const std::string old = current();  // which is known by the stored logins, and these change
        // The stored sites go first: if they fail, the loaded ones and the held password are still
        // the old ones, and the form stays open.
        if (const std::optional<QString> reason = resealStoredSites(old, password)) {
            AppMessageBox(*reason, Box::Error, this);
            return false;
        }
        // Sites not stored yet are sealed with the old password too, and nothing could open them
        // once it is gone.
        for (CMyFtp* site : m_loaded) reseal(*site, old, password);
        ForgetFtpMasterPassword();
        masterPassword() = password;
        return true;
    }

    // Only a reference, so the caller's vector must outlive the dialog, as it does in
    // OnMasterPassword().
    const std::vector<CMyFtp*>& m_loaded;
};

}  // namespace

bool HasSealedLogins() {
    const std::vector<CMyFtp> sites = LoadFtpSites();
    return std::any_of(sites.begin(), sites.end(), [](const CMyFtp& site) { return !site.sealedUser.empty(); });
}

// Another running program may have changed it.
bool HoldsFtpMasterPassword() {
    if (!masterPassword().empty() && !fitsStoredLogins(masterPassword())) ForgetFtpMasterPassword();
    return !masterPassword().empty();
}

void ForgetFtpMasterPassword() {
    Cleanse(masterPassword());
}

bool UnlockFtpLogins(QWidget* owner) {
    // A wrong password is forgotten by the time the message appears. Its Yes starts another round,
    // and its No leaves the loop with true and no password held.
    while (HasSealedLogins() && !HoldsFtpMasterPassword()) {
        if (Shown<UnlockDialog>(owner).ask(Button::Cancel) != Button::Ok) return false;
        if (HoldsFtpMasterPassword()) break;
        const BoxExtras extras{.yes = "再入力(&R)", .no = "使わずに続行(&G)"};
        if (AppMessageBox(Str::WrongMasterPassword, Box::YesNo | Box::Error, owner, extras) == Button::No) break;
    }
    return true;
}

bool ReadSiteCredentials(QWidget* owner, CMyFtp& site) {
    // A user name that is already there wins over the sealed one, so a typed login is not
    // overwritten.
    if (site.user.empty() && !site.sealedUser.empty()) {
        if (!UnlockFtpLogins(owner)) return false;
        if (HoldsFtpMasterPassword()) {
            refreshLogin(site);
            // A block that cannot be opened gives an empty field, not a failure.
            site.user = CallCryptAes(masterPassword(), site.sealedUser).value_or("");
            site.password = CallCryptAes(masterPassword(), site.sealedPassword).value_or("");
        }
    }
    // Runs for sites without a sealed login as well, since the key file does not depend on the
    // master password.
    LoadPrivateKeyPath(site);
    return true;
}

void SealSiteCredentials(CMyFtp& site) {
    if (site.user.empty() || !HoldsFtpMasterPassword()) return;
    const std::optional<std::string> user = CryptAesBuffer(masterPassword(), site.user);
    // An empty password is kept as an empty block, which resealBlock() passes over and
    // StoreCorrectedLogin() takes for "not stored".
    const std::optional<std::string> password =
        site.password.empty() ? "" : CryptAesBuffer(masterPassword(), site.password);
    // Both blocks are replaced or neither, so a new user name is not paired with an old password.
    if (!user || !password) return;
    site.sealedUser = *user;
    site.sealedPassword = *password;
}

void StoreCorrectedLogin(CMyFtp corrected) {
    if (!HoldsFtpMasterPassword()) return;
    for (CMyFtp& stored : LoadFtpSites()) {
        if (stored.path() != corrected.path() || stored.host != corrected.host || stored.sealedPassword.empty())
            continue;
        SealSiteCredentials(corrected);
        // Only the login moves into the stored site. Its other settings stay as they were stored,
        // whatever the corrected copy holds.
        stored.sealedUser = corrected.sealedUser;
        stored.sealedPassword = corrected.sealedPassword;
        SaveFtpSite(stored);
    }
}

void OnMasterPassword(QWidget* owner, const std::vector<CMyFtp*>& loaded, bool masked) {
    Shown<ChangeDialog>(owner, loaded, masked).ask(Button::Cancel);
}
