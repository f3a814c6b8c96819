#include "app/archiver/missing.h"

#include <QApplication>
#include <QClipboard>
#include <QVBoxLayout>

#include "app/archiver/engine.h"
#include "app/core/file_dialogs.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

std::optional<MissingPart> FindMissingPart(ArchiveTypeCode type, bool writes) {
    const auto missing = [](const char* name) { return FormatText(Str::NamedItemNotFound, name); };
    if (type == ArchiveTypeCode::Ftp) return MissingPart{missing("kavftp.so")};
    ModuleTrouble trouble;
    if (!LoadEngine(trouble)) {
        if (trouble == ModuleTrouble::Missing) return MissingPart{GetText(Str::NoLibraryForArchive)};
        return MissingPart{FormatText(Str::MissingOrTooOld, "zelbor.so")};
    }
    const bool needsSevenZip = type == ArchiveTypeCode::SevenZip || type == ArchiveTypeCode::Arj;
    if (needsSevenZip && !FindArcLibrary("7z.dll")) {
        return MissingPart{missing("7z.so") + "\n\nこの形式の書庫を扱うには 7-Zip のライブラリが必要です。",
                           "p7zip-full"};
    }
    if (type == ArchiveTypeCode::Rar && writes && !FindArcLibrary("RAR.EXE")) {
        return MissingPart{missing("rar") + "\n\nRAR 書庫の作成と変更には rar プログラム (Debian の non-free) が必要です。", "rar"};
    }
    if (type == ArchiveTypeCode::Dgca && !FindArcLibrary("DGCAC.EXE")) {
        return MissingPart{"実行には 'DGCAC.EXE' が必要です。", "", "Ungca32", "DgcaPath"};
    }
    return std::nullopt;
}

namespace {
constexpr int helpButton = 1001;

QString installCommand(const MissingPart& part) {
    return "sudo apt install " + ToQString(part.package);
}
}  // namespace

CNotDLLMsg::CNotDLLMsg(QWidget* owner, const MissingPart& missing) : QDialog(owner), part(missing) {
    setWindowTitle("Kavoro");
    auto* text = new QHBoxLayout;
    text->addWidget(IconLabel("dialog-warning"), 0, Qt::AlignTop);
    text->addSpacing(12);
    QString words = ToQString(part.text);
    if (!part.package.empty()) words += Label("\n\nインストール:\n", "\n\nTo install it:\n") + installCommand(part);
    text->addWidget(new TextPane(words), 1);

    auto* close = Numbered(new QPushButton(Label("閉じる", "Close"), this), Button::Cancel);
    connect(close, &QPushButton::clicked, this, &QDialog::reject);
    auto* layout = new QVBoxLayout(this);
    layout->addLayout(text);
    if (part.package.empty() && !part.setting) {
        layout->addLayout(ButtonRow({close}));
        return;
    }
    const QString what = part.package.empty() ? Label("プログラムを選択...", "Choose the program...")
                                              : Label("コマンドをコピー", "Copy the command");
    auto* helper = Numbered(new QPushButton(what, this), helpButton);
    connect(helper, &QPushButton::clicked, this, &CNotDLLMsg::help);
    layout->addLayout(ButtonRow({helper, close}));
}

void CNotDLLMsg::help() {
    if (!part.package.empty()) return QApplication::clipboard()->setText(installCommand(part));
    const std::vector<std::string> chosen =
        ShowFileDialog({.owner = this, .title = windowTitle(), .mode = FileRequest::Open});
    if (chosen.empty()) return;
    WriteProfileString(part.section, part.setting, chosen.front());
    accept();
}

bool CNotDLLMsg::tell(const MissingPart& part) {
    if (!HasDisplay()) {
        AppMessageBox(ToQString(part.text), Box::Error);
        return false;
    }
    return Shown<CNotDLLMsg>(QApplication::activeWindow(), part).ask(Button::Cancel) == QDialog::Accepted;
}
