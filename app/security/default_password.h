#pragma once

#include <optional>
#include <string>

// The password that new archives of a format get without a question. `section` is that of the format's settings. It is
// kept in the desktop's keyring and nowhere else. Both calls may wait for the user to unlock it.
std::optional<std::string> LoadDefaultPassword(const std::string& section);
// An empty password is forgotten. False: there is no keyring, or the user refused; `reason` says it in words.
bool StoreDefaultPassword(const std::string& section, const std::string& password, std::string& reason);
