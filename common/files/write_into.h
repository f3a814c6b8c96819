#pragma once

#include <cstdint>
#include <filesystem>
#include <string_view>
#include <system_error>

// Puts the bytes into a file in the place of those that it has there. Shares that a file manager has opened take only
// whole files, so there it is replaced by a copy with the new bytes, which may take long.
bool WriteInto(const std::filesystem::path& path, uint64_t at, std::string_view bytes, std::error_code& reason);
