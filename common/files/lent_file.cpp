#include "common/files/lent_file.h"

#include <algorithm>

#include "common/files/folders.h"

namespace fs = std::filesystem;

namespace {

// How the folders' names begin, in the folder for temporary files. Firefox, Thunderbird and their kin make "dnd_file…"
// for each drag, and delete it after five minutes. What they open in another program lies in "mozilla_USER0" or
// "pid-1234" and goes when they end. Evolution leaves its files to the system's next start. Only some are read-only.
constexpr const char* lendingFolders[] = {"dnd_file", "mozilla_", "pid-", "evolution-"};

}  // namespace

bool IsLentFile(const fs::path& file) {
    std::error_code ignored;
    const fs::path folder = file.parent_path();
    const std::string name = folder.filename();
    return std::ranges::any_of(lendingFolders, [&](const char* lending) { return name.starts_with(lending); }) &&
           IsSameFile(folder.parent_path(), fs::temp_directory_path(ignored));
}
