/*
 * Builds the dialog for creating an archive from a proposed plan and keeps its controls in step
 * with the chosen format. The constructor derives folder and base name from the sources, makes the
 * check boxes that the layout then places, lays the remembered settings over them and picks a
 * format page last. A change of tab or format runs through SelectFormatTab, which copies the
 * page's answers into m_naming, enables the boxes that suit the format and has the name rebuilt.
 */
#include "app/dialogs/compress_dialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QGridLayout>
#include <QGroupBox>
#include <QLineEdit>
#include <QShortcut>
#include <QTabWidget>
#include <QToolButton>
#include <filesystem>
#include <utility>

#include "app/core/file_dialogs.h"
#include "app/core/show_options.h"
#include "app/dialogs/control_numbers.h"
#include "app/widgets/file_types.h"
#include "app/widgets/fitting_area.h"
#include "app/widgets/parts.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

void showHelp() {
    ShowOnlineHelp("EXT_COMPRESS.htm");
}

QCheckBox* box(int number, const char* text, bool checked = false) {
    auto* made = Numbered(new QCheckBox(text), number);
    made->setChecked(checked);
    return made;
}

bool option(const Setting& setting) {
    return GetProfileInt(setting) != 0;
}

QGroupBox* group(const QString& title, std::initializer_list<QWidget*> parts) {
    auto* made = new QGroupBox(title);
    auto* inside = new QVBoxLayout(made);
    for (QWidget* part : parts) inside->addWidget(part);
    inside->addStretch();
    return made;
}

// The set in force is checked; else the first one that is defined can be.
int findSet(QCheckBox* box, SettingName use, const std::array<SettingName, 3>& sets, bool (*isDefined)(SettingName)) {
    // The range is checked before defined() runs, since that indexes sets[set - 1]. Example: with
    // 2 stored but only sets 1 and 3 defined, checked is false, the loop stops at 1, and the box
    // comes up unchecked yet stands for set 1.
    const auto inForce = static_cast<int>(GetProfileInt({"Option", use}));
    const auto defined = [&](int set) { return isDefined(sets[set - 1]); };
    const bool checked = inForce >= 1 && inForce <= 3 && defined(inForce);
    int found = checked ? inForce : 0;
    for (int set = 1; set <= 3 && found == 0; ++set) {
        if (defined(set)) found = set;
    }
    // Tristate doubles as the mark for "no set defined", which the click handler in makeGroups
    // asks for. It has to be cleared here too, because InitFilterChecks runs again after the
    // common options and a set may exist by then.
    box->setTristate(found == 0);
    box->setCheckState(found == 0 ? Qt::PartiallyChecked : checked ? Qt::Checked : Qt::Unchecked);
    return found;
}

}  // namespace

CMyCompressShExt::CMyCompressShExt(QWidget* owner, const CompressPlan& proposed)
    : QDialog(owner), m_plan(proposed), m_wantsPassword(proposed.choices.encrypt.value_or(false)) {
    setWindowTitle(Tr(Str::CreateArchiveTitle));
    const std::vector<std::string>& sources = m_plan.sources;
    std::error_code trouble;
    const fs::path first = sources.empty() ? fs::path() : fs::path(sources.front());
    m_sourceFolder = first.parent_path();
    // With an error code, is_directory returns false instead of throwing, so a source that cannot
    // be examined counts as a file.
    m_oneFolder = sources.size() == 1 && fs::is_directory(first, trouble);
    if (m_plan.folder.empty()) m_plan.folder = m_sourceFolder;
    if (sources.size() == 1 && !m_oneFolder) m_naming.oneFile = first.filename();
    m_naming.base = m_plan.name;
    // Example: /data/report.txt alone gives "report"; together with /data/b.txt it gives "data".
    // Files directly below the root have a parent without a name and fall through to the first
    // source's own. A folder keeps its full name, since stem() would cut "v1.2" to "v1".
    if (m_naming.base.empty() && sources.size() > 1) m_naming.base = first.parent_path().filename();
    if (m_naming.base.empty()) m_naming.base = m_oneFolder ? first.filename() : first.stem();
    m_naming.extension = ExtensionCase(m_naming.base);

    makeBoxes();
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(16, 14, 16, 14);
    layout->setSpacing(12);
    auto* content = new QWidget;
    auto* parts = new QVBoxLayout(content);
    parts->setContentsMargins(0, 0, 0, 0);
    parts->setSpacing(layout->spacing());
    parts->addWidget(makeFields());
    parts->addWidget(makeFormats());
    parts->addWidget(m_tabs);
    parts->addWidget(makeGroups(), 1);
    layout->addWidget(new FittingArea(content), 1);
    layout->addLayout(makeButtons());

    showRemembered();
    InitFilterChecks();
    showFormats(option({"ShellExt", "AllwaysArcTabOpen"}));
    chooseFormat(
        m_plan.choices.format.value_or(static_cast<CompressFormat>(GetProfileInt({"Option", "SHCompressType"}))));
    // An explicit wish, yes or no, overrides what the pages hold. It goes to all of them, so it
    // also holds after a change of tab.
    if (m_plan.choices.encrypt) {
        for (const FormatFamily& family : m_families) family.page->encrypt(*m_plan.choices.encrypt);
    }
    KeepDialogPlace(this, {"MakeArcDlgSize", "Place"});
    m_name->setFocus();
    m_name->lineEdit()->selectAll();
}

