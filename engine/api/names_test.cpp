/*
 * Checks that archives whose names carry no mark of their encoding are listed, extracted and
 * changed under the right names. The fixture encodes names in a chosen code page and builds an
 * archive from those bytes, by hand or with a command-line tool; the tests then compare what the
 * engine reads with the UTF-8 originals. The page found for an archive is remembered by its path,
 * so ForgetNameCodePage has to come before a step that is to judge the names anew. Rounds within a
 * test share the fixture's command and host and set again what they change.
 */
#include <algorithm>

#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "engine/formats/rar/rar_maker.h"
#include "engine/frontend/name_code_page.h"
#include "engine/frontend/tried_archive.h"
#include "engine/zip/zip_maker.h"

namespace fs = std::filesystem;

// Names that do not say how their bytes stand for text, in every format that has some.

namespace {

// Windows code pages: 932 is Shift-JIS, 51932 is EUC-JP and 949 is the Korean one.
constexpr int japanese = 932, eucJp = 51932, korean = 949;

// The type goes into the command, while the name picks the packing tool and ends the test's name.
// Both are needed, as cpio runs under the type SevenZip.
struct Format {
    const char* name;
    ArchiveTypeCode type;
};
constexpr Format formats[] = {{"zip", ArchiveTypeCode::Zip}, {"tar", ArchiveTypeCode::Tar},
                              {"lzh", ArchiveTypeCode::Lzh}, {"rar", ArchiveTypeCode::Rar},
                              {"arj", ArchiveTypeCode::Arj}, {"cpio", ArchiveTypeCode::SevenZip},
                              {"cab", ArchiveTypeCode::Cab}};

// GoogleTest finds this function by its name and prints the format in messages instead of the raw
// bytes of the struct.
void PrintTo(const Format& format, std::ostream* out) {
    *out << format.name;
}

// One stored member with a level 0 header and the single content byte "x". The fixed fields take
// 22 bytes, so a name of 6 bytes gives a size byte of 28, and a name may have at most 233 bytes
// before that size overflows.
std::string lzhMember(const std::string& name) {
    ByteWriter header;
    header.text("-lh0-").u32(1).u32(1).u32(0x58A66800).u8(0x20).u8(0).u8(static_cast<uint8_t>(name.size())).text(name);
    header.u16(Crc16(0, "x"));
    uint8_t sum = 0;
    // The checksum is the sum of the header bytes modulo 256. The size byte and the checksum
    // itself are not part of it, so they are put in front afterwards.
    for (const char byte : header.bytes) sum = static_cast<uint8_t>(sum + static_cast<uint8_t>(byte));
    return ByteWriter().u8(static_cast<uint8_t>(header.bytes.size())).u8(sum).text(header.bytes).bytes + "x";
}

class UnmarkedNames : public TriedArchive, public testing::WithParamInterface<Format> {
protected:
    UnmarkedNames() : TriedArchive(GetParam().type) {}

    // Takes names in UTF-8 and stores them as the bytes that the code page gives them.
    void make(const std::vector<std::string>& names, int codePage) {
        std::vector<std::string> stored;
        for (const std::string& name : names) stored.push_back(EncodeText(name, codePage));
        makeOf(stored);
    }

