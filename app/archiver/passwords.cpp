#include "app/archiver/passwords.h"

#include <openssl/crypto.h>
#include <unistd.h>

#include <cstring>
#include <iostream>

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
