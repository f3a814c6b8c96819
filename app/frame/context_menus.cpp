/*
 * Builds and shows the context menus of the entry list and the folder tree, and the menu of the
 * bars. ConnectPaneMenus() leads the right button and Shift+F10 of both panes to showPaneMenu(),
 * which settles what is meant, updates the commands and then picks the menu for a folder, for
 * entries or for the space beside them. Each of these is filled by CommandTable::fillMenu(), with
 * specialItems() standing in for commands that are no plain item. The update has to come before
 * the filling, because renamed and lookalike items copy the enabled state once.
 */
#include "app/frame/context_menus.h"

#include <QAbstractItemView>
#include <QPointer>
#include <QShortcut>
#include <algorithm>
#include <functional>
#include <utility>

#include "app/frame/extract_commands.h"
#include "app/frame/main_frame.h"
#include "app/frame/menu_texts.h"
#include "app/frame/program_menus.h"
#include "app/frame/site_window.h"
#include "app/operations/show_properties.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/views/name_field.h"
#include "common/look/run_menu.h"
#include "common/look/text.h"

namespace {

// An item that looks like that command and does something of its own.
void addLike(QMenu& menu, const QAction& command, const QString& text, std::function<void()> act) {
    // Unlike an item of addRenamed(), this one does not trigger the command, so the guard of
    // bind() is passed by and the given function must do what it needs of it.
    QAction* item = menu.addAction(command.icon(), text, &menu, std::move(act));
    item->setEnabled(command.isEnabled());
    item->setIconVisibleInMenu(command.isIconVisibleInMenu());
}

// Texts of the string table carry their key behind a tab, and their tool tip in a second line.
QString textOf(Str text) {
    // "Open\tCtrl+O" and "Open\nOpens a file" both give "Open".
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
            // The ZIP text serves as the pattern: "Make &Zip..." becomes "Make RAR(&S)...", with
            // the access letter moved behind the name.
            return zip.replace("&Zip", "RAR").replace("...", "(&S)...");
        case ArchiveTypeCode::SevenZip:
            return zip.replace("&Zip", "&7z");
        default:
            return {};
    }
}

// Disc images and packages are read by the library of 7z too, but none of them becomes a self-extractor.
void addSelfExtractor(QMenu& menu, CMainFrame& window) {
    // The item is left out, not shown grey, when the format has no text for it or the command is
    // disabled.
    const QString text = selfExtractorText(window.document().current().type);
    if (!text.isEmpty() && window.commands().action(Cmd::CreateSelfExtractor)->isEnabled())
        window.commands().addRenamed(menu, Cmd::CreateSelfExtractor, text);
}

// What is no plain command wherever it stands in a menu: submenus and other texts.
CommandTable::SpecialItems specialItems(CMainFrame& window) {
    // The functions run when fillMenu() comes to their command, so the entries meant are worked
    // out at that moment.
    return {
        {Cmd::OpenWithMenu, [&](QMenu& menu) { AddOpenWithMenu(menu, window, MeantEntries(window)); }},
        {Cmd::SendToMenu, [&](QMenu& menu) { AddSendToMenu(menu, window, MeantEntries(window)); }},
        {Cmd::FindInArchives, [&](QMenu& menu) { AddSearchItem(menu, window); }},
        {Cmd::CreateSelfExtractor, [&](QMenu& menu) { addSelfExtractor(menu, window); }},
        {Cmd::SelectAll,
         [&](QMenu& menu) { window.commands().addRenamed(menu, Cmd::SelectAll, textOf(Str::SelectAllMenu)); }},
    };
}

// Keeps a command out of a menu: fillMenu() calls it in place of adding the action, and nothing is
// added.
constexpr auto noItem = [](QMenu&) {};

