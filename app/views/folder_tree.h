#pragma once

#include <QTreeView>

#include "app/views/folder_tree_model.h"

// The folders of the open archive.
class CKAVOROTree : public QTreeView {
    Q_OBJECT

public:
    explicit CKAVOROTree(QWidget* parent = nullptr);

    void showArchive(std::shared_ptr<ArcEntryMap> entries, const QString& name);
    void showFolder(uint32_t folder);  // opens the way to it, without folderOpened

signals:
    void folderOpened(uint32_t folder);  // ArcEntryMap::None: the top

private:
    void markOpened(const QModelIndex& index, bool opened);

    std::shared_ptr<ArcEntryMap> m_entries;
    FolderTreeModel m_folders;
    bool m_following = false;
};
