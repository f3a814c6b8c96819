/*
 * Builds the main window around one document and keeps tree, list, bars and tabs in step with it.
 * The constructor creates the parts, binds the commands, connects the signals and ends with a
 * first showTab(). From then on currentChanged and listingChanged lead to showTab(), which hands
 * the current tab to the panes, and busyChanged leads to showBusy(). Opening runs the other way:
 * openArchives() waits for rest and asks hasRoomFor(), then openArchive() chooses the tab and has
 * the document load it. The status bar is shared by the selection and the outcome of the last
 * operation, which showOutcome() keeps apart.
 */
#include "app/frame/main_frame.h"

#include <malloc.h>

#include <QApplication>
#include <QLabel>
#include <QSplitter>
#include <QTimer>
#include <QToolButton>
#include <QVBoxLayout>
#include <filesystem>
#include <utility>

#include "app/archiver/site_commands.h"
#include "app/core/application.h"
#include "app/core/recent_documents.h"
#include "app/document/work_archives.h"
#include "app/frame/address_bar.h"
#include "app/frame/archive_transfers.h"
#include "app/frame/change_commands.h"
#include "app/frame/close_button.h"
#include "app/frame/conditions.h"
#include "app/frame/entry_commands.h"
#include "app/frame/extract_commands.h"
#include "app/frame/frame_commands.h"
#include "app/frame/frame_menus.h"
#include "app/frame/list_commands.h"
#include "app/frame/lost_archives.h"
#include "app/frame/notification_icon.h"
#include "app/frame/options_commands.h"
#include "app/frame/password_commands.h"
#include "app/frame/preset_commands.h"
#include "app/frame/program_menus.h"
#include "app/frame/search_command.h"
#include "app/frame/sfx_commands.h"
#include "app/frame/site_window.h"
#include "app/frame/status_bar.h"
#include "app/frame/tab_bar.h"
#include "app/frame/tab_commands.h"
#include "app/frame/tab_drags.h"
#include "app/frame/tool_bar.h"
#include "app/frame/tool_commands.h"
#include "app/frame/update_commands.h"
#include "app/frame/window_title.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/moved_copies.h"
#include "app/operations/release_tab.h"
#include "app/operations/save_as.h"
#include "app/operations/write_back.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/name_field.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

// Listings come and go all day. Left to itself, the allocator keeps much of what they held for the next time.
void giveMemoryBack(const CKAVORODoc& document, QObject* owner) {
    auto* soon = new QTimer(owner);  // when the views have let go, too
    // Each signal below starts the one second anew, so a burst of closed tabs ends in a single
    // trim.
    soon->setSingleShot(true);
    soon->setInterval(std::chrono::seconds(1));
    QObject::connect(soon, &QTimer::timeout, &document, [&document] {
        // Not in the middle of an operation, which still allocates; the signal at its end starts
        // the timer again.
        if (!document.operation()) malloc_trim(0);
    });
    QObject::connect(&document, &CKAVORODoc::busyChanged, soon, qOverload<>(&QTimer::start));
    QObject::connect(&document, &CKAVORODoc::tabsChanged, soon, qOverload<>(&QTimer::start));
}

// A copy is opened from where it came from: later it may be old, or take changes that go nowhere.
bool isKeptAsRecent(const std::string& archive) {
    return !IsWorkCopy(archive) && !IsFetchedCopy(archive);
}

