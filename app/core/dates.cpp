/*
 * Picks one of two profile entries for the date pattern.
 */
#include "app/core/dates.h"

#include "common/settings/profile.h"

std::string GetDateFormatSetting(bool longForm) {
    return GetProfileString(longForm ? Setting("Option", "DayForm2") : Setting("Option", "DayForm"));
}
