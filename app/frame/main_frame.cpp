#include "app/frame/main_frame.h"

#include <QApplication>
#include <QCborArray>
#include <QCloseEvent>
#include <QMenuBar>
#include <QMimeData>
#include <QScreen>
#include <QSplitter>
#include <QToolBar>
#include <QVBoxLayout>
#include <filesystem>
#include <utility>

#include "app/core/application.h"
#include "app/frame/status_bar.h"
#include "app/frame/tab_bar.h"
#include "app/frame/window_title.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

// The path's own bytes, which a QString may not be able to hold.
std::string localPath(const QUrl& url) {
    if (!url.isLocalFile()) return {};
    return QByteArray::fromPercentEncoding(url.path(QUrl::FullyEncoded).toLatin1()).toStdString();
}

}  // namespace

CMainFrame::CMainFrame(CKAVOROApp& application)
    : m_application(application),
      m_commands(this),
      m_toolBar(new QToolBar(this)),
      m_tabs(new CMyTabCtrl(m_document, this)),
      m_panes(new QSplitter(this)),
      m_tree(new CKAVOROTree(m_panes)),
      m_list(new CKAVOROView(m_panes)),
      m_status(new ArchiveStatusBar(this)) {
    arrange();
    bindFileCommands();
    bindEditCommands();
    bindViewCommands();
    bindListCommands();

    connect(&m_document, &CKAVORODoc::tabsChanged, m_tabs, &CMyTabCtrl::refill);
    connect(&m_document, &CKAVORODoc::currentChanged, this, &CMainFrame::showTab);
    connect(&m_document, &CKAVORODoc::listingChanged, this, [this](TabData* tab) {
        if (!tab->isNew && tab->parentArchive.empty()) m_application.recentFiles().add(tab->path);
        fillRecentMenu();
        if (tab == &m_document.current()) showTab();
        else m_tabs->refill();
    });
    connect(&m_document, &CKAVORODoc::busyChanged, this, &CMainFrame::showBusy);
    connect(&m_document, &CKAVORODoc::operationChanged, this, [this] { m_status->showProgress(m_document.operation()); });
    connect(&m_document, &CKAVORODoc::closeWanted, this, &QWidget::close);
    connect(m_tree, &CKAVOROTree::folderOpened, this, &CMainFrame::openFolder);
    connect(m_list, &CKAVOROView::entryOpened, this, &CMainFrame::openEntry);
    connect(m_list, &CKAVOROView::selectionTextChanged, this, [this](const QString& text) {
        if (isIdle()) m_status->showText(text);
        m_commands.update();
    });
    // The right button stops a running operation, as the status bar says.
    for (QWidget* pane : {static_cast<QWidget*>(m_list), static_cast<QWidget*>(m_tree)}) {
        connect(pane, &QWidget::customContextMenuRequested, this, [this] { m_document.cancelOperation(); });
    }
    showTab();
}

CMainFrame::~CMainFrame() { m_document.disconnect(this); }

void CMainFrame::arrange() {
    setAcceptDrops(true);
    m_toolBar->setMovable(false);
    m_toolBar->setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    m_toolBar->setContextMenuPolicy(Qt::PreventContextMenu);
    m_commands.fillMenuBar(menuBar());
    m_commands.fillToolBar(m_toolBar);
    addToolBar(m_toolBar);

    auto* middle = new QWidget(this);
    auto* layout = new QVBoxLayout(middle);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(0);
    layout->addWidget(m_tabs);
    layout->addWidget(m_panes, 1);
    setCentralWidget(middle);
    m_panes->setHandleWidth(1);
    m_panes->setChildrenCollapsible(false);
    m_panes->setStretchFactor(1, 1);
    const int stored = static_cast<int>(GetProfileInt("WindowSize", "SplitterX"));
    const int treeWidth = HasProfileValue("WindowSize", "SplitterX") ? stored : fontMetrics().averageCharWidth() * 34;
    m_panes->setSizes({treeWidth, 10 * treeWidth});
    setStatusBar(m_status);

    m_toolBar->setVisible(GetProfileInt("Settings", "ToolBar") != 0);
    m_tree->setVisible(GetProfileInt("Settings", "ShowLeftView") != 0);
}

void CMainFrame::place(const std::optional<QRect>& wish) {
    const QRect screen = QApplication::primaryScreen()->availableGeometry();
    const auto value = [](const char* name) { return static_cast<int>(GetProfileInt("WindowSize", name)); };
    QRect wanted(QPoint(value("Left"), value("Top")), QPoint(value("Right"), value("Bottom")));
    if (wish) wanted = *wish;
    else if (!HasProfileValue("WindowSize", "Right")) {
        const QSize usual(fontMetrics().averageCharWidth() * 222, fontMetrics().height() * 42);
        wanted = QRect(QPoint(), usual.boundedTo(screen.size() * 0.9));
        wanted.moveCenter(screen.center());
    }
    if (!screen.intersects(wanted) || wanted.width() < 200) wanted = screen.adjusted(40, 40, -40, -40);
    setGeometry(wanted);
    if (!wish && value("Show") == 3) setWindowState(Qt::WindowMaximized);
}

void CMainFrame::openArchives(const std::vector<std::string>& archives, const std::string& inside) {
    for (const std::string& archive : archives) {
        if (!isIdle()) {
            m_document.openWhenIdle(archive);
            continue;
        }
        TabData& shown = m_document.current();
        const bool isFree = shown.path.empty();
        TabData& tab = isFree ? shown : m_document.addTab();
        if (&archive == &archives.front()) tab.selectAfterLoad = inside;
        m_document.selectTab(tab);
        if (m_document.openArchive(archive, tab)) continue;
        m_application.recentFiles().remove(archive);
        fillRecentMenu();
        if (!isFree) m_document.closeTab(tab);
    }
}

