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
#include "common/base/places.h"

namespace {

constexpr std::chrono::milliseconds waitForOthers = SettingsConnection::LongestWait, waitForCopy{300},
                                    momentWithoutNews{200};
constexpr std::string_view ownSection = "SettingsStore";  // what the file keeps about itself

void bindValue(sqlite3_stmt* statement, int place, const StoredValue& value) {
    if (const int64_t* number = std::get_if<int64_t>(&value))
        sqlite3_bind_int64(statement, place, *number);
    else if (const std::string* text = std::get_if<std::string>(&value))
        BindText(statement, place, *text);
    else {
        const std::string& bytes = std::get<StoredBytes>(value).bytes;
        sqlite3_bind_blob(statement, place, bytes.data(), static_cast<int>(bytes.size()), SQLITE_TRANSIENT);
    }
}

std::string keyOf(std::string_view section, std::string_view name) {
    std::string key;
    key.reserve(section.size() + name.size() + 1);
    key.append(section).append(1, '\n').append(name);
    for (char& c : key) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    }
    return key;
}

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

// It is never destroyed: a thread that waits for a slow disk may still read when the program has ended its windows.
SettingsStore& SettingsStore::get() {
    static SettingsStore* const store = new SettingsStore((UserFolder(UserPlace::Config) / "settings.sqlite").string());
    struct End {
        ~End() { store->close(); }
    };
    static const End end;
    return *store;
}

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

SettingsStore::~SettingsStore() {
    close();
}

void SettingsStore::close() {
    const WriteLock writing = m_writer.handle ? waitToWrite() : WriteLock(m_writing);
    const std::lock_guard reading(m_reading);
    m_sharedHeader = nullptr;
    m_known.clear();
    m_reader.close();
    if (writing) m_writer.close();  // the last program copies the journal into the file
}

SettingsStore::WriteLock SettingsStore::waitToWrite() {
    WriteLock guard(m_writing, std::try_to_lock);
    const auto last = std::chrono::steady_clock::now() + waitForOthers;
    while (!guard && std::chrono::steady_clock::now() < last) {
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
        guard.try_lock();
    }
    if (guard) followWholeFile();
    return guard;
}

void SettingsStore::watchChanges() {
    if (m_reader.texts("SELECT * FROM pragma_journal_mode WHERE ?1=''", "") == std::vector<std::string>{"wal"})
        m_sharedHeader = m_reader.sharedHeader();
}

void SettingsStore::forgetWhenChanged() {
    if (!m_sharedHeader) {
        if (std::chrono::steady_clock::now() < m_knownUntil) return;
        m_known.clear();
        const auto know = [&](auto section, auto name, auto value) {
            m_known[keyOf(section, name)] = std::move(value);
        };
        m_knowsAll = m_reader.readAll(know);
        m_knownUntil = std::chrono::steady_clock::now() + momentWithoutNews;
        return;
    }
    std::array<char, 48> header;
    std::memcpy(header.data(), const_cast<const void*>(m_sharedHeader), header.size());
    if (header == m_knownHeader) return;
    m_knownHeader = header;
    m_known.clear();
}

void SettingsStore::noteChange() {
    if (m_depth == 0 && (!m_sharedHeader || checkpoints() != m_checkpoints)) rememberFile();
    const std::lock_guard guard(m_reading);
    m_knownUntil = {};
}

std::optional<StoredValue> SettingsStore::read(std::string_view section, std::string_view name) {
    if (readsOwnChanges()) {
        const WriteLock guard(m_writing);
        return m_writer.read(section, name);
    }
    const std::lock_guard guard(m_reading);
    forgetWhenChanged();
    const auto [place, isNew] = m_known.try_emplace(keyOf(section, name));
    if (isNew && !m_knowsAll) place->second = m_reader.read(section, name);
    return place->second;
}

std::vector<std::string> SettingsStore::list(const char* sql, std::string_view section) {
    if (readsOwnChanges()) {
        const WriteLock guard(m_writing);
        return m_writer.texts(sql, section);
    }
    const std::lock_guard guard(m_reading);
    return m_reader.texts(sql, section);
}

std::vector<std::string> SettingsStore::values(std::string_view section) {
    return list("SELECT name FROM value WHERE section=?1 ORDER BY number", section);
}

std::vector<std::string> SettingsStore::sections(std::string_view above) {
    // The part behind "above\", up to the next separator.
    return list(
        "SELECT part FROM (SELECT number, CASE WHEN instr(rest, '\\') THEN substr(rest, 1, instr(rest, '\\')-1)"
        " ELSE rest END AS part FROM (SELECT number, substr(section, length(?1)+2) AS rest FROM value"
        " WHERE substr(section, 1, length(?1)+1)=?1||'\\' COLLATE NOCASE)) GROUP BY part COLLATE NOCASE ORDER BY "
        "min(number)",
        above);
}

