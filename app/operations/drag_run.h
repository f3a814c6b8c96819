#pragma once

#include <QPixmap>
#include <functional>

class QMimeData;
class QWidget;

// One drag that begins in this program, until the mouse is released or Esc pressed.
struct DragRun {
    QWidget* source;
    QMimeData* data;  // goes with the drag
    QPixmap picture = {};
    // Called when another program is about to get the data. False: it gets nothing.
    std::function<bool()> prepare = {};
    std::function<void()> stopPreparing = {};  // Esc
    bool preparesForOwnWindows = false;        // they get files, too, and no entries

    struct End {
        Qt::DropAction action = Qt::IgnoreAction;  // what the one who took it does with it
        bool isReleased = false;                   // false: cancelled
        bool wantsMove = false;                    // Shift was held at the end, without Ctrl
        bool isInterrupted = false;                // by a question, or for too long, while the data was prepared
    };
    End run(Qt::DropActions allowed);
};

// What hangs under the mouse: an icon and a name.
QPixmap DragPicture(const QWidget& source, const QIcon& icon, const QString& text);
