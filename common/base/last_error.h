#pragma once

#include <cerrno>
#include <system_error>

// Why the last system call of this thread failed.
inline std::error_code lastError() {
    return {errno, std::generic_category()};
}

// For a function that gives false and tells why.
inline bool failWithLastError(std::error_code& reason) {
    reason = lastError();
    return false;
}
