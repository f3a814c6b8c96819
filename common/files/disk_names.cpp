#include "common/files/disk_names.h"

#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

#include <algorithm>
#include <array>
#include <fstream>

#include "common/files/folders.h"
#include "common/files/hash.h"
#include "common/files/windows_share.h"
#include "common/text/coding.h"
#include "common/text/names.h"

namespace fs = std::filesystem;

namespace {

constexpr size_t longestName = 255;

// Where the extension begins; an extension behind ".tar" stays with it. The whole length when there is none.
size_t extensionStart(std::string_view name) {
    const size_t dot = name.rfind('.');
    if (dot == std::string_view::npos || dot == 0) return name.size();
    const size_t before = name.rfind('.', dot - 1);
    const bool isTar =
        before != std::string_view::npos && before > 0 && EqualNoCase(name.substr(before, dot - before), ".tar");
    return isTar ? before : dot;
}

// NTFS disks refuse them with any extension, too. Others take them from Linux, but Windows may not open them there.
bool isDeviceName(std::string_view part) {
    static constexpr std::array devices = {"con", "prn", "aux", "nul"};
    const std::string name = FoldCase(part.substr(0, part.find('.')));
    if (std::find(devices.begin(), devices.end(), name) != devices.end()) return true;
    return name.size() == 4 && (name.starts_with("com") || name.starts_with("lpt")) && name[3] >= '1' && name[3] <= '9';
}

// These disks hold text and refuse other bytes. A page where each byte is a letter of its own keeps two such names two.
std::string asText(std::string_view part) {
    constexpr int dosWestern = 850;
    return IsValidUtf8(part) ? std::string(part) : DecodeText(part, dosWestern);
}

std::string forWindows(std::string_view part) {
    std::string result = asText(part);
    for (char& c : result) {
        if (static_cast<unsigned char>(c) < 0x20 || std::string_view("\"*:<>?|\\").find(c) != std::string_view::npos)
            c = '_';
    }
    result = TrimTrailingDotsAndSpaces(result);
    if (isDeviceName(result)) result[0] = '_';
    return result;
}

// Not more than so many bytes, and never a half character.
std::string cutTo(const std::string& text, size_t length) {
    if (text.size() <= length) return text;
    while (length > 0 && (text[length] & 0xC0) == 0x80) --length;
    return text.substr(0, length);
}

// Two long names that begin alike must stay two, so the cut one gets digits made from the whole. It keeps its end, too,
// where the number of a volume or a size mostly stands. Macs take letters apart, which makes a Korean name up to three
// times as long: one that fits in composed letters keeps them all.
std::string shortened(const std::string& part) {
    if (std::string composed = NfdToNfcName(part, true); composed.size() <= longestName) return composed;
    constexpr size_t keptEnd = 48;
    const size_t dot = extensionStart(part);
    size_t end = (part.size() - dot <= 32 ? dot : part.size()) - keptEnd;
    while (end < part.size() && (part[end] & 0xC0) == 0x80) ++end;
    const std::string ending = "~" + Xxh64Text(part).substr(0, 8) + "~" + part.substr(end);
    return cutTo(part, longestName - ending.size()) + ending;
}

// The usual driver for NTFS and the desktop's Windows shares run outside the kernel. A disk has the type "fuseblk".
bool isWindowsByFuse(const fs::path& folder) {
    if (IsOnDesktopShare(folder)) return true;
    struct stat status = {};
    if (stat(folder.c_str(), &status) != 0) return false;
    const std::string device =
        " " + std::to_string(major(status.st_dev)) + ":" + std::to_string(minor(status.st_dev)) + " ";
    std::ifstream mounts("/proc/self/mountinfo");
    for (std::string line; std::getline(mounts, line);) {
        if (line.find(device) != std::string::npos) return line.find(" - fuseblk ") != std::string::npos;
    }
    return false;
}

}  // namespace

DiskRules DiskRulesOf(const fs::path& destination) {
    fs::path folder = destination;
    struct statfs status = {};
    while (statfs(folder.empty() ? "." : folder.c_str(), &status) != 0) {
        if (folder.empty() || folder == folder.parent_path()) return DiskRules::Unix;
        folder = folder.parent_path();
    }
    constexpr std::array<unsigned long, 7> windows = {MSDOS_SUPER_MAGIC,
                                                      0x2011BAB0 /* exFAT */,
                                                      0x5346544E /* NTFS */,
                                                      0x7366746E /* ntfs3 */,
                                                      0xFF534D42 /* CIFS */,
                                                      0xFE534D42 /* SMB2 */,
                                                      0x517B /* SMB */};
    const auto type = static_cast<unsigned long>(status.f_type) & 0xFFFFFFFF;
    const bool isWindows = type == FUSE_SUPER_MAGIC ? isWindowsByFuse(folder.empty() ? "." : folder)
                                                    : std::find(windows.begin(), windows.end(), type) != windows.end();
    return isWindows ? DiskRules::Windows : DiskRules::Unix;
}

