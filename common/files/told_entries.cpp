/*
 * One pass over a folder collects the entries of one type, and each failure on the way is kept in
 * `isAll` while the rest is still returned.
 */
#include "common/files/told_entries.h"

#include <system_error>

namespace fs = std::filesystem;

namespace {

std::vector<fs::path> entriesIn(const fs::path& folder, fs::file_type type, bool& isAll) {
    const auto hasTold = [](const std::error_code& reason) {
        // What is not there has nothing more to tell: a missing folder counts as an empty one.
        return !reason || reason == std::errc::no_such_file_or_directory;
    };
    std::vector<fs::path> found;
    std::error_code reason, unseen;
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        // A link is not followed, so it counts neither as a folder nor as a file.
        if (at->symlink_status(unseen).type() == type) found.push_back(at->path());
        isAll &= hasTold(unseen);
    }
    isAll &= hasTold(reason);
    return found;
}

}  // namespace

std::vector<fs::path> FoldersIn(const fs::path& folder, bool& isAll) {
    return entriesIn(folder, fs::file_type::directory, isAll);
}
std::vector<fs::path> FoldersIn(const fs::path& folder) {
    bool ignored = true;
    return FoldersIn(folder, ignored);
}

std::vector<fs::path> FilesIn(const fs::path& folder, bool& isAll) {
    std::vector<fs::path> files = entriesIn(folder, fs::file_type::regular, isAll);
    std::error_code ignored;
    // Where the size cannot be read, file_size gives the largest number, so that file stays in the
    // list.
    std::erase_if(files, [&](const fs::path& file) { return fs::file_size(file, ignored) == 0; });
    return files;
}
