#pragma once

#include <string>
#include <string_view>
#include <vector>

// Lists of recent things: `pattern` names the values, "File%d", numbered from 1, newest first. Empty and repeated
// texts are left out.
std::vector<std::string> ReadHistory(std::string_view section, std::string_view pattern);
bool WriteHistory(std::string_view section, std::string_view pattern, const std::vector<std::string>& texts,
                  size_t most = 20);
