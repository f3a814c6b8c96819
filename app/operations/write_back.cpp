#include "app/operations/write_back.h"

#include <algorithm>
#include <cstdlib>
#include <filesystem>

#include "app/archiver/arc.h"
#include "app/archiver/may_change.h"
#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/inner_path.h"
#include "common/archives/ftp.h"
#include "common/files/folders.h"
#include "common/files/private_folder.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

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

// Whether the entry still holds what the copy was made of. Its time counts only where the archive keeps no checksum:
// the user may have set it here.
bool isUnchanged(const ArcEntry& now, const ArcEntry& then) {
    constexpr FileTime mostRounding = 2'000'000'000;  // a DOS time has steps of two seconds
    if (now.size != then.size) return false;
    if (now.crc && then.crc) return now.crc == then.crc;
    return now.writeTime == NoTime || then.writeTime == NoTime ||
           std::abs(now.writeTime - then.writeTime) <= mostRounding;
}

// The archive as it is now. Null: it is gone or unreadable.
std::shared_ptr<ArcEntryMap> presentEntries(const TabData& tab, ArcOperation& operation) {
    if (fileStamp(tab.path) == tab.stamp) return tab.entries;
    ArcFile file = tab;
    std::shared_ptr<ArcEntryMap> entries;
    if (IsThere(tab.path)) GetArc().ReadArchiveList(file, operation, entries);
    return entries;
}

// Looks for the entry that the copy was made of, which may have another place now. False: there is none any more.
bool findAgain(const ArcEntryMap& entries, OpenedItem& item) {
    uint32_t found = ArcEntryMap::None;
    for (uint32_t at = entries.find(item.entry); at != ArcEntryMap::None; at = entries.findNext(at)) {
        if (!isUnchanged(entries[at], item.packed)) continue;
        if (found == ArcEntryMap::None || entries[at].archiveIndex == item.packed.archiveIndex) found = at;
    }
    if (found != ArcEntryMap::None) item.packed = entries[found];
    return found != ArcEntryMap::None;
}

// Why the copy must not go back: somebody else has changed the archive. Empty: nobody has.
QString changeByOthers(const TabData& tab, OpenedItem& item, ArcOperation& operation) {
    const std::shared_ptr<ArcEntryMap> entries = presentEntries(tab, operation);
    if (!entries) return Tr(Str::NamedItemNotFound, tab.path);
    if (findAgain(*entries, item)) return {};
    return ToQString("'" + item.entry + "'\n\nこのファイルは、開いた後に書庫の中で変更または削除されています。");
}

// The size of an entry that went back to its site: only the next listing tells how it lies there.
constexpr int64_t notListed = -1;

void takeListed(const ArcEntryMap& entries, OpenedItem& item) {
    const uint32_t entry = item.packed.size == notListed ? entries.find(item.entry) : ArcEntryMap::None;
    if (entry != ArcEntryMap::None) item.packed = entries[entry];
}

// The entry may have been renamed since, and the disk may not take every name, while the other program goes on saving
// under the name that it was given. So the archive gets the copy through a second name, which is the entry's.
fs::path namedLikeEntry(const OpenedItem& item, const PrivateFolder& stage, std::error_code& reason) {
    const std::string name = InnerName(item.entry);
    if (fs::path(item.file).filename() == name) return item.file;
    const fs::path named = stage.path / name;
    reason = stage.reason;
    if (!reason) fs::create_hard_link(item.file, named, reason);
    return named;
}

// ArcResult::code.
int store(const TabData& tab, OpenedItem& item, const FileStamp& now, ArcOperation& operation) {
    if (!GetArc().MayChange(tab, operation)) return ArcFailed;
    const PrivateFolder stage("stage");
    std::error_code reason;
    const fs::path file = namedLikeEntry(item, stage, reason);
    if (reason) {
        ShowSystemErrorBox(reason, ToQString(item.file));
        return ArcFailed;
    }
    ArcCommand command = GetArc().MakeCommand(OperationKind::WriteBack, tab);
    command.baseFolder = file.parent_path();
    command.names = {{.path = file.filename(), .index = item.packed.archiveIndex}};
    command.outputFolder = InnerFolder(item.entry);
    if (tab.isSite() && item.packed.size != notListed) {
        command.switches.push_back(std::string(FtpEditedSwitch) + std::to_string(item.packed.size) + "," +
                                   std::to_string(item.packed.writeTime));
    }
    if (const int code = GetArc().Command(command, operation).code; code != ArcDone) return code;
    item.stamp = now;  // saved again meanwhile: offered again
    item.isRefused = false;
    item.packed.size = tab.isSite() ? notListed : static_cast<int64_t>(now.size);
    item.packed.writeTime = now.writeTime;
    item.packed.crc = 0;
    return ArcDone;
}

void tellOfKeptCopy(const TabData& tab, const OpenedItem& item, int code) {
    QString text = "編集したファイルは残っています。書庫を閉じるときに保存できます。\n" + ToQString(item.entry);
    if (code != ArcCancelled) text.prepend(Tr(tab.isSite() ? Str::UploadFailed : Str::CouldNotCompress) + "\n\n");
    AppMessageBox(text, code == ArcCancelled ? Box::Information : Box::Warning);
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
            item.stamp = now;
            item.isRefused = true;
            continue;
        }
        if (answer != Button::Yes) {  // no more questions for now: neither about the others
            for (OpenedItem& other : tab.openedItems) other.offered = fileStamp(other.file);
            return false;
        }
        const QString change = tab.isSite() ? QString() : changeByOthers(tab, item, operation);
        if (!change.isEmpty()) {
            OfferToSaveElsewhere(change + "\n\n編集したファイルを別のフォルダに保存しますか？", {&item});
        } else if (const int code = store(tab, item, now, operation); code != ArcDone) {
            tellOfKeptCopy(tab, item, code);
        } else if (when == WriteBackWhen::Returning) {
            tab.selectAfterLoad = item.entry;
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
        if (tab.isSite()) takeListed(*tab.entries, item);
        if (item.archive == before && (tab.isSite() || findAgain(*tab.entries, item))) item.archive = tab.stamp;
    }
    return goesOn;
}

bool OfferToSaveElsewhere(const QString& question, const std::vector<OpenedItem*>& items) {
    std::vector<FileStamp> stamps;
    std::vector<std::string> files;
    for (const OpenedItem* item : items) {
        stamps.push_back(fileStamp(item->file));
        files.push_back(item->file);
    }
    const int answer = AppMessageBox(question, Box::YesNoCancel | Box::Question);
    if (answer != Button::Yes && answer != Button::No) return false;
    if (answer == Button::Yes) {
        const std::string folder =
            BrowseForFolder(nullptr, "保存先のフォルダ", GetProfileString({"Folders", "SaveDir"}));
        if (folder.empty()) return false;
        const FileJobResult copied = CopyFileWithProgress(nullptr, files, folder + "/", FileJob::Copy);
        if (!copied.failures.empty())
            ShowSystemErrorBox(copied.failures.front().reason, ToQString(copied.failures.front().path));
        if (!copied.isWhole) return false;
    }
    for (size_t at = 0; at < items.size(); ++at) {
        items[at]->stamp = stamps[at];
        items[at]->isRefused = true;
    }
    return true;
}
