// The pages for what only a Windows program has: its icon and its version texts.

#include <QFormLayout>
#include <QLabel>
#include <QRadioButton>
#include <algorithm>

#include "app/core/file_dialogs.h"
#include "app/tools/sfx/sheet_page.h"
#include "app/widgets/parts.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace {

enum IconControl { Picture = 1686, IconFile = 1006, BrowseIcon = 1295, PickIcon = 1171 };
enum VersionControl { Sources = 1697, FirstSource = 1698, VersionFile = 1696, BrowseVersionFile = 1293 };

std::string askFile(QWidget* owner, const QString& title, const std::string& start,
                    std::vector<std::pair<QString, QString>> types) {
    const auto chosen = ShowFileDialog({.owner = owner, .title = title, .start = start, .types = std::move(types)});
    return chosen.empty() ? std::string() : chosen.front();
}

bool takeVersionTexts(QWidget* owner, CBudSfxSetOpt& build, const std::string& file) {
    const std::optional<VersionTexts> texts = build.versionTextsOf(file);
    if (texts)
        build.options.versionTexts = *texts;
    else
        AppMessageBox(Tr(Str::NoVersionInformation, file), Box::Error, owner);
    return texts.has_value();
}

QWidget* versionSources(SfxSheetPage* page, CBudSfxSetOpt& build) {
    constexpr const char* texts[] = {"自己解凍モジュールのバージョン情報を表示",
                                     "現在の設定を保存。保存した設定を以降のデフォルトにする",
                                     "常に下のファイルのバージョンリソースからバージョン情報を取得"};
    SfxOptions& options = build.options;
    auto* group = Numbered(new QGroupBox("初期値"), Sources);
    auto* parts = new QVBoxLayout(group);
    for (const auto source : {SfxOptions::OfStub, SfxOptions::Saved, SfxOptions::OfFile}) {
        auto* button = Numbered(new QRadioButton(texts[source]), FirstSource + static_cast<int>(source));
        parts->addWidget(button);
        page->onFill([=, &options] {
            if (options.versionSource == source) button->setChecked(true);
        });
        QObject::connect(button, &QRadioButton::clicked, page, [=, &build, &options] {
            options.versionSource = source;
            if (source == SfxOptions::OfStub) takeVersionTexts(page, build, build.kind.module);
            const bool borrows = source == SfxOptions::OfFile && !options.versionFile.empty();
            if (borrows && !takeVersionTexts(page, build, options.versionFile)) options.versionFile.clear();
            emit page->changed();
        });
    }
    QLineEdit* file = page->field(VersionFile, options.versionFile, 0);
    file->setAccessibleName("バージョン情報を取得するファイル");
    QObject::connect(file, &QLineEdit::editingFinished, page, [page, &build, &options] {
        options.versionTexts = build.versionTextsOf(options.versionFile).value_or(options.versionTexts);
        emit page->changed();
    });
    QPushButton* browse = page->button(BrowseVersionFile, "参照(&B)...", [page, &build, &options] {
        const std::string start = options.versionFile.empty() ? build.kind.module.string() : options.versionFile;
        const std::string chosen = askFile(page, "Specify file", start, {{"EXE files", "*.exe"}, {"All files", "*"}});
        if (!chosen.empty() && takeVersionTexts(page, build, chosen)) options.versionFile = chosen;
    });
    QWidget* row = Indented(Row({file, browse}, false));
    parts->addWidget(row);
    page->onFill([row, &options] { row->setEnabled(options.versionSource == SfxOptions::OfFile); });
    return group;
}

}  // namespace

SfxSheetPage* MakeSfxIconPage(CBudSfxSetOpt& build) {
    auto* page = new SfxSheetPage("アイコン設定", "SFX_EXAMPLE5.htm");
    page->setEnabled(build.hasIconSlot());
    auto* picture = Numbered(new QLabel, Picture);
    picture->setFrameShape(QFrame::StyledPanel);
    picture->setAlignment(Qt::AlignCenter);
    picture->setFixedSize(64, 64);

    auto* file = Numbered(new QComboBox, IconFile);
    file->setEditable(true);
    file->setInsertPolicy(QComboBox::NoInsert);
    file->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    file->setAccessibleName("アイコンファイル");
    const QString own = ToQString(build.kind.moduleName());
    file->addItem(own);
    QObject::connect(file, &QComboBox::textActivated, page, [page, &build](const QString& chosen) {
        build.ChooseIcon(page, FromQString(chosen), 0);
        emit page->changed();
    });
    QObject::connect(file->lineEdit(), &QLineEdit::editingFinished, page, [=, &build] {
        const QString typed = file->currentText();
        const std::string& used = build.options.iconFile;
        if (typed == (used.empty() ? own : ToQString(used))) return;
        if (!typed.isEmpty()) build.ChooseIcon(page, FromQString(typed), 0);
        emit page->changed();
    });
    QPushButton* browse = page->button(BrowseIcon, "参照(&B)...", [page, &build] {
        const QString type = Tr(Str::IconFileFilter).section('|', 0, 0);
        const std::string chosen =
            askFile(page, Tr(Str::ChooseIconFileTitle), build.options.iconFile, {{type, "*.dll *.exe *.ico"}});
        if (!chosen.empty()) build.ChooseIcon(page, chosen, -1);
    });
    QPushButton* pick = page->button(PickIcon, "アイコンの選択(&I)", [page, file, &build] {
        build.ChooseIcon(page, FromQString(file->currentText()), -1);
    });
    page->onFill([=, &build] {
        file->setEditText(build.options.iconFile.empty() ? own : ToQString(build.options.iconFile));
        picture->setPixmap(QPixmap::fromImage(build.iconPicture()));
    });
    page->addNote("自己解凍書庫のアイコンを、アイコンファイルや Windows のプログラムから選びます。");
    page->add(Row({file, browse}, false));
    page->add(Row({picture, pick}));
    page->addNote("※32×32、256 色以下の画像を含むアイコンを指定できます。");
    return page;
}

SfxSheetPage* MakeSfxVersionPage(CBudSfxSetOpt& build) {
    auto* page = new SfxSheetPage("バージョン情報", "SFX_EXAMPLE6.htm");
    SfxOptions& options = build.options;
    page->setEnabled(std::ranges::max(build.versionRooms) > 0);
    page->add(page->box(SfxControl::ChangesVersion, "バージョン情報リソースを変更する(&R)", options.changesVersion));

    auto* details = new QWidget;
    auto* rows = new QFormLayout(details);
    rows->setContentsMargins(0, 0, 0, 0);
    for (size_t i = 0; i < VersionFields.size(); ++i) {
        QLineEdit* edit = page->field(VersionFields[i].edit, options.versionTexts[i], build.versionRooms[i]);
        edit->setEnabled(build.versionRooms[i] > 0);
        rows->addRow(Tr(VersionFields[i].name) + ":", edit);
    }
    rows->addRow(versionSources(page, build));
    page->add(Indented(details));
    page->onFill([details, &options] { details->setEnabled(options.changesVersion); });
    return page;
}
