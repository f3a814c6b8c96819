/*
 * Finds the newest write time among the file entries and, once the archive proves changeable and
 * the user agrees, sets it on the archive's own file.
 */
#include "app/operations/archive_time.h"

#include <algorithm>

#include "app/document/document.h"
#include "app/document/running.h"
#include "common/files/folders.h"
#include "common/files/times.h"
#include "common/look/message_box.h"

FileTime NewestEntryTime(const ArcEntryMap& entries) {
    FileTime newest = NoTime;
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        // Folders do not count: files of 10:00 and 11:00 beside a folder of 12:00 give 11:00.
        if (!entries.isFolder(entry)) newest = std::max(newest, entries[entry].writeTime);
    }
    return newest;
}

void SetArchiveTimeToNewest(CKAVORODoc& document, QWidget* owner) {
    RunningOperation running(document, OperationKind::Other);
    if (!running || !running.awaitDisk()) return;
    TabData& tab = *running.tab;
    std::error_code trouble;
    if (CheckFileWritable(tab.path, trouble) != Access::Changeable) {
        AppMessageBox(Str::ArchiveIsReadOnly, Box::Warning, owner);
        return;
    }
    if (AppMessageBox(Str::SetArchiveTimeQuestion, Box::YesNo | Box::Question, owner) != Button::Yes) return;
    const FileTime newest = NewestEntryTime(*tab.entries);
    // An archive that is empty or holds only folders gives NoTime, and its file keeps the time it
    // has.
    if (newest == NoTime) return;
    if (!SetFileTimes(tab.path, newest, NoTime, trouble)) ShowSystemErrorBox(trouble, ToQString(tab.path), owner);
    running.changesArchive = true;
    running.finish();
}
