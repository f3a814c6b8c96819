/*
 * Lets the user choose and order the buttons of the tool bar, with effect at once. Two lists face
 * each other, the commands still to be had and the buttons shown, and each row carries its
 * command's number. The buttons, an activated row and dragging change the lists first; apply()
 * then reads the numbers back from the rows and hands them to the bar. So the rows are the only
 * copy of the order the dialog keeps, and closing it in whatever way leaves the bar as it was last
 * applied.
 */
#include <QAbstractItemModel>
#include <QGridLayout>
#include <QListWidget>
#include <algorithm>

#include "app/frame/tool_bar.h"
#include "app/widgets/even_icons.h"
#include "app/widgets/fitting_area.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/text.h"

namespace {

// The number 0 stands for a separator, which is no command and may be shown more than once.
constexpr int commandRole = Qt::UserRole;

class CustomizeDialog : public QDialog {
public:
    CustomizeDialog(CMainToolBar& bar, const CommandTable& commands, QWidget* owner)
        : QDialog(owner), m_bar(bar), m_commands(commands) {
        setWindowTitle(Tr(Str::CustomizeToolBarTitle));
        m_others = list("利用できるボタン(&V):", 0);
        m_shown = list("現在のツール バー ボタン(&T):", 2);
        // Rows can be dragged only within this list, so dragging changes the order but neither
        // adds nor removes.
        m_shown->setDragDropMode(QAbstractItemView::InternalMove);

        m_add = button("追加(&A) →", [this] { add(); });
        m_remove = button("← 削除(&R)", [this] { remove(); });
        m_up = button("上へ(&U)", [this] { move(-1); });
        m_down = button("下へ(&D)", [this] { move(1); });
        auto* reset = button("リセット(&E)", [this] {
            // fill() changes only the lists, so the bar has to be told afterwards.
            fill(CommandTable::commandsIn(CommandMenu::Bar));
            apply();
        });
        auto* close = button("閉じる(&C)", [this] { accept(); });
        close->setDefault(true);
        auto* middle = new QVBoxLayout;
        middle->addStretch();
        middle->addWidget(m_add);
        middle->addWidget(m_remove);
        middle->addStretch();
        auto* right = new QVBoxLayout;
        right->addWidget(close);
        right->addWidget(reset);
        right->addWidget(button("ヘルプ(&H)", [] { ShowOnlineHelp("TOOLCUST.htm"); }));
        right->addSpacing(16);
        right->addWidget(m_up);
        right->addWidget(m_down);
        right->addStretch();
        m_grid->addLayout(middle, 1, 1);
        m_grid->addLayout(right, 1, 3);
        m_grid->setColumnStretch(0, 1);
        m_grid->setColumnStretch(2, 1);
        // Measured in letters and lines, so the dialog grows with the font.
        ResizeWithinScreen(this, {LetterWidth(fontMetrics()) * 130, fontMetrics().height() * 26});

        // Connected only now, because enable() uses both lists and all four buttons.
        for (QListWidget* one : {m_others, m_shown})
            connect(one, &QListWidget::currentRowChanged, this, [this] { enable(); });
        connect(m_others, &QListWidget::itemActivated, this, [this] { add(); });
        connect(m_shown, &QListWidget::itemActivated, this, [this] { remove(); });
        // Only dragging moves rows within the model. The methods below take rows out and insert
        // them, which does not send this signal, and call apply() themselves.
        connect(m_shown->model(), &QAbstractItemModel::rowsMoved, this, [this] { apply(); });
        // No apply() here: the bar already has these buttons.
        fill(bar.buttons());
    }

private:
    QListWidget* list(const QString& title, int column) {
        auto* label = new QLabel(title);
        auto* box = new QListWidget;
        box->setIconSize({22, 22});
        box->setItemDelegate(new EvenIcons(box));
        // The letter marked with & in the title moves the focus to the list.
        label->setBuddy(box);
        m_grid->addWidget(label, 0, column);
        m_grid->addWidget(box, 1, column);
        return box;
    }

    template <typename Act>
    QPushButton* button(const QString& text, Act act) {
        auto* made = new QPushButton(text, this);
        // In a dialog a push button is auto-default otherwise, and the one with the focus would
        // take Enter away from the default button.
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, act);
        return made;
    }

