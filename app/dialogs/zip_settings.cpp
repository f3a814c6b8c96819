/*
 * Builds the settings page for making ZIP archives, which one of two writers does: the engine or
 * 7-Zip. The method and the storing of empty folders are remembered for each writer separately,
 * and the level separately for ZSTD and for the other methods. The constructor reads all of these
 * first and then makes the controls, and showWriter() puts the chosen writer's values on them.
 * Clicks change only the members, and store() writes these to the profile when the page stores its
 * settings.
 */
#include <QButtonGroup>
#include <QGridLayout>
#include <QLabel>

#include "app/core/file_dialogs.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/settings_dialogs.h"
#include "app/dialogs/sfx_kind_box.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

// Which of the two writers knows a method; several threads help only some of them.
struct Method {
    int number;
    const char* name;
    // The first two tell which writer offers the method. The last one counts for the engine only,
    // since showMethod() leaves the threads enabled for 7-Zip whatever the method is.
    bool engine, sevenZip, engineThreads;
};
// The order matters twice: m_methods gets one button for each row, and showWriter() uses one index
// for both. The first row is what methodIn() falls back on, so both writers must know it.
constexpr Method methods[] = {
    {ZipSettingControl::Deflate, "Deflate", true, true, true},
    {ZipSettingControl::Deflate64, "Deflate64", false, true, false},
    {ZipSettingControl::BZip2, "BZip2", true, true, true},
    {ZipSettingControl::Ppmd, "PPMd", true, true, false},
    {ZipSettingControl::Lzma, "LZMA", true, true, true},
    {ZipSettingControl::Xz, "XZ", true, false, false},
    {ZipSettingControl::Zstd, "ZSTD", true, false, true},
};

// The 7-Zip engine knows every second level.
int sevenZipLevel(int level) {
    // Even levels go down to the odd one below: 6 gives 5 / 2 * 2 + 1 = 5, while 9 stays 9.
    // Without the case of its own, 0 would become 1, since -1 / 2 is 0.
    return level == 0 ? 0 : (level - 1) / 2 * 2 + 1;
}

// The stored name is compared without regard to case but returned as the table spells it, because
// showWriter() and showMethod() compare exactly. A name that this writer does not know, such as
// "XZ" for 7-Zip, gives Deflate.
QString methodIn(SettingName name, bool Method::*writer) {
    const QString stored = ToQString(GetProfileString({"Zip32", name}));
    for (const Method& method : methods) {
        if (method.*writer && stored.compare(method.name, Qt::CaseInsensitive) == 0) return method.name;
    }
    return methods[0].name;
}

}  // namespace

CZipCompDlg::CZipCompDlg(QWidget* owner)
    : SettingsDialog(owner, "ZIP 圧縮時デフォルトの設定"),
      m_engineMethod(methodIn("ZelBorMethod", &Method::engine)),
      m_sevenZipMethod(methodIn("Method", &Method::sevenZip)),
      m_engineFolders(GetProfileInt({"Zip32", "DirHeader"}) != 0),
      m_sevenZipFolders(GetProfileInt({"7-Zip", "DirHeader"}) != 0),
      m_plainLevel(static_cast<int>(GetProfileInt({"Zip32", "ZipCompressLevel"}))),
      m_zstdLevel(static_cast<int>(GetProfileInt({"Zip32", "ZipZstdCompressLevel"}))) {
    // These make the buttons, the level and the threads that the connections and showWriter()
    // below use, so they come first.
    makeMethods();
    makeEncryption();

    QVBoxLayout* storing = page().group(SettingsPage::Right, "格納方法");
    storing->addWidget(m_folders = Numbered(new QCheckBox("空フォルダも格納(&D)"), ZipSettingControl::EmptyFolders));
    storing->addWidget(
        page().box(ZipSettingControl::ExactTimes, "ファイルの日時を正確に格納(&T)", {"Zip32", "SetExtraTime"}));
    storing->addWidget(m_links = page().box(ZipSettingControl::SymbolicLinks,
                                            "シンボリックリンクをリンクとして格納(&S)", {"Zip32", "Symlnk"}));
    storing->addWidget(page().box(ZipSettingControl::OfficeAsZip, "Office 文書を ZIP 書庫として扱う(&I)",
                                  {"Zip32", "ChkOffice2007"}, 0, 1));
    // One widget around these controls lets showWriter() enable or disable them together.
    m_unpacked = new QWidget;
    auto* unpacked = new QVBoxLayout(m_unpacked);
    unpacked->setContentsMargins(0, 0, 0, 0);
    unpackedFiles(unpacked, "Zip32", ZipSettingControl::UnpackedPatterns);
    storing->addWidget(m_unpacked);
    AddSfxKindSetting(page(), SettingsPage::Left, ZipSettingControl::SfxKind, ArchiveTypeCode::Zip);

    for (QRadioButton* button : m_methods) {
        // It has to be clicked and not toggled: showWriter() checks buttons too, and that must not
        // count as a choice of the user.
        connect(button, &QRadioButton::clicked, this, [this, name = button->text()] {
            method() = name;
            showMethod();
        });
    }
    // The upper end of the range tells whose level has moved: 22 stands for ZSTD, as showMethod()
    // sets it. Both places must change together.
    connect(m_level, &LevelBox::moved, this,
            [this](int level) { (m_level->most() == 22 ? m_zstdLevel : m_plainLevel) = level; });
    connect(m_folders, &QCheckBox::toggled, this, [this](bool on) { folders() = on; });
    // The button toggles when it is left as well as when it is chosen, so this covers both
    // writers. It was set before this connection, hence the call that follows.
    connect(m_sevenZip, &QRadioButton::toggled, this, &CZipCompDlg::showWriter);
    showWriter();
    page().onStore([this] { store(); });
    addButtons("OPT_CMP_ZIP.htm");
}

