#pragma once

#include <functional>
#include <string>
#include <vector>

#include "common/archives/command.h"
#include "common/base/descriptor.h"

class ArcEntryMap;
class CKAVORODoc;
struct ArcFile;
struct ArcOperation;
struct Instance;
struct TabData;

// What other programs got from an archive goes along with it when another window takes it over, so that their edits are
// offered there. So does what they got of an entry that moves to another archive.

// The tab lets go of its copies. Gives their folder for whoever goes on with them; empty: there are none. Until he has
// them the result has to live, or they would count as forgotten.
struct MovedCopies {
    std::string folder;
    Descriptor held;
};
MovedCopies LeaveCopies(TabData& tab);
// The same for an open tab that goes to another window. Copies in its work folder whose entries have moved on to other
// archives stay where they are, and that window hears of them.
MovedCopies LeaveCopies(const CKAVORODoc& document, TabData& tab);
// The tab shows that archive now. The copies that it has already stay noted beside those that come. Where these cannot
// be had, work in them is rescued at the next start.
void TakeOverCopies(TabData& tab, const std::string& folder);
void TakeOverCopies(CKAVORODoc& document, TabData& tab, const std::string& folder);

// The entries have moved on into another archive, each to its path in `places`, and both have been listed since then.
// `before` lists `from` with them.
// What editors have of them is offered there from now on; the files stay where they are, in the work folder of `from`.
void FollowMovedEntries(TabData& from, const ArcEntryMap& before, TabData& to, const std::vector<ArcName>& entries,
                        const std::vector<std::string>& places);

// The same for what editors have of them from other windows, which may show the archive `source`, too. `to` may be a
// tab for that very archive, in which the entries have got other names or folders. Sites are left out.
void FollowInOtherWindows(CKAVORODoc& document, const ArcFile& source, const ArcEntryMap& before, TabData& to,
                          const std::vector<ArcName>& entries, const std::vector<std::string>& places,
                          ArcOperation& operation);

// The entries have moved out of an archive that another window may show. What editors have of them there goes into
// `from`, a tab for that archive which nobody sees, and the window lets go of it. False: there is nothing.
bool FetchMovedCopies(CKAVORODoc& document, const Instance& window, const std::vector<ArcName>& entries, TabData& from);
// What has not moved on from that tab is the window's again.
void ReturnCopies(CKAVORODoc& document, const Instance& window, TabData& from);
// The other side of it: the folder of what editors have of these entries, or nothing.
std::string GiveMovedCopies(CKAVORODoc& document, const std::string& archive, const std::vector<std::string>& entries);

// The window has closed. Editors may still have something of its archives, which another window may open again: that
// one gets to know of it, and offers their edits then. Without one, a later run does when it opens the archive.
void HandOnClosedCopies(CKAVORODoc& document);
// What another window has handed on.
void NoteClosedCopies(CKAVORODoc& document, const std::string& archive, const std::string& folder);

// This window shows an archive that may have been closed in another one, where these copies are still known, or in an
// earlier run. `offer` follows when they have come. Where an earlier run's archive has changed so that an edit would
// not find its entry, all of them stay to be rescued.
void FetchClosedCopies(CKAVORODoc& document, const std::string& archive, const std::function<void()>& offer);
// The other side of FetchClosedCopies: their folder, or nothing.
std::string GiveClosedCopies(CKAVORODoc& document, const std::string& archive);
