#include "app/operations/take_transfer.h"

#include <algorithm>
#include <chrono>
#include <filesystem>

#include "app/archiver/file_filter.h"
#include "app/archiver/messages.h"
#include "app/core/look_up.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/carry_entries.h"
#include "app/operations/convert_archive.h"
#include "app/operations/create_archive.h"
#include "app/operations/may_lack_edits.h"
#include "app/operations/move_entries.h"
#include "app/operations/named_question.h"
#include "app/operations/new_archive.h"
#include "app/operations/save_as.h"
#include "app/operations/secret_entries.h"
#include "app/operations/selection_stays.h"
#include "app/operations/show_stored.h"
#include "app/operations/store_files.h"
#include "app/operations/transfer_data.h"
#include "app/operations/write_back.h"
#include "app/security/arc_passwords.h"
#include "common/files/folders.h"
#include "common/files/fresh_stamp.h"
#include "common/files/laid_folder.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

namespace {

constexpr auto filteredNote = "\n\n※ 除外フィルタに当てはまるファイルは格納しません。";
constexpr auto readableNote = "\n\n※ 元ファイルは暗号化されないまま、ごみ箱に残ります。";

// A copy into a new archive only asks for its format.
bool mayAsk(const Transfer& transfer) {
    return !GetProfileInt({"Option", "CompressMsg"}) && (transfer.move || !transfer.target.tab->isFree());
}

bool asksAboutDrags(const Transfer& transfer) {
    return (transfer.gesture == Transfer::Drag || transfer.gesture == Transfer::RightDrag) && mayAsk(transfer);
}

// Above 0 new entries will be encrypted as the old ones are; at 1, where the names are not, they could as well not be.
int encryptionOf(const TabData& tab) {
    return tab.isFree() || tab.isPlain ? 0 : RunOnWorker([&] { return GetArc().IsEncrypted(tab); });
}

// Only a question's words depend on it, so a slow disk isn't asked about each of thousands of files.
bool mayHoldFolders(const std::vector<std::string>& files) {
    const auto latest = std::chrono::steady_clock::now() + longestLookUp;
    return std::ranges::any_of(files, [&](const std::string& file) {
        std::error_code ignored;
        return std::chrono::steady_clock::now() > latest || fs::is_directory(file, ignored);
    });
}

bool confirmFiles(const CKAVORODoc& document, QWidget* owner, const Transfer& transfer, RunningOperation& running) {
    if (transfer.gesture == Transfer::AddCommand || !mayAsk(transfer)) return true;
    const bool hasFolders = RunOnWorker([&] { return mayHoldFolders(transfer.files); });
    const Str question = transfer.move                             ? Str::SourcesDeletedAfterAdding
                         : transfer.gesture == Transfer::Clipboard ? Str::AddClipboardFilesQuestion
                         : hasFolders                              ? Str::AddFilesAndFoldersQuestion
                                                                   : Str::AddFilesQuestion;
    const TabData& tab = *transfer.target.tab;
    const int encrypted = encryptionOf(tab);
    const bool mayStayPlain = encrypted == 1 && !transfer.move;
    QString text = NamedQuestion(question, transfer.files, document, tab, transfer.target.folder,
                                 running.choices.withoutFolders.value_or(false));
    if (mayStayPlain) text += Tr(Str::NoteAddedFilesEncrypted);
    if (encrypted > 0 && transfer.move) text += readableNote;
    // Who has forgotten the filter would delete the files next.
    if (FileFilter(running.choices.filter).hasPatterns()) text += filteredNote;
    const int buttons = mayStayPlain ? Box::YesNoCancel : Box::OkCancel;
    const int answer = AppMessageBox(text, buttons | Box::Question, owner);
    if (answer == Button::No) running.password = "";
    return answer == Button::Ok || answer == Button::Yes || answer == Button::No;
}

// The user wants to settle name, place and everything else of the new archive at once.
bool createByDialog(CKAVORODoc& document, QWidget* owner, const Transfer& transfer, RunningOperation& running) {
    CompressPlan plan = ProposeArchive(transfer.files);
    plan.choices = running.choices;
    plan.open = true;
    if (transfer.move) plan.sourcesGo = CompressPlan::ToTrash;
    const CreatedArchives created = CreateByDialog(owner, plan, running);
    for (const std::string& archive : created.made) {
        if (TabData* open = document.findTab(archive)) document.RefreshAfterChange(*open, running);
    }
    for (const std::string& archive : created.toOpen) document.openWhenIdle(archive);
    return created.done;
}

// Copies of encrypted entries come as files when their archive has gone. They stay encrypted, with its password where
// that is still known. False: the archive cannot hold them so, and the user does not want to do without.
bool keepsSecret(const TabData& tab, const Transfer& transfer, QWidget* owner, ArcOperation& operation) {
    const bool isSettled = tab.isSite() || operation.choices.encrypt.value_or(false) || encryptionOf(tab) > 0;
    if (isSettled || !LaidFolder::around(transfer.files.front()).isSecret()) return true;
    const ArchiveTypeCode type = TypeForPasswords(tab);
    constexpr bool hidNames = false;
    if (!AcceptsLostSecrecy(type, hidNames, owner)) return false;
    operation.choices.encrypt = canEncrypt(type);
    if (!tab.isEmpty) operation.choices.encryptNames = false;  // entries that were there before stay in sight
    if (canEncrypt(type)) operation.password = ArcPasswords().FindArcPasswordAnywhere(transfer.archive);
    return true;
}

// An archive among the files may be open in another tab, where nobody has been asked yet about what was edited in it.
// It would go in without that. False: the user cancelled.
bool putBackIntoFiles(CKAVORODoc& document, const Transfer& transfer) {
    const std::shared_ptr<TabData> target = transfer.target.tab->shared_from_this();
    const std::vector<std::shared_ptr<TabData>> tabs = document.tabs();
    for (const auto& tab : tabs) {
        const auto holdsIt = [&](const std::string& file) { return IsWithin(tab->path, file); };
        if (tab == target || !document.findTab(tab) || std::ranges::none_of(transfer.files, holdsIt)) continue;
        if (!WriteBackOpenedItems(document, *tab, WriteBackWhen::GivingAway)) return false;
    }
    return document.findTab(target);
}

bool takeFiles(CKAVORODoc& document, QWidget* owner, const Transfer& transfer) {
    if (!putBackIntoFiles(document, transfer)) return false;
    RunningOperation running(document, OperationKind::Add);
    if (!running) return false;
    TabData& tab = *transfer.target.tab;
    running.tab = &tab;
    const SelectionStays selectionStays(tab);
    if (!tab.isFree() && !GetArc().MayChange(tab, running)) return false;
    if (!tab.isFree() && RunOnWorker([&] { return GoInWithoutFolders(tab, transfer.files); }))
        running.choices.withoutFolders = true;
    if (!confirmFiles(document, owner, transfer, running)) return false;
    std::error_code ignored;
    const bool isOneFile = transfer.files.size() == 1 && fs::is_regular_file(transfer.files.front(), ignored);
    const std::string oneFile = isOneFile ? LastPart(transfer.files.front()) : std::string();
    if (tab.isFree()) {
        if (transfer.join != Transfer::Add) running.choices.encrypt = true;  // dropped with Ctrl
        const FormatAnswer answer = ChooseNewArchive(document, owner, tab, oneFile, true, running);
        if (answer == FormatAnswer::WithName) return createByDialog(document, owner, transfer, running);
        if (answer == FormatAnswer::Cancelled) return false;
    }
    if (!keepsSecret(tab, transfer, owner, running) || !MayLackEdits(owner, transfer.files)) return false;

    const std::string folder = transfer.target.folder;
    const std::shared_ptr<const ArcEntryMap> before = tab.entries;
    const StoredFiles stored = StoreFiles(tab, transfer.files, folder, running);
    running.choices.withoutFolders.reset();  // an archive inside another one keeps its place there
    const std::string& first = transfer.files.front();
    if (tab.isNew && tab.sourceFolder.empty() && !IsWorkCopy(first) && !HasNoOwnPlace(first))
        tab.sourceFolder = fs::path(first).parent_path();
    if (stored.done() && transfer.move && SaveBeforeSourcesGo(document, owner, tab, running)) {
        RemoveStoredSources(owner, tab, transfer.files, stored, folder, SourcesGo::ToTrash, running);
    }
    ShowStored(transfer, transfer.files, stored, *before, selectionStays);
    running.changesArchive = true;
    running.finish();
    return stored.done();
}

// Others may have renamed or deleted the folder since the archive was listed. It must not come back with only this.
bool isFolderGone(CKAVORODoc& document, QWidget* owner, const Transfer::Target& target) {
    const auto isListed = [&] { return target.tab->entries->findFolder(target.folder) != ArcEntryMap::None; };
    if (target.folder.empty() || !isListed()) return false;
    const auto now = LookUpAtOnce([path = target.tab->path] { return FreshFileStamp(path); });
    if (!now || *now == FileStamp{} || !document.refreshIfChanged(*target.tab, *now) || isListed()) return false;
    AppMessageBox(Tr(Str::NamedItemNotFound, target.folder), Box::Warning, owner);
    return true;
}

}  // namespace

void TellUnreached(QWidget* owner, const Transfer& transfer) {
    if (!transfer.unreached.empty()) AppMessageBox(ToQString(FailuresToTell(transfer.unreached)), Box::Warning, owner);
}

bool TakeTransfer(CKAVORODoc& document, QWidget* owner, const Transfer& transfer) {
    if (!transfer.target.tab || (transfer.files.empty() && transfer.entries.empty())) return false;
    if (isFolderGone(document, owner, transfer.target)) return false;
    if (transfer.entries.empty()) return takeFiles(document, owner, transfer);
    if (transfer.move && IsSameFile(transfer.archive, transfer.target.tab->path)) {
        return MoveEntries(document, owner, *transfer.target.tab, transfer.entries, transfer.target.folder,
                           asksAboutDrags(transfer));
    }
    const bool done = CarryEntries(document, owner, transfer, asksAboutDrags(transfer));
    // What was decoded of one without a tab would take room until the window is closed.
    if (!IsFtpUrl(transfer.archive) && !document.findTab(transfer.archive)) GetArc().ForgetArchive(transfer.archive);
    return done;
}
