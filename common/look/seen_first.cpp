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
        const bool isKey = event->type() == QEvent::KeyPress;
        const bool isPress =
            isKey || event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
        if (!isPress || !receiver->isWindowType() || receiver != m_dialog->windowHandle()) return false;
        const bool isHeld = isKey && static_cast<QKeyEvent*>(event)->isAutoRepeat();
        if (isHeld || m_pause.isActive()) {
            m_pause.start();
            return true;
        }
        qApp->removeEventFilter(this);
        deleteLater();
        return false;
    }

    QDialog* m_dialog;
    QTimer m_pause;
};

}  // namespace

void LetBeSeenFirst(QDialog* dialog) {
    new SeenFirst(dialog);
}
