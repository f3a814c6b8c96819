/*
 * Checks how the engine reads archives that it did not make, and what it reports when they are
 * cut, damaged, incomplete or followed by more data. A test gets its archive from a command line
 * tool through make, or builds the bytes itself, and then lists, tests or extracts it and compares
 * result codes, failure texts and extracted files. The archive path, the command's type and the
 * host's callbacks are shared state that list and run work on, so they must be set first. Files in
 * the out folder outlive a run, and tests clear them where an older copy could hide a failure.
 * Damage is applied by rewriting or resizing the archive, often after the intact one has been
 * tried.
 */
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>

#include <cstdlib>

#include "common/archives/bytes.h"
#include "common/archives/split_script.h"
#include "common/archives/volumes.h"
#include "common/files/file_stamp.h"
#include "common/files/hash.h"
#include "common/testing/refused_call.h"
#include "common/text/coding.h"
#include "common/text/texts.h"
#include "engine/codecs/inflate.h"
#include "engine/formats/sevenzip/nsis_sum.h"
#include "engine/frontend/tried_archive.h"

namespace fs = std::filesystem;
using namespace std::string_literals;

namespace {

// Archives that other programs make and the 7-Zip engine reads, but not to the end.
class OtherFormats : public TriedArchive {
protected:
    using FolderTest::write;

    OtherFormats() : TriedArchive(ArchiveTypeCode::SevenZip) {}
    void SetUp() override {
        TriedArchive::SetUp();
        // The sources have a folder of their own beside the archives. A tool that packs "." there
        // does not meet the archive that it is just writing.
        source = folder / "in";
        fs::create_directories(source);
    }

    // $A is the archive, and the current folder that of the sources.
    void make(ArchiveTypeCode type, const std::string& name, const std::string& line) {
        // Type and path stay set after the call, so list and run work on the archive made last
        // until a test assigns others.
        command.type = type;
        archive = folder / name;
        // The paths stand in single quotes, so they must not contain one. The line is joined by
        // plain text: where it contains a semicolon, what follows runs even if the part in front
        // failed, and the status is that of the last command.
        const std::string whole = "cd '" + source.string() + "' && A='" + archive.string() + "' && " + line;
        // The output of the line's last command is sent away here. A last command that writes to
        // the archive itself needs parentheses or another command behind it, or this later
        // redirection would win. The assertion leaves make alone, not the test that called it.
        ASSERT_EQ(std::system((whole + " >/dev/null 2>&1").c_str()), 0) << line;
    }

    fs::path source;
};

// Wraps a cpio archive, packed or not, as an RPM package: a lead of fixed length, an empty header,
// a second header that can hold the sum of the files, and then the files as they are. Without the
// sum, damage can be noticed only by what the files' own format checks.
std::string rpmPackage(const std::string& files, bool withSum) {
    const auto numbers = [](std::initializer_list<uint32_t> values) {
        std::string bytes;
        for (const uint32_t value : values) {
            // The highest byte comes first, whatever the machine's own order: 0x8EADE801 becomes
            // 8E AD E8 01.
            for (const int bits : {24, 16, 8, 0}) bytes += static_cast<char>(value >> bits);
        }
        return bytes;
    };
    // An entry of a header is four numbers, so the fields must come in fours: eight of them count
    // as two entries. With no fields and no data there remain the 16 bytes of the four leading
    // numbers.
    const auto header = [&](std::initializer_list<uint32_t> fields, const std::string& data) {
        return numbers({0x8EADE801, 0, static_cast<uint32_t>(fields.size() / 4), static_cast<uint32_t>(data.size())}) +
               numbers(fields) + data;
    };
    CCalcHash hash;
    hash.Update(files);
    // The lead must be exactly 96 bytes long, because the headers are expected right behind it: 8
    // + 70 + 2 + 16.
    const std::string lead = numbers({0xEDABEEDB, 0x03000000}) + std::string(70, 0) + "\0\5"s + std::string(16, 0);
    // The third number of an entry is the place of its value in the data. The first value takes
    // four bytes from 0, so the text of the sum begins at 4, and a zero byte ends it.
    const std::string told =
        withSum ? header({5093, 4, 0, 1, 5092, 8, 4, 1}, numbers({8}) + hash.FinalHex() + "\0"s) : header({}, "");
    return lead + header({}, "") + told + files;
}

// The file's contents begin at sector 7, behind the boot sector, two tables of one sector each and
// a top folder of 64 entries, which at 32 bytes each fill four sectors. Changing one of these
// numbers in the boot sector moves the contents.
constexpr size_t floppySector = 512, floppySize = 320 * floppySector, floppyFileAt = 7 * floppySector;

// Of 160 KB, with a file and a folder behind it.
std::string floppyDisk() {
    // Entries of this table have 12 bits, so six bytes hold four of them. The first two are
    // reserved, and those of clusters 2 and 3 are both 0xFFF: the file and the folder end in the
    // cluster where they begin.
    const std::string clusters = "\xFE\xFF\xFF\xFF\xFF\xFF", nothing(14, '\0');
    ByteWriter disk;
    // Takes a place counted from the start of the disk, not a length. It must not lie before what
    // is already written, or the unsigned difference wraps to a huge size and the string throws.
    const auto fillTo = [&](size_t end) { disk.text(std::string(end - disk.bytes.size(), '\0')); };
    // After the jump and the name come the bytes per sector, sectors per cluster, reserved
    // sectors, number of tables, entries of the top folder, sectors in all, the kind of medium and
    // the sectors per table. The kind, 0xFE, is also the first byte of both tables.
    disk.text("\xEB\x3C\x90MSDOS5.0").u16(floppySector).u8(1).u16(1).u8(2).u16(64).u16(320).u8(0xFE).u16(1);
    fillTo(floppySector - 2);
    disk.u16(0xAA55).text(clusters);
    fillTo(2 * floppySector);
    disk.text(clusters);
    fillTo(3 * floppySector);
    // An entry has 32 bytes: 11 of name, one of attributes, 14 that are left zero, the first
    // cluster and the size. The last blank behind TXT is no part of the name but the attribute
    // 0x20 of a plain file, where the folder has 0x10.
    disk.text("A       TXT ").text(nothing).u16(2).u32(1).text("B          \x10").text(nothing).u16(3).u32(0);
    fillTo(floppyFileAt);
    disk.text("x");
    fillTo(floppyFileAt + floppySector);
    // A folder begins with an entry for itself, which names its own cluster, 3. The tests below
    // that lose this sector rely on it: without the entry the folder can be seen to be damaged.
    disk.text(".          \x10").text(nothing).u16(3);
    fillTo(floppySize);
    return disk.bytes;
}

}  // namespace

TEST_F(OtherFormats, ArjVolumesAreOneArchive) {
    std::string text;
    for (int line = 0; text.size() < 50'000; ++line) text += std::to_string(line) + '\n';
    write(source / "a.txt", "first");
    write(source / "large.txt", text);
    write(source / "z.txt", "last");
    // The files are stored unpacked, so the more than 50,000 bytes of large.txt must run through
    // several volumes of 20,000, with a.txt in front of them and z.txt behind.
    make(ArchiveTypeCode::Arj, "a.arj", "arj a -y -m0 -v20000 $A a.txt large.txt z.txt");
    EXPECT_EQ(list(), "a.txt=5 large.txt=" + std::to_string(text.size()) + " z.txt=4");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    // A file whose pieces lie in several volumes counts once.
    EXPECT_EQ(result.files, 3u);
    archive = folder / "a.a01";  // any volume stands for the set
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "large.txt"), text);
    EXPECT_EQ(read(out / "z.txt"), "last");

    fs::remove_all(out);
    // The volume is put aside rather than deleted, as the next part of the test needs the set
    // complete again.
    fs::rename(folder / "a.a01", folder / "lost");
    archive = folder / "a.arj";
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_TRUE(failures().starts_with((folder / "a.a01").string() + ": " + VolumeMissingText)) << failures();
    EXPECT_EQ(read(out / "z.txt"), "last") << "it stands behind the lost volume";
    EXPECT_FALSE(fs::exists(out / "large.txt"));
    fs::rename(folder / "lost", folder / "a.a01");
    archive = folder / "a.a01";

    fs::remove_all(out);
    fs::remove(folder / "a.a02");
    // z.txt is lost with the last volume too, but no remaining volume mentions it. So the report
    // can name the volume and the file that breaks off, and nothing else.
    const std::string missing = (folder / "a.a02").string() + ": " + VolumeMissingText + "\n";
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_EQ(failures(), missing + "large.txt: " + VolumeMissingText + "\n");
    EXPECT_EQ(read(out / "a.txt"), "first");
    EXPECT_FALSE(fs::exists(out / "large.txt"));
    // The file lies whole in the first volume. Who asks for it alone is not troubled with a volume
    // that it does not need.
    EXPECT_EQ(run('x', {{"a.txt"}}), ArcDone) << failures();

    fs::remove(folder / "a.arj");  // then the rest has no beginning
    EXPECT_EQ(run('t', {{"large.txt"}}), ArcSomeFailed);
}

