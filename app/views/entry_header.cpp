/*
 * Draws the column header with a check box in column 0 and a filter button on the filtered column
 * and on the hovered one if it can be filtered. Painting and mouse handling both take their places
 * from boxIn and buttonIn, so what is drawn is also what reacts. A press on such a part emits a
 * signal and is kept from QHeaderView until the release; other presses go on to it for sorting,
 * moving and resizing. Hovering is tracked by setHovered, which also remembers whether the column
 * has a filter to offer.
 */
#include "app/views/entry_header.h"

#include <QMouseEvent>
#include <QPainter>
#include <QStyleOptionHeader>
#include <utility>

#include "app/views/entry_list_model.h"

namespace {

constexpr int boxGap = 5;

}  // namespace

EntryHeader::EntryHeader(const EntryListModel& rows, QWidget* parent)
    : QHeaderView(Qt::Horizontal, parent), m_rows(rows) {
    setSectionsMovable(true);
    setSectionsClickable(true);
    setHighlightSections(false);
    setStretchLastSection(false);
    setSortIndicatorClearable(true);
    setSortIndicator(-1, Qt::AscendingOrder);
    setContextMenuPolicy(Qt::CustomContextMenu);
    setMouseTracking(true);
    // New rows may change what can be filtered. Forgetting the column makes the next mouse move
    // ask again, as setHovered does nothing for a column it already has.
    connect(&rows, &QAbstractItemModel::modelReset, this, [this] { setHovered(-1); });
}

void EntryHeader::showArrow(bool show) {
    m_showsArrow = show;
    viewport()->update();
}

void EntryHeader::setSelected(Qt::CheckState state) {
    if (m_selected == state) return;
    m_selected = state;
    viewport()->update();
}

void EntryHeader::setFiltered(int column) {
    m_filtered = column;
    viewport()->update();
}

void EntryHeader::takeColumns(const EntryHeader& other) {
    // Settles the places from left to right, so a column still to be moved comes from further
    // right and disturbs none already settled. With 0, 1, 2 here and 2, 0, 1 in the other, the
    // first move does it. Both headers need the same number of columns.
    for (int place = 0; place < count(); ++place) {
        const int column = other.logicalIndex(place);
        setSectionHidden(column, other.isSectionHidden(column));
        moveSection(visualIndex(column), place);
    }
}

QRect EntryHeader::sectionRect(int column) const {
    return {sectionViewportPosition(column), 0, sectionSize(column), height()};
}

QRect EntryHeader::boxIn(const QRect& section) const {
    const int size = style()->pixelMetric(QStyle::PM_IndicatorWidth, nullptr, this);
    return {section.left() + boxGap, section.center().y() - size / 2 + 1, size, size};
}

QRect EntryHeader::buttonIn(const QRect& section) const {
    const int width = fontMetrics().height();
    // A section from 0 to 99 and a font 20 high give 79 to 98, one pixel short of the edge.
    return {section.right() - width, section.top(), width, section.height()};
}

int EntryHeader::titleWidth(int column) const {
    const QString title = model()->headerData(column, Qt::Horizontal, Qt::DisplayRole).toString();
    // The width of the box does not depend on the section, so an empty one will do. A title of 60,
    // a font height of 16 and a box of 13 make 60 + 16 + 23 + 14 = 113.
    const int box = column == 0 ? boxIn({}).width() + 2 * boxGap : 0;
    return fontMetrics().horizontalAdvance(title) + fontMetrics().height() + box + 14;
}

