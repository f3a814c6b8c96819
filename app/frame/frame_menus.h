#pragma once

class CMainFrame;

// The menu bar and the menus below the buttons of the tool bar. After the commands are bound.
void MakeMenus(CMainFrame& window);
