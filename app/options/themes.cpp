/*
 * Keeps themes in the settings, with one section for each named theme. Choosing a theme copies its
 * values into the section "Themes" itself and records its name there, so a chosen theme is stored
 * twice. Loading and writing mirror each other, above all in how the program's own button folder
 * is replaced by a short word and back.
 */
#include "app/options/themes.h"

#include <algorithm>
#include <filesystem>

#include "common/base/places.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace {

// The theme's name takes the place of %s, so "Blue" is kept in "Themes\Blue". The chosen section
// has no such place, which lets write serve both.
constexpr SettingSection chosenSection("Themes"), namedSection("Themes\\%s");
constexpr char ownButtons[] = "ToolButtons";  // stands for that folder beside the program, wherever it is installed
constexpr int buttonsFromTheme = 2;           // Settings/ToolBarButton

QString ownButtonFolder() {
    return ToQString(GetProgramFolder() / ownButtons);
}

void write(const Theme& theme, SettingSection section) {
    const auto value = [&](SettingName name) { return Setting(section, name).of(FromQString(theme.name)); };
    WriteProfileString(value("RebarBkImg"), FromQString(theme.barPicture));
    WriteProfileString(value("ViewBkImg"), FromQString(theme.listPicture));
    WriteProfileInt(value("Style"), theme.isTiled);
    // The own folder is written as the short word, and load turns it back into a full path. The
    // comparison is exact, so load has to deliver the path in the same form.
    WriteProfileString(value("CustToolBar"),
                       theme.buttonFolder == ownButtonFolder() ? ownButtons : FromQString(theme.buttonFolder));
}

}  // namespace

Theme Theme::load(const QString& name) {
    const auto value = [&](SettingName which) { return Setting(namedSection, which).of(FromQString(name)); };
    const auto text = [&](SettingName which) { return ToQString(GetProfileString(value(which))); };
    Theme theme{name, text("RebarBkImg"), text("ViewBkImg"), text("CustToolBar"), GetProfileInt(value("Style")) != 0};
    if (theme.buttonFolder.compare(ownButtons, Qt::CaseInsensitive) == 0) theme.buttonFolder = ownButtonFolder();
    // One slash at the end is dropped, so "/a/buttons/" becomes "/a/buttons". The length check
    // keeps the root folder "/" whole.
    if (theme.buttonFolder.size() > 1 && theme.buttonFolder.endsWith('/')) theme.buttonFolder.chop(1);
    return theme;
}

void Theme::store() const {
    write(*this, namedSection);
}

void Theme::remove() const {
    DeleteProfileSection("Themes\\" + FromQString(name));
}

void Theme::choose() const {
    WriteProfileString({"Themes", "Default"}, FromQString(name));
    write(*this, chosenSection);
    std::error_code ignored;
    // Without an existing folder the tool bar's setting stays as it was. The error code form
    // reports a failure as false instead of throwing.
    if (std::filesystem::is_directory(ToPath(buttonFolder), ignored))
        WriteProfileInt({"Settings", "ToolBarButton"}, buttonsFromTheme);
}

std::vector<Theme> StoredThemes() {
    std::vector<Theme> themes;
    for (const std::string& name : ListProfileSections("Themes")) themes.push_back(Theme::load(ToQString(name)));
    // With nothing stored, one theme under the chosen name stands in, so callers can rely on a
    // first element. It is not written to the settings here.
    if (themes.empty()) themes.push_back(Theme::load(ChosenThemeName()));
    return themes;
}

QString ChosenThemeName() {
    const std::string stored = GetProfileString({"Themes", "Default"});
    return stored.empty() ? Tr(Str::DefaultThemeName) : ToQString(stored);
}

// Gives the place of the first match, which callers use as an index into the same vector.
int FindTheme(const std::vector<Theme>& themes, const QString& name) {
    const auto found = std::ranges::find_if(
        themes, [&](const Theme& theme) { return theme.name.compare(name, Qt::CaseInsensitive) == 0; });
    return found == themes.end() ? -1 : static_cast<int>(found - themes.begin());
}
