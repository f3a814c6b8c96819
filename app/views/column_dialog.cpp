/*
 * Lets the user tick columns, put them in order and choose the lines of a tile, and gives the
 * result back on OK. One list has every column, the other the tile's lines; the two lists are
 * themselves the state, and choice reads them at the end. Changes to a list or to its current row
 * end in update, which switches the buttons. Moving or taking an item tests nothing itself and
 * relies on its button having been enabled.
 */
#include "app/views/column_dialog.h"

#include <QGroupBox>
#include <QListWidget>
#include <QVBoxLayout>
#include <algorithm>

#include "app/views/control_numbers.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"

namespace {

// The name stands in the first row of both lists: always shown, and always the first line of a tile.
class ColumnDialog : public QDialog {
public:
    ColumnDialog(QWidget* owner, const ArcFile& archive, const ColumnChoice& choice)
        : QDialog(owner), m_archive(archive) {
        setWindowTitle("カラムの設定");
        // Comes before the connections, so that the check marks set while filling do not reach
        // removeLine. arrange has to run before update, since it makes the buttons that update
        // switches.
        fillLists(choice);
        arrange();
        connect(m_columns, &QListWidget::currentRowChanged, this, &ColumnDialog::update);
        connect(m_lines, &QListWidget::currentRowChanged, this, &ColumnDialog::update);
        connect(m_columns, &QListWidget::itemChanged, this, [this](const QListWidgetItem* item) {
            // Unticking a column takes its line out of the tile too. Ticking it again does not
            // bring the line back.
            if (item->checkState() == Qt::Unchecked) removeLine(columnOf(item));
            update();
        });
        m_columns->setCurrentRow(0);
        m_lines->setCurrentRow(0);
        update();
    }

    ColumnChoice choice() const {
        ColumnChoice result;
        for (int row = 0; row < m_columns->count(); ++row) {
            if (m_columns->item(row)->checkState() == Qt::Checked)
                result.shown.push_back(columnOf(m_columns->item(row)));
        }
        for (int row = 1; row < m_lines->count(); ++row) result.tileLines.push_back(columnOf(m_lines->item(row)));
        return result;
    }

private:
    static Column columnOf(const QListWidgetItem* item) {
        return static_cast<Column>(item->data(Qt::UserRole).toInt());
    }

    QListWidgetItem* add(QListWidget* list, Column column) {
        auto* item = new QListWidgetItem(ColumnTitle(column, m_archive), list);
        item->setData(Qt::UserRole, static_cast<int>(column));
        item->setSizeHint({0, fontMetrics().height() + 8});
        return item;
    }

    void fillLists(const ColumnChoice& choice) {
        // Shown columns come first in their own order, the others follow in the order of their
        // numbers. With columns 0, 3 and 1 shown, the list runs 0, 3, 1, 2, 4 and so on, and the
        // first three are ticked.
        std::vector<Column> all = choice.shown;
        for (int column = 0; column < columnCount; ++column) {
            if (std::ranges::find(all, static_cast<Column>(column)) == all.end())
                all.push_back(static_cast<Column>(column));
        }
        for (size_t i = 0; i < all.size(); ++i) {
            QListWidgetItem* item = add(m_columns, all[i]);
            item->setCheckState(i < choice.shown.size() ? Qt::Checked : Qt::Unchecked);
            // Without this flag the user cannot click the mark away, so a name that came in as
            // shown goes out as shown.
            if (all[i] == Column::Name) item->setFlags(item->flags() & ~Qt::ItemIsUserCheckable);
        }
        add(m_lines, Column::Name);
        for (Column column : choice.tileLines) add(m_lines, column);
    }

    QPushButton* addButton(QVBoxLayout* to, const QString& text, int number, void (ColumnDialog::*press)()) {
        auto* button = Numbered(new QPushButton(text), number);
        button->setAutoDefault(false);
        connect(button, &QPushButton::clicked, this, press);
        to->addWidget(button);
        return button;
    }

    // Returns the empty column beside the list, which arrange then fills with buttons. The group
    // takes over the list, which had no parent until then.
    QVBoxLayout* addGroup(QBoxLayout* to, const QString& title, QListWidget* list, int number) {
        auto* group = new QGroupBox(title);
        auto* inside = new QHBoxLayout(group);
        auto* buttons = new QVBoxLayout;
        Numbered(list, number)->setAccessibleName(title);
        list->setMinimumSize(24 * LetterWidth(fontMetrics()), (columnCount + 1) * (fontMetrics().height() + 8));
        inside->addWidget(list, 1);
        inside->addLayout(buttons);
        to->addWidget(group, 1);
        return buttons;
    }

