#pragma once

#include <string_view>

// Whether an old name that the Japanese code page explains is likelier one in a European language or in Arabic:
// "Erklärung" of DOS reads as "Erklвung", "Sánchez" of Windows as "S疣chez".
bool IsLikelierEuropean(std::string_view name);
