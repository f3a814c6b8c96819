/*
 * Filters the events of the whole application to hold back presses from one dialog's window until
 * there was a pause. Showing the dialog starts the pause, and a press that is swallowed usually
 * starts it anew. A letter that comes after the pause is kept as a copy and sent again when the
 * timer ends, unless a new press comes first. The filter is a child of the dialog and dies with
 * it.
 */
#include "common/look/seen_first.h"

#include <QApplication>
#include <QKeyEvent>
#include <QTimer>
#include <QWindow>
#include <memory>

#include "common/look/held_key.h"

namespace {

bool isLetter(const QEvent& press, int except) {
    if (press.type() != QEvent::KeyPress) return false;
    const auto& key = static_cast<const QKeyEvent&>(press);
    const bool isCommand = key.modifiers() & (Qt::ControlModifier | Qt::AltModifier | Qt::MetaModifier);
    // Digits and punctuation lie in this range too; Enter, Tab and the arrows don't.
    return key.key() > Qt::Key_Space && key.key() < Qt::Key_Escape && key.key() != except && !isCommand;
}

// In front of the dialog's window: what it swallows reaches no control.
class SeenFirst : public QObject {
public:
    SeenFirst(QWidget* dialog, int harmless, Guarded guarded)
        : QObject(dialog), m_dialog(dialog), m_harmless(harmless), m_guarded(guarded) {
        m_pause.setSingleShot(true);
        m_pause.setInterval(QApplication::doubleClickInterval());
        connect(&m_pause, &QTimer::timeout, this, &SeenFirst::passLetter);
        qApp->installEventFilter(this);
    }

private:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        const QEvent::Type type = event->type();
        if (receiver == m_dialog && type == QEvent::Show) m_pause.start();
        const bool isKey = type == QEvent::KeyPress || type == QEvent::KeyRelease;
        // Asked before the return below, so that keys of the program's other windows are noted as
        // well.
        const bool isHeld = isKey && receiver->isWindowType() && m_key.isRepeated(*static_cast<QKeyEvent*>(event));
        const bool isClick = type == QEvent::MouseButtonPress || type == QEvent::MouseButtonDblClick;
        const bool isPress = type == QEvent::KeyPress || (isClick && m_guarded == Guarded::KeysAndMouse);
        // The letter sent by passLetter() comes through here again and would otherwise be caught
        // once more.
        if (!isPress || event == m_passed || !receiver->isWindowType() || receiver != m_dialog->windowHandle())
            return false;
        // Repeats of a held key count only after another press got through.
        const bool isTooSoon = m_pause.isActive() || (isHeld && !m_isSeen && !isStop(*event));
        if (!isTooSoon && !isLetter(*event, m_harmless)) {
            m_isSeen = true;
            return false;
        }
        // Repeats leave a waiting letter alone: it answers once they have stopped for a pause.
        if (!isTooSoon)
            m_letter.reset(static_cast<QKeyEvent*>(event)->clone());
        else if (!isHeld)
            m_letter.reset();  // it began a word
        if (!isStop(*event)) m_pause.start();
        return true;
    }

    // Who wants to stop some work presses Esc again and again or holds it down, and would never make a pause.
    bool isStop(const QEvent& press) const {
        // The cast holds because with Guarded::Keys only key presses get this far.
        return m_guarded == Guarded::Keys && static_cast<const QKeyEvent&>(press).key() == Qt::Key_Escape;
    }

    void passLetter() {
        // Moved out first, so the copy lives until sendEvent() returns and is not sent twice.
        const std::unique_ptr<QKeyEvent> letter = std::move(m_letter);
        if (!letter) return;
        m_passed = letter.get();
        QApplication::sendEvent(m_dialog->windowHandle(), letter.get());
        m_passed = nullptr;
    }

    QWidget* m_dialog;
    const int m_harmless;
    const Guarded m_guarded;
    QTimer m_pause;
    HeldKey m_key;
    bool m_isSeen = false;                // so a key that is held down moves the focus or scrolls the text
    std::unique_ptr<QKeyEvent> m_letter;  // waits whether others follow
    const QEvent* m_passed = nullptr;
};

}  // namespace

void LetBeSeenFirst(QWidget* dialog, int harmless, Guarded guarded) {
    new SeenFirst(dialog, harmless, guarded);
}
