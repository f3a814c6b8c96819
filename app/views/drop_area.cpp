/*
 * Leads drags over an item view to a folder, and tells when a drag out of the view begins.
 * DropSteps sorts the events of a drag into follow, leave and drop. DropArea's follow notes the
 * mouse's place and the folder under it, and a timer started there calls rest, which works from
 * those notes. DragStart is separate: it filters the same kind of viewport's mouse events, from
 * the press over the moves to the release.
 */
#include "app/views/drop_area.h"

#include <QApplication>
#include <QDropEvent>
#include <QMouseEvent>
#include <QScrollBar>
#include <QTreeView>
#include <utility>

namespace {
constexpr int tick = 100, untilOpened = 2000;  // milliseconds
constexpr int edge = 20;                       // where a drag scrolls
}  // namespace

bool DropSteps::takeDragEvent(QEvent& event) {
    switch (event.type()) {
        case QEvent::DragEnter:
            if (!m_atWork) m_atWork.emplace(AtWork::User);
            static_cast<QDropEvent&>(event).acceptProposedAction();
            return true;
        case QEvent::DragMove:
            follow(static_cast<QDropEvent&>(event));
            return true;
        case QEvent::DragLeave:
            m_atWork.reset();
            leave();
            return true;
        case QEvent::Drop:
            m_atWork.reset();
            // Follows once more at the place of the drop itself, so that folder and acceptance are
            // those of this event and not of an earlier move.
            follow(static_cast<QDropEvent&>(event));
            // leave forgets the place under the mouse but must keep m_folder, which drop reads
            // next.
            leave();
            if (event.isAccepted()) drop(static_cast<QDropEvent&>(event));
            return true;
        case QEvent::MouseMove:  // no drag any more: its program has crashed
            m_atWork.reset();
            return false;
        default:
            return false;
    }
}

DropArea::DropArea(QAbstractItemView& view, DropTaker& taker, FolderAt folderAt, std::function<uint32_t()> shownFolder)
    : DropSteps(&view),
      m_view(view),
      m_taker(taker),
      m_folderAt(std::move(folderAt)),
      m_shownFolder(std::move(shownFolder)),
      m_frame(new QRubberBand(QRubberBand::Rectangle, view.viewport())) {
    // Events of the mouse and of drags reach the viewport and not the view itself, so the filter
    // sits there. The frame is the viewport's child too, which lets it take rectangles from
    // visualRect as they are.
    view.viewport()->setAcceptDrops(true);
    view.viewport()->installEventFilter(this);
    m_timer.setInterval(tick);
    connect(&m_timer, &QTimer::timeout, this, &DropArea::rest);
}

bool DropArea::eventFilter(QObject* watched, QEvent* event) {
    return takeDragEvent(*event) || QObject::eventFilter(watched, event);
}

void DropArea::drop(QDropEvent& event) {
    m_taker.take(event, m_folder);
}

void DropArea::follow(QDropEvent& event) {
    m_place = event.position().toPoint();
    const QModelIndex index = m_view.indexAt(m_place);
    const std::optional<uint32_t> folder = index.isValid() ? m_folderAt(index) : std::nullopt;
    // Taken at column 0, so that moving sideways along one row still counts as resting on the same
    // folder.
    const QModelIndex under = folder ? index.siblingAtColumn(0) : QModelIndex();
    if (under != m_under) m_rested = 0;
    m_under = under;
    m_folder = folder ? *folder : m_shownFolder();
    const Qt::DropAction action = m_taker.actionFor(event, m_folder);
    event.setDropAction(action);
    event.setAccepted(action != Qt::IgnoreAction);
    m_frame->setGeometry(m_view.visualRect(under).intersected(m_view.viewport()->rect()));
    m_frame->setVisible(folder && event.isAccepted());
    // Starting a running timer begins its interval anew: rest first comes 100 ms after the latest
    // move.
    m_timer.start();
}

void DropArea::leave() {
    m_timer.stop();
    m_frame->hide();
    m_under = QModelIndex();
    m_rested = 0;
}

void DropArea::rest() {
    QScrollBar* bar = m_view.verticalScrollBar();
    const int height = m_view.viewport()->height();
    // In a viewport 300 high, y = 19 scrolls up and y = 281 down; 20 and 280 still leave it where
    // it is.
    const int step = m_place.y() < edge ? -1 : m_place.y() > height - edge ? 1 : 0;
    const int before = bar->value();
    if (step != 0) bar->setValue(before + step * std::max(bar->singleStep(), 1));
    if (bar->value() != before) m_frame->hide();  // until the mouse moves on
    m_rested += tick;
    auto* tree = qobject_cast<QTreeView*>(&m_view);
    // Compared for equality, so one stay opens the folder once, on the 20th tick (20 * 100 =
    // 2000). This needs untilOpened to be a multiple of tick.
    if (tree && m_under.isValid() && m_rested == untilOpened) tree->expand(m_under);
}

DragStart::DragStart(QAbstractItemView& view, std::function<QRect(const QModelIndex&)> handle)
    : QObject(&view), m_view(view), m_handle(std::move(handle)) {
    view.viewport()->installEventFilter(this);
}

bool DragStart::eventFilter(QObject* watched, QEvent* event) {
    if (event->type() == QEvent::MouseButtonPress) {
        const auto& click = *static_cast<QMouseEvent*>(event);
        const QModelIndex index = m_view.indexAt(click.pos());
        m_pressed = click.pos();
        m_hasBegun = false;
        // Arms on a left press on a selected row or inside the handle. The press itself still goes
        // on to the view, which may change the selection by it.
        m_isArmed = click.button() == Qt::LeftButton && index.isValid() &&
                    (m_view.selectionModel()->isSelected(index) || m_handle(index).contains(m_pressed));
    } else if (event->type() == QEvent::MouseButtonRelease) {
        m_isArmed = m_hasBegun = false;
    } else if (event->type() == QEvent::MouseMove && m_hasBegun) {
        // Whoever takes the signal may refuse the drag: then the mouse must not go on as a selecting one.
        return static_cast<QMouseEvent*>(event)->buttons() & Qt::LeftButton;
    } else if (event->type() == QEvent::MouseMove && m_isArmed) {
        const auto& move = *static_cast<QMouseEvent*>(event);
        // With a start distance of 10, a move by (4, 5) makes 9 and stays armed; (6, 4) makes 10
        // and ends the waiting.
        m_isArmed = (move.buttons() & Qt::LeftButton) &&
                    (move.pos() - m_pressed).manhattanLength() < QApplication::startDragDistance();
        if (m_isArmed) return true;  // else the view would select what is passed over
        const bool isDrag = move.buttons() & Qt::LeftButton;
        // Asks the selection again, since the press may have taken the row out of it. The flag is
        // set before the signal, so that moves arriving while started is being handled are
        // withheld as well.
        m_hasBegun = isDrag && m_view.selectionModel()->isSelected(m_view.indexAt(m_pressed));
        if (m_hasBegun) emit started();
        return isDrag;
    }
    return QObject::eventFilter(watched, event);
}
