#pragma once

class CMainFrame;

// Adding, closing and moving tabs, their menu and the list of all.
void BindTabCommands(CMainFrame& window);
