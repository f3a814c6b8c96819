/*
 * Acts on one hit of a search and writes the rows of the result list to a log file. A hit may be
 * older than its archive, so deleting and dragging first find the entry again and then read the
 * archive's type afresh; if either step yields nothing, the action ends. Dragging wraps the
 * archive as a tab whose list has one entry, which lets the extraction code for tabs serve it.
 * Opening is left to another program, which gets the archive's path and the entry's name.
 */
#include "app/search/found_actions.h"

#include <QGuiApplication>

#include "app/archiver/arc.h"
#include "app/archiver/messages.h"
#include "app/archiver/tab.h"
#include "app/dialogs/log_file.h"
#include "app/operations/drag_run.h"
#include "app/operations/told_folder.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/search/result_model.h"
#include "app/widgets/file_types.h"
#include "common/base/places.h"
#include "common/files/opened_folders.h"
#include "common/look/message_box.h"
#include "common/look/wayland.h"
#include "common/look/worker.h"
#include "common/process/process.h"

namespace {

// The archive as it is now; it may have gone since the search.
std::optional<ArcFile> archiveOf(const CData& hit) {
    std::error_code trouble;
    // The worker fills `trouble`, so it may be read only after RunOnWorker has returned.
    const ArcFile file = RunOnWorker([&] { return GetArc().GetArcType(hit.archive->path, trouble); });
    if (!trouble) return file;
    TellUnreadable(hit.archive->path, trouble);
    return std::nullopt;
}

// An archive that no tab shows. What other programs got of it stays its day.
struct DraggedFrom : TabData {
    explicit DraggedFrom(const ArcFile& file) { static_cast<ArcFile&>(*this) = file; }
    ~DraggedFrom() {
        if (!workFolder.empty()) CloseOpenedFolder(workFolder);
    }
    // The destructor closes the work folder, so a copy would close it a second time.
    DraggedFrom(const DraggedFrom&) = delete;
    DraggedFrom& operator=(const DraggedFrom&) = delete;
};

}  // namespace

std::optional<ArcName> FindHitAgain(QWidget* owner, const CData& hit) {
    ArcFile file{.path = hit.archive->path};
    // An equal stamp counts as an unchanged archive: the hit's own entry still holds, and the list
    // need not be read.
    if (RunOnWorker([&] { return fileStamp(file.path); }) == hit.archive->stamp) return hit.entry();
    ArcOperation operation;
    operation.kind = OperationKind::List;
    std::shared_ptr<ArcEntryMap> entries;
    // Success is judged by whether a list came back, not by a result code.
    if (GetArc().ReadArchiveList(file, operation, entries); !entries) return std::nullopt;
    const uint32_t entry = entries->findNamed(hit.entry());
    // The answer comes from the new list, because the entry may have another index there than
    // during the search.
    if (entry != ArcEntryMap::None) return entries->nameOf(entry);
    AppMessageBox(ToQString("'" + hit.name + "'") +
                      "\n\n検索した後に書庫が変更されたため、この項目を特定できません。もう一度検索してください。",
                  Box::Warning, owner);
    return std::nullopt;
}

void OpenFoundArchiveElsewhere(QWidget* owner, const CData& hit) {
    std::error_code trouble;
    if (!StartProgram({GetProgramFolder() / "kavoro", "/select", hit.archive->path, hit.name}, {}, trouble))
        ShowSystemErrorBox(trouble, ToQString(hit.archive->path), owner);
}

bool DeleteFoundEntry(QWidget* owner, const CData& hit) {
    const std::optional<ArcName> entry = FindHitAgain(owner, hit);
    // The archive is looked at only when the entry was found, so one failure does not lead to two
    // messages.
    const std::optional<ArcFile> file = entry ? archiveOf(hit) : std::nullopt;
    ArcOperation operation;
    operation.kind = OperationKind::Delete;
    if (!file || !GetArc().MayChange(*file, operation)) return false;
    const QString question = Tr(Str::DeleteNamedQuestion, hit.name);
    if (AppMessageBox(question, Box::YesNo | Box::Warning, owner, {.isSeenFirst = true}) != Button::Yes) return false;
    ArcCommand command = GetArc().MakeCommand(operation.kind, *file);
    command.names = {*entry};
    // Any code but ArcDone gives false, just like a refusal or an entry that was not found.
    return GetArc().Command(command, operation).code == ArcDone;
}

