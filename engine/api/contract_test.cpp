/*
 * Runs the same expectations against each archive format in a table, as a host program would meet
 * them: jobs are started by letter, and their code, counts, log, listing and extracted files are
 * compared. The fixtures keep the command, the host callbacks and the last result as members, so
 * what a test sets there is still in force for its later runs unless it is put back. Several tests
 * change the disk from inside a host callback, which is how they hit the moment between the start
 * of a job and its reading or writing. A second fixture builds archives whose entries share a
 * name, by assembling or patching bytes, and checks what extraction makes of them.
 */
#include <linux/capability.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include <iterator>
#include <set>
#include <sstream>

#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "common/testing/refused_call.h"
#include "common/text/texts.h"
#include "engine/api/handlers.h"
#include "engine/codecs/file_part.h"
#include "engine/codecs/inflate.h"
#include "engine/formats/lzh/header.h"
#include "engine/formats/rar/rar_maker.h"
#include "engine/frontend/archive_test.h"
#include "engine/frontend/run.h"
#include "engine/zip/zip_maker.h"

namespace fs = std::filesystem;

// What a host may rely on, whatever format it works with.

namespace {

// One row is one instance of every Contract test. The file name is both the name of the archive
// and, without its first two characters, the suffix of the test's name.
struct Format {
    const char* file;
    ArchiveTypeCode type;
    // Tests that alter an archive that already has entries return early where this is false.
    bool isChanged = true;     // else it is only made anew
    bool keepsFolders = true;  // as entries of their own
};
// The order counts: EqualNames picks its formats from here by index, so a row put in before the
// tar would shift what it runs with.
constexpr Format formats[] = {{"a.zip", ArchiveTypeCode::Zip},
                              {"a.7z", ArchiveTypeCode::SevenZip},
                              {"a.lzh", ArchiveTypeCode::Lzh},
                              {"a.cab", ArchiveTypeCode::Cab, true, false},
                              {"a.tar", ArchiveTypeCode::Tar, false}};

// GoogleTest finds this by the type of its argument and uses it in messages. Without it a
// parameter would be shown as raw bytes.
void PrintTo(const Format& format, std::ostream* out) {
    *out << format.file;
}

// "a.zip" gives "zip". What is left must consist of letters, digits and underscores, or GoogleTest
// refuses the name, so the dot has to go as well.
std::string nameOf(const testing::TestParamInfo<Format>& format) {
    return std::string(format.param.file).substr(2);
}

class Contract : public ArchiveTest, public testing::WithParamInterface<Format> {
protected:
    Contract() : ArchiveTest(GetParam().type, GetParam().file) { command.tarKind = TarArchiveKind::Tar; }

    // Turns the number of folders in a tree into the number of entries to expect: folders(2) is 0
    // for the CAB row and 2 for the others.
    uint32_t folders(uint32_t count) const { return GetParam().keepsFolders ? count : 0; }
    // Looks at the result of the latest run only, so it has to be called before the next job is
    // started.
    void expectCounts(uint32_t files, uint32_t folders, const char* job) const {
        EXPECT_EQ(result.files, files) << job << "\n" << result.log;
        EXPECT_EQ(result.folders, folders) << job << "\n" << result.log;
    }
};
INSTANTIATE_TEST_SUITE_P(Formats, Contract, testing::ValuesIn(formats), nameOf);

}  // namespace

TEST_P(Contract, ATreeIsStoredWithAllBelowIt) {
    ASSERT_EQ(run('a', {{"docs", ArcName::Tree}}), ArcDone) << failures();
    std::istringstream listed(list());
    // Splits the listing at white space, which works because no name in this tree has a blank in
    // it. A set leaves the order of the entries open, as formats may differ in it.
    const std::set<std::string> names(std::istream_iterator<std::string>(listed), {});
    std::set<std::string> wanted{"docs/a.txt", "docs/deep/日本語.txt"};
    if (GetParam().keepsFolders) wanted.insert({"docs", "docs/deep"});
    EXPECT_EQ(names, wanted);
}

TEST_P(Contract, FoldersStayBehindWhenThatIsWanted) {
    ASSERT_EQ(run('a', {{"docs", ArcName::Tree}}, {"-j"}), ArcDone) << failures();
    EXPECT_EQ(list(), "a.txt 日本語.txt");
}

