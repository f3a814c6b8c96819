#pragma once

#include <QAbstractTableModel>
#include <QIcon>
#include <QThreadPool>
#include <memory>
#include <vector>

#include "app/archiver/entries.h"
#include "app/views/columns.h"

// The entries of one folder as rows. The model keeps an array of entry numbers in the order shown and leaves the table
// alone; long lists are sorted on a worker while the old order stays in view.
class EntryListModel : public QAbstractTableModel {
    Q_OBJECT

public:
    explicit EntryListModel(QObject* parent = nullptr);

    void show(std::shared_ptr<const ArcEntryMap> entries, uint32_t folder);
    uint32_t entry(int row) const { return m_rows[static_cast<size_t>(row)]; }
    int rowOf(uint32_t entry) const;  // -1: not in this folder
    const ArcEntryMap& entries() const { return *m_entries; }
    uint32_t folder() const { return m_folder; }
    bool isSorting() const { return m_sorting; }
    void setRowHeight(int height) { m_rowHeight = height; }

    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;
    QVariant headerData(int section, Qt::Orientation orientation, int role) const override;
    void sort(int column, Qt::SortOrder order) override;  // column -1: the archive's own order, folders first

signals:
    void sorted();

private:
    std::vector<uint32_t> unsortedRows() const;
    void takeOrder(std::vector<uint32_t> rows);
    void startSorting();

    std::shared_ptr<const ArcEntryMap> m_entries;
    uint32_t m_folder = ArcEntryMap::None;
    std::vector<uint32_t> m_rows;
    std::shared_ptr<const std::vector<uint32_t>> m_byName;  // made once for each folder
    int m_column = -1;
    int m_rowHeight = 0;
    bool m_ascending = true;
    bool m_sorting = false;
    uint64_t m_request = 0;  // answers to older requests are dropped
    QIcon m_folderIcon;
    QThreadPool m_pool;  // last: its end waits for the workers, which still speak to this object
};
