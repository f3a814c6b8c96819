// The Linux stub as this build's flags make it, in front of archives by others and by the engine.

#include <sys/inotify.h>
#include <sys/syscall.h>
#include <zlib.h>

#include <numeric>

#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "common/archives/sfx_settings.h"
#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/testing/refused_call.h"
#include "common/text/coding.h"
#include "engine/api/commands.h"
#include "sfx/testing/sample_tree.h"

namespace fs = std::filesystem;

namespace {

// Packs the sample files in "in", puts the stub in front of the archive, starts the result as a
// process of its own and compares what arrives in "out". Messages are matched by their endings or
// words and the exit code.
class StubTest : public SampleTreeTest {
protected:
    // Writes the program as stub, settings and archive, in the order in which RunProgram reads
    // them back. The settings are taken as a copy, since the CRC in them is changed here.
    void build(SfxSettingsBlock settings, const std::string& bytes) const {
        const auto encode = [](std::string_view text, bool wide, size_t) {
            const std::u16string units = Utf8ToUtf16(text);
            return wide ? std::string(reinterpret_cast<const char*>(units.data()), 2 * units.size())
                        : EncodeText(text, 932);
        };
        // A CRC other than 0 only says that one is wanted; the real one of the archive replaces
        // it, so that {.crc = 1} is enough.
        if (settings.crc) settings.crc = crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size());
        write(program, read(GetProgramFolder() / "checked_stub") + SfxSettingsBytes(settings, encode) + bytes);
        fs::permissions(program, fs::perms::owner_all);
    }

    // The tool writes ../made.
    std::string packedBy(const std::string& line) const {
        // Some tools add an extension to the name, as zip makes made.zip, and the move evens that
        // out. Earlier results are deleted first, so that a tool that fails cannot pass off the
        // last archive as its own.
        shell("rm -f ../made*; " + line + "; [ -e ../made ] || mv ../made.* ../made");
        return read(folder / "made");
    }

    // Names each path of the tree instead of the folder. The archive is deleted first, so that
    // nothing from an earlier call stays in it.
    std::string packedByEngine(ArchiveTypeCode type, std::vector<std::string> switches) const {
        ArcCommand command{.type = type, .letter = 'a', .switches = std::move(switches)};
        command.archive = folder / "by engine";
        command.baseFolder = in;
        for (const auto& [path, contents] : treeOf(in)) command.names.push_back({path});
        fs::remove(command.archive);
        ArcResult result;
        EXPECT_EQ(runCommand(command, nullptr, result), ArcDone);
        return read(command.archive);
    }

    // For entries that ordinary tools would not write. The lines find the open archive in z. They
    // stand between double quotes of the shell, so they have to use single ones themselves.
    std::string zipOf(const std::string& python) const {
        return packedBy("python3 -c \"import zipfile\nz = zipfile.ZipFile('../made', 'w')\n" + python +
                        "\nz.close()\"");
    }

    // Empties the folder first. A test that puts something there beforehand must call start
    // itself. The input is what the stub reads as the typed password.
    ConsoleResult extract(const std::string& input = {}) const {
        emptyOut();
        return start({program, "-y"}, {.input = input});
    }

    // A program that notes its arguments, and the locale that decides about its letters.
    void makeTool(const std::string& name, const std::string& end = "") const {
        // The words go to a file beside the tools folder, with "|" behind each, and every start
        // overwrites the last ones. The lines given as the end run after that and decide the exit
        // code, as the user's answer would.
        write(folder / "tools" / name,
              "#!/bin/sh\nprintf '%s|' \"$@\" >\"${0%/*}/../" + name + ".words\"\n" +
                  (end.empty() ? ""
                               : "printf %s \"$LC_ALL:$LC_CTYPE\" >>\"${0%/*}/../" + name + ".words\"\n" + end + "\n"));
        fs::permissions(folder / "tools" / name, fs::perms::owner_all);
    }
    // DISPLAY only has to be set for the stub to believe in a desktop. PATH holds nothing but our
    // tools, so no dialog that is installed on the machine can open.
    ConsoleResult startOnDesktop(const fs::path& started, const std::string& locale = "LC_ALL=C.UTF-8") const {
        return start({"/usr/bin/env", "DISPLAY=:none", "PATH=" + (folder / "tools").string(), locale, started});
    }

