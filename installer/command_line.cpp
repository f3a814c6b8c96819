/*
 * Turns the installer's arguments into one job with its flags, and recognizes the folder of an
 * unpacked update by its path. The arguments are joined with spaces and the first test that fits
 * decides, so the order of the tests matters.
 */
#include "installer/command_line.h"

#include <algorithm>

#include "common/text/names.h"

InstallerRequest ReadInstallerArguments(const std::vector<std::string>& arguments) {
    std::string text;
    for (const std::string& argument : arguments) text += (text.empty() ? "" : " ") + argument;

    using enum InstallerJob;
    if (text == "--help") return {Help};
    // A "1" behind the colon switches on, anything else off; the last value makes the run silent.
    if (text.starts_with("/shext:")) return {ShellExt, text.starts_with("/shext:1"), true};
    if (text.starts_with("/commands:")) return {FixedCommands, text.starts_with("/commands:1"), true};
    if (EqualNoCase(text, "/s")) return {Associations};
    if (EqualNoCase(text, "/c")) return {ShellSettings};
    const bool removes = std::ranges::any_of(arguments, [](const auto& one) { return EqualNoCase(one, "/d"); });
    if (removes && arguments.size() > 1) return {Unknown};  // "/d /silent" must not install
    // "/q" counts just behind "/silent": "/silent /q" sets openExtract, "/q /silent" does not.
    // Unlike "/s", both must be in lower case.
    if (const size_t silent = text.find("/silent"); silent != text.npos)
        return {.job = Install, .silent = true, .openExtract = text.find("/q", silent) != text.npos};
    if (EqualNoCase(text, "/d")) return {Uninstall};
    return {text.empty() ? Install : Unknown};
}

bool IsUpdatePackageFolder(const std::filesystem::path& folder) {
    // Compares the four characters from the path's last tilde on, in any case: "/tmp/~KAVO1" gives
    // "~KAV" and fits.
    constexpr std::string_view marker = "~kav";
    const size_t tilde = folder.native().rfind('~');
    return tilde != std::string::npos && EqualNoCase(folder.native().substr(tilde, marker.size()), marker);
}
