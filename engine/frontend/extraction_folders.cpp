#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>

#include "common/archives/disk_mode.h"
#include "common/files/folder_in_use.h"
#include "common/files/written_at.h"
#include "common/text/path_words.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/extraction.h"

// The folders of an extraction. Those that were there before keep their mode.

namespace {

// How many are kept open at a time: of the files that the program may have open, most are left for the rest.
size_t openFolders() {
    rlimit limit{};
    getrlimit(RLIMIT_NOFILE, &limit);
    return std::clamp<rlim_t>(limit.rlim_cur / 5, 1, 200);
}

// More than any other program could open. Each folder on the way takes memory for its path and room on the stack.
constexpr size_t longestPath = 4 * PATH_MAX;
constexpr mode_t permissions = 0777, special = 07000;

void takeRights(const Descriptor& folder, mode_t wanted) {
    struct stat status {};
    if (fstat(folder.get(), &status) == 0 && status.st_mode & permissions & ~wanted)
        fchmod(folder.get(), status.st_mode & (wanted | special));
}

bool isLink(const Descriptor& folder, const std::string& name) {
    struct stat status {};
    return fstatat(folder.get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) == 0 && S_ISLNK(status.st_mode);
}

}  // namespace

void Extraction::expectFolder(std::string_view entryPath, uint32_t index, uint32_t mode) {
    if (!m_root || m_withoutFolders || m_plainAttributes) return;
    const std::optional<std::string> path = diskPath(entryPath);
    if (!path) return;
    const std::lock_guard hold(m_lock);
    const uint32_t wanted = FolderModeOnDisk(mode);
    const auto [place, isNew] = m_folderModes.try_emplace(*path, FolderMode{index, wanted});
    FolderMode& known = place->second;
    if (!isNew && index >= known.index) known = {index, wanted, known.isWider || wanted & ~known.mode};
}

bool Extraction::isOwnFolder(const std::string& path) {
    const std::lock_guard hold(m_lock);
    return m_ownFolders.contains(path);
}

mode_t Extraction::modeOf(const std::string& folder) {
    const std::lock_guard hold(m_lock);
    const auto known = m_folderModes.find(folder);
    return known == m_folderModes.end() ? permissions : known->second.mode;
}

// Part by part and through no link. Folders stay open for the files that follow.
Extraction::Folder Extraction::openFolder(const std::string& path, std::error_code& reason, uint32_t index) {
    if (path.size() > longestPath) {
        reason = std::make_error_code(std::errc::filename_too_long);
        return nullptr;
    }
    {
        const std::lock_guard hold(m_lock);
        const auto known = m_folders.find(path);
        if (known != m_folders.end()) return known->second;
    }
    Descriptor opened;
    bool isNew = false;
    if (path.empty()) {
        opened.reset(openat(m_root.get(), ".", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    } else {
        const Folder above = openFolder(FolderOf(path), reason, index);
        if (!above) return nullptr;
        const std::string name = LastPart(path);
        isNew = mkdirat(above->get(), name.c_str(), modeOf(path) | S_IRWXU) == 0;
        if (!isNew && errno != EEXIST) {
            reason = lastError();
            return nullptr;
        }
        opened.reset(openat(above->get(), name.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
        if (!opened && errno == ENOTDIR) {
            if (removeEarlierFile(above, path, index)) return openFolder(path, reason, index);
            errno = isLink(*above, name) ? ELOOP : ENOTDIR;
        }
    }
    if (!opened) {
        reason = lastError();
        return nullptr;
    }
    MarkInUse(opened.get());
    const std::lock_guard hold(m_lock);
    if (isNew) m_ownFolders.insert(path);
    if (m_folders.size() >= openFolders()) m_folders.clear();
    return m_folders[path] = std::make_shared<const Descriptor>(std::move(opened));
}

// False: it is no earlier state of what is a folder now.
bool Extraction::removeEarlierFile(const Folder& above, const std::string& path, uint32_t index) {
    if (m_meaning != SamePath::NewerState || !hasArrived(path, index)) return false;
    {
        const std::lock_guard hold(m_lock);
        const auto isThis = [&](const auto& other) { return PathIn(FolderOf(other.first), other.second) == path; };
        if (std::ranges::any_of(m_otherNames, isThis)) return false;  // another file, which the user has called so
    }
    if (unlinkat(above->get(), LastPart(path).c_str(), 0) != 0) return false;
    m_run.gaveWay(0);
    const std::lock_guard hold(m_lock);
    m_written.forget(path);
    return true;
}

void Extraction::folder(const OutputItem& item) {
    if (!m_root || m_withoutFolders || m_run.cancelled()) return;
    const std::optional<std::string> path = diskPath(item.path);
    if (!path) return;  // the destination itself
    expectFolder(item.path, item.index, item.mode);
    std::error_code reason;
    const Folder made = openFolder(*path, reason, item.index);
    if (!made) return report(item.path, reason);
    const char* const end = item.path.ends_with('/') ? "" : "/";
    m_run.done({m_words.folder, item.path, *item.remark ? item.remark : end, item.index}, EngineRun::Kind::Folder, 0);
    {
        const std::lock_guard hold(m_lock);
        m_folderEntries.push_back({Kind::Folder, item, *path});
    }
    if (isOwnFolder(*path))
        takeRights(*made, modeOf(*path) | S_IRWXU);  // a file below it may have come before its own entry
}

// What a new folder gets here of all permissions: the user's mask or the folder's own rules for new ones decide.
mode_t Extraction::usualMode(const Folder& folder) {
    const std::string name = nextPartName();
    struct stat status {};
    if (mkdirat(folder->get(), name.c_str(), permissions) != 0) return 0;
    fstatat(folder->get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW);
    unlinkat(folder->get(), name.c_str(), AT_REMOVEDIR);
    return status.st_mode;
}

void Extraction::finishFolder(const Deferred& wanted) {
    std::error_code reason;
    const Folder folder = openFolder(wanted.target, reason);
    if (!folder) return;
    const auto known = m_folderModes.find(wanted.target);
    if (known != m_folderModes.end() && m_ownFolders.contains(wanted.target)) {
        const auto [index, mode, isWider] = known->second;
        // What did not arrive comes with the next run, which has to write into the folder, too.
        const mode_t forNow = m_run.outcome() == ArcDone ? mode : mode | S_IRWXU;
        if (m_passesOn && wanted.item.mode != 0)
            fchmod(folder->get(), mode | (wanted.item.mode & special));
        else if (const mode_t usual = isWider ? usualMode(folder) : 0)
            fchmod(folder->get(), usual & (forNow | special));
        else
            takeRights(*folder, forNow);
        m_folderModes.erase(known);
    }
    if (wanted.item.writeTime != NoTime) futimens(folder->get(), WrittenAt(wanted.item.writeTime).data());
}

// Another run may be writing into one of them.
void Extraction::removeEmptyFolders() {
    std::vector<std::string> innerFirst(m_ownFolders.begin(), m_ownFolders.end());
    std::ranges::sort(innerFirst, std::greater(), &std::string::size);
    for (const std::string& path : innerFirst) {
        std::error_code ignored;
        const Folder folder = openFolder(path, ignored), above = openFolder(FolderOf(path), ignored);
        if (above && !(folder && IsInUse(folder->get()))) unlinkat(above->get(), LastPart(path).c_str(), AT_REMOVEDIR);
    }
}
