/*
 * Loads a picture from the settings and paints it tiled or centred; until read() has found one,
 * paint() does nothing.
 */
#include "app/views/list_background.h"

#include <QPainter>

#include "app/core/pictures.h"
#include "common/settings/profile.h"

void ListBackground::read() {
    const std::string file = GetProfileString({"Themes", "ViewBkImg"});
    m_isTiled = GetProfileInt({"Themes", "Style"}) != 0;
    m_picture = file.empty() ? QPixmap() : QPixmap::fromImage(LoadPictureFile(file));
}

void ListBackground::paint(QPainter& painter, const QRect& area) const {
    if (m_picture.isNull()) return;
    if (m_isTiled) {
        painter.drawTiledPixmap(area, m_picture);
    } else {
        // Keeps its own size: a picture larger than the area extends past its edges.
        QRect place = m_picture.rect();
        place.moveCenter(area.center());
        painter.drawPixmap(place, m_picture);
    }
}
