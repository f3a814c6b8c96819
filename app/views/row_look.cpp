/*
 * Adjusts a row's style option before painting: a row without a widget counts as unfocused, and
 * the hover underline needs PointClick as well as UnderLineHot.
 */
#include "app/views/row_look.h"

#include <QStyleOptionViewItem>
#include <QWidget>

#include "common/settings/profile.h"

void ApplyRowLook(QStyleOptionViewItem& row) {
    const bool hasFocus = row.widget && row.widget->hasFocus();
    if (!hasFocus && !GetProfileInt({"Option", "ShowSelAlways"})) row.state &= ~QStyle::State_Selected;
    const bool underlines = GetProfileInt({"Option", "PointClick"}) && GetProfileInt({"Option", "UnderLineHot"});
    row.font.setUnderline(underlines && row.state & QStyle::State_MouseOver);
}
