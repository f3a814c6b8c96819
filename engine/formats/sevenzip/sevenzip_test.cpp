/*
 * Runs archive commands on real files and judges the results from outside as well, with the 7z
 * program, diff and unzip among others. A fixture makes the same small tree for each test; the
 * test packs it, then changes, lists or extracts the archive and compares names, contents,
 * failures and return codes. The hooks of the host stand for the user and let a test answer,
 * cancel or alter the sources in the middle of a run. Disk errors and shortages of threads or
 * memory are brought about by refused system calls and by guard objects that last as long as their
 * scope.
 */
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <map>
#include <random>
#include <thread>

#include "common/testing/address_limit.h"
#include "common/testing/folder_test.h"
#include "common/testing/no_more_threads.h"
#include "common/testing/refused_call.h"
#include "common/text/texts.h"
#include "engine/api/commands.h"
#include "engine/bridge/library.h"
#include "engine/bridge/values.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/sevenzip/settings.h"
#include "engine/formats/sevenzip/streams.h"
#include "engine/frontend/new_archive_file.h"
#include "engine/frontend/run.h"

namespace fs = std::filesystem;

namespace {

using Names = std::vector<ArcName>;
using Entries = std::map<std::string, ArcEntry>;

// Holds what a command needs beyond its arguments: run and list read archive and password, and run
// also overwrite, at the time of the call, so a test sets them first. What these calls leave
// behind, result and questions, belongs to the latest one and has to be looked at before the next.
class SevenZip : public FolderTest {
protected:
    void SetUp() override {
        archive = folder / "a.7z";
        source = folder / "in";
        out = folder / "out";
        for (const char* name : {"docs/deep", "empty"}) fs::create_directories(source / name);
        put("readme.txt", "read me");
        put("docs/a.txt", std::string(100'000, 'a'));
        put("docs/b.txt", "b");
        put("docs/deep/日本語.txt", "c");
        put("run.sh", "#!/bin/sh\n");
        chmod((source / "run.sh").c_str(), 0755);
        fs::create_symlink("docs/a.txt", source / "link");
        // The password hook casts the owner back to this fixture. A test that points the owner at
        // something else must therefore not lead to a question for a password.
        host.owner = this;
        host.password = [](void* owner, const char*, const char*, int, char* answer, size_t room) -> int {
            auto& self = *static_cast<SevenZip*>(owner);
            // The first question gets answers[0], the second answers[1] and so on. Beyond the end
            // the answer is "!", so a command that asks more often than expected is cancelled
            // instead of asking for ever.
            const std::string text = self.questions < self.answers.size() ? self.answers[self.questions] : "!";
            ++self.questions;
            text.copy(answer, room - 1);
            return text.empty() ? ZelborNo : text == "!" ? ZelborCancel : ZelborYes;
        };
    }

    // Replaces a file that is there already. The folder must exist, since the stream makes none
    // and a failure is not reported here.
    void put(const std::string& name, const std::string& text) const {
        std::ofstream(source / name, std::ios::binary) << text;
    }

    int run(char letter, Names names = {}, std::vector<std::string> switches = {},
            std::vector<std::string> targets = {}, const std::string& inside = "") {
        ArcCommand command;
        command.type = ArchiveTypeCode::SevenZip;
        command.letter = letter;
        command.archive = archive;
        command.names = std::move(names);
        command.targets = std::move(targets);
        command.switches = std::move(switches);
        command.password = password;
        command.overwrite = overwrite;
        // What is added or freshened comes from the source folder, so there the inner folder
        // travels as the output folder. Extraction always goes to out. Other commands get the
        // inner folder in both places.
        command.baseFolder = letter == 'a' || letter == 'f' ? source.string() : inside;
        command.outputFolder = letter == 'x' ? out.string() : inside;
        // Answers are given from the first one again, and tests can count the questions of this
        // run alone.
        questions = 0;
        return runCommand(command, &host, result);
    }
    // Adds to an archive that is there already; a test that wants a fresh one removes the old file
    // first. A new one gets nine entries, those of allNames.
    int create(std::vector<std::string> switches = {}) {
        return run('a', {{"readme.txt"}, {"docs", ArcName::Tree}, {"empty"}, {"run.sh"}, {"link"}},
                   std::move(switches));
    }

    // Collects the entries in a map, whichever order the archive has them in. Two entries with the
    // same path would show as one. The items may come in several portions, so the callback only
    // adds to what is there.
    Entries list(int expected = ArcDone) {
        Entries entries;
        ArcCommand command;
        command.type = ArchiveTypeCode::SevenZip;
        command.archive = archive;
        command.password = password;
        questions = 0;
        EXPECT_EQ(listEntries(
                      command, &host, &entries,
                      [](void* owner, const ArcListItem* items, uint32_t count) {
                          for (uint32_t i = 0; i < count; ++i) {
                              (*static_cast<Entries*>(owner))[std::string(items[i].path)] = items[i].facts;
                          }
                          return 0;
                      },
                      result),
                  expected);
        return entries;
    }
    // The names come in the order of their bytes, as the map sorts them, so expected texts must be
    // written in that order: "文書" stands behind all plain letters.
    static std::string namesOf(const Entries& entries) {
        std::string names;
        for (const auto& [name, facts] : entries) names += (names.empty() ? "" : " ") + name;
        return names;
    }
    // An independent judge.
    void expectSound(const std::string& key = "") const {
        // Key and path stand between single quotes in a shell command, so neither may contain one.
        const std::string command = "7z t -p'" + key + "' '" + archive.string() + "' >/dev/null 2>&1";
        EXPECT_EQ(std::system(command.c_str()), 0);
    }
    // One line for each failure, with its line end, so that a comparison with a whole text also
    // proves that there are no others.
    std::string failures() const {
        std::string text;
        for (const ArcFailure& failure : result.failures) text += failure.path + ": " + failure.reason + "\n";
        return text;
    }

    fs::path archive, source, out;
    std::optional<std::string> password;
    Overwrite overwrite = Overwrite::All;
    std::vector<std::string> answers;  // to questions for a password; "" skips, "!" cancels
    size_t questions = 0;
    ZelborHost host{sizeof(ZelborHost)};
    ArcResult result;
};

// What create packs, in the order of namesOf: docs/deep sorts before the file within it, and
// run.sh comes last.
const char* const allNames = "docs docs/a.txt docs/b.txt docs/deep docs/deep/日本語.txt empty link readme.txt run.sh";

}  // namespace

TEST_F(SevenZip, NamesThePackageThatIsMissing) {
    const sz::Library library = sz::Library::find("7zNoSuch.dll");
    EXPECT_FALSE(library);
    EXPECT_NE(library.trouble().find("p7zip-full"), std::string::npos);
}

// The third name is no valid UTF-8 and the fourth ends in the middle of a character of three
// bytes. File names on Linux may be any bytes, so wide text and back must lose nothing even then.
TEST_F(SevenZip, NamesKeepTheirBytes) {
    for (const std::string name :
         {"plain", "日本語 😀", "\xFF\xFE\x81.txt", "a\xE3\x81", "\xEE\xBF\xA3\xEE\xBE\x81\xEE\xBE\x82"}) {
        EXPECT_EQ(sz::fromWide(sz::toWide(name)), name);
    }
}

// "._readme.txt" goes because readme.txt stands beside it, while "._notes.txt" has no such partner
// and is kept as a file of its own. Leaving them out is no failure, hence ArcDone.
TEST_F(SevenZip, LeavesOutWhatMacsAddAndNobodysOwnFiles) {
    for (const char* name : {"._readme.txt", "._notes.txt", ".DS_Store"}) std::ofstream(source / name) << "x";
    ASSERT_EQ(run('a', {{"readme.txt"}, {"._readme.txt"}, {"._notes.txt"}, {".DS_Store"}}), ArcDone) << failures();
    EXPECT_EQ(namesOf(list()), "._notes.txt readme.txt");
}

TEST_F(SevenZip, WhatOpensButCannotBeReadStaysOutAlone) {
    // The file can still be opened, only reading fails. The folder and the link have no contents
    // to read that way, so they arrive; the list is made after the refusal has ended.
    RunWithRefusedCall(SYS_pread64, EACCES, [&] {
        EXPECT_EQ(run('a', {{"readme.txt"}, {"empty"}, {"link"}}), ArcSomeFailed) << failures();
    });
    EXPECT_NE(failures().find("readme.txt"), std::string::npos) << failures();
    EXPECT_EQ(namesOf(list()), "empty link");
}

TEST_F(SevenZip, AFileWithABadSectorStaysOutAndTheEntryThatItWasToReplaceStays) {
    // Of the sources only docs/a.txt, with its 100,000 bytes, meets the refused calls; the others
    // are far shorter than a page and are packed.
    RunWithRefusedCall(
        SYS_pread64, EIO, [&] { EXPECT_EQ(create(), ArcSomeFailed); }, DiskPage);
    EXPECT_EQ(failures(),
              (source / "docs/a.txt").string() + ": " + SystemErrorText({EIO, std::generic_category()}) + "\n");
    EXPECT_EQ(namesOf(list()), "docs docs/b.txt docs/deep docs/deep/日本語.txt empty link readme.txt run.sh");
    expectSound();

    put("readme.txt", "new text");
    put("run.sh", "new");
    host.owner = &source;
    // The file vanishes after it has been measured but before it is read. Its old entry must then
    // stay, which the sizes show: "read me" has 7 bytes, while "new text" would have 8. The entry
    // run.sh is replaced all the same and shrinks to the 3 bytes of "new".
    host.started = [](void* owner, char, uint64_t, uint32_t) {  // all have been measured
        fs::remove(*static_cast<fs::path*>(owner) / "readme.txt");
        return 0;
    };
    EXPECT_EQ(run('a', {{"readme.txt"}, {"run.sh"}}), ArcSomeFailed);
    EXPECT_EQ(result.failures.size(), 1u) << failures();
    const Entries entries = list();
    EXPECT_EQ(entries.at("readme.txt").size, 7);
    EXPECT_EQ(entries.at("run.sh").size, 3);
    expectSound();
}

// Each start removes one more source, so each new attempt finds another one missing. The run has
// to give up after the third instead of starting over as long as files go, and must leave the
// archive as it was.
TEST_F(SevenZip, WhereFilesGoAllTheTimeAnUpdateEnds) {
    const Names names = {{"1"}, {"2"}, {"3"}, {"4"}, {"5"}};
    for (const ArcName& name : names) put(name.path, "old");
    ASSERT_EQ(run('a', names), ArcDone);
    const std::string before = read(archive);
    for (const ArcName& name : names) put(name.path, "newer");
    host.owner = &source;
    host.started = [](void* owner, char, uint64_t, uint32_t) {
        for (const char* name : {"1", "2", "3", "4"}) {
            // remove returns false for what is gone already, so the loop goes on to the next name
            // and stops after one real removal.
            if (fs::remove(*static_cast<fs::path*>(owner) / name)) break;
        }
        return 0;
    };
    EXPECT_EQ(run('a', names), ArcFailed);
    EXPECT_EQ(result.failures.size(), 3u) << failures();
    EXPECT_EQ(read(archive), before);
}

TEST_F(SevenZip, ArePackedAndExtractedWhereNoMoreThreadsCanBeMade) {
    // Lasts to the end of the test, so packing and extraction both have to do with the threads
    // that are there. The settings then fall back to one thread.
    const NoMoreThreads limit;
    EXPECT_EQ(create(), ArcDone) << failures();
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "docs/a.txt"), std::string(100'000, 'a'));
}

// The highest level takes more than a gigabyte, and the system ended the program.
TEST_F(SevenZip, PacksWithinTheMemoryOfASmallMachine) {
    constexpr uint64_t mebibyte = 1 << 20;
    // Worked through for the first case: level 9 would take a dictionary of 2^28 bytes and 12
    // times that, 3072 MiB, as memory. In 512 MiB not one such encoder fits, but one is the least,
    // with two threads. The dictionary shrinks until 12 * 2^25 bytes, 384 MiB, fit: 25. An empty
    // dictionary means that the usual one fits, or that the level is below 5.
    const struct {
        uint32_t level, threads;
        uint64_t memory;
        uint32_t fitting;
        std::optional<uint32_t> dictionary;
    } cases[] = {{9, 2, 512, 2, 25},   {7, 2, 512, 2, 25},  {5, 2, 512, 2, {}},  {5, 4, 256, 2, 24},
                 {1, 8, 16, 8, {}},    {9, 8, 2048, 2, 27}, {7, 8, 2048, 2, {}}, {9, 16, 4096, 2, {}},
                 {9, 8, 12288, 8, {}}, {9, 1, 1024, 1, 26}};
    for (const auto& one : cases) {
        const sz::LzmaSize size = sz::fittingLzma(one.level, one.threads, one.memory * mebibyte);
        // The difference of the pointers is the number of the case in the table.
        EXPECT_EQ(size.threads, one.fitting) << &one - cases;
        EXPECT_EQ(size.dictionary, one.dictionary) << &one - cases;
    }
    put("scan.tif", "");
    // Makes 130 MiB of zeros without writing them. The source is long enough to make a large
    // dictionary worth its while, yet takes hardly any room on the disk.
    fs::resize_file(source / "scan.tif", 130 * mebibyte);
    // Stays in force for the rest of the test. An encoder with the usual dictionary of level 9
    // would not fit into these 1200 MiB.
    const AddressLimit limit(1200 * mebibyte);
    EXPECT_EQ(run('a', {{"scan.tif"}}, {"-mx=9", "-mmt=2"}), ArcDone) << failures();
    // The filter with LZMA still has its dictionary fitted. The other three count as typed by the
    // user, so their sizes are passed on as they are and have to fit by themselves.
    for (const char* method : {"-mm=BCJ2+LZMA", "-m0=PPMd", "-m0=BZip2", "-md=1m"}) {
        fs::remove(archive);
        EXPECT_EQ(create({"-mx=9", "-mmt=2", method}), ArcDone) << method << failures();
    }
}

TEST_F(SevenZip, CreatesWithEverySwitch) {
    // Level 0 always becomes "Copy", whatever method stands beside it. The lines with -tzip make
    // ZIP archives although the command says 7z, and the 7z program recognises those by their
    // contents.
    const std::vector<std::string> cases[] = {
        {},
        {"-mx=0", "-mm=LZMA"},
        {"-mx=1", "-mm=LZMA2", "-mmt=2", "-ms=on", "-mhc=on", "-mqs=off"},
        {"-mx=9", "-mm=LZMA", "-ms=off", "-mhc=off", "-mtc=on"},
        {"-mm=PPMd"},
        {"-mm=BZip2"},
        {"-mm=Deflate"},
        {"-mm=BCJ+LZMA"},
        {"-mm=BCJ2+LZMA", "-mx=7"},
        {"-tzip", "-mx=6", "-mm=Deflate"},
        {"-tzip", "-mx=0"},
        {"-tzip", "-mm=PPMd"},
    };
    for (const auto& switches : cases) {
        SCOPED_TRACE(&switches - cases);
        // Without this, each case would add to the archive of the one before, in its format and
        // not in that of the switches.
        fs::remove(archive);
        EXPECT_EQ(create(switches), ArcDone) << failures();
        expectSound();
    }
}

// As when several runs make one archive at once: its engine cannot add to a ZIP.
TEST_F(SevenZip, AddsToTheZipArchiveThatAnotherRunHasMade) {
    // The first round makes the archive and the second finds it there, so a new entry has to join
    // a ZIP file. Another program, unzip, must then see both.
    for (const char* name : {"readme.txt", "run.sh"})
        EXPECT_EQ(run('a', {{name}}, {"-tzip", "-mx=5", "-mm=Deflate64"}), ArcDone) << failures();
    EXPECT_EQ(std::system(("unzip -qq '" + archive.string() + "' -d '" + out.string() + "'").c_str()), 0);
    for (const char* name : {"readme.txt", "run.sh"}) EXPECT_EQ(read(out / name), read(source / name));
}

// The password is not plain ASCII. The run has to refuse it with a reason that speaks of the
// password, not make an archive that other programs cannot open.
TEST_F(SevenZip, TellsThatItsZipArchivesTakeOnlyPlainPasswords) {
    password = "鍵";
    EXPECT_EQ(create({"-tzip", "-mem=AES256"}), ArcFailed);
    EXPECT_NE(failures().find("パスワード"), std::string::npos) << failures();
}

TEST_F(SevenZip, TypedSwitchesReachTheEngine) {
    // The first switch fills method 0 with the filter alone; the second is passed on as method 1.
    // If it got lost, the 100,000 equal letters would be stored in full and the archive would be
    // far above 2000 bytes.
    ASSERT_EQ(create({"-mm=BCJ", "-m1=LZMA"}), ArcDone) << failures();
    expectSound();
    EXPECT_LT(fs::file_size(archive), 2000u) << "the filter alone packs nothing";
    fs::remove(archive);
    // "64" goes over as a number, while "32m" stays a text because digits alone do not make it up.
    // The level is not sent a second time, as the settings have it already.
    EXPECT_EQ(create({"-mm=LZMA", "-mx=9", "-mfb=64", "-md=32m", "-ms=on"}), ArcDone) << "as in 7-Zip's own manual";
    expectSound();
    fs::remove(archive);
    // An unknown name is handed on, too, and it is the engine that refuses it. No half-made
    // archive may remain.
    EXPECT_EQ(create({"-mnonsense=1"}), ArcFailed);
    EXPECT_FALSE(fs::exists(archive));
}

TEST_F(SevenZip, ModesLinksAndTimesTravelBothWays) {
    put("\xFF.bin", "odd name");
    ASSERT_EQ(create(), ArcDone) << failures();
    ASSERT_EQ(run('a', {{"\xFF.bin"}}), ArcDone) << failures();
    ASSERT_EQ(run('x'), ArcDone) << failures();
    // Links are compared as links, so one that arrived as a copy of its target would show.
    EXPECT_EQ(std::system(("diff -r --no-dereference '" + source.string() + "' '" + out.string() + "'").c_str()), 0);
    for (const char* name : {"run.sh", "docs", "docs/deep/日本語.txt", "link"}) {
        struct stat before {
        }, after{};
        lstat((source / name).c_str(), &before);
        lstat((out / name).c_str(), &after);
        EXPECT_EQ(before.st_mode, after.st_mode) << name;
        if (S_ISLNK(before.st_mode)) continue;
        // A 7z archive keeps times in steps of 100 nanoseconds, so finer digits are lost on the
        // way and are cut off here on both sides.
        EXPECT_EQ(before.st_mtim.tv_nsec / 100, after.st_mtim.tv_nsec / 100) << name;
    }
    // The six files of create, with the link among them, and the one with the odd name. Folders
    // are not counted.
    EXPECT_EQ(result.files, 7u);
}

TEST_F(SevenZip, ChangesOnlyWhatIsMeant) {
    // One command on a fresh copy of the same archive, the code it must return and, in names2, all
    // names that the archive must have afterwards.
    struct Case {
        const char* what;
        char letter;
        Names names;
        std::vector<std::string> targets;
        std::string inside;  // folder that things are added to
        int code;
        std::string names2;
    };
    put("new.txt", "new");
    put("docs/b.txt", "changed");
    // Some cases are there for what must not happen. Freshening never adds new.txt, which has no
    // entry yet. "doc" is only the beginning of "docs" and must match nothing. A file may take the
    // place of another file, but a folder may not. The swap needs both names to change at once, or
    // one entry would overwrite the other.
    const Case cases[] = {
        {"add",
         'a',
         {{"new.txt"}},
         {},
         "docs/deep",
         ArcDone,
         "docs docs/a.txt docs/b.txt docs/deep docs/deep/new.txt docs/deep/日本語.txt empty link readme.txt run.sh"},
        {"replace", 'a', {{"docs/b.txt"}}, {}, "", ArcDone, allNames},
        {"freshen", 'f', {{"docs/b.txt"}, {"new.txt"}}, {}, "", ArcDone, allNames},
        {"freshen nothing", 'f', {{"new.txt"}}, {}, "", ArcNothingToDo, allNames},
        {"new folder",
         'a',
         {{"made", ArcName::NewFolder}},
         {},
         "empty",
         ArcDone,
         "docs docs/a.txt docs/b.txt docs/deep docs/deep/日本語.txt empty empty/made link readme.txt run.sh"},
        {"new file",
         'a',
         {{"made.txt", ArcName::NewFile}},
         {},
         "",
         ArcDone,
         "docs docs/a.txt docs/b.txt docs/deep docs/deep/日本語.txt empty link made.txt readme.txt run.sh"},
        {"delete a folder",
         'd',
         {{"docs/deep", ArcName::Tree}},
         {},
         "",
         ArcDone,
         "docs docs/a.txt docs/b.txt empty link readme.txt run.sh"},
        {"delete a file",
         'd',
         {{"docs/a.txt"}},
         {},
         "",
         ArcDone,
         "docs docs/b.txt docs/deep docs/deep/日本語.txt empty link readme.txt run.sh"},
        {"delete nothing known", 'd', {{"doc", ArcName::Tree}}, {}, "", ArcSomeFailed, allNames},
        {"rename a folder",
         'n',
         {{"docs", ArcName::Tree}},
         {"文書"},
         "",
         ArcDone,
         "empty link readme.txt run.sh 文書 文書/a.txt 文書/b.txt 文書/deep 文書/deep/日本語.txt"},
        {"move a file",
         'n',
         {{"readme.txt"}},
         {"docs/deep/read"},
         "",
         ArcDone,
         "docs docs/a.txt docs/b.txt docs/deep docs/deep/read docs/deep/日本語.txt empty link run.sh"},
        {"rename onto another",
         'n',
         {{"readme.txt"}},
         {"run.sh"},
         "",
         ArcDone,
         "docs docs/a.txt docs/b.txt docs/deep docs/deep/日本語.txt empty link run.sh"},
        {"swap", 'n', {{"readme.txt"}, {"run.sh"}}, {"run.sh", "readme.txt"}, "", ArcDone, allNames},
        {"folder onto file", 'n', {{"empty", ArcName::Tree}}, {"run.sh"}, "", ArcSomeFailed, allNames},
    };
    // The second round repeats all cases with a password and hidden names, where a change has to
    // decrypt the list of names first.
    for (const bool encrypted : {false, true}) {
        fs::remove(archive);
        password.reset();
        if (encrypted) password = "鍵";
        // The archive is made with the old text and the source is changed afterwards, so that
        // "replace" and "freshen" find something newer to pack.
        put("docs/b.txt", "b");
        ASSERT_EQ(create({"-mhe=on"}), ArcDone) << failures();
        put("docs/b.txt", "changed");
        const std::string whole = read(archive);
        const Entries before = list();
        ASSERT_EQ(namesOf(before), allNames);
        for (const Case& c : cases) {
            SCOPED_TRACE(std::string(c.what) + (encrypted ? ", encrypted" : ""));
            // Each case starts from the same bytes, so the order of the table does not matter.
            std::ofstream(archive, std::ios::binary) << whole;
            EXPECT_EQ(run(c.letter, c.names, {}, c.targets, c.inside), c.code) << failures();
            expectSound(password.value_or(""));
            const Entries after = list();
            EXPECT_EQ(namesOf(after), c.names2);
            for (const auto& [name, facts] : after) {
                const auto old = before.find(name);
                // These three are replaced or swapped by some of the cases. All other entries that
                // keep their names must keep sum, time and mode as well, which shows that a change
                // does not touch its neighbours.
                const bool isMeant = name == "docs/b.txt" || name == "run.sh" || name == "readme.txt";
                if (old == before.end() || isMeant) continue;
                EXPECT_EQ(facts.crc, old->second.crc) << name;
                EXPECT_EQ(facts.writeTime, old->second.writeTime) << name;
                EXPECT_EQ(facts.mode, old->second.mode) << name;
            }
            if (encrypted) {  // without the password not even a name is seen
                password.reset();
                // An empty answer skips the question. The password is set again below, since the
                // next case needs it.
                answers = {""};
                EXPECT_TRUE(list(ArcPasswordWrong).empty());
                password = "鍵";
            }
        }
    }
}

TEST_F(SevenZip, OverwriteRuleHoldsForEntries) {
    // Each row gives the rule, the answer of the hook where it is asked, and the age of the new
    // source. With Newer, a source that is 10 seconds older leaves the archive alone, and one that
    // is 10 seconds newer replaces the entry.
    const struct {
        Overwrite rule;
        int answer, age;  // seconds by which the source is newer
        int code;
        std::string text;
        bool renamed;
    } cases[] = {
        {Overwrite::All, 0, -10, ArcDone, "new", false},
        {Overwrite::Newer, 0, -10, ArcNothingToDo, "old", false},
        {Overwrite::Newer, 0, 10, ArcDone, "new", false},
        {Overwrite::Skip, 0, 10, ArcNothingToDo, "old", false},
        {Overwrite::Rename, 0, 10, ArcDone, "old", true},
        {Overwrite::Ask, ZelborYes, -10, ArcDone, "new", false},
        {Overwrite::Ask, ZelborNo, 10, ArcNothingToDo, "old", false},
        {Overwrite::Ask, ZelborCancel, 10, ArcCancelled, "old", false},
    };
    // A hook is a plain function pointer, so its lambda can capture nothing; a static variable
    // carries the answer to it.
    static int answer = 0;
    host.overwrite = [](void*, const ZelborItem*, const ZelborItem*, char*, size_t) { return answer; };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        fs::remove(archive);
        fs::remove_all(out);
        put("x.txt", "old");
        ASSERT_EQ(run('a', {{"x.txt"}}), ArcDone);
        // The new time is reckoned from the time of the file that was packed, not from the clock,
        // so the ages are exact however long the run takes.
        const auto time = fs::last_write_time(source / "x.txt");
        put("x.txt", "new");
        fs::last_write_time(source / "x.txt", time + std::chrono::seconds(c.age));
        overwrite = c.rule;
        answer = c.answer;
        EXPECT_EQ(run('a', {{"x.txt"}}), c.code) << failures();
        // The rule under test was for adding. Extraction must not follow it, too.
        overwrite = Overwrite::All;
        ASSERT_EQ(run('x'), ArcDone);
        EXPECT_EQ(read(out / "x.txt"), c.text);
        // With Rename the old entry keeps its name and the new file gets a number.
        EXPECT_EQ(fs::exists(out / "x (1).txt"), c.renamed);
    }
}

TEST_F(SevenZip, PasswordsOfContents) {
    password = "right";
    ASSERT_EQ(create({"-ms=off"}), ArcDone) << failures();
    password.reset();
    // There is no password and no answer, so the first question is cancelled.
    ASSERT_EQ(run('a', {{"readme.txt"}}, {}, {}, "plain"), ArcPasswordWrong) << "nobody may add without the password";
    // A password of one's own is tried first and is not counted as a question. Skipping with ""
    // fails the files, while cancelling with "!" ends the whole run; neither leaves anything on
    // the disk.
    const struct {
        std::optional<std::string> own;
        std::vector<std::string> answers;
        int code;
        size_t questions;
        bool extracted;
    } cases[] = {
        {"right", {}, ArcDone, 0, true},        {std::nullopt, {"right"}, ArcDone, 1, true},
        {"bad", {"right"}, ArcDone, 1, true},   {"bad", {"worse", "right"}, ArcDone, 2, true},
        {"bad", {""}, ArcSomeFailed, 1, false}, {"bad", {"!"}, ArcPasswordWrong, 1, false},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(&c - cases);
        fs::remove_all(out);
        password = c.own;
        answers = c.answers;
        EXPECT_EQ(run('x'), c.code) << failures();
        // Has to stand before the next run, which begins to count anew.
        EXPECT_EQ(questions, c.questions);
        EXPECT_EQ(fs::exists(out / "docs/a.txt"), c.extracted);
        EXPECT_EQ(run('t'), c.code) << failures();

        // The same answers to a change: it is made, or the archive stays as it was.
        const std::string before = read(archive);
        // Changes are stricter than extraction: skipping the question gives ArcPasswordWrong here,
        // too, because an entry that nobody else can open must not get into the archive.
        EXPECT_EQ(run('a', {{"readme.txt"}}, {}, {}, "added"), c.extracted ? ArcDone : ArcPasswordWrong) << failures();
        EXPECT_EQ(read(archive) != before, c.extracted);
        expectSound("right");
    }
}

TEST_F(SevenZip, AReadableFileTakesThePlaceOfOneInAnEncryptedBlock) {
    password = "right";
    ASSERT_EQ(create(), ArcDone) << failures();
    put("readme.txt", "for everybody");
    // An empty password is not the same as none: the new file is to be packed without encryption.
    // The old password is still needed, since readme.txt shares its block with files that have to
    // be unpacked and packed again without it.
    password = "";
    answers = {"right"};
    EXPECT_EQ(run('a', {{"readme.txt"}}), ArcDone) << failures();
    EXPECT_EQ(questions, 1u) << "the others of its block are packed again";
    EXPECT_EQ(run('x'), ArcSomeFailed) << "nobody is asked for the others";
    EXPECT_EQ(read(out / "readme.txt"), "for everybody");
    EXPECT_FALSE(fs::exists(out / "docs/a.txt"));
    expectSound("right");
}

TEST_F(SevenZip, TheTextOfAKeyFileOpensWhatItHasEncrypted) {
    // 1024 bytes make 342 groups of up to three bytes with four characters each: 342 * 4 = 1368.
    // Packing gets the key with the command, extraction through the hook, whose room must hold all
    // of it; a key cut short would not open the file.
    const std::string key(1368, 'k');  // 1 KB in Base64
    password = key;
    ASSERT_EQ(run('a', {{"readme.txt"}}), ArcDone) << failures();
    password.reset();
    answers = {key};
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "readme.txt"), "read me");
}

