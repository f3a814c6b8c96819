#include "app/operations/drag_entries.h"

#include <QGuiApplication>
#include <QPointer>
#include <QTimer>
#include <algorithm>

#include "app/archiver/arc.h"
#include "app/document/document.h"
#include "app/operations/delete_entries.h"
#include "app/operations/drag_run.h"
#include "app/operations/running.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/views/entry_names.h"
#include "app/views/file_types.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/message_box.h"

namespace {

QPixmap pictureOf(const TabData& tab, const std::vector<uint32_t>& entries, const QWidget& source) {
    if (entries.empty()) return DragPicture(source, ColourIcon("package-x-generic"), ToQString(tab.title));
    const uint32_t first = entries.front();
    const std::string_view name = tab.entries->name(first);
    const QIcon icon = tab.entries->isFolder(first) ? ColourIcon("folder") : FileTypeIcon(name, false);
    const QString text = entries.size() == 1 ? ToQString(name) : QString("%1 個の項目").arg(entries.size());
    return DragPicture(source, icon, text);
}

// Another program moves at its own pace and may fail. The originals are offered for deletion once none of the files is
// left where it got them.
void deleteWhenTaken(CKAVORODoc& document, QWidget* owner, const Transfer& transfer, std::vector<std::string> files) {
    constexpr int pause = 500, longest = 5 * 60 * 1000;  // milliseconds; the files stay longer than that
    auto* timer = new QTimer(owner);
    const auto look = [&document, owner, timer, transfer, files = std::move(files), waited = 0]() mutable {
        waited += pause;
        if (std::any_of(files.begin(), files.end(), [](const std::string& file) { return IsThere(file); })) {
            if (waited > longest) timer->deleteLater();
            return;
        }
        if (document.operation()) return;
        timer->stop();
        timer->deleteLater();
        if (TabData* tab = document.findTab(transfer.archive)) {
            DeleteEntries(document, owner, *tab, transfer.entries, {}, Tr(Str::SourceEntriesWillBeDeleted));
        }
    };
    QObject::connect(timer, &QTimer::timeout, owner, look);
    timer->start(pause);
}

}  // namespace

void DragEntries(CKAVORODoc& document, QWidget* source, const std::vector<uint32_t>& entries) {
    TabData& tab = document.current();
    if (document.operation()) {
        AppMessageBox(Str::ArchiverBusy, Box::Warning, source);
        return;
    }
    std::error_code trouble;
    Transfer transfer;
    transfer.archive = tab.path;
    transfer.entries = SelectedNames(*tab.entries, entries);
    transfer.gesture = Transfer::Drag;
    transfer.folder = CreateTempWorkFolder("drag", trouble);
    if (trouble) {
        ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), source);
        return;
    }
    const std::vector<std::string> files = PlacesInTemp(tab, entries, transfer.folder);
    const QPointer<TransferData> data = new TransferData(transfer, files);
    const auto takeOut = [&document, &tab, entries, listing = tab.entries, folder = transfer.folder, data] {
        RunningOperation running(document, OperationKind::ToWorkFolder);
        if (!running || tab.entries != listing) return false;
        running.tab = &tab;
        const bool isDone = !ExtractToTemp(tab, entries, folder, CopyPaths::OwnNames, running).empty();
        if (isDone && data) data->setLent();
        return isDone;
    };
    DragRun drag{source, data, pictureOf(tab, entries, *source), takeOut, [&document] { document.cancelOperation(); }};
    // There the desktop keeps the mouse to itself until the drag is over.
    if (QGuiApplication::platformName().startsWith("wayland")) data->makeWhenRead([takeOut] { takeOut(); });
    const DragRun::End end = drag.run(Qt::CopyAction | Qt::MoveAction);
    const bool isOutside = IsThere(transfer.folder) && std::any_of(files.begin(), files.end(), IsThere);
    if (end.action == Qt::MoveAction && isOutside && !entries.empty() && isWritable(tab.type))
        deleteWhenTaken(document, source->window(), transfer, files);
}