    // Takes the names as raw bytes, so a test can also store some that no page explains. Each
    // entry made here holds the one byte "x".
    void makeOf(const std::vector<std::string>& stored) {
        // A further archive in the same test gets the same path, so the page remembered for the
        // last one would otherwise be used for this one.
        ForgetNameCodePage(archive);
        fs::remove(archive);
        std::string bytes;
        if (command.type == ArchiveTypeCode::Zip) {
            std::vector<MadeEntry> entries;
            for (const std::string& name : stored) entries.push_back({.name = name, .contents = "x"});
            bytes = makeZip(entries).all();
        } else if (command.type == ArchiveTypeCode::Lzh) {
            for (const std::string& name : stored) bytes += lzhMember(name);
            // A header size of zero ends an LZH archive.
            bytes += '\0';
        } else if (command.type == ArchiveTypeCode::Rar) {
            bytes = rar4::begin();
            for (const std::string& name : stored) bytes += rar4::item({.name = name, .data = "x"});
            bytes += rar4::end();
        }
        // Still empty for tar, arj, cpio and cab, which the tools below pack.
        if (!bytes.empty()) return write(bytes);

        // Other tools take the names from the disk as they are there.
        const fs::path files = folder / "files";
        fs::remove_all(files);
        std::string list;
        // The encoded bytes serve as file names on the disk. They also stand between single quotes
        // in the shell command, so a name must not contain such a quote.
        for (const std::string& name : stored) {
            fs::create_directories((files / name).parent_path());
            std::ofstream(files / name) << "x";
            list += " '" + name + "'";
        }
        const std::string packer = GetParam().name == std::string("tar")    ? "tar cf ../archive"
                                   : GetParam().name == std::string("arj")  ? "arj a ../archive.arj"
                                   : GetParam().name == std::string("cpio") ? "bsdtar --format=newc -cf ../archive"
                                                                            : "gcab -c -n ../archive";
        // The C locale keeps the tools from converting the names, whose bytes are not valid text
        // in the user's own locale.
        ASSERT_EQ(
            std::system(("cd '" + files.string() + "' && LC_ALL=C " + packer + list + " >/dev/null 2>&1").c_str()), 0);
        // The arj tool is given a name with its extension, so its archive has to move to the path
        // that the tests open.
        if (fs::exists(folder / "archive.arj")) fs::rename(folder / "archive.arj", archive);
        if (command.type != ArchiveTypeCode::Cab) return;
        bytes = read(archive);  // that tool marks every name as UTF-8
        // In a cabinet the two attribute bytes stand right before the name, the low one first.
        // Writing the plain archive attribute over the low byte clears the UTF-8 mark in it.
        for (const std::string& name : stored) bytes[bytes.find(name) - 2] = AttributeArchive;
        write(bytes);
    }

    // The listing without its "=1" parts, which leaves the names joined by spaces, as the tests
    // compare them. A name that contained "=1" would lose it too.
    std::string listed() {
        std::string all = list();
        for (size_t at = all.find("=1"); at != all.npos; at = all.find("=1")) all.erase(at, 2);
        return all;
    }
};
INSTANTIATE_TEST_SUITE_P(Formats, UnmarkedNames, testing::ValuesIn(formats),
                         [](const auto& format) { return std::string(format.param.name); });

}  // namespace

// Half-width Katakana may be valid UTF-8, and 表 ends with the byte of a backslash.
TEST_P(UnmarkedNames, AreJudgedTogether) {
    // On page 932 ﾐｷ is D0 B7, which is also the Cyrillic з in UTF-8, so the second name has to
    // settle the page. A name alone can be as unclear: ﾊｶﾞｷ is CA B6 DE B7, two valid UTF-8 pairs,
    // while the C3 A9 of é would be two half-width Katakana.
    for (const auto& [names, codePage] : {std::pair(std::vector<std::string>{"ﾐｷ.txt", "表/計算.txt"}, japanese),
                                          {{"ﾊｶﾞｷ.txt"}, japanese},
                                          {{"ﾐｷ.txt", "テスト.txt", "計算.txt"}, eucJp},
                                          {{"é.txt", "日本.txt"}, 65001},
                                          {{"é.txt"}, 65001}}) {
        const bool isOnlyBackslash = GetParam().type == ArchiveTypeCode::Cab || GetParam().type == ArchiveTypeCode::Lzh;
        // A folder occurs just in the second name of a set. The index 1 % size is 1 for two or
        // more names and 0 for a single one, so it stays in range.
        if (isOnlyBackslash && names[1 % names.size()].find('/') != std::string::npos) continue;
        SCOPED_TRACE(names[0] + " " + std::to_string(codePage));
        make(names, codePage);
        std::string all;
        for (const std::string& name : names) all += (all.empty() ? "" : " ") + name;
        EXPECT_EQ(listed(), all);
        // Files from the round before would let the checks below pass without any extraction.
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcDone) << failures();
        for (const std::string& name : names) EXPECT_TRUE(fs::exists(out / name)) << name;
        // Choosing an entry by its decoded name has to work too, not just showing it.
        EXPECT_EQ(run('t', {{names[0]}}), ArcDone) << failures();
    }
}

