#include "app/operations/drag_entries.h"

#include <QGuiApplication>
#include <QPointer>
#include <QTimer>
#include <algorithm>
#include <memory>

#include "app/archiver/arc.h"
#include "app/core/file_urls.h"
#include "app/core/look_up.h"
#include "app/document/document.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/operations/delete_entries.h"
#include "app/operations/drag_run.h"
#include "app/operations/journals.h"
#include "app/operations/named_entries.h"
#include "app/operations/named_question.h"
#include "app/operations/told_folder.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/views/entry_names.h"
#include "app/widgets/file_types.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/files/laid_folder.h"
#include "common/look/message_box.h"
#include "common/look/wayland.h"
#include "common/look/worker.h"

namespace {

constexpr auto readyText = "準備ができました。もう一度ドラッグしてください。";
constexpr auto partlyReadyText = "解凍できた項目だけ準備ができました。もう一度ドラッグしてください。";

QPixmap pictureOf(const TabData& tab, const std::vector<uint32_t>& entries, const QWidget& source) {
    if (entries.empty()) return DragPicture(source, ArchiveIcon(tab.title), ToQString(tab.title));
    const uint32_t first = entries.front();
    const std::string_view name = tab.entries->name(first);
    const QIcon icon = tab.entries->isFolder(first) ? ColourIcon("folder") : FileTypeIcon(name, false);
    const QString text = entries.size() == 1 ? ToQString(name) : QString("%1 個の項目").arg(entries.size());
    return DragPicture(source, icon, text);
}

// Another program may ask only after the drop whether to copy or to move, and does it at its own pace. The originals
// are offered for deletion once none of the files is left where it got them: those that were taken out, and not what
// has come into their place since then.
void deleteWhenTaken(CKAVORODoc& document, QWidget* owner, const std::string& archive, std::vector<ArcName> entries,
                     std::vector<std::string> files) {
    constexpr int pause = 500, longest = 5 * 60 * 1000;  // milliseconds; the files stay longer than that
    auto* timer = new QTimer(owner);
    const auto look = [&document, owner, timer, archive, entries = std::move(entries), files = std::move(files),
                       waited = 0]() mutable {
        waited += pause;
        if (std::any_of(files.begin(), files.end(), [](const std::string& file) { return IsThere(file); })) {
            if (waited > longest) timer->deleteLater();
            return;
        }
        if (AtWork::isAnybody()) return;
        timer->stop();
        timer->deleteLater();
        TabData* const tab = document.findTab(archive);
        if (!tab) return;
        document.refreshIfChanged(*tab);
        const std::vector<ArcName> taken = StillThere(*tab->entries, entries);
        const QString question = NamedQuestion(GetText(Str::SourceEntriesWillBeDeleted), taken, document, *tab);
        if (DeleteEntries(document, owner, *tab, taken, ArcEntryMap::None, question))
            LaidFolder::around(files.front()).disown();
    };
    QObject::connect(timer, &QTimer::timeout, owner, look);
    timer->start(pause);
}

}  // namespace

void DragEntries(CKAVORODoc& document, QWidget* source, const std::vector<uint32_t>& chosen) {
    TabData& tab = document.current();
    const std::vector<uint32_t> entries = WithJournals(tab, chosen);
    if (document.operation()) {
        AppMessageBox(Str::ArchiverBusy, Box::Warning, source);
        return;
    }
    Transfer transfer;
    transfer.archive = tab.path;
    transfer.entries = SelectedNames(*tab.entries, entries);
    transfer.gesture = Transfer::Drag;
    std::error_code trouble;
    const auto folder = FolderForDrag(*source, tab, transfer.entries, trouble);
    if (trouble) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), source);
        return;
    }
    auto* data = new TransferData(
        transfer, folder->files.empty() ? PlacesInTemp(tab, entries, folder->path) : folder->files, folder);
    const std::shared_ptr<const ArcEntryMap> listing = tab.entries;
    const std::weak_ptr<TabData> dragged = tab.weak_from_this();
    const auto takeOut = [&document, dragged, entries, listing, folder, data = QPointer(data)] {
        if (!folder->files.empty()) return folder->lend();
        TabData* const source = document.findTab(dragged);
        if (!source || source->entries != listing) return false;
        RunningOperation running(document, OperationKind::ToWorkFolder);
        if (!running) return false;
        running.tab = source;
        // The mouse may still be on its way, and GNOME puts new windows right under it.
        running.mayOpenWindow = !IsWayland();
        folder->files = ExtractForTransfer(*source, entries, folder->path, running);
        // GNOME's file manager crashes when a drop brings it no names at all. After a failure or Esc it gets those of
        // files that are not there, and says so.
        if (folder->files.empty())
            RunOnWorker([&] { LaidFolder(folder->path).remove(); });
        else if (data)  // else a question has ended the drag
            data->setFiles(folder->files);
        folder->judge(running.result, source->isSite());
        return folder->lend();
    };
    DragRun drag{source, data, pictureOf(tab, chosen, *source), takeOut, [&document] { document.cancelOperation(); }};
    const bool isAll = entries.empty();  // one folder, also for the other tabs
    drag.preparesForOwnWindows = isAll;
    // File managers may move the files out of our folder, which is quicker; only Shift means the entries, too.
    const DragRun::End end = drag.run(Qt::CopyAction | Qt::MoveAction);
    if (!folder->isLent || !document.findTab(dragged)) return;
    if (!end.place.isEmpty()) {
        BringToPlace(source, end.place, *folder);
    } else if (end.isInterrupted) {
        KeepForNextDrag(*source, folder, Outcome::Interrupted);
        if (!folder->isCutShort) AppMessageBox(folder->isWhole ? readyText : partlyReadyText, Box::Information, source);
    } else if (end.wantsMove && end.action != Qt::IgnoreAction && folder->isWhole && !isAll && isWritable(tab) &&
               !tab.isSite()) {
        deleteWhenTaken(document, source->window(), transfer.archive, EachEntryOf(*listing, transfer.entries),
                        folder->files);
    } else if (folder->isWhole && end.action == Qt::IgnoreAction && IsWayland()) {
        // Under X11 some copy the files and never say that they took them.
        KeepForNextDrag(*source, folder, Outcome::Refused);
    }
}

