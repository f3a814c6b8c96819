#pragma once

#include <filesystem>

// Whether a browser or mail program has made the file for a drag out of its window. It deletes the folder around the
// file a few minutes later, with all that has been changed or put there.
bool IsLentForDrag(const std::filesystem::path& file);