// Called while the constructor still initializes its members, so it may use only what is declared
// before m_treePane, here the tree and the commands. The pane has no parent until arrange() puts
// it into the splitter.
QWidget* makeTreePane(CMainFrame& window) {
    CKAVOROTree& tree = window.tree();
    auto* pane = new QWidget;
    auto* caption = new QLabel(Tr(Str::FolderPaneCaption));
    caption->setBuddy(&tree);
    caption->setContextMenuPolicy(Qt::CustomContextMenu);
    QObject::connect(caption, &QWidget::customContextMenuRequested, &window, [&window, caption](const QPoint& place) {
        ShowArchiveFileMenu(window, caption->mapToGlobal(place));
    });
    QAction* hide = window.commands().action(Cmd::CloseFolderTree);
    auto* close = new CloseButton(hide->iconText());
    // Goes through the action, so that the button does the same as the menu command.
    QObject::connect(close, &QAbstractButton::clicked, hide, &QAction::trigger);
    auto* row = new QHBoxLayout;
    row->setContentsMargins(8, 4, 4, 4);
    row->addWidget(caption, 1);
    row->addWidget(close);
    auto* layout = new QVBoxLayout(pane);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addLayout(row);
    layout->addWidget(&tree, 1);
    tree.setAccessibleName(caption->text());
    return pane;
}

// The folder of that entry, with the entry selected.
void showInside(CMainFrame& window, const ArcName& inside) {
    const ArcEntryMap& entries = *window.document().current().entries;
    const uint32_t entry = entries.findNamed(inside);
    // A name that the listing does not hold leaves folder and selection as they are.
    if (entry == ArcEntryMap::None) return;
    // The folder comes first: the entry can be selected only in a list that shows it.
    window.openFolder(entries[entry].parent);
    window.list().selectEntry(entry);
}

// The cases are asked in order: first a listing that is still to come, then a tab without an
// archive, then an empty folder in an archive with entries, and last an archive without any. A
// site counts as having entries, since an empty folder says nothing about its other folders.
void showPlaceholder(const CKAVORODoc& document, CKAVOROView& list) {
    const TabData& tab = document.current();
    const ArcOperation* operation = document.operation();
    const bool isLoading = operation && operation->kind == OperationKind::List && operation->tab == &tab;
    const bool isKnown = !tab.isSite() || IsSiteFolderListed(tab.path, tab.currentFolder);  // else after the operation
    list.setPlaceholder(isLoading || !isKnown ? Tr(Str::TabOpening)
                        : tab.path.empty() ? "書庫ファイルをここへドロップするか、[開く] で選んでください。"
                        : tab.entries->size() > 0 || tab.isSite() ? "このフォルダには何も入っていません。"
                                                                  : "この書庫には何も入っていません。");
}

// What the status bar tells while there is nothing else: of the selection, and without one in which folder the user is.
QString textAtRest(const CKAVORODoc& document, const QString& selected) {
    // With nothing selected in the folder "docs/img" this gives "docs/img/"; at the top it gives
    // an empty text.
    const std::string& folder = document.current().currentFolder;
    return selected.isEmpty() && !folder.empty() ? ToQString(folder) + "/" : selected;
}

}  // namespace

// Members are initialized in the order of their declaration, and several need earlier ones: the
// bars take the commands, tab bar and list button take the row they stand in, and makeTreePane()
// takes tree and commands. Keep that order when adding a member.
CMainFrame::CMainFrame(CKAVOROApp& application)
    : m_application(application),
      m_document(AskBeforeRelease),
      m_commands(this),
      m_toolBar(new CMainToolBar(m_commands, this)),
      m_addressBar(new CMyDlgBar(m_commands, this)),
      m_tabRow(new QWidget(this)),
      m_tabs(new CMyTabCtrl(m_document, m_tabRow)),
      m_tabListButton(new QToolButton(m_tabRow)),
      m_panes(new QSplitter(this)),
      m_tree(new CKAVOROTree),
      m_treePane(makeTreePane(*this)),
      m_list(new CKAVOROView),
      m_status(new ArchiveStatusBar(this)),
      m_notification(new NotificationIcon(m_commands, this)),
      m_transfers(new ArchiveTransfers(*this, *m_tabs)),
      m_tabDrags(new TabDrags(*this, *m_tabs, *m_transfers)) {
    // Conditions and first step are set before the commands are bound, the menus made and the
    // first tab shown.
    m_commands.setConditions(ConditionsOf(*this));
    m_commands.setFirstStep([this] { return PutBackBeforeWork(*this); });
    arrange();
    bindBarCommands();
    BindFrameCommands(*this);
    BindTabCommands(*this);
    BindListCommands(*this);
    BindEntryCommands(*this);
    BindExtractCommands(*this);
    BindChangeCommands(*this);
    BindPasswordCommands(*this);
    BindPresetCommands(*this);
    BindToolCommands(*this);
    BindUpdateCommands(*this);
    BindSfxCommands(*this);
    BindOptionsCommands(*this, application);
    BindSiteCommands(*this);
    BindSearchCommand(*this);
    MakeMenus(*this);
    // Connected only when all parts and commands exist, because the handlers use them. The first
    // showTab() is called directly, as no signal announces the tab that is there from the start.
    connectDocument();
    restoreBars();
    showTab();
}

