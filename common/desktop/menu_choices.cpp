/*
 * Turns settings and the interface language into what the menus show: titles, icon names and
 * archive formats.
 */
#include "common/desktop/menu_choices.h"

#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/text/texts.h"

std::string FixedCommand::title() const {
    return GetUiLanguage() ? japanese : english;
}

const char* MenuIconName(int64_t setting, bool dark) {
    constexpr int onLight = 2, onDark = 3;
    // Both 5 and -1 follow the look; other numbers outside the list, like 9, give the first icon.
    if (setting == automaticMenuIcon || setting == -1) return menuIcons[dark ? onDark : onLight];
    return menuIcons[setting >= 0 && setting < automaticMenuIcon ? setting : 0];
}

uint32_t DefaultHereFormats() {
    const auto formats = static_cast<uint32_t>(Setting("ShellExt", "MakeArchiveHearItem").row()->number);
    return FindArcLibrary("rar.exe") ? formats | HereFormat::Rar : formats;
}

uint32_t HereFormats() {
    const Setting stored("ShellExt", "MakeArchiveHearItem");
    // A stored 0 still counts as a choice; the default serves only where nothing is stored.
    return HasProfileValue(stored) ? static_cast<uint32_t>(GetProfileInt(stored)) : DefaultHereFormats();
}

std::string FindInArchivesText() {
    return GetUiLanguage() ? GetText(Str::FindInArchivesShortcut) + "(&I)..." : "Find &in Archives...";
}
