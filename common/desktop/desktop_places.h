#pragma once

#include <filesystem>
#include <optional>
#include <string>

// The folders that all programs of the desktop share. Nothing is made by asking.
std::filesystem::path DataHome();    // ~/.local/share
std::filesystem::path ConfigHome();  // ~/.config
std::filesystem::path CacheHome();   // ~/.cache

// Nothing for a user without a desktop folder: icons do not belong into the home folder.
std::optional<std::filesystem::path> DesktopFolder();
std::filesystem::path SendToFolder();  // of Thunar, the one file manager with such a menu

// The three launchers that take dropped files.
enum class DropItem { Compress, Extract, Split };
std::string DropItemName(DropItem item);  // "圧縮.KavoroCompress"
std::filesystem::path DropItemPath(const std::filesystem::path& folder, DropItem item);
