/*
 * Lets the user choose the text colours of five attributes and the two backgrounds of the sorted
 * column, beside a sample that follows each choice. m_colours is a working copy of the stored
 * colours: the buttons, the menu and double clicks on the sample change it through pick, and
 * showSample paints from it. Settings are written only when OK calls store, so Cancel needs to
 * undo nothing.
 */
#include "app/options/colour_dialog.h"

#include <QCheckBox>
#include <QColorDialog>
#include <QGridLayout>
#include <QHeaderView>
#include <QMenu>
#include <QTreeWidget>

#include "app/views/entry_colours.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

enum ControlNumber { Sample = 1284, SortedButton = 1512, NoArrows = 1513, Reset = 1742 };

// The pointer to member names a field of EntryColours without an object. One table can thus serve
// the buttons and the sample, each applying it to m_colours.
struct AttributeRow {
    int button;
    const char* name;
    QColor EntryColours::*colour;
};
// The sample has one line for each row here, in this order, and its line number is used as an
// index into this table. Sorting or filtering the sample would break that.
constexpr AttributeRow attributeRows[] = {
    {1230, "暗号化属性", &EntryColours::encrypted},        {1231, "読込専用属性", &EntryColours::readOnly},
    {1232, "システム属性", &EntryColours::system},         {1233, "不可視属性", &EntryColours::hidden},
    {1234, "シンボリックリンク", &EntryColours::siteLink},
};
constexpr int sortedColumn = 1;

class CAttrColorCfg : public QDialog {
public:
    explicit CAttrColorCfg(QWidget* owner) : QDialog(owner) {
        setWindowTitle("特別な色の設定");
        auto* grid = new QGridLayout(this);
        grid->setContentsMargins(16, 14, 16, 14);
        grid->setSpacing(10);
        grid->addWidget(makeSample(), 0, 0);
        grid->addLayout(makeButtons(), 0, 1);
        // Set before toggled is connected, so the stored value does not cause a repaint while the
        // dialog is still being built.
        m_noArrows->setChecked(GetProfileInt({"Column", "NotShowBitmap"}) != 0);
        connect(m_noArrows, &QCheckBox::toggled, this, &CAttrColorCfg::showSample);
        grid->addWidget(m_noArrows, 1, 0, 1, 2);

        // Changes only the working copy for the present look. The flag tells store to put the
        // other look back as well, and Cancel still discards both.
        QPushButton* reset = button(Reset, "リセット(&R)", [this] {
            m_colours = EntryColours::defaults(IsDarkMode());
            m_isReset = true;
            showSample();
        });
        QHBoxLayout* buttons = ButtonRow({button(Button::Ok, "OK", [this] { store(); }),
                                          button(Button::Cancel, "キャンセル", [this] { reject(); })});
        buttons->insertWidget(0, reset);
        grid->addLayout(buttons, 2, 0, 1, 2);
        showSample();
    }

private:
    template <typename Act>
    QPushButton* button(int number, const QString& text, Act act) {
        auto* made = Numbered(new QPushButton(text, this), number);
        // Buttons in a QDialog are otherwise auto-default, and Enter would press whichever has the
        // focus.
        made->setAutoDefault(false);
        connect(made, &QPushButton::clicked, this, act);
        return made;
    }

    QWidget* makeSample() {
        m_sample->setRootIsDecorated(false);
        m_sample->setSelectionMode(QAbstractItemView::NoSelection);
        m_sample->setHeaderLabels({Tr(Str::FileAttributeColours), {}});
        m_sample->header()->setSectionResizeMode(QHeaderView::Stretch);
        m_sample->header()->setSectionsClickable(true);
        m_sample->setMinimumWidth(22 * fontMetrics().lineSpacing());
        for (const AttributeRow& row : attributeRows) {
            const QString name = row.colour == &EntryColours::siteLink ? Tr(Str::SymbolicLinkAttributeRow) : row.name;
            // The item adds itself to the tree, which owns it. Both columns get the name, one to
            // show the plain background and one the sorted one.
            new QTreeWidgetItem(m_sample, {name, name});
        }
        connect(m_sample, &QTreeWidget::doubleClicked, this,
                [this](const QModelIndex& index) { pick(m_colours.*attributeRows[index.row()].colour); });
        // Only the second column turns the direction round, but a click on either repaints: Qt has
        // by then moved the arrow to the clicked column, and showSample puts it back.
        connect(m_sample->header(), &QHeaderView::sectionClicked, this, [this](int column) {
            if (column == sortedColumn) m_ascending = !m_ascending;
            showSample();
        });
        return m_sample;
    }

