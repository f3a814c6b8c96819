/*
 * Connects the commands that open and close archives, change folders, alter the window and lead to
 * the desktop. The handlers hold references to the window and its document and look up the current
 * tab at each call. Leaving the program goes through closeSoon(), so a handler ends before its
 * window does. Only Escape has a memory: a timer restarted whenever the document's busy state
 * changes, by which onEscape() tells a press meant for work that has just ended.
 */
#include "app/frame/frame_commands.h"

#include <QClipboard>
#include <QElapsedTimer>
#include <QGuiApplication>
#include <QShortcut>
#include <QWindow>
#include <filesystem>
#include <memory>

#include "app/core/application.h"
#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/core/navigation_sound.h"
#include "app/document/extract_place.h"
#include "app/document/running.h"
#include "app/document/work_archives.h"
#include "app/frame/address_bar.h"
#include "app/frame/archive_transfers.h"
#include "app/frame/main_frame.h"
#include "app/frame/notification_icon.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/files/folders.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/text.h"
#include "common/look/wayland.h"
#include "common/settings/profile.h"

namespace {

std::string folderOf(const std::string& archive) {
    return std::filesystem::path(archive).parent_path();
}

// An archive from inside another lies where that one does, and a new one where it would be saved.
void showInFileManager(const CKAVORODoc& document) {
    // A pointer, because the loop climbs from tab to parent until one has none. An archive inside
    // an archive inside a.zip thus leads to a.zip.
    const TabData* tab = &document.current();
    while (const TabData* parent = ParentTab(document, *tab)) tab = parent;
    if (tab->isFree())
        OpenFolderWindow(FullPath("."));
    else if (tab->isSite() || IsWorkCopy(tab->path))
        OpenFolderWindow(GetProfileString({"Folders", "SaveDir"}));
    else
        OpenFolderWindow(tab->path, false, true);
}

void onFileOpen(CMainFrame& window) {
    const TabData& shown = window.document().current();
    // The text holds more than the title; only its first line is taken.
    FileRequest request{&window, Tr(Str::OpenArchivePromptAndTip).section('\n', 0, 0)};
    request.mode = window.hasTabs() ? FileRequest::OpenMany : FileRequest::Open;
    if (window.hasTabs()) request.title += Tr(Str::NoteSeveralArchivesInTabs);
    // A new tab has no path, and neither a site nor a work copy lies in a folder where the user
    // would look for his next archive.
    const bool hasFolder = !shown.path.empty() && !shown.isSite() && !IsWorkCopy(shown.path);
    const bool besideOpen = GetProfileInt({"Option", "OpenDir"}) == 1 && hasFolder;
    // With /a/x.zip open the dialog starts in /a. If the setting is not 1, or there is no such
    // folder, it starts in the default one.
    request.start = besideOpen ? folderOf(shown.path) : GetProfileString({"Option", "OpenDefaultDir"});
    const QString all = Tr(Str::AllArchivesFilter);  // "All archives|*.lzh;*.zip|"
    // The part between the first two bars is taken, and its semicolons become spaces:
    // "*.lzh;*.zip" turns into "*.lzh *.zip".
    request.types = {{"書庫ファイル", all.section('|', 1, 1).replace(";", " ")}, {"すべてのファイル", "*.*"}};
    window.openArchives(ShowFileDialog(request));
}

// The window is gone before the command's caller has returned, so it closes a moment later.
void closeSoon(CMainFrame& window) {
    // The window is the receiver, so the call is dropped if the window is destroyed before its
    // turn.
    QMetaObject::invokeMethod(&window, &QWidget::close, Qt::QueuedConnection);
}

// Each press does one thing, the first that applies: stop the operation, stop what the panes are
// loading, leave the address bar, take back a cut, and only then close the window.
void onEscape(CMainFrame& window, QElapsedTimer& sinceWork) {
    // Who wants to stop an operation that ends at that moment does not mean the program.
    constexpr int reaction = 1000;  // milliseconds
    // True within a second of the last change: 400 ms after the end of work the press is late,
    // after 1200 ms it is not.
    const bool isLate = sinceWork.isValid() && !sinceWork.hasExpired(reaction);
    // Only one press is spared. The next one may close the window, even within the same second.
    sinceWork.invalidate();
    CKAVORODoc& document = window.document();
    if (document.operation()) {
        // Shown before the cancelling, so that a text from the ending command comes later and
        // replaces it.
        window.showOutcome(Tr(Str::OperationStopped));  // unless the command has more to say
        document.cancelOperation();
    } else if (window.tree().stopOpening() || window.list().stopThumbnails()) {
        // Only one of the two is stopped: the thumbnails are not asked when the tree had something
        // to stop.
        return;
    } else if (window.addressBar().isAncestorOf(window.focusWidget())) {
        window.list().setFocus();
    } else if (!window.transfers().takeBackCut() && !isLate && GetProfileInt({"Option", "WaytoExit"})) {
        // The cut is asked about first in the condition, so even a late press takes it back.
        // Closing also needs the user's consent in WaytoExit.
        closeSoon(window);  // Esc must be heard again while it puts entries back
    }
}

void bindFileCommands(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    commands.bind(Cmd::OpenArchive, [&] { onFileOpen(window); });
    commands.bind(Cmd::CloseArchive, [&] { document.closeTab(document.current()); });
    commands.bind(Cmd::Exit, [&] { closeSoon(window); });
    commands.bind(Cmd::CloseAllWindows, [&] {
        // The answers are not looked at: another window that refuses stays open, and this one
        // closes all the same.
        for (const Instance& other : OtherInstances()) AskInstance(other, {{"request", "close"}}, [](const auto&) {});
        closeSoon(window);
    });
}

void bindFolderCommands(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    commands.bind(Cmd::FolderUp, [&] { GoFolderUp(window); });
    commands.bind(Cmd::CopyInnerPath,
                  [&] { QGuiApplication::clipboard()->setText(ToQString(document.current().currentFolder)); });
    // Shared by the two handlers below, since both run long after this function has returned.
    const auto sinceWork = std::make_shared<QElapsedTimer>();
    QObject::connect(&document, &CKAVORODoc::busyChanged, &window, [sinceWork] { sinceWork->start(); });
    commands.bind(Cmd::Escape, [&, sinceWork] { onEscape(window, *sinceWork); });
    commands.action(Cmd::Escape)->setAutoRepeat(false);  // held to stop a command, it would close the window next
    commands.bind(Cmd::ClearBusyState, [&] { document.cancelOperation(); });

    // Only the panes: in a text field this key deletes a letter.
    for (QWidget* pane : {static_cast<QWidget*>(&window.list()), static_cast<QWidget*>(&window.tree())}) {
        // The focus is often in a child of the pane, so the shortcut has to cover the children
        // too.
        auto* up = new QShortcut(Qt::Key_Backspace, pane, nullptr, nullptr, Qt::WidgetWithChildrenShortcut);
        // Triggers the action, so the key does nothing while the command is disabled.
        QObject::connect(up, &QShortcut::activated, commands.action(Cmd::FolderUp), &QAction::trigger);
    }
}

void bindDesktopCommands(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    commands.bind(Cmd::OpenFolderInFileManager, [&] {
        const std::string start =
            window.addressBar().isHidden() ? DefaultExtractFolder(document.current()) : window.addressBar().folder();
        const std::string folder = BrowseForFolder(&window, Tr(Str::ChooseFolderToExploreTitle), start);
        if (!folder.empty()) OpenFolderWindow(folder);
    });
    commands.bind(Cmd::ShowArchiveInFileManager, [&] { showInFileManager(document); });
    commands.bind(Cmd::ShowHelp, [] { ShowOnlineHelp("index.htm"); });
    commands.bind(Cmd::RemoveNotificationIcon, [&] { window.notification().hide(); });
}

void bindViewCommands(CMainFrame& window) {
    CommandTable& commands = window.commands();
    // Flips this one bit and leaves the other states as they are.
    commands.bind(Cmd::ToggleMaximized, [&] { window.setWindowState(window.windowState() ^ Qt::WindowMaximized); });
    // Under Wayland only the desktop can do that, from the menu of the title bar.
    commands.action(Cmd::AlwaysOnTop)->setVisible(!IsWayland());
    commands.bindChecked(
        Cmd::AlwaysOnTop,
        [&] {
            // The widget's own way makes another window, which forgets the size from before it was maximised.
            window.overrideWindowFlags(window.windowFlags() ^ Qt::WindowStaysOnTopHint);
            // The call above changes only what the widget remembers; the window on the desktop
            // learns of it here. That window must exist already.
            window.windowHandle()->setFlags(window.windowFlags());
        },
        [&] { return window.windowFlags().testFlag(Qt::WindowStaysOnTopHint); });
}

}  // namespace

void GoFolderUp(CMainFrame& window) {
    const TabData& tab = window.document().current();
    // Noted before the other folder is opened, which changes what the tab shows.
    const uint32_t left = tab.shownFolder();
    if (left == ArcEntryMap::None) return;
    window.openFolder((*tab.entries)[left].parent);
    // Only now is the left folder an entry of the list, so it cannot be selected earlier.
    window.list().selectEntry(left);
    PlayNavigateSound();
}

void BindFrameCommands(CMainFrame& window) {
    bindFileCommands(window);
    bindFolderCommands(window);
    bindViewCommands(window);
    bindDesktopCommands(window);
}
