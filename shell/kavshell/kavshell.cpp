/*
 * Runs one verb of the command line and turns its outcome into an exit code. takePaths first
 * splits the paths from the words, then runVerb checks the call and hands it to a Kavshell, which
 * keeps the paths and the late-started windows. A choice from the pop-up and one read from the
 * arguments both end in InvokeCommand, which asks what is still open and starts the program.
 * Troubles travel as text to finish, where an empty text means success.
 */
#include "shell/kavshell/kavshell.h"

#include <QCursor>
#include <algorithm>
#include <iostream>

#include "common/files/folders.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "shell/commands/drop_target.h"
#include "shell/dialogs/late_windows.h"
#include "shell/dialogs/name_dialogs.h"
#include "shell/kavshell/windows.h"
#include "shell/menu/create_menu.h"
#include "shell/win11/shkavoro11.h"

namespace {

using Words = std::vector<std::string>;

constexpr int exitDone = 0, exitFailed = 1, exitWrongCall = 2;

// Nothing means that the command is no check item; InvokeCommand's loop ends on that.
std::optional<Setting> settingOfCheckItem(MenuCommand command) {
    switch (command) {
        case MenuCommand::CheckSingle:
            return Setting("ShellExt", "Single");
        case MenuCommand::CheckEncrypt:
            return Setting("ShellExt", "Encrypt");
        case MenuCommand::CheckMakeSfx:
            return Setting("ShellExt", "MakeSfx");
        case MenuCommand::CheckInputArcName:
            return Setting("ShellExt", "InputArcName");
        default:
            return std::nullopt;
    }
}

// The menu and the commands look at m_paths.front(), so runVerb must turn away empty selections
// before it calls them. Only drop and settings work without paths.
class Kavshell {
public:
    explicit Kavshell(Words paths) : m_paths(std::move(paths)) {}

    int menu();
    int InvokeCommand(MenuChoice choice);
    int fixedCommand(char letter);
    int drop(const std::string& target);
    int settings();

private:
    Selection selection(const MenuSettings& settings, unsigned keys, const std::string& dropFolder = {}) const {
        return LookAtSelection(
            {.first = m_paths.front(), .count = m_paths.size(), .dropFolder = dropFolder, .keys = keys}, settings);
    }
    std::optional<MenuChoice> ReshowMenuAfterToggle(const MenuChoice& toggled, QPoint place);
    int finish(const StartTrouble& trouble);
    bool needWindows();