TEST_F(OtherFormats, WhoTakesAFolderHearsOfALostVolume) {
    fs::create_directory(source / "d");
    for (const char* name : {"d/1", "d/2", "d/3"}) write(source / name, std::string(6000, 'x'));
    make(ArchiveTypeCode::Arj, "a.arj", "arj a -y -m0 -vw10000 $A d/1 d/2 d/3");  // a whole file in each
    fs::remove(folder / "a.a01");
    // No file runs over into another volume, so d/2 vanishes from the list without a broken piece.
    // The gap in the volumes' numbers is all that tells of it.
    EXPECT_EQ(list(), "d/1=6000 d/3=6000");
    const std::string missing = (folder / "a.a01").string() + ": " + VolumeMissingText + "\n";
    // Asking for the folder, or by name for both files that are listed, amounts to asking for
    // everything, and so the lost volume must be told. The request for d/3 alone below leaves
    // something out on purpose and succeeds.
    const std::vector<ArcName> folderOrAll[] = {{{"d", ArcName::Tree}}, {{"d/1"}, {"d/3"}}};
    for (const auto& names : folderOrAll) {
        EXPECT_EQ(run('x', names), ArcSomeFailed);
        EXPECT_EQ(failures(), missing);
    }
    EXPECT_EQ(run('x', {{"d/3"}}), ArcDone) << failures();
}

TEST_F(OtherFormats, AnArjCommentFromEuropeKeepsItsLetters) {
    // The callback is a plain function pointer, so the lambda can capture nothing. A static
    // variable is within its reach all the same.
    static std::string shown;
    host.comment = [](void*, const char* text, char*, size_t) { return shown = text, 0; };
    write(source / "a.txt", "first");
    constexpr int western = 850;
    for (const char* comment : {"Shareware für Bastler", "転載自由"}) {
        // The first letter picks the code page: the German comment is written in page 850, the
        // Japanese one in the old code page. The archive does not say which it was, yet both must
        // be shown with the right letters.
        write(source / "comment", EncodeText(comment, *comment == 'S' ? western : OldCodePage()));
        // The archive of the first round is removed, or the second would be added to it instead of
        // starting anew.
        make(ArchiveTypeCode::Arj, "a.arj", "rm -f $A && arj a -y -zcomment $A a.txt");
        EXPECT_EQ(list(), "a.txt=5");
        EXPECT_EQ(shown, comment);
    }
}

