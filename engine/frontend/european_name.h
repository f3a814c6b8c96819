#pragma once

#include <optional>
#include <string>
#include <string_view>

// The code page of an old name that the Japanese one explains, but that is likelier in a European language or in
// Arabic: "Erklärung" of DOS reads as "Erklвung", "Sánchez" of Windows as "S疣chez".
std::optional<int> LikelierEuropeanPage(std::string_view name);

// The text of an old comment that is likelier European for the same reasons. A Japanese one stays what it is also
// where it has nothing but signs beside Latin words.
std::optional<std::string> EuropeanComment(std::string_view stored);
