/*
 * Builds the two menu items that create an archive on the spot: a submenu with check items and
 * formats, and a single item that names the archive in the default format. The name comes from
 * defaultName, which FreeNameOfDefaultArchive and BuildDefaultArchiveItem share, so both agree on
 * the extension. The first of them looks at the folder and its result belongs in the selection's
 * freeName before the item is built; building the items themselves reads nothing from the disk.
 */
#include "shell/menu/create_menu.h"

#include <algorithm>
#include <filesystem>

#include "common/archives/archive_extension.h"
#include "common/desktop/menu_choices.h"
#include "common/files/disk_names.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "common/text/texts.h"

namespace fs = std::filesystem;

namespace {

using Format = CompressFormat;

// A row of the submenu. The bit is looked up in the settings' hereFormats, and a format that
// cannot encrypt is greyed while encryption is checked.
struct FormatItem {
    uint32_t bit;
    Str text;
    Format plain, selfExtracting;  // None where there is none
    bool encrypts;
};
// The order of the rows is the order in the menu.
constexpr FormatItem formatItems[] = {
    {HereFormat::Lzh, Str::CreateLzh, Format::Lzh, Format::LzhSfx, false},
    {HereFormat::Zip, Str::CreateZip, Format::Zip, Format::ZipSfx, true},
    {HereFormat::Cab, Str::CreateCab, Format::Cab, Format::CabSfx, false},
    {HereFormat::Tar, Str::CreateTar, Format::Tar, Format::None, false},
    {HereFormat::TarGz, Str::CreateTarGz, Format::TarGz, Format::None, false},
    {HereFormat::TarBz2, Str::CreateTarBz2, Format::TarBz2, Format::None, false},
    {HereFormat::TarXz, Str::CreateTarXz, Format::TarXz, Format::None, false},
    {HereFormat::TarLzma, Str::CreateTarLzma, Format::TarLzma, Format::None, false},
    {HereFormat::TarZst, Str::CreateTarZst, Format::TarZst, Format::None, false},
    {HereFormat::Bza, Str::CreateBza, Format::BgaBz, Format::None, false},
    {HereFormat::Gza, Str::CreateGza, Format::BgaGz, Format::None, false},
    {HereFormat::Gca, Str::CreateGca, Format::Gca, Format::None, true},
    {HereFormat::Rar, Str::CreateRar, Format::Rar, Format::RarSfx, true},
    {HereFormat::SevenZip, Str::Create7z, Format::SevenZip, Format::SevenZipSfx, true},
    {HereFormat::Dgca, Str::CreateDgca, Format::Dgca, Format::None, true},
};

// What the extension of the default format does not tell.
struct FormatNote {
    Format format;
    std::string_view note;
};
// A format without a row here gets no note.
constexpr FormatNote formatNotes[] = {
    {Format::LzhSfx, "LHA-SFX"},    {Format::ZipSfx, "ZIP-SFX"},     {Format::CabSfx, "CAB-SFX"},
    {Format::RarSfx, "RAR-SFX"},    {Format::SevenZipSfx, "7z-SFX"}, {Format::DgcaSfx, "DGC-SFX"},
    {Format::CabVolumes, "volume"},
};

bool isOneFile(const Selection& selection) {
    return selection.count == 1 && !selection.isFolder;
}

// Shift means deleting the sources for the choices made here, and is passed on among the keys as
// well.
MenuChoice choiceFor(const Selection& selection, MenuCommand command) {
    return {.command = command,
            .keys = selection.keys,
            .deleteSources = (selection.keys & Key::Shift) != 0,
            .folder = selection.dropFolder};
}

MenuItems checkItems(const Selection& selection, const MenuSettings& settings) {
    MenuItems items;
    const auto add = [&](MenuCommand command, Str text, bool checked) {
        items.push_back({.text = GetText(text), .choice = choiceFor(selection, command), .checked = checked});
        // The choice holds the state that a click brings about, the opposite of the one shown.
        items.back().choice.check = !checked;
    };
    if (selection.count > 1) add(MenuCommand::CheckSingle, Str::CheckArchiveEachFile, settings.single);
    add(MenuCommand::CheckEncrypt, Str::CheckEncrypt, settings.encrypt);
    add(MenuCommand::CheckMakeSfx, Str::CheckMakeSelfExtractor, settings.makeSfx);
    items.emplace_back();
    add(MenuCommand::CheckInputArcName, Str::CheckAskArchiveName, settings.inputArcName);
    // The closing separator expects formats after it, so these items are of no use alone.
    items.emplace_back();
    return items;
}

// Any name as part of a menu's text: short, valid, on one line, and without a say in the order of the letters.
std::string shownName(const std::string& name) {
    constexpr size_t longest = 40;
    std::u16string letters = Utf8ToUtf16(name), shown;
    // The cut comes before "&" is doubled, so it cannot split such a pair. The count is in UTF-16
    // units, and a name of 41 is shown as 40 and the ellipsis.
    if (letters.size() > longest) letters = letters.substr(0, longest) + u'…';
    for (const char16_t letter : letters) {
        // These ranges are Unicode's controls for the direction of writing, which could make a
        // name read differently from what it is.
        const bool turns = (letter >= 0x202A && letter <= 0x202E) || (letter >= 0x2066 && letter <= 0x2069);
        // Control characters such as a line break or a tab are replaced, not dropped, so the
        // reader sees that something is there.
        shown += letter < u' ' || turns ? u'\uFFFD' : letter;
        // A single "&" would turn the next letter into the access key: "a&b" has to become "a&&b".
        if (letter == u'&') shown += letter;
    }
    return Utf16ToUtf8(shown);
}

struct NameParts {
    std::string name, extension;
};

// As the main program will call the default archive when that name is free.
NameParts defaultName(const Selection& selection, const MenuSettings& settings) {
    const Format format = settings.defaultFormat;
    const fs::path first = selection.first;
    // One file needs no TAR around it and is compressed bare. The comparison relies on the
    // compressed TAR formats standing side by side in the enumeration, from 8 for TarGz to 12 for
    // TarZst.
    const bool isBare = isOneFile(selection) && format >= Format::TarGz && format <= Format::TarZst;
    // A bare file keeps its own extension, as in a.txt.xz. Otherwise stem() takes off the last
    // ending and the call one more if it belongs to an archive: backup.tar.gz, backup.tar, backup.
    // A folder's name has no ending to lose first.
    std::string name = isBare ? first.filename().string()
                              : WithoutArchiveExtension(selection.isFolder ? first.filename() : first.stem());
    // A path such as "/" has no file name. The look at the first two letters below needs at least
    // one; for a name of one letter the second reads as '\0' and is no capital.
    if (name.empty()) name = "newarc";

    std::string extension = archiveExtension(format, isBare, settings.longTarExtension);
    // Self-extractors for other systems than Windows end in .run; the DGCA kind keeps .exe in
    // either case.
    if (extension == ".exe" && format != Format::DgcaSfx && !settings.sfxForWindows) extension = ".run";
    if (extension.empty()) extension = ".lzh";
    const auto isUpper = [](char c) { return c >= 'A' && c <= 'Z'; };
    // A setting decides if there is one; otherwise the extension follows the name, README.ZIP but
    // Readme.zip.
    if (settings.upperExtension.value_or(isUpper(name[0]) && isUpper(name[1]))) {
        for (char& c : extension) c = c >= 'a' && c <= 'z' ? static_cast<char>(c - 'a' + 'A') : c;
    }
    return {name, extension};
}

}  // namespace

