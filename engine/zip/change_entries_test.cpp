/*
 * Builds small ZIP archives, many with odd flags, names or fields, runs the letters of commands on
 * them through the ZIP handler, and compares what is in them afterwards with plain strings. A test
 * writes the archive, sets fields of the shared command and calls run; those fields stay set for
 * later runs of the same test. Several tests also hand the result to unzip or 7z, because an
 * engine that reads its own output proves little about other programs; both must be installed.
 * Callbacks in the host answer the questions to the user, and share texts with the test through
 * static variables, since a plain function pointer allows no captures.
 */
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <utility>

#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/codecs/coders.h"
#include "engine/frontend/name_code_page.h"
#include "engine/zip/reader.h"
#include "engine/zip/zip_handler.h"
#include "engine/zip/zip_maker.h"

namespace fs = std::filesystem;

namespace {

class ZipChange : public FolderTest {
protected:
    ZipChange() { command.archive = folder / "a.zip"; }

    void write(const std::vector<MadeEntry>& entries, const std::string& comment = {}) const {
        std::ofstream(command.archive, std::ios::binary) << makeZip(entries, comment).all();
    }
    int run(char letter) {
        command.letter = letter;
        result = {};
        ArcFile file;
        file.path = command.archive;
        // The stamp is taken for every run, as the run before may have written the archive anew.
        EngineRun run(command, &host, result, {.path = command.archive, .stamp = fileStamp(command.archive)});
        return zipHandler.run(run);
    }
    // Path and contents of each entry.
    std::string seen() const {
        // Names are shown as the bytes that the directory stores, not decoded, and entries that
        // lists hide are included. Trouble ends up in the text as "unreadable" or "bad", so that a
        // comparison fails and shows it.
        ZipDirectory directory;
        std::error_code reason;
        if (!directory.open(command.archive, reason) || !directory.read([] { return false; })) return "unreadable";
        ZipReader reader(directory);
        std::string_view rest = directory.headers(), contents;
        ZipEntry entry;
        std::string text;
        while (directory.next(rest, entry)) {
            if (!text.empty()) text += ' ';
            text += entry.rawName;
            if (entry.isFolder()) continue;
            const ZipState state = reader.contents(entry, directory.dataEnd(), contents);
            text.append("=").append(state == ZipState::Good ? contents : "bad");
        }
        return text;
    }
    bool pleasesOthers() const {
        // The quotes keep the shell from splitting the path. Both programs must answer 0, so their
        // warnings count as failures, too.
        const std::string quoted = "'" + command.archive + "'";
        return std::system(("unzip -tqq " + quoted + " && 7z t " + quoted + " >/dev/null").c_str()) == 0;
    }

    ArcCommand command;
    ZelborHost host{sizeof(ZelborHost)};
    ArcResult result;
};

}  // namespace

