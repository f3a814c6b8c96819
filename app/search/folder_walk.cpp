#include "app/search/folder_walk.h"

#include <sys/stat.h>

#include <algorithm>

#include "common/base/places.h"

namespace fs = std::filesystem;

namespace {

std::string takeLast(std::vector<std::string>& paths) {
    std::string last = std::move(paths.back());
    paths.pop_back();
    return last;
}

// Such a link may stand for a whole disk that is not there now. Relative ones are often mere marks of programs.
bool leadsToElsewhere(const fs::path& link) {
    std::error_code isNoLink;
    return fs::read_symlink(link, isNoLink).is_absolute();
}

// Device and inode. Nothing: it is not there.
std::optional<std::pair<uint64_t, uint64_t>> identityOf(const fs::path& folder) {
    struct stat status {};
    if (stat(folder.c_str(), &status) != 0) return std::nullopt;
    return std::pair(status.st_dev, status.st_ino);
}

}  // namespace

// Below the home folder lie our own copies of archives that were opened on a site or inside another one. Who found an
// entry there and edited it would look for his text in the real archive in vain.
FolderWalk::FolderWalk(const std::string& top, bool subFolders, const std::atomic<bool>& stop, Trouble unreadable)
    : m_subFolders(subFolders), m_stop(stop), m_unreadable(std::move(unreadable)), m_folders{top} {
    const auto copies = identityOf(UserFolder(UserPlace::Cache) / "work");
    if (copies && copies != identityOf(top)) m_entered.insert(*copies);
}

// Links come after all real folders, so that what can be reached both ways is named by its own path.
std::optional<std::string> FolderWalk::next() {
    const std::lock_guard hold(m_lock);
    while (!m_stop && m_files.empty() && !(m_folders.empty() && m_links.empty()))
        enter(takeLast(m_folders.empty() ? m_links : m_folders));
    if (m_stop || m_files.empty()) return std::nullopt;
    return takeLast(m_files);
}

void FolderWalk::enter(const fs::path& folder) {
    const auto identity = identityOf(folder);
    if (identity && !m_entered.insert(*identity).second) return;
    const auto foldersBefore = std::ssize(m_folders);
    std::error_code trouble, gone;
    for (fs::directory_iterator at(folder, trouble), end; !trouble && at != end && !m_stop; at.increment(trouble)) {
        if (at->is_regular_file(gone))
            m_files.push_back(at->path());
        else if (m_subFolders && at->is_directory(gone))
            (at->is_symlink(gone) ? m_links : m_folders).push_back(at->path());
        else if (gone && leadsToElsewhere(at->path()))
            m_unreadable(at->path(), gone);
    }
    if (trouble) m_unreadable(folder, trouble);
    std::sort(m_files.begin(), m_files.end(), std::greater());
    std::sort(m_folders.begin() + foldersBefore, m_folders.end(), std::greater());
}
