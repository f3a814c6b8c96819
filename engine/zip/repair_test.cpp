/*
 * Damages ZIP archives in memory, has them repaired and compares what the repaired file lists and
 * holds with what could still be proved. Most tests build bytes with makeZip, cut or overwrite
 * them at places found by searching for names, and pass them to repair, which writes them, runs
 * the command and then points archive at the new file. The list, test and extract calls that
 * follow therefore look at the repaired archive, so their order behind repair matters. The
 * expected results rest on the rules of the Salvage class: CRC checks, borders between records,
 * and what the directory says.
 */
#include <functional>

#include "engine/api/zelbor.h"
#include "engine/frontend/archive_test.h"
#include "engine/zip/zip_maker.h"

namespace fs = std::filesystem;

namespace {

// Uses the fixture's folder and the fixed name a.zip, so the repaired file is expected at
// a_repaired.zip beside it.
class ZipRepair : public ArchiveTest {
protected:
    ZipRepair() : ArchiveTest(ArchiveTypeCode::Zip, "a.zip") {}

    // The entries differ in what a repair can lose: a Unix mode in the upper 16 bits of external
    // (0100755 is an executable file, 0120777 a link), a compressed stream, a link whose contents
    // are its target, and an archive whose own headers look like those of the outer one. With
    // sizesFollow, CRC and sizes stand in a descriptor behind the data.
    static MadeZip sample(bool sizesFollow) {
        const std::string inner = makeZip({{.name = "inner", .contents = "not at the top"}, {.name = "tail"}}).all();
        std::vector<MadeEntry> entries = {
            {.name = "run.sh", .contents = "#!/bin/sh", .external = 0100755u << 16, .comment = "starts it"},
            {.name = "text", .contents = "text, text, text, text, and more", .method = ZipMethodDeflate},
            {.name = "link", .contents = "run.sh", .external = 0120777u << 16},
            {.name = "nested.zip", .contents = inner},
            {.name = "last", .contents = "the last one"}};
        for (MadeEntry& entry : entries) entry.sizesFollow = sizesFollow;
        return makeZip(entries, "about it");
    }
    // The names that are lost, or "?" when there may have been more. The archive is the repaired one afterwards.
    std::string repair(const std::string& damaged) {
        archive = folder / name;
        write(damaged);
        const fs::path repaired = folder / "a_repaired.zip";
        // A file left from an earlier call would make the repair choose another name, such as
        // "a_repaired (1).zip", and the old result would be read instead.
        fs::remove(repaired);
        const int code = run('F');
        // Losses without names are allowed: when the directory is gone, nobody can tell whether
        // more entries followed. A finished repair must not report failures, though.
        EXPECT_TRUE(code == ArcSomeFailed || (code == ArcDone && result.failures.empty())) << code << failures();
        EXPECT_TRUE(read(archive) == damaged);
        std::string lost = code == ArcSomeFailed && result.failures.empty() ? "?" : "";
        for (const ArcFailure& failure : result.failures) {
            // Names are joined without a separator, so a case that loses two entries would have to
            // expect them run together.
            lost += failure.path;
            EXPECT_NE(result.log.find("Lost       " + failure.path), std::string::npos);
        }
        archive = repaired;
        return lost;
    }
};

}  // namespace

