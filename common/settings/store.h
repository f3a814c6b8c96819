#pragma once

#include <array>
#include <atomic>
#include <chrono>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <thread>
#include <unordered_map>
#include <vector>

#include "common/settings/connection.h"

// The file behind common/settings/profile.h, for all threads of one copy of this library. Reading never waits for
// another thread's transaction and does not see it before its end. A damaged file gets another name, and a new one
// begins. What a user puts in the place of the former file, or copies onto it, counts from the next change on.
class SettingsStore {
public:
    static SettingsStore& get();

    explicit SettingsStore(const std::string& path);
    ~SettingsStore();
    SettingsStore(const SettingsStore&) = delete;
    SettingsStore& operator=(const SettingsStore&) = delete;

    bool inMemory() const { return m_memory; }
    std::string damagedFile();      // the new name of a damaged file that nobody has taken yet; else empty
    std::string takeDamagedFile();  // the same, once

    std::optional<StoredValue> read(std::string_view section, std::string_view name);
    bool write(std::string_view section, std::string_view name, const StoredValue& value);
    bool removeValue(std::string_view section, std::string_view name);
    bool removeSection(std::string_view section);
    std::vector<std::string> sections(std::string_view above);
    std::vector<std::string> values(std::string_view section);
    std::optional<std::string> snapshot();  // the bytes of a file that holds all that is stored now
    // Puts what such a file holds in the place of all that is stored, for every running program. False: it is no such
    // file, or cannot be stored, and nothing has changed.
    bool restore(std::string_view snapshot);
    // Has such a file count at once, unless another thread is just writing. Called when the user leaves a window, too,
    // it can tell what he does then from what other programs did before.
    void follow();
    // In either way, since this program began: what it remembers of its windows belongs to the settings before.
    bool wasRestored();

    // Others wait between these two. They may be nested: only the outermost stores.
    bool begin();
    bool end(bool keep);

    // What is stored survives a kill at once, and a power failure after this.
    void flush();

    // Whoever reads after that finds nothing stored.
    void close();

private:
    using WriteLock = std::unique_lock<std::recursive_mutex>;

    // `formerJournal` belongs to the file in whose place this one was put; 0: to none.
    SettingsStore(const std::string& path, int64_t formerJournal);
    bool openFile(const std::string& path);
    bool openAlone(const std::string& path);  // without what SQLite left beside it
    bool beginAnew(const std::string& path);  // when the file was found damaged
    bool followFile();  // false: somebody is just copying another one onto it, and the next change looks again
    void followWholeFile();
    void rememberFile();
    bool isOverwritten(const std::string& contents) const;
    std::array<uint32_t, 4> checkpoints() const;
    WriteLock waitToWrite();  // holds nothing when another thread's transaction took too long
    void watchChanges();
    void forgetWhenChanged();
    void noteChange();
    bool change(const char* sql, std::string_view section, std::string_view name, const StoredValue* value);
    std::vector<std::string> list(const char* sql, std::string_view section);
    bool readsOwnChanges() const { return m_memory || m_owner == std::this_thread::get_id(); }

    static constexpr std::string_view ownSection = "SettingsStore";  // what the file keeps about itself
    const std::string m_path;
    bool m_memory = false, m_damaged = false;
    // As the file was after the last change. Users and sync programs put others in its place while we run, or copy them
    // onto it. SQLite itself writes into it only at a checkpoint.
    std::array<int64_t, 5> m_stamp{};
    std::array<uint32_t, 4> m_checkpoints{};
    size_t m_contents = 0;  // a hash of them
    int64_t m_journal = 0;
    std::atomic<bool> m_wasReplaced = false;

    // Who holds the first may take the second, never the other way round.
    std::recursive_mutex m_writing;
    SettingsConnection m_writer;
    int m_depth = 0;
    std::atomic<std::thread::id> m_owner;  // the thread with an open transaction

    std::mutex m_reading;
    SettingsConnection m_reader;
    // Values read since the file last changed. SQLite keeps a header in memory that all programs share, and every
    // stored change alters it; comparing it costs nothing next to a query. Where there is no such memory, as on network
    // disks, a query is slow: one reads all values, and they count for a moment.
    std::unordered_map<std::string, std::optional<StoredValue>> m_known;
    bool m_knowsAll = false;
    const volatile void* m_sharedHeader = nullptr;
    std::array<char, 48> m_knownHeader{};
    std::chrono::steady_clock::time_point m_knownUntil;

    std::optional<StoredValue> m_firstRestoration;
};
