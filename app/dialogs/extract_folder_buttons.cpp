// The small buttons of the extraction dialog: ways through the folders, and new, renamed and deleted ones.

#include <QCheckBox>
#include <QComboBox>
#include <QMenu>
#include <filesystem>

#include "app/core/desktop.h"
#include "app/core/file_dialogs.h"
#include "app/core/file_jobs.h"
#include "app/dialogs/extract_dialog.h"
#include "app/dialogs/extract_folder_tree.h"
#include "app/dialogs/folder_name_dialog.h"
#include "app/widgets/incremental_list.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace fs = std::filesystem;

// Field first, then tree. SelectPath emits no folderChosen, so the folder is not chosen a second
// time.
void CMeltDlg::goTo(const std::string& folder) {
    chooseFolder(folder);
    m_tree->SelectPath(folder);
    m_tree->setFocus();
}

void CMeltDlg::goUp() {
    // The parent of / is / itself, so at the top this stays where it is.
    chooseFolder(fs::path(typedFolder()).parent_path());
    followInTree();
    m_folder->setFocus();
}

void CMeltDlg::syncTree() {
    const std::string folder = typedFolder();
    std::error_code trouble;
    if (!fs::is_directory(folder, trouble)) {
        // When the user declines, neither the field nor the tree changes.
        if (!OfferToMakeFolder(this, folder)) return m_folder->setFocus();
        // The tree read its folders before this one existed, so they are read again before it is
        // selected.
        m_tree->refresh();
    }
    goTo(folder);
}

void CMeltDlg::goToDesktop() {
    goTo(UserFolder(UserPlace::Desktop));
}

void CMeltDlg::goToDocuments() {
    goTo(UserFolder(UserPlace::Documents));
}

void CMeltDlg::goToArchive() {
    goTo(fs::path(m_archive).parent_path());
}

void CMeltDlg::newFolder() {
    const std::string above = m_tree->GetSelectedPath();
    if (above.empty()) return;
    const std::string name = FolderNameDlgProc(this, above, false);
    if (name.empty()) return;
    const fs::path folder = fs::path(above) / name;
    std::error_code trouble;
    if (!fs::create_directory(folder, trouble)) {
        // create_directory returns false without an error when the folder is already there. The
        // code is filled in so that the box has a reason to show.
        if (!trouble) trouble = std::make_error_code(std::errc::file_exists);
        return ShowSystemErrorBox(trouble, Tr(Str::CannotCreateFolder), this);
    }
    m_tree->refresh();
    goTo(folder);
}

void CMeltDlg::renameFolder() {
    const fs::path old = m_tree->GetSelectedPath();
    if (!m_tree->isOwnPlace()) return;
    const std::string name = FolderNameDlgProc(this, old, true);
    // An empty answer or the old name leaves nothing to do; the old name would otherwise be
    // reported as taken by the check below.
    if (name.empty() || name == old.filename()) return;
    const fs::path renamed = old.parent_path() / name;
    std::error_code trouble;
    if (IsThere(renamed)) trouble = std::make_error_code(std::errc::file_exists);  // an empty one would be replaced
    if (!trouble) fs::rename(old, renamed, trouble);
    if (trouble) {
        const QString failed = "フォルダ名の変更はできませんでした。";
        return ShowSystemErrorBox(trouble, failed, this);
    }
    m_tree->refresh();
    goTo(renamed);
}

void CMeltDlg::deleteFolder() {
    const std::string folder = m_tree->GetSelectedPath();
    // The Delete key reaches this through deleteWanted, past the disabled button and menu entry,
    // so the top-level places must be kept out here too.
    if (!m_tree->isOwnPlace()) return;
    const QString question = "'%1'\n\nこのフォルダをごみ箱に移動しますか？";
    constexpr int flags = Box::YesNo | Box::Question | Box::SecondDefault;
    if (AppMessageBox(question.arg(ToQString(folder)), flags, this) != Button::Yes) return;
    const FileJobResult result = CopyFileWithProgress(this, {folder}, {}, FileJob::Trash);
    // A cancelled job comes back as a failure with operation_canceled. The user knows about that,
    // so it gets no message; other reasons do.
    const bool isRefused = !result.failures.empty() && result.failures.front().reason == std::errc::operation_canceled;
    if (!result.failures.empty() && !isRefused)
        ShowSystemErrorBox(result.failures.front().reason, ToQString(result.failures.front().path), this);
    // Only when the folder is really gone does the destination move to the one above: with /a/b
    // deleted it becomes /a. After a cancel or a failure the field keeps what it had.
    if (!IsThere(folder)) chooseFolder(fs::path(folder).parent_path());
    m_tree->refresh();
    m_tree->SelectPath(m_base);
    // The question took the focus away; with it back, the arrow keys work in the tree again.
    m_tree->setFocus();
}

void CMeltDlg::showFolderMenu(const QPoint& onScreen) {
    QMenu menu(this);
    // The path is read when the entry is chosen, not when the menu is built. The menu may live on
    // the stack, since exec returns only after it has closed.
    menu.addAction(QIcon::fromTheme("document-open-folder"), "ファイルマネージャで開く(&O)",
                   [this] { OpenFolderWindow(m_tree->GetSelectedPath()); });
    menu.addSeparator();
    menu.addAction(QIcon::fromTheme("folder-new"), "新しいフォルダの作成(&N)...", this, &CMeltDlg::newFolder);
    QAction* rename =
        menu.addAction(QIcon::fromTheme("edit-rename"), "フォルダ名変更(&R)...", this, &CMeltDlg::renameFolder);
    QAction* remove =
        menu.addAction(QIcon::fromTheme("edit-delete"), "フォルダの削除(&D)", this, &CMeltDlg::deleteFolder);
    rename->setEnabled(m_tree->isOwnPlace());
    remove->setEnabled(m_tree->isOwnPlace());
    menu.exec(onScreen);
}
