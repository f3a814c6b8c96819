/*
 * Adds files to Cab, Lzh and Zip archives again and again and checks which entries are replaced,
 * kept, renamed or moved. A test puts files into source, runs 'a', changes contents, names or
 * times, runs 'a' again, and then looks at list() or at what 'x' writes into out. The outcome
 * often depends on how a file's time compares with its entry's and with the archive's own, so
 * tests set both with SetFileTimes instead of waiting. The fields of command and host hold over
 * from one run to the next within a test, so an overwrite mode or a callback stays in force until
 * it is changed.
 */
#include <fcntl.h>

#include <fstream>
#include <thread>

#include "common/files/file_stamp.h"
#include "common/files/times.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "engine/frontend/archive_test.h"

namespace {

// Fixes the archive type when the fixture is made, so that one body can serve several formats.
// TEST_F takes a plain class name, hence the aliases below; the shared bodies are methods here,
// and a short TEST_F for each format calls them.
template <ArchiveTypeCode Type>
class Adding : public ArchiveTest {
protected:
    Adding() : ArchiveTest(Type, "archive") {}

    void replacesDecomposedNames() {
        constexpr const char* name = "か\u3099.txt";  // as Macs write it, with the voice mark as a character of its own
        WriteProfileInt({"Option", "NfdToNfc"}, 1);
        // The second round must find the entry of the first, although the name on the disk is
        // decomposed and the entry's is composed. Were the two compared byte by byte, the list
        // would have two entries.
        for (const char* text : {"old", "new"}) {
            put(name, text);
            ASSERT_EQ(run('a', {{name}}), ArcDone) << failures();
        }
        EXPECT_EQ(list(), "が.txt");
        ASSERT_EQ(run('x'), ArcDone) << failures();
        EXPECT_EQ(read(out / "が.txt"), "new");
        // Renaming has to compare the composed names as well, and go on counting: the first copy
        // becomes (1), and the second finds that taken and becomes (2).
        command.overwrite = Overwrite::Rename;
        for (int copy = 0; copy < 2; ++copy) EXPECT_EQ(run('a', {{name}}), ArcDone) << failures();
        EXPECT_EQ(list(), "が.txt が (1).txt が (2).txt");
        // The setting is kept in the profile and not in this object, so it is removed by hand.
        DeleteProfileValue({"Option", "NfdToNfc"});
    }

    // As after a second "zip -r" of some programs: all give way to the file, or none.
    void keepsNamesakesOfWhatCannotBeRead() {
        // Each file holds its own name as text. "ab" and "ba" are equally long, so the patch below
        // can turn one into the other without moving any offset in the archive.
        for (const char* name : {"ab", "ba", "new"}) put(name, name);
        ASSERT_EQ(run('a', {{"ab"}, {"ba"}}, {"-h=0"}), ArcDone) << failures();
        std::string bytes = read(archive);
        for (size_t at = bytes.find("ba"); at != bytes.npos; at = bytes.find("ba", at)) bytes.replace(at, 2, "ab");
        write(bytes);  // the contents, too, so that their sum does not fit: nobody reads them
        ASSERT_EQ(list(), "ab ab");

        // The callback captures nothing and gets its path through host.owner, so this string has
        // to live until the run is over. It deletes "ab" once work on a file has started, when the
        // plan already counts on it. Removing a path that is gone merely returns false, so further
        // calls do no harm.
        std::string vanishing = source / "ab";
        host.owner = &vanishing;
        host.started = [](void* owner, char, uint64_t, uint32_t) {
            std::filesystem::remove(*static_cast<std::string*>(owner));
            return 0;
        };
        // "ab" fails and "new" still goes in. Both old entries called "ab" must stay, since
        // nothing has come to take their place.
        EXPECT_EQ(run('a', {{"ab"}, {"new"}}), ArcSomeFailed);
        // Otherwise the next run would delete the "ab" that is put there now.
        host.started = nullptr;
        EXPECT_EQ(list(), "ab ab new");
        put("ab", "newest");
        EXPECT_EQ(run('a', {{"ab"}}), ArcDone) << failures();
        // Compares lengths only, so either order will do: "ab new" and "new ab" have 6 characters,
        // while a namesake left behind would make it 9.
        EXPECT_EQ(list().size(), std::string("ab new").size());
    }
};
using AddingToCab = Adding<ArchiveTypeCode::Cab>;
using AddingToLzh = Adding<ArchiveTypeCode::Lzh>;
using AddingToZip = Adding<ArchiveTypeCode::Zip>;

}  // namespace