TEST_F(SevenZip, ADamagedFirstFileDoesNotMakeThePasswordWrong) {
    std::string noise(200, 0);  // is stored as it is, so that only its damaged bytes are lost
    // The generator starts from its fixed default seed, so the noise is the same in every run.
    std::ranges::generate(noise, std::mt19937());
    put("docs/a.txt", noise);
    password = "right";
    ASSERT_EQ(run('a', {{"docs/a.txt"}, {"docs/b.txt"}}), ArcDone) << failures();
    std::string bytes = read(archive);
    // The packed data begins behind the 32 bytes at the start of a 7z file, so byte 100 lies
    // within the 200 bytes of noise and far from docs/b.txt.
    constexpr size_t insideNoise = 100;
    bytes[insideNoise] ^= 1;
    std::ofstream(archive, std::ios::binary) << bytes;
    password.reset();
    // The sum of the first file is wrong with the right password, too. The run must see from the
    // second file that "right" fits, and ask no third time.
    answers = {"wrong", "right"};
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_EQ(questions, 2u);
    EXPECT_EQ(failures(), "docs/a.txt: " + GetText(Str::BrokenOrWrongPassword) + "\n");
    EXPECT_FALSE(fs::exists(out / "docs/a.txt"));
    EXPECT_EQ(read(out / "docs/b.txt"), "b");
}

