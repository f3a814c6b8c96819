/*
 * Decides which commands the context menu shows for a selection and with which texts.
 * LookAtSelection comes first and fills in what has to be read from the disk; QueryContextMenu
 * then works from the Selection and the settings. It takes one of two ways: a short menu after a
 * drag, or the ordinary menu, whose groups for extracting, creating and tools are built apart and
 * joined with separators. The items for working "here" are built by the same functions for both
 * menus.
 */
#include "shell/menu/context_menu.h"

#include <sys/stat.h>
#include <unistd.h>
#include <algorithm>
#include <cctype>
#include <iterator>

#include "common/desktop/menu_choices.h"
#include "common/text/texts.h"
#include "shell/menu/create_menu.h"

namespace {

using enum MenuCommand;

// Which groups of commands the selection allows.
struct Offers {
    bool oneFile, archives, zip, office;
};

// A folder counts as type Other whatever its name suggests. An Office file is an archive as well
// unless the settings treat it as a document. A single read-only ZIP still counts among the
// archives but not as zip, so it can be extracted and tested while converting and repairing are
// withheld; with three files selected the read-only flag of the first has no effect.
Offers offersFor(const Selection& selection, const MenuSettings& settings) {
    const SelectionType type = selection.isFolder ? SelectionType::Other : selection.type;
    const bool office = type == SelectionType::Office, zip = type == SelectionType::Zip, one = selection.count == 1;
    return {.oneFile = one && !selection.isFolder,
            .archives = zip || type == SelectionType::Archive || (office && !settings.officeIsDocument),
            .zip = zip && !(one && selection.readOnly),
            .office = office};
}

// Holds for a single file only; two selected shortcuts get the same menu as other files.
bool isShortcut(const Selection& selection) {
    const std::string extension = ExtensionOf(selection.first);
    return selection.count == 1 && !selection.isFolder && (extension == ".lnk" || extension == ".url");
}

// It has neither a name nor a folder above it.
bool isRoot(const Selection& selection) {
    // The test is for a closing slash, so the path of any other folder has to come without one.
    return selection.first.ends_with('/');
}

// The keys held now travel with the choice, so the command can act on them when it is picked.
MenuItem itemFor(const Selection& selection, MenuCommand command, Str text, std::optional<Str> help = {}) {
    return {GetText(text),
            help ? GetText(*help) : "",
            {.command = command, .keys = selection.keys, .folder = selection.dropFolder}};
}

void append(MenuItems& items, const MenuItems& group) {
    // The empty item is the separator. It is added only between two groups that both have items,
    // so a menu neither begins nor ends with one here.
    if (!items.empty() && !group.empty()) items.emplace_back();
    items.insert(items.end(), group.begin(), group.end());
}

MenuItems extractItems(const Selection& selection, const MenuSettings& settings) {
    const Offers offers = offersFor(selection, settings);
    if (!settings.quickExtract || !offers.archives) return {};
    if (offers.oneFile) return {itemFor(selection, QuickExtract, Str::QuickExtract, Str::HintExtractSelected)};
    return {itemFor(selection, ExtractEach, Str::ExtractInSequence, Str::HintExtractInSequence)};
}

MenuItems createItems(const Selection& selection, const MenuSettings& settings) {
    if (!settings.makeArchive) return {};
    // Without a submenu around the whole menu, Control puts the list of formats in the place of
    // the plain create item. When no format is switched on there is no list, and the plain item
    // below is used with Control still among its keys.
    if (selection.keys & Key::Control && !settings.subMenu) {
        Selection withoutControl = selection;  // here that key asks for the formats, not for the dialog
        withoutControl.keys &= ~Key::Control;
        if (const auto formats = BuildCreateArchiveSubmenu(withoutControl, settings)) return {*formats};
    }
    return {itemFor(selection, CreateArchive, Str::CreateArchive, Str::HintCompressSelected)};
}

// The order of the calls is the order in the menu. Hashing and uploading depend on their settings
// alone and so are offered for folders too; the others also ask for a suitable type or for a
// single file.
MenuItems toolItems(const Selection& selection, const MenuSettings& settings) {
    const Offers offers = offersFor(selection, settings);
    const bool control = selection.keys & Key::Control, shift = selection.keys & Key::Shift;
    const bool oneArchive = offers.oneFile && offers.archives, isPlainFile = offers.oneFile && !isShortcut(selection);

    MenuItems items;
    const auto add = [&](bool offered, MenuCommand command, Str text, Str help) {
        if (offered) items.push_back(itemFor(selection, command, text, help));
    };
    add(settings.office && offers.office, Office, Str::RecompressOffice, Str::HintRecompressOffice);
    add(settings.convertZip && offers.zip, ConvertZip, shift ? Str::RemoveEncryption : Str::ConvertToEncryptedZip,
        Str::HintConvertToEncryptedZip);
    add(settings.hash, Hash, shift || control ? Str::Sha256ValueWithKey : Str::Sha256Value, Str::HintSha256);
    add(settings.decode && isPlainFile && selection.type == SelectionType::Other, Decode, Str::DecodeUuMime,
        Str::HintDecodeSelected);
    add(settings.split && isPlainFile, Split, Str::SplitFile, Str::HintSplitSelected);
    add(settings.test && offers.archives, Test, Str::TestArchive, Str::HintTestSelected);
    // Shift goes before Control when both are held. The choice carries the keys, and the text has
    // to announce what they will do.
    add(settings.list && oneArchive, List,
        shift     ? Str::ShowDetailedArchiveList
        : control ? Str::ArchiveListToClipboard
                  : Str::ShowArchiveList,
        Str::HintShowArchiveList);
    // This asks for no single file, so several can be expanded at once. The type is read directly
    // here, not through offersFor, and therefore the folder has to be ruled out again.
    add(settings.expand && !selection.isFolder && selection.type == SelectionType::MsExpand, Expand,
        Str::RestoreMsExpand, Str::HintRestoreMsExpand);
    add(settings.setup && oneArchive, Setup, Str::RunSetup, Str::HintRunSetup);
    add(settings.repair && offers.oneFile && offers.zip, Repair, Str::RepairZip, Str::HintRepairZip);
    add(settings.upload, Upload, Str::FtpUpload, Str::HintFtpUpload);
    add(settings.open && oneArchive, Open, Str::OpenFromKavoro, Str::HintOpenFromKavoro);
    return items;
}

MenuItems extractHereItems(const Selection& selection, const MenuSettings& settings) {
    const Offers offers = offersFor(selection, settings);
    if (!settings.extractHere || !offers.archives) return {};
    if (!offers.oneFile) {
        return {itemFor(selection, ExtractEachHere, Str::ExtractHereInSequence),
                itemFor(selection, ExtractEachIntoFolders, Str::ExtractInSequenceIntoNewFolders)};
    }
    MenuItem intoFolder = itemFor(selection, ExtractIntoNewFolder, Str::ExtractHereIntoNewFolder);
    // Both notes can follow one another when both keys are held.
    if (selection.keys & Key::Control) intoFolder.text += GetText(Str::NoteCutTrailingDigits);
    if (selection.keys & Key::Shift) intoFolder.text += GetText(Str::NoteEnterFolderName);
    return {itemFor(selection, ExtractHere, Str::ExtractHere), intoFolder};
}

MenuItems createHereItems(const Selection& selection, const MenuSettings& settings) {
    MenuItems items;
    // The archive would be named after the item and lie beside it, and the root offers neither.
    if (isRoot(selection)) return items;
    if (const auto usual = BuildDefaultArchiveItem(selection, settings); usual && settings.defaultHere)
        items.push_back(*usual);
    if (const auto formats = BuildCreateArchiveSubmenu(selection, settings); formats && settings.createHere)
        items.push_back(*formats);
    return items;
}

MenuItems dragMenu(const Selection& selection, const MenuSettings& settings) {
    MenuItems items = extractHereItems(selection, settings);
    std::ranges::move(createHereItems(selection, settings), std::back_inserter(items));
    // Only the link is set off by a separator; extracting and creating run on without one, as in
    // "extract-here extract-into-folder create-here [...] | link".
    if (settings.link && !isRoot(selection)) append(items, {itemFor(selection, Link, Str::CreateSymbolicLinkHere)});
    return items;
}

// The place of the "&" before the access key; "&&" is a plain letter.
size_t accessMarkOf(const std::string& text) {
    // In "R&&D (&K)" the mark at 1 is followed by another, so the search goes on from 3 and finds
    // 6. A mark at the very end is harmless to look behind, as a string reads as '\0' there.
    size_t mark = text.find('&');
    while (mark != text.npos && text[mark + 1] == '&') mark = text.find('&', mark + 2);
    return mark;
}

// Capitals make "&k" and "&K" the same key, and '\0' stands for none. The cast is needed because
// toupper is undefined for negative values, which bytes of UTF-8 text can be.
char accessKeyOf(const MenuItem& item) {
    const size_t mark = accessMarkOf(item.text);
    return mark == item.text.npos ? '\0'
                                  : static_cast<char>(std::toupper(static_cast<unsigned char>(item.text[mark + 1])));
}

// The text must have an access key, as the caller has checked. "Name(&K)" loses all four
// characters of the bracket, "&Name" only the mark.
void dropAccessKey(std::string& text) {
    constexpr size_t bracketLength = std::string_view("(&K)").size();
    const size_t mark = accessMarkOf(text);
    const bool inBrackets = mark > 0 && text[mark - 1] == '(';
    text.erase(mark - inBrackets, inBrackets ? bracketLength : 1);
}

// Most file managers have no menu after a drag, so its items for extracting and creating stand beside their ordinary
// kin. Their access keys were chosen for a menu of their own, and give way here.
MenuItems ordinaryMenu(const Selection& selection, const MenuSettings& settings) {
    MenuItems extracting, creating, tools;
    // A shortcut keeps these groups empty unless the settings say otherwise, and is left with the
    // "here" items alone.
    if (!isShortcut(selection) || settings.shortCutFile) {
        extracting = extractItems(selection, settings);
        creating = createItems(selection, settings);
        tools = toolItems(selection, settings);
    }
    // The keys are gathered before anything is joined, so the ordinary items keep theirs. Items
    // without a key add '\0' to the string, which is why join tests the key before it searches.
    std::string keys;
    for (const MenuItems* group : {&extracting, &creating, &tools})
        std::ranges::transform(*group, std::back_inserter(keys), accessKeyOf);
    const auto join = [&](MenuItems& group, MenuItems more) {
        for (MenuItem& item : more) {
            if (const char key = accessKeyOf(item); key && keys.find(key) != keys.npos) dropAccessKey(item.text);
            group.push_back(std::move(item));
        }
    };
    join(extracting, extractHereItems(selection, settings));
    join(creating, createHereItems(selection, settings));

    MenuItems items;
    for (const MenuItems* group : {&extracting, &creating, &tools}) append(items, *group);
    return items;
}

}  // namespace

