/*
 * Lets the user edit a semicolon-separated list of names as rows of a dialog. AskNameList fills
 * the rows, runs the dialog and writes the list back only if it was accepted. A typed name goes
 * first to changed, which takes it or restores the old one, and then, when the field has closed,
 * to tidy, which drops empty rows and sorts. Each row keeps its last accepted name in Qt::UserRole
 * for this.
 */
#include "app/widgets/name_list_dialog.h"

#include <QHeaderView>
#include <QKeyEvent>
#include <QStyledItemDelegate>
#include <QTimer>
#include <QTreeWidget>
#include <QVBoxLayout>
#include <algorithm>
#include <utility>

#include "app/widgets/control_numbers.h"
#include "app/widgets/file_types.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace {

// The type beside a name cannot be typed over.
class NameDelegate : public QStyledItemDelegate {
public:
    using QStyledItemDelegate::QStyledItemDelegate;
    QWidget* createEditor(QWidget* parent, const QStyleOptionViewItem& option,
                          const QModelIndex& index) const override {
        // The editable flag holds for a whole row of the tree, so the second column has to be
        // barred here.
        return index.column() == 0 ? QStyledItemDelegate::createEditor(parent, option, index) : nullptr;
    }
};

class CFilterDlg : public QDialog {
public:
    CFilterDlg(QWidget* owner, const QString& title, const QString& prompt, const QString& names, bool plainNames)
        : QDialog(owner), m_plainNames(plainNames) {
        setWindowTitle(title);
        makeList();
        for (const QString& name : names.split(';', Qt::SkipEmptyParts)) {
            // Names that differ only in case count as the same: of "*.jpg;*.JPG" the first is
            // kept.
            if (!find(name)) add(name);
        }
        m_list->sortItems(0, Qt::AscendingOrder);
        if (m_list->topLevelItemCount() > 0) m_list->setCurrentItem(m_list->topLevelItem(0));
        arrange(prompt);
        // Connected only after the rows are filled, or each of them would be looked at as if it
        // had been typed.
        connect(m_list, &QTreeWidget::itemChanged, this, &CFilterDlg::changed);
        // The list still needs the edited row when it hears of this.
        connect(m_list->itemDelegate(), &QAbstractItemDelegate::closeEditor, this, &CFilterDlg::tidy,
                Qt::QueuedConnection);
    }

    // A row may hold several patterns, typed as they stand in the field.
    QString names() const {
        QString all;
        for (int i = 0; i < m_list->topLevelItemCount(); ++i) {
            for (const QString& name : m_list->topLevelItem(i)->text(0).split(';')) {
                // Every name ends in a semicolon, the last one too: rows "a.txt; b.txt" and
                // "c.txt" give "a.txt;b.txt;c.txt;".
                if (!name.trimmed().isEmpty()) all += name.trimmed() + ";";
            }
        }
        return all;
    }

protected:
    void keyPressEvent(QKeyEvent* event) override {
        // While a name is being typed its field has the focus, not the list, and the key deletes a
        // letter as usual.
        if (event->key() == Qt::Key_Delete && m_list->hasFocus()) return remove();
        QDialog::keyPressEvent(event);
    }

private:
    void makeList() {
        m_list = Numbered(new QTreeWidget, NameListControl::Names);
        m_list->setHeaderLabels({Tr(Str::ColumnName), Tr(Str::ColumnFileType)});
        m_list->setRootIsDecorated(false);
        m_list->setItemDelegate(new NameDelegate(m_list));
        m_list->setEditTriggers(QAbstractItemView::EditKeyPressed | QAbstractItemView::DoubleClicked);
        m_list->header()->resizeSection(0, 14 * fontMetrics().lineSpacing());
        m_list->setMinimumSize(26 * fontMetrics().lineSpacing(), 13 * fontMetrics().lineSpacing());
    }

    void arrange(const QString& prompt) {
        auto* text = Numbered(new QLabel(prompt), NameListControl::Prompt);
        auto* title = new QLabel("ファイルリスト(&L):");
        title->setBuddy(m_list);
        auto* note = Numbered(new QLabel("※ワイルドカード指定可"), NameListControl::Note);
        note->setVisible(!m_plainNames);

        auto* buttons = new QVBoxLayout;
        const auto button = [&](int number, const char* label, void (CFilterDlg::*press)()) {
            auto* made = Numbered(new QPushButton(label), number);
            // Push buttons in a dialog answer to Enter unless told otherwise, and Enter could then
            // add or delete a row.
            made->setAutoDefault(false);
            connect(made, &QPushButton::clicked, this, press);
            buttons->addWidget(made);
        };
        button(NameListControl::Add, "追加(&A)", &CFilterDlg::addNew);
        button(NameListControl::Edit, "編集(&E)", &CFilterDlg::edit);
        button(NameListControl::Remove, "削除(&D)", &CFilterDlg::remove);
        buttons->addStretch();

        auto* grid = new QGridLayout(this);
        grid->setContentsMargins(16, 14, 16, 14);
        grid->setSpacing(8);
        grid->addWidget(text, 0, 0, 1, 3);
        grid->addWidget(title, 1, 0);
        grid->addWidget(note, 1, 1, Qt::AlignRight);
        grid->addWidget(m_list, 2, 0, 1, 2);
        grid->addLayout(buttons, 2, 2);

        auto* ok = Numbered(new QPushButton("&OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, [this, ok] {
            ok->setFocus();  // takes what is still being typed, which its access letter leaves open
            // The call queued by closeEditor would come only after accept, so the rows are put in
            // order at once.
            tidy();
            accept();
        });
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        grid->addLayout(ButtonRow({ok, cancel}), 3, 0, 1, 3);
        grid->setColumnStretch(0, 1);
    }

