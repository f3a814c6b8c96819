/*
 * Fills the menu bar and the menus below the tool bar buttons, and binds the few commands that
 * only these menus need. MakeMenus calls the helpers in turn; what they mostly leave behind are
 * handlers of QMenu::aboutToShow, so the lists of archives and folders are built anew whenever
 * such a menu opens. The items of a list live until the next opening, so their triggered signals
 * are queued and their handlers hold copies of the path. Settings and histories are read at the
 * moment of showing and not kept here, so a change made elsewhere appears at the next opening.
 */
#include "app/frame/frame_menus.h"

#include <QActionGroup>
#include <QMenuBar>
#include <filesystem>

#include "app/core/application.h"
#include "app/core/confirm_dialog.h"
#include "app/document/extract_place.h"
#include "app/document/work_archives.h"
#include "app/frame/context_menus.h"
#include "app/frame/extract_commands.h"
#include "app/frame/main_frame.h"
#include "app/frame/menu_texts.h"
#include "app/frame/tool_bar.h"
#include "app/security/arc_passwords.h"
#include "app/views/entry_texts.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "app/widgets/file_types.h"
#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"

namespace {

// The first limit counts the default folder too, so at most 19 destinations come from the history.
constexpr size_t mostDestinations = 20, mostPasswordArchives = 64;
// Both the exclusive group and the menu below the view button are built from this list, so its
// order is the order shown there.
constexpr auto viewModes = {Cmd::ViewLargeIcons, Cmd::ViewSmallIcons,     Cmd::ViewList,
                            Cmd::ViewDetails,    Cmd::ViewDetailsFullRow, Cmd::ViewTiles};

// A QActionGroup is exclusive unless told otherwise, so checking one action takes the mark from
// the others of its group. Direction and column are separate groups because both hold at once, as
// in "by size" and "descending", while SortNone belongs to the columns because it replaces them.
// An action can be in one group only.
void groupChoices(CommandTable& commands) {
    const auto oneOf = [&](std::initializer_list<Cmd> choices) {
        auto* group = new QActionGroup(&commands);
        for (Cmd command : choices) group->addAction(commands.action(command));
    };
    oneOf(viewModes);
    oneOf({Cmd::SortAscending, Cmd::SortDescending});
    oneOf({Cmd::SortByName, Cmd::SortBySize, Cmd::SortByType, Cmd::SortByModified, Cmd::SortByPackedSize,
           Cmd::SortByRatio, Cmd::SortByMethod, Cmd::SortByAttributes, Cmd::SortByCrc, Cmd::SortByCreated,
           Cmd::SortNone});
    oneOf({Cmd::Thumbnails32, Cmd::Thumbnails48, Cmd::Thumbnails64, Cmd::Thumbnails96, Cmd::Thumbnails128,
           Cmd::Thumbnails192, Cmd::Thumbnails256});
}

// The setting itself is the only state: the command writes its negation and the check mark is read
// back from it, so the two cannot drift apart. A value of 5 counts as on and is switched to 0. The
// setting is captured by value because callers pass a temporary.
void bindSwitch(CommandTable& commands, Cmd command, const Setting& setting) {
    commands.bindChecked(
        command, [setting] { WriteProfileInt(setting, !GetProfileInt(setting)); },
        [setting] { return GetProfileInt(setting) != 0; });
}

// Uses the command table's own actions instead of new ones, so marks and states agree with the
// other places that show them. They are brought up to date just before the menu appears.
QMenu* makeViewMenu(CommandTable& commands, QWidget* owner) {
    auto* menu = new QMenu(owner);
    QObject::connect(menu, &QMenu::aboutToShow, &commands, &CommandTable::update);
    menu->addMenu(commands.menuOf(Cmd::ToggleThumbnails));
    menu->addSeparator();
    for (Cmd command : viewModes) menu->addAction(commands.action(command));
    return menu;
}

// Archives whose passwords are known stand in the password manager's menu; without one its own item says what it is
// for.
void makePasswordMenu(CMainFrame& window) {
    CommandTable& commands = window.commands();
    QAction* placeholder = commands.action(Cmd::OpenPasswordArchive);
    QMenu* menu = commands.menuOf(Cmd::OpenPasswordArchive);
    // The list lives inside the handler, which is why the lambda is mutable: it remembers the
    // items of the last showing, so only those are deleted and the fixed items of the menu stay.
    // The local pointers are copied because they are gone when the handler runs.
    QObject::connect(menu, &QMenu::aboutToShow, &window, [&, menu, placeholder, items = QList<QAction*>()]() mutable {
        qDeleteAll(std::exchange(items, {}));
        std::vector<std::string> archives = ArcPasswords().archives();
        // Sorted out before the limit is applied, or archives that are not shown would use up
        // places among the 64.
        std::erase_if(archives, HasNoOwnPlace);
        if (archives.size() > mostPasswordArchives) archives.resize(mostPasswordArchives);
        for (const std::string& archive : archives) {
            QAction* item = menu->addAction(MenuTextOf(archive));
            item->setIcon(ArchiveIcon(std::filesystem::path(archive).filename().native()));
            // This is the state at the moment of showing; it is set afresh with the next list.
            item->setEnabled(!window.document().operation());
            // Queued, since the item is deleted when the menu is shown again meanwhile.
            QObject::connect(
                item, &QAction::triggered, &window, [&, archive] { window.openArchives({archive}); },
                Qt::QueuedConnection);
            items << item;
        }
        placeholder->setVisible(archives.empty());
    });
}

// Inserts the recent archives above the given action and returns them in their order. The menu is
// their parent, but taking them out before the next showing is up to the caller: the File menu
// deletes the returned items, the drop-down clears itself. Missing archives are dropped first, so
// the numbers run without gaps.
QList<QAction*> addRecentItems(CMainFrame& window, QMenu& menu, QAction* before) {
    CMyRecent& recent = window.application().recentFiles();
    recent.removeMissing();
    const std::string here = StartFolder();
    QList<QAction*> items;
    for (const std::string& archive : recent.archives()) {
        constexpr int digits = 10;  // the tenth has the key 0
        // The size is read before the item is added: the first item gets (0 + 1) % 10 = 1, the
        // tenth (9 + 1) % 10 = 0, and an eleventh would share the key 1 with the first.
        const QString key = "&" + QString::number((items.size() + 1) % digits);
        auto* item = new QAction(key + " " + MenuTextOf(CMyRecent::shortPath(archive, here)), &menu);
        // The text is shortened relative to the start folder, so the status tip carries the full
        // path.
        item->setStatusTip(OneLine(ToQString(archive)));
        item->setIcon(ArchiveIcon(std::filesystem::path(archive).filename().native()));
        // Opening changes the list that this menu shows, so it waits until the menu has done with its item.
        QObject::connect(
            item, &QAction::triggered, &window, [&, archive] { window.openArchives({archive}); }, Qt::QueuedConnection);
        menu.insertAction(before, item);
        items << item;
    }
    return items;
}

// The archives opened last stand in the File menu and below the Open button.
void makeRecentMenus(CMainFrame& window) {
    CommandTable& commands = window.commands();
    QAction* placeholder = commands.action(Cmd::OpenRecentArchive);
    QMenu* fileMenu = commands.menuOf(Cmd::OpenRecentArchive);
    QObject::connect(fileMenu, &QMenu::aboutToShow, &window,
                     [&, fileMenu, placeholder, items = QList<QAction*>()]() mutable {
                         // Deleting an action also takes it out of the menu. The old pointers are
                         // replaced in the next step and not used in between.
                         qDeleteAll(items);
                         items = addRecentItems(window, *fileMenu, placeholder);
                         // With a history length of 0 the placeholder is hidden as well, so
                         // nothing about recent archives is shown.
                         placeholder->setVisible(items.isEmpty() && window.application().recentFiles().most() > 0);
                     });

    auto* dropDown = new QMenu(&window);
    QObject::connect(dropDown, &QMenu::aboutToShow, &window, [&, dropDown] {
        // Deletes what the menu owns, which is the separator and the recent items. The action for
        // clearing belongs to the command table and is only taken out.
        dropDown->clear();
        // The separator is also the mark before which the archives are inserted, so they end up
        // above it and the command for clearing below.
        QAction* line = dropDown->addSeparator();
        dropDown->addAction(commands.action(Cmd::ClearRecentArchives));
        addRecentItems(window, *dropDown, line);
        commands.update();
    });
    // Run once now and again after settings are applied, since the history length may have become
    // 0 or stopped being 0. A null menu stands for no drop-down.
    const auto offer = [&, dropDown] {
        window.toolBar().setDropDown(Cmd::OpenArchive,
                                     window.application().recentFiles().most() > 0 ? dropDown : nullptr);
    };
    offer();
    QObject::connect(&window.application(), &CKAVOROApp::settingsApplied, &window, offer, Qt::QueuedConnection);
    commands.bind(Cmd::ClearRecentArchives, [&] {
        const int answer = AppMessageBox(Str::ClearFileMenuHistoryQuestion, Box::OkCancel | Box::Question, &window);
        if (answer == Button::Ok) window.application().recentFiles().clear();
    });
}

// Folders used before, the default one last; each with the archive's own folder when one is wanted. A selection goes
// straight into the folder.
void fillDestinations(CMainFrame& window, QMenu& menu) {
    CommandTable& commands = window.commands();
    const TabData& tab = window.document().current();
    menu.clear();
    // Both sides of the comparison below get their slash, so the default folder is recognised in
    // the history even if it was written there without one, and is not listed twice.
    const std::string usual = WithSlash(DefaultExtractFolder(tab));
    std::vector<std::string> folders;
    for (const std::string& folder : ReadHistory({"DirHistory", "File%d"})) {
        // The added 1 keeps a place for the default folder: the last one accepted finds 18 in the
        // list, which makes 19, and the default folder is the twentieth.
        if (folders.size() + 1 < mostDestinations && WithSlash(folder) != usual) folders.push_back(WithSlash(folder));
    }
    // Must be asked before the default folder is added. A history that holds nothing but the
    // default folder counts as none, and the command for clearing is then left out.
    const bool hasHistory = !folders.empty();
    folders.push_back(usual);
    // The archive's own folder is shown only if the setting is on, the tab has an archive path and
    // everything is meant; one selected entry is enough to leave it out.
    const bool ownFolder = GetProfileInt({"Option", "MKFolder"}) && !tab.path.empty() && MeantSelection(window).isAll();
    for (const std::string& folder : folders) {
        // Only the text of the item uses this path. The handler passes on the plain folder.
        const std::string shown = ownFolder ? MakeArchiveFolderPath(tab.path, folder) : folder;
        QAction* item = menu.addAction(MenuTextOf(shown));
        item->setEnabled(commands.action(Cmd::Extract)->isEnabled());
        // Queued, since the item is deleted when the menu is shown again meanwhile.
        QObject::connect(
            item, &QAction::triggered, &window,
            [&, folder] {
                // The click arrives later than the showing of the menu, so beginWork has the last
                // word on whether extraction may start.
                if (commands.beginWork()) ExtractTo(window, folder, Extracted::Meant, ExtractWay::AtOnce);
            },
            Qt::QueuedConnection);
    }
    menu.addSeparator();
    if (hasHistory) {
        menu.addAction(commands.action(Cmd::ClearRecentDestinations));
        menu.addSeparator();
    }
    menu.addAction(commands.action(Cmd::ToggleMakeFolder));
    menu.addAction(commands.action(Cmd::ToggleOpenAfterExtract));
    commands.update();
}

void makeDestinationMenu(CMainFrame& window) {
    CommandTable& commands = window.commands();
    auto* menu = new QMenu(&window);
    QObject::connect(menu, &QMenu::aboutToShow, &window, [&, menu] { fillDestinations(window, *menu); });
    window.toolBar().setDropDown(Cmd::Extract, menu);
    commands.bind(Cmd::ClearRecentDestinations, [&] {
        // A nonzero setting skips the question. Otherwise any answer but Ok leaves the history as
        // it is.
        if (!GetProfileInt({"Option", "HistDelMsg"}) && ConfirmDlgProc(&window) != Button::Ok) return;
        WriteHistory({"DirHistory", "File%d"}, {});
    });
    bindSwitch(commands, Cmd::ToggleMakeFolder, {"Option", "MKFolder"});
    bindSwitch(commands, Cmd::ToggleOpenAfterExtract, {"Option", "Exploler"});
}

}  // namespace

