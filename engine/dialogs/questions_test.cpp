/*
 * Answers the engine's dialogs through their own controls and checks what the caller gets back. An
 * Ask function returns only when its dialog is closed, so each test first hands WhenDialogOpens
 * the steps to carry out and then calls the function. Where a press opens a box or a second dialog
 * in turn, another WhenDialogOpens has to come before that press, or nobody would answer it. The
 * progress dialog does not block, so its tests make one directly, send it keys and clicks and ask
 * cancelled().
 */
#include "engine/dialogs/questions.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QLabel>
#include <QLineEdit>
#include <QMouseEvent>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QWindow>
#include <algorithm>
#include <cstring>

#include "common/archives/key_file.h"
#include "common/files/times.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/session_manager.h"
#include "common/testing/window_tests.h"
#include "engine/dialogs/control_numbers.h"
#include "engine/dialogs/progress.h"

// The password starts as "old" so that the two refusing answers show that they empty it. Skip also
// stands for the round in which the last password was wrong: only then may the dialog hold the
// widget named "wrong".
TEST(EngineDialogs, PasswordAnswers) {
    const struct {
        int button;
        ZelborAnswer answer;
        const char* password;
    } cases[] = {
        {Button::Ok, ZelborYes, "秘密"}, {Button::Cancel, ZelborCancel, ""}, {AskPasswordControl::Skip, ZelborNo, ""}};
    for (const auto& [button, answer, wanted] : cases) {
        std::string password = "old";
        WhenDialogOpens([&, button = button](QWidget* dialog) {
            EXPECT_EQ(dialog->findChild<QWidget*>("wrong") != nullptr, button == AskPasswordControl::Skip);
            auto* field = Control<QLineEdit>(dialog, AskPasswordControl::Password);
            // insert() replaces what is selected, so the field holds just this text afterwards.
            // The line end in it must not become part of the password, which would then fit no
            // archive.
            field->selectAll();
            field->insert("秘密\n");  // a line that was copied from a letter
            Press(dialog, button);
        });
        EXPECT_EQ(AskPassword(nullptr, "a.zip", button == AskPasswordControl::Skip, password), answer);
        EXPECT_EQ(password, wanted);
    }
}

// Both fields are filled in both rounds, so only the choice between them can decide which one is
// returned. A password comes as it is, "secret"; a key file comes as KeyFileMark followed at once
// by the path "/key".
TEST(EngineDialogs, PasswordOrKeyFile) {
    constexpr int passwordField = AskPasswordControl::Password, fileField = 1006, fileChoice = 1008, ok = 1;
    for (const bool byFile : {false, true}) {
        std::string key;
        WhenDialogOpens([&](QWidget* dialog) {
            Control<QLineEdit>(dialog, passwordField)->setText("secret");
            // setText() works on a disabled field too, and this one is disabled as long as the
            // password is the choice.
            Control<QLineEdit>(dialog, fileField)->setText("/key");
            if (byFile) Press(dialog, fileChoice);
            EXPECT_EQ(Control(dialog, fileField)->isEnabled(), byFile);
            Press(dialog, ok);
        });
        EXPECT_EQ(AskPasswordOrKeyFile(nullptr, "a.dgc", false, key), ZelborYes);
        EXPECT_EQ(key, byFile ? std::string(KeyFileMark) + "/key" : "secret");
    }
}

// The order of the rounds matters, as the second one starts with what the first one left in the
// profile. Round one opens masked, is switched to plain text and leaves 1; round two opens in
// plain text, is switched back and leaves 0. The setting is kept although the dialog itself is
// cancelled each time.
TEST(EngineDialogs, PasswordIsMaskedUntilTheUserWantsToSeeIt) {
    std::string password;
    for (bool before : {false, true}) {
        WhenDialogOpens([&](QWidget* dialog) {
            const auto* edit = Control<QLineEdit>(dialog, AskPasswordControl::Password);
            EXPECT_EQ(edit->echoMode() == QLineEdit::Normal, before);
            Press(dialog, AskPasswordControl::Unmask);
            EXPECT_EQ(edit->echoMode() == QLineEdit::Normal, !before);
            dialog->close();
        });
        EXPECT_EQ(AskPassword(nullptr, "a.zip", false, password), ZelborCancel);
        EXPECT_EQ(GetProfileInt({"Zelbor\\Settings", "NotPasswordMask"}), !before);
    }
}

