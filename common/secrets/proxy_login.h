#pragma once

#include <optional>
#include <string>

// The user name and password for the proxy of the update module: the setting Freshkit/Authentication. Like the
// functions of user_secrets.h these may wait for the keyring, and `reason` says why they give nothing.
struct ProxyLogin {
    std::string user, password;
};

// An empty login when none is stored. A value in the older form, reversed and in Base64, is stored anew, enciphered.
std::optional<ProxyLogin> LoadProxyLogin(std::string& reason);

// The text to store in the setting.
std::optional<std::string> EncipherProxyLogin(const ProxyLogin& login, std::string& reason);
