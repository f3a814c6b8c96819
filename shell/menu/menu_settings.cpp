/*
 * Gathers the menu's settings through one shared function, which is given the way to look up a
 * number: from the profile, or from the default in the setting's own row. Reading the profile then
 * goes on to replace the formats, the title and the case of extensions, which need more than a
 * plain number. The defaults stop after the shared part, so there the case stays undecided.
 */
#include "shell/menu/menu_settings.h"

#include "common/desktop/menu_choices.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"

namespace {

// Whether the module that was chosen last for this kind of self-extractor makes programs for Windows.
bool makesWindowsSfx(CompressFormat format, int64_t (*number)(const Setting&)) {
    // Each kind of self-extractor has its own setting, and only the one that fits the format is
    // read. Any other format gives false.
    constexpr int64_t x64Module = 3;
    if (format == CompressFormat::LzhSfx) return number({"Option", "UseBudLha"}) == x64Module;
    if (format == CompressFormat::ZipSfx) return number({"Option", "UseBudZip"}) == x64Module;
    return format == CompressFormat::CabSfx && number({"Option", "UseBudCab"}) == x64Module;
}

// `number` is a plain function pointer, so a lambda passed here must not capture anything. The
// initializers below have to keep the order in which MenuSettings declares its members.
// upperExtension is not among them and stays empty.
MenuSettings settingsFrom(int64_t (*number)(const Setting&)) {
    const auto defaultFormat = static_cast<CompressFormat>(number({"Option", "SHCompressType"}));
    const auto isOn = [&](SettingName name) { return number({"ShellExt", name}) != 0; };
    return {
        .shellExt = isOn("ShellExt"),
        .findItem = isOn("AppendFindArcDlg"),
        .shortCutFile = isOn("ShortCutFile"),
        .quickExtract = isOn("QuickExtract"),
        .makeArchive = isOn("MakeArchive"),
        .office = isOn("OfficeRecomp"),
        .convertZip = isOn("ConvZipEnc"),
        .hash = isOn("OutputCrc"),
        .decode = isOn("UUEDecodeMenu"),
        .split = isOn("Division"),
        .test = isOn("TestArchive"),
        .list = isOn("ArchiverList"),
        .expand = isOn("ExpandMenu"),
        .setup = isOn("SetUpMenu"),
        .repair = isOn("RepairZipMenu"),
        .upload = isOn("FtpUpload"),
        .open = isOn("OpenKavoro"),
        .extractHere = isOn("ExtractHere"),
        .defaultHere = isOn("MakeDefArcHear"),
        .createHere = isOn("MakeArchiveHear"),
        .link = isOn("Mklink"),
        .officeIsDocument = number({"Zip32", "ChkOffice2007"}) == 1,
        .subMenu = isOn("SubMenu"),
        .subMenuTitle = Setting("ShellExt", "PopMenuString").row()->text,
        .hereFormats = static_cast<uint32_t>(number({"ShellExt", "MakeArchiveHearItem"})),
        .encrypt = isOn("Encrypt"),
        .single = isOn("Single"),
        .makeSfx = isOn("MakeSfx"),
        .inputArcName = isOn("InputArcName"),
        .defaultFormat = defaultFormat,
        .sfxForWindows = makesWindowsSfx(defaultFormat, number),
        .longTarExtension = number({"Tar32", "TarExt"}) != 0,
    };
}

}  // namespace

MenuSettings ReadMenuSettings() {
    SettingsStore::get().follow();  // a file manager runs for days, and only reads
    MenuSettings settings = settingsFrom(GetProfileInt);
    // Takes the place of the plain number that settingsFrom read.
    settings.hereFormats = HereFormats();
    // An empty title leaves the default one from the setting's row.
    if (const std::string title = GetProfileString({"ShellExt", "PopMenuString"}); !title.empty())
        settings.subMenuTitle = title;
    // Three states: a negative number leaves the extension as the name is written, 0 asks for
    // capitals, and anything above 0 for small letters.
    if (const int64_t lower = GetProfileInt({"ShellExt", "CharLower"}); lower >= 0)
        settings.upperExtension = lower == 0;
    return settings;
}

MenuSettings DefaultMenuSettings() {
    return settingsFrom([](const Setting& setting) { return setting.row()->number; });
}
