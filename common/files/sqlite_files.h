#pragma once

#include <unistd.h>

#include <algorithm>
#include <string_view>

// What SQLite keeps beside a database in use holds its last changes. It puts them into whatever database it finds under
// that name later, which becomes an older one again or is damaged when they are not its own.
constexpr std::string_view SqliteJournalEndings[] = {"-wal", "-shm", "-journal"};
// Those without which a copy of the database is an older one, or damaged.
constexpr std::string_view SqliteChangesEndings[] = {"-wal", "-journal"};

inline bool IsSqliteJournal(std::string_view name) {
    return std::ranges::any_of(SqliteJournalEndings, [&](std::string_view ending) { return name.ends_with(ending); });
}

constexpr std::string_view SqliteBeginning("SQLite format 3\0", 16);  // of every database

inline bool IsSqliteDatabase(int file) {
    char beginning[SqliteBeginning.size()];
    return pread(file, beginning, sizeof beginning, 0) == static_cast<ssize_t>(sizeof beginning) &&
           std::string_view(beginning, sizeof beginning) == SqliteBeginning;
}
