#pragma once

class CMainFrame;

// The search in archives: one window for each main window, which goes with it.
void BindSearchCommand(CMainFrame& frame);

// Closes its window, too. The search may have to be waited for, while events go on: the main window must still be
// whole.
void EndSearch();

// After that command, for a menu about the shown folder: what is in it is searched at once.
void StartFolderSearch(CMainFrame& frame);