TEST_F(OtherFormats, AnOlderArjSetDoesNotGoOnBehindALostVolume) {
    write(source / "a.txt", "new");
    write(source / "large.txt", std::string(25'000, 'x'));
    make(ArchiveTypeCode::Arj, "a.arj", "arj a -y -m0 -v10000 $A a.txt large.txt; echo old >a.txt; arj a -y old a.txt");
    // This small archive, made on its own, is about to take the name of the third volume. Two
    // things must speak against it: its age, and the gap in front of it.
    std::string older = read(source / "old.arj");
    constexpr size_t madeAt = 12, headerAt = 4;
    // Four bytes of 1 are a DOS time in August 1980, so the forged volume is certainly older than
    // the set that has just been made.
    older.replace(madeAt, 4, 4, '\1');
    // The length is a 16-bit number of which the low byte is taken, so this holds for headers
    // shorter than 256 bytes, as with the short name here.
    const size_t size = static_cast<uint8_t>(older[2]);
    // The sum covers the header's bytes from offset 4 and stands right behind them. It has to be
    // made anew after the change of time, or the volume would be turned away as damaged and its
    // age would not be tried.
    older.replace(headerAt + size, 4, ByteWriter().u32(Crc32(0, older.substr(headerAt, size))).bytes);
    FolderTest::write(folder / "a.a02", older);
    fs::remove(folder / "a.a01");
    EXPECT_EQ(run('x'), ArcSomeFailed);
    // The stray volume has a file of the same name with "old" in it, which must not replace this
    // one.
    EXPECT_EQ(read(out / "a.txt"), "new");
}

TEST_F(OtherFormats, LaterArjVolumesOpenWithoutTheFirst) {
    write(source / "large.txt", std::string(25'000, 'x'));
    write(source / "m.txt", std::string(10'000, 'm'));
    write(source / "z.txt", "last");
    make(ArchiveTypeCode::Arj, "A.ARJ", "arj a -y -m0 -v10000 $A large.txt m.txt z.txt");
    // The first volume is still there, with its length and what lies behind 512 bytes, but cannot
    // be known as an archive. It is to be reported like one that is missing.
    FolderTest::write(folder / "A.ARJ", std::string(512, '\0') + read(folder / "A.ARJ").substr(512));
    // Opening the last volume must lead back to those in front of it as well: m.txt does not fit
    // behind the end of large.txt and is continued in another volume.
    for (const char* opened : {"A.A01", "A.A03"}) {
        fs::remove_all(out);
        archive = folder / opened;
        EXPECT_EQ(run('x'), ArcSomeFailed);
        EXPECT_EQ(failures(),
                  (folder / "A.ARJ").string() + ": " + VolumeMissingText + "\nlarge.txt: " + VolumeMissingText + "\n")
            << "once for all its pieces";
        EXPECT_EQ(read(out / "m.txt"), std::string(10'000, 'm')) << opened;
        EXPECT_EQ(read(out / "z.txt"), "last");
    }
}

TEST_F(OtherFormats, NumberedArjFilesAreVolumesOrBackups) {
    write(source / "large.txt", std::string(25'000, 'x'));
    // The first volume has a number for its extension, and the following ones count on from it.
    // The same form of name is usual for backups, so the contents have to tell which it is.
    make(ArchiveTypeCode::Arj, "a.001", "arj a -y -m0 -v10000 $A large.txt");
    for (const char* opened : {"a.001", "a.003"}) {
        archive = folder / opened;
        EXPECT_EQ(list(), "large.txt=25000") << opened;
        EXPECT_EQ(run('t'), ArcDone) << failures();
    }
    // Without the first one the next begins with a whole file.
    make(ArchiveTypeCode::Arj, "c.001",
         "head -c 9000 /dev/zero >c1 && cp c1 c2 && cp c1 c3 && arj a -y -m0 -v10000 $A c?");
    fs::remove(archive);
    archive = folder / "c.002";
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_EQ(failures(), (folder / "c.001").string() + ": " + VolumeMissingText + "\n");
    // Two archives with a whole file each. Nothing is continued from one to the other, so b.002 is
    // no volume of b.arj. It is made last and therefore the one that is opened.
    make(ArchiveTypeCode::Arj, "b.arj", "echo newer >b && arj a -y $A b");
    make(ArchiveTypeCode::Arj, "b.002", "echo old >b && arj a -y $A b");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "b"), "old\n") << "not what is in b.arj";
}

TEST_F(OtherFormats, ALaterArjVolumeThatBreaksOffIsNotSound) {
    make(ArchiveTypeCode::Arj, "a.arj",
         "for i in 1 2 3 4 5 6 7 8; do head -c 3000 /dev/zero | tr '\\0' $i >f$i; done; arj a -y -m0 -v10000 $A f?");
    const fs::path second = folder / "a.a01";
    const std::string bytes = read(second);
    // The search begins behind the two bytes that open the volume itself, so it finds the headers
    // of the first and then the second file. The contents are rows of digits and cannot be taken
    // for such a mark.
    const size_t firstFile = bytes.find("\x60\xEA", 2), secondFile = bytes.find("\x60\xEA", firstFile + 2);
    ASSERT_NE(secondFile, bytes.npos);
    // The cut falls exactly in front of a header. What is left consists of whole files, and only
    // the missing end of the volume shows that something is gone.
    FolderTest::write(second, bytes.substr(0, secondFile));  // as after a broken download
    EXPECT_EQ(run('t'), ArcDamaged);
    EXPECT_EQ(run('x'), ArcDamaged);
    std::string other = bytes;
    // One changed bit in the second file's header no longer agrees with the header's sum. The last
    // volume lies behind the damage and must still give its files.
    other[secondFile + 12] ^= 1;
    FolderTest::write(second, other);
    EXPECT_EQ(run('x'), ArcDamaged);
    EXPECT_EQ(read(out / "f8"), std::string(3000, '8')) << "the other volumes are sound";
}

TEST_F(OtherFormats, FilesBehindADamagedArjHeaderComeOut) {
    // The lost file is an archive itself, whose files are none of the outer one.
    make(ArchiveTypeCode::Arj, "a.arj",
         "echo a >a && echo b >b && echo c >c && arj a -y inner b && head -c 100000 /dev/zero >>inner.arj && "
         "arj a -y -m0 $A a inner.arj c b");
    std::string bytes = read(archive);
    const size_t lost = bytes.find("inner.arj"), last = bytes.rfind("b\n");
    ASSERT_NE(lost, bytes.npos);
    // The name found first is the one in the outer archive's header, whose sum is wrong from now
    // on. With it the length of the contents is lost, so the next header has to be searched for,
    // past those of the inner archive. The change stays in bytes and is therefore also in the
    // shortened copy below.
    FolderTest::write(archive, bytes.replace(lost, 3, "\xF6\xF6\xF6"));
    // The inner archive has a file named b as well. If its headers were taken for the outer one's,
    // b would be listed twice.
    EXPECT_EQ(list(), "a=2 c=2 b=2");
    EXPECT_EQ(run('t'), ArcDamaged);
    EXPECT_EQ(run('x'), ArcDamaged);
    EXPECT_EQ(read(out / "a") + read(out / "c") + read(out / "b"), "a\nc\nb\n");
    FolderTest::write(archive, bytes.substr(0, last));  // and the end is lost, too
    EXPECT_EQ(run('x'), ArcDamaged);
    EXPECT_EQ(read(out / "c"), "c\n");
}

TEST_F(OtherFormats, AnArjArchiveFilledUpByAModemTransferIsSound) {
    make(ArchiveTypeCode::Arj, "a.arj", "echo a >a && arj a -y $A a && printf '\\032\\032\\032' >>$A");
    EXPECT_EQ(run('t'), ArcDone) << failures();
}

TEST_F(OtherFormats, WhatFillsTheLastClusterOfAPackedSetupFileIsNoDamage) {
    write(source / "setup.txt", "old installation disks");
    make(ArchiveTypeCode::SevenZip, "setup.tx_", "mscompress setup.txt && mv setup.txt_ $A && truncate -s 4096 $A");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    // Bytes behind the packed data do no harm, but missing ones do: the other half of the rule, so
    // that the filling is not accepted by ignoring the end altogether.
    fs::resize_file(archive, 20);
    EXPECT_NE(run('t'), ArcDone);
}

TEST_F(OtherFormats, APackedSetupFileHasTheTimeOfItsContents) {
    write(source / "setup.txt", "old installation disks");
    make(ArchiveTypeCode::SevenZip, "setup.tx_",
         "mscompress setup.txt && mv setup.txt_ $A && touch -d '1998-05-05 10:00:00 UTC' $A");
    list();
    ASSERT_EQ(entries.size(), 1u);
    // The format has no place for a time, so that of the packed file itself is given. That is why
    // the line above sets it last, on the archive under its final name.
    EXPECT_EQ(entries[0].facts.writeTime, FromUnixTime(894'362'400));
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(fileStamp(out / entries[0].path).writeTime, FromUnixTime(894'362'400));
}

TEST_F(OtherFormats, ArjMadeOnUnixKeepsTimesAndModes) {
    write(source / "run.sh", "#!/bin/sh\n");
    // A mode that a new file does not usually get, so the check after extraction cannot pass by
    // chance.
    chmod((source / "run.sh").c_str(), 0750);
    make(ArchiveTypeCode::Arj, "a.arj", "touch -d '2021-03-04 05:06:08 UTC' run.sh && arj a -y $A run.sh");
    list();
    ASSERT_EQ(entries.size(), 1u);
    EXPECT_EQ(entries[0].facts.writeTime, FromUnixTime(1'614'834'368));
    // The kind of file belongs to the mode, as in what stat returns, and not just the permissions.
    EXPECT_EQ(entries[0].facts.mode, S_IFREG | 0750u);
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(fs::status(out / "run.sh").permissions(), static_cast<fs::perms>(0750));
}

TEST_F(OtherFormats, LocalTimesFollowTheZonesRulesOfTheirDay) {
    setenv("TZ", "EST5EDT,M3.2.0,M11.1.0", 1);
    tzset();
    // The upper half is the date, with the years from 1980 in 7 bits, the month in 4 and the day
    // in 5: 0x1C2F is 14, 1 and 15. The lower half, 0x6000, is 12 in the bits of the hours.
    constexpr uint32_t winter = 0x1C2F6000, summer = 0x1CEF6000;  // noon of 15 January and of 15 July 1994
    ByteWriter arj, disk;
    // The entry of type 2 without a name stands for the archive itself and must come first. The
    // other two are empty files, so no contents follow their headers.
    for (const auto& [name, type, time] : {std::tuple("", 2, winter), {"a", 0, winter}, {"b", 0, summer}}) {
        ByteWriter header;  // from DOS
        // The first byte is the length of the fixed part, which has to agree with what is written:
        // eight single bytes, four of time and 18 zeros are 30. The name begins right behind.
        header.u8(30).u8(11).u8(1).u8(0).u8(0).u8(0).u8(type).u8(0).u32(time).text(std::string(18, 0)).text(name);
        // One zero ends the name, the other is an empty comment.
        header.text("\0\0"s);
        arj.text("\x60\xEA").u16(static_cast<uint16_t>(header.bytes.size())).text(header.bytes);
        arj.u32(Crc32(0, header.bytes)).u16(0);
    }
    // A header of length zero ends the archive.
    arj.text("\x60\xEA\0\0"s);
    // Boot sector, table and top folder take one sector each here: a single table, and 16 entries
    // of 32 bytes. The two files are empty and need no cluster.
    disk.text("\xEB\x3C\x90MSDOS5.0").u16(512).u8(1).u16(1).u8(1).u16(16).u16(32).u8(0xF0).u16(1);
    disk.text(std::string(510 - disk.bytes.size(), 0)).u16(0xAA55).text("\xF0\xFF\xFF").text(std::string(509, 0));
    for (const auto& [name, time] : {std::pair("A          ", winter), {"B          ", summer}})
        disk.text(name).u8(0x20).text(std::string(10, 0)).u32(time).text(std::string(6, 0));
    disk.bytes.resize(32 * 512);
    for (const auto& [name, type, bytes] :
         {std::tuple("a.arj", ArchiveTypeCode::Arj, arj.bytes), {"a.img", ArchiveTypeCode::SevenZip, disk.bytes}}) {
        command.type = type;
        archive = folder / name;
        FolderTest::write(archive, bytes);
        list();
        ASSERT_EQ(entries.size(), 2u) << name;
        // Noon in winter is 17:00 UTC in this zone, and noon in summer 16:00. If the offset of the
        // current day were used for both, one of the two would be wrong by an hour at whatever
        // time of year the test runs.
        EXPECT_EQ(entries[0].facts.writeTime, FromUnixTime(758'653'200)) << name;
        EXPECT_EQ(entries[1].facts.writeTime, FromUnixTime(774'288'000)) << name;
    }
    // The zone belongs to the whole process, so the one set above would also hold for the tests
    // that follow.
    setenv("TZ", "Asia/Tokyo", 1);
    tzset();
}

TEST_F(OtherFormats, AnArjArchiveBehindAnotherIsNotPassedOverInSilence) {
    make(ArchiveTypeCode::Arj, "a.arj",
         "echo a >a && echo b >b && arj a -y $A a && arj a -y b b && cat b.arj >>$A && true");
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_EQ(read(out / "a"), "a\n");
}

TEST_F(OtherFormats, ArjLinksAreNotEmptyFiles) {
    // The name is needed four times: for the file itself, for the argument and as the target of
    // both links.
    const std::string name(40, 'n');
    write(source / name, "contents");
    make(ArchiveTypeCode::Arj, "a.arj",
         "ln " + name + " other && ln -s " + name + " link && mkfifo pipe && arj a -y -a1 -2s $A ./" + name +
             " ./other link pipe");
    // The hard link and the symbolic one are both shown with their target, and the pipe as a file
    // without contents. Testing can pass, since all that the archive holds can be read.
    EXPECT_EQ(list(), name + "=8 other>" + name + " link>" + name + " pipe=0");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    EXPECT_EQ(run('x'), ArcSomeFailed) << "no pipe is ever made";
    EXPECT_EQ(read(out / "other"), "contents");
    EXPECT_EQ(fs::read_symlink(out / "link"), name);
    EXPECT_FALSE(fs::exists(out / "pipe"));
}

TEST_F(OtherFormats, TheLastChapterOfAnArjArchiveCounts) {
    make(ArchiveTypeCode::Arj, "a.arj",
         "echo old >a && echo b >b && arj ac $A a b && echo newer >a && touch -d tomorrow a && arj ac $A a b");
    // The archive keeps both states of a, with 4 and 6 bytes, while b did not change and appears
    // once. The list shows the old state too, but extraction must end with the newer one.
    EXPECT_EQ(list(), "a=4 a=6 b=2");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a"), "newer\n");
}

TEST_F(OtherFormats, ArjFilesWithoutTheirPathsDoNotReplaceEachOther) {
    // Without their folders both files are simply called a, though one came from b and the other
    // from c.
    make(ArchiveTypeCode::Arj, "a.arj", "mkdir b c && echo b >b/a && echo c >c/a && arj a -e -y $A b/a c/a");
    EXPECT_EQ(run('x'), ArcSomeFailed) << "only one of them can have the name, and the user has to know";
}

TEST_F(OtherFormats, EncryptedArjIsRefusedWithoutAQuestion) {
    write(source / "a.txt", "secret");
    make(ArchiveTypeCode::Arj, "a.arj", "arj a -y -gkey $A a.txt");
    host.password = [](void*, const char*, const char*, int, char*, size_t) -> int {
        ADD_FAILURE() << "no password can help";
        return ZelborCancel;
    };
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_EQ(failures(), "a.txt: この暗号化方式には対応していません。\n");
}

TEST_F(OtherFormats, CpioArchivesWithSumsHaveNoneOfLinks) {
    make(ArchiveTypeCode::SevenZip, "a.cpio",
         "ln -s other link && (bsdtar --format=newc -cf - link | sed s/070701/070702/g >$A)");
    // The changed mark promises a sum, but the field still holds the zero that was written for a
    // format without one. The link's contents are the letters of its target, so adding them up
    // would report damage.
    EXPECT_EQ(run('t'), ArcDone) << failures();
}

TEST_F(OtherFormats, CpioLinksBehindTheirFileAreNotEmptyFiles) {
    std::string bytes;
    for (const auto& [name, contents] : {std::pair("first", "contents"), {"second", ""}, {"TRAILER!!!", ""}}) {
        char header[160];
        // The three entries share one device and one inode number. That, with no contents of its
        // own, is what makes the second a link to the first.
        constexpr unsigned file = 07, mode = 0100644, links = 2;
        // The fields are octal digits of fixed width with nothing between them. The length of a
        // name counts its closing zero, which is why 1 is added here and a zero appended below.
        snprintf(header, sizeof header, "070707%06o%06o%06o%06o%06o%06o%06o%011o%06zo%011zo", 1u, file, mode, 0u, 0u,
                 links, 0u, 1'600'000'000u, strlen(name) + 1, strlen(contents));
        bytes.append(header).append(name).append(1, '\0').append(contents);
    }
    write(archive, bytes);
    EXPECT_EQ(list(), "first=8 second>first");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "second"), "contents");
    fs::remove_all(out);
    // The contents stand in the record of a file that was not asked for. They have to be taken
    // from there without creating that file.
    EXPECT_EQ(run('x', {{"second"}}), ArcDone) << failures();
    EXPECT_EQ(read(out / "second"), "contents") << "it needs no other name";
    EXPECT_FALSE(fs::exists(out / "first"));
}

// The first one of a kernel's disk holds only the microcode.
TEST_F(OtherFormats, AnArchiveBehindACpioArchiveIsNotPassedOverInSilence) {
    write(source / "a.txt", "first");
    write(source / "b.txt", "second");
    make(ArchiveTypeCode::SevenZip, "initrd.img",
         "bsdtar --format=newc -cf $A a.txt && (bsdtar --format=newc -czf - b.txt >>$A)");
    EXPECT_EQ(list(), "a.txt=5");
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_EQ(run('x'), ArcSomeFailed);
    // The report names the archive, because it cannot say which files stand in the part that is
    // not read.
    EXPECT_EQ(failures(), archive.string() + ": 後ろに続くデータ (別の書庫など) は読み込めません。\n");
    EXPECT_EQ(read(out / "a.txt"), "first");
    // The file that was asked for is whole, so the data behind the archive is no concern of this
    // request.
    EXPECT_EQ(run('x', {{"a.txt"}}), ArcDone) << failures();
}

TEST_F(OtherFormats, Another7zBehindOneIsNotPassedOverInSilence) {
    write(source / "a.txt", "text");
    make(ArchiveTypeCode::SevenZip, "a.7z", "7z a $A a.txt");
    const std::string bytes = read(archive);
    // Bytes that are no archive may follow without a complaint. It is the beginning of another
    // archive that counts, found directly behind the first or after a stretch of zeros.
    FolderTest::write(archive, bytes + "a signature, say");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    for (const size_t between : {0, 3000}) {  // as on a disk
        FolderTest::write(archive, bytes + std::string(between, 0) + bytes);
        for (const char letter : {'t', 'x'}) EXPECT_EQ(run(letter), ArcSomeFailed) << between;
        EXPECT_EQ(failures(), archive.string() + ": 後ろに続くデータ (別の書庫など) は読み込めません。\n");
    }
}

TEST_F(OtherFormats, InstallersOfNsisAreHeldAgainstTheirSum) {
    // The length counts the 28 bytes of the installer's own header, the five of "files" and the
    // four of the sum. It is written into that header and has to agree with what follows.
    constexpr size_t begin = 1024, size = 28 + 5 + 4;
    const std::string program(begin, 'p'), data = "\xEF\xBE\xAD\xDENullsoftInst"s;
    ByteWriter installer;
    installer.text(program).u32(0).text(data).u32(0).u32(size).text("files");
    // The first 512 bytes are not in the sum. It is computed before it is appended and so does not
    // count itself, and the text added when the file is written lies outside the length.
    installer.u32(Crc32(0, std::string_view(installer.bytes).substr(512)));
    command.archive = folder / "setup.exe";
    EngineRun run(command, nullptr, result, {});
    for (const bool isSound : {true, false}) {
        write(command.archive, installer.bytes + "signature");
        EXPECT_EQ(sz::HasNsisSum(command.archive, begin, run), isSound);
        // Offset 30 is the third letter of "files", behind the header of 28 bytes. In the second
        // round the stored sum no longer fits, while the rest of the structure is intact.
        installer.bytes[begin + 30] ^= 1;
    }
}

TEST_F(OtherFormats, AnotherVolumeOfFirmwareIsNotPassedOverInSilence) {
    constexpr size_t length = 4096;
    const uint8_t volumeId[] = {0x78, 0xE5, 0x8C, 0x8C, 0x3D, 0x8A, 0x1C, 0x4F,
                                0x99, 0x35, 0x89, 0x61, 0x85, 0xC3, 0x2D, 0xD3};
    ByteWriter volume;
    volume.text(std::string(16, 0)).text({reinterpret_cast<const char*>(volumeId), 16}).u64(length).text("_FVH");
    // The 72 is the length of this header, counted from the zeros at its start to the last zeros
    // of this line. The file begins right behind it.
    volume.u32(0x40800).u16(72).u16(0xCDCD).u32(0x2000000).u32(1).u32(length).u64(0);
    // The file's header has 24 bytes, and the text behind it 16. Their sum, 40, is the 0x28 in it.
    // The name is an identifier that begins with 0, 1, 2, 3, read as a number with the lowest byte
    // first, hence 03020100 below.
    volume.text("\0\1\2\3\4\5\6\7\x8\x9\xA\xB\xC\xD\xE\xF\x5F\xAA\1\0\x28\0\0\xF8"s).text("a file's content");
    volume.bytes.resize(length, '\xFF');
    command.type = ArchiveTypeCode::SevenZip;
    archive = folder / "a.fd";
    FolderTest::write(archive, volume.bytes);
    EXPECT_EQ(run('t'), ArcDone) << failures();
    // The second volume is a valid one of the same kind. The first is still extracted, but the
    // result must not claim that this was everything.
    FolderTest::write(archive, volume.bytes + volume.bytes);
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_EQ(read(out / "03020100"), "a file's content");
}

TEST_F(OtherFormats, XarKeepsHardLinksAndNames) {
    write(source / "a&b.txt", "one file");
    write(source / "書類/一覧.txt", "list");
    fs::create_hard_link(source / "a&b.txt", source / "second.txt");
    make(ArchiveTypeCode::SevenZip, "a.xar", "bsdtar --format xar -cf $A 'a&b.txt' second.txt 書類");
    // The table of contents is XML, where the ampersand stands in escaped form. The link's target
    // has to be the decoded name as well.
    EXPECT_EQ(list(), "a&b.txt=8 second.txt>a&b.txt 書類/ 書類/一覧.txt=4");
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "second.txt"), "one file");
    EXPECT_EQ(read(out / "書類/一覧.txt"), "list");
    EXPECT_EQ(run('t'), ArcDone) << failures();

    // Blanks at the beginning of a name are easily lost when XML is read. Here both the folder and
    // the file in it start with them.
    write(source / "  docs/ b.txt", "in front");
    make(ArchiveTypeCode::SevenZip, "b.xar", "bsdtar --format xar -cf $A '  docs'");
    EXPECT_EQ(list(), "  docs/   docs/ b.txt=8");
}

// Japanese Windows gives "手紙" on a stick or a floppy disk no other name than the bytes of its short one.
TEST_F(OtherFormats, ShortNamesOfFatDisksAreReadInTheOldCodePage) {
    constexpr size_t sector = 512, sectors = 32;
    constexpr uint8_t folderType = 0x10, longNameType = 0x0F, fileType = 0x20;
    // Fills up one sector. The contents must not be longer, as the unsigned difference would wrap.
    const auto filled = [](std::string bytes) { return bytes.append(sector - bytes.size(), '\0'); };
    const auto entry = [](const std::string& name, uint8_t type, uint16_t cluster, uint32_t size) {
        ByteWriter written;
        written.text(name).u8(type).text(std::string(14, '\0')).u16(cluster).u32(size);
        return written.bytes;
    };
    ByteWriter disk, longName;
    // With one table and one sector for the top folder, cluster 2 is sector 3. The sectors joined
    // below must therefore stay in this order: table, top folder, inner folder as cluster 2, then
    // "x" and "y" as 3 and 4.
    disk.text("\xEB\x3C\x90MSDOS5.0").u16(sector).u8(1).u16(1).u8(1).u16(16).u16(sectors).u8(0xF0).u16(1);
    disk.text(std::string(sector - 2 - disk.bytes.size(), '\0')).u16(0xAA55);
    const std::string shortName = "BERSIC~1TXT";
    uint8_t sum = 0;
    // The usual sum of a short name: turn the byte right by one bit and add the next letter. The
    // long name repeats it and counts only if it fits the entry that follows, otherwise the short
    // name would be shown.
    for (const char letter : shortName) sum = static_cast<uint8_t>((sum << 7 | sum >> 1) + letter);
    const std::u16string letters = u"Übersicht.txt";
    // The 1 is the number of this part of the name, and the 0x40 marks it as the last one.
    longName.u8(0x41);
    for (size_t at = 0; at < letters.size(); ++at) {
        // The letters lie in three groups of 5, 6 and 2, with other fields between them. The name
        // has just the 13 letters that one entry can hold, so it needs no closing zero.
        if (at == 5) longName.u8(longNameType).u8(0).u8(sum);
        if (at == 11) longName.u16(0);
        longName.u16(letters[at]);
    }
    // Nine bytes are six entries of 12 bits. The clusters from 2 to 5 all end their chains.
    const std::string table("\xF0\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF", 9);
    const std::string root =
        entry("\x8E\xE8\x8E\x86       ", folderType, 2, 0) + entry("\x8E\xCA\x90\x5E    JPG", fileType, 3, 1);
    const std::string inner = entry(".          ", folderType, 2, 0) + entry("..         ", folderType, 0, 0) +
                              longName.bytes + entry(shortName, fileType, 4, 1);
    std::string bytes = disk.bytes + filled(table) + filled(root) + filled(inner) + filled("x") + filled("y");
    command.type = ArchiveTypeCode::SevenZip;
    archive = folder / "stick.img";
    FolderTest::write(archive, bytes.append(sectors * sector - bytes.size(), '\0'));
    EXPECT_EQ(list(), "手紙/ 写真.JPG=1 手紙/Übersicht.txt=1");
    for (const char* start : {"\xEB\x3C\x90", "\xEB\x1C\x90", "\x60\x3C\x90"}) {  // of a PC, early DOS, an X68000
        fs::remove_all(out);
        FolderTest::write(archive, bytes.replace(0, 3, start));
        ASSERT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "写真.JPG"), "x");
        EXPECT_EQ(read(out / "手紙/Übersicht.txt"), "y");
        // This comes at the end of the second round, so the third disk is read without the mark at
        // the end of its first sector as well.
        if (start[1] == '\x1C') bytes.replace(sector - 2, 2, 2, '\0');
    }
}

// Programs that copy a floppy disk may leave out what they could not read, and a transfer as text adds bytes.
TEST_F(OtherFormats, AnImageOfAFloppyDiskOfAnotherLengthIsNotSimplySound) {
    command.type = ArchiveTypeCode::SevenZip;
    archive = folder / "a.img";
    FolderTest::write(archive, floppyDisk());
    // The file and the folder end at byte 4608, so even the shortest image still has their
    // contents. What differs is the length: a missing sector at the end is told apart from a cut
    // inside a sector, and whole sectors too many are accepted.
    for (const auto& [size, code] : {std::pair(floppySize, ArcDone),
                                     {floppySize - floppySector, ArcEndMarkMissing},
                                     {9999, ArcDamaged},
                                     {floppySize + 7, ArcDamaged},
                                     {floppySize + 8 * floppySector, ArcDone}}) {
        // The same image is cut and lengthened from round to round. Growing adds zeros, which is
        // what the disk had there, so nothing but the length changes.
        fs::resize_file(archive, size);
        EXPECT_EQ(run('t'), code) << size << failures();
    }
    // The folder's sector moves up into the place of the file. The place where the folder should
    // be then holds zeros.
    FolderTest::write(archive, floppyDisk().erase(floppyFileAt, floppySector));
    EXPECT_EQ(run('t'), ArcDamaged) << "a sector in front of a folder was left out";
    FolderTest::write(archive, floppyDisk().replace(floppyFileAt + floppySector, floppySector, floppySector, '\0'));
    EXPECT_EQ(run('t'), ArcDamaged) << "the folder's own was lost";
}

TEST_F(OtherFormats, AFatDiskWithThreeTablesIsRead) {
    constexpr size_t tablesAt = 16, nameAt = 54;
    command.type = ArchiveTypeCode::SevenZip;
    archive = folder / "a.img";
    std::string disk = floppyDisk().replace(nameAt, 5, "FAT12");
    disk[tablesAt] = 3;
    // Puts a second copy of the first table in front, which moves everything behind it by one
    // sector, as a reader expects that counts three tables. The unused last sector is cut off, so
    // the length still agrees with the boot sector.
    FolderTest::write(archive, disk.insert(floppySector, disk, floppySector, floppySector).substr(0, floppySize));
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "A.TXT"), "x");
}

// As on a stick that was pulled out before its second table was written.
TEST_F(OtherFormats, AnOlderSecondTableOfAFatDiskDoesNotCount) {
    // One boot sector and two tables of two sectors put the top folder at 5, and its 16 entries
    // take one sector. Cluster 600 is chosen for its entry in the table: at byte 900 it lies in
    // the second half of the second sector, where the two tables differ.
    constexpr size_t sectors = 680, topAt = 5, firstCluster = 6, number = 600;
    const std::string ends(floppySector, '\xFF'), older = ends.substr(floppySector / 2);
    ByteWriter disk;
    const auto fillTo = [&](size_t sector) { disk.text(std::string(sector * floppySector - disk.bytes.size(), '\0')); };
    disk.text("\xEB\x3C\x90MSDOS5.0").u16(floppySector).u8(1).u16(1).u8(2).u16(16).u16(sectors).u8(0xFD).u16(2);
    disk.text(std::string(floppySector - 2 - disk.bytes.size(), '\0')).u16(0xAA55).text("\xFD\xFF\xFF");
    fillTo(2);
    // The first table marks cluster 600 as the end of a chain. In the second one the matching
    // sector is filled for 256 bytes only, and the entry, at 388 in that sector, is zero, as if
    // the cluster were free.
    disk.text(ends).text("\xFD\xFF\xFF");
    fillTo(4);
    disk.text(older);
    fillTo(topAt);
    disk.text("A       TXT ").text(std::string(14, '\0')).u16(number).u32(1);
    // Clusters are counted from 2, so number 600 is sector 604.
    fillTo(firstCluster + number - 2);
    disk.text("x");
    fillTo(sectors);
    command.type = ArchiveTypeCode::SevenZip;
    archive = folder / "a.img";
    FolderTest::write(archive, disk.bytes);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "A.TXT"), "x");
    // Clears the second sector of the first table and the top folder. The older table still marks
    // clusters as used, and these must not be taken for files that were lost.
    for (const size_t emptied : {size_t{2}, topAt})
        disk.bytes.replace(emptied * floppySector, floppySector, floppySector, '\0');
    FolderTest::write(archive, disk.bytes);
    EXPECT_EQ(run('t'), ArcDone) << "all files were deleted";
}

// The first sectors of a floppy disk are those that wear out first.
TEST_F(OtherFormats, AFloppyDiskIsReadWithoutItsFirstSectors) {
    command.type = ArchiveTypeCode::SevenZip;
    archive = folder / "a.img";
    for (const size_t lost : {0, 1}) {  // what describes the disk, and its first table of clusters
        // Zeros and a repeated word are two kinds of filling for a sector that could not be read.
        // The lengths 1 and 4 divide 512, so the loop below replaces exactly one sector and moves
        // nothing.
        for (const std::string& filling : {std::string(1, '\0'), std::string("BAD!")}) {
            std::string disk = floppyDisk();
            for (size_t at = 0; at < floppySector; at += filling.size())
                disk.replace(lost * floppySector + at, filling.size(), filling);
            FolderTest::write(archive, disk);
            fs::remove_all(out);
            // The return value is left open here. What counts is that the file comes out, and that
            // a test still reports the damage.
            run('x');
            EXPECT_EQ(read(out / "A.TXT"), "x") << lost << filling;
            EXPECT_EQ(run('t'), ArcDamaged);
        }
    }
    constexpr size_t topFolder = 3 * floppySector;
    FolderTest::write(archive, floppyDisk().replace(topFolder, floppySector, floppySector, '\0'));
    EXPECT_NE(run('t'), ArcDone) << "nothing is left but clusters in use";
}

TEST_F(OtherFormats, IndexOfALibraryIsNoFile) {
    // The index that ar writes for the linker is stored in front as a member without a file name.
    // The list must begin with the object file instead.
    make(ArchiveTypeCode::SevenZip, "a.a", "echo 'int f(){return 1;}' > f.c && cc -c f.c && ar rcs $A f.o");
    EXPECT_TRUE(list().starts_with("f.o=")) << list();
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_FALSE(fs::exists(out / "1.txt"));
}

TEST_F(OtherFormats, ADamagedPackageIsNotSound) {
    std::string text;
    // Unsigned numbers wrap without harm, so this gives the same text each time. Its digits change
    // too much to pack down to little, which keeps the middle of a package inside the contents of
    // b.txt.
    for (unsigned number = 1; text.size() < 100'000; number = number * 1103515245 + 12345)
        text += std::to_string(number);
    write(source / "a.txt", "first");
    write(source / "b.txt", text);
    const struct {
        const char *name, *line;
        bool withSum = false;
    } packages[] = {
        {"a.deb",
         "printf '2.0\\n' >../debian-binary && tar -czf ../data.tar.gz . && tar -czf ../control.tar.gz a.txt && cd .. "
         "&& "
         "ar rc $A debian-binary control.tar.gz data.tar.gz"},
        {"sum.rpm", "bsdtar --format=newc -cf $A a.txt b.txt", true},
        {"a.rpm", "bsdtar --format=newc -czf $A a.txt b.txt"},
    };
    for (const auto& [name, line, withSum] : packages) {
        SCOPED_TRACE(name);
        make(ArchiveTypeCode::SevenZip, name, line);
        std::string bytes = read(archive);
        // What bsdtar wrote is just the inside of the package. The one without packing has nothing
        // to check the contents by except the sum in the header, while the packed one brings its
        // own.
        if (archive.extension() == ".rpm") bytes = rpmPackage(bytes, withSum);
        FolderTest::write(archive, bytes);
        EXPECT_EQ(run('t'), ArcDone) << failures();
        // A single bit in the middle, so that the structure in front of it stays readable.
        bytes[bytes.size() / 2] ^= 4;
        FolderTest::write(archive, bytes);
        EXPECT_NE(run('t'), ArcDone);
    }
    // The archive is still the last one of the loop, with its damage.
    EXPECT_NE(run('x'), ArcDone);
    EXPECT_EQ(read(out / "a.txt"), "first") << "what stands before the damage is saved";
}

TEST_F(OtherFormats, AnInstallerWithADamagedCabinetIsNotSound) {
    write(source / "a.wxs",
          "<Wix xmlns='http://schemas.microsoft.com/wix/2006/wi'><Product Id='*' Name='a' Version='1' Language='0' "
          "Manufacturer='a' UpgradeCode='*'><Package/><Media Id='1' Cabinet='a.cab' EmbedCab='yes'/>"
          "<Directory Id='TARGETDIR' Name='a'><Component Id='a' Guid='*'><File Id='a' Source='a.wxs'/></Component>"
          "</Directory><Feature Id='a' Level='1'><ComponentRef Id='a'/></Feature></Product></Wix>");
    make(ArchiveTypeCode::SevenZip, "a.msi", "wixl -o $A a.wxs");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    const std::string bytes = read(archive);
    const size_t cabinet = bytes.find("MSCF");
    ASSERT_NE(cabinet, bytes.npos);
    std::string other = bytes;
    // The installer around the cabinet is not touched and still opens. The damage can be found
    // only by looking into the cabinet, and the report names that file.
    other[cabinet + 200] ^= 4;
    FolderTest::write(archive, other);
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_TRUE(failures().starts_with("a.cab: ")) << failures();
    constexpr size_t flagsAt = 30;
    constexpr char hasNext = 2;
    // The changed bit from above is still in place. The cabinet now claims to continue in another
    // one, so its contents are not tried and the same damage gives no failure.
    other[cabinet + flagsAt] |= hasNext;
    FolderTest::write(archive, other);
    EXPECT_EQ(run('t'), ArcDone) << "nobody can unpack a cabinet of a set alone";
    constexpr size_t filesAt = 28;
    other = bytes;
    // Starts again from the sound bytes and clears the low byte of the number of files, which was
    // 1. The cabinet is then valid as an empty one.
    other[cabinet + filesAt] = 0;
    FolderTest::write(archive, other);
    EXPECT_EQ(run('t'), ArcDone) << "installers that only change settings may have an empty cabinet";
}

TEST_F(OtherFormats, ATestReadsWhatHasNoSum) {
    write(source / "a.txt", std::string(300'000, 'a'));
    make(ArchiveTypeCode::SevenZip, "a.a", "ar rc $A a.txt");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    // The callback gets the path through this pointer, as a lambda that captures could not be
    // passed.
    host.owner = &archive;
    // The file shrinks after its length of 300,000 has been read from the list. No sum is stored,
    // so the test can notice the loss only if it really reads the contents to their end.
    host.started = [](void* owner, char, uint64_t, uint32_t) {  // the list is read by then
        fs::resize_file(*static_cast<const fs::path*>(owner), 200'000);
        return 0;
    };
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_TRUE(failures().starts_with("a.txt: ")) << failures();
}

TEST_F(OtherFormats, AShiftedDiskCopyIsNotSound) {
    write(source / "a.txt", std::string(3000, 'a'));
    make(ArchiveTypeCode::SevenZip, "a.wim", "wimlib-imagex capture . $A");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    std::string bytes = read(archive);
    // One more byte in the middle leaves the places noted in the file wrong by one for what lies
    // behind it.
    FolderTest::write(archive, bytes.insert(bytes.size() / 2, "x"));
    EXPECT_NE(run('t'), ArcDone);
}

TEST_F(OtherFormats, LinksInDiskCopiesFromLinuxLeadWhereTheyDid) {
    make(ArchiveTypeCode::SevenZip, "a.wim",
         "ln -s /etc/hostname absolute && ln -s ../x relative && ln -s /etc folder && "
         "wimlib-imagex capture --compress=none . $A");
    // The list is kept, since the three entries are searched for one by one and may stand in any
    // order.
    const std::string listed = list();  // in an order that depends on the disk
    for (const char* entry : {"folder>/etc", "relative>../x", "absolute>/etc/hostname"})
        EXPECT_NE(listed.find(entry), listed.npos) << listed;
    // The same link as one of Windows' own, which it marks as parts of the system.
    write(source / "mark.py",
          "import hashlib, struct, sys\n"
          "image = bytearray(open(sys.argv[1], 'rb').read())\n"
          "image[image.index(b'\\x10\\4\\0\\0')] |= 4\n"
          "size, table = struct.unpack_from('<QQ', image, 48)\n"
          "for at in range(table, table + (size & (1 << 56) - 1), 50):\n"
          "    size, data = struct.unpack_from('<QQ', image, at)\n"
          "    image[at + 30:at + 50] = hashlib.sha1(image[data:data + (size & (1 << 56) - 1)]).digest()\n"
          "open(sys.argv[1], 'wb').write(image)\n");
    // The script adds the system attribute to the first entry it finds with the attributes of a
    // linked folder. The sums of the image's parts are then made anew, or it would be refused as
    // damaged. Editing in place works because the image was made without compression.
    make(ArchiveTypeCode::SevenZip, "a.wim", "python3 mark.py $A");
    EXPECT_NE(list().find("folder/"), listed.npos) << "as Windows marks its own";
}

TEST_F(OtherFormats, AnyPartOfASplitWimOpensTheSet) {
    write(source / "a.txt", "text");
    // The two random files cannot be packed, so parts of one megabyte must be at least three. The
    // tool is given the name without the 2, and the second part is the one that is opened.
    make(ArchiveTypeCode::SevenZip, "a2.swm",
         "head -c 1500000 /dev/urandom > b; head -c 1500000 /dev/urandom > c; wimlib-imagex capture . ../all.wim && "
         "wimlib-imagex split ../all.wim ${A%2.swm}.swm 1");
    ASSERT_TRUE(fs::exists(archive));
    EXPECT_EQ(list(), "a.txt=4 b=1500000 c=1500000");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "c"), read(source / "c"));
    // Under another name the part finds no others that belong to it. It can be listed, but testing
    // and extracting must report that the set is not whole.
    fs::copy_file(archive, folder / "b2.swm");
    archive = folder / "b2.swm";
    EXPECT_NE(list(), "") << "without the first it is shown as it is";
    EXPECT_EQ(run('t'), ArcDamaged);
    EXPECT_EQ(run('x'), ArcDamaged);
}

TEST_F(OtherFormats, ADiskCopyWithoutFilesIsSound) {
    make(ArchiveTypeCode::SevenZip, "a.wim", "wimlib-imagex capture . $A");
    EXPECT_EQ(run('t'), ArcDone) << failures();
}

TEST_F(OtherFormats, MissingPieceOfA7zIsNamed) {
    write(source / "a.txt", std::string(3000, 'a'));
    // Stored unpacked, the 3000 bytes and the archive's own data give three pieces of 1000 bytes
    // and a short fourth. The two that are cut are thus one from the middle and the last.
    make(ArchiveTypeCode::SevenZip, "a.7z.001", "7z a -mx=0 -v1000b ${A%.001} a.txt");
    for (const char* cut : {"a.7z.002", "a.7z.004"}) {
        const auto size = fs::file_size(folder / cut);
        fs::resize_file(folder / cut, size / 2);
        EXPECT_EQ(run('x'), ArcFailed);
        EXPECT_TRUE(failures().starts_with((folder / cut).string() + ": ")) << failures();
        // The length comes back with zeros in place of what was cut. That is enough here, because
        // the next rounds depend on lengths and on which pieces exist.
        fs::resize_file(folder / cut, size);
    }
    fs::remove(folder / "a.7z.003");
    EXPECT_EQ(run('x'), ArcFailed);
    EXPECT_EQ(failures(), (folder / "a.7z.003").string() + ": " + VolumeMissingText + "\n");
}

TEST_F(OtherFormats, A7zWhoseDownloadBrokeOffIsNotCalledUnknown) {
    write(source / "a.txt", std::string(3000, 'a'));
    make(ArchiveTypeCode::SevenZip, "a.7z", "7z a -mx=0 $A a.txt");
    // The directory of a 7z stands at its end, and the first bytes tell where. The cut file still
    // has that beginning, which is how it differs from a file of an unknown kind.
    fs::resize_file(archive, 2000);
    EXPECT_EQ(run('t'), ArcFailed);
    EXPECT_EQ(failures(), archive.string() + ": この書庫は途中までしかありません。\n");
}

TEST_F(OtherFormats, ASetWithADamagedDirectoryLacksNothing) {
    write(source / "a.txt", std::string(3000, 'a'));
    make(ArchiveTypeCode::SevenZip, "a.7z.001", "7z a -mx=0 -v1k ${A%.001} a.txt");
    std::fstream piece(folder / "a.7z.003", std::ios::in | std::ios::out | std::ios::binary);
    // The last byte of the third piece is at 3071, behind 32 bytes of header and the 3000 of the
    // file, and so in the directory. The pieces are complete, and the report must not name one of
    // them as missing.
    piece.seekp(-1, std::ios::end).put('\xFF');
    piece.close();
    EXPECT_EQ(run('t'), ArcFailed);
    EXPECT_EQ(failures(), archive.string() + ": " + GetText(Str::NotRecognisedAsArchive) + "\n");
}

TEST_F(OtherFormats, PiecesOfAnArchiveWithoutItsBeginningAreNotCalledSound) {
    write(source / "a.txt", std::string(3000, 'a'));
    for (const char* name : {"a.7z.001", "a.zip.001"}) {
        SCOPED_TRACE(name);
        make(ArchiveTypeCode::SevenZip, name, "7z a -mx=0 -v1000b ${A%.001} a.txt");
        // The piece keeps its length of 1000 bytes, so the set looks complete and only the lost
        // beginning is wrong.
        write(archive, std::string(1000, 'x'));
        EXPECT_EQ(run('t'), ArcDamaged);
    }
}

TEST_F(OtherFormats, PiecesInFrontOfAMissingOneAreNotTheWholeFile) {
    const std::string text(4500, 'a');
    write(source / "a.txt", text);
    // 4500 bytes give four full pieces and one of 500. No archive is inside, so the pieces are
    // simply joined to one file.
    make(ArchiveTypeCode::SevenZip, "a.chd.001", "split -b 1000 -a 3 --numeric-suffixes=1 a.txt ${A%001}");
    write(folder / "a.chd.BAT", "copy /B a.chd.001 + a.chd.002 + a.chd.003 + a.chd.004 + a.chd.005 a.chd\r\n");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a.chd"), text) << "whatever another program's file means";

    // The rounds add up: first the last piece is missing, which leaves four of equal length, and
    // then one in the middle too. The joined file of the run before is removed, so that one found
    // afterwards would be new.
    for (const std::string missing : {"a.chd.005", "a.chd.003"}) {
        fs::remove(folder / missing);
        fs::remove(out / "a.chd");
        EXPECT_EQ(run('x'), ArcFailed);
        EXPECT_NE(failures().find(missing), std::string::npos) << failures();
        EXPECT_FALSE(fs::exists(out / "a.chd"));
    }

    // Pieces 1 and 2 remain and follow each other without a gap. Nothing in their names or lengths
    // shows that a third is missing.
    fs::remove(folder / "a.chd.004");
    write(folder / "a.chd.BAT", "copy /B a.chd.001 + a.chd.002 b.chd\r\ncopy /B b.chd + a.chd.003 b.chd\r\n");
    EXPECT_EQ(run('x'), ArcFailed) << "only the file that joins them on Windows tells that there was one more";
    // This one speaks of other files, so it must not make the two pieces look incomplete.
    write(folder / "a.chd.BAT", "copy /B other.001 + other.003 b.chd\r\n");
    EXPECT_EQ(run('x'), ArcDone) << failures();
}

// Otherwise "only newer" leaves the file as it was joined before the last piece had come.
TEST_F(OtherFormats, AJoinedFileHasTheTimeOfItsNewestPiece) {
    write(source / "a.txt", std::string(2500, 'a'));
    make(ArchiveTypeCode::SevenZip, "a.chd.001",
         "split -b 1000 -a 3 --numeric-suffixes=1 a.txt ${A%001} && touch -d '1998-05-05 9:00:00 UTC' ${A%1}[12] &&"
         "touch -d '1998-05-05 10:00:00 UTC' ${A%1}3");
    ASSERT_EQ(run('x'), ArcDone) << failures();
    // The time is that of the third piece. The first one, which is opened, is an hour older.
    EXPECT_EQ(fileStamp(out / "a.chd").writeTime, FromUnixTime(894'362'400));
}

TEST_F(OtherFormats, ADocumentInPiecesComesBackAsTheFileThatItWas) {
    // The script is a shell script, where an apostrophe inside quotes is written as '\''. The name
    // has to be read back as it's.docx. The number in the loop's condition is that of the pieces.
    const std::string document = "it's.docx", script = "#!/bin/sh\nfile='./it'\\''s.docx'\nwhile [ $# -lt 2 ]; do\n";
    write(source / "a.txt", std::string(1500, 'a'));
    make(ArchiveTypeCode::Zip, "a.001", "zip -0 a.zip a.txt && split -b 1000 -a 3 --numeric-suffixes=1 a.zip ${A%001}");
    // At this point there is no script, and the joined pieces are opened as the zip that they are.
    // Once the script is there, the type changes below and the document itself is what comes out.
    EXPECT_EQ(list(), "a.txt=1500") << "by another program";
    const std::string whole = read(source / "a.zip");
    CCalcHash hash;
    hash.Update(whole);
    write(folder / "a.sh", script + "sha256=" + hash.FinalHex() + "\n");
    command.type = ArchiveTypeCode::SevenZip;
    EXPECT_EQ(run('t'), ArcDone) << failures();
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / document), whole);
    // The fourth piece is added before the third, so the set is tried with a leftover behind a gap
    // and then with two that follow on directly. The script's count of 2 decides in both cases.
    for (const char* older : {"a.004", "a.003"}) {
        write(folder / older, std::string(1000, 'x'));
        EXPECT_EQ(run('t'), ArcDone) << older << " was left by a longer split\n" << failures();
    }

    fs::remove(out / document);
    // The piece has the right length but other contents, so just the sum in the script can tell.
    // The document is removed first, as an older copy would hide that none was written.
    write(folder / "a.002", std::string(whole.size() - 1000, 'x'));
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_FALSE(fs::exists(out / document)) << "as after the script";

    fs::remove(folder / "a.002");
    EXPECT_EQ(run('x'), ArcFailed) << "only the script tells that there was one";
    // A script comes from the same source as the pieces, and this name leads out of the folder. It
    // is not taken over: the name comes back empty.
    write(folder / "a.sh", "\nfile='./../b'\nwhile [ $# -lt 2 ]; do\n");
    EXPECT_EQ(ReadSplitScript(folder / "a.001").file, "");
}

TEST_F(OtherFormats, NumberedBackupsAreArchivesOfTheirOwn) {
    for (const char* line : {"(ls a.txt | cpio -o >$A)", "arj a -y ../a a.txt && mv ../a.arj $A"}) {
        SCOPED_TRACE(line);
        // home.001 is made last and is the one opened, with home.002 already beside it. Each holds
        // its own name as text, so the result shows which archive was read.
        for (const char* name : {"home.002", "home.001"}) {
            write(source / "a.txt", name);
            make(std::string_view(line).starts_with("arj") ? ArchiveTypeCode::Arj : ArchiveTypeCode::SevenZip, name,
                 line);
        }
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "a.txt"), "home.001");
    }
}