// The view below that place of the pane, and whether an item of it lies there.
std::pair<QAbstractItemView*, bool> itemAt(QWidget* pane, const QPoint& place) {
    // Climbs from the innermost widget at that place up to the pane and takes the first view on
    // the way. A view outside the pane is not reached.
    for (QWidget* one = pane->childAt(place); one; one = one->parentWidget()) {
        auto* view = qobject_cast<QAbstractItemView*>(one);
        // indexAt() counts from the viewport and not from the pane, so the place is converted
        // first.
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
        // An invalid node, which is what the list passes, leaves both paths equal, and the
        // destructor then has nothing to undo.
        if (!node.isValid()) return;
        const uint32_t folder = static_cast<const FolderTreeModel*>(node.model())->folder(node);
        if (folder != window.list().rows().folder()) window.openFolder(folder);
        // Read back from the tab, so that the destructor compares with the folder that is really
        // shown now.
        m_visited = m_tab->currentFolder;
    }
    // Whoever has gone on from there, or is naming a new folder in it, stays.
    ~FolderVisit() {
        // The order matters: the window may be gone, and the tab may be closed, so its pointer is
        // only compared until it proves to be the current one. After that its folder may be read.
        if (!m_window || m_visited == m_before || m_tab != &m_window->document().current() ||
            m_tab->currentFolder != m_visited || m_window->list().findChild<NameField*>())
            return;
        // The folder is looked up again by its path, as the command may have changed the entries.
        // If it no longer exists, the visited folder stays; the empty path means the top and needs
        // no match.
        const uint32_t before = m_tab->entries->findFolder(m_before);
        if (m_before.empty() || before != ArcEntryMap::None) m_window->openFolder(before);
    }
    FolderVisit(const FolderVisit&) = delete;
    FolderVisit& operator=(const FolderVisit&) = delete;

private:
    QPointer<CMainFrame> m_window;
    TabData* m_tab;
    std::string m_before, m_visited;
};

void showEntryMenu(CMainFrame& window, const QPoint& place) {
    CommandTable& commands = window.commands();
    QMenu menu(&window);
    AddSiteItems(window, menu);
    CommandTable::SpecialItems special = specialItems(window);
    const ArcEntryMap& entries = *window.document().current().entries;
    const auto isFolder = [&](uint32_t entry) { return entries.isFolder(entry); };
    // A single selected folder gets the folder menu, so this concerns several folders selected
    // together. The selection is not empty here, which all_of() would also accept.
    if (std::ranges::all_of(window.list().selectedEntries(), isFolder)) special[Cmd::OpenSelectedEntries] = noItem;
    commands.fillMenu(menu, CommandMenu::ListEntry, special);
    // A default action that was set while the menu was filled is kept.
    if (!menu.defaultAction()) menu.setDefaultAction(commands.action(Cmd::OpenSelectedEntries));
    RunMenu(menu, place);
}

void showFolderMenu(CMainFrame& window, const QPoint& place) {
    const CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    QMenu menu(&window);
    AddSiteItems(window, menu);
    const bool inTree = !document.listFocus();
    CommandTable::SpecialItems special = specialItems(window);
    if (document.current().isSite()) special[Cmd::ToggleTreeBranch] = special[Cmd::CopyInnerPath] = noItem;
    commands.fillMenu(menu, inTree ? CommandMenu::TreeFolder : CommandMenu::ListFolder, special);
    menu.setDefaultAction(commands.action(inTree ? Cmd::ToggleTreeBranch : Cmd::OpenSelectedEntries));
    RunMenu(menu, place);
}

// Beside the entries, and on the archive's own node in the tree.
void showSpaceMenu(CMainFrame& window, const QPoint& place) {
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    QMenu menu(&window);
    const TabData& tab = document.current();
    const bool inTree = !document.listFocus();
    CommandTable::SpecialItems special = specialItems(window);
    if (tab.isSite()) {
        special[Cmd::ToggleTreeBranch] = special[Cmd::OpenWithMenu] = special[Cmd::Extract] = noItem;
    } else {  // everything, whichever folder the tree has chosen
        special[Cmd::Extract] = [&](QMenu& own) {
            // Extracts all entries whatever is selected, so it cannot trigger the command itself.
            // It calls beginWork() on its own for that reason, and a false from it stops the
            // extraction.
            addLike(own, *commands.action(Cmd::Extract), textOf(Str::ExtractAllMenu), [&] {
                if (commands.beginWork()) ExtractTo(window, MakeDestPath(window), Extracted::All, ExtractWay::Dialog);
            });
        };
    }
    // Only the archive's own node in the tree gets properties of the whole, with None in place of
    // an entry, and keeps the command for renaming. Elsewhere there is nothing here to rename.
    if (inTree && tab.currentFolder.empty() && !tab.isSite()) {  // of all entries together
        special[Cmd::ShowProperties] = [&](QMenu& own) {
            const QAction& properties = *commands.action(Cmd::ShowProperties);
            addLike(own, properties, properties.text(),
                    [&] { ShowItemProperties(document, &window, {ArcEntryMap::None}); });
        };
    } else {
        special[Cmd::RenameEntry] = noItem;
    }
    commands.fillMenu(menu, inTree ? CommandMenu::TreeSpace : CommandMenu::ListSpace, special);
    RunMenu(menu, place);
}

