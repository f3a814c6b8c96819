#pragma once

class CFromExt;

// Requests that open one of the program's own dialogs without a main window. They give the exit code.
int OpenOptionsFromShell(CFromExt& job);
int ShowFindDialogFromCommandLine(CFromExt& job);
