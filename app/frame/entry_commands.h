#pragma once

#include <cstdint>

class CMainFrame;

// What the main window does with single entries: open, run, expand. And with the whole archive: test.
void BindEntryCommands(CMainFrame& window);

// Shows a folder and opens a file. A link is shown where it leads; one that leads out of the archive is opened as the
// file it became.
void OpenEntry(CMainFrame& window, uint32_t entry);