TEST_P(Contract, EveryJobCountsWhatItDid) {
    put("empty", "");
    ASSERT_EQ(run('a', {{"docs", ArcName::Tree}, {"readme.txt"}, {"empty"}}), ArcDone) << failures();
    // The files are the two below docs, readme.txt and empty; the folders are docs and docs/deep.
    // The empty file counts as a file but adds nothing to the bytes.
    expectCounts(4, folders(2), "create");
    EXPECT_EQ(result.bytes, 3'000'001u + 34 + 1);
    EXPECT_NE(result.log.find("empty"), std::string::npos) << result.log;
    ASSERT_EQ(run('t'), ArcDone) << failures();
    expectCounts(4, folders(2), "test");
    ASSERT_EQ(run('x'), ArcDone) << failures();
    expectCounts(4, folders(2), "extract");
    // This would throw if the file were missing, so it also proves that an entry without contents
    // is created.
    EXPECT_TRUE(fs::is_empty(out / "empty"));
    if (!GetParam().isChanged) return;
    command.targets = {"papers"};
    ASSERT_EQ(run('n', {{"docs", ArcName::Tree}}), ArcDone) << failures();
    expectCounts(2, folders(2), "rename");
    // By now the tree is called papers. The job takes the file in papers/deep and readme.txt,
    // which makes two files, and papers/deep itself as the one folder.
    ASSERT_EQ(run('d', {{"papers/deep", ArcName::Tree}, {"readme.txt"}}), ArcDone) << failures();
    expectCounts(2, folders(1), "delete");
    EXPECT_EQ(run('d', {{"gone"}}), ArcSomeFailed);
    expectCounts(0, 0, "delete nothing");
}

// What was read of it may be a state in which it never was.
TEST_P(Contract, AFileThatIsWrittenToMeanwhileIsNamed) {
    put("data", std::string(5'000'000, 'x'));
    // The callbacks are plain function pointers, so their lambdas can capture nothing and reach
    // the path through a static. It is assigned apart from its declaration because an initializer
    // would run for the first format only, while the body runs once for each.
    static fs::path data;
    data = source / "data";
    // Only the time changes, the contents stay the same. A whole hour is seen even where a file
    // system keeps coarse times.
    static constexpr auto write = [] { fs::last_write_time(data, fs::last_write_time(data) + std::chrono::hours(1)); };
    host.started = [](void*, char, uint64_t, uint32_t) { return write(), 0; };  // some families open it earlier,
    host.name = [](void*, const char*, uint32_t) { write(); };                  // others later
    EXPECT_EQ(run('a', {{"data"}}), ArcSomeFailed);
    EXPECT_NE(failures().find(SourceChangedText), std::string::npos) << failures();
    // Drops all callbacks, or the next run would touch the file again.
    host = {.size = sizeof host};
    EXPECT_EQ(run('t'), ArcDone) << "it is there all the same";
    expectCounts(1, 0, "test");
}

TEST_P(Contract, WhatTheDiskHasNotTakenIsNotSound) {
    ASSERT_EQ(run('a', {{"readme.txt"}}), ArcDone) << failures();
    // The same archive passes right afterwards, so the failure comes from the refused fsync alone
    // and not from its bytes.
    RunWithRefusedCall(SYS_fsync, EIO, [&] { EXPECT_EQ(run('t'), ArcFailed); });
    EXPECT_EQ(run('t'), ArcDone) << failures();
}

// As a share may that loses its connection: the file is there, and the disk tells of its end.
TEST_P(Contract, AFileWhoseDiskEndsTooEarlyIsNotStoredShort) {
    if (!GetParam().isChanged) return;  // a tar has promised the size before
    put("data", std::string(5'000'000, 'x'));
    const auto pack = [&] { EXPECT_EQ(run('a', {{"data"}, {"readme.txt"}}), ArcSomeFailed); };
    // With error 0 the refused read returns 0 bytes, which is how a file's end looks. The size
    // known beforehand is what gives the short read away, and the message must not blame a change
    // of the file.
    RunWithRefusedCall(SYS_pread64, 0, pack, DiskPage);
    EXPECT_EQ(failures().find(SourceChangedText), std::string::npos) << failures();
    // The file cut short is left out altogether, and the one after it is still stored.
    EXPECT_EQ(list(), "readme.txt");
}

