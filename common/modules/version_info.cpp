/*
 * Reduces the version texts of a file to five fields, compares versions, and completes the program
 * names of a profile section. ReadVersionTexts does the parsing of files. The dotted form and the
 * comparison both rest on takeNumber, which consumes its text from the front, so repeated calls
 * walk through the numbers.
 */
#include "common/modules/version_info.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "common/modules/version_resource.h"
#include "common/settings/profile.h"
#include "common/text/names.h"

namespace {

constexpr size_t mostListedApps = 1024;

bool isDigit(char c) {
    return c >= '0' && c <= '9';
}

// The next number of the text, 0 behind its end; one that is too large counts as the largest.
uint64_t takeNumber(std::string_view& text) {
    while (!text.empty() && !isDigit(text[0])) text.remove_prefix(1);
    // Behind the end of the text from_chars leaves this 0 untouched. A number that is too large is
    // still consumed to its last digit, so the next call does not start in its middle.
    uint64_t number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error == std::errc::result_out_of_range) number = UINT64_MAX;
    text.remove_prefix(static_cast<size_t>(end - text.data()));
    return number;
}

}  // namespace

std::optional<VersionInfoStrings> ReadVersionInfo(const std::filesystem::path& file) {
    const auto texts = ReadVersionTexts(file);
    if (!texts) return std::nullopt;
    const auto text = [&](const char* key) {
        const auto found = texts->find(key);
        return found == texts->end() ? std::string() : found->second;
    };
    return VersionInfoStrings{text("Comments"), text("CompanyName"), text("FileDescription"), text("FileVersion"),
                              text("LegalCopyright")};
}

std::optional<std::string> GetFileVersionText(const std::filesystem::path& file, bool numbersOnly) {
    const auto info = ReadVersionInfo(file);
    if (!info || info->fileVersion.empty()) return std::nullopt;
    if (!numbersOnly) return info->fileVersion;
    std::string_view rest = info->fileVersion;
    std::string numbers = std::to_string(takeNumber(rest));
    for (int i = 1; i < 4; ++i) numbers += "." + std::to_string(takeNumber(rest));
    return numbers;
}

int CompareVersions(std::string_view a, std::string_view b) {
    // Runs until both texts are used up; the shorter one supplies zeros, so "1.2" equals "1.2.0"
    // and is below "1.2.1".
    while (!a.empty() || !b.empty()) {
        const uint64_t first = takeNumber(a), second = takeNumber(b);
        if (first != second) return first < second ? -1 : 1;
    }
    return 0;
}

std::vector<std::string> ListedWindowsApps() {
    std::vector<std::string> names = ListProfileValues("WindowsApps");
    // Cut before the loop, which looks up a setting for each name without a dot.
    if (names.size() > mostListedApps) names.resize(mostListedApps);
    for (std::string& name : names) {
        // A name with a dot is taken as complete.
        if (name.find('.') != std::string::npos) continue;
        const int64_t kind = GetProfileInt(Setting("WindowsApps", "%s").of(name));
        name += kind == 1 ? ".dll" : kind == 2 ? ".cpl" : ".exe";
    }
    return names;
}