TEST_F(OtherFormats, ACutCpioArchiveIsSound) {
    write(source / "a.txt", std::string(2000, 'a'));
    make(ArchiveTypeCode::SevenZip, "a.cpio.001",
         "(ls a.txt | cpio -o -H newc >../all) && split -b 1000 -a 3 --numeric-suffixes=1 ../all ${A%001}");
    EXPECT_EQ(run('t'), ArcDone) << failures();
}

TEST_F(OtherFormats, ASetMayHaveMoreVolumesThanAProgramMayHaveFilesOpen) {
    std::string text;
    // Numbers in a row rather than one repeated letter, so a piece that is read twice or in the
    // wrong place would change the text.
    for (int number = 0; text.size() < 12'000; ++number) text += std::to_string(number);
    write(source / "a.txt", text);
    make(ArchiveTypeCode::SevenZip, "a.7z.001", "7z a -mx=0 -v10b ${A%.001} a.txt");
    ASSERT_TRUE(fs::exists(folder / "a.7z.1200"));
    const rlimit usual = {1024, 1024};
    // 1200 pieces are more than the 1024 files allowed here, so they cannot all be open together.
    // The hard limit is lowered too, and a process without special rights cannot raise it again:
    // later tests in this process run under it.
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a.txt"), text);
}

// As in a container with few processes. The filter for programs has four coders.
TEST_F(OtherFormats, A7zIsReadWhereNoMoreThreadsCanBeMade) {
    write(source / "a.txt", "text");
    make(ArchiveTypeCode::SevenZip, "a.7z",
         "7z a -m0=BCJ2 -m1=LZMA -m2=LZMA -m3=LZMA -mb0:1 -mb0s1:2 -mb0s2:3 $A a.txt");
    // EAGAIN is what the system answers when no further process or thread is allowed. Extraction
    // has to finish with the threads it has.
    RunWithRefusedCall(SYS_clone3, EAGAIN, [&] { EXPECT_EQ(run('x'), ArcDone) << failures(); });
    EXPECT_EQ(read(out / "a.txt"), "text");
}

// Makes an image of 4 MB the only partition of a disk.
const std::string asPartition =
    " && { head -c 446 /dev/zero; printf '\\0\\0\\2\\0\\203\\202\\3\\0\\1\\0\\0\\0\\0\\040\\0\\0';"
    " head -c 48 /dev/zero; printf '\\125\\252'; cat $A; } > $A.disk && mv $A.disk $A";

// Ext4 writes a group's bitmap of inodes with its first file. Until then what the disk held before stands there.
TEST_F(OtherFormats, FileSystemOnAUsedDiskIsSound) {
    write(source / "a.txt", "text");
    // The image is filled with 0xFF before the file system is made on it, and nodiscard keeps
    // mke2fs from clearing it. Small groups of 1024 blocks give several of them, so that some hold
    // no file and keep the old bytes.
    const std::string disk =
        "head -c 4194304 /dev/zero | tr '\\0' '\\377' > $A && "
        "/sbin/mke2fs -q -F -t ext4 -E nodiscard -g 1024 -d . -O ^has_journal";
    // The options are appended directly to the list that the common part ends with. The second
    // form arranges the descriptions of the groups differently, so they are found elsewhere.
    const std::string plain = disk + " $A", others = disk + ",^resize_inode,meta_bg $A";
    // In the third, the file system begins one sector later, behind 446 + 16 + 48 + 2 = 512 bytes
    // of partition table.
    for (const std::string& line : {plain, others, plain + asPartition}) {
        SCOPED_TRACE(line);
        make(ArchiveTypeCode::SevenZip, "a.img", line);
        EXPECT_EQ(run('t'), ArcDone) << failures();
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "a.txt"), "text");
        fs::remove_all(out);
    }
}

