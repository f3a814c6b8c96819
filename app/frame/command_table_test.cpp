#include "app/frame/command_table.h"

#include <gtest/gtest.h>

#include <QMainWindow>
#include <QMenuBar>
#include <set>

#include "common/look/look.h"

namespace {

void collect(const QList<QAction*>& actions, std::vector<QAction*>& items) {
    for (QAction* action : actions) {
        if (action->menu())
            collect(action->menu()->actions(), items);
        else if (!action->isSeparator())
            items.push_back(action);
    }
}

}  // namespace

TEST(CommandTable, MenusHaveTextsAndNoKeyMeansTwoCommands) {
    ApplyLook();
    QMainWindow window;
    CommandTable commands(&window);
    commands.fillMenuBar(window.menuBar());

    std::vector<QAction*> items;
    collect(window.menuBar()->actions(), items);
    EXPECT_GT(items.size(), 80u);
    for (const QAction* item : items) EXPECT_FALSE(item->text().isEmpty()) << item->objectName().toStdString();
    for (int command : CommandTable::toolBarCommands()) {
        const QAction* button = commands.find(command);
        EXPECT_TRUE(button && !button->icon().isNull() && !button->iconText().isEmpty()) << command;
    }
    EXPECT_EQ(CommandTable::firstToolBar().front(), static_cast<int>(Cmd::OpenArchive));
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
    commands.setConditions({{"not busy", [&] { return allowed; }}, {"archive has entries", [] { return true; }}});
    commands.bind(Cmd::Refresh, [&] { ++calls; });
    commands.update();
    commands.action(Cmd::Refresh)->trigger();
    EXPECT_EQ(calls, 0);
    allowed = true;
    commands.update();
    commands.action(Cmd::Refresh)->trigger();
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(commands.action(Cmd::ShowOptions)->isEnabled());
}
