#include "common/settings/profile.h"

#include <algorithm>
#include <cassert>
#include <cstdlib>
#include <ctime>
#include <thread>
#include <unordered_map>

#include "common/files/folders.h"
#include "common/modules/modules.h"
#include "common/settings/store.h"
#include "common/text/texts.h"
#include "settings_table.h"

namespace {

std::string lowered(std::string_view text) {
    std::string result(text);
    for (char& c : result) {
        if (c >= 'A' && c <= 'Z') c += 'a' - 'A';
    }
    return result;
}

// "File%d" stands for File1, File2 ...; "%s" for any text without a separator of sections.
bool fits(std::string_view text, std::string_view pattern) {
    if (pattern.empty()) return text.empty();
    if (pattern.starts_with("%d")) {
        size_t digits = 0;
        while (digits < text.size() && text[digits] >= '0' && text[digits] <= '9') ++digits;
        return digits > 0 && fits(text.substr(digits), pattern.substr(2));
    }
    if (pattern.starts_with("%s")) {
        for (size_t length = 1; length <= text.size() && text[length - 1] != '\\'; ++length) {
            if (fits(text.substr(length), pattern.substr(2))) return true;
        }
        return false;
    }
    return !text.empty() && text[0] == pattern[0] && fits(text.substr(1), pattern.substr(1));
}

const SettingRow* findRow(std::string_view section, std::string_view name) {
    struct Family {
        std::string section, name;
        const SettingRow* row;
    };
    struct Index {
        std::unordered_map<std::string, const SettingRow*> rows;
        std::vector<Family> families;
    };
    static const Index index = [] {
        Index made;
        for (size_t i = 0; i < settingRowCount; ++i) {
            const SettingRow& row = settingRows[i];
            const std::string rowSection = lowered(row.section), rowName = lowered(row.name);
            if ((rowSection + rowName).find('%') != std::string::npos)
                made.families.push_back({rowSection, rowName, &row});
            else
                made.rows.emplace(rowSection + '\n' + rowName, &row);
        }
        return made;
    }();
    const std::string wantedSection = lowered(section), wantedName = lowered(name);
    const auto found = index.rows.find(wantedSection + '\n' + wantedName);
    if (found != index.rows.end()) return found->second;
    for (const Family& family : index.families) {
        if (fits(wantedSection, family.section) && fits(wantedName, family.name)) return family.row;
    }
    assert(!"a setting that is not in the table");
    return nullptr;
}

int64_t localHourOffset() {
    const time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    return local.tm_gmtoff / 3600;
}

// "(ShellExt in Option)" is another setting's value, "(not SaveArcName in Option)" its opposite.
std::optional<int64_t> otherSetting(std::string_view rule) {
    constexpr std::string_view negation = "not ", between = " in ";
    const size_t middle = rule.find(between);
    if (!rule.ends_with(')') || middle == std::string_view::npos) return std::nullopt;
    const std::string_view section = rule.substr(middle + between.size(), rule.size() - middle - between.size() - 1);
    std::string_view name = rule.substr(1, middle - 1);
    const bool opposite = name.starts_with(negation);
    if (opposite) name.remove_prefix(negation.size());
    const int64_t value = GetProfileInt(section, name);
    return opposite ? value == 0 : value;
}

int64_t defaultNumber(const SettingRow& row) {
    const std::string_view rule = row.text;
    if (rule.empty()) return row.number;
    if (rule == "(half the processors)") return std::max(1u, std::thread::hardware_concurrency() / 2);
    if (rule == "(local offset in hours)") return localHourOffset();
    if (rule == "(interface language)") return GetUiLanguage();
    return otherSetting(rule).value_or(row.number);
}

std::string defaultText(const SettingRow& row) {
    const std::string_view rule = row.text;
    std::error_code ignored;
    if (rule == "(desktop folder)") return UserFolder(UserPlace::Desktop).string();
    if (rule == "(program's folder)") return GetProgramFolder().string();
    if (rule == "(current folder)") return std::filesystem::current_path(ignored).string();
    if (rule == "(short date pattern)") return GetUiLanguage() ? "yyyyMMdd" : "mmddyyyy";
    if (rule == "(long date pattern)") return GetUiLanguage() ? "yyyy-MM-dd" : "mm-dd-yyyy";
    if (rule == "(library download site of the build)") return KAVORO_WEB_HOST;
    return rule.starts_with('(') ? std::string() : std::string(rule);
}

// Lists and names without which nothing would work: clearing the field brings the default back.
bool emptyMeansDefault(const SettingRow& row) {
    static constexpr std::pair<std::string_view, std::string_view> settings[] = {
        {"FindFileHist", "NotSearchExt"}, {"Freshkit", "ArcLibSite1"}, {"FtpSite", "Asccii"}, {"Zip32", "Method"},
        {"Zip32", "ZelBorMethod"},
    };
    return std::find(std::begin(settings), std::end(settings),
                     std::pair<std::string_view, std::string_view>(row.section, row.name)) != std::end(settings);
}

std::string withEnvironment(std::string text) {
    for (size_t start = text.find('%'); start != std::string::npos; start = text.find('%', start + 1)) {
        const size_t end = text.find('%', start + 1);
        if (end == std::string::npos) break;
        if (const char* value = getenv(text.substr(start + 1, end - start - 1).c_str())) {
            return text.replace(start, end - start + 1, value);
        }
    }
    return text;
}

template <typename Value>
std::optional<Value> stored(std::string_view section, std::string_view name) {
    const std::optional<StoredValue> value = SettingsStore::get().read(section, name);
    const Value* wanted = value ? std::get_if<Value>(&*value) : nullptr;
    return wanted ? std::optional<Value>(*wanted) : std::nullopt;
}

}  // namespace