Selection LookAtSelection(Selection selection, const MenuSettings& settings) {
    struct stat facts {};
    // stat follows links, so a link to a folder counts as a folder. If it fails, the mode stays 0
    // and the item ends up as no folder and read-only.
    selection.isFolder = stat(selection.first.c_str(), &facts) == 0 && S_ISDIR(facts.st_mode);
    selection.type = selection.isFolder ? SelectionType::Other : DetectArchiveType(selection.first);
    // The mode is looked at as well because access() grants the superuser writing even where no
    // write bit is set; access() in turn notices a file system mounted read-only.
    selection.readOnly = !(facts.st_mode & (S_IWUSR | S_IWGRP | S_IWOTH)) || access(selection.first.c_str(), W_OK) != 0;
    // This has to come after isFolder is known, since the name of a folder is taken whole while a
    // file loses its extension.
    if (settings.defaultHere && !isRoot(selection)) selection.freeName = FreeNameOfDefaultArchive(selection, settings);
    return selection;
}

MenuItems QueryContextMenu(const Selection& selection, const MenuSettings& settings) {
    // An unreadable item empties the menu only when it stands alone; as the first of several it
    // does not.
    if (selection.count == 0 || (selection.count == 1 && selection.type == SelectionType::Unreadable)) return {};
    if (!selection.dropFolder.empty()) return settings.shellExt ? dragMenu(selection, settings) : MenuItems();

    MenuItems items = settings.shellExt ? ordinaryMenu(selection, settings) : MenuItems();
    // Finding has a setting of its own and appears for a single folder even while the rest of the
    // menu is switched off.
    if (settings.findItem && selection.count == 1 && selection.isFolder)
        append(items, {{.text = FindInArchivesText(), .choice = {Find}}});
    // The submenu takes in the find item too. An empty menu is returned as it is, so no title
    // without contents appears.
    if (!settings.shellExt || !settings.subMenu || items.empty()) return items;
    return {{.text = settings.subMenuTitle, .items = items}};
}
