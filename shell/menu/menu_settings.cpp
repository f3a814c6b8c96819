#include "shell/menu/menu_settings.h"

#include "common/desktop/menu_choices.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"

namespace {

MenuSettings settingsFrom(int64_t (*number)(const Setting&)) {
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
        .defaultFormat = static_cast<CompressFormat>(number({"Option", "SHCompressType"})),
        .longTarExtension = number({"Tar32", "TarExt"}) != 0,
    };
}

}  // namespace

MenuSettings ReadMenuSettings() {
    SettingsStore::get().follow();  // a file manager runs for days, and only reads
    MenuSettings settings = settingsFrom(GetProfileInt);
    settings.hereFormats = HereFormats();
    if (const std::string title = GetProfileString({"ShellExt", "PopMenuString"}); !title.empty())
        settings.subMenuTitle = title;
    if (const int64_t lower = GetProfileInt({"ShellExt", "CharLower"}); lower >= 0)
        settings.upperExtension = lower == 0;
    return settings;
}

MenuSettings DefaultMenuSettings() {
    return settingsFrom([](const Setting& setting) { return setting.row()->number; });
}
