#pragma once

#include <filesystem>
#include <set>
#include <string>

#include "app/document/closed_copies.h"

class CKAVORODoc;

// An editor may go on with a copy when the last window has closed. What it saves then is offered by a later run of the
// same build, when that opens the archive.

// The program ends and nobody can be asked: the open archives leave their copies as if they had been closed, and ask
// about the edits when they are opened again.
void LeaveUnasked(CKAVORODoc& document);
// The last window has closed: each work folder gets a list of the copies there.
void LeaveToLaterRun(CKAVORODoc& document);
// Takes over what earlier runs have left of the archive. What does not go into it any more stays and is rescued. False:
// there is nothing.
bool TakeFromEarlierRuns(CKAVORODoc& document, const std::string& archive);
// The archive has its copies again, and their folder is held: what was rescued beside them meanwhile is offered.
void OfferRescued(const CKAVORODoc& document, const TabData& open);

// Edits of which an earlier state was rescued and told, and about which their archives ask: whoever goes on writing
// need not hear of each time that he saves. `closedHere` are the LaidFolders of archives that this window has closed.
// One that is `open` should have asked by now, so its edits don't wait, and neither do decrypted copies.
std::set<std::filesystem::path> EditsThatWait(const std::set<std::filesystem::path>& closedHere,
                                              const std::set<std::string>& open);

// Archives that an earlier run has closed, or this window as `closed` tells, and nobody has changed since, while
// editors have saved entries of theirs. Who opens one is asked about that.
std::set<std::string> ArchivesToGetEdits(const ClosedCopies& closed = {});
