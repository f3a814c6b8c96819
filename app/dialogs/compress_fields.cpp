// Folder and name of the new archive.

#include <QComboBox>
#include <QLineEdit>
#include <filesystem>

#include "app/core/file_dialogs.h"
#include "app/dialogs/compress_dialog.h"
#include "app/dialogs/name_menu.h"
#include "app/widgets/incremental_list.h"
#include "common/look/text.h"

namespace fs = std::filesystem;

std::string CMyCompressShExt::typedFolder() const {
    const std::string typed = FromQString(m_folder->currentText().trimmed());
    return typed.empty() ? typed : TypedFolder(typed, m_sourceFolder);
}

void CMyCompressShExt::chooseFolder(const std::string& folder) {
    m_folder->setEditText(ToQString(folder.ends_with('/') ? folder : folder + "/"));
    m_naming.folder = folder;
    if (!m_families.empty()) rebuildName(m_typed ? FromQString(m_name->currentText()) : std::string());
}

void CMyCompressShExt::browse() {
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
    m_folder->setEditText(ToQString(path.parent_path() / ""));
    m_naming.folder = path.parent_path();
    m_name->setEditText(ToQString(path.filename()));
}

void CMyCompressShExt::rebuildName(const std::string& typed) {
    ArchiveNaming naming = m_naming;
    if (m_typed) naming.folder.clear();
    m_name->setEditText(ToQString(ExpandArchiveNameDate(naming, typed)));
    m_name->setToolTip(m_name->currentText());
}

void CMyCompressShExt::OnNameMenu() {
    const NameMenu wish = ShowDateMacroMenu(m_name, m_naming.mode);
    std::string typed = FromQString(m_name->currentText());
    switch (wish) {
        case NameMenu::None:
            return;
        case NameMenu::DateFormat:
            if (DateFormatDlgProc(this) && m_naming.mode != NameMenu::None) rebuildName(typed);
            return;
        case NameMenu::ClearHistory:
            return ClearCompressDirHistory(m_name);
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
    m_naming.mode = wish == NameMenu::Restore ? NameMenu::None : wish;
    rebuildName(typed);
}

bool CMyCompressShExt::eventFilter(QObject* watched, QEvent* event) {
    const QString before = m_name->currentText();
    if (!HandleNameKey(m_name->lineEdit(), event)) return QDialog::eventFilter(watched, event);
    if (m_name->currentText() != before) m_typed = true;
    return true;
}
