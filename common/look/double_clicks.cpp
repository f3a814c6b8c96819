#include "common/look/double_clicks.h"

#include <QApplication>
#include <QMouseEvent>
#include <QPointer>
#include <QStyleHints>
#include <QWindow>
#include <utility>

#include "common/look/wayland.h"

namespace {

// In front of the windows: what it swallows reaches no control.
class DoubleClicks : public QObject {
public:
    using QObject::QObject;

private:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        if (!receiver->isWindowType()) return false;
        switch (event->type()) {
            case QEvent::MouseButtonPress: {
                const auto& press = *static_cast<QMouseEvent*>(event);
                auto& window = *static_cast<QWindow*>(receiver);
                m_isSecond = isSecond(window, press);
                if (!m_isSecond) remember(window, press);
                return m_isSecond;
            }
            case QEvent::Enter:
                // Under Wayland nobody knows where on the screen the dialog was. The mouse is still at that place when
                // its closing lets it enter another window.
                if (IsWayland() && hasClosed() && !std::exchange(m_hasEntered, true))
                    m_place = static_cast<QEnterEvent*>(event)->globalPosition();
                return false;
            case QEvent::MouseButtonDblClick:  // comes in addition to the press
                return m_isSecond;
            case QEvent::MouseMove:  // would begin a selection
                return m_isSecond && static_cast<QMouseEvent*>(event)->buttons() != Qt::NoButton;
            case QEvent::MouseButtonRelease:
                return std::exchange(m_isSecond, false);
            default:
                return false;
        }
    }

    void remember(QWindow& window, const QMouseEvent& press) {
        m_window = &window;
        m_wasDialog = window.type() == Qt::Dialog;
        m_button = press.button();
        m_time = press.timestamp();
        m_place = press.globalPosition();
        m_hasEntered = false;
    }

    bool hasClosed() const { return m_wasDialog && (!m_window || !m_window->isVisible()); }

    // Menus also get the presses beside them, which close them.
    bool isOnNewMenu(const QWindow& window, const QMouseEvent& press) const {
        return window.type() == Qt::Popup && &window != m_window &&
               QRect(QPoint(), window.size()).contains(press.position().toPoint());
    }

    bool isSecond(const QWindow& window, const QMouseEvent& press) const {
        if ((!hasClosed() && !isOnNewMenu(window, press)) || press.button() != m_button) return false;
        const QStyleHints& user = *QGuiApplication::styleHints();
        const QPointF way = press.globalPosition() - m_place;
        return press.timestamp() - m_time < static_cast<quint64>(user.mouseDoubleClickInterval()) &&
               way.manhattanLength() <= user.mouseDoubleClickDistance();
    }

    // The last press that counted.
    QPointer<QWindow> m_window;
    bool m_wasDialog = false;
    Qt::MouseButton m_button = Qt::NoButton;
    quint64 m_time = 0;  // milliseconds
    QPointF m_place;     // on the screen
    bool m_hasEntered = false;

    bool m_isSecond = false;  // the press that is going on
};

}  // namespace

void EndDoubleClicksWithDialogs() {
    static QPointer<DoubleClicks> filter;
    if (filter) return;
    filter = new DoubleClicks(qApp);
    qApp->installEventFilter(filter);
}
