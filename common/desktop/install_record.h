#pragma once

#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <system_error>

#include "common/desktop/default_programs.h"

// One icon of a file that holds several. An empty file means Kavoro's own icons.
struct IconChoice {
    std::filesystem::path file;
    int index = 0;
    bool operator==(const IconChoice&) const = default;
};

// Everything that the installer made or replaced for this user. Removal undoes this and nothing else. A path enters
// the record before it is made, so that a run that was killed leaves nothing unknown behind.
struct InstallRecord {
    std::filesystem::path folder;  // the program's folder; empty until an installation has come to its end
    std::set<std::filesystem::path> productFiles;
    // Launchers, menu files and icons, each with the digest of what was written, by which a user's own edit is
    // recognised. The digest is empty while the file is being written.
    std::map<std::filesystem::path, std::string> desktopFiles;
    std::set<std::filesystem::path> madeFolders;
    std::optional<std::string> launcherCache;  // the digest of mimeinfo.cache, where there was none before
    std::set<std::string> kinds;               // the kinds of archives that open with Kavoro: "zip"
    std::map<std::string, IconChoice> icons;   // by kind, where the user chose one
    ReplacedDefaults defaults;
    bool fixedCommands = false;
};

std::filesystem::path InstallRecordPath();
// An empty one when there is none. When the home folder has moved, or was copied to another machine, the paths follow
// it, and `folder` is empty.
InstallRecord ReadInstallRecord();
bool WriteInstallRecord(const InstallRecord& record, std::error_code& reason);

// The folder of this user's installation; nothing when there is none or its main program is gone.
std::optional<std::filesystem::path> InstalledFolder();

// Whether the files of the five fixed commands are installed for this user.
bool IsWin11MenuInstalled();
