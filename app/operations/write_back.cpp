#include "app/operations/write_back.h"

#include <algorithm>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/archiver/may_change.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/inner_path.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"

namespace fs = std::filesystem;

namespace {

// One name of a file that has several: the others would keep the old contents.
bool isHardLink(const TabData& tab, const OpenedItem& item) {
    const uint32_t entry = tab.entries ? tab.entries->find(item.entry) : ArcEntryMap::None;
    return entry != ArcEntryMap::None && (*tab.entries)[entry].kind & EntryHardLink;
}

// An editor that saves by renaming leaves another file of the same name, and for a moment none.
bool isOffered(const TabData& tab, const OpenedItem& item, WriteBackWhen when) {
    if (!IsThere(item.file) || !item.isEdited() || isHardLink(tab, item)) return false;
    return when == WriteBackWhen::Closing || fileStamp(item.file) != item.offered;
}

// Of these formats nothing is ever put back; closing asks about saving elsewhere.
bool takesBack(const TabData& tab) {
    return isWritable(tab) && tab.type != ArchiveTypeCode::Cab && tab.type != ArchiveTypeCode::CabSfx;
}

bool store(const TabData& tab, const OpenedItem& item, ArcOperation& operation) {
    if (!GetArc().MayChange(tab, operation)) return false;
    const fs::path file = item.file;
    ArcCommand command = GetArc().MakeCommand(OperationKind::WriteBack, tab);
    command.baseFolder = file.parent_path();
    command.names = {{.path = file.filename()}};
    command.outputFolder = InnerFolder(item.entry);
    return GetArc().Command(command, operation).code == ArcDone;
}

}  // namespace

bool WriteBackOpenedItems(TabData& tab, WriteBackWhen when, ArcOperation& operation) {
    if (!takesBack(tab)) return true;
    if (when == WriteBackWhen::Closing && ReasonAgainstChange(tab)) return true;
    for (OpenedItem& item : tab.openedItems) {
        if (!isOffered(tab, item, when)) continue;
        const FileStamp now = fileStamp(item.file);
        const int answer =
            AppMessageBox(Tr(Str::OpenedFileChangedUpdateQuestion, item.entry), Box::YesNoCancel | Box::Question);
        item.offered = now;
        if (answer == Button::No) {
            if (when == WriteBackWhen::Closing) item.stamp = now;
            continue;
        }
        if (answer != Button::Yes) {  // no more questions for now: neither about the others
            for (OpenedItem& other : tab.openedItems) other.offered = fileStamp(other.file);
            return false;
        }
        if (store(tab, item, operation)) {
            item.stamp = now;  // saved again meanwhile: offered again
            if (when == WriteBackWhen::Returning) tab.selectAfterLoad = item.entry;
        } else {
            AppMessageBox(Tr(tab.isSite() ? Str::UploadFailed : Str::CouldNotCompress) +
                              "\n\n編集したファイルは残っています。書庫を閉じるときに保存できます。\n" +
                              ToQString(item.entry),
                          Box::Warning);
        }
    }
    return true;
}

bool WriteBackOpenedItems(CKAVORODoc& document, TabData& tab) {
    const auto& items = tab.openedItems;
    const auto isWaiting = [&](const OpenedItem& item) { return isOffered(tab, item, WriteBackWhen::Returning); };
    if (document.operation() || !takesBack(tab) || std::none_of(items.begin(), items.end(), isWaiting)) return true;
    RunningOperation running(document, OperationKind::WriteBack);
    running.tab = &tab;
    const FileStamp before = tab.stamp;
    const bool goesOn = WriteBackOpenedItems(tab, WriteBackWhen::Returning, running);
    running.finish();
    for (OpenedItem& item : tab.openedItems) {
        if (item.archive == before) item.archive = tab.stamp;  // what it is a copy of has not changed
    }
    return goesOn;
}