// The document and the commands are members and die before the child widgets, which the base class
// deletes. Widgets that hide, lose the focus or reset their rows on the way out would call
// handlers that use members already gone, so these connections are cut first.
CMainFrame::~CMainFrame() {
    EndSearch();
    m_document.disconnect(this);
    m_list->rows().disconnect(m_status);
    m_tree->disconnect(this);
    qApp->disconnect(this);
}

void CMainFrame::arrange() {
    setStatusBar(m_status);

    m_tabListButton->setDefaultAction(m_commands.action(Cmd::ShowTabList));
    m_tabListButton->setAutoRaise(true);
    // A click on it must not take the keyboard from list or tree.
    m_tabListButton->setFocusPolicy(Qt::NoFocus);
    auto* tabs = new QHBoxLayout(m_tabRow);
    tabs->setContentsMargins(0, 0, 2, 0);
    tabs->setSpacing(0);
    tabs->addWidget(m_tabs, 1);
    tabs->addWidget(m_tabListButton, 0, Qt::AlignTop);

    auto* middle = new QWidget(this);
    auto* layout = new QVBoxLayout(middle);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_tabRow);
    layout->addWidget(m_panes, 1);
    setCentralWidget(middle);
    m_panes->addWidget(m_treePane);
    m_panes->addWidget(m_list);
    m_panes->setHandleWidth(3);
    m_panes->setChildrenCollapsible(false);
    // The list, at index 1, takes the additional width when the window grows; the tree pane keeps
    // its own.
    m_panes->setStretchFactor(1, 1);
    m_list->setAccessibleName("書庫の内容");
    setTabOrder(m_tree, m_list);
    setTabOrder(m_list, m_addressBar);
}

