#pragma once

#include <QItemSelectionModel>
#include <QKeyEvent>
#include <algorithm>
#include <vector>

// Tells at once whether a row is selected. The model beneath looks through all ranges for that, and a selection that
// was sorted another way may have a hundred thousand of them.
class RowSelection : public QItemSelectionModel {
public:
    explicit RowSelection(QAbstractItemModel* rows) : QItemSelectionModel(rows) {
        const auto forget = [this] { m_isKnown = false; };
        connect(this, &QItemSelectionModel::selectionChanged, this, forget);
        connect(rows, &QAbstractItemModel::modelReset, this, forget);
        connect(rows, &QAbstractItemModel::layoutChanged, this, forget);
    }

    const std::vector<bool>& rows() const {
        if (m_isKnown) return m_rows;
        m_rows.assign(static_cast<size_t>(model()->rowCount()), false);
        for (const QItemSelectionRange& range : selection()) {
            for (int row = range.top(); row <= range.bottom(); ++row) m_rows[static_cast<size_t>(row)] = true;
        }
        m_isKnown = true;
        return m_rows;
    }
    // After a key that moves the focus. One that finds no further entry leaves it where it is, and the view then
    // selects nothing.
    void selectReached(const QKeyEvent& key) {
        constexpr int moves[] = {Qt::Key_Up,   Qt::Key_Down, Qt::Key_Left,   Qt::Key_Right,
                                 Qt::Key_Home, Qt::Key_End,  Qt::Key_PageUp, Qt::Key_PageDown};
        const bool isMove = std::ranges::find(moves, key.key()) != std::end(moves) &&
                            !(key.modifiers() & (Qt::ControlModifier | Qt::AltModifier));
        if (isMove && currentIndex().isValid() && selection().isEmpty()) select(currentIndex(), Select | Rows);
    }
    bool hasRow(int row) const { return rows()[static_cast<size_t>(row)]; }

private:
    mutable std::vector<bool> m_rows;
    mutable bool m_isKnown = false;
};
