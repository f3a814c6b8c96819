#pragma once

#include <QObject>
#include <QPixmap>

class QMainWindow;

// Paints the picture of Themes/RebarBkImg behind the tool bars of a window, which owns this object.
class BarPicture : public QObject {
public:
    explicit BarPicture(QMainWindow& window);

    void read();  // from the settings

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QMainWindow& m_window;
    QPixmap m_picture;
};
