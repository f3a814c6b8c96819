#include "app/operations/write_back.h"

#include <algorithm>
#include <chrono>
#include <climits>
#include <filesystem>
#include <functional>
#include <span>
#include <thread>

#include "app/archiver/arc.h"
#include "app/archiver/may_change.h"
#include "app/core/file_dialogs.h"
#include "app/core/look_up.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/batch.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/copy_edits.h"
#include "app/operations/may_be_cut.h"
#include "app/operations/selection_stays.h"
#include "app/operations/site_copies.h"
#include "app/security/arc_passwords.h"
#include "common/archives/meant_entry.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/private_folder.h"
#include "common/files/safe_file.h"
#include "common/files/sqlite_files.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

ArcName nameOf(const OpenedItem& item) {
    return NameOfEntry(item.entry, item.packed, item.archive);
}

// One name of a file that has several: the others would keep the old contents.
bool isHardLink(const TabData& tab, const OpenedItem& item) {
    const uint32_t entry = tab.entries ? tab.entries->findNamed(nameOf(item)) : ArcEntryMap::None;
    return entry != ArcEntryMap::None && (*tab.entries)[entry].kind & EntryHardLink;
}

// An editor that saves by renaming leaves another file of the same name, and for a moment none.
std::vector<OpenedItem*> toOffer(TabData& tab, WriteBackWhen when) {
    const bool isClosing = when == WriteBackWhen::Closing;
    const bool alsoPutOff = isClosing || when == WriteBackWhen::GivingAway;
    std::vector<OpenedItem*> items = EditedItems(tab.openedItems);
    std::erase_if(items, [&](const OpenedItem* item) {
        if (isHardLink(tab, *item)) return true;
        // The program that is being tried may write beside itself all the time.
        if (!isClosing && item->way == OpenedItem::Beside) return true;
        return !alsoPutOff && ChangeTimeOf(item->file) == item->offered;
    });
    return items;
}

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
        item.packed.size == notListed ? onlyEntryOf(entries, item.entry) : entries.findNamed(nameOf(item));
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
    return ToQString("'" + item.entry + "'\n\nこのファイルは、開いた後に書庫の中で変更または削除されています。");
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
    const fs::path file = namedLikeEntry(item, stage, reason);
    if (reason) {
        ShowSystemErrorBox(reason, ToQString(item.file));
        return ArcFailed;
    }
    ArcCommand command = GetArc().MakeCommand(OperationKind::WriteBack, tab);
    command.baseFolder = file.parent_path();
    command.names = {NameOfEntry(file.filename(), item.packed, item.archive)};
    command.outputFolder = FolderOf(item.entry);
    command.password = passwordFor(tab, item);
    const int code = GetArc().Command(command, operation).code;
    // A second name counts as a change of the file, though not of its contents.
    const bool isStable = RunOnWorker([&] { return IsThere(item.file) && !IsChanged(item.file, now); });
    if (code == ArcSomeFailed && !isStable) item.packed.size = notListed;  // the archive has got a part of it
    if (code != ArcDone) return code;
    item.settle(now);  // saved again meanwhile: offered again
    item.isRefused = false;
    NotePacked(tab, item, now);
    if (!isStable) item.packed.size = notListed;
    return ArcDone;
}

void tellOfKeptCopies(const TabData& tab, const std::vector<OpenedItem*>& items, int code) {
    QString text = "編集したファイルは残っています。書庫を閉じるときに保存できます。" + EntryLines(items);
    if (code != ArcCancelled) text.prepend(Tr(tab.isSite() ? Str::UploadFailed : Str::CouldNotCompress) + "\n\n");
    AppMessageBox(text, code == ArcCancelled ? Box::Information : Box::Warning);
}

constexpr size_t mostQuestions = 5;  // beyond it there is one for all

constexpr const char* staysOut = "変更は書庫に保存されません。";
constexpr const char* isLost = "保存した内容は失われます。";
constexpr const char* elsewhereQuestion = "編集したファイルを別のフォルダに保存しますか？";