    // The password is the whole typed line with its line end, and empty for an archive without
    // one. The name is more than a label: the check of times is left out if it ends with "gcab".
    struct Case {
        const char* name;
        SfxFormat format;
        std::string bytes;
        const char* password = "";
    };
    // Extracts each archive as it is, then with a wrong and a padded password if it has one, and
    // at last in two damaged forms.
    void expectSameTreeAndNoticedDamage(const std::vector<Case>& cases) const {
        for (const auto& one : cases) {
            SCOPED_TRACE(one.name);
            build({.format = one.format}, one.bytes);
            EXPECT_TRUE(ends(extract(one.password), 0, "に解凍しました。"));
            EXPECT_EQ(treeOf(out), treeOf(in));
            // The DOS times in archives go in steps of two seconds, so a file may differ by that
            // much.
            const auto age = fs::last_write_time(in / "noise.bin") - fs::last_write_time(out / "noise.bin");
            const bool isInUtc = std::string_view(one.name).ends_with("gcab");
            EXPECT_TRUE(isInUtc || std::chrono::abs(age) <= std::chrono::seconds(2));
            if (one.format != SfxFormat::Cab) {
                EXPECT_EQ(fs::status(out / "setup.sh").permissions() & fs::perms::owner_all, fs::perms::owner_all);
            }
            if (*one.password) {
                EXPECT_TRUE(ends(extract("wrong\n"), 1, "パスワードが違"));
                EXPECT_FALSE(fs::exists(out / "noise.bin"));
                // "secret" becomes an ideographic blank, "secret" and a plain blank, before the
                // same line end.
                const std::string line = one.password, copied = "\u3000" + line.substr(0, line.size() - 1) + " \n";
                EXPECT_TRUE(ends(extract(copied), 0)) << "blanks are copied along from a letter";
            }

            // One form has a single bit changed in the middle, the other lacks its last byte. Some
            // files may still be extracted from them, but what is there must have the right
            // contents.
            std::string flipped = one.bytes;
            flipped[flipped.size() / 2] ^= 0x10;
            for (const std::string& damaged : {flipped, one.bytes.substr(0, one.bytes.size() - 1)}) {
                build({.format = one.format}, damaged);
                EXPECT_TRUE(ends(extract(one.password), 1, "壊れて"));
                for (const auto& [path, contents] : treeOf(out)) EXPECT_EQ(contents, treeOf(in)[path]) << path;
            }
        }
    }

    // Lies beside "in" and "out", so that it is neither packed nor counted in the tree that is
    // compared.
    const fs::path program = folder / "program.run";
};

using enum SfxFormat;

// The option -fz makes zip write Zip64 fields even where the sizes would not need them.
TEST_F(StubTest, PlainZipArchivesGiveTheSameTree) {
    expectSameTreeAndNoticedDamage({
        {"stored", Zip, packedBy("zip -qr0 ../made .")},
        {"Deflate with long numbers", Zip, packedBy("zip -qr -fz ../made .")},
        {"Deflate64", Zip, packedBy("7z a -tzip -mm=Deflate64 ../made .")},
        {"names in code page 932", Zip, packedBy("bsdtar -cf ../made --format zip --options hdrcharset=CP932 *")},
    });
}

// The DOS time of a ZIP entry begins in 1980. A time in 1965 is kept only by the extra field with
// Unix time, as a negative number.
TEST_F(StubTest, TimesBefore1970AreKept) {
    shell("touch -d '1965-04-03 02:01:00 UTC' setup.sh");
    build({}, packedBy("zip -q ../made setup.sh"));
    EXPECT_TRUE(ends(extract(), 0));
    EXPECT_EQ(fs::last_write_time(out / "setup.sh"), fs::last_write_time(in / "setup.sh"));
}

// The second case has the password's bytes in code page 932, while the line is typed in UTF-8, so
// the stub has to convert it. The second byte of 表 is also that of a backslash there.
TEST_F(StubTest, EncryptedZipArchivesGiveTheSameTree) {
    expectSameTreeAndNoticedDamage({
        {"ZipCrypto", Zip, packedBy("zip -qr -P secret ../made ."), "secret\n"},
        {"a password in code page 932", Zip, packedBy("zip -qr -P \"$(printf 表 | iconv -t CP932)\" ../made ."),
         "表\n"},
        {"AES-128", Zip, packedBy("7z a -tzip -mem=AES128 -psecret ../made ."), "secret\n"},
        {"AES-256", Zip, packedBy("7z a -tzip -mem=AES256 -psecret ../made ."), "secret\n"},
    });
}

TEST_F(StubTest, LzhArchivesGiveTheSameTree) {
    expectSameTreeAndNoticedDamage({
        {"lh5", Lzh, packedByEngine(ArchiveTypeCode::Lzh, {"-mm=lh5"})},
        {"lh7", Lzh, packedByEngine(ArchiveTypeCode::Lzh, {"-mm=lh7"})},
    });
}

// LZX windows in cabinets have 15 to 21 bits, which is 32 KiB to 2 MiB, so the two cases take both
// ends of the range.
TEST_F(StubTest, CabinetsGiveTheSameTree) {
    expectSameTreeAndNoticedDamage({
        {"stored cabinet", Cab, packedByEngine(ArchiveTypeCode::Cab, {"-mm=None"})},
        {"MSZIP", Cab, packedByEngine(ArchiveTypeCode::Cab, {"-mm=MSZIP"})},
        {"MSZIP by gcab", Cab, packedBy("gcab -cz ../made *")},
        {"LZX, small window", Cab, packedByEngine(ArchiveTypeCode::Cab, {"-mm=LZX", "-mx=15"})},
        {"LZX, large window", Cab, packedByEngine(ArchiveTypeCode::Cab, {"-mm=LZX", "-mx=21"})},
    });
}