TEST_F(SevenZip, AnArchiveHidesItsNamesFromItsFirstPasswordOn) {
    // An archive that was open gets its first password from the change and hides its names from
    // then on. One that had a password but showed its names goes on showing them, in spite of the
    // switch.
    for (const bool wasOpen : {true, false}) {
        fs::remove(archive);
        password = wasOpen ? std::nullopt : std::optional<std::string>("right");
        ASSERT_EQ(create(), ArcDone) << failures();
        password = "right";
        ASSERT_EQ(run('a', {{"readme.txt"}}, {"-mhe=on"}, {}, "added"), ArcDone) << failures();
        // The nine entries of create and added/readme.txt.
        EXPECT_EQ(list().size(), 10u);
        password.reset();
        answers = {"!"};
        list(wasOpen ? ArcPasswordWrong : ArcDone);
        expectSound("right");
    }
}

TEST_F(SevenZip, TheBlockThatLosesAFileDecidesThePassword) {
    const std::string sevenZip = "cd '" + source.string() + "' && 7z a '" + archive.string() + "' >/dev/null ";
    // The 7z program makes two blocks with different passwords. Removing run.sh breaks up only the
    // second, as docs/a.txt has to be packed again.
    ASSERT_EQ(std::system((sevenZip + "-pfirst docs/b.txt").c_str()), 0);
    ASSERT_EQ(std::system((sevenZip + "-psecond docs/a.txt run.sh").c_str()), 0);
    // "first" opens the other block only, so it must be refused and the question asked again. If
    // it were accepted, docs/a.txt would be lost or end up under the wrong password.
    answers = {"first", "second"};
    ASSERT_EQ(run('d', {{"run.sh"}}), ArcDone) << failures();
    EXPECT_EQ(questions, 2u);
    // Each file still opens with its own password: the first block was carried over as it was, and
    // the second was packed again with its old one.
    for (const char* kept : {"-pfirst docs/b.txt", "-psecond docs/a.txt"}) {
        const std::string test = "7z t '" + archive.string() + "' " + kept + " >/dev/null";
        EXPECT_EQ(std::system(test.c_str()), 0) << kept;
    }
}

