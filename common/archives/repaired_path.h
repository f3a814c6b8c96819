#pragma once

#include <filesystem>
#include <string>

#include "common/files/disk_names.h"

// Where a repair puts its result: "a_repaired.zip" beside "a.zip", with a number when that is taken.
inline std::string RepairedPath(const std::filesystem::path& archive) {
    const std::string name = NameWithEnding(archive.stem(), "_repaired" + archive.extension().string());
    return archive.parent_path() / MakeUniqueName(archive.parent_path(), name);
}
