#pragma once

#include <QTreeView>
#include <deque>

#include "app/views/folder_tree_model.h"
#include "common/archives/probe.h"

class DropTaker;

// The folders of the open archive.
class CKAVOROTree : public QTreeView {
    Q_OBJECT

public:
    explicit CKAVOROTree(QWidget* parent = nullptr);

    void showArchive(std::shared_ptr<ArcEntryMap> entries, const QString& name, const ArcFile& archive = {},
                     const std::string& shownPath = {});
    void showFolder(uint32_t folder);  // opens the way to it, without folderOpened

    // The folder's name, or that of the archive file (ArcEntryMap::None), typed in its place. It starts with what was
    // typed before.
    void editName(uint32_t folder, const QString& typed = {});

    // Everything below the current folder.
    bool isBranchOpen() const;
    void toggleBranch();
    bool stopOpening();  // a large branch opens little by little; false: none is opening

    void takeDrops(DropTaker& taker);

signals:
    void dragStarted(uint32_t folder);   // ArcEntryMap::None: the whole archive
    void archiveDragStarted();           // the file itself
    void folderOpened(uint32_t folder);  // ArcEntryMap::None: the top
    void renameWanted();
    void nameEntered(uint32_t folder, const QString& name);  // ArcEntryMap::None: the archive file
    void statusTextWanted(const QString& text);
    void hidden();  // with its pane

protected:
    bool event(QEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;
    void keyReleaseEvent(QKeyEvent* event) override;
    void mousePressEvent(QMouseEvent* event) override;
    void mouseReleaseEvent(QMouseEvent* event) override;
    void focusOutEvent(QFocusEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void changeEvent(QEvent* event) override;
    bool viewportEvent(QEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;

private:
    QRect labelOf(const QModelIndex& index) const;
    void markOpened(const QModelIndex& index, bool opened);
    void openCurrent();
    void openHeld();
    void toggleBelow(const QModelIndex& index);
    void openMore();
    void collapseBelow(const QModelIndex& index);
    void tellTotals();

    std::shared_ptr<ArcEntryMap> m_entries;
    ArcFile m_archive;
    std::string m_shownPath;  // for the tip; the file itself may lie in a work folder
    FolderTreeModel m_folders;
    std::deque<uint32_t> m_toOpen;  // folders, each with all below it
    bool m_following = false;
    bool m_running = false;  // an arrow key is held: the list waits until it is released
    bool m_pressed = false;  // so is the mouse, which may drag the folder elsewhere
};
