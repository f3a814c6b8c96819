/*
 * Ties the archive search command to a top-level search window, which later calls find again by
 * scanning the application's top-level widgets. The bound command remembers its window in a
 * guarded pointer, makes another when that one is gone or hidden, and has it search the archive
 * that is shown. A hit comes back through a callback, which raises the main window and opens the
 * archive at the entry.
 */
#include "app/frame/search_command.h"

#include <QApplication>
#include <QPointer>
#include <filesystem>
#include <vector>

#include "app/document/work_archives.h"
#include "app/frame/bring_to_front.h"
#include "app/frame/main_frame.h"
#include "app/search/found_actions.h"
#include "app/search/search_window.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/settings/profile.h"

namespace {

std::vector<CLzhFind*> searchWindows() {
    std::vector<CLzhFind*> found;
    for (QWidget* window : QApplication::topLevelWidgets()) {
        if (auto* search = dynamic_cast<CLzhFind*>(window)) found.push_back(search);
    }
    return found;
}

std::string startFolder(const TabData& tab) {
    std::string folder;
    if (tab.isNew)
        folder = GetProfileString({"Folders", "SaveDir"});
    else if (!tab.path.empty() && !tab.isSite() && !IsWorkCopy(tab.path))
        folder = std::filesystem::path(tab.path).parent_path();
    return folder.empty() ? StartFolder().string() : folder;
}

// The window has no parent, so that it can lie behind the main window when that shows a hit.
CLzhFind* makeWindow(CMainFrame& frame) {
    const auto open = [&frame](const CData& hit) {
        // An entry that is not found again still opens its archive, with an empty ArcName, as long
        // as the file is there. When both are gone, nothing happens.
        const std::optional<ArcName> entry = FindHitAgain(nullptr, hit);
        if (!entry && !IsThere(hit.archive->path)) return;
        BringToFront(frame);
        frame.openArchives({hit.archive->path}, entry.value_or(ArcName()));
    };
    auto* window = new CLzhFind(startFolder(frame.document().current()), &frame.document(), open);
    window->setAttribute(Qt::WA_DeleteOnClose);
    window->setAttribute(Qt::WA_QuitOnClose, false);
    // Some commands wait until no search window is open.
    QObject::connect(window, &QDialog::finished, &frame.commands(), &CommandTable::update, Qt::QueuedConnection);
    return window;
}

}  // namespace

void BindSearchCommand(CMainFrame& frame) {
    // The lambda is mutable because it keeps the QPointer from call to call. WA_DeleteOnClose
    // destroys a closed window, and the pointer then reads as null instead of dangling.
    frame.commands().bind(Cmd::FindInArchives, [&frame, window = QPointer<CLzhFind>()]() mutable {
        const bool isNew = !window || window->isHidden();
        if (isNew) window = makeWindow(frame);
        if (isNew || !frame.document().current().currentFolder.empty()) window->searchShownArchive();
        BringToFront(*window);
    });
}

void EndSearch() {
    // While one ends, another may go by itself.
    for (auto left = searchWindows(); !left.empty(); left = searchWindows()) delete left.front();
}

void StartFolderSearch(CMainFrame& frame) {
    if (frame.document().current().currentFolder.empty()) return;
    for (CLzhFind* search : searchWindows()) {
        if (search->isVisible()) search->SearchArchives();
    }
}
