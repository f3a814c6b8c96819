/*
 * Collects the access letters of a menu's items and fails the test where two share one, submenus
 * included. The window overload passes it the menu bar, then has both panes open their context
 * menus through their own signal and checks the popup that appears. The list's selection moves
 * along meanwhile.
 */
#pragma once

#include <gtest/gtest.h>

#include <QApplication>
#include <QMenuBar>
#include <QTimer>
#include <map>

#include "app/frame/main_frame.h"
#include "app/frame/menu_texts.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"

// For tests: every access letter leads to one item.

inline void ExpectOwnLetters(const QList<QAction*>& items) {
    std::map<QChar, QString> taken;
    for (const QAction* item : items) {
        // A submenu starts with an empty map, so it may reuse its parent's letters.
        if (item->menu()) ExpectOwnLetters(item->menu()->actions());
        const QChar letter = AccessLetterOf(item->text());
        if (letter.isNull()) continue;
        const auto [first, isNew] = taken.emplace(letter, item->text());
        EXPECT_TRUE(isNew) << (first->second + " and " + item->text()).toStdString();
    }
}

// In the menu bar, and in the menus of list and tree for each entry of the shown folder and for the room below.
inline void ExpectOwnLetters(CMainFrame& window) {
    ExpectOwnLetters(window.menuBar()->actions());
    const auto rightClick = [](QWidget& pane, const QPoint& place) {
        bool wasShown = false;
        // Queued before the signal: the menu holds up the emit in its own event loop, where this
        // checks and closes it.
        QTimer::singleShot(0, &pane, [&wasShown] {
            QWidget* menu = QApplication::activePopupWidget();
            // Leaves only this lambda; wasShown then stays false.
            ASSERT_TRUE(menu);
            ExpectOwnLetters(menu->actions());
            wasShown = menu->close();
        });
        emit pane.customContextMenuRequested(place);
        EXPECT_TRUE(wasShown);
    };
    CKAVOROView& list = window.list();
    for (int row = 0; row < list.rows().rowCount(); ++row) {
        list.selectEntry(list.rows().entry(row));
        rightClick(list, list.placeForMenu());
    }
    rightClick(window.tree(), window.tree().visualRect(window.tree().currentIndex()).center());
    const QPoint inward(30, 30);
    rightClick(list, list.rect().bottomRight() - inward);
    rightClick(window.tree(), window.tree().rect().bottomRight() - inward);
    window.document().setListFocus(true);
}