// One name that the page does not explain, as a Western one among Japanese ones, takes its file to no other folder.
TEST_P(UnmarkedNames, LeaveFilesInTheirFolder) {
    if (GetParam().type == ArchiveTypeCode::Cab || GetParam().type == ArchiveTypeCode::Lzh) return;  // know no slash
    const std::string inFolder = EncodeText("資料/", japanese), western = "\xFC.txt";
    // FC begins a two-byte character on page 932, and the full stop cannot be its second byte, so
    // the second file name does not decode. Its folder still has to, and the file keeps its raw
    // byte on the disk.
    makeOf({inFolder + EncodeText("見積書.txt", japanese), inFolder + western});
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_TRUE(fs::exists(out / "資料" / "見積書.txt"));
    EXPECT_TRUE(fs::exists(out / "資料" / western));
}

TEST_P(UnmarkedNames, FollowTheSettingAndTheAnswer) {
    // Static, because a lambda that captures nothing is needed for the callback's function
    // pointer.
    static int asked = 0;
    make({"한국어.txt"}, korean);
    host.codePage = [](void*, const char*, size_t) { return ++asked, korean; };
    EXPECT_EQ(listed(), "한국어.txt");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_TRUE(fs::exists(out / "한국어.txt"));
    // Listing and extracting together may ask one question. The exchange also sets the count back
    // to zero for the next format that runs in this process.
    EXPECT_EQ(std::exchange(asked, 0), 1) << "once for each archive";
    ForgetNameCodePage(archive);
    // Without a callback nobody can answer, so the page has to come from the setting.
    host.codePage = nullptr;
    WriteProfileInt({"Option", "OldCodePage"}, korean);
    EXPECT_EQ(listed(), "한국어.txt");
}

// The name that tells how to read the other one goes, gets a marked one, or gives way to a new entry.
TEST_P(UnmarkedNames, StayWhenOthersGo) {
    const ArchiveTypeCode type = GetParam().type;
    if (type != ArchiveTypeCode::Zip && type != ArchiveTypeCode::Lzh && type != ArchiveTypeCode::Cab) return;
    for (const auto& [telling, other, codePage] : {std::tuple("計算.txt", "ﾐｷ.txt", japanese),
                                                   {"ひらがな.txt", "計算.txt", eucJp},
                                                   {"한국어.txt", "주문서.txt", korean}}) {
        for (const char letter : {'d', 'n', 'a'}) {
            SCOPED_TRACE(std::string(other) + " " + letter);
            make({telling, other}, codePage);
            // The answer is Korean in every round, although it is right for the last pair alone.
            host.codePage = [](void*, const char*, size_t) { return korean; };
            fs::create_directories(folder / "new");
            std::ofstream(folder / "new" / telling) << "y";
            command.letter = letter;
            command.archive = archive;
            command.baseFolder = folder / "new";
            command.outputFolder.clear();
            command.names = {{telling}};
            // Targets belong to renaming, where they stand beside the names; those of the round
            // before must not reach the other two commands.
            command.targets.clear();
            if (letter == 'n') command.targets = {"b.txt"};
            EXPECT_EQ(runCommand(command, &host, result), ArcDone) << failures();
            // With the remembered page and the callback gone, the remaining name has to be legible
            // from the archive and the settings alone. It is searched for, not compared, as
            // renaming and adding leave a second entry.
            ForgetNameCodePage(archive);
            host.codePage = nullptr;
            EXPECT_NE(listed().find(other), std::string::npos) << listed();
        }
    }
}

// The user has taken the first page that was offered, and has set the right one since.
TEST_P(UnmarkedNames, KeepTheirBytesWhereTheChosenPageDoesNotExplainThem) {
    const ArchiveTypeCode type = GetParam().type;
    if (type != ArchiveTypeCode::Zip && type != ArchiveTypeCode::Lzh) return;
    constexpr int western = 1252;
    // On page 1252 テスト reads as ƒeƒXƒg, but the byte 81 in ソース has no character there. The second
    // name is therefore the one that the chosen page does not explain.
    make({"テスト.txt", "ソース/表.txt"}, japanese);
    WriteProfileInt({"Option", "OldCodePage"}, western);
    host.codePage = [](void*, const char*, size_t) { return western; };
    command.letter = 'd';
    command.archive = archive;
    // The first listed name, up to the space, as the wrong page shows it. The remembered page is
    // not forgotten before the delete, which has to find the entry under this name.
    command.names = {{listed().substr(0, listed().find(' '))}};
    WriteProfileInt({"Option", "OldCodePage"}, japanese);
    EXPECT_EQ(runCommand(command, &host, result), ArcDone) << failures();
    ForgetNameCodePage(archive);
    EXPECT_EQ(listed(), "ソース/表.txt");
}

