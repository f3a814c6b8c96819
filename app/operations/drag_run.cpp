#include "app/operations/drag_run.h"

#include <QApplication>
#include <QDrag>
#include <QKeyEvent>
#include <QMimeData>
#include <QPainter>
#include <QPointer>
#include <QTimer>
#include <algorithm>
#include <memory>
#include <optional>

#include "app/operations/foreign_times.h"
#include "app/operations/second_entry.h"
#include "app/operations/sidebar_links.h"
#include "app/operations/told_folder.h"
#include "app/operations/transfer_data.h"
#include "app/operations/untimed_requests.h"
#include "common/look/at_work.h"
#include "common/look/quiet_wait.h"
#include "common/look/text.h"
#include "common/look/wayland.h"
#include "engine/dialogs/progress.h"

namespace {

// There every drag ends by itself, if only once a busy file manager has read what was dropped.
bool isEndAlwaysTold() {
    const QString desktops = qEnvironmentVariable("XDG_CURRENT_DESKTOP").toUpper();
    return desktops.contains("KDE") || desktops.contains("GNOME");
}

// Stands before the drag and sees the mouse being released first. While the data is prepared it holds all input back,
// so the place of the drop stays. A question in between needs the mouse, which ends the drag.
class Gate : public QObject {
public:
    Gate(const DragRun& run, QDrag& drag) : m_run(run), m_drag(&drag) {
        connect(&drag, &QDrag::actionChanged, this, [this](Qt::DropAction action) { m_action = action; });
        // The drag puts its own filter in place when it begins, and the last one is asked first.
        QTimer::singleShot(0, this, [this] { qApp->installEventFilter(this); });
        m_untilEnd.setSingleShot(true);
        m_untilEnd.callOnTimeout(this, &Gate::endUnlessTold);
    }

    const DragRun::End& end() const { return m_end; }

    // The files, under Wayland.
    void setMaking(bool isMaking) {
        m_isMaking = isMaking;
        awaitEnd();
    }
    bool hasReturned = false;  // the mouse, and nobody has told what became of the drop

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        if (m_hasEnded) return false;
        if (IsWayland()) {
            const bool isBack = event->type() == QEvent::Enter && event->spontaneous();
            if (isBack && !isEndAlwaysTold()) m_isMouseBack = true, awaitEnd();
            return m_isMaking && passToWindow(*receiver, *event);
        }
        if (m_isPreparing) return holdBack(receiver, *event);
        if (event->type() != QEvent::MouseButtonRelease) return false;
        m_end.isReleased = true;
        const Qt::KeyboardModifiers keys = static_cast<QMouseEvent*>(event)->modifiers();
        m_end.wantsMove = keys & Qt::ShiftModifier && !(keys & Qt::ControlModifier);
        // Another of our windows hears of the drop once the files are ready. By then Shift has been let go.
        if (auto* data = qobject_cast<TransferData*>(m_run.data)) data->setMove(m_end.wantsMove);
        const bool takesEntries = m_drag->target() && !m_run.preparesForOwnWindows;
        if (!m_run.prepare || m_action == Qt::IgnoreAction || takesEntries) return false;
        m_isPreparing = true;
        const bool isReady = m_run.prepare();
        if (isReady && !m_hasEnded && m_drag && !m_drag->target())
            m_secondEntry.make(*receiver, *static_cast<QMouseEvent*>(event));
        m_isPreparing = false;
        if (m_hasEnded) return m_end.isInterrupted = true;
        if (!isReady) cancel();
        return !isReady;
    }

private:
    // After an early drop the progress or a question is open while the drag still waits for its files. Qt's own filter,
    // which comes next, would keep the keys from them, and take a click for another end of the drag: it crashed when
    // the file manager answered.
    static bool passToWindow(QObject& receiver, QEvent& event) {
        switch (event.type()) {
            case QEvent::KeyPress:
            case QEvent::KeyRelease:
            case QEvent::ShortcutOverride:
            case QEvent::MouseMove:
            case QEvent::MouseButtonRelease:
                receiver.event(&event);
                return true;
            default:
                return false;
        }
    }

    void awaitEnd() {
        constexpr std::chrono::seconds longestAnswer(1);
        if (m_isMaking)
            m_untilEnd.stop();
        else if (m_isMouseBack)
            m_untilEnd.start(longestAnswer);
    }

    // The windows see the mouse again only after the drop. X11's programs under sway get it, but nobody tells that they
    // are done: the drag would last until the next click, and swallow it.
    void endUnlessTold() {
        hasReturned = true;
        m_end.action = Qt::CopyAction;
        cancel();
    }

