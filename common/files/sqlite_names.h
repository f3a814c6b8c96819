#pragma once

#include <string_view>

// What SQLite keeps beside a database in use holds its last changes. It puts them into whatever database it finds under
// that name later, which becomes an older one again or is damaged when they are not its own.
constexpr std::string_view SqliteJournalEndings[] = {"-wal", "-shm", "-journal"};

constexpr std::string_view SqliteBeginning("SQLite format 3\0", 16);  // of every database
