#pragma once

class CFromExt;

// Requests for the tools that the window has as commands, too. Each tells every failure and gives the exit code.
int DecodeFromShell(CFromExt& job);
int ConvertJisFromShell(CFromExt& job);
int ExpandFromShell(CFromExt& job);
int HashFromShell(CFromExt& job);
int RunSetupFromShell(CFromExt& job);
int CommandDialogFromShell(CFromExt& job);
