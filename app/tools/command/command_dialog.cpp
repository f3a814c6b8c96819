/*
 * Lets the user edit a 7-Zip command line, runs it and keeps it in a history. ShowCommandDialog()
 * fills in a command for the given files; dropped files replace it with another. The Run button
 * tidies the text, stores it without its password and hands the full command to run(). Events are
 * still handled while 7-Zip works, so the dialog can be closed and destroyed before run() returns,
 * and what follows depends on its result.
 */
#include "app/tools/command/command_dialog.h"

#include <QCheckBox>
#include <QComboBox>
#include <QDropEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QPushButton>
#include <QVBoxLayout>
#include <utility>

#include "app/archiver/missing.h"
#include "app/core/file_urls.h"
#include "app/tools/command/command_line.h"
#include "app/tools/command/run_seven_zip.h"
#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"

namespace {

// Numbers by which Numbered() marks the controls. They must differ from each other and from
// Button::Ok and Button::Cancel, which mark the other two buttons.
constexpr int commandBox = 1167, closeAfterBox = 1240, showLogBox = 1276, clearButton = 1238, usageButton = 1171;
const Setting history{"CommandHistory", "%d"};

class CMylhacmd : public QDialog {
public:
    CMylhacmd(QWidget* owner, const QString& command, const std::string& folder)
        : QDialog(owner),
          m_folder(folder),
          m_command(Numbered(new QComboBox, commandBox)),
          m_closeAfter(Numbered(new QCheckBox("実行後、ダイアログボックスを閉じる(&A)"), closeAfterBox)),
          m_showLog(Numbered(new QCheckBox("「結果ログ」を表示(&S)"), showLogBox)) {
        setWindowTitle("コマンドライン");
        setAcceptDrops(true);
        m_command->setEditable(true);
        // The box's own completer would extend a typed command to an earlier one, and the added
        // part would be run too.
        m_command->setCompleter(nullptr);
        // Otherwise Enter would add the text as typed, with its password, to the list. Only
        // fillList() fills it.
        m_command->setInsertPolicy(QComboBox::NoInsert);
        // A long command must not widen the dialog.
        m_command->setSizeAdjustPolicy(QComboBox::AdjustToMinimumContentsLengthWithIcon);
        m_command->lineEdit()->setAcceptDrops(false);  // it would take files as their addresses
        m_closeAfter->setChecked(GetProfileInt({"Option", "CmdDlgClose"}));
        m_showLog->setChecked(GetProfileInt({"Option", "CmdDlgShowLog"}));
        arrange();
        fillList(command);
    }

protected:
    void dragEnterEvent(QDragEnterEvent* event) override {
        if (!event->mimeData()->hasUrls()) return;
        // Copy, whatever the source proposes: with a move it might remove its files after the
        // drop.
        event->setDropAction(Qt::CopyAction);
        event->accept();
    }

