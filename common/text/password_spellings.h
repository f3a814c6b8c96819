#pragma once

#include <string>
#include <vector>

// The password, then the same letters with their accents and voice marks in and apart from them, where that differs.
// What was copied on a Mac may have them apart, and nobody sees it. The same without blanks around it comes last: they
// are copied along from a letter.
std::vector<std::string> PasswordSpellings(const std::string& password);

// Of nothing but blanks all stay.
std::string WithoutOuterBlanks(const std::string& password);
