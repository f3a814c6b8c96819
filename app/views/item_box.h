#pragma once

#include <QRect>

class QPainter;
class QStyleOptionViewItem;

// The box that adds an entry to the selection without a key. It shows on selected entries and on the one under the
// mouse.
bool WantsItemBoxes();
constexpr int itemBoxRoom = 20;
QRect ItemBoxIn(const QRect& cell, bool atTop);  // at the left edge, in the corner or halfway down
void PaintItemBox(QPainter* painter, const QRect& box, const QStyleOptionViewItem& option);
