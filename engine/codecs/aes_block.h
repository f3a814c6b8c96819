#pragma once

#include <optional>
#include <string>
#include <string_view>

// A short secret as one block: 2 bytes that count the rest, salt, verifier, encrypted text and its code, as in an
// encrypted ZIP entry. The password's length chooses the strength. Stored passwords of the whole system have this form.
// Nothing: the password is longer than 128 bytes, or there are no random numbers.
std::optional<std::string> EncryptAesBlock(std::string_view password, std::string_view text);

// `rest` is what follows the count; a count of more than 65,535 does not fit there, so the length of the text holds.
// Nothing: the password is wrong or the block damaged.
std::optional<std::string> DecryptAesBlock(std::string_view password, std::string_view rest);
