/*
 * Shows a list's entries as cells: an icon or picture above or beside the name, or a tile with
 * further lines. The view lays out its cells from sizeHint; paintEvent walks those in the area to
 * be painted with forCellsIn, sets their state and hands them to the painter. The same walk
 * gathers the entries a rubber band touches. sizeHint, nameIn and paint each work out the geometry
 * from the look and the margin, so a change to one must be carried over to the others. The
 * selection is a model handed in from outside, and the column header sits in a strip above the
 * viewport.
 */
#include "app/views/entry_grid.h"

#include <QApplication>
#include <QEvent>
#include <QMouseEvent>
#include <QPainter>
#include <QRubberBand>
#include <QTextLayout>
#include <algorithm>

#include "app/views/item_box.h"
#include "app/views/row_look.h"
#include "app/views/thumbnails.h"
#include "common/look/look.h"

namespace {

constexpr int margin = 6;
constexpr int linesOfName = 2;  // under an icon

// Letters of another font, as in Japanese names, reach lower than the font itself says.
int lineHeight(const QFontMetrics& font) {
    return font.height() + font.height() / 5;
}

}  // namespace

QSize GridPainter::sizeHint(const QStyleOptionViewItem& option, const QModelIndex&) const {
    const QFontMetrics& font = option.fontMetrics;
    const int letter = LetterWidth(font), line = lineHeight(font);
    // With an icon of 48, letters of 7 and lines of 24 the cell is max(66, 112) = 112 wide and 48
    // + 48 + 18 = 114 high.
    if (m_look.form == GridLook::IconAbove) {
        return {std::max(m_look.icon + 3 * margin, 16 * letter), m_look.icon + linesOfName * line + 3 * margin};
    }
    if (m_look.form == GridLook::IconBeside) {
        const int letters = m_look.flowsDown ? 44 : 32;
        return {boxRoom() + m_look.icon + letters * letter + 3 * margin, std::max(m_look.icon, line) + margin};
    }
    // The name counts as a line too: with two further lines of 24 and an icon of 48 the tile is 72
    // + 12 = 84 high.
    const int lines = static_cast<int>(m_look.lines.size()) + 1;
    return {m_look.icon + 40 * letter + 4 * margin, std::max({m_look.icon, lines * line, 46}) + 2 * margin};
}

// Beside a small icon the box has a place of its own, else it stands in the corner.
int GridPainter::boxRoom() const {
    return m_look.form == GridLook::IconBeside && WantsItemBoxes() ? itemBoxRoom : 0;
}

QRect GridPainter::boxIn(const QRect& cell) const {
    return WantsItemBoxes() ? ItemBoxIn(cell, m_look.form != GridLook::IconBeside) : QRect();
}

// Follows the geometry of paint, which first takes a pixel off each side of the cell; so this
// place reaches one pixel further left and right than the painted text.
QRect GridPainter::nameIn(const QRect& cell, const QFontMetrics& font, int row) const {
    const int height = lineHeight(font);
    if (m_look.form == GridLook::IconAbove) {
        const int width = cell.width() - margin;
        // The 2 makes up for those pixels: a cell 112 wide gives 106 here but 104 in paint, so a
        // name 105 wide already counts as long.
        const bool isLong = font.horizontalAdvance(m_rows.text(row, Column::Name)) > width - 2;
        return {cell.left() + margin / 2, cell.top() + m_look.icon + 3 * margin / 2, width,
                isLong ? linesOfName * height : height};
    }
    const QRect text = cell.adjusted(boxRoom() + m_look.icon + 2 * margin, 0, -margin, 0);
    const int lines = m_look.form == GridLook::Tile ? static_cast<int>(m_look.lines.size()) + 1 : 1;
    return {text.left(), text.center().y() - lines * height / 2, text.width(), height};
}

