#include "app/frame/command_table.h"

#include <QMenuBar>
#include <QRegularExpression>
#include <QScopedValueRollback>
#include <algorithm>
#include <cassert>
#include <set>

#include "common/settings/profile.h"

namespace {

// Where a command stands: "File 2.3, submenu X" is the third item of the second group of the File menu.
struct Place {
    int group = 0, item = 0;
    QString submenu;
    const CommandRow* row;
};

std::vector<Place> placesIn(const QString& menu) {
    static const QRegularExpression pattern("^(\\w+) (\\d+)\\.(\\d+)(?:, submenu (.+))?$");
    std::vector<Place> places;
    for (size_t i = 0; i < commandRowCount; ++i) {
        for (const QString& text : QString(commandRows[i].place).split("; ")) {
            const QRegularExpressionMatch match = pattern.match(text);
            if (match.captured(1) != menu) continue;
            places.push_back(
                {match.captured(2).toInt(), match.captured(3).toInt(), match.captured(4), &commandRows[i]});
        }
    }
    std::sort(places.begin(), places.end(),
              [](const Place& a, const Place& b) { return std::pair(a.group, a.item) < std::pair(b.group, b.item); });
    return places;
}

// Keys that mean something else where a text is edited belong to the panes, which handle them; they are only shown.
QList<QKeySequence> keys(const CommandRow& row) {
    QList<QKeySequence> result;
    for (const QString& key : QString(row.keys).split("; ", Qt::SkipEmptyParts)) {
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
    return QString(row.menuText).section('\t', 0, 0).remove(marks);
}

QStringList conditionsOf(const CommandRow& row) {
    const QString rule = row.rule;
    if (rule.startsWith("as ")) {
        const int number = rule.section(' ', 1, 1).toInt();
        const auto* other = std::find_if(commandRows, commandRows + commandRowCount,
                                         [&](const CommandRow& one) { return one.first == number; });
        return conditionsOf(*other);
    }
    return rule == "always" ? QStringList() : rule.split("; ");
}

std::vector<int> withSeparators(const std::vector<Place>& places) {
    std::vector<int> commands;
    int group = 0;
    for (const Place& place : places) {
        if (group != 0 && group != place.group) commands.push_back(0);
        group = place.group;
        commands.push_back(place.row->first);
    }
    return commands;
}

}  // namespace

CommandTable::CommandTable(QWidget* window) : QObject(window) {
    std::set<QKeySequence> taken;  // a key belongs to the first command that names it
    for (size_t i = 0; i < commandRowCount; ++i) {
        const CommandRow& row = commandRows[i];
        if (!row.isAction || m_actions.contains(row.first)) continue;
        QList<QKeySequence> own = keys(row);
        own.removeIf([&](const QKeySequence& key) { return !taken.insert(key).second; });
        const QString text = row.menuText;
        auto* action = new QAction(QIcon::fromTheme(row.icon), own.isEmpty() ? text : text.section('\t', 0, 0), this);
        action->setObjectName(QString::number(row.first));
        action->setIconText(buttonText(row));
        action->setShortcuts(own);
        action->setEnabled(false);
        const QString key = own.isEmpty() ? text.section('\t', 1) : own.first().toString(QKeySequence::NativeText);
        action->setToolTip(key.isEmpty() ? action->iconText() : action->iconText() + " (" + key + ")");
        action->setStatusTip(QString(row.prompt).section('\n', 0, 0));
        window->addAction(action);
        m_actions.emplace(row.first, action);
        m_bindings[row.first].conditions = conditionsOf(row);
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

void CommandTable::bind(Cmd command, Handler handler, Rule enabled) {
    QAction* bound = action(command);
    // A key that comes twice before a command has shown its dialog must not open two.
    connect(bound, &QAction::triggered, this, [this, handler = std::move(handler), isRunning = false]() mutable {
        if (isRunning) return;
        const QScopedValueRollback once(isRunning, true);
        handler();
        update();
    });
    Binding& binding = m_bindings[static_cast<int>(command)];
    const QStringList conditions = enabled ? QStringList() : binding.conditions;
    binding = {enabled ? std::move(enabled) : Rule([] { return true; }), {}, conditions};
}

void CommandTable::bindChecked(Cmd command, Handler handler, Rule checked, Rule enabled) {
    action(command)->setCheckable(true);
    bind(command, std::move(handler), std::move(enabled));
    m_bindings[static_cast<int>(command)].checked = std::move(checked);
}

bool CommandTable::allows(const Binding& binding, std::map<QString, bool>& answers) const {
    if (!binding.enabled) return false;
    assert(
        std::ranges::all_of(binding.conditions, [this](const QString& part) { return m_conditions.contains(part); }));
    if (!binding.enabled()) return false;
    return std::all_of(binding.conditions.begin(), binding.conditions.end(), [&](const QString& condition) {
        const auto [answer, isNew] = answers.try_emplace(condition, false);
        if (isNew) answer->second = m_conditions.at(condition)();
        return answer->second;
    });
}

void CommandTable::update() {
    if (m_pauses > 0) return;
    std::map<QString, bool> answers;  // many rules share their parts
    for (const auto& [command, binding] : m_bindings) {
        QAction* action = m_actions.at(command);
        action->setEnabled(allows(binding, answers));
        if (binding.checked) action->setChecked(binding.checked());
    }
}

void CommandTable::fillMenuBar(QMenuBar* bar) const {
    const std::pair<const char*, Cmd> menus[] = {{"File", Cmd::MenuFile},
                                                 {"Edit", Cmd::MenuEdit},
                                                 {"View", Cmd::MenuView},
                                                 {"Tools", Cmd::MenuTools},
                                                 {"Help", Cmd::MenuHelp}};
    for (const auto& [name, command] : menus) {
        const auto title =
            std::find_if(commandRows, commandRows + commandRowCount,
                         [number = static_cast<int>(command)](const CommandRow& row) { return row.first == number; });
        QMenu* top = bar->addMenu(title->menuText);
        top->setObjectName(QString::number(title->first));
        std::map<QString, QMenu*> submenus;
        std::map<QMenu*, int> groups;  // the last one in each menu
        const auto open = [&](QMenu* menu, int group) {
            const auto [last, isNew] = groups.try_emplace(menu, group);
            if (!isNew && last->second != group) menu->addSeparator();
            last->second = group;
        };
        for (const Place& place : placesIn(name)) {
            QMenu* menu = top;
            if (!place.submenu.isEmpty()) {
                QMenu*& submenu = submenus[place.submenu];
                if (!submenu) {
                    open(top, place.group);
                    submenu = top->addMenu(place.submenu);
                }
                menu = submenu;
            }
            open(menu, place.group);
            menu->addAction(m_actions.at(place.row->first));
        }
    }
}

QMenu* CommandTable::menuOf(Cmd command) const {
    for (QObject* place : action(command)->associatedObjects()) {
        if (auto* menu = qobject_cast<QMenu*>(place)) return menu;
    }
    return nullptr;
}

void CommandTable::addRenamed(QMenu& menu, Cmd command, const QString& text) const {
    QAction* original = action(command);
    QAction* item = menu.addAction(original->icon(), text, original, &QAction::trigger);
    item->setEnabled(original->isEnabled());
    item->setIconVisibleInMenu(original->isIconVisibleInMenu());
}

std::vector<int> CommandTable::firstToolBar() {
    return withSeparators(placesIn("Bar"));
}

std::vector<int> CommandTable::toolBarCommands() {
    static const QRegularExpression pattern("(?:^|; )tool bar (\\d+)");
    std::map<int, int> inOrder;
    for (size_t i = 0; i < commandRowCount; ++i) {
        const QRegularExpressionMatch match = pattern.match(commandRows[i].place);
        if (match.hasMatch()) inOrder.emplace(match.captured(1).toInt(), commandRows[i].first);
    }
    std::vector<int> commands;
    for (const auto& [place, command] : inOrder) commands.push_back(command);
    return commands;
}
