/*
 * Collects what the about box shows: a line for each outside library or program that is found, the
 * versions of the program's modules, and a description of the system. ListLibraries gathers
 * versions and paths first, and LibraryLine::text later sets one entry in columns. Something
 * absent gives a shorter or marked text instead of an error.
 */
#include "app/options/library_list.h"

#include <fstream>

#include "app/tools/update/library_info.h"
#include "common/base/places.h"
#include "common/files/times.h"
#include "common/look/text.h"
#include "common/modules/modules.h"
#include "common/modules/update_site.h"
#include "common/modules/version_info.h"
#include "common/process/process.h"

namespace fs = std::filesystem;

namespace {

constexpr char unrarCredit[] = "Alexander Roshal", sevenZipCredit[] = "Igor Pavlov";
constexpr char unrarPage[] = "https://www.rarlab.com/rar_add.htm", sevenZipPage[] = "https://www.7-zip.org/";
// Widths in characters. Padding does not cut, so a longer text pushes the later columns to the
// right.
constexpr int nameWidth = 13, versionWidth = 11, dateWidth = 11, creditWidth = 18;

// Only the UnRAR library is worth a line when it is not there, since encrypted RAR archives need it.
void addLibrary(std::vector<LibraryLine>& lines, const OutsideLibrary& library, const std::string& info) {
    // Libraries are told apart by address, so callers must pass the global objects themselves and
    // not copies.
    const bool isUnrar = &library == &UnrarLibrary;
    const auto version = OutsideLibraryVersion(library);
    if (!version && !isUnrar) return;
    const std::string host = GetUpdateSite().host;
    // The line starts as that of a missing library: marked and without a path. An absent or empty
    // version leaves it so, and the link to the maker is still set.
    LibraryLine line = {.name = library.file, .library = &library, .isMarked = true};
    line.page = isUnrar ? unrarPage : host.empty() ? "" : "https://" + host + "/archiver/help/X64DLL.htm";
    if (version && !version->empty()) {
        line.path = FindArcLibrary(library.name).value_or("");
        line.version = *version;
        line.credit = isUnrar ? unrarCredit : &library == &SevenZipLibrary ? sevenZipCredit : "";
        // The mark now depends on the comparison with the newest version named in info; an equal
        // version clears it.
        line.isMarked = CompareLibraryVersion(info, *version, library.name) < 0;
    }
    lines.push_back(line);
}

// A module without a readable version gets the text for "not installed".
std::string versionOf(const char* file) {
    return GetFileVersionText(GetProgramFolder() / file).value_or(GetText(Str::NotInstalled));
}

// The lines of the file that begin with one of the words, each only the first time.
std::string linesFrom(const char* file, std::vector<std::string> words) {
    std::string lines;
    std::ifstream text(file);
    for (std::string line; std::getline(text, line);) {
        if (std::erase_if(words, [&](const std::string& word) { return line.starts_with(word); })) lines += line + "\n";
    }
    return lines.empty() ? lines : std::string(file) + "\n" + lines + "\n";
}

}  // namespace

QString LibraryLine::text() const {
    // A file that is there but whose date cannot be told leaves the date column blank.
    const std::string date = path.empty() ? "not found." : FormatDateTimeText(path, LibraryDateFormat()).value_or("");
    return (isMarked ? " *" : "  ") + ToQString(name).leftJustified(nameWidth) +
           ToQString(version).leftJustified(versionWidth) + ToQString(date).leftJustified(dateWidth) +
           ToQString(credit).leftJustified(creditWidth);
}

// The order of the calls is the order of the lines. Programs added here directly have no library
// entry and are never marked.
std::vector<LibraryLine> ListLibraries(const std::string& info) {
    std::vector<LibraryLine> lines;
    addLibrary(lines, TarLibrary, info);
    addLibrary(lines, UnrarLibrary, info);
    if (const auto dgca = FindArcLibrary("DGCAC.EXE")) lines.push_back({dgca->filename(), *dgca});
    addLibrary(lines, SevenZipLibrary, info);
    if (const auto rar = FindArcLibrary("RAR.EXE"))
        lines.push_back({rar->filename(), *rar, VersionToldBy({*rar, "-iver"}), unrarCredit, unrarPage});
    // The library and the program come in one package, and only the program tells the version.
    const auto program = FindArcLibrary("7z.exe");
    // If the program is missing, the library is still listed, with an empty version.
    const std::string version = program ? VersionToldBy({*program}) : "";
    for (const auto& path : {FindArcLibrary("7z.dll"), program}) {
        if (path) lines.push_back({path->filename(), *path, version, sevenZipCredit, sevenZipPage});
    }
    return lines;
}

// The first four modules and the first sfx module are always named, installed or not. The second
// sfx module and the ftp module appear only when they have a version.
QString ModuleVersionsText() {
    const auto entry = [](const char* file) { return std::string(file) + " " + versionOf(file); };
    std::string text = entry("shkavoro.so") + ", " + entry("freshkit.so") + ", " + entry("glyphswap.so") + ", \n" +
                       entry("zelbor.so") + ", sfx-modules " + versionOf("budlhaw.exe");
    if (const auto other = GetFileVersionText(GetProgramFolder() / "budlha64w.exe")) text += "/" + *other;
    if (const auto ftp = GetFileVersionText(GetProgramFolder() / "kavftp.so")) text += ", kavftp.so " + *ftp;
    return ToQString(text);
}

std::string SystemInformationText() {
    std::string text = linesFrom("/etc/os-release", {"PRETTY_NAME=", "ID=", "VERSION_ID="}) +
                       linesFrom("/proc/version", {""}) +
                       linesFrom("/proc/cpuinfo", {"model name", "cpu cores", "siblings", "CPU part"}) +
                       linesFrom("/proc/meminfo", {"MemTotal", "MemAvailable", "SwapTotal"});
    // A variable that is not set still gets its line, with nothing after the equals sign.
    for (const char* name : {"XDG_CURRENT_DESKTOP", "XDG_SESSION_TYPE", "LANG"})
        text += std::string(name) + "=" + qgetenv(name).toStdString() + "\n";
    return text + "Qt " + qVersion() + "\n";
}
