#pragma once

#include <cstdint>
#include <string>
#include <vector>

class ArcEntryMap;
class CKAVORODoc;
class QWidget;
struct OpenedItem;
struct TabData;

// Entries of the shown archive, which lie side by side in it, onto the clipboard: as entries for this window and as
// files for other programs. False: nothing new is there to paste, and the user has been told.
enum class ClipboardUse { Copy, Cut };
bool EntriesToClipboard(CKAVORODoc& document, const std::vector<uint32_t>& entries, ClipboardUse use);

// What the clipboard holds into the shown folder; a window without an archive gets a new one. What was cut, here or in
// a file manager, is on the clipboard only once.
bool PasteFromClipboard(CKAVORODoc& document, QWidget* owner);

// The archive has got this edited copy of an entry. Who had put the entry onto the clipboard before he edited it pastes
// the edit in other programs, too.
void RenewOnClipboard(TabData& tab, const OpenedItem& stored);

// Many copy, delete and paste in place of cutting. When a deletion has taken one of the archive's entries that were
// copied, or the last of those that were cut or are on a site, every window pastes the files that were made for other
// programs. `before`: what was listed until then, which lacks those that have only been renamed.
void LeaveFilesOfDeleted(const TabData& tab, const ArcEntryMap& before);

// The tab that showed the archive `before` has gone on with `now`, as after "save as". What was copied or cut there is
// pasted as it is in the new file, and moves within that. The older one keeps it. `isConverted`: into another format.
void FollowEntriesOnClipboard(const std::string& before, const std::string& now, bool isConverted);

// Marks the entries that are cut at the moment, in all tabs.
void MarkCutEntries(const CKAVORODoc& document);
