/*
 * Asks the user something and returns the number of the button that answered, whichever thread
 * calls. AppMessageBox chooses the way: the terminal without a display, showBox directly in the
 * window's thread, or a blocking call into that thread from a worker. In a MessageBox the answer
 * buttons, Esc, the letters, the title bar and the countdown all end in done() with a number.
 * While TellAtEnd runs its work, plain OK boxes without an owner are gathered in waitingTexts and
 * shown as one box afterwards.
 */
#include "common/look/message_box.h"

#include <unistd.h>

#include <QApplication>
#include <QCloseEvent>
#include <QDialog>
#include <QKeyEvent>
#include <QScopedValueRollback>
#include <QThread>
#include <QTimer>
#include <QVBoxLayout>
#include <algorithm>
#include <iostream>
#include <vector>

#include "common/look/controls.h"
#include "common/look/seen_first.h"
#include "common/look/tell_at_end.h"
#include "common/look/worker.h"
#include "common/process/input.h"
#include "common/settings/profile.h"

namespace {

// Not among the answers in Button: pressing it does not end the box, so it is never returned.
constexpr int helpButton = 9;
// The flags 0x134, for example, hold 4 (YesNo), 0x30 (Warning) and 0x100 (SecondDefault).
constexpr int buttonMask = 0xF, iconMask = 0xF0;
constexpr int shownSeconds = 9;  // the last ones are counted down in the caption

// The order is that of the row, and the default flags count in it: with YesNoCancel, ThirdDefault
// means Cancel. An unknown row gives OK alone.
std::vector<int> buttonsOf(int flags) {
    switch (flags & buttonMask) {
        case Box::OkCancel:
            return {Button::Ok, Button::Cancel};
        case Box::AbortRetryIgnore:
            return {Button::Abort, Button::Retry, Button::Ignore};
        case Box::YesNoCancel:
            return {Button::Yes, Button::No, Button::Cancel};
        case Box::YesNo:
            return {Button::Yes, Button::No};
        case Box::RetryCancel:
            return {Button::Retry, Button::Cancel};
        default:
            return {Button::Ok};
    }
}

// The letter after & becomes the button's shortcut, which keyPressEvent compares. Another text
// given without & therefore leaves that button without a letter.
QString buttonText(int number, const BoxExtras& extras) {
    if (number == Button::Yes && !extras.yes.isEmpty()) return extras.yes;
    if (number == Button::No && !extras.no.isEmpty()) return extras.no;
    switch (number) {
        case Button::Cancel:
            return "キャンセル";
        case Button::Abort:
            return "中止(&A)";
        case Button::Retry:
            return "再試行(&R)";
        case Button::Ignore:
            return "無視(&I)";
        case Button::Yes:
            return "はい(&Y)";
        case Button::No:
            return "いいえ(&N)";
        case helpButton:
            return "ヘルプ(&H)";
        default:
            return "OK";
    }
}

QString iconName(int flags) {
    switch (flags & iconMask) {
        case Box::Error:
            return "dialog-error";
        case Box::Question:
            return "dialog-question";
        case Box::Warning:
            return "dialog-warning";
        case Box::Information:
            return "dialog-information";
        default:
            return {};
    }
}

class MessageBox : public QDialog {
public:
    MessageBox(const QString& text, int flags, QWidget* owner, const BoxExtras& extras) : QDialog(owner) {
        m_caption = extras.caption.isEmpty() ? QCoreApplication::applicationName() : extras.caption;
        setWindowTitle(m_caption);
        // Screen readers get the text from here. DialogAccess gathers it from the children only
        // when this is empty.
        setAccessibleDescription(text);

        auto* message = new QHBoxLayout;
        message->setSpacing(16);
        if (const QString icon = iconName(flags); !icon.isEmpty()) message->addWidget(IconLabel(icon), 0, Qt::AlignTop);
        auto* pane = new TextPane(text);
        pane->setObjectName("text");
        message->addWidget(pane, 1, Qt::AlignVCenter);

        auto* column = new QVBoxLayout(this);
        column->setContentsMargins(20, 20, 20, 16);
        column->setSpacing(20);
        column->addLayout(message);
        column->addLayout(addButtons(flags, extras));
        column->setSizeConstraint(QLayout::SetFixedSize);
        if (extras.timeOut) startCountdown();
        const int buttons = flags & buttonMask;
        // Needs m_answers, so it comes after addButtons. In a YesNo row the last answer is No: its
        // usual text gives Alt+N, of which only the key N is handed on. A text without a letter
        // gives an empty sequence, which must not be indexed, and 0 is passed.
        const QKeySequence no = buttons == Box::YesNo ? m_answers.back()->shortcut() : QKeySequence();
        if (extras.isSeenFirst || buttons == Box::OkOnly) LetBeSeenFirst(this, no.isEmpty() ? 0 : no[0].key());
    }

private:
    QHBoxLayout* addButtons(int flags, const BoxExtras& extras) {
        const std::vector<int> numbers = buttonsOf(flags);
        auto* row = new QHBoxLayout;
        row->setSpacing(8);
        row->addStretch();
        for (int number : numbers) {
            QPushButton* button = addButton(row, number, extras);
            connect(button, &QPushButton::clicked, this, [this, number] { done(number); });
            m_answers.push_back(button);
            // Esc means Cancel, or the only button there is. YesNo and AbortRetryIgnore have
            // neither, so m_escape stays Closed.
            if (number == Button::Cancel || numbers.size() == 1) m_escape = number;
        }
        // ThirdDefault wins if both flags are set. A position beyond the row falls back to its
        // last button: ThirdDefault with YesNo gives min(2, 1) = 1, which is No.
        const size_t standard = flags & Box::ThirdDefault ? 2 : flags & Box::SecondDefault ? 1 : 0;
        QPushButton* first = m_answers[std::min(standard, m_answers.size() - 1)];
        first->setDefault(true);
        first->setFocus();
        if (flags & Box::Help) {
            QPushButton* help = addButton(row, helpButton, extras);
            // Otherwise it would become the default while it has the focus, and Enter would open
            // the help instead of answering.
            help->setAutoDefault(false);
            connect(help, &QPushButton::clicked, this, [topic = extras.helpTopic] { ShowOnlineHelp(topic); });
        }
        return row;
    }