void EntryHeader::paintSection(QPainter* painter, const QRect& rect, int column) const {
    QStyleOptionHeaderV2 option;
    initStyleOption(&option);
    initStyleOptionForIndex(&option, column);
    option.rect = rect;
    style()->drawControl(QStyle::CE_HeaderSection, &option, painter, this);

    if (hasButton(column)) {
        QStyleOption button;
        button.initFrom(this);
        const QRect place = buttonIn(rect);
        const int side = place.width() * 2 / 3;
        button.rect = QRect(place.center() - QPoint(side / 2, side / 2), QSize(side, side));
        if (column == m_filtered) painter->fillRect(place.adjusted(0, 2, -1, -2), palette().highlight());
        button.palette.setColor(QPalette::ButtonText, palette().color(column == m_filtered ? QPalette::HighlightedText
                                                                                           : QPalette::ButtonText));
        style()->drawPrimitive(QStyle::PE_IndicatorArrowDown, &button, painter, this);
        // Button and box each take their share off the rectangle, so that the arrow and title
        // drawn afterwards do not run beneath them.
        option.rect.setRight(place.left());
    }
    if (column == 0) {
        QStyleOptionButton box;
        box.initFrom(this);
        box.rect = boxIn(rect);
        // initFrom sets this when the mouse is anywhere on the header, and the box would light up
        // with it.
        box.state.setFlag(QStyle::State_MouseOver, false);
        box.state |= m_selected == Qt::Checked     ? QStyle::State_On
                     : m_selected == Qt::Unchecked ? QStyle::State_Off
                                                   : QStyle::State_NoChange;
        style()->drawPrimitive(QStyle::PE_IndicatorCheckBox, &box, painter, this);
        option.rect.setLeft(box.rect.right() + boxGap);
    }
    const QRect whole = option.rect;
    if (m_showsArrow && option.sortIndicator != QStyleOptionHeader::None) {
        QStyleOptionHeaderV2 arrow = option;
        const bool isDown = option.sortIndicator == QStyleOptionHeader::SortUp;  // the style points the other way
        arrow.sortIndicator = isDown ? QStyleOptionHeader::SortDown : QStyleOptionHeader::SortUp;
        arrow.rect = style()->subElementRect(QStyle::SE_HeaderArrow, &option, this);
        style()->drawPrimitive(QStyle::PE_IndicatorHeaderArrow, &arrow, painter, this);
    }
    option.rect = whole;
    // The option still has its sort indicator, so the style can leave room for the arrow beside
    // the title.
    option.rect = style()->subElementRect(QStyle::SE_HeaderLabel, &option, this);
    if (option.rect.isValid()) style()->drawControl(QStyle::CE_HeaderLabel, &option, painter, this);
}

// Whether the place belongs to the box or a button, which then does its work.
bool EntryHeader::pressPart(const QPoint& place) {
    const int column = logicalIndexAt(place);
    // QHeaderView shows this cursor where a section can be resized; a press there must reach it,
    // even close to a button.
    if (column < 0 || cursor().shape() == Qt::SplitHCursor) return false;
    const QRect section = sectionRect(column);
    if (column == 0 && boxIn(section).adjusted(-boxGap, -boxGap, 2, boxGap).contains(place)) {
        emit allToggled();
        return true;
    }
    if (!hasButton(column) || !buttonIn(section).contains(place)) return false;
    emit filterWanted(column, mapToGlobal(buttonIn(section).bottomLeft()));
    return true;
}

void EntryHeader::mousePressEvent(QMouseEvent* event) {
    // A press on a part stays here, or the header would also sort by the column.
    m_pressedPart = event->button() == Qt::LeftButton && pressPart(event->pos());
    if (!m_pressedPart) QHeaderView::mousePressEvent(event);
}

void EntryHeader::mouseReleaseEvent(QMouseEvent* event) {
    if (!std::exchange(m_pressedPart, false)) QHeaderView::mouseReleaseEvent(event);
}

void EntryHeader::mouseDoubleClickEvent(QMouseEvent* event) {
    // The second of two quick presses arrives as a double click; without this the box would miss
    // it.
    m_pressedPart = event->button() == Qt::LeftButton && pressPart(event->pos());
    if (!m_pressedPart) QHeaderView::mouseDoubleClickEvent(event);
}

void EntryHeader::mouseMoveEvent(QMouseEvent* event) {
    if (!event->buttons()) m_pressedPart = false;  // a menu has taken the release
    setHovered(event->buttons() ? -1 : logicalIndexAt(event->pos()));
    if (!m_pressedPart) QHeaderView::mouseMoveEvent(event);
}

void EntryHeader::leaveEvent(QEvent* event) {
    setHovered(-1);
    QHeaderView::leaveEvent(event);
}

void EntryHeader::setHovered(int column) {
    if (m_hovered == column) return;
    m_hovered = column;
    // mayFilter looks through the folder's rows, so it is asked once when the column changes and
    // the answer kept for painting.
    m_mayFilterHovered = column >= 0 && m_rows.mayFilter(static_cast<Column>(column));
    viewport()->update();
}
