// Menus that are made for the moment: histories, panes, tabs and bars.

#include <QAbstractItemView>
#include <QActionGroup>
#include <QMenuBar>
#include <QRegularExpression>
#include <QShortcut>
#include <QToolButton>
#include <algorithm>
#include <filesystem>

#include "app/core/application.h"
#include "app/core/confirm_dialog.h"
#include "app/document/work_archives.h"
#include "app/frame/address_bar.h"
#include "app/frame/main_frame.h"
#include "app/frame/program_menus.h"
#include "app/frame/site_window.h"
#include "app/frame/tab_bar.h"
#include "app/frame/tool_bar.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/widgets/file_types.h"
#include "common/files/disk_names.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"

namespace {

constexpr size_t mostDestinations = 20;
constexpr auto viewModes = {Cmd::ViewLargeIcons, Cmd::ViewSmallIcons,     Cmd::ViewList,
                            Cmd::ViewDetails,    Cmd::ViewDetailsFullRow, Cmd::ViewTiles};

QString menuText(std::string_view name) {
    return WithoutTurns(ToQString(name)).replace("&", "&&");
}

std::string withSlash(std::string folder) {
    return folder.ends_with('/') ? folder : folder + "/";
}

// Texts of the string table carry their key behind a tab.
QString textOf(Str text) {
    return Tr(text).section('\t', 0, 0).section('\n', 0, 0);
}

// For a menu in which the command's own letter is taken: a letter that two items share runs neither.
QString withLetter(const QAction& command, char letter) {
    static const QRegularExpression mark("\\(&.\\)");
    const QString text = command.text().replace(mark, QString("(&%1)").arg(QLatin1Char(letter)));
    return command.shortcut().isEmpty() ? text : text + '\t' + command.shortcut().toString(QKeySequence::NativeText);
}

}  // namespace

void CMainFrame::makeMenus() {
    m_commands.fillMenuBar(menuBar());
    bindPasswordArchives();
    const auto oneOf = [this](std::initializer_list<Cmd> commands) {
        auto* group = new QActionGroup(this);
        for (Cmd command : commands) group->addAction(m_commands.action(command));
    };
    oneOf(viewModes);
    oneOf({Cmd::SortAscending, Cmd::SortDescending});
    oneOf({Cmd::SortByName, Cmd::SortBySize, Cmd::SortByType, Cmd::SortByModified, Cmd::SortByPackedSize,
           Cmd::SortByRatio, Cmd::SortByMethod, Cmd::SortByAttributes, Cmd::SortByCrc, Cmd::SortByCreated,
           Cmd::SortNone});
    oneOf({Cmd::Thumbnails32, Cmd::Thumbnails48, Cmd::Thumbnails64, Cmd::Thumbnails96, Cmd::Thumbnails128,
           Cmd::Thumbnails192, Cmd::Thumbnails256});
    QAction* placeholder = m_commands.action(Cmd::OpenRecentArchive);
    for (QAction* top : menuBar()->actions()) {
        connect(top->menu(), &QMenu::aboutToShow, &m_commands, &CommandTable::update);
        if (!top->menu()->actions().contains(placeholder)) continue;
        connect(top->menu(), &QMenu::aboutToShow, this, [this, menu = top->menu(), placeholder] {
            qDeleteAll(std::exchange(m_recentItems, {}));
            fillRecentItems(*menu, placeholder);
            placeholder->setVisible(m_recentItems.isEmpty() && m_application.recentFiles().most() > 0);
        });
    }

    if (GetProfileInt({"Settings", "RemoveDownloadMenu"})) m_commands.action(Cmd::OpenHomePage)->setVisible(false);

    m_recentMenu = new QMenu(this);
    connect(m_recentMenu, &QMenu::aboutToShow, this, [this] {
        m_recentMenu->clear();
        QAction* line = m_recentMenu->addSeparator();
        m_recentMenu->addAction(m_commands.action(Cmd::ClearRecentArchives));
        fillRecentItems(*m_recentMenu, line);
        m_commands.update();
    });
    m_commands.bind(Cmd::ClearRecentArchives, [this] {
        const int answer = AppMessageBox(Str::ClearFileMenuHistoryQuestion, Box::OkCancel | Box::Question, this);
        if (answer == Button::Ok) m_application.recentFiles().clear();
    });

    m_destinationMenu = new QMenu(this);
    connect(m_destinationMenu, &QMenu::aboutToShow, this, &CMainFrame::fillDestinations);
    m_commands.bind(Cmd::ClearRecentDestinations, [this] {
        if (!GetProfileInt({"Option", "HistDelMsg"}) && ConfirmDlgProc(this) != Button::Ok) return;
        WriteHistory({"DirHistory", "File%d"}, {});
    });
    const auto toggle = [this](Cmd command, SettingName setting) {
        m_commands.bindChecked(
            command,
            [setting] {
                WriteProfileInt({"Option", setting}, !GetProfileInt({"Option", setting}));
            },
            [setting] {
                return GetProfileInt({"Option", setting}) != 0;
            });
    };
    toggle(Cmd::ToggleMakeFolder, "MKFolder");
    toggle(Cmd::ToggleOpenAfterExtract, "Exploler");

    m_viewMenu = new QMenu(this);
    connect(m_viewMenu, &QMenu::aboutToShow, &m_commands, &CommandTable::update);
    for (Cmd command : viewModes) m_viewMenu->addAction(m_commands.action(command));
    m_viewMenu->addSeparator();
    m_viewMenu->addMenu(m_commands.menuOf(Cmd::ToggleThumbnails));

    if (m_application.recentFiles().most() > 0) m_toolBar->setDropDown(Cmd::OpenArchive, m_recentMenu);
    m_toolBar->setDropDown(Cmd::Extract, m_destinationMenu);
    m_toolBar->setDropDown(Cmd::NextViewMode, m_viewMenu);
    for (QWidget* pane : {static_cast<QWidget*>(m_list), static_cast<QWidget*>(m_tree)}) {
        pane->setContextMenuPolicy(Qt::CustomContextMenu);
        connect(pane, &QWidget::customContextMenuRequested, this,
                [this, pane](const QPoint& place) { showPaneMenu(pane, place); });
        const auto byKey = [this, pane] {
            if (!isIdle()) return;
            m_tree->scrollTo(m_tree->currentIndex());
            showPaneMenu(pane, pane == m_list ? m_list->placeForMenu()
                                              : m_tree->visualRect(m_tree->currentIndex()).bottomLeft());
        };
        new QShortcut(QKeySequence("Shift+F10"), pane, this, byKey, Qt::WidgetWithChildrenShortcut);
    }
}

