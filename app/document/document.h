#pragma once

#include <QObject>
#include <memory>
#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"

// The archives of one window and what is done with them. Only its own operations change it; frame and views ask it and
// listen to its signals. All of it belongs to the window's thread.
class CKAVORODoc : public QObject {
    Q_OBJECT
public:
    // Asked before an archive with unsaved work leaves its tab; false keeps it there.
    using ReleaseQuestion = bool (*)(TabData& tab, ArcOperation& operation);
    explicit CKAVORODoc(ReleaseQuestion mayRelease);
    ~CKAVORODoc() override;

    // Tabs in the order of the tab bar; never empty. Switching works at any time, also while an operation runs.
    const std::vector<std::unique_ptr<TabData>>& tabs() const { return m_tabs; }
    TabData& current() const { return *m_current; }
    TabData* findTab(const std::string& path) const;  // null: no tab shows that archive
    size_t placeOf(const TabData& tab) const;
    bool isFull() const;  // as many tabs as the setting MaxTab allows
    TabData& addTab();    // an empty one after all others, not shown yet
    void selectTab(TabData& tab);
    void moveTab(size_t from, size_t to);
    // Asks about what would be lost and lets the archive go. False when the user wants to keep it, or with a message
    // while an operation works for it. The last tab stays, empty.
    bool closeTab(TabData& tab);
    bool closeOtherTabs(const TabData* kept);  // null: all of them; stops at the first one that stays

    // The running operation, if any: the document is busy.
    ArcOperation* operation() const { return m_operation; }
    void cancelOperation();  // Esc, the button of the progress
    // Whether commands mean the list's selection; else the folder chosen in the tree.
    bool listFocus() const { return m_bListFocus; }
    void setListFocus(bool list) { m_bListFocus = list; }

    // Reads the archive into the tab, which keeps what it had when that fails or the user wants to keep it. The user
    // has been told when it is false.
    bool openArchive(const std::string& path, TabData& tab);
    bool openArchive(const std::string& path) { return openArchive(path, *m_current); }
    // For archives that come while an operation runs: openWanted follows when it has ended.
    void openWhenIdle(const std::string& path, const std::string& inside = {});
    bool refresh(TabData& tab);  // reads the same archive again; selection and open folders stay
    bool refresh(TabData& tab, ArcOperation& running);
    bool refreshIfChanged(TabData& tab);  // false: the archive's file is as it was, or cannot be read now
    // What every operation that may have changed an archive ends with: the tab shows what came of it, and has no
    // archive any more when the file went with its last entry.
    void RefreshAfterChange(TabData& tab, ArcOperation& running);
    // The tab's archive lies elsewhere now; RefreshAfterChange follows.
    void showMoved(TabData& tab, const std::string& path);
    // Gives an empty tab a new archive that nobody has saved yet; its file comes with the first entry. False: told why.
    // `name` is for formats that name their one entry after the file.
    bool startNewArchive(TabData& tab, ArchiveTypeCode type, const std::string& name = {});

    // For the window's close event: asks about every tab. False when the user wants to keep one, and while an operation
    // runs: it is asked to stop, and closeWanted comes when it has ended.
    bool mayClose();

signals:
    void tabsChanged();
    void currentChanged();
    void listingChanged(TabData* tab);                         // another table, or the archive is another one
    void busyChanged();                                        // an operation began or ended; ask operation()
    void operationChanged();                                   // its progress, name or status
    void logWanted(const std::string& log, LogCounts counts);  // to be shown in the log window
    void openWanted(const std::string& path, const std::string& inside);  // an archive that had to wait
    void closeWanted();                                                   // the window should close now

private:
    friend struct RunningOperation;
    struct Waiting {
        std::string path, inside;
    };
    bool letGo(TabData& tab);
    bool askAboutUnsaved(TabData& tab);
    std::string freeTitle() const;
    bool load(TabData& tab, ArcFile file, ArcOperation& running);
    void begin(ArcOperation& operation);
    void end();
    void afterOperation();

    ReleaseQuestion m_mayRelease;
    std::vector<std::unique_ptr<TabData>> m_tabs;
    TabData* m_current;
    ArcOperation* m_operation = nullptr;
    std::vector<Waiting> m_waiting;  // archives that came while busy
    bool m_bListFocus = true;
    bool m_closing = false;  // the window was to be closed while busy
};
