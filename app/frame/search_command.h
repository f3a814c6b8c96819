#pragma once

class CMainFrame;

// The search in archives: one window for each main window, which goes with it.
void BindSearchCommand(CMainFrame& frame);

// After that command, for a menu about the shown folder: what is in it is searched at once.
void StartFolderSearch(CMainFrame& frame);
