/*
 * Drives real dialogs and checks the answers they give. WhenDialogOpens has to be called before
 * the box is asked for, because AppMessageBox returns only after the answer; its function then
 * presses keys or buttons, or closes the box. Tests of the guard against stray keys change the
 * double-click interval, on which the guard's waiting time depends. The last test works without a
 * display, with a pipe as standard input and the error output captured.
 */
#include "common/look/message_box.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QApplication>
#include <QDesktopServices>
#include <QKeyEvent>
#include <QPushButton>
#include <QTextBrowser>
#include <QThread>
#include <QWindow>

#include "common/look/controls.h"
#include "common/look/look.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

namespace {

// The user's setting, for as long as it lives.
class DoubleClickTime {
public:
    explicit DoubleClickTime(int milliseconds) { QApplication::setDoubleClickInterval(milliseconds); }
    ~DoubleClickTime() { QApplication::setDoubleClickInterval(m_usual); }
    DoubleClickTime(const DoubleClickTime&) = delete;
    DoubleClickTime& operator=(const DoubleClickTime&) = delete;

private:
    // Members are initialized before the constructor's body runs, so this still reads the old
    // interval.
    const int m_usual = QApplication::doubleClickInterval();
};

}  // namespace

TEST(MessageBox, EveryWayOutHasItsNumber) {
    const struct {
        int flags, standard, escape;  // what Enter and Esc answer
    } cases[] = {
        {Box::OkOnly, Button::Ok, Button::Ok},
        {Box::OkCancel, Button::Ok, Button::Cancel},
        {Box::OkCancel | Box::SecondDefault, Button::Cancel, Button::Cancel},
        {Box::YesNoCancel | Box::ThirdDefault, Button::Cancel, Button::Cancel},
        {Box::RetryCancel | Box::Error, Button::Retry, Button::Cancel},
        {Box::YesNo | Box::SecondDefault | Box::Question, Button::No, Button::Closed},
        {Box::AbortRetryIgnore, Button::Abort, Button::Closed},
    };
    // An answer ends the box, so each case opens three. Closing gives Closed even where Esc has a
    // button to stand for: for OkOnly, Esc gives Ok.
    for (const auto& [flags, standard, escape] : cases) {
        WhenDialogOpens([](QWidget* box) { box->close(); });
        EXPECT_EQ(AppMessageBox("?", flags), Button::Closed) << flags;
        WhenDialogOpens([](QWidget* box) { PressKey(box, Qt::Key_Return); });
        EXPECT_EQ(AppMessageBox("?", flags), standard) << flags;
        WhenDialogOpens([](QWidget* box) { PressKey(box, Qt::Key_Escape); });
        EXPECT_EQ(AppMessageBox("?", flags), escape) << flags;
    }
}

TEST(Dialogs, BelongToTheShownWindowBeforeAnyIsActive) {
    QWidget window;
    // Leaves the application without an active window, so the dialog has to find its parent among
    // the shown ones.
    window.setAttribute(Qt::WA_ShowWithoutActivating);
    window.show();
    WhenDialogOpens([&](QWidget* dialog) {
        EXPECT_EQ(dialog->parentWidget(), &window);
        dialog->close();
    });
    Shown<QDialog>().ask(QDialog::Rejected);
}

// Under Wayland Qt would crash if another window were activated on behalf of the one that is gone.
TEST(Dialogs, ActivateNothingWhenTheKeyboardComesAfterTheAnswer) {
    QWidget window;
    window.show();
    QDialog dialog(&window);
    WhenDialogOpens([&](QWidget*) {
        dialog.activateWindow();  // the news of it waits in the queue
        dialog.accept();
        QCoreApplication::processEvents();
        // Makes sure that the focus really arrived after accept(). Otherwise the check at the end
        // would prove nothing.
        ASSERT_EQ(QGuiApplication::focusWindow(), dialog.windowHandle());
    });
    EXPECT_EQ(RunDialog(&dialog), QDialog::Accepted);
    QCoreApplication::processEvents();
    EXPECT_FALSE(window.isActiveWindow());
}

TEST(Dialogs, EscStopsWorkAlsoAfterAClickOnTheWindowBelow) {
    QWidget window;
    window.show();
    QDialog dialog(&window);
    dialog.setWindowModality(Qt::WindowModal);
    KeepFromTyping(new QPushButton(&dialog));
    dialog.show();
    window.activateWindow();  // what the click does
    QCoreApplication::processEvents();
    // The focus must have come back to the dialog, since Esc goes to the window that has it.
    EXPECT_EQ(QGuiApplication::focusWindow(), dialog.windowHandle());
}

TEST(Dialogs, EscThatWasMeantForAnotherProgramStopsNoWork) {
    QDialog dialog;
    KeepFromTyping(new QPushButton(&dialog));
    dialog.show();
    // Comes directly after show(), before anybody can have seen the dialog, and so must not close
    // it.
    PressKey(dialog.windowHandle(), Qt::Key_Escape);
    EXPECT_TRUE(dialog.isVisible());
}

