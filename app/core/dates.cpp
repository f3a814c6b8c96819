#include "app/core/dates.h"

#include "common/settings/profile.h"

std::string GetDateFormatSetting(bool longForm) {
    return GetProfileString("Option", longForm ? "DayForm2" : "DayForm");
}
