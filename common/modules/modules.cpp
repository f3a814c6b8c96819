#include "common/modules/modules.h"

#include <dlfcn.h>
#include <unistd.h>

#include <algorithm>
#include <array>
#include <cstdlib>

#include "common/base/places.h"
#include "common/modules/outside_libraries.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

std::optional<fs::path> existing(const fs::path& path) {
    std::error_code ignored;
    return fs::is_regular_file(path, ignored) ? std::optional(path) : std::nullopt;
}

std::optional<fs::path> alongPath(std::string_view name) {
    const char* variable = getenv("PATH");
    std::string_view folders = variable ? variable : "/usr/local/bin:/usr/bin:/bin";
    while (!folders.empty()) {
        const size_t end = std::min(folders.find(':'), folders.size());
        const fs::path folder = folders.substr(0, end);
        if (folder.is_absolute() && access((folder / name).c_str(), X_OK) == 0 && existing(folder / name))
            return folder / name;
        folders.remove_prefix(std::min(end + 1, folders.size()));
    }
    return std::nullopt;
}

// The modules of p7zip-full keep their names but for the endings: "7z.dll", "7z.exe", "7zCon.sfx".
std::optional<fs::path> sevenZipModule(std::string_view lowered, std::string_view stem) {
    std::string wanted(lowered);
    if (lowered.ends_with(".dll")) wanted = std::string(stem) + ".so";
    if (lowered.ends_with(".exe")) wanted = stem;
    std::error_code ignored;
    for (const fs::directory_entry& entry : fs::directory_iterator("/usr/lib/p7zip", ignored)) {
        if (FoldCase(entry.path().filename().string()) == wanted) return existing(entry.path());
    }
    return std::nullopt;
}

// Beside the program, else where the updater puts libraries.
std::optional<fs::path> ownOrUpdated(const std::string& file) {
    const auto own = existing(GetProgramFolder() / file);
    return own ? own : existing(InstalledLibrariesFolder() / file);
}

std::optional<fs::path> unrarLibrary() {
    if (const auto found = ownOrUpdated(UnrarLibrary.file)) return found;
    for (const char* path :
         {"/usr/lib/x86_64-linux-gnu/libunrar.so.5", "/usr/lib/x86_64-linux-gnu/libunrar.so",
          "/usr/lib/aarch64-linux-gnu/libunrar.so.5", "/usr/lib/libunrar.so", "/usr/local/lib/libunrar.so"}) {
        if (const auto found = existing(path)) return found;
    }
    return std::nullopt;
}

// Where the user said that the program lies; a folder or the program itself.
std::optional<fs::path> chosenProgram(const Setting& setting, const char* file) {
    const std::string chosen = GetProfileString(setting);
    if (chosen.empty()) return std::nullopt;
    const auto direct = existing(chosen);
    return direct ? direct : existing(fs::path(chosen) / file);
}

}  // namespace

std::optional<fs::path> FindArcLibrary(std::string_view logicalName) {
    if (logicalName.starts_with('/')) return existing(logicalName);
    if (logicalName.empty() || logicalName.find('/') != std::string_view::npos) return std::nullopt;
    const std::string lowered = FoldCase(logicalName);
    const std::string stem = lowered.substr(0, lowered.rfind('.'));

    static constexpr std::array ownPrograms = {"symtie", "renewer", "install"};
    const bool isProgram = lowered.ends_with(".exe");
    if ((isProgram || stem == lowered) &&
        std::find(ownPrograms.begin(), ownPrograms.end(), stem) != ownPrograms.end()) {
        return existing(GetProgramFolder() / stem);
    }
    if (lowered.starts_with("7z")) {
        if (const auto found = sevenZipModule(lowered, stem)) return found;
    }
    if (lowered.ends_with(".sfx")) return existing(GetProgramFolder() / logicalName);
    if (lowered == "unrar64.dll") return unrarLibrary();
    if (lowered.ends_with(".dll") || lowered.ends_with(".so")) return ownOrUpdated(stem + ".so");
    if (lowered == "rar.exe") {
        if (const auto found = chosenProgram({"RAR", "ExePath"}, "rar")) return found;
    }
    if (lowered == "dgcac.exe") {
        if (const auto found = chosenProgram({"Ungca32", "DgcaPath"}, "dgcac")) return found;
    }
    if (const auto found = alongPath(isProgram ? logicalName.substr(0, logicalName.size() - 4) : logicalName))
        return found;
    return alongPath(isProgram ? stem : lowered);
}

void* Module::symbol(const char* name) const {
    return dlsym(m_handle, name);
}

std::optional<Module> LoadArcLibrary(std::string_view logicalName, const char* versionFunction, uint32_t leastVersion,
                                     ModuleTrouble& trouble) {
    trouble = ModuleTrouble::Missing;
    const auto path = FindArcLibrary(logicalName);
    if (!path) return std::nullopt;
    trouble = ModuleTrouble::NotLoadable;
    // 7z.so converts a text while it is loaded. The C library makes ready for the first one under the lock under which
    // another thread's iconv_open() loads a coding, and that would wait for this dlopen() and this for it, for ever.
    wcstombs(nullptr, L"", 0);
    void* handle = dlopen(path->c_str(), RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    if (!handle) return std::nullopt;
    const Module module(handle);
    if (versionFunction) {
        const auto version = module.function<uint16_t()>(versionFunction);
        trouble = ModuleTrouble::TooOld;
        if (!version || version() < leastVersion) return std::nullopt;
    }
    trouble = ModuleTrouble::None;
    return module;
}