    QPushButton* addButton(QHBoxLayout* row, int number, const BoxExtras& extras) {
        auto* button = Numbered(new QPushButton(buttonText(number, extras), this), number);
        button->setMinimumWidth(button->fontMetrics().lineSpacing() * 5);
        row->addWidget(button);
        return button;
    }

    void startCountdown() {
        // Whatever the setting holds, the user gets at least 2 seconds and waits at most 30 for
        // the count to run down.
        m_secondsLeft = static_cast<int>(std::clamp<int64_t>(GetProfileInt({"Settings", "ErrorMsgTimeOut"}), 2, 30));
        auto* timer = new QTimer(this);
        // Ticks once a second. Starting from 2, the first tick shows 2, the second shows 1, and
        // the third finds 0 and clicks.
        connect(timer, &QTimer::timeout, this, [this] {
            if (m_secondsLeft == 0) {
                // Looks for the default of this moment, since it moves with the focus from one
                // answer button to another. If none is marked, the first one is pressed.
                const auto chosen = std::ranges::find_if(m_answers, &QPushButton::isDefault);
                (chosen == m_answers.end() ? m_answers.front() : *chosen)->click();
                return;
            }
            if (m_secondsLeft <= shownSeconds)
                setWindowTitle(QString("%1    %2sec.").arg(m_caption).arg(m_secondsLeft));
            --m_secondsLeft;
        });
        timer->start(1000);
    }

    void closeEvent(QCloseEvent* event) override {
        event->accept();
        // QDialog itself would reject with 0, which is no number in Button.
        done(Button::Closed);
    }

    void keyPressEvent(QKeyEvent* event) override {
        // Handled before QDialog sees it, which would reject with 0 instead of m_escape.
        if (event->key() == Qt::Key_Escape) return done(m_escape);
        // A button's underlined letter is enough, without Alt.
        const QKeySequence letter(QKeyCombination(Qt::AltModifier, static_cast<Qt::Key>(event->key())));
        // The key N becomes Alt+N and so equals the shortcut of a button marked &N. With Shift or
        // Ctrl held it does not count, and the key goes on to QDialog, as Enter does.
        const auto meant = std::ranges::find(m_answers, letter, &QPushButton::shortcut);
        if (event->modifiers() == Qt::NoModifier && meant != m_answers.end()) return (*meant)->click();
        QDialog::keyPressEvent(event);
    }