void CMainFrame::fillRecentItems(QMenu& menu, QAction* before) {
    m_application.recentFiles().removeMissing();
    int number = 0;
    for (const std::string& archive : m_application.recentFiles().archives()) {
        auto* item =
            new QAction(QString("&%1 %2").arg(++number % 10).arg(menuText(CMyRecent::shortPath(archive))), &menu);
        item->setToolTip(ToQString(archive));
        item->setIcon(ArchiveIcon(std::filesystem::path(archive).filename().native()));
        // Opening changes the list that this menu shows, so it waits until the menu has done with its item.
        connect(
            item, &QAction::triggered, this, [this, archive] { openArchives({archive}); }, Qt::QueuedConnection);
        menu.insertAction(before, item);
        if (&menu != m_recentMenu) m_recentItems << item;
    }
}

// Folders used before, the default one last; each with the archive's own folder when one is wanted.
void CMainFrame::fillDestinations() {
    m_destinationMenu->clear();
    const std::string archive = m_document.current().path;
    const std::string usual = withSlash(DefaultExtractFolder(m_document.current()));
    std::vector<std::string> folders;
    for (const std::string& folder : ReadHistory({"DirHistory", "File%d"})) {
        if (folders.size() + 1 < mostDestinations && withSlash(folder) != usual) folders.push_back(withSlash(folder));
    }
    const bool hasHistory = !folders.empty();
    folders.push_back(usual);
    const bool ownFolder = GetProfileInt({"Option", "MKFolder"}) && !archive.empty();
    for (const std::string& folder : folders) {
        const std::string shown = ownFolder ? MakeArchiveFolderPath(archive, folder) : folder;
        QAction* item = m_destinationMenu->addAction(menuText(shown));
        item->setEnabled(m_commands.action(Cmd::Extract)->isEnabled());
        connect(
            item, &QAction::triggered, this, [this, folder] { ExtractToHistoryDir(folder); }, Qt::QueuedConnection);
    }
    m_destinationMenu->addSeparator();
    if (hasHistory) {
        m_destinationMenu->addAction(m_commands.action(Cmd::ClearRecentDestinations));
        m_destinationMenu->addSeparator();
    }
    m_destinationMenu->addAction(m_commands.action(Cmd::ToggleMakeFolder));
    m_destinationMenu->addAction(m_commands.action(Cmd::ToggleOpenAfterExtract));
    m_commands.update();
}

