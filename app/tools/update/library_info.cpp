/*
 * Keeps a small text file of the newest known library versions and answers from it whether an
 * installed one is older. UpdateOneLibrary fetches version lines, has UpdateLibraryInfoFile merge
 * them into the file and then downloads the package. Reading falls back to a built-in list, so
 * comparing and merging have lines to work on even before the first check. The date must stay the
 * last line, because LastLibraryCheck looks nowhere else.
 */
#include "app/tools/update/library_info.h"

#include <algorithm>
#include <cctype>
#include <ctime>
#include <sstream>

#include "app/tools/update/update_module.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/times.h"
#include "common/look/message_box.h"
#include "common/modules/version_info.h"
#include "common/secrets/private_file.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

// A version may have up to 12 characters in a column of 10; padded only lengthens, so a longer one
// is written in full.
constexpr size_t largestInfo = 1024, longestVersion = 12, nameWidth = 14, valueWidth = 10;
constexpr char builtInInfo[] =
    "UNLHA64.DLL  0.00.0.00\r\nUNZIP64.DLL  0.00\r\nCAB64.DLL    0.00\r\nTAR64.DLL    2.42\r\nUNRAR64J.DLL 0.00\r\n"
    "UNARJ64.DLL  0.00.0.0\r\nISH64.DLL    0.00\r\nBGA64.DLL    0.00\r\nUNGCA64.DLL  0.000\r\nGCAC.EXE\r\n"
    "7-ZIP64.DLL  9.22\r\nUNISO64.DLL  0.00.0.0\r\n\r\nDGCAC.EXE\r\n";

std::filesystem::path infoFile() {
    return UserFolder(UserPlace::Data) / "InfoDLL64.txt";
}

std::vector<std::string> linesOf(std::string_view info) {
    std::vector<std::string> lines;
    std::istringstream text{std::string(info)};
    for (std::string line; std::getline(text, line);) lines.push_back(line.substr(0, line.find('\r')));
    return lines;
}

// Both formats of LibraryDateFormat contain a slash, so a date written under the other language is
// recognized too.
bool isDate(const std::string& line) {
    return line.find('/') != std::string::npos;
}

std::string padded(std::string text, size_t width) {
    text.resize(std::max(text.size(), width), ' ');
    return text;
}

// "4.39a" comes after "4.39".
int suffixOf(std::string_view version) {
    const auto last = static_cast<unsigned char>(version.empty() ? 0 : version.back());
    return std::isalpha(last) ? std::toupper(last) : 0;
}

std::optional<std::string> fetchLines(QWidget* owner, const UpdateModule& module, const OutsideLibrary& library) {
    std::string buffer(VersionPage::LibraryListRoom, 0);
    const std::string names = FoldCase(library.section) + '\0';  // the text's own zero ends the list
    // With UpdateData set, no library is named in the call; otherwise just this one is asked for.
    // Callers still have to search the lines for their library.
    const int found = GetProfileInt({"Freshkit", "UpdateData"}) != 0
                          ? module.check(owner, buffer.data(), VersionPage::LibraryListRoom)
                          : module.checkLibraries(owner, buffer.data(), VersionPage::LibraryListRoom, names.c_str());
    return found == 1 ? std::optional<std::string>(buffer.c_str()) : std::nullopt;
}

}  // namespace

const char* LibraryDateFormat() {
    return GetUiLanguage() ? "%Y/%m/%d" : "%m/%d/%Y";
}

std::string ReadLibraryInfoFile() {
    std::error_code ignored;
    // A missing file and one that is too large both end up as empty text here, and so as the
    // built-in list.
    std::string info = ReadWholeFile(infoFile(), largestInfo, ignored).value_or("");
    if (info.ends_with("\r\n")) info.resize(info.size() - 2);
    return info.empty() ? builtInInfo : info;
}

void UpdateLibraryInfoFile(const std::vector<VersionLine>& found) {
    std::vector<std::string> lines = linesOf(ReadLibraryInfoFile());
    std::erase_if(lines, isDate);
    for (const OutsideLibrary* library : OutsideLibraries) {
        // The first line that names the library is taken; versions are not compared among the
        // lines found.
        const auto newest =
            std::ranges::find_if(found, [&](const VersionLine& one) { return one.names(library->name); });
        if (newest == found.end()) continue;
        // The old entry goes before the new one is added, since CompareLibraryVersion stops at the
        // first line that begins with the name. Libraries without a new line keep their old entry.
        std::erase_if(lines, [&](const std::string& line) { return line.starts_with(library->name); });
        lines.push_back(padded(library->name, nameWidth) +
                        padded(newest->version.substr(0, longestVersion), valueWidth));
    }
    lines.push_back(FormatDateTimeText(FromUnixTime(std::time(nullptr)), LibraryDateFormat()));
    std::string info;
    for (const std::string& line : lines) info += line + "\r\n";
    std::error_code reason;
    // A failed write is shown to the user but not returned, so callers go on as after a success.
    if (!WriteFileOrFolder(infoFile(), info, reason)) ShowSystemErrorBox(reason, ToQString(infoFile()));
}

std::string LastLibraryCheck(std::string_view info) {
    const std::vector<std::string> lines = linesOf(info);
    return !lines.empty() && isDate(lines.back()) ? lines.back() : "";
}

int CompareLibraryVersion(std::string_view info, std::string_view installed, std::string_view name) {
    for (const std::string& line : linesOf(info)) {
        if (!line.starts_with(name)) continue;
        std::string listed;
        std::istringstream(line.substr(name.size())) >> listed;
        // A name listed without a version, such as GCAC.EXE in the built-in list, gives no order
        // and counts as equal.
        if (listed.find('.') == std::string::npos) return 0;
        const int order = CompareVersions(installed, listed);
        // The letter decides only between equal numbers: for 4.39a against 4.39 it is 65 - 0, so
        // the installed one is newer.
        return order != 0 ? order : suffixOf(installed) - suffixOf(listed);
    }
    return 0;
}

void UpdateOneLibrary(QWidget* owner, const OutsideLibrary& library) {
    if (AppMessageBox(Tr(Str::LibraryUpdateQuestion, library.file), Box::YesNo | Box::Question, owner) != Button::Yes)
        return;
    const auto module = RequireUpdateModule(owner);
    const auto text = module ? fetchLines(owner, *module, library) : std::nullopt;
    if (!text) return;
    const std::vector<VersionLine> lines = ReadVersionLines(*text);
    // Noted before the package is looked for, so the date of the check changes even when the
    // library turns out not to be on the server.
    UpdateLibraryInfoFile(lines);
    const auto line = std::ranges::find_if(lines, [&](const VersionLine& one) { return one.names(library.name); });
    if (line == lines.end() || line->file.empty())
        AppMessageBox(Tr(Str::NotFoundOnServer, library.file), Box::Warning, owner);
    else
        module->downloadOne(owner, LibraryFolderOnSite() + line->file, *line, library.file);
}