TEST_F(ZipRepair, SavesWhatPassesItsCheckAndNamesTheRest) {
    using Bytes = std::string&;
    const char* const all = "run.sh text link nested.zip last";
    // The first hit of a name is taken for the one in its local header, where it stands behind the
    // 30 fixed bytes. A new sample entry must not have contents that hold the name of a later one.
    const auto headerOf = [](Bytes zip, const char* entry) { return zip.find(entry) - ZipLocalSize; };
    // Searches from the back, because nested.zip is stored and brings an end record of its own. A
    // search from the front would cut inside it.
    const auto cutEnd = [](Bytes zip) { zip.resize(zip.rfind("PK\5\6")); };
    const struct {
        // Here saved is the listing in archive order and lost is what repair returns. Cutting a
        // header 2 bytes into its name "last" leaves "la", to which noteCutHeader adds dots:
        // "la...".
        const char *what, *saved, *lost;
        // Added numbers are offsets within a header. Byte 27 of a local header is the high byte of
        // the name's length: 0x14 turns 4 into 0x1404 = 5124, above longestName. Byte 20 is the
        // third byte of the packed size, so a 9 there adds 9 * 65536 = 589824 bytes, far beyond
        // the file. Seven bytes of garbage put link 7 behind its stated place; it is matched by
        // name, and takeLocal keeps the 7 in m_shift to match the entries behind it by place.
        std::function<void(Bytes)> damage;
    } cases[] = {
        {"no end record", all, "", cutEnd},
        {"cut in the directory", all, "", [](Bytes zip) { zip.resize(zip.rfind("nested.zip")); }},
        {"cut in the data", "run.sh text link nested.zip", "last", [](Bytes zip) { zip.resize(zip.find("last one")); }},
        {"cut between two entries", "run.sh text link nested.zip", "?",
         [&](Bytes zip) { zip.resize(headerOf(zip, "last")); }},
        {"cut before an archive", "run.sh text link", "?", [&](Bytes zip) { zip.resize(headerOf(zip, "nested.zip")); }},
        {"cut in a header", "run.sh text link nested.zip", "la...",
         [&](Bytes zip) { zip.resize(headerOf(zip, "last") + ZipLocalSize + 2); }},
        {"cut in an archive", "run.sh text link", "nested.zip", [](Bytes zip) { zip.resize(zip.find("tail") + 70); }},
        {"a header is wiped", all, "", [&](Bytes zip) { zip.replace(headerOf(zip, "text"), 34, 34, '\0'); }},
        {"an archive's header is wiped", all, "", [&](Bytes zip) { zip[headerOf(zip, "nested.zip")] = 0; }},
        {"an archive has lost both headers", "run.sh text link recovered-1.zip last", "",
         [&](Bytes zip) { zip[headerOf(zip, "nested.zip")] = zip[zip.rfind("nested.zip") - ZipCentralSize] = 0; }},
        {"the same, and the file ends behind it", "run.sh text link recovered-1.zip", "",
         [&](Bytes zip) { zip[headerOf(zip, "nested.zip")] = 0, zip.resize(headerOf(zip, "last")); }},
        {"a header is gone", all, "", [&](Bytes zip) { zip.erase(headerOf(zip, "text"), 20); }},
        {"a name's length", all, "", [&](Bytes zip) { zip[headerOf(zip, "link") + 27] = 0x14; }},
        {"a packed size", all, "",
         [&](Bytes zip) { zip[headerOf(zip, "text") + 20] = 9, zip.resize(zip.rfind("run.sh")); }},
        {"a method in the directory", all, "", [](Bytes zip) { zip[zip.rfind("text") - ZipCentralSize + 10] = 0; }},
        {"a name in the directory", all, "", [](Bytes zip) { zip.replace(zip.rfind("text"), 3, 3, '\0'); }},
        {"a directory that is wiped from within a header on", all, "",
         [](Bytes zip) { std::fill(zip.begin() + zip.rfind("text") - ZipCentralSize + 24, zip.end(), '\0'); }},
        {"an offset", all, "", [](Bytes zip) { zip[zip.rfind("link") - 2] = 1; }},
        {"bytes are added", all, "", [&](Bytes zip) { zip.insert(headerOf(zip, "link"), "garbage"); }},
        {"data is changed", "run.sh text link last", "nested.zip",
         [&](Bytes zip) { zip[zip.find("the top")] = 'x', cutEnd(zip); }},
        {"the last entry and the first central headers are gone", "run.sh text link nested.zip", "last",
         [&](Bytes zip) {
             // Erases from the local header of last up to the central header of nested.zip. The
             // first three entries then have local headers alone, and last has just its central
             // one, so it can be named but not saved.
             zip.erase(headerOf(zip, "last"), zip.rfind("nested.zip") - ZipCentralSize - headerOf(zip, "last"));
         }},
        {"an entry is gone", "run.sh link nested.zip last", "text",
         [&](Bytes zip) { zip.erase(headerOf(zip, "text"), zip.find("link") - zip.find("text")); }},
    };
    // The same losses are expected with descriptors, although the sizes must then be found behind
    // the data or in the directory.
    for (const bool sizesFollow : {false, true}) {
        for (const auto& each : cases) {
            SCOPED_TRACE(each.what + std::string(sizesFollow ? ", with descriptors" : ""));
            std::string zip = sample(sizesFollow).all();
            each.damage(zip);
            EXPECT_EQ(repair(zip), each.lost);
            EXPECT_EQ(list(), each.saved);
            expectSound("unzip -t");
            // A repaired archive must count as whole, or users would be offered the same repair
            // again.
            EXPECT_EQ(run('F'), ArcNothingToDo);
        }
    }
}

