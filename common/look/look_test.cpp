/*
 * Puts the program's look in place with ApplyLook, then builds real widgets, sends them keys,
 * clicks and wheel turns, and reads back colours, sizes, focus and what a screen reader would
 * hear. Further tests cover where dialogs open, how they fit the screen and which help page comes
 * up. The style, the palette and the desktop's last wish belong to the whole program and stay from
 * one test to the next, so the order of the tests matters.
 */
#include "common/look/look.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QApplication>
#include <QCheckBox>
#include <QComboBox>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusVariant>
#include <QDBusVirtualObject>
#include <QDesktopServices>
#include <QDialog>
#include <QGroupBox>
#include <QIcon>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <QMenu>
#include <QMouseEvent>
#include <QProxyStyle>
#include <QPushButton>
#include <QRadioButton>
#include <QScreen>
#include <QScrollArea>
#include <QTextBrowser>
#include <QThread>
#include <QTreeView>
#include <QVBoxLayout>
#include <QWheelEvent>

#include "common/look/controls.h"
#include "common/settings/profile.h"
#include "common/testing/own_session_bus.h"
#include "common/testing/window_tests.h"

namespace {

// A desktop that wants it dark, and is still starting when it is asked first.
class Portal : public QDBusVirtualObject {
public:
    QString introspect(const QString&) const override { return {}; }
    bool handleMessage(const QDBusMessage& message, const QDBusConnection& bus) override {
        // Returning true without a reply claims the call but leaves the asker waiting. DesktopWish
        // then runs into its time limit, gets NoReply and asks a second time in the background.
        // False would make Qt send an error at once, and that second question would never come.
        if (!std::exchange(m_hasStarted, true)) return true;
        // Dark (1) is wrapped in two variants, so that the loop in DesktopWish::unwrapped has to
        // go round twice.
        const QVariant dark = QVariant::fromValue(QDBusVariant(1u));
        return bus.send(message.createReply(QVariant::fromValue(QDBusVariant(dark))));
    }

private:
    bool m_hasStarted = false;
};

// As GNOME has it.
template <class Box>
class TakesEnter : public Box {
public:
    using Box::Box;

private:
    // Key events start out accepted, so an empty handler ends the key here and the dialog never
    // sees it, unless the filter of LookStyle steps in before.
    void keyPressEvent(QKeyEvent*) override {}
};

}  // namespace

// Stands first, because a program asks the desktop only once.
TEST(Look, FollowsTheDesktop) {
    const OwnSessionBus session;

    const QString path = "/org/freedesktop/portal/desktop";
    QThread thread;
    Portal portal;
    // ApplyLook blocks the test's thread while it waits for the desktop, so the portal takes the
    // question in a thread of its own.
    portal.moveToThread(&thread);
    thread.start();
    QDBusConnection desktop = QDBusConnection::connectToBus(session.address, "desktop");
    // Both must be in place before ApplyLook, and the object before the name, so that whoever
    // finds the service also finds something at the path.
    ASSERT_TRUE(desktop.registerVirtualObject(path, &portal) &&
                desktop.registerService("org.freedesktop.portal.Desktop"));
    ApplyLook();
    // The second answer arrives through the event loop, after ApplyLook has returned; until then
    // the wish is still NoWish.
    EXPECT_TRUE(WaitFor(IsDarkMode));

    QDBusMessage change = QDBusMessage::createSignal(path, "org.freedesktop.portal.Settings", "SettingChanged");
    // The slot drops signals that don't have exactly group, key and value. 2 stands for Light.
    change << "org.freedesktop.appearance"
           << "color-scheme" << QVariant::fromValue(QDBusVariant(2u));
    desktop.send(change);
    EXPECT_TRUE(WaitFor([] { return !IsDarkMode(); }));
    // The slot stores the wish and calls ApplyLook in one go, so the palette has changed too by
    // the time the wait is over.
    EXPECT_NE(QApplication::palette().color(QPalette::Window), QColor(32, 32, 32));

    thread.quit();
    // The thread must have ended before portal and thread are destroyed at the end of the test; Qt
    // aborts when a running QThread is destroyed.
    thread.wait();
}

