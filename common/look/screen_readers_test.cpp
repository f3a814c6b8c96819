/*
 * Checks what a screen reader is told while password fields, trees, labelled rows and dialogs are
 * used. The fixture switches Qt's accessibility on and installs a handler that appends focus
 * changes and text edits to one global list. A test acts on real widgets, then takes the list as
 * one string, which also empties it for the next step. The dialog test asks the accessible
 * interface directly instead and shows no window.
 */
#include "common/look/screen_readers.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QCheckBox>
#include <QComboBox>
#include <QDialog>
#include <QGroupBox>
#include <QLabel>
#include <QLineEdit>
#include <QSlider>
#include <QTreeWidget>
#include <QVBoxLayout>

#include "common/look/controls.h"
#include "common/testing/qt_insides.h"
#include "common/testing/window_tests.h"

namespace {

// Global, because Qt takes the handler as a plain function pointer, which can carry no state.
QStringList heard;

void hear(QAccessibleEvent* event) {
    if (event->type() == QAccessible::Focus)
        heard << event->accessibleInterface()->text(QAccessible::Name);
    else if (event->type() == QAccessible::TextInserted)
        heard << "+" + static_cast<QAccessibleTextInsertEvent*>(event)->textInserted();
    else if (event->type() == QAccessible::TextRemoved)
        heard << "-" + static_cast<QAccessibleTextRemoveEvent*>(event)->textRemoved();
}

// A reader that notes what it is told.
class ScreenReaders : public testing::Test {
protected:
    ScreenReaders() {
        m_readers.setActive(true);
        QAccessible::installUpdateHandler(hear);
        CorrectWhatReadersHear();
        // Last, so that nothing reported during the setup counts.
        heard.clear();
    }
    // A handler left in place would go on filling the list after the test.
    ~ScreenReaders() override {
        QAccessible::installUpdateHandler(nullptr);
        m_readers.setActive(false);
    }

    // An empty name still leaves its separating space in the result.
    static std::string takeHeard() { return std::exchange(heard, {}).join(" ").toStdString(); }

private:
    QPlatformAccessibility& m_readers = *QGuiApplicationPrivate::platform_integration->accessibility();
};

}  // namespace

TEST_F(ScreenReaders, HearNoLetterOfAPassword) {
    QLineEdit* const field = PasswordField();
    const std::unique_ptr<QLineEdit> owned(field);
    field->insert("secret");
    field->backspace();
    // The length may be heard, the letters not: six signs for "secret", one for the backspace.
    EXPECT_EQ(takeHeard(), "+●●●●●● -●");
    field->setEchoMode(QLineEdit::Normal);  // the user wants it readable
    field->insert("s");
    EXPECT_EQ(takeHeard(), "+s");
}

TEST_F(ScreenReaders, HearWhereTheKeyboardStands) {
    QWidget window;
    auto* column = new QVBoxLayout(&window);
    auto* const field = new QLineEdit;
    auto* const tree = new QTreeWidget;
    for (const char* name : {"first", "second"}) new QTreeWidgetItem(tree, {name});
    column->addWidget(field);
    column->addWidget(tree);
    window.show();
    window.activateWindow();
    field->setFocus();
    ASSERT_TRUE(WaitFor([&] { return field->hasFocus(); }));
    // Drops what the activation and the first focus reported.
    heard.clear();

    tree->setCurrentItem(tree->topLevelItem(1));
    EXPECT_EQ(takeHeard(), "") << "the user types in the field";
    // Focus on the tree names its current entry, not the tree.
    tree->setFocus();
    EXPECT_EQ(takeHeard(), "second");
    tree->setCurrentItem(tree->topLevelItem(0));
    EXPECT_EQ(takeHeard(), "first");
}

TEST_F(ScreenReaders, HearTheNameOfEveryField) {
    QGroupBox group("&Folder");
    auto* const column = new QVBoxLayout(&group);
    // Each row is a widget of its own, so the group box is the grandparent of a field, not its
    // parent.
    const auto addRow = [&](std::initializer_list<QWidget*> parts) {
        auto* const row = new QWidget;
        auto* const places = new QHBoxLayout(row);
        for (QWidget* part : parts) places->addWidget(part);
        column->addWidget(row);
    };
    auto* const path = new QLineEdit;
    auto* const list = new QComboBox;
    auto* const slider = new QSlider;
    auto* const label = new QLabel("&Own");
    auto* const labelled = new QLineEdit;
    label->setBuddy(labelled);
    addRow({path});
    addRow({new QCheckBox("&Limit"), list});
    addRow({new QLabel("Speed"), slider});
    addRow({label, labelled});
    group.show();
    group.activateWindow();
    ASSERT_TRUE(WaitFor([&] { return group.isActiveWindow(); }));
    heard.clear();
    for (QWidget* field : std::initializer_list<QWidget*>{slider, path, labelled, list}) field->setFocus();
    // The slider takes the label before it in its row, the lone path the title of the group, and
    // `labelled` its buddy. The list stands behind a check box and has no name, hence the space at
    // the end; the text of the box becomes its description.
    EXPECT_EQ(takeHeard(), "Speed Folder Own ");
    EXPECT_EQ(list->accessibleDescription(), "Limit");
}

TEST_F(ScreenReaders, HearTheQuestionOfADialog) {
    QDialog dialog;
    auto* const column = new QVBoxLayout(&dialog);
    auto* const question = new TextPane("Replace 'a.txt'?");
    auto* const facts = new QLabel("70 bytes");
    facts->setBuddy(question);
    column->addWidget(question);
    column->addWidget(facts);
    EXPECT_EQ(QAccessible::queryAccessibleInterface(&dialog)->text(QAccessible::Description).toStdString(),
              "Replace 'a.txt'?\n70 bytes");
    // A label that is just a unit makes no question.
    QDialog settings;
    new QLabel("%", &settings);
    EXPECT_EQ(QAccessible::queryAccessibleInterface(&settings)->text(QAccessible::Description), "");
}
