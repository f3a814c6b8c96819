/*
 * Keeps the proxy's user name and password as one enciphered text in a setting. Loading tells by
 * the form of the stored text whether it is a block or the older Base64; an older value is read,
 * then written back enciphered if that succeeds.
 */
#include "common/secrets/proxy_login.h"

#include <openssl/evp.h>

#include <algorithm>

#include "common/secrets/cipher.h"
#include "common/secrets/user_secrets.h"
#include "common/settings/profile.h"

namespace {

const Setting loginSetting = {"Freshkit", "Authentication"};

ProxyLogin split(const std::string& text) {
    const size_t colon = text.find(':');
    // The first colon divides, so a password may hold others: "ann:a:b" gives "ann" and "a:b".
    return colon == std::string::npos ? ProxyLogin() : ProxyLogin{text.substr(0, colon), text.substr(colon + 1)};
}

std::string fromOlderForm(const std::string& stored) {
    std::string text(stored.size(), 0);
    const int size =
        EVP_DecodeBlock(reinterpret_cast<unsigned char*>(text.data()),
                        reinterpret_cast<const unsigned char*>(stored.data()), static_cast<int>(stored.size()));
    // "Y2I6YQ==" decodes to 6 bytes, "cb:a" and two zeros. Cut at the first zero and reversed, it
    // is "a:bc". Text that is not Base64 becomes empty.
    text.resize(size < 0 ? 0 : std::min(text.find('\0'), static_cast<size_t>(size)));  // padding gives zeros
    std::ranges::reverse(text);
    return text;
}

}  // namespace

std::optional<ProxyLogin> LoadProxyLogin(std::string& reason) {
    const std::string stored = GetProfileString(loginSetting);
    if (stored.empty()) return ProxyLogin();
    if (const auto block = BlockFromText(stored)) {
        const auto text = DecipherSecret(*block, reason);
        return text ? std::optional(split(*text)) : std::nullopt;
    }
    const ProxyLogin login = split(fromOlderForm(stored));
    std::string ignored;  // the older value serves until it can be replaced
    if (const auto enciphered = EncipherProxyLogin(login, ignored)) WriteProfileString(loginSetting, *enciphered);
    return login;
}

std::optional<std::string> EncipherProxyLogin(const ProxyLogin& login, std::string& reason) {
    // An empty login is stored as an empty setting, which LoadProxyLogin reads as no login, and
    // needs no key.
    if (login.user.empty() && login.password.empty()) return "";
    const auto block = EncipherSecret(login.user + ":" + login.password, SecretUse::Attended, reason);
    return block ? std::optional(BlockToText(*block)) : std::nullopt;
}