// The limit counts UTF-8 bytes and not letters. With a limit of 8, the three letters 日本語 take 9
// bytes and are refused, while 日本 takes 6 and is accepted.
TEST(EngineDialogs, PasswordThatIsTooLongIsRefused) {
    std::string password;
    WhenDialogOpens([](QWidget* dialog) {
        Control<QLineEdit>(dialog, AskPasswordControl::Password)->setText("日本語");  // nine bytes
        // The message about the length opens within the next press, so its answer has to be
        // prepared before it.
        WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
        Press(dialog, Button::Ok);
        EXPECT_TRUE(dialog->isVisible());
        Control<QLineEdit>(dialog, AskPasswordControl::Password)->setText("日本");
        Press(dialog, Button::Ok);
    });
    EXPECT_EQ(AskPassword(nullptr, "a.zip", false, password, 8), ZelborYes);
    EXPECT_EQ(password, "日本");
}

// Both password dialogs must refuse OK on an empty field with a message and stay open, so that
// ZelborYes comes with a password in any case. The same dialog then accepts one that is typed in.
TEST(EngineDialogs, AnEmptyPasswordIsNoAnswer) {
    const auto ask = [](std::string& password, bool orKeyFile) {
        return orKeyFile ? AskPasswordOrKeyFile(nullptr, "a.dgc", false, password)
                         : AskPassword(nullptr, "a.zip", false, password);
    };
    for (const bool orKeyFile : {false, true}) {
        std::string password;
        WhenDialogOpens([](QWidget* dialog) {
            WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
            Press(dialog, Button::Ok);
            EXPECT_TRUE(dialog->isVisible());
            Control<QLineEdit>(dialog, AskPasswordControl::Password)->setText("秘密");
            Press(dialog, Button::Ok);
        });
        EXPECT_EQ(ask(password, orKeyFile), ZelborYes);
        EXPECT_EQ(password, "秘密");
    }
}

// Each button is tied to its answer. Rename is missing in the table because it opens a second
// dialog, which ANewNameIsNoPathAndDiffers goes through.
TEST(EngineDialogs, OverwriteAnswers) {
    const ZelborItem there{"a/b.txt", 1234, FromUnixTime(0)}, coming{"a/b.txt", 5, NoTime};
    const std::pair<int, ZelborAnswer> cases[] = {{Button::Yes, ZelborYes},
                                                  {Button::No, ZelborNo},
                                                  {OverwriteControl::All, ZelborAll},
                                                  {OverwriteControl::NewerOnly, ZelborNewer},
                                                  {OverwriteControl::Cancel, ZelborCancel},
                                                  {OverwriteControl::RenameAll, ZelborRenameAll}};
    std::string name;
    for (const auto& [button, answer] : cases) {
        WhenDialogOpens([button = button](QWidget* dialog) { Press(dialog, button); });
        EXPECT_EQ(AskOverwrite(nullptr, there, coming, &name), answer) << button;
    }
    // The interval is in milliseconds, so an Enter sent right after the opening surely falls
    // within it and counts as a leftover of the dialog before.
    QApplication::setDoubleClickInterval(1'000'000);
    WhenDialogOpens([](QWidget* dialog) {
        PressKey(dialog->windowHandle(), Qt::Key_Return);
        EXPECT_TRUE(dialog->isVisible()) << "a second Enter for the dialog before";
        EXPECT_FALSE(dialog->findChild<QWidget*>(QString::number(OverwriteControl::Rename)) ||
                     dialog->findChild<QWidget*>(QString::number(OverwriteControl::RenameAll)));
        dialog->close();
    });
    // Without a place for the new name neither of the two renaming buttons may exist, and closing
    // by the title bar counts as cancelling.
    EXPECT_EQ(AskOverwrite(nullptr, there, coming, nullptr), ZelborCancel);
}

// An archive keeps times less exactly than a disk. What was packed and not changed since is no older than its file.
TEST(EngineDialogs, OnlyAnOlderFileIsCalledOld) {
    // The third time below has the same second and is only 81 less in its finer part, 271'917'200
    // against 271'917'281, as if cut to hundreds. A plain comparison would call it older; the
    // dialog must not.
    const ZelborItem there{"a.txt", 1, FromUnixTime(86400, 271'917'281)};
    const struct {
        FileTime time;
        bool isOlder;
    } cases[] = {{FromUnixTime(0), true}, {FromUnixTime(2 * 86400), false}, {FromUnixTime(86400, 271'917'200), false}};
    for (const auto& coming : cases) {
        WhenDialogOpens([=](QWidget* dialog) {
            const QList<QLabel*> labels = dialog->findChildren<QLabel*>();
            const auto says = [&](const char* word) {
                return std::ranges::any_of(labels, [=](const QLabel* label) { return label->text().contains(word); });
            };
            // The two phrases exclude each other, so each case checks both that the right one is
            // there and that the other one is not.
            EXPECT_EQ(says("古い次のファイル"), coming.isOlder);
            EXPECT_EQ(says("新しい次のファイル"), !coming.isOlder);
            for (const QLabel* label : labels)
                EXPECT_TRUE(label->buddy() || !label->text().contains('\n')) << "readers say the facts twice";
            dialog->close();
        });
        AskOverwrite(nullptr, there, {"a.txt", 1, coming.time}, nullptr);
    }
}