// A disk that was in use until its plug was pulled has its newest contents in the journal alone.
TEST_F(OtherFormats, FileSystemIsReadWithItsJournal) {
    write(source / "a.txt", "old text");
    write(source / "b.txt", "one text");
    // The text has 8 bytes like those it replaces, since the journal carries the block and not a
    // new length. With 4 bytes of mark, 4 of text and 1016 zeros it fills one block of 1024. A
    // journal stores such a block without its mark, which has to be put back on reading.
    write(folder / "new", "\xC0\x3B\x39\x98 new" + std::string(1016, 0));  // begins like a block of the journal
    // Looks up where the two files lie and writes a new block for each into the journal, then
    // revokes the one for b. The journal is closed without being carried out, so the blocks on the
    // disk still hold the old text.
    const auto disk = [](const std::string& type, const std::string& sums) {
        return "/sbin/mke2fs -q -F -b 1024 -J size=1 -d . -t " + type +
               " $A 4M && place() { /sbin/debugfs -R \"bmap $1 0\" $A; } && a=$(place a.txt) && b=$(place b.txt) && "
               "printf '%s\\n' 'jo " +
               sums +
               "' \"jw -b $a ../new\" \"jw -b $b ../new\" \"jw -r $b\" jc |"
               " /sbin/debugfs -w $A";
    };
    // The variants have a journal with sums, one of the older file system, and a disk where the
    // block numbers count from the partition and not from the start of the image.
    for (const std::string& line : {disk("ext4", "-c -v 3"), disk("ext3", ""), disk("ext4", "") + asPartition}) {
        SCOPED_TRACE(line);
        make(ArchiveTypeCode::SevenZip, "a.img", line);
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "a.txt"), "\xC0\x3B\x39\x98 new");
        EXPECT_EQ(read(out / "b.txt"), "one text") << "the journal has taken its change back";
        fs::remove_all(out);
    }
}

