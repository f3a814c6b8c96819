#pragma once

#include <QItemSelectionModel>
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
    bool hasRow(int row) const { return rows()[static_cast<size_t>(row)]; }

private:
    mutable std::vector<bool> m_rows;
    mutable bool m_isKnown = false;
};
