#pragma once

#include <string>
#include <string_view>

// How bytes stand for text. The numbers are stored in settings and in entries of FTP sites.
enum class TextCoding { Old = 0, Jis = 1, EucJp = 2, Utf8 = 3, Utf8Mark = 4, Guess = 8 };

TextCoding GuessTextCoding(std::string_view bytes);

// What cannot be converted becomes U+FFFD when decoding and "_" when encoding; `lossy` tells of it when it is given.
std::string DecodeText(std::string_view bytes, TextCoding coding, bool* lossy = nullptr);
std::string EncodeText(std::string_view text, TextCoding coding, bool* lossy = nullptr);

// The same with the number of a code page: 932, 437, 65001 ...
std::string DecodeText(std::string_view bytes, int codePage, bool* lossy = nullptr);
std::string EncodeText(std::string_view text, int codePage, bool* lossy = nullptr);

// The page of names that say nothing about theirs: Option/OldCodePage. Whoever decodes a long list asks once and passes
// the number, since every call reads the settings.
int OldCodePage();

bool IsValidUtf8(std::string_view bytes);
bool IsAscii(std::string_view bytes);

std::string Utf16ToUtf8(std::u16string_view text);  // a lone surrogate becomes U+FFFD
std::u16string Utf8ToUtf16(std::string_view text);  // an invalid byte becomes U+FFFD