std::optional<std::string> SanitizeExtractPath(std::string_view entryPath, DiskRules rules, bool backslashSeparates) {
    const std::string_view separators = backslashSeparates ? "/\\" : "/";
    std::string result;
    for (size_t start = 0; start <= entryPath.size();) {
        const size_t end = std::min(entryPath.find_first_of(separators, start), entryPath.size());
        std::string part(entryPath.substr(start, end - start));
        start = end + 1;
        part.resize(std::min(part.find('\0'), part.size()));
        if (part.empty() || part == "." || part == "..") continue;
        if (rules == DiskRules::Windows) part = forWindows(part);
        if (part.empty()) continue;
        if (part.size() > longestName) part = shortened(part);
        if (!result.empty()) result += '/';
        result += part;
    }
    return result.empty() ? std::nullopt : std::optional(std::move(result));
}

std::optional<std::string> SanitizeExtractPath(std::string_view entryPath, const fs::path& destination,
                                               bool backslashSeparates) {
    return SanitizeExtractPath(entryPath, DiskRulesOf(destination), backslashSeparates);
}

std::string NameWithEnding(const std::string& name, const std::string& ending) {
    return cutTo(name, longestName - std::min(ending.size(), longestName - 1)) + ending;
}

std::string MakeUniqueName(const fs::path& folder, const std::string& name) {
    return MakeUniqueName(name, [&](const std::string& candidate) { return IsThere(folder / candidate); });
}

std::string MakeUniqueName(const std::string& name, const std::function<bool(const std::string& name)>& isTaken,
                           unsigned* lastNumber) {
    if (!isTaken(name)) return name;
    constexpr size_t mostDigits = 13;
    const size_t dot = extensionStart(name);
    // What leaves no room for a number is most of the name: "1.はじめに…".
    const std::string extension = name.size() - dot + mostDigits < longestName ? name.substr(dot) : "";
    std::string base = name.substr(0, name.size() - extension.size());
    const size_t open = base.rfind(" (");
    if (open != std::string::npos && open > 0 && base.ends_with(')') && base.size() > open + 3 &&
        base.find_first_not_of("0123456789", open + 2) == base.size() - 1) {
        base.resize(open);
    }
    unsigned first = 0;
    for (unsigned& number = lastNumber ? *lastNumber : first;;) {
        const std::string digits = " (" + std::to_string(++number) + ")";
        const std::string candidate = NameWithEnding(base, digits + extension);
        if (!isTaken(candidate)) return candidate;
    }
}

std::string TrimTrailingDotsAndSpaces(std::string_view name) {
    while (name.ends_with('.') || name.ends_with(' ')) name.remove_suffix(1);
    return std::string(name);
}

std::string MakeArchiveFolderPath(const std::string& archive, const std::string& folder, bool withoutNumber) {
    if (IsFtpUrl(archive)) return folder;
    const std::string whole = fs::path(archive).filename().string();
    std::string name =
        TrimTrailingDotsAndSpaces(withoutNumber ? StripNameSuffix(whole) : whole.substr(0, extensionStart(whole)));
    return MakeFolderPath(folder, name.empty() ? whole : name);
}

std::string MakeFolderPath(const fs::path& folder, const std::string& wanted) {
    const std::string name = SanitizeExtractPath(wanted, folder).value_or(wanted);
    std::error_code ignored;
    const bool inTheWay = IsThere(folder / name) && !fs::is_directory(folder / name, ignored);
    return folder / (inTheWay ? MakeUniqueName(folder, name) : name);
}

std::string StripNameSuffix(const std::string& fileName) {
    const std::string base = fileName.substr(0, extensionStart(fileName));
    const size_t last = base.find_last_not_of("0123456789 ,-._");
    return last == std::string::npos ? base : base.substr(0, last + 1);
}

bool IsOfficeDocumentExt(std::string_view name) {
    static constexpr std::array extensions = {"doc",  "xls",  "docx", "docm", "dotx", "dotm", "pptx", "pptm",
                                              "potx", "potm", "ppsx", "ppsm", "ppam", "sldx", "sldm", "thmx",
                                              "xlsb", "xlsx", "xlsm", "xltx", "xltm", "xlam", "slk",  "dif",
                                              "xps",  "ods",  "odt",  "xml",  "wps"};
    const size_t dot = name.rfind('.');
    return dot != std::string_view::npos &&
           std::find(extensions.begin(), extensions.end(), FoldCase(name.substr(dot + 1))) != extensions.end();
}

bool IsWindowsPackageExt(std::string_view name) {
    return MatchAnyPattern(name, "*.msix;*.appx;*.msixbundle;*.appxbundle;");
}
