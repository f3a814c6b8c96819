#pragma once

#include <QUrl>
#include <string>
#include <vector>

class QWidget;

// The scanning service on the web knows files by their SHA-256. Only the service's own uploader sends it a file.

QUrl VirusReportAddress(const QString& sha256);

// Opens the file's page in the browser, after a question.
void OfferVirusReport(QWidget* owner, const std::string& file);

// The scanner that the user has set (Editor/ScanProgram), with options that were written behind it. Empty: none is set,
// or it is not there.
std::vector<std::string> FindVirusScanner();

// Hands the file to the scanner when that is the service's uploader. False: it is not.
bool StartVirusUploader(QWidget* owner, const std::string& file);
