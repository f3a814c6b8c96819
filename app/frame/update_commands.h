#pragma once

class CMainFrame;

// The about box, the home page and the update check; the last two are hidden when the build names no site.
void BindUpdateCommands(CMainFrame& frame);

// Clears away old downloads and, when the settings want it and no other window runs, looks for a newer version on a
// thread of its own. Only a finding is told. Closing the window stops it.
void StartUpdateCheck(CMainFrame& frame);
