/*
 * Shows the entries as a table over a background picture. paintEvent first lays down the picture
 * and the shade of the sorted column, then lets QTreeView go through the rows; drawRow settles the
 * state of a row once and hands its visible cells to CellPainter. The delegate asks the view back
 * for boxes, pictures and how far marks reach. Model, selection and background are references, so
 * they must outlive the view's use of them.
 */
#include "app/views/entry_details.h"

#include <QEvent>
#include <QPainter>
#include <QScrollBar>
#include <QStyledItemDelegate>
#include <algorithm>

#include "app/views/item_box.h"
#include "app/views/row_look.h"
#include "app/views/thumbnails.h"

namespace {

// Marks only the name unless whole lines are wanted, and leaves room for the box before it.
class CellPainter : public QStyledItemDelegate {
public:
    explicit CellPainter(EntryDetails* view) : QStyledItemDelegate(view), m_view(*view) {}

    void paint(QPainter* painter, const QStyleOptionViewItem& given, const QModelIndex& index) const override {
        if (index.column() != 0 || !m_view.hasBoxes()) return QStyledItemDelegate::paint(painter, given, index);
        QStyleOptionViewItem option = given;
        // The cell is painted in two parts. The first is as wide as the box's room and gets the
        // item's panel, so that the mark of a selected row also lies behind the box; the second,
        // moved right by the same room, is the usual cell.
        option.rect.setWidth(itemBoxRoom);
        const QStyle* style = m_view.style();
        style->drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, &m_view);
        PaintItemBox(painter, ItemBoxIn(given.rect, false), option);
        option.rect = given.rect.adjusted(itemBoxRoom, 0, 0, 0);
        QStyledItemDelegate::paint(painter, option, index);
    }

    // The model only tells how high rows are.
    QSize sizeHint(const QStyleOptionViewItem& given, const QModelIndex& index) const override {
        const QSize usual = QStyledItemDelegate::sizeHint(given, index);
        if (index.column() != 0) return usual;
        QStyleOptionViewItem option = given;
        initStyleOption(&option, index);
        // The base sizeHint returns the model's own size where the model gives one, so the width
        // that icon and text need is asked of the style directly. The height still comes from the
        // model.
        const QSize whole = m_view.style()->sizeFromContents(QStyle::CT_ItemViewItem, &option, QSize(), &m_view);
        return {whole.width() + (m_view.hasBoxes() ? itemBoxRoom : 0), usual.height()};
    }

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        if (index.column() != 0) {
            option->textElideMode = Qt::ElideRight;
            // drawRow sets these states for the whole row; here they are taken off again outside
            // the name column, which leaves just the name marked.
            if (!m_view.marksWholeLines()) option->state &= ~(QStyle::State_Selected | QStyle::State_MouseOver);
        } else if (const QPixmap picture = m_view.pictureOf(index.row()); !picture.isNull()) {
            option->icon = picture;
            option->icon.addPixmap(picture, QIcon::Selected);  // else it is tinted
        }
    }

private:
    const EntryDetails& m_view;
};

}  // namespace

EntryDetails::EntryDetails(EntryListModel& rows, RowSelection& selection, const ListBackground& background,
                           QWidget* parent)
    : QTreeView(parent),
      m_rows(rows),
      m_selection(selection),
      m_background(background),
      m_header(new EntryHeader(rows, this)) {
    setHeader(m_header);
    m_header->setFirstSectionMovable(true);
    setModel(&rows);
    // setModel has made a selection model of its own, and setSelectionModel would replace it
    // without deleting it. The shared one can be set only after the model, as a later setModel
    // would put another in its place.
    delete selectionModel();
    setSelectionModel(&selection);
    setItemDelegate(new CellPainter(this));
    setRootIsDecorated(false);
    setItemsExpandable(false);
    setUniformRowHeights(true);
    setMouseTracking(true);  // pointing at an entry may select it
    setAllColumnsShowFocus(true);
    setTextElideMode(Qt::ElideMiddle);  // keeps the extension in view
    setSelectionMode(ExtendedSelection);
    setEditTriggers(NoEditTriggers);
    setFrameShape(NoFrame);
    setIconSize(QSize(20, 20));
    // Sorts at once by the header's present section and order, so header and model have to be in
    // place before.
    setSortingEnabled(true);
    fitRows();
}

QPixmap EntryDetails::pictureOf(int row) const {
    // Rows are also measured while they are out of view, and those need no picture.
    if (!m_pictures || !m_isPainting) return {};
    return m_pictures->picture(m_rows.entry(row));
}

// Needs the setting for whole lines itself: a sorted list marks whole lines too, but gets no boxes
// by that.
bool EntryDetails::hasBoxes() const {
    return m_wholeLines && WantsItemBoxes();
}

// Uses the same rectangle and the same ItemBoxIn call as CellPainter::paint, so that the place to
// click is the place drawn. Change both together.
QRect EntryDetails::boxOf(const QModelIndex& index) const {
    return hasBoxes() ? ItemBoxIn(visualRect(index.siblingAtColumn(0)), false) : QRect();
}

QRect EntryDetails::nameOf(const QModelIndex& index) const {
    // With icons of 20 and no boxes, the name begins 20 + 4 = 24 pixels into the column.
    const int before = (hasBoxes() ? itemBoxRoom : 0) + iconSize().width() + 4;
    return visualRect(index.siblingAtColumn(0)).adjusted(before, 0, 0, 0);
}

bool EntryDetails::marksWholeLines() const {
    return m_wholeLines || m_header->sortIndicatorSection() >= 0;
}

void EntryDetails::setSortShade(const QColor& ascending, const QColor& descending) {
    m_ascending = ascending;
    m_descending = descending;
    viewport()->update();
}

