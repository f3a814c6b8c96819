#pragma once

#include <QAbstractTableModel>
#include <QIcon>
#include <QThreadPool>
#include <memory>
#include <vector>

#include "app/archiver/entries.h"
#include "app/views/columns.h"
#include "app/views/entry_colours.h"

// The entries of one folder as rows. The model keeps an array of entry numbers in the order shown and leaves the table
// alone; long lists are sorted on a worker while the old order stays in view.
class EntryListModel : public QAbstractTableModel {
    Q_OBJECT

public:
    explicit EntryListModel(QObject* parent = nullptr);

    void setArchive(const ArcFile& archive);  // its kind decides what some columns hold
    void show(std::shared_ptr<const ArcEntryMap> entries, uint32_t folder);
    // Only files of that category stay in view, until another folder or an empty category is shown.
    void setFilter(Column column, const QString& category);
    Column filterColumn() const { return m_filterColumn; }
    const QString& filterCategory() const { return m_filterCategory; }
    std::vector<QString> filterCategories(Column column) const;  // that the folder's files fall into
    bool mayFilter(Column column) const;                         // there is such a category
    QString title(Column column) const { return ColumnTitle(column, m_archive); }
    QString text(int row, Column column) const { return ColumnText(*m_entries, entry(row), column, m_archive.type); }
    QIcon icon(int row, bool large) const;
    void setColours(const EntryColours& colours) { m_colours = colours; }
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
    // For typed letters: finds names, in whatever column the focus stands.
    QModelIndexList match(const QModelIndex& start, int role, const QVariant& value, int hits,
                          Qt::MatchFlags flags) const override;
    void sort(int column, Qt::SortOrder order) override;  // column -1: folders as in the tree, then the archive's order

signals:
    void reordering();  // rows are about to change places
    void sorted();

private:
    QIcon kindIcon(int row, bool large) const;
    bool leadsToFolder(uint32_t link) const;
    std::vector<uint32_t> folderRows() const;
    std::vector<uint32_t> filteredRows() const;
    std::vector<uint32_t> unsortedRows() const;
    void refill();
    void takeOrder(std::vector<uint32_t> rows);
    void startSorting();

    std::shared_ptr<const ArcEntryMap> m_entries;
    ArcFile m_archive;
    uint32_t m_folder = ArcEntryMap::None;
    std::vector<uint32_t> m_rows;
    std::shared_ptr<const std::vector<uint32_t>> m_byName;  // made once for each folder
    int m_column = -1;
    int m_rowHeight = 0;
    Column m_filterColumn = Column::Name;
    QString m_filterCategory;
    EntryColours m_colours;
    bool m_ascending = true;
    bool m_sorting = false;
    uint64_t m_request = 0;  // answers to older requests are dropped
    QIcon m_folderIcon, m_largeFolderIcon;
    QThreadPool m_pool;  // last: its end waits for the workers, which still speak to this object
};
