#pragma once

#include <optional>
#include <string_view>

// The code page of an old name that the Japanese one explains, but that is likelier in a European language or in
// Arabic: "Erklärung" of DOS reads as "Erklвung", "Sánchez" of Windows as "S疣chez".
std::optional<int> LikelierEuropeanPage(std::string_view name);
