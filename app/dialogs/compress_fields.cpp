// Folder and name of the new archive.

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QLabel>
#include <QLineEdit>
#include <QToolButton>
#include <filesystem>

#include "app/core/file_dialogs.h"
#include "app/dialogs/compress_dialog.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/name_menu.h"
#include "app/widgets/incremental_list.h"
#include "app/widgets/parts.h"
#include "common/base/places.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/text/path_words.h"

namespace fs = std::filesystem;

// Builds the two rows and fills them. m_each must exist before the call, because its state is read
// here, and watchFields has to come after both fields and the menu button, as it connects to all
// three.
QWidget* CMyCompressShExt::makeFields() {
    constexpr int shownLetters = 36;
    m_folder = Numbered(new QComboBox, CompressControl::Folder);
    m_folder->setEditable(true);
    m_folder->setInsertPolicy(QComboBox::NoInsert);
    // The width follows from the 36 letters and not from the longest item, so a long path in the
    // history does not stretch the dialog.
    m_folder->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
    m_folder->setMinimumContentsLength(shownLetters);
    // An editable QComboBox completes from its own items by default; left in place, that would act
    // beside the list which watchFields hangs on the same line.
    m_folder->setCompleter(nullptr);
    m_name = Numbered(MakeNameField(), CompressControl::Name);
    m_nameMenu = IconButton(CompressControl::NameMenu, "edit-rename", "書庫名を変換");
    // With an archive for each source the names come from the sources, so the name and its menu
    // are out of use while m_each is checked.
    m_nameMenu->setEnabled(!m_each->isChecked());
    m_name->setEnabled(!m_each->isChecked());

    auto* fields = new QWidget;
    auto* grid = new QGridLayout(fields);
    grid->setContentsMargins(0, 0, 0, 0);
    grid->setColumnStretch(1, 1);
    const auto addRow = [&](int row, const char* text, QComboBox* field, QWidget* buttons) {
        auto* label = new QLabel(text);
        // Through the buddy the letter after & in the label, L or F, moves the focus to the field.
        label->setBuddy(field);
        grid->addWidget(label, row, 0);
        grid->addWidget(field, row, 1);
        grid->addWidget(buttons, row, 2);
    };
    addRow(0, "フォルダ(&L):", m_folder, makeFolderButtons());
    addRow(1, "ファイル名(&F):", m_name, Row({m_nameMenu}));

    // The history is loaded first, so that the text left in the field is the plan's folder and not
    // one from the history.
    LoadHistoryCombo(m_folder, {"CompressDirHistory", "Dir%d"}, true);
    chooseFolder(m_plan.folder);
    watchFields();
    return fields;
}

QWidget* CMyCompressShExt::makeFolderButtons() {
    // folder is a function, called at the click and not while the buttons are made: Up starts from
    // what the field holds at that moment.
    const auto leadingTo = [this](int number, const char* icon, const char* tip, auto folder) {
        QToolButton* button = IconButton(number, icon, tip);
        connect(button, &QToolButton::clicked, this, [this, folder] {
            chooseFolder(folder());
            m_folder->setFocus();
        });
        return button;
    };
    QToolButton* chooser =
        IconButton(CompressControl::Browse, "document-save-as", "作成するアーカイブのフォルダを指定");
    connect(chooser, &QToolButton::clicked, this, &CMyCompressShExt::browse);
    return Row({leadingTo(CompressControl::Up, "go-up", "一つ上のフォルダへ",
                          [this] { return fs::path(typedFolder()).parent_path(); }),
                leadingTo(CompressControl::Desktop, "user-desktop", "デスクトップフォルダへ移動",
                          [] { return UserFolder(UserPlace::Desktop); }),
                leadingTo(CompressControl::Documents, "folder-documents", "マイドキュメントフォルダへ移動",
                          [] { return UserFolder(UserPlace::Documents); }),
                leadingTo(CompressControl::SourceFolder, "folder-open", "圧縮元ファイルのカレントフォルダへ移動",
                          [this] { return m_sourceFolder; }),
                chooser});
}

// textEdited comes from the user's typing and not from setEditText. So chooseFolder and
// rebuildName can fill the fields without the name being taken for a typed one.
void CMyCompressShExt::watchFields() {
    auto* candidates = new CMyIncSerchListBox(m_folder->lineEdit());
    m_folder->setToolTip(Tr(GetProfileInt({"Option", "NotUseIncSearch"}) ? Str::SearchBoxOff : Str::SearchBoxHint));
    connect(candidates, &CMyIncSerchListBox::taken, this, [this] { chooseFolder(typedFolder()); });
    // Typing only notes the folder. The name is rebuilt when a folder is taken from a list or set
    // by a button, not at each letter of an unfinished path.
    connect(m_folder->lineEdit(), &QLineEdit::textEdited, this, [this] { m_naming.folder = typedFolder(); });
    connect(m_folder, &QComboBox::activated, this, [this] { chooseFolder(typedFolder()); });
    m_name->installEventFilter(this);  // its line gets the keys from it, past all filters
    connect(m_name, &QComboBox::activated, this, [this] { m_typed = true; });
    connect(m_name->lineEdit(), &QLineEdit::textEdited, this, [this] {
        // A typed name also ends the date mode, so a later change of the date format does not
        // write over it.
        m_typed = true;
        m_naming.mode = NameMenu::None;
    });
    connect(m_nameMenu, &QToolButton::clicked, this, &CMyCompressShExt::OnNameMenu);
}