    // Belongs to nobody until it is put into a list. A number other than 0 must be known to the
    // table, since its action is used at once.
    QListWidgetItem* item(int command) const {
        QListWidgetItem* made;
        if (command == 0) {
            made = new QListWidgetItem("────  " + Tr(Str::ToolBarSeparator));
        } else {
            const QAction* action = m_commands.find(command);
            made = new QListWidgetItem(action->icon(), action->iconText());
        }
        made->setData(commandRole, command);
        return made;
    }

    // Builds both lists anew. For {5, 0, 7} the shown list gets three rows, the other one a
    // separator and the visible button commands except 5 and 7.
    void fill(const std::vector<int>& shown) {
        m_shown->clear();
        m_others->clear();
        m_others->addItem(item(0));
        for (int command : shown) m_shown->addItem(item(command));
        for (int command : CommandTable::commandsIn(CommandMenu::Buttons)) {
            // A hidden command is not offered, but it keeps its row among the shown ones if the
            // bar has it.
            if (std::ranges::count(shown, command) == 0 && m_commands.find(command)->isVisible())
                m_others->addItem(item(command));
        }
        m_others->setCurrentRow(0);
        m_shown->setCurrentRow(0);
        enable();
    }

    std::vector<int> shownCommands() const {
        std::vector<int> commands;
        for (int row = 0; row < m_shown->count(); ++row)
            commands.push_back(m_shown->item(row)->data(commandRole).toInt());
        return commands;
    }

    void apply() {
        m_bar.setButtons(shownCommands());
        enable();
    }

    void add() {
        const int row = m_others->currentRow();
        if (row < 0) return;
        const int command = m_others->item(row)->data(commandRole).toInt();
        // The separator stays, to be added again. A taken item belongs to the caller, hence the
        // delete; its number has been read before.
        if (command != 0) delete m_others->takeItem(row);
        // Behind the current row: 2 gives 3. Without a current row, as in an empty list, -1 gives
        // 0.
        const int place = m_shown->currentRow() + 1;
        m_shown->insertItem(place, item(command));
        m_shown->setCurrentRow(place);
        apply();
    }

    void remove() {
        if (m_shown->currentRow() < 0) return;
        // Noted first, since fill() makes row 0 the current one. Filling anew also brings the
        // command back on the left at its usual place.
        const int place = m_shown->currentRow();
        std::vector<int> shown = shownCommands();
        shown.erase(shown.begin() + place);
        fill(shown);
        // Selects the row that moved up, or the new last one: after row 4 of five is removed,
        // min(4, 3) gives 3. An emptied list gets -1, no row.
        m_shown->setCurrentRow(std::min(place, m_shown->count() - 1));
        apply();
    }

    void move(int step) {
        const int from = m_shown->currentRow(), to = from + step;
        // Without a current row, from is -1 and a step down would give 0, so from needs its own
        // test.
        if (from < 0 || to < 0 || to >= m_shown->count()) return;
        // The row is taken out before the insertion, so the target counts without it: row 2 goes
        // to 3, behind the row that was 3 and has become 2.
        m_shown->insertItem(to, m_shown->takeItem(from));
        m_shown->setCurrentRow(to);
        apply();
    }

    void enable() {
        const int row = m_shown->currentRow();
        m_add->setEnabled(m_others->currentRow() >= 0);
        m_remove->setEnabled(row >= 0);
        m_up->setEnabled(row > 0);
        m_down->setEnabled(row >= 0 && row + 1 < m_shown->count());
    }

    CMainToolBar& m_bar;
    const CommandTable& m_commands;
    // Made before the constructor's body runs, which needs it in list().
    QGridLayout* m_grid = new QGridLayout(this);
    QListWidget *m_others, *m_shown;
    QPushButton *m_add, *m_remove, *m_up, *m_down;
};

}  // namespace

void CustomizeToolBar(CMainToolBar& bar, const CommandTable& commands, QWidget* owner) {
    const Shown<CustomizeDialog> dialog(bar, commands, owner);
    dialog.ask(0);
}
