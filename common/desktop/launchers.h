#pragma once

#include <filesystem>
#include <initializer_list>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

// Texts of launchers (desktop entries) and of the menu files that file managers read in the same syntax.

// "[name]" and its lines, followed by an empty one. Values are escaped; an empty value leaves its line out.
using LauncherKey = std::pair<std::string_view, std::string>;
std::string LauncherGroup(std::string_view name, std::initializer_list<LauncherKey> keys);

// The value of an Exec key. `files` is the code for what is opened or dropped, like "%F".
std::string ExecValue(const std::vector<std::string>& arguments, std::string_view files = {});

// Launchers hold only UTF-8, and the desktop ignores one whose program has a "%" in its path.
bool FitsIntoLauncher(const std::filesystem::path& program);

// GNOME and Xfce warn of a launcher on the desktop until the user has allowed it. This notes that for one that the user
// asked for. Without gvfs nothing happens, and those desktops ask as usual.
void TrustLauncher(const std::filesystem::path& launcher, std::string_view contents);

// A menu text without the mark of its access key: "書庫作成(&C)" gives "書庫作成", "&Kavoro" gives "Kavoro".
std::string WithoutAccessKey(std::string_view text);