// As a document that is saved while a large folder is packed.
TEST_P(Contract, AFileThatGrowsBeforeItsTurnIsWholeOrNamed) {
    static constexpr const char* later = "read me again, there is more to say now";
    static fs::path file;
    file = source / "readme.txt";
    // The empty beginning is a case of its own, since a size of 0 could lead to nothing being read
    // at all.
    for (const char* before : {"read me", ""}) {
        std::ofstream(file) << before;
        fs::remove(archive);
        // The shift comes before the comma operator, and the temporary stream is closed at the end
        // of the expression. So the longer text is on the disk before the job goes on.
        host.started = [](void*, char, uint64_t, uint32_t) { return std::ofstream(file) << later, 0; };
        const bool isNamed = run('a', {{"readme.txt"}}) != ArcDone;
        // Either outcome will do, but they must agree: a run that is not done names the change,
        // and a run that is done does not.
        EXPECT_EQ(failures().find(SourceChangedText) != std::string::npos, isNamed) << failures();
        host = {.size = sizeof host};
        ASSERT_EQ(run('x'), ArcDone) << failures();
        std::string text;
        std::getline(std::ifstream(out / "readme.txt"), text);
        EXPECT_TRUE(text == later || isNamed) << text;
    }
}

// As a recording that ends while a large folder is packed. Its beginning must not count as all of it for ever.
TEST_P(Contract, ALargeFileThatGrewBeforeItsTurnIsWholeAfterTheNextRun) {
    if (!GetParam().isChanged) return;
    put("show.wav", std::string(5'000'000, 'x'));
    static fs::path file;
    file = source / "show.wav";
    // Sets the file back by an hour so that the append gives it a clearly later time.
    fs::last_write_time(file, fs::last_write_time(file) - std::chrono::hours(1));
    host.started = [](void*, char, uint64_t, uint32_t) { return std::ofstream(file, std::ios::app) << "end", 0; };
    const bool isNamed = run('a', {{"show.wav"}}) != ArcDone;
    host = {.size = sizeof host};
    ASSERT_EQ(run('x'), ArcDone) << failures();
    // Compared inside EXPECT_TRUE, because EXPECT_EQ would print both files of five megabytes on a
    // mismatch.
    EXPECT_TRUE(isNamed || read(out / "show.wav") == read(file));
    // Under this rule the second run goes by time. Had the first one stored the beginning under
    // the time after the append, the file would look up to date and never be completed.
    command.overwrite = Overwrite::Newer;
    EXPECT_EQ(run('a', {{"show.wav"}}), ArcDone) << failures();
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_TRUE(read(out / "show.wav") == read(file));
}

// As a share does that is being connected anew: a new archive would take the old one's place.
TEST_P(Contract, AnArchiveWhoseDiskIsAwayForAMomentIsNotMadeAnew) {
    if (!GetParam().isChanged) return;
    ASSERT_EQ(run('a', {{"readme.txt"}}), ArcDone) << failures();
    std::error_code trouble;
    // Probed while the archive is still in its place. The handler is later called directly with
    // this finding, so it starts from the belief that there is an archive, though the path is
    // empty by then.
    const ArcFile found = probeArchive(archive, ProbeDepth::Full, trouble);
    static fs::path place, away;
    place = archive;
    away = folder / "away";
    fs::rename(place, away);
    static constexpr auto comeBack = [] {
        // May be called many times: once the archive is back, nothing is left at the other path
        // and the call does nothing.
        if (fs::exists(away)) fs::rename(away, place);
    };
    host.started = [](void*, char, uint64_t, uint32_t) { return comeBack(), 0; };
    host.status = [](void*, const char*, int) { comeBack(); };
    command.baseFolder = source;
    command.names = {{"run.sh"}};
    result = {};
    EngineRun adding(command, &host, result, found);
    EXPECT_NE(findHandler(type)->run(adding), ArcDone);
    // For a run that ended without reaching either callback. Otherwise the listing below would
    // have no archive to read.
    comeBack();
    host = {.size = sizeof host};
    EXPECT_EQ(list(), "readme.txt");
}

