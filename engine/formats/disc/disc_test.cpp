/*
 * Makes small disc images with outside writers, mostly genisoimage, breaks or joins them byte by
 * byte, and checks what the archive commands and DiscImage then list, test and extract. A test
 * usually puts files below `source`, calls make() to write `archive` anew, and may read, change
 * and write that image before list() and run() look at it. Tests for discs written to twice go
 * through makeFirst() or addGap() and then makeNext(), since a later session must know the sector
 * where it will stand. Each test compares names, sizes and result codes, so a changed set of files
 * in SetUp() changes expectations far below.
 */
#include <fcntl.h>
#include <linux/loop.h>
#include <sys/ioctl.h>
#include <sys/stat.h>

#include <cstdlib>
#include <set>

#include "common/archives/bytes.h"
#include "common/archives/probe.h"
#include "common/base/descriptor.h"
#include "engine/formats/disc/disc_image.h"
#include "engine/frontend/tried_archive.h"

namespace fs = std::filesystem;

namespace {

// Holds the files that go into an image and the helpers that make, join and patch images. The
// ASSERTs in these helpers end only the helper, not the test that called it, so a failed make()
// lets the test run on with whatever `archive` holds.
class Disc : public TriedArchive {
protected:
    Disc() : TriedArchive(ArchiveTypeCode::Iso) {}

