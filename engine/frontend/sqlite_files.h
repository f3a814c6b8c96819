#pragma once

#include <algorithm>
#include <string>
#include <string_view>

#include "engine/codecs/file_part.h"

// What SQLite keeps beside a database in use holds its last changes. It puts them into whatever database it finds under
// that name later, which becomes an older one again or is damaged when they are not its own.
constexpr std::string_view SqliteJournalEndings[] = {"-wal", "-shm", "-journal"};

inline bool IsSqliteJournal(std::string_view name) {
    return std::ranges::any_of(SqliteJournalEndings, [&](std::string_view ending) { return name.ends_with(ending); });
}

constexpr std::string_view SqliteBeginning("SQLite format 3\0", 16);  // of every database

inline bool IsSqliteDatabase(int file) {
    std::string beginning(SqliteBeginning.size(), '\0');
    return ReadAt(file, 0, beginning.data(), beginning.size()) && beginning == SqliteBeginning;
}
