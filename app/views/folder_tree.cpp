#include "app/views/folder_tree.h"

#include <QHeaderView>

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
    connect(selectionModel(), &QItemSelectionModel::currentChanged, this, [this](const QModelIndex& index) {
        if (!m_following && index.isValid()) emit folderOpened(m_folders.folder(index));
    });
}

void CKAVOROTree::showArchive(std::shared_ptr<const ArcEntryMap> entries, const QString& name) {
    m_following = true;
    m_folders.show(std::move(entries), name);
    m_following = false;
    if (name.isEmpty()) return;
    if (GetProfileInt("Option", "OpenTree")) expandAll();
    else expand(m_folders.index(0, 0));
}

void CKAVOROTree::showFolder(uint32_t folder) {
    const QModelIndex index = m_folders.indexOf(folder);
    if (!index.isValid()) return;
    m_following = true;
    setCurrentIndex(index);
    scrollTo(index);
    m_following = false;
}
