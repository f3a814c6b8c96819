/*
 * Runs whole commands on real archive files: creating, adding, renaming, deleting, extracting, and
 * the same on archives that were damaged on purpose. The fixture keeps the archive, a source
 * folder and an output folder; a test sets `command` and `host`, calls run() or list() and then
 * looks at the result, the files and often the archive's bytes. Damage is done by finding "-lh",
 * the start of a method's name, which stands two bytes behind the start of its header. State
 * carries on from one call to the next within a test, so the order of the calls matters.
 */
#include "engine/formats/lzh/lzh_handler.h"

#include <sys/stat.h>
#include <sys/syscall.h>

#include <cerrno>

#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "common/testing/refused_call.h"
#include "common/text/coding.h"
#include "engine/formats/lzh/pack_files.h"
#include "engine/frontend/archive_test.h"
#include "engine/frontend/name_code_page.h"

namespace fs = std::filesystem;

namespace {

class Lzh : public ArchiveTest {
protected:
    Lzh() : ArchiveTest(ArchiveTypeCode::Lzh, "a.lzh") {}
};

const char* const allNames = "readme.txt docs docs/a.txt docs/deep/日本語.txt run.sh";

// An archive of one empty file, whose name is stored in these bytes.
std::string oldArchive(const std::string& name) {
    // The header is first made with a name of as many x, which needs no coding, so that the wanted
    // bytes can take its place unchanged.
    LzhHeader header;
    header.path = std::string(name.size(), 'x');
    header.level = 0;
    std::string bytes = MakeLzhHeader(header);
    // A level 0 header keeps the sum of its bytes in byte 1, modulo 256. Putting 'a' (97) for 'x'
    // (120) lowers it by 23, and without this the header would count as damaged.
    for (const char byte : name) bytes[1] = static_cast<char>(bytes[1] + byte - 'x');  // the header's sum
    bytes.replace(bytes.find(header.path), name.size(), name);
    // The zero byte is the archive's end mark.
    return bytes + std::string(1, 0);
}

}  // namespace