std::string FreeNameOfDefaultArchive(const Selection& selection, const MenuSettings& settings) {
    const auto [name, extension] = defaultName(selection, settings);
    fs::path folder = selection.dropFolder;
    if (folder.empty()) folder = fs::path(selection.first).parent_path();
    // The search needs the full name with its extension, since taken.txt does not stand in the way
    // of taken.zip. With "taken (1).zip" as the answer, the last line cuts off four characters and
    // returns "taken (1)".
    const std::string free = MakeUniqueName(folder, name + extension);
    return free.substr(0, free.size() - extension.size());
}

std::optional<MenuItem> BuildCreateArchiveSubmenu(const Selection& selection, const MenuSettings& settings) {
    // Shift goes before Control, so the menu announces either deleting or the dialog, not both.
    const bool deletes = selection.keys & Key::Shift, showsDialog = !deletes && selection.keys & Key::Control;
    MenuItem menu{GetText(Str::CreateArchiveHere)};
    if (deletes) menu.text += GetText(Str::NoteDeleteSources);
    if (showsDialog) menu.text += GetText(Str::NoteShowDialog);
    if (!showsDialog) menu.items = checkItems(selection, settings);

    // One file has 5 items before the formats, several have 6, and the menu for the dialog has
    // none. The last line compares with this number.
    const size_t checks = menu.items.size();
    for (const FormatItem& format : formatItems) {
        if (!(settings.hereFormats & format.bit)) continue;
        MenuItem item{GetText(format.text), "", choiceFor(selection, MenuCommand::CreateFormatHere)};
        // One file is compressed without a TAR around it.
        constexpr std::string_view tarPrefix = "TAR-";
        if (isOneFile(selection) && item.text.starts_with(tarPrefix)) item.text.erase(0, tarPrefix.size());
        // None is possible here and greys the item further down, so the formats keep their places
        // when a check changes.
        item.choice.format = settings.makeSfx ? format.selfExtracting : format.plain;
        item.choice.encrypt = settings.encrypt;
        item.choice.single = settings.single && selection.count > 1 && !showsDialog;
        item.enabled = item.choice.format != Format::None && (format.encrypts || !settings.encrypt);
        menu.items.push_back(item);
    }
    // Without a single format switched on there is no submenu, not one with check items only.
    // Greyed formats count as formats.
    return menu.items.size() > checks ? std::optional(menu) : std::nullopt;
}

std::optional<MenuItem> BuildDefaultArchiveItem(const Selection& selection, const MenuSettings& settings) {
    auto [name, extension] = defaultName(selection, settings);
    // A lone a.zip would become a.zip in its own folder, so the item is left out. This has to be
    // compared before freeName takes over, as "a (1)" would never match. After a drag the archive
    // goes to the drop folder and the item stays.
    if (isOneFile(selection) && selection.dropFolder.empty() &&
        EqualNoCase(fs::path(selection.first).filename().native(), name + extension))
        return std::nullopt;
    if (!selection.freeName.empty()) name = selection.freeName;

    // The dot is cut off by substr(1), which relies on defaultName never returning an empty
    // extension.
    MenuItem item{FormatText(Str::CreateNamedArchiveHere, shownName(name), extension.substr(1)), "",
                  choiceFor(selection, MenuCommand::CreateDefaultHere)};
    const Format format = settings.defaultFormat;
    const FormatNote* note = std::ranges::find(formatNotes, format, &FormatNote::format);
    if (note != std::end(formatNotes)) item.text += "   *" + std::string(note->note);
    if (item.choice.deleteSources) item.text += GetText(Str::NoteDeleteSources);
    return item;
}