void GridPainter::paint(QPainter* painter, const QStyleOptionViewItem& given, const QModelIndex& index) const {
    QStyleOptionViewItem option = given;
    initStyleOption(&option, index);
    const QStyle* style = option.widget ? option.widget->style() : QApplication::style();
    option.rect.adjust(1, 1, -1, -1);
    style->drawPrimitive(QStyle::PE_PanelItemViewItem, &option, painter, option.widget);

    // The cells share one painter, so the font, clip and pen set here, and the font and opacity
    // that paintTile changes, must be gone before the next cell.
    painter->save();
    painter->setFont(option.font);
    painter->setClipRect(option.rect);
    painter->setPen(option.palette.color(QPalette::Text));
    const QRect inside = option.rect.adjusted(margin + boxRoom(), margin / 2, -margin, -margin / 2);
    QRect icon(inside.topLeft(), QSize(m_look.icon, m_look.icon));
    if (m_look.form == GridLook::IconAbove) {
        icon.moveLeft(inside.center().x() - m_look.icon / 2);
        paintIcon(painter, icon, option, index.row());
        paintName(painter, inside.adjusted(-margin / 2, m_look.icon + margin, margin / 2, 0),
                  m_rows.text(index.row(), Column::Name));
    } else {
        icon.moveTop(inside.center().y() - m_look.icon / 2 + 1);
        paintIcon(painter, icon, option, index.row());
        const QRect text = inside.adjusted(m_look.icon + margin, 0, 0, 0);
        if (m_look.form == GridLook::Tile) {
            paintTile(painter, text, option, index.row());
        } else {
            const QString name = m_rows.text(index.row(), Column::Name);
            painter->drawText(text, Qt::AlignVCenter | Qt::TextSingleLine,
                              option.fontMetrics.elidedText(name, Qt::ElideMiddle, text.width()));
        }
    }
    // Painted last, so that a box in the corner lies over the icon, and from the given rectangle,
    // not the shrunk one, so that it appears where boxOf says.
    if (WantsItemBoxes()) PaintItemBox(painter, boxIn(given.rect), option);
    painter->restore();
    if (option.state & QStyle::State_HasFocus) {
        QStyleOptionFocusRect frame;
        frame.QStyleOption::operator=(option);
        // Some styles leave the frame out unless this state is set.
        frame.state |= QStyle::State_KeyboardFocusChange;
        style->drawPrimitive(QStyle::PE_FrameFocusRect, &frame, painter, option.widget);
    }
}

void GridPainter::paintIcon(QPainter* painter, const QRect& place, const QStyleOptionViewItem& option, int row) const {
    // Pictures are made for the screen's own pixels, and the window may have come to another screen.
    const double scale = option.widget ? option.widget->devicePixelRatioF() : 1;
    // An icon of 96 at a scale of 1.5 asks for pictures of 144.
    if (m_look.pictures) m_look.pictures->setSize(static_cast<int>(m_look.icon * scale));
    const QPixmap picture = m_look.pictures ? m_look.pictures->picture(m_rows.entry(row)) : QPixmap();
    if (picture.isNull()) {
        m_rows.icon(row, m_look.icon >= 32).paint(painter, place);
        return;
    }
    // Back to the painter's units: a picture of 144 by 96 at a scale of 1.5 takes 96 by 64.
    QRect frame(QPoint(), (QSizeF(picture.size()) / scale).toSize().boundedTo(place.size()));
    frame.moveCenter(place.center());
    if (m_look.form == GridLook::IconAbove) frame.moveBottom(place.bottom());  // near the name
    painter->setRenderHint(QPainter::SmoothPixmapTransform);
    painter->drawPixmap(frame, picture);
}

// Up to two centred lines; what does not fit is left out in the middle, so that the extension stays in view.
void GridPainter::paintName(QPainter* painter, const QRect& place, const QString& name) const {
    QTextOption centred(Qt::AlignHCenter);
    centred.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    QTextLayout layout(name, painter->font());
    layout.setTextOption(centred);
    layout.beginLayout();
    int y = place.top(), last = 0;
    const int height = lineHeight(painter->fontMetrics());
    // The layout serves to find the breaks; drawText does the drawing, so that lines lie
    // lineHeight apart and the last one can be shortened.
    for (int number = 1; number <= linesOfName; ++number) {
        QTextLine line = layout.createLine();
        if (!line.isValid()) break;
        // Needed before textLength is read, as the width decides how many letters the line takes.
        line.setLineWidth(place.width());
        last = line.textStart();
        // Say the name has 40 letters and the first line took 15. A second line taking 12 would
        // end at 27, so the whole rest from 15 on is shortened in its middle and keeps its end.
        const bool isWhole = last + line.textLength() >= name.size();
        const QString text = number < linesOfName || isWhole
                                 ? name.mid(last, line.textLength())
                                 : painter->fontMetrics().elidedText(name.mid(last), Qt::ElideMiddle, place.width());
        painter->drawText(QRect(place.left(), y, place.width(), height),
                          Qt::AlignHCenter | Qt::AlignVCenter | Qt::TextSingleLine, text);
        y += height;
    }
    layout.endLayout();
}