TEST_F(Lzh, CreatedArchivesComeOutAgain) {
    // Sixteen archives, one for each pair of header level and method. Both folders are cleared of
    // the last turn's results, so that neither an old archive nor old output can make a turn
    // succeed.
    for (const char* level : {"-h=0", "-h=1", "-h=2", "-h=3"}) {
        for (const char* method : {"-mm=lh0", "-mm=lh5", "-mm=lh6", "-mm=lh7"}) {
            const std::string which = std::string(level) + " " + method;
            fs::remove(archive);
            fs::remove_all(out);
            ASSERT_EQ(create({level, method}), ArcDone) << which << failures();
            EXPECT_EQ(list(), allNames);
            EXPECT_EQ(run('t'), ArcDone) << which << failures();
            ASSERT_EQ(run('x'), ArcDone) << which << failures();
            for (const char* name : {"readme.txt", "docs/a.txt", "docs/deep/日本語.txt", "run.sh"}) {
                EXPECT_TRUE(read(out / name) == read(source / name)) << name;
            }
            expectSound("lhasa t");
            // The fourth character of the switch is the level's digit; level 3 is judged by lhasa
            // alone.
            if (level[3] != '3') expectSound("7z t");
        }
    }
    // Looks at the output of the last turn, which was written with level 3 headers.
    struct stat status {};
    ASSERT_EQ(stat((out / "run.sh").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0755u);
}

// Other threads read its end early.
TEST_F(Lzh, AFileThatChangesBeforeAllPiecesAreThereIsKnown) {
    const fs::path data = source / "data";
    put("data", std::string((2 << 20) + 1, 'x'));
    struct stat status {};
    ASSERT_EQ(stat(data.c_str(), &status), 0);
    EngineRun job(command, &host, result);
    bool isChanged = false;
    PackLzhFiles(job, {{data, fs::file_size(data), WriteTimeOf(status), LzhMethod::Lh5}}, [&](LzhPiece&& piece) {
        // The file gets another time while its first piece is handed over. `isChanged` is
        // overwritten by each piece, so the value that counts is the last piece's.
        if (piece.isFirst) fs::last_write_time(data, fs::last_write_time(data) + std::chrono::hours(1));
        isChanged = piece.isChanged;
        return true;
    });
    EXPECT_TRUE(isChanged);
}

TEST_F(Lzh, AddingReplacesInPlaceAndCopiesTheRest) {
    ASSERT_EQ(create(), ArcDone) << failures();
    const std::string before = read(archive);
    put("readme.txt", "new");
    command.overwrite = Overwrite::Newer;
    // The file on disk is now two days older than the entry, so Overwrite::Newer leaves nothing to
    // do and the archive must keep its bytes.
    fs::last_write_time(source / "readme.txt", fs::file_time_type::clock::now() - std::chrono::hours(48));
    EXPECT_EQ(run('a', {{"readme.txt"}}), ArcNothingToDo);
    EXPECT_TRUE(read(archive) == before);
    command.overwrite = Overwrite::All;
    EXPECT_EQ(run('f', {{"readme.txt"}, {"unknown.txt"}}), ArcSomeFailed);  // the second is not there at all
    EXPECT_EQ(list(), allNames);
    const std::string after = read(archive);
    // readme.txt stands first and the folder docs next, so this is the folder's header from its
    // method on, with whatever follows. It must be the end of the new archive, too.
    const size_t rest = before.find("-lhd-");
    EXPECT_TRUE(after.ends_with(before.substr(rest))) << "the others are copied byte for byte";

    put("x.png", std::string(1000, 'x'));
    inside = "docs";
    // The pattern in -z= keeps x.png from being packed, which is why its thousand equal bytes can
    // be found in the archive below. `inside` puts both new entries into docs.
    EXPECT_EQ(run('a', {{"x.png"}, {"new", ArcName::NewFolder}}, {"-z=*.png;"}), ArcDone) << failures();
    EXPECT_EQ(list(), std::string(allNames) + " docs/x.png docs/new");
    EXPECT_NE(read(archive).find(std::string(1000, 'x')), std::string::npos) << "stored as it is";
    EXPECT_EQ(run('x'), ArcDone);
    EXPECT_EQ(read(out / "readme.txt"), "new");
}

TEST_F(Lzh, WhatCannotBeReadCostsNothing) {
    ASSERT_EQ(create(), ArcDone);
    const std::string before = read(archive);
    // The source is gone before it can replace its entry, so the entry that is already in the
    // archive has to stay.
    fs::remove(source / "readme.txt");
    EXPECT_EQ(run('a', {{"readme.txt"}}), ArcSomeFailed);
    EXPECT_TRUE(read(archive) == before);
    // An answer of -1 from the host's progress call cancels the command, and the old archive must
    // not have been touched by then.
    host.position = [](void*, uint64_t) { return -1; };
    EXPECT_EQ(run('a', {{"docs/a.txt"}}), ArcCancelled);
    EXPECT_TRUE(read(archive) == before);
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2) << "nothing else is left beside it";
}

TEST_F(Lzh, DeletingAndRenaming) {
    ASSERT_EQ(create({"-h=1"}), ArcDone);
    command.targets = {"文書/", "docs.txt"};  // some hosts name folders so
    // Targets belong to the names by their position: docs/ becomes 文書/ with what is in it, and
    // readme.txt becomes docs.txt. The entries keep their places in the archive.
    EXPECT_EQ(run('n', {{"docs/", ArcName::Tree}, {"readme.txt"}}), ArcDone) << failures();
    EXPECT_EQ(list(), "docs.txt 文書 文書/a.txt 文書/deep/日本語.txt run.sh");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    expectSound("7z t");
    command.targets = {};
    ASSERT_EQ(run('a', {{"empty", ArcName::NewFolder}}), ArcDone);
    command.targets = {"文書"};
    EXPECT_EQ(run('n', {{"empty", ArcName::Tree}}), ArcDone) << failures();  // two folders become one
    EXPECT_EQ(list(), "docs.txt 文書 文書/a.txt 文書/deep/日本語.txt run.sh");
    // "RUN.SH" does not match run.sh, so the command partly fails, yet the folder named beside it
    // is deleted.
    EXPECT_EQ(run('d', {{"文書/deep", ArcName::Tree}, {"RUN.SH"}}), ArcSomeFailed);
    EXPECT_EQ(list(), "docs.txt 文書 文書/a.txt run.sh");
    EXPECT_FALSE(result.archiveGone);
    // With no member left there is no empty archive: the file itself goes, and archiveGone tells
    // the caller.
    EXPECT_EQ(run('d', {{"*", ArcName::Pattern}}), ArcDone) << failures();
    EXPECT_TRUE(result.archiveGone);
    EXPECT_FALSE(fs::exists(archive));
}

