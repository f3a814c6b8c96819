#pragma once

#include <string>
#include <string_view>

// UTF-16LE for files that hold names, without loss: a byte that is no UTF-8, and every character that would be syntax
// in such a file, is written as the lone surrogate U+DC00 plus its value. No valid text contains one.

constexpr std::string_view WideTextMark = "\xFF\xFE";

// `escaped` lists the ASCII characters that must not appear as themselves.
std::u16string ToWideText(std::string_view text, std::string_view escaped = {});
std::string FromWideText(std::u16string_view text);

// The bytes of a whole file, which begin with the byte-order mark.
std::string WideTextToBytes(std::u16string_view text);
// Of either byte order. The mark must be there, and is dropped.
std::u16string WideTextFromBytes(std::string_view bytes);