TEST_F(SevenZip, WhatADifferentialArchiveCallsDeletedIsNoEmptyFile) {
    ASSERT_EQ(create(), ArcDone);
    fs::remove_all(source / "docs/deep");
    fs::remove(source / "run.sh");
    put("readme.txt", "newer text");
    const fs::path changes = folder / "changes.7z";
    // Leaves the old archive alone and writes only the differences to a second one. There "q3"
    // turns what has gone from the disk into a mark that it was deleted.
    const std::string line = "cd '" + source.string() + "' && 7z u '" + archive.string() +
                             "' -snl -u- '-up0q3r2x2y2z0w2!" + changes.string() + "' . >/dev/null";
    ASSERT_EQ(std::system(line.c_str()), 0);
    ASSERT_EQ(run('x'), ArcDone) << failures();
    archive = changes;
    // The marks for docs/deep, the file in it and run.sh are not listed. The folder docs is there
    // because losing deep has changed its time.
    EXPECT_EQ(namesOf(list()), "docs readme.txt");
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_NE(failures().find("run.sh: "), std::string::npos) << "nobody takes it for a whole restore";
    // This one comes from the first extraction: a mark neither deletes the file nor replaces it
    // with an empty one.
    EXPECT_EQ(read(out / "run.sh"), "#!/bin/sh\n");
    EXPECT_EQ(read(out / "readme.txt"), "newer text");

    // The marks outlive a change, also under another name.
    ASSERT_EQ(run('n', {{"docs", ArcName::Tree}}, {}, {"texts"}), ArcDone) << failures();
    // Three marks must be left: the folder deep, the file in it, and run.sh. The first two now
    // stand under "texts".
    const std::string marks = "test $(7z l -slt '" + archive.string() + "' | grep -c 'Anti = +') = 3";
    EXPECT_EQ(std::system(marks.c_str()), 0);
}

