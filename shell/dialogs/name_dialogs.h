#pragma once

#include <filesystem>
#include <optional>
#include <string>

// Each asks for a name that the folder's file system allows; nothing when the user cancels.

// "フォルダを作成して解凍"
std::optional<std::string> AskNewFolderName(const std::filesystem::path& folder, const std::string& proposed);

// "リンク名の指定", for a link whose name is taken.
std::optional<std::string> AskLinkName(const std::filesystem::path& folder, const std::string& taken);

constexpr int nameField = 1000;
