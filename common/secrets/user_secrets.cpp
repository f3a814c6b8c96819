#include "common/secrets/user_secrets.h"

#include "common/base/places.h"
#include "common/secrets/cipher.h"
#include "common/secrets/keyring.h"
#include "common/secrets/private_file.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

namespace {

constexpr char keyPurpose[] = "stored secrets";
constexpr size_t longestKey = 128;

std::filesystem::path keyFile() {
    return UserFolder(UserPlace::Data) / "user.key";
}

// A file that is there but cannot be read is never replaced.
std::optional<std::string> obtainFileKey(std::error_code& reason) {
    const Descriptor lock = WaitForLockFile(keyFile() += ".lock", reason);
    if (!lock) return std::nullopt;
    if (auto key = ReadWholeFile(keyFile(), longestKey, reason)) return key;
    if (reason != std::errc::no_such_file_or_directory) return std::nullopt;
    reason.clear();
    std::string key = MakeRandomKey();
    if (key.empty() || !WritePrivateFile(keyFile(), key, reason)) return std::nullopt;
    return key;
}

std::optional<std::string> fail(std::string& reason, const char* japanese, const char* english,
                                const std::string& detail) {
    reason = GetUiLanguage() ? japanese : english;
    if (!detail.empty()) reason += "\n" + detail;
    return std::nullopt;
}

std::string engineTrouble() {
    if (CipherIsAvailable()) return {};
    return GetUiLanguage() ? "zelbor.so が見つかりません。" : "zelbor.so was not found.";
}

}  // namespace

std::optional<std::string> EncipherSecret(std::string_view text, SecretUse use, std::string& reason) {
    std::error_code trouble;
    std::string key = use == SecretUse::Attended ? ObtainKeyringKey(keyPurpose).key : std::string();
    if (key.empty()) key = obtainFileKey(trouble).value_or("");
    auto block = CryptAesBuffer(key, text);
    Cleanse(key);
    if (block) return block;
    return fail(reason, "パスワードを暗号化できませんでした。", "The password could not be enciphered.",
                trouble ? keyFile().string() + ": " + SystemErrorText(trouble) : engineTrouble());
}

std::optional<std::string> DecipherSecret(std::string_view block, std::string& reason) {
    const auto tryKey = [&](std::string key) {
        auto text = CallCryptAes(key, block);
        Cleanse(key);
        return text;
    };
    std::error_code ignored;
    if (auto text = tryKey(ReadWholeFile(keyFile(), longestKey, ignored).value_or(""))) return text;
    if (auto text = tryKey(GetProfileString({"Option", "BuiltInCipherKey"}))) return text;
    std::string detail = engineTrouble();
    if (detail.empty()) {
        KeyringAnswer answer = FindKeyringKey(keyPurpose);
        if (auto text = tryKey(std::move(answer.key))) return text;
        detail = KeyringTroubleText(answer.state);
    }
    return fail(reason, "保存されたパスワードを復号できませんでした。", "The stored password could not be deciphered.",
                detail);
}
