#include "app/operations/save_as.h"

#include <QMimeDatabase>
#include <algorithm>
#include <climits>
#include <filesystem>
#include <memory>
#include <utility>
#include <vector>

#include "app/archiver/may_change.h"
#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/core/recent_documents.h"
#include "app/core/recent_files.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/archive_place.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/convert_archive.h"
#include "app/operations/made_beside.h"
#include "app/operations/put_back.h"
#include "app/operations/write_back.h"
#include "app/security/arc_passwords.h"
#include "app/views/columns.h"
#include "common/archives/probe.h"
#include "common/files/disk_names.h"
#include "common/files/folded_names.h"
#include "common/files/fresh_stamp.h"
#include "common/files/move_file.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

std::string UsualExtension(const ArcFile& archive) {
    using enum TarArchiveKind;
    const auto named = [](CompressFormat format) { return archiveExtension(format, false); };
    switch (archive.type) {
        case ArchiveTypeCode::Lzh:
            return ".lzh";
        case ArchiveTypeCode::Cab:
            return ".cab";
        case ArchiveTypeCode::Rar:
            return ".rar";
        case ArchiveTypeCode::SevenZip:
            return ".7z";
        case ArchiveTypeCode::Dgca:
            return ".dgc";
        case ArchiveTypeCode::Tar:
            return archive.tarKind == TarGz                              ? named(CompressFormat::TarGz)
                   : archive.tarKind == TarBz2                           ? named(CompressFormat::TarBz2)
                   : archive.tarKind == TarLzma                          ? named(CompressFormat::TarLzma)
                   : archive.tarKind == TarXz                            ? named(CompressFormat::TarXz)
                   : archive.tarKind == TarZst || archive.tarKind == Zst ? ".tar.zst"
                                                                         : named(CompressFormat::Tar);
        default:
            return ".zip";
    }
}

