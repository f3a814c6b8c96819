/*
 * Tests how names of archives are built, cleaned and read back. Most cases are tables of input and
 * expected name that go through ExpandArchiveNameDate(), PlannedArchive() or
 * FormatDateByPattern(). Where a name has to be free, a temporary folder with real files is used;
 * elsewhere the folders need not exist. A replacement of statfs() pretends that some folders lie
 * on a FAT disk, so that the rules for such names can be tested without one.
 */
#include "app/dialogs/archive_name.h"

#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <string_view>

#include "app/dialogs/compress_plan.h"
#include "common/files/disk_names.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/settings/profile.h"

// Takes the place of the system's function: a folder of this name is a stick from Windows, also in other tests.
extern "C" int statfs(const char* path, struct statfs* status) noexcept {
    // Asks the kernel directly, as a call of statfs() would end up here again.
    const int result = static_cast<int>(syscall(SYS_statfs, path, status));
    const std::string_view folder = path;
    if (!folder.ends_with("/stick") && !folder.ends_with("/stick/")) return result;
    // The result of the call is dropped: a stick that does not exist still succeeds, but then only
    // f_type is filled in.
    status->f_type = MSDOS_SUPER_MAGIC;
    return 0;
}

TEST(ArchiveName, FollowsFormatAndCase) {
    // The last three members have defaults, so that a row names them only where they matter. A row
    // with a `oneFile` and a stream format is packed without a tar.
    const struct {
        CompressFormat format;
        const char *base, *typed, *oneFile, *expected;
        LetterCase name = LetterCase::AsIs, extension = LetterCase::AsIs;
        bool longTar = false;
    } cases[] = {
        {CompressFormat::Zip, "report", "", "", "report.zip"},
        {CompressFormat::Lzh, "report", "my.file", "", "my.file.lzh"},  // no archive's extension
        {CompressFormat::TarXz, "x", "Data.ZIP", "", "Data.TXZ", LetterCase::AsIs, LetterCase::Upper},
        {CompressFormat::TarGz, "x", "backup.tar", "", "backup.tgz"},
        {CompressFormat::Zip, "x", "backup.tar.xz", "", "backup.zip"},
        {CompressFormat::TarGz, "x", "new name.tar.LZMA", "", "new name.tgz"},
        {CompressFormat::TarGz, "x", "backup.tar", "", "backup.tar.gz", LetterCase::AsIs, LetterCase::AsIs, true},
        {CompressFormat::TarXz, "photo", "", "photo.jpg", "photo.jpg.xz"},
        {CompressFormat::TarXz, "backup", "", "backup.tar", "backup.tar.xz"},
        {CompressFormat::TarXz, "photo", "holiday.zip", "photo.jpg", "holiday.jpg.xz"},
        {CompressFormat::TarXz, "photo", "holiday.png.gz", "photo.jpg", "holiday.png.xz"},
        {CompressFormat::TarXz, "syslog", "syslog.1.gz", "syslog.1", "syslog.1.xz"},
        {CompressFormat::Zip, "photo", "", "photo.jpg", "photo.zip"},
        {CompressFormat::SevenZip, "Notes", "", "", "NOTES.7Z", LetterCase::Upper},
        {CompressFormat::ZipSfx, "x", ".hidden", "", ".hidden.exe"},
    };
    for (const auto& c : cases) {
        // The folder does not exist, so every name is free there and none gets a number.
        const ArchiveNaming naming{.format = c.format,
                                   .longTar = c.longTar,
                                   .folder = "/nowhere",
                                   .base = c.base,
                                   .oneFile = c.oneFile,
                                   .name = c.name,
                                   .extension = c.extension};
        EXPECT_EQ(ExpandArchiveNameDate(naming, c.typed), c.expected);
    }
}

TEST(ArchiveName, IsFreeInItsFolderAlsoAfterAChangeOfCase) {
    std::error_code reason;
    const std::filesystem::path folder = CreateTempWorkFolder("stage", reason);
    // "Report.tar.gz" would be free beside this file. The clash arises only once the name is in
    // lower case, so the case has to change before the search for a free name.
    WriteFileOrFolder(folder / "report.tar.gz", "", reason);
    ArchiveNaming naming{.format = CompressFormat::TarGz, .longTar = true, .folder = folder, .base = "Report"};
    naming.name = LetterCase::Lower;
    // The number goes before the whole ".tar.gz", not between its two parts.
    EXPECT_EQ(ExpandArchiveNameDate(naming), "report (1).tar.gz");

    // The slash at the end asks for a folder. Its ".2" must not be taken for an extension.
    WriteFileOrFolder(folder / "v1.2/", {}, reason);
    CompressPlan plan{.folder = folder};
    plan.choices.format = CompressFormat::Zip;
    EXPECT_EQ(SourceArchiveName(plan, folder / "v1.2"), "v1.2.zip");
    // "a.txt" was never created; what is not a folder is treated as a file and loses its
    // extension.
    EXPECT_EQ(SourceArchiveName(plan, folder / "a.txt"), "a.zip");
    plan.choices.format = CompressFormat::TarGz;
    for (const bool isLong : {false, true}) {
        plan.longTar = isLong;
        // A folder always needs a tar, so the format never gives a bare ".gz" here, and `longTar`
        // picks the spelling.
        EXPECT_EQ(SourceArchiveName(plan, folder / "v1.2"), isLong ? "v1.2.tar.gz" : "v1.2.tgz");
    }
    plan.choices.format = CompressFormat::Zip;
    std::string longest;  // with its extension it would be too long for a file name
    while (longest.size() < 255) longest += "あ";
    // Each letter has 3 bytes, so 85 of them make 255. ".zip" leaves room for 251, and only 83
    // whole letters, 249 bytes, fit into that.
    EXPECT_EQ(SourceArchiveName(plan, folder / longest), longest.substr(0, 249) + ".zip");
    RemoveFolderTree(folder, reason);
}

