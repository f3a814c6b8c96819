/*
 * Runs the engine's commands on real archives in a scratch folder and lets other programs judge
 * the outcome. The fixture writes sources below `disk`, packs them into `archive` and unpacks into
 * `out`; `shell` calls unzip, 7z, bsdtar or Python there and leaves their output in `log`, which
 * failing checks print. `listed` reads an archive back through the engine as one line of text. The
 * runs of a test share `result`, so what it says is checked before the next run, while `listed`
 * keeps a result of its own.
 */
#include "engine/zip/write_entries.h"

#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <random>

#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/refused_call.h"
#include "engine/api/commands.h"
#include "engine/api/zip_request.h"
#include "engine/codecs/inflate.h"
#include "engine/zip/zip_maker.h"

namespace fs = std::filesystem;

namespace {

// The generator has a fixed seed, so equal sizes give equal bytes in every run and a failure can
// be repeated. Such bytes hardly pack, which keeps archives about as large as their sources where
// a test needs that.
std::string noise(size_t size) {
    std::mt19937 random(3);
    std::string bytes(size, 0);
    for (char& byte : bytes) byte = static_cast<char>(random());
    return bytes;
}

// Text that packs well without being one long repeat: "0 7 14 21 " and so on, starting over after
// 10,007 numbers. Whole numbers are appended until the size is reached, so the text can be up to
// five bytes longer than asked. Who needs an exact length has to cut it.
std::string numbers(size_t size) {
    std::string text;
    for (int number = 0; text.size() < size; ++number) text += std::to_string(number * 7 % 10'007) + " ";
    return text;
}

class ZipWriting : public FolderTest {
protected:
    void SetUp() override {
        disk = folder / "disk";
        out = folder / "out";
        archive = folder / "a.zip";
        fs::create_directories(disk);
    }

    // Creates missing parent folders, and replaces contents and time when the file is there
    // already. The time is set after the temporary stream has closed, or the writing would change
    // it again. Its fraction is a multiple of 100 nanoseconds, so a format that counts in such
    // steps can give it back exactly.
    void put(const std::string& name, const std::string& contents, int64_t written = 1'600'000'000) {
        fs::create_directories((disk / name).parent_path());
        std::ofstream(disk / name, std::ios::binary) << contents;
        std::error_code reason;
        SetFileTimes(disk / name, FromUnixTime(written, 123'456'700), NoTime, reason);
    }

    // Sets the source folder for adding and freshening alone and the target folder for unpacking
    // alone. A test that changes the letter of a finished command keeps the folders of the first
    // letter. Overwriting is on, so nothing waits for an answer unless a test chooses another
    // rule.
    ArcCommand command(char letter, std::vector<ArcName> names) const {
        ArcCommand made;
        made.type = ArchiveTypeCode::Zip;
        made.letter = letter;
        made.archive = archive;
        made.baseFolder = letter == 'a' || letter == 'f' ? disk.string() : "";
        made.outputFolder = letter == 'x' ? out.string() : "";
        made.names = std::move(names);
        made.overwrite = Overwrite::All;
        return made;
    }
    int run(const ArcCommand& wanted, const ZelborHost* host = nullptr) { return runCommand(wanted, host, result); }
    int run(char letter, std::vector<ArcName> names = {}) { return run(command(letter, std::move(names))); }

    // The braces put the whole line behind the `cd` and send the output of all its parts to one
    // log, which each call overwrites. The log lies in the scratch folder too, which matters to
    // tests that count the files there. Zero means that the line succeeded.
    int shell(const std::string& line) const {
        return std::system(("cd '" + folder.string() + "' && { " + line + "; } >log 2>&1").c_str());
    }
    // Paths with sizes in order, "a.txt 5|b/ 0|".
    std::string listed() {
        std::string text;
        ArcResult ignored;
        const ArcCommand wanted = command('l', {});
        // The callback is a plain function and cannot capture, so the text travels as its owner.
        // Entries may come in several groups; each call appends its `count` items in the order
        // given.
        listEntries(
            wanted, nullptr, &text,
            [](void* owner, const ArcListItem* items, uint32_t count) {
                for (uint32_t i = 0; i < count; ++i) {
                    *static_cast<std::string*>(owner) +=
                        std::string(items[i].path) + " " + std::to_string(items[i].facts.size) + "|";
                }
                return 0;
            },
            ignored);
        return text;
    }

    fs::path disk, out, archive;
    ArcResult result;
};

TEST_F(ZipWriting, OthersRestoreEverything) {
    // Has links packed as links. The setting outlives a single command, hence its removal at the
    // end of the test.
    WriteProfileInt({"Zip32", "Symlnk"}, 1);
    put("script.sh", "#!/bin/sh\n");
    chmod((disk / "script.sh").c_str(), 0750);
    // In Shift-JIS the second byte of ソ is 0x5C, the backslash, so this name would break if its
    // bytes were searched for separators.
    put("日本/ソ.txt", numbers(20'000) + noise(100));
    put("empty", "");
    put("noise", noise(2'200'000));
    put("large", numbers(2'100'000) + noise(50'000));
    fs::create_symlink("日本/ソ.txt", disk / "link");
    const std::vector<ArcName> all = {{"script.sh"}, {"日本", ArcName::Tree}, {"empty"}, {"noise"}, {"large"},
                                      {"link"}};
    const std::string python = "python3 -c \"import zipfile; assert zipfile.ZipFile('a.zip').testzip() is None\"";
    struct Case {
        std::vector<std::string> switches;
        bool everybody;  // not only 7-Zip and bsdtar
    };
    for (const auto& [switches, everybody] : std::vector<Case>{{{}, true},
                                                               {{"-mx=1"}, true},
                                                               {{"-mx=9"}, true},
                                                               {{"-mx=0", "-mtc=off"}, true},
                                                               {{"-mm=BZip2"}, true},
                                                               {{"-mm=LZMA", "-mx=1"}, false},
                                                               {{"-mm=XZ", "-mx=1"}, false},
                                                               {{"-mm=ZSTD", "-mx=3"}, false}}) {
        SCOPED_TRACE(switches.empty() ? "" : switches[0]);
        // Otherwise the next method would replace entries in the archive of the round before
        // instead of making a new one.
        fs::remove(archive);
        ArcCommand add = command('a', all);
        add.switches = switches;
        ASSERT_EQ(run(add), ArcDone) << (result.failures.empty() ? "" : result.failures[0].reason);
        // The script, the file in 日本, the empty one, noise, large and the link are the six files;
        // 日本 itself is the one folder.
        EXPECT_EQ(result.files, 6u);
        EXPECT_EQ(result.folders, 1u);
        if (everybody) {
            EXPECT_EQ(shell("unzip -tq a.zip && zip -T a.zip && bsdtar -tf a.zip && " + python), 0)
                << read(folder / "log");
        }
        // For the methods that unzip and Python are not asked about, bsdtar unpacks every entry to
        // its output, since a mere listing would not touch the packed data.
        EXPECT_EQ(shell(everybody ? "7z t a.zip" : "7z t a.zip && bsdtar -xOf a.zip >/dev/null"), 0)
            << read(folder / "log");
        fs::remove_all(out);
        EXPECT_EQ(run('x'), ArcDone);
        EXPECT_EQ(shell("diff -r disk out"), 0) << read(folder / "log");
    }
    // From here on the default method is looked at more closely: first what unzip restores, then
    // what our own unpacking does with the same archive.
    fs::remove(archive);
    ASSERT_EQ(run('a', all), ArcDone);
    fs::remove_all(out);
    ASSERT_EQ(shell("unzip -q a.zip -d out && diff -r disk out"), 0) << read(folder / "log");
    struct stat status {};
    ASSERT_EQ(stat((out / "script.sh").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0750u);
    // Whole seconds are all that is asked of unzip. The fraction is checked below, on the files
    // that the engine itself has unpacked.
    EXPECT_EQ(status.st_mtim.tv_sec, 1'600'000'000);
    EXPECT_EQ(fs::read_symlink(out / "link"), "日本/ソ.txt");
    fs::remove_all(out);
    ASSERT_EQ(run('x'), ArcDone);
    ASSERT_EQ(stat((out / "script.sh").c_str(), &status), 0);
    EXPECT_EQ(status.st_mtim.tv_nsec, 123'456'700);
    DeleteProfileValue({"Zip32", "Symlnk"});
}

// The first entry is a hole in the file, so that this takes no time.
TEST_F(ZipWriting, OthersFindWhatStandsBehindFourGigabytes) {
    // A 32-bit size field of all ones means that the real value stands in a Zip64 field. The sizes
    // lie just below, on and above that mark. Even with the smallest, the second header begins
    // past it, because the first local header comes on top, so the offset needs the long form in
    // each round.
    for (const uint64_t size : {uint64_t{UINT32_MAX} - 1, uint64_t{UINT32_MAX}, uint64_t{UINT32_MAX} + 1}) {
        SCOPED_TRACE(size);
        // No CRC is given for the hole, and reading it would take long, so the tools are asked to
        // test or read `last` alone.
        ZipRecord hole{.name = "hole", .size = size, .packedSize = size, .neededBy = 45};
        ZipRecord last{.name = "last", .size = 4, .packedSize = 4, .crc = Crc32(0, "text"), .neededBy = 10};
        std::string start, end, directory;
        AppendLocalHeader(start, hole);
        // Has to be known before the central headers are appended, because they record where each
        // local header lies.
        last.headerAt = start.size() + size;
        AppendLocalHeader(end, last);
        end += "text";
        AppendCentralHeader(directory, hole);
        AppendCentralHeader(directory, last);
        AppendEndRecords(directory, 2, last.headerAt + end.size(), directory.size(), {});
        std::ofstream file(archive, std::ios::binary | std::ios::trunc);
        file << start;
        // Seeking past the end and writing there leaves a gap that reads as zeros and takes hardly
        // any room on file systems with sparse files.
        file.seekp(static_cast<std::streamoff>(last.headerAt));
        file << end << directory;
        file.close();
        EXPECT_EQ(run('x', {{"last"}}), ArcDone);
        EXPECT_EQ(shell("unzip -tq a.zip last && 7z t a.zip last && bsdtar -tf a.zip && "
                        "python3 -c \"import zipfile; assert zipfile.ZipFile('a.zip').read('last') == b'text'\""),
                  0)
            << read(folder / "log");
    }
}

TEST_F(ZipWriting, ManyEntriesAndNone) {
    std::vector<ArcName> names;
    // More than the 65,535 entries that the 16-bit count in the end record can tell, so the true
    // number must stand in the Zip64 records. New files are entries without a source on the disk,
    // which spares the test from creating 70,000 files.
    for (int i = 0; i < 70'000; ++i) names.push_back({"f" + std::to_string(i), ArcName::NewFile});
    ASSERT_EQ(run('a', names), ArcDone);
    EXPECT_EQ(shell("test $(unzip -l a.zip | tail -1 | awk '{print $2}') = 70000 && zip -T a.zip && 7z t a.zip && "
                    "test $(bsdtar -tf a.zip | wc -l) = 70000"),
              0)
        << read(folder / "log");
    for (ArcName& name : names) name.kind = ArcName::Entry;
    ASSERT_EQ(run('d', names), ArcDone);
    // An end record without a comment is 22 bytes long, so nothing else is left: no entry, no
    // directory and no Zip64 record. Other tools must still take that for an archive.
    EXPECT_EQ(fs::file_size(archive), 22u);
    EXPECT_EQ(shell("7z t a.zip && bsdtar -tf a.zip && python3 -m zipfile -t a.zip"), 0) << read(folder / "log");

    ASSERT_EQ(run('a', {{"one", ArcName::NewFile}, {"sub", ArcName::NewFolder}}), ArcDone);
    EXPECT_EQ(listed(), "one 0|sub 0|");
    ArcCommand last = command('d', {{"one"}, {"sub"}});
    // The same kind of deletion as above, but with this switch the archive goes with its last
    // entry, and the result has to say so.
    last.switches = {"-stl"};
    EXPECT_EQ(run(last), ArcDone);
    EXPECT_TRUE(result.archiveGone);
    EXPECT_FALSE(fs::exists(archive));
}

TEST_F(ZipWriting, OverwritesByTheRule) {
    struct Case {
        Overwrite rule;
        int answer;  // of the host, for Ask
        int code;
        std::string listed;
    };
    // Every round starts with entries of 2, 2 and 1 bytes, then offers 4 bytes for the first two.
    // Against the packed time of 1,600,000,000, `old` is earlier and `new` later, so a rule for
    // newer files replaces `new` alone: "old 2|new 4". `other` is not named again and must stay as
    // it is under every rule.
    const Case cases[] = {{Overwrite::All, 0, ArcDone, "old 4|new 4|other 1|"},
                          {Overwrite::Newer, 0, ArcDone, "old 2|new 4|other 1|"},
                          {Overwrite::Skip, 0, ArcNothingToDo, "old 2|new 2|other 1|"},
                          {Overwrite::Rename, 0, ArcDone, "old 2|new 2|other 1|old (1) 4|new (1) 4|"},
                          {Overwrite::Ask, ZelborYes, ArcDone, "old 4|new 4|other 1|"},
                          {Overwrite::Ask, ZelborNo, ArcNothingToDo, "old 2|new 2|other 1|"},
                          {Overwrite::Ask, ZelborNewer, ArcDone, "old 2|new 4|other 1|"},
                          {Overwrite::Ask, ZelborCancel, ArcCancelled, "old 2|new 2|other 1|"}};
    for (const Case& one : cases) {
        // Tells the rounds apart in a failure: the rule gives the tens and the host's answer is
        // added.
        SCOPED_TRACE(static_cast<int>(one.rule) * 10 + one.answer);
        fs::remove(archive);
        put("old", "12");
        put("new", "12");
        put("other", "1");
        ASSERT_EQ(run('a', {{"old"}, {"new"}, {"other"}}), ArcDone);
        put("old", "1234", 1'500'000'000);
        put("new", "1234", 1'700'000'000);
        ArcCommand again = command('a', {{"old"}, {"new"}});
        again.overwrite = one.rule;
        // The host gets its owner as a pointer to changeable data and the case is constant, so the
        // answer is copied.
        int answer = one.answer;
        ZelborHost host{.size = sizeof host, .owner = &answer};
        host.overwrite = [](void* owner, const ZelborItem*, const ZelborItem*, char*, size_t) {
            return *static_cast<int*>(owner);
        };
        EXPECT_EQ(run(again, &host), one.code);
        EXPECT_EQ(listed(), one.listed);
    }
    // The last round was cancelled, so the archive still holds the first sizes. Freshening renews
    // entries and adds none: `more` exists on the disk but does not appear, and `other` has the
    // same time as its entry and stays.
    ArcCommand freshen = command('f', {{"other"}, {"new"}, {"more"}});
    freshen.overwrite = Overwrite::Newer;
    put("more", "x");
    EXPECT_EQ(run(freshen), ArcDone);
    EXPECT_EQ(listed(), "old 2|new 4|other 1|");
    // Without names, each entry is compared with its file. `other` is newer now and is replaced,
    // `old` has an earlier time, and the entry `new` stays although its file is gone.
    freshen.names.clear();  // all that are still there
    put("other", "longer", 1'700'000'000);
    fs::remove(disk / "new");
    EXPECT_EQ(run(freshen), ArcDone);
    EXPECT_EQ(listed(), "old 2|new 4|other 6|");
}

TEST_F(ZipWriting, NamesMeanExactlyOneEntry) {
    // `*` and `a?.txt` are real file names here. Taken as patterns when deleting, they would also
    // hit `ab.txt` and the rest. The other pairs differ in case alone, or share a beginning, as
    // `dir` and `dirt` do. Each file contains its own name, so the listed size shows which one it
    // is.
    for (const char* name : {"makefile", "Makefile", "*", "a?.txt", "ab.txt", "dir/x", "dirt"}) put(name, name);
    ASSERT_EQ(run('a', {{"makefile"}, {"Makefile"}, {"*"}, {"a?.txt"}, {"ab.txt"}, {"dir", ArcName::Tree}, {"dirt"}}),
              ArcDone);
    ASSERT_EQ(run('d', {{"makefile"}, {"*"}, {"a?.txt"}, {"dir", ArcName::Tree}}), ArcDone);
    EXPECT_EQ(listed(), "Makefile 8|ab.txt 6|dirt 4|");
    // One name without an entry does not hold up the others: `dirt` is deleted all the same, and
    // the code reports the failure.
    EXPECT_EQ(run('d', {{"none"}, {"dirt"}}), ArcSomeFailed);
    EXPECT_EQ(listed(), "Makefile 8|ab.txt 6|");
    // The folders of the sources are dropped and the output folder is put in front, so `dir/x`
    // becomes `side/x`. Its size of 5 is the length of the old path, its contents.
    ArcCommand flat = command('a', {{"dir/x"}, {"dirt"}});
    flat.switches = {"-j"};
    flat.outputFolder = "side";
    EXPECT_EQ(run(flat), ArcDone);
    EXPECT_EQ(listed(), "Makefile 8|ab.txt 6|side/x 5|side/dirt 4|");
}

TEST_F(ZipWriting, UntouchedEntriesKeepTheirBytes) {
    // Another tool's archive, with fields that are not ours.
    put("a", std::string(5000, 'a'));
    put("b", "b");
    put("c", std::string(3000, 'c'));
    ASSERT_EQ(shell("cd disk && zip -q ../a.zip a b c"), 0);
    // Cuts the archive into its entries, each from its local header up to the next one or to the
    // first central header, where the loop ends. Headers, extra fields and packed data are thus
    // compared together. This works by searching for signatures and so needs contents in which
    // none occurs, as these have.
    const auto entries = [&] {
        const std::string bytes = read(archive);
        std::vector<std::string> found;
        for (size_t at = 0; bytes.compare(at, 4, "PK\3\4") == 0;) {
            const size_t next = std::min(bytes.find("PK\3\4", at + 4), bytes.find("PK\1\2", at + 4));
            found.push_back(bytes.substr(at, next - at));
            at = next;
        }
        return found;
    };
    const auto before = entries();
    put("b", "a longer b", 1'700'000'000);
    ASSERT_EQ(run('a', {{"b"}}), ArcDone);
    const auto after = entries();
    // Still three, in the old order: the new `b` takes the place of the former one instead of
    // going to the end.
    ASSERT_EQ(after.size(), 3u);
    EXPECT_EQ(after[0], before[0]);
    EXPECT_NE(after[1], before[1]);
    EXPECT_EQ(after[2], before[2]);
    EXPECT_EQ(shell("unzip -tq a.zip && 7z t a.zip"), 0) << read(folder / "log");
}

TEST_F(ZipWriting, AnEditedCopyDoesNotChangeTheMode) {
    put("script", "1");
    chmod((disk / "script").c_str(), 0750);
    put("dos", "1");
    ASSERT_EQ(run('a', {{"script"}}), ArcDone);
    // An entry from a DOS system with nothing but the archive attribute, so it has no Unix
    // permissions that could be kept. Its replacement must still be readable and writable for its
    // owner.
    ASSERT_EQ(
        shell("python3 -c \"import zipfile; i = zipfile.ZipInfo('dos'); i.create_system = 0; i.external_attr = 32; "
              "zipfile.ZipFile('a.zip', 'a').writestr(i, 'x')\""),
        0)
        << read(folder / "log");
    // Made beside the archive, not below `disk`, and packed as a link because of -y. The file of
    // that name below `disk` is an ordinary one.
    ASSERT_EQ(shell("ln -s script link && zip -qy a.zip link"), 0) << read(folder / "log");
    // The source has other permissions now than its entry. The entry's 0750 has to win when the
    // contents are replaced.
    chmod((disk / "script").c_str(), 0600);
    put("link", "a file by now");
    ArcCommand back = command('a', {{"script"}, {"dos"}, {"link"}});
    back.switches = {"-g"};
    ASSERT_EQ(run(back), ArcDone);
    ASSERT_EQ(shell("unzip -q a.zip -d out"), 0) << read(folder / "log");
    const auto mode = [&](const char* name) { return static_cast<unsigned>(fs::status(out / name).permissions()); };
    EXPECT_EQ(mode("script"), 0750u);
    EXPECT_EQ(mode("dos") & 0600, 0600u);
    // Keeping the old mode must not go as far as the file type: marked as a link, the new contents
    // would be taken for the path it leads to.
    EXPECT_FALSE(fs::is_symlink(out / "link"));
    EXPECT_EQ(read(out / "link"), "a file by now");
}

TEST_F(ZipWriting, WhatReplacesAnEntryKeepsItsComment) {
    put("a", "old");
    put("large", numbers(5 << 20));
    // With -c, zip reads one comment line for each entry from its input, so `a` gets the first and
    // `large` the second. The second is not ASCII, and Python decodes it as UTF-8 below.
    ASSERT_EQ(shell("cd disk; printf 'plain\\n注釈\\n' | zip -qc ../a.zip a large"), 0) << read(folder / "log");
    put("a", "edited");
    ASSERT_EQ(run('a', {{"a"}, {"large"}}), ArcDone);
    EXPECT_EQ(shell("python3 -c \"import zipfile; print([i.comment.decode() for i in "
                    "zipfile.ZipFile('a.zip').infolist()])\""),
              0);
    EXPECT_EQ(read(folder / "log"), "['plain', '注釈']\n");
    EXPECT_EQ(shell("unzip -tq a.zip && 7z t a.zip"), 0) << read(folder / "log");
}

TEST_F(ZipWriting, CommentsGoWithEntriesIntoOtherArchives) {
    // On the way between two archives the comments have to stay with the unpacked files as
    // extended attributes. Where the disk refuses these, the test could show nothing.
    if (setxattr(disk.c_str(), "user.test", "x", 1, 0) != 0) GTEST_SKIP() << "this disk keeps no attributes";
    put("a", "small");
    put("large", numbers(5 << 20));
    ASSERT_EQ(shell("cd disk; printf 'plain\\n注釈\\n' | zip -qc ../a.zip a large"), 0) << read(folder / "log");
    const std::pair<ArchiveTypeCode, const char*> stations[] = {{ArchiveTypeCode::Lzh, "b.lzh"},
                                                                {ArchiveTypeCode::Zip, "c.zip"}};
    ArcCommand reading = command('x', {});
    reading.switches = {"-ol"};
    // Each round unpacks the present archive and packs the files into the next: a.zip to b.lzh,
    // then b.lzh to c.zip. `reading` is pointed at the new archive in the same step, ready for the
    // following round. Emptying `out` makes sure that the comments come from the archive just
    // read.
    for (const auto& [type, name] : stations) {
        fs::remove_all(out);
        ASSERT_EQ(run(reading), ArcDone);
        ArcCommand adding = command('a', {{"a"}, {"large"}});
        adding.type = reading.type = type;
        adding.archive = reading.archive = folder / name;
        adding.baseFolder = out;
        adding.switches = {"-ol"};
        ASSERT_EQ(run(adding), ArcDone);
    }
    shell("python3 -c \"import zipfile; print([i.comment.decode() for i in zipfile.ZipFile('c.zip').infolist()])\"");
    EXPECT_EQ(read(folder / "log"), "['plain', '注釈']\n");
}

TEST_F(ZipWriting, ADocumentIsKnownByItsFirstBytesAlsoAfterAChange) {
    const std::string kind = "mimetypeapplication/vnd.oasis.opendocument.presentation";  // would pack well
    // The fixed part of a local header has 30 bytes; name, extra field and contents follow. The
    // name and the type can stand there in one run only when the entry is the first, is stored
    // unpacked and has no extra field.
    constexpr size_t nameAt = 30;
    put("mimetype", "application/zip");
    put("text", "t");
    ASSERT_EQ(shell("cd disk; zip -qX0 ../a.zip mimetype && zip -qX ../a.zip text"), 0) << read(folder / "log");
    // Cuts off the eight letters of "mimetype", which are the entry's name, and leaves the type as
    // contents.
    put("mimetype", kind.substr(8));
    ASSERT_EQ(run('a', {{"mimetype"}}), ArcDone);
    EXPECT_EQ(read(archive).substr(nameAt, kind.size()), kind);
    // A change of time rewrites the header. It must not bring in an extra field, which would push
    // the contents away from the name.
    ArcCommand later = command('A', {{"mimetype"}});
    later.change = EntryChange{.writeTime = FromUnixTime(1'600'000'001)};
    ASSERT_EQ(run(later), ArcDone);
    EXPECT_EQ(read(archive).substr(nameAt, kind.size()), kind);
    EXPECT_EQ(shell("unzip -tq a.zip && 7z t a.zip"), 0) << read(folder / "log");

    fs::remove(archive);
    put("META-INF/container.xml", "c");
    // In a new archive the entry has to come first even though the command names it second.
    ASSERT_EQ(run('a', {{"META-INF/container.xml"}, {"mimetype"}, {"text"}}), ArcDone);
    EXPECT_EQ(read(archive).substr(nameAt, kind.size()), kind);
}

TEST_F(ZipWriting, AnH5pPackageHasNoEntriesForFoldersWithFiles) {
    put("h5p.json", "{}");
    put("content/content.json", "{}");
    put("content/images/a.png", "a");
    fs::create_directories(disk / "empty");
    const std::vector<ArcName> all = {{"content", ArcName::Tree}, {"empty", ArcName::Tree}, {"h5p.json"}};
    ASSERT_EQ(run('a', all), ArcDone);
    // `content` and `content/images` have files below them and get no entries of their own.
    // `empty` would be lost without one and keeps it.
    EXPECT_EQ(listed(), "content/content.json 2|content/images/a.png 1|empty 0|h5p.json 2|");

    // Another program has made entries for them, and the user a new folder.
    fs::remove(archive);
    ASSERT_EQ(shell("cd disk; zip -qr ../a.zip h5p.json content empty"), 0) << read(folder / "log");
    put("empty/b.mp3", "b");
    ASSERT_EQ(run('a', {{"empty/b.mp3"}}), ArcDone);
    // All files here have one or two bytes, so a size of 0 can only belong to a folder. `empty`
    // holds a file by now, so its entry has to go like those of the other folders.
    EXPECT_EQ(listed().find(" 0|"), std::string::npos) << listed();
    EXPECT_EQ(shell("unzip -tq a.zip && 7z t a.zip"), 0) << read(folder / "log");
}

TEST_F(ZipWriting, JavaProgramsCanLoadTheirLibraries) {
    archive = folder / "a.jar";
    const std::string library = numbers(20'000);
    put("lib/x.jar", library);
    ASSERT_EQ(run('a', {{"lib/x.jar"}}), ArcDone);
    // The text packs well, so finding it unchanged in the archive shows that the inner library was
    // stored and not packed.
    EXPECT_NE(read(archive).find(library), std::string::npos);
}

TEST_F(ZipWriting, ANewJavaArchiveBeginsWithItsManifestAndSignatures) {
    for (const char* name :
         {"a.class", "META-INF/A.RSA", "META-INF/A.SF", "META-INF/INDEX.LIST", "META-INF/MANIFEST.MF"})
        put(name, "1");
    ASSERT_EQ(run('a', {{"a.class"}, {"META-INF", ArcName::Tree}}), ArcDone);
    // Adding in order of names would put `a.class` or `META-INF/A.RSA` first. Only the beginning
    // is compared; the order of what follows is left open.
    const std::string first = "META-INF/MANIFEST.MF 1|META-INF/A.RSA 1|META-INF/A.SF 1|";
    EXPECT_EQ(listed().substr(0, first.size()), first) << listed();
}

TEST_F(ZipWriting, WhatAndroidTakesFromTheFileStaysAligned) {
    archive = folder / "a.apk";
    write(archive, makeZip({{"x", "1"}, {"resources.arsc", "table"}}).all());
    // The test starts from an aligned table, so that there is something to preserve.
    ASSERT_EQ(read(archive).find("table") % 4, 0u);
    for (const size_t size : {300, 3'000'000}) {
        // Contents of one, two and three bytes shift what follows to different remainders of four,
        // so the right padding cannot come about by chance in all rounds. They also end the table,
        // which makes it a new one each time.
        for (const char* before : {"1", "12", "123"}) {  // moves what follows
            const std::string table = numbers(size) + before;
            put("x", before);
            put("resources.arsc", table);
            ASSERT_EQ(run('a', {{"x"}, {"resources.arsc"}}), ArcDone);
            // This also fails when the table was packed: it is not found then, and the largest
            // `size_t`, which `find` returns, leaves 3 when divided by 4.
            EXPECT_EQ(read(archive).find(table) % 4, 0u) << size << before;
            EXPECT_EQ(shell("unzip -tq a.apk && 7z t a.apk"), 0) << read(folder / "log");
        }
    }
}

TEST_F(ZipWriting, AddsToOtherToolsArchives) {
    put("a", std::string(5000, 'a'));
    put("more", "m");
    // These differ in what they write around the data. From a pipe, zip learns the size only at
    // the end, and with -fd it puts the sizes behind the data. A new entry must fit in beside each
    // form.
    for (const char* maker : {"zip -q ../a.zip a", "cat a | zip -q ../a.zip -", "cat a | zip -fd -q ../a.zip -",
                              "7z a -tzip ../a.zip a", "bsdtar -acf ../a.zip a", "python3 -m zipfile -c ../a.zip a"}) {
        SCOPED_TRACE(maker);
        fs::remove(archive);
        ASSERT_EQ(shell(std::string("cd disk; ") + maker), 0) << read(folder / "log");
        EXPECT_EQ(run('a', {{"more"}}), ArcDone) << (result.failures.empty() ? "" : result.failures[0].reason);
        EXPECT_EQ(shell("unzip -tq a.zip && 7z t a.zip"), 0) << read(folder / "log");
    }
}

TEST_F(ZipWriting, EntriesBehindADotGoByTheirListedNames) {
    for (const char* name : {"a", "sub/b", "sub/c"}) put(name, "old");
    // The entries are stored as `./a` and `./sub/b` but listed as `a` and `sub/b`. Commands use
    // the listed names, so adding `a` has to replace `./a` and must not create a second entry.
    ASSERT_EQ(shell("bsdtar --format zip -cf a.zip -C disk --no-recursion . ./a ./sub ./sub/b ./sub/c"), 0);
    ASSERT_EQ(run('x', {{"sub/b"}}), ArcDone);
    EXPECT_EQ(read(out / "sub/b"), "old");
    put("a", "newer");
    ASSERT_EQ(run('a', {{"a"}}), ArcDone);
    ASSERT_EQ(run('d', {{"sub/c"}}), ArcDone);
    EXPECT_EQ(listed(), ". 0|a 5|sub 0|sub/b 3|");
}

TEST_F(ZipWriting, TroubleLeavesTheOldArchive) {
    put("a", "a");
    ASSERT_EQ(run('a', {{"a"}}), ArcDone);
    const std::string before = read(archive);

    // When no source can be read there is nothing to write, and the archive keeps its bytes. With
    // one good name beside the bad one, the run goes on and reports the other.
    EXPECT_EQ(run('a', {{"gone"}}), ArcFailed);
    EXPECT_EQ(read(archive), before);
    EXPECT_EQ(run('a', {{"gone"}, {"a"}}), ArcSomeFailed);
    ASSERT_EQ(result.failures.size(), 1u);
    EXPECT_EQ(result.failures[0].path, "gone");

    ArcCommand unknown = command('a', {{"a"}});
    // This method and the password of 129 letters below are refused, so neither run may touch the
    // archive.
    unknown.switches = {"-mm=Deflate64"};
    EXPECT_EQ(run(unknown), ArcFailed);
    unknown.switches = {};
    unknown.password = std::string(129, 'p');
    EXPECT_EQ(run(unknown), ArcFailed);

    // A limit on file sizes stands for the full disk.
    const std::string sound = read(archive);
    put("noise", noise(3'000'000));
    // By default this signal ends the process. When it is ignored, a write past the limit fails
    // with an error, as it does on a full disk.
    signal(SIGXFSZ, SIG_IGN);
    rlimit old{}, small{};
    getrlimit(RLIMIT_FSIZE, &old);
    // The noise of 3,000,000 bytes cannot be packed into 1,000,000. Only the soft limit is
    // lowered, so that it can be raised again right after the run, before anything else writes
    // files.
    small = {1'000'000, old.rlim_max};
    setrlimit(RLIMIT_FSIZE, &small);
    EXPECT_EQ(run('a', {{"noise"}}), ArcFailed);
    setrlimit(RLIMIT_FSIZE, &old);
    ASSERT_FALSE(result.failures.empty());
    EXPECT_EQ(read(archive), sound);
    // The two are `disk` and the archive. Neither a log nor an `out` folder exists in this test,
    // so a third one would be a leftover.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);  // no part of a new one
}

TEST_F(ZipWriting, SourcesMayChangeWhileTheyAreRead) {
    for (const char* method : {"Deflate", "Copy", "ZSTD"}) {
        SCOPED_TRACE(method);
        // Methods that promise a size leave out what cannot keep it.
        const bool isLeftOut = method == std::string("ZSTD");
        const size_t size = isLeftOut ? 17'000'000 : 5'000'000;
        // The text can come out a little longer than asked, and the sizes below have to be exact.
        const std::string whole = numbers(size).substr(0, size);
        fs::remove(archive);
        for (const char* name : {"grows", "shrinks", "stays"}) put(name, whole);
        ArcCommand add = command('a', {{"grows"}, {"shrinks"}, {"stays"}});
        add.switches = {std::string("-mm=") + method};
        struct Place {
            fs::path disk;
            size_t size;
        } place{disk, size};
        ZelborHost host{.size = sizeof host, .owner = &place};
        // Called after the sources have been measured and before they are read, which makes the
        // change arrive in between every time. The files are written afresh for each method, so
        // each round begins with the full length.
        host.started = [](void* owner, char, uint64_t, uint32_t) {  // all have been measured
            const Place& place = *static_cast<Place*>(owner);
            fs::resize_file(place.disk / "grows", place.size + 4'000'000);
            fs::resize_file(place.disk / "shrinks", place.size - 2'000'000);
            return 0;
        };
        EXPECT_EQ(run(add, &host), ArcSomeFailed);
        ASSERT_EQ(result.failures.size(), 2u);
        EXPECT_EQ(result.failures[0].path, "grows");
        EXPECT_EQ(result.failures[1].path, "shrinks");
        // What has grown is packed up to its measured size. What has shrunk gives an entry of the
        // 3,000,000 bytes that are left, or none at all when the method has already promised the
        // full size.
        EXPECT_EQ(listed(),
                  isLeftOut ? "grows 17000000|stays 17000000|" : "grows 5000000|shrinks 3000000|stays 5000000|");
        fs::remove_all(out);
        ASSERT_EQ(run('x'), ArcDone);
        // Compared as a truth value, because a failing comparison of strings would print
        // megabytes.
        EXPECT_TRUE(read(out / "stays") == whole);
        EXPECT_TRUE(read(out / "grows") == whole);
        if (!isLeftOut) {
            EXPECT_TRUE(read(out / "shrinks") == whole.substr(0, 3'000'000));
        }
    }
}

// Small files are packed in memory, and one may have become a large one by its turn.
TEST_F(ZipWriting, ADownloadUnderWayDoesNotFillTheMemory) {
    put("download", "begin");
    put("other", "text");
    fs::path download = disk / "download";
    ZelborHost host{.size = sizeof host, .owner = &download};
    // The file grows from 5 bytes to 300 MiB after it was measured; the new part is a hole and
    // costs no disk space on common file systems. The comma gives the 0 that lets the run go on.
    host.started = [](void* owner, char, uint64_t, uint32_t) {
        return fs::resize_file(*static_cast<fs::path*>(owner), 300 << 20), 0;
    };
    EXPECT_EQ(run(command('a', {{"download"}, {"other"}}), &host), ArcSomeFailed);
    // The grown file is left out and reported, and the one after it is packed as usual.
    EXPECT_EQ(listed(), "other 4|");
}

TEST_F(ZipWriting, WindowsPackagesStayPackages) {
    // Written as packages are: as a stream, with long sizes behind the data.
    const std::string make =
        "import sys, zipfile\n"
        "class Stream:\n"
        "    def __init__(self, name): self.file = open(name, 'wb')\n"
        "    def write(self, data): return self.file.write(data)\n"
        "    def flush(self): self.file.flush()\n"
        "with zipfile.ZipFile(Stream(sys.argv[1]), 'w') as package:\n"
        "    for name in 'abc':\n"
        "        info = zipfile.ZipInfo(name)\n"
        "        info.create_version = info.extract_version = 45\n"
        "        with package.open(info, 'w', force_zip64=True) as entry: entry.write(b'text')\n";
    // The stream class offers neither `tell` nor `seek`, so Python cannot go back to fill in sizes
    // and puts them behind the data. `force_zip64` makes these eight bytes long.
    std::ofstream(folder / "make.py") << make;
    put("d", "d");
    const struct {
        const char* name;
        std::string end;  // disks, numbers of entries, size and place of the directory
    } cases[] = {{"a.msix", std::string(4, '\0') + std::string(12, '\xFF')},
                 {"a.appx", std::string(16, '\xFF')},
                 {"a.zip", std::string(4, '\0') + std::string("\4\0\4\0", 4)}};
    for (const auto& each : cases) {
        SCOPED_TRACE(each.name);
        archive = folder / each.name;
        ASSERT_EQ(shell(std::string("python3 make.py ") + each.name), 0) << read(folder / "log");
        ASSERT_EQ(run('a', {{"d"}}), ArcDone);
        const std::string bytes = read(archive);
        // The end record is 22 bytes long without a comment. Leaving out its signature of four,
        // the disk numbers begin 18 bytes before the end of the file.
        EXPECT_EQ(bytes.substr(bytes.size() - 18, each.end.size()), each.end);
        // "UT" with a length of 5 is the extra field for one Unix time. The added entry gets it in
        // an ordinary archive and must not have it in a package.
        EXPECT_EQ(bytes.find("UT\5") == bytes.npos, each.name != std::string("a.zip")) << "fields for times";
        EXPECT_EQ(run('t'), ArcDone);
        EXPECT_EQ(result.files, 4u);
        EXPECT_EQ(shell(std::string("unzip -tq ") + each.name + " && 7z t " + each.name), 0) << read(folder / "log");
    }
}

TEST_F(ZipWriting, AKillLeavesTheOldOrTheNewArchive) {
    put("a", noise(3'000'000));
    ASSERT_EQ(run('a', {{"a"}}), ArcDone);
    // Ten rounds with pauses from 0 to 27 milliseconds, so that the kill meets the writing at
    // different points.
    for (int pause = 0; pause < 30; pause += 3) {
        const pid_t child = fork();
        // The child repeats the command until it is killed and so never gets to the checks, which
        // belong to the parent.
        if (child == 0) {
            while (true) run('a', {{"a"}});
        }
        usleep(static_cast<useconds_t>(pause) * 1000);
        kill(child, SIGKILL);
        // Waits until the child is really gone, so that nothing writes to the archive while it is
        // tested.
        waitpid(child, nullptr, 0);
        ASSERT_EQ(run('t'), ArcDone);
        EXPECT_EQ(result.files, 1u);
    }
    EXPECT_EQ(run('a', {{"a"}}), ArcDone);  // takes away what a killed one left
    // `disk` and the archive remain. Anything more would be a part of a new archive that the last
    // run has not cleared away.
    EXPECT_EQ(std::distance(fs::directory_iterator(folder), {}), 2);
}

TEST_F(ZipWriting, Encrypts) {
    put("a", std::string(5000, 'a'));
    put("b", noise(5'000'000));
    put("c", "c");
    for (const char* method : {"ZipCrypto", "AES128", "AES256"}) {
        SCOPED_TRACE(method);
        fs::remove(archive);
        ArcCommand add = command('a', {{"a"}, {"b"}});
        add.switches = {std::string("-mem=") + method};
        add.password = "パス";
        ASSERT_EQ(run(add), ArcDone);
        EXPECT_EQ(shell("7z t -pパス a.zip"), 0) << read(folder / "log");

        // What joins later takes the archive's password and no other.
        ArcCommand more = command('a', {{"c"}});
        more.password = "wrong";
        EXPECT_EQ(run(more), ArcPasswordWrong);
        more.password = "パス";
        ASSERT_EQ(run(more), ArcDone);
        EXPECT_EQ(shell("7z t -pパス a.zip"), 0) << read(folder / "log");
        // A folder, too, whatever the settings say: programs without AES would refuse it.
        more.names = {{"new", ArcName::NewFolder}};
        more.switches = {"-mem=AES256"};
        ASSERT_EQ(run(more), ArcDone);
        if (std::string_view(method) == "ZipCrypto") {
            EXPECT_EQ(shell("unzip -P パス -tq a.zip"), 0) << read(folder / "log");
        }

        ArcCommand whole = command('E', {});
        whole.password = "again";
        // Encrypting an encrypted archive without a new password is no change of password and is
        // refused.
        EXPECT_EQ(run(whole), ArcFailed);  // it is already
        whole.newPassword = "new";
        // With a new password, the other one has to open the present entries, and "again" does
        // not. The message must say that nothing was changed.
        EXPECT_EQ(run(whole), ArcFailed);  // nor is its present password known
        EXPECT_NE(result.failures.back().reason.find("変更していません"), std::string::npos);
        // The same command goes on as a decryption, for which a new password has no meaning. The
        // wrong password must fail here too, and the right one then proves that the refused runs
        // left the entries intact.
        whole.newPassword.reset();
        whole.letter = 'D';
        EXPECT_EQ(run(whole), ArcPasswordWrong);
        whole.password = "パス";
        ASSERT_EQ(run(whole), ArcDone);
        EXPECT_EQ(shell("unzip -tq a.zip"), 0) << read(folder / "log");
        whole.letter = 'E';
        // Encrypts the now open archive with the method of this round. The password is still the
        // one set for the decryption.
        whole.switches = add.switches;
        ASSERT_EQ(run(whole), ArcDone);
        EXPECT_EQ(shell("7z t -pパス a.zip"), 0) << read(folder / "log");
    }
}

TEST_F(ZipWriting, EncryptionHidesNoDamage) {
    for (const char* name : {"small", "large"}) {
        put(name, noise(std::string_view(name) == "small" ? 5'000 : 5'000'000));
        for (const char* method : {"ZipCrypto", "AES256"}) {
            fs::remove(archive);
            ASSERT_EQ(run('a', {{name}}), ArcDone);
            // Overwrites six bytes in the middle of the entry's data without cutting the file,
            // because an `fstream` opens for reading and writing by default. The noise makes the
            // entry long enough in both sizes.
            std::fstream(archive).seekp(1000) << "damage";
            ArcCommand whole = command('E', {});
            whole.switches = {std::string("-mem=") + method};
            whole.password = "pass";
            // The code is not checked, since the run may refuse the damaged entry or take it over.
            // What counts is the test after it. AES entries carry a check value over the encrypted
            // bytes, and a fresh one would fit the damaged data perfectly.
            run(whole);
            whole.letter = 't';
            EXPECT_NE(run(whole), ArcDone) << name << " " << method;
        }
    }
}

TEST_F(ZipWriting, DecryptedEntriesOfOthersOpenWithoutAes) {
    put("a", std::string(5000, 'a'));
    ASSERT_EQ(shell("7z a -mem=AES256 -ppass a.zip '" + (disk / "a").string() + "'"), 0);
    ArcCommand whole = command('D', {});
    whole.password = "pass";
    ASSERT_EQ(run(whole), ArcDone);
    // unzip cannot read AES entries, so this passes only when the headers no longer ask for it
    // either.
    EXPECT_EQ(shell("unzip -tq a.zip"), 0) << read(folder / "log");
    EXPECT_TRUE(result.log.ends_with("\nDecrypted   a\n")) << result.log;
}

TEST_F(ZipWriting, OtherHostsRecordsMeanCommands) {
    put("d/new.txt", "n", 1'700'000'000);
    put("d/old.txt", "o", 1'400'000'000);
    // Writes a command as one line: letter, number of the overwrite rule, switches, then names.
    // Neither the password nor the kind of a name appears, so these are checked separately.
    const auto text = [](const ArcCommand& made) {
        std::string all = {made.letter, ' ', static_cast<char>('0' + static_cast<int>(made.overwrite))};
        for (const std::string& word : made.switches) all += " " + word;
        for (const ArcName& name : made.names) all += " " + name.path;
        return all;
    };
    ZipRequest request{.archive = archive, .names = {"d"}};
    const std::string base = disk;
    request.options.baseFolder = base.c_str();
    request.options.systemFiles = 1;
    EXPECT_EQ(text(commandOf(request)), "a 1 d");
    request.password = "secret";
    EXPECT_FALSE(commandOf(request).password);  // no encryption is wanted
    request.options.recursion = 1;
    request.options.update = 1;
    request.options.levelLetter = '6';
    request.options.level = 7;
    request.options.method = 93;
    request.storedSuffixes = ".jpg:.png:";
    // Recursion replaces the folder by itself and its contents, and the list of suffixes becomes
    // patterns for files to be stored.
    EXPECT_EQ(text(commandOf(request)), "a 2 -mm=93 -mx=7 -z=*.jpg;*.png; d d/new.txt d/old.txt");
    // Leaves out the folder itself and what is older than 2020: `d/old.txt` has a time in 2014,
    // `d/new.txt` one in 2023.
    request.options.noFolders = request.options.afterDate = 1;
    request.options.dateText = "2020-01-01";
    EXPECT_EQ(text(commandOf(request)), "a 2 -mm=93 -mx=7 -z=*.jpg;*.png; d/new.txt");

    // For adding, wildcards are looked up on the disk and without regard to case. One that matches
    // nothing stays in the list as it was written.
    request = {.archive = archive, .names = {"*/NEW.*", "none*"}};
    request.options.baseFolder = base.c_str();
    request.options.systemFiles = 1;
    EXPECT_EQ(text(commandOf(request)), "a 1 d/new.txt none*");
    // Deleting concerns what is in the archive and not on the disk, so the wildcard remains a
    // pattern.
    request.options.deleteEntries = 1;
    EXPECT_EQ(commandOf(request).names.at(0).kind, ArcName::Pattern);

    CompZipOptions options{};
    options.baseFolder = base.c_str();
    options.recursion = options.move = options.systemFiles = 1;
    const char* names[] = {"d"};
    const CompZipList list = {1, nullptr, names};
    put("far/stays", "x");
    fs::create_directory_symlink("../far", disk / "d/link");
    // Leads to the folder that contains `d`, so following it would never end. It is stored as a
    // link instead, and its listed size of 2 is the length of "..". The link to `far` is followed
    // and packed as a folder.
    fs::create_directory_symlink("..", disk / "d/up");
    ASSERT_EQ(CompZip(nullptr, archive.c_str(), &options, &list, nullptr, 0, nullptr, nullptr), ArcDone);
    EXPECT_EQ(listed(), "d 0|d/link 0|d/link/stays 1|d/new.txt 1|d/old.txt 1|d/up 2|");
    EXPECT_FALSE(fs::exists(disk / "d"));
    EXPECT_TRUE(fs::exists(disk / "far/stays")) << "a link goes, not what it leads to";
    put("d/new.txt", "x");
    fs::create_directory_symlink("../far", disk / "d/link");
    // Now the folder is left out of the entries, which changes how the sources are gathered. The
    // move must still take the file and stop at the link.
    options.noFolders = 1;
    ASSERT_EQ(CompZip(nullptr, archive.c_str(), &options, &list, nullptr, 0, nullptr, nullptr), ArcDone);
    EXPECT_FALSE(fs::exists(disk / "d/new.txt"));
    EXPECT_TRUE(fs::exists(disk / "far/stays")) << "also when no folder is named";
    // Cleared first, so that no move is left over. Without a list of names the call works on the
    // archive that the move has left.
    options = {};
    options.encryption = 0x10002;
    ASSERT_EQ(CompZip(nullptr, archive.c_str(), &options, nullptr, nullptr, 0, "secret", nullptr), ArcDone);
    EXPECT_EQ(shell("7z t -psecret a.zip"), 0);
}

TEST_F(ZipWriting, AFileWhoseNameIsNoUtf8TakesItsOwnPlaceAgain) {
    const std::string shiftJis = "\x83\x41.txt";  // "ア"
    fs::remove(archive);
    // Packed twice under the same raw bytes, the file has to find its own entry again: one entry
    // is left, with the size of the second contents.
    for (const char* contents : {"1", "22"}) {
        put(shiftJis, contents);
        ASSERT_EQ(run(command('a', {{shiftJis}})), ArcDone);
    }
    EXPECT_EQ(listed(), "ア.txt 2|");
    put("ア.txt", "333");
    put(shiftJis, "4444");
    // Both names are listed as ア.txt, but they are different files. The second night has to
    // replace each by its own source and may neither merge them nor add more.
    for (int night = 0; night < 2; ++night) {
        ASSERT_EQ(run(command('a', {{shiftJis}, {"ア.txt"}})), ArcDone) << "two files that read alike";
        EXPECT_EQ(listed(), "ア.txt 3|ア.txt 4|");
    }
}

// Its name takes the bytes of a folder that nobody here can read, from a system that knows no permissions.
TEST_F(ZipWriting, AFileInAFolderOfDosKeepsItsPermissions) {
    // The upper byte tells the system that made the entry. It is 0 here, for DOS, so the entry's
    // attributes contain no Unix permissions.
    constexpr uint16_t dos = 20;
    const std::string folderName = "芯ole";  // "École"
    // The literal is divided after \x90 because the `c` that follows is a hexadecimal digit and
    // would become part of the escape. Read as Shift-JIS, both bytes together are 芯, which gives
    // the folder name used on the disk.
    const std::string bytes = makeZip({{"\x90"
                                        "cole/\xB7 lire.txt",
                                        "x", 0, 0, dos, AttributeArchive}})
                                  .all();
    std::ofstream(archive, std::ios::binary) << bytes;
    std::vector<ArcName> names;
    for (const auto& [name, mode] : {std::pair("run.sh", 0755), {"key.txt", 0600}, {"plan.txt", 0644}}) {
        put(folderName + "/" + name, "x");
        chmod((disk / folderName / name).c_str(), static_cast<mode_t>(mode));
        names.push_back({folderName + "/" + name});
    }
    ASSERT_EQ(run('a', names), ArcDone);
    ASSERT_EQ(run('x'), ArcDone);
    for (const ArcName& name : names)
        EXPECT_EQ(fs::status(out / name.path).permissions(), fs::status(disk / name.path).permissions()) << name.path;
}

TEST_F(ZipWriting, AMoveLeavesTheArchiveAndWhatHasChanged) {
    // The archive is created inside the folder that is being moved into it. It must not be deleted
    // with the sources, so the folder has to stay as well.
    const fs::path moved = disk / "d", inside = moved / "own.zip";
    const std::string base = disk;
    const char* names[] = {"d"};
    const CompZipList list = {1, nullptr, names};
    for (const char* password : {"", "secret"}) {
        put("d/stays", "before");
        put("d/goes", "goes");
        CompZipOptions options{};
        options.baseFolder = base.c_str();
        options.recursion = options.move = options.systemFiles = 1;
        options.encryption = *password ? 2 : 0;
        ZelborHost host{sizeof(ZelborHost)};
        host.owner = const_cast<char*>(moved.c_str());
        // Before a move deletes anything, the new archive is tested, which is the start with the
        // letter t. At that point one source gets new contents of the same length, six letters, so
        // its size does not betray the change. Deleting it would lose what the archive does not
        // contain.
        host.started = [](void* owner, char letter, uint64_t, uint32_t) {
            if (letter == 't') std::ofstream(static_cast<const char*>(owner) + std::string("/stays")) << "afters";
            return 0;
        };
        EXPECT_EQ(CompZip(&host, inside.c_str(), &options, &list, nullptr, 0, password, nullptr), ArcSomeFailed);
        EXPECT_TRUE(fs::exists(inside));
        EXPECT_TRUE(fs::exists(moved / "stays"));
        EXPECT_FALSE(fs::exists(moved / "goes"));
        // The second round, with a password, has to create the archive anew.
        fs::remove(inside);
    }
}

TEST_F(ZipWriting, AMoveTellsWhatCouldNotGo) {
    put("file", "x");
    const std::string base = disk;
    const char* names[] = {"file"};
    const CompZipList list = {1, nullptr, names};
    CompZipOptions options{};
    options.baseFolder = base.c_str();
    options.move = options.systemFiles = 1;
    // With `unlink` refused, the file can be packed but not removed. The move is then incomplete,
    // and the code has to say so although the archive itself is finished.
    RunWithRefusedCall(SYS_unlink, EPERM, [&] {
        EXPECT_EQ(CompZip(nullptr, archive.c_str(), &options, &list, nullptr, 0, nullptr, nullptr), ArcSomeFailed);
    });
}

}  // namespace