namespace {

// With the first dot: ".tar.gz" stays in one piece.
std::string extensionOfName(const std::string& name) {
    const std::string last = fs::path(name).extension();
    const std::string before = fs::path(fs::path(name).stem()).extension();
    return before == ".tar" || before == ".TAR" ? before + last : last;
}

// A new archive is called after what is selected in it, else after the shown folder or its first entry.
std::string nameFromContents(const TabData& tab) {
    const ArcEntryMap& entries = *tab.entries;
    if (entries.size() == 0) return tab.title;
    const uint32_t folder = tab.shownFolder();
    const auto shown = entries.children(folder);
    const auto selected =
        std::ranges::find_if(shown, [&](uint32_t entry) { return entries.marks[entry] & MarkSelected; });
    const uint32_t entry = selected != shown.end() ? *selected : folder != ArcEntryMap::None ? folder : shown.front();
    const fs::path name = entries.name(entry);
    const std::string stem = entries.isFolder(entry) ? name : name.stem();
    return stem.size() > 1 && stem.front() == '.' ? stem.substr(1) : stem;  // file managers would hide the archive
}

// Never the private folder of a new archive or of one from inside another, which goes with the program, nor that of a
// mail program, which goes with its end.
std::string proposedFolder(const TabData& tab) {
    const bool beside = GetProfileInt({"Folders", "SAddress"}) != 0;
    const std::string usual = GetProfileString({"Folders", "SaveDir"});
    if (tab.isNew && beside && !tab.sourceFolder.empty()) return tab.sourceFolder;
    const bool hasPlace = !tab.isNew && !IsWorkCopy(tab.path) && !HasNoOwnPlace(tab.path);
    return hasPlace && (usual.empty() || beside) ? fs::path(tab.path).parent_path().string() : usual;
}

struct ProposedName {
    std::string stem, extension;
};
ProposedName proposedName(const TabData& tab) {
    // Some new ones have a name from the start: single packed files, and those that have lost the archive around them,
    // where their entry may have been renamed.
    const bool isUntitled = tab.isNew && tab.title.starts_with(GetText(Str::Untitled));
    const std::string file = isUntitled ? fs::path(tab.path).filename().string() : tab.title;
    if (tab.isNew && file.starts_with(GetText(Str::NewArchivePlaceholder)))
        return {nameFromContents(tab), UsualExtension(tab)};
    ProposedName name{{}, extensionOfName(file)};
    name.stem = file.substr(0, file.size() - name.extension.size());
    const bool isSplit = IsSplitArchive(tab);  // "a.7z.001" becomes "a.7z"
    const bool isPackedTar = tab.type == ArchiveTypeCode::Tar && !isSingleStream(tab.tarKind);
    if (isSplit || (isPackedTar && GetProfileInt({"Tar32", "TarExt"}))) name.extension = UsualExtension(tab);
    if (isSplit && name.stem.ends_with(name.extension)) name.stem.resize(name.stem.size() - name.extension.size());
    return name;
}

struct Wish {
    std::string path;
    int format = KeepFormat;
    bool replaces = false;  // what is there, and the user has agreed
    FileStamp replaced = {};
};

int formatValue(ArchiveTypeCode type, TarArchiveKind kind) {
    return type == ArchiveTypeCode::Tar ? FormatValue(type, kind) : FormatValue(type);
}

// The format whose extension the file itself could have. A self-extractor is a program, and most of what the 7-Zip
// engine opens is no 7z archive: they have to be converted for that.
ArchiveTypeCode plainType(const ArcFile& file) {
    using enum SevenZipFormatId;
    const bool isOther =
        file.type == ArchiveTypeCode::SevenZip && file.headerKind != None && file.headerKind != SevenZip;
    return isOther || file.container == ArcFile::SelfExtractor ? ArchiveTypeCode::Unknown : file.type;
}

// Jar, docx, cbz and their like are archives with a name of their own.
Finding findKind(const std::string& name) {
    const QMimeType kind = QMimeDatabase().mimeTypeForFile(ToQString(name), QMimeDatabase::MatchExtension);
    if (kind.inherits("application/zip")) return {ArchiveTypeCode::Zip};
    if (kind.inherits("application/x-tar")) return {ArchiveTypeCode::Tar, TarArchiveKind::Tar};
    if (kind.inherits("application/x-7z-compressed"))
        return {.type = ArchiveTypeCode::SevenZip, .format = SevenZipFormatId::SevenZip};
    return {};
}

// The offered format that a name tells; nothing when it tells none of them.
std::optional<int> formatByName(const TabData& tab, const std::string& name, const std::vector<FormatChoice>& choices) {
    Finding named = byExtension(name);
    if (named.type == ArchiveTypeCode::Unknown) named = findKind(name);
    const bool onlyRead = named.type == ArchiveTypeCode::SevenZip && named.format != SevenZipFormatId::SevenZip;
    if (named.type == ArchiveTypeCode::Unknown || onlyRead) return std::nullopt;
    const int told = formatValue(named.type, named.tarKind);
    if (told == formatValue(plainType(tab), tab.tarKind)) return KeepFormat;
    const bool isOffered = std::ranges::any_of(choices, [&](const FormatChoice& one) { return one.value == told; });
    return isOffered ? std::optional(told) : std::nullopt;
}

Wish ask(const TabData& tab, QWidget* owner) {
    const ProposedName name = proposedName(tab);
    FileRequest request;
    request.owner = owner;
    request.title = Tr(Str::SaveArchiveAsTitle);
    request.mode = FileRequest::Save;
    request.start = NearestFolder(proposedFolder(tab));
    request.name = name.stem + name.extension;
    request.choices = ArchiveFormatChoices(plainType(tab), tab.tarKind, ToQString(name.extension).mid(1));
    request.hasEnding = [&](const std::string& typed) { return formatByName(tab, typed, request.choices).has_value(); };
    const std::vector<std::string> chosen = ShowFileDialog(request);
    if (chosen.empty()) return {};
    const int format = request.choices[static_cast<size_t>(request.choice)].value;
    // A typed extension chooses the format that it belongs to, so that no ZIP is called ".7z".
    Wish wish{chosen.front(), formatByName(tab, chosen.front(), request.choices).value_or(format),
              IsThere(chosen.front()), FreshFileStamp(chosen.front())};
    // A copy of its first part would be no archive.
    if (wish.format == KeepFormat && IsSplitArchive(tab)) wish.format = formatValue(tab.type, tab.tarKind);
    return wish;
}

// What somebody else has made or changed there meanwhile stays: then the wish gets the next free name. `madeOf`: the
// archive that was converted into this one.
bool copyOrMove(const std::string& archive, Wish& wish, FileJob job, QWidget* owner, const std::string& madeOf = {}) {
    const std::string wanted = wish.path;
    const QString missingBackup = wish.replaces ? BackUpVisibly(owner, wanted) : QString();
    const bool stays = wish.replaces && !RunOnWorker([&] { return IsFileUnchanged(wanted, wish.replaced); });
    if (stays) wish.replaces = false;
    const FileJobOptions options{.existing = wish.replaces ? FileJobOptions::All : FileJobOptions::Ask,
                                 .noQuestions = true,
                                 .followLinks = true,
                                 .rights = CopyRights::OfPlace};  // whoever shares that folder may change it
    // Of its folder, which may be a link, it would say that the disk is gone.
    const auto isTaken = [&wish](const FileJobResult::Failure& failure) {
        return failure.path == wish.path && failure.reason == std::errc::file_exists;
    };
    std::error_code trouble;
    // A rename may reach the disk before what the new archive holds, and the old one is gone with it.
    const bool isRisky = wish.replaces && job == FileJob::Move;
    if (isRisky && !RunOnWorker([&] { return FlushFile(archive, trouble); })) {
        ShowSystemErrorBox(trouble, ToQString(archive), owner);
        return false;
    }
    FileJobResult result;
    do {
        if (const fs::path place = wish.path; !wish.replaces && IsThere(place))
            wish.path = place.parent_path() / MakeUniqueName(place.parent_path(), place.filename());
        RunOnWorker([&] {
            if (job == FileJob::Move) TakeRightsOfPlace(archive, wish.path);
            if (!madeOf.empty()) HideLike(madeOf, archive);
        });
        result = CopyFileWithProgress(owner, {archive}, wish.path, job, options);
    } while (!wish.replaces && std::ranges::any_of(result.failures, isTaken));
    if (result.done) {
        std::error_code ignored;  // a disk without modes
        fs::permissions(wish.path, fs::perms::owner_write, fs::perm_options::add, ignored);
        if (stays && wish.path != wanted)
            AppMessageBox(ToQString("'" + wanted +
                                    "'\n\n保存中に変更されたため、この書庫は元のまま残しました。\n"
                                    "新しい書庫は、次の場所にあります。\n\n'" +
                                    wish.path + "'"),
                          Box::Warning, owner);
        if (!missingBackup.isEmpty()) AppMessageBox(missingBackup, Box::Warning, owner);
        return true;
    }
    if (result.cancelled) return false;
    const std::error_code reason = result.failures.empty() ? std::error_code() : result.failures.front().reason;
    AppMessageBox(Tr(Str::CouldNotCopyFile) + "\n\n" + ToQString(SystemErrorText(reason)), Box::Warning, owner);
    return false;
}

}  // namespace

