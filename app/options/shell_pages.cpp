/*
 * Builds two settings pages: one for the menus, defaults and launchers of the shell integration,
 * the other with buttons that start outside tools. While a tab is built, its controls register
 * steps to load and store their values, so building and wiring happen together. Saving stores the
 * settings first; afterwards the page compares its state with what is installed and sends the
 * installer switches for the difference. One flag collects edits that concern installed files
 * between a load and a save. The function that runs the installer is passed in, so the page can
 * work without starting a process.
 */
#include "app/options/shell_pages.h"

#include <QApplication>
#include <QTabWidget>
#include <algorithm>
#include <memory>

#include "app/core/desktop.h"
#include "app/core/installer.h"
#include "app/widgets/browse.h"
#include "app/widgets/link_label.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/archives/kinds.h"
#include "common/desktop/desktop_places.h"
#include "common/desktop/dialogs/here_formats_dialog.h"
#include "common/desktop/dialogs/menu_controls.h"
#include "common/desktop/dialogs/menu_icon_box.h"
#include "common/desktop/install_record.h"
#include "common/desktop/menu_choices.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

using RunInstaller = std::function<void(const std::string&)>;

// QLineEdit counts UTF-16 units and cuts longer text, so a longer stored title is shortened when
// it is loaded into the field.
constexpr int longestTitle = 127;

// The order is that of the list on the page. defaultFormatRow also falls back to taking a stored
// number as a place in this table, so moving entries changes what such a number selects.
constexpr std::pair<CompressFormat, Str> defaultFormats[] = {
    {CompressFormat::Lzh, Str::FormatLzh},
    {CompressFormat::LzhSfx, Str::FormatLzhSelfExtractor},
    {CompressFormat::Zip, Str::FormatZip},
    {CompressFormat::ZipSfx, Str::FormatZipSelfExtractor},
    {CompressFormat::Cab, Str::FormatCab},
    {CompressFormat::CabSfx, Str::FormatCabSelfExtractor},
    {CompressFormat::CabVolumes, Str::FormatCabMultiVolume},
    {CompressFormat::Tar, Str::FormatTar},
    {CompressFormat::TarGz, Str::FormatTarGz},
    {CompressFormat::TarBz2, Str::FormatTarBz2},
    {CompressFormat::TarLzma, Str::FormatTarLzma},
    {CompressFormat::TarXz, Str::FormatTarXz},
    {CompressFormat::TarZst, Str::FormatTarZst},
    {CompressFormat::Rar, Str::FormatRar},
    {CompressFormat::RarSfx, Str::FormatRarSelfExtractor},
    {CompressFormat::SevenZip, Str::Format7z},
    {CompressFormat::SevenZipSfx, Str::Format7zSelfExtractor},
    {CompressFormat::Dgca, Str::FormatDgca},
};

// The jobs that switch something have no window, and write only when they fail.
void runInstaller(const std::string& request) {
    // The pointer turns null if the window is destroyed while the installer runs, so it cannot be
    // enabled afterwards through a dangling pointer.
    const QPointer<QWidget> owner = QApplication::activeWindow();
    // The window takes no input while the installer is at work. It is enabled again before the
    // message boxes use it as their owner.
    if (owner) owner->setEnabled(false);
    std::error_code reason;
    std::string output;
    StartInstaller({request}, reason, &output);
    if (owner) owner->setEnabled(true);
    ShowSystemErrorBox(reason, Tr(Str::NamedItemNotFound, "install"), owner);
    // A colon marks the requests that switch something, such as "/shext:1" or "/commands:0".
    // Output of "/c" and "/s" is dropped.
    if (request.find(':') != request.npos && !output.empty())
        AppMessageBox(ToQString(output).trimmed(), Box::Error, owner);
}

// The layout makes the tab the parent of its parts, so they are freed with it. The stretch at the
// end keeps them together at the top.
QWidget* tabOf(std::initializer_list<QWidget*> parts) {
    auto* tab = new QWidget;
    auto* layout = new QVBoxLayout(tab);
    for (QWidget* part : parts) layout->addWidget(part);
    layout->addStretch();
    return tab;
}

// The button is also the context of the connection, so the action is dropped with the button. What
// the action captures has to live as long as that.
QPushButton* buttonFor(int number, const QString& text, std::function<void()> act) {
    auto* button = Numbered(new QPushButton(text), number);
    QObject::connect(button, &QPushButton::clicked, button, std::move(act));
    return button;
}

