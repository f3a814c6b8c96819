#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "common/settings/setting.h"

// The user's settings: one file, safe for several programs at once, names without regard to case. Every value and its
// default stands in common/settings/settings.tsv; callers never bring a default. The engine's own values lie in the
// section "Zelbor\Settings". Values are read afresh at every call, so another program's change counts at once.

int64_t GetProfileInt(const Setting& setting);
std::string GetProfileString(const Setting& setting);
std::string GetProfileBinary(const Setting& setting);
// Whether a value was ever stored; for defaults that only a window can work out.
bool HasProfileValue(const Setting& setting);

bool WriteProfileInt(const Setting& setting, int64_t value);
bool WriteProfileString(const Setting& setting, std::string_view value);
bool WriteProfileBinary(const Setting& setting, std::string_view value);
void DeleteProfileValue(const Setting& setting);
void DeleteProfileSection(std::string_view section);  // with all below it

// In the order in which they were first written. Sections are given by their last part, "FtpSite" lists the sites.
std::vector<std::string> ListProfileSections(std::string_view section);
std::vector<std::string> ListProfileValues(std::string_view section);

// False when the file cannot be opened for writing: what could be read counts, and changes are kept in memory only.
bool ProfileIsStored();

// What this thread writes while it lives is stored all together at commit(), or not at all.
class ProfileTransaction {
public:
    ProfileTransaction();
    ~ProfileTransaction();
    ProfileTransaction(const ProfileTransaction&) = delete;
    ProfileTransaction& operator=(const ProfileTransaction&) = delete;
    bool commit();

private:
    bool m_open;
};
