#pragma once

#include <QString>
#include <functional>

class QLabel;

// A text that looks like a link and is followed by a click or by Enter.
QLabel* LinkLabel(int number, const QString& text, std::function<void()> follow);
// A remark in smaller print below a control; it breaks into lines.
QLabel* NoteLabel(const QString& text);
