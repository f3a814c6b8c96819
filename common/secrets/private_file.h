#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>

#include "common/base/descriptor.h"
#include "common/files/whole_file.h"

// Replaces the file by one rename with one that only the user can read (mode 0600).
bool WritePrivateFile(const std::filesystem::path& path, std::string_view bytes, std::error_code& reason);

// Waits until no other thread or program holds the lock of that file, and holds it as long as the descriptor is open.
// The file is made when it is missing, and stays.
Descriptor WaitForLockFile(const std::filesystem::path& path, std::error_code& reason);