// An NFS client gives an open file another name first. Until the new one has got its own, nobody else finds an archive.
TEST_P(Contract, NobodyHasTheOldArchiveOpenWhenTheNewOneTakesItsPlace) {
    if (!GetParam().isChanged) return;
    ASSERT_EQ(run('a', {{"readme.txt"}, {"docs/a.txt"}}), ArcDone) << failures();
    // The callback can capture nothing, so it gets at these counters through the owner pointer,
    // which the host hands back as its first argument.
    struct {
        fs::path archive;
        int replaced = 0, open = 0;
    } seen{archive};
    host.owner = &seen;
    host.status = [](void* owner, const char* text, int) {
        auto& [archive, replaced, open] = *static_cast<decltype(seen)*>(owner);
        // This status text marks the moment just before the replacement, and others are passed
        // over.
        if (text != GetText(Str::WritingWorkFileBack)) return;
        ++replaced;
        std::error_code gone;
        // Each entry here is a link to what one descriptor of this process has open. A descriptor
        // may vanish during the walk; reading its link then gives an error and an empty path,
        // which does not match.
        for (const fs::directory_entry& file : fs::directory_iterator("/proc/self/fd"))
            open += fs::read_symlink(file.path(), gone) == archive;
    };
    const auto expectFree = [&](char letter, const Names& names) {
        seen.replaced = seen.open = 0;
        EXPECT_EQ(run(letter, names), ArcDone) << letter << failures();
        // Shows that the descriptors were looked at exactly once. Without this, a status that
        // never came would leave open at 0 and the test would pass for nothing.
        EXPECT_EQ(seen.replaced, 1) << letter;
        EXPECT_EQ(seen.open, 0) << letter;
    };
    // One new name and one that is there already, so both adding and replacing go through the
    // check.
    expectFree('a', {{"run.sh"}, {"readme.txt"}});
    command.targets = {"named.txt"};
    expectFree('n', {{"readme.txt"}});
    expectFree('d', {{"run.sh"}});
    command.password = "secret";
    if (type == ArchiveTypeCode::Zip) expectFree('E', {});
}

TEST_P(Contract, ANameForgesNoLineOfTheLog) {
    // Written to the log as it is, the part after the line break would stand there as a line of
    // its own, just like a real message. The file on the disk must still get the true name, line
    // break included.
    const std::string name = "x\nExtracting  forged.txt";
    put(name, "x");
    const auto expectHonest = [&](const char* job) {
        EXPECT_EQ(result.log.find("\nExtracting  forged"), std::string::npos) << job << "\n" << result.log;
    };
    ASSERT_EQ(run('a', {{name}}), ArcDone) << failures();
    expectHonest("create");
    ASSERT_EQ(run('t'), ArcDone) << failures();
    expectHonest("test");
    ASSERT_EQ(run('x'), ArcDone) << failures();
    expectHonest("extract");
    EXPECT_EQ(read(out / name), "x");
}

TEST_P(Contract, AReadOnlyArchiveStays) {
    if (GetParam().isChanged)
        ASSERT_EQ(run('a', {{"readme.txt"}}), ArcDone);
    else
        write("");  // what else could be changed
    const std::string before = read(archive);
    // Renaming a new file over this one would need write access to the folder only, so the refusal
    // cannot be left to the rename.
    fs::permissions(archive, fs::perms::owner_read);
    // Capabilities are given up in a child, since the test process could not take them back for
    // the tests that follow.
    const pid_t child = fork();
    if (child == 0) {  // for the superuser nothing is read-only
        __user_cap_header_struct header{_LINUX_CAPABILITY_VERSION_3, 0};
        // Version 3 of the header spreads the capabilities over two of these structures, so the
        // kernel reads both.
        __user_cap_data_struct none[2]{};
        if (syscall(SYS_capset, &header, none) != 0) _exit(2);
        // The child ends with 0 if both jobs were refused, 1 if one of them went through and 2 if
        // it could not give up its rights. _exit keeps it from running the exit handlers and
        // flushing the buffers it shares with the parent's copy.
        _exit(run('a', {{"run.sh"}}) == ArcDone || run('d', {{"readme.txt"}}, {"-stl"}) == ArcDone);
    }
    int status = 0;
    ASSERT_EQ(waitpid(child, &status, 0), child);
    // A status of 0 also rules out that the child was ended by a signal.
    EXPECT_EQ(status, 0);
    EXPECT_TRUE(read(archive) == before);
}