// The times must be read again after the answer. Both files carry the same old time as their
// entries when the run begins, so a plan that trusted its first look would find nothing newer.
TEST_F(AddingToZip, WhatIsSavedWhileAQuestionWaitsIsNewer) {
    std::error_code trouble;
    for (const char* name : {"a", "b"}) {
        put(name, "old");
        ASSERT_TRUE(SetFileTimes(source / name, FromUnixTime(1'000'000'000), NoTime, trouble));
    }
    ASSERT_EQ(run('a', {{"a"}, {"b"}}), ArcDone) << failures();
    std::string folder = source;
    host.owner = &folder;
    host.overwrite = [](void* owner, const ZelborItem*, const ZelborItem*, char*, size_t) -> int {
        // Writes both files whichever one the question is about, so the other one also changes
        // after the run has begun.
        for (const char* name : {"/a", "/b"}) std::ofstream(*static_cast<std::string*>(owner) + name) << "new";
        return ZelborNewer;
    };
    command.overwrite = Overwrite::Ask;
    EXPECT_EQ(run('a', {{"a"}, {"b"}}), ArcDone) << failures();
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a") + read(out / "b"), "newnew");
}

// Cabinets keep local time, and the hour after midnight comes twice on the night when this zone's summer time ends.
TEST_F(AddingToCab, KnowsWhatChangedAsSummerTimeEnded) {
    // secondHour is 06:00 UTC. The old file is written ten minutes before it, at 01:50 summer
    // time, and the new one ten minutes after it, at 01:10 standard time. By local time alone the
    // new file looks 40 minutes older than its entry, and yet it must replace it.
    setenv("TZ", "EST5EDT,M3.2.0,M11.1.0", 1);
    tzset();
    constexpr int64_t secondHour = 1'762'063'200;  // 2025-11-02 01:00 EST
    std::error_code trouble;
    for (const auto& [text, written] : {std::pair("old", secondHour - 600), std::pair("new", secondHour + 600)}) {
        put("a", text);
        EXPECT_TRUE(SetFileTimes(source / "a", FromUnixTime(written), NoTime, trouble));
        command.overwrite = Overwrite::Newer;
        EXPECT_EQ(run('a', {{"a"}}), ArcDone) << failures();
    }
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a"), "new");
    // The zone belongs to the whole process, so it must not stay changed for the tests that
    // follow.
    setenv("TZ", "Asia/Tokyo", 1);
    tzset();
}

// A local time of 12:00 stored in Tokyo and read in Berlin means a moment seven or eight hours
// later. A file written one hour after the archive thus looks older than its entry, and only the
// archive's own time shows that it is newer.
TEST_F(AddingToCab, KnowsWhatChangedAfterAFlightToTheWest) {
    // Sets the file's time, switches the zone just for the run, and then goes back to Tokyo. The
    // result of the run is not checked here; what is extracted at the end decides.
    const auto addIn = [this](const char* zone, const char* text, FileTime time) {
        std::error_code trouble;
        put("a", text);
        EXPECT_TRUE(SetFileTimes(source / "a", time, NoTime, trouble));
        setenv("TZ", zone, 1);
        tzset();
        std::thread([this] { run('a', {{"a"}}); }).join();  // each thread remembers the days that it has met
        setenv("TZ", "Asia/Tokyo", 1);
        tzset();
    };
    constexpr FileTime hour = 3600 * int64_t{1'000'000'000};
    command.overwrite = Overwrite::Newer;
    addIn("Asia/Tokyo", "old", fileStamp(source / "readme.txt").writeTime);
    // Taken once, after the first run, so that both later files are placed around the same moment:
    // one an hour after it, which must replace the entry, and one an hour before it, which must
    // not.
    const FileTime written = fileStamp(archive).writeTime;
    addIn("Europe/Berlin", "new", written + hour);
    addIn("Europe/Berlin", "older", written - hour);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a"), "new");
}

// As programs leave it that keep an archive's time when they change it.
TEST_F(AddingToCab, AnArchiveThatIsOlderThanItsEntriesLosesNoNewerOnes) {
    constexpr FileTime day = 24 * 3600 * int64_t{1'000'000'000};
    command.overwrite = Overwrite::Newer;
    put("a", "newer");
    EXPECT_EQ(run('a', {{"a"}}), ArcDone) << failures();
    const FileTime now = fileStamp(archive).writeTime;
    put("a", "older");
    std::error_code trouble;
    EXPECT_TRUE(SetFileTimes(source / "a", now - 5 * day, NoTime, trouble));
    EXPECT_TRUE(SetFileTimes(archive, now - 9 * day, NoTime, trouble));
    run('a', {{"a"}});
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a"), "newer");
}

// Scripts pack, edit and pack again within a second, and a cabinet's time holds for two.
TEST_F(AddingToCab, KnowsWhatChangedRightAfterPacking) {
    constexpr FileTime second = 1'000'000'000;
    const FileTime packed = FromUnixTime(1'700'000'000);
    command.overwrite = Overwrite::Newer;
    std::error_code trouble;
    const auto add = [&](const char* text, FileTime time) {
        put("a", text);
        EXPECT_TRUE(SetFileTimes(source / "a", time, NoTime, trouble));
        // Kept in a variable because the archive's time has to be set after the run, which writes
        // the archive anew.
        const int result = run('a', {{"a"}});
        EXPECT_TRUE(SetFileTimes(archive, packed + second / 2, NoTime, trouble));
        return result;
    };
    EXPECT_EQ(add("old", packed + second / 4), ArcDone) << failures();
    EXPECT_EQ(add("new", packed + second), ArcDone) << failures();
    add("older", packed + second / 3);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a"), "new");
}

// That time is the entry's, rounded, and so older than the file.
TEST_F(AddingToCab, StoresNothingAgainWhereTheArchiveTakesItsNewestTime) {
    std::error_code trouble;
    EXPECT_TRUE(SetFileTimes(source / "readme.txt", FromUnixTime(1'700'000'001), NoTime, trouble));
    command.overwrite = Overwrite::Newer;
    EXPECT_EQ(run('a', {{"readme.txt"}}, {"-stl"}), ArcDone) << failures();
    EXPECT_EQ(run('a', {{"readme.txt"}}, {"-stl"}), ArcNothingToDo);
}

// As services leave it that pack their exports on the fly.
TEST_F(AddingToCab, AFileWithTheFirstTimeOfAllIsNotNewerThanItsEntry) {
    std::error_code trouble;
    EXPECT_TRUE(SetFileTimes(source / "readme.txt", FromDosTime(FirstDosTime), NoTime, trouble));
    command.overwrite = Overwrite::Newer;
    EXPECT_EQ(run('a', {{"readme.txt"}}), ArcDone) << failures();
    EXPECT_EQ(run('a', {{"readme.txt"}}), ArcNothingToDo);
}

// The two pictures differ in content and size but carry the same time. Under the answer
// ZelborNewer an equal FirstDosTime does not count as newer, so the second run has nothing to do
// and the first picture stays.
TEST_F(AddingToZip, WhoWasAskedAndWantsOnlyNewerOnesKeepsAnotherPictureOfTheFirstTimeOfAll) {
    host.overwrite = [](void*, const ZelborItem*, const ZelborItem*, char*, size_t) -> int { return ZelborNewer; };
    command.overwrite = Overwrite::Ask;
    std::error_code trouble;
    for (const auto& [picture, code] : {std::pair("his", ArcDone), {"her picture", ArcNothingToDo}}) {
        put("a", picture);
        EXPECT_TRUE(SetFileTimes(source / "a", FromDosTime(FirstDosTime), NoTime, trouble));
        EXPECT_EQ(run('a', {{"a"}}), code) << failures();
        EXPECT_TRUE(SetFileTimes(archive, FromUnixTime(1'000'000'000), NoTime, trouble));
    }
}

// "before" and "behind" both have six letters, and every round sets the same time, so neither size
// nor time can show the change. Only comparing the contents tells round two, with nothing to do,
// from round three.
TEST_F(AddingToZip, StoresWhatChangedAndKeptItsSizeAndTime) {
    constexpr FileTime hour = 3600 * int64_t{1'000'000'000};
    command.overwrite = Overwrite::Newer;
    std::error_code trouble;
    bool isShown = false;
    host.owner = &isShown;
    // The test clears the flag before each round, so it shows whether this very run has reported a
    // file, even one that stores nothing.
    host.started = [](void* owner, char, uint64_t, uint32_t) {
        *static_cast<bool*>(owner) = true;
        return 0;
    };
    for (const auto& [text, code] : {std::pair("before", ArcDone), {"before", ArcNothingToDo}, {"behind", ArcDone}}) {
        isShown = false;
        put("a", text);
        EXPECT_TRUE(SetFileTimes(source / "a", FromUnixTime(1'000'000'000), NoTime, trouble));
        EXPECT_EQ(run('a', {{"a"}}), code) << failures();
        EXPECT_TRUE(isShown) << "also while contents are only compared";
        // Dates the archive an hour back, so that the file put in the next round has been touched
        // on the disk after the archive was written, whatever its own time claims.
        EXPECT_TRUE(SetFileTimes(archive, fileStamp(archive).writeTime - hour, NoTime, trouble));
    }
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a"), "behind");
}

// As exiftool and many scripts do.
TEST_F(AddingToZip, StoresWhatChangedAndGotItsTimeBackRounded) {
    // The file's time has a fraction of 0.8875546 s. It comes back either cut to the whole second
    // or 200 ns short, and both must still count as the entry's time as long as the contents are
    // the same.
    const FileTime whole = FromUnixTime(1'000'000'000), exact = whole + 887'554'600;
    command.overwrite = Overwrite::Newer;
    std::error_code trouble;
    for (const FileTime back : {whole, exact - 200}) {
        for (const char* changed : {"behind", "longer than before"}) {
            std::filesystem::remove(archive);
            // Three runs on a new archive: the first stores "before", the second finds the same
            // text with the restored time and has nothing to do, the third stores the changed
            // text. "behind" is as long as "before" and differs only in its contents; the other
            // text differs in size already.
            for (const auto& [text, time] : {std::pair("before", exact), {"before", back}, {changed, back}}) {
                put("a", text);
                EXPECT_TRUE(SetFileTimes(source / "a", time, NoTime, trouble));
                // Compares pointers, not letters. That is enough here, because the third pair
                // holds the very pointer that is in changed.
                const bool isKnown = time == back && text != changed;
                EXPECT_EQ(run('a', {{"a"}}), isKnown ? ArcNothingToDo : ArcDone) << changed << failures();
                EXPECT_TRUE(SetFileTimes(archive, FromUnixTime(1'000'000'001), NoTime, trouble));
            }
        }
    }
}

// Most programs store no fractions of a second.
TEST_F(AddingToZip, StoresWhatGotLongerAndKeptATimeThatTheArchiveHasInWholeSeconds) {
    const FileTime exact = FromUnixTime(1'000'000'000, 887'554'600);
    command.overwrite = Overwrite::Newer;
    std::error_code trouble;
    for (const char* text : {"before", "longer than before"}) {
        put("a", text);
        EXPECT_TRUE(SetFileTimes(source / "a", exact, NoTime, trouble));
        EXPECT_EQ(run('a', {{"a"}}), ArcDone) << failures();
        std::string bytes = read(archive);
        // The length is given because the bytes contain zeros, at the first of which the string
        // would end otherwise.
        const std::string exactTimes("\x0A\0\x20\0", 4);  // their field and its length
        // An unknown field number makes readers skip the field by its length, so nothing else in
        // the archive has to move. The overwritten byte also keeps the next search from finding
        // the same place again.
        for (size_t at = bytes.find(exactTimes); at != bytes.npos; at = bytes.find(exactTimes, at)) bytes[at] = '\x7F';
        write(bytes);
        EXPECT_TRUE(SetFileTimes(archive, FromUnixTime(1'000'000'001), NoTime, trouble));
    }
}

// As an encrypted container that is used while a long backup runs.
TEST_F(AddingToZip, StoresWhatChangedBehindItsReaderAndKeptItsTime) {
    // std::filesystem gives the time of the last write only. This test also needs the time of the
    // last status change and the time at which a file was made.
    const auto timesOf = [](const std::filesystem::path& path) {
        struct statx status {};
        EXPECT_EQ(statx(AT_FDCWD, path.c_str(), 0, STATX_BASIC_STATS | STATX_BTIME, &status), 0);
        return status;
    };
    command.overwrite = Overwrite::Newer;
    std::error_code trouble;
    // Returns the time of the status change. The system sets it itself at each change, so it still
    // moves on when the write time is put back to the same old second.
    const auto putQuietly = [&](const char* text) {
        put("a", text);
        EXPECT_TRUE(SetFileTimes(source / "a", FromUnixTime(1'000'000'000), NoTime, trouble));
        return FromStatxTime(timesOf(source / "a").stx_ctime);
    };
    putQuietly("before");
    ASSERT_EQ(run('a', {{"a"}}), ArcDone) << failures();
    // Read before the file is changed again: the test needs a change that comes after the archive
    // was begun.
    const FileTime begun = BirthTimeOf(timesOf(archive));
    if (begun == NoTime) GTEST_SKIP() << "this disk doesn't tell when a file was made";
    FileTime changed = begun;
    while (changed <= begun) changed = putQuietly("behind");  // until the disk's clock has made a step
    // Now the change lies between the beginning and the end of the packing. Compared with the
    // archive's write time alone, the file would seem to have been packed after its change; the
    // time at which the archive was made shows that it may not have been.
    EXPECT_TRUE(SetFileTimes(archive, changed + 1'000'000'000, NoTime, trouble)) << "other files took that long";
    EXPECT_EQ(run('a', {{"a"}}), ArcDone) << failures();
    EXPECT_EQ(run('a', {{"a"}}), ArcNothingToDo);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a"), "behind");
}

// As after a restore: the next backup must not replace what it came from.
TEST_F(AddingToZip, WhatAPowerCutHasLeftOfAFileReplacesNoEntry) {
    // The entry holds 4099 bytes. What is left of the file is either nothing or its first 4096
    // bytes, so both are shorter beginnings of the stored contents and carry its time, exact or
    // rounded.
    const std::string page(4096, 'p'), whole = page + "end";
    std::error_code trouble;
    const FileTime exact = FromUnixTime(1'000'000'000, 500'000'100), rounded = FromUnixTime(1'000'000'000);
    const auto putAgain = [&](const std::string& text, FileTime time) {
        put("a", text);
        EXPECT_TRUE(SetFileTimes(source / "a", time, NoTime, trouble));
    };
    putAgain(whole, exact);
    ASSERT_EQ(run('a', {{"a"}}), ArcDone) << failures();
    EXPECT_TRUE(SetFileTimes(archive, FromUnixTime(1'000'000'001), NoTime, trouble));
    for (const Overwrite byTime : {Overwrite::Newer, Overwrite::Changed}) {
        command.overwrite = byTime;
        for (const FileTime time : {exact, rounded}) {
            for (const std::string& left : {std::string(), page}) {
                putAgain(left, time);
                EXPECT_EQ(run('a', {{"a"}}), ArcNothingToDo) << left.size();
                EXPECT_EQ(result.notNewer, 1u) << "the user is told";
            }
        }
    }
    // This text is shorter than the entry too, but is not its beginning, so it is a real change
    // and gets stored. Being shorter is thus not enough to hold a file back.
    putAgain("another version", exact);
    EXPECT_EQ(run('a', {{"a"}}), ArcDone) << failures();
}

TEST_F(AddingToZip, ALinkThatLeadsNowhereReplacesNoFile) {
    put("docs/a", "the only copy");
    // The target is relative to the link's own folder. The first run stores what the link leads
    // to, so the entry is a file with contents, which a dangling link must not replace even under
    // Overwrite::All.
    std::filesystem::create_symlink("docs/a", source / "a");
    ASSERT_EQ(run('a', {{"a"}}), ArcDone) << failures();
    std::filesystem::remove_all(source / "docs");
    for (const Overwrite overwrite : {Overwrite::All, Overwrite::Newer, Overwrite::Changed}) {
        command.overwrite = overwrite;
        EXPECT_EQ(run('a', {{"a"}}), ArcNothingToDo) << "nor does a nightly backup fail for ever: " << failures();
    }
    // This link leads to itself, so looking for "docs/a" ends with an error other than "not
    // found". A missing target means nothing to do, but here nobody can tell whether it is
    // missing, so the run has to fail.
    std::filesystem::create_symlink("docs", source / "docs");  // the system gives up here, as at a broken connection
    EXPECT_EQ(run('a', {{"a"}}), ArcFailed) << "the file may be there, and newer";
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "a"), "the only copy");

    // Removes the link and not what it leads to. The new one leads to something that can be read
    // and is empty, and that does replace the contents.
    std::filesystem::remove(source / "a");
    std::filesystem::create_symlink("/dev/null", source / "a");
    command.overwrite = Overwrite::All;
    EXPECT_EQ(run('a', {{"a"}}), ArcDone) << "so people empty a history for good: " << failures();
}

// All versions of a package from npm give their files the same time.
TEST_F(AddingToZip, StoresTheNextVersionWithTheSameTimes) {
    command.overwrite = Overwrite::Newer;
    std::error_code trouble;
    for (const char* version : {"1.9", "1.10"}) {
        put("file", version);
        std::filesystem::remove(source / "link");
        // The link leads to "1.9" and then to "1.10", and neither exists, so the link itself is
        // stored. Unlike in the test above, the entry it replaces is a link as well. Both versions
        // differ in length, in the file as in the link's target.
        std::filesystem::create_symlink(version, source / "link");
        for (const char* name : {"file", "link"})
            EXPECT_TRUE(SetFileTimes(source / name, FromUnixTime(499'162'500), NoTime, trouble));
        EXPECT_EQ(run('a', {{"file"}, {"link"}}), ArcDone) << failures();
        EXPECT_EQ(result.files, 2u);
        EXPECT_TRUE(SetFileTimes(archive, FromUnixTime(1'000'000'000), NoTime, trouble));
        EXPECT_EQ(run('a', {{"file"}, {"link"}}), ArcNothingToDo);
    }
}

// Changing the permissions alters neither the contents nor the write time, so a plan that looked
// at those alone would leave the script as it was.
TEST_F(AddingToZip, StoresAScriptAgainThatCanBeRunNow) {
    namespace fs = std::filesystem;
    command.overwrite = Overwrite::Newer;
    put("a.sh", "text");
    ASSERT_EQ(run('a', {{"a.sh"}}), ArcDone) << failures();
    std::error_code trouble;
    EXPECT_TRUE(SetFileTimes(archive, FromUnixTime(1'000'000'000), NoTime, trouble));
    fs::permissions(source / "a.sh", fs::perms::owner_exec, fs::perm_options::add);
    EXPECT_EQ(run('a', {{"a.sh"}}), ArcDone) << failures();
    EXPECT_EQ(run('a', {{"a.sh"}}), ArcNothingToDo);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_NE(fs::status(out / "a.sh").permissions() & fs::perms::owner_exec, fs::perms::none);
}

// All three files below "a" would clash with the entry "a", but only the folder is to be reported.
// "ab" begins with the same letter and does not lie in that folder, so it must not be taken for a
// part of it.
TEST_F(AddingToZip, NamesAFolderInAFilesPlaceOnce) {
    put("a", "file");
    ASSERT_EQ(run('a', {{"a"}}), ArcDone) << failures();
    std::filesystem::remove(source / "a");
    std::filesystem::create_directories(source / "a/b");
    for (const char* name : {"a/1", "a/b/2", "a/b/3", "ab"}) put(name, name);
    EXPECT_EQ(run('a', {{"a", ArcName::Tree}, {"ab"}}), ArcSomeFailed);
    ASSERT_EQ(result.failures.size(), 1u) << failures();
    EXPECT_EQ(result.failures.front().path, "a");
    EXPECT_EQ(result.files, 1u) << "what lies beside it goes in";
}

TEST_F(AddingToZip, ANewerDatabaseLosesTheJournalOfTheOlderOne) {
    // The length keeps the closing zero, which belongs to the mark. "note" lacks the mark, so its
    // "note-wal" serves as the counterexample: it must never vanish on account of "note".
    const std::string mark("SQLite format 3\0", 16);
    for (const char* name : {"a.db-wal", "note", "note-wal"}) put(name, "old");
    put("a.db", mark + "old");
    ASSERT_EQ(run('a', {{"a.db"}, {"a.db-wal"}, {"note"}, {"note-wal"}}), ArcDone) << failures();
    put("a.db", mark + "newer");
    EXPECT_EQ(run('a', {{"a.db"}, {"a.db-wal"}}), ArcDone) << failures();
    EXPECT_EQ(list(), "a.db a.db-wal note note-wal") << "both come";
    put("a.db", mark + "read by others while it changes");
    EXPECT_EQ(run('a', {{"a.db"}}), ArcDone) << failures();
    EXPECT_EQ(list(), "a.db a.db-wal note note-wal") << "the journal is the one beside it";
    // Both have changed on the disk, but only the database is added. The journal in the archive
    // now belongs to neither state, so its entry has to go.
    for (const char* name : {"a.db", "a.db-wal"}) put(name, mark + "in use");
    EXPECT_EQ(run('a', {{"a.db"}}), ArcDone) << failures();
    EXPECT_EQ(list(), "a.db note note-wal") << "the newer journal stays on the disk";
    std::error_code trouble;
    for (const char* name : {"a.db", "a.db-wal"})
        EXPECT_TRUE(SetFileTimes(source / name, FromUnixTime(1'000'000'000), NoTime, trouble));
    // The journal comes back at the end of the list. It is then deleted from the disk, so the next
    // run cannot compare its entry with a file.
    ASSERT_EQ(run('a', {{"a.db-wal"}}), ArcDone) << failures();
    std::filesystem::remove(source / "a.db-wal");
    EXPECT_EQ(run('a', {{"a.db"}}), ArcDone) << failures();
    EXPECT_EQ(list(), "a.db note note-wal a.db-wal") << "each was moved by a call of its own";
    std::filesystem::remove(source / "note-wal");
    put("a.db", mark + "newest");
    // The order matters: adding "note" makes the archive younger than the database, so a look at
    // the archive's time alone would pass the old journal off as a fitting one.
    for (const char* name : {"note", "a.db"}) EXPECT_EQ(run('a', {{name}}), ArcDone) << failures();
    EXPECT_EQ(list(), "a.db note note-wal") << "the archive has changed since the database has";
}

// Else a service may put its last changes into the database before their turn comes.
TEST_F(AddingToZip, ReadsTheJournalRightAfterItsDatabase) {
    for (const char* name : {"a.db", "b", "c"}) put(name, "old");
    ASSERT_EQ(run('a', {{"a.db"}, {"c"}}), ArcDone) << failures();
    for (const char* name : {"a.db", "a.db-wal", "c"}) put(name, "newer");
    EXPECT_EQ(run('a', {{"a.db"}, {"a.db-wal"}, {"b"}, {"c"}}), ArcDone) << failures();
    EXPECT_EQ(list(), "a.db a.db-wal c b");
}

// The unchanged "c.db" is only copied, so there is no place right after its reading, and its
// journal goes before all others. "b" is unchanged too, but without the mark its "b-wal" is an
// ordinary new file and goes to the end.
TEST_F(AddingToZip, ReadsAJournalFirstWhoseDatabaseIsNotReadAgain) {
    command.overwrite = Overwrite::Newer;
    const Names names = {{"a"}, {"b"}, {"b-wal"}, {"c.db"}, {"c.db-wal"}};
    put("c.db", std::string("SQLite format 3\0", 16));
    for (const char* name : {"a", "b"}) put(name, "old");
    ASSERT_EQ(run('a', {{"a"}, {"b"}, {"c.db"}}), ArcDone) << failures();
    for (const char* name : {"a", "b-wal", "c.db-wal"}) put(name, "newer");
    EXPECT_EQ(run('a', names), ArcDone) << failures();
    EXPECT_EQ(list(), "c.db-wal a b c.db b-wal") << "b is no database";
}

// Scripts delete the files that they have added.
TEST_F(AddingToZip, CountsTheFilesThatDifferFromNewerEntries) {
    command.overwrite = Overwrite::Newer;
    const auto date = [&](const char* name, int64_t seconds) {
        std::error_code trouble;
        EXPECT_TRUE(SetFileTimes(source / name, FromUnixTime(seconds), NoTime, trouble));
    };
    for (const char* name : {"a", "b", "same", "summer", "odd"}) put(name, "new");
    date("summer", 1'000'003'600);
    date("odd", 1'000'000'001);
    EXPECT_EQ(run('a', {{"a"}, {"b"}, {"same"}, {"summer"}, {"odd"}}), ArcDone) << failures();
    put("a", "another");
    // "a" and "b" are now years older than their entries and count as notNewer. "summer" is off by
    // exactly 3600 s and "odd" by 1 s, which passes for the same time, and "same" was not touched.
    // All five are skipped.
    for (const char* name : {"a", "b", "summer", "odd"}) date(name, 1'000'000'000);  // FAT disks shift and round
    EXPECT_EQ(run('a', {{"a"}, {"b"}, {"same"}, {"summer"}, {"odd"}}), ArcNothingToDo);
    EXPECT_EQ(result.skipped, 5u);
    EXPECT_EQ(result.notNewer, 2u);
}

TEST_F(AddingToLzh, ReplacesDecomposedNames) {
    replacesDecomposedNames();
}

TEST_F(AddingToZip, ReplacesDecomposedNames) {
    replacesDecomposedNames();
}

TEST_F(AddingToCab, KeepsNamesakesOfWhatCannotBeRead) {
    keepsNamesakesOfWhatCannotBeRead();
}

TEST_F(AddingToLzh, KeepsNamesakesOfWhatCannotBeRead) {
    keepsNamesakesOfWhatCannotBeRead();
}

TEST_F(AddingToZip, KeepsNamesakesOfWhatCannotBeRead) {
    keepsNamesakesOfWhatCannotBeRead();
}

TEST_F(AddingToZip, ReplacesNamesWithTheSignsOfWindows) {
    // Each file holds its own name, so the extracted text tells which spelling was stored last,
    // even under an entry that keeps the older spelling.
    const auto add = [this](const std::string& name) {
        std::filesystem::create_directories((source / name).parent_path());
        put(name, name);
        ASSERT_EQ(run('a', {{name}}), ArcDone) << failures();
    };
    add("9月～/報告～.txt");
    // With this folder gone, only one spelling is on the disk, so the other one must be the same
    // folder written differently. The report then replaces its entry, and the new file joins the
    // folder under the spelling that the archive has already.
    std::filesystem::remove_all(source / "9月～");
    for (const char* name : {"9月〜/報告〜.txt", "9月〜/図−1.txt"}) add(name);
    EXPECT_EQ(list(), "9月～/報告～.txt 9月～/図−1.txt");
    ASSERT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "9月～/報告～.txt"), "9月〜/報告〜.txt");

    add("9月〜/図－1.txt");
    EXPECT_EQ(list(), "9月～/報告～.txt 9月～/図−1.txt 9月～/図－1.txt") << "the disk has both files";
    // Now both spellings of the folder exist side by side. They can no longer be taken for one, so
    // the report gets an entry of its own instead of replacing the earlier one.
    std::filesystem::create_directory(source / "9月～");
    add("9月〜/報告〜.txt");
    EXPECT_EQ(list(), "9月～/報告～.txt 9月～/図−1.txt 9月～/図－1.txt 9月〜/報告〜.txt") << "and both folders";
}

// Without the NfdToNfc setting the two stay apart: in the second round each must replace its own
// entry and not the other's, though they look the same on the screen.
TEST_F(AddingToZip, KeepsTwoFilesWhoseNamesLookAlike) {
    const std::string names[] = {"か\u3099.txt", "が.txt"};
    for (const char* state : {"old ", "new "}) {
        for (const std::string& name : names) put(name, state + name);
        ASSERT_EQ(run('a', {{names[0]}, {names[1]}}), ArcDone) << failures();
        ASSERT_EQ(run('x'), ArcDone) << failures();
        for (const std::string& name : names) EXPECT_EQ(read(out / name), state + name);
    }
}

// As from a scanner that calls each document "scan.pdf".
TEST_F(AddingToZip, ANewerFileReplacesNoSeveralDocumentsOfItsName) {
    put("ab", "first bill");
    put("ba", "second bill");
    ASSERT_EQ(run('a', {{"ab"}, {"ba"}}), ArcDone) << failures();
    std::string bytes = read(archive);
    for (size_t at = bytes.find("ba"); at != bytes.npos; at = bytes.find("ba", at)) bytes.replace(at, 2, "ab");
    write(bytes);
    put("ab", "late bill");
    // Nothing tells which of the two documents the new file continues, so modes that ask nobody
    // must fail and leave both.
    for (const Overwrite byTime : {Overwrite::Newer, Overwrite::Changed}) {
        command.overwrite = byTime;
        EXPECT_EQ(run('a', {{"ab"}}), ArcFailed);
        EXPECT_EQ(list(), "ab ab");
    }

    // The question tells about one of them, so a second one follows.
    static int answer;
    host.overwrite = [](void*, const ZelborItem*, const ZelborItem*, char*, size_t) -> int { return ZelborYes; };
    host.message = [](void*, int, const char*, const char*, const char*, const char*) { return answer; };
    constexpr int yes = 6, no = 7;
    // "No" has to come first: it leaves both entries for the second round, whereas "yes" leaves
    // only one.
    for (const auto& [given, left] : {std::pair(no, "ab ab"), std::pair(yes, "ab")}) {
        answer = given;
        command.overwrite = Overwrite::Ask;
        run('a', {{"ab"}});
        EXPECT_EQ(list(), left);
    }
}

// An old computer's files lie beside their copies, and the archive lists both under one name.
TEST_F(AddingToZip, KnowsTwoFilesOfOneNameInTwoCodingsAgain) {
    constexpr int japanese = 932;
    // The same name twice on the disk, once in UTF-8 and once in the bytes of page 932. The names
    // in the list cannot tell the entries apart, so each file has to be matched by something more
    // than the listed name.
    const std::string fresh = "報告.txt", old = EncodeText(fresh, japanese);
    command.overwrite = Overwrite::Newer;
    for (const std::string& name : {fresh, old}) put(name, "first");
    EXPECT_EQ(run('a', {{fresh}, {old}}), ArcDone) << failures();
    EXPECT_EQ(run('a', {{fresh}, {old}}), ArcNothingToDo);
    put(old, "second");
    EXPECT_EQ(run('a', {{fresh}, {old}}), ArcDone) << failures();
    EXPECT_EQ(result.files, 1u);
    // With its twin gone, the old name must still find its own entry. Otherwise "third" would
    // replace the contents of the deleted file, which the archive alone still has.
    std::filesystem::remove(source / fresh);
    put(old, "third");
    EXPECT_EQ(run('a', {{old}}), ArcDone) << failures();
    EXPECT_EQ(list(), fresh + " " + fresh);
    command.overwrite = Overwrite::Rename;
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / fresh) + " " + read(out / "報告 (1).txt"), "first third");
}

// An old server's files. Of these names the first two could also be Shift_JIS.
TEST_F(AddingToZip, KnowsFilesWithNamesInEucAgain) {
    constexpr int eucJp = 51932;
    command.overwrite = Overwrite::Newer;
    std::vector<ArcName> names;
    for (const char* name : {"旅行の記録.txt", "家計簿2026年.txt", "お知らせ.txt", "メモ.txt"})
        names.push_back({EncodeText(name, eucJp)});
    // In each round the first run must replace all four entries, and the second must recognise
    // them all as unchanged. If a name were read in the wrong coding, its entry would be missed.
    for (const char* state : {"first", "second", "third"}) {
        for (const ArcName& name : names) put(name.path, state);
        EXPECT_EQ(run('a', names), ArcDone) << failures();
        EXPECT_EQ(run('a', names), ArcNothingToDo);
    }
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / "旅行の記録.txt"), "third");

    // Beside its copy with a name of today it is a file of its own.
    std::filesystem::remove(archive);
    source /= "写真";
    std::filesystem::create_directory(source);
    for (const std::string& name : {std::string("旅行の記録.txt"), names[0].path, names[2].path}) put(name, name);
    EXPECT_EQ(run('a', {{"旅行の記録.txt"}}), ArcDone) << failures();
    EXPECT_EQ(run('a', {names[0], names[2]}), ArcDone) << failures();
    EXPECT_EQ(list(), "旅行の記録.txt 旅行の記録.txt お知らせ.txt");
}

// In a script nobody is asked for the page of the names.
TEST_F(AddingToZip, KnowsForeignNamesByTheirFiles) {
    constexpr int western = 850;
    const std::string name = "Größenänderung.txt", other = "Übersicht.txt", stored = EncodeText(name, western);
    for (const std::string& old : {stored, EncodeText(other, western)}) put(old, "first");
    ASSERT_EQ(run('a', {{stored}, {EncodeText(other, western)}}), ArcDone) << failures();
    // On the disk are now the raw bytes as a name and the proper name. While both exist, adding
    // the raw one replaces its own entry and settles nothing about the page. In page 850 "Ü" is
    // 0x9A, which page 932 reads together with the "b" as one character, hence the odd second
    // name.
    put(stored, "as it came out without an answer");
    put(name, "second");
    EXPECT_EQ(run('a', {{stored}}), ArcDone) << failures();
    EXPECT_EQ(list(), stored + " " + "喘ersicht.txt");

    // Now only the proper name is on the disk, and it fits the first entry if that is read in page
    // 850. That settles the page for the whole archive, so "Übersicht.txt" is listed properly as
    // well, although no file of that name exists.
    for (const std::string& old : {stored, EncodeText(other, western)}) std::filesystem::remove(source / old);
    EXPECT_EQ(run('a', {{name}}), ArcDone) << failures();
    EXPECT_EQ(list(), name + " " + other);
    EXPECT_EQ(run('x'), ArcDone) << failures();
    EXPECT_EQ(read(out / name), "second");
}

// "é" has the same byte in pages 850 and 852, so "kép.txt" cannot say which one it is. "ř" differs
// between them, so the second name must keep its stored bytes until a file proves page 852.
TEST_F(AddingToZip, LeavesForeignNamesAloneOfWhichTheFilesTellTooLittle) {
    constexpr int central = 852;
    const std::string name = "kép.txt", other = "Příloha.txt",
                      stored[] = {EncodeText(name, central), EncodeText(other, central)};
    for (const std::string& old : stored) put(old, "first");
    ASSERT_EQ(run('a', {{stored[0]}, {stored[1]}}), ArcDone) << failures();
    for (const std::string& old : stored) std::filesystem::remove(source / old);
    put(name, "second");
    EXPECT_EQ(run('a', {{name}}), ArcDone) << failures();
    EXPECT_NE(read(archive).find(stored[1]), std::string::npos) << "in Western Europe that is another name";
    put(other, "second");
    EXPECT_EQ(run('a', {{other}}), ArcDone) << failures();
    // "Příloha.txt" has proved the page and replaced its entry. The old "kép.txt" is readable now,
    // too, and stands beside the one that was added while the page was still open, so the name
    // comes twice.
    EXPECT_EQ(list(), name + " " + other + " " + name);
}

TEST_F(AddingToZip, LeavesJapaneseNamesBesideAForeignOneAsTheyAre) {
    constexpr int chinese = 936;
    const std::string foreign = EncodeText("统计报告.txt", chinese);
    for (const std::string name : {"報告書.txt", "お知らせ.txt"}) {
        std::filesystem::remove(archive);
        const std::string old = EncodeText(name, 932);
        for (const std::string& one : {old, foreign}) put(one, "first");
        ASSERT_EQ(run('a', {{old}, {foreign}}), ArcDone) << failures();
        for (const std::string& one : {old, foreign}) std::filesystem::remove(source / one);
        put("统计报告.txt", "second");
        EXPECT_EQ(run('a', {{"统计报告.txt"}}), ArcDone) << failures();
        // Checks only the beginning, that is the first entry: the Chinese file must not cause the
        // Japanese name to be read in page 936. How the rest is listed is left open.
        EXPECT_EQ(list().substr(0, name.size()), name);
    }
}

// As earlier versions left it.
TEST_F(AddingToZip, ReplacesItsOwnEntryBesideAForeignOneOfThatName) {
    constexpr int western = 850;
    const std::string name = "Größenänderung.txt", foreign = EncodeText(name, western);
    for (const std::string& one : {foreign, name}) put(one, "first");
    // One run for each, so that the archive gets two entries that read the same: the foreign one
    // first, then the one in UTF-8.
    for (const std::string& one : {foreign, name}) ASSERT_EQ(run('a', {{one}}), ArcDone) << failures();
    std::filesystem::remove(source / foreign);
    put(name, "second");
    command.overwrite = Overwrite::Newer;
    EXPECT_EQ(run('a', {{name}}), ArcDone) << failures();
    EXPECT_EQ(list(), name + " " + name);
    command.overwrite = Overwrite::Rename;
    EXPECT_EQ(run('x'), ArcDone) << failures();
    // The foreign entry comes first and must still hold "first". Had the file been matched by the
    // readable name alone, it could have replaced that one and left its own entry outdated.
    EXPECT_EQ(read(out / name) + " " + read(out / "Größenänderung (1).txt"), "first second");
}