void MakeMenus(CMainFrame& window) {
    CommandTable& commands = window.commands();
    // Has to come first, because the loop below goes through the top-level actions that this
    // creates. It expects a menu on each of them.
    commands.fillMenuBar(window.menuBar());
    for (QAction* top : window.menuBar()->actions())
        QObject::connect(top->menu(), &QMenu::aboutToShow, &commands, &CommandTable::update);
    // The menu bar gives the keyboard back to where it was. A name that was being edited there is gone by then.
    const auto keepKeyboard = [&] {
        // Goes on only if no widget of the window has the focus or the menu bar itself has it. If
        // a command has put the focus elsewhere, it stays there.
        if (window.focusWidget() && window.focusWidget() != window.menuBar()) return;
        window.document().listFocus() ? window.list().setFocus() : window.tree().setFocus();
    };
    // Queued, so the focus is looked at after the chosen command and the menu bar have finished
    // with it.
    QObject::connect(window.menuBar(), &QMenuBar::triggered, &window, keepKeyboard, Qt::QueuedConnection);
    groupChoices(commands);
    makePasswordMenu(window);
    makeRecentMenus(window);
    makeDestinationMenu(window);
    window.toolBar().setDropDown(Cmd::NextViewMode, makeViewMenu(commands, &window));
    ConnectPaneMenus(window);
    if (GetProfileInt({"Settings", "RemoveDownloadMenu"})) commands.action(Cmd::OpenHomePage)->setVisible(false);
}
