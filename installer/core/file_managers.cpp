/*
 * Turns the menu choices into a list of planned files and leaves the writing to whoever carries
 * out the plan. Each choice is first described once as a FixedMenu, and one function per file
 * manager then derives its own format from that. The Python extensions instead share a single
 * loader, which is linked into the folder of each. The table of needs tells which packages to
 * report, and also whether Nautilus gets a script in place of its extension. Compiled loaders are
 * cleaned up on disk, which must come after the plan has been carried out, since a missing loader
 * is the sign to clean.
 */
#include "installer/core/file_managers.h"

#include <glob.h>
#include <unistd.h>

#include "common/base/language.h"
#include "common/desktop/desktop_places.h"
#include "common/desktop/launchers.h"
#include "common/desktop/menu_choices.h"
#include "common/files/folders.h"
#include "common/modules/modules.h"

namespace fs = std::filesystem;

namespace {

using Plan = std::vector<PlannedFile>;

constexpr char loaderName[] = "kavoro_menu.py";

// What a file manager needs besides itself; `file` is a pattern below the system's library folders.
struct Need {
    const char *program, *package, *file;
};
// Has a name of its own because PlanFileManagerMenus asks for it alone, besides its row in the
// table.
constexpr Need nautilusPython = {"nautilus", "python3-nautilus", "nautilus/extensions-*/libnautilus-python.so"};
constexpr Need needs[] = {
    {"thunar", "thunarx-python", "thunarx-3/thunarx-python.so"},
    {"thunar", "gir1.2-thunarx-3.0", "girepository-1.0/Thunarx-3.0.typelib"},
    {"thunar", "python3-gi", "python3*/*-packages/gi"},
    nautilusPython,
    {"nemo", "nemo-python", "nemo/extensions-*/libnemo-python.so"},
    {"caja", "python3-caja", "caja/extensions-*/libcaja-python.so"},
    {"pcmanfm", "libfm-modules", "libfm/modules/gtk-menu-actions.so"},
};

bool isMissing(const Need& need) {
    // A file manager that is not found needs nothing, so no package is reported for it and
    // Nautilus gets no script in place of the extension.
    if (!FindArcLibrary(need.program)) return false;
    glob_t found{};
    // The braces try three places, the last for multiarch systems: nemo's pattern may match below
    // /usr/lib/x86_64-linux-gnu/. One match anywhere gives 0; no match, or an error, counts as
    // missing.
    const int result =
        glob((std::string("/usr/{lib,lib64,lib/*-linux-*}/") + need.file).c_str(), GLOB_BRACE, nullptr, &found);
    globfree(&found);
    return result != 0;
}

// Planning and cleaning both take the places from here, so a folder added to the list is also
// cleaned. PCManFM has none, as it gets action files instead.
std::vector<fs::path> loaderPaths() {
    std::vector<fs::path> paths;
    for (const char* folder : {"thunarx-python", "nautilus-python", "nemo-python", "caja-python"})
        paths.push_back(DataHome() / folder / "extensions" / loaderName);
    return paths;
}

// An item that is the same for every selection.
struct FixedItem {
    std::string id, name, icon;
    std::vector<std::string> command;  // the selection follows
};

// Items that stand together: in a submenu when it has a title.
struct FixedMenu {
    // An empty title means no submenu: the items then stand directly in the menu.
    std::string id, title, icon;
    std::vector<FixedItem> items;
    // Limits the menu to a selection of exactly one folder in Dolphin and PCManFM. planForNautilus
    // does not read it.
    bool forOneFolder = false;
};

// Plasma shows the same menus on the desktop, where it gives files URLs of its own scheme.
void planForDolphin(const FixedMenu& menu, Plan& plan) {
    std::string ids, groups;
    for (const FixedItem& item : menu.items) {
        // The ids must be the same as in the group names below, as Dolphin finds a group through
        // this list. Items "a" and "b" give "a;b;" and the groups "Desktop Action a" and "Desktop
        // Action b".
        ids += item.id + ';';
        groups += LauncherGroup("Desktop Action " + item.id,
                                {{"Name", item.name}, {"Icon", item.icon}, {"Exec", ExecValue(item.command, "%F")}});
    }
    // Built after the loop because it needs the finished list of ids, but written before the
    // groups, since "Desktop Entry" has to be the first group.
    const std::string head =
        LauncherGroup("Desktop Entry", {{"Type", "Service"},
                                        {"MimeType", menu.forOneFolder ? "inode/directory;" : "all/all;"},
                                        {"X-KDE-ServiceTypes", "KonqPopupMenu/Plugin"},
                                        {"X-KDE-Protocols", "file,desktop"},
                                        {"X-KDE-Priority", "TopLevel"},
                                        {"X-KDE-RequiredNumberOfUrls", menu.forOneFolder ? "1" : ""},
                                        {"X-KDE-Submenu", menu.title},
                                        {"Icon", menu.icon},
                                        {"Actions", ids}});
    // KDE wants a service menu in the user's own folder to be executable.
    plan.push_back({DataHome() / "kio/servicemenus" / (menu.id + ".desktop"), head + groups, PlannedFile::Executable});
}

// No key "Schemes": PCManFM crashes on it when it opens a folder. Of a submenu it shows the tool tip as the name.
void planForPcManFm(const FixedMenu& menu, Plan& plan) {
    const fs::path folder = DataHome() / "file-manager/actions";
    std::string ids;
    for (const FixedItem& item : menu.items) {
        ids += item.id + ';';
        // Each item is a file of its own here. Its key "Profiles" and the name of its second group
        // must agree on "local".
        plan.push_back(
            {folder / (item.id + ".desktop"),
             LauncherGroup("Desktop Entry",
                           {{"Type", "Action"}, {"Name", item.name}, {"Icon", item.icon}, {"Profiles", "local;"}}) +
                 LauncherGroup("X-Action-Profile local", {{"Exec", ExecValue(item.command, "%F")},
                                                          {"MimeTypes", menu.forOneFolder ? "inode/directory;" : ""},
                                                          {"SelectionCount", menu.forOneFolder ? "=1" : ""}})});
    }
    // Without a menu file the actions stand by themselves. With one, ItemsList refers to them by
    // their file names without the extension, which is why those are the ids.
    if (menu.title.empty()) return;
    plan.push_back({folder / (menu.id + ".desktop"), LauncherGroup("Desktop Entry", {{"Type", "Menu"},
                                                                                     {"Name", menu.title},
                                                                                     {"Tooltip", menu.title},
                                                                                     {"Icon", menu.icon},
                                                                                     {"ItemsList", ids}})});
}

// Nautilus shows an executable file in its scripts folder under the file's name, and a folder as a
// submenu. So the name and the title become parts of the path, and ids and icons have no use.
void planForNautilus(const FixedMenu& menu, Plan& plan) {
    for (const FixedItem& item : menu.items) {
        std::string script = "#!/bin/sh\nexec";
        for (const std::string& argument : item.command) {
            script += " '";
            // Within single quotes the shell leaves all but the quote itself alone. That one
            // closes the string, adds an escaped quote and opens it again: it's becomes 'it'\''s'.
            for (const char c : argument) script += c == '\'' ? "'\\''" : std::string(1, c);
            script += '\'';
        }
        // An empty title adds no folder, so the script lies directly in "scripts". The quoted "$@"
        // keeps names with spaces whole.
        plan.push_back(
            {DataHome() / "nautilus/scripts" / menu.title / item.name, script + " \"$@\"\n", PlannedFile::Executable});
    }
}

void planMenu(const FixedMenu& menu, bool forNautilus, Plan& plan) {
    planForDolphin(menu, plan);
    planForPcManFm(menu, plan);
    if (forNautilus) planForNautilus(menu, plan);
}

// Menu and item share the id, which works only while the title is empty: with a title, PCManFM's
// menu file would get the same path as its item.
FixedMenu menuOfOne(const FixedItem& item) {
    return {item.id, "", item.icon, {item}};
}

}  // namespace

