#pragma once

#include <QString>
#include <cstdint>
#include <string>
#include <vector>

class CMainFrame;
struct TabData;

// Commands that change archives: add, delete, rename, new items, encryption, time, another name, pieces.
void BindChangeCommands(CMainFrame& window);

// Tells why the shown archive cannot be changed. False: it can, or its disk does not say.
bool TellRefusedChange(CMainFrame& window);

// Gives the entry the name that the user has typed for it. False: that cannot be, and he has been told; `about` comes
// first then.
bool RenameTyped(CMainFrame& window, TabData& tab, uint32_t entry, const QString& typed, const QString& about = {});

// Into the shown folder; an empty tab gets a new archive for them. False: not everything is there.
bool AddFiles(CMainFrame& window, const std::vector<std::string>& files, bool move = false);
