#pragma once

#include <string>
#include <unordered_map>
#include <vector>

#include "app/archiver/arc.h"

class QWidget;

// Files from disk on their way into an archive, for every command that ends there. Whoever changes an existing archive
// has asked CArc::MayChange before.
struct StoredFiles {
    ArcSources sources;
    ArcResult result;  // ArcPasswordWrong without failures: the user gave none. Failures have been told
    bool done() const { return result.code == ArcDone; }
    // The archive was not changed because it has them all, or newer ones.
    bool isNothingNew() const { return result.code == ArcNothingToDo && !sources.names.empty(); }
    // Each item has had its turn, though some may have failed.
    bool isThrough() const { return done() || isNothingNew() || result.code == ArcSomeFailed; }
};
// What to say of files that stayed out because they are not newer than their entries. Empty: there were none.
std::string TextOfNotNewer(const ArcResult& result);
// The same of files from before the filter's time.
std::string TextOfTooOld(const ArcSources& sources);
// The same of links whose archive has nothing of what they lead to.
std::string TextOfBareLinks(const ArcSources& sources);
// One for each SQLite database among the items whose last changes lie beside it, in a file that none of them brings
// along: who packs only the database misses them when it is needed.
std::vector<std::string> TextsOfLeftJournals(const std::vector<std::string>& items);
// The same of entries that an archive had before, and that everybody can read. Who adds to it with a password may take
// all of it for encrypted, and carries it away.
std::string TextOfOpenEntries(const std::string& archive);
// The first two, in windows and once all is done: who has forgotten such a setting may delete the files next.
void TellStayedOut(QWidget* owner, const StoredFiles& stored);

// Whether all go into the target folder itself, as into a folder of the disk: files that come from several folders, as
// from a file manager's search. With folders among them, or two of one name, they keep their paths below the folder
// that they share.
bool GoInWithoutFolders(const ArcFile& archive, const std::vector<std::string>& files);

// What entries are called where the disk has given their files other names, by the paths of these.
using EntryNames = std::unordered_map<std::string, std::string>;

// Into `folder` of the archive; empty: the top. Makes the archive when it is not there or empty. What lies in the
// folder already is treated as the operation's choices and the settings say.
StoredFiles StoreFiles(const ArcFile& archive, const std::vector<std::string>& files, const std::string& folder,
                       ArcOperation& operation, const EntryNames& entryNames = {});
// The same in two steps, for a caller that has its own list of names.
ArcSources SourcesToStore(const ArcFile& archive, const std::vector<std::string>& files, const std::string& folder,
                          ArcOperation& operation, const EntryNames& entryNames = {});
StoredFiles StoreSources(const ArcFile& archive, ArcSources sources, const std::string& folder,
                         ArcOperation& operation);

// Which of the given files and everything below them stand whole in the finished archive: as few paths as possible, a
// folder as one when nothing would be lost with it. Only these may go.
std::vector<std::string> FindStoredSources(const ArcFile& archive, const std::vector<std::string>& files,
                                           const StoredFiles& stored, const std::string& folder,
                                           ArcOperation& operation);

enum class SourcesGo { ToTrash, Deleted };
// Removes those. False: something stayed; the user has been told.
bool RemoveStoredSources(QWidget* owner, const ArcFile& archive, const std::vector<std::string>& files,
                         const StoredFiles& stored, const std::string& folder, SourcesGo how, ArcOperation& operation);
