#pragma once

#include <QPixmap>

class QPainter;

// The picture that a theme puts behind the list.
class ListBackground {
public:
    void read();  // from the settings
    bool isEmpty() const { return m_picture.isNull(); }
    void paint(QPainter& painter, const QRect& area) const;  // the whole area that the list shows

private:
    QPixmap m_picture;
    bool m_isTiled = true;
};