// A main switch above four tabs. The functions that build the tabs also register the load and
// store steps of their controls, so a tab that is not built is neither loaded nor stored.
class ShellBasePage : public SettingsPage {
public:
    explicit ShellBasePage(RunInstaller run);

    // The first tab has no number in its topic: tab 0 gives "OPT_SHEXT_BASE.htm", tab 2 gives
    // "OPT_SHEXT_BASE2.htm".
    std::string helpTopic() const override {
        const int tab = m_tabs->currentIndex();
        return "OPT_SHEXT_BASE" + (tab > 0 ? std::to_string(tab) : "") + ".htm";
    }

private:
    // Shorthand for a box whose value lies in the section "ShellExt"; boxes for other sections
    // call box directly.
    QCheckBox* item(int number, const char* text, SettingName name) { return box(number, text, {"ShellExt", name}); }
    QWidget* extractionTab();
    QWidget* compressionTab();
    QWidget* soundRow();
    QWidget* defaultFormatRow();
    QWidget* contextMenuTab();
    QWidget* subMenuRow();
    QWidget* fixedCommandsRow();
    QWidget* dragMenuTab();
    QCheckBox* dropItemBox(int number, const char* text, SettingName name, const std::filesystem::path& folder,
                           std::vector<DropItem> items);
    void storeSwitch();
    void bringFilesInLine();

    RunInstaller m_runInstaller;
    QCheckBox* m_enabled = Numbered(new QCheckBox("シェル統合機能有効(&E)"), ShellPage::Enabled);
    QTabWidget* m_tabs = Numbered(new QTabWidget, ShellPage::Tabs);
    // Null until contextMenuTab has run in the constructor; bringFilesInLine uses it without a
    // check.
    QCheckBox* m_fixedCommands = nullptr;
    // Set by a click on the main switch or a launcher box and by a new icon number. Loading clears
    // it, and so does bringFilesInLine when it sends the request.
    bool m_filesChange = false;  // an edit concerns what the installer wrote
};

ShellBasePage::ShellBasePage(RunInstaller run) : m_runInstaller(std::move(run)) {
    // Static, so a page made later in the same run opens on the tab shown last. It is not kept in
    // the settings.
    static int lastTab = 0;
    // Pending edits are saved first so that the installer sees them, and the page is loaded again
    // afterwards to show what the dialog changed. If saving is refused, the user is told and the
    // installer is not started.
    QPushButton* details = buttonFor(ShellPage::Details, "詳細設定(&L)...", [this] {
        // Its dialog edits the same values.
        if (const auto refusal = isChanged() ? save() : std::nullopt) return TellRefusal(this, *refusal);
        m_runInstaller("/c");
        load();
    });
    QLabel* notInstalled = NoteLabel(
        "ファイルマネージャにメニューを表示するには、インストールが必要です。「詳細設定」からインストールできます。");
    place(Left, Row({m_enabled, details}));
    place(Left, notInstalled);
    place(Left, m_tabs, 1);
    m_tabs->addTab(extractionTab(), "解凍時設定");
    m_tabs->addTab(compressionTab(), "圧縮時設定");
    m_tabs->addTab(contextMenuTab(), "コンテキストメニュー");
    m_tabs->addTab(dragMenuTab(), "拡張D&&Dメニュー");
    m_tabs->setCurrentIndex(lastTab);
    // Connected after the tabs are in place: adding the first one already emits currentChanged
    // with 0, which would overwrite lastTab before setCurrentIndex has used it.
    connect(m_tabs, &QTabWidget::currentChanged, this, [](int tab) { lastTab = tab; });

    // Registered after the load steps of the tabs. Loading the icon box can change its spin box
    // and thereby set m_filesChange, which has to be false once the page is loaded.
    onLoad([this, notInstalled] {
        // Off leaves the box empty. Locked shows it ticked but disabled, so the user sees that the
        // integration is on and cannot change it here.
        const int64_t state = GetProfileInt({"ShellExt", "ShellExt"});
        m_enabled->setChecked(state != ShellExtState::Off);
        m_enabled->setEnabled(state != ShellExtState::Locked);
        notInstalled->setVisible(!InstalledFolder());
        m_filesChange = false;
    });
    // The four tab contents are disabled rather than the tab widget, so the user can still look
    // through the tabs while the switch is off.
    EnabledBy(m_enabled, {details, m_tabs->widget(0), m_tabs->widget(1), m_tabs->widget(2), m_tabs->widget(3)});
    watch(m_enabled, &QCheckBox::toggled);
    // Unlike toggled, clicked is not emitted by setChecked, so loading the page does not count as
    // an edit of installed files.
    connect(m_enabled, &QCheckBox::clicked, this, [this] { m_filesChange = true; });
    onStore([this] { storeSwitch(); });
    afterStore([this] { bringFilesInLine(); });
}

