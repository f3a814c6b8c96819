#include "app/frame/command_table.h"

#include <QMenu>
#include <QMenuBar>
#include <QRegularExpression>
#include <QToolBar>
#include <algorithm>
#include <vector>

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
            places.push_back({match.captured(2).toInt(), match.captured(3).toInt(), match.captured(4), &commandRows[i]});
        }
    }
    std::sort(places.begin(), places.end(),
              [](const Place& a, const Place& b) { return std::pair(a.group, a.item) < std::pair(b.group, b.item); });
    return places;
}

// Commands of other windows' menus have numbers and keys of their own.
bool isMainWindowCommand(const CommandRow& row) {
    static const QRegularExpression pattern("(^|; )(File|Edit|View|Tools|Help|Bar) \\d|^tool bar|^key only");
    return QString(row.place).contains(pattern);
}

QList<QKeySequence> keys(const CommandRow& row) {
    QList<QKeySequence> result;
    for (QString key : QString(row.keys).split("; ", Qt::SkipEmptyParts)) {
        result.push_back(QKeySequence(key.remove(" in the list")));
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

}  // namespace

CommandTable::CommandTable(QWidget* window) : QObject(window) {
    for (size_t i = 0; i < commandRowCount; ++i) {
        const CommandRow& row = commandRows[i];
        if (!isMainWindowCommand(row) || m_actions.contains(row.first)) continue;
        auto* action = new QAction(QIcon::fromTheme(row.icon), QString(row.menuText).section('\t', 0, 0), this);
        action->setObjectName(QString::number(row.first));
        action->setIconText(buttonText(row));
        action->setShortcuts(keys(row));
        action->setEnabled(false);
        const QString key = action->shortcut().toString(QKeySequence::NativeText);
        action->setToolTip(key.isEmpty() ? action->iconText() : action->iconText() + " (" + key + ")");
        action->setStatusTip(QString(row.prompt).section('\n', 0, 0));
        window->addAction(action);
        m_actions.emplace(row.first, action);
    }
}

void CommandTable::bind(Cmd command, Handler handler, Rule enabled) {
    QAction* bound = action(command);
    connect(bound, &QAction::triggered, this, [this, handler = std::move(handler)] {
        handler();
        update();
    });
    m_rules[static_cast<int>(command)] = {std::move(enabled), {}};
}

void CommandTable::bindChecked(Cmd command, Handler handler, Rule checked, Rule enabled) {
    action(command)->setCheckable(true);
    bind(command, std::move(handler), std::move(enabled));
    m_rules[static_cast<int>(command)].checked = std::move(checked);
}

void CommandTable::update() {
    for (const auto& [command, rules] : m_rules) {
        QAction* action = m_actions.at(command);
        action->setEnabled(!rules.enabled || rules.enabled());
        if (rules.checked) action->setChecked(rules.checked());
    }
}

void CommandTable::fillMenuBar(QMenuBar* bar) const {
    const std::pair<const char*, Cmd> menus[] = {{"File", Cmd::MenuFile}, {"Edit", Cmd::MenuEdit}, {"View", Cmd::MenuView},
                                                 {"Tools", Cmd::MenuTools}, {"Help", Cmd::MenuHelp}};
    for (const auto& [name, command] : menus) {
        const auto title = std::find_if(commandRows, commandRows + commandRowCount,
                                        [&](const CommandRow& row) { return row.first == static_cast<int>(command); });
        QMenu* top = bar->addMenu(title->menuText);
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

void CommandTable::fillToolBar(QToolBar* bar) const {
    int group = 0;
    for (const Place& place : placesIn("Bar")) {
        if (group != 0 && group != place.group) bar->addSeparator();
        group = place.group;
        bar->addAction(m_actions.at(place.row->first));
    }
}
