/*
 * Tests the command table with its real rows. Three of the tests build a CommandTable on a bare
 * QMainWindow and look at its menus, shortcuts, pictures and enabled states. The last one starts
 * the table tool as a process of its own and expects it to refuse broken rows with the right line
 * and message.
 */
#include "app/frame/command_table.h"

#include <gtest/gtest.h>

#include <QDir>
#include <QFile>
#include <QMainWindow>
#include <QMenuBar>
#include <QProcess>
#include <QTemporaryDir>
#include <set>

#include "common/look/look.h"

namespace {

// Flattens the menus down to their leaves: the action that opens a submenu is replaced by what the
// submenu holds, and separators are left out.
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
    // Without this lower bound the loop below would also pass for menus that came out empty.
    EXPECT_GT(items.size(), 80u);
    for (const QAction* item : items) EXPECT_FALSE(item->text().isEmpty()) << item->objectName().toStdString();
    for (int command : CommandTable::commandsIn(CommandMenu::Buttons)) {
        const QAction* button = commands.find(command);
        EXPECT_TRUE(button && !button->icon().isNull() && !button->iconText().isEmpty()) << command;
    }
    EXPECT_EQ(CommandTable::commandsIn(CommandMenu::Bar).front(), static_cast<int>(Cmd::OpenArchive));
    std::set<QString> keys;
    // The constructor adds every action to the window, so commands that stand in no menu are
    // checked for double keys as well.
    for (const QAction* action : window.actions()) {
        for (const QKeySequence& key : action->shortcuts()) {
            EXPECT_TRUE(keys.insert(key.toString()).second) << key.toString().toStdString();
        }
    }
}

TEST(CommandTable, NoPictureIsLookedForWithoutAName) {
    // The file is found only by who asks for a picture without a name.
    const QTemporaryDir themes;
    const QDir theme(themes.filePath("nameless"));
    ASSERT_TRUE(theme.mkpath("16"));
    QFile index(theme.filePath("index.theme")), nameless(theme.filePath("16/.svg"));
    ASSERT_TRUE(index.open(QFile::WriteOnly) && nameless.open(QFile::WriteOnly));
    index.write("[Icon Theme]\nName=nameless\nDirectories=16\n[16]\nSize=16\n");
    // Closed before the theme is used, so that the index is on the disk when Qt reads it.
    index.close();
    // The icon theme belongs to the whole process, so its settings are kept here and put back at
    // the end for the tests that follow.
    const QStringList places = QIcon::themeSearchPaths();
    const QString name = QIcon::themeName();
    QIcon::setThemeSearchPaths({themes.path()});
    QIcon::setThemeName("nameless");
    // Built only after the theme is set, because the constructor is what asks for the pictures.
    QMainWindow window;
    const CommandTable commands(&window);
    for (const CommandRow& row : commandRows)
        EXPECT_TRUE(*row.icon || commands.find(row.number)->icon().isNull()) << row.menuText;
    QIcon::setThemeSearchPaths(places);
    QIcon::setThemeName(name);
}

TEST(CommandTable, OnlyBoundCommandsAreEverEnabled) {
    QMainWindow window;
    CommandTable commands(&window);
    bool allowed = false;
    int calls = 0;
    // Two answers are enough: unbound commands ask nothing, and a further condition of Refresh
    // would make at() throw.
    commands.setConditions({{"not busy", [&] { return allowed; }}, {"an archive is open", [] { return true; }}});
    commands.bind(Cmd::Refresh, [&] { ++calls; });
    commands.update();
    // QAction ignores trigger() while it is disabled, so the count stays 0 until the rule allows
    // the command and update() has asked it again.
    commands.action(Cmd::Refresh)->trigger();
    EXPECT_EQ(calls, 0);
    allowed = true;
    commands.update();
    commands.action(Cmd::Refresh)->trigger();
    EXPECT_EQ(calls, 1);
    EXPECT_FALSE(commands.action(Cmd::ShowOptions)->isEnabled());
}

TEST(CommandTable, TheBuildRefusesARowThatCannotBe) {
    const QTemporaryDir folder;
    QFile table(KAVORO_SOURCE "/app/res/commands.tsv");
    ASSERT_TRUE(table.open(QFile::ReadOnly));
    const QByteArray rows = table.readAll();
    // Each row comes with the complaint it must cause. The first one is good and proves that the
    // added line alone does not make the tool fail.
    const std::pair<const char*, const char*> cases[] = {
        {"65000\tNew\t\t\t\t\t\talways", ""},
        {"2013\tNew\t\t\t\t\t\talways", "New: the number 2013 is taken by Extract"},
        {"65000\tNew\t\t\tCtrl+E\t\t\talways", "New: the key Ctrl+E is taken by Extract"},
        {"65000\tNew\t\t\t\t\tEdit 1.1\talways", "New: the place Edit 1.1 is taken by Extract"},
        {"65000\tNew\t\t\t\t\tEdti 1.9\talways", "there is no menu \"Edti\""},
        {"65000\tNew\t\t\t\t\t\tnot buzy", "New: conditions.cpp does not answer \"not buzy\""},
    };
    for (const auto& [row, complaint] : cases) {
        QFile changed(folder.filePath("commands.tsv"));
        // WriteOnly empties the file, so each case starts from the unchanged rows plus its own.
        ASSERT_TRUE(changed.open(QFile::WriteOnly));
        changed.write(rows + row + "\n");
        changed.close();
        QProcess tool;
        tool.start(KAVORO_MAKE_TABLES, {"commands", changed.fileName(), folder.filePath("out"), "out",
                                        KAVORO_SOURCE "/app/frame/conditions.cpp"});
        ASSERT_TRUE(tool.waitForFinished());
        const QString said = tool.readAllStandardError();
        const QString line = ": line " + QString::number(rows.count('\n') + 1) + ": ";
        EXPECT_EQ(tool.exitCode() != 0, *complaint != 0) << row;
        EXPECT_TRUE(said.isEmpty() ? !*complaint : said.contains(line + complaint)) << said.toStdString();
    }
}
