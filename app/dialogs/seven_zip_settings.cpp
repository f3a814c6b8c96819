/*
 * Edits the defaults for making 7z archives, either through lists and boxes or as switches typed
 * by hand. While the boxes rule, each change runs showSwitches(), which writes the text of
 * BuildSwitches() into the disabled field. When typing is on, the boxes are disabled, check() vets
 * the words before OK goes through, and store() keeps the text. It also translates the text back
 * into the plain settings through levelOf() and methodOf(), so code that reads only those gets the
 * nearest match.
 */
#include <QRegularExpression>

#include "app/dialogs/control_numbers.h"
#include "app/dialogs/settings_dialogs.h"
#include "app/dialogs/sfx_kind_box.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

// Indexed by the row of the method list, so both must keep the same order. The last two bring a
// second switch along: row 5 gives "-m0=BCJ -m1=LZMA ".
constexpr const char* methodWords[] = {"LZMA2", "LZMA", "PPMd", "Bzip2", "Deflate", "BCJ -m1=LZMA", "BCJ2 -m1=LZMA"};
// The digit for -mx by row of the level list; row 3 gives 7. levelOf() goes the other way and must
// change together with this.
constexpr int levelDigits[] = {0, 1, 5, 7, 9};

// What typed switches mean for those who read the plain settings.
int levelOf(const QString& switches) {
    // Copy means storing, so it decides the level whatever -mx says.
    if (switches.contains("Copy")) return 0;
    // Takes one character after -mx, with or without the equals sign: "-mx=7" and "-mx7" both end
    // in row 3. Without any -mx the answer is -1, which the constructor has to cope with.
    const auto found = QRegularExpression("-mx=?(.?)").match(switches);
    if (!found.hasMatch()) return -1;
    switch (found.captured(1).toInt()) {
        case 0:
            // toInt() also gives 0 for text that is no number, so a real "0" is told apart here. A
            // bare "-mx" captures nothing and counts as the middle row, 2.
            return found.captured(1) == "0" ? 0 : 2;
        case 1:
            return 1;
        case 7:
            return 3;
        case 9:
            return 4;
        default:
            return 2;
    }
}

int methodOf(const QString& switches) {
    // The text behind the first -m0=, up to a second one if there is any. It is empty when the
    // switch is missing; then no word matches and the result is 0, LZMA.
    const QString method = switches.section("-m0=", 1, 1);
    // The longer word must come before its own beginning, or "LZMA2" would be taken for LZMA and
    // "BCJ2" for BCJ. The numbers are the stored ones, which start at -1 for LZMA2, one less than
    // the row in the list.
    const std::pair<const char*, int> methods[] = {{"LZMA2", -1},  {"LZMA", 0}, {"PPMd", 1}, {"Bzip2", 2},
                                                   {"Deflate", 3}, {"BCJ2", 5}, {"BCJ", 4}};
    for (const auto& [word, number] : methods) {
        if (method.startsWith(word)) return number;
    }
    return 0;
}

}  // namespace

C7ZipCompDefCfg::C7ZipCompDefCfg(QWidget* owner) : SettingsDialog(owner, "7Z 圧縮時デフォルトの設定") {
    m_level =
        page().list(SevenZipSettingControl::Level, {"7-Zip", "CompressLevel"}, Tr(Str::SevenZipLevelList).split('/'));
    constexpr int fast = 1;  // typed switches may have left no level
    // BuildSwitches() uses the row as an index into levelDigits, so the list must not be left
    // without a selection.
    if (GetProfileInt({"7-Zip", "CompressLevel"}) < 0) m_level->setCurrentIndex(fast);
    m_method = page().list(SevenZipSettingControl::Method, {"7-Zip", "CompressMethod"},
                           {"LZMA2 *", "LZMA", "PPMd", "BZip2", "Deflate", "BCJ", "BCJ2"}, -1);
    m_solid = page().box(SevenZipSettingControl::Solid, "ソリッド書庫を作成(&S)", {"7-Zip", "Solid"});
    m_header = page().box(SevenZipSettingControl::PackHeader, "ヘッダも圧縮(&E)", {"7-Zip", "HeaderCompress"});
    QVBoxLayout* packing = page().group(SettingsPage::Left, "圧縮方法");
    packing->addWidget(LabelledRows({{"圧縮レベル(&L):", m_level}, {"圧縮メソッド(&M):", m_method}}));
    packing->addWidget(m_solid);
    packing->addWidget(m_header);

    const QString typed = ToQString(GetProfileString({"7-Zip", "UserSubOption"}));
    m_typed = Numbered(new QCheckBox("スイッチを直接指定(&W)"), SevenZipSettingControl::TypeSwitches);
    // Typing counts as on only when there is text too; a flag without switches falls back to the
    // boxes.
    m_typed->setChecked(GetProfileInt({"7-Zip", "UserOption"}) != 0 && !typed.isEmpty());
    m_switches = Numbered(new QLineEdit(typed), SevenZipSettingControl::Switches);
    m_switches->setAccessibleName("7-Zip のスイッチ");
    packing->addWidget(m_typed);
    packing->addWidget(Indented(m_switches));
    page().place(SettingsPage::Left, threads({"7z", "CpuThread"}));

    encryption(SettingsPage::Right, "7-Zip");
    QVBoxLayout* storing = page().group(SettingsPage::Right, "格納方法");
    storing->addWidget(
        page().box(SevenZipSettingControl::EmptyFolders, "空フォルダも格納(&D)", {"7-Zip", "DirHeader"}));
    storing->addWidget(page().box(SevenZipSettingControl::CreationTimes, "作成日時を格納(&T)", {"7z", "StoreCTime"}));
    auto* byType = page().box(SevenZipSettingControl::SortByType, "ソリッドでない書庫も拡張子順に並べる(&X)",
                              {"7z", "ExtTypeSorting"});
    byType->setToolTip("ソリッド書庫は常に拡張子順に並べます。");
    storing->addWidget(byType);

    connect(m_level, &QComboBox::currentIndexChanged, this, &C7ZipCompDefCfg::showSwitches);
    connect(m_method, &QComboBox::currentIndexChanged, this, &C7ZipCompDefCfg::showSwitches);
    for (const QCheckBox* part : {m_solid, m_header, m_typed}) {
        connect(part, &QCheckBox::toggled, this, &C7ZipCompDefCfg::showSwitches);
    }
    // Sets the field and the enabled states for the values just loaded, since the signals were
    // connected after those were set.
    showSwitches();
    page().onStore([this] { store(); });
    AddSfxKindSetting(page(), SettingsPage::Left, SevenZipSettingControl::SfxKind, ArchiveTypeCode::SevenZip);
    addButtons("OPT_CMP_7Z.htm");
}

