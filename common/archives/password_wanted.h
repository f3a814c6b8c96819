#pragma once

#include <cstddef>

// For one that is asked for, with its end. A 7z archive may have the text of a whole key file as its password.
constexpr size_t PasswordRoom = 64 * 1024;

// The reason of a failure when an entry needs a password and nobody gives one.
inline constexpr const char* PasswordWantedText = "パスワードが必要です。";
