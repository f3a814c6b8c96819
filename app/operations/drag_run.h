#pragma once

#include <QPixmap>
#include <QString>
#include <functional>

class QMimeData;
class QWidget;

// One drag that begins in this program, until the mouse is released or Esc pressed.
//
// Most drags never need files for other programs, so these are made late:
// - Under X11 when the mouse is released over another program, which hears of the drop once they are ready.
// - Wayland does not tell of the release. There they are made for the first program that asks, even if the mouse only
//   passes over it, and its answer waits for them. Whoever asks meanwhile gets names that lead nowhere until then.
//   KDE's programs don't wait that long, and tell a folder instead: see ToldFolder.
// Who dropped too early is asked to drag once more, and the next drag finds the files ready.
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
        QString place = {};                        // where a ToldFolder wants the data, which is prepared
    };
    End run(Qt::DropActions allowed);
};

// What hangs under the mouse: an icon and a name.
QPixmap DragPicture(const QWidget& source, const QIcon& icon, const QString& text);
