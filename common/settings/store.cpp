#include "common/settings/store.h"

#include <sqlite3.h>
#include <sys/stat.h>

#include "common/files/folders.h"

namespace {

constexpr int waitForOthers = 5000;  // milliseconds

const char* const schema =
    "CREATE TABLE IF NOT EXISTS value ("
    " number INTEGER PRIMARY KEY AUTOINCREMENT,"  // the order in which values were first written
    " section TEXT NOT NULL COLLATE NOCASE, name TEXT NOT NULL COLLATE NOCASE, data,"
    " UNIQUE (section, name))";

void bindText(sqlite3_stmt* statement, int place, std::string_view text) {
    sqlite3_bind_text(statement, place, text.data() ? text.data() : "", static_cast<int>(text.size()), SQLITE_TRANSIENT);
}

std::string columnBytes(sqlite3_stmt* statement, int column) {
    const void* bytes = sqlite3_column_blob(statement, column);
    return std::string(static_cast<const char*>(bytes), bytes ? sqlite3_column_bytes(statement, column) : 0);
}

std::vector<std::string> texts(sqlite3_stmt* statement) {
    std::vector<std::string> found;
    while (statement && sqlite3_step(statement) == SQLITE_ROW) found.push_back(columnBytes(statement, 0));
    sqlite3_finalize(statement);
    return found;
}

}  // namespace

SettingsStore& SettingsStore::get() {
    static SettingsStore store((UserFolder(UserPlace::Config) / "settings.sqlite").string());
    return store;
}

SettingsStore::SettingsStore(const std::string& path) {
    const mode_t mask = umask(077);
    const bool opened = open(path.c_str());
    umask(mask);
    if (!opened) {
        sqlite3_close(connection);
        memory = true;
        open(":memory:");
    }
}

SettingsStore::~SettingsStore() {
    sqlite3_finalize(readStatement);
    sqlite3_close(connection);
}

bool SettingsStore::open(const char* path) {
    if (sqlite3_open(path, &connection) != SQLITE_OK) return false;
    sqlite3_busy_timeout(connection, waitForOthers);
    run("PRAGMA journal_mode=WAL");
    run("PRAGMA synchronous=NORMAL");
    return run(schema);
}

bool SettingsStore::run(const char* sql) { return sqlite3_exec(connection, sql, nullptr, nullptr, nullptr) == SQLITE_OK; }

sqlite3_stmt* SettingsStore::prepare(const char* sql, std::string_view section, std::string_view name) {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(connection, sql, -1, &statement, nullptr) != SQLITE_OK) return nullptr;
    bindText(statement, 1, section);
    if (sqlite3_bind_parameter_count(statement) > 1) bindText(statement, 2, name);
    return statement;
}

std::optional<StoredValue> SettingsStore::read(std::string_view section, std::string_view name) {
    const std::lock_guard guard(lock);
    if (!readStatement) readStatement = prepare("SELECT data FROM value WHERE section=?1 AND name=?2", {}, {});
    if (!readStatement) return std::nullopt;
    bindText(readStatement, 1, section);
    bindText(readStatement, 2, name);
    std::optional<StoredValue> value;
    if (sqlite3_step(readStatement) == SQLITE_ROW) {
        switch (sqlite3_column_type(readStatement, 0)) {
            case SQLITE_INTEGER: value = sqlite3_column_int64(readStatement, 0); break;
            case SQLITE_TEXT: value = columnBytes(readStatement, 0); break;
            case SQLITE_BLOB: value = StoredBytes{columnBytes(readStatement, 0)}; break;
            default: break;
        }
    }
    sqlite3_reset(readStatement);
    return value;
}

bool SettingsStore::write(std::string_view section, std::string_view name, const StoredValue& value) {
    const std::lock_guard guard(lock);
    sqlite3_stmt* statement = prepare(
        "INSERT INTO value (section, name, data) VALUES (?1, ?2, ?3)"
        " ON CONFLICT (section, name) DO UPDATE SET data=excluded.data",
        section, name);
    if (!statement) return false;
    if (const int64_t* number = std::get_if<int64_t>(&value)) sqlite3_bind_int64(statement, 3, *number);
    else if (const std::string* text = std::get_if<std::string>(&value)) bindText(statement, 3, *text);
    else {
        const std::string& bytes = std::get<StoredBytes>(value).bytes;
        sqlite3_bind_blob(statement, 3, bytes.data(), static_cast<int>(bytes.size()), SQLITE_TRANSIENT);
    }
    const int result = sqlite3_step(statement);
    sqlite3_finalize(statement);
    return result == SQLITE_DONE;
}

bool SettingsStore::removeValue(std::string_view section, std::string_view name) {
    const std::lock_guard guard(lock);
    sqlite3_stmt* statement = prepare("DELETE FROM value WHERE section=?1 AND name=?2", section, name);
    const int result = statement ? sqlite3_step(statement) : SQLITE_ERROR;
    sqlite3_finalize(statement);
    return result == SQLITE_DONE;
}

bool SettingsStore::removeSection(std::string_view section) {
    const std::lock_guard guard(lock);
    sqlite3_stmt* statement = prepare(
        "DELETE FROM value WHERE section=?1 OR substr(section, 1, length(?1)+1)=?1||'\\' COLLATE NOCASE", section);
    const int result = statement ? sqlite3_step(statement) : SQLITE_ERROR;
    sqlite3_finalize(statement);
    return result == SQLITE_DONE;
}

std::vector<std::string> SettingsStore::sections(std::string_view above) {
    const std::lock_guard guard(lock);
    // The part behind "above\", up to the next separator.
    return texts(prepare(
        "SELECT part FROM (SELECT number, CASE WHEN instr(rest, '\\') THEN substr(rest, 1, instr(rest, '\\')-1)"
        " ELSE rest END AS part FROM (SELECT number, substr(section, length(?1)+2) AS rest FROM value"
        " WHERE substr(section, 1, length(?1)+1)=?1||'\\' COLLATE NOCASE)) GROUP BY part COLLATE NOCASE ORDER BY min(number)",
        above));
}

std::vector<std::string> SettingsStore::values(std::string_view section) {
    const std::lock_guard guard(lock);
    return texts(prepare("SELECT name FROM value WHERE section=?1 ORDER BY number", section));
}

bool SettingsStore::begin() {
    lock.lock();
    if (depth == 0 && !run("BEGIN IMMEDIATE")) {
        lock.unlock();
        return false;
    }
    if (depth > 0) run("SAVEPOINT inner");
    ++depth;
    return true;
}

bool SettingsStore::end(bool keep) {
    --depth;
    bool stored = true;
    if (depth > 0) {
        if (!keep) run("ROLLBACK TO inner");
        run("RELEASE inner");
    } else {
        stored = run(keep ? "COMMIT" : "ROLLBACK");
        if (!stored) run("ROLLBACK");
    }
    lock.unlock();
    return stored;
}