TEST_P(Contract, TheLastEntryIsDeletedBehindALink) {
    if (!GetParam().isChanged) return;
    ASSERT_EQ(run('a', {{"readme.txt"}}), ArcDone);
    const fs::path real = archive;
    archive = folder / ("link-" + real.filename().string());
    fs::create_symlink(real, archive);
    ASSERT_EQ(run('d', {{"readme.txt"}}, {"-stl"}), ArcDone) << failures();
    // Both outcomes are allowed, an empty archive or none, but file and link must share it. A link
    // that points nowhere fails here, and so does a link replaced by a plain file.
    EXPECT_EQ(fs::exists(real), !result.archiveGone);
    EXPECT_EQ(fs::is_symlink(archive), !result.archiveGone);
    if (!result.archiveGone) {
        EXPECT_EQ(list(), "");
    }
}

TEST_P(Contract, AFileAndAFolderNeverShareAName) {
    if (!GetParam().isChanged) return;
    put("both", "file");
    ASSERT_EQ(run('a', {{"docs/a.txt"}, {"both"}, {"readme.txt"}}), ArcDone) << failures();
    // Here docs exists only as the beginning of docs/a.txt, while both is a file. Each refused job
    // below must leave this listing as it is.
    const std::string names = list();

    fs::remove(source / "both");
    fs::create_directories(source / "both/deep");
    put("both/deep/b.txt", "below");
    EXPECT_NE(run('a', {{"both", ArcName::Tree}}), ArcDone) << "a folder in a file's place";
    EXPECT_EQ(list(), names);
    EXPECT_NE(run('a', {{"both/deep/b.txt"}}), ArcDone) << "below a file";
    EXPECT_EQ(list(), names);
    fs::remove_all(source / "docs");
    put("docs", "a file now");
    EXPECT_NE(run('a', {{"docs"}}), ArcDone) << "a file in the place of a folder without an entry";
    EXPECT_EQ(list(), names);

    // In turn: a folder onto a file's name, a file onto the name of a folder that is only implied,
    // and a file to a place below another file.
    const std::pair<ArcName, const char*> renames[] = {
        {{"docs", ArcName::Tree}, "both"}, {{"readme.txt"}, "docs"}, {{"readme.txt"}, "both/readme.txt"}};
    for (const auto& [name, target] : renames) {
        command.targets = {target};
        EXPECT_EQ(run('n', {name}), ArcSomeFailed) << target;
        EXPECT_EQ(list(), names) << target;
    }
}

// Macs write accents and voice marks as characters of their own. Nobody sees that, and the names stay so.
TEST_P(Contract, NamesAreFoundByTheirLetters) {
    // The same letter as two code points and as one, in UTF-8 six bytes against three. A
    // comparison of bytes would take them for different names.
    const std::string apart = "か\u3099", composed = "が";
    fs::create_directory(source / apart);
    put(apart + "/" + apart + ".txt", "old");
    ASSERT_EQ(run('a', {{apart, ArcName::Tree}}), ArcDone) << failures();
    const std::string names = list();
    EXPECT_EQ(run('x', {{composed + "/*", ArcName::Pattern}}), ArcDone) << failures();
    EXPECT_EQ(read(out / apart / (apart + ".txt")), "old");
    if (!GetParam().isChanged) return;

    // From here on the disk has the composed spelling and the archive the other one. Adding must
    // replace the old entry rather than put a second one beside it.
    fs::rename(source / apart, source / composed);
    fs::remove(source / composed / (apart + ".txt"));
    for (const char* name : {"/が.txt", "/new.txt"}) put(composed + name, "new");
    EXPECT_EQ(run('a', {{composed + "/が.txt"}}), ArcDone) << failures();
    EXPECT_EQ(list(), names);
    EXPECT_EQ(run('a', {{composed + "/new.txt"}}), ArcDone) << failures();
    // Even a new file goes below the folder as the archive already spells it, so the folder does
    // not appear twice.
    EXPECT_EQ(list(), names + " " + apart + "/new.txt");
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / apart / (apart + ".txt")), "new");
    // Old and new name are the same letters, yet this is a real rename: the entries take on the
    // composed spelling, and the delete afterwards finds them by the other one.
    command.targets = {composed};
    EXPECT_EQ(run('n', {{composed, ArcName::Tree}}), ArcDone) << failures();
    EXPECT_TRUE(list().ends_with(composed + "/new.txt")) << list();
    EXPECT_EQ(run('d', {{apart, ArcName::Tree}}), ArcDone) << failures();
}