TEST_F(StubTest, OldLzhHeadersAreRead) {
    fs::rename(in / "docs/表示ソ.txt", in / "docs/report.txt");
    for (const std::string level : {"0", "1"}) {
        build({.format = SfxFormat::Lzh}, packedBy("jlha aq" + level + " ../made.lzh *"));
        EXPECT_TRUE(ends(extract(), 0)) << level;
        EXPECT_EQ(treeOf(out), treeOf(in)) << level;
    }
}

// The script gets a seed and the bits of the window. Its contents are random and have no original
// in "in", so what cabextract makes of the same cabinet is the measure. RANDOM_LZX has to be a
// string literal, as it is joined with its neighbours.
TEST_F(StubTest, AllKindsOfLzxBlocksUnpackAsWithCabextract) {
    for (const std::string seedAndWindow : {"1 15", "2 17", "3 21"}) {
        build({.format = SfxFormat::Cab}, packedBy("python3 '" RANDOM_LZX "' " + seedAndWindow + " ../made"));
        shell("cabextract -q -d ../judged ../made");
        EXPECT_TRUE(ends(extract(), 0)) << seedAndWindow;
        EXPECT_EQ(treeOf(out), treeOf(folder / "judged")) << seedAndWindow;
    }
}

// The changed byte lies in the comment at the end of the archive, which belongs to no entry. The
// CRC in the settings covers it, and the check comes before anything is extracted, so the folder
// stays empty.
TEST_F(StubTest, TheCrcFindsWhatNoEntryNotices) {
    build({.crc = 1}, packedBy("zip -qr ../made . && echo note | zip -qz ../made.zip"));
    EXPECT_TRUE(ends(extract(), 0));
    std::string bytes = read(program);
    bytes[bytes.size() - 2] ^= 1;
    write(program, bytes);
    EXPECT_TRUE(ends(extract(), 1, "CRC"));
    EXPECT_TRUE(fs::is_empty(out));
}

// The inner archive is stored unchanged, so its own directory and end record lie within the outer
// one. The cut removes those of the outer one, after which a search from the end would meet the
// inner ones first.
TEST_F(StubTest, ACutArchiveIsNotTakenForTheOneInsideIt) {
    const std::string outer = packedBy("zip -qr ../inner.zip . && zip -q0j ../made ../inner.zip");
    build({}, outer.substr(0, outer.rfind("PK\1\2")));
    EXPECT_TRUE(ends(extract(), 1, "壊れて"));
}

// Tries the ways out of the destination: "..", absolute paths, links from the archive and links
// that were there before. The upper 16 bits of external_attr hold the Unix mode, and 0o120777 is
// that of a symbolic link.
TEST_F(StubTest, NothingLeavesTheDestination) {
    build({},
          zipOf("def link(name, to): i = zipfile.ZipInfo(name); i.external_attr = 0o120777 << 16; z.writestr(i, to)\n"
                "link('up', '..'); link('own', 'good'); link('far', '..'); link('far/link', 'x')\n"
                "for name in ['../a', 'b/../../a', '/absolute', 'up/a', 'old/a', 'file', '\\x1b[2J/../..', 'good']:\n"
                "    z.writestr(name, 'new')"));
    write(folder / "victim", "old");
    fs::create_directories(out);
    fs::create_symlink("..", out / "old");
    // Must be replaced by the new file. If it were written through, the victim would change.
    fs::create_symlink("../victim", out / "file");
    const ConsoleResult result = start({program, "-y"});
    EXPECT_TRUE(ends(result, 1, "6 個の項目を解凍できませんでした。"));
    // The escape character in an entry's name must not reach the terminal with the message.
    EXPECT_EQ(result.output.find('\33'), std::string::npos);
    for (const char* name : {"a", "link"}) EXPECT_FALSE(IsThere(folder / name)) << name;
    EXPECT_EQ(read(folder / "victim"), "old");
    for (const char* name : {"absolute", "file", "good", "own"}) EXPECT_EQ(read(out / name), "new") << name;
}

// Both names of a pair become the same path once the leading "/" is dropped, so the second one
// gets a number. It goes before the extension, and the dot in the folder's name does not count as
// the start of one.
TEST_F(StubTest, NoEntryTakesThePlaceOfAnother) {
    build({}, zipOf("for name in ['/a.b/c', 'a.b/c', '/d.txt', 'd.txt']: z.writestr(name, name)"));
    EXPECT_TRUE(ends(start({program, "-y"}), 0));
    EXPECT_EQ(read(out / "a.b/c") + read(out / "a.b/c (1)"), "/a.b/ca.b/c");
    EXPECT_EQ(read(out / "d.txt") + read(out / "d (1).txt"), "/d.txtd.txt");
    EXPECT_EQ(treeOf(out).size(), 4u);
}