    bool holdBack(QObject* receiver, const QEvent& event) {
        const auto* window = event.type() == QEvent::Show ? qobject_cast<QWidget*>(receiver) : nullptr;
        if (window && window->isModal() && !qobject_cast<const ProgressDialog*>(window)) {
            cancel();
            return false;
        }
        switch (event.type()) {
            case QEvent::KeyPress:
                if (static_cast<const QKeyEvent&>(event).key() == Qt::Key_Escape && m_run.stopPreparing)
                    m_run.stopPreparing();
                return true;
            case QEvent::KeyRelease:
            case QEvent::ShortcutOverride:
            case QEvent::MouseButtonPress:
            case QEvent::MouseButtonRelease:
                return true;
            case QEvent::MouseMove:
                return event.spontaneous();  // the second entry's are not
            default:
                return false;
        }
    }

    void cancel() {
        m_hasEnded = true;
        QDrag::cancel();
    }

    const DragRun& m_run;
    const QPointer<QDrag> m_drag;
    Qt::DropAction m_action = Qt::IgnoreAction;
    DragRun::End m_end;
    SecondEntry m_secondEntry;
    QTimer m_untilEnd;
    bool m_isPreparing = false, m_hasEnded = false;
    bool m_isMaking = false, m_isMouseBack = false;
};

// What became of the files under Wayland. Outlives the drag: some programs ask only after the drop.
struct Making {
    bool hasBegun = false;
    bool isLate = false;  // they were ready after the end of the drag
};

std::shared_ptr<const Making> makeForFirstWhoAsks(TransferData& data, const std::function<bool()>& prepare, QDrag& drag,
                                                  Gate& gate) {
    const auto making = std::make_shared<Making>();
    data.makeWhenRead([making, prepare, drag = QPointer(&drag), gate = QPointer(&gate)] {
        making->hasBegun = true;
        // PCManFM asks again with each move of the mouse, and crashes when it gets nothing.
        const QuietWait first(std::chrono::seconds(1));
        if (gate) gate->setMaking(true);
        const bool isReady = prepare();
        // Qt deletes a drag that has ended, but not while somebody waits for its data.
        if (drag) QCoreApplication::sendPostedEvents(drag, QEvent::DeferredDelete);
        making->isLate = isReady && !drag;
        if (gate) gate->setMaking(false);
    });
    return making;
}

}  // namespace

DragRun::End DragRun::run(Qt::DropActions allowed) {
    const AtWork dragging(AtWork::User);
    auto* drag = new QDrag(source);  // deletes itself once the data has been fetched
    drag->setMimeData(data);
    if (!picture.isNull()) {
        drag->setPixmap(picture);
        drag->setHotSpot({-12, -8});
    }
    const QPointer<QDrag> dropped(drag);
    Gate gate(*this, *drag);
    const QPointer<TransferData> asked = qobject_cast<TransferData*>(data);
    std::shared_ptr<const Making> making;
    std::optional<ToldFolder> told;
    if (asked && prepare && IsWayland()) {
        making = makeForFirstWhoAsks(*asked, prepare, *drag, gate);
        told.emplace(*asked);
    }
    new UntimedRequests(*drag);
    auto* times = new ForeignTimes;
    const Qt::DropAction action = drag->exec(allowed, Qt::CopyAction);
    times->dragEnded();
    End end = gate.end();
    if (!gate.hasReturned) end.action = action;
    if (!IsWayland() && action != Qt::IgnoreAction && dropped && !dropped->target()) ReplaceSidebarLinks(source);
    if (!making) return end;
    // It may just have been in time, but then the message does no harm.
    const bool wasTooEarly = gate.hasReturned && asked && asked->hasPromised();
    end.isInterrupted = making->isLate || wasTooEarly;
    end.place = told->place();
    if (!end.place.isEmpty() && !making->hasBegun) prepare();
    return end;
}

QPixmap DragPicture(const QWidget& source, const QIcon& icon, const QString& text) {
    constexpr int edge = 22, margin = 6, widest = 260;
    const QFontMetrics font = source.fontMetrics();
    const QString shown = font.elidedText(WithoutTurns(text), Qt::ElideMiddle, widest);
    const QSize size(edge + 3 * margin + font.horizontalAdvance(shown), std::max(edge, font.height()) + 2 * margin);
    const double scale = source.devicePixelRatioF();
    QPixmap picture((QSizeF(size) * scale).toSize());
    picture.setDevicePixelRatio(scale);
    picture.fill(Qt::transparent);
    QPainter painter(&picture);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.setPen(source.palette().color(QPalette::Mid));
    painter.setBrush(source.palette().color(QPalette::Base));
    painter.drawRoundedRect(QRectF({0.5, 0.5}, size - QSizeF(1, 1)), 4, 4);
    icon.paint(&painter, QRect(margin, (size.height() - edge) / 2, edge, edge));
    painter.setPen(source.palette().color(QPalette::Text));
    painter.setFont(source.font());
    painter.drawText(QRect({edge + 2 * margin, 0}, size), Qt::AlignLeft | Qt::AlignVCenter, shown);
    return picture;
}
