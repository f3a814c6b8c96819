#include "common/look/screen_readers.h"

#include <QAbstractItemView>
#include <QAbstractSlider>
#include <QAbstractSpinBox>
#include <QAccessible>
#include <QAccessibleWidget>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QTextEdit>

namespace {

QAccessible::UpdateHandler usual = nullptr;  // none: Qt tells the desktop

void handOn(QAccessibleEvent& event) {
    const auto own = QAccessible::installUpdateHandler(usual);
    QAccessible::updateAccessibility(&event);
    QAccessible::installUpdateHandler(own);
}

QString masked(const QString& text) {
    return QString(text.size(), QChar(u'●'));
}

// Qt hides the text of such a field, but not what is typed or deleted there, and readers would say it aloud.
void tellSecret(const QAccessibleEvent& event) {
    QObject* const field = event.object();
    if (event.type() == QAccessible::TextInserted) {
        const auto& typed = static_cast<const QAccessibleTextInsertEvent&>(event);
        QAccessibleTextInsertEvent hidden(field, typed.changePosition(), masked(typed.textInserted()));
        handOn(hidden);
    } else if (event.type() == QAccessible::TextRemoved) {
        const auto& deleted = static_cast<const QAccessibleTextRemoveEvent&>(event);
        QAccessibleTextRemoveEvent hidden(field, deleted.changePosition(), masked(deleted.textRemoved()));
        handOn(hidden);
    } else {
        const auto& replaced = static_cast<const QAccessibleTextUpdateEvent&>(event);
        QAccessibleTextUpdateEvent hidden(field, replaced.changePosition(), masked(replaced.textRemoved()),
                                          masked(replaced.textInserted()));
        handOn(hidden);
    }
}

// A tree that follows what is done elsewhere says that it has the focus, and the reader leaves the field in which the
// user types. And of a view as a whole some readers look through all entries for the current one, which takes minutes.
void tellFocus(const QAbstractItemView& view, QAccessibleEvent& event) {
    if (!view.hasFocus()) return;
    QAccessibleInterface* const entry = event.child() < 0 ? event.accessibleInterface()->focusChild() : nullptr;
    if (!entry) return handOn(event);
    QAccessibleEvent reached(entry, QAccessible::Focus);
    handOn(reached);
}

// What stands in front of the field in its row, else the title of the group around it.
QString wordsFor(const QWidget& field) {
    const QObjectList& row = field.parentWidget()->children();
    for (qsizetype i = row.indexOf(&field) - 1; i >= 0; --i) {
        const auto* const label = qobject_cast<QLabel*>(row[i]);
        if (label && label->buddy()) break;  // of another field
        if (label && !label->text().isEmpty()) return label->text();
        if (const auto* const box = qobject_cast<QCheckBox*>(row[i])) return box->text();
    }
    for (const QWidget* around = field.parentWidget(); around; around = around->parentWidget()) {
        if (const auto* const group = qobject_cast<const QGroupBox*>(around)) return group->title();
    }
    return {};
}

// Qt finds the names of fields that have a label of their own or stand directly in a group. A list to choose from goes
// by the name of what is chosen.
void nameField(QWidget& field, const QAccessibleInterface& access) {
    const bool isList = qobject_cast<QComboBox*>(&field);
    const bool isField = isList || qobject_cast<QLineEdit*>(&field) || qobject_cast<QAbstractSpinBox*>(&field) ||
                         qobject_cast<QAbstractSlider*>(&field);
    if (!isField || !field.parentWidget() || !access.relations(QAccessible::Label).isEmpty()) return;
    if (isList && field.accessibleDescription().isEmpty())
        field.setAccessibleDescription(wordsFor(field).remove('&'));
    else if (!isList && access.text(QAccessible::Name).isEmpty())
        field.setAccessibleName(wordsFor(field).remove('&'));
}

void tell(QAccessibleEvent* event) {
    const auto* const field = qobject_cast<QLineEdit*>(event->object());
    const auto* const view = qobject_cast<QAbstractItemView*>(event->object());
    if (auto* const reached = qobject_cast<QWidget*>(event->object()); reached && event->type() == QAccessible::Focus)
        nameField(*reached, *event->accessibleInterface());
    const bool isText = event->type() == QAccessible::TextInserted || event->type() == QAccessible::TextRemoved ||
                        event->type() == QAccessible::TextUpdated;
    if (isText && field && field->echoMode() != QLineEdit::Normal)
        tellSecret(*event);
    else if (event->type() == QAccessible::Focus && view)
        tellFocus(*view, *event);
    else
        handOn(*event);
}

// A question and what is written around it, as the dates of two files: the keyboard reaches none of it, so it belongs
// to what is said when the dialog opens.
class DialogAccess : public QAccessibleWidget {
public:
    explicit DialogAccess(QDialog* dialog) : QAccessibleWidget(dialog, QAccessible::Dialog) {}

    QString text(QAccessible::Text kind) const override {
        const QString given = QAccessibleWidget::text(kind);
        return kind == QAccessible::Description && given.isEmpty() ? question() : given;
    }

private:
    QString question() const {
        QStringList texts;
        bool isQuestion = false;
        for (const QObject* part : widget()->children()) {
            const auto* const pane = qobject_cast<const QTextEdit*>(part);
            const auto* const label = qobject_cast<const QLabel*>(part);
            const bool isOfField = label && label->buddy() && label->buddy()->focusPolicy() & Qt::TabFocus;
            if (pane && pane->isReadOnly() && !(pane->focusPolicy() & Qt::TabFocus)) {
                isQuestion = true;
                texts << pane->toPlainText();
            } else if (label && !isOfField && !label->text().isEmpty()) {
                texts << label->text();
            }
        }
        return isQuestion ? texts.join('\n') : QString();
    }
};

QAccessibleInterface* makeAccess(const QString& className, QObject* object) {
    return className == "QDialog" ? new DialogAccess(static_cast<QDialog*>(object)) : nullptr;
}

}  // namespace

void CorrectWhatReadersHear() {
    QAccessible::installFactory(makeAccess);  // once, however often it is called
    const auto before = QAccessible::installUpdateHandler(tell);
    if (before != tell) usual = before;
}
