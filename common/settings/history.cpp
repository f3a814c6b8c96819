#include "common/settings/history.h"

#include <algorithm>

#include "common/settings/profile.h"

namespace {

std::string numbered(std::string_view pattern, size_t number) {
    std::string name(pattern);
    const size_t place = name.find("%d");
    if (place != std::string::npos) name.replace(place, 2, std::to_string(number));
    return name;
}

constexpr size_t mostValues = 64;  // more than any history of the table keeps

}  // namespace

std::vector<std::string> ReadHistory(std::string_view section, std::string_view pattern) {
    std::vector<std::string> texts;
    for (size_t number = 1; number <= mostValues; ++number) {
        if (!HasProfileValue(section, numbered(pattern, number))) continue;
        std::string text = GetProfileString(section, numbered(pattern, number));
        if (!text.empty() && std::find(texts.begin(), texts.end(), text) == texts.end())
            texts.push_back(std::move(text));
    }
    return texts;
}

bool WriteHistory(std::string_view section, std::string_view pattern, const std::vector<std::string>& texts,
                  size_t most) {
    ProfileTransaction transaction;
    std::vector<std::string> written;
    for (const std::string& text : texts) {
        if (written.size() == most) break;
        if (text.empty() || std::find(written.begin(), written.end(), text) != written.end()) continue;
        written.push_back(text);
        if (!WriteProfileString(section, numbered(pattern, written.size()), text)) return false;
    }
    for (size_t number = written.size() + 1; number <= mostValues; ++number)
        DeleteProfileValue(section, numbered(pattern, number));
    return transaction.commit();
}
