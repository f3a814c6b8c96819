#pragma once

#include <string>
#include <vector>

// The password, then the same letters with their accents and voice marks in and apart from them, where that differs.
// What was copied on a Mac may have them apart, and nobody sees it.
std::vector<std::string> PasswordSpellings(const std::string& password);