void CMainFrame::connectDocument() {
    connect(&m_document, &CKAVORODoc::tabsChanged, m_tabs, &CMyTabCtrl::refill);
    connect(&m_document, &CKAVORODoc::currentChanged, this, &CMainFrame::showTab);
    // Queued, so that the switch is complete before the file is looked at. The check then takes
    // whichever tab is current at that moment.
    connect(
        &m_document, &CKAVORODoc::currentChanged, this, [this] { CheckShownArchive(*this); }, Qt::QueuedConnection);
    // A listing may also arrive for a tab in the background. That one changes only the tab bar,
    // while the panes go on showing the current tab.
    connect(&m_document, &CKAVORODoc::listingChanged, this, [this](TabData* tab) {
        if (!tab->path.empty() && isKeptAsRecent(tab->path)) m_application.recentFiles().add(tab->path);
        if (tab == &m_document.current())
            showTab();
        else
            m_tabs->refill();
    });
    connect(&m_document, &CKAVORODoc::archiveRenamed, this,
            [](const std::string& before, const std::string& now) { FollowEntriesOnClipboard(before, now, false); });
    connect(&m_document, &CKAVORODoc::busyChanged, this, &CMainFrame::showBusy);
    giveMemoryBack(m_document, this);
    connect(&m_document, &CKAVORODoc::operationChanged, this,
            [this] { m_status->showProgress(m_document.operation()); });
    connect(&m_document, &CKAVORODoc::openWanted, this,
            [this](const std::string& archive, const std::string& inside) { openArchive(archive, {inside}); });
    connect(m_tree, &CKAVOROTree::folderOpened, this, &CMainFrame::openFolder);
    connect(&m_list->rows(), &QAbstractItemModel::modelReset, m_status,
            [this] { m_status->showCounts(m_document.current(), m_list->rows()); });
    connect(m_list, &CKAVOROView::entryOpened, this, [this](uint32_t entry) { OpenEntry(*this, entry); });
    connect(m_tree, &CKAVOROTree::statusTextWanted, m_status, &ArchiveStatusBar::showText);
    connect(m_tree, &CKAVOROTree::hidden, this, [this] {
        m_document.setListFocus(true);  // nobody sees the folder any more that commands would mean
        m_commands.update();
    });
    // The text is remembered even during an operation, when the status bar does not show it, so
    // that textAtRest() has it afterwards.
    connect(m_list, &CKAVOROView::selectionTextChanged, this, [this](const QString& text) {
        m_selected = text;
        if (!isIdle()) m_list->storeSelection();  // the listing that the operation ends with takes it over
        if (isIdle()) showOutcome({});
        m_commands.update();
    });
    connect(&m_application, &CKAVOROApp::settingsApplied, this, &CMainFrame::readSettings);
    // Commands mean the pane that was used last.
    connect(qApp, &QApplication::focusChanged, this, [this](const QWidget*, const QWidget* now) {
        // The new widget is null when the focus leaves the program. Then, as with a click into a
        // bar, the pane used last stays the one that commands mean.
        const auto isIn = [now](const QWidget* pane) { return now && (now == pane || pane->isAncestorOf(now)); };
        if (!isIn(m_list) && !isIn(m_tree)) return;
        m_document.setListFocus(isIn(m_list));
        m_commands.update();
    });
}

// After a change in the options.
void CMainFrame::readSettings() {
    m_toolBar->takePictures();
    m_tabs->takeSettings();
    m_commands.takeSettings();
    m_list->readSettings();
    // Runs the command only if the option differs from the present mode, since toggling without a
    // difference would switch it the wrong way.
    if (wantsTabs() != m_tabMode) m_commands.action(Cmd::ToggleTabWindow)->trigger();
    showTab();
    m_commands.update();
}

// Without tabs the archive replaces the shown one, and one that is open or already on its way
// needs no further tab. A free current tab serves a single newcomer, so it counts only while
// nothing is arriving. In the other cases the document decides, from the number that came before
// and the number still arriving.
bool CMainFrame::hasRoomFor(const std::string& given, size_t cameBefore) const {
    const std::string archive = archiveOfPart(given);
    if (!m_tabMode || m_document.findTab(archive) || m_arriving.contains(archive)) return true;
    const bool takesFreeTab = m_document.current().isFree() && m_arriving.empty();
    return takesFreeTab || m_document.mayAddTab(cameBefore, m_arriving.size());
}

void CMainFrame::openArchives(const std::vector<std::string>& archives, const ArcName& inside) {
    m_document.whenIdle([this, archives, inside] {
        size_t opened = 0, refused = 0;
        bool isStopped = false;
        // Lives as long as this call and takes the connection with it, so that a later stop cannot
        // write to the local isStopped.
        const QObject watch;
        connect(&m_document, &CKAVORODoc::stopWanted, &watch, [&] { isStopped = true; });
        for (const std::string& archive : archives) {
            // Asked before each archive, because opening one can let the user stop or close the
            // window. Those already opened stay.
            if (isStopped || m_document.isClosing()) return;
            if (!hasRoomFor(archive, opened)) {
                ++refused;
                // Goes on instead of ending, since a later archive may already have a tab and need
                // no room. The refused ones are told of together: three refusals give one message
                // with the number 3.
                continue;
            }
            // Compares addresses, not names: only the first element gets the entry to select.
            openArchive(archive, &archive == &archives.front() ? inside : ArcName());
            ++opened;
        }
        const QString count = "\n\n開かなかった書庫の数: " + QString::number(refused);
        if (refused > 0) AppMessageBox(TabLimitText(m_document) + count, Box::Warning, this);
    });
}

