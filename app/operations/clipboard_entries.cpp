#include "app/operations/clipboard_entries.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QWindow>
#include <algorithm>
#include <chrono>
#include <filesystem>
#include <memory>
#include <optional>
#include <string_view>
#include <thread>

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/journals.h"
#include "app/operations/secret_entries.h"
#include "app/operations/take_transfer.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/views/columns.h"
#include "app/views/entry_names.h"
#include "common/archives/ftp.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/files/move_file.h"
#include "common/files/private_folder.h"
#include "common/files/sqlite_files.h"
#include "common/look/message_box.h"
#include "common/look/wayland.h"
#include "common/look/worker.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

// Who pastes in another program before the files are made there gets nothing, and not what was copied before. With an
// empty clipboard KDE's clipboard history would bring that back.
void offerNothing() {
    auto* const nothing = new QMimeData;
    nothing->setData("application/x-kavoro-unfinished", {});
    QGuiApplication::clipboard()->setMimeData(nothing);
}

// The password that the user will be asked for. Of a generated one that may be the only copy.
bool mayHoldPasswordOf(const TabData& tab, const std::vector<uint32_t>& entries) {
    if (SelectionEncryption(*tab.entries, entries) == EncryptState::None) return false;
    const QMimeData* const data = QGuiApplication::clipboard()->mimeData();
    return data && data->hasText() && !data->hasUrls();
}

bool isOnClipboard(const std::string& copy) {
    const std::vector<std::string> files = FilesOnClipboard().value_or(std::vector<std::string>());
    return std::ranges::any_of(files, [&](const std::string& file) { return IsWithin(copy, file); });
}

// The copy's new state; nothing: it could not be renewed, or an editor has saved something there meanwhile.
std::optional<LaidState> renew(const OpenedItem& copy, const std::string& edited) {
    // The edit of a database has taken its journal in. That of the old state would damage the new one.
    const auto hasOldJournal = [&](std::string_view ending) {
        return IsThere(copy.file + std::string(ending)) && !IsThere(edited + std::string(ending));
    };
    if (std::ranges::any_of(SqliteChangesEndings, hasOldJournal)) return std::nullopt;
    const PrivateFolder stage("stage");
    std::error_code reason = stage.reason;
    const fs::path made = stage.path / "copy";
    if (reason || !CopyFile(edited, made, reason)) return std::nullopt;
    const fs::perms mode = fs::status(copy.file, reason).permissions();  // another than that of opened copies
    if (!reason) fs::permissions(made, mode, reason);
    if (reason || copy.isEdited() || !MoveFile(made, copy.file, reason)) return std::nullopt;
    return StateNow(copy.file);
}

constexpr auto readyText = "コピーの準備ができました。[OK] をクリックすると、貼り付けられるようになります。";
constexpr auto cutShortText =
    "一部しか受信できなかったため、クリップボードにコピーしませんでした。もう一度コピーしてください。";
constexpr auto diskFullText =
    "一部しか取り出せなかったため、クリップボードにコピーしませんでした。"
    "空き容量を増やしてから、もう一度コピーしてください。";

// Wayland's desktops take the clipboard's content only from the program that has the keyboard. They refuse it from one
// whose user went to the file manager while the files were made, and he would paste what was copied before.
bool isRefused() {
    constexpr std::chrono::milliseconds longestAnswer(300);
    if (!IsWayland() || QGuiApplication::focusWindow()) return false;
    RunOnWorker([=] { std::this_thread::sleep_for(longestAnswer); });
    return !QGuiApplication::clipboard()->ownsClipboard();
}

// Where the copies lie that other programs can paste. Those of another window are known by their names alone.
LaidFolder copiesBehind(const QMimeData& data) {
    if (const auto* own = qobject_cast<const TransferData*>(&data)) return LaidFolder(own->folder());
    const std::vector<std::string> files = FilesOnClipboard().value_or(std::vector<std::string>());
    return files.empty() ? LaidFolder({}) : LaidFolder::around(files.front());
}

bool holdsSecrets(const TabData& tab) {
    return SelectionEncryption(*tab.entries, {}) != EncryptState::None || IsInSecret(tab);
}

// The user keeps these files in an encrypted archive now. Once nobody can paste the readable copies any more, they go
// with the last window.
void hideOnceReplaced(CKAVORODoc& document, const LaidFolder& copies, bool isReplaced) {
    if (isReplaced) return copies.makeSecret();
    QObject::connect(
        QGuiApplication::clipboard(), &QClipboard::dataChanged, &document, [copies] { copies.makeSecret(); },
        Qt::SingleShotConnection);
}

}  // namespace

