#include "common/files/trash.h"

#include "common/files/folders.h"

namespace fs = std::filesystem;

// The desktop's trash keeps a note of each item, beside the folder that holds them. It is called "Trash", ".Trash" or
// ".Trash-1000". Elsewhere no disk is asked: menus need this, too, and a share may not answer.
bool LiesInTrash(const fs::path& item) {
    if (item.native().find("Trash") == std::string::npos) return false;
    for (fs::path thrown = item; thrown.has_relative_path(); thrown = thrown.parent_path()) {
        const fs::path items = thrown.parent_path();
        const std::string note = thrown.filename().string() + ".trashinfo";
        if (items.filename() == "files" && IsThere(items.parent_path() / "info" / note)) return true;
    }
    return false;
}
