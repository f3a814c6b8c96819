#pragma once

#include <filesystem>
#include <optional>
#include <string>
#include <system_error>

// All of a regular file; one with more than `most` bytes is refused (file_too_large).
std::optional<std::string> ReadWholeFile(const std::filesystem::path& path, size_t most, std::error_code& reason);

// What can be read of a file of any kind. One in /proc may end while it is read, for which the iterators of a stream
// would throw.
std::string ReadWhatIsThere(const std::filesystem::path& path);
