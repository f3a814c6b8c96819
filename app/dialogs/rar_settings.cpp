/*
 * Builds the settings for RAR archives around an external rar program. The path in the program
 * field decides which archive forms can be offered, where the manual is looked for and which
 * program is asked for its switches. The constructor creates the path field and the RAR5 box
 * before the first offerForms(), which needs both. Later edits of the path run offerForms() again,
 * and so does check() just before saving.
 */
#include <QLabel>
#include <filesystem>
#include <fstream>
#include <optional>
#include <sstream>

#include "app/archiver/rar_program.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/log_window.h"
#include "app/dialogs/settings_dialogs.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

// The chosen value is a position in the list, not a size. RAR5 runs from 1 MB to 1 << 10 = 1024 MB
// with 32 MB (position 5) as the usual one; the older form runs from 64 KB to 64 << 6 = 4096 KB,
// and its last entry is the usual one.
void fillDictionaryList(QComboBox* list, bool rar5, std::optional<int> chosen = std::nullopt) {
    constexpr int sizesOfRar5 = 11, usualOfRar5 = 5, sizesOfRar4 = 7, usualOfRar4 = 6;
    list->clear();
    for (int i = 0; i < (rar5 ? sizesOfRar5 : sizesOfRar4); ++i) {
        list->addItem(rar5 ? QString("%1 MB").arg(1 << i) : QString("%1 KB").arg(64 << i));
    }
    // An empty optional compares as less than any number, so a missing choice fails the first test
    // and is not dereferenced. A position beyond the list falls back to the usual size as well.
    list->setCurrentIndex(chosen >= 0 && chosen < list->count() ? *chosen : rar5 ? usualOfRar5 : usualOfRar4);
}

// Further switches begin with "-"; anything else would be taken for a name.
QString switchesIn(const QString& typed) {
    const QString text = typed.trimmed();
    return text.startsWith('-') ? text : QString();
}

}  // namespace

CRarCompCfg::CRarCompCfg(QWidget* owner) : SettingsDialog(owner, "RAR 圧縮時デフォルトの設定") {
    m_program = programPath(page().group(SettingsPage::Left, "RAR プログラム(&G)"), RarSettingControl::Program,
                            RarSettingControl::Browse, {"RAR", "ExePath"}, "RAR.EXE");
    makePacking();
    encryption(SettingsPage::Right, "RAR");
    makeStoring();
    offerForms();
    connect(m_program, &QLineEdit::editingFinished, this, &CRarCompCfg::offerForms);
    addButtons([this] { showManual(); });
}

// Looks up the typed name or path, or RAR.EXE when the field is blank. An empty result means that
// no program was found, and the callers test for that.
std::string CRarCompCfg::program() const {
    const std::string typed = FromQString(m_program->text().trimmed());
    return FindArcLibrary(typed.empty() ? "RAR.EXE" : typed).value_or("");
}

void CRarCompCfg::makePacking() {
    QVBoxLayout* packing = page().group(SettingsPage::Left, "圧縮方法");
    m_rar5 = page().box(RarSettingControl::Rar5, "RAR5 形式で作成(&5)", {"RAR", "CreateRAR5"});
    auto* dictionary = Numbered(new QComboBox, RarSettingControl::Dictionary);
    fillDictionaryList(dictionary, m_rar5->isChecked(), RarDictionarySize(m_rar5->isChecked()));
    // The same position means different sizes in the two lists: 6 is 64 MB for RAR5 but 4096 KB
    // for the older form. So a change of form goes to the usual size and does not carry the
    // position over.
    connect(m_rar5, &QCheckBox::toggled, this, [=](bool on) { fillDictionaryList(dictionary, on); });
    page().onStore([=] { WriteProfileInt({"RAR", "DictionarySize"}, dictionary->currentIndex()); });
    auto* level = page().list(RarSettingControl::Level, {"RAR", "RarCompressLevel"}, Tr(Str::RarLevelList).split('/'));
    packing->addWidget(LabelledRows({{"圧縮方法(&Q):", level}, {"辞書サイズ(&D):", dictionary}}));
    packing->addWidget(m_rar5);
    packing->addWidget(page().box(RarSettingControl::Solid, "ソリッド書庫を作成(&S)", {"RAR", "Solid"}));
    packing->addWidget(page().box(RarSettingControl::Multimedia, "マルチメディア圧縮(&M)", {"RAR", "UseMcOption"}));
    constexpr int mostPercent = 10;
    recoveryRecord(packing, "RAR", mostPercent, " %");
}

