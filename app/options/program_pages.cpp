/*
 * Builds the option pages for the programs that are started for other tasks: editor and viewer,
 * setup files, file manager, virus scanner and disc writer. Each maker returns a new page that the
 * caller owns. Most fields are tied to a setting when they are created, and the page loads and
 * stores them by itself. Only the list of Windows modules has its own load and store steps,
 * because it fills a whole section instead of one value.
 */
#include "app/options/program_pages.h"

#include <QGridLayout>

#include "app/widgets/browse.h"
#include "app/widgets/link_label.h"
#include "app/widgets/parts.h"
#include "app/widgets/settings_page.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/modules/version_info.h"
#include "common/process/process.h"
#include "common/settings/profile.h"

namespace {

// Control numbers; each page counts for itself.
enum {
    // The tests find the controls by these numbers, so a changed one has to be changed there as
    // well.
    EditorField = 1014,
    EditorButton = 1015,
    ViewerField = 1285,
    ViewerButton = 1019,
    SetupField = 1283,
    SetupButton = 1826,
    UsualManager = 1677,
    OwnManager = 1678,
    ManagerField = 1284,
    ManagerButton = 1018,
    ModulesField = 1006,
    ModulesButton = 1230,
    ScannerField = 1016,
    ScannerButton = 1017,
    ScannerOptions = 1191,
    ScanExtracted = 1193,
    WriterField = 1914,
    WriterButton = 1916,
};

constexpr char optionsNote[] = "プログラムの後ろにオプションも書けます。空白を含む名前は \" で囲みます。";

QWidget* withButton(QLineEdit* field, int button, const char* text) {
    return Row({field, BrowseButton(button, text, field, Browse::Program)}, false);
}

// Each is stored as its name without the extension, and the place of the extension in this list.
void storeWindowsModules(const QString& names) {
    // The position is what gets stored, 0 for .exe, 1 for .dll and 2 for .cpl. Another order would
    // give a new meaning to the values already stored, so further extensions belong at the end.
    const QStringList extensions = {".exe", ".dll", ".cpl"};
    // The section is written anew, or names taken off the list would remain in it.
    DeleteProfileSection("WindowsApps");
    for (const QString& name : names.split(';', Qt::SkipEmptyParts)) {
        // Everything before the last dot. A name without a dot gives an empty stem, matches no
        // extension and is kept whole.
        const QString stem = name.section('.', 0, -2);
        // A stem with a dot would be read as a whole name.
        const qsizetype kind = stem.contains('.') ? -1 : extensions.indexOf(name.mid(stem.size()).toLower());
        // "desk.cpl" is written as desk = 2 and "a.exe" as a = 0. "b.c.dll" and "read.txt" keep
        // their whole names with 0, so a 0 means .exe only where the name has no dot.
        WriteProfileInt(Setting("WindowsApps", "%s").of(FromQString(kind < 0 ? name : stem)), kind < 0 ? 0 : kind);
    }
}

void addWindowsModules(SettingsPage& page) {
    auto* names = Numbered(new QLineEdit, ModulesField);
    names->setReadOnly(true);
    page.onLoad([names] {
        QStringList listed;
        for (const std::string& name : ListedWindowsApps()) listed << ToQString(name);
        names->setText(listed.join(';'));
        // Setting the text leaves the cursor at the end, and a long list would show its tail.
        names->setCursorPosition(0);
    });
    // The field is not tied to a setting, so its changes have to be reported to the page here.
    // Otherwise the page would not count as edited and its store step would not run.
    page.watch(names, &QLineEdit::textChanged);
    page.onStore([names] { storeWindowsModules(names->text()); });
    QVBoxLayout* inside = page.group(SettingsPage::Left, "Microsoft Windows アプリケーションのチェック");
    inside->addWidget(
        NoteLabel("次の名前のファイルは、解凍の直後に本物の Windows のモジュールかどうかを署名で確かめます。"
                  "偽物と判定されたときは、解凍先へのコピーや実行の前に警告します。"));
    inside->addWidget(Row({names, NameListButton(ModulesButton, "設定(&T)...", names, Tr(Str::WindowsModulesTitle),
                                                 Tr(Str::WindowsModulesPrompt), true)},
                          false));
}

}  // namespace

