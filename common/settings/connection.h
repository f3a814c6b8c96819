#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

struct sqlite3;
struct sqlite3_stmt;

// A stored value: a number, a text or bytes.
struct StoredBytes {
    std::string bytes;
    bool operator==(const StoredBytes&) const = default;
};
using StoredValue = std::variant<int64_t, std::string, StoredBytes>;

// One connection to the file of the settings, for one thread at a time.
struct SettingsConnection {
    static constexpr std::chrono::milliseconds LongestWait{5000};  // for other programs

    sqlite3* handle = nullptr;
    sqlite3_stmt* readStatement = nullptr;

    bool open(const char* path);
    bool sharesMemory() const;  // with other programs, as SQLite's quick journal needs it
    const volatile void* sharedHeader() const;
    std::string contentsOfFile() const;
    static std::string contentsOf(const char* path);  // of another file, without locking or changing it
    // `Partial`: what others have stored is not all here yet. Over a network it may arrive half a minute later.
    enum class Condition { Whole, Partial, Damaged };
    Condition condition() const;
    void leave();  // closes it and writes nothing more into the file
    void close();
    bool run(const char* sql) const;
    std::optional<StoredValue> read(std::string_view section, std::string_view name);
    using TakeValue = std::function<void(std::string_view section, std::string_view name, std::optional<StoredValue>)>;
    bool readAll(const TakeValue& take) const;  // false: some are missing
    std::vector<std::string> texts(const char* sql, std::string_view section) const;
};

// Whether such contents have all pages that their header counts. Somebody may still be copying them, as from a slow
// disk.
bool IsWholeFile(std::string_view contents);

void BindText(sqlite3_stmt* statement, int place, std::string_view text);
