/*
 * Carries files and entries between the archives of a window, other windows and other programs, by
 * clipboard and by mouse. During a drag actionFor says what a drop would do; at the release the
 * event is read into a Transfer, and afterDrop queues the work until the drop event has returned.
 * carryOut and use then decide whether the files are stored, opened, joined or offered in a menu.
 * Cut, copy and paste come through the commands that bindCommands sets up. The mouse button is
 * remembered from the events before the drop, so actionFor has to run before transferOf.
 */
#include "app/frame/archive_transfers.h"

#include <QClipboard>
#include <QCursor>
#include <QDropEvent>
#include <QGuiApplication>
#include <QMenu>
#include <algorithm>
#include <filesystem>

#include "app/document/work_archives.h"
#include "app/frame/lost_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/tab_bar.h"
#include "app/frame/tab_drags.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/drag_entries.h"
#include "app/operations/drop_files.h"
#include "app/operations/named_question.h"
#include "app/operations/take_transfer.h"
#include "app/operations/transfer_data.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/name_field.h"
#include "common/look/message_box.h"
#include "common/look/run_menu.h"
#include "common/look/text.h"
#include "common/look/wayland.h"
#include "common/text/path_words.h"

namespace {

// Entries do not move to where they are, nor into themselves; none of them means the whole archive.
bool mayArrive(const Transfer& transfer, const std::string& folder) {
    // One unfit entry refuses the whole drop. "docs" is refused at the top of the archive, because
    // it is there already, and in "docs" or "docs/old", because these lie within it.
    return !transfer.entries.empty() &&
           std::none_of(transfer.entries.begin(), transfer.entries.end(), [&](const ArcName& entry) {
               return FolderOf(entry.path) == folder || (entry.kind == ArcName::Tree && IsWithin(folder, entry.path));
           });
}

// Under Wayland an event of a drag has the keys of the last click or move of the mouse. Whoever leaves for the file
// manager with Alt+Tab lets go of Alt there, and the files of a plain drag would be deleted as if he had held it. Some
// desktops give the keyboard to the window under the drag; elsewhere nobody tells us what is held now.
Qt::KeyboardModifiers heldKeys(const QDropEvent& event) {
    // A window of ours with the keyboard can ask for the real state. Without one, a drag from
    // another program, which has no source(), counts as one without keys.
    if (IsWayland() && QGuiApplication::focusWindow()) return QGuiApplication::queryKeyboardModifiers();
    return IsWayland() && !event.source() ? Qt::NoModifier : event.modifiers();
}

}  // namespace

ArchiveTransfers::ArchiveTransfers(CMainFrame& window, const CMyTabCtrl& tabs)
    : DropSteps(&window), m_window(window), m_tabs(tabs) {
    bindCommands();
    window.setAcceptDrops(true);
    window.installEventFilter(this);
    window.list().takeDrops(*this);
    window.tree().takeDrops(*this);
    connect(&window.list(), &CKAVOROView::dragStarted, this, [this] {
        const std::vector<uint32_t> entries = m_window.list().selectedEntries();
        if (MayDrag(m_window, m_window.document().current(), entries))
            DragEntries(m_window.document(), &m_window.list(), entries);
    });
    connect(&window.tree(), &CKAVOROTree::dragStarted, this, [this](uint32_t folder) {
        // At the top of the tree the list stays empty, which stands for the whole archive.
        const std::vector<uint32_t> entries =
            folder == ArcEntryMap::None ? std::vector<uint32_t>() : std::vector{folder};
        if (MayDrag(m_window, m_window.document().current(), entries))
            DragEntries(m_window.document(), &m_window.tree(), entries);
        m_window.tree().showFolder(shownFolder());  // which has stayed in the list
    });
    connect(&window.tree(), &CKAVOROTree::archiveDragStarted, this, [this] {
        CKAVORODoc& document = m_window.document();
        if (!document.operation() && MayDrag(m_window, document.current()))
            DragArchiveFile(document, &m_window.tree(), document.current());
    });
    // The remembered formats have to go first: showCutEntries updates the commands, and these ask
    // for the formats again.
    connect(QGuiApplication::clipboard(), &QClipboard::dataChanged, this, [this] {
        m_clipboardFormats.reset();
        showCutEntries();
    });
}