QString C7ZipCompDefCfg::BuildSwitches() const {
    const int level = m_level->currentIndex();
    // Storing uses no method, so level 0 leaves -m0 out. Row 2 with LZMA2 and both boxes ticked
    // gives "-m0=LZMA2 -mx=5 -ms=on -mhc=on "; row 0 gives "-mx=0 -ms=on -mhc=on ".
    QString switches = level == 0 ? QString() : QString("-m0=%1 ").arg(methodWords[m_method->currentIndex()]);
    switches += QString("-mx=%1 ").arg(levelDigits[level]);
    switches += QString("-ms=%1 ").arg(m_solid->isChecked() ? "on" : "off");
    return switches + QString("-mhc=%1 ").arg(m_header->isChecked() ? "on" : "off");
}

void C7ZipCompDefCfg::showSwitches() {
    const bool typed = m_typed->isChecked();
    m_switches->setEnabled(typed);
    // Ticking the box keeps the text built last as a start for typing. Clearing it replaces what
    // was typed with the switches of the boxes.
    if (!typed) {
        m_switches->setText(BuildSwitches());
        m_switches->setCursorPosition(0);
    }
    for (QWidget* part : std::initializer_list<QWidget*>{m_level, m_solid, m_header}) part->setEnabled(!typed);
    // The method is also out of reach at level 0, where BuildSwitches() ignores it.
    m_method->setEnabled(!typed && m_level->currentIndex() != 0);
}

// The others of the 7-Zip program, for volumes or for files to leave out, would do nothing here.
bool C7ZipCompDefCfg::check() {
    if (!m_typed->isChecked()) return true;
    // Stops at the first word that is refused, so the user is told of one at a time. An empty
    // field has no words and passes; store() then treats it as not typed.
    for (const std::string& word : SplitArguments(FromQString(m_switches->text()))) {
        if (word.starts_with("-m") || word == "-t7z") continue;
        AppMessageBox(ToQString("'" + word + "'\n\n指定できるのは、圧縮方法を決める -m で始まるスイッチだけです。"),
                      Box::Warning, this);
        m_switches->setFocus();
        return false;
    }
    return true;
}

void C7ZipCompDefCfg::store() {
    const QString switches = m_switches->text().trimmed();
    const bool typed = m_typed->isChecked() && !switches.isEmpty();
    WriteProfileInt({"7-Zip", "UserOption"}, typed);
    // The plain settings below are derived from typed text only. Without it, the stored switches
    // stay as they were and the flag alone turns them off.
    if (!typed) return;
    WriteProfileString({"7-Zip", "UserSubOption"}, FromQString(switches));
    WriteProfileInt({"7-Zip", "CompressLevel"}, levelOf(switches));
    WriteProfileInt({"7-Zip", "CompressMethod"}, methodOf(switches));
    // Only an explicit "off" clears these two; switches that do not mention them, such as "-mx=5",
    // store 1 for both.
    WriteProfileInt({"7-Zip", "Solid"}, !switches.contains("-ms=off"));
    WriteProfileInt({"7-Zip", "HeaderCompress"}, !switches.contains("-mhc=off"));
}