// Whoever made the archive can read its names, and looks for a changed document where he has put it.
TEST_P(UnmarkedNames, KeepTheirBytesWhenNobodyHereCanReadThem) {
    if (GetParam().type != ArchiveTypeCode::Zip) return;
    static int offered = 0;
    for (const auto& [first, second, codePage, answer] :
         {std::tuple("École/À lire.txt", "École/Élévation.txt", 850, 0),
          {"École/À lire.txt", "École/Élévation.txt", 850, japanese},
          {"한옥 과제/평면도.txt", "한옥 과제/마당 풍경.txt", korean, 0}}) {
        SCOPED_TRACE(std::string(first) + " " + std::to_string(answer));
        make({first, second}, codePage);
        offered = answer;  // 0: nobody is there to ask
        host.codePage = [](void*, const char*, size_t) { return offered; };
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcDone) << failures();
        // Both files lie in one folder, so it is the sole entry here. Its name is taken from the
        // disk, since it may not be the original one.
        const std::string top = fs::directory_iterator(out)->path().filename();
        command.names = {{top}, {top + "/new.txt"}};
        for (const auto& file : fs::directory_iterator(out / top))
            command.names.push_back({top + "/" + file.path().filename().string()});
        // Written after the loop above, which would otherwise name it a second time.
        std::ofstream(out / top / "new.txt") << "y";
        command.letter = 'a';
        command.archive = archive;
        command.baseFolder = out;
        command.outputFolder.clear();
        command.overwrite = Overwrite::All;
        EXPECT_EQ(runCommand(command, &host, result), ArcDone) << failures();
        ForgetNameCodePage(archive);
        // The callback reads this variable, so from here on it answers with the right page.
        offered = codePage;
        const std::string folder = std::string(first).substr(0, std::string(first).find('/') + 1);
        // For the first case this is "École/À lire.txt École/Élévation.txt École/ École/new.txt".
        // The changed files replace their entries instead of standing beside them, and the new
        // entries spell the folder with the same bytes as the old ones.
        EXPECT_EQ(listed(), std::string(first) + " " + second + " " + folder + " " + folder + "new.txt");
    }
}

// One strange name is no reason to give up the mark that lets everybody read the others.
TEST_P(UnmarkedNames, LeaveNewOnesMarkedWhereOnlyOneIsStrange) {
    if (GetParam().type != ArchiveTypeCode::Zip) return;
    for (const int codePage : {65001, japanese}) {
        SCOPED_TRACE(codePage);
        const std::string top = "テスト/";
        // The byte FC is no valid start in UTF-8 and has no valid second byte on page 932, so the
        // name is strange in both rounds.
        makeOf({EncodeText(top, codePage) + "\xFC.txt"});
        fs::create_directories(out / top);
        std::ofstream(out / top / "new.txt") << "y";
        command.letter = 'a';
        command.archive = archive;
        command.baseFolder = out;
        command.outputFolder.clear();
        command.names = {{top + "new.txt"}};
        EXPECT_EQ(runCommand(command, &host, result), ArcDone) << failures();
        const std::string bytes = read(archive);
        // The central directory follows the local headers, so the last occurrence is the name in
        // its central record. Finding it at all shows that it was stored in UTF-8.
        const size_t name = bytes.rfind(top + "new.txt");
        ASSERT_NE(name, bytes.npos);
        constexpr size_t flagsAt = 8;
        // The name follows the fixed part of the record, so going back by that size reaches its
        // start. The flags come after the signature and two version fields, 4 + 2 + 2 = 8 bytes
        // in.
        EXPECT_TRUE(ByteReader(std::string_view(bytes).substr(name - ZipCentralSize + flagsAt)).u16() & ZipFlagUtf8);
    }
}
