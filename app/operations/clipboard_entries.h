#pragma once

#include <cstdint>
#include <vector>

class CKAVORODoc;
class QWidget;

// Entries of the shown archive, which lie side by side in it, onto the clipboard: as entries for this window and as
// files for other programs. False: nothing new is there to paste, and the user has been told.
enum class ClipboardUse { Copy, Cut };
bool EntriesToClipboard(CKAVORODoc& document, const std::vector<uint32_t>& entries, ClipboardUse use);

// What the clipboard holds into the shown folder; a window without an archive gets a new one. What was cut, here or in
// a file manager, is on the clipboard only once.
bool PasteFromClipboard(CKAVORODoc& document, QWidget* owner);

// Marks the entries that are cut at the moment, in all tabs.
void MarkCutEntries(const CKAVORODoc& document);
