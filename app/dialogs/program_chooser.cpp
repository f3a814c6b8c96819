/*
 * Shows the installed programs in a list and returns the one the user picks for a file.
 * ChooseProgram sorts the programs and hands them to the dialog, which adds one row for each in
 * the same order. The row number is therefore also the index into the sorted vector, and nothing
 * may reorder either of them in between.
 */
#include "app/dialogs/program_chooser.h"

#include <QDialog>
#include <QListWidget>
#include <QPushButton>
#include <QVBoxLayout>
#include <algorithm>

#include "app/widgets/even_icons.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace {

// Must be given at least one program, because chosen() turns the current row into an index and an
// empty list has row -1.
class ProgramChooser : public QDialog {
public:
    ProgramChooser(QWidget* owner, const std::string& fileName, const std::vector<AssociatedProgram>& programs)
        : QDialog(owner) {
        constexpr int iconEdge = 24, rowGap = 4, shownLines = 16, shownLetters = 50;
        setWindowTitle("プログラムから開く");
        for (const AssociatedProgram& program : programs) {
            // A program without an icon gets the generic one of the theme.
            const QIcon icon = program.icon.isNull() ? QIcon::fromTheme("application-x-executable") : program.icon;
            auto* item = new QListWidgetItem(icon, program.name, m_list);
            // The taller of icon and letters sets the row height: a font of 17 pixels gives 24 + 4
            // = 28, one of 30 gives 34.
            item->setSizeHint({0, std::max(iconEdge, fontMetrics().height()) + rowGap});
        }
        m_list->setIconSize({iconEdge, iconEdge});
        m_list->setItemDelegate(new EvenIcons(m_list));
        m_list->setMinimumSize(shownLetters * LetterWidth(fontMetrics()), shownLines * fontMetrics().lineSpacing());
        m_list->setAccessibleName("プログラム");
        // With a row selected from the start, OK has a valid choice even if the user never touches
        // the list.
        m_list->setCurrentRow(0);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        connect(m_list, &QListWidget::doubleClicked, this, &QDialog::accept);
        connect(ok, &QPushButton::clicked, this, &QDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
        auto* parts = new QVBoxLayout(this);
        parts->addWidget(new TextPane(ToQString("'" + fileName + "' を開くプログラムを選択してください。")));
        parts->addWidget(m_list, 1);
        parts->addLayout(ButtonRow({ok, cancel}));
        m_list->setFocus();
    }

    size_t chosen() const { return static_cast<size_t>(m_list->currentRow()); }

private:
    QListWidget* m_list = new QListWidget;
};

}  // namespace

std::optional<AssociatedProgram> ChooseProgram(QWidget* owner, const std::string& fileName) {
    std::vector<AssociatedProgram> programs = InstalledPrograms();
    // Ends here with a message, since the dialog would have no row to choose.
    if (programs.empty()) {
        AppMessageBox(ToQString("このファイルを開くプログラムが見つかりません。\n\n" + fileName), Box::Warning, owner);
        return std::nullopt;
    }
    // Sorting has to come before the dialog is built, which copies this order into its rows. Case
    // is ignored, so "gimp" stands between "Firefox" and "Kate".
    std::sort(programs.begin(), programs.end(), [](const AssociatedProgram& one, const AssociatedProgram& other) {
        return one.name.compare(other.name, Qt::CaseInsensitive) < 0;
    });
    const Shown<ProgramChooser> dialog(owner, fileName, programs);
    if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return std::nullopt;
    return programs[dialog->chosen()];
}