int ask(const QString& question, const std::vector<OpenedItem*>& items, const char* afterNo,
        const QString& names = {}) {
    QString notes = QString("\n※ [いいえ]を選択すると、") + afterNo + "\n";
    std::vector<OpenedItem*> cut = items;
    std::erase_if(cut, [](const OpenedItem* item) { return !MayBeCut(*item); });
    if (!cut.empty())
        notes +=
            "\n※ 次のファイルは空か、ディスクの空き容量が足りずに途中までしか保存されていない可能性があります。"
            "編集したプログラムで確認してください。" +
            EntryLines(cut) + "\n";
    for (OpenedItem* item : items) {
        item->offered = ChangeTimeOf(item->file);
        item->isKnownMissing = false;
    }
    // A letter that was typed for the list may be the one of a button.
    const int flags = Box::YesNoCancel | (cut.empty() ? Box::Question : Box::Warning | Box::ThirdDefault);
    return AppMessageBox(question + notes + names, flags, nullptr, {.isSeenFirst = true});
}

int askAboutAll(const CKAVORODoc& document, const TabData& tab, const std::vector<OpenedItem*>& items) {
    const QString count = QString::number(items.size());
    return ask("書庫内の " + count + " 個のファイルは変更されています。\n書庫を更新しますか？\n", items, staysOut,
               EntryLines(items) + "\n" + ArchiveLine(document, tab));
}

// What was saved during the question is offered again.
void giveUp(OpenedItem& item) {
    const LaidState now = RunOnWorker([&] { return StateNow(item.file); });
    if (now.changeTime != item.offered) return;
    item.settle(now);
    item.isRefused = true;
}

// Why the archive takes no edits, in front of a question about them. Empty for a cabinet, which takes other changes.
QString whyRefused(const CKAVORODoc& document, const TabData& tab, const std::optional<std::string>& reason) {
    if (!reason) return {};
    return ToQString(*reason).replace(ToQString(tab.path), ToQString(ShownPath(document, tab))) + "\n\n";
}

// The archive takes no edits. Who has put one off may still believe to hand it on with the archive.
bool mayLackEdits(const CKAVORODoc& document, TabData& tab, const std::optional<std::string>& reason) {
    std::vector<OpenedItem*> missing = toOffer(tab, WriteBackWhen::GivingAway);
    std::erase_if(missing, [](const OpenedItem* item) {
        return item->isKnownMissing || item->offered != ChangeTimeOf(item->file);
    });
    if (missing.empty()) return true;
    const QString question =
        "編集したファイルは、この書庫に入っていません。このまま続けますか？\n"
        "※ 先に [名前を付けて保存] で ZIP などの形式を選ぶと、編集したファイルも新しい書庫に入れられます。\n";
    constexpr int flags = Box::OkCancel | Box::Warning | Box::SecondDefault;
    const QString text = whyRefused(document, tab, reason) + question + EntryLines(missing);
    if (AppMessageBox(text, flags) != Button::Ok) return false;
    for (OpenedItem* item : missing) item->isKnownMissing = true;
    return true;
}

// After a Yes the user wants to keep his edits, as those in a mail's attachment, which takes none.
bool offerElsewhereAfter(const std::string& refusal, const std::vector<OpenedItem*>& items, WriteBackWhen when) {
    AppMessageBox(ToQString(refusal), Box::Warning);
    const QString question =
        elsewhereQuestion + QString("\n") + EntryLines(items) +
        "\n\n※ 編集したファイルの入った新しい書庫は、[名前を付けて保存] で ZIP などの形式を選ぶと作成できます。";
    // Who puts that off, too, may still believe to hand his edits on with the archive.
    const bool isAnswered = OfferToSaveElsewhere(question, items, when);
    for (OpenedItem* item : items) item->isKnownMissing = isAnswered;
    return isAnswered;
}

// For formats into which nothing is put back.
bool offerElsewhere(const CKAVORODoc& document, TabData& tab, WriteBackWhen when) {
    if (when == WriteBackWhen::Closing) return true;  // then there is one question about all that is left
    const bool isGivenAway = when == WriteBackWhen::GivingAway;
    if (isGivenAway && !mayLackEdits(document, tab, RunOnWorker([&] { return ReasonAgainstChange(tab); })))
        return false;
    const std::vector<OpenedItem*> edited = toOffer(tab, WriteBackWhen::Returning);
    if (edited.empty()) return true;
    const bool isAnswered = OfferRefusedEdits(document, tab, edited, when);
    for (OpenedItem* item : edited) item->isKnownMissing = isAnswered;
    return isAnswered;
}

}  // namespace

