/*
 * Tells from file names, and from which files lie beside them, how the parts of split archives
 * belong together; no file is opened. The three functions are independent and each looks at what
 * follows the last dot. An error while looking for a file counts as its absence.
 */
#include "common/archives/parts.h"

#include <cctype>
#include <filesystem>

#include "common/text/names.h"

std::string archiveOfPart(const std::string& path) {
    const size_t dot = path.rfind('.');
    // Exactly three characters must follow the dot, which also keeps the digit checks within the
    // string.
    if (dot == std::string::npos || path.size() - dot != 4) return path;
    const auto isDigit = [&](size_t place) { return std::isdigit(static_cast<unsigned char>(path[dot + place])) != 0; };
    if (!isDigit(2) || !isDigit(3)) return path;

    std::string archive = path.substr(0, dot + 1);
    // The case of the letter carries over: "a.Z02" leads to "a.ZIP".
    if (path[dot + 1] == 'z' || path[dot + 1] == 'Z')
        archive += path[dot + 1] == 'z' ? "zip" : "ZIP";
    else if (isDigit(1))
        archive += "001";
    else
        return path;
    std::error_code ignored;
    return std::filesystem::is_regular_file(archive, ignored) ? archive : path;
}

bool hasMoreParts(const std::string& archive) {
    const size_t dot = archive.rfind('.');
    if (dot == std::string::npos) return false;
    const std::string stem = archive.substr(0, dot), ending = archive.substr(dot);
    const auto isFile = [](const std::string& path) {
        std::error_code ignored;
        return std::filesystem::is_regular_file(path, ignored);
    };
    if (ending == ".001") return isFile(stem + ".002");
    if (EqualNoCase(ending, ".zip")) return isFile(stem + ".z01") || isFile(stem + ".Z01");
    if (!EqualNoCase(ending, ".rar")) return false;
    // Only the last digit is replaced, so padding stays: "a.part01.rar" looks for "a.part02.rar".
    const bool isNumbered = stem.rfind(".part") != std::string::npos && stem.ends_with('1');
    return isFile(isNumbered ? stem.substr(0, stem.size() - 1) + "2" + ending : stem + ".r00");
}

bool isSplitPiece(const std::string& path) {
    const size_t dot = path.rfind('.');
    if (dot == path.npos || path.size() - dot != 4 || path.find_first_not_of("0123456789", dot + 1) != path.npos)
        return false;
    const int number = std::stoi(path.substr(dot + 1));
    const auto hasPiece = [&](int other) {
        std::error_code ignored;
        // Adding 1000 and dropping the first digit pads with zeros: 7 becomes "1007", then "007".
        return std::filesystem::is_regular_file(path.substr(0, dot + 1) + std::to_string(1000 + other).substr(1),
                                                ignored);
    };
    // For "a.001" a lone "a.000" does not count as the piece before it.
    return hasPiece(number + 1) || (number > 1 && hasPiece(number - 1));
}
