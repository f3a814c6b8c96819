#pragma once

class CKAVOROApp;
class CMainFrame;

// The options dialog and what else concerns the settings as a whole.
void BindOptionsCommands(CMainFrame& frame, CKAVOROApp& application);