void ArchiveTransfers::bindCommands() {
    CKAVORODoc& document = m_window.document();
    CommandTable& commands = m_window.commands();
    // The capture copies the value, since the command is called long after the list of this loop
    // has gone.
    for (const auto& [command, use] :
         {std::pair(Cmd::CutEntries, ClipboardUse::Cut), std::pair(Cmd::CopyEntries, ClipboardUse::Copy)}) {
        commands.bind(command, [this, &document, use = use] {
            // The selection is read again after PutBackBeforeTaking, so the clipboard gets what is
            // selected by then.
            if (PutBackBeforeTaking(m_window, selection())) EntriesToClipboard(document, selection(), use);
        });
    }
    commands.bind(Cmd::PasteFiles, [this, &document] { PasteFromClipboard(document, &m_window); });
    // Treats the contents of the clipboard like a plain drop on the shown folder. The files thus
    // pass through carryOut and use, where archives may be opened instead of stored.
    commands.bind(Cmd::PasteAsDrop, [this] {
        Transfer transfer = ReadTransfer(*QGuiApplication::clipboard()->mimeData());
        TellUnreached(&m_window, transfer);
        transfer.gesture = Transfer::Drag;
        transfer.target = targetIn(shownFolder());
        carryOut(transfer);
    });

    // The menu after a drop with the right mouse button.
    commands.bind(Cmd::CompressDropped, [this, &document] { TakeTransfer(document, &m_window, m_dropped); });
    commands.bind(Cmd::BrowseDropped, [this] { m_window.openArchives(m_droppedArchives); });
    commands.bind(Cmd::AddDroppedToTabs, [this] { m_window.openArchives(m_droppedArchives); });
    commands.bind(Cmd::CancelDrop, [] {});
}

// None is the top of the archive. A folder that the entries no longer hold gives None as well.
uint32_t ArchiveTransfers::shownFolder() const {
    const TabData& tab = m_window.document().current();
    return tab.currentFolder.empty() ? ArcEntryMap::None : tab.entries->find(tab.currentFolder);
}

std::vector<uint32_t> ArchiveTransfers::treeSelection() const {
    const uint32_t folder = shownFolder();
    return folder == ArcEntryMap::None ? std::vector<uint32_t>() : std::vector{folder};
}

std::vector<uint32_t> ArchiveTransfers::selection() const {
    return m_window.document().listFocus() ? m_window.list().selectedEntries() : treeSelection();
}

// The cast succeeds only for data that this process has put there itself, so what another program
// has cut stays. clear() sends dataChanged, by which the marks of the cut entries are renewed.
bool ArchiveTransfers::takeBackCut() {
    const auto* own = qobject_cast<const TransferData*>(QGuiApplication::clipboard()->mimeData());
    if (!own || !own->transfer().move) return false;
    QGuiApplication::clipboard()->clear();
    return true;
}

const QStringList& ArchiveTransfers::clipboardFormats() {
    if (!m_clipboardFormats) {
        const QMimeData* data = QGuiApplication::clipboard()->mimeData();
        // No data give an empty list rather than no value, so this answer too is remembered until
        // the next change.
        m_clipboardFormats = data ? data->formats() : QStringList();
    }
    return *m_clipboardFormats;
}

void ArchiveTransfers::showCutEntries() {
    MarkCutEntries(m_window.document());
    // Only the marks change, not the rows, so a repaint is enough. Where the list's current widget
    // is no item view, there is nothing to repaint.
    if (auto* view = qobject_cast<QAbstractItemView*>(m_window.list().currentWidget())) view->viewport()->update();
    m_window.tree().viewport()->update();
    m_window.commands().update();
}

// The target points to the tab without keeping it alive. Whoever holds it beyond the event has to
// ask again whether the tab is open, as afterDrop does.
Transfer::Target ArchiveTransfers::targetIn(uint32_t folder) const {
    TabData& tab = m_window.document().current();
    return {Transfer::Target::InArchive, &tab, folder == ArcEntryMap::None ? std::string() : tab.entries->path(folder)};
}

Qt::DropAction ArchiveTransfers::actionFor(const QDropEvent& event, uint32_t folder) {
    return actionFor(event, targetIn(folder));
}

Qt::DropAction ArchiveTransfers::actionFor(const QDropEvent& event, TabData& tab) {
    return actionFor(event, {Transfer::Target::InArchive, &tab, tab.currentFolder});
}

void ArchiveTransfers::take(QDropEvent& event, uint32_t folder) {
    const Transfer transfer = transferOf(event, targetIn(folder));
    afterDrop(transfer, [this](const Transfer& dropped) { carryOut(dropped); });
}

// What is dropped on a tab is meant for its archive: files are stored there without the choice
// that carryOut makes, even when they are archives. Only a transfer with a tabOwner goes through
// use. If the switch to the tab fails, nothing is stored.
void ArchiveTransfers::take(QDropEvent& event, TabData& tab) {
    const Transfer transfer = transferOf(event, {Transfer::Target::InArchive, &tab, tab.currentFolder});
    afterDrop(transfer, [this](const Transfer& dropped) {
        if (dropped.tabOwner) return use(dropped);
        if (SwitchToTab(m_window.document(), *dropped.target.tab))
            TakeTransfer(m_window.document(), &m_window, dropped);
    });
}

