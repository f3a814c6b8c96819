#pragma once

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <string_view>

#include "common/base/descriptor.h"
#include "common/files/sqlite_names.h"
#include "common/text/path_words.h"

// Those journals without which a copy of the database is an older one, or damaged.
constexpr std::string_view SqliteChangesEndings[] = {"-wal", "-journal"};

inline bool IsSqliteJournal(std::string_view name) {
    return std::ranges::any_of(SqliteJournalEndings, [&](std::string_view ending) { return name.ends_with(ending); });
}

inline bool IsSqliteDatabase(int file) {
    char beginning[SqliteBeginning.size()];
    return pread(file, beginning, sizeof beginning, 0) == static_cast<ssize_t>(sizeof beginning) &&
           std::string_view(beginning, sizeof beginning) == SqliteBeginning;
}

// Some programs keep a journal that they are done with: SQLite cuts it to nothing or puts zeros at its beginning.
inline bool HoldsSqliteChanges(const std::string& journal) {
    struct stat status {};
    if (stat(journal.c_str(), &status) != 0 || status.st_size == 0) return false;
    const Descriptor file(open(journal.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    char first = 0;
    return !file || pread(file.get(), &first, 1, 0) != 1 || first != 0;
}

// The path of the SQLite database that lies in the folder and whose journal would have the path `journal`; else
// nothing.
inline std::string DatabaseBeside(int folder, const std::string& journal) {
    for (const std::string_view ending : SqliteJournalEndings) {
        if (!journal.ends_with(ending)) continue;
        const std::string database = journal.substr(0, journal.size() - ending.size());
        const Descriptor file(
            openat(folder, LastPart(database).c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        if (file && IsSqliteDatabase(file.get())) return database;
    }
    return {};
}
// The same for a full path.
inline std::string DatabaseBeside(const std::string& journal) {
    if (!IsSqliteJournal(journal)) return {};
    const Descriptor folder(open(FolderOf(journal).c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
    return folder ? DatabaseBeside(folder.get(), journal) : std::string();
}
