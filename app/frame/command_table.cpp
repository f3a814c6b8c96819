/*
 * Turns the rows of the command table into QActions of one window and keeps their state in step
 * with named conditions. The constructor makes an action and a binding for each row, both under
 * the command number, and bind() attaches the handler later. A triggered action passes the guard
 * in bind(), runs its handler and ends in update(), which asks the rules again. The menus filled
 * here hold the same actions, so what update() sets shows in all of them.
 */
#include "app/frame/command_table.h"

#include <QMenuBar>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <algorithm>

#include "app/frame/theme_pictures.h"
#include "app/views/name_field.h"
#include "common/settings/profile.h"

namespace {

// Keys that mean something else where a text is edited belong to the panes, which handle them; they are only shown.
QList<QKeySequence> keys(const CommandRow& row) {
    QList<QKeySequence> result;
    for (const QString& key : QString(row.keys).split("; ", Qt::SkipEmptyParts)) {
        // "Alt+Enter" passes this test and the next one, so it gives two sequences, Alt+Enter and
        // Alt+Return; a plain "Enter" passes neither.
        if (key != "Enter" && !key.contains(" in ") && !key.contains("Tab")) result.push_back(QKeySequence(key));
        // To Qt "Enter" is the key of the number pad alone.
        if (key.endsWith("+Enter")) result.push_back(QKeySequence(QString(key).replace("Enter", "Return")));
    }
    return result;
}

// "解凍(&E)...\tCtrl+E" as a button says it: "解凍".
QString buttonText(const CommandRow& row) {
    const QStringList prompt = QString(row.prompt).split('\n');
    if (prompt.size() > 1 && !prompt.last().isEmpty()) return prompt.last();
    static const QRegularExpression marks("\\s*\\(&.\\)|&|\\.\\.\\.$");
    // The pattern takes the dots only at the end, so the part behind the tab has to go first.
    return QString(row.menuText).section('\t', 0, 0).remove(marks);
}

}  // namespace

CommandTable::CommandTable(QWidget* window) : QObject(window) {
    for (const CommandRow& row : commandRows) {
        const QList<QKeySequence> own = keys(row);
        const QString text = row.menuText;
        // With keys of its own the action drops the text behind the tab, as Qt shows the shortcut
        // itself; without them that text still shows the key.
        auto* action = new QAction(OwnPicture(row), own.isEmpty() ? text : text.section('\t', 0, 0), this);
        action->setObjectName(QString::number(row.number));
        action->setIconText(buttonText(row));
        action->setShortcuts(own);
        action->setEnabled(false);
        const QString key = own.isEmpty() ? text.section('\t', 1) : own.first().toString(QKeySequence::NativeText);
        action->setToolTip(key.isEmpty() ? action->iconText() : action->iconText() + " (" + key + ")");
        action->setStatusTip(QString(row.prompt).section('\n', 0, 0));
        window->addAction(action);
        m_actions.emplace(row.number, action);
        // "not busy; an archive is open" becomes two conditions. The entry must exist for each
        // row, as bind() looks it up with at().
        m_bindings[row.number].conditions = QString(row.rule).split("; ");
    }
    takeSettings();
}

void CommandTable::takeSettings() {
    const bool pictures = GetProfileInt({"Settings", "NotUseCoolMenu"}) == 0;
    for (const auto& [number, action] : m_actions) action->setIconVisibleInMenu(pictures);
}

QAction* CommandTable::find(int command) const {
    const auto found = m_actions.find(command);
    return found == m_actions.end() ? nullptr : found->second;
}

void CommandTable::bind(Cmd command, Handler handler) {
    // A key that comes twice before a command has shown its dialog must not open two.
    connect(action(command), &QAction::triggered, this,
            [this, command, handler = std::move(handler), isRunning = false]() mutable {
                if (isRunning) return;
                const QScopedValueRollback once(isRunning, true);
                const bool isWork = m_bindings.at(static_cast<int>(command)).conditions.contains("not busy");
                // Whether the action is enabled is asked last, since finishing the typing or the
                // first step may have changed what is allowed.
                if (!(isWork ? beginWork() : NameField::finishTyping()) || !action(command)->isEnabled()) return;
                handler();
                update();
            });
    m_bindings.at(static_cast<int>(command)).isBound = true;
}

bool CommandTable::beginWork() const {
    return NameField::finishTyping() && m_firstStep();
}

