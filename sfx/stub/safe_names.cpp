/*
 * Turns the path of an archive entry into one that stays below the destination. SafeRelativePath
 * refuses a zero byte or a ".." part, skips empty and "." parts, and joins the others with "/". On
 * the way each part is rewritten for Windows or, when too long, shortened for Linux.
 */
#include "sfx/stub/safe_names.h"

#include <algorithm>

#include "sfx/stub/crc32.h"
#include "sfx/stub/text.h"

namespace {

// "nul.txt" and "COM1 " are devices too.
bool isDevice(std::string_view name) {
    std::string stem = LowerAscii(name.substr(0, name.find('.')));
    // For a stem of blanks alone npos + 1 is 0, so it becomes empty.
    stem.erase(stem.find_last_not_of(' ') + 1);
    for (const std::string_view device : {"con", "prn", "aux", "nul", "conin$", "conout$"}) {
        if (stem == device) return true;
    }
    if (!stem.starts_with("com") && !stem.starts_with("lpt")) return false;
    const std::string number = stem.substr(3);
    return (number.size() == 1 && number[0] >= '0' && number[0] <= '9') || number == "¹" || number == "²" ||
           number == "³";
}

std::string windowsName(std::string_view part) {
    // The part must not be empty, as back() below needs a letter; SafeRelativePath skips empty
    // ones.
    std::string name = isDevice(part) ? "_" : "";
    for (const char c : part) {
        const bool isForbidden =
            static_cast<unsigned char>(c) < ' ' || std::string_view("\"*:<>?|").find(c) != part.npos;
        name += isForbidden ? '_' : c;
    }
    // Windows drops dots and blanks at the end, so that ".. " would be "..".
    if (name.back() == '.' || name.back() == ' ') name.back() = '_';
    return name;
}

// Names have up to 255 bytes there, and those from Windows may have more. Digits keep apart two that begin alike.
std::string linuxName(std::string_view part) {
    constexpr size_t longestName = 255, longestExtension = 32;
    if (part.size() <= longestName) return std::string(part);
    // Without a dot rfind gives npos, which min turns into the size, so the extension is empty.
    const std::string_view extension = part.substr(std::min(part.rfind('.'), part.size()));
    const std::string ending = "~" + std::to_string(Crc32(0, part)) +
                               std::string(extension.size() <= longestExtension ? extension : std::string_view());
    // With ".txt" and ten digits the ending has 15 bytes, which leaves 240 for the beginning.
    size_t length = longestName - ending.size();
    while (length > 0 && (part[length] & 0xC0) == 0x80) --length;  // no half letter
    return std::string(part.substr(0, length)) + ending;
}

}  // namespace

std::optional<std::string> SafeRelativePath(std::string_view path, bool forWindows) {
    if (path.find('\0') != path.npos) return std::nullopt;
    std::string safe;
    while (!path.empty()) {
        // A backslash separates parts for Windows only; on Linux it is a letter of the name.
        const std::string_view part = path.substr(0, path.find_first_of(forWindows ? "/\\" : "/"));
        // The last part has no separator behind it, so min keeps the + 1 within the path.
        path.remove_prefix(std::min(part.size() + 1, path.size()));
        if (part == "..") return std::nullopt;
        if (part.empty() || part == ".") continue;
        if (!safe.empty()) safe += '/';
        safe += forWindows ? windowsName(part) : linuxName(part);
    }
    return safe;
}