TEST_F(SevenZip, FailureAndCancelLeaveTheOldFile) {
    ASSERT_EQ(create(), ArcDone);
    const std::string before = read(archive);
    const auto isUntouched = [&] {
        return read(archive) == before &&
               std::distance(fs::directory_iterator(folder), fs::directory_iterator()) == 2;  // nothing beside it
    };
    EXPECT_EQ(run('a', {{"missing.txt"}}), ArcSomeFailed);
    EXPECT_TRUE(isUntouched());
    put("more.txt", std::string(1 << 20, 'x'));
    // Any value but 0 would do no harm to check, but this hook answers each report of progress
    // with -1, and the run must end as cancelled. It stays set for the creation further down.
    host.position = [](void*, uint64_t) { return -1; };
    EXPECT_EQ(run('a', {{"more.txt"}}), ArcCancelled);
    EXPECT_TRUE(isUntouched());
    // With the old archive out of the way, a cancelled run has nothing to keep and must leave no
    // file at all.
    fs::rename(archive, folder / "old.7z");
    EXPECT_EQ(create(), ArcCancelled);
    EXPECT_FALSE(fs::exists(archive));
}

TEST_F(SevenZip, AChangeNeverDropsWhatStandsBehindTheArchive) {
    ASSERT_EQ(create(), ArcDone);
    const std::string whole = read(archive);
    for (const char letter : {'a', 'd', 'n'}) {
        std::ofstream(archive, std::ios::binary) << whole << "a letter";
        // Adding needs a name that exists in the source folder and the other two one that is in
        // the archive; both names would do. The target given below matters to renaming only.
        const Names names = {{letter == 'a' ? "run.sh" : "readme.txt"}};
        EXPECT_EQ(run(letter, names, {}, {"other.txt"}), ArcFailed) << letter;
        EXPECT_EQ(failures(), archive.string() + ": " + DataBehindText + "\n");
        EXPECT_TRUE(read(archive) == whole + "a letter") << letter;
    }
    std::ofstream(archive, std::ios::binary) << whole << std::string(3 * DiskPage, 'x');
    // The bytes behind the archive cannot be read here. What is unknown must count as something
    // worth keeping, so the change is refused as well.
    RunWithRefusedCall(
        SYS_pread64, ETIMEDOUT, [&] { EXPECT_EQ(run('d', {{"readme.txt"}}), ArcFailed) << "nobody knows what it is"; },
        2 * DiskPage);
    // Zeros alone are the exception: they carry nothing, so a change may drop them.
    std::ofstream(archive, std::ios::binary) << whole << std::string(1000, '\0');
    EXPECT_EQ(run('d', {{"readme.txt"}}), ArcDone) << "they only fill up" << failures();
}

