/*
 * Works out the paths of the desktop's shared folders and of the launchers for dropped files, from
 * the environment, UserFolder and the texts of the interface.
 */
#include "common/desktop/desktop_places.h"

#include <cstdlib>

#include "common/base/places.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

fs::path sharedFolder(const char* variable, const char* belowHome) {
    const char* value = getenv(variable);
    // An empty or relative value counts as not set, and the usual folder below the home folder is
    // taken.
    return value && *value == '/' ? fs::path(value) : UserFolder(UserPlace::Home) / belowHome;
}

}  // namespace

fs::path DataHome() {
    return sharedFolder("XDG_DATA_HOME", ".local/share");
}

fs::path ConfigHome() {
    return sharedFolder("XDG_CONFIG_HOME", ".config");
}

fs::path CacheHome() {
    return sharedFolder("XDG_CACHE_HOME", ".cache");
}

std::optional<fs::path> DesktopFolder() {
    const fs::path home = UserFolder(UserPlace::Home), named = UserFolder(UserPlace::Desktop);
    std::error_code ignored;
    // The second comparison also finds a link to the home folder. It is false for a folder that
    // does not exist, so such a desktop folder is still returned.
    return named == home || fs::equivalent(named, home, ignored) ? std::nullopt : std::optional(named);
}

fs::path SendToFolder() {
    return DataHome() / "Thunar/sendto";
}

std::string DropItemName(DropItem item) {
    return GetText(item == DropItem::Compress  ? Str::CompressMarkerName
                   : item == DropItem::Extract ? Str::ExtractMarkerName
                                               : Str::SplitMarkerName);
}

fs::path DropItemPath(const fs::path& folder, DropItem item) {
    return folder / (DropItemName(item) + ".desktop");
}
