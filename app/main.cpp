#include <QApplication>
#include <iostream>
#include <memory>

#include "app/shellops/requests.h"
#include "app/start/program.h"
#include "common/base/standard_streams.h"
#include "common/look/qt_messages.h"
#include "common/text/terminal.h"

// Qt gets no arguments: it would take some for itself and damage names that are no UTF-8.
int main(int count, char** arguments) {
    OpenStandardStreams();
    const std::vector<std::string> given(arguments + 1, arguments + count);
    const TerminalGuard output(std::cout), errors(std::cerr);
    const auto isSet = [](const char* name) { return !qEnvironmentVariableIsEmpty(name); };
    const bool hasDisplay = (isSet("DISPLAY") || isSet("WAYLAND_DISPLAY")) && !AnswersOnTerminal(given);
    FilterQtMessages();
    int qtCount = 1;
    std::unique_ptr<QCoreApplication> qt;
    if (hasDisplay)
        qt = std::make_unique<QApplication>(qtCount, arguments);
    else
        qt = std::make_unique<QCoreApplication>(qtCount, arguments);
    return Program(hasDisplay).run(given);
}