// A disabled box means the stored state is Locked. Writing the tick would replace that with a
// plain 1 and lose the lock.
void ShellBasePage::storeSwitch() {
    if (m_enabled->isEnabled()) WriteProfileInt({"ShellExt", "ShellExt"}, m_enabled->isChecked());
}

// Runs after storing, so the installer finds the new settings. Two separate requests are possible:
// after a click on a launcher box and a tick at the fixed commands, an installed program gets
// "/shext:1" and then "/commands:1". If nothing is installed, there are no files to adjust.
void ShellBasePage::bringFilesInLine() {
    if (!InstalledFolder()) return;
    // Taking the flag and clearing it in one step means that a second save without further edits
    // sends nothing.
    if (std::exchange(m_filesChange, false)) m_runInstaller(m_enabled->isChecked() ? "/shext:1" : "/shext:0");
    // Compared with the installed state instead of a flag, so ticking the box and clearing it
    // again starts nothing.
    if (m_fixedCommands->isChecked() != IsWin11MenuInstalled())
        m_runInstaller(m_fixedCommands->isChecked() ? "/commands:1" : "/commands:0");
}

// These four values lie in the section "Option", not in "ShellExt", so item cannot be used for
// them.
QWidget* ShellBasePage::extractionTab() {
    return tabOf(
        {box(ShellPage::OpenFolder, "解凍後、ファイルマネージャの自動起動(&P)", {"Option", "ExplorfromExt"}),
         box(ShellPage::FolderPerArchive, "書庫名でフォルダを作成し、そこに解凍(&K)", {"Option", "MkDirfromExt"}),
         box(ShellPage::AskFolder, "「即時解凍」では 「解凍先の指定ダイアログボックス」 を表示(&B)",
             {"Option", "BrowseFolder"}),
         box(ShellPage::AskOnce, "複数書庫の連続解凍では指定したフォルダへ一気に解凍(&F)", {"Option", "ManyArc"})});
}

QWidget* ShellBasePage::compressionTab() {
    // CharLower holds -1, 0 or 1. The row below shows the choices in another order than this list:
    // upper case (0), lower case (1), then automatic (-1).
    const std::vector<QWidget*> letters =
        choices({"ShellExt", "CharLower"}, {{ShellPage::CaseAsName, "自動設定", -1},
                                            {ShellPage::UpperCase, "大文字にする", 0},
                                            {ShellPage::LowerCase, "小文字にする", 1}});
    return tabOf(
        {box(ShellPage::OpenArchive, "作成後、作成した書庫を開く(&N)", {"Option", "SaveArcName"}, 0, 1),
         box(ShellPage::AskBeforeAdding, "ランチャーへのドロップで追加する前に確認する(&A)", {"Option", "AppendMsg"}),
         item(ShellPage::ShowDialog, "「書庫作成」では書庫作成ダイアログを表示する(&G)", "ShowCompDlg"),
         item(ShellPage::AskBeforeTrash, "圧縮後、ごみ箱へ移動する時には確認メッセージ表示する(&D)", "AskDelMsg"),
         item(ShellPage::BelowFolder, "フォルダより下のフォルダを圧縮(&S)", "NotDirContained"), soundRow(),
         Row({new QLabel("書庫の拡張子:"), letters[1], letters[2], letters[0]}), defaultFormatRow()});
}

