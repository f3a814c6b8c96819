#include "app/widgets/date_typing.h"

#include <QDateTimeEdit>
#include <QKeyEvent>
#include <QLineEdit>
#include <algorithm>

namespace {

class DateTyping : public QObject {
public:
    explicit DateTyping(QDateTimeEdit* edit) : QObject(edit), m_edit(edit), m_line(edit->findChild<QLineEdit*>()) {
        m_edit->installEventFilter(this);
        m_line->installEventFilter(this);
    }

    bool eventFilter(QObject* target, QEvent* event) override {
        // When the field has put its cursor where the click was.
        if (target == m_line && event->type() == QEvent::MouseButtonRelease)
            QMetaObject::invokeMethod(this, &DateTyping::selectPart, Qt::QueuedConnection);
        if (target != m_edit || event->type() != QEvent::KeyPress) return false;
        const QString typed = static_cast<QKeyEvent*>(event)->text();
        if (typed.size() != 1) return false;
        if (typed[0].isDigit()) beginDigit();
        if (typed[0].isPunct()) endPart();
        return typed[0].isPunct();
    }

private:
    void selectPart() {
        if (!m_line->hasSelectedText()) m_edit->setSelectedSection(m_edit->currentSection());
    }

    // Qt refuses digits where all of them are there already.
    void beginDigit() {
        if (m_line->selectedText() == m_line->text()) m_edit->setSelectedSection(m_edit->sectionAt(0));
        m_typedPart = m_edit->currentSectionIndex();
    }

    // Behind the last digit that has room, Qt is in the next part by itself.
    void endPart() {
        if (m_typedPart != m_edit->currentSectionIndex()) return;
        m_edit->setCurrentSectionIndex(std::min(m_typedPart + 1, m_edit->sectionCount() - 1));
        m_edit->setSelectedSection(m_edit->currentSection());
    }

    QDateTimeEdit* m_edit;
    QLineEdit* m_line;
    int m_typedPart = -1;
};

}  // namespace

void MakeTypable(QDateTimeEdit* edit) {
    new DateTyping(edit);
}
