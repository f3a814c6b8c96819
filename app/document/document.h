#pragma once

#include <QCborMap>
#include <QObject>
#include <atomic>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "app/archiver/tab.h"
#include "app/document/closed_copies.h"
#include "common/look/at_work.h"

// The archives of one window and what is done with them. Only its own operations change it; frame and views ask it and
// listen to its signals. All of it belongs to the window's thread.
class CKAVORODoc : public QObject {
    Q_OBJECT
public:
    // Asked before an archive with unsaved work leaves its tab; false keeps it there.
    using ReleaseQuestion = bool (*)(const CKAVORODoc& document, TabData& tab, ArcOperation& operation);
    explicit CKAVORODoc(ReleaseQuestion mayRelease);
    ~CKAVORODoc() override;

    // Tabs in the order of the tab bar; never empty. Switching works at any time, also while an operation runs.
    const std::vector<std::shared_ptr<TabData>>& tabs() const { return m_tabs; }
    TabData& current() const { return *m_current; }
    TabData* findTab(const std::string& path) const;  // null: no tab shows that archive
    // The tab whose archive was renamed or moved to that path since, as in a file manager. Null also while an operation
    // runs, which may work for it.
    TabData* findRenamed(const std::string& path) const;
    // Archives that have exchanged their names since they were read, as levels in another order, stay in their tabs
    // when editors have something of them, which would else go into the wrong one. To be asked before a list is read
    // again: that forgets where it came from. So do those that followRenamed finds. False: there are none.
    bool followExchanged();
    // Archives whose files have only got other names or folders, as FindRenamed tells, stay in their tabs, which go on
    // with these. False: there are none. Without an answer yet it waits for the disks, half a second at most, and with
    // a `shown` tab only for that one's, unless its file is missing.
    bool followRenamed(const std::map<std::string, std::string>& renamed);
    bool followRenamed(const TabData* shown = nullptr);
    std::vector<ArcFile> listedArchives() const;  // with their stamps then, for FindRenamed
    size_t placeOf(const TabData& tab) const;
    TabData* findTab(const std::weak_ptr<TabData>& meant) const;  // null: it has been closed meanwhile
    // The setting MaxTab limits them. Beyond it an empty tab makes room, else the first whose archive can go without a
    // question; never the shown one, nor one of the last `newest`, which came together with the one to add. `arriving`
    // others are about to get a tab.
    bool mayAddTab(size_t newest = 0, size_t arriving = 0) const;
    void closeSurplusTab(const TabData* kept = nullptr);  // after a new one has been filled
    TabData& addTab();                                    // an empty one after all others, not shown yet
    // The shown tab, whose file has vanished, and the others that lost theirs and hold nothing unsaved.
    std::vector<std::shared_ptr<TabData>> lostTabs() const;
    void selectTab(TabData& tab);
    void moveTab(size_t from, size_t to);
    // Asks about what would be lost and lets the archive go. False when the user wants to keep it, or with a message
    // while an operation works for it. A listing is stopped instead, and the tab goes then. The last tab stays, empty.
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
    // Whatever comes from outside changes the window only while nobody is at work in it (AtWork): at once, or as soon
    // as the last one is done, in the order in which it came. `ifClosed` takes its place when the window closes first.
    void whenAtRest(std::function<void()> arrival, std::function<void()> ifClosed = {});
    // The user's own next step, which may end what he was typing. It waits for handlers only.
    void whenIdle(std::function<void()> step);
    void openWhenIdle(const std::string& path, const std::string& inside = {});  // openWanted follows
    bool refresh(TabData& tab);  // reads the same archive again; selection and open folders stay
    bool refresh(TabData& tab, ArcOperation& running);
    bool refreshIfChanged(TabData& tab);  // false: the archive's file is as it was, or cannot be read now
    bool refreshIfChanged(TabData& tab, const FileStamp& now);  // for who has looked at the file already
    // Looks at the archive's file, whose disk may sleep or be gone: the window lives on meanwhile, and the tab stays.
    FileStamp lookAtFile(TabData& tab);
    // What every operation that may have changed an archive ends with: the tab shows what came of it, and has no
    // archive any more when the file went with its last entry.
    void RefreshAfterChange(TabData& tab, ArcOperation& running);
    // The tab's archive lies elsewhere now; RefreshAfterChange follows. Commands call GoOnWith.
    void showMoved(TabData& tab, const std::string& path) const;
    // Gives an empty tab a new archive that nobody has saved yet; its file comes with the first entry. False: told why.
    // `name` is for formats that name their one entry after the file.
    bool startNewArchive(TabData& tab, ArchiveTypeCode type, const std::string& name = {});

