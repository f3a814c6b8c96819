/*
 * Places and draws the selection box of a cell. ItemBoxIn() gives the rectangle that
 * PaintItemBox() expects.
 */
#include "app/views/item_box.h"

#include <QApplication>
#include <QPainter>
#include <QStyleOptionViewItem>

#include "common/settings/profile.h"

namespace {

constexpr int boxSize = 14, boxMargin = 4;

}  // namespace

bool WantsItemBoxes() {
    return GetProfileInt({"Option", "HeaderInallViews"}) != 0;
}

QRect ItemBoxIn(const QRect& cell, bool atTop) {
    // Halfway down a cell with top 0 and height 20, center().y() is 9, so the box starts at 9 - 7
    // + 1 = 3 and leaves 3 pixels above and below.
    const int top = atTop ? cell.top() + boxMargin : cell.center().y() - boxSize / 2 + 1;
    return {cell.left() + boxMargin, top, boxSize, boxSize};
}

void PaintItemBox(QPainter* painter, const QRect& box, const QStyleOptionViewItem& option) {
    const bool isSelected = option.state & QStyle::State_Selected;
    if (!isSelected && !(option.state & QStyle::State_MouseOver)) return;
    QStyleOptionButton button;
    // Copies the cell's palette and direction; its rectangle and state are then replaced by the
    // box's own.
    button.QStyleOption::operator=(option);
    button.rect = box;
    button.state = QStyle::State_Enabled | (isSelected ? QStyle::State_On : QStyle::State_Off);
    const QStyle* style = option.widget ? option.widget->style() : QApplication::style();
    style->drawPrimitive(QStyle::PE_IndicatorCheckBox, &button, painter, option.widget);
}