QLayout* CMyCompressShExt::makeButtons() {
    auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
    auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
    auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), CompressControl::Help);
    // Push buttons in a QDialog are auto-default, which could let Help become the one that Enter
    // presses. The same goes for the common options below.
    help->setAutoDefault(false);
    connect(ok, &QPushButton::clicked, this, &CMyCompressShExt::accept);
    connect(cancel, &QPushButton::clicked, this, &QDialog::reject);
    connect(help, &QPushButton::clicked, this, showHelp);
    connect(new QShortcut(QKeySequence::HelpContents, this), &QShortcut::activated, this, showHelp);
    QHBoxLayout* buttons = ButtonRow({ok, cancel});
    auto* common = Numbered(new QPushButton("共通オプション&...", this), CompressControl::CommonOptions);
    common->setAutoDefault(false);
    connect(common, &QPushButton::clicked, this, &CMyCompressShExt::OnCommonOptions);
    buttons->insertWidget(0, help);
    buttons->insertWidget(1, common);
    return buttons;
}

void CMyCompressShExt::makeBoxes() {
    m_sort = box(CompressControl::SortByName, "ファイル名順でソートして格納(&S)", option({"Option", "CompSort"}));
    m_below = box(CompressControl::BelowFolder, "フォルダより下のファイルを圧縮(&C)",
                  m_plan.belowFolder || option({"ShellExt", "NotDirContained"}));
    m_each = box(CompressControl::OneEach, "ファイル個別に書庫化(&I)", m_plan.oneEach);
    m_exclude.box = box(CompressControl::Exclude, "除外ファイル設定有効(&X)");
    m_newer.box = box(CompressControl::NewerOnly, "指定日時フィルタ有効(&M)");
    m_open =
        box(CompressControl::OpenAfter, "作成した書庫を開く(&P)", m_plan.open || !option({"Option", "SaveArcName"}));
    m_delete = box(CompressControl::RemoveSources, "元ファイルをごみ箱へ(&D)", m_plan.sourcesGo != CompressPlan::Keep);
    m_forGood =
        box(CompressControl::RemoveForGood, "ごみ箱に入れずに削除(&N)", m_plan.sourcesGo == CompressPlan::Delete);
    m_test = box(CompressControl::TestAfter, "書庫の正当性の検査をする(&T)", m_plan.test);
    m_split = box(CompressControl::SplitAfter, "書庫を分割保存(&V)", m_plan.split);
    m_keepAfter =
        box(CompressControl::KeepActions, "[圧縮後の動作] 設定を保存(&R)", option({"ShellExt", "SetDefault"}));
    m_keepFormat = box(CompressControl::KeepFormat, "作成した書庫形式を保存(&A)", option({"Option", "UseOldCompress"}));
    m_each->setEnabled(m_plan.sources.size() > 1);
    m_below->setEnabled(m_oneFolder || m_each->isChecked());
    EnabledBy(m_delete, {m_forGood});
    // With one archive per source there is no single name to type and no single archive to open,
    // so these controls are disabled while it is on.
    connect(m_each, &QCheckBox::toggled, this, [this](bool on) {
        for (QWidget* part : std::initializer_list<QWidget*>{m_name, m_nameMenu, m_open}) part->setDisabled(on);
        m_below->setEnabled(on || m_oneFolder);
    });
}

