#include "common/look/compositions.h"

#include <QApplication>
#include <QComboBox>
#include <QInputMethod>
#include <QInputMethodEvent>
#include <QLineEdit>
#include <QPointer>
#include <utility>

namespace {

// What is offered for completion comes too late for the user to see it, when the key or click that ends the composition
// also ends the name: another archive's name counted. And a list that opens beneath the field takes the input method
// away from it: the next word lost its first syllable, or began with a Latin letter.
void doWithoutCompletions(QObject* receiver) {
    const auto* const box = qobject_cast<QComboBox*>(receiver);
    auto* const field = box ? box->lineEdit() : qobject_cast<QLineEdit*>(receiver);
    if (field) field->setCompleter(nullptr);
}

class Compositions : public QObject {
public:
    using QObject::QObject;

private:
    bool eventFilter(QObject* receiver, QEvent* event) override {
        // Before the click does anything: buttons take no keyboard, so the field would still lack what is shown in it.
        if (event->type() == QEvent::MouseButtonPress && !m_composed.isEmpty()) EndComposition();
        const bool isQuestion = event->type() == QEvent::InputMethodQuery;
        if (!isQuestion && event->type() != QEvent::InputMethod) return false;
        const bool isOnlyRead = receiver->property("readOnly").toBool();
        if (!isQuestion) {
            const auto& input = *static_cast<QInputMethodEvent*>(event);
            if (!input.preeditString().isEmpty()) doWithoutCompletions(receiver);
            return isSecond(input) || isOnlyRead;
        }
        if (isOnlyRead) static_cast<QInputMethodQueryEvent*>(event)->setValue(Qt::ImEnabled, false);
        return isOnlyRead;
    }

    // Whoever composes the same word again is shown it as a composition first.
    bool isSecond(const QInputMethodEvent& input) {
        const QString& text = input.commitString();
        const QString composed = std::exchange(m_composed, input.preeditString());
        if (!m_composed.isEmpty()) m_taken.clear();
        if (text.isEmpty()) return false;
        const bool isAgain = text == m_taken;
        m_taken = !isAgain && m_composed.isEmpty() && text == composed ? text : QString();
        return isAgain;
    }

    QString m_composed;  // shown in the field, not yet part of its text
    QString m_taken;     // the last composition, once it is text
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
