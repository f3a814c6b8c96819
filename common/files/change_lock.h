#pragma once

#include <filesystem>
#include <functional>
#include <optional>

#include "common/files/safe_file.h"

// Makes changes of one file take turns, across programs and threads. It is taken before the old contents are read and
// held until the new ones are in place; the file need not exist. Where no lock can be made, as in a folder that cannot
// be written, nothing is held, and the change itself fails with the real reason.
class ChangeLock {
public:
    // While another one is held, `goOnWaiting` is called again and again. False: it has answered false.
    bool take(const std::filesystem::path& file, const std::function<bool()>& goOnWaiting);

private:
    std::optional<SafeFile> m_held;
};
