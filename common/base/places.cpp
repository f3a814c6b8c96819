#include "common/base/places.h"

#include <dlfcn.h>
#include <pwd.h>
#include <sys/auxv.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cstdlib>
#include <fstream>
#include <string>

#include "common/base/home.h"

namespace fs = std::filesystem;

namespace {

// Reads one line of user-dirs.dirs: XDG_DESKTOP_DIR="$HOME/デスクトップ".
fs::path desktopFolder(const std::string& name) {
    std::ifstream file(BaseFolder("XDG_CONFIG_HOME", ".config") / "user-dirs.dirs");
    const std::string start = "XDG_" + name + "_DIR=\"";
    for (std::string line; std::getline(file, line);) {
        if (!line.starts_with(start)) continue;
        std::string value;
        for (size_t i = start.size(); i < line.size() && line[i] != '"'; ++i) {
            if (line[i] == '\\' && i + 1 < line.size()) ++i;
            value += line[i];
        }
        const fs::path folder =
            value.starts_with("$HOME") ? HomeFolder() / fs::path(value.substr(5)).relative_path() : fs::path(value);
        std::error_code ignored;
        if (folder.is_absolute() && fs::is_directory(folder, ignored))
            return folder.has_filename() ? folder : folder.parent_path();
    }
    // Without a line for it, every desktop shows this one.
    std::error_code ignored;
    const fs::path usual = HomeFolder() / "Desktop";
    return name == "DESKTOP" && fs::is_directory(usual, ignored) ? usual : HomeFolder();
}

// Somebody else's folder may be a trap. And root, who keeps a user's environment after "su", must not leave a folder
// there that the user can no longer write.
bool isOurs(const fs::path& folder) {
    struct stat status = {};
    return stat(folder.c_str(), &status) == 0 && S_ISDIR(status.st_mode) && status.st_uid == geteuid();
}

// Root uses the user's settings and data that are there. What is missing he makes in his own home, where his work
// folders always are: the user could not write them.
fs::path programFolder(const char* variable, const fs::path& belowHome, bool isWork) {
    const fs::path folder = BaseFolder(variable, belowHome.c_str()) / "kavoro";
    std::error_code ignored;
    const bool isStrange = folder == HomeFolder() / belowHome / "kavoro" && UsersHomeOfRoot();
    if (!isStrange || (!isWork && fs::exists(folder, ignored))) return MakeOwnFolder(folder);
    static const fs::path own = [] {
        const passwd* root = getpwuid(0);
        return root && root->pw_dir ? root->pw_dir : "/root";
    }();
    return MakeOwnFolder(own / belowHome / "kavoro");
}

fs::path runtimeFolder() {
    const char* given = getenv("XDG_RUNTIME_DIR");
    const fs::path runtime = given && *given == '/' ? given : "";
    if (!runtime.empty() && isOurs(runtime) && isOurs(MakeOwnFolder(runtime / "kavoro"))) return runtime / "kavoro";
    return MakeOwnFolder(UserFolder(UserPlace::Cache) / "run");
}

fs::path fileOf(const void* address) {
    Dl_info info{};
    return dladdr(address, &info) && info.dli_fname ? fs::path(info.dli_fname) : fs::path();
}

fs::path leftFolder;  // empty until the program leaves it

}  // namespace

fs::path UserFolder(UserPlace which) {
    switch (which) {
        case UserPlace::Home:
            return HomeFolder();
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
