#pragma once

class CMainFrame;

// The search in archives: one window for each main window, which goes with it.
void BindSearchCommand(CMainFrame& frame);
