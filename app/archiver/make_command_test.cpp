/*
 * Checks how MakeCommand turns an operation, the stored settings and the choices of one call into
 * an ArcCommand. Both tests walk a table: a Settings object writes the row's settings to the
 * profile, the command is made while that object lives, and its fields are compared with the row.
 * The profile is shared by the rows, so what one row writes has to be gone before the next one
 * starts. Switches are compared as one joined string, so their order counts as well as their
 * presence.
 */
#include <gtest/gtest.h>

#include "app/archiver/arc.h"
#include "common/settings/profile.h"

namespace {

struct Stored {
    SettingSection section;
    SettingName name;
    const char* value;  // a number is stored as one
};

// Settings of one case; the defaults come back afterwards.
class Settings {
public:
    explicit Settings(const std::vector<Stored>& settings) : m_settings(settings) {
        for (const Stored& one : settings) {
            char* end = nullptr;
            const long number = std::strtol(one.value, &end, 10);
            // Only text that strtol reads to its end becomes a number: "19" does, while "-t1"
            // stops at its first letter or sign and stays a string. The test for an empty value
            // comes first because strtol would leave end on the terminator there too, and the
            // value would be stored as 0.
            if (*one.value && !*end)
                WriteProfileInt({one.section, one.name}, number);
            else
                WriteProfileString({one.section, one.name}, one.value);
        }
    }
    ~Settings() {
        // Deleting brings back the default, not a value written earlier. Two objects alive at once
        // must therefore not name the same setting, or the inner one takes the outer one's value
        // away.
        for (const Stored& one : m_settings) DeleteProfileValue({one.section, one.name});
    }

private:
    // A copy, so that the destructor does not depend on the caller's list; the outer object of the
    // second test is built from a temporary one.
    std::vector<Stored> m_settings;
};

std::string switchesOf(const ArcCommand& command) {
    std::string all;
    for (const std::string& word : command.switches) all += (all.empty() ? "" : " ") + word;
    return all;
}

}  // namespace

// MakeCommand sets the overwrite rule only for the letters x, a, f and n; the other rows expect
// the Ask that a new ArcCommand holds. The plain Add row gets its Ask from updateMode, which needs
// a display and an Update setting other than 0 and 1. Options match as whole words: "-jc "
// contains neither "-c" nor "-a1", so ExtractAll overwrites all and gets -g. With "-t1" alone, Add
// gets -stl before -g, since MakeCommand adds the time switch before it calls adding.
TEST(MakeCommand, GivesEveryOperationItsLetterAndItsAnswerToExistingNames) {
    using enum OperationKind;
    const struct {
        OperationKind kind;
        char letter;
        Overwrite overwrite;
        const char* switches;
        // A row without settings runs on the defaults; one that has only choices puts {} here to
        // reach the next member.
        std::vector<Stored> settings = {};
        ArcChoices choices = {};
    } cases[] = {
        {List, 'l', Overwrite::Ask, ""},
        {Test, 't', Overwrite::Ask, ""},
        {Extract, 'x', Overwrite::Ask, ""},
        {ExtractAll, 'x', Overwrite::All, "-g", {{"Option", "UserExtractOption", "-jc "}}},
        {Extract,
         'x',
         Overwrite::Newer,
         "-g -j -k-",
         {},
         {.overwrite = Overwrite::Newer, .withoutFolders = true, .nextVolumes = false, .attributes = false}},
        {ToWorkFolder, 'x', Overwrite::All, "-g"},
        {Thumbnails, 'x', Overwrite::All, "-g"},
        {Delete, 'd', Overwrite::Ask, ""},
        {Delete, 'd', Overwrite::Ask, "-stl", {{"Option", "UserCompressOption", "-a1 -t1 "}}},
        {Rename, 'n', Overwrite::Skip, ""},
        {Rename, 'n', Overwrite::All, "", {}, {.overwrite = Overwrite::All}},
        {Comment, 'c', Overwrite::Ask, "-stl", {}, {.newestTime = true}},
        {Encrypt, 'E', Overwrite::Ask, "-mem=AES256"},
        {Encrypt, 'E', Overwrite::Ask, "-mem=ZipCrypto", {{"Zip32", "EncryptionMethod", "0"}}},
        {Decrypt, 'D', Overwrite::Ask, ""},
        {Change, 'A', Overwrite::Ask, ""},
        {NamesToUtf8, 'U', Overwrite::Ask, ""},
        {Repair, 'F', Overwrite::Ask, ""},
        {Add, 'a', Overwrite::Ask, "-mm=Deflate -mx=6 -mtc=on"},
        {Add, 'a', Overwrite::Newer, "-mm=Deflate -mx=6 -mtc=on", {{"Option", "Update", "1"}}},
        {Add,
         'a',
         Overwrite::All,
         "-stl -g -mm=Deflate -mx=6 -mtc=on",
         {{"Option", "Update", "0"}, {"Option", "UserCompressOption", "-t1"}}},
        {Freshen, 'f', Overwrite::Newer, "-mm=Deflate -mx=6 -mtc=on"},
        {WriteBack, 'a', Overwrite::All, "-g -mm=Deflate -mx=6 -mtc=on", {{"Option", "Update", "1"}}},
        {NewFolder, 'a', Overwrite::Skip, "-mm=Deflate -mx=6 -mtc=on"},
    };
    for (const auto& one : cases) {
        // Has to exist before MakeCommand, which reads the profile while it runs.
        const Settings settings(one.settings);
        const ArcCommand command =
            GetArc().MakeCommand(one.kind, {.path = "/a.zip", .type = ArchiveTypeCode::ZipWrite}, one.choices);
        // Several rows share a letter, so the expected switches are needed to tell which one
        // failed.
        SCOPED_TRACE(std::string(1, one.letter) + " " + one.switches);
        EXPECT_EQ(command.letter, one.letter);
        EXPECT_EQ(command.overwrite, one.overwrite);
        EXPECT_EQ(switchesOf(command), one.switches);
        // The file goes in as ZipWrite; servedType turns it into the type the handlers know.
        EXPECT_EQ(command.type, ArchiveTypeCode::Zip);
        EXPECT_EQ(command.archive, "/a.zip");
    }
}

