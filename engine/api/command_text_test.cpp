/*
 * Feeds command texts of several archive families to parseCommandText and compares the TextCommand
 * that comes back with tables of expected values. Lists of switches and names are flattened into
 * one string by the two joined helpers, so that a table row can state them as a literal. The texts
 * about languages, passwords and tar kinds name archives that need not exist. The tests on list
 * files and added names first write what they need below the temporary folder, because there the
 * parser reads the disk.
 */
#include "engine/api/command_text.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

namespace fs = std::filesystem;
using enum ArchiveTypeCode;

namespace {

std::string joined(const std::vector<std::string>& words) {
    std::string all;
    for (const std::string& word : words) all += (all.empty() ? "" : " ") + word;
    return all;
}

// One letter behind each path tells the kind: E for Entry, N for Tree, "?" for the rest. A tree "b
// c.txt" followed by a pattern "*.jpg" gives "b c.txtN|*.jpg?", so order and kind are compared
// together.
std::string joined(const std::vector<ArcName>& names) {
    std::string all;
    for (const ArcName& name : names)
        all += (all.empty() ? "" : "|") + name.path +
               "EN?"[name.kind == ArcName::Entry  ? 0
                     : name.kind == ArcName::Tree ? 1
                                                  : 2];
    return all;
}

}  // namespace

TEST(CommandText, LanguagesOfAllFamilies) {
    struct Case {
        ArchiveTypeCode type;
        const char* text;
        char letter;
        const char* switches;
        Overwrite overwrite;
        const char *outputFolder = "", *names = "";
        bool noProgress = false, noMessages = false;
    };
    // Several rows show words that act on each other. Lzh holds "-g" and overwrites unless told
    // otherwise, so plain "e" gives "-g -j" and All. In "e -x1r2 -a1 -jyo", "-x" takes away the
    // "-j" that "e" brought, "-a1" takes away "-g", and "-jy" goes back to asking. The two "-z"
    // words of the "u" row are gathered into one switch.
    const Case cases[] = {
        {Zip, R"(x "/a.zip" "/out/" "b c.txt" "*.jpg")", 'x', "", Overwrite::Ask, "/out", "b c.txtN|*.jpg?"},
        {Zip, R"(-x -g -j -o --i "/a.zip" "/out")", 'x', "-g -j", Overwrite::All, "/out", "", true},
        {Zip, R"(z -t "/a.zip")", 'c', "-stl", Overwrite::Ask},
        {Zip, R"(n "/a.zip" "*" "*")", 'U', "", Overwrite::Ask},
        {Zip, R"(n "/a.zip" "-x.txt" "y.txt")", 'n', "", Overwrite::Ask, "", "-x.txtN"},
        {Zip, R"(e "/a.zip")", 'l', "", Overwrite::Ask},
        {Zip, R"(x --ZoneID "/a.zip" "/out" "-photo.jpg")", 'x', "--ZoneID", Overwrite::Ask, "/out", "-photo.jpgN"},
        {Lzh, R"(e "/a.lzh" "/out/")", 'x', "-g -j", Overwrite::All, "/out"},
        {Lzh, R"(e -x1r2 -a1 -jyo -gm "/a.lzh" "/out/")", 'x', "", Overwrite::Ask, "/out", "", false, true},
        {Lzh, R"(u -h1 -jm4 -z.cab -z.gz "/a.lzh" "/none" "x" --? )", 'a', "-g -h=1 -mm=lh7 -z=*.cab;*.gz;",
         Overwrite::Newer, "", "/noneE|xE"},
        {Lzh, R"(u -y2 "/a.lzh")", 'a', "-g", Overwrite::Ask},
        {Lzh, R"(a -jm2-h3-a1 "/a.lzh")", 'a', "-mm=lh5 -h=3", Overwrite::All},
        {Lzh, R"(t "/a.lzh" "one.txt")", 't', "-g", Overwrite::All},
        {Cab, R"(-a -ml:18 -v:1423 -zs "/a.cab")", 'a', "-mm=LZX -mx=18 -v=1423 -z=", Overwrite::Ask},
        {CabSfx, R"(q "/a.exe")", 'U', "", Overwrite::Ask},
        {Rar, R"(x -u "/a.rar" "/out")", 'x', "", Overwrite::All, "/out"},
        {SevenZip, R"(x -hide -m0=LZMA -mx=9 -r- "/a.7z" "-o/out" "f")", 'x', "-mm=LZMA -mx=9 -j", Overwrite::Ask,
         "/out", "fN", true},
        {SevenZip, R"(-xvfG --confirm-overwrite=1 "/a.tgz" "/out")", 'x', "", Overwrite::All, "/out"},
        {Iso, R"(e -o "/a.iso" "/out")", 'x', "-j", Overwrite::All, "/out"},
        {Dgca, R"(k -v -x "/a.dgc")", 't', "-v -x", Overwrite::Ask},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.text);
        const auto parsed = parseCommandText(c.text, c.type);
        ASSERT_TRUE(parsed);
        const ArcCommand& command = parsed->command;
        EXPECT_EQ(command.letter, c.letter);
        EXPECT_EQ(joined(command.switches), c.switches);
        EXPECT_EQ(command.overwrite, c.overwrite);
        EXPECT_EQ(command.outputFolder, c.outputFolder);
        EXPECT_EQ(joined(command.names), c.names);
        EXPECT_EQ(parsed->noProgress, c.noProgress);
        EXPECT_EQ(parsed->noMessages, c.noMessages);
        // Each archive in the table begins with "/a.", so this check needs no column of its own.
        EXPECT_TRUE(command.archive.starts_with("/a."));
    }
    // Refused texts: no archive, a family without a language (ZipWrite, Ace), or a letter that the
    // family's table lacks. The last kind has names behind the archive here, except for Rar,
    // whereas the table above accepts the unknown "e" and "q" without names.
    for (const auto& [type, text] : {std::pair{Zip, "x"},
                                     {Zip, ""},
                                     {Rar, R"(l "/a.rar")"},
                                     {Zip, R"(d "/a.zip" "*")"},
                                     {Cab, R"(u "/a.cab" "x")"},
                                     {SevenZip, R"(A "/a.7z" "x")"},
                                     {ZipWrite, R"(x "/a.zip")"},
                                     {Ace, R"(x "/a.ace")"}}) {
        EXPECT_FALSE(parseCommandText(text, type)) << text;
    }
}