TEST(MessageBox, TheUnderlinedLetterAnswers) {
    WhenDialogOpens([](QWidget* box) {
        // No button has this letter. The box has to stay open for the N that follows.
        PressKey(box, Qt::Key_Q);
        PressKey(box, Qt::Key_N);
    });
    EXPECT_EQ(AppMessageBox("?", Box::YesNoCancel), Button::No);
}

TEST(MessageBox, ASecondPressOfEnterDoesNotAnswerWhatNobodyHasSeen) {
    // Sends the key to the native window, the way the system's keys come in, and tells whether it
    // closed the box.
    const auto pressEnter = [](const QWidget* box) {
        PressKey(box->windowHandle(), Qt::Key_Return);
        return !box->isVisible();
    };
    const struct {
        int flags;
        // An OK box is guarded without being asked to; a question only with isSeenFirst.
        bool isSeenFirst, isGuarded;
    } cases[] = {{Box::OkOnly, false, true}, {Box::YesNo, true, true}, {Box::YesNo, false, false}};
    for (const auto& one : cases) {
        const BoxExtras extras{.isSeenFirst = one.isSeenFirst};
        // About 17 minutes, so the interval cannot pass during the test. Its destructor restores
        // the usual value after each case, also after the change to 0 below.
        const DoubleClickTime endless(1'000'000);
        WhenDialogOpens([&](QWidget* box) {
            // A guarded box must still be open after Enter, an unguarded one must be closed.
            EXPECT_NE(pressEnter(box), one.isGuarded);
            box->close();
        });
        AppMessageBox("?", one.flags, nullptr, extras);
        QApplication::setDoubleClickInterval(0);
        // Even with no interval the first Enter may come too early, so it is repeated until one
        // counts.
        WhenDialogOpens([&](QWidget* box) { EXPECT_TRUE(WaitFor([&] { return pressEnter(box); })); });
        // Every button has a positive number, while Closed is -1. So this shows that Enter pressed
        // a button.
        EXPECT_GT(AppMessageBox("?", one.flags, nullptr, extras), 0);
    }
}

TEST(MessageBox, AnEnterThatIsStillHeldDoesNotAnswerEither) {
    const DoubleClickTime none(0);
    WhenDialogOpens([](QWidget* box) {
        int repeats = 0;
        WaitFor([&] {
            const bool isMarked = repeats % 2 == 0;  // by Qt, which X11 does not always tell in time
            for (const QEvent::Type type : {QEvent::KeyRelease, QEvent::KeyPress}) {
                QKeyEvent repeated(type, Qt::Key_Return, Qt::NoModifier, "\r", isMarked);
                // Release and press of one turn have the same time, and the turns are 1 ms apart,
                // from 1000 to 1004. No finger lets go and presses again that fast, so even the
                // unmarked ones can be known as repeats.
                repeated.setTimestamp(1000 + repeats);
                QApplication::sendEvent(box->windowHandle(), &repeated);
            }
            // Ends after five turns or as soon as the box is answered. The check below tells which
            // it was.
            return ++repeats == 5 || !box->isVisible();
        });
        EXPECT_TRUE(box->isVisible());
        box->close();
    });
    AppMessageBox("?", Box::YesNo, nullptr, {.isSeenFirst = true});
}

TEST(MessageBox, AHeldKeyMovesTheFocusOnceAnotherHasCounted) {
    const DoubleClickTime none(0);
    WhenDialogOpens([](QWidget* box) {
        const QWidget* const first = box->focusWidget();
        // Tab is pressed anew until one moves the focus. From then on the box accepts keys.
        EXPECT_TRUE(WaitFor([&] {
            PressKey(box->windowHandle(), Qt::Key_Tab);
            return box->focusWidget() != first;
        }));
        // Marked as a repeat, yet it has to work now. The focus is on the second of two buttons,
        // so the next one is the first again.
        QKeyEvent repeated(QEvent::KeyPress, Qt::Key_Tab, Qt::NoModifier, "\t", true);
        QApplication::sendEvent(box->windowHandle(), &repeated);
        EXPECT_EQ(box->focusWidget(), first);
        box->close();
    });
    AppMessageBox("?", Box::YesNo, nullptr, {.isSeenFirst = true});
}