// Its inode names one block hundreds of thousands of times, and each time that takes back hundreds of changes.
TEST_F(OtherFormats, AForgedJournalTakesLittleMemory) {
    write(source / "a.txt", "text");
    make(ArchiveTypeCode::SevenZip, "a.img",
         "/sbin/mke2fs -q -F -b 2048 -d . -t ext3 $A 8M && j=$(/sbin/debugfs -R 'bmap <8> 0' $A) && "
         "printf 'sif <8> block[%s] %d\\n' 2 0 IND $((j + 2)) DIND $((j + 3)) | /sbin/debugfs -w $A && "
         "/sbin/debugfs -w -R 'feature needs_recovery' $A");
    constexpr size_t blockSize = 2048;
    std::string disk = read(archive);
    // Searches the journal's first block by its mark and type. The numbers of a journal have their
    // highest byte first, unlike those of the file system around it.
    const size_t journal = disk.find("\xC0\x3B\x39\x98\0\0\0\4"s);
    ASSERT_NE(journal, disk.npos);
    // Writes one number over a block of the journal from the given byte to its end. It is copied
    // in the machine's own order, which suits the block numbers of the file system on a machine
    // that stores the lowest byte first.
    const auto fill = [&](size_t block, size_t from, uint32_t number) {
        for (size_t at = from; at < blockSize; at += sizeof number)
            memcpy(&disk[journal + block * blockSize + at], &number, sizeof number);
    };
    disk.replace(journal + 16, 16, "\xFF\xFF\xFF\xFF\0\0\0\1\0\0\0\1\0\0\0\1"s);  // very long, and not empty
    fill(1, 16, 0);
    // Block 1 becomes a list of blocks whose changes are taken back. Its length of 0x800 counts
    // the 16 bytes in front, so it has (2048 - 16) / 4 = 508 entries.
    disk.replace(journal + blockSize, 16, "\xC0\x3B\x39\x98\0\0\0\5\0\0\0\1\0\0\x08\0"s);
    const auto first = static_cast<uint32_t>(journal / blockSize);
    // Block 2 holds 512 numbers that all lead to that list, and block 3 leads 512 times to block
    // 2. The inode uses both, which makes 512 + 512 * 512 = 262,656 blocks to read. Kept one by
    // one, their 508 entries would be over 133 million.
    fill(2, 0, first + 1);
    fill(3, 0, first + 2);
    write(archive, disk);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    // This is the highest use of the whole process so far, so tests that ran before it in the same
    // process count too.
    rusage used{};
    getrusage(RUSAGE_SELF, &used);
    EXPECT_LT(used.ru_maxrss, 1'500'000) << "kilobytes";
    EXPECT_EQ(read(out / "a.txt"), "text");
}