// The other program waits until the drop has returned. Nothing may come in between: the user saw where he dropped it.
void ArchiveTransfers::afterDrop(const Transfer& transfer, const std::function<void(const Transfer&)>& act) {
    // The queued call gets copies, as the event is gone by then, and only a weak pointer to the
    // tab, which may be closed meanwhile. The AtWork lasts until the call is over, so the user
    // counts as busy throughout. The lambda is mutable because finishTyping may change the target
    // folder.
    const auto next = [this, act, dropped = transfer, target = transfer.target.tab->weak_from_this(),
                       dropping = std::make_shared<const AtWork>(AtWork::User)]() mutable {
        // Comes before the check for contents, so a drop of which nothing can be reached is still
        // explained.
        TellUnreached(&m_window, dropped);
        const bool holdsSome = !dropped.files.empty() || !dropped.entries.empty();
        const auto isOpen = [&] { return m_window.document().findTab(target); };
        // The tab is looked up twice because it could be closed while the typed name is dealt
        // with; target.tab would then point to nothing.
        if (holdsSome && isOpen() && finishTyping(dropped.target) && isOpen()) act(dropped);
    };
    QMetaObject::invokeMethod(this, next, Qt::QueuedConnection);
}

// The name that is being typed would be lost with the next listing. It may be that of the folder under the mouse.
bool ArchiveTransfers::finishTyping(Transfer::Target& target) {
    const std::shared_ptr<TabData> shown = m_window.document().current().shared_from_this();
    // Entry numbers belong to the listing in which the name was typed. The old map is kept so that
    // follow can still find the old path after a new listing.
    const std::shared_ptr<ArcEntryMap> before = shown->entries;
    // Its end at the return cuts both connections, whose lambda refers to local variables of this
    // call.
    const QObject untilDone;
    const auto follow = [&](uint32_t entry, const QString& name) {
        if (target.tab != shown.get() || entry >= before->size()) return;
        const std::string old = before->path(entry);
        const std::string renamed = std::filesystem::path(old).replace_filename(FromQString(name.trimmed()));
        // A renaming that was refused leaves the old path in the listing, and the target then
        // stays as it is. Otherwise its beginning is replaced: with "docs" renamed to "letters",
        // the target "docs/old" becomes "letters/old".
        const bool isDone = shown->entries->find(old) == ArcEntryMap::None;
        if (isDone && IsWithin(target.folder, old)) target.folder.replace(0, old.size(), renamed);
    };
    connect(&m_window.list(), &CKAVOROView::nameEntered, &untilDone, follow);
    connect(&m_window.tree(), &CKAVOROTree::nameEntered, &untilDone, follow);
    return NameField::finishTyping();
}

bool ArchiveTransfers::eventFilter(QObject* watched, QEvent* event) {
    return takeDragEvent(*event) || QObject::eventFilter(watched, event);
}

void ArchiveTransfers::follow(QDropEvent& event) {
    const Qt::DropAction action = actionFor(event, shownFolder());
    event.setDropAction(action);
    event.setAccepted(action != Qt::IgnoreAction);
}

void ArchiveTransfers::drop(QDropEvent& event) {
    take(event, shownFolder());
}

// Within an archive entries are moved, elsewhere copied; Ctrl copies and Shift moves.
Qt::DropAction ArchiveTransfers::actionFor(const QDropEvent& event, const Transfer::Target& target) {
    if (event.type() != QEvent::Drop) m_isRightDrag = event.buttons() & Qt::RightButton;
    const QMimeData& data = *event.mimeData();
    // Nothing is taken while a handler is at work, nor from a drag that began on this window's own
    // tab bar.
    if (AtWork::isHandler() || event.source() == &m_tabs || !HoldsTransfer(&data)) return Qt::IgnoreAction;
    const auto* own = qobject_cast<const TransferData*>(&data);
    if (!own && event.source() == &m_window.tree()) return Qt::IgnoreAction;  // the archive file itself
    const bool isInside = own && own->transfer().archive == target.tab->path;
    if (isInside && !mayArrive(own->transfer(), target.folder)) return Qt::IgnoreAction;
    // Entries of ours can only be stored, so they need a free tab or a writable archive. Files
    // pass here, as they may still be opened instead.
    if (own && !target.tab->isFree() && !isWritable(*target.tab)) return Qt::IgnoreAction;
    const Qt::KeyboardModifiers keys = heldKeys(event);
    // Ctrl is asked first, so Ctrl+Shift copies. Alt moves like Shift. Without keys an entry moves
    // within its archive, while a file from elsewhere is copied.
    if (keys & Qt::ControlModifier) return Qt::CopyAction;
    return isInside || keys & (Qt::ShiftModifier | Qt::AltModifier) ? Qt::MoveAction : Qt::CopyAction;
}

