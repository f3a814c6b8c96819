/*
 * Finds out which library or program an archive lacks and shows the user a way to get it.
 * FindMissingPart fills a MissingPart, whose fields decide the rest: a package gives the button
 * that copies the install command, a setting the one that asks for the program's path, and neither
 * leaves only the close button. If both are there, the package wins. CNotDLLMsg::tell() opens the
 * dialog, or gives a plain message where it cannot wait for an answer.
 */
#include "app/archiver/missing.h"

#include <dlfcn.h>

#include <QApplication>
#include <QClipboard>
#include <QVBoxLayout>

#include "app/archiver/engine.h"
#include "app/core/file_dialogs.h"
#include "app/sites/site_call.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/tell_at_end.h"
#include "common/settings/profile.h"

namespace {
constexpr int helpButton = 1001;

std::string missing(const char* name) {
    return FormatText(Str::NamedItemNotFound, name);
}

// The program may be the older one, when its window was open during an update.
std::string ofAnotherBuild(const char* name) {
    return FormatText(Str::MissingOrTooOld, name) +
           "\n\nKavoro を更新した場合は、開いているウィンドウをすべて閉じてから、もう一度起動してください。";
}

std::string installCommand(const MissingPart& part) {
    return "sudo apt install " + part.package;
}
}  // namespace

// Returns only the first thing that is lacking. FTP is settled before the engine is loaded, as it
// depends on its own add-on; the other types need the engine first and then perhaps an outside
// program.
std::optional<MissingPart> FindMissingPart(ArchiveTypeCode type, bool writes) {
    if (type == ArchiveTypeCode::Ftp) {
        if (LoadFtpAddOn()) return std::nullopt;
        // An add-on that is found but did not load counts as one of another build.
        return MissingPart{FindArcLibrary("KavFTP.dll") ? ofAnotherBuild("kavftp.so") : missing("kavftp.so")};
    }
    ModuleTrouble trouble;
    if (!LoadEngine(trouble)) {
        if (trouble == ModuleTrouble::Missing) return MissingPart{GetText(Str::NoLibraryForArchive)};
        // dlerror() gives the text of the latest failure and clears it, so it is read once, before
        // any other dl call. When it has none, the words about another build are used, as for the
        // remaining kinds of trouble.
        const char* const reason = trouble == ModuleTrouble::NotLoadable ? dlerror() : nullptr;  // often: no memory
        if (reason) return MissingPart{std::string("zelbor.so を読み込めません。\n\n") + reason};
        return MissingPart{ofAnotherBuild("zelbor.so")};
    }
    const bool needsSevenZip = type == ArchiveTypeCode::SevenZip || type == ArchiveTypeCode::Arj;
    if (needsSevenZip && !FindArcLibrary("7z.dll")) {
        return MissingPart{missing("7z.so") + "\n\nこの形式の書庫を扱うには 7-Zip のライブラリが必要です。",
                           "p7zip-full"};
    }
    if (type == ArchiveTypeCode::InstallShield && !FindArcLibrary("unshield")) {
        return MissingPart{missing("unshield") + "\n\nInstallShield のキャビネットを開くにはこのプログラムが必要です。",
                           "unshield"};
    }
    // With `writes` false a RAR archive passes here even without the program.
    if (type == ArchiveTypeCode::Rar && writes && !FindArcLibrary("RAR.EXE")) {
        return MissingPart{
            missing("rar") + "\n\nRAR 書庫の作成と変更には rar プログラム (Debian の non-free) が必要です。", "rar"};
    }
    if (type == ArchiveTypeCode::Dgca && !FindArcLibrary("DGCAC.EXE")) {
        return MissingPart{"実行には 'dgcac' が必要です。", "", Setting("Ungca32", "DgcaPath")};
    }
    return std::nullopt;
}

std::optional<MissingPart> FindMissingPart(const ArcResult& result) {
    if (result.missing.empty()) return std::nullopt;
    return MissingPart{"この RAR 書庫の解凍には UnRAR ライブラリ (Debian の non-free) が必要です。", "libunrar5"};
}

std::string WordsOf(const MissingPart& part) {
    return part.package.empty() ? part.text : part.text + FromQString("\n\nインストール:\n") + installCommand(part);
}

bool RequireProgram(const std::string& program, const std::string& package) {
    if (FindArcLibrary(program)) return true;
    // No setting goes along, so the dialog cannot end with a chosen program and its answer is not
    // needed.
    CNotDLLMsg::tell({missing(program.c_str()), package});
    return false;
}

CNotDLLMsg::CNotDLLMsg(QWidget* owner, const MissingPart& missing) : QDialog(owner), m_part(missing) {
    setWindowTitle("Kavoro");
    setAccessibleDescription(ToQString(WordsOf(m_part)));
    auto* text = new QHBoxLayout;
    text->addWidget(IconLabel("dialog-warning"), 0, Qt::AlignTop);
    text->addSpacing(12);
    text->addWidget(new TextPane(ToQString(WordsOf(m_part))), 1);

    auto* close = Numbered(new QPushButton("閉じる", this), Button::Cancel);
    connect(close, &QPushButton::clicked, this, &QDialog::reject);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(20, 16, 20, 16);
    layout->setSpacing(14);
    layout->addLayout(text);
    if (m_part.package.empty() && !m_part.setting) {
        layout->addLayout(ButtonRow({close}));
        return;
    }
    const QString what = m_part.package.empty() ? "プログラムを選択..." : "コマンドをコピー";
    auto* helper = Numbered(new QPushButton(what, this), helpButton);
    connect(helper, &QPushButton::clicked, this, &CNotDLLMsg::help);
    layout->addLayout(ButtonRow({helper, close}));
}

// Copying leaves the dialog open, and so does breaking off the file dialog. Only a stored path
// closes it as accepted, which is when tell() returns true. The setting has a value here, since
// without a package the constructor makes this button only for a setting.
void CNotDLLMsg::help() {
    if (!m_part.package.empty()) return QApplication::clipboard()->setText(ToQString(installCommand(m_part)));
    const std::vector<std::string> chosen =
        ShowFileDialog({.owner = this, .title = windowTitle(), .mode = FileRequest::Open});
    if (chosen.empty()) return;
    WriteProfileString(*m_part.setting, chosen.front());
    accept();
}

bool CNotDLLMsg::tell(const MissingPart& part) {
    if (!HasDisplay() || IsToldAtEnd()) {
        AppMessageBox(ToQString(WordsOf(part)), Box::Error);
        return false;
    }
    return Shown<CNotDLLMsg>(QApplication::activeWindow(), part).ask(Button::Cancel) == QDialog::Accepted;
}
