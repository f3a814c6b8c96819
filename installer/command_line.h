#pragma once

#include <filesystem>
#include <string>
#include <vector>

// One run of the installer does one job.
enum class InstallerJob {
    Install,        // no switch, or "/silent"; from an update package it updates
    Associations,   // "/s"
    ShellSettings,  // "/c"
    ShellExt,       // "/shext:1" and "/shext:0"
    FixedCommands,  // "/commands:1" and "/commands:0"
    Uninstall,      // "/d"
    Help,           // "--help"
    Unknown,
};

struct InstallerRequest {
    InstallerJob job = InstallerJob::Install;
    bool on = false;           // of the two jobs that switch something
    bool silent = false;       // no window and no question
    bool openExtract = false;  // "/q" behind "/silent"
    bool operator==(const InstallerRequest&) const = default;
};

InstallerRequest ReadInstallerArguments(const std::vector<std::string>& arguments);

// The update module unpacks a package into a folder whose name begins with "~kavo".
bool IsUpdatePackageFolder(const std::filesystem::path& folder);
