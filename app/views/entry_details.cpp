#include "app/views/entry_details.h"

#include <QEvent>
#include <QPainter>
#include <QStyledItemDelegate>
#include <algorithm>

namespace {

// Marks only the name unless whole lines are wanted.
class CellPainter : public QStyledItemDelegate {
public:
    explicit CellPainter(EntryDetails* view) : QStyledItemDelegate(view), m_view(*view) {}

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        if (index.column() == 0 || m_view.marksWholeLines()) return;
        option->state &= ~(QStyle::State_Selected | QStyle::State_MouseOver);
    }

private:
    const EntryDetails& m_view;
};

}  // namespace

EntryDetails::EntryDetails(EntryListModel& rows, QWidget* parent)
    : QTreeView(parent), m_rows(rows), m_header(new EntryHeader(this)) {
    setHeader(m_header);
    setModel(&rows);
    setItemDelegate(new CellPainter(this));
    setRootIsDecorated(false);
    setItemsExpandable(false);
    setUniformRowHeights(true);
    setAllColumnsShowFocus(true);
    setTextElideMode(Qt::ElideMiddle);  // keeps the extension in view
    setSelectionMode(ExtendedSelection);
    setEditTriggers(NoEditTriggers);
    setFrameShape(NoFrame);
    setIconSize(QSize(20, 20));
    setSortingEnabled(true);
    fitRows();
}

bool EntryDetails::marksWholeLines() const { return m_wholeLines || m_header->sortIndicatorSection() >= 0; }

void EntryDetails::setSortShade(const QColor& ascending, const QColor& descending) {
    m_ascending = ascending;
    m_descending = descending;
    viewport()->update();
}

void EntryDetails::fitRows() {
    m_rows.setRowHeight(std::max(fontMetrics().height() + 10, 26));  // air above and below the text
    scheduleDelayedItemsLayout();
}

void EntryDetails::paintEvent(QPaintEvent* event) {
    const int sorted = m_header->sortIndicatorSection();
    if (sorted >= 0 && sorted < m_header->count() && !m_header->isSectionHidden(sorted)) {
        const QRect strip(m_header->sectionViewportPosition(sorted), 0, m_header->sectionSize(sorted), viewport()->height());
        QPainter(viewport()).fillRect(strip, m_header->sortIndicatorOrder() == Qt::AscendingOrder ? m_ascending : m_descending);
    }
    QTreeView::paintEvent(event);
}

void EntryDetails::changeEvent(QEvent* event) {
    QTreeView::changeEvent(event);
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange) fitRows();
}
