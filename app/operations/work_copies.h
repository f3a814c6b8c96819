#pragma once

#include <cstdint>
#include <string>
#include <system_error>
#include <vector>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"

class CKAVORODoc;

// Entries as real files on disk, for other programs: opened, dragged out, put on the clipboard.

// A new LaidFolder in the tab's work folder, for what other programs will get.
std::string NewLaidFolder(TabData& tab, std::error_code& reason);

// The paths as they are in the archive, for copies that may go back into it, or what is selected under its own name.
enum class CopyPaths { AsInArchive, OwnNames };

// Takes the entries, which lie side by side in the archive, into `folder`; none of them means everything, in a folder
// named after the archive. The folder is private and the caller's, as CreateTempWorkFolder makes it; nobody else writes
// there. Gives where each entry lies, or nothing when something is missing; the user has been told.
std::vector<std::string> ExtractToTemp(const TabData& tab, const std::vector<uint32_t>& entries,
                                       const std::string& folder, CopyPaths paths, ArcOperation& operation);

// The same for a drag or the clipboard, which get what can be taken out, entries of one name under free ones. `folder`
// is an empty LaidFolder. The user keeps these files, so they get their modes as extracted ones do; edited where they
// lie, they are offered to the archive like opened copies.
std::vector<std::string> ExtractForTransfer(TabData& tab, const std::vector<uint32_t>& entries,
                                            const std::string& folder, ArcOperation& operation);

// Where they will lie, before they are taken out under their own names.
std::vector<std::string> PlacesInTemp(const TabData& tab, const std::vector<uint32_t>& entries,
                                      const std::string& folder);

// The copies of files and folders for the program that is to open them, in the order of `entries`. They stay until the
// archive is closed, their files are noted in the tab's openedItems, and a file's copy is given again when the entry is
// opened once more, unless others have changed the file since, or one beside it that is opened with it, or the entry
// was renamed and nobody is at work with the copy; what others have removed is left out. New copies join the one that
// another of the entries has already. A volume gets the others of its set beside it. The path of what cannot be taken
// out is empty, and the user has been told; after a cancel there are none at all.
std::vector<std::string> OpenedCopies(CKAVORODoc& document, std::vector<uint32_t> entries);

// The next OpenedCopies() are new ones, but for edited files and for archives that a tab shows, which would get a
// second one. A site may tell only the minute of a change, so that the copies seem to be as good as new.
void GiveUpCopies(const CKAVORODoc& document, TabData& tab);

// Whether the tab's copy was made of the named entry, or of one below it.
bool IsCopyOf(const OpenedItem& item, const ArcName& name, const TabData& tab);

// The copy's entry has this path now. What is rescued of the copy is called after it, too.
void FollowEntry(OpenedItem& item, const std::string& path);

// The whole archive beside the opened copies, for a program that needs its neighbours: the copy of that one entry.
std::string OpenedCopyAmongAll(CKAVORODoc& document, uint32_t entry);
