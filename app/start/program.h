#pragma once

#include <QObject>
#include <atomic>
#include <filesystem>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "app/core/application.h"
#include "common/base/descriptor.h"

class CMainFrame;
class InstanceChannel;
struct Cleaning;
struct StartWishes;

// For the very end of the process, with std::atexit: after Ctrl+C it dies of that signal, as it would have without a
// handler. An exit code, whichever it is, lets a shell go on with the next command of the script or loop.
void EndLikeInterrupted();

// One run of the program: it serves the command line, opens the window where one is wanted, and cleans up at the end.
class Program : public QObject {
public:
    // With a display a QApplication lives; without one a QCoreApplication is enough.
    explicit Program(bool hasDisplay);
    ~Program() override;

    int run(const std::vector<std::string>& arguments);  // as bytes; gives the exit code

private:
    void startLook();
    int runWindow(const StartWishes& wishes);
    void rescueLeftWork(CMainFrame& window, const Cleaning& cleaning);
    void watchSignals();
    void end();

    bool m_hasDisplay;
    std::atomic<bool> m_stopsCleaning = false, m_isRescuing = false;
    std::function<void()> m_untold;                 // what the user did not hear while the window closed
    std::set<std::filesystem::path> m_toldInPlace;  // rescued work that could not be moved
    bool m_signalled = false;  // ended from outside: nobody could be asked, so the work folder stays
    CKAVOROApp m_application;
    std::unique_ptr<InstanceChannel> m_channel;
    Descriptor m_startLock;  // held until this program can be found, or has handed its archive over
};
