#include <QLabel>
#include <algorithm>

#include "app/archiver/rar_program.h"
#include "app/dialogs/control_numbers.h"
#include "app/dialogs/settings_dialogs.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

namespace {

void fillDictionaryList(QComboBox* list, bool rar5, int chosen) {
    list->clear();
    for (int i = 0; i < (rar5 ? 11 : 7); ++i) {
        list->addItem(rar5 ? QString("%1 MB").arg(1 << i) : QString("%1 KB").arg(64 << i));
    }
    list->setCurrentIndex(chosen > 0 && chosen < list->count() ? chosen : rar5 ? 5 : 6);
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

    QVBoxLayout* packing = page().group(SettingsPage::Left, "圧縮方法");
    auto* rar5 = page().box(RarSettingControl::Rar5, "RAR5 形式で作成(&5)", {"RAR", "CreateRAR5"});
    auto* dictionary = Numbered(new QComboBox, RarSettingControl::Dictionary);
    fillDictionaryList(dictionary, rar5->isChecked(), RarDictionarySize(rar5->isChecked()));
    connect(rar5, &QCheckBox::toggled, this, [=](bool on) { fillDictionaryList(dictionary, on, 0); });
    page().onStore([=] { WriteProfileInt({"RAR", "DictionarySize"}, dictionary->currentIndex()); });
    auto* level = page().list(RarSettingControl::Level, {"RAR", "RarCompressLevel"}, Tr(Str::RarLevelList).split('/'));
    packing->addWidget(LabelledRows({{"圧縮方法(&Q):", level}, {"辞書サイズ(&D):", dictionary}}));
    packing->addWidget(rar5);
    packing->addWidget(page().box(RarSettingControl::Solid, "ソリッド書庫を作成(&S)", {"RAR", "Solid"}));
    packing->addWidget(page().box(RarSettingControl::Multimedia, "マルチメディア圧縮(&M)", {"RAR", "UseMcOption"}));

    recoveryRecord(packing, "RAR", 10, " %");

    encryption(1, "RAR");

    QVBoxLayout* storing = page().group(SettingsPage::Right, "格納方法");
    storing->addWidget(page().box(RarSettingControl::EmptyFolders, "空フォルダも格納(&Y)", {"RAR", "DirHeader"}));
    storing->addWidget(
        page().box(RarSettingControl::SymbolicLinks, "シンボリックリンクをリンクとして格納(&L)", {"RAR", "Symlnk"}));
    storing->addWidget(
        page().box(RarSettingControl::HardLinks, "ハードリンクをリンクとして格納(&K)", {"RAR", "Hardlnk"}));
    unpackedFiles(storing, "RAR", RarSettingControl::UnpackedPatterns);
    auto* switches = Numbered(new QLineEdit(switchesIn(ToQString(GetProfileString({"RAR", "UserSubOption"})))),
                              RarSettingControl::Switches);
    auto* label = new QLabel("追加スイッチ(&W):");
    label->setBuddy(switches);
    storing->addWidget(Row({label, switches}, false));
    page().onStore([=] { WriteProfileString({"RAR", "UserSubOption"}, FromQString(switchesIn(switches->text()))); });
    addButtons("OPT_CMP_RAR.htm");
}

bool CRarCompCfg::check() {
    const QString path = m_program->text().trimmed();
    if (path.isEmpty() || FindArcLibrary(FromQString(path))) return true;
    AppMessageBox(Tr(Str::NamedItemNotFound, FromQString(path)), Box::Warning, this);
    m_program->setFocus();
    return false;
}
