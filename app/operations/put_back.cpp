#include "app/operations/put_back.h"

#include <chrono>
#include <climits>
#include <filesystem>
#include <thread>

#include "app/archiver/arc.h"
#include "app/operations/batch.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/edit_questions.h"
#include "app/operations/site_copies.h"
#include "app/security/arc_passwords.h"
#include "common/archives/meant_entry.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/move_file.h"
#include "common/files/private_folder.h"
#include "common/files/sqlite_files.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// The archive as it is now.
struct Present {
    std::shared_ptr<ArcEntryMap> entries;  // null: it is gone or unreadable
    bool isWhole = true;                   // false: there may be more, for somebody may be writing it just now
};

Present presentEntries(const TabData& tab, ArcOperation& operation) {
    if (RunOnWorker([&] { return fileStamp(tab.path); }) == tab.stamp) return {tab.entries, tab.listResult == ArcDone};
    if (!IsThere(tab.path)) return {};
    ArcFile file = tab;
    Present now;
    const int code = GetArc().ReadArchiveList(file, operation, now.entries);
    now.isWhole = code == ArcDone && file.stamp.size > 0;  // copying a file onto another one empties that first
    return now;
}

uint32_t onlyEntryOf(const ArcEntryMap& entries, const std::string& path) {
    const uint32_t entry = entries.find(path);
    return entry != ArcEntryMap::None && entries.findNext(entry) == ArcEntryMap::None ? entry : ArcEntryMap::None;
}

// Looks for the entry that the copy was made of, which may have another place now. False: there is none any more.
bool findAgain(const ArcEntryMap& entries, OpenedItem& item) {
    const uint32_t found =
        item.packed.size == notListed ? onlyEntryOf(entries, item.entry) : entries.findNamed(item.name());
    if (found == ArcEntryMap::None) return false;
    const EncryptState before = item.packed.encryption;
    item.packed = entries[found];
    if (item.packed.size == 0) item.packed.encryption = before;  // 7z encrypts no empty file
    item.archive = entries.stamp;
    return true;
}

// Why the copy must not go back: somebody else has changed the archive. Empty: nobody has.
QString changeByOthers(const TabData& tab, const Present& now, OpenedItem& item) {
    if (!now.entries) return Tr(Str::NamedItemNotFound, tab.path);
    if (findAgain(*now.entries, item)) return {};
    return WhyLost(item);
}

void takeListed(const TabData& site, OpenedItem& item) {
    const uint32_t entry = item.packed.size == notListed ? site.entries->find(item.entry) : ArcEntryMap::None;
    if (entry == ArcEntryMap::None) return;
    item.packed = (*site.entries)[entry];
    item.archive = site.stamp;
}

// The entry may have been renamed since, and the disk may not take every name, while the other program goes on saving
// under the name that it was given. So the archive gets the copy through a second name, which is the entry's; where the
// disks differ, or know no such names, that is a second copy.
fs::path namedLikeEntry(const OpenedItem& item, const PrivateFolder& stage, std::error_code& reason) {
    std::string name = LastPart(item.entry);
    if (name.size() > NAME_MAX) name = NfdToNfcName(name, true);  // which still means that entry
    if (fs::path(item.file).filename() == name) return item.file;
    const fs::path named = stage.path / name;
    reason = stage.reason;
    if (!reason) fs::create_hard_link(item.file, named, reason);
    if (!stage.reason && reason) RunOnWorker([&] { CopyFile(item.file, named, reason); });
    return named;
}

// An export of a large file goes on for a while. The archive would get a part of it in place of the whole entry, and
// keep that when the export is stopped. Who has only saved once more since the question waits for a moment.
bool isBeingWritten(const OpenedItem& item) {
    constexpr std::chrono::seconds betweenWrites(1);
    std::error_code ignored;  // an image editor empties the file first, and may compute for long before it writes
    if (fs::file_size(item.file, ignored) == 0 && IsBeingWritten(item.file)) return true;
    const FileTime last = ChangeTimeOf(item.file);
    if (last == item.offered) return false;
    RunOnWorker([&] { std::this_thread::sleep_for(betweenWrites); });
    return ChangeTimeOf(item.file) != last;
}

// For an edited entry. Nothing: that of the archive, if it has one. It may be encrypted in part, as when some entries
// came from another one with a password: what nobody has encrypted goes back as it was and needs none. An empty file
// tells nothing, since 7z encrypts none; where it was the only secret one, the archive tells nothing of a password,
// too.
std::optional<std::string> passwordFor(const TabData& tab, const OpenedItem& item) {
    if (tab.isSite()) return std::nullopt;
    constexpr int none = 0, contentsOnly = 1;  // else the names, too, which stand for all
    const int encrypted = RunOnWorker([&] { return GetArc().IsEncrypted(tab); });
    const bool isSecret = item.packed.encryption != EncryptState::None;
    if (isSecret && encrypted == none && tab.type == ArchiveTypeCode::SevenZip)
        return ArcPasswords().FindArcPassword(tab.path);
    const bool staysReadable = !isSecret && encrypted == contentsOnly && item.packed.size > 0;
    return staysReadable ? std::optional<std::string>("") : std::nullopt;
}