// Looks first for a tab that has the archive, also under a former name, and only then loads it.
// Every return before the load leaves the shown tab's archive in place, as when the user does not
// finish typing a name or refuses to switch.
void CMainFrame::openArchive(const std::string& given, const ArcName& inside, OpenPlace place) {
    const std::string archive = archiveOfPart(given);
    if (place != OpenPlace::Behind && !NameField::finishTyping()) return;
    if (m_document.findTab(archive)) m_document.followExchanged();
    // The tab takes over the new name here, so that the search below can find it and the archive
    // does not get a second tab.
    if (TabData* const renamed = m_document.findTab(archive) ? nullptr : m_document.findRenamed(archive)) {
        GoOnWith(m_document, *renamed, archive);
        OfferAfterAbsence(m_document, *renamed);
        QMetaObject::invokeMethod(
            this, [this] { CheckShownArchive(*this); }, Qt::QueuedConnection);
    }
    if (TabData* open = m_document.findTab(archive)) {
        if (place != OpenPlace::Behind && !SwitchToTab(m_document, *open)) return;
        m_document.refreshIfChanged(*open, m_document.lookAtFile(*open));
        if (!inside.path.empty() && place != OpenPlace::Behind) showInside(*this, inside);
        return;
    }
    // Another window may have switched them on, and an archive from inside this one must not take its place.
    if (!m_tabMode && wantsTabs()) setTabMode(true);
    TabData* tab = &m_document.current();
    // Kept because tab may point to a new one below, while closeSurplusTab() must know which one
    // the user came from.
    const TabData* const left = tab;
    // A free tab is used up first, even for Behind. If the current tab holds an archive, OwnTab
    // and Behind add a tab, and Here loads into the current one.
    const bool ownTab = m_tabMode && !tab->isFree() && place != OpenPlace::Here;
    if (ownTab && place != OpenPlace::Behind && !WriteBackOpenedItems(m_document, *tab)) {
        if (m_document.isClosing()) return;
        place = OpenPlace::Behind;  // Cancel keeps the tab, but the user still wants to see the archive
    }
    if (ownTab) tab = &m_document.addTab();
    // Set before loading, since showTab() takes it over as soon as the listing has entries.
    tab->selectAfterLoad = inside;
    if (place != OpenPlace::Behind) m_document.selectTab(*tab);
    if (m_document.openArchive(archive, *tab)) {
        if (isKeptAsRecent(archive) && !tab->isSite()) NoteRecentDocument(archive);
        if (ownTab) m_document.closeSurplusTab(left);
        // An editor may have saved an entry since the archive was closed.
        QMetaObject::invokeMethod(
            this, [this] { CheckShownArchive(*this); }, Qt::QueuedConnection);
        FetchClosedCopies(m_document, archive, [this] { CheckShownArchive(*this); });
        return;
    }
    // The failed load is undone: the entry to select is forgotten, and a tab added for it goes
    // again. The recent list loses the archive only if the file is missing, not if it merely could
    // not be opened. An FTP address is no local file, so its absence on disk proves nothing.
    tab->selectAfterLoad = {};
    if (!IsThere(archive) && !IsFtpUrl(archive)) m_application.recentFiles().remove(archive);
    if (ownTab) m_document.closeTab(*tab);
}

