/*
 * Drives the password dialog as a user would, and checks the generator on its own. A handler is
 * given to WhenDialogOpens() before the call that opens the dialog; it finds the controls by the
 * number that is their object name and presses them until the dialog closes, and only then does
 * the call return its answer. saidAfter() does the same one level deeper, for boxes on top of the
 * dialog.
 */
#include "app/security/password_dialog.h"

#include <gtest/gtest.h>

#include <QClipboard>
#include <QPushButton>
#include <set>

#include "app/core/scripted_user.h"
#include "app/security/password_generator.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

namespace {

template <typename Control>
Control* control(QWidget* dialog, int number) {
    return dialog->findChild<Control*>(QString::number(number));
}

void press(QWidget* dialog, int number) {
    control<QAbstractButton>(dialog, number)->click();
}

// What the box says that the press brings up; it gets the answer.
QString saidAfter(QWidget* dialog, int number, int answer = Button::Ok) {
    // The handler refers to locals of this function, so the box must open and close within
    // press().
    QString said;
    WhenDialogOpens([&](QWidget* box) {
        said = box->accessibleDescription();
        press(box, answer);
    });
    press(dialog, number);
    return said;
}

}  // namespace

TEST(PasswordGenerator, TakesOnlyTheKindsThatAreWanted) {
    const std::string digits = GeneratePassword(PasswordDigits, 64);
    EXPECT_EQ(digits.size(), 64u);
    EXPECT_EQ(digits.find_first_not_of("0123456789"), std::string::npos);
    const std::string all = GeneratePassword(AllPasswordCharacters, 128);
    EXPECT_GT(std::set<char>(all.begin(), all.end()).size(), 20u);
    EXPECT_NE(all, GeneratePassword(AllPasswordCharacters, 128));
    EXPECT_EQ(GeneratePassword(0, 8), "");
}

TEST(NewPassword, IsTypedTwiceAndFitsTheMethod) {
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 0);
    WhenDialogOpens([](QWidget* dialog) {
        auto *field = control<QLineEdit>(dialog, 1006), *confirm = control<QLineEdit>(dialog, 1081);
        EXPECT_EQ(saidAfter(dialog, 1), Tr(Str::EnterPassword));
        // 129 is one past the 128 that the message names. The 100 below passes that limit and
        // meets only the question about 99, where No keeps the dialog open for the next step.
        field->setText(QString(129, 'x'));
        EXPECT_TRUE(saidAfter(dialog, 1).contains("128"));
        field->setText(QString(100, 'x'));
        confirm->setText(field->text());
        EXPECT_TRUE(saidAfter(dialog, 1, Button::No).contains("99")) << "others could not open the archive";
        field->setText("x ");
        confirm->setText("x ");
        EXPECT_TRUE(saidAfter(dialog, 1, Button::No).contains("空白")) << "copied along, and typed by nobody";
        press(dialog, 1690);
        field->setText("é");
        confirm->clear();
        EXPECT_EQ(saidAfter(dialog, 1), Tr(Str::EnterPasswordAgain).trimmed());
        confirm->setText("y");
        EXPECT_EQ(saidAfter(dialog, 1), Tr(Str::WrongPassword));
        field->clear();
        field->insert("パス\"1\r\n");  // a line that was copied from a letter
        // Lacks the line end that the first field was given, so that must be gone by the time the
        // two are compared.
        confirm->setText("パス\"1");
        press(dialog, 1692);
        EXPECT_TRUE(saidAfter(dialog, 1, Button::Yes).contains("Windows")) << "where it would become other bytes";
    });
    const auto answer = AskNewPassword(nullptr, "a.zip", ArchiveTypeCode::Zip, {.method = "AES256"});
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->text, "パス\"1");
    // AES256 was proposed, so this value comes from what was done inside the dialog.
    EXPECT_EQ(answer->method, "AES128");
}

TEST(NewPassword, IsNotLostWhenItWasGenerated) {
    QApplication::clipboard()->clear();
    WhenDialogOpens([](QWidget* dialog) {
        press(dialog, 1900);
        EXPECT_EQ(control<QLineEdit>(dialog, 1006)->text().size(), 16);
        EXPECT_EQ(saidAfter(dialog, 1, Button::No), Tr(Str::PasswordNotOnClipboardQuestion));
        // No was the answer above, so the dialog is still open; after this press no answer is
        // lined up for another question.
        press(dialog, 1900);
        press(dialog, 1);
    });
    const auto answer = AskNewPassword(nullptr, "a.7z", ArchiveTypeCode::SevenZip, {.encryptNames = true});
    ASSERT_TRUE(answer);
    EXPECT_EQ(ToQString(answer->text), QApplication::clipboard()->text());
    EXPECT_TRUE(GeneratedPasswordIsOnClipboard()) << "the program must stay until it has been pasted";
    // Other text replaces the generated one, so a clipboard that is merely filled does not count.
    CopySecret("another");
    EXPECT_FALSE(GeneratedPasswordIsOnClipboard());
    EXPECT_TRUE(answer->encryptNames);
    EXPECT_EQ(answer->method, "");
    ScriptedUser closes;
    EXPECT_FALSE(AskNewPassword(nullptr, "", ArchiveTypeCode::Dgca, {}));
}
