/*
 * Connects the commands, menus and keys for tabs with the document and the tab bar. A command from
 * a tab's menu means the tab that was clicked, while the same command from a key means the shown
 * one; a weak pointer shared by the menu and the bound commands tells them apart. Menus and adding
 * are refused while the document has an operation. Where a question may come up in between, tabs
 * are looked up again before they are used.
 */
#include "app/frame/tab_commands.h"

#include <QMenu>
#include <QShortcut>
#include <QToolButton>
#include <algorithm>
#include <memory>
#include <utility>

#include "app/document/work_archives.h"
#include "app/frame/main_frame.h"
#include "app/frame/menu_texts.h"
#include "app/frame/tab_bar.h"
#include "app/frame/tab_drags.h"
#include "app/operations/write_back.h"
#include "app/views/name_field.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/look/run_menu.h"
#include "common/look/text.h"
#include "common/process/process.h"

namespace {

void onAddTab(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    if (document.operation()) return;
    if (!document.mayAddTab()) {
        AppMessageBox(TabLimitText(document), Box::Warning, &window);
        return;
    }
    // Taken before selectTab makes the new tab the current one.
    const TabData* const left = &document.current();
    if (!WriteBackOpenedItems(document, document.current())) return;
    document.selectTab(document.addTab());
    document.closeSurplusTab(left);
}

void showTabList(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    if (document.operation()) return;
    commands.update();
    QMenu menu(&window);
    for (const auto& tab : document.tabs()) {
        const std::string name = ShownPath(document, *tab);
        QAction* item =
            menu.addAction(MenuTextOf(name), &window, [&, wanted = tab.get()] { SwitchToTab(document, *wanted); });
        item->setIcon(TabIcon(*tab));
        item->setCheckable(true);
        item->setChecked(tab.get() == &document.current());
        if (item->isChecked()) menu.setDefaultAction(item);  // bold, for a picture takes the place of the check mark
    }
    menu.addSeparator();
    commands.fillMenu(menu, CommandMenu::TabList);
    const QWidget& button = window.tabListButton();
    // The menu is a local object, so it has to be done with when this returns.
    RunMenu(menu, button.mapToGlobal(QPoint(0, button.height())));
}

// `meant` is the menu's tab while it is open.
void showTabMenu(CMainFrame& window, const QPoint& place, std::weak_ptr<TabData>& meant) {
    CommandTable& commands = window.commands();
    const CMyTabCtrl& tabs = window.tabBar();
    if (window.document().operation()) return;
    TabData* const tab = tabs.tabUnder(place);
    // Beside the tabs there is no tab to mean, and the list of all comes up instead.
    if (!tab) return showTabList(window);
    meant = tab->weak_from_this();
    commands.update();
    // The rule looks at the tab that is shown.
    commands.action(Cmd::MoveTabToNewWindow)->setEnabled(tabs.count() > 1 && !tab->isSite());
    QMenu menu(&window);
    commands.fillMenu(menu, CommandMenu::Tab);
    RunMenu(menu, tabs.mapToGlobal(place));
    // Without this a key pressed after the menu was dismissed would still mean that tab.
    meant.reset();
}

}  // namespace

QString TabLimitText(const CKAVORODoc& document) {
    // A new tab counts here only when there is a file at its path; that picks the other message.
    const bool hasUntitled =
        std::ranges::any_of(document.tabs(), [](const auto& tab) { return tab->isNew && IsThere(tab->path); });
    return hasUntitled ? Tr(Str::TooManyTabs) : "表示できるタブの制限数を超えました。\n不要なタブを閉じてください。";
}

void BindTabCommands(CMainFrame& window) {
    CKAVORODoc& document = window.document();
    CommandTable& commands = window.commands();
    CMyTabCtrl& tabs = window.tabBar();
    commands.bind(Cmd::NewWindow, [&] {
        std::error_code trouble;
        // A window that works without tabs starts the program again in place of adding one.
        if (window.hasTabs())
            onAddTab(window);
        else if (!StartProgram({GetProgramFolder() / "kavoro"}, {}, trouble))
            ShowSystemErrorBox(trouble, {}, &window);
    });
    // The commands of a tab's menu mean that tab, their keys the one that is shown.
    const auto menuTab = std::make_shared<std::weak_ptr<TabData>>();
    const auto meant = [&, menuTab]() -> TabData& {
        // The tab is taken out as it is read, so it serves one command and the next means the
        // shown tab again. If it was closed while the menu was open, findTab gives null and the
        // shown one is used.
        TabData* const ofMenu = document.findTab(std::exchange(*menuTab, {}));
        return ofMenu ? *ofMenu : document.current();
    };
    commands.bind(Cmd::AddTab, [&] { onAddTab(window); });
    commands.bind(Cmd::CloseTab, [&, meant] { document.closeTab(meant()); });
    commands.bind(Cmd::CloseOtherTabs, [&, meant] { document.closeOtherTabs(&meant()); });
    commands.bind(Cmd::MoveTabToNewWindow, [&, meant] { window.tabDrags().tearOff(meant(), QCursor::pos()); });
    // With null there is no tab to spare.
    commands.bind(Cmd::CloseAllTabs, [&] { document.closeOtherTabs(nullptr); });
    commands.bind(Cmd::ShowTabList, [&] { showTabList(window); });
    QObject::connect(&tabs, &CMyTabCtrl::tabCloseRequested, &window, [&](int index) {
        // The index is turned into a tab at once: finishing a name may change the tabs, and the
        // same index could then close another one.
        const std::weak_ptr<TabData> wanted = document.tabs()[static_cast<size_t>(index)];
        TabData* const open = NameField::finishTyping() ? document.findTab(wanted) : nullptr;
        if (open) document.closeTab(*open);
    });
    QObject::connect(&tabs, &QWidget::customContextMenuRequested, &window,
                     [&, menuTab](const QPoint& place) { showTabMenu(window, place, *menuTab); });
    const std::pair<const char*, int> keys[] = {
        {"Ctrl+Tab", 1}, {"Ctrl+Shift+Tab", -1}, {"Ctrl+PgDown", 1}, {"Ctrl+PgUp", -1}};
    for (const auto& [key, by] : keys) {
        QObject::connect(new QShortcut(QKeySequence(key), &window), &QShortcut::activated, &window,
                         [&, step = by] { tabs.step(step); });
    }
}
