#pragma once

#include <cstdint>
#include <mutex>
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
};
using StoredValue = std::variant<int64_t, std::string, StoredBytes>;

// The file behind common/settings/profile.h. One connection for each copy of this library, used by one thread at a time.
class SettingsStore {
public:
    static SettingsStore& get();

    explicit SettingsStore(const std::string& path);
    ~SettingsStore();
    SettingsStore(const SettingsStore&) = delete;
    SettingsStore& operator=(const SettingsStore&) = delete;

    bool inMemory() const { return memory; }

    std::optional<StoredValue> read(std::string_view section, std::string_view name);
    bool write(std::string_view section, std::string_view name, const StoredValue& value);
    bool removeValue(std::string_view section, std::string_view name);
    bool removeSection(std::string_view section);
    std::vector<std::string> sections(std::string_view above);
    std::vector<std::string> values(std::string_view section);

    // Others wait between these two. They may be nested: only the outermost stores.
    bool begin();
    bool end(bool keep);

private:
    bool open(const char* path);
    bool run(const char* sql);
    sqlite3_stmt* prepare(const char* sql, std::string_view section, std::string_view name = {});

    std::recursive_mutex lock;
    sqlite3* connection = nullptr;
    sqlite3_stmt* readStatement = nullptr;
    int depth = 0;
    bool memory = false;
};