void PlanFileManagerMenus(const InstallChoices& choices, const std::string& icon, std::vector<PlannedFile>& plan) {
    const std::string kavshell = choices.folder / "kavshell";
    // One loader serves both choices, so either of them is enough to link it.
    if (choices.shellExt || choices.findItem) {
        for (const fs::path& path : loaderPaths())
            plan.push_back({path, choices.folder / loaderName, PlannedFile::Link});
    }
    if (choices.shellExt) {
        const char* name = "Kavoro のメニュー...";
        // The script is only a substitute: it is planned when Nautilus is found but its Python
        // library is not.
        planMenu(menuOfOne({"kavoro-menu", name, "kavoro", {kavshell, "menu", "--"}}), isMissing(nautilusPython), plan);
    }
    if (choices.findItem) {
        FixedMenu menu = menuOfOne(
            {"kavoro-find", WithoutAccessKey(FindInArchivesText()), "kavoro-find", {choices.folder / "kavoro", "/f"}});
        menu.forOneFolder = true;
        planMenu(menu, false, plan);
    }
    // Installation::applyToDesktop records the fixed commands by this same test, so the two must
    // change together.
    if (choices.fixedCommands && IsThere(choices.folder / "shkavoro11.so")) {
        FixedMenu menu = {"kavoro-commands", "Kavoro", icon};
        for (const FixedCommand& command : fixedCommands) {
            // Dolphin sorts the items by their ids.
            const std::string id = "kavoro-command-" + std::to_string(menu.items.size() + 1), letter(1, command.letter);
            menu.items.push_back({id, WithoutAccessKey(command.title()), icon, {kavshell, "command", letter, "--"}});
        }
        // Unlike the menu above, these go to Nautilus as scripts whether or not its extension can
        // run.
        planMenu(menu, true, plan);
    }
}

std::vector<std::string> MissingMenuPackages() {
    std::vector<std::string> packages;
    // One program can add several packages, Thunar up to three.
    for (const Need& need : needs) {
        if (isMissing(need)) packages.push_back(need.package);
    }
    return packages;
}

void RemoveCompiledLoaders() {
    for (const fs::path& loader : loaderPaths()) {
        if (IsThere(loader)) continue;
        const fs::path cache = loader.parent_path() / "__pycache__";
        std::error_code ignored;
        bool found = false;
        // A cache folder that does not exist gives an empty loop, as the error is ignored.
        for (const fs::directory_entry& entry : fs::directory_iterator(cache, ignored)) {
            // Python puts its version after the stem, as in kavoro_menu.cpython-312.pyc. The dot
            // in the comparison spares a module whose name merely begins alike.
            if (entry.path().filename().native().starts_with(loader.stem().native() + '.'))
                found |= fs::remove(entry.path(), ignored);
        }
        // rmdir takes only an empty folder, so the compiled files of other extensions keep it. A
        // folder that held nothing of ours is not touched even when empty.
        if (found) rmdir(cache.c_str());
    }
}