TEST(MessageBox, ALetterThatMayLoseSomethingAnswersOnlyAlone) {
    const DoubleClickTime none(0);
    // The letters are sent one right after the other, as in a typed word, and the events they left
    // in the queue are handled before looking at the box.
    const auto isAnsweredBy = [](const QWidget* box, std::initializer_list<Qt::Key> letters) {
        for (const int letter : letters) PressKey(box->windowHandle(), letter);
        QCoreApplication::processEvents();
        return !box->isVisible();
    };
    WhenDialogOpens([&](QWidget* box) {
        // Neither the first nor the last N of such a word may answer, however often it is typed.
        for (int word = 0; word < 5; ++word) ASSERT_FALSE(isAnsweredBy(box, {Qt::Key_N, Qt::Key_A, Qt::Key_N}));
        EXPECT_TRUE(WaitFor([&] { return isAnsweredBy(box, {Qt::Key_N}); }));
    });
    EXPECT_EQ(AppMessageBox("?", Box::YesNoCancel, nullptr, {.isSeenFirst = true}), Button::No);
    WhenDialogOpens([&](QWidget* box) {
        // An arrow key is no letter, so the N before it still counts as typed alone.
        EXPECT_TRUE(WaitFor([&] { return isAnsweredBy(box, {Qt::Key_N, Qt::Key_Down}); }));
    });
    EXPECT_EQ(AppMessageBox("?", Box::YesNo, nullptr, {.isSeenFirst = true}), Button::No);
}

TEST(MessageBox, HelpLeavesTheBoxOpen) {
    QTextBrowser browser;
    // Sends file addresses to the browser object in place of the desktop's program, so its source
    // shows that help was opened.
    QDesktopServices::setUrlHandler("file", &browser, "setSource");
    WhenDialogOpens([&](QWidget* box) {
        // The number of the help button. The box must survive it, or the No below could not be
        // pressed.
        Press(box, 9);
        EXPECT_FALSE(browser.source().isEmpty());
        EXPECT_EQ(Control<QPushButton>(box, Button::No)->text(), "B");
        Press(box, Button::No);
    });
    EXPECT_EQ(AppMessageBox("?", Box::YesNo | Box::Help, nullptr, {.helpTopic = "X.htm", .yes = "A", .no = "B"}),
              Button::No);
    // The handler holds for the whole process and would otherwise stay behind for later tests.
    QDesktopServices::unsetUrlHandler("file");
}

TEST(MessageBox, PressesItsDefaultWhenTheTimeIsOver) {
    WriteProfileInt({"Settings", "ErrorMsgTimeOut"}, 0);  // counts as two seconds
    QString title;
    WhenDialogOpens([&](QWidget* box) {
        // Only listens and presses nothing, so the answer can come from the countdown alone.
        QObject::connect(box, &QWidget::windowTitleChanged, [&](const QString& now) { title = now; });
    });
    EXPECT_EQ(AppMessageBox("?", Box::YesNo | Box::SecondDefault, nullptr, {.caption = "Test", .timeOut = true}),
              Button::No);
    // The last caption: "2sec." came before it, and the tick that presses the button does not
    // write another.
    EXPECT_EQ(title, "Test    1sec.");
}

TEST(MessageBox, WorkersAskInTheWindowThread) {
    int answer = 0;
    // This thread has to handle events while the worker waits for its box. Merely waiting for the
    // worker would block both.
    QEventLoop loop;
    const std::unique_ptr<QThread> worker(QThread::create([&] { answer = AppMessageBox("?", Box::YesNo); }));
    QObject::connect(worker.get(), &QThread::finished, &loop, &QEventLoop::quit);
    WhenDialogOpens([](QWidget* box) {
        EXPECT_EQ(box->thread(), qApp->thread());
        Press(box, Button::Yes);
    });
    worker->start();
    // The end of the worker is reported through this thread's queue, so it is not missed even if
    // it comes before the loop starts.
    loop.exec();
    EXPECT_EQ(answer, Button::Yes);
}

TEST(MessageBox, SpeaksWithoutADisplay) {
    SetHasDisplay(false);
    testing::internal::CaptureStderr();
    EXPECT_EQ(AppMessageBox("一行目"), Button::Ok);
    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // Four lines for five questions: 2 + 2 + 2 + 5 = 11 bytes. The last question finds the input
    // at its end.
    ASSERT_EQ(write(ends[1], "y\nn\nC\nwhat\n", 11), 11);
    const int before = dup(STDIN_FILENO);
    dup2(ends[0], STDIN_FILENO);
    close(ends[0]);
    // With a writing end still open, the last read would wait for more instead of finding the end.
    close(ends[1]);
    for (const auto& [buttons, answer] : {std::pair(Box::YesNo, Button::Yes),
                                          {Box::YesNoCancel, Button::No},
                                          {Box::YesNoCancel, Button::Cancel},
                                          {Box::OkCancel, Button::Cancel},
                                          {Box::YesNo, Button::Closed}})
        EXPECT_EQ(AppMessageBox("消しますか？", buttons), answer);
    dup2(before, STDIN_FILENO);
    close(before);
    // No error: it must add nothing to the output compared below.
    ShowSystemErrorBox({});
    // Each question is followed by a line break of the program's own, since a pipe shows no typed
    // Enter.
    EXPECT_EQ(testing::internal::GetCapturedStderr(),
              "一行目\n消しますか？ [y/N] \n消しますか？ [y/n/C] \n消しますか？ [y/n/C] \n消しますか？ [y/N] \n"
              "入力から読んだ行は回答ではないため、「キャンセル」とします。\n消しますか？ [y/N] \n"
              "回答がないため、「いいえ」とします。\n");
    SetHasDisplay(true);
}
