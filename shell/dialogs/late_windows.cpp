/*
 * Creates the Qt application at the first need and keeps it in the object, unless the process has
 * one already. Repeated calls of start are therefore harmless, and tellError makes one itself
 * before its message.
 */
#include "shell/dialogs/late_windows.h"

#include <QApplication>

#include "common/desktop/dialogs/side_program.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

bool LateWindows::start() {
    if (!QCoreApplication::instance()) m_application = StartSideProgram(m_title, SessionHasDisplay());
    return HasDisplay();
}

void LateWindows::tellError(const std::string& text) {
    start();
    AppMessageBox(WithoutTurns(ToQString(text)), Box::Error);
}
