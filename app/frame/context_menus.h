#pragma once

class CMainFrame;
class QMenu;

// The menus of the right mouse button in list and tree: of entries, folders and the room beside them.
void ConnectPaneMenus(CMainFrame& window);

QMenu* MakeBarsMenu(CMainFrame& window);  // of the bars; its caller owns it
