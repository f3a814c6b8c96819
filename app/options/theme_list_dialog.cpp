/*
 * Shows the themes in a list where the user can add, rename and delete them. The dialog works on
 * the caller's vector and selected place through references, and writes each change to the
 * settings at once, so closing it has nothing left to confirm or undo. Row n of the list stands
 * for place n of the vector, and each operation has to change both. New names come from a small
 * second dialog, which checks their form, while the list dialog checks that they are not taken.
 */
#include "app/options/theme_list_dialog.h"

#include <QLineEdit>
#include <QListWidget>
#include <QVBoxLayout>

#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace {

enum ControlNumber { List = 1284, Add = 1847, Rename = 1848, Delete = 1849, Prompt = 1850, Name = 1006 };

constexpr int longestName = 128;

class ThemeNameDialog : public QDialog {
public:
    ThemeNameDialog(QWidget* owner, Str prompt, const QString& proposal)
        : QDialog(owner), m_name(Numbered(new QLineEdit(proposal), Name)) {
        setWindowTitle(Tr(Str::PageTheme));
        m_name->setMaxLength(longestName);
        m_name->selectAll();
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(16, 14, 16, 14);
        layout->setSpacing(10);
        layout->addWidget(Numbered(new QLabel(Tr(prompt)), Prompt));
        layout->addWidget(m_name);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        layout->addLayout(ButtonRow({ok, cancel}));
        // name() trims the text, so a name made of spaces alone disables OK as well.
        connect(m_name, &QLineEdit::textChanged, this, [this, ok] { ok->setEnabled(!name().isEmpty()); });
        connect(ok, &QPushButton::clicked, this, [this] {
            // The name becomes part of a section name, "Themes\name", in which the backslash is
            // the separator. After the warning the dialog stays open with the text as typed.
            if (name().contains('\\'))
                AppMessageBox(Str::NoBackslashInThemeName, Box::Warning, this);
            else
                accept();
        });
        connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    }

    QString name() const { return m_name->text().trimmed(); }

private:
    QLineEdit* m_name;
};

class ThemeListDialog : public QDialog {
public:
    // Keeps references to both arguments, so they have to outlive the dialog.
    ThemeListDialog(QWidget* owner, std::vector<Theme>& themes, int& selected)
        : QDialog(owner), m_themes(themes), m_selected(selected), m_list(Numbered(new QListWidget, List)) {
        setWindowTitle("テーマリスト編集");
        for (const Theme& theme : themes) m_list->addItem(theme.name);
        m_list->setCurrentRow(0);
        auto* buttons = new QVBoxLayout;
        auto* layout = new QHBoxLayout(this);
        layout->setContentsMargins(16, 14, 16, 14);
        layout->addWidget(m_list, 1);
        layout->addLayout(buttons);
        const auto button = [&](int number, const char* text, void (ThemeListDialog::*press)()) {
            auto* made = Numbered(new QPushButton(text), number);
            connect(made, &QPushButton::clicked, this, press);
            buttons->addWidget(made);
        };
        button(Add, "追加(&A)", &ThemeListDialog::add);
        button(Rename, "名前の変更(&R)", &ThemeListDialog::rename);
        button(Delete, "削除(&D)", &ThemeListDialog::remove);
        buttons->addStretch();
        button(Button::Cancel, "閉じる(&C)", &ThemeListDialog::reject);
    }

private:
    // Empty when the user cancelled, or has been told that the name is taken.
    QString askNewName(Str prompt, const QString& proposal) {
        const Shown<ThemeNameDialog> dialog(this, prompt, proposal);
        if (dialog.ask(QDialog::Rejected) != QDialog::Accepted) return {};
        // FindTheme disregards case, so "Blue" is taken if there is a "blue".
        if (FindTheme(m_themes, dialog->name()) < 0) return dialog->name();
        AppMessageBox(Str::ThemeNameExists, Box::Warning, this);
        return {};
    }

    void add() {
        const QString name = askNewName(Str::EnterThemeName, Tr(Str::NewThemeName));
        if (name.isEmpty()) return;
        // The first theme is shown without being stored, and would vanish once there is another.
        if (ListProfileSections("Themes").empty() && !m_themes.empty()) Theme::load(m_themes.front().name).store();
        // Nothing is stored under the new name yet, so load gives the defaults, and store creates
        // the section. The theme goes to the end, so the selected place stays right.
        m_themes.emplace_back(Theme::load(name)).store();
        m_list->addItem(name);
        m_list->setCurrentRow(m_list->count() - 1);
    }

    void rename() {
        // There is no current item when the list is empty.
        if (!m_list->currentItem()) return;
        Theme& theme = m_themes[static_cast<size_t>(m_list->currentRow())];
        const QString name = askNewName(Str::EnterNewName, theme.name);
        if (name.isEmpty()) return;
        // The default name, the removal of the old section and the new section belong together, so
        // they are committed as one change.
        ProfileTransaction together;
        // Has to come before the theme gets its new name, because the chosen theme is looked up by
        // the old one. If it is not in the list, the result is -1, which matches no row.
        if (FindTheme(m_themes, ChosenThemeName()) == m_list->currentRow())
            WriteProfileString({"Themes", "Default"}, FromQString(name));
        // remove finds the section by the current name. If the name were changed first, the old
        // section would stay behind and turn up as a theme again.
        theme.remove();
        theme.name = name;
        theme.store();
        together.commit();
        m_list->currentItem()->setText(name);
    }

    void remove() {
        const int row = m_list->currentRow();
        constexpr int question = Box::OkCancel | Box::Question;
        if (row < 0 || AppMessageBox(Str::DeleteThemeQuestion, question, this, {.isSeenFirst = true}) != Button::Ok)
            return;
        m_themes[static_cast<size_t>(row)].remove();
        m_themes.erase(m_themes.begin() + row);
        // takeItem passes ownership to the caller, so the item has to be deleted here.
        delete m_list->takeItem(row);
        // Keeps the place on the same theme. With 3 selected, deleting row 1 gives 2, deleting row
        // 3 gives 0, and deleting row 5 leaves 3. The vector may end up empty, which the caller
        // has to handle.
        if (row <= m_selected) m_selected = row == m_selected ? 0 : m_selected - 1;
    }

    std::vector<Theme>& m_themes;
    int& m_selected;
    QListWidget* m_list;
};

}  // namespace

// The answer of the dialog is ignored, since the changes are already in the vector and the
// settings.
void EditThemeList(QWidget* owner, std::vector<Theme>& themes, int& selected) {
    Shown<ThemeListDialog>(owner, themes, selected).ask(QDialog::Rejected);
}
