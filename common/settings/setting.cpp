#include "common/settings/setting.h"

#include <cassert>
#include <map>

Setting Setting::of(std::string_view text) const {
    Setting member = *this;
    member.m_member = text;
    return member;
}

std::string Setting::filled(std::string_view pattern) const {
    std::string text(pattern);
    const size_t place = text.find('%');
    if (place == std::string::npos) return text;
    assert(m_member && "a row with a placeholder needs of()");
    return text.replace(place, std::string_view("%s").size(), m_member.value_or(""));
}

const SettingRow* Setting::row() const {
    using Key = std::pair<std::string_view, std::string_view>;
    static const auto rows = [] {
        std::map<Key, const SettingRow*> made;
        for (size_t i = 0; i < std::size(settingIds); ++i)
            made.emplace(Key(settingIds[i].section, settingIds[i].name), &settingRows[i]);
        return made;
    }();
    const auto found = rows.find({m_section, m_name});
    assert(found != rows.end() && "this section has no value of that name");
    return found == rows.end() ? nullptr : found->second;
}