void GridPainter::paintTile(QPainter* painter, const QRect& place, const QStyleOptionViewItem& option, int row) const {
    const int height = lineHeight(option.fontMetrics);
    // The name has a line even when the place is too low. A height of 76 with lines of 24 has room
    // for the name and two values; empty values use up none.
    const int room = std::max(1, place.height() / height);
    QStringList lines{m_rows.text(row, Column::Name)};
    for (Column column : m_look.lines) {
        const QString value = m_rows.text(row, column);
        if (!value.isEmpty() && lines.size() < room) lines.push_back(m_rows.title(column) + ": " + value);
    }
    int y = place.center().y() - static_cast<int>(lines.size()) * height / 2 + 1;
    for (const QString& line : lines) {
        // Compared by address, so a further line with the same text would not pass for the name.
        const bool isName = &line == &lines.front();
        if (!isName) {
            QFont plain = painter->font();
            plain.setUnderline(false);
            painter->setFont(plain);
            painter->setOpacity(0.75);
        }
        painter->drawText(
            QRect(place.left(), y, place.width(), height), Qt::AlignVCenter | Qt::TextSingleLine,
            option.fontMetrics.elidedText(line, isName ? Qt::ElideMiddle : Qt::ElideRight, place.width()));
        y += height;
    }
}

EntryGrid::EntryGrid(EntryListModel& rows, RowSelection& selection, const ListBackground& background, QWidget* parent)
    : QListView(parent),
      m_selection(selection),
      m_background(background),
      m_painter(rows, this),
      m_header(new EntryHeader(rows, this)) {
    InstallGridAccess();
    // The model comes first, as the view refuses a selection that belongs to another model.
    // setModel also makes a selection model of its own, which setSelectionModel would leave
    // behind, so it is deleted in between.
    setModel(&rows);
    delete selectionModel();
    setSelectionModel(&selection);
    setItemDelegate(&m_painter);
    setWrapping(true);
    setResizeMode(Adjust);
    // Holds because sizeHint does not look at the index; a size that depended on the entry would
    // break the layout.
    setUniformItemSizes(true);
    setSelectionMode(ExtendedSelection);
    setSelectionBehavior(SelectRows);
    setEditTriggers(NoEditTriggers);
    setVerticalScrollMode(ScrollPerPixel);
    setFrameShape(NoFrame);
    setMouseTracking(true);
    m_header->setModel(&rows);
    m_header->setSectionsMovable(false);
}

void EntryGrid::setLook(const GridLook& look) {
    m_painter.setLook(look);
    setFlow(look.flowsDown ? TopToBottom : LeftToRight);
    // Cell sizes follow from the look, so they are worked out again even if the flow stays the
    // same.
    scheduleDelayedItemsLayout();
}

void EntryGrid::placeHeader() {
    // isHidden tells what was asked for; isVisible would also be false while the window is not yet
    // shown.
    if (m_header->isHidden()) return setViewportMargins({});
    const int height = m_header->sizeHint().height();
    // The margin frees a strip above the viewport, and the header, a child of the view itself,
    // fills it.
    setViewportMargins(0, height, 0, 0);
    m_header->setGeometry(0, 0, width(), height);
    for (int column = 0; column < m_header->count(); ++column)
        m_header->resizeSection(column, m_header->titleWidth(column));
}

void EntryGrid::keyPressEvent(QKeyEvent* event) {
    // The view handles the key first, so the current entry has already moved when the selection
    // hears of it.
    QListView::keyPressEvent(event);
    m_selection.selectReached(*event);
}

void EntryGrid::scrollContentsBy(int dx, int dy) {
    QListView::scrollContentsBy(dx, dy);
    if (!m_background.isEmpty()) viewport()->update();  // the picture stays where it is
}

// The view's own way asks the selection about every entry.
void EntryGrid::paintEvent(QPaintEvent* event) {
    QPainter painter(viewport());
    m_background.paint(painter, viewport()->rect());
    QStyleOptionViewItem cell;
    initViewItemOption(&cell);
    const QPoint mouse = viewport()->underMouse() ? viewport()->mapFromGlobal(QCursor::pos()) : QPoint(-1, -1);
    forCellsIn(event->rect(), [&](const QModelIndex& index, const QRect& place) {
        // One option serves the cells in turn, so each flag is set or cleared anew; otherwise it
        // would carry over from the cell before.
        cell.rect = place;
        cell.state.setFlag(QStyle::State_Selected, m_selection.hasRow(index.row()));
        cell.state.setFlag(QStyle::State_MouseOver, cell.rect.contains(mouse));
        cell.state.setFlag(QStyle::State_HasFocus, hasFocus() && index.row() == currentIndex().row());
        ApplyRowLook(cell);
        m_painter.paint(&painter, cell, index);
    });
    if (state() != DragSelectingState) return;
    QStyleOptionRubberBand band;
    band.initFrom(this);
    band.shape = QRubberBand::Rectangle;
    // m_pressed includes the scroll offset of its time, so the present one is taken off. Pressed
    // at 100 in an unscrolled view that has since scrolled by 300, the band begins at -200 and
    // stays with its entries.
    band.rect = QRect(m_pressed - scrolled(), viewport()->mapFromGlobal(QCursor::pos())).normalized();
    style()->drawControl(QStyle::CE_RubberBand, &band, &painter, this);
}

