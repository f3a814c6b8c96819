/*
 * Chooses what files dropped on a tab lead to, and carries out the two choices that put a dropped
 * file and the tab's archive together. UseOfDrop only looks at the files and changes nothing.
 * JoinArchives lists the dropped archive and passes its entries on to TakeTransfer, while
 * ConcatenateFiles puts the bytes of both files one after the other into a new file beside them.
 * Both ask the user first.
 */
#include "app/operations/drop_files.h"

#include <filesystem>

#include "app/archiver/arc.h"
#include "app/core/file_jobs.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/named_question.h"
#include "app/operations/take_transfer.h"
#include "app/views/entry_names.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"

namespace fs = std::filesystem;

namespace {

ArcFile probed(const std::string& path) {
    std::error_code trouble;
    if (fs::is_directory(path, trouble)) return {};
    // Folders, files that can't be read and the Ish type all end as an empty ArcFile, so callers
    // need to look only at the type.
    const ArcFile file = GetArc().GetArcType(path, trouble);
    return trouble || file.type == ArchiveTypeCode::Ish ? ArcFile() : file;
}

// "data/a.lzh" and "stub.exe": "data/a_lzh.exe". Beside an archive in a work folder it would not last.
fs::path joinedName(const fs::path& archive, const fs::path& dropped) {
    std::string name = archive.stem();
    // Only the last extension is turned: "a.tar.gz" and "stub.exe" give "a.tar_gz.exe".
    if (archive.has_extension()) name += "_" + archive.extension().string().substr(1);
    return (IsWorkCopy(archive) ? dropped : archive).parent_path() / (name + dropped.extension().string());
}

}  // namespace

bool IsArchiveFile(const std::string& path) {
    return probed(path).type != ArchiveTypeCode::Unknown;
}

DropUse UseOfDrop(const Transfer& transfer) {
    std::error_code ignored;
    // With a tabOwner several files still count as one, judged by the first: UrlsOfArchive puts
    // the archive before its other volumes.
    const bool isOne = transfer.files.size() == 1 || transfer.tabOwner;
    if (!isOne || fs::is_directory(transfer.files.front(), ignored)) return DropUse::Add;
    const TabData& tab = *transfer.target.tab;
    const bool hasFile = !tab.isFree() && !tab.isSite() && IsThere(tab.path);
    // Comes before the probing, as the dropped file need not be an archive here.
    if (transfer.join == Transfer::Concatenate && hasFile && transfer.files.size() == 1) return DropUse::Concatenate;
    const ArcFile file = probed(transfer.files.front());
    const bool isToBeStored = !tab.isFree() && IsDocumentOrProgram(file);
    if (file.type == ArchiveTypeCode::Unknown || isToBeStored) return DropUse::Add;
    if (tab.isSite()) return DropUse::Ask;
    const bool areLzh = file.type == ArchiveTypeCode::Lzh && tab.type == ArchiveTypeCode::Lzh;
    // Append asked for with any other pair of types falls back to opening the dropped archive.
    return transfer.join == Transfer::Append && hasFile && areLzh ? DropUse::Join : DropUse::Open;
}

bool JoinArchives(CKAVORODoc& document, QWidget* owner, const Transfer& dropped) {
    const QString question =
        NamedQuestion(Str::JoinDroppedArchiveQuestion, dropped.files, document, *dropped.target.tab);
    if (AppMessageBox(question, Box::YesNo | Box::Question, owner) != Button::Yes) return false;
    ArcFile file{.path = dropped.files.front()};
    std::shared_ptr<ArcEntryMap> entries;
    {
        // Ends with this block, so it is no longer running when TakeTransfer starts.
        RunningOperation running(document, OperationKind::List);
        running.tab = dropped.target.tab;
        if (!running || GetArc().ReadArchiveList(file, running, entries) != ArcDone || !entries) return false;
    }
    // Nothing to add counts as success.
    if (entries->size() == 0) return true;
    const auto top = entries->children(ArcEntryMap::None);
    Transfer transfer = dropped;
    transfer.archive = file.path;
    transfer.entries = SelectedNames(*entries, {top.begin(), top.end()});
    transfer.files.clear();
    transfer.gesture = Transfer::Clipboard;  // it has been asked for
    // The dropped archive keeps its entries, even if the drop was a move.
    transfer.move = false;
    return TakeTransfer(document, owner, transfer);
}

std::string ConcatenateFiles(CKAVORODoc& document, QWidget* owner, const Transfer& transfer) {
    // Holds the archive in its tab while it is read.
    RunningOperation running(document, OperationKind::Other);
    if (!running) return {};
    running.tab = transfer.target.tab;
    running.mayCancel = false;
    const std::string dropped = transfer.files.front(), archive = running.tab->path;
    const QString question =
        NamedQuestion(Str::JoinInFrontOrBehindQuestion, transfer.files, document, *transfer.target.tab);
    const int answer = AppMessageBox(question, Box::YesNoCancel | Box::Question, owner);
    if (answer != Button::Yes && answer != Button::No) return {};
    const bool inFront = answer == Button::Yes;
    // The extension is the dropped file's, whichever of the two comes first.
    const fs::path target = joinedName(archive, dropped);
    std::error_code trouble;
    const std::string both = RunOnWorker([&] {
        return inFront ? CopyToTempFile(dropped, archive, trouble) : CopyToTempFile(archive, dropped, trouble);
    });
    if (both.empty()) {
        ShowSystemErrorBox(trouble, ToQString(target), owner);
        return {};
    }
    // Must precede the move, after which `both` may be gone.
    RunOnWorker([&] { TakeRightsOfPlace(both, target); });
    // Asks before something there is replaced.
    const FileJobResult moved = CopyFileWithProgress(owner, {both}, target, FileJob::Move);
    if (!moved.failures.empty()) ShowSystemErrorBox(moved.failures.front().reason, ToQString(target), owner);
    // Takes the temporary file along if it was not moved, for instance because the user refused to
    // replace something.
    RemoveFolderTree(fs::path(both).parent_path(), trouble);
    return moved.isWhole ? target.string() : std::string();
}
