#include <unistd.h>

#include <QApplication>
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <memory>

#include "app/shellops/caller.h"
#include "app/shellops/requests.h"
#include "app/start/program.h"
#include "common/base/standard_streams.h"
#include "common/look/qt_messages.h"
#include "common/process/launch.h"
#include "common/text/terminal.h"

// Qt gets no arguments: it would take some for itself and damage names that are no UTF-8.
int main(int count, char** arguments) {
    OpenStandardStreams();
    HearOfEndedPrograms();
    LeaveUnreadableTerminal();
    // Registered first, it runs last.
    std::atexit(EndLikeInterrupted);
    std::signal(SIGXFSZ, SIG_IGN);  // a file that may not grow any more is told like a full disk
    const std::vector<std::string> given(arguments + 1, arguments + count);
    const TerminalGuard output(std::cout, isatty(STDOUT_FILENO)), errors(std::cerr);
    const auto isSet = [](const char* name) { return !qEnvironmentVariableIsEmpty(name); };
    const bool hasDisplay = (isSet("DISPLAY") || isSet("WAYLAND_DISPLAY")) && !AnswersOnTerminal(given);
    // Launchers of GNOME give the token that brings a window to the front under a name that GTK clears, which Qt loads
    // for the look, and that Qt does not read.
    if (isSet("WAYLAND_DISPLAY") && !isSet("XDG_ACTIVATION_TOKEN") && isSet("DESKTOP_STARTUP_ID"))
        qputenv("XDG_ACTIVATION_TOKEN", qgetenv("DESKTOP_STARTUP_ID"));
    FilterQtMessages();
    int qtCount = 1;
    std::unique_ptr<QCoreApplication> qt;
    if (hasDisplay)
        qt = std::make_unique<QApplication>(qtCount, arguments);
    else
        qt = std::make_unique<QCoreApplication>(qtCount, arguments);
    return Program(hasDisplay).run(given);
}
