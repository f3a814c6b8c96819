/*
 * Extracts an archive or a part of it, then does what the plan wants with the archive and the
 * folder. ExtractFiles asks the user and runs both halves: ExtractByPlan settles the folder and
 * runs the command, and FinishExtraction moves the archive away and opens the folder.
 * ExtractOutcome carries the result from one to the other. Its `whole` decides whether the archive
 * may leave its place, so it is strict: nothing skipped, no missing end mark, and the archive
 * unchanged since before the command.
 */
#include "app/operations/extract_command.h"

#include <algorithm>
#include <ctime>
#include <filesystem>
#include <map>
#include <optional>
#include <unordered_set>
#include <utility>

#include "app/archiver/arc.h"
#include "app/archiver/messages.h"
#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/core/volumes.h"
#include "app/dialogs/quick_extract_dialog.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/operations/batch.h"
#include "app/operations/journals.h"
#include "common/archives/volumes.h"
#include "common/files/disk_names.h"
#include "common/files/folder_in_use.h"
#include "common/files/folders.h"
#include "common/files/full_disk.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

namespace {

// Empty when nothing speaks against it. The two types are opposites: a DGCA archive goes as a
// whole, a site just in parts.
std::optional<Str> reasonAgainst(const ArcFile& archive, const ArcSelection& what) {
    if (archive.type == ArchiveTypeCode::Dgca && !what.isAll()) return Str::DgcaNoSingleExtraction;
    if (archive.type == ArchiveTypeCode::Ftp && what.isAll()) return Str::CannotDownloadEverything;
    return std::nullopt;
}

bool askDialog(QWidget* owner, const ArcFile& archive, bool isAll, ExtractPlan& plan) {
    const Shown<CMeltDlg> dialog(owner, isAll ? CMeltDlg::Everything : CMeltDlg::Selection, archive, plan);
    if (!dialog.ask(0)) return false;
    plan = dialog->plan();
    // Saved only when the dialog says that it was chosen. The plan of a site comes with false
    // whatever the setting is, and saving that would switch the setting off.
    if (dialog->isFolderPerArchiveChosen()) WriteProfileInt({"Option", "MKFolder"}, plan.folderPerArchive);
    WriteProfileInt({"Option", "Exploler"}, plan.opensFolder);
    return true;
}

bool askQuickly(QWidget* owner, const ArcFile& archive, ExtractPlan& plan) {
    if (!QuickExtractDlgProc(owner, archive, plan)) return false;
    WriteProfileInt({"Option", "MKFolder"}, plan.folderPerArchive);
    WriteProfileInt({"Option", "Exploler"}, plan.opensFolder);
    return true;
}

// The small dialog comes even when the user has switched off the large one, since ExtractMsg is
// looked at after it.
bool ask(QWidget* owner, const ArcFile& archive, bool isAll, ExtractWay way, ExtractPlan& plan) {
    if (way == ExtractWay::Quick) return askQuickly(owner, archive, plan);
    return way == ExtractWay::AtOnce || GetProfileInt({"Option", "ExtractMsg"}) ||
           askDialog(owner, archive, isAll, plan);
}

// The folder that receives the files. False: the user has cancelled, or was told.
bool settleFolder(const ArcFile& archive, const ArcEntryMap* entries, bool isAll, const ExtractPlan& plan,
                  std::string& folder, ArcOperation& operation) {
    folder = plan.folder;
    // Laid flat, or only a part: what the archive holds at its top says nothing then.
    const bool asItIs = isAll && !plan.choices.withoutFolders.value_or(false);
    // May change `folder`, and without `entries` may have to list the archive, which leaves its
    // result in `operation` for the caller.
    if (asItIs && !GetArc().ResolveExtractFolder(archive, entries, folder, operation)) return false;
    if (!asItIs && plan.folderPerArchive)
        folder = MakeArchiveFolderPath(archive.path, folder, plan.choices.withoutNumber.value_or(false));
    return true;
}

// Adds to the names of the command the journals of the databases among them. A database can be
// chosen by its own path or by a pattern, so both are collected first.
void addJournals(const ArcEntryMap& entries, std::vector<ArcName>& names) {
    std::unordered_set<std::string> files;
    std::vector<std::string> patterns;
    for (const ArcName& name : names) {
        if (name.kind == ArcName::Entry) files.insert(name.path);
        if (name.kind == ArcName::Pattern) patterns.push_back(name.path);
    }
    const auto isChosen = [&](uint32_t database) {
        const std::string path = entries.path(database);
        const auto isMeant = [&](const std::string& pattern) { return WildcardMatch(path, pattern); };
        return files.contains(path) || std::ranges::any_of(patterns, isMeant);
    };
    for (const uint32_t journal : JournalsOf(entries, isChosen)) {
        // A journal that the user has selected as well is not named twice: with "photos.db" and
        // "photos.db-wal" chosen, nothing is added.
        if (std::string path = entries.path(journal); !files.contains(path)) names.push_back({std::move(path)});
    }
}

// Whoever takes a part for the whole deletes the archive next.
QString doneText(const ArcResult& result, const ArcSelection& what, const std::string& folder) {
    QString text = Tr(Str::ExtractedTo, folder);
    // Counts what the user selected, where a folder is one item. The journals went into the names
    // of the command and not into these, so they do not raise the number.
    if (!what.isAll()) text.prepend(QString("選択した %1 個の項目だけを ").arg(what.names.size()));
    if (result.skipped) text += QString(" (%1 個のファイルは展開していません)").arg(result.skipped);
    if (LacksEndMark(result.log)) text += " " + Tr(Str::EndMarkMissing);
    return text;
}

QString downloadText(const ArcResult& result, const std::string& folder) {
    const QString left =
        result.skipped ? QString(" (%1 個のファイルはダウンロードしていません)").arg(result.skipped) : QString();
    if (result.code == ArcDone) return QString("'%1' にダウンロードしました。").arg(ToQString(folder)) + left;
    // These messages may have several lines, of which the first is kept for the status bar.
    return Tr(result.code == ArcCancelled ? Str::TransferStopped : Str::DownloadFailed).section('\n', 0, 0);
}

// An archive that got no folder of its name because it brings its own is shown in that one.
std::string folderToShow(const ArcFile& archive, const ArcEntryMap* entries, const ExtractPlan& plan,
                         const std::string& folder) {
    // A folder that differs from the planned one is already the archive's own. Otherwise the files
    // went straight into the planned one, and the archive's own folder is looked for inside it.
    if (!plan.folderPerArchive || folder != plan.folder) return folder;
    std::string own = MakeArchiveFolderPath(archive.path, folder, plan.choices.withoutNumber.value_or(false));
    if (entries && entries->children(ArcEntryMap::None).size() == 1) {
        const std::string name(entries->name(entries->children(ArcEntryMap::None).front()));
        // Takes the name as it is cleaned for the disk, which may differ from the one in the
        // archive.
        own = std::filesystem::path(folder) / SanitizeExtractPath(name, folder).value_or("");
    }
    std::error_code ignored;
    // A link is not followed and so does not count as a folder. A single file at the top fails
    // here too, and the receiving folder is shown.
    return std::filesystem::is_directory(std::filesystem::symlink_status(own, ignored)) ? own : folder;
}

// Each file is written beside the one that it replaces, which goes then.
bool haveRoomInPlaceOfOthers(const std::vector<std::string>& files, const std::filesystem::path& folder) {
    std::error_code unknown;
    const std::filesystem::space_info space = std::filesystem::space(folder, unknown);
    // On the same disk a move needs no room for a second copy, so the free space does not matter.
    const bool isOtherDisk = fileStamp(folder).device != fileStamp(files.front()).device;
    if (unknown || space.capacity == 0 || !isOtherDisk) return true;  // sites that the desktop has mounted tell no size
    uint64_t room = space.available;
    for (const std::string& file : files) {
        const uint64_t size = fileStamp(file).size;
        if (size > room) return false;
        // With 1000 bytes free and old volumes of 3 bytes, a new one of 3 leaves 1000 and one of
        // 1000 then leaves 3. The order counts, because each volume must fit before the next old
        // one goes. Where the difference is below zero it wraps, and the sum wraps back, as `size`
        // is at most `room` here.
        room += fileStamp(folder / LastPart(file)).size - size;
    }
    return true;
}

// The volumes of a set stay together: when one cannot go, those that have gone come back. What they had replaced would
// then be missing in an older set there, so one answer holds for all of them.
FileJobResult moveSet(QWidget* owner, const std::vector<std::string>& files, const std::string& folder) {
    std::vector<std::string> inTheWay;
    for (const std::string& file : files) {
        const std::filesystem::path place = std::filesystem::path(folder) / LastPart(file);
        std::error_code ignored;
        // A file whose destination is its own place is not in its own way.
        const bool isOther = IsThere(place) && !std::filesystem::equivalent(place, file, ignored);
        // A folder of that name is not something to offer for replacing. It is left to the move,
        // which fails there, and then the set comes back.
        if (isOther && !std::filesystem::is_directory(place, ignored)) inTheWay.push_back(LastPart(file));
    }
    // A single file needs no answer for all, so CopyFileWithProgress asks about it.
    const bool replacesSet = files.size() > 1 && !inTheWay.empty();
    if (replacesSet && !AskToReplace(owner, inTheWay)) return {.cancelled = true};
    // Asked before the first volume moves: a disk that fills up halfway would leave a mixture of
    // the old and the new set.
    if (replacesSet && !RunOnWorker([&] { return haveRoomInPlaceOfOthers(files, folder); }))
        return {.failures = {{folder, std::make_error_code(std::errc::no_space_on_device)}}};
    const FileJobOptions options{.existing = replacesSet ? FileJobOptions::All : FileJobOptions::Ask};
    FileJobResult moved = CopyFileWithProgress(owner, files, folder + "/", FileJob::Move, options);
    std::vector<std::string> gone;
    for (const std::string& file : files) {
        // Goes by what is no longer at its old place, not by the reported failures, so it also
        // covers a move that the user stopped.
        if (!IsThere(file)) gone.push_back(std::filesystem::path(folder) / LastPart(file));
    }
    // Nothing has moved or everything has, so the set is together either way.
    if (gone.empty() || gone.size() == files.size()) return moved;
    // If the first of three volumes has moved and the second cannot, the first is brought back
    // here.
    const FileJobResult back =
        CopyFileWithProgress(owner, gone, FolderOf(files.front()) + "/", FileJob::Move, {.noQuestions = true});
    // A volume that could not come back is told as well, or nobody would know that the set is
    // split.
    moved.failures.insert(moved.failures.end(), back.failures.begin(), back.failures.end());
    return moved;
}

}  // namespace

