#pragma once

#include <string>
#include <string_view>

// What the settings tell of the password manager's master key. PassManageMasterKey holds it enciphered with itself, so
// that a typed one can be checked.

enum class MasterKeyState { None, Legacy, Protected };  // Legacy: enciphered with Option/BuiltInCipherKey
MasterKeyState GetMasterKeyState();
constexpr std::string_view ProtectedKeyMark("\xFF\xFF\0\1", 4);  // before the block

bool IsMasterKey(const std::string& text);  // only a protected value confirms a text

// How the user gets at the master key. The numbers are those of the setting UseWindowHello.
enum class Authentication { None = -1, MasterPassword = 0, IdentityGate = 1 };
Authentication GetAuthentication();  // None whenever no key is stored
