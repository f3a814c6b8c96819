#pragma once

#include <filesystem>
#include <string>

#include "common/files/disk_names.h"

// Where a repair puts its result: "a_repaired.zip" beside "a.zip", with a number when that is taken. Browsers call a
// half download "a.zip.part" or "a.zip.crdownload": with that ending the desktop would open the result with nothing.
inline std::string RepairedPath(const std::filesystem::path& archive) {
    const std::string ending = archive.extension();
    const bool isHalf = (ending == ".part" || ending == ".crdownload") && archive.stem().has_extension();
    const std::filesystem::path whole = isHalf ? archive.stem() : archive.filename();
    const std::string name = NameWithEnding(whole.stem(), "_repaired" + whole.extension().string());
    return archive.parent_path() / MakeUniqueName(archive.parent_path(), name);
}
