/*
 * Lists either the files or the folders of an archive in a modal dialog and returns the path of
 * the chosen one. The paths are copied into a list model when the dialog is built. accept closes
 * it only when a row is selected, on which chosen relies; after any other end ChooseArchiveEntry
 * gives nullopt without asking for a row.
 */
#include "app/dialogs/entry_chooser.h"

#include <QListView>
#include <QStringListModel>
#include <QVBoxLayout>

#include "app/archiver/entries.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace {

class CSfxFileList : public QDialog {
public:
    enum ControlNumber { List = 1284, Prompt = 1360 };

    CSfxFileList(QWidget* owner, const ArcEntryMap& entries, EntryChoice choice) : QDialog(owner) {
        const bool folders = choice == EntryChoice::Folder;
        setWindowTitle(folders ? Tr(Str::ChooseDirectoryTitle) : "ファイルの選択");
        QStringList paths;
        for (uint32_t entry = 0; entry < entries.size(); ++entry) {
            if (entries.isFolder(entry) == folders) paths << ToQString(entries.path(entry));
        }
        // A view does not own its model, so the dialog is made its parent and deletes it.
        m_list->setModel(new QStringListModel(paths, this));
        m_list->setUniformItemSizes(true);
        // The items of a QStringListModel can be edited, and a double click would start that
        // instead of just choosing.
        m_list->setEditTriggers(QAbstractItemView::NoEditTriggers);
        m_list->setMinimumSize(420, 240);
        auto* prompt =
            Numbered(new QLabel(Tr(folders ? Str::SearchBelowChosenDirectory : Str::ChooseFileToRun)), Prompt);
        prompt->setBuddy(m_list);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        auto* parts = new QVBoxLayout(this);
        parts->addWidget(prompt);
        parts->addWidget(m_list);
        parts->addLayout(ButtonRow({ok, cancel}));
        connect(m_list, &QListView::doubleClicked, this, &CSfxFileList::accept);
        connect(ok, &QPushButton::clicked, this, &CSfxFileList::accept);
        connect(cancel, &QPushButton::clicked, this, &CSfxFileList::reject);
        m_list->setFocus();
    }

    void accept() override {
        if (m_list->selectionModel()->hasSelection())
            QDialog::accept();
        else
            AppMessageBox(Str::ChooseAFile, Box::Warning, this);
    }

    // Call it only after the dialog was accepted: first() needs a selected row.
    std::string chosen() const {
        return FromQString(m_list->selectionModel()->selectedRows().first().data().toString());
    }

private:
    // Made here because the constructor's body uses it from the start; the layout later gives it
    // its parent.
    QListView* m_list = Numbered(new QListView, List);
};

}  // namespace

std::optional<std::string> ChooseArchiveEntry(QWidget* owner, const ArcEntryMap& entries, EntryChoice choice) {
    const Shown<CSfxFileList> dialog(owner, entries, choice);
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return std::nullopt;
    return dialog->chosen();
}