void CZipCompDlg::makeMethods() {
    const auto writers = page().choices({"Zip32", "Use7zLibrary"}, {{ZipSettingControl::ByEngine, "Zelb&or.so", 0},
                                                                    {ZipSettingControl::BySevenZip, "&7z.so", -1}});
    m_engine = static_cast<QRadioButton*>(writers[0]);
    m_sevenZip = static_cast<QRadioButton*>(writers[1]);
    // Any value but 0 means 7-Zip, also one that differs from the -1 of the choice above.
    if (GetProfileInt({"Zip32", "Use7zLibrary"}) != 0) m_sevenZip->setChecked(true);
    page().group(SettingsPage::Left, "書庫を作成するライブラリ")->addWidget(Row({m_engine, m_sevenZip}));

    auto* grid = new QGridLayout;
    auto* together = new QButtonGroup(this);
    for (const Method& method : methods) {
        auto* button = Numbered(new QRadioButton(method.name), method.number);
        // Four to a row: LZMA, the fifth, has place 4 and so begins the second row.
        const int place = static_cast<int>(m_methods.size());
        grid->addWidget(button, place / 4, place % 4);
        together->addButton(button);
        m_methods.push_back(button);
    }
    page().group(SettingsPage::Left, "圧縮メソッド")->addLayout(grid);
    page().place(SettingsPage::Left, m_level = new LevelBox(ZipSettingControl::Level));
    page().place(SettingsPage::Left, m_threads = threads({"Zip32", "CpuThread"}));
}

void CZipCompDlg::makeEncryption() {
    QVBoxLayout* encryption = page().group(SettingsPage::Right, "暗号化");
    encryption->addWidget(
        page().box(ZipSettingControl::Encrypt, "暗号化(パスワード)書庫を作成(&P)", {"Zip32", "Encrypt"}));
    const auto kinds = page().choices({"Zip32", "EncryptionMethod"}, {{ZipSettingControl::ZipCrypto, "ZIP &2.0", 0},
                                                                      {ZipSettingControl::Aes128, "AES-&128", 1},
                                                                      {ZipSettingControl::Aes256, "AES-25&6", 2}});
    encryption->addWidget(Indented(Row({kinds[0], kinds[1], kinds[2]})));
    m_unencryptedFolders =
        page().box(ZipSettingControl::PlainFolders, "フォルダは暗号化しない(&L)", {"Zip32", "NotEncryptDirs"});
    encryption->addWidget(m_unencryptedFolders);
    defaultPassword(encryption, "Zip32");
}

void CZipCompDlg::showWriter() {
    for (size_t i = 0; i < m_methods.size(); ++i) {
        // The button checked below is one that is enabled here, since a writer's method comes from
        // methodIn() or from a click on an enabled button.
        m_methods[i]->setEnabled(bySevenZip() ? methods[i].sevenZip : methods[i].engine);
        if (method() == methods[i].name) m_methods[i]->setChecked(true);
    }
    m_folders->setChecked(folders());
    for (QWidget* part : {m_unencryptedFolders, m_links, m_unpacked}) part->setEnabled(!bySevenZip());
    showMethod();
}

void CZipCompDlg::showMethod() {
    const bool zstd = method() == "ZSTD";
    // Each range comes with its own level, so a ZSTD level of 19 is still there after a look at
    // Deflate, which ends at 9.
    m_level->setRange(0, zstd ? 22 : 9, zstd ? m_zstdLevel : m_plainLevel);
    for (const Method& row : methods) {
        if (method() == row.name) m_threads->setEnabled(bySevenZip() || row.engineThreads);
    }
}

void CZipCompDlg::store() {
    // Both writers' choices are written, also those of the one that is not chosen now.
    WriteProfileString({"Zip32", "Method"}, FromQString(m_sevenZipMethod));
    WriteProfileString({"Zip32", "ZelBorMethod"}, FromQString(m_engineMethod));
    WriteProfileInt({"Zip32", "DirHeader"}, m_engineFolders);
    WriteProfileInt({"7-Zip", "DirHeader"}, m_sevenZipFolders);
    WriteProfileInt({"Zip32", "ZipZstdCompressLevel"}, m_zstdLevel);
    // 7-Zip gets the level that it knows, so 6 is stored as 5. The ZSTD level needs no such step,
    // as 7-Zip is not offered that method here.
    WriteProfileInt({"Zip32", "ZipCompressLevel"}, bySevenZip() ? sevenZipLevel(m_plainLevel) : m_plainLevel);
}
