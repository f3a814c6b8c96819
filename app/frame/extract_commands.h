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
// An empty folder does nothing.
void ExtractTo(CMainFrame& window, const std::string& folder, const ArcSelection& what, ExtractWay way);