TEST_F(ZipRepair, BringsTwoArchivesTogetherThatWereOnlyJoined) {
    const std::string first = makeZip({{"a", "first"}, {"same", "1"}}).all();
    const std::string second = makeZip({{"b", "second"}, {"same", "2"}}).all();
    // The second archive begins exactly where the first ends, so wrapInnerArchives moves joinedEnd
    // along and wraps neither.
    EXPECT_EQ(repair(first + second), "");
    EXPECT_EQ(list(), "a same b same");
    expectSound("unzip -t");
    // The gap of 500 zeros breaks that chain. The last directory knows b and same but not a, the
    // first entry found, so isSurrounded takes the second archive for a file of its own and wrap
    // makes one entry of it.
    EXPECT_EQ(repair(first + std::string(500, 0) + second), "");
    EXPECT_EQ(list(), "a same recovered-1.zip") << "the next file of a disk, perhaps a document";
}

// As what was recovered from a disk, where old copies of an archive lie in a row.
TEST_F(ZipRepair, EntriesKeepTheTimeAndModeThatTheirOwnArchiveTells) {
    const auto copyOf = [](const std::string& state, char time) {
        // An extended timestamp field: the mark UT, a length of 5, a flag byte and four bytes of
        // time, lowest first, so the times are 100 and 120 seconds. The explicit count keeps the
        // zero byte that would otherwise end the text.
        const std::string extra = std::string("UT\5\0\1", 5) + time + std::string(3, 0);
        return makeZip({{.name = "run.sh", .contents = "#!/bin/sh", .external = 0100755u << 16},
                        {.name = "list", .contents = state, .extra = extra}})
            .all();
    };
    const auto facts = [this] {
        std::string told;
        ArcCommand listing{.type = type, .archive = archive};
        // Captures nothing and gets the string through owner. Values are appended in listing
        // order, so a changed order shows up as well as a changed value.
        const auto add = [](void* owner, const ArcListItem* items, uint32_t count) {
            for (uint32_t i = 0; i < count; ++i) {
                const ArcEntry& entry = items[i].facts;
                for (const int64_t each : {int64_t{entry.crc}, int64_t{entry.mode}, int64_t{entry.writeTime}})
                    static_cast<std::string*>(owner)->append(std::to_string(each)).append(" ");
            }
            return 0;
        };
        ArcResult listed;
        EXPECT_EQ(listEntries(listing, &host, &told, add, listed), ArcDone);
        return told;
    };
    // Fills the older archive up to 4096 bytes, which needs it to be shorter than that, as the
    // subtraction is unsigned.
    const std::string older = copyOf("state 1", 100), newer = copyOf("state 2", 120), cluster(4096 - older.size(), 0);
    archive = folder / name;
    write(older);
    std::string expected = facts();
    write(newer);
    expected += facts();
    // Unlike in the test with 500 zeros, both archives name run.sh. The last directory thus knows
    // the first entry found, and the newer archive is not wrapped despite the gap.
    for (const std::string& joined : {older + newer, older + cluster + newer}) {
        EXPECT_EQ(repair(joined), "");
        EXPECT_EQ(facts(), expected);
    }
}

