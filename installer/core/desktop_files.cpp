/*
 * Works out which files the installation wants outside its own folder, as a list of paths and
 * contents; the files themselves are not written here. PlanDesktopFiles passes one plan through
 * the steps for launchers, icons and types, drop items and file manager menus, and each adds its
 * part. The steps read the choices, some also the settings, and the icons come from the installed
 * product folder. The path functions at the end are shared with the code that loads the choices,
 * so both sides agree on where a file lies.
 */
#include "installer/core/desktop_files.h"

#include "common/base/places.h"
#include "common/desktop/desktop_places.h"
#include "common/desktop/launchers.h"
#include "common/desktop/menu_choices.h"
#include "common/files/folders.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"
#include "installer/core/archive_kinds.h"
#include "installer/core/file_managers.h"

namespace fs = std::filesystem;

namespace {

using Plan = std::vector<PlannedFile>;

#ifdef __x86_64__
constexpr char shortcutName[] = "Kavoro (x64)";
#else
constexpr char shortcutName[] = "Kavoro";
#endif

// Each item gets a semicolon, the last one too, as lists in desktop entries have it: "a" and "b"
// give "a;b;". An empty set gives an empty text.
std::string listOf(const std::set<std::string>& texts) {
    std::string list;
    for (const std::string& text : texts) list += text + ';';
    return list;
}

std::string flag(bool set) {
    return set ? "true" : "";
}

// The other ways into the product. Desktops show them in the context menu of its launcher, where a name like "ヘルプ"
// needs no more words.
struct Action {
    // The id stands both in the launcher's "Actions" list and in the title of the action's group;
    // the two must match for a desktop to find the action.
    std::string id, name, icon;
    std::vector<std::string> command;
};

// Commands use full paths into the chosen folder, so they work without a search path. "uninstall"
// passes "/d" alone, since ReadInstallerArguments refuses it beside other arguments.
std::vector<Action> actionsOf(const fs::path& folder) {
    const std::string program = folder / "kavoro";
    return {
        {"split", GetText(Str::SplitFileShortcut), "kavoro-split", {program, "/div"}},
        {"command", GetText(Str::CommandLine7zShortcut), "kavoro-7z", {program, "/c"}},
        {"find", GetText(Str::FindInArchivesShortcut), "kavoro-find", {program, "/f"}},
        {"presets", GetText(Str::PresetCompressionShortcut), "kavoro-compress", {program, "/r"}},
        {"help", GetText(Str::HelpShortcut), "help-contents", {"xdg-open", folder / "help/index.htm"}},
        {"uninstall", GetText(Str::UninstallShortcut), "edit-delete", {folder / "install", "/d"}},
        {"readme", "Readme", "text-x-generic", {"xdg-open", folder / "kavoro.txt"}},
    };
}

std::string mainLauncherText(const InstallChoices& choices) {
    // One loop fills both texts, so no id is listed without its group. The groups are added last
    // because "Desktop Entry" has to be the first group of the file.
    std::string ids, groups;
    for (const Action& action : actionsOf(choices.folder)) {
        ids += action.id + ';';
        groups += LauncherGroup("Desktop Action " + action.id,
                                {{"Name", action.name}, {"Icon", action.icon}, {"Exec", ExecValue(action.command)}});
    }
    // Just the first line of the text fits into "Comment". Without a '\r', find gives npos and
    // substr keeps the whole text.
    const std::string description = GetText(Str::ApplicationDescription);
    // "MimeType" takes all OpenedTypes, not the chosen ones, so "open with" does not depend on the
    // choices. Without the program menu the launcher is still written, but hidden, because the
    // types need it.
    return LauncherGroup("Desktop Entry", {{"Type", "Application"},
                                           {"Name", shortcutName},
                                           {"GenericName", "Archive Manager"},
                                           {"GenericName[ja]", "書庫マネージャ"},
                                           {"Comment", description.substr(0, description.find('\r'))},
                                           {"Comment[ja]", "書庫をフォルダのように開き、解凍し、作成します"},
                                           {"Keywords", "archive;zip;7z;tar;lzh;extract;compress;書庫;解凍;圧縮;"},
                                           {"Icon", "kavoro"},
                                           {"Exec", ExecValue({choices.folder / "kavoro"}, "%F")},
                                           {"Categories", "Utility;Archiving;Compression;Qt;"},
                                           {"MimeType", listOf(OpenedTypes())},
                                           {"NoDisplay", flag(!choices.programMenu)},
                                           {"StartupNotify", "true"},  // or GNOME gives no activation token
                                           {"StartupWMClass", "Kavoro"},
                                           {"Actions", ids}}) +
           groups;
}

std::string simpleLauncher(const std::string& name, const char* icon, const std::vector<std::string>& command,
                           const std::string& hiddenForTypes = {}) {
    // With types the launcher is a hidden handler for them; without, it is a visible shortcut. The
    // one parameter decides both.
    return LauncherGroup("Desktop Entry", {{"Type", "Application"},
                                           {"Name", name},
                                           {"Icon", icon},
                                           {"Exec", ExecValue(command, "%F")},
                                           {"MimeType", hiddenForTypes},
                                           {"NoDisplay", flag(!hiddenForTypes.empty())}});
}

void planLaunchers(const InstallChoices& choices, Plan& plan) {
    const fs::path program = choices.folder / "kavoro", applications = DataHome() / "applications";
    plan.push_back({applications / mainLauncher, mainLauncherText(choices)});
    // This launcher opens the chosen types by extracting them at once. Without chosen kinds it
    // would have no types, and simpleLauncher would make it a visible shortcut.
    if (choices.openExtract && !choices.kinds.empty()) {
        plan.push_back({applications / extractLauncher,
                        simpleLauncher("Kavoro - " + WithoutAccessKey(GetText(Str::QuickExtract)), "kavoro-extract",
                                       {program, "/e"}, listOf(ChosenTypes(choices)))});
    }
    const std::string shortcut = simpleLauncher(shortcutName, "kavoro", {program});
    // Without a desktop folder DesktopShortcutPath is empty, so the test must come before its use.
    if (choices.desktopShortcut && DesktopFolder())
        plan.push_back({DesktopShortcutPath(), shortcut, PlannedFile::Executable});
    if (choices.sendToShortcut) plan.push_back({SendToFolder() / mainLauncher, shortcut});
    // Terminals find the program by its name there.
    const fs::path command = UserFolder(UserPlace::Home) / ".local/bin/kavoro";
    // For a link the second value is its target. If the product folder is ~/.local/bin itself, the
    // two paths are the same and the link would replace the program.
    if (command != program) plan.push_back({command, program, PlannedFile::Link});
}

void planDropItems(const InstallChoices& choices, Plan& plan) {
    const auto add = [&](const fs::path& folder, DropItem item, const char* icon) {
        const fs::path name = DropItemName(item);
        // The item's file name serves twice: for "a.b" the launcher is called "a", and kavshell
        // gets "drop" and ".b", with the dot, to tell the items apart.
        plan.push_back({DropItemPath(folder, item),
                        simpleLauncher(name.stem(), icon, {choices.folder / "kavshell", "drop", name.extension()}),
                        PlannedFile::Executable});
    };
    const auto addPair = [&](const fs::path& folder) {
        add(folder, DropItem::Compress, "kavoro-compress");
        add(folder, DropItem::Extract, "kavoro-extract");
    };
    // These come from the settings and not from the choices, since the dialogs store them by
    // themselves. The split item has its own setting and is planned just for the "send to" folder.
    if (GetProfileInt({"ShellExt", "SendtoDir"})) addPair(SendToFolder());
    if (GetProfileInt({"ShellExt", "CreateDevShortCut"})) add(SendToFolder(), DropItem::Split, "kavoro-split");
    if (const auto desktop = DesktopFolder(); desktop && GetProfileInt({"ShellExt", "SendtoDeskTop"}))
        addPair(*desktop);
}

std::string iconNameOf(const AssociationKind& kind, const InstallChoices& choices) {
    const auto picture = choices.pictures.find(kind.name);
    // A picture of the user's own comes first; its icon name is the file name without ".png", such
    // as "kavoro-own-zip".
    if (picture != choices.pictures.end() && !picture->second.empty()) return OwnPicturePath(kind.name).stem();
    const auto icon = choices.icons.find(kind.name);
    // An index counts if no file was chosen and it lies within ownIcons: 7 gives "kavoro-7z". The
    // cast turns a negative index into a huge number, so that it fails the same test. A choice
    // with a file but no picture falls back to the kind's usual icon.
    const bool chosen = icon != choices.icons.end() && icon->second.file.empty() &&
                        static_cast<size_t>(icon->second.index) < ownIcons.size();
    return ownIcons[chosen ? icon->second.index : kind.iconIndex];
}

void planIconsAndTypes(const InstallChoices& choices, Plan& plan) {
    for (const std::string name : ownIcons) {
        const std::string picture = ContentsOf(choices.folder / "icons" / (name + ".svg"));
        // An icon that is missing from the product folder is passed over, so the product files
        // must be copied before the plan is made.
        if (!picture.empty()) plan.push_back({DataHome() / "icons/hicolor/scalable/apps" / (name + ".svg"), picture});
    }
    for (const auto& [kind, picture] : choices.pictures) {
        if (!picture.empty()) plan.push_back({OwnPicturePath(kind), picture});
    }
    std::string types;
    for (const AssociationKind& kind : AssociationKinds()) {
        if (!choices.kinds.contains(kind.name)) continue;
        // Both, because a theme's own generic icon wins over a specific one from outside the theme.
        const std::string name = " name=\"" + iconNameOf(kind, choices) + "\"/>\n";
        // Each type of a chosen kind gets its own element with the system's descriptions, our
        // additions and the kind's icon. Thus all types of "tar" share one icon.
        for (const std::string& type : kind.types) {
            types += "  <mime-type type=\"" + type + "\">\n" + SystemMimeComments(type) + MissingMimeFacts(type) +
                     "    <icon" + name + "    <generic-icon" + name + "  </mime-type>\n";
        }
    }
    // With no chosen kind there is no package at all, rather than an empty one.
    if (types.empty()) return;
    plan.push_back({DataHome() / "mime/packages/kavoro.xml",
                    "<?xml version=\"1.0\" encoding=\"UTF-8\"?>\n"
                    "<mime-info xmlns=\"http://www.freedesktop.org/standards/shared-mime-info\">\n" +
                        types + "</mime-info>\n"});
}

}  // namespace