void showPaneMenu(CMainFrame& window, QWidget* pane, const QPoint& place) {
    CKAVORODoc& document = window.document();
    CKAVOROView& list = window.list();
    CKAVOROTree& tree = window.tree();
    // As the status bar says, the right button stops what is running.
    if (document.operation()) return document.cancelOperation();
    const auto [view, isOnItem] = itemAt(pane, place);
    // A click beside the items drops the selection, so that the choice below ends at the menu for
    // the space.
    if (view && !isOnItem) view->clearSelection();
    const bool inList = pane == &list;
    // Must live until the menu has closed, as its destructor leads back to the folder shown
    // before. It comes before update(), so that the rules see the visited folder.
    const FolderVisit visit(window, inList ? QModelIndex() : tree.indexAt(tree.viewport()->mapFrom(pane, place)));
    // The conditions and the menu functions ask which pane has the focus, so this too has to be
    // set before update().
    document.setListFocus(inList);
    window.commands().update();
    const std::vector<uint32_t> selected = inList ? list.selectedEntries() : std::vector<uint32_t>();
    const ArcEntryMap& entries = *document.current().entries;
    // In the list, one selected folder counts and two do not; those get the entry menu. In the
    // tree, the top node has an empty path and so gets the menu for the space.
    const bool isFolder = inList ? selected.size() == 1 && entries.isFolder(selected.front())
                                 : isOnItem && !document.current().currentFolder.empty();
    const QPoint onScreen = pane->mapToGlobal(place);
    if (isFolder)
        showFolderMenu(window, onScreen);
    else if (!selected.empty())
        showEntryMenu(window, onScreen);
    else
        showSpaceMenu(window, onScreen);
}

}  // namespace

void ConnectPaneMenus(CMainFrame& window) {
    CKAVOROView& list = window.list();
    CKAVOROTree& tree = window.tree();
    for (QWidget* pane : {static_cast<QWidget*>(&list), static_cast<QWidget*>(&tree)}) {
        pane->setContextMenuPolicy(Qt::CustomContextMenu);
        QObject::connect(pane, &QWidget::customContextMenuRequested, &window,
                         [&, pane](const QPoint& place) { showPaneMenu(window, pane, place); });
        const auto byKey = [&, pane] {
            // Without this the key would cancel the running operation, as the right button does in
            // showPaneMenu().
            if (window.document().operation()) return;
            tree.scrollTo(tree.currentIndex());
            showPaneMenu(window, pane,
                         pane == &list ? list.placeForMenu() : tree.visualRect(tree.currentIndex()).bottomLeft());
        };
        // Both panes have a shortcut with the same key. The context limits each to its own pane
        // and the widgets in it, so the two are not ambiguous.
        new QShortcut(QKeySequence("Shift+F10"), pane, &window, byKey, Qt::WidgetWithChildrenShortcut);
    }
}

QMenu* MakeBarsMenu(CMainFrame& window) {
    CommandTable& commands = window.commands();
    auto* menu = new QMenu(&window);
    // Comes before the filling because addRenamed() copies the enabled state and does not follow
    // later changes.
    commands.update();
    const auto customize = [&](QMenu& own) {
        const QString text = commands.action(Cmd::CustomizeToolBar)->text();
        commands.addRenamed(own, Cmd::CustomizeToolBar, WithAccessLetter(text, 'C'));
    };
    commands.fillMenu(*menu, CommandMenu::Bars, {{Cmd::CustomizeToolBar, customize}});
    return menu;
}