QWidget* ShellBasePage::soundRow() {
    const Setting stored("Settings", "SoundAfterComp");
    // No control shows the path of the sound, so the load step, the store step and both buttons
    // share this string. It lives as long as the last of them.
    const auto sound = std::make_shared<std::string>();
    onLoad([=] { *sound = GetProfileString(stored); });
    onStore([=] { WriteProfileString(stored, *sound); });
    QCheckBox* plays = item(ShellPage::Sound, "圧縮後にサウンドを出力(&P)", "CompSound");
    QPushButton* play = buttonFor(ShellPage::PlaySound, "♬", [sound] { PlaySound(*sound); });
    QPushButton* choose = buttonFor(ShellPage::ChooseSound, "参照(&B)", [this, sound] {
        const std::string chosen = BrowseFor(this, Browse::Sound, *sound);
        // An empty result keeps the earlier sound and does not mark the page as changed.
        if (chosen.empty()) return;
        *sound = chosen;
        // Picking a sound alters no watched control, so the page has to be told that there is
        // something to save.
        markChanged();
    });
    EnabledBy(plays, {play, choose});
    return Row({plays, play, choose});
}

QWidget* ShellBasePage::defaultFormatRow() {
    const Setting stored("Option", "SHCompressType");
    auto* list = Numbered(new QComboBox, ShellPage::DefaultFormat);
    for (const auto& [format, text] : defaultFormats) {
        // Only the first word of a format's name goes into the list. The note marks the
        // multi-volume entry, which that word alone may not tell from the plain cabinet.
        const QString note = format == CompressFormat::CabVolumes ? " (volume)" : "";
        list->addItem(Tr(text).section(' ', 0, 0) + note, static_cast<int>(format));
    }
    onLoad([=] {
        const auto number = static_cast<int>(GetProfileInt(stored));
        // The stored number is looked up as a format first. If no entry has it, it is taken as a
        // place and clamped to 0..17, the 18 entries of the table: an unknown 500 would select
        // place 17, the last one.
        const int place = list->findData(number);
        list->setCurrentIndex(place >= 0 ? place : std::clamp(number, 0, list->count() - 1));
    });
    // What is stored is the format's own number from the item data, not its place in the list.
    onStore([=] { WriteProfileInt(stored, list->currentData().toInt()); });
    watch(list, &QComboBox::currentIndexChanged);
    auto* label = new QLabel("デフォルトの書庫形式(&T):");
    // The shortcut in the label's text works through the buddy: it moves the focus to the list.
    label->setBuddy(list);
    return Row({label, list});
}

QWidget* ShellBasePage::contextMenuTab() {
    // The grid is filled column by column, with its count before adding as the place: box 0 goes
    // to row 0, column 0, and box 9 to row 2, column 1. The 14 boxes fill two columns, and a
    // fifteenth would begin a third.
    constexpr int rows = 7;
    auto* items = new QWidget;
    auto* grid = new QGridLayout(items);
    grid->setContentsMargins({});
    for (QCheckBox* one : {item(MenuBox::QuickExtract, "[即時解凍(&E)]を追加", "QuickExtract"),
                           item(MenuBox::MakeArchive, "[書庫作成(&A)]を追加", "MakeArchive"),
                           item(MenuBox::ConvertZip, "[暗号化ZIPへ変換(&T)]を追加", "ConvZipEnc"),
                           item(MenuBox::Open, "[Kav&oro から開く]を追加", "OpenKavoro"),
                           item(MenuBox::Test, "[書庫の正当性検査(&H)]を追加", "TestArchive"),
                           item(MenuBox::Split, "[ファイルを分割(&V)]を追加", "Division"),
                           item(MenuBox::Setup, "[セットアップ実行(&S)]を追加", "SetUpMenu"),
                           item(MenuBox::List, "[書庫内リスト表示(&W)]を追加", "ArchiverList"),
                           item(MenuBox::Office, "[Office文書の圧縮(&F)]を追加", "OfficeRecomp"),
                           item(MenuBox::Repair, "[&Zip書庫の修復]を追加", "RepairZipMenu"),
                           item(MenuBox::Decode, "[&UU/MIMEデコード]を追加", "UUEDecodeMenu"),
                           item(MenuBox::Hash, "[SHA256 / CRC&32]を追加", "OutputCrc"),
                           item(MenuBox::Upload, "[FT&P アップロード]を追加", "FtpUpload"),
                           item(MenuBox::Expand, "[&MS-EXPAND 形式の復元]を追加", "ExpandMenu")})
        grid->addWidget(one, grid->count() % rows, grid->count() / rows);
    return tabOf({items, subMenuRow(), fixedCommandsRow(),
                  NoteLabel("固定メニューは、Dolphin と PCManFM の右クリックメニュー、Nautilus "
                            "の「スクリプト」に五つのコマンドを表示します。")});
}

