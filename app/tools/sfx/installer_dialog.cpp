#include "app/tools/sfx/installer_dialog.h"

#include <sys/stat.h>

#include <QComboBox>
#include <QLineEdit>
#include <QVBoxLayout>

#include "app/archiver/entries.h"
#include "app/dialogs/entry_chooser.h"
#include "app/tools/sfx/build_options.h"
#include "app/widgets/wide_rows.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/text/names.h"

namespace {

constexpr const char* proposedTitle = "7z Self-Extractor Setup";

std::string line(const char* key, const std::string& value) {
    std::string escaped;
    for (const char c : value)
        escaped += c == '\n' ? "\\n" : c == '"' || c == '\\' ? std::string{'\\', c} : std::string{c};
    return value.empty() ? "" : key + ("=\"" + escaped + "\"\r\n");
}

// Arguments may follow the extension.
bool isNamedAsProgram(std::string_view command, bool forWindows) {
    return MatchAnyPattern(std::string(command) + ' ', forWindows ? "*.cmd *;*.bat *;*.exe *" : "*.sh *;*.run *");
}

QStringList programsIn(const ArcEntryMap& entries, bool forWindows) {
    QStringList programs;
    for (uint32_t entry = 0; entry < entries.size(); ++entry) {
        const bool isExecutable = !forWindows && S_ISREG(entries[entry].mode) && entries[entry].mode & S_IXUSR;
        if (!entries.isFolder(entry) && (isExecutable || isNamedAsProgram(entries.name(entry), forWindows)))
            programs << ToQString(entries.path(entry));
    }
    return programs;
}

class InstallerDialog : public QDialog {
public:
    enum ControlNumber { Browse = 1293, Help = 1593 };

    InstallerDialog(QWidget* owner, const ArcEntryMap& entries, bool forWindows)
        : QDialog(owner), m_entries(entries), m_programs(programsIn(entries, forWindows)), m_forWindows(forWindows) {
        setWindowTitle("7z 自動インストール書庫の設定");
        const QStringList usual =
            forWindows ? QStringList{"Setup.exe", "Install.exe"} : QStringList{"setup.sh", "install.sh"};
        m_program->setEditable(true);
        m_program->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        m_program->setMinimumContentsLength(24);
        m_program->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
        m_program->addItems(m_programs.isEmpty() ? usual : m_programs);
        m_program->setCurrentIndex(std::min(1, m_program->count() - 1));
        auto* browse = Numbered(new QPushButton("参照(&B)..."), Browse);
        browse->setAutoDefault(false);
        QWidget* programRow = Row({m_program, browse}, false);
        programRow->setFocusProxy(m_program);
        auto* ok = Numbered(new QPushButton("OK", this), Button::Ok);
        auto* cancel = Numbered(new QPushButton("キャンセル", this), Button::Cancel);
        auto* help = Numbered(new QPushButton("ヘルプ(&H)", this), Help);
        auto* parts = new QVBoxLayout(this);
        parts->addWidget(WideRows({{"タイトル(&T):", m_title},
                                   {"実行前のメッセージ(&M):", m_question},
                                   {"実行するファイル(&F):", programRow}}));
        parts->addStretch();
        parts->addLayout(ButtonRow({ok, cancel, help}));
        connect(browse, &QPushButton::clicked, this, [this] {
            if (const auto chosen = ChooseArchiveEntry(this, m_entries, EntryChoice::File))
                m_program->setEditText(ToQString(*chosen));
        });
        connect(ok, &QPushButton::clicked, this, &InstallerDialog::accept);
        connect(cancel, &QPushButton::clicked, this, &InstallerDialog::reject);
        connect(help, &QPushButton::clicked, this, [] { ShowOnlineHelp("SFX_7ZIP.htm"); });
        m_title->setFocus();
    }

    void accept() override {
        const QString command = m_program->currentText();
        const auto begins = [&](const QString& program) { return (command + ' ').startsWith(program + ' '); };
        const bool isProgram =
            isNamedAsProgram(FromQString(command), m_forWindows) || std::ranges::any_of(m_programs, begins);
        if (isProgram && NamesArchivedFile(m_entries, FromQString(command), m_forWindows)) return QDialog::accept();
        AppMessageBox(command.isEmpty() ? Tr(Str::NoProgramToRun)
                      : !isProgram      ? Tr(Str::ProgramMustBeExecutable)
                                        : Tr(Str::FileToRunNotInArchive, FromQString(command)),
                      Box::Error, this);
        m_program->setFocus();
    }

    std::string configuration() const {
        return InstallerConfiguration(FromQString(m_title->text()), FromQString(m_question->text()),
                                      FromQString(m_program->currentText()));
    }

private:
    const ArcEntryMap& m_entries;
    const QStringList m_programs;
    const bool m_forWindows;
    QLineEdit* m_title = Numbered(new QLineEdit(proposedTitle), SfxControl::Title);
    QLineEdit* m_question = Numbered(new QLineEdit(Tr(Str::StartInstallationQuestion)), SfxControl::Question);
    QComboBox* m_program = Numbered(new QComboBox, SfxControl::Program);
};

}  // namespace

std::string InstallerConfiguration(const std::string& title, const std::string& question, const std::string& program) {
    return ";!@Install@!UTF-8!\r\n" + line("Title", title) + line("BeginPrompt", question) +
           line("RunProgram", program) + ";!@InstallEnd@!";
}

std::optional<std::string> AskInstallerConfiguration(QWidget* owner, const ArcEntryMap& entries, bool forWindows) {
    if (HasDisplay()) {
        const Shown<InstallerDialog> dialog(owner, entries, forWindows);
        return dialog.ask(QDialog::Rejected) == QDialog::Accepted ? std::optional(dialog->configuration())
                                                                  : std::nullopt;
    }
    const QStringList programs = programsIn(entries, forWindows);
    if (programs.size() == 1)
        return InstallerConfiguration(proposedTitle, GetText(Str::StartInstallationQuestion), FromQString(programs[0]));
    AppMessageBox(Str::NoProgramToRun, Box::Error, owner);
    return std::nullopt;
}