QList<QUrl> UrlsOfArchive(CKAVORODoc& document, TabData& tab) {
    if (tab.isSite() || tab.isNew || tab.path.empty()) return {};
    const auto look = [archive = ArcFile(tab)] {
        return IsThere(archive.path) ? FilesOfSet(archive) : std::vector<std::string>();
    };
    const auto files = LookUpAtOnce(look);
    const auto tellReady = [&document, dragged = tab.weak_from_this()] {
        if (document.findTab(dragged)) AppMessageBox(readyText, Box::Information);
    };
    if (!files) {
        LookUp(&document, look, [&document, tellReady](const std::vector<std::string>& found) {
            if (!found.empty()) document.whenAtRest(tellReady);
        });
    }
    if (!files || files->empty()) return {};
    LendArchive(tab.path);
    QList<QUrl> urls = {FileUrl(tab.path)};
    for (const std::string& file : *files) {
        if (file != tab.path) urls.push_back(FileUrl(file));
    }
    return urls;
}

std::function<bool()> GiveCopies(QMimeData* data, const std::string& archive) {
    if (!IsWorkCopy(archive)) return {};
    const auto give = [data = QPointer(data)] {
        std::vector<std::string> files;
        for (const QUrl& url : data->urls()) files.push_back(LocalPath(url));
        if (files.empty()) return true;
        const std::vector<std::string> copies = RunOnWorker([&] { return CopiesToGiveAway(files); });
        if (!data) return false;
        if (copies.empty()) return true;  // as on a full disk: most programs only read the original
        QList<QUrl> urls;
        for (const std::string& copy : copies) urls.push_back(FileUrl(copy));
        data->setUrls(urls);
        return true;
    };
    if (!IsWayland()) return give;
    // There nobody tells when another program is about to get the data.
    give();
    // The user may have let go of the mouse meanwhile.
    const AtWork waiting(AtWork::Handler);
    QCoreApplication::processEvents();
    return {};
}

void RemoveUntakenCopies(const QList<QUrl>& given, const std::string& archive, Qt::DropAction taken) {
    // Under X11 some copy the files and never say that they took them.
    if (taken != Qt::IgnoreAction || !IsWayland() || !IsWorkCopy(archive) || given.isEmpty()) return;
    const std::string first = LocalPath(given.front());
    if (first != archive) LaidFolder::around(first).removeUnused();
}

void DragArchiveFile(CKAVORODoc& document, QWidget* source, TabData& tab) {
    const QList<QUrl> urls = UrlsOfArchive(document, tab);
    if (urls.isEmpty()) return;
    auto* data = new QMimeData;
    data->setUrls(urls);
    const std::string archive = tab.path;
    const QPixmap picture = pictureOf(tab, {}, *source);
    const std::function<bool()> giveCopies = GiveCopies(data, archive);
    const QList<QUrl> given = data->urls();
    if (IsWayland() && QGuiApplication::mouseButtons() == Qt::NoButton) {
        delete data;
        return RemoveUntakenCopies(given, archive, Qt::IgnoreAction);
    }
    const DragRun::End end = DragRun{source, data, picture, giveCopies}.run(Qt::CopyAction);
    RemoveUntakenCopies(given, archive, end.action);
}
