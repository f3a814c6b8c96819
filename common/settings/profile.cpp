#include "common/settings/profile.h"

#include <algorithm>
#include <cstdlib>
#include <ctime>
#include <thread>

#include "common/base/language.h"
#include "common/base/places.h"
#include "common/settings/store.h"

namespace {

int64_t localHourOffset() {
    const time_t now = time(nullptr);
    tm local{};
    localtime_r(&now, &local);
    return local.tm_gmtoff / 3600;
}

// "(Name in Section)" is another setting's value, "(not SaveArcName in Option)" its opposite.
std::optional<int64_t> otherSetting(std::string_view rule) {
    constexpr std::string_view negation = "not ", between = " in ";
    const size_t middle = rule.find(between);
    if (!rule.ends_with(')') || middle == std::string_view::npos) return std::nullopt;
    const std::string_view section = rule.substr(middle + between.size(), rule.size() - middle - between.size() - 1);
    std::string_view name = rule.substr(1, middle - 1);
    const bool opposite = name.starts_with(negation);
    if (opposite) name.remove_prefix(negation.size());
    for (size_t i = 0; i < std::size(settingIds); ++i) {
        if (settingIds[i].section != section || settingIds[i].name != name) continue;
        const std::optional<StoredValue> kept = SettingsStore::get().read(section, name);
        const int64_t* number = kept ? std::get_if<int64_t>(&*kept) : nullptr;
        const int64_t value = number ? *number : settingRows[i].number;
        return opposite ? value == 0 : value;
    }
    return std::nullopt;
}

int64_t defaultNumber(const SettingRow& row) {
    const std::string_view rule = row.text;
    if (rule.empty()) return row.number;
    if (rule == "(half the processors)") return std::max(1u, std::thread::hardware_concurrency() / 2);
    if (rule == "(local offset in hours)") return localHourOffset();
    return otherSetting(rule).value_or(row.number);
}

std::string defaultText(const SettingRow& row) {
    const std::string_view rule = row.text;
    if (rule == "(desktop folder)") return UserFolder(UserPlace::Desktop).string();
    if (rule == "(program's folder)") return GetProgramFolder().string();
    if (rule == "(current folder)") return StartFolder().string();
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

// Transactions of this thread that could not begin, as others held the file too long, and those inside them. What
// belongs together is not stored by halves then.
thread_local int refusedTransactions = 0;

bool write(const Setting& setting, const StoredValue& value) {
    return setting.row() && refusedTransactions == 0 &&
           SettingsStore::get().write(setting.section(), setting.name(), value);
}

template <typename Value>
std::optional<Value> stored(const Setting& setting) {
    const std::optional<StoredValue> value = SettingsStore::get().read(setting.section(), setting.name());
    const Value* wanted = value ? std::get_if<Value>(&*value) : nullptr;
    return wanted ? std::optional<Value>(*wanted) : std::nullopt;
}

}  // namespace

int64_t GetProfileInt(const Setting& setting) {
    const SettingRow* row = setting.row();
    if (const auto value = stored<int64_t>(setting)) return *value;
    return row ? defaultNumber(*row) : 0;
}

std::string GetProfileString(const Setting& setting) {
    const SettingRow* row = setting.row();
    const auto value = stored<std::string>(setting);
    if (value && !(value->empty() && row && emptyMeansDefault(*row))) return withEnvironment(*value);
    return row ? withEnvironment(defaultText(*row)) : std::string();
}

std::string GetProfileBinary(const Setting& setting) {
    const auto value = stored<StoredBytes>(setting);
    return value ? value->bytes : std::string();
}

bool HasProfileValue(const Setting& setting) {
    return SettingsStore::get().read(setting.section(), setting.name()).has_value();
}

bool WriteProfileInt(const Setting& setting, int64_t value) {
    return write(setting, value);
}

bool WriteProfileString(const Setting& setting, std::string_view value) {
    return write(setting, std::string(value));
}

bool WriteProfileBinary(const Setting& setting, std::string_view value) {
    return write(setting, StoredBytes{std::string(value)});
}

void DeleteProfileValue(const Setting& setting) {
    if (refusedTransactions == 0) SettingsStore::get().removeValue(setting.section(), setting.name());
}
void DeleteProfileSection(std::string_view section) {
    if (refusedTransactions == 0) SettingsStore::get().removeSection(section);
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

static bool endTransaction(bool keep) {
    if (refusedTransactions == 0) return SettingsStore::get().end(keep);
    --refusedTransactions;
    return false;
}

ProfileTransaction::ProfileTransaction() : m_open(true) {
    if (refusedTransactions > 0 || !SettingsStore::get().begin()) ++refusedTransactions;
}

ProfileTransaction::~ProfileTransaction() {
    if (m_open) endTransaction(false);
}

bool ProfileTransaction::commit() {
    if (!m_open) return false;
    m_open = false;
    return endTransaction(true);
}
