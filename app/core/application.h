#pragma once

#include <QObject>
#include <memory>
#include <string>
#include <vector>

#include "app/frame/recent_files.h"
#include "common/files/descriptor.h"

class CMainFrame;
class InstanceChannel;

// Starts and ends the program and holds what belongs to no window.
class CKAVOROApp : public QObject {
    Q_OBJECT

public:
    static QString title() { return "Kavoro"; }
    static QString version();

    // With a display a QApplication lives; without one a QCoreApplication is enough.
    explicit CKAVOROApp(bool hasDisplay);
    ~CKAVOROApp() override;

    int run(const std::vector<std::string>& arguments);  // as bytes; gives the exit code

    bool hasDisplay() const { return m_hasDisplay; }
    CMainFrame* mainWindow() const { return m_window; }
    CMyRecent& recentFiles() { return m_recent; }
    static QString webBase();  // the maker's pages; empty when the build names no host
    void showAbout();

signals:
    void settingsApplied();

private:
    void startLook();
    int runWindow(const struct StartWishes& wishes);
    void watchSignals();
    void end();

    bool m_hasDisplay;
    bool m_signalled = false;  // ended from outside: nobody could be asked, so the work folder stays
    CMyRecent m_recent;
    CMainFrame* m_window = nullptr;
    std::unique_ptr<InstanceChannel> m_channel;
    Descriptor m_startLock;  // held until this program can be found, or has handed its archive over
};