TEST(ArchiveName, IsInNoFolderWhenThatIsGone) {
    // Without a folder the name stands alone; a slash before it would point to the root.
    EXPECT_EQ((CompressPlan{.name = "n.zip"}).archive(), "n.zip");
    EXPECT_EQ((CompressPlan{.folder = "/", .name = "n.zip"}).archive(), "/n.zip");
}

TEST(ArchiveName, TellsABareStreamFromATar) {
    // The sources need not exist, except "/", which has to be a real folder: it gets a tar
    // although the name ends in a bare ".xz".
    const struct {
        std::vector<std::string> sources;
        const char* name;
        TarArchiveKind kind;
    } cases[] = {{{"/x/photo.jpg"}, "photo.jpg.xz", TarArchiveKind::Xz},
                 {{"/x/photo.jpg"}, "photo.tar.xz", TarArchiveKind::TarXz},
                 {{"/x/photo.jpg"}, "photo.txz", TarArchiveKind::TarXz},
                 {{"/x/Backup.tar"}, "backup.tar.XZ", TarArchiveKind::Xz},
                 {{"/x/a", "/x/b"}, "both.xz", TarArchiveKind::TarXz},
                 {{"/"}, "folder.xz", TarArchiveKind::TarXz}};
    for (const auto& c : cases)
        EXPECT_EQ(PlannedArchive(CompressFormat::TarXz, c.sources, c.name).tarKind, c.kind) << c.name;
}

TEST(ArchiveName, DatesFitFileNames) {
    // Months count from 0 and years from 1900, so this is 3 January 2025. With -1 mktime() finds
    // out itself whether summer time applies.
    std::tm day{.tm_sec = 6, .tm_min = 32, .tm_hour = 12, .tm_mday = 3, .tm_mon = 0, .tm_year = 125, .tm_isdst = -1};
    // Read as local time, just as FormatDateByPattern() writes it, so the test does not depend on
    // the time zone.
    const std::time_t time = std::mktime(&day);
    const std::pair<const char*, const char*> cases[] = {
        {"yyyy-MM-dd", "2025-01-03"},
        {"yyyy/MM/dd HH:mm", "2025-01-03 HH01"},  // "mm" is the month, too
        {"%Y%m%d%H%M%S", "20250103123206"},
        {"%D %T%n%z", "01-03-25 123206"},
        {"%999d", ""},  // longer than any name
        {"", ""},
    };
    for (const auto& [pattern, expected] : cases) EXPECT_EQ(FormatDateByPattern(pattern, time), expected) << pattern;

    ArchiveNaming naming{.folder = "/nowhere", .base = "log", .mode = NameMenu::NameAndDate};
    EXPECT_EQ(ExpandArchiveNameDate(naming), "log-" + DateForNames() + ".zip");
    WriteProfileString({"Option", "DayForm2"}, "");
    naming.mode = NameMenu::Date;
    EXPECT_EQ(ExpandArchiveNameDate(naming, "typed"), "typed.zip");
    // The setting would otherwise reach the tests that run after this one.
    DeleteProfileValue({"Option", "DayForm2"});
}

TEST(ArchiveName, IsOneThatItsDiskTakes) {
    // Only the first folder is a stick for the statfs() above, so ":" and "?" give way to "_"
    // there and stay in the other.
    for (const auto& [folder, name] : {std::pair("/media/stick", "na_me_.zip"), {"/media", "na:me?.zip"}}) {
        const ArchiveNaming naming{.format = CompressFormat::Zip, .folder = folder, .base = "na:me?"};
        EXPECT_EQ(ExpandArchiveNameDate(naming), name);
    }
    // The folder for unpacking follows the same rules as the archive's name.
    EXPECT_EQ(MakeArchiveFolderPath("/home/na:me?.zip", "/media/stick"), "/media/stick/na_me_");
}
