#include "common/base/places.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <pwd.h>
#include <sys/auxv.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <optional>
#include <string>
#include <string_view>

#include "common/base/descriptor.h"

namespace fs = std::filesystem;

namespace {

fs::path homeFolder() {
    const char* home = getenv("HOME");
    if (home && *home == '/') return home;
    const passwd* entry = getpwuid(getuid());
    return entry && entry->pw_dir ? entry->pw_dir : "/";
}

fs::path baseFolder(const char* variable, const char* belowHome) {
    const char* value = getenv(variable);
    return value && *value == '/' ? fs::path(value) : homeFolder() / belowHome;
}

// Reads one line of user-dirs.dirs: XDG_DESKTOP_DIR="$HOME/デスクトップ".
fs::path desktopFolder(const std::string& name) {
    std::ifstream file(baseFolder("XDG_CONFIG_HOME", ".config") / "user-dirs.dirs");
    const std::string start = "XDG_" + name + "_DIR=\"";
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with(start)) continue;
        std::string value;
        for (size_t i = start.size(); i < line.size() && line[i] != '"'; ++i) {
            if (line[i] == '\\' && i + 1 < line.size()) ++i;
            value += line[i];
        }
        const fs::path folder =
            value.starts_with("$HOME") ? homeFolder() / fs::path(value.substr(5)).relative_path() : fs::path(value);
        std::error_code ignored;
        if (folder.is_absolute() && fs::is_directory(folder, ignored))
            return folder.has_filename() ? folder : folder.parent_path();
    }
    // Without a line for it, every desktop shows this one.
    std::error_code ignored;
    const fs::path usual = homeFolder() / "Desktop";
    return name == "DESKTOP" && fs::is_directory(usual, ignored) ? usual : homeFolder();
}

// Where the folder around it is missing, too, as ~/.cache, other programs will rely on its being private.
fs::path ownFolder(const fs::path& path) {
    std::error_code ignored;
    fs::create_directories(path.parent_path().parent_path(), ignored);
    mkdir(path.parent_path().c_str(), 0700);
    mkdir(path.c_str(), 0700);
    return path;
}

// Somebody else's folder may be a trap. And root, who keeps a user's environment after "su", must not leave a folder
// there that the user can no longer write.
bool isOurs(const fs::path& folder) {
    struct stat status = {};
    return stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

// The user's home when root works with it, as after "sudo -E".
std::optional<struct stat> usersHome() {
    struct stat home = {};
    if (geteuid() != 0 || stat(homeFolder().c_str(), &home) != 0 || home.st_uid == 0) return {};
    return home;
}

// Root uses the user's settings and data that are there. What is missing he makes in his own home, where his work
// folders always are: the user could not write them.
fs::path programFolder(const char* variable, const fs::path& belowHome, bool isWork) {
    const fs::path folder = baseFolder(variable, belowHome.c_str()) / "kavoro";
    std::error_code ignored;
    const bool isStrange = folder == homeFolder() / belowHome / "kavoro" && usersHome();
    if (!isStrange || (!isWork && fs::exists(folder, ignored))) return ownFolder(folder);
    static const fs::path own = [] {
        const passwd* root = getpwuid(0);
        return root && root->pw_dir ? root->pw_dir : "/root";
    }();
    return ownFolder(own / belowHome / "kavoro");
}

fs::path runtimeFolder() {
    const char* given = getenv("XDG_RUNTIME_DIR");
    const fs::path runtime = given && *given == '/' ? given : "";
    if (!runtime.empty() && isOurs(runtime) && isOurs(ownFolder(runtime / "kavoro"))) return runtime / "kavoro";
    return ownFolder(UserFolder(UserPlace::Cache) / "run");
}

fs::path fileOf(const void* address) {
    Dl_info info{};
    return dladdr(address, &info) && info.dli_fname ? fs::path(info.dli_fname) : fs::path();
}

// The user may have moved another file of root's to the notes, and must not get that.
bool isRootsTrashNote(int file) {
    constexpr std::string_view title = "[Trash Info]\n";
    std::string begin(title.size(), '\0');
    struct stat status = {};
    return fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == 0 &&
           read(file, begin.data(), begin.size()) == static_cast<ssize_t>(begin.size()) && begin == title;
}

fs::path leftFolder;  // empty until the program leaves it

}  // namespace

fs::path UserFolder(UserPlace which) {
    switch (which) {
        case UserPlace::Home:
            return homeFolder();
        case UserPlace::Desktop:
            return desktopFolder("DESKTOP");
        case UserPlace::Documents:
            return desktopFolder("DOCUMENTS");
        case UserPlace::Pictures:
            return desktopFolder("PICTURES");
        case UserPlace::Downloads:
            return desktopFolder("DOWNLOAD");
        case UserPlace::Data:
            return programFolder("XDG_DATA_HOME", ".local/share", false);
        case UserPlace::Config:
            return programFolder("XDG_CONFIG_HOME", ".config", false);
        case UserPlace::Cache:
            return programFolder("XDG_CACHE_HOME", ".cache", true);
        case UserPlace::Runtime:
            break;
    }
    return runtimeFolder();
}

void MakeUsersTrash() {
    const std::optional<struct stat> home = usersHome();
    if (!home) return;
    const fs::path data = baseFolder("XDG_DATA_HOME", ".local/share");
    // Made in the user's name they are his, and no link of his leads root elsewhere.
    const int group = setfsgid(home->st_gid), user = setfsuid(home->st_uid);
    for (const char* part : {"Trash", "Trash/files", "Trash/info"}) ownFolder(data / part);
    ownFolder(baseFolder("XDG_CACHE_HOME", ".cache"));  // GLib makes it on the way
    setfsuid(user);
    setfsgid(group);
}

void GiveTrashNotesToUser() {
    const std::optional<struct stat> home = usersHome();
    if (!home) return;
    std::error_code reason;
    fs::directory_iterator at(baseFolder("XDG_DATA_HOME", ".local/share") / "Trash/info", reason);
    for (; !reason && at != fs::directory_iterator(); at.increment(reason)) {
        const Descriptor note(open(at->path().c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        if (note && isRootsTrashNote(note.get())) fchown(note.get(), home->st_uid, home->st_gid);
    }
}

fs::path GetProgramFolder() {
    static const fs::path folder = [] {
        std::error_code ignored;
        fs::path program = fs::read_symlink("/proc/self/exe", ignored);
        if (program.empty())  // /proc is not mounted, as in many a chroot
            program = fs::canonical(reinterpret_cast<const char*>(getauxval(AT_EXECFN)), ignored);
        const fs::path own = fileOf(reinterpret_cast<const void*>(&GetProgramFolder));
        return (own.extension() == ".so" ? fs::absolute(own, ignored) : program).parent_path();
    }();
    return folder;
}

fs::path StartFolder() {
    std::error_code ignored;
    return leftFolder.empty() ? fs::current_path(ignored) : leftFolder;
}

void LeaveStartFolder() {
    leftFolder = StartFolder();
    std::error_code missing, ignored;
    fs::current_path(UserFolder(UserPlace::Home), missing);
    if (missing) fs::current_path("/", ignored);
}