QWidget* CMyCompressShExt::makeFormats() {
    m_tabs = Numbered(new QTabWidget, CompressControl::FormatTabs);
    m_families = MakeFormatPages(!m_naming.oneFile.empty());
    for (const FormatFamily& family : m_families) {
        m_tabs->addTab(family.page, FileTypeIcon(std::string("x") + family.extension), family.title);
        connect(family.page, &FormatPage::formatChanged, this, &CMyCompressShExt::SelectFormatTab);
    }
    // Connected after the loop because the first addTab already makes a tab current, and
    // SelectFormatTab uses m_format, which does not exist until below.
    connect(m_tabs, &QTabWidget::currentChanged, this, &CMyCompressShExt::SelectFormatTab);

    m_format = IconButton(CompressControl::NextFormat, "",
                          "ボタンをクリック、または 「CTRL + TAB」 で他形式書庫を作成できます。");
    m_format->setToolButtonStyle(Qt::ToolButtonTextBesideIcon);
    m_format->setIconSize({32, 32});
    m_showFormats = IconButton(CompressControl::ShowFormats, "", "設定タブの表示・非表示の切り替え");
    // While the tabs are hidden, a click just reveals them; the format changes from the next click
    // on. The shortcuts below behave alike.
    connect(m_format, &QToolButton::clicked, this, [this] { m_tabs->isHidden() ? showFormats(true) : nextFormat(1); });
    connect(m_showFormats, &QToolButton::clicked, this, [this] { showFormats(m_tabs->isHidden()); });
    for (const auto& [keys, step] : {std::pair("Ctrl+Tab", 1), {"Ctrl+Shift+Tab", -1}}) {
        connect(new QShortcut(QKeySequence(keys), this), &QShortcut::activated, this,
                [this, step = step] { m_tabs->isHidden() ? showFormats(true) : nextFormat(step); });
    }
    return Row({new QLabel("圧縮形式:"), m_format, m_showFormats, m_keepFormat});
}

QWidget* CMyCompressShExt::makeGroups() {
    auto* left = new QWidget;
    auto* parts = new QVBoxLayout(left);
    parts->setContentsMargins(0, 0, 0, 0);
    parts->addWidget(group("圧縮オプション", {m_sort, m_below, m_each}));
    parts->addWidget(group("除外フィルタ", {m_exclude.box, m_newer.box}));
    auto* groups = new QWidget;
    auto* columns = new QHBoxLayout(groups);
    columns->setContentsMargins(0, 0, 0, 0);
    columns->setSpacing(12);
    columns->addWidget(left, 1);
    columns->addWidget(group("圧縮後の動作", {m_open, m_test, m_delete, Indented(m_forGood), m_split, m_keepAfter}), 1);
    // Reacts to clicked, which Qt sends for the user's actions but not for setCheckState, so
    // findSet raises no warning. The click has already moved the box to another state when this
    // runs; it is put back to partly checked before the message appears.
    const auto explain = [this](QCheckBox* box, Str text) {
        connect(box, &QCheckBox::clicked, this, [=, this] {
            if (!box->isTristate()) return;
            box->setCheckState(Qt::PartiallyChecked);
            AppMessageBox(text, Box::Warning, this);
        });
    };
    explain(m_exclude.box, Str::NoExclusionData);
    explain(m_newer.box, Str::NoDateFilterData);
    return groups;
}

// Runs after makeBoxes has applied the plan, so remembered values win over it, provided that
// m_keepAfter is checked. The state of m_open gives way only if a value was really stored.
void CMyCompressShExt::showRemembered() {
    if (!m_keepAfter->isChecked()) return;
    if (HasProfileValue({"Old", "AfterOpenArc"})) m_open->setChecked(option({"Old", "AfterOpenArc"}));
    m_delete->setChecked(option({"Old", "AfterDelete"}));
    m_split->setChecked(option({"Old", "AfterDivision"}));
    m_test->setChecked(option({"Old", "AfterCheck"}));
    // Asks m_delete, which was set above, so the box for final removal cannot come up checked
    // while removal itself is off.
    m_forGood->setChecked(m_delete->isChecked() && option({"Old", "MoveToRecycled"}));
}

void CMyCompressShExt::InitFilterChecks() {
    m_exclude.set =
        findSet(m_exclude.box, "UseExcept", {"ExceptFile", "ExceptFile2", "ExceptFile3"}, [](SettingName name) {
            return !GetProfileString({"Option", name}).empty();
        });
    m_newer.set = findSet(m_newer.box, "NewerOnly", {"NewerTime", "NewerTime2", "NewerTime3"}, [](SettingName name) {
        return GetProfileInt({"Option", name}) != 0;
    });
}