void RemoveUnsavedArchive(const std::string& archive) {
    std::error_code ignored;
    fs::remove(archive, ignored);
    if (ArcPasswords().FindArcPassword(archive)) ArcPasswords().ForgetArcPassword(archive);
}

// Gives where it is now; empty: it is as it was, and the user has cancelled or been told.
static std::string save(const TabData& tab, ArcOperation& operation, QWidget* owner) {
    Wish wish = ask(tab, owner);
    if (wish.path.empty()) return {};
    std::error_code ignored;
    if (fs::equivalent(wish.path, tab.path, ignored)) {
        AppMessageBox("書庫は既にその名前で保存されています。", Box::Information, owner);
        return {};
    }
    const FileJob job = tab.isNew ? FileJob::Move : FileJob::Copy;
    const std::string madeOf = tab.isNew ? "" : tab.path;
    const auto place = [&](const std::string& made) { return copyOrMove(made, wish, FileJob::Move, owner, madeOf); };
    const bool saved = wish.format == KeepFormat
                           ? copyOrMove(tab.path, wish, job, owner)
                           : ConvertArchive(tab, wish.format, fs::path(wish.path).filename(), place, operation, owner);
    if (!saved) return {};
    ArcPasswords().FindArcPassword(wish.path);  // a password that its contents are known by is stored for this path
    if (tab.isNew) RemoveUnsavedArchive(tab.path);
    if (!IsWorkCopy(wish.path)) {
        CMyRecent().add(wish.path);  // one that is saved as its tab closes is never listed under this name
        NoteRecentDocument(wish.path);
    }
    return wish.path;
}

