#pragma once

#include <QCborMap>
#include <QMainWindow>
#include <QMenu>
#include <optional>
#include <string>
#include <vector>

#include "app/document/document.h"
#include "app/frame/command_table.h"
#include "app/operations/extract_command.h"

class ArchiveStatusBar;
class ArchiveTransfers;
class CKAVOROApp;
class CKAVOROTree;
class CKAVOROView;
class CMainToolBar;
class CMyDlgBar;
class CMyTabCtrl;
class NotificationIcon;
class QSplitter;
class QToolButton;
class TabDrags;

// The main window: menu, bars, tabs, folder tree and list. What it shows is the document's.
class CMainFrame : public QMainWindow {
    Q_OBJECT

public:
    explicit CMainFrame(CKAVOROApp& application);
    ~CMainFrame() override;

    CKAVORODoc& document() { return m_document; }
    CommandTable& commands() { return m_commands; }
    CKAVOROView& list() { return *m_list; }
    CKAVOROTree& tree() { return *m_tree; }
    CMyDlgBar& addressBar() { return *m_addressBar; }
    NotificationIcon& notification() { return *m_notification; }

    // Beside another window it stands a little lower and to the right, and stores no place of its own.
    void place(const std::optional<QRect>& wish, const std::optional<QRect>& otherWindow = {});
    // The first archive goes into the current tab when that is empty, every other one into a tab of its own; without
    // tabs each takes the place of the last. An archive that is open already is shown. All of them wait for the end of
    // an operation, a dialog or a menu.
    void openArchives(const std::vector<std::string>& archives, const ArcName& inside = {});
    // Into the shown folder; an empty tab gets a new archive for them. False: not everything is there.
    bool addFiles(const std::vector<std::string>& files, bool move = false);
    void openFolder(uint32_t folder);       // ArcEntryMap::None: the top
    void showOutcome(const QString& text);  // in the status bar, until something is selected
    QCborMap answerInstance(const QCborMap& request);

protected:
    bool event(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    QMenu* createPopupMenu() override;  // of the bars

private:
    // main_frame.cpp
    void arrange();
    QWidget* makeTreePane();
    void connectDocument();
    void readSettings();
    void showTab();
    void showBusy();
    void showPlaceholder();
    void updateTitle();
    enum class OpenPlace { OwnTab, Behind, Here };  // Behind: a tab that is not shown; Here: in place of what is shown
    void openArchive(const std::string& given, const ArcName& inside, OpenPlace place = OpenPlace::OwnTab);
    bool hasRoomFor(const std::string& archive, size_t cameBefore = 0) const;
    std::vector<std::string> openPaths() const;  // the current one first
    void showInside(const ArcName& inside);
    void checkSoon();
    void checkArchive();
    void closeLostArchives();
    uint32_t currentFolder();

    // bars.cpp: what comes back at the next start
    void restoreBars();
    void saveSettings() const;
    void writeReopenList(const std::vector<std::string>& archives) const;
    void resetBars();
    void lockBars(bool locked);
    static bool wantsTabs();
    void setTabMode(bool tabs);
    void bindBarCommands();

    // frame_commands.cpp
    CommandTable::Conditions conditions();
    void bindFileCommands();
    void bindEditCommands();
    void bindTabCommands();
    void bindViewCommands();
    void bindDesktopCommands();
    void OnFileOpen();
    void OnAddTab();
    void OnFolderUp();
    void OnEscape();
    void closeSoon();

    // extract_commands.cpp
    void bindExtractCommands();
    ArcSelection selection();
    std::string MakeDestPath();
    void extract(const ArcSelection& what, const std::string& folder, ExtractWay way);
    void OnExtract();
    void ExtractToHistoryDir(const std::string& folder);
    void QuickExtract();
    void OnAddressUp();

    // entry_commands.cpp
    void bindEntryCommands();
    void bindPasswordArchives();
    void openEntry(uint32_t entry);

    // change_commands.cpp
    void bindChangeCommands();
    void OnAdd();
    void OnDelete();
    void OnSplitFile();
    void beginRename();
    bool rename(uint32_t entry, const QString& typed);
    bool renameArchive(const QString& typed);
    void createItem(bool isFolder, const QString& typed);

    void bindListCommands();  // list_commands.cpp
    void bindTreeBranch();

    // frame_menus.cpp
    void makeMenus();
    void makeRecentMenus();
    QList<QAction*> addRecentItems(QMenu& menu, QAction* before);
    void makeDestinationMenu();
    void fillDestinations(QMenu& menu);

    // context_menus.cpp
    void connectPaneMenus();
    void showEntryMenu(const QPoint& place);
    void showFolderMenu(const QPoint& place);
    void showSpaceMenu(const QPoint& place);
    void showPaneMenu(QWidget* pane, const QPoint& place);
    void showTabMenu(const QPoint& place);
    void showTabList();

    bool isIdle() const { return !m_document.operation(); }
    bool hasArchive() const { return !m_document.current().path.empty(); }
    bool hasEntries() const { return m_document.current().entries->size() > 0; }
    bool isChangeable() const;

    CKAVOROApp& m_application;
    CKAVORODoc m_document;
    CommandTable m_commands;
    CMainToolBar* m_toolBar;
    CMyDlgBar* m_addressBar;
    QWidget* m_tabRow;
    CMyTabCtrl* m_tabs;
    QToolButton* m_tabListButton;
    QSplitter* m_panes;
    CKAVOROTree* m_tree;
    QWidget* m_treePane;
    CKAVOROView* m_list;
    ArchiveStatusBar* m_status;
    NotificationIcon* m_notification;
    ArchiveTransfers* m_transfers;
    TabDrags* m_tabDrags;
    QList<QAction*> m_recentItems;  // in the File menu
    QList<QAction*> m_passwordItems;
    QString m_outcome;                 // of the last operation
    QString m_selected;                // what the list says of its selection
    std::weak_ptr<TabData> m_menuTab;  // the tab whose menu is open
    bool m_tabMode = true;
    bool m_besideOther = false;
};