    QString m_caption;
    // In the order of the row and without the help button, so that neither a default flag nor the
    // countdown can pick that one. The dialog owns them as their parent.
    std::vector<QPushButton*> m_answers;
    int m_escape = Button::Closed;  // what Esc answers
    int m_secondsLeft = 0;
};

// Those of a batch. Only the window's thread uses it.
QStringList* waitingTexts = nullptr;

int showBox(const QString& text, int flags, QWidget* owner, const BoxExtras& extras) {
    // Only a box whose answer is known beforehand can wait. A question needs its answer now, and a
    // box with an owner is shown at once.
    if (waitingTexts && (flags & buttonMask) == Box::OkOnly && !owner) {
        waitingTexts->append(text);
        return Button::Ok;
    }
    const int icon = flags & iconMask;
    if (icon == Box::Error || icon == Box::Warning) QApplication::beep();
    return Shown<MessageBox>(text, flags, owner, extras).ask(Button::Closed);
}

// "y" and "n" answer; whatever else is typed stands for the most cautious button.
int askOnTerminal(const std::string& question, bool hasYes, bool hasCancel) {
    // The capital letter is the answer that any other input stands for.
    std::cerr << question << (hasYes && hasCancel ? " [y/n/C] " : " [y/N] ") << std::flush;
    const std::optional<std::string> line = ReadInputLine();
    // On a terminal the user's own Enter has ended the line. Input from a pipe, or none at all,
    // leaves the cursor behind the question.
    if (!line || !isatty(STDIN_FILENO)) std::cerr << "\n";
    const char* const cautious = hasCancel ? "キャンセル" : "いいえ";
    if (!line) {
        std::cerr << "回答がないため、「" << cautious << "」とします。\n";
        return Button::Closed;
    }
    // For OkCancel a yes means OK.
    if (*line == "y" || *line == "Y" || *line == "yes") return hasYes ? Button::Yes : Button::Ok;
    const bool isNo = *line == "n" || *line == "N" || *line == "no";
    const bool isCancel = hasCancel && (*line == "c" || *line == "C");
    // It may be the next item of a script's loop, which the loop has now lost, or a password: so it is not repeated.
    if (!isNo && !isCancel && !line->empty())
        std::cerr << "入力から読んだ行は回答ではないため、「" << cautious << "」とします。\n";
    // Without Cancel, everything but yes is No. With YesNoCancel only a clear no is No, and the
    // rest is Cancel. OkCancel has no No, so even "n" gives Cancel.
    return hasYes && (isNo || !hasCancel) ? Button::No : Button::Cancel;
}

int answerWithoutDisplay(const std::string& text, int flags) {
    const int buttons = flags & buttonMask;
    const bool hasYes = buttons == Box::YesNo || buttons == Box::YesNoCancel;
    // AbortRetryIgnore and RetryCancel cannot be answered with y or n, so their text is only
    // printed and they give Closed.
    if (!hasYes && buttons != Box::OkCancel) {
        std::cerr << text + "\n";
        return buttons == Box::OkOnly ? Button::Ok : Button::Closed;
    }
    int answer = Button::Closed;
    RunInWindow([&] { answer = askOnTerminal(text, hasYes, buttons != Box::YesNo); });
    return answer;
}

}  // namespace

int AppMessageBox(const QString& text, int flags, QWidget* owner, const BoxExtras& extras) {
    if (!HasDisplay()) return answerWithoutDisplay(FromQString(text), flags);
    if (QThread::currentThread() == qApp->thread()) return showBox(text, flags, owner, extras);
    int answer = Button::Closed;
    // The lambda may refer to the caller's variables because the caller waits until it has run.
    // From the window's own thread such a call would wait for itself forever, hence the check
    // above.
    QMetaObject::invokeMethod(
        qApp, [&] { answer = showBox(text, flags, owner, extras); }, Qt::BlockingQueuedConnection);
    return answer;
}

void TellAtEnd(const std::function<void()>& work) {
    // On the terminal nothing has to be closed, so each message is printed as it comes.
    if (!HasDisplay()) return work();
    QStringList texts;
    {
        // Ends before the box below is shown, also when the work throws. That box is itself a
        // plain OK without owner and would otherwise be appended to the list instead of shown. In
        // a nested call the outer list is restored, and takes the joined text as one entry.
        const QScopedValueRollback waits(waitingTexts, &texts);
        work();
    }
    const QString rule = "\n\n" + QString(24, QChar(0x2500)) + "\n\n";
    if (!texts.isEmpty()) AppMessageBox(texts.join(rule), Box::Warning);
}

bool IsToldAtEnd() {
    return waitingTexts != nullptr;
}

void ShowSystemErrorBox(const std::error_code& reason, const QString& text, QWidget* owner) {
    if (!reason) return;
    QString message = text;
    if (!text.isEmpty() && reason == std::errc::filename_too_long)
        message += QString(" %1 characters.").arg(text.size());
    // Without a text the reason stands alone, with no empty lines above it.
    if (!message.isEmpty()) message += "\n\n";
    AppMessageBox(message + ToQString(SystemErrorText(reason)), Box::Error, owner);
}
