#pragma once

#include <QAction>
#include <QMenu>
#include <QObject>
#include <functional>
#include <map>
#include <vector>

#include "commands_table.h"

class QMenuBar;

// The window's commands as actions: texts, keys, icons, places and rules come from the command table. A command is
// bound to its one handler; one that is not bound stays disabled.
class CommandTable : public QObject {
    Q_OBJECT

public:
    using Handler = std::function<void()>;
    using Rule = std::function<bool()>;
    using Conditions = std::map<QString, Rule>;  // what the table's rules are made of: "not busy", "on an FTP site" ...

    explicit CommandTable(QWidget* window);

    // Before the first update(), and with an answer for every condition of the bound commands.
    void setConditions(Conditions conditions) { m_conditions = std::move(conditions); }

    // What comes before every command that works with the archive. False: the command is off.
    void setFirstStep(Rule step) { m_firstStep = std::move(step); }

    void bind(Cmd command, Handler handler);
    void bindChecked(Cmd command, Handler handler, Rule checked);
    bool isBound(Cmd command) const { return m_bindings.at(static_cast<int>(command)).isBound; }
    QAction* action(Cmd command) const { return m_actions.at(static_cast<int>(command)); }
    QAction* find(int command) const;  // null: no command of this window
    void update();                     // asks all rules again
    // The user is done with what he was at. For the items of menus that are no commands of the table; others do it.
    bool beginWork() const;
    // While one lives, update() waits for its end: the window changes in steps, and no rule may see half a change.
    class Pause {
    public:
        explicit Pause(CommandTable& commands) : m_commands(commands) { ++commands.m_pauses; }
        ~Pause() {
            if (--m_commands.m_pauses == 0) m_commands.update();
        }
        Pause(const Pause&) = delete;
        Pause& operator=(const Pause&) = delete;

    private:
        CommandTable& m_commands;
    };
    void takeSettings();  // whether menus show icons

    void fillMenuBar(QMenuBar* bar) const;
    // Commands that are no plain item of a menu: what to add in their place, if anything.
    using SpecialItems = std::map<Cmd, std::function<void(QMenu&)>>;
    void fillMenu(QMenu& menu, CommandMenu which, const SpecialItems& special = {}) const;
    QMenu* menuOf(Cmd command) const;  // where it stands in the menu bar
    // The command under another text, for a menu that is shown once.
    void addRenamed(QMenu& menu, Cmd command, const QString& text) const;
    static std::vector<int> commandsIn(CommandMenu menu);  // in their order, 0 for a separator

private:
    struct Binding {
        QStringList conditions;
        bool isBound = false;
        Rule checked;
    };
    bool allows(const Binding& binding, std::map<QString, bool>& answers) const;

    std::map<int, QAction*> m_actions;
    std::map<int, Binding> m_bindings;
    Conditions m_conditions;
    Rule m_firstStep = [] { return true; };
    int m_pauses = 0;
};
