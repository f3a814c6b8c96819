#pragma once

#include <QAbstractItemView>
#include <QRubberBand>
#include <QTimer>
#include <cstdint>
#include <functional>
#include <optional>

#include "common/look/at_work.h"

class QDropEvent;

// Decides what may be dropped into a folder of the shown archive, and takes it. ArcEntryMap::None is its top.
class DropTaker {
public:
    virtual Qt::DropAction actionFor(const QDropEvent& event, uint32_t folder) = 0;  // IgnoreAction refuses
    virtual void take(QDropEvent& event, uint32_t folder) = 0;

protected:
    ~DropTaker() = default;
};

// The steps of a drag over a widget, whose events come through a filter. Every drag may enter: of one that is refused
// there Qt tells nothing more, neither that it moves on to a place that takes it, nor that it has left.
class DropSteps : public QObject {
    Q_OBJECT

public:
    using QObject::QObject;

protected:
    bool takeDragEvent(QEvent& event);           // false: it is another one
    virtual void follow(QDropEvent& event) = 0;  // sets the action and accepts or refuses
    virtual void leave() = 0;
    virtual void drop(QDropEvent& event) = 0;  // after leave, and only what was accepted

private:
    std::optional<AtWork> m_atWork;  // from when a drag comes until it has left or is dropped
};

// Leads drops on one view to the folder under the mouse, or else to the shown one. Frames the folder, opens it in a
// tree when the drag rests on it, and scrolls near the edges.
class DropArea : public DropSteps {
    Q_OBJECT

public:
    using FolderAt = std::function<std::optional<uint32_t>(const QModelIndex&)>;
    DropArea(QAbstractItemView& view, DropTaker& taker, FolderAt folderAt, std::function<uint32_t()> shownFolder);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void follow(QDropEvent& event) override;
    void leave() override;
    void drop(QDropEvent& event) override;
    void rest();

    QAbstractItemView& m_view;
    DropTaker& m_taker;
    const FolderAt m_folderAt;
    const std::function<uint32_t()> m_shownFolder;
    QRubberBand* m_frame;
    QTimer m_timer;
    QPersistentModelIndex m_under;
    QPoint m_place;
    uint32_t m_folder = 0;
    int m_rested = 0;  // milliseconds on the same folder
};

// Tells when the user begins to drag the selected rows.
class DragStart : public QObject {
    Q_OBJECT

public:
    // `handle` tells where in a row a drag may begin when it was not selected before; elsewhere the mouse selects.
    DragStart(QAbstractItemView& view, std::function<QRect(const QModelIndex&)> handle);

signals:
    void started();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    QAbstractItemView& m_view;
    const std::function<QRect(const QModelIndex&)> m_handle;
    QPoint m_pressed;
    bool m_isArmed = false;   // the next moves may become a drag
    bool m_hasBegun = false;  // and the button is still held
};
