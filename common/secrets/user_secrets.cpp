#include "common/secrets/user_secrets.h"

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/move_file.h"
#include "common/secrets/cipher.h"
#include "common/secrets/keyring.h"
#include "common/secrets/private_file.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

constexpr char keyPurpose[] = "stored secrets";
constexpr size_t longestKey = 128;

std::filesystem::path damagedKeyFile() {
    return UserKeyFile() += ".damaged";
}

// What is left of a key after a crash or on a full disk must not encipher anything.
bool isWholeKey(const std::string& text) {
    constexpr size_t keySize = 32;
    return BlockFromText("0x" + text).value_or("").size() == keySize;
}

// A file that is there but cannot be read is never replaced. A damaged one is kept under another name.
std::optional<std::string> obtainFileKey(std::error_code& reason) {
    const Descriptor lock = WaitForLockFile(UserKeyFile() += ".lock", reason);
    if (!lock) return std::nullopt;
    const auto stored = ReadWholeFile(UserKeyFile(), longestKey, reason);
    if (stored && isWholeKey(*stored)) return stored;
    const bool isDamaged = stored || reason == std::errc::file_too_large;
    if (!isDamaged && reason != std::errc::no_such_file_or_directory) return std::nullopt;
    reason.clear();
    if (isDamaged && !MoveFile(UserKeyFile(), damagedKeyFile(), reason)) return std::nullopt;
    std::string key = MakeRandomKey();
    if (key.empty() || !WritePrivateFile(UserKeyFile(), key, reason)) return std::nullopt;
    return key;
}

std::optional<std::string> fail(std::string& reason, const char* what, const std::string& detail) {
    reason = what;
    if (!detail.empty()) reason += "\n" + detail;
    return std::nullopt;
}

std::string engineTrouble() {
    if (CipherIsAvailable()) return {};
    return "zelbor.so が見つかりません。";
}

}  // namespace

std::filesystem::path UserKeyFile() {
    return UserFolder(UserPlace::Data) / "user.key";
}

std::optional<std::string> EncipherSecret(std::string_view text, SecretUse use, std::string& reason) {
    std::error_code trouble;
    std::string key = use == SecretUse::Attended ? ObtainKeyringKey(keyPurpose).key : std::string();
    if (key.empty()) key = obtainFileKey(trouble).value_or("");
    auto block = CryptAesBuffer(key, text);
    Cleanse(key);
    if (block) return block;
    return fail(reason, "パスワードを暗号化できませんでした。",
                trouble ? UserKeyFile().string() + ": " + SystemErrorText(trouble) : engineTrouble());
}

std::optional<std::string> DecipherSecret(std::string_view block, std::string& reason) {
    std::optional<std::string> text;
    const auto fits = [&](const std::string& key) {
        text = CallCryptAes(key, block);
        return text.has_value();
    };
    std::error_code ignored;
    std::string key = ReadWholeFile(UserKeyFile(), longestKey, ignored).value_or("");
    const bool isDamaged = !ignored && !isWholeKey(key);
    const bool isOpen = fits(key) || fits(GetProfileString({"Option", "BuiltInCipherKey"}));
    Cleanse(key);
    if (isOpen) return text;
    std::string detail = engineTrouble();
    if (detail.empty()) {
        KeyringAnswer answer = FindKeyringKey(keyPurpose, fits);
        Cleanse(answer.key);
        if (text) return text;
        detail = KeyringTroubleText(answer.state);
        if (isDamaged || IsThere(damagedKeyFile()))
            detail += "\n鍵のファイルが壊れています: " + (isDamaged ? UserKeyFile() : damagedKeyFile()).string();
    }
    return fail(reason, "保存されたパスワードを復号できませんでした。", detail);
}
