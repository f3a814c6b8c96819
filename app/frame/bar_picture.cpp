/*
 * Paints one tiled picture behind the tool bars of a window: read() loads it and hooks an event
 * filter onto the bars, and the filter draws picture and handle instead of the style, unless the
 * picture is null.
 */
#include "app/frame/bar_picture.h"

#include <QEvent>
#include <QMainWindow>
#include <QStyleOptionToolBar>
#include <QStylePainter>
#include <QToolBar>

#include "app/core/pictures.h"
#include "common/settings/profile.h"

BarPicture::BarPicture(QMainWindow& window) : QObject(&window), m_window(window) {
    read();
}

void BarPicture::read() {
    const std::string file = GetProfileString({"Themes", "RebarBkImg"});
    m_picture = file.empty() ? QPixmap() : QPixmap::fromImage(LoadPictureFile(file));
    for (QToolBar* bar : m_window.findChildren<QToolBar*>(Qt::FindDirectChildrenOnly)) {
        // Qt keeps a repeated filter once, so read() may run again.
        bar->installEventFilter(this);
        bar->update();
    }
}

// The style would cover the picture, so the bar is painted here with its handle.
bool BarPicture::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() != QEvent::Paint || m_picture.isNull()) return false;
    auto* bar = static_cast<QToolBar*>(watched);
    QStylePainter painter(bar);
    // The offset joins the tiles of neighbouring bars: a docked bar at x 200 starts 200 pixels
    // into the picture.
    painter.drawTiledPixmap(bar->rect(), m_picture, bar->isFloating() ? QPoint() : bar->pos());
    if (!bar->isMovable()) return true;
    QStyleOptionToolBar handle;
    handle.initFrom(bar);
    handle.features = QStyleOptionToolBar::Movable;
    handle.state.setFlag(QStyle::State_Horizontal, bar->orientation() == Qt::Horizontal);
    handle.rect = bar->style()->subElementRect(QStyle::SE_ToolBarHandle, &handle, bar);
    painter.drawPrimitive(QStyle::PE_IndicatorToolBarHandle, handle);
    return true;
}
