/*
 * Plays an input method by sending its events straight to fields, and checks what the
 * application-wide filter lets through. Each test installs the filter, which happens only once, so
 * it keeps its memory of the last composition from one test to the next. A word normally comes as
 * compose() and then commit(); an empty compose() stands for a composition that was cleared, and
 * the order of these events decides whether a later text is taken or dropped.
 */
#include "common/look/compositions.h"

#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QComboBox>
#include <QCompleter>
#include <QInputMethodEvent>
#include <QKeyEvent>
#include <QLineEdit>
#include <QPointer>
#include <QSpinBox>
#include <QValidator>
#include <QWindow>

#include "common/look/controls.h"

namespace {

void compose(QWidget& field, const QString& text) {
    QInputMethodEvent shown(text, {});
    QApplication::sendEvent(&field, &shown);
}

void commit(QWidget& field, const QString& text) {
    QInputMethodEvent taken;
    taken.setCommitString(text);
    QApplication::sendEvent(&field, &taken);
}

// The filter answers false itself for fields that want no input method; otherwise the field
// answers.
bool takesCompositions(QWidget& field) {
    QInputMethodQueryEvent question(Qt::ImEnabled);
    QApplication::sendEvent(&field, &question);
    return question.value(Qt::ImEnabled).toBool();
}

}  // namespace

TEST(Compositions, ComeOnceAndNotIntoTheNextField) {
    KeepCompositionsInPlace();
    QLineEdit folder("/home/"), next("/home/授業");
    // With everything selected, a text that slipped through would replace the whole path.
    next.selectAll();
    compose(folder, "しけん");
    commit(folder, "しけん");
    compose(next, "");  // IBus clears the composition before it sends the text
    commit(next, "しけん");
    EXPECT_EQ("/home/しけん", folder.text());
    EXPECT_EQ("/home/授業", next.text());

    // The same word twice is no repetition by IBus: composing it anew makes the filter forget the
    // one taken before.
    for (int word = 0; word < 2; ++word) {
        compose(next, "はな");
        commit(next, "はな");
    }
    for (int blank = 0; blank < 2; ++blank) commit(next, "　");  // never shown as a composition
    EXPECT_EQ("はなはな　　", next.text());
}

TEST(Compositions, StayWhenAnotherWindowTakesTheInputMethod) {
    KeepCompositionsInPlace();
    QLineEdit name, other;
    // The filter heeds this change of focus only at a window, not at a widget, so the field needs
    // a window of its own.
    name.winId();  // makes its window
    QFocusEvent change(QEvent::FocusAboutToChange);
    compose(name, "かわ");
    compose(name, "");  // IBus drops it before the window hears that it loses the keyboard
    QApplication::sendEvent(name.windowHandle(), &change);
    EXPECT_EQ("かわ", name.text());
    commit(name, "かわ");  // it may still send it, late
    EXPECT_EQ("かわ", name.text());

    compose(other, "かわ");
    compose(other, "");  // Esc
    // Sent to the widget, not to its window, so the dropped word is not put back.
    QApplication::sendEvent(&other, &change);
    EXPECT_EQ("", other.text());

    compose(name, "やま");
    compose(name, "");  // Backspace
    // A key ends the short time in which a dropped word still counts as lost to another window. So
    // the change of focus brings nothing back, and the late commit is refused as rejected.
    QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
    QApplication::sendEvent(&name, &enter);  // a question opens
    QApplication::sendEvent(name.windowHandle(), &change);
    commit(name, "やま");  // Qt still remembers it
    EXPECT_EQ("かわ", name.text());
    // Composed again, the word is wanted after all, and the filter forgets that it was rejected.
    compose(name, "やま");
    commit(name, "やま");
    EXPECT_EQ("かわやま", name.text());
}

TEST(Compositions, DoNotChangeWhatIsOnlyRead) {
    KeepCompositionsInPlace();
    TextPane question("削除しますか？");
    QLineEdit folder("/home"), written;
    folder.setReadOnly(true);
    for (QWidget* field : {static_cast<QWidget*>(&question), static_cast<QWidget*>(&folder)}) {
        EXPECT_FALSE(takesCompositions(*field));
        // Sent although input methods are off here: the filter has to stop the text by itself.
        commit(*field, "はい");
    }
    EXPECT_EQ("削除しますか？", question.toPlainText());
    EXPECT_EQ("/home", folder.text());
    EXPECT_TRUE(takesCompositions(written));
}

// They would be digits of full width, which these fields refuse.
TEST(Compositions, AreOffWhereNumbersAreTyped) {
    KeepCompositionsInPlace();
    QSpinBox count;
    QLineEdit port, name;
    QComboBox size;
    size.setEditable(true);
    port.setValidator(new QIntValidator(1, UINT16_MAX, &port));
    size.setValidator(port.validator());
    // This field has a validator as well, but one that accepts letters. So it is what the
    // validator refuses that counts, not that there is one.
    DropLineBreaks(&name);
    for (QWidget* field : {static_cast<QWidget*>(&count), static_cast<QWidget*>(&port), static_cast<QWidget*>(&size)})
        EXPECT_FALSE(takesCompositions(*field));
    EXPECT_TRUE(takesCompositions(name));
}

TEST(Compositions, AreNotCompletedFromOtherNames) {
    KeepCompositionsInPlace();
    for (const auto mode : {QCompleter::PopupCompletion, QCompleter::InlineCompletion}) {
        QComboBox name;
        name.setEditable(true);
        name.addItems({"原稿1.zip", "原稿2.zip"});
        name.clearEditText();
        name.completer()->setCompletionMode(mode);
        // The filter takes the completer away and deletes it later, and its list may go with it.
        const QPointer<QWidget> list = name.completer()->popup();
        name.show();
        QApplication::setActiveWindow(&name);
        name.setFocus();
        compose(name, "げん");
        // Both names begin with this letter; inline completion would have added the rest of one.
        commit(name, "原");
        EXPECT_FALSE(list && list->isVisible());
        EXPECT_EQ("原", name.currentText());
    }
}

TEST(Compositions, MayBeginWhileAListOfNamesIsOpen) {
    KeepCompositionsInPlace();
    QComboBox name;
    name.setEditable(true);
    name.addItems({"a1.zip", "a2.zip"});
    name.completer()->setCompletionMode(QCompleter::PopupCompletion);
    name.show();
    name.setEditText("a");
    // Setting the text from code opens no list, as typing would, so it is opened by hand.
    name.completer()->setCompletionPrefix("a");
    name.completer()->complete();
    const QPointer<QWidget> list = name.completer()->popup();
    ASSERT_TRUE(list->isVisible());
    // The filter sees this event at the list, which is no field, and again at the field, whose
    // completer it then detaches. That one is still at work on the event, which is why its
    // deletion has to wait.
    compose(*list, "げん");  // which hands it on to the field
    EXPECT_FALSE(list && list->isVisible());
    EXPECT_FALSE(name.completer());
}