void EntryDetails::fitRows() {
    // A font 14 high would give 24 and is raised to 26; one 19 high gives 29. The minimum keeps
    // room for the icons of 20.
    m_rows.setRowHeight(std::max(fontMetrics().height() + 10, 26));  // air above and below the text
    scheduleDelayedItemsLayout();
}

// A click on a column that is only half in view would move the names out of it.
void EntryDetails::scrollTo(const QModelIndex& index, ScrollHint hint) {
    const int left = horizontalScrollBar()->value();
    QTreeView::scrollTo(index, hint);
    horizontalScrollBar()->setValue(left);
}

void EntryDetails::keyPressEvent(QKeyEvent* event) {
    // The view handles the key first, so the current row has already moved when the selection is
    // asked to follow.
    QTreeView::keyPressEvent(event);
    m_selection.selectReached(*event);
}

void EntryDetails::scrollContentsBy(int dx, int dy) {
    QTreeView::scrollContentsBy(dx, dy);
    // Scrolling shifts the pixels already drawn, and the picture with them, so all is painted
    // anew. Without a picture the shifted pixels will do: the shade runs the full height and moves
    // sideways with its column.
    if (!m_background.isEmpty()) viewport()->update();  // the picture stays where it is
}

void EntryDetails::paintEvent(QPaintEvent* event) {
    // The painter in there must be gone before QTreeView opens its own on the viewport, hence a
    // method of its own.
    paintBehindRows();
    m_isPainting = true;
    QTreeView::paintEvent(event);
    m_isPainting = false;
}

void EntryDetails::paintBehindRows() {
    QPainter painter(viewport());
    m_background.paint(painter, viewport()->rect());
    const int sorted = m_header->sortIndicatorSection();
    // The section is -1 when the list is not sorted.
    if (sorted < 0 || sorted >= m_header->count() || m_header->isSectionHidden(sorted)) return;
    const QRect strip(m_header->sectionViewportPosition(sorted), 0, m_header->sectionSize(sorted),
                      viewport()->height());
    painter.fillRect(strip, m_header->sortIndicatorOrder() == Qt::AscendingOrder ? m_ascending : m_descending);
}

// The view's own way asks the selection about every cell.
void EntryDetails::drawRow(QPainter* painter, const QStyleOptionViewItem& given, const QModelIndex& index) const {
    QStyleOptionViewItem cell = given;
    // Judged by the rectangle of the row, not of a cell, so that all cells of a row light up
    // together.
    const bool hasMouse = viewport()->underMouse() && given.rect.contains(viewport()->mapFromGlobal(QCursor::pos()));
    cell.state.setFlag(QStyle::State_Selected, m_selection.hasRow(index.row()));
    cell.state.setFlag(QStyle::State_MouseOver, hasMouse);
    // No cell shows the focus; one frame around the whole row is drawn at the end instead.
    cell.state.setFlag(QStyle::State_HasFocus, false);
    cell.showDecorationSelected = true;
    ApplyRowLook(cell);
    // What ApplyRowLook does to the font is kept for the names; the other columns go back to the
    // given font.
    const QFont nameFont = cell.font;
    for (int place = 0; place < m_header->count(); ++place) {
        // Columns can be moved, so places on screen are turned into the model's column numbers.
        // Column 0 remains the name wherever it stands.
        const int column = m_header->logicalIndex(place);
        if (m_header->isSectionHidden(column)) continue;
        // setLeft keeps the right edge and so changes the width; setWidth has to come after it.
        cell.rect.setLeft(m_header->sectionViewportPosition(column));
        cell.rect.setWidth(m_header->sectionSize(column));
        if (!cell.rect.intersects(viewport()->rect())) continue;
        cell.font = column == 0 ? nameFont : given.font;
        itemDelegate()->paint(painter, cell, index.siblingAtColumn(column));
    }
    if (!hasFocus() || index.row() != currentIndex().row()) return;
    QStyleOptionFocusRect frame;
    // Copies just the part that all style options share, such as state, rectangle and palette,
    // since `given` is an option of another type.
    frame.QStyleOption::operator=(given);
    // In a viewport 800 wide with columns of 600 in all, the frame ends at 600.
    frame.rect.setWidth(std::min(given.rect.width(), m_header->length()));
    // Some styles draw the frame only when the focus came by keyboard; with this flag they draw it
    // after a click too.
    frame.state |= QStyle::State_KeyboardFocusChange;
    style()->drawPrimitive(QStyle::PE_FrameFocusRect, &frame, painter, this);
}

QRegion EntryDetails::visualRegionForSelection(const QItemSelection& selection) const {
    // Any change of the selection repaints the whole viewport, which spares working out the
    // rectangles of many separate ranges.
    return selection.isEmpty() ? QRegion() : QRegion(viewport()->rect());
}

void EntryDetails::changeEvent(QEvent* event) {
    QTreeView::changeEvent(event);
    // The base class has run before this, and fitRows measures with the font now in force.
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange) fitRows();
}

// The grid has the same selection. Who reads the screen aloud follows what a view tells, also one out of sight.
void EntryDetails::currentChanged(const QModelIndex& current, const QModelIndex& previous) {
    if (isVisible()) return QTreeView::currentChanged(current, previous);
    // Goes past QTreeView's override, which sends the accessibility events, to the basic handling
    // that a hidden view still needs.
    QAbstractItemView::currentChanged(current, previous);
}

void EntryDetails::selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) {
    if (isVisible()) return QTreeView::selectionChanged(selected, deselected);
    QAbstractItemView::selectionChanged(selected, deselected);
}