    void arrange() {
        auto* rows = new QVBoxLayout(this);
        rows->setContentsMargins(20, 20, 20, 16);
        rows->setSpacing(16);
        auto* groups = new QHBoxLayout;
        groups->setSpacing(16);
        rows->addLayout(groups);

        QVBoxLayout* buttons = addGroup(groups, "カラムの基本設定", m_columns, ColumnControl::Columns);
        m_up = addButton(buttons, "上へ(&U)", ColumnControl::Up, &ColumnDialog::moveUp);
        m_down = addButton(buttons, "下へ(&D)", ColumnControl::Down, &ColumnDialog::moveDown);
        buttons->addStretch();
        m_take = addButton(buttons, "=&>", ColumnControl::TakeLine, &ColumnDialog::takeLine);
        m_take->setAccessibleName("「並べて表示」に加える");

        buttons = addGroup(groups, "「並べて表示」のラベル項目の表示設定", m_lines, ColumnControl::Lines);
        m_lineUp = addButton(buttons, "上へ(&P)", ColumnControl::LineUp, &ColumnDialog::moveLineUp);
        m_lineDown = addButton(buttons, "下へ(&W)", ColumnControl::LineDown, &ColumnDialog::moveLineDown);
        m_remove = addButton(buttons, "削除(&X)", ColumnControl::RemoveLine, &ColumnDialog::removeCurrentLine);
        buttons->addStretch();

        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル(&C)", this), Button::Cancel);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        rows->addLayout(ButtonRow({ok, cancel}));
    }

    // takeItem hands the item over and insertItem gives it back to the list. row + by has to be a
    // valid place, which update sees to by switching off the buttons at the ends. Taking the item
    // shifts the current row, so it is set again; that change also calls update.
    static void move(QListWidget* list, int by) {
        const int row = list->currentRow();
        QListWidgetItem* item = list->takeItem(row);
        list->insertItem(row + by, item);
        list->setCurrentItem(item);
    }
    void moveUp() { move(m_columns, -1); }
    void moveDown() { move(m_columns, 1); }
    void moveLineUp() { move(m_lines, -1); }
    void moveLineDown() { move(m_lines, 1); }

    int lineOf(Column column) const {
        for (int row = 0; row < m_lines->count(); ++row) {
            if (columnOf(m_lines->item(row)) == column) return row;
        }
        return -1;
    }
    void takeLine() {
        // Adds no column twice, because the button is off when the column already has a line.
        m_lines->setCurrentItem(add(m_lines, columnOf(m_columns->currentItem())));
        update();
    }
    void removeLine(Column column) {
        // Spares the name in row 0 and does nothing for a column without a line, where lineOf
        // gives -1. An item taken out belongs to the caller, hence the delete.
        if (const int row = lineOf(column); row > 0) delete m_lines->takeItem(row);
    }
    void removeCurrentLine() {
        removeLine(columnOf(m_lines->currentItem()));
        update();
    }

    // Hides QWidget::update, so a call within this class switches the buttons and asks for no
    // repaint.
    void update() {
        const int row = m_columns->currentRow(), line = m_lines->currentRow();
        const QListWidgetItem* column = m_columns->currentItem();
        m_up->setEnabled(row > 0);
        m_down->setEnabled(row >= 0 && row < m_columns->count() - 1);
        m_take->setEnabled(column && column->checkState() == Qt::Checked && lineOf(columnOf(column)) < 0);
        // The first line under the name cannot rise above it. With name, size and type in rows 0
        // to 2, size can only go down and type only up.
        m_lineUp->setEnabled(line > 1);
        m_lineDown->setEnabled(line > 0 && line < m_lines->count() - 1);
        m_remove->setEnabled(line > 0);
    }

    ArcFile m_archive;
    // Made here and not in arrange, as fillLists needs them first.
    QListWidget* m_columns = new QListWidget;
    QListWidget* m_lines = new QListWidget;
    QPushButton *m_up, *m_down, *m_take, *m_lineUp, *m_lineDown, *m_remove;
};

}  // namespace

bool AskColumns(QWidget* owner, const ArcFile& archive, ColumnChoice& choice) {
    const Shown<ColumnDialog> dialog(owner, archive, choice);
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return false;
    // The caller's choice is replaced on OK alone and stays as it was otherwise.
    choice = dialog->choice();
    return true;
}