// Two dialogs are nested here: the question about overwriting opens the one for the name. The
// inner steps are therefore prepared inside the outer ones, before Rename is pressed.
TEST(EngineDialogs, ANewNameIsNoPathAndDiffers) {
    const ZelborItem item{"a/b.txt", 1, NoTime};
    std::string name;
    WhenDialogOpens([](QWidget* question) {
        WhenDialogOpens([](QWidget* dialog) {
            auto* edit = Control<QLineEdit>(dialog, RenameControl::Name);
            EXPECT_EQ(edit->text(), "b.txt");
            // An unchanged name is refused without a message, so no box is awaited here. Each bad
            // name in the loop brings one, which must be closed before the next is tried.
            Press(dialog, Button::Ok);  // unchanged
            for (const char* bad : {"../c.txt", "..", "/etc/x"}) {
                edit->setText(bad);
                WhenDialogOpens([](QWidget* box) { Press(box, Button::Ok); });
                Press(dialog, Button::Ok);
                EXPECT_TRUE(dialog->isVisible()) << bad;
            }
            // A colon is fine in a file name here, although other systems forbid it.
            edit->setText("c:d.txt");
            Press(dialog, Button::Ok);
        });
        Press(question, OverwriteControl::Rename);
    });
    EXPECT_EQ(AskOverwrite(nullptr, item, item, &name), ZelborRename);
    EXPECT_EQ(name, "c:d.txt");
}

// The limit is 8 bytes. あいう has 9, and a cut after the eighth would split the third letter, so
// only the 6 bytes of あい stay. Blanks and line ends alone give an empty comment, but a line end
// between words is kept.
TEST(EngineDialogs, CommentIsCutBetweenLettersAndBlankOnesAreEmpty) {
    const struct { const char *typed, *kept; } cases[] = {{"あいう", "あい"}, {" \n \n", ""}, {"ab\ncd", "ab\ncd"}};
    for (const auto& [typed, kept] : cases) {
        WhenDialogOpens([typed = typed](QWidget* dialog) {
            Control<QPlainTextEdit>(dialog, CommentControl::Text)->setPlainText(typed);
            // Only a text above the limit brings the question whether to cut it. Awaiting a box
            // for the shorter ones would leave steps behind that no dialog takes.
            if (strlen(typed) > 8) WhenDialogOpens([](QWidget* box) { Press(box, Button::Yes); });  // cuts it
            Press(dialog, Button::Ok);
        });
        EXPECT_EQ(AskComment(nullptr, "a.zip", "old", 8), kept);
    }
}

// A Qt text field gives back "\n" for "\r\n" and an ordinary blank for the no-break space.
// Returning the field's text would thus change a comment that nobody edited, and the archive with
// it.
TEST(EngineDialogs, ACommentThatWasOnlyReadStaysAsItWas) {
    const std::string old = "first\r\nsecond\u00A0line";
    WhenDialogOpens([](QWidget* dialog) { Press(dialog, Button::Ok); });
    EXPECT_EQ(AskComment(nullptr, "a.zip", old, 100), old);
}

// The four bytes read as 日本 in page 932, which the dialog must find by itself and show in its
// sample. The user's choice still wins: 65001 is returned although these bytes are no valid UTF-8.
// findData() gives -1 for a page that is not in the list.
TEST(EngineDialogs, CodePageShowsHowTheNameReads) {
    WhenDialogOpens([](QWidget* dialog) {
        auto* list = Control<QComboBox>(dialog, CodePageControl::List);
        EXPECT_EQ(list->currentData(), 932);
        EXPECT_EQ(dialog->findChild<QTextEdit*>("sample")->toPlainText(), "日本");
        for (const int page : {720, 1253, 1254, 1255, 1256, 1257, 20866}) EXPECT_GE(list->findData(page), 0) << page;
        list->setCurrentIndex(list->findData(65001));
        Press(dialog, Button::Ok);
    });
    EXPECT_EQ(AskCodePage(nullptr, "\x93\xFA\x96\x7B"), 65001);
}

// tell() wins over each later setStatus(), even one that comes with a text of its own.
TEST(EngineDialogs, ProgressKeepsWhatWasToldInItWhateverTheWorkSays) {
    ProgressDialog dialog(nullptr, ProgressKind::Create);
    dialog.tell("after this work");
    dialog.setStatus("working", true);
    const auto* phase = qobject_cast<QLabel*>(Control(&dialog, ProgressControl::Phase));
    ASSERT_TRUE(phase);
    EXPECT_EQ(phase->text(), "after this work");
}

