#include <QApplication>
#include <cstdlib>
#include <iostream>
#include <memory>

#include "app/shellops/requests.h"
#include "app/start/program.h"
#include "common/text/terminal.h"

namespace {

QtMessageHandler printMessage;

// Some sessions have no runtime folder, like those of sudo. Qt goes on without one, and need not tell everybody.
void tellMessage(QtMsgType type, const QMessageLogContext& context, const QString& text) {
    // A display that is named but gone, as in a terminal that outlived its session. Qt would end with a core dump.
    if (type == QtFatalMsg && text.contains("no Qt platform plugin could be initialized")) {
        std::cerr << "Kavoro: ディスプレイに接続できません。DISPLAY と WAYLAND_DISPLAY を確認してください。"
                  << std::endl;
        std::_Exit(1);
    }
    if (!text.startsWith("QStandardPaths: XDG_RUNTIME_DIR not set")) printMessage(type, context, text);
}

}  // namespace

// Qt gets no arguments: it would take some for itself and damage names that are no UTF-8.
int main(int count, char** arguments) {
    const std::vector<std::string> given(arguments + 1, arguments + count);
    const TerminalGuard output(std::cout), errors(std::cerr);
    const auto isSet = [](const char* name) { return !qEnvironmentVariableIsEmpty(name); };
    const bool hasDisplay = (isSet("DISPLAY") || isSet("WAYLAND_DISPLAY")) && !AnswersOnTerminal(given);
    printMessage = qInstallMessageHandler(tellMessage);
    int qtCount = 1;
    std::unique_ptr<QCoreApplication> qt;
    if (hasDisplay)
        qt = std::make_unique<QApplication>(qtCount, arguments);
    else
        qt = std::make_unique<QCoreApplication>(qtCount, arguments);
    return Program(hasDisplay).run(given);
}