TEST_F(ZipChange, RenamesAndMoves) {
    // The order matters: two entries are called "f", and the cases tell them apart by their
    // indexes 4 and 5.
    const std::vector<MadeEntry> entries = {
        {"d/", ""},     {"d/x", "1", 8, 0, 3 << 8 | 20, 0100644u << 16, 0x58A66800, {}, {}, {}, {}, true},
        {"d/e/y", "2"}, {"dx", "3"},
        {"f", "4"},     {"f", "5"}};
    const std::string before = "d/ d/x=1 d/e/y=2 dx=3 f=4 f=5";
    constexpr auto Tree = ArcName::Tree, Entry = ArcName::Entry;
    // Where two trees match, the deeper one wins: with "d" to "a" and "d/e" to "b", "d/e/y"
    // becomes "b/y". "dx" and "d/x" can swap their names, as both become free in the same run. The
    // archive must stay as it was when a name is taken under Ask, when a file would replace a
    // folder, when a folder would move into itself, and for "../up" or a pattern with one target.
    const struct {
        std::vector<ArcName> names;
        std::vector<std::string> targets;
        Overwrite rule;
        int code;
        std::string after;
    } cases[] = {
        {{{"dx"}}, {"日本.txt"}, Overwrite::Ask, ArcDone, "d/ d/x=1 d/e/y=2 日本.txt=3 f=4 f=5"},
        {{{"d", Tree}},
         {"new/place"},
         Overwrite::Ask,
         ArcDone,
         "new/place/ new/place/x=1 new/place/e/y=2 dx=3 f=4 f=5"},
        {{{"d", Tree}, {"d/e", Tree}}, {"a", "b"}, Overwrite::Ask, ArcDone, "a/ a/x=1 b/y=2 dx=3 f=4 f=5"},
        {{{"dx"}, {"d/x"}}, {"d/x", "dx"}, Overwrite::Ask, ArcDone, "d/ dx=1 d/e/y=2 d/x=3 f=4 f=5"},
        {{{"f", Entry, 5}}, {"g"}, Overwrite::Ask, ArcDone, "d/ d/x=1 d/e/y=2 dx=3 f=4 g=5"},
        {{{"f", Entry, 4}, {"f", Entry, 5}},
         {"g/f", "g/f"},
         Overwrite::Ask,
         ArcDone,
         "d/ d/x=1 d/e/y=2 dx=3 g/f=4 g/f=5"},
        {{{"dx"}}, {"d/x"}, Overwrite::Ask, ArcSomeFailed, before},
        {{{"dx"}}, {"d/x"}, Overwrite::All, ArcDone, "d/ d/e/y=2 d/x=3 f=4 f=5"},
        {{{"dx"}}, {"d"}, Overwrite::All, ArcSomeFailed, before},
        {{{"d", Tree}}, {"d/e/z"}, Overwrite::All, ArcSomeFailed, before},
        {{{"dx"}}, {"../up"}, Overwrite::All, ArcSomeFailed, before},
        {{{"d?"}}, {"q"}, Overwrite::All, ArcSomeFailed, before},
        {{{"dx"}}, {"dx"}, Overwrite::All, ArcNothingToDo, before},
    };
    for (const auto& each : cases) {
        write(entries, "kept");
        command.names = each.names;
        command.targets = each.targets;
        command.overwrite = each.rule;
        EXPECT_EQ(run('n'), each.code) << each.after;
        EXPECT_EQ(seen(), each.after);
        if (each.names.size() == 2) {
            EXPECT_TRUE(pleasesOthers());
        }
    }
}

// Lists don't show them, so nobody could delete them afterwards.
TEST_F(ZipChange, WhatMacsKeepBesideAFileIsDeletedWithIt) {
    // The companion of "d/a" is "__MACOSX/d/._a": the same path below __MACOSX, with "._" before
    // the last name. A folder has "__MACOSX/._d" and, for what is in it, "__MACOSX/d/".
    const std::vector<MadeEntry> entries = {
        {"d/", ""},   {"__MACOSX/._d", "D"},   {"__MACOSX/d/", ""}, {"d/a", "1"},         {"__MACOSX/d/._a", "A"},
        {"d/b", "2"}, {"__MACOSX/d/._b", "B"}, {"c", "3"},          {"__MACOSX/._c", "C"}};
    write(entries);
    command.names = {{"d/a"}};
    EXPECT_EQ(run('d'), ArcDone);
    EXPECT_EQ(seen(), "d/ __MACOSX/._d=D __MACOSX/d/ d/b=2 __MACOSX/d/._b=B c=3 __MACOSX/._c=C");
    // This goes on with the archive that the first run left. Deleting the whole folder takes its
    // own companion and that of "d/b" along.
    command.names = {{"d", ArcName::Tree}};
    EXPECT_EQ(run('d'), ArcDone);
    EXPECT_EQ(seen(), "c=3 __MACOSX/._c=C");

    // With the setting at 0 these are entries like others, so "__MACOSX/d/._a" outlives its file.
    WriteProfileInt({"Option", "SkipMacRes"}, 0);
    write(entries);
    command.names = {{"d/a"}};
    EXPECT_EQ(run('d'), ArcDone);
    EXPECT_EQ(seen(), "d/ __MACOSX/._d=D __MACOSX/d/ __MACOSX/d/._a=A d/b=2 __MACOSX/d/._b=B c=3 __MACOSX/._c=C");
    // Tests that expect companions to follow their files, such as the next one, need the setting
    // at 1.
    WriteProfileInt({"Option", "SkipMacRes"}, 1);
}

