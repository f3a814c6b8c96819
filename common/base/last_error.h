#pragma once

#include <cerrno>
#include <system_error>

// Why the last system call of this thread failed.
inline std::error_code lastError() {
    return {errno, std::generic_category()};
}
