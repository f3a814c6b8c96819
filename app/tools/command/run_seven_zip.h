#pragma once

#include <QString>
#include <string>

class QWidget;

constexpr const char* SevenZipProgram = "7z";

// Runs one typed command in that folder, with progress, and passes the program's questions on to the user. The output
// is shown in the log window when it is wanted and when the program has failed. An empty command gives the usage.
void RunSevenZip(QWidget* owner, const QString& command, const std::string& folder, bool showLog);
