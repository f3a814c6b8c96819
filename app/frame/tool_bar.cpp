/*
 * Keeps a tool bar in step with a stored list of command numbers. The constructor reads that list
 * from the profile, takes the commands of the Bar menu when nothing usable is stored, chooses
 * pictures and then fills the bar. Later changes to the buttons or their menus go through fill(),
 * which builds the bar afresh from m_buttons and m_dropDowns, so those two members are the truth
 * and the widgets merely follow.
 */
#include "app/frame/tool_bar.h"

#include <QToolButton>
#include <algorithm>
#include <utility>

#include "app/frame/theme_pictures.h"
#include "common/look/look.h"
#include "common/settings/profile.h"

namespace {

constexpr int layoutVersion = 6;
constexpr int smallEdge = 22, largeEdge = 32;

// Stored as "2004 2013 0 2023".
std::vector<int> storedButtons(const CommandTable& commands) {
    // A list stored under a lower layout number is dropped whole.
    if (GetProfileInt({"BarState", "First"}) < layoutVersion) return {};
    std::vector<int> buttons;
    const QByteArray stored = QByteArray::fromStdString(GetProfileBinary({"BarState", "ToolBar"}));
    for (const QByteArray& number : stored.split(' ')) {
        // An empty value splits into one empty piece, and toInt gives 0 for that. Without the flag
        // it would pass as a separator.
        bool isNumber = false;
        const int command = number.toInt(&isNumber);
        if (isNumber && (command == 0 || commands.find(command))) buttons.push_back(command);
    }
    return buttons;
}

}  // namespace

CMainToolBar::CMainToolBar(CommandTable& commands, QWidget* parent)
    : QToolBar(parent), m_commands(commands), m_buttons(storedButtons(commands)) {
    setObjectName("ToolReBar");
    setWindowTitle("ツールバー");
    setToolButtonStyle(Qt::ToolButtonTextUnderIcon);
    if (m_buttons.empty()) m_buttons = CommandTable::commandsIn(CommandMenu::Bar);
    takePictures();
    fill();
}

void CMainToolBar::setButtons(std::vector<int> buttons) {
    m_buttons = std::move(buttons);
    QByteArray text;
    for (int command : m_buttons) text += QByteArray::number(command) + " ";
    WriteProfileBinary({"BarState", "ToolBar"}, text.trimmed().toStdString());
    WriteProfileInt({"BarState", "First"}, layoutVersion);
    fill();
}

void CMainToolBar::setDropDown(Cmd command, QMenu* menu) {
    // A command that was not in the map gets a null entry here, so passing null for it changes
    // nothing and rebuilds nothing.
    if (std::exchange(m_dropDowns[static_cast<int>(command)], menu) != menu) fill();
}

void CMainToolBar::takePictures() {
    // The style's own arrow for buttons that have no room is black in the dark look, too.
    if (auto* more = findChild<QToolButton*>("qt_toolbar_ext_button"))
        more->setIcon(QIcon::fromTheme("arrow-right-double"));
    const int64_t wanted = GetProfileInt({"Settings", "ToolBarButton"});
    const QSize size = wanted == ToolPicturesFromTheme ? TakeThemePictures(m_commands) : QSize();
    // An empty size means no theme pictures, and the own ones follow.
    if (!size.isEmpty()) {
        setIconSize(size);
        return;
    }
    TakeOwnPictures(m_commands);
    const bool isSmall = wanted == ToolPicturesSmall || (wanted == ToolPicturesFromTheme && IsSmallDarkTheme());
    const int edge = GrownWithLetters(isSmall ? smallEdge : largeEdge, font());
    setIconSize({edge, edge});
}

void CMainToolBar::fill() {
    // The buttons are made anew, so the menus must be attached again below.
    clear();
    for (int command : m_buttons) {
        if (command == 0) {
            addSeparator();
            continue;
        }
        QAction* action = m_commands.find(command);
        addAction(action);
        auto* button = qobject_cast<QToolButton*>(widgetForAction(action));
        const auto menu = m_dropDowns.find(command);
        if (!button || menu == m_dropDowns.end() || !menu->second) continue;
        button->setMenu(menu->second);
        button->setPopupMode(QToolButton::MenuButtonPopup);
    }
}
