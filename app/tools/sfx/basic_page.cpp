#include <QLabel>

#include "app/core/file_dialogs.h"
#include "app/core/show_options.h"
#include "app/tools/sfx/setting_names_dialog.h"
#include "app/tools/sfx/sheet_page.h"
#include "app/widgets/wide_rows.h"
#include "common/look/controls.h"
#include "common/look/text.h"

namespace {

enum ControlNumber {
    SavesDefault = 1672,
    SettingName = 1778,
    EditNames = 1086,
    BrowseFolder = 1294,
    OpensFolder = 1535,
    AsksFolder = 1538,
    Confirms = 1055,
    Administrator = 1872,
    ChecksCrc = 1627,
    Signs = 1873,
    SigningOptions = 1918,
};

void addSettingNames(SfxSheetPage* page, CBudSfxSetOpt& build) {
    QCheckBox* saves = page->box(SavesDefault, "今回の設定を下の 「設定名」 へ保存(&C)", build.savesDefault);
    auto* names = Numbered(new QComboBox, SettingName);
    names->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    const auto list = [names, &build] {
        names->clear();
        for (const std::string& name : SfxSettingNames(build)) names->addItem(ToQString(name));
        names->setCurrentIndex(names->findText(ToQString(build.settingName), Qt::MatchFixedString));
    };
    list();
    QPushButton* edit = page->button(EditNames, "設定名編集(&K)", [page, list, &build] {
        EditSfxSettingNames(page, build);
        list();
    });
    QObject::connect(names, &QComboBox::activated, page, [page, names, &build] {
        build.load(FromQString(names->currentText()));
        emit page->changed();
    });
    QWidget* row = Row({WideRows({{"設定名(&N):", names}}), edit}, false);
    page->onFill([row, &build] { row->setEnabled(build.savesDefault); });
    page->add(saves);
    page->add(Indented(row));
}

void addExtraction(SfxSheetPage* page, CBudSfxSetOpt& build) {
    SfxSettingsBlock& block = build.options.block;
    QStringList macros = {"%Desktop%", "%MyDocuments%", "%temp%"};
    if (build.kind.forWindows)
        macros = {"%Desktop%", "%MyDocuments%", "%ProgramFiles%", "%SystemDir%", "%WinDir%", "%temp%"};
    QComboBox* folder = page->editableList(SfxControl::Folder, macros, block.folder, SfxFolderLength);
    folder->lineEdit()->setPlaceholderText("実行した場所");
    QPushButton* browse = page->button(BrowseFolder, "参照(&B)...", [page, &block] {
        const std::string chosen = BrowseForFolder(page, Tr(Str::ChooseExtractFolderTitle), block.folder);
        if (!chosen.empty()) block.folder = chosen;
    });
    auto* group = new QGroupBox("解凍");
    auto* parts = new QVBoxLayout(group);
    parts->addWidget(Row({WideRows({{"解凍先(&F):", folder}}), browse}, false));
    parts->addWidget(page->box(OpensFolder, "自己解凍後、解凍先フォルダを開く(&E)", block.opensFolder));
    parts->addWidget(page->box(AsksFolder, "「解凍先指定ダイアログ」 を表示(&D)", block.asksFolder));
    parts->addWidget(page->box(Confirms, "上書き時、フォルダ作成時に確認メッセージを表示(&M)", block.confirms));
    page->add(group);
}

// A signature covers the whole file, so it takes the place of the CRC.
void addProtection(SfxSheetPage* page, CBudSfxSetOpt& build) {
    SfxOptions& options = build.options;
    QCheckBox* administrator =
        page->box(Administrator, "管理者権限昇格モジュールを作成する(&A)", options.administrator);
    auto* crc = Numbered(new QCheckBox("自動実行自己チェックサム (CRCチェック) 機能(&U)"), ChecksCrc);
    auto* signs = Numbered(new QCheckBox("デジタル署名を付加(&S)"), Signs);
    QPushButton* details = page->button(SigningOptions, "デジタル署名詳細オプション(&T)...",
                                        [page] { ShowOptions(page, OptionsPage::Signing, OptionsPage::Signing); });
    QObject::connect(crc, &QCheckBox::clicked, page, [page, &options](bool on) {
        options.block.crc = on;
        if (on) options.signs = false;
        emit page->changed();
    });
    QObject::connect(signs, &QCheckBox::clicked, page, [page, &options](bool on) {
        options.signs = on;
        if (on) options.block.crc = 0;
        emit page->changed();
    });
    const bool forWindows = build.kind.forWindows;
    page->onFill([=, &options] {
        administrator->setChecked(forWindows && options.administrator);
        crc->setChecked(options.block.crc != 0);
        signs->setChecked(forWindows && options.signs);
    });
    for (QWidget* part : std::initializer_list<QWidget*>{administrator, signs, details}) {
        part->setEnabled(forWindows);
        if (!forWindows) part->setToolTip("Windows 用の自己解凍書庫でのみ使えます。");
    }
    auto* group = new QGroupBox("プログラム");
    auto* parts = new QVBoxLayout(group);
    parts->addWidget(administrator);
    parts->addWidget(crc);
    parts->addWidget(Row({signs, details}));
    page->add(group);
}

}  // namespace

SfxSheetPage* MakeSfxBasicPage(CBudSfxSetOpt& build) {
    auto* page = new SfxSheetPage("基本設定", "SFX_EXAMPLE3.htm");
    addSettingNames(page, build);
    addExtraction(page, build);
    addProtection(page, build);
    return page;
}
