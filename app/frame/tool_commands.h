#pragma once

class CMainFrame;

// Properties, and the commands that hand the archive or its entries to a tool or to another program.
void BindToolCommands(CMainFrame& window);