void GoOnWith(CKAVORODoc& document, TabData& tab, const std::string& path) {
    const std::string before = ShownPath(document, tab);
    FollowEntriesOnClipboard(tab.path, path, false);
    document.showMoved(tab, path);
    document.closedCopies().followOuter(before, path);
}

std::optional<ArcFile> SaveArchive(const CKAVORODoc& document, TabData& tab, ArcOperation& operation, QWidget* owner) {
    const std::string path = save(tab, operation, owner);
    if (path.empty()) return std::nullopt;
    std::error_code ignored;
    const ArcFile saved = RunOnWorker([&] { return probeArchive(path, ProbeDepth::Full, ignored); });
    const bool isConverted = saved.type != tab.type;
    FollowEntriesOnClipboard(tab.path, path, isConverted);
    document.showMoved(tab, path);
    // Each format has sums of its own. The tab may close now, and nobody compares them before the next edit.
    for (OpenedItem& item : tab.openedItems) {
        if (isConverted) item.packed.crc = 0;
    }
    return saved;
}

// Edits that the older archive did not get may go into the new one, which the user takes for complete. So may those
// that he has saved elsewhere because the older one took none, unless he has edited their entry anew since, or both
// formats take none, which he knows. The tab still tells the older format.
static void offerEditsAgain(TabData& tab, const ArcFile& saved) {
    const bool mayTakeThem = TakesBack(tab) || TakesBack(saved);
    for (auto item = tab.openedItems.rbegin(); item != tab.openedItems.rend(); ++item) {
        item->offered = NoTime;
        const auto isEditOfEntry = [&](const OpenedItem& one) { return one.entry == item->entry && one.isEdited(); };
        if (mayTakeThem && item->liesElsewhere() && std::ranges::none_of(tab.openedItems, isEditOfEntry))
            item->stamp.writeTime = NoTime;
    }
}

// Later edits go to the new archive. What the user does not want there may still belong into the older one, or into the
// first of all: he may have made several versions for others.
static void noteOlder(TabData& tab, const ArcFile& older) {
    for (auto& [file, refused] : tab.toldBeside) refused = NoTime;
    for (OpenedItem& item : tab.openedItems) {
        std::vector<std::shared_ptr<OlderCopy>> before = std::exchange(item.older, {});
        if (item.way != OpenedItem::Opened) continue;
        item.older.push_back(std::make_shared<OlderCopy>(OlderCopy{older, item}));
        if (!before.empty() && before.back()->archive.path != older.path) item.older.push_back(before.back());
    }
}

static void saveAndShow(CKAVORODoc& document, QWidget* owner, TabData& tab, ArcOperation& operation) {
    const std::string before = ShownPath(document, tab);
    const ArcFile older = tab;
    const bool staysThere = !tab.isNew && HasPlaceToStay(document, tab);
    const std::optional<ArcFile> saved = SaveArchive(document, tab, operation, owner);
    if (!saved) return;
    if (staysThere) noteOlder(tab, older);
    document.closedCopies().followOuter(before, saved->path);
    offerEditsAgain(tab, *saved);
    for (const auto& inner : InnerTabs(document, tab)) OfferPutOffEdits(document, *inner, {});
    const auto& tabs = document.tabs();
    const auto isReplaced = [&](const auto& other) { return other.get() != &tab && other->path == saved->path; };
    const auto replaced = std::ranges::find_if(tabs, isReplaced);
    if (replaced != tabs.end()) document.RefreshAfterChange(**replaced, operation);
}

