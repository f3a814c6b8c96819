/*
 * Gathers the results of decoding under names that can be read and written to disk, and recognises
 * encoded text by its lines without decoding it. Files, broken files and those left out go into
 * separate lists, and a file whose name is refused moves to the broken ones.
 */
#include "app/tools/decode/decoder.h"

#include <optional>

#include "app/tools/decode/mime_headers.h"
#include "app/tools/decode/text_lines.h"
#include "common/files/disk_names.h"
#include "common/text/coding.h"

namespace {

// In the old Japanese code page a backslash may be the second half of a letter, so names are converted first.
std::string readable(std::string_view name) {
    // JIS text consists of 7-bit bytes and so passes as UTF-8; only its escape sequence gives it
    // away.
    const bool isJis = name.find("\x1B$") != name.npos;
    if (IsValidUtf8(name) && !isJis) return std::string(name);
    bool isUnclear = false, isOther = false;
    const std::string text = DecodeText(name, GuessTextCoding(name), &isUnclear);
    if (!isUnclear) return text;
    const std::string ofUnix = DecodeText(name, TextCoding::EucJp, &isOther);  // as Unix hosts in Japan wrote names
    // If neither reading is clear, the first guess stands.
    return isOther ? text : ofUnix;
}

std::optional<std::string> lastPart(const std::string& path) {
    // `dir/a.txt` and `dir\a.txt` both give `a.txt`.
    const std::string name = path.substr(path.find_last_of("/\\") + 1);
    if (name == "." || name == "..") return std::nullopt;
    return SanitizeExtractPath(name, DiskRules::Unix);
}

}  // namespace

void CDecode::add(std::string_view name, std::string bytes) {
    // If the name is refused, the decoded bytes are dropped and only the name is kept.
    if (auto safe = lastPart(readable(name)))
        m_files.push_back({std::move(*safe), std::move(bytes)});
    else
        addBroken(name);
}

void CDecode::addBroken(std::string_view name) {
    m_broken.push_back(readable(name));
}

void CDecode::addLeftOut(std::string_view name) {
    m_leftOut.push_back(readable(name));
}

EncodedText IsEncodedTextFile(std::string_view text) {
    while (!text.empty()) {
        const std::string_view line = TakeLine(text);
        if (line.starts_with("begin ") || line.starts_with("begin-base64")) return EncodedText::Begin;
        // Spares most lines the word searches. `name*0` begins a name split over several
        // parameters, whose line has a "=" as well.
        if (line.find('=') == line.npos) continue;
        for (const char* name : {"name=", "name*=", "name*0"}) {
            if (FindWord(line, name) != line.npos) return EncodedText::Mime;
        }
    }
    return EncodedText::None;
}
