#pragma once

#include <QAction>
#include <QObject>
#include <functional>
#include <map>

#include "commands_table.h"

class QMenuBar;
class QToolBar;
class QWidget;

// The window's commands as actions: texts, keys, icons and places come from the command table. A command is bound to its
// one handler and the one rule that tells when it is enabled; one that is not bound stays disabled.
class CommandTable : public QObject {
    Q_OBJECT

public:
    using Handler = std::function<void()>;
    using Rule = std::function<bool()>;

    explicit CommandTable(QWidget* window);

    void bind(Cmd command, Handler handler, Rule enabled = {});  // no rule: always
    void bindChecked(Cmd command, Handler handler, Rule checked, Rule enabled = {});
    QAction* action(Cmd command) const { return m_actions.at(static_cast<int>(command)); }
    void update();  // asks all rules again

    void fillMenuBar(QMenuBar* bar) const;
    void fillToolBar(QToolBar* bar) const;  // the buttons a new user sees

private:
    struct Rules {
        Rule enabled, checked;
    };
    std::map<int, QAction*> m_actions;
    std::map<int, Rules> m_rules;
};
