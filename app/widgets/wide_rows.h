#pragma once

#include <QGridLayout>

#include "app/widgets/parts.h"

// As LabelledRows, for fields and paths: the parts take all the width that is left.
inline QWidget* WideRows(std::initializer_list<Labelled> rows) {
    QWidget* made = LabelledRows(rows);
    auto* grid = static_cast<QGridLayout*>(made->layout());
    grid->setColumnStretch(1, 1);
    grid->setColumnStretch(2, 0);
    return made;
}
