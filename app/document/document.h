#pragma once

#include <QObject>
#include <memory>
#include <string>
#include <vector>

#include "app/archiver/operation.h"
#include "app/document/tab.h"

// The archives of one window and what is done with them. Only its own operations change it; frame and views ask it and
// listen to its signals. All of it belongs to the window's thread.
class CKAVORODoc : public QObject {
    Q_OBJECT
public:
    explicit CKAVORODoc(QObject* parent = nullptr);
    ~CKAVORODoc() override;

    // Tabs in the order of the tab bar; never empty. Switching works at any time, also while an operation runs.
    const std::vector<std::unique_ptr<TabData>>& tabs() const { return m_tabs; }
    TabData& current() const { return *m_current; }
    TabData& addTab();                           // an empty one behind the current one, not shown yet
    void selectTab(TabData& tab);
    bool closeTab(TabData& tab);                 // refused with a message while an operation works for it

    // The running operation, if any: the document is busy.
    ArcOperation* operation() const { return m_operation; }
    void cancelOperation();                      // Esc, the button of the progress

    // Reads the archive into the tab, which keeps what it had when that fails. The user has been told when it is false.
    bool openArchive(const std::string& path, TabData& tab);
    bool openArchive(const std::string& path) { return openArchive(path, *m_current); }
    // For archives that other programs hand over: in a tab of its own, after the running operation.
    void openWhenIdle(const std::string& path);
    bool refresh(TabData& tab);                  // reads the same archive again; selection and open folders stay
    bool refresh(TabData& tab, ArcOperation& running);

    // For the window's close event. False while an operation runs: it is asked to stop, and closeWanted comes when it
    // has ended.
    bool mayClose();

signals:
    void tabsChanged();
    void currentChanged();
    void listingChanged(TabData* tab);           // another table, or the archive is another one
    void busyChanged();                          // an operation began or ended; ask operation()
    void operationChanged();                     // its progress, name or status
    void logWanted(const QString& log);          // to be shown in the log window
    void closeWanted();                          // the window should close now

private:
    friend struct RunningOperation;
    size_t placeOf(const TabData& tab) const;
    bool load(TabData& tab, ArcFile file, ArcOperation& running);
    void begin(ArcOperation& operation);
    void end();
    void afterOperation();

    std::vector<std::unique_ptr<TabData>> m_tabs;
    TabData* m_current;
    ArcOperation* m_operation = nullptr;
    std::vector<std::string> m_waiting;          // archives that came while busy
    bool m_closing = false;                      // the window was to be closed while busy
};
