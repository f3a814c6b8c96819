#include "common/look/seen_first.h"

#include <QApplication>
#include <QKeyEvent>
#include <QTimer>
#include <QWindow>

namespace {

// In front of the dialog's window: what it swallows reaches no control. The first press that counts ends it.
class SeenFirst : public QObject {
public:
    explicit SeenFirst(QDialog* dialog) : QObject(dialog), m_dialog(dialog) {
        m_pause.setSingleShot(true);
        m_pause.setInterval(QApplication::doubleClickInterval());
        qApp->installEventFilter(this);
    }

private:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        if (receiver == m_dialog && event->type() == QEvent::Show) m_pause.start();
        if (event->type() == QEvent::KeyRelease && receiver->isWindowType())
            m_released = static_cast<QKeyEvent*>(event)->timestamp();
        const bool isKey = event->type() == QEvent::KeyPress;
        const bool isPress =
            isKey || event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
        if (!isPress || !receiver->isWindowType() || receiver != m_dialog->windowHandle()) return false;
        const bool isHeld = isKey && isRepeated(*static_cast<QKeyEvent*>(event));
        if (isHeld || m_pause.isActive()) {
            m_pause.start();
            return true;
        }
        qApp->removeEventFilter(this);
        deleteLater();
        return false;
    }

    // X11 tells of a held key as released and pressed at the same time. Qt misses that when the second event is late.
    bool isRepeated(const QKeyEvent& press) const {
        return press.isAutoRepeat() || (press.timestamp() != 0 && press.timestamp() == m_released);
    }

    QDialog* m_dialog;
    QTimer m_pause;
    quint64 m_released = 0;
};

}  // namespace

void LetBeSeenFirst(QDialog* dialog) {
    new SeenFirst(dialog);
}
