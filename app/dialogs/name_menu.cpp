/*
 * Supplies the parts around the name field of a new archive: the editable box with its history,
 * the menu of name changes, the key handling and the clearing of the history. The box is filled
 * from the profile section "CompressDirHistory", and clearing empties both the box and that
 * section. The menu changes nothing itself; it returns the chosen item and leaves the work to its
 * caller. The key handler, by contrast, edits the field directly.
 */
#include "app/dialogs/name_menu.h"

#include <QComboBox>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>

#include "app/core/dates.h"
#include "app/core/file_dialogs.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

// Waits until the menu is closed and gives NameMenu::None when it was dismissed without a choice.
NameMenu ShowDateMacroMenu(QWidget* at, NameMenu current) {
    const struct {
        NameMenu item;
        Str text;
        bool separated = false;
    } items[] = {{NameMenu::Date, Str::DateNameMenu},
                 {NameMenu::NameAndDate, Str::NamePlusDateMenu},
                 {NameMenu::DateFormat, Str::DateFormatMenu, true},
                 {NameMenu::UpperCase, Str::NameUpperCaseMenu, true},
                 {NameMenu::LowerCase, Str::NameLowerCaseMenu},
                 {NameMenu::UpperExtension, Str::ExtensionUpperCaseMenu, true},
                 {NameMenu::LowerExtension, Str::ExtensionLowerCaseMenu},
                 {NameMenu::ClearHistory, Str::ClearHistoryMenu, true},
                 {NameMenu::Restore, Str::UndoMenu, true}};
    QMenu menu(at);
    for (const auto& item : items) {
        if (item.separated) menu.addSeparator();
        // The items with a date show the pattern in use.
        QString text = Tr(item.text);
        // The pattern to look for depends on the language of the text; an item without it stays
        // unchanged. An "&" in the user's format is doubled, since a menu would take a single one
        // as the mark of a shortcut letter.
        text.replace(GetUiLanguage() ? "yyyy-MM-dd" : "mm-dd-yyyy",
                     ToQString(GetDateFormatSetting(true)).replace('&', "&&"));
        QAction* action = menu.addAction(text);
        action->setData(static_cast<int>(item.item));
        // Relies on the order of NameMenu: the items up to NameAndDate are states that can carry a
        // tick, the later ones are not, even when one of them is passed as current.
        action->setCheckable(item.item <= NameMenu::NameAndDate);
        action->setChecked(item.item == current);
    }
    const QAction* chosen = menu.exec(at->mapToGlobal(at->rect().bottomLeft()));
    return chosen ? static_cast<NameMenu>(chosen->data().toInt()) : NameMenu::None;
}

QComboBox* MakeNameField() {
    auto* field = new QComboBox;
    field->setEditable(true);
    field->setInsertPolicy(QComboBox::NoInsert);
    field->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    // An editable combo box brings its own completer, so it has to be taken away when the setting
    // is 0.
    if (!GetProfileInt({"Option", "AutoComplete"})) field->setCompleter(nullptr);
    DropLineBreaks(field->lineEdit());
    // The box would turn "Data.zip" into the "data.zip" of its history, which is another file.
    QObject::disconnect(field->lineEdit(), &QLineEdit::editingFinished, field, nullptr);
    QObject::connect(field, &QComboBox::editTextChanged, field, &QWidget::setToolTip);
    LoadHistoryCombo(field, {"CompressDirHistory", "File%d"});
    return field;
}

// Qt sends ShortcutOverride ahead of KeyPress. Accepting it claims Ctrl+U for the field, so that a
// shortcut of the window does not take the key; the text is changed only on the KeyPress that
// follows.
bool HandleNameKey(QLineEdit* field, QEvent* event) {
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride) return false;
    const auto* key = static_cast<QKeyEvent*>(event);
    // With a selection the field would look for a name in the history.
    if (key->key() == Qt::Key_Return || key->key() == Qt::Key_Enter) field->deselect();
    if (key->key() != Qt::Key_U || !(key->modifiers() & Qt::ControlModifier)) return false;
    event->accept();
    const int start = field->selectionStart();
    // Without a selection the start is -1. The key still counts as used up, but no text changes.
    if (event->type() != QEvent::KeyPress || start < 0) return true;
    const QString selected = field->selectedText();
    field->insert(key->modifiers() & Qt::ShiftModifier ? selected.toUpper() : selected.toLower());
    // Inserting replaces the selection and leaves none, so the letters are selected again and the
    // user can switch straight on to the other case.
    field->setSelection(start, static_cast<int>(selected.size()));
    return true;
}

void ClearCompressDirHistory(QComboBox* names) {
    if (AppMessageBox(Str::ClearNameHistoryQuestion, Box::OkCancel | Box::Question, names->window()) != Button::Ok)
        return;
    // Clearing the box also empties its edit line, so the typed name is kept aside and put back.
    const QString typed = names->currentText();
    names->clear();
    names->setEditText(typed);
    DeleteProfileSection("CompressDirHistory");
}
