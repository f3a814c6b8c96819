/*
 * Presents a LongText to assistive technology as a read-only text field. Qt calls makeReader for
 * an object once the factory is installed, and the Reader it gets keeps no state of its own: it
 * answers from the view and carries out requests through select. News of the caret goes the other
 * way, from the view through TellReadersOfCaret.
 */
#include "app/widgets/long_text_reader.h"

#include <QAccessibleWidget>

#include "app/widgets/long_text.h"

namespace {

class Reader : public QAccessibleWidget, public QAccessibleTextInterface {
public:
    explicit Reader(LongText* view) : QAccessibleWidget(view, QAccessible::EditableText), m_view(*view) {}

    void* interface_cast(QAccessible::InterfaceType type) override {
        // The caller turns the untyped pointer back into a QAccessibleTextInterface, so it must
        // point at exactly that base, which lies at another address than the first one.
        if (type == QAccessible::TextInterface) return static_cast<QAccessibleTextInterface*>(this);
        return QAccessibleWidget::interface_cast(type);
    }
    QAccessible::State state() const override {
        QAccessible::State state = QAccessibleWidget::state();
        state.readOnly = state.multiLine = state.selectableText = true;
        return state;
    }

    using QAccessibleWidget::text;
    QString text(int start, int end) const override { return m_view.text().mid(start, end - start); }
    int characterCount() const override { return static_cast<int>(m_view.text().size()); }
    int cursorPosition() const override { return static_cast<int>(m_view.caret()); }
    void setCursorPosition(int position) override { m_view.select(position, position); }

    // There is one selection or none, which is why the methods below ignore its index.
    int selectionCount() const override { return m_view.selectionStart() != m_view.selectionEnd(); }
    void selection(int, int* start, int* end) const override {
        *start = static_cast<int>(m_view.selectionStart());
        *end = static_cast<int>(m_view.selectionEnd());
    }
    void addSelection(int start, int end) override { m_view.select(start, end); }
    void setSelection(int, int start, int end) override { m_view.select(start, end); }
    void removeSelection(int) override { m_view.select(m_view.caret(), m_view.caret()); }
    void scrollToSubstring(int start, int) override { m_view.select(start, start); }

    QRect characterRect(int offset) const override {
        const QRect place = m_view.caretRect(offset);
        // The width reaches to the next caret place. At the end of a line that place is at the
        // left of the line below, and the difference, zero or negative, becomes 1.
        const int width = std::max(1, m_view.caretRect(offset + 1).x() - place.x());
        return {m_view.viewport()->mapToGlobal(place.topLeft()), QSize(width, place.height())};
    }
    int offsetAtPoint(const QPoint& point) const override {
        return static_cast<int>(m_view.positionAt(m_view.viewport()->mapFromGlobal(point)));
    }
    QString attributes(int offset, int* start, int* end) const override {
        // No attributes are reported, and the range they hold for is the whole line.
        const LongText::Line line = m_view.lineAt(offset);
        *start = static_cast<int>(line.start);
        *end = static_cast<int>(line.start + line.text.size());
        return {};
    }

private:
    LongText& m_view;
};

QAccessibleInterface* makeReader(const QString& className, QObject* object) {
    // Qt asks with the object's own class name and then with those of its bases, so a class
    // derived from LongText gets a Reader too.
    auto* view = className == "LongText" ? qobject_cast<LongText*>(object) : nullptr;
    return view ? new Reader(view) : nullptr;
}

}  // namespace

void OfferLongTextToReaders() {
    QAccessible::installFactory(makeReader);  // once, however often it is called
}

void TellReadersOfCaret(LongText* view) {
    if (!QAccessible::isActive()) return;
    QAccessibleTextCursorEvent event(view, static_cast<int>(view->caret()));
    QAccessible::updateAccessibility(&event);
}