TEST_F(ZipRepair, EntriesStayThatStandWhereALostOneOfAnotherArchiveWouldBe) {
    const MadeZip older = makeZip({{.name = "run.sh"}, {.name = "list", .contents = std::string(100, 'l')}});
    const std::string newer =
        makeZip({{.name = "photo", .contents = std::string(200, 'p')}, {.name = "last", .contents = "behind it"}})
            .all();
    // The newer directory puts photo at 0 and last at 30 + 5 + 200 = 235. With photo cut out, last
    // begins right behind the older archive, just where photo should have been. As a sound entry
    // with another CRC stands there, takeCentral files the lost photo under the place of its
    // central header instead of replacing last.
    EXPECT_EQ(repair(older.all() + newer.substr(newer.find("last") - ZipLocalSize)), "photo");
    EXPECT_EQ(list(), "run.sh list last");
}

TEST_F(ZipRepair, AnArchiveWithinNeverGivesItsFilesForThoseOfTheSameName) {
    const std::string inner =
        makeZip({{.name = "first", .contents = "inner"}, {.name = "last", .contents = "within"}, {.name = "tail"}})
            .all();
    const std::string sound = makeZip({{.name = "first", .contents = "the first one"},
                                       {.name = "nested.zip", .contents = inner},
                                       {.name = "last", .contents = "the last one"}})
                                  .all();
    const size_t nested = sound.find("nested.zip"), within = sound.find("inner");
    // Three ways to spoil nested.zip while its inner headers stay readable: 77 bytes too many, 3
    // too few, and the loss of 30 header bytes, 10 of name and the first 2 of data.
    std::string added = sound, gone = sound, headless = sound;
    added.insert(within, 77, '\0');
    gone.erase(within, 3);
    headless.erase(nested - ZipLocalSize, ZipLocalSize + 12);
    for (const std::string& damaged : {added, gone, headless}) {
        EXPECT_EQ(repair(damaged), "nested.zip");
        EXPECT_EQ(list(), "first last");
        EXPECT_EQ(run('x'), ArcDone);
        // The name alone would not show a mix-up, since the inner archive also has a last, with
        // the contents "within".
        EXPECT_EQ(read(out / "last"), "the last one");
    }
}

TEST_F(ZipRepair, SavesEachEntryOfOneNameOnce) {
    // With one name for three entries, m_byName keeps just the last of them. The first scan has
    // moved by 3 bytes and so gets the header of page 3 by name; isNamesake sees the other CRC,
    // and unusedFor finds the unused header whose CRC fits.
    std::string zip =
        makeZip({{"first", "the first one"}, {"scan", "page 1"}, {"scan", "page 2"}, {"scan", "page 3"}}).all();
    zip.erase(zip.find("the first"), 3);  // moves the others
    EXPECT_EQ(repair(zip), "first");
    EXPECT_EQ(list(), "scan scan scan");
}

// As programs write what they stream without knowing its length.
TEST_F(ZipRepair, ReadsLongSizesBehindTheData) {
    const std::string text = "streamed", longSizes = ByteWriter().u16(ZipField::Zip64).u16(16).u64(0).u64(0).bytes;
    std::string zip;
    for (const std::string each : {"first", "last"}) {
        ByteWriter entry;
        entry.u32(ZipLocalMark).u16(Zip64Version).u16(ZipFlagDescriptor).u16(ZipMethodStored).u32(0x50006000);
        // Both 32-bit sizes are at their maximum, which refers to the Zip64 field, and that holds
        // zeros. The true sizes stand only in the descriptor.
        entry.u32(0)
            .u32(UINT32_MAX)
            .u32(UINT32_MAX)
            .u16(each.size())
            .u16(longSizes.size())
            .text(each + longSizes + text);
        // This long descriptor takes 4 + 4 + 8 + 8 = 24 bytes. Its first 16 also read as a short
        // one with a packed size of 8 and a size of 0, so a wrong reading has to fail its check.
        entry.u32(ZipDescriptorMark).u32(Crc32(0, text)).u64(text.size()).u64(text.size());
        zip += entry.bytes;
    }
    EXPECT_EQ(repair(zip), "?");
    EXPECT_EQ(list(), "first last");
    expectSound("unzip -t");
    zip[zip.find("last") - ZipLocalSize] = 0;  // now nothing tells where the record in front of it ends
    EXPECT_EQ(repair(zip), "?");
    EXPECT_EQ(list(), "first");
}

