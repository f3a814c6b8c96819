// Bars, panes and the window's place: shown, hidden, locked, and back at the next start.

#include <QApplication>
#include <QMenuBar>
#include <QScreen>
#include <QSplitter>
#include <QStyle>
#include <algorithm>

#include "app/core/application.h"
#include "app/frame/address_bar.h"
#include "app/frame/main_frame.h"
#include "app/frame/status_bar.h"
#include "app/frame/tab_bar.h"
#include "app/frame/tool_bar.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/look/look.h"
#include "common/look/text.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"

namespace {

constexpr int beside = 25;        // pixels right and down of another window
constexpr int narrowestTree = 2;  // pixels
constexpr int firstTreeLetters = 34, firstWindowLetters = 222, firstWindowLines = 42;  // sizes for a new user
constexpr int tabWindow = 2, oneWindow = 0;                                            // Option/ManyInstance

bool setting(SettingName name) {
    return GetProfileInt({"Settings", name}) != 0;
}

void lockBars(CMainFrame& window, bool locked) {
    window.toolBar().setMovable(!locked);
    window.addressBar().setMovable(!locked);
}

// Taking a bar out and adding it again drops the place to which it was dragged; the break then
// puts the address bar on a row of its own.
void resetBars(CMainFrame& window) {
    for (QToolBar* bar : std::initializer_list<QToolBar*>{&window.toolBar(), &window.addressBar()}) {
        window.removeToolBar(bar);
        window.addToolBar(Qt::TopToolBarArea, bar);
        // removeToolBar() has hidden it.
        bar->show();
    }
    window.insertToolBarBreak(&window.addressBar());
    lockBars(window, false);
}

}  // namespace

// The order counts: restoreState() can place only bars that the window already has, and the
// settings read after it win over the visibility stored in the state.
void CMainFrame::restoreBars() {
    for (QToolBar* bar : std::initializer_list<QToolBar*>{m_toolBar, m_addressBar}) {
        bar->setFloatable(false);
        bar->setAllowedAreas(Qt::TopToolBarArea | Qt::BottomToolBarArea);
    }
    addToolBar(m_toolBar);
    addToolBarBreak();
    addToolBar(m_addressBar);
    // An empty or foreign value is refused, which leaves the two rows made above.
    restoreState(QByteArray::fromStdString(GetProfileBinary({"BarState", "ToolReBar"})));
    m_toolBar->setVisible(setting("ToolBar"));
    m_addressBar->setVisible(setting("ShowAddressBar"));
    m_status->setVisible(setting("StatusBar"));
    m_treePane->setVisible(setting("ShowLeftView"));
    lockBars(*this, setting("FixReBar"));
    setTabMode(wantsTabs());

    // Without a stored width the tree gets room for 34 letters, 238 pixels if a letter is 7 wide;
    // a stored 0 is raised to 2.
    const int treeWidth = HasProfileValue({"WindowSize", "SplitterX"})
                              ? std::max(static_cast<int>(GetProfileInt({"WindowSize", "SplitterX"})), narrowestTree)
                              : LetterWidth(fontMetrics()) * firstTreeLetters;
    m_panes->setSizes({treeWidth, 10 * treeWidth});
}

void CMainFrame::saveSettings() const {
    // Otherwise the state of this window would replace the values that were just restored.
    if (SettingsStore::get().wasRestored()) return;
    ProfileTransaction all;
    m_list->saveSettings();
    // isHidden() tells what is wanted of the part itself; isVisible() would be false for a shown
    // bar in a window that is already closed, and the bar would be missing at the next start.
    WriteProfileInt({"Settings", "ToolBar"}, !m_toolBar->isHidden());
    WriteProfileInt({"Settings", "ShowAddressBar"}, !m_addressBar->isHidden());
    WriteProfileInt({"Settings", "FixReBar"}, !m_toolBar->isMovable());
    WriteProfileInt({"Settings", "StatusBar"}, !m_status->isHidden());
    // A window that was put beside another one leaves the stored place alone, or it would creep 25
    // pixels further with such windows.
    if (!m_besideOther) {
        WriteProfileBinary({"WindowSize", "Place"}, saveGeometry().toStdString());
        WriteProfileBinary({"BarState", "ToolReBar"}, saveState().toStdString());
    }
    // The splitter reports 0 for a hidden pane, which would replace the width that the user chose.
    if (!m_treePane->isHidden()) WriteProfileInt({"WindowSize", "SplitterX"}, m_panes->sizes().front());
    if (!setting("AutoShowView")) WriteProfileInt({"Settings", "ShowLeftView"}, !m_treePane->isHidden());
    if (GetProfileInt({"Option", "RemoveDirHist"})) {
        DeleteProfileSection("DirHistory");
        DeleteProfileSection("CompressDirHistory");
        DeleteProfileSection("FindDirHist");
        m_application.recentFiles().clear();
    }
    all.commit();
}

