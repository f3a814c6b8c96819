#include <QApplication>

#include "app/core/application.h"

// Qt gets no arguments: it would take some for itself and damage names that are no UTF-8.
int main(int count, char** arguments) {
    const std::vector<std::string> given(arguments + 1, arguments + count);
    const bool hasDisplay = CKAVOROApp::preparePlatform();
    int qtCount = 1;
    QApplication qt(qtCount, arguments);
    return CKAVOROApp(hasDisplay).run(given);
}
