// The menu bar and the menus below the buttons of the tool bar.

#include <QActionGroup>
#include <QMenuBar>
#include <filesystem>

#include "app/core/application.h"
#include "app/core/confirm_dialog.h"
#include "app/document/extract_place.h"
#include "app/frame/main_frame.h"
#include "app/frame/menu_texts.h"
#include "app/frame/tool_bar.h"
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

constexpr size_t mostDestinations = 20;
constexpr auto viewModes = {Cmd::ViewLargeIcons, Cmd::ViewSmallIcons,     Cmd::ViewList,
                            Cmd::ViewDetails,    Cmd::ViewDetailsFullRow, Cmd::ViewTiles};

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

void bindSwitch(CommandTable& commands, Cmd command, const Setting& setting) {
    commands.bindChecked(
        command, [setting] { WriteProfileInt(setting, !GetProfileInt(setting)); },
        [setting] { return GetProfileInt(setting) != 0; });
}

QMenu* makeViewMenu(CommandTable& commands, QWidget* owner) {
    auto* menu = new QMenu(owner);
    QObject::connect(menu, &QMenu::aboutToShow, &commands, &CommandTable::update);
    menu->addMenu(commands.menuOf(Cmd::ToggleThumbnails));
    menu->addSeparator();
    for (Cmd command : viewModes) menu->addAction(commands.action(command));
    return menu;
}

}  // namespace

void CMainFrame::makeMenus() {
    m_commands.fillMenuBar(menuBar());
    for (QAction* top : menuBar()->actions())
        connect(top->menu(), &QMenu::aboutToShow, &m_commands, &CommandTable::update);
    // The menu bar gives the keyboard back to where it was. A name that was being edited there is gone by then.
    const auto keepKeyboard = [this] {
        if (!focusWidget() || focusWidget() == menuBar())
            (m_document.listFocus() ? static_cast<QWidget*>(m_list) : m_tree)->setFocus();
    };
    connect(menuBar(), &QMenuBar::triggered, this, keepKeyboard, Qt::QueuedConnection);
    groupChoices(m_commands);
    bindPasswordArchives();
    makeRecentMenus();
    makeDestinationMenu();
    m_toolBar->setDropDown(Cmd::NextViewMode, makeViewMenu(m_commands, this));
    connectPaneMenus();
    if (GetProfileInt({"Settings", "RemoveDownloadMenu"})) m_commands.action(Cmd::OpenHomePage)->setVisible(false);
}

// The archives opened last stand in the File menu and below the Open button.
void CMainFrame::makeRecentMenus() {
    QAction* placeholder = m_commands.action(Cmd::OpenRecentArchive);
    QMenu* fileMenu = m_commands.menuOf(Cmd::OpenRecentArchive);
    connect(fileMenu, &QMenu::aboutToShow, this, [this, fileMenu, placeholder] {
        qDeleteAll(m_recentItems);
        m_recentItems = addRecentItems(*fileMenu, placeholder);
        placeholder->setVisible(m_recentItems.isEmpty() && m_application.recentFiles().most() > 0);
    });

    auto* dropDown = new QMenu(this);
    connect(dropDown, &QMenu::aboutToShow, this, [this, dropDown] {
        dropDown->clear();
        QAction* line = dropDown->addSeparator();
        dropDown->addAction(m_commands.action(Cmd::ClearRecentArchives));
        addRecentItems(*dropDown, line);
        m_commands.update();
    });
    const auto offer = [this, dropDown] {
        m_toolBar->setDropDown(Cmd::OpenArchive, m_application.recentFiles().most() > 0 ? dropDown : nullptr);
    };
    offer();
    connect(&m_application, &CKAVOROApp::settingsApplied, this, offer, Qt::QueuedConnection);
    m_commands.bind(Cmd::ClearRecentArchives, [this] {
        const int answer = AppMessageBox(Str::ClearFileMenuHistoryQuestion, Box::OkCancel | Box::Question, this);
        if (answer == Button::Ok) m_application.recentFiles().clear();
    });
}

void CMainFrame::makeDestinationMenu() {
    auto* menu = new QMenu(this);
    connect(menu, &QMenu::aboutToShow, this, [this, menu] { fillDestinations(*menu); });
    m_toolBar->setDropDown(Cmd::Extract, menu);
    m_commands.bind(Cmd::ClearRecentDestinations, [this] {
        if (!GetProfileInt({"Option", "HistDelMsg"}) && ConfirmDlgProc(this) != Button::Ok) return;
        WriteHistory({"DirHistory", "File%d"}, {});
    });
    bindSwitch(m_commands, Cmd::ToggleMakeFolder, {"Option", "MKFolder"});
    bindSwitch(m_commands, Cmd::ToggleOpenAfterExtract, {"Option", "Exploler"});
}

QList<QAction*> CMainFrame::addRecentItems(QMenu& menu, QAction* before) {
    m_application.recentFiles().removeMissing();
    const std::string here = StartFolder();
    QList<QAction*> items;
    for (const std::string& archive : m_application.recentFiles().archives()) {
        constexpr int digits = 10;  // the tenth has the key 0
        const QString key = "&" + QString::number((items.size() + 1) % digits);
        auto* item = new QAction(key + " " + MenuTextOf(CMyRecent::shortPath(archive, here)), &menu);
        item->setStatusTip(OneLine(ToQString(archive)));
        item->setIcon(ArchiveIcon(std::filesystem::path(archive).filename().native()));
        // Opening changes the list that this menu shows, so it waits until the menu has done with its item.
        connect(
            item, &QAction::triggered, this, [this, archive] { openArchives({archive}); }, Qt::QueuedConnection);
        menu.insertAction(before, item);
        items << item;
    }
    return items;
}

// Folders used before, the default one last; each with the archive's own folder when one is wanted.
void CMainFrame::fillDestinations(QMenu& menu) {
    menu.clear();
    const std::string archive = m_document.current().path;
    const std::string usual = WithSlash(DefaultExtractFolder(m_document.current()));
    std::vector<std::string> folders;
    for (const std::string& folder : ReadHistory({"DirHistory", "File%d"})) {
        if (folders.size() + 1 < mostDestinations && WithSlash(folder) != usual) folders.push_back(WithSlash(folder));
    }
    const bool hasHistory = !folders.empty();
    folders.push_back(usual);
    const bool ownFolder = GetProfileInt({"Option", "MKFolder"}) && !archive.empty();
    for (const std::string& folder : folders) {
        const std::string shown = ownFolder ? MakeArchiveFolderPath(archive, folder) : folder;
        QAction* item = menu.addAction(MenuTextOf(shown));
        item->setEnabled(m_commands.action(Cmd::Extract)->isEnabled());
        // Queued, since the item is deleted when the menu is shown again during the extraction.
        connect(
            item, &QAction::triggered, this, [this, folder] { ExtractToHistoryDir(folder); }, Qt::QueuedConnection);
    }
    menu.addSeparator();
    if (hasHistory) {
        menu.addAction(m_commands.action(Cmd::ClearRecentDestinations));
        menu.addSeparator();
    }
    menu.addAction(m_commands.action(Cmd::ToggleMakeFolder));
    menu.addAction(m_commands.action(Cmd::ToggleOpenAfterExtract));
    m_commands.update();
}