ExtractOutcome ExtractFiles(CKAVORODoc& document, QWidget* owner, const ArcSelection& what, const std::string& folder,
                            ExtractWay way) {
    const bool isAll = what.isAll();
    RunningOperation running(document, isAll ? OperationKind::ExtractAll : OperationKind::Extract);
    if (!running) return {};
    // A copy of the archive's data and a share in its entries: both stay usable after the
    // operation has ended, whatever becomes of the tab.
    const ArcFile archive = *running.tab;
    const std::shared_ptr<ArcEntryMap> entries = running.tab->entries;
    if (const auto reason = reasonAgainst(archive, what)) {
        AppMessageBox(*reason, Box::Warning, owner);
        return {};
    }
    ExtractPlan plan;
    plan.folder = folder;
    // A selection that is sent to a folder used before goes straight there.
    const bool mayGetFolder = archive.type != ArchiveTypeCode::Ftp && (isAll || way != ExtractWay::AtOnce);
    // For a site, and for a selection that goes to a folder used before, the setting is passed
    // over.
    plan.folderPerArchive = mayGetFolder && GetProfileInt({"Option", "MKFolder"});
    plan.opensFolder = GetProfileInt({"Option", "Exploler"});
    if (!ask(owner, archive, isAll, way, plan)) return {};
    const ExtractOutcome outcome = ExtractByPlan(owner, archive, entries.get(), what, plan, running);
    // Ended before the follow-up, which may ask questions and move the archive itself.
    running.finish();
    // Remembers the folder that was chosen, not the archive's own inside it, or the next archive
    // would be put into the folder of this one.
    if (outcome.done && way == ExtractWay::Quick) RememberExtractFolder(plan.folder);
    FinishExtraction(owner, archive, plan, outcome);
    return outcome;
}