TEST_F(ZipChange, WhatMacsKeepBesideAFileGetsItsNewNameToo) {
    write({{"d/", ""},
           {"__MACOSX/._d", "D"},
           {"__MACOSX/d/", ""},
           {"d/a", "1"},
           {"__MACOSX/d/._a", "A"},
           {"b", "2"},
           {"__MACOSX/._b", "B"},
           {"c", "3"},
           {"__MACOSX/._c", "C"}});
    // "b" and "c" swap their names, so their companions have to swap as well; done one after the
    // other, one would land on the other.
    command.names = {{"d", ArcName::Tree}, {"b"}, {"c"}};
    command.targets = {"e", "c", "b"};
    EXPECT_EQ(run('n'), ArcDone);
    // The four are "d/", "d/a", "b" and "c". The five entries below __MACOSX move along uncounted.
    EXPECT_EQ(result.files + result.folders, 4u) << "only what lists show";
    EXPECT_EQ(seen(), "e/ __MACOSX/._e=D __MACOSX/e/ e/a=1 __MACOSX/e/._a=A c=2 __MACOSX/._c=B b=3 __MACOSX/._b=C");
    // The "b" that is replaced here is the former "c". It goes together with its companion "C",
    // and the moved file brings "A" with it.
    command.names = {{"e/a"}};
    command.targets = {"b"};
    command.overwrite = Overwrite::All;
    EXPECT_EQ(run('n'), ArcDone);
    EXPECT_EQ(seen(), "e/ __MACOSX/._e=D __MACOSX/e/ b=1 __MACOSX/._b=A c=2 __MACOSX/._c=B") << "in place of b's";

    write(
        {{"a", "1"}, {"d/", ""}, {"d/a", "2"}, {"d/e/", ""}, {"e/", ""}, {"__MACOSX/._a", "A"}, {"__MACOSX/._e", "E"}});
    // Overwrite::All still holds from above. "d/a" has no companion, so the one of the replaced
    // "a" must go, or it would be taken for the new file's. The folders "d/e/" and "e/" become
    // one, which keeps its companion.
    command.names = {{"d/a"}, {"d/e", ArcName::Tree}};
    command.targets = {"a", "e"};
    EXPECT_EQ(run('n'), ArcDone);
    EXPECT_EQ(seen(), "d/ a=2 e/ __MACOSX/._e=E") << "a's was of another file, but the folder is still there";
}

TEST_F(ZipChange, EntriesOfAndroidProgramsStayAligned) {
    command.archive = folder / "a.apk";
    MadeEntry program{"lib/a.so", "program"}, numbers{"arsc", "numbers"};
    // The header and data of "x" take 30 + 1 + 1 = 32 bytes, the header of this entry 30 + 8, and
    // 70 + 4026 = 4096. The data of "numbers" then starts at 4096 + 7 + 30 + 4 + 3 = 4140, a
    // multiple of 4.
    program.extra = std::string(4026, '\0');  // up to the next page
    numbers.extra = std::string(3, '\0');
    write({{"x", "1"}, program, numbers});
    std::string name = "x";
    // Each new name moves all that follows: the first by 16 bytes, the second back by 16, the
    // third by one. exchange hands over the present name and remembers the next one for the
    // following round.
    for (const char* next : {"of another length", "b", "bc"}) {
        command.names = {{std::exchange(name, next)}};
        command.targets = {next};
        EXPECT_EQ(run('n'), ArcDone);
        const std::string bytes = read(command.archive);
        EXPECT_EQ(bytes.find("program") % 4096, 0u) << next;
        EXPECT_EQ(bytes.find("numbers") % 4, 0u) << next;
        // Padding has to be made anew each time. If it were added to the old padding, the archive
        // would grow by about a page with each round.
        EXPECT_LT(bytes.size(), 9000u);
        EXPECT_TRUE(pleasesOthers());
    }
}

