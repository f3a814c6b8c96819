/*
 * Looks libraries up in a fixed table, asks an installed one for its version, and finds the folder
 * and readme of an unpacked package. The table entry steers the rest: its prefix selects the
 * functions to ask, its readme name the file to search for. Nothing is kept between calls, so each
 * answer reflects the disk at that moment.
 */
#include "common/modules/outside_libraries.h"

#include <dlfcn.h>

#include <cstdint>

#include "common/base/places.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

// Number must be the type that the library's function returns, as the call is made through a
// pointer of that type. A missing function counts as 0.
template <typename Number>
int64_t ask(const Module& module, const std::string& name) {
    const auto function = module.function<Number()>(name.c_str());
    return function ? function() : 0;
}

}  // namespace

const OutsideLibrary* FindOutsideLibrary(std::string_view nameOrFile) {
    for (const OutsideLibrary* library : OutsideLibraries) {
        if (EqualNoCase(nameOrFile, library->name) || nameOrFile == library->file) return library;
    }
    return nullptr;
}

// Unlike LoadArcLibrary this unloads again, so that a library that was just updated answers for itself.
std::optional<std::string> OutsideLibraryVersion(const OutsideLibrary& library) {
    const auto path = FindArcLibrary(library.name);
    void* handle = path ? dlopen(path->c_str(), RTLD_NOW | RTLD_LOCAL) : nullptr;
    if (!handle) return std::nullopt;
    const Module module(handle);
    const std::string prefix = library.prefix ? library.prefix : "";
    const int64_t version =
        library.prefix ? ask<uint16_t>(module, prefix + "GetVersion") : ask<int>(module, "RARGetDllVersion");
    const int64_t sub = library.prefix ? ask<uint16_t>(module, prefix + "GetSubVersion") : 0;
    // Both questions must be answered before this, since the functions may leave memory with the
    // library.
    dlclose(handle);
    if (version == 0) return "";
    return FormatTextValues(sub ? "%d.%02d.%d.%d" : "%d.%02d", {version / 100, version % 100, sub / 100, sub % 100});
}

fs::path InstalledLibrariesFolder() {
    return UserFolder(UserPlace::Data) / "lib";
}

fs::path LibraryPackageFolder(std::string_view file) {
    const fs::path chosen = GetProfileString({"Freshkit", "ArcLibInstFolder64"});
    // An unset or relative setting falls back to Data. The stem drops the ending, so "tar64.so"
    // leads to a folder "tar64".
    return (chosen.is_absolute() ? chosen : UserFolder(UserPlace::Data) / "ArchiverDLL") / fs::path(file).stem();
}

std::optional<fs::path> FindFileRecursive(const fs::path& folder, std::string_view pattern) {
    std::error_code ignored;
    // With an error code in place of exceptions, a missing folder yields the end at once and so no
    // match.
    for (fs::recursive_directory_iterator at(folder, ignored), end; at != end; at.increment(ignored)) {
        const std::string name = at->path().filename();
        if (name.starts_with('.'))
            at.disable_recursion_pending();
        else if (fs::is_regular_file(at->symlink_status(ignored)) && WildcardMatch(name, pattern))
            return at->path();
    }
    return std::nullopt;
}

std::optional<fs::path> FindLibraryReadme(std::string_view file) {
    const OutsideLibrary* known = FindOutsideLibrary(file);
    const auto named = known ? FindFileRecursive(LibraryPackageFolder(file), known->readme) : std::nullopt;
    // "README*" serves libraries that are not in the table and packages without the readme named
    // there.
    return named ? named : FindFileRecursive(LibraryPackageFolder(file), "README*");
}
