/*
 * Holds an AtWork object for as long as the menu is open.
 */
#include "common/look/run_menu.h"

#include <QMenu>

#include "common/look/at_work.h"

QAction* RunMenu(QMenu& menu, const QPoint& place) {
    const AtWork choosing(AtWork::User);
    return menu.exec(place);
}