TEST(EngineDialogs, ProgressHoldsTheLogoutOfGnomeUntilCancelled) {
    const OwnSessionBus session;
    SessionManager manager(session);
    // The variable is there only while the dialog is made, so the desktop has to be recognised by
    // then.
    qputenv("XDG_CURRENT_DESKTOP", "ubuntu:GNOME");
    ProgressDialog dialog(nullptr, ProgressKind::Create);
    qunsetenv("XDG_CURRENT_DESKTOP");
    EXPECT_TRUE(WaitFor([&] { return !manager.holds.empty(); }));
    // The dialog still exists after this. The hold must go because of the cancelling and not only
    // with the destructor. Both changes arrive over the bus, hence the waiting.
    dialog.reject();
    EXPECT_TRUE(WaitFor([&] { return manager.holds.empty(); }));
}

// The window may open while somebody types in his editor, and Esc there closes a list of words.
TEST(EngineDialogs, ProgressIsNotCancelledByAnEscThatWasMeantForAnotherProgram) {
    const int usual = QApplication::doubleClickInterval();
    QApplication::setDoubleClickInterval(1'000'000);
    ProgressDialog unseen(nullptr, ProgressKind::Create);
    unseen.show();
    // This Esc comes within the interval after the window appeared, so it is taken as meant for
    // whatever had the keyboard before. A click on the button is aimed at this window and must
    // count at once.
    PressKey(unseen.windowHandle(), Qt::Key_Escape);
    EXPECT_FALSE(unseen.cancelled());
    const auto* const button = unseen.findChild<QPushButton*>();
    const QPoint place = button->mapTo(&unseen, button->rect().center());
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        // buttons() tells what is held after the event: the left button at the press, none at the
        // release.
        const Qt::MouseButtons held = type == QEvent::MouseButtonPress ? Qt::LeftButton : Qt::NoButton;
        QMouseEvent click(type, place, unseen.mapToGlobal(place), Qt::LeftButton, held, Qt::NoModifier);
        QApplication::sendEvent(unseen.windowHandle(), &click);
    }
    EXPECT_TRUE(unseen.cancelled()) << "with small archives each window is gone after a moment";
    QApplication::setDoubleClickInterval(200);
    ProgressDialog seen(nullptr, ProgressKind::Create);
    seen.show();
    EXPECT_TRUE(WaitFor([&] {
        // The last argument marks the key as repeating by itself. WaitFor sends one after another,
        // so a dialog that waited for a pause in the typing would not be cancelled while the key
        // is held; it has to count from its opening.
        QKeyEvent held(QEvent::KeyPress, Qt::Key_Escape, Qt::NoModifier, {}, true);
        QApplication::sendEvent(seen.windowHandle(), &held);
        return seen.cancelled();
    })) << "who wants to stop the work makes no pause";
    QApplication::setDoubleClickInterval(usual);
}

TEST(EngineDialogs, ProgressCancelsOnlyWhileItMay) {
    ProgressDialog dialog(nullptr, ProgressKind::Extract);
    // A QProgressBar counts in int, so a total of 2^50 bytes has to be scaled down before it gets
    // there.
    dialog.setTotal(uint64_t{1} << 50);
    dialog.setPosition(uint64_t{1} << 49);
    dialog.show();
    dialog.setStatus("ワークファイルの書き戻し中...", false);
    // Closing a QDialog ends in reject(), which must not count while cancelling is forbidden, not
    // even later when setStatus() allows it again.
    dialog.close();
    EXPECT_FALSE(Control(&dialog, 2)->isEnabled());
    EXPECT_FALSE(dialog.cancelled());
    dialog.setStatus({}, true);
    ASSERT_TRUE(WaitFor([&] { return dialog.focusWidget(); }));
    // Whatever has the focus at first must not be the cancel button, as Enter or a blank would
    // then press it. Only after the focus is moved there on purpose does Enter cancel, and then
    // the button is disabled while the dialog stays.
    QWidget* const typedInto = dialog.focusWidget();
    for (const int key : {Qt::Key_Return, Qt::Key_Space}) PressKey(typedInto, key);
    EXPECT_FALSE(dialog.cancelled()) << "by what was typed for the window below";
    Control(&dialog, 2)->setFocus();
    ASSERT_TRUE(WaitFor([&] { return Control(&dialog, 2)->hasFocus(); }));
    PressKey(Control(&dialog, 2), Qt::Key_Return);
    EXPECT_TRUE(dialog.cancelled());
    EXPECT_TRUE(dialog.isVisible());
    EXPECT_FALSE(Control(&dialog, 2)->isEnabled());
}
