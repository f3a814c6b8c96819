#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "settings_table.h"

// The names of stored values. The compiler looks each of them up in settings.tsv, so a section or a name that is not
// spelled as it is there fails the build with a call of NotInTheTableOfSettings.

void NotInTheTableOfSettings();  // defined nowhere

// Whether the table has a row with that section and that name; null stands for any.
consteval bool IsInSettingsTable(const char* section, const char* name) {
    for (const SettingId& row : settingIds) {
        if ((!name || row.name == name) && (!section || row.section == section)) return true;
    }
    return false;
}

// For code that serves several sections, like the settings that all formats have.
struct SettingSection {
    consteval SettingSection(const char* text) : text(text) {
        if (!IsInSettingsTable(text, nullptr)) NotInTheTableOfSettings();
    }
    const char* text;
};

// For code that serves several values of one section.
struct SettingName {
    consteval SettingName(const char* text) : text(text) {
        if (!IsInSettingsTable(nullptr, text)) NotInTheTableOfSettings();
    }
    const char* text;
};

// One stored value, written as {"Option", "MaxTab"}.
class Setting {
public:
    consteval Setting(const char* section, const char* name) : m_section(section), m_name(name) {
        if (!IsInSettingsTable(section, name)) NotInTheTableOfSettings();
    }
    // Each half was checked by the compiler. That they belong together is asserted when the value is used.
    constexpr Setting(SettingSection section, SettingName name) : m_section(section.text), m_name(name.text) {}

    // One member of a row that has "%s" or "%d" in its section or name: Setting("DirHistory", "File%d").of(3).
    Setting of(std::string_view text) const;
    Setting of(int64_t number) const { return of(std::to_string(number)); }

    std::string section() const { return filled(m_section); }
    std::string name() const { return filled(m_name); }
    const SettingRow* row() const;  // null when section and name do not belong together

private:
    std::string filled(std::string_view pattern) const;

    const char *m_section, *m_name;
    std::optional<std::string> m_member;
};