// Windows fills the empty part of such a file when somebody opens it. The engine reads zeros there, and of encrypted
// files what stands on the disk.
TEST_F(OtherFormats, FilesThatOnlyTheirSystemCanReadAreFailures) {
    const std::string disk = "'" + (folder / "a.img").string() + "'", mounted = "'" + source.string() + "'";
    const std::string mount = "exec >/dev/null 2>&1; truncate -s 8M " + disk + " && mkfs.ntfs -FQq " + disk +
                              " && ntfs-3g -o efs_raw " + disk + " " + mounted;
    if (std::system(mount.c_str()) != 0) GTEST_SKIP() << "only root can mount a disk";
    const auto mark = [&](const char* name, const char* kind, const std::string& note) {
        EXPECT_EQ(setxattr((source / name).c_str(), kind, note.data(), note.size(), 0), 0) << name;
    };
    // The files differ in two ways, in whether they have data on the disk and whether they carry
    // the mark set below. Only cloud has the mark and no data. The mark alone leaves here
    // readable, and empty parts alone leave holes a file of zeros.
    for (const char* name : {"cloud", "here", "holes"}) write(source / name, name == "here"s ? "text" : "");
    for (const char* name : {"cloud", "holes"}) fs::resize_file(source / name, 5000);
    for (const char* name : {"cloud", "here"}) mark(name, "system.ntfs_reparse_data", "\x1A\x60\0\x90\4\0\0\0note"s);
    write(source / "locked", std::string(512, 'x') + "\2\0"s);  // its last two bytes tell how many are not its own
    mark("locked", "system.ntfs_efsinfo", "\x40"s + std::string(63, 0));
    // The disk is unmounted before it is read, so that everything has reached the image. The
    // source folder is then an ordinary one again, and the ext4 part below can use it.
    ASSERT_EQ(std::system(("umount " + mounted).c_str()), 0);

    // The disk exists already, and the call just sets the type and the path.
    make(ArchiveTypeCode::SevenZip, "a.img", "true");
    EXPECT_NE(run('t'), ArcDone);
    EXPECT_NE(run('x'), ArcDone);
    EXPECT_EQ(failures(),
              "cloud: Windows でしか読めないため、解凍できません (OneDrive のファイルなど)。\n"
              "locked: この暗号化方式には対応していません。\n");
    EXPECT_FALSE(fs::exists(out / "cloud") || fs::exists(out / "locked"));
    EXPECT_EQ(read(out / "here"), "text");
    EXPECT_EQ(read(out / "holes"), std::string(5000, 0));

    write(source / "a.txt", "text");
    // The flag 0x800 marks the file as encrypted, and 0x80000 keeps the one for extents that the
    // file needs to be found. Its contents stay plain text, so the refusal must come from the
    // flag.
    make(ArchiveTypeCode::SevenZip, "b.img",
         "/sbin/mke2fs -q -d . -t ext4 $A 4M && /sbin/debugfs -w -R 'sif a.txt flags 0x80800' $A");
    EXPECT_NE(run('x'), ArcDone);
    EXPECT_EQ(failures(), "a.txt: この暗号化方式には対応していません。\n");
}
