#pragma once

#include <string>
#include <string_view>

std::string FromUtf16(std::string_view littleEndian);
// A name as archives store it: UTF-8 when it can be that, else code page 932. What is neither keeps its bytes.
std::string FromStoredName(std::string_view bytes);
std::string LowerAscii(std::string_view text);
// Without the control characters by which a name could command a terminal; line breaks stay.
std::string Printable(std::string_view text);
// Blanks, also wide ones, are copied along with a password from a letter.
std::string WithoutOuterBlanks(std::string_view password);
std::string PathAsUsersWriteIt(std::string path);  // on Windows with backslashes
