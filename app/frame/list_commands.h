#pragma once

class CMainFrame;

// Commands that concern only list and tree: selection, order, view mode, pictures and open branches.
void BindListCommands(CMainFrame& window);
