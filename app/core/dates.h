#pragma once

#include <string>

// The date's pattern in the user's settings: the long form "yyyy-MM-dd" or the short one "yyyyMMdd".
std::string GetDateFormatSetting(bool longForm);