void CRarCompCfg::makeStoring() {
    QVBoxLayout* storing = page().group(SettingsPage::Right, "格納方法");
    storing->addWidget(page().box(RarSettingControl::EmptyFolders, "空フォルダも格納(&Y)", {"RAR", "DirHeader"}));
    storing->addWidget(page().box(RarSettingControl::Owners, "所有者とグループを格納(&O)", {"RAR", "NTFSSecurity"}));
    storing->addWidget(
        page().box(RarSettingControl::SymbolicLinks, "シンボリックリンクをリンクとして格納(&L)", {"RAR", "Symlnk"}));
    storing->addWidget(
        page().box(RarSettingControl::HardLinks, "ハードリンクをリンクとして格納(&K)", {"RAR", "Hardlnk"}));
    unpackedFiles(storing, "RAR", RarSettingControl::UnpackedPatterns);
    auto* switches = Numbered(new QLineEdit(switchesIn(ToQString(GetProfileString({"RAR", "UserSubOption"})))),
                              RarSettingControl::Switches);
    auto* label = new QLabel("追加スイッチ(&W):");
    label->setBuddy(switches);
    auto* show = Numbered(new QPushButton("スイッチ(&I)..."), RarSettingControl::ShowSwitches);
    // Keeps Enter in one of the fields from pressing this button.
    show->setAutoDefault(false);
    connect(show, &QPushButton::clicked, this, &CRarCompCfg::showSwitches);
    storing->addWidget(Row({label, switches, show}, false));
    page().onStore([=] { WriteProfileString({"RAR", "UserSubOption"}, FromQString(switchesIn(switches->text()))); });
}

// There is only a choice where the program makes both forms.
void CRarCompCfg::offerForms() {
    const std::string path = program();
    const RarForms forms = path.empty() ? RarForms{} : FormsOfRarProgram(path);
    const bool hasChoice = forms.rar4 && forms.rar5;
    // With only one form possible the tick follows the program, and if that changes it, the
    // toggled signal refills the dictionary list. With a choice the user's tick is left alone.
    if (!hasChoice) m_rar5->setChecked(forms.rar5);
    m_rar5->setEnabled(hasChoice);
    m_rar5->setToolTip(hasChoice ? "" : "このバージョンの rar では形式を選べません。");
}

void CRarCompCfg::showSwitches() {
    const std::string path = program();
    if (path.empty()) {
        AppMessageBox(Tr(Str::NamedItemNotFound, "rar"), Box::Warning, this);
        return;
    }
    std::error_code reason;
    // Asks the program itself, so the list fits the installed release. The time limit keeps a
    // program that does not end from holding up the dialog for more than about three seconds.
    const ConsoleResult told = RunConsoleTool({path, "-?"}, {.timeLimit = std::chrono::seconds(3)}, reason);
    if (reason) return ShowSystemErrorBox(reason, ToQString(path), this);
    ShowLogWindow(this, {.text = told.output, .type = LogWindowType::Output});
}

// The program's own manual lies beside it or among the documents of its package. Without one, our page helps.
void CRarCompCfg::showManual() {
    // For /usr/bin/rar the places are /usr/bin/rar.txt and then /usr/share/doc/rar/rar.txt.
    const std::filesystem::path folder = std::filesystem::path(program()).parent_path();
    for (const char* place : {"rar.txt", "../share/doc/rar/rar.txt"}) {
        std::ifstream manual(folder / place);
        // With no program found the folder is empty, and "rar.txt" would be taken from the current
        // directory; such a file is passed over.
        if (folder.empty() || !manual) continue;
        std::ostringstream text;
        text << manual.rdbuf();
        return ShowLogWindow(this, {.text = text.str(), .type = LogWindowType::Output});
    }
    ShowOnlineHelp("OPT_CMP_RAR.htm");
}

// Runs from accept() before anything is saved. A blank path is allowed, but a typed one that leads
// to no program keeps the dialog open and puts the cursor back into the field.
bool CRarCompCfg::check() {
    const QString path = m_program->text().trimmed();
    // A path set by the browse button does not emit editingFinished, so the forms are matched to
    // the program once more before the tick is saved.
    offerForms();
    if (path.isEmpty() || !program().empty()) return true;
    AppMessageBox(Tr(Str::NamedItemNotFound, FromQString(path)), Box::Warning, this);
    m_program->setFocus();
    return false;
}
