#pragma once

#include <optional>
#include <string>

#include "app/tools/update/version_line.h"
#include "common/modules/download.h"

// The exports of freshkit.so as the program uses them for updates.
struct UpdateModule {
    decltype(&CheckLatestVersion) check;
    decltype(&CheckLatestVersionQuietly) checkQuietly;
    decltype(&CheckLatestArcLibVersion) checkLibraries;
    decltype(&GetFix_txt) notes;
    decltype(&DownloadOffered) download;

    // Downloads one package with the line's date and size. The settings decide what happens to it. `package` is the
    // name by which it knows itself.
    bool downloadOne(QWidget* owner, const std::string& location, const VersionLine& line, const std::string& package,
                     bool isBeta = false) const;
};

std::optional<UpdateModule> LoadUpdateModule();                   // nothing when it is missing or too old
std::optional<UpdateModule> RequireUpdateModule(QWidget* owner);  // the same, and the user is told so

inline bool HasUpdateSite() {
    return !WebFolder().empty();
}

// Removes what earlier updates left in the cache, unless the installer is at work. Blocks: for workers.
void RemoveOldDownloads();