std::vector<PlannedFile> PlanDesktopFiles(const InstallChoices& choices, bool dark) {
    Plan plan;
    planLaunchers(choices, plan);
    planIconsAndTypes(choices, plan);
    // The drop items start kavshell, so without that program the plan ends with launchers, icons
    // and types.
    if (!IsThere(choices.folder / "kavshell")) return plan;
    if (choices.shellExt) planDropItems(choices, plan);
    PlanFileManagerMenus(choices, MenuIconName(GetProfileInt({"ShellExt", "Icon"}), dark), plan);
    return plan;
}

std::set<std::string> ChosenTypes(const InstallChoices& choices) {
    std::set<std::string> types;
    for (const AssociationKind& kind : AssociationKinds()) {
        // The loop goes over the table, so a name in choices.kinds that the table does not have
        // adds nothing.
        if (choices.kinds.contains(kind.name)) types.insert(kind.types.begin(), kind.types.end());
    }
    return types;
}

fs::path OwnPicturePath(const std::string& kind) {
    // iconNameOf takes the icon's name from this path, and LoadInstallerState reads the picture
    // back from it. With another path here, pictures from earlier installations would no longer be
    // found.
    return DataHome() / "icons/hicolor/256x256/mimetypes" / ("kavoro-own-" + kind + ".png");
}

fs::path DesktopShortcutPath() {
    const auto desktop = DesktopFolder();
    return desktop ? *desktop / mainLauncher : fs::path();
}