ExtractOutcome ExtractByPlan(QWidget* owner, const ArcFile& archive, const ArcEntryMap* entries,
                             const ArcSelection& what, const ExtractPlan& plan, ArcOperation& operation) {
    // Has to be set before settleFolder, which hands the operation on to the archiver.
    operation.choices = plan.choices;
    operation.choices.folderPerArchive = plan.folderPerArchive;
    ExtractOutcome outcome;
    outcome.chosen = plan.folder;
    // Windows remember folders. A script names its own, and may want just that one.
    if (HasDisplay() && RunOnWorker([&] { return LacksItsDisk(plan.folder); })) {
        AppMessageBox(ToQString(plan.folder) + "\n\n" + Tr(Str::DeviceNotReady), Box::Error, owner);
        return outcome;
    }
    if (!settleFolder(archive, entries, what.isAll(), plan, outcome.folder, operation)) return outcome;
    // Kept before the command runs with the same operation, so that damage found while listing can
    // still be told below.
    const ArcResult listed = operation.result;  // where that had to be looked up for the folder
    std::error_code trouble;
    // Has to be known before the folder is made. Without it a failed extraction might take away an
    // empty folder that the user already had.
    const bool wasThere = IsThere(outcome.folder);
    if (!MakeFolderTree(outcome.folder, trouble)) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder) + "\n" + ToQString(outcome.folder), owner);
        return outcome;
    }
    ArcCommand command = GetArc().MakeCommand(operation.kind, archive, operation.choices);
    command.names = what.names;
    // Sites are left out, and without entries there is nothing in which to look for journals.
    if (entries && archive.type != ArchiveTypeCode::Ftp) addJournals(*entries, command.names);
    command.baseFolder = what.baseFolder;
    command.outputFolder = outcome.folder;
    // Taken before the command reads anything, so that a change during the extraction shows in the
    // comparison for `whole`.
    const FileStamp before = RunOnWorker([&] { return fileStamp(archive.path); }, &operation.cancel);
    const FileTime began = ChangeTimeNow();
    const ArcResult result = GetArc().Command(command, operation);
    // Fills in the time from before the command, unless a time has been set during it.
    if (operation.receivesSince == NoTime) operation.receivesSince = began;
    outcome.done = result.code == ArcDone;
    if (outcome.done && listed.code == ArcDamaged) TellDamaged(archive.path, listed.failures);
    if (!outcome.done && !wasThere) RemoveUnusedFolder(outcome.folder);  // stays if anything has arrived
    outcome.shown = folderToShow(archive, entries, plan, outcome.folder);
    // The comparison comes last, so the disk is asked again only when everything else speaks for a
    // whole extraction.
    outcome.whole = outcome.done && result.skipped == 0 && !LacksEndMark(result.log) &&
                    RunOnWorker([&] { return fileStamp(archive.path).hasContentsOf(before); }, &operation.cancel);
    outcome.text = outcome.done              ? doneText(result, what, outcome.folder)
                   : WasCancelled(operation) ? "解凍を中止しました。"
                                             : Tr(Str::CouldNotExtract);
    // Replaces the text chosen above, since for a site it is a download in each of the three
    // cases.
    if (archive.type == ArchiveTypeCode::Ftp) outcome.text = downloadText(result, outcome.folder);
    return outcome;
}

