#pragma once

#include <string>
#include <string_view>

// Whether the text begins so, in either case. `start` is lower-case ASCII.
bool StartsWithWord(std::string_view text, std::string_view start);

// Where the word stands, in either case, or `npos`. `word` is lower-case ASCII.
size_t FindWord(std::string_view text, std::string_view word);

// What stands behind the key, such as "name=", in quotes or up to the next ";". Empty when the key is not there. Some
// mailers write it in capitals.
std::string_view HeaderParameter(std::string_view header, std::string_view key);

// What "name=" or "filename=" says in a header, in any way in which mailers write it.
std::string FileNameInHeader(std::string_view header);

// "=?iso-2022-jp?B?...?=" or "=?utf-8?Q?...?=", one such word or several, as UTF-8; any other text as it is.
std::string DecodeHeaderWords(std::string_view text);