TEST_P(Contract, ANameThatLooksLikeAPatternDeletesOnlyItself) {
    if (!GetParam().isChanged) return;
    for (const char* name : {"what?.txt", "whats.txt", "whatever.txt"}) put(name, name);
    ASSERT_EQ(run('a', {{"what?.txt"}, {"whats.txt"}, {"whatever.txt"}}), ArcDone) << failures();
    // An entry with exactly this name wins over the pattern, so one file goes. The second time
    // there is no such entry and the question mark stands for one character: whats.txt goes,
    // whatever.txt stays.
    ASSERT_EQ(run('d', {{"what?.txt", ArcName::Pattern}}), ArcDone) << failures();
    EXPECT_EQ(result.files, 1u) << result.log;
    ASSERT_EQ(run('d', {{"what?.txt", ArcName::Pattern}}), ArcDone) << failures();
    EXPECT_EQ(list(), "whatever.txt");
}

TEST_P(Contract, AnEmptyFileIsNoArchive) {
    write("");
    for (const char letter : {'t', 'x'}) {
        EXPECT_NE(run(letter), ArcDone) << letter;
        EXPECT_EQ(result.failures.size(), 1u) << letter;
    }
    EXPECT_EQ(run('a', {{"readme.txt"}}), ArcDone) << failures();
}

namespace {

constexpr const char* texts[] = {"first", "second", "third"};

// The search goes on at the place just replaced, so the new text must not contain the old one, or
// the loop would not end. Callers keep both equally long, because the archives hold offsets and
// sizes.
void replaceAll(std::string& bytes, const std::string& old, const std::string& now) {
    for (size_t at = bytes.find(old); at != bytes.npos; at = bytes.find(old, at)) bytes.replace(at, old.size(), now);
}

// Puts a zero byte after each character, which is little-endian UTF-16 for ASCII only. "sam1"
// becomes eight bytes, the way 7z archives store names.
std::string inUtf16(const std::string& text) {
    std::string wide;
    for (const char letter : text) wide += {letter, '\0'};
    return wide;
}

// Archives with three entries of one name, which most programs refuse to make. In a tar archive they are states of one
// file.
class EqualNames : public ArchiveTest, public testing::WithParamInterface<Format> {
protected:
    EqualNames() : ArchiveTest(GetParam().type, GetParam().file) {}

    // make() puts files into the source folder and may run a job, so it has to wait for the base
    // class.
    void SetUp() override {
        ArchiveTest::SetUp();
        write(make());
    }

    // ZIP, RAR and LZH are put together from entries that already share the name. For 7z and CAB
    // three files with names of equal length are packed first, and the names are then overwritten
    // in the finished bytes.
    std::string make() {
        std::string bytes;
        switch (type) {
            case ArchiveTypeCode::Zip: {
                std::vector<MadeEntry> entries;
                for (const char* text : texts) entries.push_back({.name = "same", .contents = text});
                return makeZip(entries).all();
            }
            case ArchiveTypeCode::Rar:
                for (const char* text : texts) bytes += rar5::item({.name = "same", .data = text});
                return rar5::begin() + bytes + rar5::end();
            case ArchiveTypeCode::Lzh:
                for (const std::string text : texts) {
                    LzhHeader header;
                    header.path = "same";
                    // This method stores the contents as they are, hence the one size for both
                    // fields.
                    header.method = "-lh0-";
                    header.size = header.packedSize = text.size();
                    header.crc = Crc16(0, text);
                    bytes += MakeLzhHeader(header) + text;
                }
                // A zero byte where the next header would begin ends an LZH archive.
                return bytes + '\0';
            case ArchiveTypeCode::SevenZip:
                // The last character picks the text: for "sam2" it is '2' - '1' = 1, which is
                // "second".
                for (const char* name : {"sam1", "sam2", "sam3"}) put(name, texts[name[3] - '1']);
                // Without compression the contents can be found in the bytes later, and with the
                // header left uncompressed the names can be too.
                shell("7z a -mx=0 -mhc=off ../a.7z sam1 sam2 sam3");
                bytes = read(archive);
                for (const char* name : {"sam1", "sam2", "sam3"}) replaceAll(bytes, inUtf16(name), inUtf16("same"));
                return withSevenZipSums(bytes);
            default:  // so large that each has a folder of its own
                for (const char* name : {"sam1", "sam2", "sam3"})
                    put(name, texts[name[3] - '1'] + std::string(1'000'000, '.'));
                EXPECT_EQ(run('a', {{"sam1"}, {"sam2"}, {"sam3"}}, {"-mm=None"}), ArcDone) << failures();
                bytes = read(archive);
                for (const char* name : {"sam1", "sam2", "sam3"}) replaceAll(bytes, name, "same");
                return bytes;
        }
    }