// Without a desktop Select is such a key; in GNOME Return is one, too.
TEST(Look, GroupBoxesLeaveKeysThatPressButtonsToTheirDialog) {
    struct Dialog : QDialog {
        int key = 0;
        void keyPressEvent(QKeyEvent* event) override { key = event->key(); }
    };
    ApplyLook();
    Dialog dialog;
    QGroupBox group(&dialog);
    QWidget field(&group);
    dialog.show();
    QKeyEvent press(QEvent::KeyPress, Qt::Key_Select, Qt::NoModifier);
    // A plain QWidget ignores the key, so it climbs to the group. The filter sees a group without
    // the focus, ignores the event and returns true: the group's own handler is skipped, and Qt
    // offers the key to the dialog next.
    QApplication::sendEvent(&field, &press);
    EXPECT_EQ(dialog.key, Qt::Key_Select);
}

TEST(Look, DarkOrLightFollowsTheSettings) {
    const struct {
        int sysColor, always;
        bool dark;
    } cases[] = {{1, 1, true}, {1, 0, false}, {1, -1, false}, {0, 1, false}, {-1, 1, false}, {2, 1, true}};
    for (const auto& [sysColor, always, dark] : cases) {
        WriteProfileInt({"Option", "SysColor"}, sysColor);
        WriteProfileInt({"Option", "AllWaysDarkMode"}, always);
        // IsDarkMode reads the settings afresh at each call, but palette and icons change only
        // here.
        ApplyLook();
        EXPECT_EQ(IsDarkMode(), dark) << sysColor << " " << always;
        const QPalette palette = QApplication::palette();
        EXPECT_EQ(palette.color(QPalette::Window) == QColor(32, 32, 32), dark);
        EXPECT_EQ(palette.color(QPalette::Base) == QColor(25, 25, 25), dark);
        EXPECT_EQ(palette.color(QPalette::WindowText) == QColor(Qt::white), dark);
        EXPECT_FALSE(QIcon::fromTheme("dialog-error").isNull());
    }
}

TEST(Look, OwnColoursAreForListsOnly) {
    const auto listColor = [](QPalette::ColorRole role) {
        QTreeView tree;
        // The tree is never shown, so it has to be polished by hand before it has the palette of
        // its class.
        tree.ensurePolished();
        return tree.palette().color(role);
    };
    WriteProfileInt({"Option", "SysColor"}, 0);
    // Red is the low byte: 0x0000FF & 0xFF gives 255 for red, and 0xFF0000 >> 16 gives 255 for
    // blue.
    WriteProfileInt({"Settings", "ForeColor"}, 0x0000FF);  // red
    WriteProfileInt({"Settings", "BackColor"}, 0xFF0000);  // blue
    ApplyLook();
    EXPECT_EQ(listColor(QPalette::Text), QColor(Qt::red));
    EXPECT_EQ(listColor(QPalette::Base), QColor(Qt::blue));
    EXPECT_NE(QApplication::palette().color(QPalette::Base), QColor(Qt::blue));
    WriteProfileInt({"Option", "SysColor"}, 1);
    for (int dark : {0, 1}) {
        WriteProfileInt({"Option", "AllWaysDarkMode"}, dark);
        ApplyLook();
        // Back with the usual colours, the blue of the lists must not linger, in the light look or
        // in the dark one.
        EXPECT_EQ(listColor(QPalette::Base), QApplication::palette().color(QPalette::Base));
    }
}

