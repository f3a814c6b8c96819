#pragma once

#include <string>

#include "app/operations/extract_command.h"

class CMainFrame;

// Taking entries out of the archive: the Extract command, folders used before and the address bar.
void BindExtractCommands(CMainFrame& window);

// What the commands mean: the selection of the list, or the folder chosen in the tree. Neither: everything.
ArcSelection MeantSelection(CMainFrame& window);
// The address bar's folder while it is shown. Empty, and a message, when that cannot be one.
std::string MakeDestPath(CMainFrame& window);
enum class Extracted { Meant, All };
// An empty folder does nothing. Edits that the user has put off are offered first, and his Cancel ends it.
void ExtractTo(CMainFrame& window, const std::string& folder, Extracted what, ExtractWay way);
