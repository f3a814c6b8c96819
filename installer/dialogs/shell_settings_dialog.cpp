/*
 * Edits the settings for the file managers' menus and for the launchers that take dropped files.
 * The groups are built by one method each; box reads a setting into a check box and remembers the
 * pair, so store can write all of them back without naming them again. Until store runs, changes
 * live in the widgets alone, except for the button that picks the archive formats, which writes at
 * once. The fixed menu commands are different: their state comes in from the caller's choices and
 * goes back there at OK.
 */
#include "installer/dialogs/shell_settings_dialog.h"

#include <QCheckBox>
#include <QGroupBox>
#include <QLineEdit>

#include "common/base/places.h"
#include "common/desktop/dialogs/here_formats_dialog.h"
#include "common/desktop/dialogs/menu_controls.h"
#include "common/desktop/dialogs/menu_icon_box.h"
#include "common/desktop/dialogs/side_program.h"
#include "common/desktop/menu_choices.h"
#include "common/files/folders.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

constexpr int titleField = 1010, sendToBox = 1003, iconSpin = 1071, helpButton = 99;
constexpr int longestTitle = 127;

// m_dropBoxes is filled in the order of this table, and store pairs the two by index. The bits
// together form the one number DropTargetExt.
constexpr struct {
    int number;
    const char* text;
    uint32_t bit;
} dropKinds[] = {{1054, ".lzh", DropKind::Lzh},
                 {1055, ".zip", DropKind::Zip},
                 {1012, ".rar", DropKind::Rar},
                 {1013, ".7z", DropKind::SevenZip}};

class ShellSettingsDialog : public QDialog {
public:
    ShellSettingsDialog(bool fixedCommands, QWidget* owner);
    void store() const;
    bool fixedCommands() const { return m_fixedCommands->isChecked(); }

private:
    QCheckBox* box(int number, const char* text, SettingName name);
    QWidget* contextMenuGroup();
    QWidget* subMenuGroup();
    QWidget* dragMenuGroup();
    QWidget* dropGroup();
    QWidget* fixedCommandsGroup(bool installed);

    std::vector<std::pair<QCheckBox*, SettingName>> m_boxes;
    std::vector<QCheckBox*> m_dropBoxes;
    // Set by the group methods that the constructor calls; store and fixedCommands rely on them.
    QCheckBox *m_subMenu, *m_fixedCommands;
    QLineEdit* m_title;
    MenuIconBox* m_icon;
};

void follow(QCheckBox* box, QWidget* part) {
    // toggled reports changes only, so the first state is set by hand.
    part->setEnabled(box->isChecked());
    QObject::connect(box, &QCheckBox::toggled, part, &QWidget::setEnabled);
}

ShellSettingsDialog::ShellSettingsDialog(bool fixedCommands, QWidget* owner) : QDialog(owner) {
    setWindowTitle("シェルエクステンション詳細設定");
    auto* columns = new QHBoxLayout;
    columns->addWidget(contextMenuGroup());
    auto* right = new QVBoxLayout;
    right->addWidget(subMenuGroup());
    right->addWidget(dragMenuGroup());
    right->addWidget(dropGroup());
    right->addWidget(fixedCommandsGroup(fixedCommands));
    columns->addLayout(right);

    auto* layout = new QVBoxLayout(this);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addLayout(columns);
    QHBoxLayout* buttons = OkCancelRow(this);
    auto* help = Numbered(new QPushButton("ヘルプ(&H)"), helpButton);
    connect(help, &QPushButton::clicked, this, [] { ShowOnlineHelp("SHEXTADVANCEDSETTINGS.htm"); });
    buttons->addWidget(help);
    layout->addLayout(buttons);
}

QCheckBox* ShellSettingsDialog::box(int number, const char* text, SettingName name) {
    auto* made = Numbered(new QCheckBox(text), number);
    // Any value but 0 ticks the box, and store writes back 0 or 1: a stored 2 comes back as 1.
    made->setChecked(GetProfileInt({"ShellExt", name}) != 0);
    // A check box made without this method is not saved by the loop in store.
    m_boxes.emplace_back(made, name);
    return made;
}

