#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

// Secrets that the program needs again without asking: logins of FTP sites and proxies, passwords of preset jobs. They
// are enciphered with a random key that only this user has. Both calls may wait for the user to unlock the keyring, so
// window code runs them on a worker. When they give nothing, `reason` says why in the user's language.

enum class SecretUse {
    Attended,   // the key lies in the keyring; in the file only when the session has no usable keyring
    Unattended  // for what also runs outside a session: the key lies in the file `user.key` in the data folder
};

// Gives a block as common/secrets/cipher.h describes it; BlockToText turns it into text.
std::optional<std::string> EncipherSecret(std::string_view text, SecretUse use, std::string& reason);

// Finds the key that fits: the file's, Option/BuiltInCipherKey, or the keyring's. Never makes one.
std::optional<std::string> DecipherSecret(std::string_view block, std::string& reason);

// Whoever has this file can read what was enciphered unattended.
std::filesystem::path UserKeyFile();
