#pragma once

#include <QWidget>

// Asks where the log goes and writes it there, on its own or behind what the file holds already: UTF-16 with the time
// in front and a line of equals signs behind it. Failures are told.
void SaveLogToFile(QWidget* owner, const QString& text);

// One saved log, without the mark that a new file begins with.
std::string LogFileBlock(const QString& text, const QString& time);