    // Addresses without a local path are left out: of two files and a web address, two files
    // remain. If none remain, the event is not accepted and the text stays.
    void dropEvent(QDropEvent* event) override {
        std::vector<std::string> files;
        for (const QUrl& url : event->mimeData()->urls()) {
            if (std::string path = LocalPath(url); !path.empty()) files.push_back(std::move(path));
        }
        if (files.empty()) return;
        m_command->setEditText(CommandForFiles(files));
        m_command->setFocus();
        // The drop comes from another window, which would otherwise keep the keyboard.
        activateWindow();
        event->setDropAction(Qt::CopyAction);
        event->accept();
    }

private:
    void arrange() {
        auto* label =
            new QLabel("コマンドライン(&L):  <command> [<switches>...] <archive_name> [<file_names>...] [@listfile]");
        // As rich text, "<command>" would be taken for a tag and vanish.
        label->setTextFormat(Qt::PlainText);
        label->setBuddy(m_command);
        auto* layout = new QVBoxLayout(this);
        layout->setContentsMargins(20, 16, 20, 16);
        layout->addWidget(label);
        layout->addWidget(m_command);
        layout->addWidget(new QLabel("※結果ログを正しく表示するため、スイッチには '-sccUTF-8' を追加してください"));
        layout->addSpacing(6);
        layout->addWidget(m_closeAfter);
        layout->addWidget(m_showLog);
        layout->addStretch();
        const auto button = [this](const char* text, int number, auto work) {
            auto* made = Numbered(new QPushButton(text, this), number);
            connect(made, &QPushButton::clicked, this, work);
            return made;
        };
        // Usage runs 7-Zip without arguments, which makes it print its help. The log is shown
        // whatever the check box says, and the history stays as it is.
        layout->addLayout(ButtonRow({button("実行(&E)", Button::Ok, [this] { OnOK(); }),
                                     button("閉じる(&C)", Button::Cancel, [this] { reject(); }),
                                     button("履歴クリア(&R)", clearButton, [this] { clearHistory(); }),
                                     button("&Usage", usageButton, [this] { run({}, true); })}));
        // At least 100 letters wide; the 0 leaves the height to the layout.
        resize(sizeHint().expandedTo({LetterWidth(fontMetrics()) * 100, 0}));
    }

    // Puts `first` on top and skips it in the history: with B first and a history of A, B, C the
    // list is B, A, C. The top item also becomes the text in the box, so an empty `first` shows
    // the newest command.
    void fillList(const QString& first) {
        m_command->clear();
        if (!first.isEmpty()) m_command->addItem(first);
        for (const std::string& command : ReadHistory(history)) {
            if (ToQString(command) != first) m_command->addItem(ToQString(command));
        }
        m_command->setFocus();
    }

    // History and options are written before the command runs, because the dialog may no longer
    // exist afterwards.
    void OnOK() {
        const QString command = TidyCommand(m_command->currentText());
        if (command.isEmpty()) {
            AppMessageBox(Str::NoCommandGiven, Box::Warning, this);
            return;
        }
        std::vector<std::string> commands = ReadHistory(history);
        commands.insert(commands.begin(), FromQString(WithoutPassword(command)));
        WriteHistory(history, commands);
        WriteProfileInt({"Option", "CmdDlgClose"}, m_closeAfter->isChecked());
        WriteProfileInt({"Option", "CmdDlgShowLog"}, m_showLog->isChecked());

        // After false no member may be touched, since the dialog may be destroyed.
        if (!run(command, m_showLog->isChecked())) return;
        if (m_closeAfter->isChecked()) return accept();
        // Also replaces the text just run, and a password in it, with the stored form.
        fillList({});
    }

    // False: it has not run, or the dialog is gone. The progress window comes late, so buttons can still be pressed.
    bool run(const QString& command, bool showLog) {
        // A second press during a run comes back here at once, and the first run goes on.
        if (std::exchange(m_isRunning, true)) return false;
        // Turns null when the dialog is destroyed during the call; `m_isRunning` would then be
        // gone as well.
        const QPointer alive(this);
        RunSevenZip(this, command, m_folder, showLog);
        if (alive) m_isRunning = false;
        return alive;
    }

    // Clears the typed text too, as the list is built anew from an empty history.
    void clearHistory() {
        if (AppMessageBox(Str::ClearCommandHistoryQuestion, Box::OkCancel | Box::Question, this) != Button::Ok) return;
        WriteHistory(history, {});
        fillList({});
    }

    const std::string m_folder;
    QComboBox* m_command;
    QCheckBox *m_closeAfter, *m_showLog;
    bool m_isRunning = false;
};

}  // namespace

// False means only that the program is missing. True says that the dialog was shown, not that a
// command was run.
bool ShowCommandDialog(QWidget* owner, const std::vector<std::string>& files, const std::string& folder) {
    if (!RequireProgram(SevenZipProgram, "p7zip-full")) return false;
    Shown<CMylhacmd>(owner, CommandForFiles(files), folder).ask(0);
    return true;
}
