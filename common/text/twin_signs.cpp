/*
 * Swaps look-alike signs in UTF-8 text by a table of pairs, towards the Windows form or back.
 */
#include "common/text/twin_signs.h"

#include <algorithm>

namespace {

constexpr struct {
    std::string_view usual, windows;
} twins[] = {{"\u301C", "\uFF5E"}, {"\u2212", "\uFF0D"}, {"\u2016", "\u2225"}, {"\u2014", "\u2015"}};

// The search goes on behind what was put in, so a replacement is not looked at again. `one` must
// not be empty.
void replaceAll(std::string& text, std::string_view one, std::string_view other) {
    if (text.find(one[0]) == text.npos) return;
    for (size_t at = text.find(one); at != text.npos; at = text.find(one, at + other.size()))
        text.replace(at, one.size(), other);
}

}  // namespace

std::string WithWindowsSigns(std::string text) {
    for (const auto& [usual, windows] : twins) replaceAll(text, usual, windows);
    return text;
}

std::vector<std::string> SpellingsOf(const std::string& text) {
    std::string others = text;
    for (const auto& [usual, windows] : twins) replaceAll(others, windows, usual);
    // A text that mixes both forms has three spellings: "〜～" also gives "～～" and "〜〜".
    std::vector<std::string> spellings = {text};
    for (const std::string& one : {WithWindowsSigns(text), others}) {
        if (std::ranges::count(spellings, one) == 0) spellings.push_back(one);
    }
    return spellings;
}