    // Archives that were opened from inside another one stay open when its work folder goes. Later changes have no
    // parent to go to, so they count as unsaved from then on. `closing` is the archive of that folder; null: another
    // window has it, whose `request` this is. False: one of them is being worked on.
    bool detachInnerArchives(const std::string& folder, const TabData* closing = nullptr, const QCborMap& request = {});

    ClosedCopies& closedCopies() { return m_closedCopies; }
    const ClosedCopies& closedCopies() const { return m_closedCopies; }
    void leaveCopies(TabData& closed);  // to the closed ones; what open archives need of them stays
    // The same for a tab that goes. What its format does not take back is left to the archive that it was made from,
    // which may be open in another tab.
    void leaveAllCopies(TabData& closing, bool mayTabsGetThem);
    void giveCopies(TabData& open, TabData& closed);  // to the tab that shows their archive now
    // The archive of that work folder is closed, perhaps in another window. What editors have of entries that have
    // moved to archives which are open here stays for those.
    void holdCopies(const std::string& folder) const;

    // For the window's close event: asks about every tab. False when the user wants to keep one or is in a dialog or a
    // menu, and while an operation runs: it is asked to stop, and the next try closes the window.
    bool mayClose();
    // Whether something goes on, or closing now would lose something.
    bool holdsWork() const;
    // The window is closed. Nothing that waits is begun now: an operation would keep the program from ending, and
    // nobody could see it any more.
    void noteClosed();
    // What arrives now belongs into another window.
    bool isClosing() const { return m_askingToClose || m_closed; }

signals:
    void tabsChanged();
    void currentChanged();
    void listingComes(TabData* tab);                           // it is read, and about to replace the tab's table
    void listingChanged(TabData* tab);                         // another table, or the archive is another one
    void busyChanged();                                        // an operation began or ended; ask operation()
    void operationChanged();                                   // its progress, name or status
    void stopWanted();                                         // the user has had enough of what runs
    void logWanted(const std::string& log, LogCounts counts);  // to be shown in the log window
    void openWanted(const std::string& path, const std::string& inside);  // an archive that had to wait
    // By another program, and its tab shows it under that name.
    void archiveRenamed(const std::string& before, const std::string& now);

private:
    friend struct RunningOperation;
    struct Waiting {
        AtWork::Who whom;  // User: for everybody; Handler: for handlers only
        std::function<void()> next;
        std::function<void()> ifClosed;
        bool mayGoOn() const { return whom == AtWork::User ? !AtWork::isAnybody() : !AtWork::isHandler(); }
    };
    bool closeAll(std::vector<std::shared_ptr<TabData>> closing);
    bool letGo(TabData& tab);
    bool detachInOtherWindows(TabData& tab);
    bool askAboutUnsaved(TabData& tab);
    bool needsFolder(const std::string& folder) const;  // one of the open archives
    std::string freeTitle() const;
    TabData* spareTab(const TabData* kept = nullptr, size_t newest = 0) const;
    bool load(TabData& tab, ArcFile file, ArcOperation& running);
    void begin(ArcOperation& operation);
    void end();
    void wait(Waiting one);
    void goOn();

    ReleaseQuestion m_mayRelease;
    std::vector<std::shared_ptr<TabData>> m_tabs;
    TabData* m_current;
    ClosedCopies m_closedCopies;
    ArcOperation* m_operation = nullptr;
    std::vector<Waiting> m_waiting;
    QMetaObject::Connection m_turns;      // of the event loop, while something waits
    const TabData* m_listed = nullptr;    // its archive is being read
    const TabData* m_released = nullptr;  // all is saved, and only the other windows are still being asked
    bool m_bListFocus = true;
    bool m_closed = false;
    bool m_askingToClose = false;  // the window closes unless the user wants to keep something
    // The disks are being asked about the files of all tabs, which a dead one never answers.
    std::shared_ptr<std::atomic<bool>> m_isLookingAtAll = std::make_shared<std::atomic<bool>>(false);
};