void CMyCompressShExt::OnCommonOptions() {
    if (ShowOptions(this, OptionsPage::Compression, OptionsPage::WithoutWindow)) {
        if (!option({"Option", "SaveArcName"})) m_open->setChecked(true);
        m_sort->setChecked(option({"Option", "CompSort"}));
        m_below->setChecked(option({"ShellExt", "NotDirContained"}));
        m_naming.extension = ExtensionCase(m_naming.base);
        InitFilterChecks();
    }
    // The dialogs of the formats store at once, whatever becomes of the options.
    const bool encrypts = page()->encrypts();
    for (const FormatFamily& family : m_families) family.page->reload();
    // The state was read before reload(), which may bring back a stored one, so a password wanted
    // on the open page is asked for again. SelectFormatTab then refreshes name and boxes, as the
    // reload may have changed the page's answers.
    if (encrypts) page()->encrypt(true);
    SelectFormatTab();
}

FormatPage* CMyCompressShExt::page() const {
    return m_families[static_cast<size_t>(m_tabs->currentIndex())].page;
}

void CMyCompressShExt::showFormats(bool shown) {
    m_tabs->setVisible(shown);
    m_showFormats->setArrowType(shown ? Qt::UpArrow : Qt::DownArrow);
    if (isVisible()) FitHeightToScreen(this);
}

void CMyCompressShExt::nextFormat(int step) {
    // Adding count() keeps the remainder from going negative: with 6 tabs, step -1 from tab 0
    // gives (0 - 1 + 6) % 6 = 5, the last one.
    m_tabs->setCurrentIndex((m_tabs->currentIndex() + step + m_tabs->count()) % m_tabs->count());
}

// A format whose program is gone leaves the first page.
void CMyCompressShExt::chooseFormat(CompressFormat format) {
    for (size_t i = 0; i < m_families.size(); ++i) {
        // Compared by archive type, so that one page can stand for several formats; choose() then
        // sets the exact one.
        if (archiveType(m_families[i].page->format()) != archiveType(format)) continue;
        m_families[i].page->choose(format);
        m_tabs->setCurrentIndex(static_cast<int>(i));
    }
    // setCurrentIndex emits nothing when the index stays the same, so for the first page this call
    // is what fills in name and button.
    SelectFormatTab();
}

// A password that was wanted on one page is wanted on the next.
void CMyCompressShExt::takePasswordAlong(FormatPage* to) {
    // Example: encryption checked on ZIP, then TAR, then 7z. Leaving ZIP stores true; leaving TAR
    // skips the update, since a format that cannot encrypt has no say; 7z then gets encrypt(true).
    // On the first call m_shown is null, so the wish taken from the plan is left alone.
    FormatPage* from = std::exchange(m_shown, to);
    if (!from || from == to) return;
    if (canEncrypt(archiveType(from->format()))) m_wantsPassword = from->encrypts();
    if (m_wantsPassword) to->encrypt(true);
}

void CMyCompressShExt::SelectFormatTab() {
    const FormatFamily& family = m_families[static_cast<size_t>(m_tabs->currentIndex())];
    takePasswordAlong(family.page);
    m_format->setIcon(FileTypeIcon(std::string("x") + family.extension, true));
    m_naming.format = family.page->format();
    m_naming.longTar = family.page->longTar();
    ArcChoices choices;
    family.page->addTo(choices);
    m_naming.sfxModule = choices.sfxModule;
    // mid(1) drops the dot: ".tar.xz" becomes "TAR.XZ".
    m_format->setText(ToQString(ArchiveExtension(m_naming)).mid(1).toUpper());
    m_format->setAccessibleName("圧縮形式: " + m_format->text());
    m_sort->setEnabled(family.page->canSort());
    m_test->setEnabled(family.page->canTest());
    const bool filters = archiveType(m_naming.format) != ArchiveTypeCode::Dgca;
    m_exclude.box->setEnabled(filters);
    m_newer.box->setEnabled(filters);
    // An empty string stands for no name of the user's own; a typed one is passed on so that it is
    // not lost with the change of format.
    rebuildName(m_typed ? FromQString(m_name->currentText()) : std::string());
}

void CMyCompressShExt::done(int result) {
    // QDialog's accept() and reject() both end in done(), so the tab state is stored on Cancel as
    // well. isHidden() tells the tabs' own state, whatever that of the dialog.
    WriteProfileInt({"ShellExt", "AllwaysArcTabOpen"}, !m_tabs->isHidden());
    QDialog::done(result);
}
