#pragma once

#include <string>
#include <string_view>
#include <vector>

// Four signs of the old Japanese code page became two characters each: Windows writes ～ where other systems write 〜.

std::string WithWindowsSigns(std::string text);

// The text itself, as Windows writes it and as the others do. Mostly these are one and the same.
std::vector<std::string> SpellingsOf(const std::string& text);