// A wish comes first, then a place beside the other window, then the stored geometry, and last a
// centred default, which is also taken when restoreGeometry() refuses an empty or foreign value.
void CMainFrame::place(const std::optional<QRect>& wish, const std::optional<QRect>& otherWindow) {
    m_besideOther = otherWindow && !wish;
    if (!wish && !otherWindow && restoreGeometry(QByteArray::fromStdString(GetProfileBinary({"WindowSize", "Place"}))))
        return FitOnScreen(this);
    QRect wanted;
    if (wish) {
        wanted = *wish;
    } else if (otherWindow) {
        // A window at 100, 100 leads to 125, 125. If the shifted rectangle would leave the usable
        // area of the screen, it moves to the top left corner of that area and keeps its size.
        wanted = otherWindow->translated(beside, beside);
        const QScreen* there = QApplication::screenAt(otherWindow->center());
        if (there && !there->availableGeometry().contains(wanted))
            wanted.moveTopLeft(there->availableGeometry().topLeft());
    } else {
        const QRect room = screen()->availableGeometry();
        const QSize usual(LetterWidth(fontMetrics()) * firstWindowLetters, fontMetrics().height() * firstWindowLines);
        // At most nine tenths of the screen: 222 letters of 7 pixels make 1554, which a room 1366
        // wide cuts to 1229.
        wanted = QRect(QPoint(), usual.boundedTo(room.size() * 0.9));
        wanted.moveCenter(room.center());
    }
    if (QScreen* holder = QApplication::screenAt(wanted.center())) setScreen(holder);
    setGeometry(wanted);
    FitOnScreen(this);
}

bool CMainFrame::wantsTabs() {
    return GetProfileInt({"Option", "ManyInstance"}) == tabWindow;
}

// Qt runs neither of two enabled actions that share a shortcut, so Ctrl+W has to change hands:
// with tabs it belongs to CloseArchive, without them to Exit. Ctrl+F4 closes the archive in both
// modes.
void CMainFrame::setTabMode(bool tabs) {
    m_tabMode = tabs;
    m_tabRow->setVisible(tabs);
    // Closing a tab is what these keys mean as soon as there are tabs.
    const QKeySequence close("Ctrl+W");
    m_commands.action(Cmd::Exit)->setShortcut(tabs ? QKeySequence("Alt+F4") : close);
    QList<QKeySequence> keys = {QKeySequence("Ctrl+F4")};
    if (tabs) keys << close;
    m_commands.action(Cmd::CloseArchive)->setShortcuts(keys);
    m_commands.action(Cmd::NewWindow)->setText(tabs ? Tr(Str::NewTabMenu).section('\t', 0, 0) : "新規起動(&N)");
}

void CMainFrame::bindBarCommands() {
    // Whether a part is wanted, also while the window itself is hidden.
    const auto toggle = [this](std::initializer_list<Cmd> commands, QWidget* part) {
        for (Cmd command : commands) {
            m_commands.bindChecked(
                command, [part] { part->setVisible(part->isHidden()); }, [part] { return !part->isHidden(); });
        }
    };
    toggle({Cmd::ToggleToolBar, Cmd::ToggleToolBarFromBars}, m_toolBar);
    toggle({Cmd::ToggleAddressBar, Cmd::ToggleAddressBarFromBars}, m_addressBar);
    toggle({Cmd::ToggleFolderTree}, m_treePane);
    toggle({Cmd::ToggleStatusBar}, m_status);
    m_commands.bind(Cmd::CloseFolderTree, [this] { m_treePane->hide(); });
    // lockBars() sets both bars alike, so the tool bar can answer for the two.
    m_commands.bindChecked(
        Cmd::LockBars, [this] { lockBars(*this, m_toolBar->isMovable()); }, [this] { return !m_toolBar->isMovable(); });
    m_commands.bind(Cmd::ResetBars, [this] { resetBars(*this); });
    m_commands.bind(Cmd::CustomizeToolBar, [this] { CustomizeToolBar(*m_toolBar, m_commands, this); });
    m_commands.bind(Cmd::FocusAddressBar, [this] {
        if (!m_addressBar->isHidden()) m_addressBar->takeFocus();
    });
    m_commands.bindChecked(
        Cmd::ToggleTabWindow,
        [this] {
            // Tab mode ends only once the other tabs are closed. If that fails the mode stays, and
            // the line below writes the old value again.
            if (!m_tabMode || m_document.closeOtherTabs(&m_document.current())) setTabMode(!m_tabMode);
            WriteProfileInt({"Option", "ManyInstance"}, m_tabMode ? tabWindow : oneWindow);
        },
        [this] { return m_tabMode; });
    // Through the action and not setTabMode(), so that closing the other tabs and writing the
    // setting happen here too.
    m_commands.bind(Cmd::HideTabWindow, [this] { m_commands.action(Cmd::ToggleTabWindow)->trigger(); });
}
