/*
 * Drives a real tab bar over a real document through Qt events and through the accessibility
 * interface, without a main window. The fixture opens eight tabs in a bar 400 wide, enough to need
 * more than one row. Since nothing here answers the signal for closing, the tests see which tab
 * was meant while the tabs themselves stay.
 */
#include "app/frame/tab_bar.h"

#include <gtest/gtest.h>

#include <QAccessible>
#include <QCoreApplication>
#include <QMouseEvent>

#include "app/document/document.h"
#include "app/operations/release_tab.h"
#include "common/settings/profile.h"

namespace {

class TabBar : public testing::Test {
protected:
    TabBar() {
        document.current().path = "/data/first.zip";
        document.current().title = "first.zip";
        // With the tab that the document starts with this makes eight, and the last one added is
        // shown.
        for (int i = 0; i < 7; ++i) document.selectTab(document.addTab());
        bar.resize(400, bar.heightForWidth(400));
        // The bar is not told of changes in the document, so its places have to be taken anew.
        bar.refill();
    }
    void mouse(QEvent::Type type, const QPoint& place, Qt::MouseButton button = Qt::LeftButton) {
        // As in real events, a release no longer counts its button as held, and a move names no
        // button but has it among the held ones.
        const Qt::MouseButtons held = type == QEvent::MouseButtonRelease ? Qt::NoButton : button;
        QMouseEvent event(type, place, bar.mapToGlobal(place), type == QEvent::MouseMove ? Qt::NoButton : button, held,
                          {});
        QCoreApplication::sendEvent(&bar, &event);
    }

    CKAVORODoc document{AskBeforeRelease};
    CMyTabCtrl bar{document, nullptr};
};

}  // namespace

TEST_F(TabBar, TakesAsManyRowsAsItNeedsUnlessOneIsWanted) {
    const int row = bar.tabRect(0).height();
    EXPECT_GT(bar.height(), row);
    for (int tab = 0; tab < bar.count(); ++tab) {
        EXPECT_TRUE(bar.rect().contains(bar.tabRect(tab))) << tab;
        EXPECT_EQ(bar.tabAt(bar.tabRect(tab).center()), tab);
    }
    WriteProfileInt({"Option", "TabMulti"}, 0);
    bar.takeSettings();
    EXPECT_EQ(bar.heightForWidth(400), row);
    EXPECT_TRUE(QRect(0, 0, 400, row).contains(bar.tabRect(bar.currentIndex()))) << "the shown one stays in view";
    // The setting is stored outside the fixture and would otherwise reach later tests.
    DeleteProfileValue({"Option", "TabMulti"});
}

TEST_F(TabBar, TheMouseShowsMovesAndClosesTabs) {
    const TabData* first = document.tabs()[0].get();
    mouse(QEvent::MouseButtonPress, bar.tabRect(0).center());
    EXPECT_EQ(&document.current(), first);
    mouse(QEvent::MouseMove, bar.tabRect(2).center());
    mouse(QEvent::MouseButtonRelease, bar.tabRect(2).center());
    EXPECT_EQ(document.tabs()[2].get(), first);

    std::vector<int> closed;
    QObject::connect(&bar, &CMyTabCtrl::tabCloseRequested, [&](int tab) { closed.push_back(tab); });
    mouse(QEvent::MouseButtonRelease, bar.tabRect(1).center(), Qt::MiddleButton);
    // 14 pixels from the right edge is within the cross, which reaches from 21 to 4 pixels before
    // it.
    const QPoint cross = bar.tabRect(3).topRight() + QPoint(-14, bar.tabRect(3).height() / 2);
    // When crosses show only under the mouse, this move is what makes this one appear. No tab is
    // dragged, as the release before let go of it.
    mouse(QEvent::MouseMove, cross);
    mouse(QEvent::MouseButtonPress, cross);
    mouse(QEvent::MouseButtonRelease, cross);
    EXPECT_EQ(closed, (std::vector{1, 3}));
}

TEST_F(TabBar, ScreenReadersFindTheTabs) {
    QAccessibleInterface* list = QAccessible::queryAccessibleInterface(&bar);
    ASSERT_EQ(list->childCount(), 8);
    EXPECT_EQ(list->child(0)->text(QAccessible::Name), "first.zip");
    EXPECT_EQ(list->indexOfChild(list->child(5)), 5);
    // The press goes through step and SwitchToTab, so the document's shown tab changes and not
    // just the item's state.
    list->child(0)->actionInterface()->doAction(QAccessibleActionInterface::pressAction());
    EXPECT_EQ(bar.currentIndex(), 0);
    EXPECT_TRUE(list->child(0)->state().selected);
}
