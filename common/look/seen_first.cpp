#include "common/look/seen_first.h"

#include <QApplication>
#include <QEvent>
#include <QTimer>
#include <QWindow>

namespace {

// In front of the dialog's window: what it swallows reaches no control.
class SeenFirst : public QObject {
public:
    explicit SeenFirst(QDialog* dialog) : QObject(dialog), m_dialog(dialog) {
        m_pause.setSingleShot(true);
        m_pause.setInterval(QApplication::doubleClickInterval());
        m_pause.callOnTimeout(this, &QObject::deleteLater);
        qApp->installEventFilter(this);
    }

private:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        const bool isShown = receiver == m_dialog && event->type() == QEvent::Show;
        const bool isPress = event->type() == QEvent::KeyPress || event->type() == QEvent::MouseButtonPress ||
                             event->type() == QEvent::MouseButtonDblClick;
        const bool isStray = isPress && receiver->isWindowType() && receiver == m_dialog->windowHandle();
        if (isShown || isStray) m_pause.start();
        return isStray;
    }

    QDialog* m_dialog;
    QTimer m_pause;
};

}  // namespace

void LetBeSeenFirst(QDialog* dialog) {
    new SeenFirst(dialog);
}
