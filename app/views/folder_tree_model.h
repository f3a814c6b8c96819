#pragma once

#include <QAbstractItemModel>
#include <QIcon>
#include <memory>
#include <unordered_map>
#include <vector>

#include "app/archiver/entries.h"
#include "app/views/entry_colours.h"

// The archive's folders below one node for the archive itself. Children are looked up when a node is opened.
class FolderTreeModel : public QAbstractItemModel {
    Q_OBJECT

public:
    explicit FolderTreeModel(QObject* parent = nullptr);

    void show(std::shared_ptr<const ArcEntryMap> entries, const QString& archiveName,
              bool isSite = false);                   // an empty name: nothing
    uint32_t folder(const QModelIndex& index) const;  // ArcEntryMap::None for the archive's node
    QModelIndex indexOf(uint32_t folder) const;
    void readColours() { m_colours = EntryColours::stored(); }

    QModelIndex index(int row, int column, const QModelIndex& parent = {}) const override;
    QModelIndex parent(const QModelIndex& index) const override;
    int rowCount(const QModelIndex& parent = {}) const override;
    int columnCount(const QModelIndex& = {}) const override { return 1; }
    bool hasChildren(const QModelIndex& parent = {}) const override;
    QVariant data(const QModelIndex& index, int role) const override;

private:
    bool isUnlisted(uint32_t folder) const;  // on a site: nobody knows yet what is in it
    const std::vector<uint32_t>& subfolders(uint32_t folder) const;

    std::shared_ptr<const ArcEntryMap> m_entries;
    QString m_archiveName;
    EntryColours m_colours = EntryColours::stored();
    bool m_isSite = false;
    QIcon m_archiveIcon, m_folderIcon, m_siteIcon, m_unlistedIcon;
    mutable std::unordered_map<uint32_t, std::vector<uint32_t>> m_subfolders;  // of opened nodes, in their order
    mutable std::unordered_map<uint32_t, int> m_rows;                          // place of a folder below its parent
};
