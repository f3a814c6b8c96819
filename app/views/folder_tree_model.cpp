/*
 * Answers a view's questions about the archive's folders straight from the entry map, without node
 * objects. An index carries the folder's entry number as its internal id, and ArcEntryMap::None
 * stands for the archive's own node at the top. subfolders() fills both caches on demand, and
 * rowCount(), index() and indexOf() all go through it, so they agree on the order. show() must run
 * first: without an archive name the model has no rows.
 */
#include "app/views/folder_tree_model.h"

#include <QGuiApplication>
#include <QPalette>
#include "app/views/columns.h"
#include "app/views/entry_texts.h"
#include "app/widgets/file_types.h"
#include "common/look/text.h"

FolderTreeModel::FolderTreeModel(QObject* parent)
    : QAbstractItemModel(parent),
      m_entries(std::make_shared<ArcEntryMap>()),
      m_folderIcon(ColourIcon("folder")),
      m_siteIcon(ColourIcon("network-server")),
      m_unlistedIcon(ColourIcon("folder-remote")) {}

void FolderTreeModel::show(std::shared_ptr<const ArcEntryMap> entries, const QString& archiveName, bool isSite) {
    beginResetModel();
    m_isSite = isSite;
    m_entries = std::move(entries);
    m_archiveName = archiveName;
    m_archiveIcon = ArchiveIcon(FromQString(archiveName));
    // Both caches are keyed by entry numbers, which mean other folders in the new map, so they go
    // within the reset.
    m_subfolders.clear();
    m_rows.clear();
    endResetModel();
}

uint32_t FolderTreeModel::folder(const QModelIndex& index) const {
    return index.isValid() ? static_cast<uint32_t>(index.internalId()) : ArcEntryMap::None;
}

QModelIndex FolderTreeModel::indexOf(uint32_t folder) const {
    if (m_archiveName.isEmpty()) return {};
    if (folder == ArcEntryMap::None) return createIndex(0, 0, quintptr(ArcEntryMap::None));
    // Called for its side effect: it fills m_rows for the siblings. Without it, a folder whose
    // parent has not been asked about yet would not be found.
    subfolders((*m_entries)[folder].parent);
    const auto row = m_rows.find(folder);
    return row == m_rows.end() ? QModelIndex() : createIndex(row->second, 0, quintptr(folder));
}

const std::vector<uint32_t>& FolderTreeModel::subfolders(uint32_t folder) const {
    // An empty list stays in the map too, so a folder without subfolders is searched once.
    // References to the lists survive later insertions, as unordered_map does not move its
    // elements.
    const auto [place, isNew] = m_subfolders.try_emplace(folder);
    if (!isNew || m_entries->size() == 0) return place->second;
    for (uint32_t child : m_entries->children(folder)) {
        if (IsFolder((*m_entries)[child])) place->second.push_back(child);
    }
    SortByName(*m_entries, place->second);
    for (size_t i = 0; i < place->second.size(); ++i) m_rows[place->second[i]] = static_cast<int>(i);
    return place->second;
}

QModelIndex FolderTreeModel::index(int row, int column, const QModelIndex& parent) const {
    // rowCount() bounds the row, which keeps the subscript below within the list.
    if (row < 0 || column != 0 || row >= rowCount(parent)) return {};
    if (!parent.isValid()) return createIndex(0, 0, quintptr(ArcEntryMap::None));
    return createIndex(row, 0, quintptr(subfolders(folder(parent))[static_cast<size_t>(row)]));
}

QModelIndex FolderTreeModel::parent(const QModelIndex& index) const {
    const uint32_t entry = folder(index);
    return entry == ArcEntryMap::None ? QModelIndex() : indexOf((*m_entries)[entry].parent);
}

int FolderTreeModel::rowCount(const QModelIndex& parent) const {
    if (!parent.isValid()) return m_archiveName.isEmpty() ? 0 : 1;
    return static_cast<int>(subfolders(folder(parent)).size());
}

bool FolderTreeModel::isUnlisted(uint32_t folder) const {
    return m_isSite && folder != ArcEntryMap::None && !((*m_entries)[folder].kind & (EntrySiteListed | EntrySiteLink));
}

bool FolderTreeModel::hasChildren(const QModelIndex& parent) const {
    if (!parent.isValid()) return !m_archiveName.isEmpty();
    // Shows as expandable even while rowCount() is 0, so that the user can try to open it.
    if (isUnlisted(folder(parent))) return true;
    // The totals answer this without listing and sorting the subfolders of a node that is merely
    // drawn.
    return m_entries->size() > 0 && m_entries->totals(folder(parent)).folders > 0;
}

QVariant FolderTreeModel::data(const QModelIndex& index, int role) const {
    const uint32_t entry = folder(index);
    const bool isArchive = entry == ArcEntryMap::None;
    if (role == Qt::DisplayRole) return OneLine(isArchive ? m_archiveName : ToQString(m_entries->name(entry)));
    if (role == Qt::ForegroundRole && !isArchive) {
        // The cut mark comes before the entry's own colour.
        if (m_entries->marks[entry] & MarkCut) return QGuiApplication::palette().color(QPalette::PlaceholderText);
        const QColor colour = m_colours.textOf(*m_entries, entry);
        // An empty QVariant leaves the view its usual text colour.
        return colour.isValid() ? QVariant(colour) : QVariant();
    }
    if (role == Qt::DecorationRole && isArchive) return m_isSite ? m_siteIcon : m_archiveIcon;
    if (role == Qt::DecorationRole) return isUnlisted(entry) ? m_unlistedIcon : m_folderIcon;
    return {};
}
