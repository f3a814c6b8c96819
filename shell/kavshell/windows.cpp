/*
 * Builds kavshell's windows from plain data and returns what the user picked. Both menus go
 * through fill, which makes Qt actions of the items, and run, which blocks until the menu closes;
 * the clicked action has by then written its choice into a variable of the caller. The settings
 * page is a modal dialog whose buttons start other programs. All of it needs a running Qt
 * application.
 */
#include "shell/kavshell/windows.h"

#include <QGroupBox>
#include <QGuiApplication>
#include <QMenu>
#include <QWidgetAction>

#include "common/desktop/dialogs/side_program.h"
#include "common/desktop/launchers.h"
#include "common/look/controls.h"
#include "common/look/message_box.h"
#include "common/look/wayland.h"
#include "shell/commands/command_lines.h"
#include "shell/commands/settings_page.h"

namespace {

constexpr int iconSize = 48, titleMargin = 6;

// The actions keep references to the items and to `chosen`, so both must outlive the menu.
// `chosen` stays empty when the menu closes without a click.
void fill(QMenu* menu, const MenuItems& items, std::optional<MenuChoice>& chosen) {
    menu->setToolTipsVisible(true);
    for (const MenuItem& item : items) {
        if (item.text.empty()) {
            menu->addSeparator();
        } else if (!item.items.empty()) {
            fill(menu->addMenu(ToQString(item.text)), item.items, chosen);
        } else {
            // The result is the choice stored in the item; the tick that Qt flips at the click is
            // not read.
            QAction* action = menu->addAction(ToQString(item.text), [&chosen, &item] { chosen = item.choice; });
            action->setToolTip(ToQString(item.help));
            action->setEnabled(item.enabled);
            // An item without a value in `checked` gets no box, which differs from one that is
            // unticked.
            action->setCheckable(item.checked.has_value());
            action->setChecked(item.checked.value_or(false));
        }
    }
}

void run(QMenu& menu, QPoint place) {
    // Wayland allows a pop-up only beside a window of its program, and there is none. A window of its own notices
    // neither a choice nor a click elsewhere, and finds its submenus only when it believes to stand at the origin.
    if (IsWayland()) {
        menu.setWindowFlags(Qt::Dialog);
        // The top menu also reports clicks in its submenus, so this one connection covers them
        // all.
        QObject::connect(&menu, &QMenu::triggered, &menu, &QWidget::close);
        QObject::connect(qGuiApp, &QGuiApplication::applicationStateChanged, &menu, [&menu](Qt::ApplicationState now) {
            if (now == Qt::ApplicationInactive) menu.close();
        });
        place = {};
    }
    menu.exec(place);
}

}  // namespace

unsigned HeldKeys() {
    // This asks for the keys held now; the modifiers of the last event would be stale before any
    // event has arrived.
    const Qt::KeyboardModifiers held = QGuiApplication::queryKeyboardModifiers();
    return (held & Qt::ControlModifier ? Key::Control : 0) | (held & Qt::ShiftModifier ? Key::Shift : 0);
}

PopUpAnswer ShowPopUp(const MenuItems& items, QPoint place) {
    PopUpAnswer answer;
    QMenu menu;
    // It is a submenu already.
    const bool isWrapped = items.size() == 1 && !items[0].items.empty() && !items[0].items[0].checked;
    // Both branches name existing lists, so no copy is made. A temporary copy would leave the
    // actions with dangling references.
    fill(&menu, isWrapped ? items[0].items : items, answer.choice);
    menu.addSeparator();
    // This item sets only the flag and leaves the choice empty, so the caller has to look at the
    // flag first.
    menu.addAction(ProgramIcon(), Tr(Str::KavoroSettings) + "...", [&] { answer.wantsSettings = true; });
    run(menu, place);
    return answer;
}

std::optional<MenuChoice> ShowSubmenuAlone(const MenuItem& submenu, QPoint place) {
    std::optional<MenuChoice> chosen;
    QMenu menu;
    // The label shows rich text because of the bold tags, so characters such as "<" in the title
    // must be escaped. The access key mark goes too, as a heading cannot be chosen.
    auto* title = new QLabel("<b>" + ToQString(WithoutAccessKey(submenu.text)).toHtmlEscaped() + "</b>");
    title->setMargin(titleMargin);
    auto* heading = new QWidgetAction(&menu);
    // The action takes ownership of the label, and the menu owns the action.
    heading->setDefaultWidget(title);
    menu.addAction(heading);
    menu.addSeparator();
    fill(&menu, submenu.items, chosen);
    run(menu, place);
    return chosen;
}

void ShowPropDlg() {
    QDialog dialog;
    dialog.setWindowTitle(Tr(Str::KavoroSettings));
    auto* group = new QGroupBox(settingsPageGroup);
    auto* grid = new QGridLayout(group);
    grid->setSpacing(10);
    auto* icon = new QLabel;
    icon->setPixmap(ProgramIcon().pixmap(iconSize));
    auto* text = new QLabel(settingsPageText);
    text->setWordWrap(true);
    grid->addWidget(icon, 0, 0);
    grid->addWidget(text, 0, 1);
    for (const SettingsButton& button : settingsButtons) {
        auto* made = Numbered(new QPushButton(button.text), button.number);
        // The reference to `button` stays valid because settingsButtons is a constant with static
        // lifetime. The page remains open after a start, and a failed one is told on top of it.
        QObject::connect(made, &QPushButton::clicked, &dialog, [&dialog, &button] {
            const StartTrouble trouble = StartOwnProgram(button.program, {button.argument});
            if (!trouble.empty()) AppMessageBox(ToQString(trouble), Box::Error, &dialog);
        });
        // rowCount is the first row below those in use, so the buttons land in rows 1 and 2.
        grid->addWidget(made, grid->rowCount(), 1);
    }
    auto* close = Numbered(new QPushButton("閉じる", &dialog), Button::Ok);
    QObject::connect(close, &QPushButton::clicked, &dialog, &QDialog::accept);
    auto* layout = new QVBoxLayout(&dialog);
    layout->setSizeConstraint(QLayout::SetFixedSize);
    layout->addWidget(group);
    layout->addLayout(ButtonRow({close}));
    RunDialog(&dialog);
}