// On Linux these are four files, so none may be taken for another when old ones are replaced.
TEST_F(StubTest, BothOfTwoNamesThatDifferInCaseAreReplaced) {
    const std::vector<std::string> names = {"Makefile", "makefile", "N/x", "n/x"};
    build({}, zipOf("for name in 'Makefile', 'makefile', 'N/x', 'n/x': z.writestr(name, name)"));
    for (const std::string& name : names) write(out / name, "old");
    EXPECT_TRUE(ends(start({program, "-y"}), 0));
    for (const std::string& name : names) EXPECT_EQ(read(out / name), name);
    EXPECT_EQ(treeOf(out).size(), names.size());
}

// 100 letters of three bytes and five more make 305 bytes, and the limit is 255. What is left of
// the beginning is alike in both, so the digits alone tell them apart. Either may come first, as
// their order depends on these digits.
TEST_F(StubTest, LongNamesFromWindowsAreCut) {
    build({}, zipOf("for end in '1.txt', '2.txt': z.writestr(chr(0x6587) * 100 + end, end)"));
    EXPECT_TRUE(ends(start({program, "-y"}), 0));
    std::string found;
    for (const auto& [path, contents] : treeOf(out)) found += read(out / path) + path.substr(path.size() - 4);
    EXPECT_TRUE(found == "1.txt.txt2.txt.txt" || found == "2.txt.txt1.txt.txt") << found;
}

// As one with ":" on a stick with exFAT.
TEST_F(StubTest, AFileWhoseNameTheDiskRefusesIsLeftOut) {
    // The destination and "deep" come to 3900 bytes together. With "/" and 250 letters that makes
    // 4151, which is more than the 4096 of a path on Linux, although no single name is too long.
    // The other entry must arrive all the same.
    const std::string length = std::to_string(3900 - out.native().size());
    build({}, zipOf("deep = ''.join('x' if i % 200 else '/' for i in range(" + length +
                    "))\n"
                    "for name in deep + '/' + 'y' * 250, 'a': z.writestr(name, 'new')"));
    EXPECT_TRUE(ends(start({program, "-y"}), 1, "1 個の項目を解凍できませんでした。"));
    EXPECT_EQ(read(out / "a"), "new");
}

TEST_F(StubTest, AScriptInAFolderThatTakesNothingHearsOfTheDestination) {
    build({.format = Zip}, packedBy("zip -qr ../made ."));
    // What follows the script of sh -c becomes $0 and then $1, so $0 is the program here. In /proc
    // nobody can make a folder, so the try in canHoldFolders fails.
    EXPECT_TRUE(ends(start({"sh", "-c", "cd /proc && exec \"$0\" -y", program}), 1, "-o で解凍先を指定"));
    EXPECT_TRUE(ends(start({"sh", "-c", "cd /proc && exec \"$0\" -y -o \"$1\"", program, out}), 0));
    EXPECT_EQ(treeOf(out), treeOf(in));
}

// SQLite would put what they hold into the new database.
TEST_F(StubTest, WhatBelongedToAnOlderDatabaseGoesWithIt) {
    // With the zero byte this is the whole mark of 16 bytes at the start of a database. The zero
    // is added separately, since a literal would end there.
    const std::string database = "SQLite format 3" + std::string(1, 0) + "prices";
    for (const char* name : {"prices.db", "gone.db", "own.db"}) write(in / name, database);
    write(in / "own.db-wal", "own");
    write(in / "notes", "no database");
    build({}, packedBy("zip -q ../made own.db-wal own.db prices.db gone.db notes"));
    emptyOut();
    for (const char* name : {"prices.db", "prices.db-wal", "prices.db-shm", "prices.db-journal", "gone.db-wal",
                             "own.db-shm", "notes-wal", "other.db-wal"})
        write(out / name, "older");
    EXPECT_TRUE(ends(start({program, "-y"}), 0));
    std::string left;
    for (const auto& [path, contents] : treeOf(out)) left += path + " ";
    // own.db-wal stays because it came with the archive, but the older own.db-shm goes. notes is
    // no database and other.db is not in the archive, so what lies beside these is left alone.
    EXPECT_EQ(left, "gone.db notes notes-wal other.db-wal own.db own.db-wal prices.db ");
    EXPECT_EQ(read(out / "own.db-wal"), "own");
}

TEST_F(StubTest, ADatabaseThatTheUserKeepsGetsNoForeignChanges) {
    const std::string database = "SQLite format 3" + std::string(1, 0);
    for (const char* name : {"till.db", "till.db-wal", "notes", "notes-wal"}) write(in / name, database);
    build({.asksFolder = false, .opensFolder = false}, packedBy("zip -q ../made till.db till.db-wal notes notes-wal"));
    emptyOut();
    write(out / "till.db", database + "own");
    write(out / "notes", "no database");
    makeTool("zenity", "echo いいえ; exit 1");
    EXPECT_TRUE(ends(startOnDesktop(program), 0));
    EXPECT_EQ(read(out / "till.db"), database + "own");
    EXPECT_FALSE(fs::exists(out / "till.db-wal"));
    EXPECT_TRUE(fs::exists(out / "notes-wal"));
}