bool EntriesToClipboard(CKAVORODoc& document, const std::vector<uint32_t>& chosen, ClipboardUse use) {
    if (chosen.empty()) return false;
    RunningOperation running(document, OperationKind::ToWorkFolder);
    if (!running) return false;
    running.blocksWindow = false;  // a click on the tab to paste into must count, or the copy would come into this one
    TabData& tab = *running.tab;
    const std::vector<uint32_t> entries = WithJournals(tab, chosen);
    Transfer transfer;
    transfer.archive = tab.path;
    transfer.entries = RunOnWorker([&, table = tab.entries] { return SelectedNames(*table, entries); });
    transfer.move = use == ClipboardUse::Cut;
    std::error_code trouble;
    const auto folder = std::make_shared<TransferFolder>(tab, trouble);
    if (trouble) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder));
        return false;
    }
    // What a site's connection cuts short leaves the clipboard alone. Wayland takes one content for each key.
    if (!tab.isSite() && !IsWayland() && !mayHoldPasswordOf(tab, entries)) offerNothing();
    folder->files = ExtractForTransfer(tab, entries, folder->path, running);
    // Whoever pastes later would take a part for all that he has copied.
    const bool isDiskFull = running.result.diskFull;
    if ((isDiskFull || (tab.isSite() && WasCutShort(running.result))) && !folder->files.empty()) {
        AppMessageBox(isDiskFull ? diskFullText : cutShortText, Box::Warning);
        return false;
    }
    if (!folder->lend()) return false;
    const auto offer = [&] {
        QGuiApplication::clipboard()->setMimeData(new TransferData(transfer, folder->files, folder));
    };
    offer();
    if (isRefused()) {
        // The box gets the keyboard, and when it closes that may go back to the other program. Who has pasted there
        // with the box still open, and copied something else since, keeps that.
        bool isTaken = false;
        QObject asking;
        QObject::connect(qApp, &QGuiApplication::focusWindowChanged, &asking, [&](const QWindow* window) {
            if (!window) isTaken |= QGuiApplication::clipboard()->ownsClipboard();
            if (window && !isTaken) offer();
        });
        AppMessageBox(readyText, Box::Information);
        if (!isTaken && !QGuiApplication::clipboard()->ownsClipboard()) offer();
    }
    return true;
}

bool PasteFromClipboard(CKAVORODoc& document, QWidget* owner) {
    const QMimeData* data = QGuiApplication::clipboard()->mimeData();
    if (!HoldsTransfer(data)) return false;
    Transfer transfer = ReadTransfer(*data);
    const LaidFolder copies = copiesBehind(*data);
    TellUnreached(owner, transfer);
    const std::shared_ptr<TabData> target = document.current().shared_from_this();
    TabData& tab = *target;
    transfer.gesture = Transfer::Clipboard;
    transfer.target = {Transfer::Target::InArchive, &tab, tab.currentFolder};
    bool holdsOther = false;  // the user goes on working while a large archive is written
    QObject pasting;
    QObject::connect(QGuiApplication::clipboard(), &QClipboard::dataChanged, &pasting, [&] { holdsOther = true; });
    const bool isDone = TakeTransfer(document, owner, transfer);
    const bool isOnlyThere = transfer.move || IsFtpUrl(transfer.archive);  // and nowhere else on this computer
    if (isDone && isOnlyThere && holdsSecrets(tab)) hideOnceReplaced(document, copies, holdsOther);
    if (isDone && transfer.move && !holdsOther) offerNothing();
    return isDone;
}

void RenewOnClipboard(TabData& tab, const OpenedItem& stored) {
    // Of several entries with one name nobody knows whose copy it is.
    const uint32_t entry = tab.entries->find(stored.entry);
    if (entry != ArcEntryMap::None && tab.entries->findNext(entry) != ArcEntryMap::None) return;
    for (OpenedItem& copy : tab.openedItems) {
        const bool isLent = copy.way == OpenedItem::Lent && copy.entry == stored.entry && copy.file != stored.file;
        if (!isLent || copy.isEdited() || !isOnClipboard(copy.file)) continue;
        const std::optional<LaidState> renewed = RunOnWorker([&] { return renew(copy, stored.file); });
        // Nothing to paste is noticed, the old state is not. What the user has copied meanwhile stays.
        if (!renewed && !copy.isEdited() && isOnClipboard(copy.file)) offerNothing();
        if (!renewed) continue;
        copy.settle(*renewed);
        copy.packed = stored.packed;
        copy.archive = stored.archive;
    }
}

void LeaveFilesOfDeleted(const TabData& tab, const ArcEntryMap& before) {
    const auto* own = qobject_cast<const TransferData*>(QGuiApplication::clipboard()->mimeData());
    if (!own || own->transfer().archive != tab.path) return;
    const std::vector<ArcName>& taken = own->transfer().entries;
    const auto isListedIn = [](const ArcEntryMap& entries) {
        return [&entries](const ArcName& entry) { return entries.find(entry.path) != ArcEntryMap::None; };
    };
    // Cut ones may only have been renamed, or are still to be moved, and a site may not have listed them yet. Of others
    // the user wants copies anyway.
    const bool mayBeThere = own->transfer().move || tab.isSite();
    const bool areGone = mayBeThere ? std::ranges::any_of(taken, isListedIn(before)) &&
                                          std::ranges::none_of(taken, isListedIn(*tab.entries))
                                    : !std::ranges::all_of(taken, isListedIn(*tab.entries));
    if (areGone) own->leaveFiles();
}

void FollowEntriesOnClipboard(const std::string& before, const std::string& now, bool isConverted) {
    const auto* own = qobject_cast<const TransferData*>(QGuiApplication::clipboard()->mimeData());
    if (own && own->transfer().archive == before) own->follow(now, isConverted);
}

void MarkCutEntries(const CKAVORODoc& document) {
    const auto* own = qobject_cast<const TransferData*>(QGuiApplication::clipboard()->mimeData());
    for (const auto& tab : document.tabs()) {
        ArcEntryMap& entries = *tab->entries;
        for (uint8_t& mark : entries.marks) mark &= static_cast<uint8_t>(~MarkCut);
        if (!own || !own->transfer().move || own->transfer().archive != tab->path) continue;
        for (const ArcName& name : own->transfer().entries) {
            const uint32_t entry = entries.findNamed(name);
            if (entry != ArcEntryMap::None) entries.marks[entry] |= MarkCut;
        }
    }
}
