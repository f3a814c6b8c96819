#include "app/views/folder_tree.h"

#include <QHeaderView>

#include "app/views/columns.h"
#include "common/settings/profile.h"

CKAVOROTree::CKAVOROTree(QWidget* parent) : QTreeView(parent) {
    setModel(&m_folders);
    setHeaderHidden(true);
    setUniformRowHeights(true);
    setEditTriggers(NoEditTriggers);
    setContextMenuPolicy(Qt::CustomContextMenu);
    setFrameShape(NoFrame);
    setIconSize(QSize(20, 20));
    setIndentation(16);
    connect(this, &QTreeView::expanded, this, [this](const QModelIndex& index) { markOpened(index, true); });
    connect(this, &QTreeView::collapsed, this, [this](const QModelIndex& index) { markOpened(index, false); });
    connect(selectionModel(), &QItemSelectionModel::currentChanged, this, [this](const QModelIndex& index) {
        if (!m_following && index.isValid()) emit folderOpened(m_folders.folder(index));
    });
}

// Open folders are marks of their entries, so they outlive a new listing.
void CKAVOROTree::markOpened(const QModelIndex& index, bool opened) {
    const uint32_t folder = m_folders.folder(index);
    if (folder == ArcEntryMap::None) return;
    uint8_t& mark = m_entries->marks[folder];
    mark = static_cast<uint8_t>(opened ? mark | MarkOpened : mark & ~MarkOpened);
}

void CKAVOROTree::showArchive(std::shared_ptr<ArcEntryMap> entries, const QString& name) {
    m_entries = std::move(entries);
    m_following = true;
    m_folders.show(m_entries, name);
    m_following = false;
    if (name.isEmpty()) return;
    if (GetProfileInt("Option", "OpenTree")) return expandAll();
    expand(m_folders.index(0, 0));
    for (uint32_t entry = 0; entry < m_entries->marks.size(); ++entry) {
        if (m_entries->marks[entry] & MarkOpened) expand(m_folders.indexOf(entry));
    }
}

void CKAVOROTree::showFolder(uint32_t folder) {
    const QModelIndex index = m_folders.indexOf(folder);
    if (!index.isValid()) return;
    m_following = true;
    setCurrentIndex(index);
    scrollTo(index);
    m_following = false;
}
