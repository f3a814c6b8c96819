#include "common/settings/history.h"

#include <algorithm>

#include "common/settings/profile.h"

namespace {

constexpr size_t mostValues = 64;  // more than any history of the table keeps

}  // namespace

std::vector<std::string> ReadHistory(const Setting& list) {
    std::vector<std::string> texts;
    for (size_t number = 1; number <= mostValues; ++number) {
        if (!HasProfileValue(list.of(number))) continue;
        std::string text = GetProfileString(list.of(number));
        if (!text.empty() && std::find(texts.begin(), texts.end(), text) == texts.end())
            texts.push_back(std::move(text));
    }
    return texts;
}

bool WriteHistory(const Setting& list, const std::vector<std::string>& texts, size_t most) {
    ProfileTransaction transaction;
    std::vector<std::string> written;
    for (const std::string& text : texts) {
        if (written.size() == most) break;
        if (text.empty() || std::find(written.begin(), written.end(), text) != written.end()) continue;
        written.push_back(text);
        if (!WriteProfileString(list.of(written.size()), text)) return false;
    }
    for (size_t number = written.size() + 1; number <= mostValues; ++number) DeleteProfileValue(list.of(number));
    return transaction.commit();
}
