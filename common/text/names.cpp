#include "common/text/names.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/coll.h>
#include <unicode/normalizer2.h>

#include <memory>

#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/twin_signs.h"

namespace {

const icu::Collator* naturalOrder() {
    static const std::unique_ptr<icu::Collator> collator = [] {
        UErrorCode status = U_ZERO_ERROR;
        std::unique_ptr<icu::Collator> made(icu::Collator::createInstance(icu::Locale::getJapanese(), status));
        if (U_FAILURE(status)) return std::unique_ptr<icu::Collator>();
        made->setStrength(icu::Collator::SECONDARY);
        made->setAttribute(UCOL_NUMERIC_COLLATION, UCOL_ON, status);
        return made;
    }();
    return collator.get();
}

// Adds what orders one part: its natural order, then its bytes, each closed by a zero byte.
void appendPartKey(std::string& key, std::string_view part) {
    if (const icu::Collator* order = naturalOrder()) {
        const auto text = icu::UnicodeString::fromUTF8({part.data(), static_cast<int32_t>(part.size())});
        const size_t start = key.size();
        key.resize(start + 4 * part.size() + 16);
        const auto room = [&] { return static_cast<int32_t>(key.size() - start); };
        int32_t length = order->getSortKey(text, reinterpret_cast<uint8_t*>(key.data() + start), room());
        if (length > room()) {
            key.resize(start + length);
            length = order->getSortKey(text, reinterpret_cast<uint8_t*>(key.data() + start), room());
        }
        key.resize(start + length);
    }
    key += part;
    key += '\0';
}

size_t nextCharacter(std::string_view text, size_t at) {
    ++at;
    while (at < text.size() && (text[at] & 0xC0) == 0x80) ++at;
    return at;
}

// Japanese letters, of which only the voice marks of their own can be composed. Asking the library takes longer.
bool isComposedJapanese(std::string_view text) {
    for (size_t at = 0; at < text.size(); ++at) {
        const auto byte = static_cast<uint8_t>(text[at]);
        if (byte < 0x80) continue;
        if (byte < 0xE3 || byte > 0xE9) return false;  // U+3000 to U+9FFF
        const std::string_view letter = text.substr(at, 3);
        const bool isMark = letter == "\u3099" || letter == "\u309A" || (letter >= "\u302A" && letter <= "\u302F");
        if (letter.size() < 3 || isMark) return false;
        at += 2;
    }
    return true;
}

// How users look for a name: without regard to case, to how accents and voice marks are stored, and to signs that one
// old code page became in two ways.
std::string folded(std::string_view text) {
    return WithWindowsSigns(isComposedJapanese(text) ? FoldCase(text) : FoldCase(NfdToNfcName(text, true)));
}

// Greedy matching with one point of return: the last "*" seen.
bool matchFolded(std::string_view text, std::string_view pattern) {
    if (pattern == "*.*") return true;
    size_t t = 0, p = 0, star = std::string_view::npos, retry = 0;
    while (t < text.size()) {
        if (p < pattern.size() && pattern[p] == '*') {
            star = p++;
            retry = t;
        } else if (p < pattern.size() && pattern[p] == '?') {
            t = nextCharacter(text, t);
            ++p;
        } else if (p < pattern.size() && pattern[p] == text[t]) {
            ++t;
            ++p;
        } else if (star != std::string_view::npos) {
            p = star + 1;
            t = retry = nextCharacter(text, retry);
        } else {
            return false;
        }
    }
    while (p < pattern.size() && pattern[p] == '*') ++p;
    return p == pattern.size();
}

}  // namespace

bool IsComposed(std::string_view name) {
    return isComposedJapanese(name) || NfdToNfcName(name, true) == name;
}

std::string NfdToNfcName(std::string_view name, bool always) {
    if (isComposedJapanese(name) || !IsValidUtf8(name)) return std::string(name);
    const icu::StringPiece text(name.data(), static_cast<int32_t>(name.size()));
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* composer = icu::Normalizer2::getNFCInstance(status);
    // Nearly all names are composed already; asking for the setting takes longer than finding that out.
    if (U_FAILURE(status) || composer->isNormalizedUTF8(text, status)) return std::string(name);
    if (!always && GetProfileInt({"Option", "NfdToNfc"}) != 1) return std::string(name);
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    composer->normalizeUTF8(0, text, sink, nullptr, status);
    return U_SUCCESS(status) ? result : std::string(name);
}

std::string LogicalSortKey(std::string_view path) {
    // Lists name the entries of one folder one after the other, so the key of the last folder mostly serves again.
    thread_local std::string lastFolder, lastKey;
    const size_t nameStart = path.rfind('/') + 1;
    const std::string_view folder = path.substr(0, nameStart);
    if (folder != lastFolder) {
        lastKey.clear();
        for (size_t start = 0; start < folder.size();) {
            const size_t end = folder.find('/', start);
            appendPartKey(lastKey, folder.substr(start, end - start));
            start = end + 1;
        }
        lastFolder = folder;
    }
    std::string key;
    key.reserve(lastKey.size() + 5 * (path.size() - nameStart) + 17);
    key = lastKey;
    appendPartKey(key, path.substr(nameStart));
    return key;
}

int ComparePathsLogical(std::string_view a, std::string_view b) {
    return LogicalSortKey(a).compare(LogicalSortKey(b));
}

std::string FoldCase(std::string_view text) {
    std::string result(text);
    bool cased = false;
    for (char& c : result) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
        // Characters from U+3000 to U+9FFF, nearly all of Japanese, begin with E3 to E9 and have no case.
        const auto byte = static_cast<unsigned char>(c);
        cased |= byte >= 0xC0 && (byte < 0xE3 || byte > 0xE9);
    }
    if (!cased || !IsValidUtf8(text)) return result;
    std::string folded;
    icu::StringByteSink<std::string> sink(&folded);
    UErrorCode status = U_ZERO_ERROR;
    icu::CaseMap::utf8Fold(0, {text.data(), static_cast<int32_t>(text.size())}, sink, nullptr, status);
    return U_SUCCESS(status) ? folded : result;
}

bool EqualNoCase(std::string_view a, std::string_view b) {
    return FoldCase(a) == FoldCase(b);
}

bool WildcardMatch(std::string_view text, std::string_view pattern) {
    return matchFolded(folded(text), folded(pattern));
}

bool MatchAnyPattern(std::string_view name, std::string_view patterns) {
    const std::string foldedName = folded(name), foldedPatterns = folded(patterns);
    std::string_view rest = foldedPatterns;
    while (!rest.empty()) {
        const size_t end = std::min(rest.find(';'), rest.size());
        std::string_view pattern = rest.substr(0, end);
        while (pattern.starts_with(' ')) pattern.remove_prefix(1);
        while (pattern.ends_with(' ')) pattern.remove_suffix(1);
        if (!pattern.empty() && matchFolded(foldedName, pattern)) return true;
        rest.remove_prefix(std::min(end + 1, rest.size()));
    }
    return false;
}

bool ContainsRtlOverride(std::string_view name) {
    return name.find("\xE2\x80\xAE") != std::string_view::npos;
}

bool IsFtpUrl(std::string_view text) {
    return text.size() > 6 && text.starts_with("ftp://");
}
