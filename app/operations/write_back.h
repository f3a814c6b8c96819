#pragma once

#include <cstdint>
#include <string>
#include <vector>

#include "app/archiver/tab.h"
#include "app/operations/edit_questions.h"

class CKAVORODoc;
struct ArcOperation;

// Offers entries that were edited in other programs for putting back into the tab's archive, each state of a file once:
// a No holds until the file is edited again. What somebody else has changed in the archive meanwhile is never replaced;
// the user may save the edited file elsewhere. What fails stays edited and is offered again when the archive is about
// to be closed. So is what the user has put off, also before the archive is saved under another name, and before
// somebody else gets it. What the user saves while he is asked is offered, too. After "save as", what he does not want
// in the new archive is offered to the older one, and then to the first of several. So is what the new one's format
// does not take. Of what was taken out of the archive the user hears once, and again at its end. False: he cancelled,
// and what was to follow is off.
bool WriteBackOpenedItems(const CKAVORODoc& document, TabData& tab, WriteBackWhen when, ArcOperation& operation);

// The same for the user who comes back to the window, refreshes it or leaves the tab, and for what was saved beside the
// entries; the list shows what came of it, unless he is working with what is selected there or has just opened another
// folder. Archives that are open from inside this one come first, since their edits reach it only through them. Does
// nothing while an operation runs.
bool WriteBackOpenedItems(CKAVORODoc& document, TabData& tab, WriteBackWhen when = WriteBackWhen::Returning);

// Whether the user who comes back to the window has still to be asked.
bool AwaitsWriteBack(const CKAVORODoc& document, TabData& tab);

// What the archive lacks, or one that was opened from inside it, for whoever gets it now: edits that the user has still
// to be asked about, or has put off. Refused: it takes none, and he has not heard that yet. SomeOfClosed: he has closed
// the archive, and is asked when he opens it.
enum class LackingEdits { None, Some, Refused, SomeOfClosed };
LackingEdits EditsLackingIn(const CKAVORODoc& document, const std::string& archive);

// Whether whoever gets the archive now would miss what was saved beside its entries, and the user has still to be
// asked about that.
bool LacksWhatWasMade(const CKAVORODoc& document, const TabData& tab);

// These entries, or everything without any, are about to be taken out of the archive: of what the user has put off, the
// edits that would be missing there are offered once more.
void OfferPutOffEdits(const CKAVORODoc& document, TabData& tab, const std::vector<uint32_t>& entries);

// The archive was missing, and is back or has got another name. What was edited or saved beside its entries could only
// be put off until now, and is offered once more.
void OfferAfterAbsence(const CKAVORODoc& document, TabData& tab);