    // Renews both checksums after the names were changed. The start header at 12 gives the offset
    // of the main header, counted from byte 32, and then its size. The main header's sum must be
    // written first: it lies at 28, within bytes 12 to 31 that the second sum covers.
    static std::string withSevenZipSums(std::string bytes) {
        constexpr size_t head = 32, sumAt = 28, startAt = 12, startSumAt = 8;
        ByteReader start(std::string_view(bytes).substr(startAt));
        const uint64_t at = head + start.u64(), size = start.u64();
        const auto put = [&](size_t place, uint32_t sum) { bytes.replace(place, 4, ByteWriter().u32(sum).bytes); };
        put(sumAt, Crc32(0, std::string_view(bytes).substr(at, size)));
        put(startSumAt, Crc32(0, std::string_view(bytes).substr(startAt, head - startAt)));
        return bytes;
    }

    // A failed assertion leaves only this function, so make() goes on with whatever is there. The
    // path stands in single quotes and must not contain one.
    void shell(const std::string& line) const {
        ASSERT_EQ(std::system(("cd '" + source.string() + "' && (" + line + ") >/dev/null").c_str()), 0) << line;
    }

    // Empties the target first, so that a conflict can only arise between the entries themselves
    // and arrived() sees nothing of an earlier run.
    int extract(Overwrite rule) {
        fs::remove_all(out);
        command.overwrite = rule;
        return run('x');
    }
    // "same=first same (1)=second"
    std::string arrived() const {
        // Directories are read in no fixed order, so the set sorts. A blank comes before '=',
        // which is why "same (1)=second" stands before "same=first".
        std::set<std::string> files;
        for (const fs::directory_entry& file : fs::directory_iterator(out)) {
            const std::string text = read(file.path());
            // Cuts off the dots that fill up the CAB contents. A text without a dot is kept whole.
            files.insert(file.path().filename().string() + "=" + text.substr(0, text.find('.')));
        }
        std::string all;
        for (const std::string& file : files) all += (all.empty() ? "" : " ") + file;
        return all;
    }
};
constexpr Format rar = {"a.rar", ArchiveTypeCode::Rar};
INSTANTIATE_TEST_SUITE_P(Formats, EqualNames, testing::Values(formats[0], formats[1], formats[2], formats[3], rar),
                         nameOf);

}  // namespace

TEST_P(EqualNames, TheRuleHoldsForThemToo) {
    const struct {
        Overwrite rule;
        int code;
        const char* files;
        uint32_t count;
    } cases[] = {
        {Overwrite::Rename, ArcDone, "same (1)=second same (2)=third same=first", 3},
        {Overwrite::All, ArcSomeFailed, "same=third", 1},
        {Overwrite::Skip, ArcSomeFailed, "same=first", 1},
    };
    for (const auto& [rule, code, files, count] : cases) {
        SCOPED_TRACE(files);
        EXPECT_EQ(extract(rule), code) << failures();
        EXPECT_EQ(arrived(), files);
        EXPECT_EQ(result.files, count) << result.log;
        EXPECT_EQ(result.skipped, 3 - count);
        EXPECT_EQ(result.failures.size(), 3 - count) << failures();
        EXPECT_EQ(result.log.find("same (2)") != result.log.npos, rule == Overwrite::Rename) << result.log;
    }
    // The first entry meets an empty folder, so the question concerns the later two. Leaving them
    // out by an answer is no failure, unlike the same outcome under Skip.
    host.overwrite = [](void*, const ZelborItem*, const ZelborItem*, char*, size_t) -> int { return ZelborNo; };
    EXPECT_EQ(extract(Overwrite::Ask), ArcDone) << "the user has left them out";
    EXPECT_EQ(arrived(), "same=first");
}

TEST_P(EqualNames, ADamagedOneTakesNothingAway) {
    std::string bytes = read(archive);
    // The length stays, so the archive can still be read, but the contents no longer match their
    // checksum. This relies on the text being stored uncompressed.
    replaceAll(bytes, "third", "THIRD");
    write(bytes);
    EXPECT_NE(extract(Overwrite::All), ArcDone);
    // The second entry has replaced the first as usual. The third may take its place only once its
    // contents have proved right, so the second must still be there.
    EXPECT_EQ(arrived(), "same=second");
}
