#include "common/files/links.h"

#include "common/files/folders.h"

namespace fs = std::filesystem;

bool LeadsUp(const fs::path& path) {
    std::error_code ignored;
    if (!fs::is_symlink(fs::symlink_status(path, ignored))) return false;
    const auto target = ResolveLinkTarget(path), place = ResolveLinkTarget(path.parent_path());
    return target && place && (*place / "").string().starts_with((*target / "").string());
}
