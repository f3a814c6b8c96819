#include "common/settings/store.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstring>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <sstream>
#include <utility>

#include "common/base/descriptor.h"

// The store and its file: how it is opened, and what happens when others put another one in its place.

namespace {

std::string bytesOf(const std::string& path) {
    std::ostringstream bytes;
    bytes << std::ifstream(path, std::ios::binary).rdbuf();
    return std::move(bytes).str();
}

// For the user alone; SQLite gives the files beside it the same mode.
void makePrivateFile(const std::string& path) {
    Descriptor(::open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600)).reset();
}

std::array<int64_t, 5> stampOf(const std::string& path) {
    struct stat status = {};
    if (stat(path.c_str(), &status) != 0) return {};
    return {static_cast<int64_t>(status.st_dev), static_cast<int64_t>(status.st_ino), status.st_size,
            status.st_mtim.tv_sec, status.st_mtim.tv_nsec};
}

// A network disk tells a program that has the file open up to a minute later what another machine has stored there, and
// at once when it is opened. SQLite does that without costing the program its locks.
void openOnceMore(const std::string& path) {
    sqlite3* file = nullptr;
    sqlite3_open_v2(path.c_str(), &file, SQLITE_OPEN_READONLY, nullptr);
    sqlite3_close(file);
}

// Whether somebody may still be writing the file, as from a slow disk.
bool isFresh(const std::array<int64_t, 5>& stamp) {
    constexpr int64_t longestPause = 10;  // seconds
    return std::time(nullptr) - stamp[3] < longestPause;
}

// The number of the journal's file; 0: there is none. It stays the same as long as the settings' file does.
int64_t journalOf(const std::string& path) {
    struct stat status = {};
    return stat((path + "-wal").c_str(), &status) == 0 ? static_cast<int64_t>(status.st_ino) : 0;
}

constexpr const char* besideFile[] = {"-wal", "-shm", "-journal"};

void renameBeside(const std::string& from, const std::string& to) {
    for (const char* part : besideFile) rename((from + part).c_str(), (to + part).c_str());
}

// Where the file was renamed to, with those that SQLite keeps beside it; empty when that was not possible.
std::string setAside(const std::string& path) {
    std::error_code reason;
    std::string aside = path + ".damaged";
    for (int number = 2; std::filesystem::exists(aside, reason); ++number)
        aside = path + ".damaged" + std::to_string(number);
    renameBeside(path, aside);
    std::filesystem::rename(path, aside, reason);
    return reason ? std::string() : aside;
}

}  // namespace

SettingsStore::SettingsStore(const std::string& path) : SettingsStore(path, 0) {}

