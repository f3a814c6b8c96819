#pragma once

#include <string>

// Bits of the setting Option/PassWdChar.
constexpr int PasswordLetters = 1, PasswordDigits = 2, PasswordSymbols = 4;
constexpr int AllPasswordCharacters = PasswordLetters | PasswordDigits | PasswordSymbols;

// By the system's secure random numbers.
std::string GeneratePassword(int characters, int length);
