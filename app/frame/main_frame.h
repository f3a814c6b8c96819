#pragma once

#include <QCborMap>
#include <QMainWindow>
#include <optional>
#include <string>
#include <vector>

#include "app/document/document.h"
#include "app/frame/command_table.h"

class ArchiveStatusBar;
class CKAVOROApp;
class CKAVOROTree;
class CKAVOROView;
class CMyTabCtrl;
class QMenu;
class QSplitter;
class QToolBar;

// The main window: menu, tool bar, tabs, folder tree and list. What it shows is the document's.
class CMainFrame : public QMainWindow {
    Q_OBJECT

public:
    explicit CMainFrame(CKAVOROApp& application);
    ~CMainFrame() override;

    CKAVORODoc& document() { return m_document; }
    CommandTable& commands() { return m_commands; }
    CKAVOROView& list() { return *m_list; }
    CKAVOROTree& tree() { return *m_tree; }

    void place(const std::optional<QRect>& wish);
    // The first archive goes into the current tab when that is empty, every other one into a tab of its own.
    void openArchives(const std::vector<std::string>& archives, const std::string& inside = {});
    void openFolder(uint32_t folder);  // ArcEntryMap::None: the top
    bool extractAll(const std::string& folder);
    QCborMap answerInstance(const QCborMap& request);

protected:
    void closeEvent(QCloseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    void arrange();
    void bindFileCommands();
    void bindEditCommands();
    void bindViewCommands();
    void bindListCommands();
    void fillRecentMenu();

    void OnFileOpen();
    void OnExtract();
    void OnFolderUp();
    void OnEscape();
    void TestArchive();
    void openEntry(uint32_t entry);

    void showTab();
    void showBusy();
    void updateTitle();
    uint32_t currentFolder();
    bool isIdle() const { return !m_document.operation(); }
    bool hasArchive() const { return !m_document.current().path.empty(); }
    bool hasEntries() const { return m_document.current().entries->size() > 0; }

    CKAVOROApp& m_application;
    CKAVORODoc m_document;
    CommandTable m_commands;
    QToolBar* m_toolBar;
    CMyTabCtrl* m_tabs;
    QSplitter* m_panes;
    CKAVOROTree* m_tree;
    CKAVOROView* m_list;
    QMenu* m_recentMenu = nullptr;
    QString m_outcome;  // of the last operation; stands in the status bar until something is selected
    ArchiveStatusBar* m_status;
};
