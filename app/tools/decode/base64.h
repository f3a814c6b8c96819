#pragma once

#include <string>
#include <string_view>

// The standard alphabet, with "=" as padding.

// Reads groups of four characters, blanks aside, up to the first line end. A shorter group, or one with a character
// that is not of the alphabet, ends the decoding.
std::string Base64Decode(std::string_view text);

// Whether the text consists of the alphabet and "=" alone.
bool IsBase64(std::string_view text);