TEST_F(ZipChange, ChangesAttributesAndTimes) {
    MadeEntry fromMac{"d/x", "1"};
    // An old Unix field: "UX", the length 8, and two times of four bytes, here "read" and "save".
    // Left in place, it would go on telling the old time beside the changed one.
    fromMac.extra = std::string("UX\x8\0readsave", 12);
    write({{"d/", ""}, fromMac, {"y", "2"}});
    command.names = {{"d", ArcName::Tree}};
    command.change = EntryChange{AttributeReadOnly | AttributeHidden, FromUnixTime(1'600'000'001), std::nullopt};
    EXPECT_EQ(run('A'), ArcDone);
    EXPECT_EQ(seen(), "d/ d/x=1 y=2");
    ZipDirectory directory;
    std::error_code reason;
    ASSERT_TRUE(directory.open(command.archive, reason) && directory.read([] { return false; }));
    std::string_view rest = directory.headers();
    ZipEntry entry;
    ZipTimes times;
    uint8_t kind = 0;
    // The first call passes over "d/", the second stops at "d/x".
    ASSERT_TRUE(directory.next(rest, entry) && directory.next(rest, entry));
    // 1 is read-only and 2 is hidden; the mask leaves out the bits that don't matter here. In the
    // mode, read-only takes the write bits away, from 0100644 to 0100444.
    EXPECT_EQ(entry.external & 0x27, 3u);
    EXPECT_EQ(entry.mode(), 0100444u);
    // DOS times go in steps of two seconds, so the odd second shows that the exact time is stored
    // as well.
    EXPECT_EQ(times.written(entry, kind), FromUnixTime(1'600'000'001));
    EXPECT_FALSE(FindZipField(entry.extra, ZipField::OldUnix));
    // "y" was not selected and must have kept its mode and its time.
    ASSERT_TRUE(directory.next(rest, entry));
    EXPECT_EQ(entry.mode(), 0100644u);
    EXPECT_EQ(times.written(entry, kind), FromDosTime(0x58A66800));
}

TEST_F(ZipChange, ConvertsNames) {
    // In page 932 the second byte of this letter is 0x5C, the backslash. Code that looks for
    // separators before it decodes the name would split it there.
    const std::string old = EncodeText("表.txt", 932);
    write({{old, "1", 0, 0, 20, 0x20},
           {"é", "2", 0, ZipFlagUtf8},
           {"doc.txt", "3"},
           {"doc.txt", "4"},
           {"表.txt", "5", 0, ZipFlagUtf8}});
    EXPECT_EQ(run('U'), ArcDone);
    // The first entry gets its name although a later one, already marked as UTF-8, had the same;
    // it is the later one that becomes a copy.
    EXPECT_EQ(seen(), "表.txt=1 é=2 doc.txt=3 doc - copy.txt=4 表 - copy.txt=5");
    // Converted names are marked and differ from each other, so a second run finds nothing to
    // change.
    EXPECT_EQ(run('U'), ArcNothingToDo);
    EXPECT_TRUE(pleasesOthers());
    EXPECT_EQ(std::system(("LC_ALL=C.UTF-8 unzip -p '" + command.archive + "' 表.txt | grep -qx 1").c_str()), 0);
}

// Who answers the question for the page with the usual one, though it does not read all names, can still choose
// another.
TEST_F(ZipChange, ConvertsNoNamesThatAWrongPageSeemsToRead) {
    constexpr int japanese = 932, western = 1252;
    host.codePage = [](void*, const char*, size_t) { return japanese; };
    // Page 932 cannot read the second name: the closing quote is 0x94, which begins a letter of
    // two bytes there, and the dot behind it cannot end one. In the first name, the bytes of "ñ"
    // and "o" do fit together as such a letter.
    const std::string spanish = EncodeText("Señor.txt", western), quoted = EncodeText("“a”.txt", western);
    write({{spanish, "1"}, {quoted, "2"}});
    EXPECT_EQ(run('U'), ArcSomeFailed);
    // Both keep their bytes, also the one that the page seems to read.
    EXPECT_EQ(seen(), spanish + "=1 " + quoted + "=2");
    write({{EncodeText("まとめ.txt", japanese), "1"}, {quoted, "2"}});
    EXPECT_EQ(run('U'), ArcSomeFailed);
    // The Japanese name is converted although the page fails on the other one, as it doesn't count
    // as guessed.
    EXPECT_EQ(seen(), "まとめ.txt=1 " + quoted + "=2") << "a foreign file among Japanese ones";
    write({{EncodeText("目录.txt", 936), "1"}, {EncodeText("说明.txt", 936), "2"}});
    EXPECT_EQ(run('U'), ArcSomeFailed);
    // The page chosen for an archive is remembered, so the new answer counts only once that is
    // forgotten.
    ForgetNameCodePage(command.archive);
    host.codePage = [](void*, const char*, size_t) { return 936; };
    EXPECT_EQ(run('U'), ArcDone);
    EXPECT_EQ(seen(), "目录.txt=1 说明.txt=2") << "though the first could be UTF-8 as well";
}

TEST_F(ZipChange, OthersReadNamesWhoseHeadersHadOnlyLongNumbers) {
    const std::string place = ByteWriter().u16(ZipField::Zip64).u16(8).u64(0).bytes;
    MadeEntry entry{"表.txt", "1", 0, ZipFlagUtf8, Zip64Version, 0, 0x58A66800, place};
    // This value in the directory sends readers to the Zip64 field for the place of the header.
    // The field says 0, as the entry stands first.
    entry.headerAt = UINT32_MAX;
    command.names = {{"b"}};
    command.password = "pass";
    for (const std::string letters : {"d", "ED", "F"}) {  // also when it was encrypted for a while, or repaired
        write({entry, {"b", "2"}});
        constexpr size_t endRecord = 22;
        // Without a comment the end record has 22 bytes. Cutting it off leaves an archive that has
        // to be repaired, and the result of that goes into a file of its own.
        if (letters == "F") fs::resize_file(command.archive, fs::file_size(command.archive) - endRecord);
        for (const char letter : letters) ASSERT_EQ(run(letter), ArcDone) << letter;
        const fs::path changed = folder / (letters == "F" ? "a_repaired.zip" : "a.zip");
        const std::string reading = "LC_ALL=C.UTF-8 unzip -p '" + changed.native() + "' 表.txt | grep -qx 1";
        EXPECT_EQ(std::system(reading.c_str()), 0) << letters;
    }
}

TEST_F(ZipChange, CommentsAreInTheCodePageOfTheNames) {
    constexpr int chinese = 936;
    MadeEntry entry{EncodeText("说明.txt", chinese), "1"};
    entry.comment = EncodeText("注释", chinese);  // would be Japanese letters, too
    write({entry}, EncodeText("注释", chinese));
    host.codePage = [](void*, const char*, size_t) { return chinese; };
    static std::string shown;
    host.comment = [](void*, const char* old, char* room, size_t size) -> int {
        shown = old;
        // copy returns how many bytes it wrote, so the same statement puts the 0 behind them; size
        // - 1 leaves room for it.
        if (room) room[shown.copy(room, size - 1)] = 0;
        return ZelborYes;
    };
    EXPECT_EQ(run('c'), ArcNothingToDo);
    EXPECT_EQ(shown, "注释");
    EXPECT_EQ(run('U'), ArcDone);
    EXPECT_EQ(seen(), "说明.txt=1");
    // The comment has to become UTF-8 together with the names: once they are converted, nothing in
    // them tells its page any more.
    EXPECT_NE(read(command.archive).find("注释"), std::string::npos);
}

// As on the CDs of old magazines: the names are plain, and only the comment has letters of its country.
TEST_F(ZipChange, EditingAForeignCommentKeepsItsLetters) {
    constexpr int western = 850, westernWindows = 1252, russian = 866, japanese = 932;
    // The name is plain ASCII and no host.codePage is set, so the page has to be found from the
    // bytes of the comment alone.
    const std::pair<std::string, int> comments[] = {
        {"Shareware März 1998\r\nPrüfversion", western},
        {"Größe und Schlüssel für Windows", westernWindows},
        {"Версия программы", russian},
        {"Версия1.0 новой программы", russian},
        {"月刊ＤＯＳ／Ｖ 5月号\r\n転載自由 Ver1.0", japanese},
        {"ﾌﾘｰｿﾌﾄ Ver.2", japanese},
        {"1）LHA.EXE\r\n2）PKUNZIP.EXE", japanese},
        {"DOS/V､PC-98", japanese},
    };
    static std::string shown;
    host.comment = [](void*, const char* old, char* room, size_t size) -> int {
        shown = old;
        const std::string longer = shown + " (2027)";
        room[longer.copy(room, size - 1)] = 0;
        return ZelborYes;
    };
    for (const auto& [comment, page] : comments) {
        write({{"a.txt", "1"}}, EncodeText(comment, page));
        EXPECT_EQ(run('c'), ArcDone);
        EXPECT_EQ(shown, comment);
        // The second round shows what the first one stored, so letters lost in writing would be
        // noticed here.
        EXPECT_EQ(run('c'), ArcDone);
        EXPECT_EQ(shown, comment + " (2027)");
    }
}

// Data that everybody can read though the headers call it encrypted; with and without what encryption adds.
TEST_F(ZipChange, DecryptsWhatOnlyClaimsToBeEncrypted) {
    TextSink packed;
    const auto encoder = MakeEncoder(StreamCoding::Xz, packed, {});
    ASSERT_TRUE(encoder->write("text") && encoder->finish());
    MadeEntry entry{"f", packed.text, 95, ZipFlagEncrypted};
    // Size and checksum are those of the unpacked text, as in a sound entry, though contents holds
    // packed bytes.
    entry.size = 4;
    entry.crc = Crc32(0, "text");
    MadeEntry old = entry, aes = entry;
    old.contents = std::string(ZipCryptoHeadSize, '?') + packed.text;
    // The layout of AES entries: salt, password verifier, data, and ten bytes of authentication
    // code. The question marks only fill the places.
    aes.contents = std::string(ZipAesSaltSize(3) + ZipAesVerifierSize, '?') + packed.text + std::string(10, '?');
    aes.method = ZipMethodAes;
    // The method of the entry now says AES, so this field has to name the real one: 0x5F is 95,
    // the Xz of the entry above.
    aes.extra = std::string("\x01\x99\7\0\2\0AE\3\x5F\0", 11);
    for (const MadeEntry& each : {entry, old, aes}) {
        write({each});
        EXPECT_EQ(run('t'), ArcDone);
        EXPECT_NE(result.log.find(GetText(Str::WrongXzEncryptionRepairHint)), std::string::npos);
        EXPECT_EQ(run('D'), ArcDone);
        EXPECT_EQ(run('t'), ArcDone);
        EXPECT_NE(result.log.find(GetText(Str::NoErrors)), std::string::npos);
        EXPECT_EQ(seen(), "f=text");
        EXPECT_EQ(std::system(("7z t '" + command.archive + "' >/dev/null").c_str()), 0);
    }
}

TEST_F(ZipChange, KeepsWhatStandsBehindTheArchive) {
    host.comment = [](void*, const char*, char* room, size_t size) -> int {
        // The answer is the comment "c"; size > 0 makes the return value 1, which stands for yes.
        return room[1] = 0, *room = 'c', size > 0;
    };
    write({{"x", "1"}, {"y", "2"}}, "old");
    // Appended behind the end record and its comment, where a reader that expects the record at
    // the very end of the file would miss it.
    std::ofstream(command.archive, std::ios::app) << "of another program";
    command.names = {{.path = "x"}};
    for (const char letter : {'d', 'c'}) {
        EXPECT_EQ(run(letter), ArcDone);
        std::ifstream file(command.archive, std::ios::binary);
        const std::string bytes(std::istreambuf_iterator<char>(file), {});
        EXPECT_TRUE(bytes.ends_with("of another program")) << letter;
        EXPECT_EQ(seen(), "y=2");
    }
}

TEST_F(ZipChange, AProgramWithoutEntriesStays) {
    // A program followed by nothing but an end record. With no entries to keep, its bytes could
    // easily be lost when the first one is added.
    std::ofstream(command.archive, std::ios::binary) << "program" << makeZip({}).end;
    command.names = {{"new", ArcName::NewFile}};
    EXPECT_EQ(run('a'), ArcDone);
    EXPECT_EQ(seen(), "new=");
    EXPECT_TRUE(read(command.archive).starts_with("programPK"));
}

TEST_F(ZipChange, EditsTheComment) {
    write({{"x", "1"}}, "old");
    static std::string answer, shown;
    answer = "新しい";
    host.comment = [](void*, const char* old, char* room, size_t size) -> int {
        shown = old;
        room[answer.copy(room, size - 1)] = 0;
        // An empty answer stands for a user who cancels.
        return answer.empty() ? ZelborCancel : ZelborYes;
    };
    EXPECT_EQ(run('c'), ArcDone);
    EXPECT_EQ(shown, "old");
    EXPECT_EQ(run('c'), ArcNothingToDo);
    EXPECT_EQ(shown, answer);
    // Longer than the 16-bit length of a ZIP comment can tell. The room offered to the callback
    // cuts it to 65,535 bytes, which the cancelled run below gets to see.
    answer = std::string(70'000, 'x');
    EXPECT_EQ(run('c'), ArcDone);
    answer.clear();
    EXPECT_EQ(run('c'), ArcCancelled);
    EXPECT_EQ(shown, std::string(65'535, 'x'));
    EXPECT_EQ(seen(), "x=1");
    EXPECT_TRUE(pleasesOthers());
}
