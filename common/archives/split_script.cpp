/*
 * Finds what a split file's pieces cannot tell in the script that was left beside them. Nothing is
 * run or parsed: fixed phrases are searched for, and what stands behind them is read. The script's
 * path is the first piece's with another ending instead of ".001", so any other name finds
 * nothing.
 */
#include "common/archives/split_script.h"

#include <algorithm>
#include <filesystem>
#include <string_view>

#include "common/files/whole_file.h"
#include "common/text/coding.h"
#include "common/text/path_words.h"

namespace {

constexpr std::string_view firstEnding = ".001";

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
            // The loop itself adds the fourth step. So it'\''s becomes it's, and a word without
            // its closing quote is given up.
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
        // Stopping above 999 keeps the number from overflowing: "12345" is left at 1234 and gives
        // 0, as a missing number does.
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

// The file of that extension beside the first piece.
std::string textBeside(const std::string& firstPiece, std::string_view extension, size_t longest) {
    if (!firstPiece.ends_with(firstEnding)) return {};
    std::error_code none;
    const std::string stem = firstPiece.substr(0, firstPiece.size() - firstEnding.size());
    return ReadWholeFile(stem + std::string(extension), longest, none).value_or("");
}

}  // namespace

SplitScript ReadSplitScript(const std::string& firstPiece) {
    constexpr size_t longest = 8 * 1024;
    const std::string text = textBeside(firstPiece, ".sh", longest);
    SplitScript script = {quotedBehind(text, "\nfile='./"), numberBehind(text, "\nwhile [ $# -lt "),
                          digestBehind(text, "\nsha256=")};
    // A slash or a name of dots could lead out of the pieces' folder. Without a name or a number
    // the digest is dropped too.
    const bool isName =
        !script.file.empty() && script.file.find('/') == script.file.npos && script.file != "." && script.file != "..";
    return isName && script.pieces > 0 ? script : SplitScript();
}

// Its last command joins the last piece: copy /B "a film.mp4" + "a film.012" "a film.mp4". Other programs may join all
// pieces by one.
size_t PiecesOfBatchFile(const std::string& firstPiece) {
    constexpr size_t longest = 1024 * 1024;
    const std::string text = textBeside(firstPiece, ".BAT", longest);
    const size_t command = text.rfind("copy /B "), plus = text.rfind(" + ");
    // The last plus has to belong to the last command, not to one before it.
    if (command == text.npos || plus == text.npos || plus < command) return 0;
    std::string_view piece = std::string_view(text).substr(plus + 3);
    const bool isQuoted = piece.starts_with('"');
    piece.remove_prefix(isQuoted);
    // From "a film.012" "a film.mp4" this leaves a film.012, whose stem is a film and whose number
    // is 12.
    piece = piece.substr(0, piece.find(isQuoted ? '"' : ' '));
    const std::string_view stem = piece.substr(0, piece.rfind('.'));
    // The ending can be cut off unchecked, since the text would be empty for a name without it.
    const std::string name = LastPart(firstPiece), own = name.substr(0, name.size() - firstEnding.size());
    // The batch file may have the name in the old code page, so it is compared decoded too.
    const bool isOwn = stem == own || DecodeText(stem, TextCoding::Old) == own;
    return isOwn ? numberBehind(piece.substr(stem.size()), ".") : 0;
}
