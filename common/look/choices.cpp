/*
 * Replaces what Qt tells screen readers about check boxes and radio buttons, so that ticking one
 * through them acts as a click. A factory hands Qt a Choice for such a button; its names, state
 * and actions are read from the button at each call, and both toggling and pressing end in
 * click(), which emits the signals that the program listens to.
 */
#include "common/look/choices.h"

#include <QAccessibleWidget>
#include <QCheckBox>
#include <QKeySequence>
#include <QRadioButton>

namespace {

// What screen readers are told of a box, which is what Qt tells of it.
class Choice : public QAccessibleWidget {
public:
    Choice(QAbstractButton* button, QAccessible::Role role) : QAccessibleWidget(button, role), m_button(*button) {}

    QString text(QAccessible::Text kind) const override {
        const bool hasOwnName = m_button.accessibleName().isEmpty() && !m_button.text().isEmpty();
        // The mark of the shortcut key is not to be read out: "&Replace" becomes "Replace". A name
        // set on purpose goes to Qt's version below.
        if (kind == QAccessible::Name && hasOwnName) return m_button.text().remove('&');
        if (kind == QAccessible::Accelerator) return m_button.shortcut().toString(QKeySequence::NativeText);
        return QAccessibleWidget::text(kind);  // which names a box after the frame around it
    }

    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        const auto* box = qobject_cast<const QCheckBox*>(&m_button);
        state.checkable = true;
        state.checked = m_button.isChecked();
        // Only check boxes have a third state; for a radio button the cast gives null.
        state.checkStateMixed = box && box->checkState() == Qt::PartiallyChecked;
        state.pressed = m_button.isDown();
        return state;
    }

    QStringList actionNames() const override {
        QStringList names = QAccessibleWidget::actionNames();
        if (m_button.isEnabled()) names.prepend(toggleAction());
        return names;
    }

    void doAction(const QString& action) override {
        if (action == toggleAction() || action == pressAction())
            m_button.click();  // which a disabled one ignores
        else
            QAccessibleWidget::doAction(action);
    }

    QStringList keyBindingsForAction(const QString& action) const override {
        const QString key = text(QAccessible::Accelerator);
        return action == toggleAction() && !key.isEmpty() ? QStringList(key) : QStringList();
    }

private:
    QAbstractButton& m_button;
};

// Qt asks with the name of the object's class and then of its base classes, so subclasses are
// served, too, and the casts hold. Null leaves the object to others.
QAccessibleInterface* describe(const QString& kind, QObject* object) {
    if (kind == "QCheckBox") return new Choice(static_cast<QCheckBox*>(object), QAccessible::CheckBox);
    if (kind == "QRadioButton") return new Choice(static_cast<QRadioButton*>(object), QAccessible::RadioButton);
    return nullptr;
}

}  // namespace

void MakeTogglesClicks() {
    QAccessible::installFactory(describe);  // once, however often it is called
}
