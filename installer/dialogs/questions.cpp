/*
 * Shows the installer's questions and error messages and gets the main program's windows to close.
 * The simple dialogs map their result straight to a return value, where anything but OK or Yes
 * counts as no answer or a refusal. Closing is a matter of repeated requests and frequent looks at
 * the list of other instances: timers in CloseDialog drive it when there is a display, and
 * CloseMainProgram does the same with deadlines when there is none.
 */
#include "installer/dialogs/questions.h"

#include <QButtonGroup>
#include <QDeadlineTimer>
#include <QPlainTextEdit>
#include <QRadioButton>
#include <QThread>
#include <QTimer>

#include "common/desktop/dialogs/side_program.h"
#include "common/instances/instances.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"

namespace {

constexpr int lookInterval = 100, requestInterval = 1000, silentWait = 20000;  // milliseconds
constexpr int licenseField = 1010;

QCborMap closeRequest() {
    return {{"request", "close"}};
}

// Stays open after OK until the windows are gone. One that has a dialog open refuses, so they are asked again and
// again.
class CloseDialog : public QDialog {
public:
    CloseDialog() {
        auto* message = new QHBoxLayout;
        message->setSpacing(16);
        message->addWidget(IconLabel("dialog-information"), 0, Qt::AlignTop);
        auto* text = new QLabel(
            "起動中の Kavoro を終了します。\n\n編集中の書庫を開いている場合には書庫を保存して Kavoro を終了し、\n[OK] "
            "ボタンをクリックしてください。");
        message->addWidget(text);
        auto* layout = new QVBoxLayout(this);
        layout->setSizeConstraint(QLayout::SetFixedSize);
        layout->setSpacing(12);
        layout->addLayout(message);
        m_waiting->hide();
        layout->addWidget(m_waiting);
        layout->addLayout(OkCancelRow(this));

        auto* timer = new QTimer(this);
        connect(timer, &QTimer::timeout, this, [this] {
            // Runs from the start, so the dialog also ends if the user closes the windows without
            // pressing OK. done is called directly because accept is overridden and does not
            // close.
            if (OtherInstances().empty()) done(Accepted);
        });
        timer->start(lookInterval);
    }

    void accept() override {
        // The visible waiting line doubles as the mark that asking has begun; a second OK must not
        // start another timer.
        if (m_waiting->isVisible()) return;
        m_waiting->show();
        ask();
        auto* timer = new QTimer(this);
        connect(timer, &QTimer::timeout, this, &CloseDialog::ask);
        timer->start(requestInterval);
    }

private:
    void ask() {
        // Answers are ignored, since a window may still refuse or take its time; only an empty
        // list of instances counts.
        for (const Instance& other : OtherInstances()) AskInstance(other, closeRequest(), [](const auto&) {});
    }

    QLabel* m_waiting = new QLabel("Kavoro の終了を待っています。処理中のウィンドウやダイアログは閉じてください。");
};

}  // namespace

void TellTrouble(const Trouble& trouble, QWidget* owner) {
    QString text = ToQString(trouble.text);
    if (!trouble.path.empty()) text += "\n\n" + ToQString(trouble.path);
    // A default error code converts to false, so a trouble without a system error shows no extra
    // line.
    if (trouble.reason) text += "\n" + ToQString(SystemErrorText(trouble.reason));
    AppMessageBox(text, Box::Error, owner);
}

std::optional<UpdateChoice> AskUpdateChoice(bool wizardAllowed) {
    QDialog dialog;
    dialog.setWindowTitle("Kavoro のアップデート確認");
    auto* layout = new QVBoxLayout(&dialog);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    QButtonGroup choices;
    const auto add = [&](UpdateChoice choice, const char* text) {
        auto* radio = Numbered(new QRadioButton(text), static_cast<int>(choice));
        // The number of the choice is also its id in the group, so checkedId can be cast back.
        choices.addButton(radio, static_cast<int>(choice));
        layout->addWidget(radio);
        return radio;
    };
    add(UpdateChoice::Wizard, "インストール設定ダイアログを表示する(&S)")->setEnabled(wizardAllowed);
    auto* usual = add(UpdateChoice::FilesOnly, "設定ダイアログを表示せず、ファイルの更新だけをおこなう(&H)");
    add(UpdateChoice::FilesOnlyAlways, "以降のアップデートではこのメッセージを表示せずにファイルの更新のみ(&R)");
    layout->addSpacing(8);
    layout->addLayout(OkCancelRow(&dialog));
    // One button is checked from the start, so checkedId is not -1 at OK.
    usual->setChecked(true);
    usual->setFocus();
    if (RunDialog(&dialog) != QDialog::Accepted) return std::nullopt;
    return static_cast<UpdateChoice>(choices.checkedId());
}

bool AskLicense(const QString& text) {
    QDialog dialog;
    dialog.setWindowTitle("使用許諾契約");
    auto* field = Numbered(new QPlainTextEdit(text), licenseField);
    field->setReadOnly(true);
    field->setMinimumSize(LetterWidth(field->fontMetrics()) * 90, field->fontMetrics().lineSpacing() * 20);
    auto* layout = new QVBoxLayout(&dialog);
    layout->addWidget(field);
    layout->addLayout(OkCancelRow(&dialog, "同意する", "同意しない"));
    return RunDialog(&dialog) == QDialog::Accepted;
}

bool CloseMainProgram() {
    if (HasDisplay()) {
        CloseDialog dialog;
        return RunDialog(&dialog) == QDialog::Accepted;
    }
    for (const QDeadlineTimer end(silentWait); !end.hasExpired();) {
        // Each round lasts about a second or more, so a window is asked some 20 times at most. The
        // limit is looked at between rounds only, and the wait can run a little over it.
        for (const Instance& other : OtherInstances()) AskInstance(other, closeRequest(), requestInterval);
        for (const QDeadlineTimer next(requestInterval); !next.hasExpired(); QThread::msleep(lookInterval)) {
            if (OtherInstances().empty()) return true;
        }
    }
    AppMessageBox("起動中の Kavoro が終了しないため、中止しました。", Box::Error);
    return false;
}

bool AskYesOrNo(const QString& question, const QString& title, bool yesIsDefault) {
    const int flags = Box::YesNo | Box::Question | (yesIsDefault ? 0 : Box::SecondDefault);
    return AppMessageBox(question, flags, nullptr, {.caption = title}) == Button::Yes;
}
