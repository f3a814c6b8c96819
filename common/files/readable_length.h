#pragma once

#include <cstdint>
#include <optional>
#include <system_error>

// How many bytes an open regular file or block device (a disc in its drive, a partition) holds. Anything else, such as
// a folder or a pipe, cannot be read at chosen places and fails.
std::optional<uint64_t> ReadableLength(int descriptor, std::error_code& reason);
