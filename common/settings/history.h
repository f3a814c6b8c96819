#pragma once

#include <string>
#include <vector>

#include "common/settings/setting.h"

// Lists of recent things: `list` is a row like {"DirHistory", "File%d"}, numbered from 1, newest first. Empty and
// repeated texts are left out.
std::vector<std::string> ReadHistory(const Setting& list);
bool WriteHistory(const Setting& list, const std::vector<std::string>& texts, size_t most = 20);
