#pragma once

#include <filesystem>
#include <map>
#include <set>
#include <string>

#include "common/desktop/install_record.h"

// What the wizard's pages collect. The items of the menus and the launchers that take dropped files are settings that
// their dialogs store by themselves.
struct InstallChoices {
    std::filesystem::path folder;
    bool shellExt = true;  // the menus in file managers
    bool fixedCommands = true;

    bool changeAssociations = true;
    std::set<std::string> kinds;
    bool openExtract = false;  // opening an archive extracts it at once
    std::map<std::string, IconChoice> icons;
    std::map<std::string, std::string> pictures;  // by kind, as PNG: the icons that come from a file of the user

    bool desktopShortcut = true, sendToShortcut = true, programMenu = true, findItem = true;
};

// The choices that describe the present installation, or the defaults for a first one.
InstallChoices LoadInstallerState();

// What "/silent" installs.
InstallChoices SilentChoices(bool openExtract);
