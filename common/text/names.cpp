#include "common/text/names.h"

#include <unicode/bytestream.h>
#include <unicode/casemap.h>
#include <unicode/coll.h>
#include <unicode/normalizer2.h>

#include <memory>
#include <vector>

#include "common/settings/profile.h"
#include "common/text/coding.h"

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

// Calls `use(part)` for each part of the path between slashes.
template <typename Use>
void eachPart(std::string_view path, Use use) {
    for (size_t start = 0; start <= path.size();) {
        const size_t end = std::min(path.find('/', start), path.size());
        use(path.substr(start, end - start));
        start = end + 1;
    }
}

size_t nextCharacter(std::string_view text, size_t at) {
    ++at;
    while (at < text.size() && (text[at] & 0xC0) == 0x80) ++at;
    return at;
}

// Greedy matching with one point of return: the last "*" seen.
bool matchFolded(std::string_view text, std::string_view pattern) {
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

std::string NfdToNfcName(std::string_view name, bool always) {
    if (IsAscii(name) || !IsValidUtf8(name)) return std::string(name);
    if (!always && GetProfileInt("Option", "NfdToNfc") != 1) return std::string(name);
    UErrorCode status = U_ZERO_ERROR;
    const icu::Normalizer2* composer = icu::Normalizer2::getNFCInstance(status);
    std::string result;
    icu::StringByteSink<std::string> sink(&result);
    if (U_SUCCESS(status)) composer->normalizeUTF8(0, {name.data(), static_cast<int32_t>(name.size())}, sink, nullptr, status);
    return U_SUCCESS(status) ? result : std::string(name);
}

std::string LogicalSortKey(std::string_view path) {
    std::string key;
    const icu::Collator* order = naturalOrder();
    eachPart(path, [&](std::string_view part) {
        if (!order) return;
        uint8_t buffer[256];
        const auto text = icu::UnicodeString::fromUTF8({part.data(), static_cast<int32_t>(part.size())});
        const int32_t length = order->getSortKey(text, buffer, sizeof buffer);
        if (length <= static_cast<int32_t>(sizeof buffer)) {
            key.append(reinterpret_cast<char*>(buffer), length);  // ends with a zero byte, which parts the parts
        } else {
            std::vector<uint8_t> longer(length);
            order->getSortKey(text, longer.data(), length);
            key.append(reinterpret_cast<char*>(longer.data()), length);
        }
    });
    key += '\0';
    key += path;
    return key;
}

int ComparePathsLogical(std::string_view a, std::string_view b) { return LogicalSortKey(a).compare(LogicalSortKey(b)); }

std::string FoldCase(std::string_view text) {
    std::string result(text);
    if (IsAscii(text)) {
        for (char& c : result) {
            if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
        }
        return result;
    }
    if (!IsValidUtf8(text)) return result;
    std::string folded;
    icu::StringByteSink<std::string> sink(&folded);
    UErrorCode status = U_ZERO_ERROR;
    icu::CaseMap::utf8Fold(0, {text.data(), static_cast<int32_t>(text.size())}, sink, nullptr, status);
    return U_SUCCESS(status) ? folded : result;
}

bool EqualNoCase(std::string_view a, std::string_view b) { return FoldCase(a) == FoldCase(b); }

bool WildcardMatch(std::string_view text, std::string_view pattern) {
    return pattern == "*.*" || matchFolded(FoldCase(text), FoldCase(pattern));
}

bool MatchAnyPattern(std::string_view name, std::string_view patterns) {
    while (!patterns.empty()) {
        const size_t end = std::min(patterns.find(';'), patterns.size());
        std::string_view pattern = patterns.substr(0, end);
        while (pattern.starts_with(' ')) pattern.remove_prefix(1);
        while (pattern.ends_with(' ')) pattern.remove_suffix(1);
        if (!pattern.empty() && WildcardMatch(name, pattern)) return true;
        patterns.remove_prefix(std::min(end + 1, patterns.size()));
    }
    return false;
}

bool ContainsRtlOverride(std::string_view name) { return name.find("\xE2\x80\xAE") != std::string_view::npos; }

bool IsFtpUrl(std::string_view text) { return text.size() > 6 && text.starts_with("ftp://"); }
