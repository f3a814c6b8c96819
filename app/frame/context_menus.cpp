// The menus of the right mouse button: of entries, folders, the room beside them, bars and tabs.

#include <QAbstractItemView>
#include <QPointer>
#include <QShortcut>
#include <QToolButton>
#include <functional>
#include <utility>

#include "app/document/work_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/menu_texts.h"
#include "app/frame/program_menus.h"
#include "app/frame/site_window.h"
#include "app/frame/tab_bar.h"
#include "app/operations/show_properties.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/name_field.h"
#include "common/look/run_menu.h"
#include "common/look/text.h"

namespace {

// An item that looks like that command and does something of its own.
void addLike(QMenu& menu, const QAction& command, const QString& text, std::function<void()> act) {
    QAction* item = menu.addAction(command.icon(), text, &menu, std::move(act));
    item->setEnabled(command.isEnabled());
    item->setIconVisibleInMenu(command.isIconVisibleInMenu());
}

// Texts of the string table carry their key behind a tab, and their tool tip in a second line.
QString textOf(Str text) {
    return Tr(text).section('\t', 0, 0).section('\n', 0, 0);
}

// It names the format. Empty for a format that has no self-extractor.
QString selfExtractorText(ArchiveTypeCode type) {
    QString zip = textOf(Str::CreateZipSelfExtractorMenu);
    switch (type) {
        case ArchiveTypeCode::Lzh:
            return "LHa" + textOf(Str::CreateSelfExtractorPromptAndTip) + "(&S)";
        case ArchiveTypeCode::Zip:
        case ArchiveTypeCode::ZipWrite:
            return zip;
        case ArchiveTypeCode::Cab:
            return textOf(Str::CreateCabSelfExtractorMenu);
        case ArchiveTypeCode::Rar:
            return zip.replace("&Zip", "RAR").replace("...", "(&S)...");
        case ArchiveTypeCode::SevenZip:
            return zip.replace("&Zip", "&7z");
        default:
            return {};
    }
}

// Disc images and packages are read by the library of 7z too, but none of them becomes a self-extractor.
void addSelfExtractor(QMenu& menu, CMainFrame& window) {
    const QString text = selfExtractorText(window.document().current().type);
    if (!text.isEmpty() && window.commands().action(Cmd::CreateSelfExtractor)->isEnabled())
        window.commands().addRenamed(menu, Cmd::CreateSelfExtractor, text);
}

// What is no plain command wherever it stands in a menu: submenus and other texts.
CommandTable::SpecialItems specialItems(CMainFrame& window) {
    return {
        {Cmd::OpenWithMenu, [&](QMenu& menu) { AddOpenWithMenu(menu, window, MeantEntries(window)); }},
        {Cmd::SendToMenu, [&](QMenu& menu) { AddSendToMenu(menu, window, MeantEntries(window)); }},
        {Cmd::FindInArchives, [&](QMenu& menu) { AddSearchItem(menu, window); }},
        {Cmd::CreateSelfExtractor, [&](QMenu& menu) { addSelfExtractor(menu, window); }},
        {Cmd::SelectAll,
         [&](QMenu& menu) { window.commands().addRenamed(menu, Cmd::SelectAll, textOf(Str::SelectAllMenu)); }},
    };
}

constexpr auto noItem = [](QMenu&) {};

// The view below that place of the pane, and whether an item of it lies there.
std::pair<QAbstractItemView*, bool> itemAt(QWidget* pane, const QPoint& place) {
    for (QWidget* one = pane->childAt(place); one; one = one->parentWidget()) {
        auto* view = qobject_cast<QAbstractItemView*>(one);
        if (view) return {view, view->indexAt(view->viewport()->mapFrom(pane, place)).isValid()};
        if (one == pane) break;
    }
    return {nullptr, false};
}

// Commands mean the shown folder, so another one of the tree is shown while its menu is open and the chosen command
// runs.
class FolderVisit {
public:
    FolderVisit(CMainFrame& window, const QModelIndex& node) : m_window(&window), m_tab(&window.document().current()) {
        m_before = m_visited = m_tab->currentFolder;
        if (!node.isValid()) return;
        const uint32_t folder = static_cast<const FolderTreeModel*>(node.model())->folder(node);
        if (folder != window.list().rows().folder()) window.openFolder(folder);
        m_visited = m_tab->currentFolder;
    }
    // Whoever has gone on from there, or is naming a new folder in it, stays.
    ~FolderVisit() {
        if (!m_window || m_visited == m_before || m_tab != &m_window->document().current() ||
            m_tab->currentFolder != m_visited || m_window->list().findChild<NameField*>())
            return;
        const uint32_t before = m_before.empty() ? ArcEntryMap::None : m_tab->entries->find(m_before);
        if (m_before.empty() || before != ArcEntryMap::None) m_window->openFolder(before);
    }
    FolderVisit(const FolderVisit&) = delete;
    FolderVisit& operator=(const FolderVisit&) = delete;

private:
    QPointer<CMainFrame> m_window;
    TabData* m_tab;
    std::string m_before, m_visited;
};

}  // namespace

