/*
 * Takes a version page apart line by line and keeps the lines that carry a version. A field is the
 * text between its tag and the next bracket, while the date has no tag and is found by the first
 * slash in the line.
 */
#include "app/tools/update/version_line.h"

#include <charconv>
#include <initializer_list>
#include <sstream>

#include "common/text/names.h"

namespace {

constexpr size_t yearLength = 4, longestDate = 16;

// What stands between one of the tags and the next "]".
std::string fieldOf(const std::string& line, std::initializer_list<std::string_view> tags) {
    for (const std::string_view tag : tags) {
        // A missing tag gives npos, the search for the bracket from there gives npos too, and the
        // next spelling is tried.
        const size_t begin = line.find(tag), end = line.find(']', begin);
        if (end != std::string::npos) return line.substr(begin + tag.size(), end - begin - tag.size());
    }
    return {};
}

std::string dateOf(const std::string& line) {
    const size_t slash = line.find('/');
    if (slash == std::string::npos || slash < yearLength) return {};
    // "2026/05/01 12:00" has just the 16 characters taken here; the space then cuts it to
    // "2026/05/01".
    const std::string date = line.substr(slash - yearLength, longestDate);
    return date.substr(0, date.find(' '));
}

}  // namespace

std::vector<VersionLine> ReadVersionLines(std::string_view lines) {
    std::vector<VersionLine> found;
    std::istringstream text{std::string(lines)};
    for (std::string line; std::getline(text, line);) {
        std::string version = fieldOf(line, {"VER:", "Ver:", "ver:"}),
                    size = fieldOf(line, {"SIZE:", "Size:", "size:"});
        version.erase(0, version.find_first_of("0123456789"));
        // A version without a digit has been erased whole by now and is dropped here too.
        if (version.find('.') == std::string::npos) continue;
        found.push_back({line, dateOf(line), version, FoldCase(fieldOf(line, {"FILE:", "File:", "file:"}))});
        std::erase_if(size, [](char c) { return c == ',' || c == ' '; });
        // "2,491,129" arrives as 2491129. An empty text or a number too large for the field leaves
        // the 0 that was there.
        std::from_chars(size.data(), size.data() + size.size(), found.back().size);
    }
    return found;
}
