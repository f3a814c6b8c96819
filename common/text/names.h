#pragma once

#include <string>
#include <string_view>

// The name in composed form (NFC) when the setting Option/NfdToNfc wants it or `always` is set, else unchanged.
std::string NfdToNfcName(std::string_view name, bool always = false);
bool IsComposed(std::string_view name);

// Natural order of paths, part by part: digits count as numbers, letter case and width do not matter. Names that are
// equal this way are ordered by their bytes. Below 0, 0 or above 0.
int ComparePathsLogical(std::string_view a, std::string_view b);
// The same order by plain byte comparison; for long lists make the keys once.
std::string LogicalSortKey(std::string_view path);

// For patterns that a user typed or a setting holds: "*" any run, "?" one character, without regard to case and to how
// accents and voice marks are stored; ～ also means 〜. The pattern "*.*" matches every name.
bool WildcardMatch(std::string_view text, std::string_view pattern);
bool MatchAnyPattern(std::string_view name, std::string_view patterns);  // "*.jpg;*.png;"

// Upper and lower case of all scripts become the same text.
std::string FoldCase(std::string_view text);
bool EqualNoCase(std::string_view a, std::string_view b);

// U+202E, by which a name can pretend to have another extension.
bool ContainsRtlOverride(std::string_view name);
bool IsFtpUrl(std::string_view text);
