#include "common/look/seen_first.h"

#include <QApplication>
#include <QTimer>
#include <QWindow>

#include "common/look/held_key.h"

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
        const QEvent::Type type = event->type();
        if (receiver == m_dialog && type == QEvent::Show) m_pause.start();
        const bool isKey = type == QEvent::KeyPress || type == QEvent::KeyRelease;
        const bool isHeld = isKey && receiver->isWindowType() && m_key.isRepeated(*static_cast<QKeyEvent*>(event));
        const bool isPress =
            type == QEvent::KeyPress || type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
        if (!isPress || !receiver->isWindowType() || receiver != m_dialog->windowHandle()) return false;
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
    HeldKey m_key;
};

}  // namespace

void LetBeSeenFirst(QDialog* dialog) {
    new SeenFirst(dialog);
}