SettingsPage* MakeEditorPage() {
    auto* page = new SettingsPage;
    QLineEdit* editor = page->field(EditorField, {"Editor", "Editor"});
    editor->setPlaceholderText("デスクトップの標準のテキストエディタ");
    page->onLoad([editor] {
        // Has to act after the field has been filled, since it takes the default out again. The
        // placeholder then shows that the desktop's editor is used.
        if (!HasProfileValue({"Editor", "Editor"})) editor->clear();  // the default names no program of this system
    });
    page->group(SettingsPage::Left, "テキストエディタの指定(&E)")
        ->addWidget(withButton(editor, EditorButton, "参照(&B)..."));
    QVBoxLayout* viewer =
        page->group(SettingsPage::Left, "ビューア(&V)  *ファイルの内容を閲覧できるものを指定してください。");
    viewer->addWidget(withButton(page->field(ViewerField, {"Option", "ViewApp"}), ViewerButton, "参照(&R)..."));
    page->place(SettingsPage::Left, NoteLabel(optionsNote));
    return page;
}

SettingsPage* MakeSetupPage() {
    auto* page = new SettingsPage;
    QLineEdit* names = page->field(SetupField, {"Editor", "SetupFileName"});
    // The names are changed through the button's list only, which keeps the separators in order.
    names->setReadOnly(true);
    page->group(SettingsPage::Left, "「セットアップ実行」で自動実行するファイル(&U)")
        ->addWidget(Row({names, NameListButton(SetupButton, "参照(&B)...", names, Tr(Str::SetupFilesTitle),
                                               Tr(Str::SetupFilesPrompt))},
                        false));
    return page;
}

SettingsPage* MakeFileManagerPage() {
    auto* page = new SettingsPage;
    const std::vector<QWidget*> ways = page->choices(
        {"Option", "UseFiler"},
        {{UsualManager, "デスクトップのファイルマネージャ(&E)", 0}, {OwnManager, "指定のファイラーで開く(&S)", 1}});
    QLineEdit* program = page->field(ManagerField, {"Option", "Filer"});
    QWidget* row =
        Indented(Row({LabelFor("ファイル名(&F):", program), withButton(program, ManagerButton, "参照(&B)...")}, false));
    // The program row can be used only while the second way is chosen. It is found as the last of
    // the choices, so a choice added behind it would take over the row.
    EnabledBy(static_cast<QRadioButton*>(ways.back()), {row});
    QVBoxLayout* inside = page->group(SettingsPage::Left, "フォルダを開くプログラム");
    for (QWidget* part : {ways.front(), ways.back(), row}) inside->addWidget(part);
    page->place(SettingsPage::Left, NoteLabel(optionsNote));
    return page;
}

SettingsPage* MakeScannerPage() {
    auto* page = new SettingsPage;
    addWindowsModules(*page);
    QLineEdit* program = page->field(ScannerField, {"Editor", "ScanProgram"});
    QLineEdit* options = page->field(ScannerOptions, {"Editor", "ScanOption"});
    auto* grid = new QGridLayout;
    QVBoxLayout* inside = page->group(SettingsPage::Left, "ウイルススキャンプログラム(&V)");
    inside->addLayout(grid);
    grid->addWidget(LabelFor("ファイル名(&F):", program), 0, 0);
    grid->addWidget(withButton(program, ScannerButton, "参照(&B)..."), 0, 1);
    grid->addWidget(LabelFor("起動オプション(&O):", options), 1, 0);
    grid->addWidget(options, 1, 1);
    inside->addWidget(page->box(ScanExtracted, "作業フォルダに解凍し、それをチェック(&E)", {"Editor", "ScanMode"}));
    // It may be installed later, so it is stored all the same.
    page->onCheck([program]() -> std::optional<SettingsPage::Refusal> {
        // Options may follow the program, so only the first word is looked up. An empty field
        // gives no words and passes without a message.
        const std::vector<std::string> words = SplitArguments(FromQString(program->text()));
        if (!words.empty() && !FindArcLibrary(words.front()))
            AppMessageBox(Tr(Str::NamedItemNotFound, words.front()), Box::Warning, program->window());
        // An empty result is no refusal, so the warning does not keep this page or those behind it
        // from being stored.
        return {};
    });
    return page;
}

SettingsPage* MakeDiscWriterPage() {
    auto* page = new SettingsPage;
    QLineEdit* program = page->field(WriterField, {"Option", "DvdWrittingApp"});
    program->setPlaceholderText("デスクトップでディスクイメージを開くプログラム");
    page->group(SettingsPage::Left, "ディスクイメージ書き込みプログラム(&D)")
        ->addWidget(withButton(program, WriterButton, "参照(&B)..."));
    page->place(SettingsPage::Left, NoteLabel(optionsNote));
    return page;
}
