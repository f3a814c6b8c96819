/*
 * Fetches the update library and its functions, and hands packages to it for download.
 * LoadUpdateModule gives a module back only when no function pointer is empty, so downloadOne
 * calls through it without a test. RemoveOldDownloads works apart from that, on the cache folder
 * and one setting.
 */
#include "app/tools/update/update_module.h"

#include <chrono>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

bool UpdateModule::downloadOne(QWidget* owner, const std::string& location, const VersionLine& line,
                               const std::string& package, bool isBeta) const {
    DownloadItem item{.size = line.size};
    // The slash put in front and the closing zero need two bytes more than the location has. If
    // the field held 100 bytes, 98 characters would pass and 99 would be refused, since a
    // shortened address would lead elsewhere.
    if (location.size() + 1 >= sizeof item.location) {
        AppMessageBox(Tr(Str::ErrorInvalidUrl) + "\n\n" + ToQString(location), Box::Error, owner);
        return false;
    }
    ("/" + location).copy(item.location, sizeof item.location - 1);
    // copy writes no closing zero. The item was zeroed when it was made, so keeping off the last
    // byte is what ends the text.
    line.date.copy(item.date, sizeof item.date - 1);
    const OfferedPackage offer{package.c_str(), line.version.c_str(), isBeta};
    return download(owner, &item, &offer) == 1;
}

std::optional<UpdateModule> LoadUpdateModule() {
    constexpr uint32_t leastVersion = 103;
    ModuleTrouble ignored;
    const auto module = LoadArcLibrary("FRESHKIT.dll", "FreshkitGetVersion", leastVersion, ignored);
    if (!module) return std::nullopt;
    const UpdateModule found = {module->function<decltype(CheckLatestVersion)>("CheckLatestVersion"),
                                module->function<decltype(CheckLatestVersionQuietly)>("CheckLatestVersionQuietly"),
                                module->function<decltype(CheckLatestArcLibVersion)>("CheckLatestArcLibVersion"),
                                module->function<decltype(GetFix_txt)>("GetFix_txt"),
                                module->function<decltype(DownloadOffered)>("DownloadOffered")};
    const bool isWhole = found.check && found.checkQuietly && found.checkLibraries && found.notes && found.download;
    return isWhole ? std::optional(found) : std::nullopt;
}

std::optional<UpdateModule> RequireUpdateModule(QWidget* owner) {
    const auto module = LoadUpdateModule();
    if (!module) AppMessageBox(Str::UpdateModuleMissingOrOld, Box::Warning, owner);
    return module;
}

// A young folder may be in use by another window, or hold a download that the user was told to install by hand.
void RemoveOldDownloads() {
    if (InstallerRunning()) return;
    const Setting started = {"Freshkit", "DownedFileName"};
    // Empty when the setting is, and then it matches no folder below.
    const fs::path installed = fs::path(GetProfileString(started)).parent_path();
    const auto old = fs::file_time_type::clock::now() - std::chrono::hours(24);
    std::error_code ignored;
    for (const fs::path& folder : fs::directory_iterator(UserFolder(UserPlace::Cache), ignored)) {
        // A folder written 23 hours ago stays, unless the setting names a file in it. A folder
        // whose time cannot be read counts as the oldest and goes.
        if (folder.filename().string().starts_with("~kavo") &&
            (folder == installed || fs::last_write_time(folder, ignored) < old))
            RemoveFolderTree(folder, ignored);
    }
    if (!installed.empty()) DeleteProfileValue(started);
}