// What was edited or made here belongs into both, also what the user has put off: later edits go only to the new one.
// So does what waits in the archives that are open from inside this one. Where this archive does not take it, it is
// offered to that one. So it is when this one has no place of its own yet. False: the user has cancelled.
static bool offerToOlder(CKAVORODoc& document, TabData& tab, ArcOperation& operation) {
    if (RunOnWorker([file = ArcFile(tab)] { return ReasonAgainstChange(file); })) return true;
    for (const auto& inner : tab.isNew ? std::vector<std::shared_ptr<TabData>>() : InnerTabs(document, tab)) {
        operation.tab = inner.get();
        const bool goesOn = offerToOlder(document, *inner, operation);
        operation.tab = &tab;
        operation.password.reset();  // the inner one's
        if (!goesOn) return false;
    }
    const WriteBackWhen when = tab.isNew ? WriteBackWhen::Returning : WriteBackWhen::SavingAs;
    bool goesOn = WriteBackOpenedItems(document, tab, when, operation);
    if (goesOn) {
        std::vector<OpenedItem> made = MadeBeside(document, tab);
        goesOn = OfferMade(document, tab, made, operation);
    }
    // A conversion goes by the list, and so do the next edits when the user has cancelled.
    if (IsThere(tab.path)) document.RefreshAfterChange(tab, operation);
    FollowListing(tab);
    return goesOn;
}

void SaveArchiveAs(CKAVORODoc& document, QWidget* owner) {
    RunningOperation running(document, OperationKind::Create);
    if (!running || !running.awaitDisk()) return;
    TabData& tab = *running.tab;
    if (!offerToOlder(document, tab, running)) return;
    const std::shared_ptr<const ArcEntryMap> before = tab.entries;
    saveAndShow(document, owner, tab, running);
    running.changesArchive = true;
    running.finish();
    LeaveFilesOfDeleted(tab, *before);  // not every format takes every entry
}

TabData* SaveArchiveIfNew(CKAVORODoc& document, QWidget* owner) {
    TabData& tab = document.current();
    if (tab.isNew)
        SaveArchiveAs(document, owner);
    else
        document.lookAtFile(tab);
    return !tab.isNew && WriteBackOpenedItems(document, tab, WriteBackWhen::GivingAway) ? &tab : nullptr;
}

bool SaveBeforeSourcesGo(CKAVORODoc& document, QWidget* owner, TabData& tab, ArcOperation& operation) {
    if (tab.isNew) saveAndShow(document, owner, tab, operation);
    if (!tab.isNew && !IsWorkCopy(tab.path)) return true;
    AppMessageBox("書庫がまだ保存されていないため、元のファイルは削除しませんでした。", Box::Information, owner);
    return false;
}

// Where "a.zip" and "A.zip" are one name, the file itself is in the way of the other.
static bool giveName(const fs::path& archive, const fs::path& name, std::error_code& reason) {
    if (MoveFile(archive, name, false, reason)) return true;
    const fs::path folder = archive.parent_path();
    const bool isItself = reason == std::errc::file_exists &&
                          EqualNoCase(archive.filename().string(), name.filename().string()) && FoldsCase(folder);
    const fs::path between = folder / MakeUniqueName(folder, archive.filename());
    if (!isItself || !MoveFile(archive, between, false, reason)) return false;
    if (MoveFile(between, name, false, reason)) return true;
    std::error_code ignored;
    MoveFile(between, archive, false, ignored);
    return false;
}

bool RenameArchiveFile(CKAVORODoc& document, QWidget* owner, TabData& tab, const std::string& name) {
    RunningOperation running(document, OperationKind::Other);
    if (!running) return false;
    running.tab = &tab;
    if (IsSplitArchive(tab)) {
        AppMessageBox("分割された書庫のファイル名は変更できません。", Box::Warning, owner);
        return false;
    }
    const std::string path = fs::path(tab.path).parent_path() / name;
    std::error_code trouble;
    if (!giveName(tab.path, path, trouble)) {
        ShowSystemErrorBox(trouble, ToQString(path), owner);
        return false;
    }
    GoOnWith(document, tab, path);
    if (!IsWorkCopy(path)) NoteRecentDocument(path);
    running.changesArchive = true;
    running.finish();
    return true;
}
