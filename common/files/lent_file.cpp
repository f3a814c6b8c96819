#include "common/files/lent_file.h"

#include "common/files/folders.h"

namespace fs = std::filesystem;

// Firefox, Thunderbird and their kin make such a folder for each drag, and delete it after five minutes. What they open
// in another program lies elsewhere, and they protect it against changes themselves.
bool IsLentForDrag(const fs::path& file) {
    std::error_code ignored;
    const fs::path folder = file.parent_path();
    return folder.filename().string().starts_with("dnd_file") &&
           IsSameFile(folder.parent_path(), fs::temp_directory_path(ignored));
}