void CMainFrame::connectPaneMenus() {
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

void CMainFrame::showPaneMenu(QWidget* pane, const QPoint& place) {
    // As the status bar says, the right button stops what is running.
    if (!isIdle()) return m_document.cancelOperation();
    const auto [view, isOnItem] = itemAt(pane, place);
    if (view && !isOnItem) view->clearSelection();
    const bool inList = pane == m_list;
    const FolderVisit visit(*this, inList ? QModelIndex() : m_tree->indexAt(m_tree->viewport()->mapFrom(pane, place)));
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
        showSpaceMenu(onScreen);
}

void CMainFrame::showEntryMenu(const QPoint& place) {
    QMenu menu(this);
    AddSiteItems(*this, menu);
    m_commands.fillMenu(menu, CommandMenu::ListEntry, specialItems(*this));
    if (!menu.defaultAction()) menu.setDefaultAction(m_commands.action(Cmd::OpenSelectedEntries));
    RunMenu(menu, place);
}

void CMainFrame::showFolderMenu(const QPoint& place) {
    QMenu menu(this);
    AddSiteItems(*this, menu);
    const bool inTree = !m_document.listFocus();
    CommandTable::SpecialItems special = specialItems(*this);
    if (m_document.current().isSite()) special[Cmd::ToggleTreeBranch] = special[Cmd::CopyInnerPath] = noItem;
    m_commands.fillMenu(menu, inTree ? CommandMenu::TreeFolder : CommandMenu::ListFolder, special);
    menu.setDefaultAction(m_commands.action(inTree ? Cmd::ToggleTreeBranch : Cmd::OpenSelectedEntries));
    RunMenu(menu, place);
}

// Beside the entries, and on the archive's own node in the tree.
void CMainFrame::showSpaceMenu(const QPoint& place) {
    QMenu menu(this);
    const TabData& tab = m_document.current();
    const bool inTree = !m_document.listFocus();
    CommandTable::SpecialItems special = specialItems(*this);
    if (tab.isSite()) {
        special[Cmd::ToggleTreeBranch] = special[Cmd::OpenWithMenu] = special[Cmd::Extract] = noItem;
    } else {  // everything, whichever folder the tree has chosen
        special[Cmd::Extract] = [this](QMenu& own) {
            addLike(own, *m_commands.action(Cmd::Extract), textOf(Str::ExtractAllMenu),
                    [this] { extract({}, MakeDestPath(), ExtractWay::Dialog); });
        };
    }
    if (inTree && tab.currentFolder.empty() && !tab.isSite()) {  // of all entries together
        special[Cmd::ShowProperties] = [this](QMenu& own) {
            const QAction& properties = *m_commands.action(Cmd::ShowProperties);
            addLike(own, properties, properties.text(),
                    [this] { ShowItemProperties(m_document, this, {ArcEntryMap::None}); });
        };
    } else {
        special[Cmd::RenameEntry] = noItem;
    }
    m_commands.fillMenu(menu, inTree ? CommandMenu::TreeSpace : CommandMenu::ListSpace, special);
    RunMenu(menu, place);
}

QMenu* CMainFrame::createPopupMenu() {
    auto* menu = new QMenu(this);
    m_commands.update();
    const auto customize = [this](QMenu& own) {
        const QString text = m_commands.action(Cmd::CustomizeToolBar)->text();
        m_commands.addRenamed(own, Cmd::CustomizeToolBar, WithAccessLetter(text, 'C'));
    };
    m_commands.fillMenu(*menu, CommandMenu::Bars, {{Cmd::CustomizeToolBar, customize}});
    return menu;
}

void CMainFrame::showTabMenu(const QPoint& place) {
    if (!isIdle()) return;
    TabData* const tab = m_tabs->tabUnder(place);
    if (!tab) return showTabList();
    m_menuTab = tab->weak_from_this();
    m_commands.update();
    // The rule looks at the tab that is shown.
    m_commands.action(Cmd::MoveTabToNewWindow)->setEnabled(m_tabs->count() > 1 && !tab->isSite());
    QMenu menu(this);
    m_commands.fillMenu(menu, CommandMenu::Tab);
    RunMenu(menu, m_tabs->mapToGlobal(place));
    m_menuTab.reset();
}

void CMainFrame::showTabList() {
    if (!isIdle()) return;
    m_commands.update();
    QMenu menu(this);
    for (const auto& tab : m_document.tabs()) {
        const std::string name = ShownPath(m_document, *tab);
        QAction* item =
            menu.addAction(MenuTextOf(name), this, [this, wanted = tab.get()] { SwitchToTab(m_document, *wanted); });
        item->setIcon(TabIcon(*tab));
        item->setCheckable(true);
        item->setChecked(tab.get() == &m_document.current());
        if (item->isChecked()) menu.setDefaultAction(item);  // bold, for a picture takes the place of the check mark
    }
    menu.addSeparator();
    m_commands.fillMenu(menu, CommandMenu::TabList);
    RunMenu(menu, m_tabListButton->mapToGlobal(QPoint(0, m_tabListButton->height())));
}