    QTreeWidgetItem* find(const QString& name, const QTreeWidgetItem* besides = nullptr) const {
        // This match ignores case. A row that is being renamed is passed as `besides`, since it
        // would find itself.
        for (QTreeWidgetItem* item : m_list->findItems(name, Qt::MatchFixedString, 0)) {
            if (item != besides) return item;
        }
        return nullptr;
    }

    QTreeWidgetItem* add(const QString& name) {
        auto* item = new QTreeWidgetItem(m_list, {name, {}});
        item->setFlags(item->flags() | Qt::ItemIsEditable);
        describe(item);
        return item;
    }

    // Also records the present name as the accepted one, so column 0 must hold its final text
    // before this is called.
    static void describe(QTreeWidgetItem* item) {
        const std::string name = FromQString(item->text(0));
        item->setIcon(0, FileTypeIcon(name));
        item->setText(1, name.empty() ? QString() : FileTypeText(name));
        item->setData(0, Qt::UserRole, item->text(0));
    }

    void addNew() {
        // Keeps changed from being called for a row that has just been made and has no name yet.
        const QSignalBlocker quiet(m_list);
        m_list->setCurrentItem(add({}));
        edit();
    }

    void edit() {
        if (!m_list->currentItem()) return;
        m_list->setFocus();
        m_list->editItem(m_list->currentItem(), 0);
    }

    void remove() {
        // The rows can be sorted or deleted while the question is open. A persistent index follows
        // its row or becomes invalid, and then there is no item and delete does nothing. Column 0
        // is taken because the current cell may be the type, while the question needs the name.
        const QPersistentModelIndex row = m_list->currentIndex().siblingAtColumn(0);
        if (!row.isValid()) return;
        const QString question = Tr(Str::DeleteNamedQuestion, FromQString(row.data().toString()));
        // Meanwhile a new row without a name has gone by itself.
        if (AppMessageBox(question, Box::YesNo | Box::Question, this) == Button::Yes) delete m_list->itemFromIndex(row);
        m_list->setFocus();
    }

    bool isAllowed(const QString& name) const {
        // A pattern row may hold wildcards and several patterns, so '*', '?' and ';' are barred
        // only from plain names.
        const QString forbidden = m_plainNames ? "\\/:*?\"<>|;" : "/\"<>|";
        return std::none_of(name.begin(), name.end(), [&](QChar letter) { return forbidden.contains(letter); });
    }

    // The row keeps its old name until the new one has been looked at.
    void changed(QTreeWidgetItem* item, int column) {
        const QString name = item->text(0).trimmed(), old = item->data(0, Qt::UserRole).toString();
        if (column != 0 || name == old) return;
        // The texts written below would otherwise call this method again.
        const QSignalBlocker quiet(m_list);
        QTreeWidgetItem* twin = find(name, item);
        const bool allowed = isAllowed(name);
        // An emptied field brings the old name back. In a new row that is empty as well, so tidy
        // removes the row.
        item->setText(0, name.isEmpty() || twin || !allowed ? old : name);
        describe(item);
        // If "*.png" is renamed to "*.JPG" while "*.jpg" exists, the edited row is emptied for
        // tidy to delete, and "*.jpg" becomes the current one. An empty name is left out, as it
        // could match another empty row.
        if (twin && !name.isEmpty()) {
            item->setText(0, {});  // goes when its field is closed
            m_twin = twin;
        }
        if (allowed) return;
        // Once the field in the row is closed: a box would take its focus.
        QTimer::singleShot(0, this, [this] { AppMessageBox(Str::FilterHasForbiddenCharacters, Box::Warning, this); });
    }

    // A new row that got no name goes again.
    void tidy() {
        // Goes backwards because deleting a row moves up those after it.
        for (int i = m_list->topLevelItemCount() - 1; i >= 0; --i) {
            if (m_list->topLevelItem(i)->text(0).isEmpty()) delete m_list->topLevelItem(i);
        }
        m_list->sortItems(0, Qt::AscendingOrder);
        // Forgotten as soon as it is used, so that a later call leaves the current row alone.
        if (m_twin) m_list->setCurrentItem(std::exchange(m_twin, nullptr));
    }

    QTreeWidget* m_list;
    QTreeWidgetItem* m_twin = nullptr;  // has the name that was typed for another row
    const bool m_plainNames;
};

}  // namespace

bool AskNameList(QWidget* owner, const QString& title, const QString& prompt, QString& names, bool plainNames) {
    const Shown<CFilterDlg> dialog(owner, title, prompt, names, plainNames);
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return false;
    names = dialog->names();
    return true;
}