TEST(Look, EnterPressesTheDefaultButtonFromABox) {
    ApplyLook();
    QDialog dialog;
    TakesEnter<QGroupBox> group(&dialog);
    TakesEnter<QCheckBox> box(&group);
    TakesEnter<QComboBox> list(&group);
    QPushButton ok(&dialog);
    ok.setDefault(true);
    QObject::connect(&ok, &QPushButton::clicked, &dialog, &QDialog::accept);
    for (QWidget* part : std::initializer_list<QWidget*>{&box, &list}) {
        // Opening sets the result back to 0, so the second round can't pass on the Accepted of the
        // first.
        dialog.open();
        // Box, list and group would each swallow Return. The filter passes it up from the part,
        // then from the group, until the dialog presses its default button.
        PressKey(part, Qt::Key_Return);
        EXPECT_EQ(dialog.result(), QDialog::Accepted);
    }
}

TEST(Look, AClickOnlySelectsAlsoOnDesktopsWhereItOpensFiles) {
    struct OpeningStyle : QProxyStyle {
        int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                      QStyleHintReturn* more) const override {
            return hint == SH_ItemView_ActivateItemOnSingleClick ? 1
                                                                 : QProxyStyle::styleHint(hint, option, widget, more);
        }
    };
    ApplyLook();
    // LookStyle is hidden in look.cpp, so it is reached through its public base class.
    auto* look = qobject_cast<QProxyStyle*>(QApplication::style());
    ASSERT_NE(look, nullptr);
    // LookStyle answers this hint with 0 before it asks its base, so the 1 from below must not get
    // through.
    look->setBaseStyle(new OpeningStyle);
    QListWidget list;
    list.addItem("entry");
    list.show();
    int opened = 0;
    QObject::connect(&list, &QListWidget::itemActivated, [&] { ++opened; });
    const QPointF entry = list.visualItemRect(list.item(0)).center();
    for (const QEvent::Type type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
        QMouseEvent click(type, entry, list.viewport()->mapToGlobal(entry), Qt::LeftButton, Qt::NoButton, {});
        QApplication::sendEvent(list.viewport(), &click);
    }
    EXPECT_EQ(opened, 0);
    // ApplyLook keeps a LookStyle that is already set, so without this the later tests would still
    // run on OpeningStyle.
    look->setBaseStyle(nullptr);
}

TEST(Look, EnterReachesTheFieldOfAList) {
    ApplyLook();
    QComboBox list;
    // The filter lets go of an editable list before it looks for Enter; otherwise the key would go
    // to the parent and never reach the field.
    list.setEditable(true);
    bool isEntered = false;
    QObject::connect(list.lineEdit(), &QLineEdit::returnPressed, [&] { isEntered = true; });
    PressKey(&list, Qt::Key_Return);  // the list has the focus, not its field
    EXPECT_TRUE(isEntered);
}

TEST(Look, TheWheelChoosesNothingFromAClosedList) {
    ApplyLook();
    QComboBox list;
    list.addItems({"here", "there"});
    list.show();
    // One notch down, which would move a closed list from "here" to "there".
    QWheelEvent turn({}, {}, {}, {0, -120}, Qt::NoButton, Qt::NoModifier, Qt::NoScrollPhase, false);
    QApplication::sendEvent(&list, &turn);
    EXPECT_EQ(list.currentText(), "here");
    EXPECT_FALSE(turn.isAccepted()) << "it belongs to the page around the list";
}

// Wayland's desktops turn a menu over that stands out by the frame that Qt draws around windows.
TEST(Look, MenusKeepRoomForAWindowFrameAtTheEdgeOfTheScreen) {
    ApplyLook();
    const QRect screen = QGuiApplication::primaryScreen()->availableGeometry();
    QMenu menu;
    menu.addAction("解凍");
    menu.popup(screen.topRight());
    // The 3 is windowFrame in LookStyle: where the screen ends at 1919, the menu ends at 1916.
    EXPECT_EQ(menu.geometry().right(), screen.right() - 3);
}

