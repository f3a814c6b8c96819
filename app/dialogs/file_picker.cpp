#include "app/dialogs/file_picker.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileSystemModel>
#include <QGridLayout>
#include <QLineEdit>
#include <QStyledItemDelegate>
#include <QTreeView>

#include "app/core/file_dialogs.h"
#include "app/dialogs/control_numbers.h"
#include "app/views/columns.h"
#include "app/widgets/file_types.h"
#include "common/base/places.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/text/sizes.h"

namespace {

enum Column { NameColumn, SizeColumn, TypeColumn, DateColumn };

// Size, type and date as the list of an archive shows them.
class FactsDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override {
        QStyledItemDelegate::initStyleOption(option, index);
        const auto* files = qobject_cast<const QFileSystemModel*>(index.model());
        if (!files) return;
        const bool isFolder = files->isDir(index);
        const std::string name = FromQString(files->fileName(index.siblingAtColumn(NameColumn)));
        switch (index.column()) {
            case NameColumn:
                break;
            case SizeColumn:
                option->text = ToQString(
                    isFolder ? "" : FormatSizeText(static_cast<uint64_t>(files->size(index)), SizeForm::Column));
                break;
            case TypeColumn:
                option->text = isFolder ? "フォルダ" : FileTypeText(name);
                break;
            default:
                option->text = TimeText(FromUnixTime(files->lastModified(index).toSecsSinceEpoch()));
        }
    }
};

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
        auto* ok = Numbered(new QPushButton(words[static_cast<int>(purpose)], this), PickerControl::Take);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), PickerControl::Cancel);
        m_remove = Numbered(new QCheckBox(purpose == PickFor::Upload ? "アップロード後、元ファイルを削除(&D)"
                                                                     : "圧縮後、圧縮元ファイルを削除する(&D)"),
                            PickerControl::RemoveSources);
        m_remove->setVisible(purpose != PickFor::List);
        FurnishFileDialog(*this);
        setItemDelegate(new FactsDelegate(this));
        if (purpose == PickFor::Upload) {
            showHidden(directory().path());
            connect(findChild<QFileSystemModel*>(), &QFileSystemModel::rootPathChanged, this,
                    &CCompressFileDlg::showHidden);
        }
        connect(ok, &QPushButton::clicked, this, &CCompressFileDlg::take);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        QHBoxLayout* buttons = ButtonRow({ok, cancel});
        buttons->insertWidget(0, m_remove);
        auto* grid = static_cast<QGridLayout*>(layout());
        grid->addLayout(buttons, grid->rowCount(), 0, 1, grid->columnCount());
        grid->setColumnStretch(1, 1);  // the address, not its label
    }

    PickedFiles picked() const { return {m_paths, m_remove->isChecked()}; }

    // The base class gives the focus to its field for names, which is hidden here.
    void setVisible(bool visible) override {
        QFileDialog::setVisible(visible);
        auto* list = findChild<QAbstractItemView*>(viewMode() == List ? "listView" : "treeView");
        if (visible && list) list->setFocus();
    }

protected:
    void accept() override { take(); }  // Enter, or a double click on a file

private:
    // Who selects all files of a site means its .htaccess, too. In the home folder such names are programs' settings.
    void showHidden(const QString& folder) {
        setFilter(filter().setFlag(QDir::Hidden, FromQString(folder) != UserFolder(UserPlace::Home)));
    }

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
    // Qt's own choice would be the current folder, and the main window has left the one where it was started.
    const Shown<CCompressFileDlg> dialog(owner, title, start.empty() ? StartFolder().string() : start, purpose);
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return {};
    return dialog->picked();
}