// The command under another text, for this menu alone.
QAction* CMainFrame::addRenamed(QMenu& menu, Cmd command, const QString& text) {
    QAction* original = m_commands.action(command);
    QAction* item = menu.addAction(original->icon(), text, original, &QAction::trigger);
    item->setEnabled(original->isEnabled());
    item->setIconVisibleInMenu(original->isIconVisibleInMenu());
    return item;
}

// The text names the format; what has no self-extractor has no item.
void CMainFrame::addSelfExtractor(QMenu& menu) {
    const QString zip = textOf(Str::CreateZipSelfExtractorMenu), behindName = zip.mid(4);
    QString text;
    switch (m_document.current().type) {
        case ArchiveTypeCode::Lzh:
            text = "LHa" + textOf(Str::CreateSelfExtractorPromptAndTip) + "(&S)";
            break;
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            text = zip;
            break;
        case ArchiveTypeCode::Cab:
            text = textOf(Str::CreateCabSelfExtractorMenu);
            break;
        case ArchiveTypeCode::Rar:
            text = "RAR" + QString(behindName).replace("...", "(&S)...");
            break;
        case ArchiveTypeCode::SevenZip:
            text = "&7z" + behindName;
            break;
        default:
            return;
    }
    addRenamed(menu, Cmd::CreateSelfExtractor, text);
}

namespace {
// The view below that place of the pane, and whether an item of it lies there.
std::pair<QAbstractItemView*, bool> itemAt(QWidget* pane, const QPoint& place) {
    for (QWidget* one = pane->childAt(place); one; one = one->parentWidget()) {
        auto* view = qobject_cast<QAbstractItemView*>(one);
        if (view) return {view, view->indexAt(view->viewport()->mapFrom(pane, place)).isValid()};
        if (one == pane) break;
    }
    return {nullptr, false};
}
}  // namespace

void CMainFrame::showPaneMenu(QWidget* pane, const QPoint& place) {
    // As the status bar says, the right button stops what is running.
    if (!isIdle()) return m_document.cancelOperation();
    const auto [view, isOnItem] = itemAt(pane, place);
    if (view && !isOnItem) view->clearSelection();
    const bool inList = pane == m_list;
    m_document.setListFocus(inList);
    m_commands.update();
    const std::vector<uint32_t> selected = inList ? m_list->selectedEntries() : std::vector<uint32_t>();
    const ArcEntryMap& entries = *m_document.current().entries;
    const bool isFolder = inList ? selected.size() == 1 && entries.isFolder(selected.front())
                                 : isOnItem && !m_document.current().currentFolder.empty();
    const QPoint onScreen = pane->mapToGlobal(place);
    if (isFolder)
        showFolderMenu(onScreen);
    else if (!selected.empty())
        showEntryMenu(onScreen);
    else
        showAreaMenu(onScreen);
}

namespace {
// 0 is a separator.
void addCommands(QMenu& menu, const CommandTable& commands, std::initializer_list<Cmd> wanted) {
    for (Cmd command : wanted) {
        if (static_cast<int>(command) == 0)
            menu.addSeparator();
        else
            menu.addAction(commands.action(command));
    }
}
constexpr Cmd line = static_cast<Cmd>(0);
}  // namespace

void CMainFrame::showEntryMenu(const QPoint& place) {
    QMenu menu(this);
    AddSiteItems(*this, menu);
    addCommands(menu, m_commands, {Cmd::OpenSelectedEntries});
    AddOpenWithMenu(menu, *this, m_list->selectedEntries());
    addRenamed(menu, Cmd::OpenInTextEditor, withLetter(*m_commands.action(Cmd::OpenInTextEditor), 'T'));
    addCommands(menu, m_commands,
                {Cmd::OpenInViewer, line, Cmd::Extract, Cmd::AddFiles, line, Cmd::CutEntries, Cmd::CopyEntries,
                 Cmd::PasteFiles, line, Cmd::DeleteEntries, Cmd::RenameEntry, Cmd::ExpandMsExpand, line});
    addSelfExtractor(menu);
    AddSendToMenu(menu, *this, m_list->selectedEntries());
    addCommands(menu, m_commands, {line, Cmd::ShowProperties});
    menu.setDefaultAction(m_commands.action(Cmd::OpenSelectedEntries));
    menu.exec(place);
}