int64_t GetProfileInt64(std::string_view section, std::string_view name) {
    const SettingRow* row = findRow(section, name);
    if (const auto value = stored<int64_t>(section, name)) return *value;
    return row ? defaultNumber(*row) : 0;
}

int64_t GetProfileInt(std::string_view section, std::string_view name) {
    return GetProfileInt64(section, name);
}

std::string GetProfileString(std::string_view section, std::string_view name) {
    const SettingRow* row = findRow(section, name);
    const auto value = stored<std::string>(section, name);
    if (value && !(value->empty() && row && emptyMeansDefault(*row))) return withEnvironment(*value);
    return row ? withEnvironment(defaultText(*row)) : std::string();
}

std::string GetProfileBinary(std::string_view section, std::string_view name) {
    findRow(section, name);
    const auto value = stored<StoredBytes>(section, name);
    return value ? value->bytes : std::string();
}

bool HasProfileValue(std::string_view section, std::string_view name) {
    return SettingsStore::get().read(section, name).has_value();
}

bool WriteProfileInt64(std::string_view section, std::string_view name, int64_t value) {
    return findRow(section, name) && SettingsStore::get().write(section, name, value);
}

bool WriteProfileInt(std::string_view section, std::string_view name, int64_t value) {
    return WriteProfileInt64(section, name, value);
}

bool WriteProfileString(std::string_view section, std::string_view name, std::string_view value) {
    return findRow(section, name) && SettingsStore::get().write(section, name, std::string(value));
}

bool WriteProfileBinary(std::string_view section, std::string_view name, std::string_view value) {
    return findRow(section, name) && SettingsStore::get().write(section, name, StoredBytes{std::string(value)});
}

void DeleteProfileValue(std::string_view section, std::string_view name) {
    SettingsStore::get().removeValue(section, name);
}
void DeleteProfileSection(std::string_view section) {
    SettingsStore::get().removeSection(section);
}

std::vector<std::string> ListProfileSections(std::string_view section) {
    return SettingsStore::get().sections(section);
}
std::vector<std::string> ListProfileValues(std::string_view section) {
    return SettingsStore::get().values(section);
}

bool ProfileIsStored() {
    return !SettingsStore::get().inMemory();
}

ProfileTransaction::ProfileTransaction() : open(SettingsStore::get().begin()) {}

ProfileTransaction::~ProfileTransaction() {
    if (open) SettingsStore::get().end(false);
}

bool ProfileTransaction::commit() {
    if (!open) return false;
    open = false;
    return SettingsStore::get().end(true);
}