TEST(CommandText, PasswordsAndWorkFolders) {
    const std::string folder = fs::temp_directory_path();
    // The quotes may stand around the password alone or around the whole word. In both spellings
    // the space belongs to the password and does not end the word.
    for (const auto& [type, text] : {std::pair{Zip, R"(x -P"my word" "/a" "/out")"},
                                     {SevenZip, R"(x "-pmy word" "/a" "/out")"},
                                     {Rar, R"(x "-pmy word" "/a" "/out")"}}) {
        const auto parsed = parseCommandText(text, type);
        ASSERT_TRUE(parsed);
        EXPECT_EQ(parsed->command.password, "my word");
        EXPECT_EQ(parsed->command.archive, "/a");
    }
    // A password switch with nothing behind it leaves the password unset, which differs from an
    // empty one.
    EXPECT_FALSE(parseCommandText(R"(x "-p" "/a")", SevenZip)->command.password);
    EXPECT_EQ(parseCommandText("a \"/a\" \"-w" + folder + "\" \"x\"", SevenZip)->command.workFolder, folder);
    // In Lzh texts "-h" has two meanings: "-h1" became the switch "-h=1" above, while a folder
    // behind it is the work folder.
    EXPECT_EQ(parseCommandText("a \"-h" + folder + "\" \"/a\" \"x\"", Lzh)->command.workFolder, folder);
}

