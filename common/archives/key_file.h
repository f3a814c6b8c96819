#pragma once

#include <string_view>

// A DGCA archive may be locked by a file instead of a password. A host gives that as the password: this mark, which
// nobody can type, and the file's path.
inline constexpr std::string_view KeyFileMark = "\x01key:";
