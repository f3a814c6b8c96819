#pragma once

#include <cerrno>
#include <system_error>

// Also when the disk has room, but the user has used up his share of it.
inline bool isDiskFull(const std::error_code& reason) {
    return reason == std::errc::no_space_on_device || reason == std::error_code(EDQUOT, std::generic_category());
}