QWidget* ShellSettingsDialog::contextMenuGroup() {
    auto* group = new QGroupBox("コンテキストメニュー");
    auto* layout = new QVBoxLayout(group);
    // Braced lists are evaluated from left to right, so the order here is that of the rows and of
    // m_boxes. A new item needs only a line with its number, text and profile key.
    for (QCheckBox* item : {box(MenuBox::QuickExtract, "「即時解凍(&E)」を追加", "QuickExtract"),
                            box(MenuBox::MakeArchive, "「書庫作成(&A)」を追加", "MakeArchive"),
                            box(MenuBox::ConvertZip, "「暗号化 ZIP へ変換(&T)」を追加", "ConvZipEnc"),
                            box(MenuBox::Open, "「Kav&oro から開く」を追加", "OpenKavoro"),
                            box(MenuBox::Test, "「書庫の正当性検査(&H)」を追加", "TestArchive"),
                            box(MenuBox::Split, "「ファイルを分割(&V)」を追加", "Division"),
                            box(MenuBox::Setup, "「セットアップ実行(&S)」を追加", "SetUpMenu"),
                            box(MenuBox::List, "「書庫内リスト表示(&W)」を追加", "ArchiverList"),
                            box(MenuBox::Decode, "「&UU/MIME デコード」を追加", "UUEDecodeMenu"),
                            box(MenuBox::Hash, "「SHA256 ハッシュ」を追加", "OutputCrc"),
                            box(MenuBox::Office, "「Office 文書の圧縮(&F)」 を追加", "OfficeRecomp"),
                            box(MenuBox::Repair, "「&Zip書庫の修復」を追加", "RepairZipMenu"),
                            box(MenuBox::Upload, "「FTP アップロード(&L)」を追加", "FtpUpload"),
                            box(MenuBox::Expand, "「MS-E&XPAND 形式の復元」を追加", "ExpandMenu")})
        layout->addWidget(item);
    return group;
}

QWidget* ShellSettingsDialog::subMenuGroup() {
    auto* group = new QGroupBox("コンテキストメニューの形");
    auto* layout = new QVBoxLayout(group);
    layout->addWidget(m_subMenu = box(MenuBox::SubMenu, "サブメニュー化する(&B)", "SubMenu"));
    m_title = Numbered(new QLineEdit(ToQString(GetProfileString({"ShellExt", "PopMenuString"}))), titleField);
    // Also cuts a longer stored name down to 127 characters.
    m_title->setMaxLength(longestTitle);
    follow(m_subMenu, m_title);
    auto* row = new QHBoxLayout;
    auto* label = new QLabel("ポップアップ名:");
    label->setBuddy(m_title);
    row->addWidget(label);
    row->addWidget(m_title);
    layout->addLayout(row);
    return group;
}

QWidget* ShellSettingsDialog::dragMenuGroup() {
    auto* group = new QGroupBox("拡張D&&Dメニュー");
    auto* layout = new QVBoxLayout(group);
    layout->addWidget(box(MenuBox::ExtractHere, "「ここに解凍」を追加(&O)", "ExtractHere"));
    QCheckBox* here = box(MenuBox::CreateHere, "「ここに書庫を作成(&P)」を追加", "MakeArchiveHear");
    auto* formats = Numbered(new QPushButton("項目設定..."), MenuBox::HereFormats);
    // Push buttons in a QDialog are auto-default, so Enter could otherwise press this one instead
    // of OK.
    formats->setAutoDefault(false);
    follow(here, formats);
    connect(formats, &QPushButton::clicked, this, [this, here] {
        const auto chosen = AskHereFormats(this);
        // No value means that the inner dialog gave no choice, and nothing changes; 0 means that
        // no format was chosen, which turns the whole item off.
        if (!chosen) return;
        here->setChecked(*chosen != 0);
        // Written at once and not only in store, so it holds even if this dialog is cancelled
        // afterwards. The key must be the one given to box above.
        WriteProfileInt({"ShellExt", "MakeArchiveHear"}, *chosen != 0);
    });
    auto* row = new QHBoxLayout;
    row->addWidget(here, 1);
    row->addWidget(formats);
    layout->addLayout(row);
    layout->addWidget(box(MenuBox::DefaultHere, "「ここに xxx 書庫を作成」を追加(&R)", "MakeDefArcHear"));
    layout->addWidget(box(MenuBox::Link, "「シンボリックリンクをここに作成」を追加(&M)", "Mklink"));
    return group;
}