TEST_F(Lzh, CommentsAttributesAndTimes) {
    ASSERT_EQ(create(), ArcDone);
    std::string shown;
    host.owner = &shown;
    // The host gets the old comment and writes the new one into `answer`, which is null when a
    // comment is just to be shown, as in a listing.
    host.comment = [](void* owner, const char* old, char* answer, size_t room) -> int {
        *static_cast<std::string*>(owner) = old;
        if (answer) std::string("注釈").copy(answer, room);
        return ZelborYes;
    };
    EXPECT_EQ(run('c', {{"readme.txt"}}), ArcDone) << failures();
    // The first turn sees the comment as it was set and then replaces the contents. The second
    // turn's listing shows that the comment outlived that.
    for (const char* contents : {"edited", ""}) {
        shown.clear();
        list();
        EXPECT_EQ(shown, "'readme.txt' comment:\r\n注釈\r\n\r\n");
        put("readme.txt", contents);  // which takes the entry's place, but not the user's words on it
        EXPECT_EQ(run('a', {{"readme.txt"}}), ArcDone) << failures();
    }

    command.change = EntryChange{.attributes = 0x21, .writeTime = FromUnixTime(1'000'000'000)};
    EXPECT_EQ(run('A', {{"run.sh"}}, {"-stl"}), ArcDone) << failures();
    EXPECT_EQ(run('x'), ArcDone);
    struct stat status {};
    ASSERT_EQ(stat((out / "run.sh").c_str(), &status), 0);
    EXPECT_EQ(status.st_mtime, 1'000'000'000);
    // The new attributes take the write permission away, so 0755 comes out as 0555.
    EXPECT_EQ(status.st_mode & 0777, 0555u);

    fs::remove(archive);
    ASSERT_EQ(create({"-h=1"}), ArcDone);
    const std::string before = read(archive);
    // The same kind of change on level 1 headers is reported as failed, and the archive keeps its
    // bytes.
    EXPECT_EQ(run('A', {{"run.sh"}}), ArcSomeFailed);
    EXPECT_TRUE(read(archive) == before);
}

TEST_F(Lzh, TestsTellWhatIsWrong) {
    // Stored without packing, so that the text of readme.txt can be found and altered in the
    // archive.
    ASSERT_EQ(run('a', {{"readme.txt"}, {"run.sh"}}, {"-mm=lh0"}), ArcDone);
    const std::string whole = read(archive);
    std::string damaged = whole, badHeader = whole, lying = whole;
    damaged[whole.find("read me")] = 'R';
    // Twenty bytes behind the start of the method's name lies the file's checksum in a level 2
    // header. The header's own checksum covers it, so the whole header counts as broken.
    badHeader[whole.rfind("-lh0-") + 20] = 'x';
    // This is the highest byte of the packed size. With 0x7F there the member claims about 2 GiB,
    // far more than the file holds.
    lying[whole.rfind("-lh0-") + 8] = 0x7F;
    // What is lost decides the answer. Cut exactly between two members, or with another byte in
    // place of the last zero, the archive just lacks its end mark; cut inside a header or inside
    // the data, it is damaged.
    const struct {
        std::string bytes;
        int code;
        const char* text;
    } cases[] = {
        {whole, ArcDone, "CRC エラーはありません。"},
        {whole.substr(0, whole.size() - 1), ArcEndMarkMissing, "エンドマークが存在しません。"},
        {whole.substr(0, whole.rfind("-lh0-") - 2), ArcEndMarkMissing, "エンドマークが存在しません。"},
        {whole.substr(0, whole.size() - 1) + "x", ArcEndMarkMissing, "エンドマークが存在しません。"},
        {damaged, ArcHeaderError, "1 個の CRCエラーが見つかりました。"},
        {badHeader, ArcDamaged, "ヘッダが壊れています。"},
        {lying, ArcDamaged, "ヘッダが壊れています。"},
        {whole.substr(0, whole.size() - 5), ArcDamaged, "書庫ファイルは壊れています。"},
        {whole.substr(0, whole.rfind("-lh0-") + 1), ArcDamaged, "書庫ファイルは壊れています。"},
    };
    for (const auto& [bytes, code, text] : cases) {
        write(bytes);
        EXPECT_EQ(run('t'), code) << text;
        EXPECT_NE(result.log.find(text), std::string::npos) << result.log;
    }
    write(damaged);
    // A member whose checksum is wrong leaves no file behind, while the sound one after it is
    // extracted.
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_FALSE(fs::exists(out / "readme.txt"));
    EXPECT_TRUE(fs::exists(out / "run.sh"));
    // Asked for the damaged member alone, the command must not also report run.sh.
    EXPECT_EQ(run('x', {{"readme.txt"}}), ArcSomeFailed);
    EXPECT_EQ(result.failures.size(), 1u) << "the member behind it is there" << failures();
    write(badHeader);
    EXPECT_NE(run('x'), ArcDone);
    EXPECT_NE(failures().find("名前のわからない項目"), std::string::npos) << failures();
    // Writing the archive anew would copy just the members that were found, so a change is refused
    // while a header is broken.
    EXPECT_NE(run('d', {{"readme.txt"}}), ArcDone);
    EXPECT_TRUE(read(archive) == badHeader) << "what stands behind the damage would be lost";
    // The first member keeps eight bytes of its data, and zeros stand where the rest and the
    // second header were.
    write(whole.substr(0, whole.find("read me") + 8) + std::string(4096, '\0'));
    EXPECT_NE(run('x'), ArcDone);
    EXPECT_NE(failures().find("名前のわからない項目"), std::string::npos) << "a tail of zeros" << failures();

    LzhHeader bomb;
    bomb.path = "bomb";
    bomb.method = "-lh5-";
    // A header of a few bytes promises 2^60 bytes. Extraction has to fail at once with a reason.
    bomb.size = uint64_t{1} << 60;
    write(MakeLzhHeader(bomb));
    EXPECT_EQ(run('x'), ArcFailed);
    EXPECT_NE(failures(), "") << "no disk has so much room";
}

TEST_F(Lzh, DamageCostsOneMemberAndForbidsChanges) {
    ASSERT_EQ(run('a', {{"readme.txt"}, {"run.sh"}, {"docs/a.txt"}}, {"-h=2"}), ArcDone);
    const std::string whole = read(archive);
    // Two bytes in front of the second method's name, which is where the second header begins.
    const size_t second = whole.find("-lh", whole.find("-lh") + 1) - 2;
    std::string zeroed = whole, marked = whole, shorter = whole, longer = whole, first = whole, last = whole;
    // A zero here looks like the end mark, although two more headers follow.
    zeroed[second] = 0;
    // Offset 6 is the closing dash of the method's name, as in "-lh5-".
    marked[second + 6] = '=';
    // Everything behind it moves forward by one, so the second header no longer stands where the
    // first one's packed size says.
    shorter.erase(second - 8, 1);  // of the first one's data
    longer.insert(second, "x");
    first[2] = '=';
    last[whole.rfind("-lh")] = '=';
    // `files` is how many of the three members still come out. One byte too many between two
    // members costs none of them, but the archive is still not sound.
    const struct {
        const char* what;
        std::string bytes;
        uint32_t files;
    } cases[] = {{"a header that begins with zero", zeroed, 2},
                 {"a header without its mark", marked, 2},
                 {"a missing byte", shorter, 2},
                 {"one more byte", longer, 3},
                 {"the first header", first, 2},
                 {"the last header", last, 2}};
    for (const auto& [what, bytes, files] : cases) {
        write(bytes);
        EXPECT_NE(run('t'), ArcDone) << what;
        fs::remove_all(out);
        EXPECT_NE(run('x'), ArcDone) << what;
        EXPECT_EQ(result.files, files) << what << failures();
        // In each case a deletion is refused and the bytes stay, even when the named member is
        // sound.
        EXPECT_EQ(run('d', {{"readme.txt"}}), ArcFailed) << what;
        EXPECT_TRUE(read(archive) == bytes) << what;
    }
    write(whole + std::string(127, '\x1A'));  // as a transfer in blocks leaves it
    EXPECT_EQ(run('t'), ArcDone) << result.log;

    const std::string foreign = whole + "Something else that somebody put there.";
    write(foreign);
    for (const char letter : {'t', 'x'}) EXPECT_EQ(run(letter), ArcDone) << failures();
    // Foreign text behind the end mark does not disturb reading, but a changed archive would lose
    // it, so deleting fails.
    EXPECT_EQ(run('d', {{"readme.txt"}}), ArcFailed);
    EXPECT_TRUE(read(archive) == foreign);
    // What was recovered from a disk, with the rest of the cluster. A lost sector takes the end of the data, too.
    std::string carved = whole + std::string(4096 - whole.size() % 4096, '\0') + "the next file of the disk";
    write(carved);
    EXPECT_EQ(run('t'), ArcDone) << result.log;
    // Rounds down to the start of a sector: a header's mark at 1300 gives 1024. Zeros then cover
    // that sector, as if the disk had lost it.
    const size_t member = whole.rfind("-lh") / 512 * 512;
    std::fill_n(carved.begin() + static_cast<ptrdiff_t>(member), 512, '\0');
    write(carved);
    EXPECT_NE(run('t'), ArcDone);
    write(whole + whole);
    EXPECT_NE(run('t'), ArcDone) << "the second one's members have no place in the first";
    // The ending decides how the damaged front is taken: in a file named as an archive it is a
    // lost member, not a program in front.
    archive.replace_extension(".lha");
    write(first);
    EXPECT_NE(run('t'), ArcDone) << "most other programs name it so";
}

TEST_F(Lzh, OnlyWhoCanUseTheRestIsAskedAboutADamagedMember) {
    // The host's callback captures nothing, so what it counts must be static.
    static int asked;
    host.message = [](void*, int, const char*, const char*, const char*, const char*) { return ++asked, 6; };  // yes
    ASSERT_EQ(run('a', {{"readme.txt"}, {"run.sh"}}, {"-mm=lh0"}), ArcDone);
    std::string bytes = read(archive);
    // The last byte of the first member's data, just in front of the second header. Changing it
    // spoils the checksum and leaves both headers whole.
    ++bytes[bytes.rfind("-lh") - 3];
    write(bytes);
    // The user is asked once about the damaged member, and with -ol not at all. Either way the
    // other file is extracted.
    for (const auto& [switches, questions] : {std::pair<std::vector<std::string>, int>{{}, 1}, {{"-ol"}, 0}}) {
        asked = 0;
        fs::remove_all(out);
        EXPECT_EQ(run('x', {}, switches), ArcSomeFailed);
        EXPECT_EQ(asked, questions);
        EXPECT_EQ(result.files, 1u);
    }
}

TEST_F(Lzh, MembersOfAnArchiveThatLostItsHeaderInsideAnotherStayOut) {
    put("new.txt", "old");
    ASSERT_EQ(run('a', {{"new.txt"}, {"readme.txt"}}), ArcDone) << failures();
    // The archive with the old new.txt becomes a source itself and is stored unpacked below, so
    // its headers lie readable within the outer archive.
    fs::rename(archive, source / "backup.lzh");
    put("new.txt", "new");
    ASSERT_EQ(run('a', {{"run.sh"}, {"backup.lzh"}, {"new.txt"}}, {"-mm=lh0"}), ArcDone) << failures();
    std::string bytes = read(archive);
    // The second "-lh" belongs to backup.lzh. With its header lost, a search for the next one
    // meets the headers inside its data first; taking those for members would bring back the old
    // new.txt.
    bytes[bytes.find("-lh", bytes.find("-lh") + 1)] = '=';
    write(bytes);
    EXPECT_NE(run('x'), ArcDone);
    // run.sh and the outer new.txt.
    EXPECT_EQ(result.files, 2u) << failures();
    EXPECT_EQ(read(out / "new.txt"), "new");
}

TEST_F(Lzh, ABadSectorCostsNoMemberInFrontOfItOrBehind) {
    constexpr unsigned block = 64 * 1024;  // one that is read at once holds the bad sector
    put("large", std::string(2 * block, 'x'));
    put("small", "text");
    ASSERT_EQ(run('a', {{"large"}, {"small"}}, {"-mm=lh0"}), ArcDone) << failures();
    // A listing needs the headers but not the contents, so it succeeds although reads of this size
    // fail.
    RunWithRefusedCall(
        SYS_pread64, EIO, [&] { EXPECT_EQ(list(), "large small"); }, block);
    // Writes ten bytes over the start of the first header and keeps the rest. Now the second
    // header has to be searched for across data of which a part cannot be read.
    std::fstream(archive, std::ios::in | std::ios::out | std::ios::binary) << "unreadable";
    RunWithRefusedCall(
        SYS_pread64, EIO, [&] { EXPECT_NE(run('x'), ArcDone); }, block);
    EXPECT_EQ(read(out / "small"), "text") << "behind a lost header";
}

TEST_F(Lzh, FilesOfOldMacsComeOutAsTheirData) {
    // A frame is opened when it holds data. One with nothing but the rest, or one called .bin
    // while the name inside differs, comes out as it was stored.
    const struct {
        std::string path, data, rest;  // of a file that was called b.txt
        bool isTakenOut;
    } cases[] = {{"b.txt", "hello world", "", true},
                 {"b.txt", std::string(300'000, 'x'), "resources", true},
                 {"b.txt", "", "a program", false},
                 {"b.bin", "hello world", "", false}};
    // "resources", their 9 bytes behind the 32 of the Finder
    const std::string besideHeader = std::string("\0\5\26\7\0\2\0\0", 8) + std::string(16, 0) +
                                     std::string("\0\2\0\0\0\11\0\0\0\62\0\0\0\40", 14) +
                                     std::string("\0\0\0\2\0\0\0\122\0\0\0\11", 12);
    // Rounds up to whole blocks of 128 bytes and fills with zeros: 11 becomes 128, 128 stays, and
    // 0 stays 0.
    const auto filledUp = [](std::string part) {
        part.resize((part.size() + 127) / 128 * 128);
        return part;
    };
    for (const auto& [path, data, rest, isTakenOut] : cases) {
        SCOPED_TRACE(path + rest);
        ByteWriter frame;
        // The name's field takes 63 bytes, here 5 and 58 zeros, so that type and maker begin at 65
        // and the lengths at 83, where the frame has them.
        frame.u8(0).u8(5).text("b.txt").text(std::string(58, 0)).text("TEXTttxt").text(std::string(10, 0));
        // ByteWriter puts the lowest byte first and the frame wants the highest, hence the swap.
        frame.u32(__builtin_bswap32(static_cast<uint32_t>(data.size())));
        frame.u32(__builtin_bswap32(static_cast<uint32_t>(rest.size())));
        const std::string contents = filledUp(frame.bytes) + filledUp(data) + filledUp(rest);
        LzhHeader header;
        header.path = path;
        header.system = 'm';
        header.size = header.packedSize = contents.size();
        header.crc = Crc16(0, contents);
        write(MakeLzhHeader(header) + contents + std::string(1, 0));
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_TRUE(read(out / path) == (isTakenOut ? data : contents));
        if (!isTakenOut) continue;
        EXPECT_FALSE(fs::exists(out / "__MACOSX"));
        // The rest is written as a file of its own when --all asks for it, and when there is none
        // no such file may appear.
        EXPECT_EQ(run('x', {}, {"--all"}), ArcDone) << failures();
        const fs::path beside = out / "__MACOSX/._b.txt";
        EXPECT_EQ(fs::exists(beside) ? read(beside) : "",
                  rest.empty() ? "" : besideHeader + "TEXTttxt" + std::string(24, 0) + rest);
        command.targets = {"renamed"};
        // After this the name in the frame differs from the entry's. That alone must not keep the
        // data from being taken out, as the new name does not end in .bin.
        EXPECT_EQ(run('n', {{path}}), ArcDone) << failures();
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_TRUE(read(out / "renamed") == data);
    }
}

TEST_F(Lzh, NewNamesAreStoredLikeTheOldOnes) {
    write(oldArchive(EncodeText("表", 932)));  // two bytes, of which the second is a backslash
    ASSERT_EQ(list(), "表");
    put("能力.txt", "new");
    put("한국.txt", "in no Japanese code page");
    put("memo", "gets a Japanese name later");
    // Page 932 comes from the one old entry. The Korean name cannot be written in it and still has
    // to be listed correctly.
    ASSERT_EQ(run('a', {{"能力.txt"}, {"한국.txt"}, {"docs/deep/日本語.txt"}, {"memo"}}), ArcDone) << failures();
    command.targets = {"予定", "覚書"};
    // memo was plain ASCII until now, so its new name must get the page from the archive, not from
    // its own old header.
    ASSERT_EQ(run('n', {{"表"}, {"memo"}}), ArcDone) << failures();
    EXPECT_EQ(list(), "予定 能力.txt 한국.txt docs/deep/日本語.txt 覚書");
    for (const char* name : {"予定", "能力.txt", "日本語.txt", "覚書"})
        EXPECT_NE(read(archive).find(EncodeText(name, 932)), std::string::npos) << name;
}

// Programs of DOS know no mark, and would show a changed entry in a folder of its own.
TEST_F(Lzh, NewNamesAreStoredInTheForeignPageThatTheUserHasChosen) {
    constexpr int russian = 866, ofWindows = 1251;  // in which "я" would part a folder's name
    static int chosen;
    host.codePage = [](void*, const char*, size_t) { return chosen; };
    fs::create_directory(source / "моя");
    for (const int page : {russian, ofWindows}) {
        chosen = page;
        // Both turns use the same path, so the page remembered for it must go before the other one
        // is chosen.
        ForgetNameCodePage(archive);
        write(oldArchive(EncodeText("Словарь.txt", chosen)));
        put("Словарь.txt", "new");
        put("моя/Рыба.txt", "new");
        ASSERT_EQ(run('a', {{"Словарь.txt"}, {"моя/Рыба.txt"}}), ArcDone) << failures();
        EXPECT_EQ(list(), "Словарь.txt моя/Рыба.txt");
        EXPECT_NE(read(archive).find(EncodeText("Словарь", chosen)), std::string::npos);
        // In page 1251 "я" is the byte 0xFF, which separates folders in LZH names. The name in моя
        // must then be stored otherwise, so its bytes in that page may not be found.
        EXPECT_EQ(read(archive).find(EncodeText("Рыба", chosen)) != std::string::npos, chosen == russian);
    }
}

TEST_F(Lzh, ArchivesInPrograms) {
    ASSERT_EQ(create(), ArcDone);
    // The "#!" in front marks a script, so the 700,000 bytes are not taken for damaged members
    // although the file is named .lzh.
    const std::string bare = read(archive), program = "#!/bin/sh\n" + std::string(700'000, '#') + "\n";
    write(program + bare);
    EXPECT_EQ(list(), allNames);
    put("more", "more");
    EXPECT_EQ(run('a', {{"more"}}), ArcDone) << failures();
    EXPECT_TRUE(read(archive).starts_with(program));
    EXPECT_EQ(run('d', {{"more"}}), ArcDone) << failures();
    EXPECT_EQ(run('j'), ArcDone) << failures();
    // Adding and deleting an entry and then dropping the program must lead back to the very same
    // bytes.
    EXPECT_TRUE(read(archive) == bare);
}