QWidget* ShellBasePage::subMenuRow() {
    const Setting stored("ShellExt", "PopMenuString");
    QCheckBox* subMenu = item(MenuBox::SubMenu, "サブメニュー化する(&B)", "SubMenu");
    auto* title = Numbered(new QLineEdit, ShellPage::SubMenuTitle);
    title->setMaxLength(longestTitle);
    onLoad([=] { title->setText(ToQString(GetProfileString(stored))); });
    onStore([=] {
        // The title is written only while the submenu is on and the field is not empty. Otherwise
        // the earlier title stays stored, whatever was typed.
        if (subMenu->isChecked() && !title->text().isEmpty()) WriteProfileString(stored, FromQString(title->text()));
    });
    watch(title, &QLineEdit::textChanged);
    EnabledBy(subMenu, {title});
    return Row({subMenu, title}, false);
}

QWidget* ShellBasePage::fixedCommandsRow() {
    m_fixedCommands = Numbered(new QCheckBox("固定メニュー(&X)"), MenuBox::FixedCommands);
    auto* icon = new MenuIconBox(ShellPage::Icon);
    QWidget* row = Row({m_fixedCommands, icon});
    onLoad([=, this] {
        const auto folder = InstalledFolder();
        // The row needs an installed program with this library in its folder; without either, the
        // box and the icon cannot be changed.
        row->setEnabled(folder && IsThere(*folder / "shkavoro11.so"));
        // The tick comes from what is installed, not from a stored setting.
        m_fixedCommands->setChecked(IsWin11MenuInstalled());
        icon->load();
    });
    // Asks for confirmation only when the commands are about to be added. Declining clears the
    // tick but does not refuse the save: the other settings are stored, and bringFilesInLine then
    // finds no difference to act on.
    onCheck([this]() -> std::optional<Refusal> {
        if (m_fixedCommands->isChecked() && !IsWin11MenuInstalled() &&
            AppMessageBox(Str::EnableWin11Integration, Box::OkCancel | Box::Information, this) != Button::Ok)
            m_fixedCommands->setChecked(false);
        return std::nullopt;
    });
    onStore([icon] { icon->store(); });
    EnabledBy(m_fixedCommands, {icon});
    watch(m_fixedCommands, &QCheckBox::toggled);
    watch(icon->spin(), &QSpinBox::valueChanged);
    // The installer has to run for a new icon to take effect in the files, so the number counts as
    // an edit of them.
    connect(icon->spin(), &QSpinBox::valueChanged, this, [this] { m_filesChange = true; });
    return row;
}

QWidget* ShellBasePage::dragMenuTab() {
    QCheckBox* here = item(MenuBox::CreateHere, "[ここに書庫を作成(&P)] を追加", "MakeArchiveHear");
    QPushButton* formats = buttonFor(MenuBox::HereFormats, "項目設定(&A)...", [this] { AskHereFormats(this); });
    EnabledBy(here, {formats});
    auto* moveIcon = Numbered(new QCheckBox("マウスカーソル位置へアイコン移動(&I)"), ShellPage::PlaceIcon);
    // Just the value 1 ticks the box. Another number shows as off and becomes 0 or 1 with the next
    // save.
    onLoad([moveIcon] { moveIcon->setChecked(GetProfileInt({"ShellExt", "FDragDrop"}) == 1); });
    onStore([moveIcon] { WriteProfileInt({"ShellExt", "FDragDrop"}, moveIcon->isChecked()); });
    watch(moveIcon, &QCheckBox::toggled);
    // The send-to box and the desktop box each stand for both launchers, so one tick covers the
    // two together.
    const std::vector<DropItem> pair = {DropItem::Extract, DropItem::Compress};
    return tabOf({item(MenuBox::ExtractHere, "[ここに解凍] を追加(&O)", "ExtractHere"), Row({here, formats}),
                  item(MenuBox::DefaultHere, "[ここに xxx 書庫を作成] を追加(&R)", "MakeDefArcHear"),
                  item(MenuBox::Link, "「シンボリックリンクをここに作成」を追加(&M)", "Mklink"), moveIcon,
                  dropItemBox(ShellPage::SendToItems, "「送る」メニューに \"解凍\"、\"圧縮\" を作成(&N)", "SendtoDir",
                              SendToFolder(), pair),
                  dropItemBox(MenuBox::SendToSplit, "「送る」メニューに \"ファイルを分割\" を作成(&D)",
                              "CreateDevShortCut", SendToFolder(), {DropItem::Split}),
                  dropItemBox(MenuBox::DesktopItems, "デスクトップに \"解凍\"、\"圧縮\" を作成(&K)", "SendtoDeskTop",
                              DesktopFolder().value_or(""), pair)});
}

