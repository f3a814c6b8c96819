#pragma once

class QAction;
class QMenu;
class QPoint;

// Shows the menu there until the user has chosen, and the command has done its work, or has gone elsewhere (null).
QAction* RunMenu(QMenu& menu, const QPoint& place);
