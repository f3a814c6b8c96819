#include <QApplication>
#include <memory>

#include "app/core/application.h"
#include "app/shellops/requests.h"

// Qt gets no arguments: it would take some for itself and damage names that are no UTF-8.
int main(int count, char** arguments) {
    const std::vector<std::string> given(arguments + 1, arguments + count);
    const auto isSet = [](const char* name) { return !qEnvironmentVariableIsEmpty(name); };
    const bool hasDisplay = (isSet("DISPLAY") || isSet("WAYLAND_DISPLAY")) && !AnswersOnTerminal(given);
    int qtCount = 1;
    std::unique_ptr<QCoreApplication> qt;
    if (hasDisplay) qt = std::make_unique<QApplication>(qtCount, arguments);
    else qt = std::make_unique<QCoreApplication>(qtCount, arguments);
    return CKAVOROApp(hasDisplay).run(given);
}
