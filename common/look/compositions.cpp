#include "common/look/compositions.h"

#include <QAbstractSpinBox>
#include <QApplication>
#include <QComboBox>
#include <QCompleter>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QLineEdit>
#include <QPointer>
#include <QTimer>
#include <QValidator>
#include <utility>

namespace {

// A box has the keyboard in place of its field.
QLineEdit* fieldOf(QObject* receiver) {
    const auto* const box = qobject_cast<QComboBox*>(receiver);
    return box ? box->lineEdit() : qobject_cast<QLineEdit*>(receiver);
}

// Input methods compose digits that no field for numbers takes: the new number was gone, and the former one with it.
bool takesOnlyNumbers(QObject* receiver) {
    if (qobject_cast<QAbstractSpinBox*>(receiver)) return true;
    const QLineEdit* const field = fieldOf(receiver);
    if (!field || !field->validator()) return false;
    QString letter = "あ";
    int cursor = 1;
    return field->validator()->validate(letter, cursor) == QValidator::Invalid;
}

// What is offered for completion comes too late for the user to see it, when the key or click that ends the composition
// also ends the name: another archive's name counted. And a list that opens beneath the field takes the input method
// away from it: the next word lost its first syllable, or began with a Latin letter.
void doWithoutCompletions(QObject* receiver) {
    QLineEdit* const field = fieldOf(receiver);
    QCompleter* const completer = field ? field->completer() : nullptr;
    if (!completer) return;
    // Its list may be the one that has got this event and handed it on: it has to outlive that.
    const bool isOwn = completer->parent() == field;
    if (isOwn) completer->setParent(nullptr);
    field->setCompleter(nullptr);
    if (isOwn) completer->deleteLater();
}

class Compositions : public QObject {
public:
    explicit Compositions(QObject* parent) : QObject(parent) {
        m_sinceDropped.setSingleShot(true);
        // Milliseconds: under X11 Qt lets 100 pass before it tells a window that the keyboard has gone. And nobody
        // rejects a word and changes the window in 200.
        m_sinceDropped.setInterval(200);
    }

private:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        // Before the click does anything: buttons take no keyboard, so the field would still lack what is shown in it.
        if (event->type() == QEvent::MouseButtonPress && !m_composed.isEmpty()) EndComposition();
        // Whoever types on has rejected the word, even if that key brings another window.
        if (event->type() == QEvent::ShortcutOverride || event->type() == QEvent::KeyPress) m_sinceDropped.stop();
        if (event->type() == QEvent::FocusAboutToChange && receiver->isWindowType()) takeDropped();
        const bool isQuestion = event->type() == QEvent::InputMethodQuery;
        if (!isQuestion && event->type() != QEvent::InputMethod) return false;
        const bool isOnlyRead = receiver->property("readOnly").toBool();
        if (!isQuestion) {
            const auto& input = *static_cast<QInputMethodEvent*>(event);
            if (!input.preeditString().isEmpty()) doWithoutCompletions(receiver);
            m_field = receiver;
            return isSecond(input) || isOnlyRead;
        }
        const bool isOff = isOnlyRead || takesOnlyNumbers(receiver);
        if (isOff) static_cast<QInputMethodQueryEvent*>(event)->setValue(Qt::ImEnabled, false);
        return isOff;
    }

    // Whoever composes the same word again is shown it as a composition first. Qt's side of IBus remembers one that was
    // deleted while it was composed, and gives it to the field when the keyboard leaves that.
    bool isSecond(const QInputMethodEvent& input) {
        const QString& text = input.commitString();
        const QString composed = std::exchange(m_composed, input.preeditString());
        const bool isRejected = composed.isEmpty() && text == m_dropped && !m_sinceDropped.isActive();
        if (!m_composed.isEmpty()) {
            m_taken.clear();
            m_dropped.clear();
        }
        if (!m_composed.isEmpty() || !text.isEmpty()) {
            m_sinceDropped.stop();
        } else if (!composed.isEmpty()) {
            m_dropped = composed;
            m_sinceDropped.start();
        }
        if (text.isEmpty()) return false;
        const bool isAgain = text == m_taken || isRejected;
        m_taken = !isAgain && m_composed.isEmpty() && text == composed ? text : QString();
        return isAgain;
    }

    // Another program's window may have come to the front. IBus lets it have the input method, drops what is composed
    // here, and all that can be faster than the news that our window loses the keyboard.
    void takeDropped() {
        if (!m_sinceDropped.isActive() || !m_field) return;
        QInputMethodEvent text;
        text.setCommitString(m_dropped);
        QCoreApplication::sendEvent(m_field, &text);
        m_taken = m_dropped;
    }

    QPointer<QObject> m_field;  // in which something was composed last
    QString m_composed;         // shown in the field, not yet part of its text
    QString m_taken;            // the last composition, once it is text
    QString m_dropped;          // the last one that did not become text
    QTimer m_sinceDropped;
};

}  // namespace

void EndComposition() {
    QGuiApplication::inputMethod()->commit();
    QGuiApplication::inputMethod()->reset();  // with which some of them commit
}

void KeepCompositionsInPlace() {
    static QPointer<Compositions> filter;
    if (filter) return;
    filter = new Compositions(qApp);
    qApp->installEventFilter(filter);
}
