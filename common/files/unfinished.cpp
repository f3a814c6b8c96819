#include "common/files/unfinished.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <fstream>
#include <map>
#include <mutex>
#include <string>
#include <system_error>
#include <thread>
#include <unordered_set>
#include <utility>
#include <vector>

#include "common/base/descriptor.h"
#include "common/files/folders.h"
#include "common/files/rename_over.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"

namespace fs = std::filesystem;

namespace {

constexpr const char* notesName = "names";
std::atomic<bool> isOff = false;
std::atomic<size_t> noted = 0;  // and not finished

// One file for this process, in which each name ends with a zero byte. What is finished stays in it until it has grown
// long: its name leads nowhere any more.
class Notes {
public:
    Notes() { begin(); }  // so that the work folders, which it needs at its end, outlive it
    // The program may end in the middle of its work, as when the display is gone: then the next start needs the notes.
    ~Notes() {
        const std::lock_guard hold(m_guard);
        std::error_code ignored;
        m_file.reset();  // over NFS an open file stays in its folder under another name
        if (m_process == getpid() && !m_folder.empty() && m_unfinished.empty()) RemoveFolderTree(m_folder, ignored);
    }

    bool add(const std::string& name) {
        const std::lock_guard hold(m_guard);
        if (m_process != getpid() || !IsThere(m_folder)) begin();
        std::error_code ignored;
        if (!m_file || !WriteAll(m_file.get(), {name.c_str(), name.size() + 1}, ignored)) return false;
        m_written += name.size() + 1;
        m_unfinished.insert(name);
        return true;
    }

    void hurry() {
        const std::lock_guard hold(m_guard);
        if (m_file) sync_file_range(m_file.get(), 0, 0, SYNC_FILE_RANGE_WRITE);
    }

    void finish(const std::string& name) {
        const std::lock_guard hold(m_guard);
        const auto known = m_unfinished.find(name);
        if (m_process != getpid() || known == m_unfinished.end()) return;
        m_unfinished.erase(known);
        if (m_written >= m_longest) shorten();
    }

private:
    void begin() {
        std::error_code reason;
        m_folder = CreateTempWorkFolder("unfinished", reason);
        const fs::path place = m_folder / notesName;
        m_file.reset(reason ? -1 : open(place.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_APPEND | O_CLOEXEC, 0600));
        m_process = getpid();
        m_unfinished.clear();
        m_written = 0;
    }

    // Only what is unfinished goes on into a new file, which takes the old one's place when it is whole.
    void shorten() {
        std::string names;
        for (const std::string& name : m_unfinished) names.append(name).append(1, '\0');
        m_longest = std::max(usualLength, 2 * names.size());
        const fs::path next = m_folder / "next";
        Descriptor file(open(next.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_APPEND | O_CLOEXEC, 0600));
        std::error_code ignored;
        if (!file || !WriteAll(file.get(), names, ignored) || RenameOver(next, m_folder / notesName) != 0) return;
        m_file = std::move(file);
        m_written = names.size();
    }

    static constexpr size_t usualLength = 1 << 16;