bool TakesBack(const ArcFile& archive) {
    return isWritable(archive) && archive.type != ArchiveTypeCode::Cab && archive.type != ArchiveTypeCode::CabSfx;
}

void NotePacked(const TabData& tab, OpenedItem& item, const LaidState& stored) {
    item.packed.size = tab.isSite() ? notListed : static_cast<int64_t>(stored.size);
    item.packed.writeTime = tab.container == ArcFile::Office ? NoTime : stored.writeTime;  // such documents keep none
    item.packed.crc = 0;  // that of a format may be another sum
}

QString EntryLines(const std::vector<OpenedItem*>& items) {
    constexpr size_t mostNames = 10;
    QString lines;
    for (const OpenedItem* item : std::span(items).first(std::min(items.size(), mostNames)))
        lines += "\n" + ToQString(item->entry);
    return items.size() > mostNames ? lines + "\n..." : lines;
}

QString ArchiveLine(const CKAVORODoc& document, const TabData& tab) {
    return "\n書庫: " + ToQString(ShownPath(document, tab));
}

bool PutBack(TabData& tab, OpenedItem& item, ArcOperation& operation) {
    const Present now = tab.isSite() ? Present() : presentEntries(tab, operation);
    const QString change = tab.isSite() ? QString() : changeByOthers(tab, now, item);
    if (WasCancelled(operation)) return false;  // perhaps while the archive was read, which tells nothing of the entry
    if (!change.isEmpty() && now.isWhole) {
        OfferToSaveElsewhere(change + "\n\n" + elsewhereQuestion, {&item});
        return false;
    }
    const int code = change.isEmpty() ? store(tab, item, operation) : ArcFailed;
    if (code != ArcDone && !WasCancelled(operation)) {
        tellOfKeptCopies(tab, {&item}, code);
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

bool WriteBackOpenedItems(const CKAVORODoc& document, TabData& tab, WriteBackWhen when, ArcOperation& operation) {
    if (!TakesBack(tab)) return offerElsewhere(document, tab, when);
    const bool isOfferedAgain = when == WriteBackWhen::Closing || when == WriteBackWhen::GivingAway;
    const auto reason =
        isOfferedAgain ? RunOnWorker([&] { return ReasonAgainstChange(tab); }) : std::optional<std::string>();
    if (reason) {
        if (when == WriteBackWhen::Closing) return true;
        if (!mayLackEdits(document, tab, reason)) return false;
        when = WriteBackWhen::Returning;  // the user knows already what such an archive does not take
    }
    std::vector<OpenedItem*> offered = toOffer(tab, when);
    std::optional<int> answerForAll;
    if (offered.size() > mostQuestions) answerForAll = askAboutAll(document, tab, offered);
    for (size_t at = 0; at < offered.size(); ++at) {
        OpenedItem* const item = offered[at];
        // The click that brought the user back may have selected another entry.
        const SelectionStays selectionStays(tab, tab.entries->find(item->entry));
        const int answer = answerForAll ? *answerForAll
                                        : ask(Tr(Str::OpenedFileChangedUpdateQuestion, item->entry), {item}, staysOut,
                                              ArchiveLine(document, tab));
        if (answer == Button::No) {
            giveUp(*item);
        } else if (answer != Button::Yes) {  // no more questions for now: neither about the others
            for (OpenedItem& other : tab.openedItems) other.offered = ChangeTimeOf(other.file);
            return false;
        } else if (const auto refusal = RunOnWorker([file = ArcFile(tab)] { return ReasonAgainstChange(file); })) {
            offered.erase(offered.begin(), offered.begin() + static_cast<std::ptrdiff_t>(at));
            return offerElsewhereAfter(*refusal, offered, when);
        } else if (PutBack(tab, *item, operation)) {
            if (when == WriteBackWhen::Returning && selectionStays) tab.selectAfterLoad = nameOf(*item);
        } else if (WasCancelled(operation)) {  // then the others do not go back either
            offered.erase(offered.begin(), offered.begin() + static_cast<std::ptrdiff_t>(at));
            for (OpenedItem* left : offered) left->offered = ChangeTimeOf(left->file);
            tellOfKeptCopies(tab, offered, ArcCancelled);
            break;
        }
    }
    return true;
}

bool AwaitsWriteBack(const CKAVORODoc& document, TabData& tab) {
    return !toOffer(tab, WriteBackWhen::Returning).empty() ||
           std::ranges::any_of(InnerTabs(document, tab),
                               [&](const auto& inner) { return AwaitsWriteBack(document, *inner); });
}

void OfferPutOffEdits(const CKAVORODoc& document, TabData& tab, const std::vector<uint32_t>& entries) {
    const auto isTaken = [&](const OpenedItem& item) {
        const auto holdsIt = [&](uint32_t entry) { return IsWithin(item.entry, tab.entries->path(entry)); };
        return entries.empty() || std::ranges::any_of(entries, holdsIt);
    };
    for (const auto& inner : InnerTabs(document, tab)) {
        const auto item = std::ranges::find(tab.openedItems, inner->path, &OpenedItem::file);
        if (item != tab.openedItems.end() && isTaken(*item)) OfferPutOffEdits(document, *inner, {});
    }
    std::vector<OpenedItem*> edited = toOffer(tab, WriteBackWhen::GivingAway);
    std::erase_if(edited, [&](const OpenedItem* item) {
        // Deleted or replaced since then: the edit can never go back there.
        const bool isListed = tab.isSite() || item->packed.size == notListed;
        if (!isListed && tab.entries->findNamed(nameOf(*item)) == ArcEntryMap::None) return true;
        return !isTaken(*item);
    });
    // What such an archive does not take, the user may know already. The mouse may be on its way with the entries.
    const auto isRefused = [file = ArcFile(tab)] { return ReasonAgainstChange(file).has_value(); };
    if (!edited.empty() && (!TakesBack(tab) || LookUpAtOnce(isRefused).value_or(false)))
        std::erase_if(edited, std::mem_fn(&OpenedItem::isKnownMissing));
    for (OpenedItem* item : edited) item->offered = NoTime;
}

bool WriteBackOpenedItems(CKAVORODoc& document, TabData& tab, WriteBackWhen when) {
    if (document.operation()) return true;
    const std::shared_ptr<TabData> asked = tab.shared_from_this();
    for (const auto& inner : InnerTabs(document, tab)) {
        if (document.findTab(inner) && !WriteBackOpenedItems(document, *inner, when)) return false;
    }
    if (!document.findTab(asked)) return false;  // closed meanwhile
    if (toOffer(tab, when).empty()) return true;
    RunningOperation running(document, OperationKind::WriteBack);
    running.tab = &tab;
    const bool goesOn = WriteBackOpenedItems(document, tab, when, running);
    running.finish();
    FollowListing(tab);
    if (tab.isSite()) FollowLastUploads(tab, running);  // in folders that the tab does not list
    return goesOn;
}

bool OfferToSaveElsewhere(const QString& question, const std::vector<OpenedItem*>& items, WriteBackWhen when) {
    // Who has saved a document beside the opened one takes that for its place, and a No for "not into the archive".
    const int answer = ask(question + "\n", items, when == WriteBackWhen::Closing ? isLost : staysOut);
    if (answer != Button::Yes && answer != Button::No) return false;
    if (answer == Button::No && when != WriteBackWhen::Closing) return true;
    if (answer == Button::Yes) {
        const std::string folder =
            BrowseForFolder(nullptr, "保存先のフォルダ", GetProfileString({"Folders", "SaveDir"}));
        if (folder.empty()) return false;
        for (OpenedItem* item : items) item->offered = ChangeTimeOf(item->file);
        if (!CopyEditsTo(folder, items)) return false;
    }
    for (OpenedItem* item : items) giveUp(*item);
    return true;
}

bool OfferRefusedEdits(const CKAVORODoc& document, const TabData& tab, const std::vector<OpenedItem*>& items,
                       WriteBackWhen when) {
    // While its disk is asked, which may answer late, the window lives on.
    const std::optional<std::string> reason = RunOnWorker([&] { return ReasonAgainstChange(tab); });
    return OfferToSaveElsewhere(whyRefused(document, tab, reason) +
                                    "書庫から開いたファイルが編集されています。別のフォルダに保存しますか？\n" +
                                    EntryLines(items),
                                items, when);
}