TEST_F(ZipRepair, NamesEntriesWhoseHeadersATransferAsTextHasMoved) {
    const std::string zip = makeZip({{.name = "packed", .contents = "text, text, text", .method = ZipMethodDeflate},
                                     {.name = "ten bytes!", .contents = "stored"},
                                     {.name = "last", .contents = "text, text, text", .method = ZipMethodDeflate}})
                                .all();
    std::string moved;
    // The name "ten bytes!" has 10 characters, and a length of 10 is a line feed. The carriage
    // return put before it shifts the rest of that header, so the entry can be named but not read.
    for (const char each : zip) moved += each == '\n' ? "\r\n" : std::string(1, each);
    EXPECT_TRUE(repair(moved).starts_with("ten bytes!")) << result.log;
    EXPECT_EQ(list(), "packed last");

    // The byte behind the local mark is 0, while beginsLikeLocalHeader wants a version from 10 to
    // 63 there. Without that rule the contents would be reported as a second lost entry.
    const std::string program = std::string("PK\3\4\0PK\1\2\0", 10) + std::string(100, 'x');
    std::string damaged = makeZip({{.name = "program", .contents = program}, {.name = "last"}}).all();
    damaged.erase(damaged.find("xx"), 10);
    EXPECT_EQ(repair(damaged.substr(0, damaged.rfind("PK\5\6"))), "program") << "it only knows the mark";
}

TEST_F(ZipRepair, KeepsModesLinksAndComments) {
    std::string zip = sample(false).all();
    // Breaks the mark of the first local header, so run.sh has to be rebuilt from its central
    // header, while the others just take their modes and comments from theirs.
    zip[0] = 'x';
    EXPECT_EQ(repair(zip), "");
    ASSERT_EQ(run('x'), ArcDone);
    EXPECT_NE(fs::status(out / "run.sh").permissions() & fs::perms::owner_exec, fs::perms::none);
    EXPECT_EQ(fs::read_symlink(out / "link"), "run.sh");
    EXPECT_NE(read(archive).find("starts it"), std::string::npos);
    EXPECT_TRUE(read(archive).ends_with("about it"));
}

TEST_F(ZipRepair, KeepsTheNamesThatWereShown) {
    std::string zip = sample(false).all();
    // The local name becomes "next", which no central header has. centralOf still pairs the two by
    // place, CRC and time, and takeOver prefers the directory's name while there is a directory.
    zip[zip.find("text")] = 'n';
    EXPECT_EQ(repair(zip), "");
    EXPECT_EQ(list(), "run.sh text link nested.zip last");
}

TEST_F(ZipRepair, OtherProgramsReadNamesThatLostTheirCentralHeaders) {
    const std::string time("UT\5\0\1\0\0\0\0", 9);  // unzip looks at the mark of a name only beside an extra field
    const std::string zip = makeZip({{.name = "日記.txt", .contents = "text", .extra = time},
                                     {.name = "日誌.txt", .contents = "text", .flags = ZipFlagUtf8}})
                                .all();
    // Cutting at the first central header also loses the system that wrote the names. markNames
    // then sets the UTF-8 flag on the first name, which came without it.
    EXPECT_EQ(repair(zip.substr(0, zip.find("PK\1\2"))), "?");
    const std::string unpack = "cd '" + folder.string() + "' && LC_ALL=C.UTF-8 unzip -q a_repaired.zip";
    EXPECT_EQ(std::system(unpack.c_str()), 0);
    EXPECT_TRUE(fs::exists(folder / "日記.txt"));
    EXPECT_TRUE(fs::exists(folder / "日誌.txt"));
}

