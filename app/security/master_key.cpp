/*
 * Obtains, changes and erases the master key on the user's behalf, while ArcPasswords() holds it.
 * LoadMasterKey tries ArcPasswords() first, and then askForKey turns to the dialog or the identity
 * gate, both of which end in UnlockPasswords. A key that the user gave, a changed key and a reset
 * are each followed by BroadcastPasswordData. TellStoreResult stands between the steps and decides
 * whether the next one is taken.
 */
#include "app/security/master_key.h"

#include <utility>

#include "app/security/arc_passwords.h"
#include "app/security/master_password_dialog.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/modules/identity_gate.h"
#include "common/modules/modules.h"
#include "common/secrets/cipher.h"

namespace {

bool askForKey(QWidget* owner, bool* authenticateOnly) {
    if (GetMasterKeyState() == MasterKeyState::Legacy) {
        // Its lock has gone before the user reads a message: other programs would stand still as long.
        const StoreResult converted = PasswordFile().convertLegacyKey();
        if (!TellStoreResult(converted, owner)) return false;
    }
    if (GetAuthentication() == Authentication::MasterPassword) {
        ShowMasterPasswordDialog(owner, MasterPasswordMode::Unlock, authenticateOnly);
    } else if (const auto key = AuthenticateWithHello(owner)) {
        TellStoreResult(UnlockPasswords(*key), owner);
    }
    // Neither the dialog nor the gate reports back here, so what counts is whether the key is held
    // now.
    return ArcPasswords().HasMasterKey();
}

}  // namespace

bool LoadMasterKey(QWidget* owner, bool* authenticateOnly) {
    if (ArcPasswords().RequestMasterKey()) return true;
    if (GetMasterKeyState() == MasterKeyState::None || !HasDisplay() || !askForKey(owner, authenticateOnly))
        return false;
    // Reached only with a key that the user has just given; one that RequestMasterKey obtained is
    // not broadcast again.
    ArcPasswords().BroadcastPasswordData();
    return true;
}

bool LoadMasterKeyOnce(QWidget* owner, bool& hasDeclined) {
    // After a refusal the quiet ways are still tried, and a key found by them clears hasDeclined.
    // Callers pass the same variable each time and start it as false.
    const bool isLoaded = hasDeclined ? ArcPasswords().RequestMasterKey() : LoadMasterKey(owner);
    hasDeclined = !isLoaded;
    return isLoaded;
}

StoreResult UnlockPasswords(const std::string& key) {
    const StoreResult result = ArcPasswords().unlock(key);
    // Two results lead on to storing the same key anew: Damaged, and WrongKey when the file opens
    // with it. Any other result, success included, is returned as it is.
    const bool hasLostItsFile = result.code == StoreResult::Damaged;
    const bool hasOnlyTheFile = result.code == StoreResult::WrongKey && PasswordFile().isOpenedBy(key);
    if (!hasLostItsFile && !hasOnlyTheFile) return result;
    return ArcPasswords().SetMasterPassword(key, GetAuthentication());
}

bool ChangeMasterKey(QWidget* owner, const std::string& key, Authentication way) {
    if (!TellStoreResult(ArcPasswords().SetMasterPassword(key, way), owner)) return false;
    ArcPasswords().BroadcastPasswordData();
    return true;
}

bool ResetPasswordManager(QWidget* owner) {
    // With nothing stored there is nothing to lose, so this succeeds without a question.
    if (GetMasterKeyState() == MasterKeyState::None) return true;
    constexpr int flags = Box::YesNoCancel | Box::Question | Box::SecondDefault;
    if (AppMessageBox(Str::ResetPasswordManagerQuestion, flags, owner) != Button::Yes) return false;
    if (!TellStoreResult(ArcPasswords().reset(), owner)) return false;
    ArcPasswords().BroadcastPasswordData();
    return true;
}

void SaveWaitingPasswords() {
    const QString warning = "保存できていないパスワードがあります。このまま終了すると失われます。";
    while (!TellStoreResult(ArcPasswords().SavePasswordFile())) {
        if (AppMessageBox(warning, Box::RetryCancel | Box::Warning) != Button::Retry) return;
        // A missing key may be what prevents the saving, so it is asked for before the next try.
        // Declining it leads back to the save, and to the warning if that fails again.
        LoadMasterKey(nullptr);
    }
}

std::optional<std::string> AuthenticateWithHello(QWidget* owner) {
    ModuleTrouble ignored;
    const auto gate = LoadArcLibrary("Palmgate.dll", nullptr, 0, ignored);
    const auto authenticate = gate ? gate->function<decltype(Authenticate)>("Authenticate") : nullptr;
    if (!authenticate) {
        static bool told = false;  // every encrypted archive would bring it up again
        if (!std::exchange(told, true)) AppMessageBox("Cannot load palmgate.so", Box::Information, owner);
        return std::nullopt;
    }
    if (AppMessageBox(Str::WindowsHelloQuestion, Box::OkCancel | Box::Information, owner) != Button::Ok)
        return std::nullopt;
    // The gate writes its text into this zeroed room. The key is what stands before the first
    // zero, and an empty one counts as no key.
    std::string buffer(IdentityTextRoom, 0);
    authenticate(buffer.data());
    const std::string key = buffer.c_str();
    // Wipes the room once the key is copied; the key lives on in the returned string.
    Cleanse(buffer);
    return key.empty() ? std::nullopt : std::optional(key);
}
