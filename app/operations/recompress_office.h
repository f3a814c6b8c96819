#pragma once

#include <string>

class QWidget;
struct ArcOperation;

// "[recomp] name.docx" in that folder, or the next free name.
std::string RecompressedPath(const std::string& document, const std::string& folder);

// Makes a copy of an Office document with smaller pictures, as the settings say; the document is only read. False: it
// was cancelled, or the user has been told why not.
bool RecompressDocument(QWidget* owner, const std::string& document, const std::string& copy, ArcOperation& operation);
