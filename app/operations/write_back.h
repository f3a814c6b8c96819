#pragma once

#include <QString>
#include <cstdint>
#include <vector>

#include "app/archiver/tab.h"

class CKAVORODoc;
struct ArcOperation;

// Offers entries that were edited in other programs for putting back into the tab's archive, each state of a file once:
// a No holds until the file is edited again. What somebody else has changed in the archive meanwhile is never replaced;
// the user may save the edited file elsewhere. What fails stays edited and is offered again when the archive is about
// to be closed. So is what the user has put off, also before somebody else gets the archive, who would miss it. False:
// the user cancelled, and what was to follow is off.
enum class WriteBackWhen { Returning, Working, GivingAway, Closing };
bool WriteBackOpenedItems(const CKAVORODoc& document, TabData& tab, WriteBackWhen when, ArcOperation& operation);

// The same for the user who comes back to the window, refreshes it or leaves the tab; the list shows what came of it,
// unless he is working with what is selected there. Archives that are open from inside this one come first, since their
// edits reach it only through them. Does nothing while an operation runs.
bool WriteBackOpenedItems(CKAVORODoc& document, TabData& tab, WriteBackWhen when = WriteBackWhen::Returning);

// Whether the user who comes back to the window has still to be asked.
bool AwaitsWriteBack(const CKAVORODoc& document, TabData& tab);

// These entries, or everything without any, are about to be taken out of the archive: of what the user has put off, the
// edits that would be missing there are offered once more.
void OfferPutOffEdits(const CKAVORODoc& document, TabData& tab, const std::vector<uint32_t>& entries);

// Puts one edited copy back, after a Yes. False: it is not in the archive, and the user knows, unless he has stopped
// it.
bool PutBack(TabData& tab, OpenedItem& item, ArcOperation& operation);
// The list has been read again after that: the copies' entries may have other places now.
void FollowListing(TabData& tab);

// Into other formats nothing is ever put back: the user is asked about saving elsewhere, lest he take the archive for
// one that has his edits.
bool TakesBack(const ArcFile& archive);

// The archive has got that state of the item's copy: its entry will be known again by this.
void NotePacked(const TabData& tab, OpenedItem& item, const LaidState& stored);

// The items' paths in the archive for a message, each on a line of its own; only the first of many.
QString EntryLines(const std::vector<OpenedItem*>& items);
// The last line of such a message. Many archives hold entries of the same names, and the question may lie over the
// window with another one.
QString ArchiveLine(const CKAVORODoc& document, const TabData& tab);

// For edited copies that cannot go back: `question` says why and asks whether to save them in another folder. A No
// gives them up, but before the archive closes it may mean "later", and they are offered once more. False: they are not
// saved, and the user did not say No either.
bool OfferToSaveElsewhere(const QString& question, const std::vector<OpenedItem*>& items,
                          WriteBackWhen when = WriteBackWhen::Closing);
// The question about those that the tab's archive does not take.
bool OfferRefusedEdits(const CKAVORODoc& document, const TabData& tab, const std::vector<OpenedItem*>& items,
                       WriteBackWhen when);