TEST_F(SevenZip, ASourceThatShrinksIsNamed) {
    put("log", std::string(1 << 20, 'x'));
    host.owner = &source;
    host.started = [](void* owner, char, uint64_t, uint32_t) {  // all have been measured
        // The source is measured at 1 MiB and has only 1000 bytes left when its turn comes.
        fs::resize_file(*static_cast<fs::path*>(owner) / "log", 1000);
        return 0;
    };
    EXPECT_EQ(run('a', {{"readme.txt"}, {"log"}}), ArcSomeFailed);
    EXPECT_EQ(failures(), (source / "log").string() + ": " + SourceChangedText + "\n");
    // The 7 bytes of readme.txt and the 1000 that were left of the log. The archive has to state
    // the real size, or the test of it below would fail.
    EXPECT_EQ(result.bytes, 1007u);
    // Otherwise the hook would be called for later runs as well.
    host.started = nullptr;
    EXPECT_EQ(run('t'), ArcDone);
}

// As a server writes to its log and its world while the files before them are packed.
TEST_F(SevenZip, ASourceThatIsWrittenToBeforeItsTurnIsWhole) {
    put("log", "one line\n");
    put("world", std::string(5'000'000, 'x'));
    host.owner = &source;
    host.started = [](void* owner, char, uint64_t, uint32_t) {  // all have been measured
        const fs::path& folder = *static_cast<fs::path*>(owner);
        std::ofstream(folder / "log", std::ios::app) << "another line\n";
        // Opened for reading and writing, the file keeps its length, and only its first 7 bytes
        // are replaced.
        std::fstream(folder / "world", std::ios::in | std::ios::out) << "changed";
        fs::last_write_time(folder / "world", fs::last_write_time(folder / "world") + std::chrono::hours(1));
        return 0;
    };
    // Both sources change after the measuring but before they are opened. That is no failure: the
    // longer log must arrive with its second line, and the new time of the world must not count as
    // a change during reading.
    EXPECT_EQ(run('a', {{"log"}, {"world"}}), ArcDone) << failures();
    host.started = nullptr;
    ASSERT_EQ(run('x'), ArcDone) << failures();
    for (const char* name : {"log", "world"}) EXPECT_TRUE(read(out / name) == read(source / name)) << name;
}

