#pragma once

#include <atomic>
#include <filesystem>
#include <functional>
#include <mutex>
#include <optional>
#include <set>
#include <string>
#include <system_error>
#include <utility>
#include <vector>

// The regular files in and below a folder, handed out one by one to any number of threads. Links are followed, and each
// folder is entered once, so a link that leads back does no harm. The program's own work folders are left out.
class FolderWalk {
public:
    using Trouble = std::function<void(const std::string& folder, const std::error_code& reason)>;
    FolderWalk(const std::string& top, bool subFolders, const std::atomic<bool>& stop, Trouble unreadable);

    std::optional<std::string> next();  // nothing at the end, and once `stop` is set

private:
    void enter(const std::filesystem::path& folder);

    const bool m_subFolders;
    const std::atomic<bool>& m_stop;
    const Trouble m_unreadable;
    std::mutex m_lock;                                     // for all below
    std::vector<std::string> m_files, m_folders, m_links;  // waiting; the next one stands last
    std::set<std::pair<uint64_t, uint64_t>> m_entered;     // device and inode
};