// The limit on the size of files lets writing fail in the middle. Afterwards the folder has the
// old file and no unfinished one beside it.
TEST_F(StubTest, AFailedWriteKeepsTheOldFile) {
    build({}, packedBy("zip -q ../made noise.bin"));
    write(out / "noise.bin", "old");
    EXPECT_TRUE(ends(start({"sh", "-c", "ulimit -f 20; exec \"$0\" -y", program}), 1, "空き容量"));
    EXPECT_EQ(treeOf(out).size(), 1u);
    EXPECT_EQ(read(out / "noise.bin"), "old");
}

TEST_F(StubTest, WhoWatchesTheDestinationHearsOfAFinishedFile) {
    build({}, packedBy("zip -q ../made noise.bin"));
    fs::create_directories(out);
    // Without blocking, the read below fails at once if no event has come, instead of waiting for
    // ever.
    const Descriptor events(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    // Programs that wait for finished files listen for these two events. A name that linkat gives
    // to a file raises only IN_CREATE, which is not enough for them.
    ASSERT_GE(inotify_add_watch(events.get(), out.c_str(), IN_CLOSE_WRITE | IN_MOVED_TO), 0);
    EXPECT_TRUE(ends(start({program, "-y"}), 0));
    std::string told(4096, '\0');
    // The buffer holds the events as the kernel writes them, with the name behind the head of
    // each, so a search for the name is enough.
    ASSERT_GT(::read(events.get(), told.data(), told.size()), 0);
    EXPECT_NE(told.find("noise.bin"), told.npos);
}

// As a share in the network whose server knows no hard links.
TEST_F(StubTest, ADiskThatGivesNoNameToAFileWithoutOne) {
    build({}, packedBy("zip -q ../made noise.bin"));
    // The refusal holds for the program started within, which has to give the file its name in
    // another way and leave nothing else behind.
    RunWithRefusedCall(SYS_linkat, EOPNOTSUPP, [&] { EXPECT_TRUE(ends(start({program, "-y"}), 0)); });
    EXPECT_TRUE(read(out / "noise.bin") == read(in / "noise.bin"));
    EXPECT_EQ(treeOf(out).size(), 1u);
}

// The file is large, so that the kill can come while it is being written, and has only zeros, so
// that making and packing it is quick.
TEST_F(StubTest, AKilledProgramLeavesNoHalfFileUnderItsName) {
    constexpr uintmax_t size = 300'000'000;
    fs::create_directories(folder / "large");
    write(folder / "large/file", "");
    fs::resize_file(folder / "large/file", size);
    build({.format = Zip}, packedBy("zip -qj1 ../made ../large/file"));
    emptyOut();
    // Waits until the program has a file open below the current folder, or has ended, and then
    // kills it. Both a missing and a complete file are right afterwards; only a part of one is
    // wrong.
    start({"sh", "-c",
           "\"$0\" -y & while [ -e /proc/$!/exe ] && ! ls -l /proc/$!/fd | grep -q \"$PWD/\"; do :; done; kill -9 $!",
           program});
    EXPECT_TRUE(!fs::exists(out / "file") || fs::file_size(out / "file") == size) << fs::file_size(out / "file");
}

TEST_F(StubTest, AnInstallerRunsItsProgramAndRemovesOnlyItsOwnFiles) {
    // The program in the archive is not marked as executable, and the installer has to start it
    // nevertheless.
    fs::permissions(in / "setup.sh", fs::perms(0644));
    SfxSettingsBlock settings{.folder = "%temp%\\作業", .program = "setup.sh \"two words\"", .cleansUp = true};
    for (const bool wide : {true, false}) {
        settings.wide = wide;
        build(settings, packedBy("zip -qr ../made ."));
        EXPECT_TRUE(ends(extract(), 5, "ran with two words beside noise.bin"));
        EXPECT_TRUE(fs::is_empty(folder / "tmp"));
    }
    write(out / "docs/mine", "stays");
    write(out / "docs/表示ソ.txt", "is replaced");
    // With SIGCHLD ignored, the kernel forgets the exit codes of children. The 5 of the program
    // must come through even so.
    EXPECT_TRUE(ends(start({"env", "--ignore-signal=CHLD", program, "-y", "-o", "."}), 5)) << "as below a daemon";
    // Both files were there before the run, so they stay, even the one that was replaced from the
    // archive.
    EXPECT_EQ(treeOf(out).size(), 2u);
    EXPECT_TRUE(read(out / "docs/表示ソ.txt") == read(in / "docs/表示ソ.txt"));
}

// The program changes one extracted file and makes a new one. These two are the user's work and
// stay, while the untouched files go.
TEST_F(StubTest, WhatTheProgramSavesStaysWhereTheUserIsToldOf) {
    write(in / "setup.sh", "#!/bin/sh\necho edited > noise.bin; echo new > docs/new\n");
    build({.folder = "%temp%", .program = "setup.sh", .cleansUp = true}, packedBy("zip -qr ../made ."));
    EXPECT_TRUE(ends(extract(), 0, "残しました。不要なら削除してください。\n" + (folder / "tmp/sfx-").string()));
    std::string names;
    for (const auto& entry : fs::recursive_directory_iterator(folder / "tmp")) {
        if (entry.is_regular_file()) names += entry.path().filename().string() + " " + read(entry.path());
    }
    EXPECT_TRUE(names == "noise.bin edited\nnew new\n" || names == "new new\nnoise.bin edited\n") << names;
}

// Cleaning up must remove the link and not follow it, or it would delete the files in their new
// place.
TEST_F(StubTest, WhatTheProgramMovesElsewhereStaysThereWhenItLeavesALink) {
    write(in / "setup.sh", "#!/bin/sh\nmv docs ../../moved && ln -s ../../moved docs\n");
    build({.folder = "%temp%", .program = "setup.sh", .cleansUp = true}, packedBy("zip -qr ../made ."));
    EXPECT_TRUE(ends(extract(), 0));
    EXPECT_TRUE(fs::is_empty(folder / "tmp"));
    EXPECT_EQ(treeOf(folder / "moved"), treeOf(in / "docs"));
}

// Many companies mount the folder for temporary files so.
TEST_F(StubTest, AnInstallerRunsAlsoWhereTemporaryFilesMayNotBePrograms) {
    if (start({"unshare", "-rm", "true"}).exitCode != 0) GTEST_SKIP() << "no mounts of our own";
    build({.folder = "%temp%", .program = "setup.sh", .cleansUp = true}, packedBy("zip -qr ../made ."));
    // The temporary folder is mounted so that nothing in it can be executed. HOME is the current
    // folder, which gives the stub another place to turn to, and that must be empty again at the
    // end.
    const std::string noPrograms = "mount -t tmpfs -o noexec none \"$TMPDIR\" && HOME=$PWD exec \"$0\" -y";
    EXPECT_TRUE(ends(start({"unshare", "-rm", "sh", "-c", noPrograms, program}), 5, "beside noise.bin"));
    EXPECT_TRUE(fs::is_empty(out));
}

// The folder is one that Linux does not have. Without a terminal nobody can be asked for another,
// so the stub points to -y, and with -y it points to -o.
TEST_F(StubTest, QuestionsGoToTheTerminalOrChangeNothing) {
    build({.folder = "%ProgramFiles%\\Tools"}, packedBy("zip -qr ../made ."));
    EXPECT_TRUE(ends(start({program}), 3, "-y"));
    EXPECT_TRUE(ends(start({program, "-y"}), 1, "-o"));
    EXPECT_TRUE(ends(start({program, "--what"}), 2, "使い方"));
    EXPECT_TRUE(ends(start({program, "--help"}), 0, "使い方"));
    EXPECT_TRUE(fs::is_empty(out));

    // Gets the output so far and replies only when it ends like a question. It names a new folder
    // for the destination, keeps noise.bin and agrees to everything else.
    const auto answers = [](std::string_view asked) -> std::string {
        const auto has = [&](const char* words) { return asked.find(words) != asked.npos; };
        return !asked.ends_with("] ") ? "" : has("解凍先") ? "new/place" : has("noise.bin") ? "n" : "y";
    };
    EXPECT_TRUE(ends(start({program}, {.answers = answers}), 0));
    EXPECT_EQ(treeOf(out / "new/place"), treeOf(in));
    write(out / "new/place/noise.bin", "mine");
    write(out / "new/place/setup.sh", "mine");
    // The same answers now meet files that are already there, so one is kept and the other
    // replaced.
    EXPECT_TRUE(ends(start({program}, {.answers = answers}), 0));
    EXPECT_EQ(read(out / "new/place/noise.bin"), "mine");
    EXPECT_EQ(read(out / "new/place/setup.sh"), read(in / "setup.sh"));
}

TEST_F(StubTest, ADesktopWithoutDialogsGetsATerminalWindowOrAMessage) {
    build({}, packedBy("zip -qr ../made ."));
    makeTool("xmessage");
    EXPECT_TRUE(ends(startOnDesktop(program), 3));
    EXPECT_NE(read(folder / "xmessage.words").find(program.string()), std::string::npos);
    fs::copy(program, folder / "資料.run");
    EXPECT_TRUE(ends(startOnDesktop(folder / "資料.run"), 3));
    // xmessage cannot show these two letters, so it gets a question mark for each.
    EXPECT_TRUE(read(folder / "xmessage.words").ends_with("/??.run|"));
    makeTool("xterm");
    // Our xterm only notes its words and runs nothing, so 0 means that the window was started, and
    // nothing is extracted.
    EXPECT_TRUE(ends(startOnDesktop(program), 0));
    EXPECT_TRUE(read(folder / "xterm.words").ends_with("|" + program.string() + "|"));
    EXPECT_TRUE(fs::is_empty(out));
}

TEST_F(StubTest, DialogsCanShowOurTextsInEveryLocaleAndNoneFailsSilently) {
    build({}, packedBy("zip -qr ../made ."));
    makeTool("xmessage");
    makeTool("zenity", "exit 1");
    // LC_ALL would win over LANG, so one from the surroundings would spoil the last case.
    unsetenv("LC_ALL");
    for (const char* locale : {"LC_ALL=C", "LC_ALL=POSIX", "LC_ALL=xx_XX.UTF-8", "LANG=xx_XX.UTF-8"}) {
        EXPECT_TRUE(ends(startOnDesktop(program, locale), 3));
        // The tool writes LC_ALL, a colon and LC_CTYPE behind its last "|", so this finds an
        // LC_ALL that the stub has set for the dialog.
        EXPECT_NE(read(folder / "zenity.words").find("|C.UTF-8:"), std::string::npos) << locale;
    }
    EXPECT_FALSE(fs::exists(folder / "xmessage.words")) << "the user has cancelled";
    // An exit code of 1 is the user's no and must not lead to a second dialog. With 255 zenity
    // itself has failed, so the next tool has to show the message.
    makeTool("zenity", "exit 255");
    EXPECT_TRUE(ends(startOnDesktop(program), 3));
    EXPECT_TRUE(fs::exists(folder / "xmessage.words"));
}

// The tool cancels at once; only the folder in its words matters. Where the current folder takes
// nothing, the home folder is proposed, and otherwise the current one.
TEST_F(StubTest, WhereNothingCanBeWrittenTheUsersOwnFolderIsProposed) {
    build({}, packedBy("zip -qr ../made ."));
    makeTool("zenity", "exit 1");
    const std::string home = "HOME=" + out.string(), tools = "PATH=" + (folder / "tools").string();
    for (const fs::path& started : {fs::path("/proc"), in}) {  // in /proc not even root makes a folder
        start({"/usr/bin/env", "-C", started, "LC_ALL=C.UTF-8", "DISPLAY=:none", home, tools, program});
        const std::string& proposed = (started == in ? in : out).string();
        EXPECT_NE(read(folder / "zenity.words").find("|" + proposed + "|"), std::string::npos) << proposed;
    }
}

TEST_F(StubTest, ADocumentStaysUntilTheUserHasFinishedWithIt) {
    write(in / "read me.txt", "text");
    fs::last_write_time(in / "read me.txt", fs::file_time_type::clock::now() - std::chrono::hours(1));
    build({.folder = "%temp%\\work",
           .program = "read me.txt",
           .asksFolder = false,
           .opensFolder = false,
           .cleansUp = true},
          packedBy("zip -qr ../made ."));
    makeTool("xdg-open");
    // The first argument of xdg-open, which is the path of the extracted document.
    const auto openedFile = [&] {
        const std::string words = read(folder / "xdg-open.words");
        return fs::path(words.substr(0, words.find('|')));
    };
    // The dialog that asks whether the user has finished gets a yes as 0 and a no as 1. Only after
    // a yes may the document be deleted.
    for (const bool isFinished : {false, true}) {
        makeTool("zenity", isFinished ? "exit 0" : "exit 1");
        EXPECT_TRUE(ends(startOnDesktop(program), 0));
        EXPECT_EQ(fs::exists(openedFile()), !isFinished) << openedFile();
    }
    // The dialog still says yes, but the document has been changed in the meantime, so it has to
    // stay.
    makeTool("xdg-open", "echo , edited >>\"$1\"");
    EXPECT_TRUE(ends(startOnDesktop(program), 0, "残しました"));
    EXPECT_EQ(read(openedFile()), "text, edited\n");
}

TEST_F(StubTest, NoWindowSaysThatItIsExtractingWhileTheDocumentIsOpen) {
    write(in / "letter.odt", "text");
    // The question takes 0.7 seconds to be answered, and that time must not count as progress. A
    // progress window leaves "shown" when it opens and "gone" when its input ends.
    build({.folder = "work",
           .program = "letter.odt",
           .question = "Open the letter?",
           .confirms = false,
           .asksFolder = false,
           .opensFolder = false},
          packedBy("zip -qr ../made ."));
    // Longer than the time after which progress is shown, as people take for an answer.
    makeTool("zenity", R"(cd "${0%/*}/.."
case "$*" in
*--progress*) : >shown; while read -r percent; do :; done; : >gone ;;
*) /bin/sleep 0.7 ;;
esac)");
    // Waits up to ten seconds for an open progress window to go. It ends at once if none was
    // shown, and leaves "stayed" if one is still there after the last try. sleep needs its full
    // path, as PATH has only our tools.
    makeTool("xdg-open", R"(cd "${0%/*}/.."
/bin/sleep 0.3
for try in 1 2 3 4 5 6 7 8 9 10 11 12 13 14 15 16 17 18 19 20; do
    [ -e shown ] && [ ! -e gone ] || exit 0
    /bin/sleep 0.5
done
: >stayed)");
    EXPECT_TRUE(ends(startOnDesktop(program), 0));
    EXPECT_FALSE(read(folder / "xdg-open.words").empty());
    EXPECT_FALSE(fs::exists(folder / "stayed"));
}

// The extracted program starts the self-extractor again while the first one is still running. The
// file "second" is there before that start, so even a second run that got through would not start
// a third.
TEST_F(StubTest, TheSecondOfTwoDoubleClicksLeavesTheFirstItsFiles) {
    write(in / "setup.sh",
          "#!/bin/sh\ncd ..; [ -e second ] && exit\n"
          "'" +
              program.string() + "' -y >second 2>&1; echo $? >>second\nls work/noise.bin\n");
    build({.folder = "work", .program = "setup.sh", .asksFolder = false, .cleansUp = true},
          packedBy("zip -qr ../made ."));
    EXPECT_TRUE(ends(extract(), 0, "noise.bin"));
    // The second run tells the reason, and the script adds its exit code 1 as the last line.
    EXPECT_TRUE(read(out / "second").ends_with("もう一度実行してください。\n1\n")) << read(out / "second");
    EXPECT_FALSE(fs::exists(out / "work"));
}

// Neither a document for which no application opens nor a program that is missing has been of use
// to the user yet. So the files stay, and the message names their folder.
TEST_F(StubTest, WhatWasToGoAfterARunStaysWhenNothingCouldStart) {
    write(in / "letter.odt", "text");
    makeTool("xdg-open", "exit 3");
    for (const char* started : {"letter.odt", "missing.sh"}) {
        build({.folder = "work", .program = started, .asksFolder = false, .opensFolder = false, .cleansUp = true},
              packedBy("zip -qr ../made ."));
        emptyOut();
        const std::string path = "PATH=" + (folder / "tools").string();
        EXPECT_TRUE(ends(start({"/usr/bin/env", path, program, "-y"}), 1, (out / "work").string())) << started;
        EXPECT_EQ(treeOf(out / "work"), treeOf(in)) << started;
    }
}

// Behind the stub the offsets in the archive still count from its own start, which unzip reports
// as extra bytes. The letter J makes them count from the start of the program, and the stub has to
// read both kinds. The letter j gives the bare archive back, byte for byte.
TEST_F(StubTest, TheEngineMovesOffsetsWithTheProgram) {
    const auto run = [&](char letter) {
        ArcResult result;
        return runCommand({.type = ArchiveTypeCode::Zip, .letter = letter, .archive = program}, nullptr, result);
    };
    const std::string bare = packedBy("zip -qr ../made .");
    build({}, bare);
    EXPECT_TRUE(ends(start({"unzip", "-tq", program}), 1, "extra bytes"));
    EXPECT_EQ(run('J'), ArcDone);
    EXPECT_TRUE(ends(start({"unzip", "-tq", program}), 0));
    EXPECT_TRUE(ends(extract(), 0));
    EXPECT_EQ(run('j'), ArcDone);
    EXPECT_TRUE(read(program) == bare);

    build({}, packedBy("zip -qr -Z bzip2 ../made ."));
    // The engine refuses a method that the stub cannot unpack, and the program stays as it was.
    EXPECT_EQ(run('J'), 3);
    EXPECT_TRUE(ends(extract(), 1, "未対応"));
}

// Builds an LZH header of level 0 by hand, with a name in UTF-8. The stub fails on it until the
// engine has written the archive anew.
TEST_F(StubTest, TheEngineWritesAnewWhatTheStubWouldMisreadInAnLzhArchive) {
    const std::string name = "日本語/café.txt", data = "text";  // in UTF-8, which no mark tells
    const auto size = static_cast<uint32_t>(data.size());
    ByteWriter header;
    header.text("-lh0-").u32(size).u32(size).u32(0x5A215A21).u16(0x20).text(static_cast<char>(name.size()) + name);
    header.u16(Crc16(0, data));
    // Adding up in a char keeps the lowest eight bits, which is the checksum of such a header. It
    // goes in front together with the length, and neither counts itself or the other.
    const char sum = std::accumulate(header.bytes.begin(), header.bytes.end(), char{});
    const std::string member = static_cast<char>(header.bytes.size()) + (sum + header.bytes) + data;
    // A zero byte in place of the next header's length ends the archive, and the rest is filling.
    build({.format = SfxFormat::Lzh}, member + '\0' + std::string(127, '\x1A'));
    EXPECT_TRUE(ends(extract(), 1));
    ArcResult result;
    EXPECT_EQ(runCommand({.type = ArchiveTypeCode::Lzh, .letter = 'J', .archive = program}, nullptr, result), ArcDone);
    EXPECT_TRUE(ends(extract(), 0));
    EXPECT_EQ(read(out / name), data);
}

}  // namespace