// A stored number need not be the one in the switch: ZipCompressLevel 8 gives -mx=7, and
// DictionarySize 10 gives -md1024m. Password words in the user's own options, -p and -hp, are
// expected to be left out. The second Lzh row repeats -a1 because its option text replaces the
// default, and without that word -g would come first.
TEST(MakeCommand, MakesNewArchivesAsTheFormatsSettingsSay) {
    using enum CompressFormat;
    // Stays for the whole table, so no row may set these three itself. The same filter text comes
    // out as -ms*.jpg;*.png for RAR and as -x.jpg,.png for Dgca.
    const Settings always({{"7z", "CpuThread", "4"},
                           {"RAR", "NoCompressionFilter", "*.jpg;*.png;"},
                           {"Ungca32", "NoCompressionFilter", "*.jpg;*.png;"}});
    const struct {
        CompressFormat format;
        ArchiveTypeCode type;
        const char* switches;
        std::vector<Stored> settings = {};
        ArcChoices choices = {};
    } cases[] = {
        {Zip,
         ArchiveTypeCode::Zip,
         "-mm=ZSTD -mx=19 -mtc=off -z=*.jpg; -mem=AES128",
         {{"Zip32", "ZelBorMethod", "ZSTD"},
          {"Zip32", "ZipZstdCompressLevel", "19"},
          {"Zip32", "SetExtraTime", "0"},
          {"Zip32", "NoCompressionMode", "1"},
          {"Zip32", "NoCompressionFilter", "*.jpg;"},
          {"Zip32", "Encrypt", "1"},
          {"Zip32", "EncryptionMethod", "1"}}},
        {Zip,
         ArchiveTypeCode::Zip,
         "-mm=LZMA -mx=0 -mtc=on -mem=ZipCrypto",
         {},
         {.level = 0, .method = "LZMA", .encryptionMethod = "ZipCrypto", .encrypt = true}},
        {Zip,
         ArchiveTypeCode::SevenZip,
         "-tzip -mm=Deflate64 -mx=7 -mmt=3 -mtc=on",
         {{"Zip32", "Use7zLibrary", "1"},
          {"Zip32", "Method", "Deflate64"},
          {"Zip32", "ZipCompressLevel", "8"},
          {"Zip32", "CpuThread", "3"}}},
        {ZipSfx, ArchiveTypeCode::Zip, "-mm=Deflate -mx=6 -mtc=on", {{"Zip32", "Use7zLibrary", "1"}}},
        {SevenZip, ArchiveTypeCode::SevenZip, "-mx=1 -mm=LZMA2 -ms=on -mhc=on -mmt=4 -mtc=off -mqs=off"},
        {SevenZip,
         ArchiveTypeCode::SevenZip,
         "-mx=9 -mm=BCJ+LZMA -ms=off -mhc=off -mhe=on -mmt=4 -mtc=on -mqs=on",
         {{"7-Zip", "CompressLevel", "4"},
          {"7-Zip", "CompressMethod", "4"},
          {"7-Zip", "Solid", "0"},
          {"7-Zip", "HeaderCompress", "0"},
          {"7-Zip", "Encrypt", "1"},
          {"7-Zip", "HeaderEncrypt", "1"},
          {"7z", "StoreCTime", "1"},
          {"7z", "ExtTypeSorting", "1"}}},
        {SevenZipSfx,
         ArchiveTypeCode::SevenZip,
         "-mx=7 -mm=PPMd -ms=off -mmt=4 -mtc=off -mqs=off -sfx=7zCon.sfx",
         {{"7-Zip", "UserOption", "1"}, {"7-Zip", "UserSubOption", "-mx7 -m0=PPMd -ms- -psecret"}}},
        {Tar, ArchiveTypeCode::Tar, ""},
        {TarGz, ArchiveTypeCode::Tar, "-mx=9", {{"Tar32", "GzipCompressLevel", "11"}}},
        {TarZst, ArchiveTypeCode::Tar, "-mx=19", {{"Tar32", "ZstdCompressLevel", "19"}}},
        {Lzh, ArchiveTypeCode::Lzh, "-h=2 -mm=lh5"},
        {Lzh,
         ArchiveTypeCode::Lzh,
         "-h=2 -mm=lh7 -z=*.jpg;",
         {{"Unlha32", "HeaderLevel", "1"},
          {"Option", "UserCompressOption", "-a1 -jm4 "},
          {"Unlha32", "NoCompressionMode", "1"},
          {"Unlha32", "NoCompressionFilter", "*.jpg;"}}},
        {Cab, ArchiveTypeCode::Cab, "-mm=MSZIP"},
        {CabVolumes,
         ArchiveTypeCode::Cab,
         "-mm=LZX -mx=21 -v=1423",
         {{"Cab32", "CompressMode", "1"}, {"Cab32", "CompressLevel", "21"}}},
        {Rar, ArchiveTypeCode::Rar, "-s -m3 -ma5 -md32m -mc -ms*.jpg;*.png"},
        {Rar,
         ArchiveTypeCode::Rar,
         "-s -m3 -ma4 -md4096k -mcD- -ow -ms*.jpg;*.png",
         {{"RAR", "CreateRAR5", "0"}, {"RAR", "UseMcOption", "0"}, {"RAR", "NTFSSecurity", "1"}}},
        {RarSfx,
         ArchiveTypeCode::Rar,
         "-m5 -ma5 -md1024m -rr3% -mc -ed -ol -oh -tsm -sfx -v100k -k",
         {{"RAR", "Solid", "0"},
          {"RAR", "RarCompressLevel", "5"},
          {"RAR", "DictionarySize", "10"},
          {"RAR", "RecoveryRec", "3"},
          {"RAR", "DirHeader", "0"},
          {"RAR", "NoCompressionMode", "0"},
          {"RAR", "Symlnk", "1"},
          {"RAR", "Hardlnk", "1"},
          {"RAR", "UserSubOption", "-tsm -hpsecret"}},
         {.volumeKiB = 100, .lock = true}},
        {Dgca, ArchiveTypeCode::Dgca, "-r5 -x.jpg,.png -f -v -h", {{"Ungca32", "RecoveryRec", "5"}}},
    };
    for (const auto& one : cases) {
        const Settings settings(one.settings);
        ArcChoices choices = one.choices;
        choices.format = one.format;
        const ArcCommand command = GetArc().MakeCommand(OperationKind::Create, {.path = "/new"}, choices);
        EXPECT_EQ(switchesOf(command), one.switches);
        // The file names no type here, so the expected one has to come from the chosen format and
        // the settings: Zip becomes SevenZip with -tzip when Use7zLibrary is 1, but ZipSfx stays
        // Zip.
        EXPECT_EQ(command.type, one.type) << one.switches;
    }
    // The kind given with the file must survive, although the chosen format is TarGz.
    EXPECT_EQ(
        GetArc()
            .MakeCommand(OperationKind::Create, {.path = "/log.gz", .tarKind = TarArchiveKind::Gz}, {.format = TarGz})
            .tarKind,
        TarArchiveKind::Gz);
}