QWidget* ShellSettingsDialog::dropGroup() {
    auto* group = new QGroupBox("「送る」とドロップ先");
    auto* layout = new QVBoxLayout(group);
    layout->addWidget(box(sendToBox, "「送る」メニューに\"解凍\",\"圧縮\"を作成(&N)", "SendtoDir"));
    layout->addWidget(box(MenuBox::DesktopItems, "デスクトップに\"解凍\",\"圧縮\"を作成(&K)", "SendtoDeskTop"));
    layout->addWidget(box(MenuBox::SendToSplit, "「送る」に \"ファイルを分割\" を入れる(&D)", "CreateDevShortCut"));
    auto* row = new QHBoxLayout;
    row->addWidget(new QLabel("ランチャーへのドロップで追加できる書庫:"));
    for (const auto& kind : dropKinds) {
        m_dropBoxes.push_back(Numbered(new QCheckBox(kind.text), kind.number));
        // One box for each bit: with the bits Lzh and SevenZip set, the first and the last box are
        // ticked.
        m_dropBoxes.back()->setChecked(GetProfileInt({"ShellExt", "DropTargetExt"}) & kind.bit);
        row->addWidget(m_dropBoxes.back());
    }
    layout->addLayout(row);
    return group;
}

QWidget* ShellSettingsDialog::fixedCommandsGroup(bool installed) {
    auto* group = new QGroupBox("固定メニュー (Dolphin、PCManFM、Nautilus)");
    auto* layout = new QHBoxLayout(group);
    m_fixedCommands = Numbered(new QCheckBox("統合機能有効(&W)"), MenuBox::FixedCommands);
    // Not made by box, because the state belongs to InstallChoices and not to the profile.
    m_fixedCommands->setChecked(installed);
    layout->addWidget(m_fixedCommands, 1);
    layout->addWidget(m_icon = new MenuIconBox(iconSpin));
    follow(m_fixedCommands, m_icon);
    // Without the library in the program folder the group is greyed out. The box keeps the state
    // it was given, so fixedCommands still returns the caller's value.
    group->setEnabled(IsThere(GetProgramFolder() / "shkavoro11.so"));
    return group;
}

void ShellSettingsDialog::store() const {
    // Every write made here, that of m_icon included, has to come before commit.
    ProfileTransaction together;
    for (const auto& [box, name] : m_boxes) WriteProfileInt({"ShellExt", name}, box->isChecked());
    // The stored name stays if the field is empty or the submenu is off, even when the text was
    // changed.
    if (m_subMenu->isChecked() && !m_title->text().isEmpty())
        WriteProfileString({"ShellExt", "PopMenuString"}, FromQString(m_title->text()));
    uint32_t kinds = 0;
    // Ticking .zip and .rar gives Zip | Rar; with nothing ticked 0 is written.
    for (size_t i = 0; i < m_dropBoxes.size(); ++i) kinds |= m_dropBoxes[i]->isChecked() ? dropKinds[i].bit : 0;
    WriteProfileInt({"ShellExt", "DropTargetExt"}, kinds);
    m_icon->store();
    together.commit();
}

}  // namespace

bool AskShellSettings(InstallChoices& choices, QWidget* owner) {
    ShellSettingsDialog dialog(choices.fixedCommands, owner);
    if (RunDialog(&dialog) != QDialog::Accepted) return false;
    dialog.store();
    choices.fixedCommands = dialog.fixedCommands();
    return true;
}