    // Chooses files that tell the kinds of names apart: a Japanese name that short names cannot
    // hold, a link and a mode that need Rock Ridge, and an empty file that has no place of its
    // own. The 3,000,000 digits fill 1,464 sectors and a part of one more, so that tests can find
    // a sector full of '7' and break the image in the middle of a file.
    void SetUp() override {
        TriedArchive::SetUp();
        source = folder / "in";
        fs::create_directories(source / "docs/deep");
        put("docs/deep/numbers.txt", std::string(3'000'000, '7'));
        put("docs/長い名前のファイル.txt", "text");
        put("empty", "");
        put("run.sh", "#!/bin/sh\n");
        chmod((source / "run.sh").c_str(), 0555);
        fs::create_symlink("docs/deep", source / "link");
    }
    // Replaces what a file held before; its folder must exist already.
    void put(const std::string& name, const std::string& text) const {
        std::ofstream(source / name, std::ios::binary) << text;
    }
    // Writes `archive` anew, so whatever is still needed of the image before must be read first.
    // The options stand behind the usual character set, which lets a test name another one.
    void make(const std::string& options) {
        const std::string line = "genisoimage -quiet -input-charset utf-8 " + options + " -o '" + archive.string() +
                                 "' '" + source.string() + "' 2>/dev/null";
        ASSERT_EQ(std::system(line.c_str()), 0) << line;
    }
    // The images of a disc that is written to twice, one behind the other.
    struct Session {
        // The whole disc so far with its gap; makeNext() puts it in front, since make() overwrites
        // `archive`.
        std::string bytes;
        // Tells the writer by -C where the last session began and where the next will begin, as
        // its addresses count from the beginning of the disc.
        std::string options;  // for the next one
        // The same bytes as a file, for tests that join the older files by -M. Each addGap()
        // writes to the same path, so a copy holds its session only until the next call.
        fs::path copy;
    };
    // The first session begins at sector 0, which is what -C needs as the start of the last one.
    Session makeFirst(const std::string& options) {
        make(options);
        return addGap(options, 0);
    }
    // Expects `archive` to hold the whole disc so far, and `lastSession` to be the sector at which
    // its last session begins.
    Session addGap(const std::string& options, uint64_t lastSession) const {
        // Leaves about 7,000 sectors between the sessions and makes the result odd, so that
        // nothing can count on a round number: 2,000 sectors give 9,000, and then 9,001.
        const uint64_t next = (fs::file_size(archive) / SectorSize + 7'000) | 1;  // on a CD it may be any sector
        fs::resize_file(archive, next * SectorSize);
        const fs::path copy = folder / "older.iso";
        fs::copy_file(archive, copy, fs::copy_options::overwrite_existing);
        return {read(archive), options + " -C " + std::to_string(lastSession) + "," + std::to_string(next), copy};
    }
    // Makes the next session alone, then joins it behind the older bytes. These end just at the
    // sector named by -C, so the addresses in the new session are right only in the joined image.
    void makeNext(const Session& first, const std::string& options) {
        make(first.options + options);
        write(first.bytes + read(archive));
    }
    // Changes bytes that stand so far behind the beginning of the directory record with this identifier.
    void patchRecord(const std::string& identifier, size_t at, const std::string& bytes) {
        std::string image = read(archive);
        // The length of an identifier stands in front of it, at byte 32 of the record. Searching
        // for both keeps a longer name with the same end from matching; for "RUN.SH;1" the byte is
        // 8. Only the first match is changed.
        const size_t name = image.find(static_cast<char>(identifier.size()) + identifier);
        ASSERT_NE(name, std::string::npos) << identifier;
        write(image.replace(name - 32 + at, bytes.size(), bytes));
    }

    fs::path source;
};

// Offsets in a directory record of ISO 9660. Place and length are stored there in both byte
// orders, and the tests change the four bytes of the first, little-endian one. The zone is the
// last of the seven bytes of the date, which therefore begins at 18.
constexpr size_t extentAt = 2, lengthAt = 10, zoneAt = 24, flagsAt = 25;

// Puts a zero byte before each letter, the high one first: "199" becomes 00 31 00 39 00 39. That
// is right for ASCII names, which is what the tests pass.
std::string wide(std::string_view name) {  // as Joliet stores it
    std::string bytes;
    for (const char letter : name) bytes.append(1, '\0').append(1, letter);
    return bytes;
}

}  // namespace

// Goes through the trees that DiscImage::readSession() chooses from. With -J -R the names are
// those of Joliet, but joinUnixFacts() must bring in the link and the modes, or the comparison
// with the source would fail.
TEST_F(Disc, EveryKindOfNames) {
    const std::string folders = "docs/ docs/deep/ docs/deep/numbers.txt=3000000 docs/長い名前のファイル.txt=4 empty=0 ";
    const struct {
        const char *options, *method;
        std::string list;
        // Short names and Joliet alone cannot give back links or modes, so such images are not
        // compared with the source.
        bool isWhole;  // links and modes, too
    } cases[] = {
        {"-iso-level 1", "Iso", "DOCS/ DOCS/DEEP/ DOCS/DEEP/NUMBERS.TXT=3000000 DOCS/________.TXT=4 EMPTY=0 RUN.SH=10",
         false},
        {"-J", "Joliet", folders + "run.sh=10", false},
        {"-R", "Iso", folders + "link>docs/deep run.sh=10", true},
        {"-J -R", "Joliet", folders + "link>docs/deep run.sh=10", true},
        {"-udf -J -R", "Udf",
         "docs/deep/numbers.txt=3000000 docs/deep/ docs/長い名前のファイル.txt=4 docs/ empty=0 link>docs/deep "
         "run.sh=10",
         true},
    };
    for (const auto& [options, method, wanted, isWhole] : cases) {
        SCOPED_TRACE(options);
        make(options);
        EXPECT_EQ(list(), wanted) << failures();
        EXPECT_EQ(entries.back().method, method);
        EXPECT_EQ(run('t'), ArcDone) << failures();
        // Clears what the case before has extracted, or its files could pass for those of this
        // one.
        fs::remove_all(out);
        ASSERT_EQ(run('x'), ArcDone) << failures();
        // The files were made a moment ago, so a time older than an hour would mean that the date
        // or its zone was misread.
        EXPECT_GT(fs::last_write_time(out / entries.back().path),
                  fs::file_time_type::clock::now() - std::chrono::hours(1));
        if (!isWhole) continue;
        // Compares contents and the targets of links, but not modes; these are checked by stat()
        // below.
        const std::string compare = "diff -r --no-dereference '" + source.string() + "' '" + out.string() + "'";
        EXPECT_EQ(std::system(compare.c_str()), 0);
        struct stat status {};
        ASSERT_EQ(stat((out / "run.sh").c_str(), &status), 0);
        // The source has 0555; with the owner's right to write, 0200, that makes 0755.
        EXPECT_EQ(status.st_mode & 0777, 0755u) << "can be run, and changed again";
    }
}

// Each name makes isRightAlone() choose Rock Ridge for a reason of its own: 74 letters are more
// than 64, ':' and '?' are replaced, the mountain lies beyond U+FFFF, and 114 letters are too many
// even for long Joliet names. The last name is stored byte by byte as Latin letters, which
// hasNamesMadeOfBytes() notices.
TEST_F(Disc, NamesThatJolietSpoilsComeFromRockRidge) {
    const std::pair<std::string, std::string> cases[] = {{std::string(70, 'n') + ".deb", "-J -R"},
                                                         {"12:30?", "-J -R"},
                                                         {"旅行🗻2026.jpg", "-J -R"},
                                                         {std::string(110, 'n') + ".deb", "-udf -J -joliet-long -R"},
                                                         {"図面 能.dxf", "-J -R -input-charset iso8859-1"}};
    for (const auto& [name, options] : cases) {
        put(name, "x");
        make(options);
        EXPECT_NE(list().find(name + "=1"), std::string::npos) << list();
        // A spoiled name that stayed would make Rock Ridge win in the next case as well, whatever
        // its own name is.
        fs::remove(source / name);
    }
    // The Japanese name in this folder, taken for Latin letters, would by itself decide for Rock
    // Ridge and hide what is tested next.
    fs::remove_all(source / "docs");
    // The byte E9 alone is no valid UTF-8, so hasNamesMadeOfBytes() does not count this name as a
    // sure one. Joliet has the right letter here, and must win.
    put("caf\xE9", "x");
    make("-J -R -input-charset iso8859-1");
    EXPECT_NE(list().find("café=1"), std::string::npos) << "in Joliet, where Rock Ridge has old bytes " << list();
}

// The target of a link has to be decoded as the names are. Otherwise the link would come out with
// old bytes and lead to no file.
TEST_F(Disc, LinksOfOldSystemsLeadToTheirFiles) {
    // In this test `folder` is a name inside the image, and hides the fixture's folder of that
    // name.
    const std::string name = EncodeText("表示能力", 932), folder = EncodeText("ソ連", 932);
    fs::create_directory(source / folder);
    put(folder + "/" + name, "x");
    fs::create_symlink(folder + "/" + name, source / "old");
    make("-R -input-charset iso8859-1");
    EXPECT_NE(list().find("old>ソ連/表示能力 "), std::string::npos) << list();
    ASSERT_EQ(run('x'), ArcDone) << failures();
    // Reading goes through the link, so this fails also when the link is there but its target is
    // spelled otherwise.
    EXPECT_EQ(read(out / "old"), "x");
}

TEST_F(Disc, FilesThatJolietLacksComeFromRockRidge) {
    // hasFilesBeyond() can only count empty files. The one made of the link would stand for the
    // hidden "empty": Joliet would still have one, Rock Ridge has one, and nothing would seem to
    // be missing.
    fs::remove(source / "link");  // this writer makes an empty file of it
    fs::create_directory(source / "bare");
    // Two names for one file may share the place of their contents. With one hidden, Joliet has
    // that place once and Rock Ridge twice: the first name takes the count from 1 to 0, and the
    // second finds 0 and so tells of the loss.
    fs::create_hard_link(source / "run.sh", source / "twin");
    for (const std::string name : {"run.sh", "twin", "empty", "bare"}) {
        make("-J -R -hide-joliet " + name);
        EXPECT_NE(list().find(name + (name == "bare" ? "/" : "=")), std::string::npos) << list();
    }
}

// Two folders with the same files below them are no loop. The guard against folders that lead
// back, which DamageEndsInWords needs, must not take the second one for damage.
TEST_F(Disc, TwoFoldersMayHaveTheSameContents) {
    fs::create_symlink("docs", source / "same");
    for (const std::string kinds : {"-R", "-udf"}) {
        make(kinds + " -f");  // links to folders go in as these
        EXPECT_NE(list().find("same/deep/numbers.txt=3000000"), std::string::npos) << list();
        EXPECT_EQ(run('t'), ArcDone) << failures();
    }
}

// A pipe has no contents, so the test of the image finds nothing wrong. Extracting must report it
// as not made, put no plain file there, and still go on to the other entries.
TEST_F(Disc, NoPipeIsMadeNorAFileInItsPlace) {
    ASSERT_EQ(mkfifo((source / "pipe").c_str(), 0644), 0);
    make("-R");
    EXPECT_EQ(run('t'), ArcDone) << failures();
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_FALSE(fs::exists(out / "pipe"));
    EXPECT_TRUE(fs::exists(out / "run.sh"));
}

TEST_F(Disc, OneEntryOfMany) {
    make("-J");
    command.baseFolder = "docs";
    // The base folder is taken off the paths, so docs/deep/numbers.txt comes out as
    // deep/numbers.txt. The name that does not exist costs the good result but does not keep the
    // other one from coming out.
    EXPECT_EQ(run('x', {{"docs/deep", ArcName::Tree}, {"docs/none"}}), ArcSomeFailed);
    EXPECT_EQ(read(out / "deep/numbers.txt").size(), 3'000'000u);
    EXPECT_FALSE(fs::exists(out / "run.sh"));
    // The entry exists, so ArcImpossible says that the command itself is refused for discs, and
    // not that a name was not found.
    for (const char letter : {'a', 'd', 'n'}) EXPECT_EQ(run(letter, {{"run.sh"}}), ArcImpossible);
}

// Gives 200 files one name by changing their records in place. Names of three digits become three
// letters, so neither the lengths nor the places of the records change.
TEST_F(Disc, FilesOfOneName) {
    constexpr int files = 200;
    for (int number = 100; number < 100 + files; ++number)
        put("docs/" + std::to_string(number), std::to_string(number));
    make("-iso-level 3");
    std::string image = read(archive);
    for (int number = 100; number < 100 + files; ++number) {
        // Six letters with the dot and the version, as "100.;1", hence the 6 in front.
        const std::string identifier = "\x06" + std::to_string(number) + ".;1";
        const size_t at = image.find(identifier);
        ASSERT_NE(at, std::string::npos) << number;
        image.replace(at, identifier.size(), "\x06SAM.;1");
    }
    write(image);
    // One path stands for 200 entries here. A single file comes out, that of the last entry, and
    // the result says that something was left behind.
    EXPECT_EQ(run('x', {{"DOCS/SAM"}}), ArcSomeFailed);
    EXPECT_EQ(read(out / "DOCS/SAM"), "299") << "the last one";
    EXPECT_EQ(result.files, 1u);
}

// After the change a folder and a file are both called DOCS. Asking for the tree must give the two
// files in the folder; the file of the same name would make it three.
TEST_F(Disc, AFolderComesWithoutTheFileOfItsName) {
    put("doct", "file");
    make("-iso-level 1");
    std::string image = read(archive);
    write(image.replace(image.find("DOCT.;1"), 4, "DOCS"));
    EXPECT_EQ(run('x', {{.path = "DOCS", .kind = ArcName::Tree, .index = MadeUpEntry}}), ArcDone) << failures();
    EXPECT_EQ(result.files, 2u);
}

// A record marked as associated belongs to another file of the same name. Without regard to that
// mark its 9 bytes could replace the 10 of the real RUN.SH.
TEST_F(Disc, WhatAMacKeepsBesideAFileDoesNotTakeItsPlace) {
    constexpr char associated = 4;
    put("run.shz", "resources");
    make("-iso-level 3");
    // Must come before the change of the name, since the record is found by its old one.
    patchRecord("RUN.SHZ;1", flagsAt, std::string(1, associated));
    std::string image = read(archive);
    // Both strings have 10 bytes. The shorter identifier is filled up with a zero, so that the
    // record keeps its length and the next one its place.
    write(image.replace(image.find("\x09RUN.SHZ;1"), 10, std::string("\x08RUN.SH;1\0", 10)));
    EXPECT_TRUE(list().ends_with(" RUN.SH=10")) << list();
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "RUN.SH"), "#!/bin/sh\n");
}