TEST_F(ZipRepair, EncryptedEntriesAreKeptButNotCalledSound) {
    for (const char* maker : {"zip -qr -P pass", "7z a -mem=AES256 -ppass"}) {
        // Both programs would add to an archive that is already there.
        fs::remove(folder / name);
        ASSERT_EQ(std::system(("cd '" + source.string() + "' && " + maker + " ../a.zip . >/dev/null").c_str()), 0);
        std::string zip = read(folder / name);
        // AES has a method of its own, which its field in the header proves.
        if (const size_t header = zip.find("PK\3\4\x33"); header != zip.npos) zip[header + 8] = 0;
        // Without the password no CRC can be compared. An entry is kept as unchecked when its data
        // ends at the border of another record.
        EXPECT_EQ(repair(zip.substr(0, zip.find("PK\1\2"))), "?") << maker;
        EXPECT_NE(result.log.find("Unchecked  run.sh"), std::string::npos) << result.log;
        expectSound("7z t -ppass");
    }
}

TEST_F(ZipRepair, AnEncryptedEntryNeverGetsTheDataOfTheNext) {
    std::vector<MadeEntry> entries;
    for (const char* each : {"first", "second", "third"})
        entries.push_back({.name = each, .contents = std::string(40, *each), .flags = ZipFlagEncrypted});
    std::string zip = makeZip(entries).all();
    // Leaves 30 of 40 bytes. Reading 40 from the old beginning would run 10 bytes into the third
    // entry, and counting 40 back from the next header would begin within the second's own header.
    // Encrypted data has no check to settle this, so neither reading may pass.
    zip.erase(zip.find("sss"), 10);
    EXPECT_EQ(repair(zip), "second");
    EXPECT_EQ(list(), "first third");
}

TEST_F(ZipRepair, AFolderIsNotLostWhenOnlyTheHeadOfItsEncryptionIsMissing) {
    const std::string head = "twelve bytes";
    std::string zip = makeZip({{.name = "d/", .contents = head, .flags = ZipFlagEncrypted, .size = 0, .crc = 0},
                               {.name = "d/a", .contents = std::string(40, 'a'), .flags = ZipFlagEncrypted}})
                          .all();
    // The folder still announces 12 packed bytes, which would now reach into the next header. As
    // its size is 0, guessLength turns it into a stored, unencrypted entry without data.
    zip.erase(zip.find(head), head.size());
    EXPECT_EQ(repair(zip), "");
    EXPECT_EQ(list(), "d d/a");
}

TEST_F(ZipRepair, OtherHostsAndHopelessFiles) {
    write("");
    EXPECT_EQ(run('F'), ArcDamaged) << "a download that broke off at once";
    write(sample(false).all());
    EXPECT_EQ(FixZip(archive.c_str()), ArcFailed) << "nothing to repair";
    // Ends a few bytes into the data of run.sh, so there is a header but nothing to save, and no
    // empty result may be left behind.
    write(sample(false).local.substr(0, 40));
    EXPECT_EQ(FixZip(archive.c_str()), ArcFailed);
    EXPECT_FALSE(fs::exists(folder / "a_repaired.zip"));
    // The field's length of 7 covers version (2), "AE" (2), strength (1) and method (2). The entry
    // that carries it is not flagged as encrypted and has a wrong CRC, so it must not be saved on
    // the strength of the field.
    const std::string aesField = ByteWriter().u16(0x9901).u16(7).u16(2).text("AE").u8(3).u16(0).bytes;
    write(makeZip({{.name = "not encrypted", .contents = "text", .extra = aesField, .crc = 1}}).local);
    EXPECT_EQ(FixZip(archive.c_str()), ArcFailed);
    write(sample(false).local);
    EXPECT_EQ(run('t'), ArcDamaged);
    EXPECT_NE(result.log.find("修復"), std::string::npos) << result.log;
    // The second round must not overwrite the result of the first, so it has to choose a numbered
    // name.
    for (const char* made : {"a_repaired.zip", "a_repaired (1).zip"}) {
        EXPECT_EQ(FixZip(archive.c_str()), ArcSomeFailed) << "nobody knows whether these are all";
        EXPECT_TRUE(fs::exists(folder / made));
    }
}
