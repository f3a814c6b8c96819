#pragma once

#include <string>
#include <vector>

class CMainFrame;

// Commands that change archives: add, delete, rename, new items, encryption, time, another name, pieces.
void BindChangeCommands(CMainFrame& window);

// Tells why the shown archive cannot be changed. False: it can, or its disk does not say.
bool TellRefusedChange(CMainFrame& window);

// Into the shown folder; an empty tab gets a new archive for them. False: not everything is there.
bool AddFiles(CMainFrame& window, const std::vector<std::string>& files, bool move = false);
