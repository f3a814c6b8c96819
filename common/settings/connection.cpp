#include "common/settings/connection.h"

#include <linux/magic.h>
#include <sqlite3.h>
#include <sys/vfs.h>

#include <algorithm>
#include <thread>

namespace {

constexpr int indexPage = 32768;  // of the memory that SQLite shares between programs

const char* const schema =
    "CREATE TABLE IF NOT EXISTS value ("
    " number INTEGER PRIMARY KEY AUTOINCREMENT,"  // the order in which values were first written
    " section TEXT NOT NULL COLLATE NOCASE, name TEXT NOT NULL COLLATE NOCASE, data,"
    " UNIQUE (section, name))";

std::string columnBytes(sqlite3_stmt* statement, int column) {
    const void* bytes = sqlite3_column_blob(statement, column);
    return std::string(static_cast<const char*>(bytes), bytes ? sqlite3_column_bytes(statement, column) : 0);
}

std::optional<StoredValue> columnValue(sqlite3_stmt* statement, int column) {
    switch (sqlite3_column_type(statement, column)) {
        case SQLITE_INTEGER:
            return sqlite3_column_int64(statement, column);
        case SQLITE_TEXT:
            return columnBytes(statement, column);
        case SQLITE_BLOB:
            return StoredBytes{columnBytes(statement, column)};
        default:
            return std::nullopt;
    }
}

// Null when it cannot share memory at all.
sqlite3_file* fileOf(sqlite3* handle) {
    sqlite3_file* file = nullptr;
    const int answer = sqlite3_file_control(handle, "main", SQLITE_FCNTL_FILE_POINTER, &file);
    return answer == SQLITE_OK && file->pMethods && file->pMethods->iVersion >= 2 ? file : nullptr;
}

// Another machine may have the file open, too. It would see the shared memory late or never, and damage the file.
bool isOnNetwork(const char* path) {
    constexpr unsigned long types[] = {NFS_SUPER_MAGIC, SMB_SUPER_MAGIC, CIFS_SUPER_MAGIC, SMB2_SUPER_MAGIC,
                                       FUSE_SUPER_MAGIC};
    struct statfs disk = {};
    return statfs(path, &disk) == 0 && std::ranges::count(types, static_cast<unsigned long>(disk.f_type)) > 0;
}

}  // namespace

void BindText(sqlite3_stmt* statement, int place, std::string_view text) {
    sqlite3_bind_text(statement, place, text.data() ? text.data() : "", static_cast<int>(text.size()),
                      SQLITE_TRANSIENT);
}

bool IsWholeFile(std::string_view contents) {
    constexpr size_t headerSize = 100, pageSizePlace = 16, pageCountPlace = 28, largestPage = 65536;
    if (contents.size() < headerSize) return false;
    const auto number = [&](size_t place, size_t size) {
        size_t value = 0;
        for (const char byte : contents.substr(place, size)) value = value << 8 | static_cast<unsigned char>(byte);
        return value;
    };
    const size_t pageSize = number(pageSizePlace, 2);  // 1 stands for the largest, which two bytes cannot hold
    return contents.size() >= number(pageCountPlace, 4) * (pageSize == 1 ? largestPage : pageSize);
}

