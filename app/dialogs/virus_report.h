#pragma once

#include <QString>
#include <string>
#include <vector>

class QWidget;

// The scanning service on the web knows files by their SHA-256. Only the service's own uploader sends it a file.

// The question before the browser is sent there; its Help button tells what the service gets to know.
bool MayOpenVirusReport(QWidget* owner);

// The file's page in the browser.
void OpenVirusReportOfDigest(const QString& sha256);
void OpenVirusReportOfFile(const std::string& file);

// The scanner that the user has set (Editor/ScanProgram), with options that were written behind it. Empty: none is set,
// or it is not there.
std::vector<std::string> FindVirusScanner();

// Hands the file to the scanner when that is the service's uploader. False: it is not.
bool StartVirusUploader(QWidget* owner, const std::string& file);
