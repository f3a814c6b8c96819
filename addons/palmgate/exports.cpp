/*
 * Releases the key kept in the keyring once the user has proved who they are through PAM.
 * Authenticate calls releaseSecret, which looks for a keyring, has verifyUser show the dialog
 * while a worker talks to PAM, and then fetches the key on a worker. Authenticate returns 0 either
 * way, so the outcome shows in the buffer, which is written when there is a key.
 */
#include <exception>

#include "addons/palmgate/gate_dialog.h"
#include "addons/palmgate/pam_check.h"
#include "common/desktop/install_record.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/identity_gate.h"
#include "common/secrets/cipher.h"
#include "common/secrets/keyring.h"
#include "common/secrets/stored_master_key.h"

namespace {

PamVerdict askUntilVerified(GateDialog& dialog) {
    const PamConversation conversation = {
        [&](const std::string& prompt, bool secret) { return dialog.ask(prompt, secret); },
        [&](const std::string& text) { dialog.tell(ToQString(text)); }};
    for (;;) {
        const PamVerdict verdict = CheckUserWithPam(conversation);
        // Comes before the verdict is looked at: whoever cancels while PAM is still working gets
        // no key, even if PAM then agrees.
        if (dialog.cancelled) return PamVerdict::Cancelled;
        // Only a wrong answer is worth another round. Unavailable came without a question, so
        // repeating it would loop with nothing for the user to do.
        if (verdict != PamVerdict::WrongAnswer) return verdict;
        dialog.tell(Tr(Str::WrongPassword));
    }
}

bool verifyUser(QWidget* owner) {
    GateDialog dialog(owner);
    dialog.show();
    const PamVerdict verdict = RunOnWorker([&] { return askUntilVerified(dialog); }, &dialog.cancelled);
    dialog.hide();
    if (verdict == PamVerdict::Unavailable) {
        AppMessageBox("このシステムではユーザ認証 (PAM) を利用できません。", Box::Warning, owner);
    }
    return verdict == PamVerdict::Verified;
}

// A key is made only when the gate is switched on. Later a new one would open nothing.
KeyringAnswer keyFromKeyring() {
    const std::string purpose = "password manager";
    return GetAuthentication() == Authentication::IdentityGate ? FindKeyringKey(purpose, IsMasterKey)
                                                               : ObtainKeyringKey(purpose);
}

// As on a new computer, where the settings came along and the keyring did not: until the reset nothing can be imported.
std::string refusalText(KeyringAnswer::State state) {
    const std::string text = KeyringTroubleText(state);
    if (state != KeyringAnswer::Absent || GetAuthentication() != Authentication::IdentityGate) return text;
    return text +
           "\n\nその鍵がもうない場合は、[パスワードマネージャ] で \"認証機能を使わない\" を選んで、パスワードデータを"
           "リセットしてください。エクスポートしたパスワードは、そのあとでインポートできます。";
}

std::string releaseSecret() {
    QWidget* const owner = FrontWindow();
    KeyringAnswer answer = {KeyringAnswer::NoKeyring};
    // Asked before the user is, so that nobody types a password for a keyring that is not there.
    // The answer then stays NoKeyring and is told below.
    if (RunOnWorker(HasKeyring)) {
        if (!verifyUser(owner)) return {};
        answer = RunOnWorker(keyFromKeyring);
    }
    if (answer.key.empty()) AppMessageBox(ToQString(refusalText(answer.state)), Box::Warning, owner);
    return std::move(answer.key);
}

}  // namespace

int Authenticate(char* buffer) try {
    std::string secret = buffer && HasDisplay() ? releaseSecret() : std::string();
    // copy returns the number of characters written, which is where the ending zero goes. The
    // buffer needs IdentityTextRoom bytes; a longer key is cut to one less.
    if (!secret.empty()) buffer[secret.copy(buffer, IdentityTextRoom - 1)] = 0;
    Cleanse(secret);
    return 0;
} catch (const std::exception& trouble) {
    AppMessageBox(trouble.what(), Box::Error);
    return 0;
}

int IsWin11ShellExtInstalled() try { return IsWin11MenuInstalled(); } catch (const std::exception&) {
    return 0;
}