// Cells lie in rows or columns, one after the other, so the first one beyond the area ends the search.
template <typename Act>
void EntryGrid::forCellsIn(const QRect& area, Act act) const {
    // Starts at the head of the row or column under the area's near edge, so earlier ones are not
    // visited. The bound is the first entry's place: scrolled by 300, an area from -500 starts at
    // -300, since indexAt finds nothing before the entries.
    const QPoint start = flow() == TopToBottom ? QPoint(std::max(area.left(), -horizontalOffset()), -verticalOffset())
                                               : QPoint(-horizontalOffset(), std::max(area.top(), -verticalOffset()));
    for (QModelIndex index = indexAt(start); index.isValid(); index = index.siblingAtRow(index.row() + 1)) {
        const QRect cell = visualRect(index);
        if (flow() == TopToBottom ? cell.left() > area.right() : cell.top() > area.bottom()) break;
        if (cell.intersects(area)) act(index, cell);
    }
}

void EntryGrid::mousePressEvent(QMouseEvent* event) {
    m_pressed = event->pos() + scrolled();
    QListView::mousePressEvent(event);
}

void EntryGrid::mouseMoveEvent(QMouseEvent* event) {
    QListView::mouseMoveEvent(event);
    if (state() == DragSelectingState) viewport()->update();
}

void EntryGrid::mouseReleaseEvent(QMouseEvent* event) {
    QListView::mouseReleaseEvent(event);
    // The drag is over by now, so this painting wipes the band away.
    viewport()->update();
}

// A frame drawn with the mouse takes what it touches, not everything between its corners.
void EntryGrid::setSelection(const QRect& area, QItemSelectionModel::SelectionFlags command) {
    if (state() != DragSelectingState) return QListView::setSelection(area, command);
    QItemSelection touched;
    // Normalized, as a drag up or to the left swaps the edges that forCellsIn compares.
    forCellsIn(area.normalized(), [&](const QModelIndex& index, const QRect&) { touched.select(index, index); });
    m_selection.select(touched, command);
}

void EntryGrid::resizeEvent(QResizeEvent* event) {
    QListView::resizeEvent(event);
    placeHeader();
}

void EntryGrid::changeEvent(QEvent* event) {
    QListView::changeEvent(event);
    // Cell sizes, the header's height and its title widths are all measured from the font or
    // style.
    if (event->type() == QEvent::FontChange || event->type() == QEvent::StyleChange) {
        scheduleDelayedItemsLayout();
        placeHeader();
    }
}

// The usual way asks for the place of every selected entry.
QRegion EntryGrid::visualRegionForSelection(const QItemSelection& selection) const {
    return selection.isEmpty() ? QRegion() : QRegion(viewport()->rect());
}

// The details show the same rows, and the hidden one of the two views is silent.
void EntryGrid::tellReaders(QAccessible::Event what, const QModelIndex& index) {
    if (!QAccessible::isActive() || !isVisible() || !index.isValid()) return;
    QAccessibleEvent event(this, what);
    event.setChild(index.row());
    QAccessible::updateAccessibility(&event);
}

void EntryGrid::currentChanged(const QModelIndex& current, const QModelIndex& previous) {
    // Goes past QListView, whose own versions of this and of selectionChanged also send events, so
    // that readers do not hear of a change twice.
    QAbstractItemView::currentChanged(current, previous);
    tellReaders(QAccessible::Focus, current);
}

void EntryGrid::selectionChanged(const QItemSelection& selected, const QItemSelection& deselected) {
    QAbstractItemView::selectionChanged(selected, deselected);
    // One entry stands for the whole change, so selecting a thousand sends a single event.
    if (!selected.isEmpty()) tellReaders(QAccessible::SelectionAdd, selected.front().topLeft());
    if (!deselected.isEmpty()) tellReaders(QAccessible::SelectionRemove, deselected.front().topLeft());
}
