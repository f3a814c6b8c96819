/*
 * Gathers the wizard's starting choices from the install record, the settings and the desktop's
 * present defaults. An empty folder in the record means that nothing is installed yet. The silent
 * installation starts from the same state and switches most of it on.
 */
#include "installer/core/choices.h"

#include "common/base/places.h"
#include "common/settings/profile.h"
#include "installer/core/archive_kinds.h"
#include "installer/core/desktop_files.h"
#include "installer/core/recorded_files.h"

InstallChoices LoadInstallerState() {
    const InstallRecord record = ReadInstallRecord();
    const bool installed = !record.folder.empty();
    const auto isOn = [](SettingName name) { return GetProfileInt({"ShellExt", name}) != 0; };

    InstallChoices choices;
    choices.folder = installed ? record.folder : UserFolder(UserPlace::Home) / ".local/lib/kavoro";
    choices.shellExt = isOn("ShellExt");
    choices.fixedCommands = !installed || record.fixedCommands;
    choices.openExtract = GetProfileInt({"Option", "OpenExtract"}) != 0;
    // "Associate" works the other way round: a value other than 0 turns the changes off, and so
    // does openExtract.
    choices.changeAssociations = !isOn("Associate") && !choices.openExtract;
    const std::string defaults = ContentsOf(DefaultProgramsPath());
    for (const AssociationKind& kind : AssociationKinds()) {
        // A kind needs both the record and the desktop's word. If the user has since given "zip"
        // to another program, it is left out here and not taken back.
        if (record.kinds.contains(kind.name) && IsOurDefault(defaults, kind.types.front()))
            choices.kinds.insert(kind.name);
    }
    if (!installed) choices.kinds = UsualKinds();
    choices.icons = record.icons;
    for (const auto& [kind, icon] : record.icons) {
        // Read from the installed copy, so the file that the user once picked may be gone.
        if (!icon.file.empty()) choices.pictures[kind] = ContentsOf(OwnPicturePath(kind));
    }
    choices.desktopShortcut = isOn("CreateDesktopShortCut");
    choices.sendToShortcut = isOn("CreateSendtoShortCut");
    choices.programMenu = isOn("CreateProgMenu");
    choices.findItem = isOn("AppendFindArcDlg");
    return choices;
}

InstallChoices SilentChoices(bool openExtract) {
    InstallChoices choices = LoadInstallerState();
    choices.shellExt = choices.changeAssociations = true;
    choices.desktopShortcut = choices.sendToShortcut = choices.programMenu = choices.findItem = true;
    // Can turn the option on but not off.
    choices.openExtract |= openExtract;
    // Adds the usual kinds and keeps those already chosen, such as "iso".
    choices.kinds.merge(UsualKinds());
    return choices;
}
