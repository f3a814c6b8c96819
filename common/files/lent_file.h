#pragma once

#include <filesystem>

// Whether a browser or mail program has made the file to hand it out, by a drag or by opening it in another program.
// Such a file is deleted, with all that has been changed in it: a few minutes later, when that program ends, or when
// the system starts.
bool IsLentFile(const std::filesystem::path& file);