void CommandTable::bindChecked(Cmd command, Handler handler, Rule checked) {
    // A checkable action flips its mark when it is triggered; update() then sets the mark from the
    // rule. setChecked() does not emit triggered, so the handler does not run again.
    action(command)->setCheckable(true);
    bind(command, std::move(handler));
    m_bindings.at(static_cast<int>(command)).checked = std::move(checked);
}

bool CommandTable::allows(const Binding& binding, std::map<QString, bool>& answers) const {
    if (!binding.isBound) return false;
    // Stops at the first false, so later conditions are not asked. at() throws for words without
    // an answer, but an unbound command has returned before that.
    return std::all_of(binding.conditions.begin(), binding.conditions.end(), [&](const QString& condition) {
        const auto [answer, isNew] = answers.try_emplace(condition, false);
        if (isNew) answer->second = m_conditions.at(condition)();
        return answer->second;
    });
}

void CommandTable::update() {
    // The skipped call is made up for: the last Pause to end calls update() itself.
    if (m_pauses > 0) return;
    std::map<QString, bool> answers;  // many rules share their parts
    for (const auto& [command, binding] : m_bindings) {
        QAction* action = m_actions.at(command);
        action->setEnabled(allows(binding, answers));
        if (binding.checked) action->setChecked(binding.checked());
    }
}

void CommandTable::fillMenuBar(QMenuBar* bar) const {
    const std::pair<CommandMenu, const char*> menus[] = {{CommandMenu::File, "ファイル(&F)"},
                                                         {CommandMenu::Edit, "編集(&E)"},
                                                         {CommandMenu::View, "表示(&V)"},
                                                         {CommandMenu::Tools, "ツール(&T)"},
                                                         {CommandMenu::Help, "ヘルプ(&H)"}};
    for (const auto& [menu, title] : menus) fillMenu(*bar->addMenu(title), menu);
}

void CommandTable::fillMenu(QMenu& top, CommandMenu which, const SpecialItems& special) const {
    std::map<std::string_view, QMenu*> submenus;
    std::map<QMenu*, int> groups;  // the last one in each menu
    // The first item of a menu gets no separator before it; groups 1, 1, 2 give one, before the
    // third item.
    const auto open = [&](QMenu* menu, int group) {
        const auto [last, isNew] = groups.try_emplace(menu, group);
        if (!isNew && last->second != group) menu->addSeparator();
        last->second = group;
    };
    for (const CommandPlace& place : commandPlaces) {
        if (place.menu != which) continue;
        QMenu* menu = &top;
        if (*place.submenu) {
            QMenu*& submenu = submenus[place.submenu];
            if (!submenu) {
                // A submenu takes its place in the top menu once, in the group of the first row
                // that names it. Groups inside it are counted apart.
                open(&top, place.group);
                submenu = top.addMenu(place.submenu);
            }
            menu = submenu;
        }
        open(menu, place.group);
        if (const auto item = special.find(place.command); item != special.end())
            item->second(*menu);
        else
            menu->addAction(action(place.command));
    }
}

QMenu* CommandTable::menuOf(Cmd command) const {
    // The window is among these objects too, since the constructor adds every action to it; the
    // cast passes over it.
    for (QObject* place : action(command)->associatedObjects()) {
        if (auto* menu = qobject_cast<QMenu*>(place)) return menu;
    }
    return nullptr;
}

void CommandTable::addRenamed(QMenu& menu, Cmd command, const QString& text) const {
    QAction* original = action(command);
    // The item triggers the original, so the guard of bind() still applies. Its state is copied
    // once and does not follow update().
    QAction* item = menu.addAction(original->icon(), text, original, &QAction::trigger);
    item->setEnabled(original->isEnabled());
    item->setIconVisibleInMenu(original->isIconVisibleInMenu());
}

std::vector<int> CommandTable::commandsIn(CommandMenu menu) {
    std::vector<int> commands;
    int group = 0;
    for (const CommandPlace& place : commandPlaces) {
        if (place.menu != menu) continue;
        // 0 also means that no place has come yet, so groups must not be numbered 0. Groups 1, 1,
        // 2 give a, b, 0, c.
        if (group != 0 && group != place.group) commands.push_back(0);
        group = place.group;
        commands.push_back(static_cast<int>(place.command));
    }
    return commands;
}