// The engine sorts by extension: between a database and its last changes come files of other kinds. In the second run
// the database is not read again.
TEST_F(SevenZip, ADatabaseGetsTheChangesThatFitIt) {
    const std::string database = "SQLite format 3" + std::string(1000, '\0');
    put("log.db", database);
    put("page.dat", std::string(5'000'000, 'x'));
    static bool isChanged;
    host.owner = &source;
    // Waits while little has been packed, and writes over the changes once the run is within
    // page.dat. The changes must have been read by then together with the database, though their
    // turn to be packed may come later.
    host.position = [](void* owner, uint64_t bytes) {
        constexpr uint64_t withinPage = 1'000'000;
        if (bytes > withinPage) {
            std::ofstream(*static_cast<fs::path*>(owner) / "log.db-wal") << "later changes to the next state of it";
            isChanged = true;
        } else {
            std::this_thread::sleep_for(std::chrono::milliseconds(250));  // so that the next one is told, too
        }
        return 0;
    };
    const std::string changes = "the changes behind this state", more = changes + " and more";
    // The first run packs the database with its changes; the second replaces only the changes in
    // the archive that is there.
    const std::pair<std::string, Names> runs[] = {{changes, {{"log.db"}, {"log.db-wal"}, {"page.dat"}}},
                                                  {more, {{"log.db-wal"}, {"page.dat"}}}};
    for (const auto& [text, names] : runs) {
        put("log.db-wal", text);
        isChanged = false;
        ASSERT_EQ(run('a', names, {"-mx=0"}), ArcDone) << failures();
        // Proves that the hook did write during the run; otherwise the comparison below would
        // prove nothing.
        EXPECT_TRUE(isChanged);
        ASSERT_EQ(run('x'), ArcDone) << failures();
        // The archive must have the text from before the run, not the one the hook has written.
        EXPECT_EQ(read(out / "log.db-wal"), text);
    }
}

// The engine packs several files of a ZIP archive at a time.
TEST_F(SevenZip, AmongSeveralSourcesTheOneThatIsWrittenToMeanwhileIsNamed) {
    for (const char* name : {"first", "second", "third"}) put(name, std::string(5'000'000, 'x'));
    static fs::path first;
    first = source / "first";
    // Only "first" gets another time while it is being read. With two threads the others are open
    // around the same time, so the failure must be tied to the right source and not to the one
    // opened last.
    host.name = [](void*, const char* name, uint32_t) {  // it has been opened
        if (name == std::string_view("first"))
            fs::last_write_time(first, fs::last_write_time(first) + std::chrono::hours(1));
    };
    EXPECT_EQ(run('a', {{"first"}, {"second"}, {"third"}}, {"-tzip", "-mmt=2"}), ArcSomeFailed);
    EXPECT_EQ(failures(), first.string() + ": " + SourceChangedText + "\n");
}

TEST_F(SevenZip, DamagedFilesDoNotArrive) {
    put("docs/b.txt", "the text that will be damaged");
    // Stored without compression, the text can be found in the archive. Each file is a block of
    // its own, so the damage stays with one.
    ASSERT_EQ(create({"-mx=0", "-ms=off"}), ArcDone);
    std::string bytes = read(archive);
    bytes[bytes.find("the text")] ^= 1;
    std::ofstream(archive, std::ios::binary) << bytes;
    EXPECT_EQ(run('t'), ArcSomeFailed);
    EXPECT_EQ(failures(), "docs/b.txt: " + GetText(Str::ArchiveIsBroken) + "\n");
    EXPECT_EQ(run('x'), ArcSomeFailed);
    EXPECT_FALSE(fs::exists(out / "docs/b.txt"));
    EXPECT_EQ(read(out / "docs/deep/日本語.txt"), "c");
    // The list of entries stands at the end of a 7z file, so half of the file has lost it. The run
    // must tell a reason, not just fail.
    std::ofstream(archive, std::ios::binary) << bytes.substr(0, bytes.size() / 2);
    EXPECT_NE(run('x'), ArcDone);
    EXPECT_FALSE(result.failures.empty());
}

// So that one bad place does not end the extraction: the sums tell whose contents it was. Behind a long one more is
// given up, as each try can take seconds.
TEST_F(SevenZip, BadPlacesOfTheDiskCanCountAsZeros) {
    // With two bad pages, zeros take their place and "end" is still read. With five, the rest is
    // given up and becomes zeros, too. ENODEV means that the whole device has gone, so nothing may
    // be made up and the result stays empty.
    const struct {
        int error;
        size_t pages;
        std::string end;
    } cases[] = {{EIO, 2, "end"}, {EIO, 5, std::string(3, 0)}, {ENODEV, 2, ""}};
    for (const auto& test : cases) {
        const size_t bad = test.pages * DiskPage;
        put("part", std::string(bad, 'a') + "end");
        std::error_code reason;
        const auto file = sz::FileReader::open(source / "part", reason);
        ASSERT_TRUE(file);
        const auto contents = [&] { return file->bytesAt(0, bad + 3); };
        const auto look = [&] {  // whole pages are refused
            // Zeros are given only after readOn. Before that call an error yields nothing, so
            // callers who do not ask for them never get invented contents.
            EXPECT_EQ(contents(), "");
            file->readOn();
            EXPECT_TRUE(contents() == (test.end.empty() ? "" : std::string(bad, 0) + test.end)) << test.error;
        };
        RunWithRefusedCall(SYS_pread64, test.error, look, DiskPage);
        // The error is remembered although reading went on, so that it can still be reported.
        EXPECT_EQ(file->trouble().value(), test.error);
    }
}

TEST_F(SevenZip, EmptiedArchivesStayAndTakeFilesAgain) {
    ASSERT_EQ(create(), ArcDone);
    Names all;
    for (const auto& [name, facts] : list()) all.push_back({name});
    EXPECT_EQ(run('d', all), ArcDone) << failures();
    // An empty 7z archive consists of its 32 bytes of start header only. The file stays, and the
    // next run adds to it.
    EXPECT_EQ(fs::file_size(archive), 32u);
    EXPECT_EQ(create(), ArcDone) << failures();
    EXPECT_EQ(namesOf(list()), allNames);
}

