#include "app/frame/command_table.h"

#include <gtest/gtest.h>

#include <QMainWindow>
#include <QMenuBar>
#include <QToolBar>
#include <set>

#include "common/look/look.h"

namespace {

void collect(const QList<QAction*>& actions, std::vector<QAction*>& items) {
    for (QAction* action : actions) {
        if (action->menu()) collect(action->menu()->actions(), items);
        else if (!action->isSeparator()) items.push_back(action);
    }
}

}  // namespace

TEST(CommandTable, MenusHaveTextsAndNoKeyMeansTwoCommands) {
    ApplyLook();
    QMainWindow window;
    CommandTable commands(&window);
    QToolBar bar;
    commands.fillMenuBar(window.menuBar());
    commands.fillToolBar(&bar);

    std::vector<QAction*> items;
    collect(window.menuBar()->actions(), items);
    EXPECT_GT(items.size(), 80u);
    for (const QAction* item : items) EXPECT_FALSE(item->text().isEmpty()) << item->objectName().toStdString();
    for (const QAction* button : bar.actions()) {
        EXPECT_TRUE(button->isSeparator() || (!button->icon().isNull() && !button->iconText().isEmpty()))
            << button->objectName().toStdString();
    }
    std::set<QString> keys;
    for (const QAction* action : window.actions()) {
        for (const QKeySequence& key : action->shortcuts()) {
            EXPECT_TRUE(keys.insert(key.toString()).second) << key.toString().toStdString();
        }
    }
}

TEST(CommandTable, OnlyBoundCommandsAreEverEnabled) {
    QMainWindow window;
    CommandTable commands(&window);
    bool allowed = false;
    int calls = 0;
    commands.bind(Cmd::Refresh, [&] { ++calls; }, [&] { return allowed; });
    commands.update();
    commands.action(Cmd::Refresh)->trigger();
    EXPECT_EQ(calls, 0);
    allowed = true;
    commands.update();
    commands.action(Cmd::Refresh)->trigger();
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(commands.action(Cmd::ShowOptions)->isEnabled());
}