    QLayout* makeButtons() {
        auto* buttons = new QVBoxLayout;
        for (const AttributeRow& row : attributeRows)
            buttons->addWidget(
                button(row.button, QString(row.name) + "...", [this, row] { pick(m_colours.*row.colour); }));
        auto* directions = new QMenu(this);
        for (bool ascending : {true, false}) {
            directions->addAction(columnTitle(ascending) + (ascending ? "(&U)" : "(&L)"), this, [this, ascending] {
                // The direction changes only if a colour was chosen. pick has already repainted,
                // but with the old direction, hence the second call.
                if (pick(ascending ? m_colours.ascending : m_colours.descending)) m_ascending = ascending;
                showSample();
            });
        }
        auto* sorted = Numbered(new QPushButton("ソートされた列...", this), SortedButton);
        sorted->setAutoDefault(false);
        sorted->setMenu(directions);
        buttons->addWidget(sorted);
        buttons->addStretch();
        return buttons;
    }

    static QString columnTitle(bool ascending) {
        return Tr(ascending ? Str::AscendingColumnBackground : Str::DescendingColumnBackground);
    }

    // Writes straight into the field of m_colours that it is given, and only when the colour
    // dialog was accepted. False means that the colour is unchanged.
    bool pick(QColor& colour) {
        const Shown<QColorDialog> dialog(colour, this);
        if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return false;
        colour = dialog->selectedColor();
        showSample();
        return true;
    }

    // Repaints everything from m_colours, m_ascending and the check box, so it has to be called
    // after a change to any of them.
    void showSample() {
        m_sample->headerItem()->setText(sortedColumn, columnTitle(m_ascending));
        m_sample->header()->setSortIndicatorShown(!m_noArrows->isChecked());
        // As in the list, the arrow points up for ascending; the style has it the other way round.
        m_sample->header()->setSortIndicator(sortedColumn, m_ascending ? Qt::DescendingOrder : Qt::AscendingOrder);
        for (int line = 0; line < m_sample->topLevelItemCount(); ++line) {
            QTreeWidgetItem* item = m_sample->topLevelItem(line);
            for (int column : {0, sortedColumn}) item->setForeground(column, m_colours.*attributeRows[line].colour);
            item->setBackground(sortedColumn, m_ascending ? m_colours.ascending : m_colours.descending);
        }
    }

    // Collects the writes in one transaction. If the commit fails, the dialog stays open with the
    // choices still in it.
    void store() {
        ProfileTransaction together;
        // After a reset in the dark look, the light one gets its defaults here, and the other way
        // round. Without a reset the other look is left alone. Colours picked after the reset go
        // only to the present look, in the next line.
        if (m_isReset) EntryColours::defaults(!IsDarkMode()).store(!IsDarkMode());  // the other look's sorted column
        m_colours.store(IsDarkMode());
        WriteProfileInt({"Column", "NotShowBitmap"}, m_noArrows->isChecked());
        if (together.commit())
            accept();
        else
            AppMessageBox("設定を保存できませんでした。", Box::Warning, this);
    }

    EntryColours m_colours = EntryColours::stored();
    bool m_ascending = true;  // which of the two backgrounds the sample shows
    bool m_isReset = false;
    // This and the check box are made before the constructor's body runs, which uses both at once.
    // They get their parent when they are added to the grid.
    QTreeWidget* m_sample = Numbered(new QTreeWidget, Sample);
    QCheckBox* m_noArrows =
        Numbered(new QCheckBox("上端のカラムに 昇順/降順 を示すビットマップを表示しない(&N)"), NoArrows);
};

}  // namespace

// True only when the settings were stored, because store accepts the dialog after a successful
// commit and nowhere else.
bool AskSpecialColours(QWidget* owner) {
    return Shown<CAttrColorCfg>(owner).ask(QDialog::Rejected) == QDialog::Accepted;
}
