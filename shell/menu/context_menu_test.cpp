/*
 * Checks which menu a selection gets, under which texts, and how the settings change it. Menus are
 * boiled down to short strings by wordsOf and formatsOf, so a whole menu is compared in one line
 * and a failure shows all of it. Most selections are written out by hand with their type, which
 * keeps the disk out of the question; the tests of type detection and of taken names make real
 * files. Settings are changed in the profile and read anew, or set directly in a MenuSettings.
 */
#include "shell/menu/context_menu.h"

#include <sys/stat.h>

#include "common/base/places.h"
#include "common/desktop/launchers.h"
#include "common/desktop/menu_choices.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/testing/folder_test.h"
#include "shell/menu/create_menu.h"

using namespace std::string_literals;
using Type = SelectionType;

namespace {

class ContextMenu : public FolderTest {};

// "extract create | create-here [...] | link": the commands' words, a submenu in brackets.
std::string wordsOf(const MenuItems& items) {
    std::string words;
    for (const MenuItem& item : items) {
        if (!words.empty()) words += ' ';
        // The empty text has to be tested first, as a separator has no command to name. A submenu
        // is not opened, so its contents need formatsOf.
        words += item.text.empty() ? "|" : item.items.empty() ? ChoiceArguments(item.choice).front() : "[...]";
    }
    return words;
}

// "ZIP:2": the formats that can be chosen, with their numbers.
std::string formatsOf(const MenuItem& menu) {
    std::string formats;
    for (const MenuItem& item : menu.items) {
        // Leaves out the check items, the separators and the formats that are greyed.
        if (item.choice.command != MenuCommand::CreateFormatHere || !item.enabled) continue;
        const std::string text = WithoutAccessKey(item.text);
        formats += text.substr(0, text.find(' ')) + ':' + std::to_string(static_cast<int>(item.choice.format)) + ' ';
    }
    return formats;
}

// The rows pair a name with contents that may contradict it. "archive.TAR.GZ" is an archive by
// name alone, in capitals too, while ZIP contents make "mailed.zip_" a ZIP in spite of the
// underscore that makes "data.dl_" MsExpand. The same contents are Office as .docx and Zip as
// .bin. Three bytes are Tiny, four are already Other.
TEST_F(ContextMenu, TellsArchivesByNameAndThenByContents) {
    const std::string zip = "PK\3\4....", filler(2000, '.');
    // A real TAR is packed here, since "no ending" has to be recognised by its contents alone.
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && touch a.txt && tar cf a a.txt").c_str()), 0);
    const std::string tar = read(folder / "a");
    const std::tuple<const char*, std::string, Type> cases[] = {
        {"archive.TAR.GZ", "text", Type::Archive},
        {"setup.exe", "MZ", Type::Archive},
        {"data.dl_", "text", Type::MsExpand},
        {"mailed.zip_", zip, Type::Zip},
        {"report.docx", zip, Type::Office},
        {"report.bin", zip, Type::Zip},
        {"a.zip/inside", "text", Type::Other},
        {"tiny", "abc", Type::Tiny},
        {"machine.ova", tar, Type::Archive},
        {"no ending", tar, Type::Archive},
        {"tool.snap", "hsqs" + filler, Type::Archive},
        {"install.esd", "MSWIM\0\0\0"s + filler, Type::Archive},
        {"letter.ish", "text", Type::Other},
        {"letter", "text", Type::Other},
    };
    for (const auto& [name, contents, type] : cases) {
        write(folder / name, contents);
        EXPECT_EQ(DetectArchiveType(folder / name), type) << name;
    }
    // Opening a pipe for reading normally waits for a writer, so detection must answer Unreadable
    // without getting stuck in it.
    mkfifo((folder / "pipe").c_str(), 0600);
    EXPECT_EQ(DetectArchiveType(folder / "pipe"), Type::Unreadable);
    EXPECT_EQ(DetectArchiveType(folder / "gone.zip"), Type::Unreadable);
}

TEST_F(ContextMenu, OffersWhatTheSelectionAllows) {
    const std::string extract = "extract-here extract-into-folder", create = "create-here [...]";
    // In the first two rows "create-here" is missing because the default archive of a.zip would be
    // a.zip itself; it returns for three files and after a drag to another folder. Control turns
    // "create" into the list of formats, and the read-only file loses "convert-zip". Three files
    // lose "split" and "open", which need a single one. The folder named a.zip is not taken for an
    // archive, and the dragged root gets nothing at all.
    const std::pair<Selection, std::string> cases[] = {
        {{.first = "/a.zip", .type = Type::Zip},
         "extract " + extract + " | create [...] | convert-zip hash split test open"},
        {{.first = "/a.zip", .type = Type::Zip, .readOnly = true, .keys = Key::Control},
         "extract " + extract + " | [...] [...] | hash split test open"},
        {{.first = "/a.zip", .count = 3, .type = Type::Zip},
         "extract-each extract-each-here extract-each-into-folders | create " + create + " | convert-zip hash test"},
        {{.first = "/a.zip", .type = Type::Zip, .dropFolder = "/to"}, extract + " " + create + " | link"},
        {{.first = "/a.docx", .type = Type::Office}, "create " + create + " | office hash split"},
        {{.first = "/a.txt"}, "create " + create + " | hash decode split"},
        {{.first = "/a.lnk"}, create},
        {{.first = "/a.zip", .isFolder = true, .type = Type::Zip}, "create " + create + " | hash | find"},
        {{.first = "/", .isFolder = true, .dropFolder = "/to"}, ""},
        {{.first = "/a", .type = Type::Unreadable}, ""},
    };
    // The selection goes in without LookAtSelection, so freeName is empty and the paths need not
    // exist.
    for (const auto& [selection, words] : cases)
        EXPECT_EQ(wordsOf(QueryContextMenu(selection, ReadMenuSettings())), words) << selection.first;
}

// Items 0 to 2 extract, 3 is the separator, 4 is the ordinary create item and 5 the default
// archive. Items 1 and 5 lose their bracketed keys to ordinary items, while K is free and stays.
// The "&&" from the file name must survive, as it is a letter and not a key.
TEST_F(ContextMenu, TheItemsOfADragGiveUpAccessKeysThatAreTaken) {
    const MenuItems items = QueryContextMenu({.first = "/R&D.rar", .type = Type::Archive}, ReadMenuSettings());
    EXPECT_EQ(items.at(1).text, "ここに解凍");
    EXPECT_EQ(items.at(2).text, "ここにフォルダを作成して解凍(&K)");
    EXPECT_TRUE(items.at(5).text.starts_with("ここに 'R&&D.") && items.at(5).text.ends_with("を作成"))
        << items.at(5).text;
}

TEST_F(ContextMenu, FollowsSettingsThatTookTheFormerOnesPlace) {
    const Setting isShown = {"ShellExt", "SubMenu"};
    const std::filesystem::path settings = UserFolder(UserPlace::Config) / "settings.sqlite",
                                saved = settings.parent_path() / "saved";
    WriteProfileInt(isShown, 1);
    // The copy is taken while the value is 1, before the next line sets it to 0.
    write(saved, SettingsStore::get().snapshot().value());
    WriteProfileInt(isShown, 0);
    EXPECT_FALSE(ReadMenuSettings().subMenu);
    // The rename puts another file under the same path. A handle kept open from before would go on
    // reading the old one with its 0, so the store has to notice the change.
    std::filesystem::rename(saved, settings);
    EXPECT_TRUE(ReadMenuSettings().subMenu);
    // The file moved into place holds the 1 again, so the value is removed at the end.
    DeleteProfileValue(isShown);
}

TEST_F(ContextMenu, FollowsTheSettings) {
    // The settings are read at each call, so a menu shows what was written just before.
    const auto menuOf = [](Type type) { return QueryContextMenu({.first = "/a", .type = type}, ReadMenuSettings()); };
    for (const SettingName on :
         std::initializer_list<SettingName>{"ArchiverList", "SetUpMenu", "RepairZipMenu", "FtpUpload", "ExpandMenu"})
        WriteProfileInt({"ShellExt", on}, 1);
    for (const SettingName off : std::initializer_list<SettingName>{
             "QuickExtract", "MakeArchive", "ConvZipEnc", "OutputCrc", "Division", "TestArchive", "OpenKavoro",
             "ExtractHere", "MakeDefArcHear", "Mklink", "OfficeRecomp"})
        WriteProfileInt({"ShellExt", off}, 0);
    WriteProfileInt({"ShellExt", "MakeArchiveHearItem"}, 0x200);  // a bit without a format
    // With this off an Office file counts as an archive, which is why "list" and "setup" are
    // expected for it below. "repair" stays away, as it asks for the type Zip.
    WriteProfileInt({"Zip32", "ChkOffice2007"}, 0);
    EXPECT_EQ(wordsOf(menuOf(Type::Zip)), "list setup repair upload");
    EXPECT_EQ(wordsOf(menuOf(Type::Office)), "list setup upload");
    EXPECT_EQ(wordsOf(menuOf(Type::MsExpand)), "expand upload");
    EXPECT_EQ(wordsOf(menuOf(Type::Other)), "decode upload");

    WriteProfileInt({"ShellExt", "SubMenu"}, 1);
    // The single item "[...]" is the submenu that now holds the whole menu.
    ASSERT_EQ(wordsOf(menuOf(Type::Other)), "[...]");
    EXPECT_EQ(menuOf(Type::Other)[0].text, "&Kavoro");
    // The main switch wins over the submenu: nothing is left, not even an empty title.
    WriteProfileInt({"ShellExt", "ShellExt"}, ShellExtState::Off);
    EXPECT_EQ(wordsOf(menuOf(Type::Zip)), "");
}

TEST_F(ContextMenu, TheCheckItemsDecideWhichFormatsCanBeChosen) {
    MenuSettings settings = DefaultMenuSettings();
    const Selection file = {"/a.txt"}, several = {"/a.txt", 2};
    // The settings are captured by reference, so the changes below reach the next menu.
    const auto menu = [&](const Selection& selection) { return *BuildCreateArchiveSubmenu(selection, settings); };
    // For one file the "TAR-" is cut off, hence "GZ:8". The order is that of the table and not of
    // the numbers, so 11 comes before 10.
    EXPECT_EQ(formatsOf(menu(file)), "LZH:0 ZIP:2 CAB:4 TAR:7 GZ:8 BZ2:9 XZ:11 LZMA:10 ZST:12 7z:22 ");
    settings.hereFormats = ~0u;
    settings.makeSfx = settings.single = true;
    // Self-extracting formats have numbers of their own, ZIP going from 2 to 3. Formats without
    // such a kind are greyed and so missing from the string.
    EXPECT_EQ(formatsOf(menu(several)), "LZH:1 ZIP:3 CAB:5 RAR:21 7z:23 ");
    settings.makeSfx = false;
    settings.encrypt = true;
    // Encryption leaves the formats that can encrypt, with their plain numbers again.
    EXPECT_EQ(formatsOf(menu(several)), "ZIP:2 GCA:19 RAR:20 7z:22 DGCA:28 ");

    EXPECT_TRUE(menu(several).items.back().choice.single);
    // The setting is still on, but a single file has nothing to be split into.
    EXPECT_FALSE(menu(file).items.back().choice.single);
    // The choice carries the state to change to: the item is checked now, so picking it means
    // false.
    EXPECT_EQ(menu(several).items.front().choice, (MenuChoice{.command = MenuCommand::CheckSingle, .check = false}));
    const MenuItem withDialog = menu({.first = "/a.txt", .count = 2, .keys = Key::Control});
    EXPECT_EQ(withDialog.text, "ここに書庫を作成(&P)  *ダイアログ表示");
    // With the dialog announced the check items are gone, so a format stands first.
    EXPECT_EQ(withDialog.items.front().choice.command, MenuCommand::CreateFormatHere);
    EXPECT_FALSE(withDialog.items.front().choice.single);
}

TEST_F(ContextMenu, NamesTheDefaultArchive) {
    write(folder / "taken.zip", "");
    // README gives .ZIP because its first two letters are capitals; Readme does not. One file in
    // TAR.XZ keeps its whole name, a.txt.xz, while two files become a.tgz. The folder v1.2 keeps
    // its ".2", which is no extension. The line break and the invalid byte each turn into U+FFFD,
    // and "%s" must pass through the formatting untouched. "backup.tar.gz" loses both endings, and
    // taken.zip exists, so a number is added.
    const std::tuple<Selection, CompressFormat, std::string> cases[] = {
        {{"/README"}, CompressFormat::Zip, "ここに 'README.ZIP' を作成(&H)"},
        {{"/Readme.txt"}, CompressFormat::ZipSfx, "ここに 'Readme.run' を作成(&H)   *ZIP-SFX"},
        {{"/a.txt"}, CompressFormat::TarXz, "ここに 'a.txt.xz' を作成(&H)"},
        {{"/v1.2", 1, true}, CompressFormat::SevenZip, "ここに 'v1.2.7z' を作成(&H)"},
        {{"/a.txt", 2}, CompressFormat::TarGz, "ここに 'a.tgz' を作成(&H)"},
        {{"/a&b\n\xFF%s"}, CompressFormat::Zip, "ここに 'a&&b\uFFFD\uFFFD%s.zip' を作成(&H)"},
        {{.first = "/a", .keys = Key::Shift}, CompressFormat::Zip, "ここに 'a.zip' を作成(&H)  *元ファイルを削除"},
        {{"/backup.tar.gz"}, CompressFormat::SevenZip, "ここに 'backup.7z' を作成(&H)"},
        {{folder / "taken.txt"}, CompressFormat::Zip, "ここに 'taken (1).zip' を作成(&H)"},
    };
    // The row is copied because freeName is filled in, in the same way as LookAtSelection does it.
    for (auto [selection, format, text] : cases) {
        MenuSettings settings = DefaultMenuSettings();
        settings.defaultFormat = format;
        selection.freeName = FreeNameOfDefaultArchive(selection, settings);
        const MenuItem item = BuildDefaultArchiveItem(selection, settings).value();
        EXPECT_EQ(item.text, text);
        EXPECT_EQ(item.choice.deleteSources, text.ends_with("削除"));
    }
}

TEST_F(ContextMenu, NamesTheSelfExtractorForItsSystem) {
    const Setting format = {"Option", "SHCompressType"}, module = {"Option", "UseBudZip"};
    WriteProfileInt(format, static_cast<int>(CompressFormat::ZipSfx));
    // The format stays the same and only the module changes, so the ending depends on the module
    // alone.
    for (const auto& [number, name] : {std::pair(2, "a.run"), std::pair(3, "a.exe")}) {
        WriteProfileInt(module, number);
        Selection selection = {.first = "/a.txt"};
        selection.freeName = FreeNameOfDefaultArchive(selection, ReadMenuSettings());
        const std::string text = BuildDefaultArchiveItem(selection, ReadMenuSettings()).value().text;
        EXPECT_EQ(text, "ここに '"s + name + "' を作成(&H)   *ZIP-SFX");
    }
    DeleteProfileValue(format);
    DeleteProfileValue(module);
}

}  // namespace