bool SettingsStore::change(const char* sql, std::string_view section, std::string_view name, const StoredValue* value) {
    const WriteLock guard = waitToWrite();
    sqlite3_stmt* statement = nullptr;
    if (!guard || sqlite3_prepare_v2(m_writer.handle, sql, -1, &statement, nullptr) != SQLITE_OK) return false;
    BindText(statement, 1, section);
    if (sqlite3_bind_parameter_count(statement) > 1) BindText(statement, 2, name);
    if (value) bindValue(statement, 3, *value);
    const int result = sqlite3_step(statement);
    sqlite3_finalize(statement);
    noteChange();
    return result == SQLITE_DONE;
}

bool SettingsStore::write(std::string_view section, std::string_view name, const StoredValue& value) {
    return change(
        "INSERT INTO value (section, name, data) VALUES (?1, ?2, ?3)"
        " ON CONFLICT (section, name) DO UPDATE SET data=excluded.data",
        section, name, &value);
}

bool SettingsStore::removeValue(std::string_view section, std::string_view name) {
    return change("DELETE FROM value WHERE section=?1 AND name=?2", section, name, nullptr);
}

bool SettingsStore::removeSection(std::string_view section) {
    return change("DELETE FROM value WHERE section=?1 OR substr(section, 1, length(?1)+1)=?1||'\\' COLLATE NOCASE",
                  section, {}, nullptr);
}

std::optional<std::string> SettingsStore::snapshot() {
    const WriteLock guard = waitToWrite();
    sqlite3_int64 size = 0;
    unsigned char* pages = guard ? sqlite3_serialize(m_writer.handle, "main", &size, 0) : nullptr;
    if (!pages) return std::nullopt;
    std::string bytes(pages, pages + size);
    sqlite3_free(pages);
    return bytes;
}

bool SettingsStore::restore(std::string_view snapshot) {
    constexpr size_t headerSize = 100, firstJournalMark = 18;
    const WriteLock guard = waitToWrite();
    if (!guard || snapshot.size() < headerSize || !m_writer.run("ATTACH ':memory:' AS saved")) return false;
    auto* copy = static_cast<unsigned char*>(sqlite3_malloc64(snapshot.size()));
    if (copy) std::memcpy(copy, snapshot.data(), snapshot.size());
    // It tells of the journal that its original had, which a database in memory cannot have.
    if (copy) copy[firstJournalMark] = copy[firstJournalMark + 1] = 1;
    const auto size = static_cast<sqlite3_int64>(snapshot.size());
    const int opened = sqlite3_deserialize(m_writer.handle, "saved", copy, size, size, SQLITE_DESERIALIZE_FREEONCLOSE);
    bool isStored = copy && opened == SQLITE_OK && begin();
    if (isStored) {
        const bool isWhole = m_writer.run(
                                 "DELETE FROM main.value; INSERT INTO main.value (section, name, data)"
                                 " SELECT section, name, data FROM saved.value ORDER BY number") &&
                             sqlite3_changes(m_writer.handle) > 0 &&
                             write(ownSection, "Restored", std::chrono::system_clock::now().time_since_epoch().count());
        isStored = end(isWhole) && isWhole;
    }
    m_writer.run("DETACH saved");
    return isStored;
}

bool SettingsStore::wasRestored() {
    return m_wasReplaced || read(ownSection, "Restored") != m_firstRestoration;
}

bool SettingsStore::begin() {
    WriteLock guard = waitToWrite();
    if (!guard || !m_writer.run(m_depth == 0 ? "BEGIN IMMEDIATE" : "SAVEPOINT inner")) return false;
    ++m_depth;
    m_owner = std::this_thread::get_id();
    guard.release();  // until end()
    return true;
}

bool SettingsStore::end(bool keep) {
    --m_depth;
    bool stored = true;
    if (m_depth > 0) {
        if (!keep) m_writer.run("ROLLBACK TO inner");
        stored = m_writer.run("RELEASE inner");
    } else {
        stored = m_writer.run(keep ? "COMMIT" : "ROLLBACK");
        if (!stored) m_writer.run("ROLLBACK");
        m_owner = std::thread::id();
        noteChange();
    }
    m_writing.unlock();
    return stored;
}

void SettingsStore::flush() {
    const WriteLock guard = waitToWrite();
    if (!guard) return;
    m_writer.run("PRAGMA wal_checkpoint(FULL)");
    noteChange();
}
