#pragma once

#include <string_view>

// By how many bits a text in an old Japanese coding is likelier EUC-JP than Shift_JIS: below zero it is the latter.
// Many bytes are letters in both, but one of the readings has rare Kanji, or half-width Katakana that make no word.
int LikelierEucJp(std::string_view bytes);
