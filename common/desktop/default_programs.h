#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>
#include <string_view>

// The user's default programs stand in mimeapps.list, which belongs to the user and to every other program. It is
// edited line by line, so that what is given back is there again byte for byte.

inline constexpr std::string_view mainLauncher = "kavoro.desktop";
inline constexpr std::string_view extractLauncher = "kavoro-extract.desktop";  // extracts at once

// What has to be known to undo the changes.
struct ReplacedDefaults {
    std::map<std::string, std::string> lines;  // by MIME type the line that stood there; empty for none
    std::map<std::string, std::string> kept;   // by MIME type the other program that was entered, so that it stays
    bool madeFile = false, madeGroup = false;
};

std::filesystem::path DefaultProgramsPath();

// The text of the list with `launcher` as the default of exactly these types. Their former programs stay behind it. A
// type that was taken earlier and is not among them is given back, unless another program has taken it meanwhile.
std::string WithDefaultPrograms(std::string_view list, const std::set<std::string>& types, std::string_view launcher,
                                ReplacedDefaults& replaced);

// The text with these programs (launchers by MIME type) as the defaults of types without one. Desktops would otherwise
// prefer our launcher, which names those types too. Lines from an earlier call that are not asked for again go.
std::string WithKeptPrograms(std::string_view list, const std::map<std::string, std::string>& programs,
                             ReplacedDefaults& replaced);

// The text without any mention of our launchers, such as a file manager adds after "open with".
std::string WithoutOurLaunchers(std::string_view list);

bool IsOurDefault(std::string_view list, std::string_view type);

bool IsKde();
// The launcher that KDE prefers for a type for which nobody has chosen one. GIO does not know these preferences: the
// first in its order is an office program for most texts.
enum class Ours { Count, DoNotCount };
std::string PreferredByKde(const std::string& type, Ours ours = Ours::Count);

// The launcher with which the desktop would open that type if ours were not there. Empty when there is none, or when it
// prefers another one to ours anyway.
std::string ProgramBehindKavoro(const std::string& type);

// Asks the desktop, for which a list like gnome-mimeapps.list may win over the user's.
bool DesktopOpensWithKavoro(const std::string& type);