bool SettingsConnection::open(const char* path) {
    if (sqlite3_open(path, &handle) != SQLITE_OK) return false;
    sqlite3_busy_timeout(handle, static_cast<int>(LongestWait.count()));
    // A file that comes from another disk is changed to the other journal without the memory that it lacks here.
    const bool shares = sharesMemory();
    const char* const journal = shares ? "PRAGMA journal_mode=WAL; PRAGMA synchronous=NORMAL;"
                                         " PRAGMA journal_size_limit=0"  // what stays is empty
                                       : "PRAGMA locking_mode=EXCLUSIVE; PRAGMA journal_mode=DELETE;"
                                         " PRAGMA locking_mode=NORMAL; PRAGMA synchronous=FULL";
    // The files beside it stay when a program takes itself for the last one: the others may only have lost their locks,
    // as by packing this file, and would go on with what is deleted. Where the journal is changed it has to go.
    int stay = shares;
    sqlite3_file_control(handle, "main", SQLITE_FCNTL_PERSIST_WAL, &stay);
    // While another program makes the file, SQLite refuses some steps at once instead of waiting.
    const auto last = std::chrono::steady_clock::now() + LongestWait;
    while (!run(journal) || !run(schema)) {
        const int error = sqlite3_errcode(handle);
        if ((error != SQLITE_BUSY && error != SQLITE_LOCKED) || std::chrono::steady_clock::now() > last) return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    return true;
}

bool SettingsConnection::sharesMemory() const {
    sqlite3_file* file = fileOf(handle);
    volatile void* header = nullptr;
    if (!file || isOnNetwork(sqlite3_db_filename(handle, "main"))) return false;
    const auto map = [&] { return file->pMethods->xShmMap(file, 0, indexPage, true, &header); };
    int answer = map();
    // While another program prepares the memory, SQLite refuses at once.
    for (const auto last = std::chrono::steady_clock::now() + LongestWait;
         answer == SQLITE_BUSY && std::chrono::steady_clock::now() < last; answer = map())
        std::this_thread::sleep_for(std::chrono::milliseconds(1));
    const bool shares = answer == SQLITE_OK;
    file->pMethods->xShmUnmap(file, !shares);
    return shares;
}

const volatile void* SettingsConnection::sharedHeader() const {
    sqlite3_file* file = fileOf(handle);
    volatile void* header = nullptr;
    return file && file->pMethods->xShmMap(file, 0, indexPage, false, &header) == SQLITE_OK ? header : nullptr;
}

// By the descriptor that SQLite has open: closing another one would cost the program its locks.
std::string SettingsConnection::contentsOfFile() const {
    sqlite3_file* file = fileOf(handle);
    sqlite3_int64 size = 0;
    if (!file || file->pMethods->xFileSize(file, &size) != SQLITE_OK) return {};
    std::string bytes(static_cast<size_t>(size), '\0');
    file->pMethods->xRead(file, bytes.data(), static_cast<int>(size), 0);
    return bytes;
}

std::string SettingsConnection::contentsOf(const char* path) {
    SettingsConnection there;
    sqlite3_open_v2(path, &there.handle, SQLITE_OPEN_READONLY, nullptr);
    std::string contents = there.contentsOfFile();
    there.close();
    return contents;
}

SettingsConnection::Condition SettingsConnection::condition() const {
    using enum Condition;
    const int error = sqlite3_errcode(handle);
    if (error == SQLITE_CORRUPT || error == SQLITE_NOTADB) return Damaged;
    if (error != SQLITE_OK) return Whole;  // nobody can say more, and whoever opened it knows that it failed
    const std::vector<std::string> found = texts("SELECT * FROM pragma_quick_check(1) WHERE ?1=''", "");
    if (found.empty()) return sqlite3_errcode(handle) == SQLITE_CORRUPT ? Damaged : Whole;
    if (found.front() == "ok") return Whole;
    // Only of the journal a page can be too short, and only while another program has it open.
    const bool isTooShort = found.front().ends_with("error code=" + std::to_string(SQLITE_IOERR_SHORT_READ));
    return isTooShort ? Partial : Damaged;
}

void SettingsConnection::leave() {
    if (handle) sqlite3_db_config(handle, SQLITE_DBCONFIG_NO_CKPT_ON_CLOSE, 1, nullptr);
    close();
}

void SettingsConnection::close() {
    sqlite3_finalize(readStatement);
    sqlite3_close(handle);
    *this = {};
}

bool SettingsConnection::run(const char* sql) const {
    return sqlite3_exec(handle, sql, nullptr, nullptr, nullptr) == SQLITE_OK;
}

std::optional<StoredValue> SettingsConnection::read(std::string_view section, std::string_view name) {
    if (!readStatement) {
        sqlite3_prepare_v2(handle, "SELECT data FROM value WHERE section=?1 AND name=?2", -1, &readStatement, nullptr);
    }
    if (!readStatement) return std::nullopt;
    BindText(readStatement, 1, section);
    BindText(readStatement, 2, name);
    std::optional<StoredValue> value;
    if (sqlite3_step(readStatement) == SQLITE_ROW) value = columnValue(readStatement, 0);
    sqlite3_reset(readStatement);
    return value;
}

bool SettingsConnection::readAll(const TakeValue& take) const {
    sqlite3_stmt* statement = nullptr;
    if (sqlite3_prepare_v2(handle, "SELECT section, name, data FROM value", -1, &statement, nullptr) != SQLITE_OK)
        return false;
    while (sqlite3_step(statement) == SQLITE_ROW)
        take(columnBytes(statement, 0), columnBytes(statement, 1), columnValue(statement, 2));
    return sqlite3_finalize(statement) == SQLITE_OK;
}

std::vector<std::string> SettingsConnection::texts(const char* sql, std::string_view section) const {
    sqlite3_stmt* statement = nullptr;
    std::vector<std::string> found;
    if (sqlite3_prepare_v2(handle, sql, -1, &statement, nullptr) == SQLITE_OK) {
        BindText(statement, 1, section);
        while (sqlite3_step(statement) == SQLITE_ROW) found.push_back(columnBytes(statement, 0));
    }
    sqlite3_finalize(statement);
    return found;
}
