/*
 * Keeps settings as rows of one SQLite table and remembers what was read. Changes go through
 * m_writer under m_writing, other reading through m_reader and m_known under m_reading, so a
 * reader does not wait for another thread's transaction. waitToWrite() comes before a change and
 * noteChange() after it, so that a replaced file is followed and outdated values are dropped.
 * begin() leaves m_writing locked until end(), so the two belong in pairs on the same thread.
 */
#include "common/settings/store.h"

#include <sqlite3.h>

#include <chrono>
#include <cstring>
#include <utility>

#include "common/base/places.h"

namespace {

constexpr std::chrono::milliseconds waitForOthers = SettingsConnection::LongestWait, momentWithoutNews{200};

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

// Option and MaxTab give option, a line break and maxtab. The line break keeps ab with c apart
// from a with bc. Only A to Z are changed, as by NOCASE in SQLite.
std::string keyOf(std::string_view section, std::string_view name) {
    std::string key;
    key.reserve(section.size() + name.size() + 1);
    key.append(section).append(1, '\n').append(name);
    for (char& c : key) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    }
    return key;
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

SettingsStore::~SettingsStore() {
    close();
}

void SettingsStore::close() {
    const WriteLock writing = m_writer.handle ? waitToWrite() : WriteLock(m_writing);
    const std::lock_guard reading(m_reading);
    // The pointer comes from m_reader, so it must go before that is closed.
    m_sharedHeader = nullptr;
    m_known.clear();
    m_reader.close();
    if (writing) m_writer.close();  // the last program copies the journal into the file
}

SettingsStore::WriteLock SettingsStore::waitToWrite() {
    // restore() calls begin() and write() with the lock held, so m_writing has to let its owner
    // lock it again. After a vain wait the guard is empty, which callers must check.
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
        // Without a shared header nothing tells of changes, so the values are read together and
        // count for 200 ms.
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
    // Copied before values are read: a change in between shows as a different header at the next
    // call, so nothing outdated stays.
    std::memcpy(header.data(), const_cast<const void*>(m_sharedHeader), header.size());
    if (header == m_knownHeader) return;
    m_knownHeader = header;
    m_known.clear();
}

void SettingsStore::noteChange() {
    // With a shared header, changes go into the journal first, and the file itself changes at a
    // checkpoint.
    if (m_depth == 0 && (!m_sharedHeader || checkpoints() != m_checkpoints)) rememberFile();
    const std::lock_guard guard(m_reading);
    m_knownUntil = {};
}

std::optional<StoredValue> SettingsStore::read(std::string_view section, std::string_view name) {
    // Changes of an open transaction are visible only to the connection that makes them.
    if (readsOwnChanges()) {
        const WriteLock guard(m_writing);
        return m_writer.read(section, name);
    }
    const std::lock_guard guard(m_reading);
    forgetWhenChanged();
    const auto [place, isNew] = m_known.try_emplace(keyOf(section, name));
    // A missing value is remembered as an empty one. When all are known, a new key needs no
    // question to the file.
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

// For FtpSite, the section FtpSite\SFTP\PrivateKeyFiles has the rest SFTP\PrivateKeyFiles from
// place 9 on, which gives SFTP. The smallest number of a part decides its place in the list.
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
    // Also true when a DELETE found no row.
    return result == SQLITE_DONE;
}

// A row that exists keeps its number, and so its place in the lists.
bool SettingsStore::write(std::string_view section, std::string_view name, const StoredValue& value) {
    return change(
        "INSERT INTO value (section, name, data) VALUES (?1, ?2, ?3)"
        " ON CONFLICT (section, name) DO UPDATE SET data=excluded.data",
        section, name, &value);
}

bool SettingsStore::removeValue(std::string_view section, std::string_view name) {
    return change("DELETE FROM value WHERE section=?1 AND name=?2", section, name, nullptr);
}

// The separator is part of the comparison, so FtpSite\zet does not take FtpSite\zeta along.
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
    // Bytes 18 and 19 are set below, so the copy must at least have a whole header.
    if (!guard || snapshot.size() < headerSize || !m_writer.run("ATTACH ':memory:' AS saved")) return false;
    auto* copy = static_cast<unsigned char*>(sqlite3_malloc64(snapshot.size()));
    if (copy) std::memcpy(copy, snapshot.data(), snapshot.size());
    // It tells of the journal that its original had, which a database in memory cannot have.
    if (copy) copy[firstJournalMark] = copy[firstJournalMark + 1] = 1;
    const auto size = static_cast<sqlite3_int64>(snapshot.size());
    const int opened = sqlite3_deserialize(m_writer.handle, "saved", copy, size, size, SQLITE_DESERIALIZE_FREEONCLOSE);
    bool isStored = copy && opened == SQLITE_OK && begin();
    if (isStored) {
        // Rows are copied, not pages, so other programs see an ordinary commit. Their order is
        // kept, and a copy without rows is refused.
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
    // IMMEDIATE locks out other writers before the first read, so what is read holds until the
    // commit. After a failure end() must not be called.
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
        // ROLLBACK TO leaves the savepoint in place, so RELEASE follows in both cases.
        if (!keep) m_writer.run("ROLLBACK TO inner");
        stored = m_writer.run("RELEASE inner");
    } else {
        stored = m_writer.run(keep ? "COMMIT" : "ROLLBACK");
        // A COMMIT that fails can leave the transaction open, and the next BEGIN would fail.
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
