#pragma once

#include <atomic>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>
#include <system_error>
#include <unordered_set>
#include <vector>

#include "common/base/descriptor.h"

// A new empty folder for the user alone, one for each purpose and each archive: "opened", "stage", "new", "thumbs",
// "search", "decode", "convert", "sfx", "upload". Nobody but this program knows what lies there, and its maker removes
// it with RemoveFolderTree. Three purposes are exceptions, because a user would miss what they hold: an archive in
// "new" that nobody has saved yet, and what other programs got or changed in "opened" and "copy", which hold
// LaidFolders alone. These go only through the functions below.
std::filesystem::path CreateTempWorkFolder(std::string_view purpose, std::error_code& reason);

// A file that does not exist yet, in a folder of its own.
std::filesystem::path GetUniqueTempPath(std::string_view purpose, const std::string& name, std::error_code& reason);

// The name of the archive from which such a folder gets its files: what has to be rescued is called after both. By its
// path MakeCopiesSecret finds the folder. Not every disk keeps them.
void NameArchiveOf(const std::filesystem::path& folder, const std::string& archive, const std::string& path = {});
std::string NamedArchiveOf(const std::filesystem::path& folder);  // empty: nobody knows
// The entry of a copy there has got another name or folder, while its program goes on with the file. The former one may
// be that of another entry by now, as after chapters were numbered anew.
// With an archive: the entry has moved there from that of the folder.
void NameEntryOf(const std::filesystem::path& copy, const std::string& name, const std::string& archive = {});
// "Smith/letter.txt": entries of one name lie in many folders. After NameEntryOf, the new name alone.
std::string EntryPathOf(const std::filesystem::path& copy);

// Whether a file lies in a folder for that purpose, of whichever run.
bool LiesInWorkFolder(std::string_view purpose, const std::filesystem::path& file);

// Whether a path from GetUniqueTempPath may be that of another machine with the same settings. Its programs cannot be
// seen here, nor its files when its cache lies on a disk of its own.
bool MayBeOtherMachines(const std::filesystem::path& file);

// Everything in such a folder that must not be deleted unseen.
std::vector<std::filesystem::path> WorkIn(const std::filesystem::path& folder);

// Entries of the archive are deleted whose files may have been moved out of such a folder. A file manager that undoes
// its move brings back the only ones. `kept` are the files of entries that stay.
void DisownTakenFiles(const std::filesystem::path& folder, const std::unordered_set<std::string>& kept);

// The archive is closed from which the "opened" folder got its files. What other programs got stays another day, since
// they may still copy or save it, and so does work that came after the user was asked.
void CloseOpenedFolder(const std::filesystem::path& folder);
// Another window goes on with the archive: everything stays, and that window adopts the folder. Until then nobody may
// take it for forgotten, which the result sees to. False: it is gone.
[[nodiscard]] Descriptor LeaveOpenedFolder(const std::filesystem::path& folder);
bool AdoptOpenedFolder(const std::filesystem::path& folder);

// Removes what lies in the work folders of runs that are gone, what they left unfinished beside the user's files, and
// "opened" folders after their day. Work is put into Data/rescued first. Gives where it lies now: what could not be
// moved, as on a full disk, is still in its work folder and waits there for the next time. Where nobody reads that,
// Unsaved::Stays leaves all of it. What can still be pasted stays, and what programs work with.
enum class Unsaved { IsRescued, Stays };
struct Cleaning {
    Unsaved unsaved = Unsaved::IsRescued;
    // Files that the clipboard names. Nothing: nobody can tell, and lent files stay a week.
    std::optional<std::vector<std::string>> clipboard = std::vector<std::string>();
    // Once it is set, files that nobody would miss wait for the next time: there may be very many.
    const std::atomic<bool>* stop = nullptr;
    // Of programs that still run nothing is touched, not even what they have closed: they ask about it themselves.
    bool onlyEnded = false;
};
std::vector<std::filesystem::path> CleanTempWorkFolders(const Cleaning& cleaning = {});

// At the end of the program: of this run's folder only work and lent files stay.
void RemoveOwnWorkFolders();

// The archive has got a password. What was opened of it before, and of archives inside it, in whichever run, goes with
// the last window from now on.
void MakeCopiesSecret(const std::filesystem::path& archive);

// LaidFolders with files from encrypted archives that runs have left which are gone, and this one's.
enum class Runs { Dead, DeadAndOwn };
std::vector<std::filesystem::path> SecretFolders(Runs runs);
