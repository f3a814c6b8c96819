#include "app/dialogs/file_picker.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QGridLayout>
#include <QLineEdit>
#include <QTreeView>

#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace {

// The file dialog of the desktop's toolkit takes files or folders; its list selects both, so the list is what counts.
class CCompressFileDlg : public QFileDialog {
public:
    CCompressFileDlg(QWidget* owner, const QString& title, const std::string& start, PickFor purpose)
        : QFileDialog(owner, title, ToQString(start)) {
        setOption(DontUseNativeDialog);
        setFileMode(ExistingFiles);
        setViewMode(Detail);
        for (const char* part : {"fileNameLabel", "fileNameEdit", "fileTypeLabel", "fileTypeCombo", "buttonBox"}) {
            if (auto* unused = findChild<QWidget*>(part)) unused->hide();
        }
        const char* const words[] = {"圧縮(&P)", "アップロード(&U)", "&OK"};
        auto* ok = Numbered(new QPushButton(words[static_cast<int>(purpose)], this), 1718);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), 1719);
        m_remove = Numbered(new QCheckBox(purpose == PickFor::Upload ? "アップロード後、元ファイルを削除(&D)"
                                                                     : "圧縮後、圧縮元ファイルを削除する(&D)"),
                            1086);
        m_remove->setVisible(purpose != PickFor::List);
        connect(ok, &QPushButton::clicked, this, &CCompressFileDlg::take);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        QHBoxLayout* buttons = ButtonRow({ok, cancel});
        buttons->insertWidget(0, m_remove);
        auto* grid = static_cast<QGridLayout*>(layout());
        grid->addLayout(buttons, grid->rowCount(), 0, 1, grid->columnCount());
        if (auto* list = findChild<QTreeView*>("treeView")) list->setFocus();
    }

    PickedFiles picked() const { return {m_paths, m_remove->isChecked()}; }

protected:
    void accept() override { take(); }  // Enter, or a double click on a file

private:
    void take() {
        m_paths.clear();
        const auto* list = findChild<QTreeView*>("treeView");
        if (const auto* icons = findChild<QAbstractItemView*>("listView"); viewMode() == List && icons) {
            collect(icons);
        } else if (list) {
            collect(list);
        }
        if (m_paths.empty()) {
            AppMessageBox("ファイルまたはフォルダを選択してください。", Box::Warning, this);
            return;
        }
        done(Accepted);
    }

    void collect(const QAbstractItemView* view) {
        for (const QModelIndex& row : view->selectionModel()->selectedRows()) {
            m_paths.push_back(FromQString(directory().filePath(row.data(Qt::DisplayRole).toString())));
        }
    }

    QCheckBox* m_remove;
    std::vector<std::string> m_paths;
};

}  // namespace

PickedFiles PickFilesAndFolders(QWidget* owner, const QString& title, const std::string& start, PickFor purpose) {
    const Shown<CCompressFileDlg> dialog(owner, title, start, purpose);
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return {};
    return dialog->picked();
}