// While the launchers should be there, the box shows whether they are: the user may have deleted them.
QCheckBox* ShellBasePage::dropItemBox(int number, const char* text, SettingName name,
                                      const std::filesystem::path& folder, std::vector<DropItem> items) {
    QCheckBox* made = item(number, text, name);
    // An empty folder means there is no place for the launchers, as when DesktopFolder gives
    // nothing.
    made->setEnabled(!folder.empty());
    onLoad([=] {
        // In these cases the tick that item loaded from the setting stays: with nothing installed
        // or the integration off, missing launchers say nothing about the user's wish.
        if (!InstalledFolder() || GetProfileInt({"ShellExt", "ShellExt"}) == ShellExtState::Off) return;
        // One missing launcher is enough to clear the tick, so if "compress" is gone and "extract"
        // is still there, the box shows as off.
        made->setChecked(std::ranges::all_of(items, [&](DropItem one) { return IsThere(DropItemPath(folder, one)); }));
    });
    connect(made, &QCheckBox::clicked, this, [this] { m_filesChange = true; });
    return made;
}

// Each desktop has a program of its own for this.
void openDefaultPrograms(QWidget* owner) {
    // The variable may hold several names or a longer one, so the names are searched for inside it
    // in capitals: "ubuntu:GNOME" matches GNOME and "X-Cinnamon" matches CINNAMON.
    const QString desktop = qEnvironmentVariable("XDG_CURRENT_DESKTOP").toUpper();
    std::vector<std::pair<const char*, std::vector<std::string>>> programs = {
        {"XFCE", {"xfce4-mime-settings"}},
        {"KDE", {"systemsettings", "kcm_filetypes"}},
        {"CINNAMON", {"cinnamon-settings", "default"}},
        {"MATE", {"mate-default-applications-properties"}},
        {"LXQT", {"lxqt-config-file-associations"}},
        {"GNOME", {"gnome-control-center", "default-apps"}}};
    // Programs of the running desktop come first, and the rest keep their order as fallbacks. If
    // the variable is empty, the list is tried as it stands.
    std::stable_partition(programs.begin(), programs.end(),
                          [&](const auto& program) { return desktop.contains(program.first); });
    std::error_code ignored;
    // none_of stops at the first program that starts, so at most one opens. The message appears
    // when not a single one could be started.
    if (std::ranges::none_of(programs,
                             [&](const auto& program) { return StartProgram(program.second, {}, ignored); })) {
        AppMessageBox(
            "このデスクトップには、既定のプログラムを設定するツールが見つかりません。\n"
            "ファイルマネージャで、書庫のプロパティから設定できます。",
            Box::Information, owner);
    }
}

}  // namespace

SettingsPage* MakeShellPageWith(std::function<void(const std::string&)> runInstaller) {
    return new ShellBasePage(std::move(runInstaller));
}

SettingsPage* MakeShellPage() {
    return MakeShellPageWith(runInstaller);
}

// This page has no values of its own to load or store. Its buttons act at once, and the first one
// uses runInstaller directly, not a function passed in.
SettingsPage* MakeAssociationsPage() {
    auto* page = new SettingsPage;
    QVBoxLayout* own = page->group(SettingsPage::Left, "書庫の関連付け");
    own->addWidget(NoteLabel("ダブルクリックで Kavoro が開く書庫の種類と、そのアイコンを選びます。"));
    own->addWidget(
        Row({buttonFor(ShellPage::Associations, "関連付け、アイコンの設定(&A)...", [] { runInstaller("/s"); })}));
    QVBoxLayout* desktop = page->group(SettingsPage::Left, "デスクトップの設定");
    desktop->addWidget(NoteLabel("ファイルの種類ごとのプログラムを、デスクトップの設定ツールで選びます。"));
    desktop->addWidget(Row({buttonFor(ShellPage::DefaultPrograms, "既定のプログラムの設定(&D)...",
                                      [page] { openDefaultPrograms(page); })}));
    return page;
}
