#include "shell/menu/context_menu.h"

#include <sys/stat.h>
#include <unistd.h>

#include "common/desktop/menu_choices.h"
#include "common/text/texts.h"
#include "shell/menu/create_menu.h"

namespace {

using enum MenuCommand;

// Which groups of commands the selection allows.
struct Offers {
    bool oneFile, archives, zip, office;
};

Offers offersFor(const Selection& selection, const MenuSettings& settings) {
    const SelectionType type = selection.isFolder ? SelectionType::Other : selection.type;
    const bool office = type == SelectionType::Office, one = selection.count == 1;
    return {.oneFile = one && !selection.isFolder,
            .archives = IsArchiveType(type) || (office && !settings.officeIsDocument),
            .zip = type == SelectionType::Zip && !(one && selection.readOnly),
            .office = office};
}

MenuItem itemFor(const Selection& selection, MenuCommand command, Str text, std::optional<Str> help = {}) {
    return {GetText(text),
            help ? GetText(*help) : "",
            {.command = command, .keys = selection.keys, .folder = selection.dropFolder}};
}

MenuItems ordinaryItems(const Selection& selection, const MenuSettings& settings) {
    const Offers offers = offersFor(selection, settings);
    const bool control = selection.keys & Key::Control, shift = selection.keys & Key::Shift;
    const bool oneArchive = offers.oneFile && offers.archives;
    const std::string extension = ExtensionOf(selection.first);
    const bool isShortcut = offers.oneFile && (extension == ".lnk" || extension == ".url");
    if (isShortcut && !settings.shortCutFile) return {};
    const bool isPlainFile = offers.oneFile && !isShortcut;

    MenuItems items;
    const auto add = [&](bool offered, MenuCommand command, Str text, Str help) {
        if (offered) items.push_back(itemFor(selection, command, text, help));
    };
    add(settings.quickExtract && oneArchive, QuickExtract, Str::QuickExtract, Str::HintExtractSelected);
    add(settings.quickExtract && offers.archives && !oneArchive, ExtractEach, Str::ExtractInSequence,
        Str::HintExtractInSequence);
    add(settings.makeArchive, CreateArchive, Str::CreateArchive, Str::HintCompressSelected);
    if (settings.makeArchive && control && !settings.subMenu) {
        Selection withoutControl = selection;  // here that key asks for the formats, not for the dialog
        withoutControl.keys &= ~Key::Control;
        if (const auto formats = BuildCreateArchiveSubmenu(withoutControl, settings)) items.back() = *formats;
    }
    add(settings.office && offers.office, Office, Str::RecompressOffice, Str::HintRecompressOffice);
    add(settings.convertZip && offers.zip, ConvertZip, shift ? Str::RemoveEncryption : Str::ConvertToEncryptedZip,
        Str::HintConvertToEncryptedZip);
    add(settings.hash, Hash, shift || control ? Str::Sha256ValueWithKey : Str::Sha256Value, Str::HintSha256);
    add(settings.decode && isPlainFile && selection.type == SelectionType::Other, Decode, Str::DecodeUuMime,
        Str::HintDecodeSelected);
    add(settings.split && isPlainFile, Split, Str::SplitFile, Str::HintSplitSelected);
    add(settings.test && offers.archives, Test, Str::TestArchive, Str::HintTestSelected);
    add(settings.list && oneArchive, List,
        shift     ? Str::ShowDetailedArchiveList
        : control ? Str::ArchiveListToClipboard
                  : Str::ShowArchiveList,
        Str::HintShowArchiveList);
    add(settings.expand && !selection.isFolder && selection.type == SelectionType::MsExpand, Expand,
        Str::RestoreMsExpand, Str::HintRestoreMsExpand);
    add(settings.setup && oneArchive, Setup, Str::RunSetup, Str::HintRunSetup);
    add(settings.repair && offers.oneFile && offers.zip, Repair, Str::RepairZip, Str::HintRepairZip);
    add(settings.upload, Upload, Str::FtpUpload, Str::HintFtpUpload);
    add(settings.open && oneArchive, Open, Str::OpenFromKavoro, Str::HintOpenFromKavoro);
    return items;
}

void append(MenuItems& items, const MenuItems& group) {
    if (!items.empty() && !group.empty()) items.emplace_back();
    items.insert(items.end(), group.begin(), group.end());
}

MenuItems hereItems(const Selection& selection, const MenuSettings& settings) {
    MenuItems items;
    if (selection.first.ends_with('/')) return items;  // the root has neither a name nor a folder above it
    const Offers offers = offersFor(selection, settings);
    if (settings.extractHere && offers.archives && offers.oneFile) {
        items.push_back(itemFor(selection, ExtractHere, Str::ExtractHere));
        items.push_back(itemFor(selection, ExtractIntoNewFolder, Str::ExtractHereIntoNewFolder));
        if (selection.keys & Key::Control) items.back().text += GetText(Str::NoteCutTrailingDigits);
        if (selection.keys & Key::Shift) items.back().text += GetText(Str::NoteEnterFolderName);
    } else if (settings.extractHere && offers.archives) {
        items.push_back(itemFor(selection, ExtractEachHere, Str::ExtractHereInSequence));
        items.push_back(itemFor(selection, ExtractEachIntoFolders, Str::ExtractInSequenceIntoNewFolders));
    }
    if (settings.defaultHere) items.push_back(BuildDefaultArchiveItem(selection, settings));
    if (const auto formats = BuildCreateArchiveSubmenu(selection, settings); formats && settings.createHere)
        items.push_back(*formats);
    if (settings.link) append(items, {itemFor(selection, Link, Str::CreateSymbolicLinkHere)});
    return items;
}

}  // namespace

Selection LookAtSelection(Selection selection) {
    struct stat facts {};
    selection.isFolder = stat(selection.first.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode);
    selection.type = selection.isFolder ? SelectionType::Other : DetectArchiveType(selection.first);
    selection.readOnly = !(facts.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) || access(selection.first.c_str(), W_OK) != 0;
    return selection;
}

MenuItems QueryContextMenu(const Selection& selection, const MenuSettings& settings) {
    if (selection.count == 0 || (selection.count == 1 && selection.type == SelectionType::Unreadable)) return {};
    if (!selection.dropFolder.empty()) return settings.shellExt ? hereItems(selection, settings) : MenuItems();

    MenuItems items;
    if (settings.shellExt) {
        items = ordinaryItems(selection, settings);
        append(items, hereItems(selection, settings));
    }
    if (settings.findItem && selection.count == 1 && selection.isFolder)
        append(items, {{.text = FindInArchivesText(), .choice = {Find}}});
    if (!settings.shellExt || !settings.subMenu || items.empty()) return items;
    return {{.text = settings.subMenuTitle, .items = items}};
}