    std::mutex m_guard;
    fs::path m_folder;
    Descriptor m_file;
    pid_t m_process = 0;
    std::unordered_multiset<std::string> m_unfinished;
    size_t m_written = 0, m_longest = usualLength;
};

Notes& notes() {
    static Notes all;
    return all;
}

void removeLeft(const std::string& part) {
    const Descriptor left = OpenToLock(part);
    if (!left || flock(left.get(), LOCK_EX | LOCK_NB) != 0) return;
    if (IsLockedElsewhere(left.get()) || !IsNamed(left.get(), part)) return;
    std::error_code ignored;
    RemoveFolderTree(part, ignored);
}

bool areOnOneDisk(int one, int other) {
    struct stat first, second;
    return fstat(one, &first) == 0 && fstat(other, &second) == 0 && first.st_dev == second.st_dev;
}

enum class Places { There, SomeAway, Silent };

// Nobody can end a thread that waits for a share which no longer answers, nor the program with it. So another process
// looks first, and keeps `turn` locked for as long as it waits.
Places lookAtPlaces(const std::vector<std::string>& parts, int turn) {
    constexpr size_t mostFolders = 100;
    constexpr std::chrono::seconds longestSilence(2);
    std::map<std::string, std::string> lastIn;  // each folder
    for (const std::string& part : parts) {
        if (lastIn.size() < mostFolders) lastIn[fs::path(part).parent_path()] = part;
    }
    const pid_t looking = fork();
    if (looking == 0) {
        turn = dup2(turn, 0);
        close_range(1, UINT_MAX, 0);  // who reads what the program prints does not wait for this process
        bool isAway = false;
        for (const auto& [folder, part] : lastIn) {
            const int opened = open(folder.c_str(), O_RDONLY | O_DIRECTORY);
            isAway |= opened < 0 && errno == ENOENT;
            // The system may know the folder by itself, and on a share it may take long to list a large one.
            const int left = open(part.c_str(), O_RDONLY | O_NONBLOCK | O_NOFOLLOW);
            // Whoever is killed at work has not finished what he noted last. Where that is missing, another disk may be
            // mounted in its disk's place, as where two of them take turns. The disk of the notes has kept its own.
            const bool isMissing = opened >= 0 && left < 0 && errno == ENOENT;
            isAway |= isMissing && part == parts.back() && !areOnOneDisk(opened, turn);
            // A folder on which a disk is mounted stays when that goes, and is empty then.
            std::error_code ignored;
            isAway |= opened >= 0 && left < 0 && fs::is_empty(folder, ignored);
            close(opened);
            close(left);
        }
        _exit(isAway);
    }
    if (looking < 0) return Places::There;
    const auto end = std::chrono::steady_clock::now() + longestSilence;
    int status = 0;
    for (pid_t ended = 0; ended == 0; ended = waitpid(looking, &status, WNOHANG)) {
        if (std::chrono::steady_clock::now() > end) return Places::Silent;
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    }
    return status == 0 ? Places::There : Places::SomeAway;
}

// Shares and sticks take their folders along when they go, or what is in them. One that the user has deleted or emptied
// looks the same, so nobody waits for ever, nor with very many notes.
bool isWorthWaiting(const std::vector<std::string>& parts, const fs::path& notes) {
    constexpr size_t most = 1000;
    constexpr std::chrono::hours month(30 * 24);
    std::error_code ignored;
    return parts.size() <= most && fs::file_time_type::clock::now() - fs::last_write_time(notes, ignored) < month;
}

}  // namespace

UnfinishedNote::UnfinishedNote(const fs::path& part) {
    std::error_code reason;
    const fs::path full = isOff ? fs::path() : fs::absolute(part, reason);
    if (full.empty() || !notes().add(full)) return;
    m_name = full;
    ++noted;
}

UnfinishedNote::~UnfinishedNote() {
    if (m_name.empty()) return;
    notes().finish(m_name);
    --noted;
}

void UnfinishedNote::hurry() {
    if (!m_name.empty()) notes().hurry();
}

bool UnfinishedNote::isAnyLeft() {
    return noted > 0;
}

void UnfinishedNote::turnOff() {
    isOff = true;
}

bool RemoveUnfinished(const fs::path& notes, const std::atomic<bool>* stop) {
    std::vector<std::string> parts;
    std::ifstream file(notes / notesName, std::ios::binary);
    for (std::string part; std::getline(file, part, '\0');) {
        if (IsPartFile(part)) parts.push_back(part);
    }
    if (parts.empty()) return true;
    const Descriptor turn(open((notes / notesName).c_str(), O_RDONLY | O_CLOEXEC));
    if (flock(turn.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) return false;  // still silent
    const Places places = lookAtPlaces(parts, turn.get());
    if (places == Places::Silent) return false;
    std::atomic<size_t> next = 0;
    const auto work = [&] {
        while (!(stop && *stop)) {
            const size_t at = next++;
            if (at >= parts.size()) return;
            removeLeft(parts[at]);
        }
    };
    // A killed extraction may leave tens of thousands, and a disk can take a millisecond for each, but for several at
    // once.
    constexpr size_t mostHelpers = 7, worthHelper = 100;
    std::vector<std::jthread> helpers;
    try {
        while (helpers.size() < std::min(mostHelpers, parts.size() / worthHelper)) helpers.emplace_back(work);
    } catch (const std::system_error&) {  // fewer threads do the same
    }
    work();
    helpers.clear();
    return next >= parts.size() && !(places == Places::SomeAway && isWorthWaiting(parts, notes / notesName));
}
