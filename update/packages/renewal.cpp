/*
 * Passes a renewal order as two command line arguments and carries it out. RenewalArguments and
 * ReadRenewalArguments are each other's counterpart and must change together. Renew unpacks the
 * package twice: first into a private folder, where the files to install are chosen and checked,
 * and then into the folder that was asked for. Only after both does it copy the chosen files to
 * their destination.
 */
#include "update/packages/renewal.h"

#include <elf.h>

#include <charconv>
#include <cstring>
#include <fstream>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/move_file.h"
#include "common/files/private_folder.h"
#include "common/modules/outside_libraries.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/text/names.h"
#include "common/text/texts.h"
#include "update/packages/package.h"

namespace fs = std::filesystem;

namespace {

// Only the low eight bits of the flags switch libraryMode on: 1 does, 256 does not.
constexpr int libraryModeBits = 0xFF;

// Cuts the last field and its separator off `text`; without a separator `text` stays as it was.
std::optional<std::string> takeLast(std::string& text, char separator) {
    const size_t at = text.rfind(separator);
    if (at == std::string::npos) return std::nullopt;
    std::string field = text.substr(at + 1);
    text.resize(at);
    return field;
}

// Text that does not begin with a number gives 0, and whatever follows the digits is ignored: "2x"
// gives 2.
int numberIn(const std::string& text) {
    int number = 0;
    std::from_chars(text.data(), text.data() + text.size(), number);
    return number;
}

// The word size and the processor of an ELF file.
std::optional<std::pair<int, int>> machineOf(const fs::path& file) {
    Elf32_Ehdr header{};  // these fields have the same places in both sizes
    std::ifstream(file, std::ios::binary).read(reinterpret_cast<char*>(&header), sizeof header);
    // A missing or very short file leaves zeros in the header and fails here, like any other file
    // that is not ELF.
    if (std::memcmp(header.e_ident, ELFMAG, SELFMAG) != 0) return std::nullopt;
    return std::pair<int, int>(header.e_ident[EI_CLASS], header.e_machine);
}

// Some of the self-extractors are programs for another system, and fit everywhere.
bool fitsThisMachine(const fs::path& file) {
    const auto machine = machineOf(file);
    // The running program is the measure: word size and processor must both equal its own. A file
    // that is not ELF passes unless its name ends in ".so".
    return machine ? machine == machineOf("/proc/self/exe") : file.extension() != ".so";
}

bool fail(std::string& reason, Str text, const std::string& detail) {
    reason = GetText(text) + "\n" + detail;
    return false;
}

}  // namespace

// For the folder "/a", the library "tar64.so" and type 2, the second argument is
// "/a?tar64.so?11:2:0".
std::vector<std::string> RenewalArguments(const Renewal& renewal) {
    return {renewal.package, renewal.folder.string() + "?" + renewal.library + "?" +
                                 (renewal.intoProgramFolder ? "0,kavoro" : "11") + ":" + std::to_string(renewal.type) +
                                 (renewal.libraryMode ? ":1" : ":0")};
}

std::optional<Renewal> ReadRenewalArguments(const std::vector<std::string>& arguments) {
    if (arguments.size() != 2) return std::nullopt;
    std::string rest = arguments[1];
    // The order of these calls is the format read backwards. "/a:b?c/?tar64.so?11:2:256" gives
    // "256", "2", "11" and "tar64.so", and what remains is the folder "/a:b?c/".
    const auto flags = takeLast(rest, ':'), type = takeLast(rest, ':');
    const auto destination = takeLast(rest, '?'), library = takeLast(rest, '?');
    if (!flags || !type || !destination || !library || rest.empty()) return std::nullopt;
    return Renewal{arguments[0],    rest,
                   *library,        destination->starts_with("0,"),
                   numberIn(*type), (numberIn(*flags) & libraryModeBits) != 0};
}

bool Renew(const Renewal& renewal, std::string& reason) {
    const fs::path target = renewal.intoProgramFolder ? GetProgramFolder() : InstalledLibrariesFolder();
    std::error_code trouble;
    if (!MakeFolderTree(renewal.folder, trouble) || !MakeFolderTree(target, trouble))
        return fail(reason, Str::CreatingFolderFailed, SystemErrorText(trouble));

    // Judged in a folder of its own, where nothing that an earlier package left can pass for the new library.
    const PrivateFolder fresh("update");
    if (fresh.reason) return fail(reason, Str::CreatingFolderFailed, SystemErrorText(fresh.reason));
    if (!UnpackPackage(renewal.package, fresh.path, reason)) return false;
    // The first match also settles the folder: only files beside it are installed, even if the
    // pattern fits others elsewhere in the package.
    const auto first = FindFileRecursive(fresh.path, renewal.library);
    if (!first) return fail(reason, Str::CopyingLibraryFailed, FormatText(Str::NamedItemNotFound, renewal.library));

    std::vector<fs::path> files;
    for (const fs::path& file : fs::directory_iterator(first->parent_path(), trouble)) {
        if (!WildcardMatch(file.filename().string(), renewal.library)) continue;
        // One unfit file refuses the whole package, at a point where neither the destination nor
        // the requested folder has received any file.
        if (!fitsThisMachine(file)) {
            return fail(reason, Str::CopyingLibraryFailed,
                        file.filename().string() + " はこのプロセッサでは動きません。");
        }
        files.push_back(file);
    }
    if (!UnpackPackage(renewal.package, renewal.folder, reason)) return false;
    // The copies come from the private folder, so exactly the files that were checked are
    // installed. The first failure ends the loop, and files already copied stay.
    for (const fs::path& file : files) {
        if (!CopyFile(file, target / file.filename(), trouble)) break;
    }
    if (trouble) return fail(reason, Str::CopyingLibraryFailed, target.string() + ": " + SystemErrorText(trouble));
    // Shows the place in the requested folder that matches the one where the library was found:
    // for "x/tar64.so" in the package that is folder/x. A failure to open it does not change the
    // result.
    if (!renewal.libraryMode && GetProfileInt({"Freshkit", "OpenFolder"}) != 0)
        StartProgram({"xdg-open", renewal.folder / first->parent_path().lexically_relative(fresh.path)}, {}, trouble);
    return true;
}