// The path is stored before the other calls, because the placeholder and the site's listing depend
// on the current folder.
void CMainFrame::openFolder(uint32_t folder) {
    TabData& tab = m_document.current();
    tab.currentFolder = folder == ArcEntryMap::None ? std::string() : tab.entries->path(folder);
    m_list->showFolder(tab.entries, folder);
    m_tree->showFolder(folder);
    FollowSiteFolder(*this);
    showPlaceholder(m_document, *m_list);
    m_commands.update();
}

// Everything that depends on the shown archive. Commands see the list of one tab and the entries of another only if
// they are asked in between: a hidden pane or an ended name field moves the keyboard.
void CMainFrame::showTab() {
    const CommandTable::Pause together(m_commands);
    TabData& tab = m_document.current();
    const QString name = tab.path.empty() ? QString() : ToQString(tab.title);
    m_tree->showArchive(tab.entries, name, tab, ShownPath(m_document, tab));
    // With this option an archive without folders hides the tree pane, and one with folders brings
    // it back.
    if (GetProfileInt({"Settings", "AutoShowView"})) m_treePane->setVisible(tab.totals.folders > 0);
    m_list->setArchive(tab);
    openFolder(tab.shownFolder());
    // While the listing is still empty the wish stays in the tab, and a later call, when entries
    // have come, fulfils it. The exchange then clears it, so that further refreshes do not pull
    // the user back to that entry.
    const bool isInside = !tab.selectAfterLoad.path.empty() && tab.entries->size() > 0;
    if (isInside) showInside(*this, std::exchange(tab.selectAfterLoad, {}));
    // Taken out in any case, so that it cannot apply to a later selection.
    const bool haveArrived = std::exchange(tab.keysMeanNext, false);
    const bool isNext = !tab.selectNext.empty() && m_list->selectPaths(std::exchange(tab.selectNext, {}));
    const bool isForList = isInside || (isNext && haveArrived);
    m_addressBar->showDefault(tab);
    m_status->showCounts(tab, m_list->rows());
    m_tabs->refill();
    ShowTitle(m_document, *this);
    // Whoever is typing a folder or walking through the tree goes on. But after files have arrived or an edited one is
    // back, F2 and Delete mean them, because they look selected, and not the folder that the tree marks with all that
    // it held before.
    if (isForList) m_document.setListFocus(true);
    const QWidget* focused = focusWidget();
    // An address bar in use keeps the keyboard even when files have arrived; the tree keeps it
    // only if nothing was selected for the list. Without a focused widget the list gets it.
    if ((focused != m_tree || isForList) && !m_addressBar->isAncestorOf(focused)) m_list->setFocus();
}

// Runs at the start and at the end of an operation; isIdle() tells which. At the start the old
// outcome is dropped, so that the end cannot show it again.
void CMainFrame::showBusy() {
    if (!isIdle()) {
        m_outcome.clear();
        m_list->storeSelection();                                // a new listing takes it over
        m_status->showText(textAtRest(m_document, m_selected));  // the last operation's text is none of this one's
    }
    m_status->showProgress(m_document.operation());
    m_tabs->refill();
    showPlaceholder(m_document, *m_list);
    if (isIdle()) {
        m_status->showCounts(m_document.current(), m_list->rows());
        // The handler has its outcome only after the operation ended.
        QMetaObject::invokeMethod(
            this, [this] { showOutcome(std::exchange(m_outcome, {})); }, Qt::QueuedConnection);
    }
    m_commands.update();
}

// Called during an operation, it only stores the text, which showBusy() passes in again at the
// end. An empty text at rest, as after a change of the selection, shows the selection or folder
// but leaves m_outcome alone: a new listing may change the selection just before the outcome is
// told.
void CMainFrame::showOutcome(const QString& text) {
    if (!isIdle() || !text.isEmpty())
        m_outcome = text;  // the end of the operation, which is still to be told, keeps it
    if (!isIdle()) return;
    m_status->showText(text.isEmpty() ? textAtRest(m_document, m_selected) : text);
}