Transfer ArchiveTransfers::transferOf(QDropEvent& event, const Transfer::Target& target) const {
    Transfer transfer = ReadTransfer(*event.mimeData());
    // Search hits, whole archives and what comes from a site are copies that were made for this drag.
    const bool areCopies = !transfer.files.empty() && HasNoOwnPlace(transfer.files.front());
    // Entries may bring the wish to move with them, because a drop can come after the keys have
    // been let go. For plain files only the action of the event counts.
    const bool isMove = event.dropAction() == Qt::MoveAction || (transfer.move && !transfer.entries.empty());
    transfer.move = isMove && !areCopies;
    transfer.gesture = m_isRightDrag ? Transfer::RightDrag : Transfer::Drag;
    transfer.target = target;
    const Qt::KeyboardModifiers keys = heldKeys(event);
    // Ctrl alone appends, Ctrl+Shift concatenates; otherwise join keeps its default.
    if (keys & Qt::ControlModifier) transfer.join = keys & Qt::ShiftModifier ? Transfer::Concatenate : Transfer::Append;
    // We remove moved files ourselves, once they are stored whole; the other program must not.
    if (transfer.entries.empty()) event.setDropAction(Qt::CopyAction);
    return transfer;
}

// Entries are stored without a menu, even after a drag with the right button. Files get the menu
// only where the target is no site.
void ArchiveTransfers::carryOut(const Transfer& transfer) {
    m_window.activateWindow();
    if (!transfer.entries.empty())
        TakeTransfer(m_window.document(), &m_window, transfer);
    else if (transfer.gesture == Transfer::RightDrag && !transfer.target.tab->isSite())
        showDropMenu(transfer);
    else
        use(transfer);
}

void ArchiveTransfers::use(const Transfer& transfer) {
    const DropUse use = UseOfDrop(transfer);
    const auto open = [&] {
        if (transfer.tabOwner)
            m_window.tabDrags().receive(transfer.files.front(), transfer.tabOwner);
        else
            m_window.openArchives(transfer.files);
    };
    // A transfer with a tabOwner is opened where plain files would be added; open() then hands it
    // to the tab drags together with its owner.
    switch (transfer.tabOwner && use == DropUse::Add ? DropUse::Open : use) {
        case DropUse::Add:
            TakeTransfer(m_window.document(), &m_window, transfer);
            break;
        case DropUse::Ask: {
            Transfer upload = transfer;
            upload.gesture = Transfer::AddCommand;  // which asks no more
            const QString question = NamedQuestion(Str::AddFilesQuestion, transfer.files, m_window.document(),
                                                   *transfer.target.tab, transfer.target.folder);
            // Yes stores the files, No opens them as archives, and Cancel leaves everything as it
            // is.
            const int answer = AppMessageBox(question, Box::YesNoCancel | Box::Question, &m_window);
            if (answer == Button::Yes) TakeTransfer(m_window.document(), &m_window, upload);
            if (answer == Button::No) open();
            break;
        }
        case DropUse::Open:
            open();
            break;
        case DropUse::Join:
            JoinArchives(m_window.document(), &m_window, transfer);
            break;
        case DropUse::Concatenate:
            // An empty path means that no joined file was made, so there is nothing to open.
            if (const std::string both = ConcatenateFiles(m_window.document(), &m_window, transfer); !both.empty())
                m_window.openArchives({both});
            break;
    }
}

void ArchiveTransfers::showDropMenu(const Transfer& transfer) {
    // Both members have to be filled before commands.update(), since the commands of the menu look
    // at them to decide whether they are enabled.
    m_dropped = transfer;
    m_droppedArchives.clear();
    std::copy_if(transfer.files.begin(), transfer.files.end(), std::back_inserter(m_droppedArchives), IsArchiveFile);
    CommandTable& commands = m_window.commands();
    commands.update();
    QMenu menu(&m_window);
    commands.fillMenu(menu, CommandMenu::Dropped);
    const bool isStored = commands.action(Cmd::CompressDropped)->isEnabled();
    menu.setDefaultAction(commands.action(isStored ? Cmd::CompressDropped : Cmd::AddDroppedToTabs));
    RunMenu(menu, QCursor::pos());
    // Emptied only after RunMenu, as the chosen command reads them. The update after it disables
    // the commands of the menu again.
    m_dropped = {};
    m_droppedArchives.clear();
    commands.update();
}
