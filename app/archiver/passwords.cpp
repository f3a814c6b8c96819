#include "app/archiver/passwords.h"

#include <openssl/crypto.h>
#include <unistd.h>

#include <cstring>
#include <iostream>

void ArcPasswords::remember(const std::string& archive, const std::string& password) {
    const std::lock_guard guard(lock);
    known[archive] = password;
}

std::optional<std::string> ArcPasswords::recall(const std::string& archive) const {
    const std::lock_guard guard(lock);
    const auto found = known.find(archive);
    return found == known.end() ? std::nullopt : std::optional(found->second);
}

void ArcPasswords::forget(const std::string& archive) {
    const std::lock_guard guard(lock);
    const auto found = known.find(archive);
    if (found == known.end()) return;
    OPENSSL_cleanse(found->second.data(), found->second.size());
    known.erase(found);
}

ArcPasswords& RememberedPasswords() {
    static ArcPasswords passwords;
    return passwords;
}

std::optional<std::string> ReadPassword(const std::string& name) {
    if (isatty(STDIN_FILENO)) {
        char* typed = getpass(("'" + name + "' パスワード: ").c_str());
        if (!typed || !*typed) return std::nullopt;
        std::string password = typed;
        OPENSSL_cleanse(typed, std::strlen(typed));
        return password;
    }
    std::string line;
    if (!std::getline(std::cin, line) || line.empty()) return std::nullopt;
    return line;
}
