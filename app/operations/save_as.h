#pragma once

#include <optional>
#include <string>

#include "common/archives/kinds.h"

class CKAVORODoc;
class QWidget;
struct ArcFile;
struct ArcOperation;
struct TabData;

// Saves the shown archive under another name, in another format when the user likes, and shows it there.
void SaveArchiveAs(CKAVORODoc& document, QWidget* owner);

// The archive's file has been renamed or moved there. So its tab goes on with that, and all else that knows the archive
// by its path. RefreshAfterChange follows.
void GoOnWith(CKAVORODoc& document, TabData& tab, const std::string& path);

// For commands that give the archive's file to somebody else: a new archive has no name yet, so it is saved first, and
// edits that the user has put off are offered once more. Gives the tab that was shown when that began; the user may
// have gone to another one meanwhile. Null: it is still unsaved, or the user has cancelled.
TabData* SaveArchiveIfNew(CKAVORODoc& document, QWidget* owner);

// Saving for an archive that is about to be closed. A new one that nobody has saved is moved, any other copied. Gives
// the file with which the tab goes on; nothing: it is as it was, and the user has cancelled or been told.
std::optional<ArcFile> SaveArchive(const CKAVORODoc& document, TabData& tab, ArcOperation& operation,
                                   QWidget* owner = nullptr);

// One that has another place now, or that nobody wants. Its password goes with it.
void RemoveUnsavedArchive(const std::string& archive);

// Before the sources of what was moved into the archive are removed. An archive in a work folder could still be thrown
// away: a new one is saved now, and the tab shows it there. False: the sources must stay, and the user has been told.
bool SaveBeforeSourcesGo(CKAVORODoc& document, QWidget* owner, TabData& tab, ArcOperation& operation);

// With its dot, as the program proposes it for an archive of that kind.
std::string UsualExtension(const ArcFile& archive);

// Another name for the file of the shown archive, in its folder. Nothing there is replaced.
bool RenameArchiveFile(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::string& name);
