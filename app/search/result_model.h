#pragma once

#include <QAbstractTableModel>
#include <deque>
#include <vector>

#include "app/search/search_run.h"

// The hits of a search as rows. Texts and icons are made when they are shown.
class SearchResultModel : public QAbstractTableModel {
public:
    enum Column { Name, Archive, Size, Type, Modified, Format, ColumnCount };

    const CData& hit(int row) const { return m_hits[m_order[static_cast<size_t>(row)]]; }
    QString text(int row, int column) const;
    void append(std::vector<CData> hits);
    void clear();
    void removeDeleted(int row);  // its entry has left the archive

    // Sorting has two halves, so that the long one can run on a worker. Rows must not change between them.
    std::vector<uint32_t> sortedOrder(int column, Qt::SortOrder direction) const;
    void setOrder(std::vector<uint32_t> order);

    int rowCount(const QModelIndex& parent = {}) const override {
        return parent.isValid() ? 0 : static_cast<int>(m_order.size());
    }
    int columnCount(const QModelIndex& parent = {}) const override { return parent.isValid() ? 0 : ColumnCount; }
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int column, Qt::Orientation orientation, int role) const override;

private:
    std::vector<int64_t> sortKeys(int column) const;

    std::deque<CData> m_hits;       // as they came
    std::vector<uint32_t> m_order;  // for each row its place in m_hits
};
