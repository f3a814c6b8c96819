#pragma once

#include <QWidget>
#include <functional>
#include <string>
#include <system_error>

// Asks where the log goes and writes it there, on its own or behind what the file holds already: UTF-16 with the time
// in front and a line of equals signs behind it. Failures are told.
void SaveLogToFile(QWidget* owner, const QString& text);

// Its work without questions. A new file begins with a byte order mark, a block behind an old one has none; behind a
// text in UTF-8 it is in UTF-8, too.
QString LogBlock(const QString& text, const QString& time);
bool WriteLogFile(const std::string& path, bool append, QString block, std::error_code& reason);

// The same questions and coding for a log of another layout. The block has "\n" as line end.
using LogBlockMaker = std::function<QString(const QString& time, bool followsAnother)>;
void SaveBlockToLogFile(QWidget* owner, const std::string& proposedName, const LogBlockMaker& makeBlock);

// In the text editor of the settings, else in the desktop's. The user is told when there is none.
void OpenTextFile(QWidget* owner, const std::string& path);