uint32_t CMainFrame::currentFolder() {
    const TabData& tab = m_document.current();
    return tab.currentFolder.empty() ? ArcEntryMap::None : tab.entries->find(tab.currentFolder);
}

void CMainFrame::openFolder(uint32_t folder) {
    TabData& tab = m_document.current();
    tab.currentFolder = folder == ArcEntryMap::None ? std::string() : tab.entries->path(folder);
    m_list->showFolder(tab.entries, folder);
    m_tree->showFolder(folder);
    m_commands.update();
}

void CMainFrame::openEntry(uint32_t entry) {
    if ((*m_document.current().entries)[entry].kind & EntryFolder) openFolder(entry);
    else m_status->showText("ファイルを開く機能はまだありません。先に書庫を解凍してください。");
}

// Everything that depends on the shown archive.
void CMainFrame::showTab() {
    TabData& tab = m_document.current();
    m_tree->showArchive(tab.entries, ToQString(std::filesystem::path(tab.path).filename()), tab);
    uint32_t select = ArcEntryMap::None;
    if (!tab.selectAfterLoad.empty()) {
        select = tab.entries->find(tab.selectAfterLoad);
        if (select != ArcEntryMap::None) {
            const uint32_t above = (*tab.entries)[select].parent;
            tab.currentFolder = above == ArcEntryMap::None ? std::string() : tab.entries->path(above);
        }
        tab.selectAfterLoad.clear();
    }
    m_list->setArchive(tab);
    openFolder(currentFolder());
    if (select != ArcEntryMap::None) m_list->selectEntry(select);
    m_list->setPlaceholder(tab.path.empty() ? "書庫ファイルをここへドロップするか、[開く] で選んでください。"
                                            : "この書庫には何も入っていません。");
    m_status->showCounts(tab);
    m_status->showText({});
    m_tabs->refill();
    updateTitle();
    m_list->setFocus();
}

void CMainFrame::showBusy() {
    if (!isIdle()) m_list->storeSelection();  // a new listing takes it over
    m_status->showProgress(m_document.operation());
    if (isIdle()) {
        m_status->showCounts(m_document.current());
        // The handler has its outcome only after the operation ended.
        QMetaObject::invokeMethod(this, [this] { m_status->showText(std::exchange(m_outcome, {})); }, Qt::QueuedConnection);
    }
    m_commands.update();
}

void CMainFrame::updateTitle() {
    const TabData& tab = m_document.current();
    setWindowTitle(tab.path.empty() ? CKAVOROApp::title() : ArchiveTitle(tab, *this));
}

void CMainFrame::resizeEvent(QResizeEvent* event) {
    QMainWindow::resizeEvent(event);
    updateTitle();
}

void CMainFrame::closeEvent(QCloseEvent* event) {
    if (!m_document.mayClose()) {
        event->ignore();
        return;
    }
    ProfileTransaction all;
    m_list->saveSettings();
    if (!isMaximized() && !isFullScreen()) {
        WriteProfileInt("WindowSize", "Left", geometry().left());
        WriteProfileInt("WindowSize", "Top", geometry().top());
        WriteProfileInt("WindowSize", "Right", geometry().right());
        WriteProfileInt("WindowSize", "Bottom", geometry().bottom());
    }
    WriteProfileInt("WindowSize", "Show", isMaximized() ? 3 : 9);
    if (m_tree->isVisible()) WriteProfileInt("WindowSize", "SplitterX", m_panes->sizes().front());
    all.commit();
    event->accept();
}

void CMainFrame::dragEnterEvent(QDragEnterEvent* event) {
    for (const QUrl& url : event->mimeData()->urls()) {
        if (url.isLocalFile()) return event->acceptProposedAction();
    }
}

void CMainFrame::dropEvent(QDropEvent* event) {
    std::vector<std::string> archives;
    for (const QUrl& url : event->mimeData()->urls()) {
        if (std::string path = localPath(url); !path.empty()) archives.push_back(std::move(path));
    }
    event->acceptProposedAction();
    // The other program waits until the drop has returned.
    QMetaObject::invokeMethod(this, [this, archives] { openArchives(archives); }, Qt::QueuedConnection);
}

// Requests of other running programs. An archive is opened after the answer, because the other side waits for it.
QCborMap CMainFrame::answerInstance(const QCborMap& request) {
    const QString wanted = request[QLatin1String("request")].toString();
    const auto bytes = [&](const char* name) { return request[QLatin1String(name)].toByteArray().toStdString(); };
    if (wanted == "state") {
        QCborArray archives;
        for (const auto& tab : m_document.tabs()) archives.append(QByteArray::fromStdString(tab->path));
        return {{"state", isIdle() ? "idle" : "busy"}, {"archives", archives}};
    }
    if (wanted == "close") {
        QMetaObject::invokeMethod(this, &QWidget::close, Qt::QueuedConnection);
        return {{"answer", isIdle() ? "done" : "refused"}};
    }
    if (wanted != "open" && wanted != "front") return {{"answer", "failed"}, {"reason", "unknown request"}};

    const std::string archive = bytes("archive");
    if (wanted == "open" && !std::filesystem::path(archive).is_absolute()) {
        return {{"answer", "failed"}, {"reason", "no full path"}};
    }
    setWindowState(windowState() & ~Qt::WindowMinimized);
    raise();
    activateWindow();
    if (wanted == "front") return {{"answer", "done"}};
    QMetaObject::invokeMethod(this, [this, archive, inside = bytes("inside")] { openArchives({archive}, inside); },
                              Qt::QueuedConnection);
    return {{"answer", isIdle() ? "opened" : "waiting"}};
}
