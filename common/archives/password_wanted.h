#pragma once

// The reason of a failure when an entry needs a password and nobody gives one.
inline constexpr const char* PasswordWantedText = "パスワードが必要です。";
