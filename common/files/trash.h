#pragma once

#include <filesystem>

// Whether it is in the desktop's trash, also within a folder there. It goes when the trash is emptied, with all that
// has been changed in it.
bool LiesInTrash(const std::filesystem::path& item);