TEST_F(SevenZip, SelfExtractorsRunAndAreNotChanged) {
    // The program that extracts stands in front of the archive. Listing must look behind it, while
    // changing and adding are refused, as is making it a second time over the old one.
    ASSERT_EQ(create({"-sfx="}), ArcDone) << failures();
    EXPECT_EQ(namesOf(list()), allNames);
    EXPECT_EQ(std::system((archive.string() + " -y -o" + out.string() + " >/dev/null").c_str()), 0);
    EXPECT_EQ(read(out / "readme.txt"), "read me");
    EXPECT_EQ(read(out / "link"), std::string(100'000, 'a')) << "the module knows no links";
    EXPECT_EQ(run('d', {{"readme.txt"}}), ArcImpossible);
    EXPECT_EQ(create({"-sfx="}), ArcImpossible);
    EXPECT_EQ(namesOf(list()), allNames);
}

TEST_F(SevenZip, ChangesNumberedBackups) {
    // home.001 is made last, so the deletion works on it with home.002 beside it. The names look
    // like volumes of one archive, but each is whole and may be changed.
    for (const char* name : {"home.002", "home.001"}) {
        archive = folder / name;
        ASSERT_EQ(create(), ArcDone) << failures();
    }
    EXPECT_EQ(run('d', {{"readme.txt"}}), ArcDone) << failures();
    EXPECT_EQ(namesOf(list()).find("readme.txt"), std::string::npos);
    expectSound();
}

TEST_F(SevenZip, ReadsOtherFormatsAndVolumes) {
    // The commands run in the source folder with the path of the archive in $A. For the volumes
    // ".001" is taken off again, because 7z adds the number itself.
    const struct {
        const char *name, *command;
        std::string text;  // of readme.txt
    } cases[] = {
        {"a.cpio", "bsdtar --format=newc -cf $A .", "read me"},
        {"a.arj", "arj a -r -i $A . >/dev/null", "read me"},
        {"a.wim", "7z a $A . >/dev/null", "read me"},
        {"a.7z.001", "7z a -v100 ${A%.001} . >/dev/null", "read me"},
        {"a.iso", "genisoimage -quiet -R -o $A . 2>/dev/null", "read me"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        archive = folder / c.name;
        fs::remove_all(out);
        const std::string command = "cd '" + source.string() + "' && A='" + archive.string() + "' && " + c.command;
        // A tool that is not installed fails its own case, and the others still run.
        if (std::system(command.c_str()) != 0) {
            ADD_FAILURE() << "cannot be made";
            continue;
        }
        EXPECT_EQ(run('t'), ArcDone) << failures();
        EXPECT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "readme.txt"), c.text);
        EXPECT_EQ(run('d', {{"readme.txt"}}), ArcImpossible);
    }
}

TEST_F(SevenZip, WhatWasPackedFromAPipeOrSocketIsAFile) {
    const std::string text = "read me";
    for (const auto& [isSocket, name] : {std::pair(false, "a.7z"), {true, "a.7z"}, {false, "a.wim"}}) {
        SCOPED_TRACE(name);
        archive = folder / name;
        int ends[2];
        ASSERT_EQ(isSocket ? socketpair(AF_UNIX, SOCK_STREAM, 0, ends) : pipe(ends), 0);
        // The 7 bytes fit into the buffer of the pipe, so writing does not block though nobody
        // reads yet. Closing this end afterwards lets 7z see the end of the data.
        ASSERT_EQ(::write(ends[1], text.data(), text.size()), ssize_t(text.size()));
        ::close(ends[1]);
        fs::remove(archive);
        const std::string pack = "7z a -sireadme.txt '" + archive.string() + "' <&" + std::to_string(ends[0]);
        EXPECT_EQ(std::system(("bash -c \"" + pack + "\" >/dev/null").c_str()), 0);
        ::close(ends[0]);
        fs::remove(out / "readme.txt");
        // The entry may carry the kind and mode of the pipe or socket. An ordinary file has to
        // come out, with the permissions that a newly made one gets.
        ASSERT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "readme.txt"), text);
        EXPECT_EQ(fs::status(out / "readme.txt").permissions(), fs::status(source / "readme.txt").permissions());
    }
}

TEST_F(SevenZip, ShowsTheFilesInDiskImagesAndPackages) {
    fs::create_symlink("docs", source / "folder");
    // The pieces of the disk image add up to 446 + 16 + 48 + 2 = 512 bytes, one sector, and the
    // partition follows at once. Those of the package make 6 + 72 + 2 + 16 = 96 bytes, then two
    // headers of 16 without fields, so the packed files begin at 128 and no sum is told.
    const struct {
        const char *name, *command;
    } cases[] = {
        // One partition behind a table of partitions.
        {"a.img",
         "/sbin/mke2fs -q -t ext2 -d . $A.part 4M && { head -c 446 /dev/zero;"
         " printf '\\0\\0\\2\\0\\203\\202\\3\\0\\1\\0\\0\\0\\0\\040\\0\\0'; head -c 48 /dev/zero;"
         " printf '\\125\\252'; cat $A.part; } > $A"},
        // An .rpm file's lead and two empty headers.
        {"a.rpm",
         "{ printf '\\355\\253\\356\\333\\3\\0'; head -c 72 /dev/zero; printf '\\0\\5'; head -c 16 /dev/zero;"
         " for header in 1 2; do printf '\\216\\255\\350\\1'; head -c 12 /dev/zero; done;"
         " bsdtar --format=newc -czf - .; } > $A"},
        {"a.wim", "wimlib-imagex capture . $A >/dev/null 2>&1"},  // keeps links as Windows does
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        archive = folder / c.name;
        fs::remove_all(out);
        const std::string in = "cd '" + source.string() + "' && A='" + archive.string() + "' && ";
        ASSERT_EQ(std::system((in + c.command).c_str()), 0);
        const Entries entries = list();
        EXPECT_TRUE(entries.contains("docs/deep/日本語.txt")) << namesOf(entries);
        // The root of an image is not an entry of its own.
        EXPECT_FALSE(entries.contains("."));
        EXPECT_EQ(run('x'), ArcDone) << failures();
        // lost+found comes from making the file system. The pattern '[[]SYS]' stands for a name in
        // real brackets, which would otherwise mean one letter out of S and Y.
        const std::string compare = "diff -r --no-dereference -x lost+found -x '[[]SYS]' . '" + out.string() + "'";
        EXPECT_EQ(std::system((in + compare).c_str()), 0);
    }
}

TEST_F(SevenZip, ArchiveTakesTheTimeOfItsNewestEntry) {
    const fs::file_time_type old = fs::last_write_time(source / "readme.txt") - std::chrono::hours(24);
    fs::last_write_time(source / "docs/b.txt", old);
    ASSERT_EQ(run('a', {{"docs/b.txt"}, {"readme.txt"}}), ArcDone);
    // Deleting the newer file leaves docs/b.txt as the newest entry, so the time of the archive
    // has to go back by a day.
    EXPECT_EQ(run('d', {{"readme.txt"}}, {"-stl"}), ArcDone) << failures();
    // Leaves room for the steps of 100 nanoseconds in which the archive keeps times.
    EXPECT_LT(fs::last_write_time(archive) - old, std::chrono::microseconds(1));
}

TEST_F(SevenZip, ListsAsText) {
    ASSERT_EQ(create(), ArcDone);
    EXPECT_EQ(run('l'), ArcDone);
    EXPECT_NE(result.log.find("docs/deep/日本語.txt\n"), std::string::npos);
    // The link counts as a file: readme.txt, run.sh, link and three under docs. The folders are
    // docs, docs/deep and empty.
    EXPECT_NE(result.log.find("6 files, 3 folders"), std::string::npos) << result.log;
}