SettingsStore::SettingsStore(const std::string& path, int64_t formerJournal) : m_path(path) {
    // While one program gives a damaged file another name, no other may be opening it: SQLite finds the two files
    // beside it by its name.
    const std::string folder = std::filesystem::path(path).parent_path();
    const Descriptor lock(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (lock) flock(lock.get(), LOCK_SH);
    makePrivateFile(path);
    bool isOpen = formerJournal == 0 && openFile(path);
    if (!isOpen && (m_damaged || formerJournal != 0)) {
        if (lock) flock(lock.get(), LOCK_EX);
        // Another program may have done it meanwhile.
        const bool isBesideFormer = formerJournal != 0 && journalOf(path) == formerJournal;
        isOpen = (isBesideFormer && openAlone(path)) || openFile(path) ||
                 (m_damaged && (openAlone(path) || beginAnew(path)));
    }
    m_memory = !isOpen;
    if (m_memory) {
        m_writer.open(":memory:");
        restore(bytesOf(path));  // what can be read counts, as on a full disk
    } else {
        watchChanges();
        // What a killed program left in the journal is in the file before anybody copies another one onto it.
        if (const auto numbers = checkpoints(); numbers[2] != numbers[3]) m_writer.run("PRAGMA wal_checkpoint");
        rememberFile();
    }
    m_firstRestoration = read(ownSection, "Restored");
}

bool SettingsStore::openFile(const std::string& path) {
    const bool isOpen = m_writer.open(path.c_str());
    const SettingsConnection::Condition condition = m_writer.condition();
    m_damaged = condition == SettingsConnection::Condition::Damaged;
    if (isOpen && condition == SettingsConnection::Condition::Whole && m_reader.open(path.c_str())) {
        m_stamp = stampOf(path);
        m_journal = journalOf(path);
        return true;
    }
    m_reader.leave();
    m_writer.leave();
    return false;
}

// A file that was put in the place of another one, as from a backup, is whole by itself. What lies beside it belongs to
// the former one, and would damage it. A copy takes its place, into which programs that have the former one open
// write nothing.
bool SettingsStore::openAlone(const std::string& path) {
    std::error_code reason;
    const std::string file = std::filesystem::canonical(path, reason), former = file + ".former";
    if (reason) return false;
    std::filesystem::copy_file(file, former, std::filesystem::copy_options::overwrite_existing, reason);
    bool isOpen = false;
    if (!reason) {
        struct stat status = {};  // after "sudo -E" root follows here, too, and the user could not open a file of root
        if (stat(file.c_str(), &status) == 0 && chown(former.c_str(), status.st_uid, status.st_gid) != 0) errno = 0;
        renameBeside(file, former);
        std::filesystem::rename(former, file, reason);
        isOpen = openFile(path);
        if (!isOpen) renameBeside(former, file);
    }
    unlink(former.c_str());
    for (const char* part : besideFile) unlink((former + part).c_str());
    return isOpen;
}

// SQLite writes into the file only at a checkpoint. What changed without one was copied onto it by somebody else.
// `contents` were read before this is asked.
bool SettingsStore::isOverwritten(const std::string& contents) const {
    const bool wasIdle = m_checkpoints[2] == m_checkpoints[3];
    return m_sharedHeader && wasIdle && checkpoints() == m_checkpoints &&
           std::hash<std::string>()(contents) != m_contents;
}

// Where the new one cannot be opened, as on a disk that is full or does not answer, the next change tries again.
bool SettingsStore::followFile() {
    if (m_memory || m_depth > 0) return true;
    if (!m_sharedHeader) openOnceMore(m_path);
    const std::array<uint32_t, 4> before = checkpoints();
    const std::array<int64_t, 5> stamp = stampOf(m_path);
    if (stamp == m_stamp) m_checkpoints = before;
    if (stamp == m_stamp || stamp == decltype(stamp)()) return true;
    constexpr size_t inode = 1;
    const bool wasAway = m_stamp[inode] == 0;
    bool isAnother = !wasAway && stamp[inode] != m_stamp[inode];
    if (!wasAway) {
        const std::string contents =
            isAnother ? SettingsConnection::contentsOf(m_path.c_str()) : m_writer.contentsOfFile();
        const std::array<uint32_t, 4> after = checkpoints();
        const bool isInJournal = !isAnother && after[2] != after[3];  // what the file lacks
        if (!isInJournal && !IsWholeFile(contents) && isFresh(stamp)) return false;
        isAnother = isAnother || isOverwritten(contents);
    }
    SettingsStore now(m_path, isAnother ? m_journal : 0);
    if (now.inMemory()) return true;
    const std::lock_guard guard(m_reading);
    std::swap(m_reader, now.m_reader);
    std::swap(m_writer, now.m_writer);
    now.m_reader.leave();
    now.m_writer.leave();
    m_sharedHeader = now.m_sharedHeader;
    m_knownHeader = {};
    m_knownUntil = {};
    m_knowsAll = false;
    m_known.clear();
    m_stamp = now.m_stamp;
    m_checkpoints = now.m_checkpoints;
    m_contents = now.m_contents;
    m_journal = now.m_journal;
    if (isAnother) m_wasReplaced = true;
    return true;
}

void SettingsStore::followWholeFile() {
    constexpr std::chrono::milliseconds waitForCopy(300);
    const auto last = std::chrono::steady_clock::now() + waitForCopy;
    while (!followFile() && std::chrono::steady_clock::now() < last)
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
}

void SettingsStore::follow() {
    const WriteLock guard(m_writing, std::try_to_lock);
    if (guard) followFile();
}

void SettingsStore::rememberFile() {
    m_checkpoints = checkpoints();
    m_stamp = stampOf(m_path);
    if (m_sharedHeader) m_contents = std::hash<std::string>()(m_writer.contentsOfFile());
}

// Numbers in the shared memory of which one changes before SQLite writes into the file: the two that mark the present
// run of the journal, how much of it has been copied into the file, and how much is being copied.
std::array<uint32_t, 4> SettingsStore::checkpoints() const {
    constexpr size_t places[] = {32, 36, 96, 128};
    std::array<uint32_t, 4> numbers{};
    for (size_t at = 0; m_sharedHeader && at < numbers.size(); ++at)
        std::memcpy(&numbers[at], static_cast<const char*>(const_cast<const void*>(m_sharedHeader)) + places[at], 4);
    return numbers;
}

bool SettingsStore::beginAnew(const std::string& path) {
    const std::string aside = setAside(path);
    if (aside.empty()) return false;
    makePrivateFile(path);
    return openFile(path) && write(ownSection, "DamagedFile", aside);
}

std::string SettingsStore::damagedFile() {
    const std::optional<StoredValue> path = read(ownSection, "DamagedFile");
    return path ? std::get<std::string>(*path) : std::string();
}

std::string SettingsStore::takeDamagedFile() {
    std::string path = damagedFile();
    if (!path.empty()) removeValue(ownSection, "DamagedFile");
    return path;
}
