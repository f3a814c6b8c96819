/*
 * Checks how the paths of archive entries are made fit for a Unix or a Windows disk, how a free
 * name is found beside the ones taken, and how an archive's name becomes a folder's. Only the free
 * names need a real work folder, which is filled first because the search looks at the disk. The
 * rest compares plain strings.
 */
#include "common/files/disk_names.h"

#include <gtest/gtest.h>

#include <fstream>

#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/text/coding.h"

namespace fs = std::filesystem;

namespace {

TEST(DiskNames, EntryNamesStayBelow) {
    struct Case {
        std::string entry, onUnix, onWindows;  // empty: refused
    };
    // Parts that are empty, "." or ".." are dropped, and ".." takes no other part with it:
    // "a/../b//./c/" gives "a/b/c". Under the Windows rules dots and spaces at the end of a part
    // go too, so " ./..." has nothing left there and is refused.
    const Case cases[] = {
        {"../../evil.txt", "evil.txt", "evil.txt"},
        {"/etc/passwd", "etc/passwd", "etc/passwd"},
        {"a/../b//./c/", "a/b/c", "a/b/c"},
        {". /. //x", ". /. /x", "x"},
        {".. /x", ".. /x", "x"},
        {"../..", "", ""},
        {" ./...", " ./...", ""},
        {"a:b*c?.txt", "a:b*c?.txt", "a_b_c_.txt"},
        {"..\\x", "..\\x", ".._x"},
        {"CON/con.txt/lpt1/com0", "CON/con.txt/lpt1/com0", "_ON/_on.txt/_pt1/com0"},
        {"console.txt/roads.aux.xml", "console.txt/roads.aux.xml", "console.txt/roads.aux.xml"},
        {"name. ", "name. ", "name"},
        {"a\nb", "a\nb", "a_b"},
        {"\x94\xA8\xAB\xEC\xAC.mov", "\x94\xA8\xAB\xEC\xAC.mov", "ö¿½ý¼.mov"},  // Russian, from a ZIP of Windows
    };
    for (const Case& c : cases) {
        // A refusal comes back as no value, and value_or turns it into the empty string that
        // stands for it in the table.
        EXPECT_EQ(SanitizeExtractPath(c.entry, DiskRules::Unix).value_or(""), c.onUnix) << c.entry;
        EXPECT_EQ(SanitizeExtractPath(c.entry, DiskRules::Windows).value_or(""), c.onWindows) << c.entry;
    }
    // With the last argument true a backslash separates parts under the Unix rules too. Without
    // it, "..\x" in the table is one harmless-looking name and stays whole.
    EXPECT_EQ(SanitizeExtractPath("a\\..\\..\\b", DiskRules::Unix, true), "a/b");
}

TEST(DiskNames, LongNamesAreCutAndStayTwo) {
    // The character takes three bytes, so the loop ends at 300, and with "1.txt" the name has 305
    // bytes: more than the 255 that a Linux disk takes.
    std::string name;
    while (name.size() < 300) name += "写";
    const std::string first = SanitizeExtractPath(name + "1.txt", DiskRules::Unix).value();
    const std::string second = SanitizeExtractPath(name + "2.txt", DiskRules::Unix).value();
    // The names differ only near their end. A plain cut at 255 bytes would make them one, and the
    // second file would take the place of the first.
    EXPECT_NE(first, second);
    EXPECT_LE(first.size(), 255u);
    EXPECT_TRUE(IsValidUtf8(first));
    EXPECT_TRUE(first.ends_with("写写1.txt")) << first;
}

TEST(DiskNames, LongNamesInSeparateLettersKeepThemAll) {
    std::string decomposed, composed;
    // Each round adds nine bytes to the one and three to the other. After 29 rounds that is 261
    // and 87 bytes, so the composed name fits without a cut.
    while (decomposed.size() <= 255) {
        decomposed += "\u1112\u1161\u11AB";
        composed += "한";
    }
    EXPECT_EQ(SanitizeExtractPath("a/" + decomposed + ".wav", DiskRules::Unix), "a/" + composed + ".wav");
}

TEST(DiskNames, FreeNames) {
    std::error_code reason;
    const fs::path folder = CreateTempWorkFolder("stage", reason);
    // Both names have exactly 255 bytes, so any number added to them must push other letters out.
    const std::string longest = std::string(251, 'x') + ".txt", title = "1." + std::string(253, 'x');
    for (const std::string& name : {std::string("backup.tar.gz"), std::string("report (3).txt"), std::string("a"),
                                    std::string("a (1)"), std::string(".profile"), longest, title}) {
        std::ofstream(folder / name) << "x";
    }
    fs::create_symlink("nowhere", folder / "link");
    // The count starts at 1 even for "report (3).txt", whose own number is dropped, and "a" gets 2
    // because "a (1)" is taken. " (1)" needs four bytes, so 251 letters become 247. The long part
    // behind "1." is not treated as an extension: the number goes to its end.
    const std::pair<std::string, std::string> cases[] = {{"free.txt", "free.txt"},
                                                         {"backup.tar.gz", "backup (1).tar.gz"},
                                                         {"report (3).txt", "report (1).txt"},
                                                         {"a", "a (2)"},
                                                         {"A", "A"},
                                                         {".profile", ".profile (1)"},
                                                         {"link", "link (1)"},
                                                         {longest, std::string(247, 'x') + " (1).txt"},
                                                         {title, "1." + std::string(249, 'x') + " (1)"}};
    for (const auto& [name, wanted] : cases) EXPECT_EQ(MakeUniqueName(folder, name), wanted);
    // Every name but "a (43)" counts as taken, and the number that was found is written back.
    unsigned last = 41;
    EXPECT_EQ(MakeUniqueName(
                  "a", [](const std::string& name) { return name != "a (43)"; }, &last),
              "a (43)");
    EXPECT_EQ(last, 43u);

    const std::string in = folder.string();
    // Both data archives get the same path, since the call only names a folder and makes none. "
    // .zip" stays whole because nothing would be left without its ending.
    const std::pair<std::string, std::string> folders[] = {
        {"/x/data.tar.gz", in + "/data"}, {"/x/data.zip", in + "/data"}, {"/x/v1. .zip", in + "/v1"},
        {"/x/ .zip", in + "/ .zip"},      {"/x/a.zip", in + "/a (2)"},   {"/x/link.zip", in + "/link (1)"}};
    for (const auto& [archive, wanted] : folders) EXPECT_EQ(MakeArchiveFolderPath(archive, in), wanted);
    EXPECT_EQ(MakeArchiveFolderPath("/x/data_01.tar.gz", "/in", true), "/in/data");
    EXPECT_EQ(MakeArchiveFolderPath("ftp://host/a.zip", in), in);
}

TEST(DiskNames, Suffixes) {
    // Digits go together with the mark before them, but "2024" stays, as the name would be empty
    // otherwise.
    const std::pair<const char*, const char*> cases[] = {{"photo 012.jpg", "photo"},
                                                         {"data-1.2.tar.gz", "data"},
                                                         {"写真_3.zip", "写真"},
                                                         {"2024.zip", "2024"},
                                                         {"plain", "plain"}};
    for (const auto& [name, wanted] : cases) EXPECT_EQ(StripNameSuffix(name), wanted);
    EXPECT_TRUE(IsOfficeDocumentExt("a.DocX"));
    EXPECT_FALSE(IsOfficeDocumentExt("docx"));
}

}  // namespace
