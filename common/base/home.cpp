/*
 * Finds the user's home, from HOME or else the password database, and the folders below it, and
 * creates private ones on request.
 */
#include "common/base/home.h"

#include <pwd.h>
#include <unistd.h>

#include <cstdlib>

namespace fs = std::filesystem;

fs::path HomeFolder() {
    const char* home = getenv("HOME");
    if (home && *home == '/') return home;
    const passwd* entry = getpwuid(getuid());
    return entry && entry->pw_dir ? entry->pw_dir : "/";
}

fs::path BaseFolder(const char* variable, const char* belowHome) {
    const char* value = getenv(variable);
    // A relative value counts as unset.
    return value && *value == '/' ? fs::path(value) : HomeFolder() / belowHome;
}

// Where the folder around it is missing, too, as ~/.cache, other programs will rely on its being private.
fs::path MakeOwnFolder(const fs::path& path) {
    std::error_code ignored;
    fs::create_directories(path.parent_path().parent_path(), ignored);
    // The outer folder must come first; one that exists keeps its mode.
    mkdir(path.parent_path().c_str(), 0700);
    mkdir(path.c_str(), 0700);
    return path;
}

std::optional<struct stat> UsersHomeOfRoot() {
    struct stat home = {};
    // Empty also when the home cannot be read or belongs to root.
    if (geteuid() != 0 || stat(HomeFolder().c_str(), &home) != 0 || home.st_uid == 0) return {};
    return home;
}