// For who sees badly.
TEST(Look, BesideLargeLettersBoxesGrowAndMenusShowWholeTexts) {
    ApplyLook();
    QFont large = QApplication::font();
    large.setPixelSize(32);
    QCheckBox box("上書き");
    const auto edge = [&] { return box.style()->pixelMetric(QStyle::PM_IndicatorWidth, nullptr, &box); };
    const int usual = edge();
    box.setFont(large);
    // GrownWithLetters counts in halves of 16 pixels: 32 / 8 = 4 halves, so twice the size. Below
    // 24 pixels a box keeps its usual size.
    EXPECT_EQ(edge(), 2 * usual);

    QMenu menu;
    menu.setFont(large);
    // An entry that can be ticked needs the tick column, which Fusion paints as wide as the line
    // is high. LookStyle adds what exceeds 27 pixels, so 20 for a line of 47.
    menu.addAction("最新の情報に更新")->setCheckable(true);
    const int fitting = menu.sizeHint().width();
    const auto picture = [&](int width) {
        menu.setFixedWidth(width);
        return menu.grab(QRect(0, 0, fitting - 5, menu.sizeHint().height())).toImage();  // without the edge
    };
    // At twice the width there is room to spare, so equal pictures show that nothing is cut at the
    // fitting width.
    EXPECT_EQ(picture(fitting), picture(2 * fitting));
}

TEST(DialogPlace, BeginsInTheMiddleOfItsOwner) {
    QWidget owner;
    owner.setGeometry(100, 100, 501, 401);
    QDialog dialog(&owner);
    KeepDialogPlace(&dialog, {"FindDlgSize", "Place"});
    dialog.resize(301, 201);
    dialog.show();
    // Odd sizes have an exact middle pixel: the owner's is (350, 300), which puts the dialog at
    // (200, 200).
    EXPECT_EQ(dialog.geometry().center(), owner.geometry().center());
}

TEST(DialogPlace, ComesBackAndStaysOnTheScreen) {
    const auto show = [](auto act) {
        QDialog dialog;
        dialog.setMinimumSize(100, 80);
        KeepDialogPlace(&dialog, {"LogDlgSize", "Place"});
        dialog.resize(5000, 4000);
        dialog.show();
        const QRect screen = dialog.screen()->availableGeometry();
        const int title = dialog.style()->pixelMetric(QStyle::PM_TitleBarHeight);
        // The geometry leaves out the title bar, so its height is added at the top.
        EXPECT_TRUE(screen.contains(dialog.geometry().adjusted(0, -title, 0, 0)));
        act(dialog);
        dialog.close();
    };
    // Each run makes a new dialog, so only the stored setting links them: this one leaves a good
    // place, the next finds it again and leaves one far off the screen, and the last must still
    // fit.
    show([](QDialog& dialog) { dialog.setGeometry(40, 50, 300, 200); });
    show([](QDialog& dialog) {
        EXPECT_EQ(dialog.geometry(), QRect(40, 50, 300, 200));
        dialog.setGeometry(90000, 90000, 3000, 2000);
    });
    show([](QDialog&) {});
}

// As with large letters on a small laptop.
TEST(DialogPlace, EveryButtonOfADialogStaysInReachOnASmallScreen) {
    const QSize screen = QGuiApplication::primaryScreen()->availableSize();
    for (const auto& [direction, room] :
         {std::pair(QBoxLayout::TopToBottom, screen.height()), {QBoxLayout::LeftToRight, screen.width()}}) {
        QDialog dialog;
        auto* line = new QBoxLayout(direction, &dialog);
        line->setSizeConstraint(QLayout::SetFixedSize);
        QLineEdit field;
        QPushButton last("OK");
        line->addWidget(&field);
        // The gap alone is as long as the screen, so with field and button the content can't fit
        // in this direction.
        line->addSpacing(room);
        line->addWidget(&last);
        field.setFocus();
        QObject::connect(&last, &QPushButton::clicked, &dialog, &QDialog::accept);
        // Has to be set up before RunDialog, which returns when the dialog is over; the Return at
        // the end of these steps ends it.
        WhenDialogOpens([&](QWidget*) {
            EXPECT_EQ(dialog.size().boundedTo(screen), dialog.size());
            EXPECT_EQ(dialog.focusWidget(), &field);
            PressKey(&field, Qt::Key_Tab);
            // Tab has to scroll the button into view completely, not just give it the focus.
            EXPECT_EQ(last.visibleRegion().boundingRect(), last.rect());
            PressKey(&last, Qt::Key_Return);
        });
        EXPECT_EQ(RunDialog(&dialog), QDialog::Accepted);
    }
}

