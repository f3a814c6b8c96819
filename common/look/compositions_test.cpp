#include "common/look/compositions.h"

#include <gtest/gtest.h>

#include <QAbstractItemView>
#include <QApplication>
#include <QCompleter>
#include <QInputMethodEvent>
#include <QLineEdit>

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

bool takesCompositions(QWidget& field) {
    QInputMethodQueryEvent question(Qt::ImEnabled);
    QApplication::sendEvent(&field, &question);
    return question.value(Qt::ImEnabled).toBool();
}

}  // namespace

TEST(Compositions, ComeOnceAndNotIntoTheNextField) {
    KeepCompositionsInPlace();
    QLineEdit folder("/home/"), next("/home/授業");
    next.selectAll();
    compose(folder, "しけん");
    commit(folder, "しけん");
    compose(next, "");  // IBus clears the composition before it sends the text
    commit(next, "しけん");
    EXPECT_EQ("/home/しけん", folder.text());
    EXPECT_EQ("/home/授業", next.text());

    for (int word = 0; word < 2; ++word) {
        compose(next, "はな");
        commit(next, "はな");
    }
    for (int blank = 0; blank < 2; ++blank) commit(next, "　");  // never shown as a composition
    EXPECT_EQ("はなはな　　", next.text());
}

TEST(Compositions, DoNotChangeWhatIsOnlyRead) {
    KeepCompositionsInPlace();
    TextPane question("削除しますか？");
    QLineEdit folder("/home"), written;
    folder.setReadOnly(true);
    for (QWidget* field : {static_cast<QWidget*>(&question), static_cast<QWidget*>(&folder)}) {
        EXPECT_FALSE(takesCompositions(*field));
        commit(*field, "はい");
    }
    EXPECT_EQ("削除しますか？", question.toPlainText());
    EXPECT_EQ("/home", folder.text());
    EXPECT_TRUE(takesCompositions(written));
}

TEST(Compositions, AreNotInterruptedByAListOfNames) {
    KeepCompositionsInPlace();
    QCompleter names(QStringList{"原稿1.zip", "原稿2.zip"});
    QLineEdit field;
    field.setCompleter(&names);
    field.show();
    compose(field, "げんこう");
    commit(field, "原稿");
    EXPECT_FALSE(names.popup()->isVisible());
    EXPECT_EQ("原稿", field.text());
}
