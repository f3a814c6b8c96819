#pragma once

#include <QCborMap>
#include <QMainWindow>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/document/document.h"
#include "app/frame/command_table.h"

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

    CKAVOROApp& application() { return m_application; }
    CKAVORODoc& document() { return m_document; }
    CommandTable& commands() { return m_commands; }
    CMainToolBar& toolBar() { return *m_toolBar; }
    CMyDlgBar& addressBar() { return *m_addressBar; }
    CMyTabCtrl& tabBar() { return *m_tabs; }
    QToolButton& tabListButton() { return *m_tabListButton; }
    CKAVOROTree& tree() { return *m_tree; }
    CKAVOROView& list() { return *m_list; }
    NotificationIcon& notification() { return *m_notification; }
    ArchiveTransfers& transfers() { return *m_transfers; }
    TabDrags& tabDrags() { return *m_tabDrags; }
    bool hasTabs() const { return m_tabMode; }  // else each archive takes the place of the last

    // Beside another window it stands a little lower and to the right, and stores no place of its own.
    void place(const std::optional<QRect>& wish, const std::optional<QRect>& otherWindow = {});
    // The first archive goes into the current tab when that is empty, every other one into a tab of its own; without
    // tabs each takes the place of the last. An archive that is open already is shown. All of them wait for the end of
    // an operation, a dialog or a menu.
    void openArchives(const std::vector<std::string>& archives, const ArcName& inside = {});
    // Whether it can be shown without the loss of something unsaved, or of the tabs that came before it at the same
    // time.
    bool hasRoomFor(const std::string& given, size_t cameBefore = 0) const;
    void openFolder(uint32_t folder);  // ArcEntryMap::None: the top
    // In the status bar, until something is selected. While an operation runs, at its end.
    void showOutcome(const QString& text);
    QCborMap answerInstance(const QCborMap& request);

protected:
    bool event(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    QMenu* createPopupMenu() override;  // of the bars

private:
    void arrange();
    void connectDocument();
    void readSettings();
    void showTab();
    void showBusy();
    enum class OpenPlace { OwnTab, Behind, Here };  // Behind: a tab that is not shown; Here: in place of what is shown
    void openArchive(const std::string& given, const ArcName& inside, OpenPlace place = OpenPlace::OwnTab);
    bool isIdle() const { return !m_document.operation(); }
    std::vector<std::string> openPaths() const;  // the current one first

    // instance_requests.cpp: what other running programs ask
    QCborMap tellState(const QCborMap& request);
    QCborMap closeLater(const QCborMap& request);
    QCborMap giveTab(const QCborMap& request);
    QCborMap takeArchive(const QCborMap& request);
    void openAtRest(const QCborMap& request, const std::string& archive, OpenPlace place);

    // bars.cpp: what comes back at the next start
    void restoreBars();
    void saveSettings() const;
    static bool wantsTabs();
    void setTabMode(bool tabs);
    void bindBarCommands();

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
    std::set<std::string> m_arriving;  // from other programs, and not opened yet
    QString m_outcome;                 // of the last operation
    QString m_selected;                // what the list says of its selection
    bool m_tabMode = true;
    bool m_besideOther = false;
};