// An empty field stays empty and is not resolved against m_sourceFolder, since an empty folder has
// its own meaning in CompressPlan.
std::string CMyCompressShExt::typedFolder() const {
    const std::string typed = FromQString(m_folder->currentText().trimmed());
    return typed.empty() ? typed : TypedFolder(typed, m_sourceFolder);
}

// m_naming.folder is set before rebuildName, which works from a copy of m_naming. A typed name is
// handed on to be kept; otherwise the empty string has the name proposed afresh.
void CMyCompressShExt::chooseFolder(const std::string& folder) {
    m_folder->setEditText(ToQString(WithSlash(folder)));
    m_naming.folder = folder;
    if (!m_families.empty()) rebuildName(m_typed ? FromQString(m_name->currentText()) : std::string());
}

void CMyCompressShExt::browse() {
    // The text holds a title and patterns with '|' between them. QString::value gives an empty
    // string for a missing part, and patterns such as "*.a;*.b" become "*.a *.b".
    const QStringList filter = Tr(Str::AllArchivesFilter).split('|');
    // The first pattern completes a name without extension.
    const QString patterns = "*" + ToQString(ArchiveExtension(m_naming)) + " " + filter.value(1).replace(';', ' ');
    const std::vector<std::string> chosen =
        ShowFileDialog({.owner = this,
                        .title = Tr(Str::ChooseTargetTitle),
                        .start = typedFolder(),
                        .types = {{filter.value(0), patterns}, {"すべてのファイル", "*"}},
                        .mode = FileRequest::Save,
                        .name = FromQString(m_name->currentText()),
                        .askOverwrite = false});  // OK asks, and offers to add
    if (chosen.empty()) return;
    const fs::path path = chosen.front();
    m_typed = true;
    // Dividing by "" adds the closing slash: "/home/x/a.zip" gives "/home/x/". chooseFolder is not
    // used here, as it would rebuild the name that was just picked.
    m_folder->setEditText(ToQString(path.parent_path() / ""));
    m_naming.folder = path.parent_path();
    m_name->setEditText(ToQString(path.filename()));
}

void CMyCompressShExt::rebuildName(const std::string& typed) {
    // The folder is cleared in a copy, so m_naming still knows the chosen one when the name is
    // next built without typing.
    ArchiveNaming naming = m_naming;
    if (m_typed) naming.folder.clear();
    m_name->setEditText(ToQString(ExpandArchiveNameDate(naming, typed)));
}

// A wish either returns, being done with, or breaks to the common end, where the mode is stored
// and the name rebuilt from the text read before the switch.
void CMyCompressShExt::OnNameMenu() {
    const NameMenu wish = ShowDateMacroMenu(m_name, m_naming.mode);
    std::string typed = FromQString(m_name->currentText());
    switch (wish) {
        case NameMenu::None:
            return;
        case NameMenu::DateFormat:
            // A new format matters to the present name only while a mode is set; after None the
            // name stays as it is.
            if (DateFormatDlgProc(this) && m_naming.mode != NameMenu::None) rebuildName(typed);
            return;
        case NameMenu::ClearHistory:
            return ClearCompressDirHistory(m_name);
        // With m_typed off and typed emptied nothing of the user's text reaches rebuildName, so
        // the proposed name comes back.
        case NameMenu::Restore:
            m_naming.name = LetterCase::AsIs;
            m_typed = false;
            typed.clear();
            break;
        case NameMenu::UpperCase:
        case NameMenu::LowerCase:
            m_naming.name = wish == NameMenu::UpperCase ? LetterCase::Upper : LetterCase::Lower;
            break;
        case NameMenu::UpperExtension:
        case NameMenu::LowerExtension:
            m_naming.name = LetterCase::AsIs;
            m_naming.extension = wish == NameMenu::UpperExtension ? LetterCase::Upper : LetterCase::Lower;
            break;
        case NameMenu::Date:
        case NameMenu::NameAndDate:
            m_typed = false;
            break;
    }
    // Restore is a deed and not a lasting mode, so it is stored as None.
    m_naming.mode = wish == NameMenu::Restore ? NameMenu::None : wish;
    rebuildName(typed);
}

// A key that HandleNameKey takes may change the text without textEdited, so the texts before and
// after are compared. A key that was taken but changed nothing does not mark the name as typed.
bool CMyCompressShExt::eventFilter(QObject* watched, QEvent* event) {
    const QString before = m_name->currentText();
    if (!HandleNameKey(m_name->lineEdit(), event)) return QDialog::eventFilter(watched, event);
    if (m_name->currentText() != before) m_typed = true;
    return true;
}
