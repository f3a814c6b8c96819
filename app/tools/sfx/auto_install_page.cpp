#include <QLabel>

#include "app/dialogs/entry_chooser.h"
#include "app/tools/sfx/sheet_page.h"
#include "app/widgets/parts.h"

namespace {

enum ControlNumber { BrowseProgram = 1293, X64Install = 1630, CleansUp = 1534 };

}  // namespace

SfxSheetPage* MakeSfxAutoInstallPage(CBudSfxSetOpt& build) {
    auto* page = new SfxSheetPage("自動インストール設定", "SFX_EXAMPLE4.htm");
    SfxOptions& options = build.options;
    SfxSettingsBlock& block = options.block;
    const bool forWindows = build.kind.forWindows;

    page->add(page->box(SfxControl::AutoInstall, "自動インストール書庫を作成(&A)", options.autoInstall));
    QLineEdit* title = page->field(SfxControl::Title, block.title, SfxTitleLength);
    QLineEdit* question = page->field(SfxControl::Question, block.question, SfxQuestionLength);
    const QStringList usual =
        forWindows ? QStringList{"setup.exe", "install.exe"} : QStringList{"setup.sh", "install.sh"};
    QComboBox* program = page->editableList(SfxControl::Program, usual, block.program, SfxProgramLength);
    QPushButton* browse = page->button(BrowseProgram, "参照(&B)...", [page, &build, &block] {
        block.program = ChooseArchiveEntry(page, build.entries, EntryChoice::File).value_or(block.program);
    });
    QWidget* programRow = Row({program, browse}, false);
    programRow->setFocusProxy(program);
    QCheckBox* x64 =
        page->box(X64Install, "x&64 用自動インストール書庫を作成 (*.inf ファイルの指定時のみ)", options.x64Install);

    auto* details = new QWidget;
    auto* parts = new QVBoxLayout(details);
    parts->setContentsMargins(0, 0, 0, 0);
    // Beside these long labels the fields would have no room.
    for (const Labelled& row : {Labelled{"メッセージダイアログのタイトル(&T):", title},
                                {"自動インストール実行前のメッセージ(&M):", question},
                                {"実行するファイル(&F):", programRow}}) {
        parts->addWidget(LabelFor(row.text, row.part));
        parts->addWidget(row.part);
    }
    parts->addWidget(x64);
    parts->addWidget(page->box(CleansUp, "実行後、解凍したファイルを削除する(&D)", block.cleansUp));
    page->add(Indented(details));
    page->onFill([=, &options] {
        details->setEnabled(options.autoInstall);
        const bool isInf = IsInfFile(options.block.program);
        options.x64Install &= isInf;
        x64->setChecked(options.x64Install);
        x64->setEnabled(isInf && forWindows);
    });
    return page;
}
