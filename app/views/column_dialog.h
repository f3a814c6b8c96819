#pragma once

#include <vector>

#include "app/views/columns.h"

class QWidget;

struct ColumnChoice {
    std::vector<Column> shown;      // in their order; the name is always among them
    std::vector<Column> tileLines;  // under the name in the tile view
};

// The dialog in which columns are shown, hidden and put in order. False when nothing is to change.
bool AskColumns(QWidget* owner, const ArcFile& archive, ColumnChoice& choice);
