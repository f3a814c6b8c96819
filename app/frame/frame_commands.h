#pragma once

class CMainFrame;

// Opening and closing, folders, the window itself, and the way to other programs.
void BindFrameCommands(CMainFrame& window);

// Shows the folder above, with the one that was left selected.
void GoFolderUp(CMainFrame& window);
