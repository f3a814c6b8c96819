#include <unistd.h>

#include "common/files/sqlite_files.h"
#include "common/text/path_words.h"
#include "engine/frontend/extraction.h"

// What an extraction does with the journals that SQLite keeps beside its databases.

std::string Extraction::databaseBeside(const Folder& folder, const std::string& journal) {
    return DatabaseBeside(folder->get(), journal);
}

// Those of the older database, which a killed program has left. That one may be gone: who restores a broken one often
// deletes it first. The archive's own, if it has any, are still to come.
void Extraction::removeOldJournals(const Descriptor& folder, const std::string& database) {
    for (const std::string_view ending : SqliteJournalEndings) {
        const std::string journal = std::string(database).append(ending);
        if (!hasArrived(journal)) unlinkat(folder.get(), LastPart(journal).c_str(), 0);
    }
}

// A journal goes where the archive's database has gone. False: that has not come, and the older one would be damaged.
bool Extraction::followDatabase(const Folder& folder, const std::string& planned, std::string& path) {
    const std::string database = databaseBeside(folder, planned);
    if (database.empty() || hasArrived(database)) return true;
    if (const std::string other = otherPath(database); other != database) {
        path = other + planned.substr(database.size());
        return true;
    }
    const std::lock_guard hold(m_lock);
    const bool isDamaged = m_hasAll && m_written.find(database) && !m_kept.contains(database);  // in the archive
    if (!isDamaged && !m_left.contains(database)) return true;
    m_run.skipped();
    return false;
}