TEST(Look, ABoxThatIsReachedByItsLetterScrollsIntoView) {
    ApplyLook();
    QScrollArea area;
    auto* page = new QWidget;
    auto* column = new QVBoxLayout(page);
    auto* first = new QLineEdit;
    auto* box = new QCheckBox("&Delete");
    column->addWidget(first);
    column->addSpacing(2000);
    column->addWidget(box);
    area.setWidget(page);
    area.resize(300, 200);
    area.show();
    first->setFocus();
    // The box must gain the focus in an active window, or no FocusIn reaches the filter that
    // scrolls.
    QApplication::setActiveWindow(&area);
    // It takes the focus with OtherFocusReason, one of the two reasons for which showReached
    // scrolls.
    box->animateClick();  // as its letter does
    EXPECT_EQ(box->visibleRegion().boundingRect(), box->rect());
}

TEST(Help, OpensALocalPage) {
    QTextBrowser browser;
    // Local pages now go to this browser instead of the desktop's, and its source tells which one
    // was opened. A page that doesn't exist should lead to the index.
    QDesktopServices::setUrlHandler("file", &browser, "setSource");
    ShowOnlineHelp("NO_SUCH_PAGE.htm#part");
    EXPECT_TRUE(browser.source().path().endsWith("/help/index.htm"));
    QDesktopServices::unsetUrlHandler("file");
}

TEST(Look, WhatAScreenReaderChoosesCountsAsAClick) {
    ApplyLook();
    QGroupBox frame("枠");
    QCheckBox box("テスト(&T)", &frame);
    QRadioButton choice;
    for (QAbstractButton* button : {static_cast<QAbstractButton*>(&box), static_cast<QAbstractButton*>(&choice)}) {
        int clicks = 0;
        QObject::connect(button, &QAbstractButton::clicked, [&] { ++clicks; });
        QAccessibleInterface* told = QAccessible::queryAccessibleInterface(button);
        EXPECT_FALSE(told->state().checked);
        told->actionInterface()->doAction(told->actionInterface()->actionNames().front());
        // Exactly one: a change without a click would be missed by the program, and two clicks
        // would count twice.
        EXPECT_EQ(clicks, 1);
        EXPECT_TRUE(button->isChecked() && told->state().checked);
    }
    EXPECT_EQ(QAccessible::queryAccessibleInterface(&box)->text(QAccessible::Name), "テスト(T)");
}

TEST(Look, AScreenReaderTellsTheLabelOfAFieldInARow) {
    ApplyLook();
    QWidget page;
    QWidget row(&page);
    QLineEdit field(&row);
    QComboBox list(&row);
    list.addItem("GMT+09");
    for (QWidget* part : {static_cast<QWidget*>(&field), static_cast<QWidget*>(&list)})
        (new QLabel("ポート(&P):", &page))->setBuddy(part);
    page.show();
    EXPECT_EQ(QAccessible::queryAccessibleInterface(&field)->text(QAccessible::Name), "ポート(P):");
    // The name of a list is its chosen entry, here "GMT+09", so the label is looked for in the
    // description.
    EXPECT_EQ(QAccessible::queryAccessibleInterface(&list)->text(QAccessible::Description), "ポート(P):");
}
