#include "common/archives/parts.h"

#include <cctype>
#include <filesystem>

std::string archiveOfPart(const std::string& path) {
    const size_t dot = path.rfind('.');
    if (dot == std::string::npos || path.size() - dot != 4) return path;
    const auto isDigit = [&](size_t place) { return std::isdigit(static_cast<unsigned char>(path[dot + place])) != 0; };
    if (!isDigit(2) || !isDigit(3)) return path;

    std::string archive = path.substr(0, dot + 1);
    if (path[dot + 1] == 'z' || path[dot + 1] == 'Z') archive += path[dot + 1] == 'z' ? "zip" : "ZIP";
    else if (isDigit(1)) archive += "001";
    else return path;
    std::error_code ignored;
    return std::filesystem::is_regular_file(archive, ignored) ? archive : path;
}