TEST_F(Disc, FilesInPartsAndZones) {
    put("run.shz", "and more");
    make("-iso-level 3");
    // The mark says that the file goes on in the next record, so 10 and 8 bytes make one file of
    // 18 under the first name.
    patchRecord("RUN.SH;1", flagsAt, "\x80");  // the next record is its second part
    // The zone counts quarters of an hour: 0x16 is 22, and 22 times 15 minutes are 5:30. So 12:00
    // there is 6:30 in UTC, which is the time expected below.
    patchRecord("RUN.SH;1", zoneAt - 6, std::string("\x7E\x01\x02\x0C\x00\x00\x16", 7));
    EXPECT_TRUE(list().ends_with("RUN.SH=18")) << list();
    EXPECT_EQ(entries.back().facts.writeTime, FromUnixTime(1'767'335'400)) << "12:00 in a zone of 5:30";
    EXPECT_EQ(run('x'), ArcDone);
    EXPECT_EQ(read(out / "RUN.SH"), "#!/bin/sh\nand more");
    // As a signed byte C4 is -60, and 60 quarters are 15 hours. A day further on that is 9:00, so
    // 12:00 there is 3:00 in UTC.
    patchRecord("RUN.SH;1", zoneAt, "\xC4");
    list();
    EXPECT_EQ(entries.back().facts.writeTime, FromUnixTime(1'767'322'800)) << "-15:00, by which genisoimage means 9:00";
}

// A damaged folder must be told by the list already, as files may be missing from it. A file whose
// contents lie beyond the end is listed as usual and fails only when it is read. In both cases the
// sound files still come out.
TEST_F(Disc, DamageEndsInWords) {
    // Little-endian for 2,147,483,647. As a sector number it lies about 4 TiB into the disc, and
    // as a length it is nearly 2 GiB, far beyond this image either way.
    const std::string wide = std::string("\xFF\xFF\xFF\x7F", 4);
    // Gives the four bytes as they stand in the record, so that they can be put into another one:
    // DEEP with the place of DOCS contains itself.
    const auto sectorOf = [&](const std::string& identifier) {
        const std::string image = read(archive);
        return image.substr(image.find(static_cast<char>(identifier.size()) + identifier) - 32 + extentAt, 4);
    };
    make("-iso-level 3");
    const std::string whole = read(archive);
    const struct {
        const char* what;
        std::string identifier;
        size_t at;
        std::string bytes;
        int list, test;
    } cases[] = {
        {"a folder in itself", "DEEP", extentAt, sectorOf("DOCS"), ArcDamaged, ArcDamaged},
        {"a folder beyond the end", "DEEP", extentAt, wide, ArcDamaged, ArcDamaged},
        {"an endless folder", "DEEP", lengthAt, wide, ArcDamaged, ArcDamaged},
        {"a file beyond the end", "RUN.SH;1", lengthAt, wide, ArcDone, ArcSomeFailed},
    };
    for (const auto& [what, identifier, at, bytes, listed, tested] : cases) {
        SCOPED_TRACE(what);
        write(whole);
        patchRecord(identifier, at, bytes);
        EXPECT_NE(list().find("EMPTY=0"), std::string::npos) << "the rest is shown";
        EXPECT_EQ(code, listed);
        EXPECT_EQ(run('t'), tested);
        EXPECT_NE(failures(), "");
        EXPECT_NE(run('x'), ArcDone);
        EXPECT_TRUE(fs::exists(out / "EMPTY"));
    }
    write(whole.substr(0, 30 * 2048));
    EXPECT_NE(run('t'), ArcDone);

    // A copy of a scratched disc has zeros where a folder could not be read.
    write(whole);
    // sectorOf() reads `archive`, which therefore has to hold the whole image again.
    const std::string docs = sectorOf("DOCS");
    std::string copied = whole;
    // The place in the record counts sectors, hence the multiplication. Zeros where a folder
    // should begin must count as damage, not as an empty folder.
    write(copied.replace(ByteReader(docs).u32() * size_t{2048}, 2048, 2048, '\0'));
    EXPECT_NE(list().find("EMPTY=0"), std::string::npos);
    EXPECT_EQ(code, ArcDamaged);
    EXPECT_EQ(run('t'), ArcDamaged);
}

// Tells two short images apart. One lacks whole sectors of zeros at its end and is sound; the
// other lost single bytes, so that the files behind these have moved.
TEST_F(Disc, BytesThatATransferAsTextTookAreMissed) {
    put("docs/deep/lines.txt", "one\r\ntwo\r\n");
    make("-J -R");
    std::string image = read(archive);
    write(image.substr(0, image.size() - 10 * 2048));
    EXPECT_EQ(run('t'), ArcDone) << "a copy without its last, empty sectors: " << failures();
    // Takes out each CR before an LF, wherever in the image the pair stands. The search goes on at
    // the LF that has moved up to `at`. Unless the bytes lost happen to fill whole sectors, the
    // size shows the loss to lacksBytes() at once.
    for (size_t at = 0; (at = image.find("\r\n", at)) != image.npos;) image.erase(at, 1);
    write(image);
    EXPECT_EQ(run('t'), ArcDamaged);
    EXPECT_EQ(run('x'), ArcSomeFailed);
}

TEST_F(Disc, ACopyWithoutTheSectorsThatCouldNotBeReadIsDamaged) {
    // A file of 3,000 bytes ends at 952 in its second sector, with 1,096 zeros behind it. When one
    // sector is lost and y.txt follows x.txt, the first sector of y.txt moves to where x.txt ends,
    // and lacksBytes() finds letters in place of zeros.
    for (const char* name : {"docs/deep/x.txt", "docs/deep/y.txt"}) put(name, std::string(3000, 'x'));
    for (const char* options : {"-J -R", "-udf", ""}) {
        make(options);
        std::string image = read(archive);
        // A whole sector goes, so the size remains a multiple of 2,048 and only the filling behind
        // the files can show the loss.
        write(image.erase(image.find(std::string(SectorSize, '7')) / SectorSize * SectorSize, SectorSize));
        EXPECT_EQ(run('t'), ArcDamaged) << options;
        EXPECT_EQ(run('x'), ArcSomeFailed) << options;
    }
}

// The same bytes are added once in the middle of a file and once behind the volume. Both images
// are too long by the same number, so the length alone cannot decide; hasAddedBytes() must find
// the ends of files moved by just that many bytes.
TEST_F(Disc, ADownloadThatWentOnAtAWrongPlaceIsDamaged) {
    for (const char* name : {"docs/deep/x.txt", "docs/deep/y.txt"}) put(name, std::string(3000, 'x'));
    for (const char* options : {"-J -R", "-udf"}) {
        SCOPED_TRACE(options);
        make(options);
        const std::string image = read(archive);
        // Lies 100,000 bytes into numbers.txt, so that the files stored behind it move while the
        // folders in front stay right.
        const size_t broken = image.find(std::string(SectorSize, '7')) + 100'000;
        // A part that came twice, the whole beginning again, and a message of 33 bytes. With the
        // message, x.txt ends 33 bytes later, so its last 33 letters stand where zeros belong.
        for (const std::string& added : {image.substr(broken - 5000, 5000), image.substr(0, broken),
                                         std::string("<html>504 Gateway Time-out</html>")}) {
            write(std::string(image).insert(broken, added));
            EXPECT_EQ(run('t'), ArcDamaged) << added.size();
            EXPECT_EQ(run('x'), ArcSomeFailed) << added.size();
            write(image + added);
            EXPECT_EQ(run('t'), ArcDone) << "only behind the volume: " << added.size() << failures();
        }
    }
}

TEST_F(Disc, OtherFillingBehindAFileIsNoDamageWhereTheCopyIsLonger) {
    for (const char* name : {"docs/deep/x.txt", "docs/deep/y.txt"}) put(name, std::string(3000, 'x'));
    make("-J -R");
    std::string image = read(archive);
    const size_t end = image.find(std::string("xxx\0", 4));
    ASSERT_NE(end, image.npos);
    // The file leaves 1,096 bytes of its sector free, and the 1,000 dashes stay within them, so no
    // other file is touched.
    image.replace(end + 3, 1000, 1000, '-');
    // With two sectors more, a file that ends at the same point two sectors on looks like the
    // moved end of this one. lastEnds() therefore begins with the last file, and hasAddedBytes()
    // gives up at the first end that has not moved.
    for (const size_t sectors : {2, 150}) {  // by two sectors further on the next file ends just so
        write(image + std::string(sectors * SectorSize, '\0'));
        EXPECT_EQ(run('t'), ArcDone) << sectors << failures();
    }
}

// Programs that copy a scratched disc put zeros where they could not read a sector.
TEST_F(Disc, AFolderWithoutOneOfItsSectorsIsDamaged) {
    // A record has 33 bytes and its name, at least 42 for "100.JPG;1". A hundred of them need more
    // than 4,200 bytes, so the folder takes several sectors and can lose one while the others
    // stay.
    for (int number = 100; number < 200; ++number) put("docs/" + std::to_string(number) + ".jpg", "x");
    fs::remove(source / "link");
    const struct {
        const char *what, *options;
        std::string lost;  // a name in that sector
    } cases[] = {{"the end of a folder", "-J", wide("199.jpg")},
                 {"the end of a folder of ISO 9660", "", "199.JPG"},
                 {"the same, which may have told of links that Joliet lacks", "-J -R", "199.JPG"},
                 {"the whole of a small folder in UDF", "-udf",
                  "\x08"
                  "numbers.txt"},
                 {"the end of a long name", "-R", std::string(20, 'n')}};
    for (const auto& [what, options, lost] : cases) {
        SCOPED_TRACE(what);
        // A name of 240 letters has no room in one record beside its short name, as a record has
        // at most 255 bytes. Its end stands elsewhere and can be lost alone.
        if (lost.starts_with('n')) put(std::string(240, 'n'), "x");
        make(options);
        // Shows that the image is sound before the change, so that the damage below comes from the
        // lost sector.
        EXPECT_EQ(run('t'), ArcDone) << failures();
        std::string image = read(archive);
        const size_t place = image.rfind(lost);
        ASSERT_NE(place, std::string::npos);
        // Dividing and multiplying again goes back to the beginning of the sector that holds the
        // name.
        write(image.replace(place / SectorSize * SectorSize, SectorSize, SectorSize, '\0'));
        EXPECT_NE(list().find("="), std::string::npos) << "the rest is shown";
        EXPECT_EQ(code, ArcDamaged);
        EXPECT_EQ(run('t'), ArcDamaged);
    }
}

// When a folder of the chosen tree is lost, addMissing() fills in its files from the others.
// Joliet is asked before the short names, so with -udf -J the file comes back as numbers.txt and
// not as NUMBERS.TXT.
TEST_F(Disc, FilesOfALostFolderComeByTheirOtherNames) {
    for (int number = 100; number < 200; ++number) put("docs/" + std::to_string(number) + " 写真.jpg", "x");
    // In UDF this byte stands before the name, so the search does not hit the same name in another
    // tree.
    const std::string inUdf =
        "\x08"
        "numbers.txt";
    const struct {
        const char* options;
        std::string lost;  // a name in a sector of the folder
        const char* found;
    } cases[] = {{"-J", wide("199 "), "docs/199_____.JPG"},
                 {"-J", wide("numbers"), "docs/deep/NUMBERS.TXT"},
                 {"-udf", inUdf, "docs/deep/NUMBERS.TXT"},
                 {"-udf -J", inUdf, "docs/deep/numbers.txt"}};
    for (const auto& [options, lost, found] : cases) {
        SCOPED_TRACE(std::string(options) + " " + found);
        make(options);
        std::string image = read(archive);
        const size_t place = image.rfind(lost);
        ASSERT_NE(place, std::string::npos);
        write(image.replace(place / SectorSize * SectorSize, SectorSize, SectorSize, '\0'));
        fs::remove_all(out);
        run('x');
        EXPECT_FALSE(failures().empty());
        EXPECT_TRUE(fs::exists(out / found));
        // The 100 pictures, numbers.txt, the file with the Japanese name, empty and run.sh. More
        // would mean that a file came out under two names.
        EXPECT_EQ(result.files, 104u) << "each of them once";
    }
}

TEST_F(Disc, ATestReadsTheContents) {
    make("-J -R");
    host.owner = &archive;
    // Cuts the image after its folders were read and its size was taken, so only reading the
    // contents can notice. The function takes no captures, which is why the path comes through
    // `owner`.
    host.started = [](void* owner, char, uint64_t, uint32_t) {  // the folders are read by then
        const fs::path& disc = *static_cast<const fs::path*>(owner);
        fs::resize_file(disc, fs::file_size(disc) - 1'000'000);
        return 0;
    };
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_TRUE(failures().starts_with("docs/deep/numbers.txt: ")) << failures();
}

// The next kind of names must step in when a top folder is lost. With Joliet or UDF alone, short
// names are left, and that is damage. With Rock Ridge nothing is lost: hasFilesBeyond() finds its
// files missing in Joliet, its own tree is taken, and the result is good.
TEST_F(Disc, AnUnreadableTopFolderMakesNoEmptyDisc) {
    fs::remove(source / "link");
    const struct {
        const char* options;
        // The empty `shown` fits any list, so in that case the code alone is tested. Strings with
        // zeros in them need their length, or they would end at the first one.
        std::string lost, shown;  // a name in that folder, and one in the list
        int code;
    } cases[] = {{"", "EMPTY", "", ArcDamaged},
                 {"-J", std::string("e\0m\0p\0t\0y", 9), "RUN.SH=10", ArcDamaged},
                 {"-J -R", std::string("e\0m\0p\0t\0y", 9), "run.sh=10", ArcDone},
                 {"-udf",
                  "\x08"
                  "empty",
                  "RUN.SH=10", ArcDamaged}};
    for (const auto& [options, lost, shown, wanted] : cases) {
        SCOPED_TRACE(options);
        make(options);
        std::string image = read(archive);
        const size_t place = image.find(lost);
        ASSERT_NE(place, std::string::npos);
        // Zeros alone may look like the end of a folder. A length of 64 with nothing but zeros
        // behind it looks like a record, and must be recognized as damage as well.
        for (const char first : {'\0', '\x40'}) {  // the length of a record without a name
            image.replace(place / SectorSize * SectorSize, SectorSize, SectorSize, '\0');
            image[place / SectorSize * SectorSize] = first;
            write(image);
            EXPECT_TRUE(list().ends_with(shown)) << list();
            EXPECT_EQ(code, wanted);
            EXPECT_EQ(run('t'), wanted);
        }
    }
}

// A program that reserves the whole size first leaves zeros behind what it has loaded.
TEST_F(Disc, NothingButTheDescriptorsMakesNoEmptyDisc) {
    // Keeps the descriptors, which begin at sector 16, while the folders they lead to are zeros.
    // The image is still known as a disc, and must be called damaged rather than empty.
    constexpr size_t loaded = 50 * SectorSize;
    for (const char* options : {"-udf", "-udf -J -R"}) {
        make(options);
        std::string image = read(archive);
        write(image.replace(loaded, image.size() - loaded, image.size() - loaded, '\0'));
        EXPECT_EQ(run('t'), ArcDamaged) << options;
        EXPECT_NE(run('x'), ArcDone) << options;
    }
}

// A lost descriptor counts when it may have told more than what is left. Without Joliet, short
// names are damage, but those of Rock Ridge are whole. When the primary one is lost, Joliet still
// has the files, but modes and links are gone, and so the result is damage.
TEST_F(Disc, ShortNamesThatAreLeftOfALostDescriptorAreDamage) {
    fs::remove(source / "link");
    // What stands in a sector depends on the options: 17 is Joliet's descriptor with -J, but that
    // of the boot record when -b is given, too.
    constexpr size_t primary = 16, joliet = 17, end = 18, boot = 17, behind = 19;
    const struct {
        const char* options;
        size_t first, last;  // sectors that were lost
        const char* shown;
        int code;
    } cases[] = {{"-J", joliet, joliet, "RUN.SH=10", ArcDamaged},
                 {"-J", joliet, behind, "RUN.SH=10", ArcDamaged},
                 {"-J", end, behind, "run.sh=10", ArcDone},
                 {"-J -b run.sh -no-emul-boot", boot, boot, "run.sh=10", ArcDone},
                 {"-J -R", joliet, joliet, "run.sh=10", ArcDone},
                 {"-J -R", primary, primary, "run.sh=10", ArcDamaged},
                 {"-udf", joliet, end, "run.sh=10", ArcDone},
                 {"-udf", behind, behind, "run.sh=10", ArcDone},
                 {"", behind, behind, "RUN.SH=10", ArcDone}};
    for (const auto& [options, first, last, shown, wanted] : cases) {
        SCOPED_TRACE(std::string(options) + " " + std::to_string(last));
        make(options);
        std::string image = read(archive);
        // Both ends count, so 17 to 19 are three sectors, or 6,144 bytes.
        const size_t length = (last - first + 1) * SectorSize;
        write(image.replace(first * SectorSize, length, length, '\0'));
        EXPECT_TRUE(list().ends_with(shown)) << list();
        EXPECT_EQ(code, wanted);
        EXPECT_EQ(run('t'), wanted) << failures();
    }
}

// Gives a file of UDF another type than the writer did, and expects its contents to come out like
// those of a plain file.
TEST_F(Disc, VideosThatARecorderWroteComeOut) {
    constexpr size_t checkAt = 8, typeAt = 27, sizeAt = 56;
    constexpr uint16_t fileEntry = 261;
    put("video", std::string(12345, 'v'));
    make("-udf");
    std::string image = read(archive);
    size_t at = 0;
    // Goes from sector to sector until one begins with the number of a file entry and has the
    // length 12,345, which no other file here has.
    while (ByteReader(image.substr(at)).u16() != fileEntry || ByteReader(image.substr(at + sizeAt)).u64() != 12345)
        at += SectorSize;
    image[at + typeAt] = static_cast<char>(249);
    // The changed type no longer fits the check of the descriptor. Zeros mean that there is none,
    // so that the type alone is tested.
    write(image.replace(at + checkAt, 4, 4, '\0'));
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "video").size(), 12345u);
}

TEST_F(Disc, UdfFoldersThatLeadBack) {
    make("-udf");
    std::string image = read(archive);
    // The string is in two parts because 'd' is a hexadecimal digit and would be read as part of
    // the number before it. The name stands 38 bytes behind the beginning of its record.
    const size_t docs = image.find(
                            "\x08"
                            "docs") -
                        38,
                 deep = image.find(
                            "\x08"
                            "deep") -
                        38;
    // A name that was not found gives a huge number even after 38 is taken off, so this catches a
    // failed search for either folder.
    ASSERT_LT(std::max(docs, deep), image.size());
    // The 16 bytes at 20 say where the folder lies. With those of docs, deep leads back to the
    // folder that contains it.
    image.replace(deep + 20, 16, image.substr(docs + 20, 16));
    write(image);
    list();
    EXPECT_EQ(code, ArcDamaged) << "its check is wrong";
    // With the wrong check the record is refused before anyone follows it. Only without a check
    // does the reader come to the loop itself, which must end and be called damage.
    write(image.replace(deep + 8, 4, std::string(4, 0)));  // no check at all
    EXPECT_NE(list().find("run.sh=10"), std::string::npos);
    EXPECT_EQ(code, ArcDamaged);
}

// Only Rock Ridge tells that contents are packed, while the names come from Joliet.
// joinUnixFacts() has to carry that over, or the packed bytes would be written as if they were the
// file. The short text was not packed and still comes out.
TEST_F(Disc, PackedContentsAreRefusedUnderJolietNamesToo) {
    const std::string line =
        "bsdtar --format iso9660 --options zisofs -cf '" + archive.string() + "' -C '" + source.string() + "' docs";
    ASSERT_EQ(std::system(line.c_str()), 0);
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_FALSE(fs::exists(out / "docs/deep/numbers.txt"));
    EXPECT_EQ(read(out / "docs/長い名前のファイル.txt"), "text");
}

TEST_F(Disc, ThePauseInFrontOfTheTrackIsPassedOver) {
    // Moves the whole image by 150 sectors, or 307,200 bytes, while its addresses still count from
    // its own beginning.
    const std::string pause(150 * SectorSize, '\0');
    for (const char* options : {"-R", "-udf -J -R"}) {
        SCOPED_TRACE(options);
        make(options);
        // The 12 bytes at the end fill no sector and belong to no file; they must not make the
        // image a damaged one.
        write(pause + read(archive) + "NER5" + std::string(8, '\1'));
        fs::remove_all(out);
        ASSERT_EQ(run('x'), ArcDone) << failures();
        const std::string compare = "diff -r --no-dereference '" + source.string() + "' '" + out.string() + "'";
        EXPECT_EQ(std::system(compare.c_str()), 0);
    }
}

TEST_F(Disc, ALaterSessionHasTheOlderFilesToo) {
    constexpr uint64_t alignment = 16;
    // SetUp() took away the right to write, without which an ordinary user could not change this
    // file for the second session.
    fs::permissions(source / "run.sh", fs::perms::owner_all);
    for (const std::string kinds : {"-R", "-J -R", "-udf -J -R"}) {
        SCOPED_TRACE(kinds);
        put("run.sh", "#!/bin/sh\n");
        fs::remove(source / "later");
        make(kinds);
        // Rounds up to a multiple of 16 and adds 7: 2,000 sectors give 126 times 16 and 7, or
        // 2,023. So the session does not begin at a round place.
        const uint64_t next = (fs::file_size(archive) / SectorSize / alignment + 1) * alignment + 7;  // as on a CD
        fs::resize_file(archive, next * SectorSize);
        const std::string first = read(archive);
        const fs::path older = folder / "older.iso";
        fs::copy_file(archive, older, fs::copy_options::overwrite_existing);

        // From here on the older files can come into the second session only by joining it with
        // the first.
        fs::remove_all(source / "docs");
        put("run.sh", "changed");
        put("later", "1");
        make(kinds + " -C 0," + std::to_string(next) + " -M '" + older.string() + "'");
        write(first + read(archive));
        // Asks for the first session, the second by its sector, and none in particular, which must
        // give the last one.
        for (const std::optional<uint64_t> session : {std::optional<uint64_t>(0), std::optional(next), {}}) {
            const bool isLast = !session || *session != 0;
            DiscImage image;
            std::error_code reason;
            ASSERT_TRUE(image.open(archive, reason, session));
            EXPECT_EQ(image.bytes().session(), isLast ? next : 0);
            ASSERT_TRUE(image.read([] { return false; }));
            std::set<std::string> files;
            for (const DiscEntry& entry : image.contents().entries) {
                const std::string path = image.contents().path(entry);
                if (!entry.isFolder) files.insert(path + "=" + std::to_string(entry.size));
                // The older files lie in front of the session that lists them, so this also shows
                // that places count from the beginning of the disc.
                EXPECT_TRUE(image.isSound(entry)) << path;
            }
            EXPECT_TRUE(files.contains("docs/deep/numbers.txt=3000000"));
            EXPECT_EQ(files.contains("later=1"), isLast);
            EXPECT_TRUE(files.contains(isLast ? "run.sh=7" : "run.sh=10"));
        }
        // The next kind of image begins with a first session again, which needs the big file.
        fs::create_directories(source / "docs/deep");
        put("docs/deep/numbers.txt", std::string(3'000'000, '7'));
    }
}

// A rewritable disc keeps what stood behind its present contents. Whoever copies all of it gets that, too.
TEST_F(Disc, SessionsFromBeforeARewritableDiscWasWrittenAnewDoNotCount) {
    const Session first = makeFirst("-J -R");
    put("later", "1");
    makeNext(first, " -M '" + first.copy.string() + "'");
    const std::string before = read(archive);

    fs::remove_all(source / "docs");
    fs::remove(source / "later");
    put("now", "2");
    make("-J -R");
    const std::string wanted = list();
    std::string now = read(archive);
    // The year in which the volume was made, four digits in its first descriptor. The new image
    // must be younger than the sessions left behind it.
    constexpr size_t writtenAt = 16 * SectorSize + 813;
    now.replace(writtenAt, 4, "2100");
    // Writes the new image over the beginning of the old disc. What was behind it, with the older
    // second session, stays at its place.
    write(now + before.substr(now.size()));
    EXPECT_EQ(list(), wanted);

    // A wrong clock may have dated a session before the one in front of it.
    std::string clockless = before;
    // Now the first session seems younger than the second, just as above. But the second one
    // belongs to it and holds its files, so the date alone must not rule it out.
    clockless.replace(writtenAt, 4, "2100");
    write(clockless);
    EXPECT_NE(list().find("later=1"), std::string::npos) << list();
    // Without -M the new session has none of the older files. Then the gap in front of it is what
    // shows that it belongs to this disc.
    make(first.options);
    write(clockless.substr(0, first.bytes.size()) + read(archive));
    EXPECT_NE(list().find("now=1"), std::string::npos) << "it has none of the older files, but a gap in front of it";
}

TEST_F(Disc, SessionsFromBeforeDoNotCountWhenTheirFilesBeganBehindThePresentOnes) {
    // So many folders push the contents of the files further back. After docs is gone, the files
    // of the new image begin in front of where the old ones began, which tells the old session
    // from one that belongs here.
    for (int number = 0; number < 300; ++number) fs::create_directory(source / "docs" / std::to_string(number));
    const Session first = makeFirst("-J -R");
    makeNext(first, " -M '" + first.copy.string() + "'");
    const std::string before = read(archive);

    fs::remove_all(source / "docs");
    make("-J -R");
    const std::string wanted = list();
    std::string now = read(archive);
    now.replace(16 * SectorSize + 813, 4, "2100");
    write(now + before.substr(now.size()));
    EXPECT_EQ(list(), wanted);
}

// A program that copies a scratched disc may mark what it could not read, as the gap between two sessions.
TEST_F(Disc, ASessionWithTheDateOfAWrongClockCountsAlsoWhenItReplacesFiles) {
    const Session first = makeFirst("-J -R");
    // With these replaced, the second session shares fewer files with the first, so there is less
    // to show that they belong together.
    put("empty", "replaced");
    put("docs/deep/numbers.txt", "replaced");
    makeNext(first, " -M '" + first.copy.string() + "'");
    const std::string wanted = list();
    std::string image = read(archive);
    image.replace(16 * SectorSize + 813, 4, "2100");
    // The gap has nearly 7,000 sectors or more, so a mark 6,000 in front of the second session
    // lies within it and harms no file.
    image.replace(first.bytes.size() - 6'000 * SectorSize, SectorSize, SectorSize, 'x');
    write(image);
    EXPECT_EQ(list(), wanted);
    EXPECT_NE(wanted.find("numbers.txt=8"), std::string::npos) << wanted;
}

TEST_F(Disc, ASessionBehindALargeOneIsFound) {
    const Session first = makeFirst("-J -R");
    // About 9,766 sectors, more than the gap, so the third session lies far behind the second and
    // a search must not give up too early.
    put("large", std::string(20'000'000, '7'));
    makeNext(first, " -M '" + first.copy.string() + "'");
    // The second session begins where the bytes of the first end, and that sector is what the
    // third must name as its forerunner.
    const Session second = addGap("-J -R", first.bytes.size() / SectorSize);
    fs::remove(source / "large");
    put("last", "1");
    makeNext(second, " -M '" + second.copy.string() + "'");
    EXPECT_NE(list().find("last=1"), std::string::npos) << list();
    EXPECT_NE(list().find("large=20000000"), std::string::npos) << list();
}

TEST_F(Disc, ALaterSessionWhoseFirstDescriptorWasLostIsDamagedButThere) {
    const Session first = makeFirst("-J -R");
    put("later", "1");
    makeNext(first, " -M '" + first.copy.string() + "'");
    std::string image = read(archive);
    // The first descriptor stands 16 sectors into the second session. Joliet's behind it still
    // shows the files, but what Rock Ridge told is lost, hence the damage.
    image.replace(first.bytes.size() + 16 * SectorSize, SectorSize, SectorSize, '\0');
    write(image);
    EXPECT_NE(list().find("later=1"), std::string::npos) << list();
    EXPECT_EQ(run('t'), ArcDamaged);
}

TEST_F(Disc, ALaterSessionOpensWithoutTheOlderOnes) {
    for (const std::string kinds : {"-R", "-J", "-udf -J -R"}) {
        SCOPED_TRACE(kinds);
        make(kinds);
        const std::string wanted = list();
        // Nothing stands in front of this session, though its addresses begin at 187,450. The
        // reader must take that off to find the files in the image.
        make(kinds + " -C 0,187450");
        EXPECT_EQ(list(), wanted);
        fs::remove_all(out);
        ASSERT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "docs/長い名前のファイル.txt"), "text");
    }
    const Session first = makeFirst("-J -R");
    put("later", "1");
    // Is not joined with the first session, so the older files are listed but their contents are
    // not in the image. Each of these must fail without stopping the new ones.
    make(first.options + " -M '" + first.copy.string() + "'");
    fs::remove_all(out);
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_NE(failures().find("numbers.txt"), std::string::npos) << "its contents are in the older session";
    EXPECT_EQ(read(out / "later"), "1");

    fs::remove_all(source / "docs");
    makeNext(first, " -M '" + first.copy.string() + "'");
    const Session second = addGap("-J -R", first.bytes.size() / SectorSize);
    put("last", "2");
    makeNext(second, " -M '" + second.copy.string() + "'");
    // Cuts off the first session and leaves two. Their addresses still count from the lost
    // beginning, and the last session must be found by way of the one in front.
    write(read(archive).substr(first.bytes.size()));
    fs::remove_all(out);
    run('x');
    EXPECT_EQ(read(out / "last"), "2") << "of the one behind that";
}

TEST_F(Disc, TheFirstSessionComesOutWhereTheFoldersOfTheLastOneAreLost) {
    make("-J -R");
    // Taken before makeFirst(), which adds the gap to the image.
    const std::string alone = read(archive), wanted = list();
    const Session first = makeFirst("-J -R");
    put("later", "1");
    makeNext(first, " -M '" + first.copy.string() + "'");
    // The second session now stands too early for its own addresses, so its folders are not where
    // they should be. DiscImage::read() then goes back to the first session and still reports
    // damage.
    write(alone + read(archive).substr(first.bytes.size()));  // without the gap
    EXPECT_EQ(list(), wanted);
    EXPECT_EQ(run('t'), ArcDamaged);
}

// Nine folders are one more than ISO 9660 allows, so the writer moves the deepest one and Rock
// Ridge tells where it belongs.
TEST_F(Disc, DeepFoldersAreWhereTheyBelong) {
    const std::string deep = "1/2/3/4/5/6/7/8/9";  // too deep for ISO 9660
    fs::create_directories(source / deep);
    put(deep + "/a.txt", "text");
    make("-R");
    // The blank in front makes sure that the whole path is found, and not the end of a longer one.
    EXPECT_NE((" " + list()).find(" " + deep + "/a.txt=4"), std::string::npos) << list();
    EXPECT_EQ(list().find("rr_moved"), std::string::npos) << "the writer's own, with nothing left in it";
    const Session first = makeFirst("-J -R");
    fs::remove_all(source / "1");
    // The joined folders of Joliet keep the moved folder where it does not belong;
    // hasMovedFolders() notices and lets Rock Ridge win.
    makeNext(first, " -M '" + first.copy.string() + "'");
    EXPECT_NE((" " + list()).find(" " + deep + "/a.txt=4"), std::string::npos) << list();
}

// Where a writer tells a file from 4 GiB on only in UDF, the older folders lack it. But some writers leave the files of
// earlier sessions empty there.
TEST_F(Disc, ALaterSessionIsReadByItsUdfWhenThatHasAllFiles) {
    const Session first = makeFirst("-udf -J");
    put("film", "long");
    // Leaves the new file out of the folders of ISO 9660. UDF has all that these have and more, so
    // hasFilesOf() holds and UDF is kept.
    makeNext(first, " -hide film");
    EXPECT_NE(list().find("film=4"), std::string::npos) << list();
    EXPECT_EQ(entries.back().method, "Udf");
    EXPECT_EQ(run('t'), ArcDone) << failures();

    fs::remove_all(source / "docs");
    // Now the older files are joined in, and UDF lacks the contents of numbers.txt at their place.
    // hasFilesOf() fails, and readSession() drops UDF for the other names.
    makeNext(first, " -M '" + first.copy.string() + "'");
    EXPECT_NE(list().find("NUMBERS.TXT=3000000"), std::string::npos) << list();
    EXPECT_NE(list().find("film=4"), std::string::npos) << list();
}

TEST_F(Disc, InItsDriveOpensLikeItsImage) {
    make("-R");
    const std::string wanted = list();
    // Without the right to open the control device the number becomes -1, the drive cannot be
    // opened either, and the configuring below fails, which skips the test.
    const Descriptor image(open(archive.c_str(), O_RDONLY)), loops(open("/dev/loop-control", O_RDWR));
    archive = "/dev/loop" + std::to_string(ioctl(loops.get(), LOOP_CTL_GET_FREE));
    // Must stay open to the end of the test: the device lets go of the image as soon as its last
    // user closes it.
    const Descriptor drive(open(archive.c_str(), O_RDONLY));
    const loop_config disc{.fd = static_cast<uint32_t>(image.get()), .info = {.lo_flags = LO_FLAGS_AUTOCLEAR}};
    if (ioctl(drive.get(), LOOP_CONFIGURE, &disc) != 0) GTEST_SKIP() << "only root gets a loop device";

    std::error_code trouble;
    EXPECT_EQ(probeArchive(archive, ProbeDepth::Full, trouble).type, ArchiveTypeCode::Iso) << trouble.message();
    EXPECT_EQ(list(), wanted) << failures();
    EXPECT_EQ(run('t'), ArcDone) << failures();
}
