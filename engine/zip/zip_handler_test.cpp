/*
 * Tests the zip handler from outside: a test writes an archive, sends it through the handler's
 * list, run or check function, and compares the return code, the reported failures and the files
 * that come out. Most archives are built in memory from entries whose header fields can be set to
 * wrong values, and are then cut, joined or changed byte by byte. A second group has the programs
 * 7z and zip make archives of four sample files. Each run starts with an empty result, so the
 * failures seen are those of the latest run. Host callbacks are plain functions without captures,
 * so they share static variables with their tests.
 */
#include "engine/zip/zip_handler.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>

#include "common/archives/volumes.h"
#include "common/files/file_stamp.h"
#include "common/files/folders.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/refused_call.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/codecs/deflate.h"
#include "engine/codecs/zip_crypto.h"
#include "engine/frontend/name_code_page.h"
#include "engine/zip/passwords.h"
#include "engine/zip/zip_maker.h"

namespace fs = std::filesystem;

namespace {

// Holds its own copies of the texts, since the callback that fills it gets items that belong to
// the batch.
struct Listed {
    std::string path, method, link;
    ArcEntry facts;
};

// Gives each test an archive path and an empty output folder inside a folder of its own. A test
// may point archive to another file, as those for volumes do; list() and run() use whatever it
// holds at that moment.
class Zip : public FolderTest {
protected:
    void SetUp() override {
        archive = folder / "a.zip";
        out = folder / "out";
        fs::create_directory(out);
    }

    // The stream is a temporary, so the file is closed and complete when the statement ends.
    // Former contents are replaced.
    void write(const std::string& bytes) { std::ofstream(archive, std::ios::binary) << bytes; }
    // Runs a Python script with the archive's path as its argument.
    void python(const std::string& script) const {
        // This temporary stream is closed at the end of the statement, before Python opens the
        // script.
        std::ofstream(folder / "make.py") << "import sys, zipfile\n" << script;
        ASSERT_EQ(std::system(("python3 " + (folder / "make.py").string() + " " + archive.string()).c_str()), 0);
    }

    // Checks the return code itself and gives back the entries, so a caller that expects damage
    // passes the code it wants. Comments and failures are left in host callbacks and result.
    std::vector<Listed> list(int expected = ArcDone) {
        std::vector<Listed> entries;
        ArcCommand command;
        command.archive = archive;
        result = {};
        EngineRun run(command, &host, result);
        // The callback can't capture anything, because it is passed as a plain function; the
        // vector reaches it through the owner pointer.
        EntryBatch batch(run, &entries, [](void* owner, const ArcListItem* items, uint32_t count) {
            for (uint32_t i = 0; i < count; ++i) {
                const ArcListItem& item = items[i];
                static_cast<std::vector<Listed>*>(owner)->push_back(
                    {std::string(item.path), std::string(item.method), std::string(item.linkTarget), item.facts});
            }
            return 0;
        });
        EXPECT_EQ(zipHandler.list(run, batch), expected);
        // Brings the entries that the batch still holds to the callback; without it the end of the
        // list could be absent from the vector.
        batch.flush();
        return entries;
    }

    // Runs one command letter on the archive. Without names the command concerns the whole
    // archive.
    int run(char letter, std::vector<ArcName> names = {}) {
        ArcCommand command;
        command.letter = letter;
        command.archive = archive;
        command.outputFolder = out;
        command.names = std::move(names);
        // Many tests extract several times into the same folder, so files of an earlier run must
        // give way.
        command.overwrite = Overwrite::All;
        result = {};
        ArcFile found{.path = archive};
        found.stamp = fileStamp(archive);
        EngineRun run(command, &host, result, found);
        return zipHandler.run(run);
    }

    // Counts folders as well as files, at any depth.
    size_t filesOut() const {
        return std::distance(fs::recursive_directory_iterator(out), fs::recursive_directory_iterator());
    }

    fs::path archive, out;
    // The first member is the size of the struct. The callbacks stay null until a test sets them,
    // so by default nobody answers a question for a password or a volume.
    ZelborHost host{sizeof(ZelborHost)};
    ArcResult result;
};

// Builds one extra field: two bytes for the id, two for the length, then the value. field(1,
// "1234") is 8 bytes long.
std::string field(uint16_t id, const std::string& value) {
    ByteWriter out;
    return out.u16(id).u16(static_cast<uint16_t>(value.size())).text(value).bytes;
}

// Builds the field that carries a name in UTF-8: a version byte, the CRC of the name in the
// header, then the better name. The CRC ties it to that header name; with another one the field no
// longer applies.
std::string unicodeName(const std::string& raw, const std::string& name) {
    ByteWriter out;
    return field(0x7075, out.u8(1).u32(Crc32(0, raw)).text(name).bytes);
}

}  // namespace

TEST_F(Zip, ReadsNamesOfManyOrigins) {
    // In code page 932 the second byte of ソ, 表 and 能 is 0x5C, the backslash. Splitting the bytes
    // at backslashes before decoding would tear these names apart.
    const std::string old = EncodeText("ソ表/能.txt", 932), broken = "\xFF\xFE\x81.txt";
    const struct {
        // The values are given by position: name, contents, method, flags, system and version,
        // attributes, time, extra fields, size, CRC, place of the header, and whether the sizes
        // follow the data.
        MadeEntry entry;
        std::string path;
        // An entry is a folder here by a slash or a backslash at its end, or by the DOS attribute
        // 0x10. A backslash separates folders only where the system byte stands for DOS; in
        // "odd\name" it belongs to the name.
        bool folder;
    } cases[] = {
        {{"plain.txt", "x"}, "plain.txt", false},
        {{"日本/語.txt", "x", 0, ZipFlagUtf8}, "日本/語.txt", false},
        {{"é.txt", "x", 0, ZipFlagUtf8, 20}, "é.txt", false},
        {{old, "x", 0, 0, 20}, "ソ表/能.txt", false},
        {{EncodeText("表", 932), "", 0, 0, 20, 0}, "表", false},  // ends with the byte of a backslash
        {{broken, "x"}, broken, false},
        {{"a_.txt", "x", 0, 0, 20, 0, 0, unicodeName("a_.txt", "añ.txt")}, "añ.txt", false},
        {{"b_.txt", "x", 0, 0, 20, 0, 0, unicodeName("other", "bñ.txt")}, "b_.txt", false},
        {{"dir\\file.txt", "x", 0, 0, 20, 0x20}, "dir/file.txt", false},
        {{"日本\\空\\", "", 0, ZipFlagUtf8, 20, 0}, "日本/空", true},
        {{"odd\\name", "x"}, "odd\\name", false},
        {{"folder/", "", 0, 0, 3 << 8 | 20, 040755u << 16}, "folder", true},
        {{"dos folder", "", 0, 0, 20, 0x10}, "dos folder", true},
        {{"__MACOSX/._plain.txt", "x"}, "", false},
    };
    std::vector<MadeEntry> entries;
    for (const auto& each : cases) entries.push_back(each.entry);
    write(makeZip(entries).all());
    const std::vector<Listed> listed = list();
    // The last case is left out of a list without --all. It must stay the last one, because the
    // loop below pairs entries and cases by their index.
    ASSERT_EQ(listed.size(), std::size(cases) - 1);
    for (size_t i = 0; i < listed.size(); ++i) {
        EXPECT_EQ(listed[i].path, cases[i].path);
        EXPECT_EQ((listed[i].facts.kind & EntryFolder) != 0, cases[i].folder) << cases[i].path;
        // Holds only as long as nothing is left out before the entry, since left out entries are
        // counted too.
        EXPECT_EQ(listed[i].facts.archiveIndex, i);
    }
}