// The copy was saved while it went in, and nobody knows which state of it the archive has got. Its entry is looked up
// at once: by the next question somebody else may have put another file in its place.
void takeWhatWasStored(const TabData& tab, OpenedItem& item, ArcOperation& operation) {
    item.packed.size = notListed;
    const Present now = tab.isSite() ? Present() : presentEntries(tab, operation);
    if (now.entries) findAgain(*now.entries, item);
}

// ArcResult::code.
int store(const TabData& tab, OpenedItem& item, ArcOperation& operation) {
    if (!GetArc().MayChange(tab, operation)) return ArcFailed;
    if (isBeingWritten(item)) {
        AppMessageBox(ToQString(item.entry) + ": 他のプログラムが、このファイルをまだ保存しています。", Box::Warning);
        return ArcFailed;
    }
    LaidState now = RunOnWorker([&] { return StateNow(item.file); });
    const PrivateFolder stage("stage");
    std::error_code reason;
    const bool isTooLong = LastPart(item.entry).size() > NAME_MAX && holdsLongNames(tab.type);  // for any disk
    const fs::path file = isTooLong ? fs::path(item.file) : namedLikeEntry(item, stage, reason);
    if (reason) {
        ShowSystemErrorBox(reason, ToQString(item.file));
        return ArcFailed;
    }
    ArcCommand command = GetArc().MakeCommand(OperationKind::WriteBack, tab);
    command.baseFolder = file.parent_path();
    command.names = {NameOfEntry(file.filename(), item.packed, item.archive)};
    command.outputFolder = FolderOf(item.entry);
    if (isTooLong) command.targets = {item.entry};
    command.password = passwordFor(tab, item);
    const ArcResult result = GetArc().Command(command, operation);
    const int code = result.code;
    // The user leaves what others have made of this file on the site. His other edits still go there.
    if (tab.isSite() && code == ArcCancelled && result.skipped > 0) operation.result = {};
    // A second name counts as a change of the file, though not of its contents.
    const bool isStable = RunOnWorker([&] { return IsThere(item.file) && !IsChanged(item.file, now); });
    if (code == ArcSomeFailed && !isStable) takeWhatWasStored(tab, item, operation);  // a part of it
    if (code != ArcDone) return code;
    item.settle(now);  // saved again meanwhile: offered again
    item.isRefused = false;
    if (item.way == OpenedItem::Lent) item.way = OpenedItem::Opened;  // dragged into an editor, which goes on with it
    NotePacked(tab, item, now);
    if (!isStable) takeWhatWasStored(tab, item, operation);
    return ArcDone;
}

}  // namespace

bool TakesBack(const ArcFile& archive) {
    return isWritable(archive) && archive.type != ArchiveTypeCode::Cab && archive.type != ArchiveTypeCode::CabSfx;
}

std::shared_ptr<const ArcEntryMap> EntriesNow(const TabData& tab, ArcOperation& operation) {
    return tab.isSite() ? tab.entries : presentEntries(tab, operation).entries;
}

std::optional<std::string> PasswordBeside(const TabData& tab, std::vector<OpenedItem> entries,
                                          ArcOperation& operation) {
    const Present now = tab.isSite() ? Present() : presentEntries(tab, operation);
    std::optional<std::string> password;
    for (OpenedItem& item : entries) {
        if (!now.entries || !findAgain(*now.entries, item)) return std::nullopt;
        password = passwordFor(tab, item);
        if (password != "") break;
    }
    return password;
}

void NotePacked(const TabData& tab, OpenedItem& item, const LaidState& stored) {
    item.packed.size = tab.isSite() ? notListed : static_cast<int64_t>(stored.size);
    item.packed.writeTime = tab.container == ArcFile::Office ? NoTime : stored.writeTime;  // such documents keep none
    item.packed.crc = 0;  // that of a format may be another sum
}

bool PutBack(TabData& tab, OpenedItem& item, ArcOperation& operation) {
    const Present now = tab.isSite() ? Present() : presentEntries(tab, operation);
    const QString change = tab.isSite() ? QString() : changeByOthers(tab, now, item);
    if (WasCancelled(operation)) return false;  // perhaps while the archive was read, which tells nothing of the entry
    if (!change.isEmpty() && now.isWhole) {
        OfferToSaveElsewhere(change + "\n\n" + ElsewhereQuestion, {&item});
        return false;
    }
    const int code = change.isEmpty() ? store(tab, item, operation) : ArcFailed;
    if (code != ArcDone && !WasCancelled(operation)) {
        TellOfKeptCopies(tab, {&item}, code);
        item.isKnownMissing = true;
    }
    if (code == ArcDone) RenewOnClipboard(tab, item);
    return code == ArcDone;
}

void FollowListing(TabData& tab) {
    // A database that went back without its journal took that out of the archive. If its program makes another one,
    // that is new.
    std::erase_if(tab.openedItems, [&](const OpenedItem& item) {
        return IsSqliteJournal(item.entry) && !IsThere(item.file) && tab.entries->find(item.entry) == ArcEntryMap::None;
    });
    for (OpenedItem& item : tab.openedItems) {
        if (tab.isSite())
            takeListed(tab, item);
        else
            findAgain(*tab.entries, item);
    }
}