void DragFoundEntry(QWidget* source, const CData& hit) {
    const std::optional<ArcName> entry = FindHitAgain(source, hit);
    const std::optional<ArcFile> file = entry ? archiveOf(hit) : std::nullopt;
    // Asked after both lookups, because the button may be let go while they wait for the disk. On
    // Wayland the state of the buttons does not matter here.
    const bool isMouseHeld = IsWayland() || QGuiApplication::mouseButtons() != Qt::NoButton;
    if (!file || !isMouseHeld) return;  // a slow disk took longer than the user
    // A listing of just this entry takes it out the way that a window's list does.
    const auto archive = std::make_shared<DraggedFrom>(*file);
    // These facts come from the entry found just now and not from the hit, whose values may be out
    // of date.
    ArcEntry facts{};
    facts.size = entry->size;
    facts.writeTime = entry->writeTime;
    facts.crc = entry->crc;
    facts.archiveIndex = entry->index;
    // The archive as a whole is asked, not the entry, and only an answer above zero sets the mark.
    if (GetArc().IsEncrypted(*file) > 0) facts.encryption = EncryptState::Encrypted;
    const std::vector<uint32_t> entries = {archive->entries->add(hit.name, facts)};
    if (entries.front() == ArcEntryMap::None) return;
    archive->entries->finish();
    archive->entries->stamp = entry->listed;

    std::error_code trouble;
    const auto folder = FolderForDrag(*source, *archive, {*entry}, trouble);
    if (trouble) return ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), source);

    // Shared by both callbacks of the drag: one passes it to the extraction, the other sets
    // `cancel` in it.
    const auto operation = std::make_shared<ArcOperation>();
    operation->kind = OperationKind::ToWorkFolder;
    const auto takeOut = [archive, entries, folder, operation] {
        // Files that were already taken out are lent again, so a second call extracts only if the
        // first brought none.
        if (folder->files.empty()) folder->files = ExtractForTransfer(*archive, entries, folder->path, *operation);
        return folder->lend();
    };
    auto* data = new TransferData({}, PlacesInTemp(*archive, entries, folder->path), folder);
    const std::string_view name = archive->entries->name(entries.front());
    DragRun drag{source, data, DragPicture(*source, FileTypeIcon(name), ToQString(name)), takeOut,
                 [operation] { operation->cancel = true; }};
    drag.preparesForOwnWindows = true;
    const DragRun::End end = drag.run(Qt::CopyAction | Qt::MoveAction);
    // Without a loan there is nothing left to do. A named place gets the files now. Otherwise only
    // an interrupted drag needs more: its files are kept, so that the next drag can use them.
    if (!folder->isLent) return;
    if (!end.place.isEmpty()) return BringToPlace(source, end.place, *folder);
    if (!end.isInterrupted) return;
    KeepForNextDrag(*source, folder, Outcome::Interrupted);
    AppMessageBox("準備ができました。もう一度ドラッグしてください。", Box::Information, source);
}

QString SearchLogBlock(const SearchResultModel& results, const QStringList& notSearched, const QString& time,
                       bool followsAnother) {
    constexpr int equalsSigns = 79;
    QString block = (followsAnother ? QString(equalsSigns, '=') + "\n" : QString()) + time + "\n";
    // Rows go out in the order in which the list shows them. A tab parts name and archive, two
    // spaces stand before each further column.
    for (int row = 0; row < results.rowCount(); ++row) {
        block += results.text(row, SearchResultModel::Name) + "\t" + results.text(row, SearchResultModel::Archive);
        for (int column = SearchResultModel::Size; column < SearchResultModel::ColumnCount; ++column)
            block += "  " + results.text(row, column);
        block += "\n";
    }
    if (!notSearched.isEmpty()) block += "\n検索できなかった書庫やフォルダ:\n" + notSearched.join("\n") + "\n";
    return block;
}

void SaveSearchResults(QWidget* owner, const SearchResultModel& results, const QStringList& notSearched) {
    SaveBlockToLogFile(owner, "SearchResult.log", [&](const QString& time, bool followsAnother) {
        // The block is built from `results` itself and not from a copy, so its rows must not
        // change until this returns.
        return RunOnWorker([&] { return SearchLogBlock(results, notSearched, time, followsAnother); });
    });
}