TEST_F(Zip, ReadsTimesAndKinds) {
    // The upper half, 0x58A6, is the date: 44 years after 1980, month 5, day 6. The lower half,
    // 0x6800, is 13:00:00. FileTime counts nanoseconds, hence the factor.
    const FileTime dos = FromDosTime(0x58A66800), nineHoursLater = dos + 9 * 3600 * int64_t{1'000'000'000};
    ByteWriter unixTime, lateTime, westernTime, earlyTime, oldTimes, windowsTimes;
    unixTime.u8(1).u32(1'700'000'001);
    // More than 2'147'483'647, so a reader that takes the number as signed would get a time before
    // 1970.
    lateTime.u8(1).u32(2'211'000'001);  // 2040
    earlyTime.u8(1).u32(86'400);
    // This older field has the access time first and the time of writing second, so 1'700'000'003
    // is the one expected below.
    oldTimes.u32(1'800'000'000).u32(1'700'000'003);
    // Four reserved bytes, then tag 1 with its length 24, which is three times of 8 bytes:
    // written, accessed, created. The access time is 1 so that mixing them up would show.
    windowsTimes.u32(0)
        .u16(1)
        .u16(24)
        .u64(ToWindowsTime(FromUnixTime(5, 100)))
        .u64(1)
        .u64(ToWindowsTime(FromUnixTime(3)));
    // Differs from the DOS time by exactly nine hours, as a difference of time zones would. This
    // field is believed, while the one of "stale", months away from its DOS time, is not.
    westernTime.u8(1).u32(static_cast<uint32_t>(nineHoursLater / 1'000'000'000));
    write(makeZip({{"dos", "x", 8},
                   {"unix", "x", 0, 0, 3 << 8 | 20, 0100755u << 16, 0x58A66800, field(0x5455, unixTime.bytes)},
                   {"stale", "x", 0, 0, 20, 0, 0x58A66800, field(0x5455, unixTime.bytes)},
                   {"windows", "x", 0, 0, 11 << 8 | 20, 0x21, 0x58A66800, field(0x000A, windowsTimes.bytes)},
                   {"link", "dos", 0, 0, 3 << 8 | 20, 0120777u << 16},
                   {"secret", "x", 99, 1, 20, 0, 0x58A66800, field(0x9901, std::string("\2\0AE\3\10\0", 7))},
                   {"late", "x", 0, 0, 3 << 8 | 20, 0100644u << 16, 0x78A66800, field(0x5455, lateTime.bytes)},
                   {"mac", "x", 0, 0, 3 << 8 | 21, 0100644u << 16, 0x58A66800, field(0x5855, oldTimes.bytes)},
                   {"both", "x", 0, 0, 3 << 8 | 21, 0100644u << 16, 0x58A66800,
                    field(0x5455, unixTime.bytes) + field(0x5855, oldTimes.bytes)},
                   {"west", "x", 0, 0, 20, 0, 0x58A66800, field(0x5455, westernTime.bytes)},
                   {"early", "x", 0, 0, 20, 0, 0x00210000, field(0x5455, earlyTime.bytes)}},
                  "a comment")
              .all());
    // Static, because the callback has no captures through which it could reach a local variable.
    static std::string shown;
    host.comment = [](void*, const char* text, char*, size_t) { return shown = text, 0; };
    const std::vector<Listed> listed = list();
    ASSERT_EQ(listed.size(), 11u);
    EXPECT_EQ(shown, "a comment");
    EXPECT_EQ(listed[0].facts.writeTime, dos);
    EXPECT_EQ(listed[0].method, "Deflate");
    EXPECT_EQ(listed[1].facts.writeTime, FromUnixTime(1'700'000'001));
    EXPECT_EQ(listed[1].facts.mode, 0100755u);
    // The entry was not made by a Unix system, and its extra time lies months before the DOS time,
    // so the DOS time counts.
    EXPECT_EQ(listed[2].facts.writeTime, dos);
    EXPECT_EQ(listed[3].facts.writeTime, FromUnixTime(5, 100));
    EXPECT_EQ(listed[3].facts.createTime, FromUnixTime(3));
    // The attributes were written as 0x21: 1 for read-only and 0x20 for archive.
    EXPECT_EQ(listed[3].facts.attributes, AttributeReadOnly | AttributeArchive);
    EXPECT_EQ(listed[4].link, "dos");
    // The header says method 99. The strength 3 and the true method 8 stand in field 0x9901, which
    // is built with an explicit length because it contains zero bytes.
    EXPECT_EQ(listed[5].method, "AES:256+Deflate");
    EXPECT_EQ(listed[5].facts.encryption, EncryptState::Strong);
    EXPECT_EQ(listed[6].facts.writeTime, FromUnixTime(2'211'000'001));
    EXPECT_EQ(listed[7].facts.writeTime, FromUnixTime(1'700'000'003));
    // This entry has both kinds of Unix field with different seconds; the newer kind, 0x5455,
    // wins.
    EXPECT_EQ(listed[8].facts.writeTime, FromUnixTime(1'700'000'001));
    EXPECT_EQ(listed[9].facts.writeTime, nineHoursLater);
    EXPECT_EQ(listed[10].facts.writeTime, FromUnixTime(86'400)) << "DOS times begin in 1980";
}

TEST_F(Zip, ExtractsNamesAsStoredWithModesAndLinks) {
    const std::map<std::string, std::string> files = {
        {"\"quoted\" 'name'", "1"},         {"line\nbreak", "22"}, {"*?", ""},
        {"-rf", std::string(100'000, 'x')}, {"\xFF\x01", "5"},     {"d/e/f", "6"}};
    // The link stands before the file it leads to, so it has to be made while its target doesn't
    // exist yet.
    std::vector<MadeEntry> entries = {{"d/link", "e/f", 0, 0, 3 << 8 | 20, 0120777u << 16}};
    for (const auto& [name, contents] : files) entries.push_back({name, contents, 8});
    entries.push_back({"run.sh", "#!/bin/sh", 0, 0, 3 << 8 | 20, 0100755u << 16});
    // The mode says named pipe. An ordinary file with ordinary permissions is expected, not a pipe
    // that would block whoever opens it.
    entries.push_back({"piped", "x", 0, 0, 3 << 8 | 20, 0010600u << 16});
    // Followed literally from the output folder, this goes up to the test folder, into out again,
    // then up twice, and ends beside the test folder.
    entries.push_back({"../out/../../up", "x"});
    write(makeZip(entries).all());
    run('x');
    for (const auto& [name, contents] : files) EXPECT_EQ(read(out / name), contents) << name;
    EXPECT_EQ(fs::read_symlink(out / "d/link"), "e/f");
    struct stat status {};
    ASSERT_EQ(stat((out / "run.sh").c_str(), &status), 0);
    EXPECT_TRUE(status.st_mode & S_IXUSR);
    // "*?" was stored without a mode, so it shows which permissions an entry gets that asks for
    // none.
    EXPECT_EQ(fs::status(out / "piped").permissions(), fs::status(out / "*?").permissions());
    // No time was given for this entry, so the one that MadeEntry fills in by itself is expected.
    EXPECT_EQ(FromUnixTime(status.st_mtim.tv_sec), FromDosTime(0x58A66800));
    // Looks in both places that a name with too many ".." could reach.
    EXPECT_FALSE(fs::exists(folder / "up") || fs::exists(folder.parent_path() / "up"));
}

TEST_F(Zip, LinksLeadToNamesThatWereComposed) {
    ASSERT_TRUE(WriteProfileInt({"Option", "NfdToNfc"}, 1));
    // か followed by a combining voiced mark. With the setting above, the file is written as the
    // single letter が.
    const std::string decomposed = "か\u3099";
    write(makeZip({{decomposed, "text"}, {"link", decomposed, 0, 0, 3 << 8 | 20, 0120777u << 16}}).all());
    EXPECT_EQ(run('x'), ArcDone);
    EXPECT_EQ(read(out / "が"), "text");
    // Reading follows the link. This works only if the target in the link is composed in the same
    // way as the name of the file.
    EXPECT_EQ(read(out / "link"), "text");
}

TEST_F(Zip, ExtractsEntriesWithoutANameAndLinksOfWindows) {
    constexpr uint16_t onWindows = 20;
    // 0x400 marks a reparse point and 0x20 is the archive attribute.
    constexpr uint32_t reparsePoint = 0x420;
    write(makeZip({{.name = "", .contents = "piped"},
                   {.name = "d/link", .contents = "..\\a", .madeBy = onWindows, .external = reparsePoint},
                   {.name = "in the cloud", .contents = "two\nlines", .madeBy = onWindows, .external = reparsePoint}})
              .all());
    // The target is listed with a slash instead of the backslash. The entry has index 1, so the
    // one without a name is listed as well.
    EXPECT_EQ(list().at(1).link, "../a");
    EXPECT_EQ(run('x'), ArcDone);
    // The link leads to "../a", so the entry without a name must have been written as "a", like
    // the archive without its extension.
    EXPECT_EQ(read(out / "d/link"), "piped");
    // Carries the same attribute as the link, but its two lines are no target, so it comes out as
    // a file.
    EXPECT_EQ(read(out / "in the cloud"), "two\nlines");
}

TEST_F(Zip, ReadsSmallAndLargeEntriesInTurn) {
    ASSERT_TRUE(WriteProfileInt({"Zip32", "DecCpuThread"}, 1));
    std::vector<MadeEntry> entries;
    // Small entries stand between large ones, so the reader has to change over each time and must
    // not mix up their order or contents.
    for (const size_t size : {900'000, 10, 5'000'000, 20, 700'000, 6'000'000, 30}) {
        // Uses the number of entries so far: the first one is "a" and stored, the second "b" and
        // deflated, and so on in turn.
        const char letter = static_cast<char>('a' + entries.size());
        entries.push_back(
            {std::string(1, letter), std::string(size, letter), static_cast<uint16_t>(entries.size() % 2 * 8)});
    }
    write(makeZip(entries).all());
    EXPECT_EQ(run('x'), ArcDone);
    // Compares inside EXPECT_TRUE so that a failure doesn't print megabytes.
    for (const MadeEntry& entry : entries) EXPECT_TRUE(read(out / entry.name) == entry.contents) << entry.name;
}

TEST_F(Zip, RefusesWhatIsNotRightAndLeavesNothingOfIt) {
    // One text of moderate and one of large size, since the wrong sizes and checks have to be
    // noticed for both.
    const std::string text(300'000, 'a'), big(6'000'000, 'b');
    const struct {
        const char* what;
        MadeEntry entry;
        // Applies to the cases that name no code: a wrong size or check sum counts as damaged
        // data.
        int code = ArcCrcErrors;
    } cases[] = {
        {"says less", {"f", text, 8, 0, 0, 0, 0, {}, 10}},
        {"says more", {"f", text, 8, 0, 0, 0, 0, {}, 400'000}},
        {"stored, says more", {"f", text, 0, 0, 0, 0, 0, {}, 400'000}},
        {"wrong check", {"f", text, 8, 0, 0, 0, 0, {}, {}, 1}},
        {"large, says less", {"f", big, 8, 0, 0, 0, 0, {}, 5'000'000}},
        {"large, says more", {"f", big, 8, 0, 0, 0, 0, {}, 4'000'000'000}},
        {"large, wrong check", {"f", big, 0, 0, 0, 0, 0, {}, {}, 1}},
        {"points nowhere", {"f", text, 0, 0, 0, 0, 0, {}, {}, {}, 0xFFFFFF0}, ArcSomeFailed},
        {"encrypted", {"f", text, 0, ZipFlagEncrypted}, ArcPasswordWrong},
        {"strongly encrypted", {"f", text, 0, ZipFlagEncrypted | ZipFlagStrong}, ArcSomeFailed},
        {"unknown method", {"f", text, 77}, ArcSomeFailed},
    };
    // The good entry in front shows that one bad entry doesn't stop the rest, and that the code
    // still reports it.
    for (const auto& each : cases) {
        write(makeZip({{"good", "good"}, each.entry}).all());
        EXPECT_EQ(run('t'), each.code) << each.what;
        EXPECT_EQ(run('x'), each.code) << each.what;
        // Each run clears the result, so this is the failure of extracting alone, not of the test
        // before it.
        ASSERT_EQ(result.failures.size(), 1u) << each.what;
        EXPECT_EQ(result.failures[0].path, "f") << each.what;
        EXPECT_FALSE(result.failures[0].reason.empty()) << each.what;
        // Only "good" remains: whatever was written of "f" before the error showed must be gone.
        // The folder is not emptied between the cases, so a leftover would be noticed in later
        // ones too.
        EXPECT_EQ(filesOut(), 1u) << each.what;
    }
}

TEST_F(Zip, RefusesEntriesThatShareTheirData) {
    const MadeEntry whole{"whole", std::string(100'000, 'x')};
    // The last value puts the header of "again" at 0, where the one of "whole" stands, so two
    // directory entries claim the same bytes.
    write(makeZip({whole, {"again", whole.contents, 0, 0, 0, 0, 0, {}, {}, {}, 0}, {"own", "x"}}).all());
    EXPECT_EQ(run('x'), ArcSomeFailed);
    // One of the two claims is refused; "own" has data of its own and causes no failure.
    EXPECT_EQ(result.failures.size(), 1u);
}

TEST_F(Zip, FindsTheDirectoryWhereverItStands) {
    const std::vector<MadeEntry> entries = {
        {"a", "1"}, {"b", std::string(5000, 'x'), 8, 0, 20, 0, 0x58A66800, {}, {}, {}, {}, true}, {"c/", ""}};
    // The parts can be joined in other ways than all() does: local holds the headers with their
    // data, central the directory, end the end record.
    const MadeZip plain = makeZip(entries);
    const std::string stub = "MZ" + std::string(200'000, 's');
    // The header says CRC 0, and the descriptor flag tells that the true one comes behind the
    // data.
    const MadeEntry sent = {.name = "b", .contents = std::string(5000, 'x'), .flags = ZipFlagDescriptor, .crc = 0};
    ByteWriter check;
    // The descriptor is 16 bytes long: mark, CRC, packed size and size. Both sizes are 5000,
    // because the entry is stored.
    check.u32(ZipDescriptorMark).u32(Crc32(0, sent.contents)).u32(5000).u32(5000);
    // Joined from local parts only, so the entries have to be found by walking from header to
    // header, across the descriptor.
    const std::string checkedLater = makeZip({{"a", "1"}, sent}).local + check.bytes + makeZip({{"c/", ""}}).local;
    std::string hit = plain.central;
    // The first name is one byte long, so the other 19 fall on the second header and destroy its
    // signature.
    hit.replace(ZipCentralSize, 20, 20, '\xF6');  // from the first name on into the second header
    const struct {
        const char* what;
        std::string bytes;
        int code;
    } cases[] = {
        {"plain", plain.all(), ArcDone},
        {"directory damaged", plain.local + hit + plain.end, ArcDamaged},
        {"a download that began anew", plain.local.substr(0, plain.local.size() - 9) + plain.all(), ArcDone},
        {"no directory, checks behind the data", checkedLater, ArcDamaged},
        {"comment with a mark", makeZip(entries, "see PK\5\6 there, and something behind it").all(), ArcDone},
        {"behind a program", stub + plain.all(), ArcDone},
        {"behind a program it counts", makeZip(entries, {}, stub).all(), ArcDone},
        {"something behind", plain.all() + std::string(300'000, 0), ArcDone},
        {"no end record", plain.local + plain.central, ArcDamaged},
        {"no directory", plain.local, ArcDamaged},
        {"directory cut out", plain.local + plain.end, ArcDamaged},
    };
    // The same three entries are expected from each arrangement. Only the code differs: ArcDamaged
    // where the directory is hurt, cut out or without its end record.
    for (const auto& each : cases) {
        write(each.bytes);
        const std::vector<Listed> listed = list(each.code);
        ASSERT_EQ(listed.size(), 3u) << each.what;
        EXPECT_EQ(listed[0].path, "a") << each.what;
        EXPECT_EQ(listed[1].facts.size, 5000) << each.what;
        EXPECT_EQ(run('x'), each.code) << each.what;
        EXPECT_EQ(read(out / "b"), std::string(5000, 'x')) << each.what;
    }
    // The inner archive is stored, so its own headers lie readable in the data. Without a
    // directory the search must step over them and find three entries, not six.
    write(makeZip({{"outer", "x"}, {"inner.zip", plain.all()}, {"lost", "x"}}).local);
    EXPECT_EQ(list(ArcDamaged).size(), 3u);
    // The inner archives have three, one and two entries, some with the name of an outer one, so
    // neither their number nor their names may settle which directory counts.
    for (const MadeZip& inner : {plain, makeZip({{"outer", "x"}}), makeZip({{"outer", "x"}, {"second", "x"}})}) {
        std::string inBlocks = inner.all();
        // Stored blocks of deflate have 5 bytes in front of their data. Five bytes put in here
        // move the inner directory away from where its end record says.
        inBlocks.insert(inner.local.size() - 1, "block");  // as deflate stores what it can't pack
        write(makeZip({{"outer", "x"}, {"inner.zip", inBlocks}, {"lost", "x"}}).local);
        const std::vector<Listed> listed = list(ArcDamaged);
        ASSERT_EQ(listed.size(), 3u);
        EXPECT_EQ(listed[0].path, "outer");
    }
    // The 20 bytes in between make each number for the place of the directory wrong by 20, yet the
    // list is expected without any damage.
    write(plain.local + "a page of the server" + plain.central + plain.end);
    EXPECT_EQ(list().size(), 3u);
    const MadeZip script = makeZip({{.name = "run.sh", .contents = "#!/bin/sh\n", .external = 0100755u << 16}});
    write(script.local + script.central);
    EXPECT_EQ(list(ArcDamaged).at(0).facts.mode, 0100755u) << "only the directory tells it";
    // An archive without entries is just an end record; that is an empty list, not a failure.
    write(makeZip({}).all());
    EXPECT_TRUE(list().empty());
    write(makeZip({{"only", "x"}}).all() + "behind");
    // Bytes behind the end don't prevent a change, and deleting the only entry leaves a valid
    // empty archive.
    EXPECT_EQ(run('d', {{"only"}}), ArcDone);
    EXPECT_TRUE(list().empty());
    const std::string joined = makeZip({{"first", "x"}}).all() + plain.all();
    write(joined);
    EXPECT_EQ(list().size(), 3u) << "of archives that were joined the last one counts";
    // Reading is possible, but changing is refused, with a reason that contains the word for
    // joined archives.
    EXPECT_NE(run('d', {{"a"}}), ArcDone);
    EXPECT_TRUE(read(archive) == joined) << "the other one would be lost";
    EXPECT_NE(result.failures.at(0).reason.find("結合"), std::string::npos);
    write("no archive at all");
    // Here list() ends before any entry is asked for, and OpenZip leaves the one failure.
    EXPECT_TRUE(list(ArcFailed).empty());
    EXPECT_EQ(result.failures.size(), 1u);
}

TEST_F(Zip, WhatADamagedDirectoryNamesStaysAsItIs) {
    // Some writers leave replaced entries in front.
    const std::string old = makeZip({{"a", "old"}}).local;
    // The third argument stands in front of everything, and the positions in the directory count
    // it. So the older "a" lies there without the directory naming it.
    const MadeZip plain = makeZip({{.name = "a", .contents = "1", .external = 0100755u << 16}, {"b", "2"}}, {}, old);
    std::string hit = plain.central;
    // The last "PK" in the directory begins the header of "b". Breaking it leaves "a" readable in
    // the directory while "b" has to be found by its local header.
    hit[hit.rfind("PK")] = 'x';
    // A signature record: the mark, the length 3 in two bytes and "own" make 9 bytes. The length
    // is given because one of them is zero.
    const std::string signature("PK\5\5\3\0own", 9);  // which some don't count as a part of the directory
    for (const std::string& central : {hit, plain.central + signature}) {
        write(plain.local + central + plain.end);
        const std::vector<Listed> listed = list(ArcDamaged);
        ASSERT_EQ(listed.size(), 2u);
        EXPECT_EQ(listed[0].facts.mode, 0100755u) << "only the directory tells it";
        EXPECT_EQ(run('x'), ArcDamaged);
        // "1" and not "old" proves that the replaced entry in front didn't come back when the
        // search went through the local headers.
        EXPECT_EQ(read(out / "a") + read(out / "b"), "12");
    }
}

TEST_F(Zip, EntriesMayFollowTheirDirectory) {
    const std::vector<MadeEntry> entries = {{"a", "1"}, {"b", std::string(5000, 'x'), 8}};
    const MadeZip plain = makeZip(entries);
    const std::string length(4, 0);  // of what Firefox reads ahead
    // The size of all that will stand in front of the entries: the four bytes, the directory and
    // one end record.
    const size_t before = length.size() + plain.central.size() + plain.end.size();
    // Zeros of that size in front make the positions in the directory right for the new order;
    // they are cut off again below.
    const MadeZip moved = makeZip(entries, {}, std::string(before, 0));
    std::string end = moved.end;
    // Bytes 16 to 19 of an end record tell where the directory begins. It now stands right behind
    // the four bytes.
    end.replace(16, 4, std::string("\4\0\0\0", 4));
    // The end record is written twice, behind the directory and at the end of the file, where
    // readers look for it.
    write(length + moved.central + end + moved.local.substr(before) + end);
    EXPECT_EQ(list().size(), 2u);
    EXPECT_EQ(run('x'), ArcDone);
    EXPECT_EQ(read(out / "b"), std::string(5000, 'x'));
    const std::string stored = read(archive);
    // Writing the archive anew would put the directory last, so the change is refused and the file
    // must stay as it was, byte for byte.
    EXPECT_NE(run('d', {{"a"}}), ArcDone);
    EXPECT_TRUE(read(archive) == stored) << "its order would be lost";
}

TEST_F(Zip, CutFilesGiveWhatIsThere) {
    const std::string text = "some text that takes its room in the archive";
    for (const bool sizesFollow : {false, true}) {
        std::vector<MadeEntry> entries = {{"a", text}, {"b", text, 8}, {"c", text}};
        // In the second round the sizes stand behind the data, so the local header can't tell
        // where a cut entry should end.
        for (MadeEntry& entry : entries) entry.sizesFollow = sizesFollow;
        const std::string whole = makeZip(entries).local;
        // Steps of 7 bytes, beginning with an empty file, let the cut fall into headers, names,
        // data and descriptors.
        for (size_t length = 0; length < whole.size(); length += 7) {
            write(whole.substr(0, length));
            const int code = run('x');
            EXPECT_NE(code, ArcDone) << length;
            ASSERT_FALSE(result.failures.empty()) << length;
            EXPECT_EQ(result.failures.back().path, archive) << "more may be lost than the entry that was cut";
            // What was extracted has to be whole. A shortened text must not stay behind, whichever
            // entry the cut has hit.
            for (const auto& file : fs::recursive_directory_iterator(out)) EXPECT_EQ(read(file), text);
        }
    }
}

TEST_F(Zip, ReadsLongArchives) {
    // 70'000 entries are more than the 16 bits of the plain end record can count, so the larger
    // record must be read. The last entry has 64-bit sizes although it is tiny.
    python(
        "with zipfile.ZipFile(sys.argv[1], 'w') as z:\n"
        "    for i in range(70000): z.writestr('%d/%d' % (i % 100, i), str(i))\n"
        "    with z.open('long', 'w', force_zip64=True) as f: f.write(b'long')\n");
    EXPECT_EQ(list().size(), 70'001u);
    EXPECT_EQ(run('t'), ArcDone);
    EXPECT_EQ(result.files, 70'001u);
    // Folder 42 holds the numbers that leave 42 when divided by 100, which are 700 of the 70'000.
    // With "long" that makes 701 files.
    EXPECT_EQ(run('x', {{"long"}, {"42", ArcName::Tree}}), ArcDone);
    EXPECT_EQ(result.files, 701u);
    EXPECT_EQ(read(out / "42/69942"), "69942");
    EXPECT_EQ(read(out / "long"), "long");
}

TEST_F(Zip, ADiskThatCannotBeReadIsNoDamage) {
    write(makeZip({{"a", "hello"}}).all());
    ZipDirectory directory;
    std::error_code reason;
    ASSERT_TRUE(directory.open(archive, reason) && directory.read([] { return false; }));
    std::string_view headers = directory.headers(), contents;
    ZipEntry entry;
    ASSERT_TRUE(directory.next(headers, entry));
    // No archive is named here: the directory was opened directly, and the run only serves the
    // passwords and the host.
    const ArcCommand command;
    EngineRun run(command, &host, result);
    ZipReader reader(directory);
    ZipPasswords passwords(run, reader);
    // The two ways to get at the data: at once as a view, or piece by piece through a callback
    // that returns true to go on.
    const std::function<ZipState()> roads[] = {
        [&] { return reader.contents(entry, directory.dataEnd(), contents); },
        [&] { return reader.stream(entry, directory.dataEnd(), [](std::string_view) { return true; }); }};
    for (const auto& read : roads) {
        // The refused call is a read of the disk, so the state must be Unreadable and not one that
        // blames the archive.
        RunWithRefusedCall(SYS_pread64, EIO,
                           [&] { EXPECT_EQ(passwords.read(entry, "a", read), ZipState::Unreadable); });
        // The same reader and entry work as soon as the call is allowed again, so the failure must
        // not be remembered.
        EXPECT_EQ(passwords.read(entry, "a", read), ZipState::Good);
    }
    EXPECT_EQ(ZipStateText(ZipState::Unreadable, entry), SystemErrorText(std::make_error_code(std::errc::io_error)));
}

TEST_F(Zip, ABadSectorHidesNoOtherEntries) {
    const std::string large(5000, 'x');
    write(makeZip({{"a", "hello"}, {"b", large}, {"c", "hello"}}).all());
    // Reads the directory anew on each call. A directory that can't be read counts as 0 entries.
    const auto countEntries = [](ZipDirectory& directory) {
        int count = 0;
        if (!directory.read([] { return false; })) return count;
        std::string_view headers = directory.headers();
        for (ZipEntry entry; directory.next(headers, entry);) ++count;
        return count;
    };
    // Both are opened before the file is shortened, so the second one meets a file that is smaller
    // than when it was opened.
    ZipDirectory inFront, atEnd;
    std::error_code reason;
    ASSERT_TRUE(inFront.open(archive, reason) && atEnd.open(archive, reason));
    // In the large entry: nothing comes of a piece that reaches into it.
    RunWithRefusedCall(
        SYS_pread64, EIO, [&] { EXPECT_EQ(countEntries(inFront), 3); }, large.size() / 2);
    // In the directory: reading stops there, as it does where a file has become shorter.
    fs::resize_file(archive, fs::file_size(archive) - 2 * ZipEndSize);
    EXPECT_EQ(countEntries(atEnd), 3);
}

// As macOS writes them: everything behind the first entry stands 4 GiB further than the numbers can say.
TEST_F(Zip, FindsEntriesBehindNumbersThatAreCut) {
    for (const uint16_t method : {ZipMethodStored, ZipMethodDeflate}) {
        MadeEntry first{"a", std::string(100, 'x'), method};
        // The contents are taken as they are. In the second round a hundred letters pass for
        // deflated data, which doesn't matter because "a" is never unpacked.
        first.isPacked = true;
        first.size = 100;
        const std::string bytes = makeZip({first, {"b", "second"}, {"c", "third", 8}}).all();
        // 30 bytes of header, 1 of name and 100 of data: 131.
        const size_t firstEnd = ZipLocalSize + 1 + first.contents.size();
        std::ofstream file(archive, std::ios::binary);
        file << bytes.substr(0, firstEnd);
        // Moving beyond the end leaves a gap that reads as zeros and on most file systems takes no
        // room on the disk.
        file.seekp(static_cast<std::streamoff>(firstEnd + ZipNumberEnd));
        file << bytes.substr(firstEnd);
        file.close();
        const std::vector<Listed> listed = list();
        ASSERT_EQ(listed.size(), 3u);
        // The headers say 100. Since the next entry begins 4 GiB later than that allows, the full
        // size is 100 + 2^32.
        EXPECT_EQ(listed[0].facts.size, 100 + (int64_t{1} << 32)) << method;
        EXPECT_EQ(listed[0].facts.packedSize, 100 + (int64_t{1} << 32)) << method;
        EXPECT_EQ(run('x', {{"b"}, {"c"}}), ArcDone);
        EXPECT_EQ(read(out / "b") + read(out / "c"), "secondthird");
        // The next method writes the same names, and old files would hide that nothing was
        // extracted.
        fs::remove_all(out);
    }
}

// The same for an entry that packs well: nothing but its data tells how long it is. A changed archive says so.
TEST_F(Zip, ReadsLongEntriesWhoseSizesAreCut) {
    constexpr uint64_t parts = 2100;
    const std::string part(Deflater::PartSize, 'x');
    Deflater packer(6, false);
    // Each part has the same contents, so one packed piece is repeated instead of packing
    // gigabytes.
    const std::string packedPart(packer.part(part, false));
    std::string packed;
    uint32_t crc = 0;
    for (uint64_t i = 0; i < parts; ++i) {
        // The last part is packed by itself with true, which ends the stream.
        packed += i + 1 < parts ? packedPart : packer.part(part, true);
        // Joins the CRC so far with the one of the next part, without going through the bytes of
        // both again.
        crc = JoinCrc32(crc, Crc32(0, part), part.size());
    }
    MadeEntry large{"large", packed, ZipMethodDeflate};
    large.isPacked = true;
    // Keeps what 32 bits can hold of the true size. The packed data is far below that limit, so
    // neither positions nor packed size hint at the loss.
    large.size = static_cast<uint32_t>(parts * part.size() - ZipNumberEnd);
    large.crc = crc;
    write(makeZip({large}).all());
    // Testing succeeds although the size in the header is 4 GiB less than what comes out.
    EXPECT_EQ(run('t'), ArcDone);

    // An empty entry in front, whose removal forces the archive to be written anew with the large
    // one copied.
    MadeEntry first{"a", ""};
    first.sizesFollow = true;
    const std::string bytes = makeZip({first, large}).all();
    // Header and name are 31 bytes. The gap follows at once, so the descriptor of "a" and the
    // header of "large" stand behind it.
    const size_t firstEnd = ZipLocalSize + 1;
    std::ofstream file(archive, std::ios::binary);
    file << bytes.substr(0, firstEnd);
    file.seekp(static_cast<std::streamoff>(firstEnd + ZipNumberEnd));
    file << bytes.substr(firstEnd);
    file.close();
    EXPECT_EQ(run('d', {{"a"}}), ArcDone);
    // The new archive must state the whole size, not the cut one that was copied from.
    EXPECT_EQ(list().at(0).facts.size, static_cast<int64_t>(parts * part.size()));
}

// Each of these ends leads to the same directory and would have megabytes read, which took an hour.
TEST_F(Zip, FalseEndsDoNotHoldItUp) {
    constexpr size_t length = 5'000'000;
    MadeEntry entry{"a", ""};
    // The position is wrong on purpose: the header stands at 0.
    entry.headerAt = 5;
    const MadeZip zip = makeZip({entry});
    std::string bytes = zip.local + zip.central + std::string(length / 5, '\0');
    while (bytes.size() < length) {
        // The distance from this record back to the directory. Each record thus points to the same
        // place, however far behind it stands.
        const auto size = static_cast<uint32_t>(bytes.size() - zip.local.size());
        // One record is 22 bytes, so about 180'000 of them fill the file. The comment length 1
        // doesn't fit what follows, except by chance.
        bytes += ByteWriter().u32(ZipEndMark).u32(0).u16(1).u16(1).u32(size).u32(0).u16(1).bytes;
    }
    write(bytes);
    EXPECT_EQ(list(ArcDamaged).size(), 1u);
}

TEST_F(Zip, VolumesThatWereJoinedGiveTheirEntries) {
    MadeEntry inSecond{"b", "second"};
    // The position counts from the start of its own volume, which is not where the entry stands in
    // the joined file.
    inSecond.headerAt = 3;
    MadeZip zip = makeZip({{"a", "first"}, inSecond}, {}, "PK\7\10");
    constexpr size_t volumeAt = 34;
    // Sets the volume of "b", the volume of the end record and the one where the directory begins
    // to 1, the second volume. The header starts 46 bytes before its name.
    zip.central[zip.central.rfind('b') - ZipCentralSize + volumeAt] = zip.end[4] = zip.end[6] = 1;
    write(zip.all());
    // The numbers don't fit a single file, hence ArcDamaged, but both entries have to come out.
    EXPECT_EQ(run('x'), ArcDamaged);
    EXPECT_EQ(read(out / "a") + read(out / "b"), "firstsecond");
}

TEST_F(Zip, OfTwoArchivesThatWereJoinedTheFirstIsMissed) {
    const std::string first = makeZip({{"a", "first"}}).all(), second = makeZip({{"b", "second"}}).all();
    write(first + second);
    // The last directory names "b" only. That an archive stands in front must be told, as its
    // entries are not extracted.
    for (const char letter : {'t', 'x'}) EXPECT_EQ(run(letter), ArcSomeFailed) << letter;
    EXPECT_EQ(read(out / "b"), "second");
    EXPECT_EQ(run('x', {{"b"}}), ArcDone) << "all that was wanted";
    // Half of the same archive in front is a broken beginning and nothing that is missed.
    write(first.substr(0, first.size() / 2) + first);
    EXPECT_EQ(run('t'), ArcDone) << "a download that began again";
}

TEST_F(Zip, AnArchiveBehindIsMissedWhenItsEndIsLostOrZerosStandBetween) {
    const std::string first = makeZip({{"a", "first"}}).all(), second = makeZip({{"b", "second"}}).all();
    // Fills up with zeros to 4096 bytes, as when an archive is copied in blocks.
    const std::string rest(4096 - first.size(), 0);
    // The second one has zeros before it; the first variant is whole, the other is cut in half and
    // so has lost its directory.
    for (const std::string& behind : {rest + second, second.substr(0, second.size() / 2)}) {
        write(first + behind);
        for (const char letter : {'t', 'x'}) EXPECT_EQ(run(letter), ArcSomeFailed) << letter;
        EXPECT_EQ(read(out / "a"), "first");
        EXPECT_EQ(run('x', {{"a"}}), ArcDone) << "all that was wanted";
    }
    // Other data behind the zeros is no archive, so nothing is reported.
    write(first + rest + "a file of another kind");
    EXPECT_EQ(run('t'), ArcDone);
}

TEST_F(Zip, TakesTheEntryThatIsMeant) {
    write(makeZip({{"same", "first"}, {"same", "second"}, {"other", "x"}}).all());
    // The third value is the index from the list, which tells entries of the same name apart.
    EXPECT_EQ(run('x', {{"same", ArcName::Entry, 0}}), ArcDone);
    EXPECT_EQ(read(out / "same"), "first");
    EXPECT_EQ(run('x', {{"same", ArcName::Entry, 1}}), ArcDone);
    EXPECT_EQ(read(out / "same"), "second");
    EXPECT_EQ(run('x', {{"missing"}}), ArcSomeFailed);
}

TEST_F(Zip, CancelLeavesNoHalfFile) {
    write(makeZip({{"large", std::string(50'000'000, 'x'), 8}}).all());
    // A result other than 0 from the progress callback cancels the run, here at its first call.
    host.position = [](void*, uint64_t) { return -1; };
    EXPECT_EQ(run('x'), ArcCancelled);
    // Not even a part of the large file may remain.
    EXPECT_EQ(filesOut(), 0u);
}

TEST_F(Zip, ChecksHeadersAndWritesATable) {
    const MadeZip sound = makeZip({{"file.txt", std::string(1000, 'x'), 8}, {"folder/", ""}});
    write(sound.all());
    ArcFile file;
    file.path = archive;
    uint16_t kind = 0;
    // 1 stands for sound headers; kind is then 0.
    EXPECT_EQ(zipHandler.check(file, kind), 1);
    EXPECT_EQ(run('l'), ArcDone);
    EXPECT_NE(result.log.find("2024/05/06 13:00:00 ---W  Deflate  "), std::string::npos) << result.log;
    EXPECT_NE(result.log.find("   2 files"), std::string::npos) << result.log;
    // A pair of position and new value for one byte. Putting 'P' at 0 changes nothing and serves
    // the cases that test the archive as it was made.
    const auto local = [](size_t at, char byte) { return std::pair(at, byte); };
    const std::vector<MadeEntry> streamed = {{"file.txt", std::string(1000, 'x'), 8, 0, 0, 0, 0, {}, {}, {}, {}, true}};
    // The descriptor is the last 16 bytes of the local part. The packed size stands 8 bytes into
    // it, behind the mark and the CRC.
    const size_t descriptorAt = makeZip(streamed).local.size() - 16;
    const struct {
        std::string bytes;
        std::pair<size_t, char> change;
        // In the local header 18 is the packed size, 22 the size, 26 the length of the name and 28
        // that of the extra fields. The name begins at 30.
        uint16_t kind;
    } cases[] = {
        {sound.all(), local(22, 1), 1},
        {sound.all(), local(18, 1), 2},
        {sound.all(), local(26, 7), 3},
        {sound.all(), local(ZipLocalSize, 'F'), 4},
        {sound.all(), local(0, 'X'), 6},
        {sound.all(), local(28, 99), 6},  // other fields that reach into the next entry
        {makeZip(streamed).all(), local(0, 'P'), 0},
        {makeZip(streamed).all(), local(descriptorAt + 8, 99), 10},
        {makeZip(streamed).all(), local(26, 7), 0x103},
        {makeZip({{"f", "x", 0, 0, 0, 0, 0, field(1, "1234")}}).all(), local(0, 'P'), 101},
    };
    for (const auto& each : cases) {
        std::string odd = each.bytes;
        odd[each.change.first] = each.change.second;
        write(odd);
        // 1 is expected only for kind 0. With an error in the headers the function returns 0.
        EXPECT_EQ(zipHandler.check(file, kind), each.kind == 0);
        EXPECT_EQ(kind, each.kind);
    }
    std::string renamed = makeZip({{.name = "line\nend", .contents = "x", .extra = field(0x1234, "")}}).all();
    // The sum of the two lengths stays 12, so the data is still found in its place and only the
    // names differ.
    ++renamed[26], --renamed[28];  // one byte goes from the fields to the name
    write(renamed);
    EXPECT_EQ(run('t'), ArcDone);
    // The line break is shown as "_", so a name can't begin a new line in the log.
    EXPECT_NE(result.log.find("Tested   line_end   *Local header or Central"), std::string::npos) << result.log;
    write("12345" + sound.all());
    run('t');
    EXPECT_NE(result.log.find("ファイルの先頭に 5 バイトの余分なデータがあります。"), std::string::npos) << result.log;
}

// Archives of other tools: each cipher and method, and one in volumes.
class ForeignZip : public Zip {
protected:
    void SetUp() override {
        Zip::SetUp();
        fs::create_directory(folder / "in");
        // Pieces are added until the size is reached, so most files are a little longer than their
        // name says: "50" gets 31 and 34 bytes, which makes 65. "0" stays empty.
        for (const size_t size : {0, 50, 100'000, 4'500'000}) {
            std::string text;
            while (text.size() < size) text += std::to_string(text.size() * 7919 % 10007) + std::string(30, ' ');
            std::ofstream(folder / "in" / std::to_string(size)) << text;
        }
    }
    // Runs in the test folder and adds "in" behind the command, so the command has to end where a
    // list of files may go on.
    void make(const std::string& command) const {
        ASSERT_EQ(std::system(("cd '" + folder.string() + "' && " + command + " in >/dev/null").c_str()), 0) << command;
    }
    // Goes through the sample files and looks for each in the output. Other files there are not
    // noticed.
    void expectWhole(const std::string& what) const {
        for (const auto& file : fs::directory_iterator(folder / "in"))
            EXPECT_TRUE(read(file) == read(out / "in" / file.path().filename()))
                << what << ' ' << file.path().filename();
    }
};

TEST_F(ForeignZip, ReadsEveryMethod) {
    for (const std::string method : {"Copy", "Deflate", "BZip2", "LZMA"}) {
        // 7z would add to an archive that exists, and the entries of the former method would
        // remain in it.
        fs::remove(archive);
        make("7z a -mx=1 -tzip -mm=" + method + " a.zip");
        EXPECT_EQ(run('t'), ArcDone) << method;
        EXPECT_EQ(run('x'), ArcDone) << method;
        expectWhole(method);
    }
}

TEST_F(ForeignZip, AsksForPasswordsUntilOneFits) {
    static std::vector<std::string> answers;
    static size_t asked, wrong;
    static std::string accepted;
    // Gives the answers in turn and cancels when none is left. An empty answer means No, which
    // leaves out the entry but lets the run go on.
    host.password = [](void*, const char*, const char*, int again, char* answer, size_t room) -> int {
        wrong += again != 0;
        if (asked == answers.size()) return ZelborCancel;
        // copy() returns the number of letters it wrote and doesn't end the text, so the zero is
        // put behind them; room - 1 keeps a place for it.
        answer[answers[asked].copy(answer, room - 1)] = 0;
        return answers[asked++].empty() ? ZelborNo : ZelborYes;
    };
    host.passwordAccepted = [](void*, const char*, const char* password) { accepted = password; };
    for (const std::string method : {"ZipCrypto", "AES128", "AES192", "AES256"}) {
        const struct {
            std::vector<std::string> answers;
            int code;
            // How often the host was asked with the sign that the last answer was wrong. For
            // {"bad"} this is the question that it then cancels.
            size_t wrong;
        } cases[] = {
            {{"right"}, ArcDone, 0},
            {{"bad", "worse", "right"}, ArcDone, 2},
            {{"bad"}, ArcPasswordWrong, 1},
            {{"", "", "", ""}, ArcSomeFailed, 0},
        };
        fs::remove(archive);
        make("7z a -mx=1 -tzip -pright -mem=" + method + " a.zip");
        for (const auto& each : cases) {
            ASSERT_TRUE(WriteProfileInt({"Zip32", "DecCpuThread"}, 1));
            // Files of the former case would let expectWhole succeed without any extraction.
            fs::remove_all(out);
            answers = each.answers;
            asked = wrong = 0;
            accepted.clear();
            EXPECT_EQ(run('x'), each.code) << method;
            EXPECT_EQ(wrong, each.wrong) << method;
            // The host hears of a password only after it has opened something; otherwise the text
            // stays empty.
            EXPECT_EQ(accepted, each.code == ArcDone ? "right" : "");
            if (each.code == ArcDone) expectWhole(method);
        }
        ASSERT_TRUE(WriteProfileInt({"Zip32", "DecCpuThread"}, 0));
        std::string bytes = read(archive);
        // The first place of the name is in the local header, so this changes one bit well inside
        // the packed data.
        bytes[bytes.find("in/4500000") + 100'000] ^= 1;
        write(bytes);
        answers = {"right", "right"};  // the second one is asked for where only the data can tell
        asked = 0;
        EXPECT_EQ(run('t'), ArcCrcErrors) << method;
    }
}

// Its letters become bytes in several ways, each of which is tried before the user is asked again.
TEST_F(ForeignZip, WhoInsistsOnAJapanesePasswordHearsOfTheDamage) {
    // Leaves a single file to extract and stores it, so that half the length of the archive is
    // surely inside its data.
    make("rm in/0 in/50 in/100000 && zip -qr -0 -P が a.zip");
    std::string bytes = read(archive);
    bytes[bytes.size() / 2] ^= 1;
    write(bytes);
    static int asked;
    asked = 0;
    host.password = [](void*, const char*, const char*, int, char* answer, size_t room) -> int {
        answer[std::string_view("が").copy(answer, room - 1)] = 0;
        // Repeats the same answer, and cancels after the fifth so that endless asking fails the
        // test instead of holding it up.
        return ++asked > 5 ? ZelborCancel : ZelborYes;
    };
    EXPECT_EQ(run('t'), ArcCrcErrors);
    // Asked once more after the first answer failed; the same answer again means that the data is
    // damaged and not the password.
    EXPECT_EQ(asked, 2);
}

TEST_F(ForeignZip, TakesAPasswordInThePageThatWasChosenForTheNames) {
    // The password reaches zip as bytes of code page 866, while the host below answers in UTF-8.
    make("zip -qr -P $(echo пароль | iconv -t CP866) a.zip");
    host.codePage = [](void*, const char*, size_t) { return 866; };
    host.password = [](void*, const char*, const char*, int again, char* answer, size_t room) -> int {
        answer[std::string_view("пароль").copy(answer, room - 1)] = 0;
        return again ? ZelborCancel : ZelborYes;
    };
    // No page has been chosen yet, so the right letters become the wrong bytes.
    EXPECT_EQ(run('t'), ArcPasswordWrong);
    const ArcCommand command{.type = ArchiveTypeCode::Zip, .archive = archive};
    ArcResult result;
    EngineRun asking(command, &host, result);
    NameCoding coding;
    // Bytes that aren't ASCII, so there is something for which a page has to be chosen.
    coding.look("\x80\x84");
    EXPECT_EQ(ChooseNameCodePage(&asking, archive, coding), 866);
    EXPECT_EQ(run('t'), ArcDone);
    // The choice is kept beyond the run and would otherwise be there for later tests.
    ForgetNameCodePage(archive);
}

TEST_F(ForeignZip, TakesAPasswordWithAccentsAsWesternWindowsWritesIt) {
    host.password = [](void*, const char*, const char*, int again, char* answer, size_t room) -> int {
        answer[std::string_view("Grüße").copy(answer, room - 1)] = 0;
        return again ? ZelborCancel : ZelborYes;
    };
    // ü is 0xFC in the first page and 0x81 in the second, so both forms of the password have to be
    // tried before the host is asked again.
    for (const std::string page : {"CP1252", "CP850"}) {
        fs::remove(archive);
        make("zip -qr -P $(echo Grüße | iconv -t " + page + ") a.zip");
        EXPECT_EQ(run('t'), ArcDone) << page;
    }
}

TEST_F(ForeignZip, APasswordThatHasOpenedOthersIsNotCalledWrongForDamage) {
    static std::string password;
    static int asked;
    host.password = [](void*, const char*, const char*, int, char* answer, size_t room) -> int {
        ++asked;
        answer[password.copy(answer, room - 1)] = 0;
        return ZelborYes;
    };
    for (const char* one : {"right", "正しい", "Grüße"}) {  // the last two have several forms
        password = one;
        asked = 0;
        fs::remove(archive);
        make("zip -qr -1 -P " + password + " a.zip");
        std::string bytes = read(archive);
        bytes[bytes.find("in/4500000") + 100'000] ^= 1;
        write(bytes);
        ZipDirectory directory;
        std::error_code reason;
        ASSERT_TRUE(directory.open(archive, reason) && directory.read([] { return false; }));
        const ArcCommand command;
        EngineRun run(command, &host, result);
        // Makes a new reader and a new password object for each entry. Only the run is shared, so
        // a password that has worked can be known through it alone. The entry is found by its size
        // in units of 10'000, as the files are slightly longer than their names say.
        const auto readOne = [&](uint64_t size) {  // as a thread of its own would
            std::string_view headers = directory.headers();
            ZipEntry entry;
            while (directory.next(headers, entry) && entry.size / 10'000 != size / 10'000) continue;
            ZipReader reader(directory);
            return ZipPasswords(run, reader).read(entry, "a", [&] {
                return reader.stream(entry, directory.dataEnd(), [](std::string_view) { return true; });
            });
        };
        EXPECT_EQ(readOne(100'000), ZipState::Good);
        // The password has opened the first entry, so the failure is put down to the data and the
        // host isn't asked again.
        EXPECT_EQ(readOne(4'500'000), ZipState::BadData);
        EXPECT_EQ(asked, 1) << password;
    }
}

// Every 256th file opens with the wrong one, which has just opened another.
TEST_F(ForeignZip, InAnArchiveWithTwoPasswordsNoFileIsCalledDamagedForTheOther) {
    constexpr int files = 1000;
    fs::create_directory(folder / "many");
    for (int file = 0; file < files; ++file) std::ofstream(folder / "many" / std::to_string(file)) << "text";
    // -D keeps the folder "in" out, so in/50 is the last entry and the only one with the password
    // "first".
    make("zip -qr -P second a.zip many && zip -qD -P first a.zip in/50");
    host.password = [](void*, const char*, const char*, int wasWrong, char* answer, size_t room) -> int {
        const std::string_view password = wasWrong ? "second" : "first";
        answer[password.copy(answer, room - 1)] = 0;
        return ZelborYes;
    };
    ZipDirectory directory;
    std::error_code reason;
    ASSERT_TRUE(directory.open(archive, reason) && directory.read([] { return false; }));
    std::vector<ZipEntry> entries;
    std::string_view headers = directory.headers();
    for (ZipEntry entry; directory.next(headers, entry);) entries.push_back(entry);
    const ArcCommand command;
    EngineRun run(command, &host, result);
    ZipReader reader(directory);
    ZipPasswords passwords(run, reader);
    const auto read = [&](const ZipEntry& entry) {
        return passwords.read(entry, "a", [&] {
            return reader.stream(entry, directory.dataEnd(), [](std::string_view) { return true; });
        });
    };
    // With 1000 files and a chance of 1 in 256, about four can be expected to accept the wrong
    // password at first.
    int damaged = 0;
    for (const ZipEntry& entry : entries) {
        if (entry.isFolder()) continue;
        // One file in 256 takes the first password for its own, and the second one may not have been told yet.
        const bool areKnown = run.knownPasswords().size() == 2;
        // The last entry is read first each time, so that its password is the latest one to have
        // worked when the other entry is tried.
        const bool areGood = read(entries.back()) == ZipState::Good && read(entry) == ZipState::Good;
        damaged += areKnown && !areGood;
    }
    EXPECT_EQ(run.knownPasswords().size(), 2U);
    EXPECT_EQ(damaged, 0);
}

// The old encryption lets one wrong password in 256 pass, and an empty file has no data that would tell.
TEST_F(Zip, APasswordForAnEmptyEntryIsNotRemembered) {
    static int tried, accepted;
    tried = accepted = 0;
    host.password = [](void*, const char*, const char*, int, char* answer, size_t room) -> int {
        const std::string next = std::to_string(++tried);
        answer[next.copy(answer, room - 1)] = 0;
        // Gives a new number each time. The limit ends the test if none is ever accepted.
        return tried < 10'000 ? ZelborYes : ZelborCancel;
    };
    host.passwordAccepted = [](void*, const char*, const char*) { ++accepted; };
    // An encrypted entry has a head before its data. Here there is nothing else, so size and CRC
    // are 0 and any password that passes the head looks right.
    MadeEntry empty{"empty", std::string(ZipCryptoHeadSize, '?'), 0, ZipFlagEncrypted};
    empty.size = 0;
    empty.crc = 0;
    write(makeZip({empty}).all());
    EXPECT_EQ(run('t'), ArcDone);
    EXPECT_GT(tried, 1);
    // The entry was read, but the password that happened to pass is unproven and must not be told
    // to the host.
    EXPECT_EQ(accepted, 0);
}

TEST_F(ForeignZip, ReadsVolumes) {
    make("zip -qr -0 -s 1m a.zip");
    EXPECT_EQ(run('t'), ArcDone);
    EXPECT_EQ(run('x'), ArcDone);
    expectWhole("volumes");
    fs::create_directory(folder / "other");
    // Moves the volume away under another name, so that it can't be found by itself.
    fs::rename(folder / "a.z02", folder / "other/b");
    fs::remove_all(out);
    EXPECT_NE(run('x'), ArcDone);
    // The missing volume is named once, and so is the one entry that needs it.
    ASSERT_EQ(result.failures.size(), 2u);
    EXPECT_EQ(result.failures[0].path, folder / "a.z02");
    EXPECT_EQ(result.failures[1].path, "in/4500000");
    EXPECT_FALSE(fs::exists(out / "in/4500000"));
    EXPECT_EQ(read(out / "in/100000"), read(folder / "in/100000")) << "what the other volumes hold";
    // Four files and their folder: the directory is in the last volume, which is still there.
    EXPECT_EQ(list().size(), 5u);
    static std::string place;
    place = folder / "other/b";
    // Told which volume is wanted, the host answers with the path where it is now.
    host.nextVolume = [](void*, const char* wanted, char* path, size_t room) -> int {
        EXPECT_TRUE(std::string(wanted).ends_with("a.z02"));
        path[place.copy(path, room - 1)] = 0;
        return ZelborYes;
    };
    fs::remove_all(out);
    EXPECT_EQ(run('x'), ArcDone);
    expectWhole("found volume");
}

// The last volume holds the directory.
TEST_F(ForeignZip, ReadsVolumesWithoutTheLastOne) {
    // The large file comes last, so its end lies in the last volume and the small ones lie
    // completely in front.
    make("zip -q -0 -s 1m a.zip in/0 in/50 in/100000 in/4500000");
    // First the last volume is cut to 1000 bytes, then it is removed. The order allows one archive
    // to serve both rounds.
    for (const bool isLost : {false, true}) {
        if (isLost) {
            fs::remove(archive);
            // Without the last volume, the first one is what a user can still open.
            archive = folder / "a.z01";
        } else {
            fs::resize_file(archive, 1000);
        }
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcSomeFailed) << isLost;
        ASSERT_EQ(result.failures.size(), 2u) << "the entry, and what lacks the directory";
        // A lost volume is noticed before the entry fails, while a cut one is reported at the end,
        // hence the changing order.
        EXPECT_EQ(result.failures[isLost ? 0 : 1].path, folder / "a.zip");
        EXPECT_EQ(result.failures[isLost ? 1 : 0].path, "in/4500000");
        EXPECT_EQ(read(out / "in/50"), read(folder / "in/50"));
        EXPECT_EQ(read(out / "in/100000"), read(folder / "in/100000"));
    }
}

TEST_F(ForeignZip, ADamagedArchiveDoesNotGoOnInVolumesOfAnOlderOne) {
    make("zip -q -0 -s 1m a.zip in/50 in/4500000");
    // Removes just the last volume. The numbered ones stay beside the new archive of the same
    // name.
    fs::remove(archive);
    std::ofstream(folder / "in/50") << "new";
    make("zip -q -0 a.zip in/0 in/50 in/4500000");
    const std::string bytes = read(archive);
    // The bytes in front move each position by 4, and without the end there is no directory, so
    // the entries must be searched for.
    write("junk" + bytes.substr(0, bytes.size() - 1000));
    EXPECT_EQ(run('x'), ArcSomeFailed);
    // The older volumes hold the former contents of this file; "new" shows that the search didn't
    // go on into them.
    EXPECT_EQ(read(out / "in/50"), "new");
}

TEST_F(Zip, ADamagedArchiveDoesNotGiveTheFilesOfAFormerBackup) {
    // In the second round a.z01, the former backup of the first round, is overwritten with zeros,
    // and a.z02 takes its role.
    for (const auto& [damaged, former] : {std::pair("a.zip", "a.z01"), {"a.z01", "a.z02"}}) {
        std::ofstream(folder / former, std::ios::binary) << makeZip({{"old", "old"}}).all();
        archive = folder / damaged;
        write(std::string(50, '\0'));
        EXPECT_NE(run('x'), ArcDone);
        EXPECT_FALSE(fs::exists(out / "old")) << damaged;
    }
}

TEST_F(ForeignZip, ReadsPieces) {
    make("7z a -tzip -mx=0 -v1m a.zip");
    // The first piece stands for the whole archive; the others are found by their numbers.
    archive = folder / "a.zip.001";
    EXPECT_EQ(run('t'), ArcDone);
    EXPECT_EQ(run('x'), ArcDone);
    expectWhole("pieces");
    EXPECT_EQ(list().size(), 5u);
    // Commands that would change or rewrite the archive are refused for pieces and give a reason.
    for (const char changes : {'d', 'F'}) {
        EXPECT_NE(run(changes, {{.path = "in/50"}}), ArcDone);
        EXPECT_FALSE(result.failures.empty());
    }

    // The other pieces still lie beside it, but this file has a directory of its own.
    write(makeZip({{.name = "yesterday"}}).all());
    EXPECT_EQ(list().size(), 1u) << "a whole archive with a number is no piece";

    const std::string many = makeZip({{"far", std::string(12'000, 'x')}, {"last", "x"}}).all();
    // Pieces of 10 bytes make more than 1200 files, so headers are spread over several pieces and
    // the numbers grow beyond three digits.
    for (size_t number = 1, at = 0; at < many.size(); ++number, at += 10)
        std::ofstream(SplitPiecePath(archive, number), std::ios::binary) << many.substr(at, 10);
    EXPECT_TRUE(fs::exists(folder / "a.zip.1000"));
    EXPECT_EQ(list().size(), 2u);
    EXPECT_EQ(run('x'), ArcDone);
    EXPECT_EQ(read(out / "far"), std::string(12'000, 'x'));
    // The small pieces have to go first, since many numbers would remain behind the few new ones
    // and seem to belong to them.
    make("rm a.zip.* && 7z a -tzip -mx=0 -v1m a.zip");

    fs::remove_all(out);
    fs::remove(folder / "a.zip.003");
    EXPECT_EQ(run('x'), ArcSomeFailed);
    ASSERT_FALSE(result.failures.empty());
    // The piece that is gone is reported first, with its own path, before the entries that suffer
    // from it.
    EXPECT_EQ(result.failures.front().path, folder / "a.zip.003");
    EXPECT_EQ(result.failures.front().reason, VolumeMissingText);
    // The first pieces suffice for this file, so it has to come out whole.
    EXPECT_EQ(read(out / "in/100000"), read(folder / "in/100000"));
}
