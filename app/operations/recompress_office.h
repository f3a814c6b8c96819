#pragma once

#include <functional>
#include <string>

class QWidget;
struct ArcOperation;

// Makes a copy of an Office document with smaller pictures, as the settings say; the document is only read. Gives the
// copy: "[recomp] name.docx" in that folder, or the next free name. Empty: it was cancelled, or the user has been told
// why not. `appears` hears of it before it is there.
std::string RecompressDocument(QWidget* owner, const std::string& document, const std::string& folder,
                               ArcOperation& operation,
                               const std::function<void(const std::string& copy)>& appears = {});