bool LacksEndMark(const std::string& log) {
    // The message counts only as the very last line of the log, so the same words further up do
    // not matter.
    return log.ends_with(GetText(Str::EndMarkMissing) + "\n");
}

// An archive of which something is missing stays where it is.
void FinishExtraction(QWidget* owner, const ArcFile& archive, const ExtractPlan& plan, const ExtractOutcome& outcome) {
    if (!outcome.done) return;
    std::error_code ignored;
    // An archive that is read straight from a drive is a device and no file that could be moved or
    // deleted.
    const bool isDrive = std::filesystem::is_block_file(archive.path, ignored);
    const bool isTrash = plan.archiveGoesTo == ToTrash;
    const bool goesAway = outcome.whole && !plan.archiveGoesTo.empty() && !isDrive;
    // The trash is no path, so there is no disk to ask about. Asking on the worker keeps the
    // window alive while a disk is slow to answer.
    if (goesAway && !isTrash && RunOnWorker([&] { return LacksItsDisk(plan.archiveGoesTo); })) {
        AppMessageBox(ToQString(plan.archiveGoesTo) + "\n\n" + Tr(Str::DeviceNotReady), Box::Error, owner);
    } else if (goesAway) {
        const std::vector<std::string> files = FilesOfSet(archive);
        std::map<std::string, FileStamp> before;
        // Noted before the trash is tried, so that a save during the question makes the file
        // differ from its note.
        for (const std::string& file : files) before[file] = fileStamp(file);
        // Sticks have no trash, and others may add to the archive while the user is asked about that. For good it goes
        // only when what came out of it is on the disk.
        const auto isAsExtracted = [&](const std::string& file) {
            // The disk is flushed only when the file is unchanged. Either one failing keeps the
            // archive.
            return fileStamp(file).hasContentsOf(before.at(file)) && FlushDiskOf(outcome.folder);
        };
        const FileJobOptions options{.mayStillGo = isAsExtracted};
        const FileJobResult moved = isTrash ? CopyFileWithProgress(owner, files, {}, FileJob::Trash, options)
                                            : moveSet(owner, files, plan.archiveGoesTo);
        for (const auto& [path, reason] : moved.failures) ShowSystemErrorBox(reason, ToQString(path), owner);
    }
    // Also reached when the archive could not go, as the extracted files are there all the same.
    if (plan.opensFolder && HasDisplay()) OpenFolderWindow(outcome.shown, outcome.shown != plan.folder);
}
