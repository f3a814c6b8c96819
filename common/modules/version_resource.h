#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <string>

// The version texts in a Windows program or one of our own, by their keys ("FileVersion"); nothing when the file has
// none. Of several languages the first that has a key counts.
std::optional<std::map<std::string, std::string>> ReadVersionTexts(const std::filesystem::path& file);
