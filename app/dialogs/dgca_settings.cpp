/*
 * Builds the settings for packing with GCA / DGCA and keeps them in the profile section "Ungca32".
 * Most controls are handed their profile key when they are made; the kind of encryption is spread
 * over three controls, so it is read here and written back by a function given to onStore. check
 * judges the program's path.
 */
#include <QButtonGroup>
#include <QLabel>

#include "app/core/file_dialogs.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/settings_dialogs.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/path_words.h"

CGCaComCfg::CGCaComCfg(QWidget* owner) : SettingsDialog(owner, "GCA / DGCA 圧縮時デフォルトの設定") {
    m_program = programPath(page().group(SettingsPage::Left, "DGCA プログラム(&G)"), DgcaSettingControl::Program,
                            DgcaSettingControl::BrowseProgram, {"Ungca32", "DgcaPath"}, "DGCAC.EXE");

    QVBoxLayout* packing = page().group(SettingsPage::Left, "圧縮方法");
    const auto modes = page().choices(
        {"Ungca32", "CompressionMode"},
        {{DgcaSettingControl::Solid, "ソリッド圧縮(&S)", 2}, {DgcaSettingControl::Stored, "非圧縮(&U)", 0}});
    packing->addWidget(Row({modes[0], modes[1]}));
    recoveryRecord(packing, "Ungca32", 9);
    unpackedFiles(packing, "Ungca32", DgcaSettingControl::UnpackedPatterns);

    // One number holds the kind: 0 for none, 1 for a password, 2 for a key file. With 0 the
    // password is preselected, so one way is marked once encryption is switched on.
    const int64_t kind = GetProfileInt({"Ungca32", "Encrypt"});
    auto* encrypt = Numbered(new QCheckBox("暗号化書庫を作成(&P)"), DgcaSettingControl::Encrypt);
    auto* byPassword = Numbered(new QRadioButton("通常のパスワード(&O)"), DgcaSettingControl::ByPassword);
    auto* byFile = Numbered(new QRadioButton("キーファイル(&K)"), DgcaSettingControl::ByKeyFile);
    auto* file = page().field(DgcaSettingControl::KeyFile, {"Ungca32", "KeyFile"});
    auto* browse = Numbered(new QPushButton("参照..."), DgcaSettingControl::BrowseKeyFile);
    // Buttons in a QDialog are autoDefault, so Enter in a field could otherwise open the file
    // dialog.
    browse->setAutoDefault(false);
    encrypt->setChecked(kind != 0);
    (kind == 2 ? byFile : byPassword)->setChecked(true);
    auto* key = Row({file, browse}, false);
    EnabledBy(byFile, {key});
    auto* ways = new QWidget;
    auto* inside = new QVBoxLayout(ways);
    inside->setContentsMargins(0, 0, 0, 0);
    for (QWidget* part : std::initializer_list<QWidget*>{byPassword, byFile, key}) inside->addWidget(part);
    // The key file's row lies inside ways, and Qt disables children along with their parent: the
    // row needs both encrypt and byFile checked.
    EnabledBy(encrypt, {ways});
    connect(browse, &QPushButton::clicked, this, [=, this] {
        const auto chosen =
            ShowFileDialog({.owner = this, .title = "キーファイル", .start = FromQString(file->text())});
        if (!chosen.empty()) file->setText(ToQString(chosen.front()));
    });
    // The pointers are captured by value, as these locals are gone when the function runs. With
    // encrypt off 0 is written, and the chosen way is not kept.
    page().onStore([=] {
        WriteProfileInt({"Ungca32", "Encrypt"}, !encrypt->isChecked() ? 0 : byFile->isChecked() ? 2 : 1);
    });
    QVBoxLayout* encryption = page().group(SettingsPage::Right, "暗号化");
    encryption->addWidget(encrypt);
    encryption->addWidget(Indented(ways));
    defaultPassword(encryption, "Ungca32");
    addButtons();
}

// An empty path passes. Otherwise only the last part counts, in any letter case: "/opt/DGCAC.EXE"
// passes, "/opt/dgca" does not.
bool CGCaComCfg::check() {
    const std::string path = FromQString(m_program->text().trimmed()), name = LastPart(path);
    if (path.empty() || EqualNoCase(name, "dgcac") || EqualNoCase(name, "dgcac.exe")) return true;
    AppMessageBox("DGCA のプログラム 'dgcac' を指定してください。", Box::Warning, this);
    m_program->setFocus();
    return false;
}