TEST(CommandText, TarKinds) {
    // The digit behind the compression letter ends up in "-mx=". Tar and single-file kinds are
    // both covered: "-cvfz9" for /a.tgz is TarGz, but "-cvfGz6" for /a.gz is Gz.
    const std::tuple<const char*, TarArchiveKind, const char*> cases[] = {
        {R"(-cvf "/a.tar" "x")", TarArchiveKind::Tar, ""},
        {R"(-cvfz9 "/a.tgz" "x")", TarArchiveKind::TarGz, "-mx=9"},
        {R"(-cvfB5 "/a.tar.bz2" "x")", TarArchiveKind::TarBz2, "-mx=5"},
        {R"(-cvfJ6 "/a.txt.xz" "x")", TarArchiveKind::Xz, "-mx=6"},
        {R"(-cvfZs3 "/a.tzs" "x")", TarArchiveKind::TarZst, "-mx=3"},
        {R"(-c --lzma=7 "/a.tlz" "x")", TarArchiveKind::TarLzma, "-mx=7"},
        {R"(-cvfGz6 "/a.gz" "x")", TarArchiveKind::Gz, "-mx=6"}};
    for (const auto& [text, kind, switches] : cases) {
        const auto parsed = parseCommandText(text, Tar);
        ASSERT_TRUE(parsed) << text;
        EXPECT_EQ(parsed->command.letter, 'a');
        EXPECT_EQ(parsed->command.tarKind, kind) << text;
        EXPECT_EQ(joined(parsed->command.switches), switches);
    }
}

TEST(CommandText, ListFiles) {
    const fs::path list = fs::temp_directory_path() / "names list.txt";
    // Mixes both line ends, an empty line, quotes inside quotes and a last line without an end.
    // "-x" must stay a name here and not be taken for a switch.
    const std::string text = "*.txt\r\n\"quoted \"name\"\"\r\n\r\nfolder/\ndocs/*.*\n-x";
    std::string wide = "\xFF\xFE";
    // A zero behind each byte makes UTF-16 little endian, which holds only because the text is
    // pure ASCII.
    for (const char c : text) wide += {c, 0};
    for (const std::string& bytes : {text, "\xEF\xBB\xBF" + text, wide}) {
        // The unnamed stream is closed at the end of this statement, so the parser finds the whole
        // file.
        std::ofstream(list, std::ios::binary) << bytes;
        const auto parsed = parseCommandText("x \"/a.zip\" \"/out\" \"@" + list.string() + "\"", Zip);
        ASSERT_TRUE(parsed);
        // Only the outer pair of quotes goes. Plain names are entries here, while the same names
        // in the text itself would be trees.
        EXPECT_EQ(joined(parsed->command.names), "*.txt?|quoted \"name\"E|folder/N|docs/*?|-xE");
    }
    EXPECT_EQ(parseCommandText(R"(x "/a.zip" "/out" "@/not/there")", Zip)->missingList, "/not/there");
    // On Linux a folder can be opened like a file and fails only when read, so this is another
    // path than a missing file.
    EXPECT_EQ(parseCommandText(R"(x "/a.zip" "/out" "@/usr")", Zip)->missingList, "/usr") << "a folder";
}

TEST(CommandText, AddedNamesAreFoundOnDisk) {
    const fs::path base = fs::temp_directory_path() / "base";
    fs::create_directories(base / "sub/deep");
    for (const char* name : {"a.txt", "b.txt", "c.jpg", "sub/d.txt"}) std::ofstream(base / name) << name;
    const auto parsed = parseCommandText("a \"/a.7z\" \"" + base.string() + "\" \"*.txt\" \"sub\" \"gone\"", SevenZip);
    ASSERT_TRUE(parsed);
    EXPECT_EQ(parsed->command.baseFolder, base);
    // "*.txt" is replaced by its matches and "sub" by itself and all below it. "gone" is kept
    // although the disk has no such file.
    EXPECT_EQ(joined(parsed->command.names), "a.txtE|b.txtE|subE|sub/d.txtE|sub/deepE|goneE");
}
