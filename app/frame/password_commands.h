#pragma once

class CMainFrame;

// The command that opens the password manager.
void BindPasswordCommands(CMainFrame& frame);
