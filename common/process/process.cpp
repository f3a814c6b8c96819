#include "common/process/process.h"

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/process/launch.h"

namespace fs = std::filesystem;

std::vector<std::string> SplitArguments(std::string_view typed) {
    constexpr std::string_view blanks = " \t";
    const size_t first = typed.find_first_not_of(blanks);
    if (first == std::string_view::npos) return {};
    typed = typed.substr(first, typed.find_last_not_of(blanks) - first + 1);
    std::error_code ignored;
    if (fs::is_regular_file(typed, ignored)) return {std::string(typed)};

    std::vector<std::string> arguments;
    bool inQuotes = false, inArgument = false;
    for (const char c : typed) {
        if (!inQuotes && blanks.find(c) != std::string_view::npos) {
            inArgument = false;
            continue;
        }
        if (!inArgument) arguments.emplace_back();
        inArgument = true;
        if (c == '"')
            inQuotes = !inQuotes;
        else
            arguments.back() += c;
    }
    return arguments;
}

bool StartProgram(const std::vector<std::string>& arguments, const fs::path& folder, std::error_code& reason) {
    Launch launch{arguments, folder.empty() ? UserFolder(UserPlace::Home) : folder};
    launch.forget = true;
    return StartProcess(launch, reason) >= 0;
}
