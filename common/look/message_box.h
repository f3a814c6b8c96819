#pragma once

#include <QString>
#include <QWidget>
#include <system_error>

#include "common/look/text.h"

// Answers of a message box; closed by its title bar it gives Closed. Callers treat that like Cancel.
namespace Button {
constexpr int Closed = -1, Ok = 1, Cancel = 2, Abort = 3, Retry = 4, Ignore = 5, Yes = 6, No = 7;
}
// What a box shows: one of the button rows, one of the icons, and which button is the default.
namespace Box {
constexpr int OkOnly = 0, OkCancel = 1, AbortRetryIgnore = 2, YesNoCancel = 3, YesNo = 4, RetryCancel = 5;
constexpr int Error = 0x10, Question = 0x20, Warning = 0x30, Information = 0x40;
constexpr int SecondDefault = 0x100, ThirdDefault = 0x200, Help = 0x4000;
}  // namespace Box

struct BoxExtras {
    QString caption;           // else the program's title
    QString helpTopic;         // with Box::Help: opens it and leaves the box open
    QString yes, no;           // other texts for these buttons
    bool timeOut = false;      // presses the default button after Settings/ErrorMsgTimeOut seconds
    bool isSeenFirst = false;  // loses something at a stray press of Enter: LetBeSeenFirst
};

// Every message of every program. A call from a worker is handed to the window thread and waits. Without a display the
// text goes to standard error, and a question with Yes or OK waits for a line on standard input: typed on the terminal,
// or written there by a script. Without such a line it answers Closed, and says so; any other question always does.
int AppMessageBox(const QString& text, int flags = Box::OkOnly, QWidget* owner = nullptr, const BoxExtras& extras = {});
inline int AppMessageBox(Str text, int flags = Box::OkOnly, QWidget* owner = nullptr, const BoxExtras& extras = {}) {
    return AppMessageBox(Tr(text), flags, owner, extras);
}

// An error box with the text, an empty line and the reason in words. Nothing for no error.
void ShowSystemErrorBox(const std::error_code& reason, const QString& text = {}, QWidget* owner = nullptr);