void CMainFrame::showFolderMenu(const QPoint& place) {
    QMenu menu(this);
    AddSiteItems(*this, menu);
    const bool inTree = !m_document.listFocus();
    if (inTree) {
        addCommands(menu, m_commands, {Cmd::ToggleTreeBranch});
        addRenamed(menu, Cmd::CopyInnerPath, withLetter(*m_commands.action(Cmd::CopyInnerPath), 'T'));
        menu.addSeparator();
    } else {
        addCommands(menu, m_commands, {Cmd::OpenSelectedEntries});
    }
    AddOpenWithMenu(menu, *this, MeantEntries(*this));
    if (inTree) AddSearchItem(menu, *this);
    menu.addSeparator();
    addCommands(menu, m_commands, {Cmd::Extract, Cmd::AddFiles});
    addRenamed(menu, Cmd::NewFolder, withLetter(*m_commands.action(Cmd::NewFolder), 'F'));
    addCommands(
        menu, m_commands,
        {line, Cmd::CutEntries, Cmd::CopyEntries, Cmd::PasteFiles, line, Cmd::DeleteEntries, Cmd::RenameEntry, line});
    addSelfExtractor(menu);
    AddSendToMenu(menu, *this, MeantEntries(*this));
    addCommands(menu, m_commands, {line, Cmd::ShowProperties});
    if (!inTree) menu.setDefaultAction(m_commands.action(Cmd::OpenSelectedEntries));
    menu.exec(place);
}

// Beside the entries, and on the archive's own node in the tree.
void CMainFrame::showAreaMenu(const QPoint& place) {
    QMenu menu(this);
    if (!m_document.listFocus()) {
        addCommands(menu, m_commands, {Cmd::ToggleTreeBranch, line});
        AddOpenWithMenu(menu, *this, MeantEntries(*this));
    }
    AddSearchItem(menu, *this);
    menu.addSeparator();
    // Everything, whichever folder the tree has chosen.
    const QAction* extractSome = m_commands.action(Cmd::Extract);
    menu.addAction(extractSome->icon(), textOf(Str::ExtractAllMenu), this,
                   [this] { extract({}, MakeDestPath(), ExtractWay::Dialog); })
        ->setEnabled(extractSome->isEnabled() && !m_document.current().isSite());
    addCommands(menu, m_commands,
                {Cmd::AddFiles, Cmd::PasteFiles, line, Cmd::NewFolder, Cmd::NewFile, line, Cmd::TestArchive});
    addSelfExtractor(menu);
    menu.addSeparator();
    if (m_document.listFocus())
        addRenamed(menu, Cmd::SelectAll, textOf(Str::SelectAllMenu));
    else
        AddSendToMenu(menu, *this, MeantEntries(*this));
    addCommands(menu, m_commands, {line, Cmd::ShowProperties});
    menu.exec(place);
}

QMenu* CMainFrame::createPopupMenu() {
    auto* menu = new QMenu(this);
    m_commands.update();
    addCommands(*menu, m_commands,
                {Cmd::ToggleToolBarFromBars, Cmd::ToggleStatusBar, Cmd::ToggleAddressBarFromBars, Cmd::ToggleTabWindow,
                 Cmd::ToggleFolderTree, line, Cmd::ResetBars, line, Cmd::LockBars, Cmd::CustomizeToolBar});
    return menu;
}

void CMainFrame::showTabMenu(const QPoint& place) {
    if (!isIdle()) return;
    m_menuTab = m_tabs->tabUnder(place);
    if (!m_menuTab) return showTabList();
    m_commands.update();
    QMenu menu(this);
    addCommands(menu, m_commands,
                {Cmd::AddTab, line, Cmd::MoveTabToNewWindow, line, Cmd::CloseTab, Cmd::CloseOtherTabs, line,
                 Cmd::CloseAllTabs});
    menu.exec(m_tabs->mapToGlobal(place));
    m_menuTab = nullptr;
}

void CMainFrame::showTabList() {
    if (!isIdle()) return;
    m_commands.update();
    QMenu menu(this);
    for (const auto& tab : m_document.tabs()) {
        const std::string name = ShownPath(m_document, *tab);
        QAction* item =
            menu.addAction(menuText(name), this, [this, wanted = tab.get()] { m_document.selectTab(*wanted); });
        item->setIcon(tab->isSite() ? ColourIcon("network-server") : ArchiveIcon(tab->title));
        item->setCheckable(true);
        item->setChecked(tab.get() == &m_document.current());
        if (item->isChecked()) menu.setDefaultAction(item);  // bold, for a picture takes the place of the check mark
    }
    addCommands(menu, m_commands, {line, Cmd::ShowTabOptions, line, Cmd::HideTabWindow});
    menu.exec(m_tabListButton->mapToGlobal(QPoint(0, m_tabListButton->height())));
}
