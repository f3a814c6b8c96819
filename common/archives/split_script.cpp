#include "common/archives/split_script.h"

#include <algorithm>
#include <filesystem>
#include <string_view>

#include "common/files/whole_file.h"

namespace {

// The word of the shell behind `lead`. In its quotes only a quote needs others around it.
std::string quotedBehind(std::string_view text, std::string_view lead) {
    constexpr std::string_view quote = "'\\''";
    size_t at = text.find(lead);
    if (at == text.npos) return {};
    std::string word;
    for (at += lead.size(); at < text.size(); ++at) {
        if (text[at] != '\'') {
            word += text[at];
        } else if (text.substr(at, quote.size()) == quote) {
            word += '\'';
            at += quote.size() - 1;
        } else {
            return word;
        }
    }
    return {};
}

size_t numberBehind(std::string_view text, std::string_view lead) {
    constexpr size_t most = 999;
    const size_t at = text.find(lead);
    size_t number = 0;
    if (at == text.npos) return 0;
    for (const char digit : text.substr(at + lead.size())) {
        if (digit < '0' || digit > '9' || number > most) break;
        number = number * 10 + static_cast<size_t>(digit - '0');
    }
    return number > most ? 0 : number;
}

std::string digestBehind(std::string_view text, std::string_view lead) {
    constexpr size_t digits = 64;
    const size_t at = text.find(lead);
    const std::string_view digest = at == text.npos ? "" : text.substr(at + lead.size(), digits);
    return digest.size() == digits ? std::string(digest) : "";
}

}  // namespace

SplitScript ReadSplitScript(const std::string& firstPiece) {
    constexpr size_t longest = 8 * 1024;
    constexpr std::string_view ending = ".001";
    if (!firstPiece.ends_with(ending)) return {};
    std::error_code none;
    const std::string path = firstPiece.substr(0, firstPiece.size() - ending.size()) + ".sh";
    const std::string text = ReadWholeFile(path, longest, none).value_or("");
    SplitScript script = {quotedBehind(text, "\nfile='./"), numberBehind(text, "\nwhile [ $# -lt "),
                          digestBehind(text, "\nsha256=")};
    const bool isName =
        !script.file.empty() && script.file.find('/') == script.file.npos && script.file != "." && script.file != "..";
    return isName && script.pieces > 0 ? script : SplitScript();
}