    Words m_paths;
    LateWindows m_windows{"Kavoro"};
};

int Kavshell::finish(const StartTrouble& trouble) {
    if (!trouble.empty()) m_windows.tellError(trouble);
    return trouble.empty() ? exitDone : exitFailed;
}

// The second start only repeats the answer, as the application exists by then.
bool Kavshell::needWindows() {
    if (!m_windows.start()) m_windows.tellError("ウィンドウを開くにはディスプレイが必要です。");
    return m_windows.start();
}

int Kavshell::menu() {
    if (!needWindows()) return exitFailed;
    // The pointer is read before the menu opens, as it moves while the user chooses. The same
    // place positions the pop-up and becomes the point of the choice.
    const QPoint place = QCursor::pos();
    const MenuSettings shown = ReadMenuSettings();
    const PopUpAnswer answer = ShowPopUp(QueryContextMenu(selection(shown, HeldKeys()), shown), place);
    if (answer.wantsSettings) return settings();
    if (!answer.choice) return exitFailed;
    MenuChoice choice = *answer.choice;
    choice.point = {place.x(), place.y()};
    return InvokeCommand(choice);
}

// A menu closes at every click, so its check items bring it back: the user goes on to the next one, or to a format.
std::optional<MenuChoice> Kavshell::ReshowMenuAfterToggle(const MenuChoice& toggled, QPoint place) {
    // The settings are read anew because InvokeCommand has just written one of them, and the menu
    // must show the new tick.
    const MenuSettings shown = ReadMenuSettings();
    const auto submenu =
        BuildCreateArchiveSubmenu(selection(shown, toggled.deleteSources ? Key::Shift : 0, toggled.folder), shown);
    std::optional<MenuChoice> choice = submenu ? ShowSubmenuAlone(*submenu, place) : std::nullopt;
    // The point stays that of the first menu, not the place where a check item was clicked.
    if (choice) choice->point = toggled.point;
    return choice;
}

int Kavshell::InvokeCommand(MenuChoice choice) {
    std::optional<QPoint> place;
    // Each round stores one toggled setting and shows the submenu again, until the user picks a
    // real command or closes it. Closing it is no failure, since the settings are already saved.
    while (const auto setting = settingOfCheckItem(choice.command)) {
        WriteProfileInt(*setting, choice.check);
        // Without a display the setting is still stored; only the menu does not come back.
        if (!m_windows.start()) return exitDone;
        // The place is taken once, so that the menu reappears at the same spot after every toggle.
        if (!place) place = QCursor::pos();
        const auto next = ReshowMenuAfterToggle(choice, *place);
        if (!next) return exitDone;
        choice = *next;
    }
    if (choice.command == MenuCommand::Link) return finish(StartLinkTool(choice, m_paths));

    // The name is worked out for every command and passed along; with Shift, ExtractIntoNewFolder
    // offers it to the user for editing first.
    std::optional<std::string> newFolder = NewFolderName(m_paths.front(), choice.keys);
    if (choice.command == MenuCommand::ExtractIntoNewFolder && choice.keys & Key::Shift) {
        newFolder = needWindows() ? AskNewFolderName(TargetFolder(choice, m_paths), *newFolder) : std::nullopt;
        if (!newFolder) return exitFailed;
    }
    // value() throws for a command without a request, so check items and Link must have been dealt
    // with above.
    return finish(RunKavoroCommand(RequestFor(choice, m_paths, *newFolder).value()));
}

int Kavshell::fixedCommand(char letter) {
    ModuleTrouble ignored;
    const auto module = LoadArcLibrary("ShKavoro11.dll", nullptr, 0, ignored);
    // The function is looked up by name at run time, and its type comes from the declaration in
    // the included header. A change of that signature must reach both sides.
    const auto invoke = module ? module->function<decltype(InvokeFixedCommand)>("InvokeFixedCommand") : nullptr;
    if (!invoke) return finish(FormatText(Str::NamedItemNotFound, "shkavoro11.so"));
    StartTrouble trouble;
    if (invoke(letter, m_paths, trouble)) return exitDone;
    // A refusal without a text means that the call itself was wrong, as for an unknown letter, and
    // leads to the usage text.
    return trouble.empty() ? exitWrongCall : finish(trouble);
}

int Kavshell::drop(const std::string& target) {
    // The order matters: HeldKeys needs the Qt application that start creates, and a target that
    // does not exist never causes one to be started. Without a display the files are added, not
    // moved.
    const bool move = IsThere(target) && m_windows.start() && HeldKeys() & Key::Shift;
    return finish(RunDrop(target, m_paths, move));
}

int Kavshell::settings() {
    if (!needWindows()) return exitFailed;
    ShowPropDlg();
    return exitDone;
}

// Takes the paths off the arguments. Nautilus gives its scripts names that are relative to the folder it shows.
Words takePaths(Words& arguments) {
    Words paths;
    auto end = std::ranges::find(arguments, "--");
    // A drop has no "--" before its paths, so everything after the target is a path, even an item
    // named "--".
    if (arguments.size() >= 2 && arguments[0] == "drop") {
        end = arguments.begin() + 2;
        paths.assign(end, arguments.end());
    } else if (end != arguments.end()) {
        paths.assign(end + 1, arguments.end());
    } else if (!arguments.empty() && arguments.back() == "--input") {
        // Steps back onto "--input" itself, so that the erase below removes it as it removes "--"
        // and what follows.
        --end;
        for (std::string path; std::getline(std::cin, path, '\0');) paths.push_back(path);
    }
    arguments.erase(end, arguments.end());
    for (std::string& path : paths) path = FullPath(path);
    return paths;
}

int runVerb(const Words& words, const Words& paths) {
    Kavshell shell(paths);
    const std::string verb = words.empty() ? "" : words[0];
    if (verb == "settings" && words.size() == 1) return shell.settings();
    if (verb == "drop" && words.size() == 2) return shell.drop(words[1]);
    // Some file managers offer their fixed items also where nothing is selected.
    if (paths.empty() && (verb == "menu" || verb == "command")) {
        LateWindows("Kavoro").tellError("ファイルまたはフォルダを選択してください。");
        return exitFailed;
    }
    if (verb == "menu" && words.size() == 1) return shell.menu();
    if (verb != "command") return exitWrongCall;
    // A single letter is a fixed command and a longer word a menu command: "command C" goes to
    // fixedCommand('C'), "command link" to ReadChoiceArguments.
    if (words.size() == 2 && words[1].size() == 1) return shell.fixedCommand(words[1][0]);
    const auto choice = ReadChoiceArguments({words.begin() + 1, words.end()});
    return choice ? shell.InvokeCommand(*choice) : exitWrongCall;
}

}  // namespace

int RunKavshell(const Words& arguments) {
    constexpr const char* usage =
        "使い方: kavshell menu -- 項目 ... | command コマンド -- 項目 ... | drop ドロップ先 項目 ... | settings\n";
    if (arguments == Words{"--help"}) return std::cout << usage, exitDone;
    Words words = arguments;
    const Words paths = takePaths(words);
    const int exitCode = runVerb(words, paths);
    // Any wrong call ends here, so the branches above need not print the usage themselves.
    if (exitCode == exitWrongCall) std::cerr << usage;
    return exitCode;
}
