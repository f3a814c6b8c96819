/*
 * Calls the exported functions the way a host program would, in the order open, search, ask and
 * close, or with command texts and records. The fixture has Python write a small ZIP of three
 * entries, whose sizes, times and order the tests rely on. Other archives are made by command line
 * tools where a test needs them. The session and the kept password live as long as the process, so
 * what one test leaves there is seen by the next.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>

#include "common/text/coding.h"
#include "engine/api/zelbor.h"

namespace fs = std::filesystem;

namespace {

constexpr int zip = 2, sevenZip = 22;

class ExportsTest : public testing::Test {
protected:
    ExportsTest() {
        fs::create_directories(world);
        // Entries: a folder, a file with a time of 2020-05-06 07:08:10 and one with a Japanese name.
        const std::string script =
            "import zipfile as z\n"
            "a = z.ZipFile('" +
            archive +
            "', 'w', z.ZIP_DEFLATED)\n"
            "for n, t in (('d/', ''), ('d/a.txt', 'x' * 1000), ('\\u66f8.txt', 'y')):\n"
            "    a.writestr(z.ZipInfo(n, (2020, 5, 6, 7, 8, 10)), t, z.ZIP_DEFLATED if t else 0)\n"
            "a.close()\n";
        // The stream is a temporary, so the script is written out and closed before Python reads
        // it.
        std::ofstream(world / "make.py") << script;
        // An ASSERT macro returns from its function and cannot be used in a constructor, hence
        // EXPECT.
        EXPECT_EQ(std::system(("python3 '" + (world / "make.py").string() + "'").c_str()), 0);
    }
    // Must stay declared before archive, which is built from it. Both are ready when the
    // constructor's body runs.
    const fs::path world = fs::temp_directory_path() / "exports";
    // The blank in the name shows that quoted paths in command texts are kept in one piece.
    const std::string archive = world / "a b.zip";
};

// A file that cannot be opened gives an empty string, not an error.
std::string contents(const fs::path& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

}  // namespace

// Host programs are compiled apart from the engine and find the fields by these offsets. The
// record is packed: 574 and 598 are not multiples of 8, so its 64-bit fields are not aligned.
TEST(ItemRecord, Offsets) {
    EXPECT_EQ(offsetof(ArcItemInfo, crc), 8u);
    EXPECT_EQ(offsetof(ArcItemInfo, ratio), 20u);
    EXPECT_EQ(offsetof(ArcItemInfo, name), 26u);
    EXPECT_EQ(offsetof(ArcItemInfo, timeKind), 539u);
    EXPECT_EQ(offsetof(ArcItemInfo, attributes), 542u);
    EXPECT_EQ(offsetof(ArcItemInfo, methodText), 550u);
    EXPECT_EQ(offsetof(ArcItemInfo, headerOffset), 558u);
    EXPECT_EQ(offsetof(ArcItemInfo, originalSize64), 574u);
    EXPECT_EQ(offsetof(ArcItemInfo, writeTime), 598u);
}

TEST_F(ExportsTest, WalksAnArchive) {
    EXPECT_GE(ZelborGetVersion(), 486);
    void* opened = OpenArchive(nullptr, archive.c_str(), 0, zip);
    ASSERT_TRUE(opened);
    ArcItemInfo item{};
    ASSERT_EQ(ArcFindFirst(opened, "*", &item, zip), 0);
    EXPECT_STREQ(item.attributes, "D--W");
    ASSERT_EQ(ArcFindNext(opened, &item, zip), 0);
    EXPECT_EQ(item.originalSize, 1000u);
    // The braces make a copy, since a reference to an unaligned field must not be handed to
    // EXPECT_EQ.
    EXPECT_EQ(uint64_t{item.originalSize64}, 1000u);
    EXPECT_LT(item.packedSize, 100u);
    // The date counts years from 1980: 40 << 9 | 5 << 5 | 6 is 20646.
    EXPECT_EQ(item.date, (2020 - 1980) << 9 | 5 << 5 | 6);
    // Seconds are kept in steps of two, so 10 becomes 5 and the whole is 14597.
    EXPECT_EQ(item.time, 7 << 11 | 8 << 5 | 10 / 2);
    EXPECT_STREQ(item.methodText, "Deflate");
    EXPECT_EQ(Utf16ToUtf8(item.wideName), "d/a.txt");
    // The name comes in wideName alone here.
    EXPECT_STREQ(item.name, "");
    ASSERT_EQ(ArcFindNext(opened, &item, zip), 0);
    char16_t name[16];
    EXPECT_EQ(ArcGetFileNameW(opened, name, 16, zip), 0);
    EXPECT_EQ(Utf16ToUtf8(name), "書.txt");
    // The name has five UTF-16 units and needs six with its terminator.
    EXPECT_EQ(ArcGetFileNameW(opened, name, 3, zip), -1);
    uint64_t size = 0, packed = 0;
    EXPECT_EQ(ArcGetFileSizeEx(&size, &packed, zip), 1);
    EXPECT_EQ(size, 1u);
    EXPECT_EQ(ArcFindNext(opened, &item, zip), -1);
    // Asking again behind the end must neither start over nor fail in another way. No entry is
    // current then, so the sizes below are refused.
    EXPECT_EQ(ArcFindNext(opened, &item, zip), -1);
    EXPECT_EQ(ArcGetFileSizeEx(&size, &packed, zip), 0);
    // A new search works after the end was reached, and patterns ignore case.
    EXPECT_EQ(ArcFindFirst(opened, "*.TXT", &item, zip), 0);
    EXPECT_EQ(CloseArchive(opened, zip), 0);
    // The handle is only compared with the open archive, so passing it a second time is refused
    // without touching it.
    EXPECT_EQ(CloseArchive(opened, zip), -1);
    // For ZIP the count is one more than the entries.
    EXPECT_EQ(ArcGetFileCount(archive.c_str(), zip), 3 + 1);
    EXPECT_EQ(CheckArchive(archive.c_str(), zip, 0), 1);
    EXPECT_EQ(IsArcEncrypted(nullptr, archive.c_str(), nullptr, zip), 0);
}

TEST_F(ExportsTest, NamesOfLinksComeWithTheirTargets) {
    const std::string place = world.string();
    // An existing link.zip would be added to, so it is removed first. The option y stores the link
    // itself, not the file behind it.
    ASSERT_EQ(
        std::system(("cd '" + place + "' && ln -sf d/a.txt link && rm -f link.zip && zip -qy link.zip link").c_str()),
        0);
    void* opened = OpenArchive(nullptr, (world / "link.zip").c_str(), 0, zip);
    ArcItemInfo item{};
    ASSERT_EQ(ArcFindFirst(opened, "", &item, zip), 0);
    char16_t name[16];
    EXPECT_EQ(ArcGetFileNameW(opened, name, 16, zip), 0);
    EXPECT_EQ(Utf16ToUtf8(name), "link");
    // "link" takes units 0 to 3 and its terminator unit 4, so the target starts at 5.
    EXPECT_EQ(Utf16ToUtf8(name + 5), "d/a.txt");
    // With room for 8 units, 8 - 4 - 1 leaves 3 for the target: "d/" and a terminator. The call
    // still succeeds, as only the name has to fit.
    EXPECT_EQ(ArcGetFileNameW(opened, name, 8, zip), 0);
    EXPECT_EQ(Utf16ToUtf8(name + 5), "d/");
    EXPECT_EQ(CloseArchive(opened, zip), 0);
}

TEST_F(ExportsTest, RunsTexts) {
    const std::string out = world / "out";
    char log[400] = {};
    const std::string text = "x \"" + archive + "\" \"" + out + "/\" \"d/a.txt\"";
    EXPECT_EQ(RetArc(nullptr, text.c_str(), log, sizeof log, zip), 0);
    EXPECT_EQ(contents(out + "/d/a.txt"), std::string(1000, 'x'));
    EXPECT_FALSE(fs::exists(out + "/書.txt"));
    // The log holds UTF-16 units, although it is passed as plain bytes.
    const std::string written = Utf16ToUtf8(reinterpret_cast<const char16_t*>(log));
    EXPECT_GT(written.size(), 20u);
    // Of the 400 bytes the text may fill at most 272; the last 128 must stay spare.
    EXPECT_LE(Utf8ToUtf16(written).size() * 2, sizeof log - 128);
    // A name that is not in the archive is told apart from an archive that is not there.
    EXPECT_EQ(RetArc(nullptr, ("x \"" + archive + "\" \"" + out + "\" \"gone\"").c_str(), nullptr, 0, zip),
              ArcSomeFailed);
    EXPECT_EQ(RetArc(nullptr, "x \"/not/there.zip\" \"/tmp\"", nullptr, 0, zip), ArcNoSuchFile);
    for (const int type : {0, 3, 4, 6, 12, 18, 23, 99})
        EXPECT_EQ(RetArc(nullptr, text.c_str(), nullptr, 0, type), -1) << type;
    // A command without an archive fails, and must still empty the log.
    EXPECT_EQ(RetArc(nullptr, "x", log, sizeof log, zip), -1);
    EXPECT_EQ(log[0], 0) << "the log of an earlier command";
}

TEST_F(ExportsTest, ASelectionOfPlacesIsExtracted) {
    void* opened = OpenArchive(nullptr, archive.c_str(), 0, zip);
    ArcItemInfo item{};
    ASSERT_EQ(ArcFindFirst(opened, "", &item, zip), 0);
    EXPECT_EQ(+item.flags, 3u);
    ASSERT_EQ(ArcFindNext(opened, &item, zip), 0);
    EXPECT_EQ(+item.flags, 0u);
    const ArcEntryPlace place{item.headerOffset, item.centralOffset};
    // Checks both offsets against the bytes of the file. In a ZIP the name follows 30 bytes of the
    // local header and 46 bytes of the central one, and "d/a.txt" is 7 bytes long.
    EXPECT_EQ(
        contents(archive).substr(place.headerOffset + 30, 7) + contents(archive).substr(place.centralOffset + 46, 7),
        "d/a.txtd/a.txt");
    // The selection does not need the archive to stay open.
    CloseArchive(opened, zip);
    EXPECT_EQ(ArcSetData(nullptr, 1, 0, 1000, &place), 1);
    const std::string text = "x -o \"" + archive + "\" \"" + (world / "out").string() + "\"";
    // The first command uses up the selection, so the same text then unpacks the other file as
    // well.
    for (const bool isSelected : {true, false}) {
        EXPECT_EQ(RetArc(nullptr, text.c_str(), nullptr, 0, zip), 0);
        EXPECT_TRUE(fs::exists(world / "out/d/a.txt"));
        EXPECT_EQ(fs::exists(world / "out/書.txt"), !isSelected);
    }
}

TEST_F(ExportsTest, AHostMayChangeItsWorkingFolderMeanwhile) {
    const fs::path before = fs::current_path();
    fs::create_directories(world / "other");
    std::ofstream(world / "f") << "meant";
    std::ofstream(world / "other/f") << "another";
    // Called when the work starts; owner carries the folder to change to. It captures nothing, so
    // it can serve as a plain function pointer.
    const auto leave = [](void* folder, char, uint64_t, uint32_t) {
        fs::current_path(*static_cast<const fs::path*>(folder));
        return 0;
    };
    fs::path other = world / "other";
    const ZelborHost host{.size = sizeof host, .owner = &other, .started = leave};
    CompZipOptions options{};
    // Moving deletes the source files, so a relative name looked up after the change of folder
    // would delete the wrong f.
    options.move = 1;
    const char* names[] = {"f"};
    const CompZipList list = {1, nullptr, names};
    fs::current_path(world);
    EXPECT_EQ(CompZip(&host, "new.zip", &options, &list, nullptr, 0, nullptr, nullptr), 0);
    EXPECT_TRUE(fs::exists(world / "new.zip"));
    EXPECT_FALSE(fs::exists(world / "f"));
    EXPECT_EQ(contents(other / "f"), "another");

    fs::current_path(world);
    void* opened = OpenArchive(nullptr, "a b.zip", 0, zip);
    fs::current_path(other);
    ArcItemInfo item{};
    EXPECT_EQ(ArcFindFirst(opened, "d/a.txt", &item, zip), 0);
    // d/a.txt is the second entry, so its header cannot stand at 0. A value here shows that its
    // details were still found after the folder had changed.
    EXPECT_NE(+item.headerOffset, 0u);
    CloseArchive(opened, zip);
    // The working folder belongs to the process, so later tests need it back.
    fs::current_path(before);
}

TEST_F(ExportsTest, TheDecodedTarStaysUntilTheNextOpen) {
    constexpr int tar = 5;
    ASSERT_EQ(std::system(("cd '" + world.string() + "' && tar cf a.tar make.py && gzip -kf a.tar").c_str()), 0);
    // The archive is closed at once, yet the decoded tar must remain readable.
    EXPECT_EQ(CloseArchive(OpenArchive(nullptr, (world / "a.tar.gz").c_str(), 0, tar), tar), 0);
    ASSERT_TRUE(ArcGetData(nullptr));
    // Comparing inside EXPECT_TRUE keeps two whole archives out of the message if they differ.
    EXPECT_TRUE(contents(ArcGetData(nullptr)) == contents(world / "a.tar"));
    // Opening an archive of another kind is enough to let the tar go.
    CloseArchive(OpenArchive(nullptr, archive.c_str(), 0, zip), zip);
    EXPECT_FALSE(ArcGetData(nullptr));
}

TEST_F(ExportsTest, APasswordThatFitsIsKeptAndHandedBack) {
    const std::string locked = world / "locked.zip";
    ASSERT_EQ(
        std::system(("cd '" + world.string() + "' && 7z a -mem=AES256 -pright locked.zip make.py >/dev/null").c_str()),
        0);
    char buffer[256] = {};
    EXPECT_EQ(IsArcEncrypted(nullptr, locked.c_str(), nullptr, zip), 1);
    // With a buffer the password has to be proved, but there is neither a kept one nor a host to
    // ask.
    EXPECT_EQ(IsArcEncrypted(nullptr, locked.c_str(), buffer, zip), -1);
    // The wrong password is tried first, which is what makes the engine turn to the host.
    ArcGetPassWord("wrong");
    ZelborHost host{sizeof host};
    host.password = [](void*, const char*, const char*, int, char* answer, size_t room) -> int {
        std::string("right").copy(answer, room);
        return ZelborYes;
    };
    EXPECT_EQ(IsArcEncrypted(&host, locked.c_str(), buffer, zip), 1);
    EXPECT_STREQ(buffer, "right");
    ArcGetPassWord("wrong");
    EXPECT_EQ(RetArc(&host, ("t \"" + locked + "\"").c_str(), nullptr, 0, zip), 0);
    // The password the host gave has replaced the wrong one.
    EXPECT_STREQ(ArcGetPassWord(nullptr), "right");

    // Adds to a 7z archive without a host, so only the kept password can encrypt it, and tells
    // whether it did.
    const auto add = [&](const char* name) {
        const std::string made = world / name;
        EXPECT_EQ(RetArc(nullptr, ("a -y \"" + made + "\" \"" + archive + "\"").c_str(), nullptr, 0, sevenZip), 0);
        return IsArcEncrypted(nullptr, made.c_str(), nullptr, sevenZip);
    };
    EXPECT_EQ(add("open.7z"), 0) << "with the password of another archive";
    // The same text as is kept already, but naming it frees it from locked.zip.
    ArcGetPassWord("right");
    EXPECT_EQ(add("secret.7z"), 1) << "the host has named it";
    EXPECT_EQ(RetArc(nullptr, ("t \"" + (world / "secret.7z").string() + "\"").c_str(), nullptr, 0, sevenZip), 0);
    EXPECT_EQ(add("secret.7z"), 1) << "the password of this archive";
}

TEST_F(ExportsTest, ADateThatIsNoneIsRefused) {
    const CompZipOptions options{.dateText = "yesterday", .afterDate = 1};
    EXPECT_EQ(CompZip(nullptr, archive.c_str(), &options, nullptr, nullptr, 0, nullptr, nullptr), 16);
}

TEST_F(ExportsTest, UnservedTypesAndMissingThings) {
    const char* path = archive.c_str();
    for (const int type : {0, 3, 18, 23}) {
        ArcItemInfo item{};
        EXPECT_EQ(OpenArchive(nullptr, path, 0, type), nullptr);
        EXPECT_EQ(CloseArchive(nullptr, type), -1);
        EXPECT_EQ(ArcFindFirst(nullptr, "*", &item, type), -1);
        // Types 18 and 23 are answered with -1, the others here with 0.
        EXPECT_EQ(ArcGetFileCount(path, type), type >= 18 ? -1 : 0);
        EXPECT_EQ(CheckArchive(path, type, 0), 0);
        EXPECT_EQ(IsArcUnicode(path, type), 0);
        EXPECT_EQ(ArcGetAttribute(nullptr, type), -1);
    }
    EXPECT_EQ(OpenArchive(nullptr, "/not/there.zip", 0, zip), nullptr);
    ArcResult result;
    ArcCommand command;
    command.type = ArchiveTypeCode::Zip;
    command.archive = archive;
    command.letter = 't';
    // Shows that the command itself is sound, so the failures below come from the layout alone.
    EXPECT_EQ(RunArcCommand(&command, nullptr, &result), ArcDone);
    ++command.layout;  // that program's result may have other fields, or end earlier
    result.missing = "untouched";
    for (const char letter : {'t', 'a'}) {
        command.letter = letter;
        EXPECT_EQ(RunArcCommand(&command, nullptr, &result), ArcFailed);
        EXPECT_EQ(result.missing, "untouched");
    }
}

TEST(Exports, PasswordsAndData) {
    // Needs a process in which no password is kept. When the whole file runs, the CloseArchive at
    // the end of the test before has seen to that.
    EXPECT_EQ(ArcGetPassWord(nullptr), nullptr);
    const char* kept = ArcGetPassWord("secret");
    EXPECT_STREQ(kept, "secret");
    // Compares pointers, not texts: naming the same password again must not move it.
    EXPECT_EQ(ArcGetPassWord("secret"), kept);
    EXPECT_EQ(ArcGetPassWord(""), kept);
    // Even an open that fails forgets the password.
    EXPECT_EQ(OpenArchive(nullptr, "/not/there.zip", 0, zip), nullptr);
    EXPECT_EQ(ArcGetPassWord(nullptr), nullptr);
    const ArcEntryChange change{.attributes = 1};
    // This change stays pending in the session, so a RetArc added behind it would take it.
    EXPECT_EQ(ArcSetData(&change, 0, 0, 0, nullptr), 1);
    EXPECT_EQ(ArcSetData(nullptr, 0, 0, 0, nullptr), 0);
    // A number of entries without any places is still accepted.
    EXPECT_EQ(ArcSetData(nullptr, 3, 0, 0, nullptr), 1);
}

TEST_F(ExportsTest, AnEmptyArchiveListsEmpty) {
    std::ofstream(world / "empty.zip") << "";
    void* opened = OpenArchive(nullptr, (world / "empty.zip").c_str(), 0, zip);
    ArcItemInfo item{};
    // A file of no bytes opens as a ZIP without entries; only the search fails.
    ASSERT_TRUE(opened);
    EXPECT_EQ(ArcFindFirst(opened, "", &item, zip), -1);
    EXPECT_EQ(CloseArchive(opened, zip), 0);
}

// The overhead grows when the password reaches 32 and 48 bytes, so the lengths on both sides of
// each step are tried. The length of 128 is the longest one accepted.
TEST(CryptAes, BlocksByLengthOfPassword) {
    const std::string text = "secret";
    for (const auto& [length, overhead] :
         {std::pair<size_t, int>{1, 22}, {31, 22}, {32, 26}, {47, 26}, {48, 30}, {128, 30}}) {
        const std::string password(length, 'p');
        std::string block(text.size() + 67, '?'), back(text.size() + 1, '?');
        const int size = CryptAES(password.c_str(), text.data(), text.size(), block.data(), 1);
        ASSERT_EQ(size, static_cast<int>(text.size()) + overhead);
        // The first two bytes do not count themselves: 6 bytes of text and 22 of overhead make 28,
        // and the block says 26.
        EXPECT_EQ(static_cast<uint8_t>(block[0]), size - 2);
        EXPECT_EQ(block[size], 0);
        EXPECT_EQ(CryptAES(password.c_str(), block.data(), 0, back.data(), 0), 6);
        EXPECT_STREQ(back.c_str(), "secret");
        // The same block with its length given by the caller, and with another mode than 0 that
        // also decrypts.
        EXPECT_EQ(CryptAES(password.c_str(), block.data(), size - 2, back.data(), 2), 6);
        EXPECT_EQ(CryptAES("q", block.data(), 0, back.data(), 0), -1);
        block[size - 12] ^= 1;  // the text's last byte
        // One changed bit of the text is enough for a refusal, though the password is right.
        EXPECT_EQ(CryptAES(password.c_str(), block.data(), 0, back.data(), 0), -1);
    }
    char room[100];
    EXPECT_EQ(CryptAES(std::string(129, 'p').c_str(), "x", 1, room, 1), -1);
    // The length of 5 agrees with what follows, but that is too short to hold a block.
    EXPECT_EQ(CryptAES("p", "\x05\0short", 0, room, 0), -1);
}
