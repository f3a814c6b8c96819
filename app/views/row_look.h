#pragma once

class QStyleOptionViewItem;

// What the user's settings make of a row before it is painted: its selection may be hidden while the view is without
// the focus (ShowSelAlways), and the name under the mouse may be underlined (UnderLineHot).
void ApplyRowLook(QStyleOptionViewItem& row);
