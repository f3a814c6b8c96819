/*
 * Checks backup jobs from the outside. A test writes jobs into the presets ini, starts `kavoro` as
 * a process of its own with a request such as `-r:1`, and compares the exit code, the output and
 * the entries that `bsdtar` finds in the archive. A changed `job` reaches the program only through
 * `store`, and `printed` holds just the latest process's output, so the order of these calls
 * matters. Later tests also drive the editor and the list in this process, with scripted answers.
 * Changed profile settings are switched back at the end of a test so that they do not reach the
 * next one.
 */
#include <sys/stat.h>

#include <QDropEvent>
#include <QLineEdit>
#include <QMimeData>
#include <QTreeWidget>

#include "app/core/file_urls.h"
#include "app/core/scripted_user.h"
#include "app/presets/missing_disks.h"
#include "app/presets/preset_dialog.h"
#include "app/presets/preset_editor.h"
#include "common/archives/backup_copy.h"
#include "common/base/places.h"
#include "common/files/ini_file.h"
#include "common/files/sqlite_files.h"
#include "common/files/wide_text.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/secrets/cipher.h"
#include "common/settings/profile.h"
#include "common/testing/daytime.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

namespace {

using Names = std::vector<std::string>;
using Answers = std::deque<ScriptedUser::Answer>;

// Shared ground for the tests: a small source tree, one job that packs it, and helpers that start
// programs. `run` and `entries` both go through `tool`, so either of them replaces `printed`.
class Presets : public FolderTest {
protected:
    // Each file holds its own relative name as text: `in/a.txt` contains "a.txt". Tests count on
    // that when they extract a file and compare. `more.txt` is a folder on purpose, so that
    // patterns meet a folder that looks like a file.
    Presets() {
        for (const char* name : {"a.txt", "b.png", "sub/c.txt", "more.txt/d.txt"}) write(folder / "in" / name, name);
        job.arcName = folder / "backup.zip";
        // Joining with an empty path adds the trailing slash that marks a folder.
        job.baseFolder = folder / "";
        job.format = PresetJobOptions::Zip;
        job.files = {"in/"};
    }
    // The ini lies outside the test's folder handling here, so its jobs would otherwise still be
    // there for the next test.
    ~Presets() override { fs::remove(PresetIniPath()); }

    // Replaces the whole ini by these jobs and numbers them from 1 in the order given, so the
    // second one runs as `-r:2`. Emptying the file first matters: after three jobs, storing one
    // would leave numbers 2 and 3 behind. A failed assertion here leaves only this function, and
    // the test goes on.
    void store(const std::vector<PresetJobOptions>& jobs) {
        ASSERT_TRUE(ChangePresetIni(nullptr, [&](IniFile& file) {
            file = {};
            int number = 0;
            for (const PresetJobOptions& one : jobs) WritePresetJob(file, ++number, one);
            return true;
        }));
    }
    // A job for each of these archives in the test's folder.
    std::vector<PresetJobOptions> jobsFor(const Names& archives) {
        std::vector<PresetJobOptions> jobs(archives.size(), job);
        for (size_t at = 0; at < jobs.size(); ++at) jobs[at].arcName = folder / archives[at];
        return jobs;
    }
    // Names come in the order of the stored jobs, so comparing them checks the numbering as well
    // as the set.
    Names storedArchives() {
        Names names;
        for (const PresetJobOptions& one : ListPresetJobs(*LoadPresetIni(nullptr)))
            names.push_back(fs::path(one.arcName).filename());
        return names;
    }
    // Runs a program with empty display variables, so that it finds no screen to open windows on
    // and has to answer on the console. The output goes to `printed` and the exit code is
    // returned. A message after `<<` in a check therefore shows the latest process, which may be a
    // listing and not the backup.
    int tool(const Names& arguments, const std::string& input = {}) {
        std::error_code trouble;
        const ConsoleResult result = RunConsoleTool(
            arguments, {.input = input, .environment = {{"DISPLAY", ""}, {"WAYLAND_DISPLAY", ""}}}, trouble);
        printed = result.output;
        return result.exitCode;
    }
    // The request is passed as one argument even if it contains blanks, so "-r:1 3" reaches the
    // program unsplit.
    int run(const std::string& request, const std::string& input = {}) {
        return tool({GetProgramFolder() / "kavoro", request}, input);
    }
    // Lists the archive that `job.arcName` names at this moment, without asking the ini. Tests
    // with several jobs or with dates in the name set the field to the real path first. Folders
    // end with a slash, and the order is that of the archive, so comparisons also fix the order of
    // entries.
    std::string entries() {
        tool({"bsdtar", "tf", job.arcName});
        return printed;
    }

    // The template for the stored jobs. Changing it has no effect on runs until `store` is called,
    // but `entries` sees a new `arcName` at once.
    PresetJobOptions job;
    // Has to be looked at before the next `run`, `tool` or `entries`, each of which overwrites it.
    std::string printed;
};

}  // namespace

TEST_F(Presets, EntriesNameFilesFoldersAndPatterns) {
    const std::string whole = folder.relative_path() / "in/a.txt\n";
    const struct {
        Names files;
        bool recurses, storesFolders, hasBase;
        std::string entries;
    } cases[] = {
        {{"in/sub/", folder / "in/sub/c.txt", "in/a.txt"}, true, true, true, "in/a.txt\nin/sub/\nin/sub/c.txt\n"},
        {{"in/*.TXT"}, true, true, true, "in/a.txt\nin/more.txt/\nin/more.txt/d.txt\n"},
        {{"in"}, false, true, true, "in/\nin/a.txt\nin/b.png\nin/more.txt/\nin/sub/\n"},
        {{"in/sub", "in/*.png", "in/*.none"}, true, false, true, "b.png\nc.txt\n"},
        {{folder / "in/a.txt"}, true, true, false, whole},
        {{"*", "in/a.txt"}, false, true, true, "in/\nin/a.txt\n"},  // without the new archive itself
    };
    for (const auto& one : cases) {
        job.files = one.files;
        job.recurses = one.recurses;
        job.storesFolders = one.storesFolders;
        job.baseFolder = one.hasBase ? folder / "" : "";
        store({job});
        EXPECT_EQ(run("/r:1-hide-create"), 0);
        // With `-hide` a run without trouble says nothing.
        EXPECT_EQ(printed, "");
        EXPECT_EQ(entries(), one.entries);
    }
}

TEST_F(Presets, AMissingSourceFailsAndTheOthersAreStored) {
    LiveByDay();
    job.format = PresetJobOptions::Lzh;
    // The dot before the date does not begin an extension of the program's, so `.lzh` is added
    // behind it and the date stays.
    job.arcName = folder / "home.%today%";
    job.files = {"in/a.txt", "in/sub"};
    store({job});
    // The started program expands the date by itself, so this expansion gives the same name only
    // while both fall on the same day.
    job.arcName = ExpandNameMacros(job.arcName + ".lzh", std::time(nullptr));
    EXPECT_EQ(run("-r:1"), 0);
    EXPECT_TRUE(printed.ends_with("\n--\nBackup completed successfully.\n")) << printed;
    // The same number twice runs the job again right away, with nothing left to store.
    EXPECT_EQ(run("-r:1:1"), 0) << "nothing new is no failure";
    // An update adds the new name but keeps the entry of the old one, which is why `c.txt` and
    // `new.txt` both appear below.
    fs::rename(folder / "in/sub/c.txt", folder / "in/sub/new.txt");
    EXPECT_EQ(run("-rn:1"), 0);
    EXPECT_EQ(entries(), "in/a.txt\nin/sub/\nin/sub/c.txt\nin/sub/new.txt\n");

    fs::remove(folder / "in/a.txt");
    write(folder / "in/sub/newer.txt", "newer");
    // Two updates and one new archive, each without `in/a.txt`. The first update stores
    // `newer.txt` in spite of the failure. The second finds nothing new and must still fail. The
    // last one must leave the complete archive alone, so the same listing is expected three times.
    for (const char* request : {"-r:1", "-r:1", "-r:1-create"}) {
        EXPECT_EQ(run(request), 1);
        EXPECT_NE(printed.find("in/a.txt: "), std::string::npos) << printed;
        EXPECT_EQ(printed.find("successfully"), std::string::npos);
        EXPECT_EQ(entries(), "in/a.txt\nin/sub/\nin/sub/c.txt\nin/sub/new.txt\nin/sub/newer.txt\n") << request;
    }
    // Points `entries` at the incomplete archive that `-create` put beside the old one:
    // home.20260101.lzh becomes home.20260101 (1).lzh. Searching the last dot keeps the date in
    // front of the number.
    job.arcName.insert(job.arcName.rfind('.'), " (1)");
    EXPECT_EQ(entries(), "in/sub/\nin/sub/new.txt\nin/sub/newer.txt\n") << "an incomplete one replaces nothing";
    job.files = {"in/sub"};
    job.arcName = folder / "unmounted/backup.lzh";
    store({job});
    EXPECT_EQ(run("-r:1"), 1);
    // A missing target folder is not created: it may belong to a disk that is away, and the backup
    // would land on the wrong one.
    EXPECT_FALSE(fs::exists(folder / "unmounted"));
    // Just one job is stored, so number 2 is a failure and not an empty success.
    EXPECT_EQ(run("-r:2"), 1);
}

TEST_F(Presets, ADatabaseThatLeavesItsLastChangesOutIsTold) {
    // SQLite keeps the latest changes in the `-wal` file until it moves them into the database, so
    // a copy of the database alone can lack them. The file starts with the bytes that mark such a
    // database.
    write(folder / "in/a.db", std::string(SqliteBeginning) + "and more");
    write(folder / "in/a.db-wal", "changes");
    // The first two lists leave the `-wal` file out, the other three bring it along by a pattern,
    // by the folder, or by an entry of its own.
    for (const Names& files :
         {Names{"in/a.db"}, {"in/*.db"}, {"in/a.db*"}, {"in/a.db", "in"}, {"in/a.db", "in/*-wal"}}) {
        job.files = files;
        store({job});
        EXPECT_EQ(run("-rn:1-create"), 0);
        // Read before `entries` replaces the output. The two facts must then differ: the user is
        // told exactly when the archive lacks the changes.
        const bool isTold = printed.find("a.db-wal") != printed.npos;
        EXPECT_NE(isTold, entries().find("a.db-wal") != printed.npos) << files.back();
    }
}

TEST_F(Presets, OfTwoFilesWithOneNameTheFirstStaysEveryNight) {
    // Without folders both entries come down to the name `a.txt`.
    job.storesFolders = false;
    job.files = {"in/a.txt", "in/sub/a.txt"};
    for (const auto format : {PresetJobOptions::Zip, PresetJobOptions::Lzh}) {
        job.format = format;
        job.arcName = folder / ("names" + job.extension());
        store({job});
        write(folder / "in/sub/a.txt", "another file");
        // The second file is an hour newer than the first. An update that went by time alone would
        // put it in the first one's place, on the first night or the second.
        fs::last_write_time(folder / "in/sub/a.txt", fs::file_time_type::clock::now() + std::chrono::hours(1));
        for (int night = 0; night < 2; ++night) {
            EXPECT_EQ(run("-r:1"), 1) << job.arcName;
            EXPECT_NE(printed.find("in/sub/a.txt: "), std::string::npos) << printed;
            // Extracts everything to the output, so "a.txt" alone proves that there is one entry
            // and that it has the first file's text.
            tool({"bsdtar", "xOf", job.arcName});
            EXPECT_EQ(printed, "a.txt");
        }
    }
}

TEST_F(Presets, AFormerVersionThatWasPutBackIsStored) {
    for (const auto format : {PresetJobOptions::Zip, PresetJobOptions::Lzh}) {
        job.format = format;
        job.arcName = folder / ("former" + job.extension());
        store({job});
        write(folder / "in/a.txt", "newer");
        EXPECT_EQ(run("-r:1"), 0) << printed;
        const auto yesterday = fs::file_time_type::clock::now() - std::chrono::hours(24);
        // "older" is older than the stored "newer", so looking for later times is not enough. "of
        // the same time" then has the same time as the stored "older" and differs from it in size,
        // 16 bytes against 5.
        for (const std::string text : {"older", "of the same time"}) {
            write(folder / "in/a.txt", text);
            fs::last_write_time(folder / "in/a.txt", yesterday);
            EXPECT_EQ(run("-r:1"), 0) << printed;
            tool({"bsdtar", "xOf", job.arcName, "in/a.txt"});
            EXPECT_EQ(printed, text);
        }
        // Without a change in between, the file must not be stored again, although it is older
        // than the archive.
        EXPECT_EQ(run("-r:1"), 0) << printed;
        EXPECT_EQ(printed.find("a.txt"), std::string::npos) << printed;
    }
}

// Both versions were there before the archive, so only the link can tell.
TEST_F(Presets, AnotherVersionToWhichALinkLeadsIsStored) {
    const fs::path former = folder / "versions/1", newer = folder / "versions/2", link = folder / "in/current";
    const auto yesterday = fs::file_time_type::clock::now() - std::chrono::hours(24);
    write(former / "older.txt", "former");
    write(former / "same time.txt", "former");
    for (const auto& file : fs::directory_iterator(former)) fs::last_write_time(file, yesterday);
    write(newer / "older.txt", "newer version");
    // Archives keep times in steps.
    fs::last_write_time(newer / "older.txt", fs::last_write_time(newer / "older.txt") + std::chrono::microseconds(1));
    // With its full stop this text has six bytes like "former", and the times are made equal
    // below, so neither size nor time can tell the two versions apart.
    write(newer / "same time.txt", "newer.");
    fs::last_write_time(newer / "same time.txt", yesterday);

    // As a web server's folder, which leads on through the link that changes.
    fs::create_directory_symlink("in/current", folder / "site");
    // The changing link is reached in two ways: as an entry of the job, and on the way to the base
    // folder, where no entry name shows it.
    const struct {
        PresetJobOptions::Format format;
        fs::path base;
        std::string file;
    } jobs[] = {{PresetJobOptions::Zip, folder, "in/current"}, {PresetJobOptions::Lzh, folder / "site", "*"}};
    for (const auto& one : jobs) {
        job.format = one.format;
        job.baseFolder = one.base / "";
        job.files = {one.file};
        job.arcName = folder / ("versions" + job.extension());
        store({job});
        fs::remove(link);
        fs::create_directory_symlink(newer, link);
        EXPECT_EQ(run("-r:1"), 0) << printed;
        struct stat there {
        }, archive{};
        // The link has to be newer than the archive, or nothing would show that it changed. It is
        // made again while both times lie in the same second and the link's fraction is not later:
        // with the archive at 10.500, a link at 10.500 is repeated, while 10.504 or 11.000 will
        // do. `lstat` reads the link's own time; `stat` would follow it to the old folder.
        do {  // the disk's clock goes in steps
            fs::remove(link);
            fs::create_directory_symlink(former, link);
            ASSERT_TRUE(lstat(link.c_str(), &there) == 0 && stat(job.arcName.c_str(), &archive) == 0);
        } while (there.st_ctim.tv_sec == archive.st_mtim.tv_sec && there.st_ctim.tv_nsec <= archive.st_mtim.tv_nsec);
        EXPECT_EQ(run("-r:1"), 0) << printed;
        tool({"bsdtar", "xOf", job.arcName});
        // Both files must come from the former version, whose texts stand one after the other in
        // the output.
        EXPECT_EQ(printed, "formerformer") << job.arcName;
    }
}

TEST_F(Presets, AChangeThatLeavesSizeAndTimeIsStored) {
    const auto now = fs::file_time_type::clock::now(), yesterday = now - std::chrono::hours(24);
    for (const auto format : {PresetJobOptions::Zip, PresetJobOptions::Lzh}) {
        job.format = format;
        job.arcName = folder / ("container" + job.extension());
        store({job});
        // Both texts have six bytes.
        for (const std::string text : {"before", "behind"}) {
            write(folder / "in/a.txt", text);
            // Both versions get the same modification time. Setting it counts as a change of the
            // file's status, so the system's change time still moves on and is the trace that is
            // left.
            fs::last_write_time(folder / "in/a.txt", yesterday);
            EXPECT_EQ(run("-r:1"), 0) << printed;
            tool({"bsdtar", "xOf", job.arcName, "in/a.txt"});
            EXPECT_EQ(printed, text);
            // Moves the archive's time an hour back, so that the next edit clearly comes after it
            // even on a disk with coarse times.
            fs::last_write_time(job.arcName, now - std::chrono::hours(1));  // disks tell times in steps
        }
    }
}

// Its time is then older than the last change of files that were copied here with theirs.
TEST_F(Presets, AnArchiveWithAnOlderTimeGetsNothingTwice) {
    job.format = PresetJobOptions::Lzh;
    job.arcName = folder / "backup.lzh";
    store({job});
    const auto yesterday = fs::file_time_type::clock::now() - std::chrono::hours(24);
    for (const auto& file : fs::recursive_directory_iterator(folder / "in")) fs::last_write_time(file, yesterday);
    // The iterator above yields what is inside `in`, but not `in` itself.
    fs::last_write_time(folder / "in", yesterday);
    WriteProfileString({"Option", "UserCompressOption"}, "-t1 ");
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_EQ(run("-r:1"), 0) << printed;
    // The files' status changed after the time that the archive now bears. That alone must not
    // make the second run store them again.
    EXPECT_EQ(printed.find("a.txt"), printed.npos) << printed;
    DeleteProfileValue({"Option", "UserCompressOption"});
}

TEST_F(Presets, EditsAreStoredAlsoAfterTheClockWasAhead) {
    for (const auto format : {PresetJobOptions::Zip, PresetJobOptions::Lzh}) {
        job.format = format;
        job.arcName = folder / ("clock" + job.extension());
        store({job});
        // The stored entry gets a time one year ahead. The edit below brings the file back to the
        // present, so it looks much older than the entry and has to be stored all the same.
        fs::last_write_time(folder / "in/a.txt", fs::file_time_type::clock::now() + std::chrono::hours(24 * 365));
        EXPECT_EQ(run("-r:1"), 0) << printed;
        write(folder / "in/a.txt", "edited with the right time");
        EXPECT_EQ(run("-r:1"), 0) << printed;
        tool({"bsdtar", "xOf", job.arcName, "in/a.txt"});
        EXPECT_EQ(printed, "edited with the right time");
    }
}

TEST_F(Presets, WhatWasEditedInTheArchiveStays) {
    store({job});
    EXPECT_EQ(run("-r:1"), 0) << printed;
    write(folder / "edited/in/a.txt", "edited");
    // One minute ahead makes the archive's version clearly newer than the file on the disk, also
    // with zip's steps of two seconds.
    fs::last_write_time(folder / "edited/in/a.txt", fs::file_time_type::clock::now() + std::chrono::minutes(1));
    // `zip` starts inside `edited` so that the name is exactly `in/a.txt` and the existing entry
    // is replaced. With a longer path it would add a second one.
    tool({"sh", "-c", "cd '" + (folder / "edited").string() + "' && zip -q ../backup.zip in/a.txt"});
    EXPECT_EQ(run("-r:1-hide"), 0) << printed;
    // Even with `-hide` the run mentions one file, the one whose newer version in the archive was
    // kept.
    EXPECT_NE(printed.find("1 個のファイルは"), std::string::npos) << printed;
    tool({"bsdtar", "xOf", job.arcName, "in/a.txt"});
    EXPECT_EQ(printed, "edited");
}

TEST_F(Presets, AFileFromBeforeDosIsStoredOnce) {
    constexpr Setting exactTimes("Zip32", "SetExtraTime");
    // The DOS times in a zip start in 1980, so they cannot hold the 1970 set below. The stored
    // time then differs from the file's for good, and a plain comparison would store the file at
    // every run.
    WriteProfileInt(exactTimes, 0);
    tool({"touch", "-d", "1970-01-01", folder / "in/a.txt"});
    store({job});
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_EQ(printed.find("a.txt"), std::string::npos) << printed;
    DeleteProfileValue(exactTimes);
}

TEST_F(Presets, ThePasswordIsAskedForOnceAndKeptWithTheUsersKey) {
    job.crypt = PresetJobOptions::AsSettings;
    store({job});
    // There is no password in the settings' job and none on the input, so the run must fail and
    // leave no unencrypted archive behind.
    EXPECT_EQ(run("-r:1-hide"), 1);
    EXPECT_FALSE(fs::exists(job.arcName));
    EXPECT_EQ(run("-r:1-hide", "secret\n"), 0) << printed;
    // Gets no input: the password given to the run before has to come from the stored job.
    EXPECT_EQ(run("-r:1-hide-create"), 0) << printed;
    EXPECT_EQ(tool({"7z", "t", "-psecret", job.arcName}), 0);
    // The wrong password has to fail as well, since `7z` would also accept "secret" for an archive
    // that is not encrypted.
    EXPECT_NE(tool({"7z", "t", "-pother", job.arcName}), 0);

    // The run itself has changed the stored job: `AsSettings` has become a fixed method, and the
    // password stands there as text made from an encrypted block.
    const PresetJobOptions kept = ReadPresetJob(*LoadPresetIni(nullptr), 1);
    EXPECT_EQ(kept.crypt, PresetJobOptions::Aes256);
    ASSERT_TRUE(BlockFromText(kept.pass));
    // The kept password must not open with the key from the profile's `BuiltInCipherKey`; it
    // depends on the user's own.
    EXPECT_FALSE(CallCryptAes(GetProfileString({"Option", "BuiltInCipherKey"}), *BlockFromText(kept.pass)));
}

TEST_F(Presets, AnArchiveFromBeforeItsJobWasToEncryptIsEncryptedAsAWhole) {
    store({job});
    EXPECT_EQ(run("-r:1-hide"), 0) << printed;
    job.crypt = PresetJobOptions::Aes256;
    store({job});
    write(folder / "in/new.txt", "new");
    for (int night = 0; night < 2; ++night) {
        EXPECT_EQ(run("-r:1", "secret\n"), 0) << printed;
        EXPECT_TRUE(printed.ends_with("\n--\nBackup completed successfully.\n")) << printed;
        EXPECT_EQ(tool({"7z", "t", "-psecret", job.arcName}), 0) << printed;
        // Tests `in/a.txt` by itself: it has not changed since it was stored without a password.
        // An update that encrypted just `new.txt` would let this one pass with any password.
        EXPECT_NE(tool({"7z", "t", "-pother", job.arcName, "in/a.txt"}), 0) << printed;
    }
}

TEST_F(Presets, AnEmptyFolderIsNoBackup) {
    LiveByDay();
    for (const bool storesFolders : {false, true}) {
        job.storesFolders = storesFolders;
        store({job});
        // The round before has emptied the folder, so the file is written again to get an archive
        // worth keeping.
        write(folder / "in/a.txt", "a.txt");
        EXPECT_EQ(run("-r:1-hide-create"), 0) << printed;
        const std::string before = entries();
        fs::remove_all(folder / "in");
        fs::create_directory(folder / "in");
        EXPECT_EQ(run("-r:1"), 0) << "the user has emptied it, and the archive is up to date: " << printed;
        EXPECT_EQ(entries(), before);
        // A new archive would hold nothing, or just the name of the folder. Neither may replace
        // the one with the files.
        EXPECT_EQ(run("-r:1-create"), 1);
        EXPECT_EQ(entries(), before);
    }
    // No archive with today's name exists yet, so even an update would have to make an empty one.
    // `storesFolders` is still true from the last round: the entry of a folder alone does not
    // count as a backup.
    job.arcName = folder / "%today%.zip";
    store({job});
    EXPECT_EQ(run("-r:1"), 1) << "an archive for each day";
    EXPECT_FALSE(fs::exists(ExpandNameMacros(job.arcName, std::time(nullptr))));
}

TEST_F(Presets, ADiskThatIsNotMountedKeepsItsLastBackup) {
    const fs::path mounted = folder / "mounted/disk", bare = folder / "bare/disk", place = folder / "place";
    // Swaps what lies at `place`, as mounting and unmounting do: `place/disk` is either the folder
    // with the photo or the empty one beneath. `remove` takes just the link, not its target.
    const auto lead = [&](const char* to) {
        fs::remove(place);
        fs::create_directory_symlink(to, place);
    };
    fs::create_directories(bare);
    write(mounted / "photos/trip.jpg", "trip");
    // An hour ahead puts the photo's time after the last change of the bare folder. That empty
    // folder then cannot have been emptied since the photo was there, so it must be a disk that is
    // away.
    fs::last_write_time(mounted / "photos/trip.jpg", fs::file_time_type::clock::now() + std::chrono::hours(1));
    lead("mounted");
    job.files = {"in/a.txt", "place/disk/"};
    // `ofDisk` keeps the archive name of `job`, so `-r:2` updates the archive that job 1 has made.
    // `inDisk` has the disk as its base folder and finds its files by a pattern, so no entry names
    // the disk.
    PresetJobOptions ofDisk = job, inDisk = job;
    ofDisk.files = {"place/disk/"};
    inDisk.baseFolder = place / "disk/";
    inDisk.files = {"*"};
    inDisk.arcName = folder / "disk.zip";
    store({job, ofDisk, inDisk});
    EXPECT_EQ(run("-r:1:3-create"), 0) << printed;
    const std::string whole = entries();
    lead("bare");
    EXPECT_EQ(run("-r:1-create"), 1);
    EXPECT_NE(printed.find(place / "disk: "), std::string::npos) << printed;
    EXPECT_EQ(entries(), whole);
    EXPECT_EQ(run("-r:1"), 1) << "an update loses nothing, but lacks what is new there";
    EXPECT_EQ(run("-r:2"), 1) << "nothing else is new, either";
    EXPECT_EQ(run("-r:3"), 1) << "the base folder is the disk's";
    EXPECT_EQ(entries(), whole);

    // A file in the folder shows that it is in use without the disk, so the new archive may
    // replace the one with the photo.
    write(bare / "new.jpg", "new");
    EXPECT_EQ(run("-r:1-create"), 0) << printed;
    fs::remove(bare / "new.jpg");
    // As a program does that makes this folder like one on another computer.
    fs::last_write_time(bare, fs::file_time_type::clock::now() - std::chrono::hours(1));
    EXPECT_EQ(run("-r:1-create"), 0) << "the user has emptied it: " << printed;
    EXPECT_EQ(entries(), "in/a.txt\nplace/disk/\n");
    EXPECT_EQ(run("-r:1-create"), 0) << "it was empty already: " << printed;

    // Now the job names the folder above. The bare folder is made anew and the photo is dated
    // ahead again, so the times look as they did when the disk was missed. The run still succeeds,
    // because an empty folder that the job does not name itself is ordinary.
    job.files = {"in/a.txt", "place/"};
    store({job});
    fs::remove_all(bare);
    fs::create_directory(bare);
    lead("mounted");
    fs::last_write_time(mounted / "photos/trip.jpg", fs::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_EQ(run("-r:1-create"), 0) << printed;
    lead("bare");
    EXPECT_EQ(run("-r:1-create"), 0) << "the job does not name this folder: " << printed;
}

TEST_F(Presets, WhatLinksToAMissingDiskHaveBroughtStays) {
    LiveByDay();
    const fs::path disk = folder / "disk";
    write(disk / "letters/a.txt", "letter");
    write(disk / "passwords", "secret");
    fs::create_directory_symlink(disk / "letters", folder / "in/letters");
    fs::create_symlink(disk / "passwords", folder / "in/passwords");
    fs::create_symlink("nowhere", folder / "in/lock");  // as browsers have them
    PresetJobOptions named = job, daily = job;
    named.arcName = folder / "named.zip";
    named.files = {"in/a.txt", "in/letters/"};
    daily.arcName = folder / "%today%.zip";
    store({job, named, daily});
    EXPECT_EQ(run("-r:1:2:3"), 0) << printed;
    EXPECT_EQ(run("-r:1:2:3-create"), 0) << printed;
    const std::string whole = entries(), today = ExpandNameMacros(daily.arcName, std::time(nullptr));
    // Today's archive becomes one of an earlier day. Job 3 has to find it by the pattern of its
    // name to know what the links once brought.
    fs::rename(today, folder / "20200105.zip");

    // The disk's place stays as an empty folder, and the links into it lead nowhere.
    fs::rename(disk, folder / "away");
    fs::create_directory(disk);
    write(folder / "in/new.txt", "new");
    // Job 3 runs twice because the first run may leave an archive with today's name. That one has
    // nothing from the disk and must not make the second run believe that nothing is missing.
    // `in/lock` never led anywhere and is not reported.
    for (const char* request : {"-r:1-create", "-r:2", "-r:2-create", "-r:3", "-r:3"}) {
        EXPECT_EQ(run(request), 1) << request;
        EXPECT_NE(printed.find("in/letters: "), printed.npos) << printed;
        EXPECT_EQ(printed.find("in/lock: "), printed.npos) << printed;
        EXPECT_EQ(entries(), whole);
    }
    EXPECT_EQ(run("-r:1"), 1) << printed;
    EXPECT_EQ(printed.find("in/passwords: "), printed.rfind("in/passwords: ")) << "told once: " << printed;
    EXPECT_NE(entries().find("in/new.txt\n"), std::string::npos) << "the others are stored";
    tool({"bsdtar", "xOf", job.arcName, "in/passwords"});
    EXPECT_EQ(printed, "secret");

    // Renaming onto `disk` works because that folder is still empty.
    fs::rename(folder / "away", disk);
    EXPECT_EQ(run("-r:1:2:3-create"), 0) << printed;
}

TEST_F(Presets, ALinkToWhatWasDeletedIsNoFailure) {
    write(folder / "programs/one", "one");
    write(folder / "programs/two/run", "two");
    // Keeps `programs` from being empty after the deletions below. A folder with other files in it
    // is there, so what its links miss was deleted.
    write(folder / "programs/other", "other");
    const fs::path shared = folder / "gvfs/smb-share:server=nas/plan";  // the share stays open
    write(shared, "plan");
    fs::create_symlink(shared, folder / "in/plan");
    fs::create_symlink(folder / "programs/one", folder / "in/one");
    fs::create_symlink(folder / "programs/two/run", folder / "in/two");
    fs::create_directory_symlink(folder / "programs/two", folder / "in/both");
    store({job});
    EXPECT_EQ(run("-r:1"), 0) << printed;
    fs::remove(shared);
    fs::remove(folder / "programs/one");
    fs::remove_all(folder / "programs/two");
    // The targets are gone but the folders around them can be reached, so this is no failure, and
    // the update keeps the old entries.
    EXPECT_EQ(run("-r:1"), 0) << printed;
    tool({"bsdtar", "xOf", job.arcName, "in/one"});
    EXPECT_EQ(printed, "one") << "as other files that are gone";
    EXPECT_EQ(run("-r:1-create"), 0) << printed;
}

TEST_F(Presets, WhatALinkCannotReachNowWasNotDeleted) {
    const auto now = fs::file_time_type::clock::now();
    const fs::path share = folder / "gvfs/smb-share:server=nas", locked = folder / "locked", disk = folder / "disk";
    write(folder / "gvfs/smb-share:server=other/a.txt", "other");
    // Three ways to lose a target: a share that is closed while another stays open, a path that
    // gives an error, and a folder on a disk whose place is empty.
    for (const fs::path& target : {share, locked, disk / "docs"}) {
        write(target / "a.txt", "only here");
        // `disk` exists from the third round on, when `write` has created it. The file is dated an
        // hour ahead there and the empty folder is set back to `now` below, so the folder does not
        // look emptied after the file was stored.
        if (fs::exists(disk)) fs::last_write_time(target / "a.txt", now + std::chrono::hours(1));
        fs::create_directory_symlink(target, folder / "in/link");
        store({job});
        EXPECT_EQ(run("-r:1-create"), 0) << printed;
        const std::string whole = entries();
        fs::remove_all(target);
        // A link to itself cannot be resolved, whoever asks. Such an error says nothing about
        // whether the target was deleted.
        if (target == locked) fs::create_symlink(locked, locked);  // an error that root gets, too
        if (fs::exists(disk)) fs::last_write_time(disk, now);      // its place has once held a file by mistake
        for (const char* request : {"-r:1", "-r:1-create"}) EXPECT_EQ(run(request), 1) << request << " " << target;
        EXPECT_EQ(entries(), whole);
        // Makes room for the link to the next target.
        fs::remove(folder / "in/link");
    }
}

TEST_F(Presets, AnArchiveForEachDayAlsoMissesADiskThatIsNotMounted) {
    LiveByDay();
    const fs::path place = folder / "place";
    job.arcName = folder / "week %today%.zip";
    job.files = {"in/a.txt", "place/"};
    store({job});
    fs::create_directory(place);
    fs::create_directory(folder / "disk");
    write(folder / "disk/scan.jpg", "scan");
    fs::last_write_time(folder / "disk/scan.jpg", fs::file_time_type::clock::now() + std::chrono::hours(1));
    // The empty folder goes aside and the full one takes its place, like a disk that is mounted.
    // The renames further down undo this.
    fs::rename(place, folder / "bare");
    fs::rename(folder / "disk", place);
    EXPECT_EQ(run("-r:1-create"), 0) << printed;
    fs::rename(ExpandNameMacros(job.arcName, std::time(nullptr)), folder / "week 20200105.zip");
    fs::rename(place, folder / "disk");
    fs::rename(folder / "bare", place);
    // The second run meets the archive without the disk that the first one left, and must not take
    // it for the usual state.
    for (const char* week : {"the first", "the second"}) {
        EXPECT_EQ(run("-r:1-create"), 1) << week << " without the disk: " << printed;
        EXPECT_NE(printed.find(place.native() + ": "), std::string::npos) << printed;
    }
    // The newest former archive, 20200112, now lacks the disk, and just 20200105 has the scan.
    // Looking at the latest archive alone would miss it.
    fs::rename(ExpandNameMacros(job.arcName, std::time(nullptr)), folder / "week 20200112.zip");
    EXPECT_EQ(run("-r:1-create"), 1) << "only the oldest archive has something from the disk: " << printed;
}

TEST_F(Presets, AnEmptyFolderOnWhichADiskShouldBeIsMissing) {
    const std::string disk = folder / "in/sub", table = folder / "fstab";
    store({job});
    EXPECT_EQ(run("-r:1-hide"), 0) << printed;
    fs::remove(folder / "in/sub/c.txt");
    // Lists the folder as a mount point in a table of the test's own. `nofail` lets a system start
    // without the disk, which is how such an empty folder comes about.
    write(table, "LABEL=data " + disk + " ext4 nofail 0 2\n");
    // Three conditions meet: the folder is empty, the table expects a disk there, and the former
    // archive has something from it. Without an archive the folder is reported only if the job
    // names it, as the last check shows.
    EXPECT_EQ(ItemsWithoutTheirDisk(job, {}, job.arcName, table.c_str()), Names{disk});
    EXPECT_EQ(ItemsWithoutTheirDisk(job, {}, "", table.c_str()), Names{}) << "it never had anything for the backup";
    job.files = {"in/sub/"};
    EXPECT_EQ(ItemsWithoutTheirDisk(job, {}, "", table.c_str()), Names{disk}) << "the job wants just this one";
}

// An unmounted share leaves an empty folder, and its backups would stay on the computer itself.
TEST_F(Presets, AnArchiveIsNotWrittenWhereItsDiskIsNotMounted) {
    const fs::path share = folder / "share";
    fs::create_directory(share);
    job.arcName = share / "%today%.zip";
    // Notes in the job that the archive belongs on a disk at this place. While the folder is empty
    // the run must stop before it writes anything there.
    job.disk = share;
    store({job});
    EXPECT_EQ(run("-r:1-hide"), 1) << printed;
    EXPECT_NE(printed.find(GetText(Str::DeviceNotReady)), printed.npos) << printed;
    EXPECT_TRUE(fs::is_empty(share));

    CTeikeiList editor(nullptr, job);
    // Saving the job while the folder is empty must not drop the note about the disk. The second
    // press differs just by the file that lies there by then, and after it the folder is accepted
    // as it is.
    Press(&editor, CTeikeiList::Update);
    EXPECT_EQ(run("-r:1-hide"), 1) << "the user has changed the job while the disk was away: " << printed;
    write(share / "last year.zip", "in use without the disk");
    Press(&editor, CTeikeiList::Update);
    EXPECT_EQ(run("-r:1-hide"), 0) << printed;
}

TEST_F(Presets, AFolderThatWasEmptiedMayBeEmptyInANewArchive) {
    job.files = {"in/", "in/more.txt/"};
    store({job});
    EXPECT_EQ(run("-r:1"), 0) << printed;
    fs::remove(folder / "in/sub/c.txt");
    fs::remove_all(folder / "in/more.txt");
    // The folder is empty, but it was made after `d.txt` was stored, so it counts as emptied and
    // not as a disk that is away.
    fs::create_directory(folder / "in/more.txt");  // as programs do with their caches
    write(folder / "in/new.txt", "new");
    EXPECT_EQ(run("-r:1"), 0) << "the update keeps what was deleted: " << printed;
    EXPECT_EQ(run("-r:1-create"), 0) << printed;
    // `in/more.txt/` appears once although two entries of the job lead to it.
    EXPECT_EQ(entries(), "in/\nin/a.txt\nin/b.png\nin/more.txt/\nin/new.txt\nin/sub/\n");
}

TEST_F(Presets, AnArchiveThatIsMadeAnewIsBackedUpLikeAnUpdatedOne) {
    store({job});
    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, (folder / "backups").native());
    for (const char* request : {"-r:1-create", "-r:1", "-r:1-create"}) {
        const std::string before = fs::exists(job.arcName) ? read(job.arcName) : "";
        // The text differs in each round because it contains the request and the former archive's
        // bytes. Otherwise the update in the middle would find nothing to do and make no backup
        // copy.
        write(folder / "in/a.txt", request + before);
        EXPECT_EQ(run(request), 0) << printed;
        // The copy must be the former archive byte for byte. The first round has no former one to
        // compare.
        EXPECT_EQ(before, before.empty() ? "" : read(folder / "backups/backup.zip.bak"));
    }
    DeleteProfileValue({"Folders", "Backup"});
    DeleteProfileValue({"Option", "Backup"});
}

// The date may have been set for another archive, months ago.
TEST_F(Presets, AnArchiveWithOldFilesIsNotReplacedByOneWithoutThem) {
    store({job});
    const fs::file_time_type yesterday = fs::file_time_type::clock::now() - std::chrono::hours(24);
    fs::last_write_time(folder / "in/a.txt", yesterday);
    EXPECT_EQ(run("-r:1-create"), 0) << printed;
    const std::string whole = entries();
    WriteProfileInt({"Option", "NewerOnly"}, 1);
    // The limit lies an hour back: `in/a.txt` from yesterday falls behind it, while the other
    // files were written just now. A new archive would lack `in/a.txt`, so it is put beside the
    // old one.
    WriteProfileInt({"Option", "NewerTime"}, time(nullptr) - 3600);
    EXPECT_NE(run("-r:1-create"), 0);
    EXPECT_EQ(entries(), whole);
    EXPECT_TRUE(fs::exists(folder / "backup (1).zip")) << printed;
    // Makes the smaller archive the current one. The next run leaves out the same file, but
    // nothing is lost by it any more, so it may replace the archive.
    fs::rename(folder / "backup (1).zip", job.arcName);
    EXPECT_EQ(run("-r:1-create"), 0) << "which has none of them: " << printed;
    WriteProfileInt({"Option", "NewerOnly"}, 0);
}

TEST_F(Presets, NumbersThatAreNotBehindColonsRunNoJob) {
    store(jobsFor({"1.zip", "2.zip", "3.zip"}));
    // 2 stands for a request that cannot be read, unlike the 1 of a job that fails. Running job 1
    // and quietly dropping the rest would look like a success.
    for (const char* request : {"-r:1-3", "-r:1,3", "-r:1 3"}) EXPECT_EQ(run(request), 2) << request;
    EXPECT_FALSE(fs::exists(folder / "1.zip"));
    EXPECT_EQ(run("-r:1:3 -n"), 0) << printed;
    EXPECT_TRUE(fs::exists(folder / "1.zip") && fs::exists(folder / "3.zip"));
}

TEST_F(Presets, LinksThatTheJobNamesAreFollowedAlsoWhereLinksAreKept) {
    fs::create_directory_symlink("in", folder / "documents");
    fs::create_directory_symlink("sub", folder / "in/link");
    job.files = {"documents/", "in/", "in/link/"};
    store({job});
    // With this setting a link found inside a folder is stored as a link. One that the job names
    // itself is followed, since the user asked for its content.
    WriteProfileInt({"Zip32", "Symlnk"}, 1);
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_EQ(run("-r:1"), 0) << printed;
    DeleteProfileValue({"Zip32", "Symlnk"});
    const std::string names = entries();
    // `documents/link` has no slash and is the link itself, found on the way. `in/link/c.txt` lies
    // behind the same link, but there the job names it.
    for (const char* name : {"documents/sub/c.txt\n", "documents/link\n", "in/link/c.txt\n"})
        EXPECT_NE(names.find(name), std::string::npos) << names;
}

TEST_F(Presets, AFolderIsStoredWhereAFileOrALinkWasButNotTheOtherWayRound) {
    // Shortens the listings below.
    for (const char* name : {"b.png", "more.txt"}) fs::remove_all(folder / "in" / name);
    fs::create_directory_symlink("sub", folder / "in/link");
    WriteProfileInt({"Zip32", "Symlnk"}, 1);
    store({job});
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_EQ(entries(), "in/\nin/a.txt\nin/link\nin/sub/\nin/sub/c.txt\n");
    // Now the job names the link, so its content is wanted, and `in/link/c.txt` has to take the
    // place of the stored link.
    job.files = {"in/", "in/link/"};
    store({job});
    fs::remove(folder / "in/a.txt");
    // An empty folder stands where the archive has a file. Replacing the entry would gain nothing
    // and lose the text, so the run fails until the folder has something in it.
    fs::create_directory(folder / "in/a.txt");
    EXPECT_EQ(run("-r:1"), 1);
    EXPECT_NE(entries().find("in/a.txt\n"), std::string::npos) << "only the archive still has the file";
    write(folder / "in/a.txt/inside", "new");
    // What took another entry's place stands at the end. The second night must give the same list,
    // without doubles.
    const std::string known = "in/\nin/sub/\nin/sub/c.txt\nin/link/c.txt\nin/a.txt/\nin/a.txt/inside\n";
    for (int night = 0; night < 2; ++night) {
        EXPECT_EQ(run("-r:1"), 0) << printed;
        EXPECT_EQ(entries(), known);
    }
    fs::remove_all(folder / "in/a.txt");
    write(folder / "in/a.txt", "a file again");
    EXPECT_EQ(run("-r:1"), 1);
    EXPECT_EQ(entries(), known) << "the former files may be nowhere else";
    DeleteProfileValue({"Zip32", "Symlnk"});
}

TEST_F(Presets, ArchivesOfOtherDaysStayOut) {
    LiveByDay();
    job.arcName = folder / "in/sub/backup (%today% %nowtime%).lzh";  // the extension becomes that of the format
    store({job});
    // The first name fits the pattern, with eight digits for the date and six for the time, and
    // counts as an archive of this job. `2026122a` has a letter in the date and `backup.zip` has
    // no date, so both are the user's files and are packed.
    const std::string earlier = "backup (20261227 235959).zip",
                      others[] = {"backup (2026122a 235959).zip", "backup.zip"};
    write(folder / "in/sub" / earlier, "earlier");
    for (const std::string& name : others) write(folder / "in/sub" / name, "the user's own");
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_EQ(printed.find(earlier), std::string::npos) << printed;
    for (const std::string& name : others) EXPECT_NE(printed.find(name), std::string::npos) << printed;

    job.arcName = folder / "in/sub/%today%.zip";
    store({job});
    EXPECT_EQ(run("-r:1"), 0) << printed;
    fs::rename(ExpandNameMacros(job.arcName, std::time(nullptr)), folder / "in/sub/20240229.zip");
    // Both archives have names that fit `%today%`, so their content decides. `sub/c.txt` is what
    // this job would have stored with `in` as its base folder. The bare `a.txt` does not pass for
    // the job's work.
    tool({"bsdtar", "caf", folder / "in/sub/20240401.zip", "-C", folder / "in", "a.txt"});
    tool({"bsdtar", "caf", folder / "in/sub/20240302.zip", "-C", folder / "in", "sub/c.txt"});
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_EQ(printed.find("20240229.zip"), std::string::npos) << printed;
    EXPECT_EQ(printed.find("20240302.zip"), std::string::npos) << "from when the base folder was another: " << printed;
    EXPECT_NE(printed.find("20240401.zip"), std::string::npos) << "the user's own: " << printed;

    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, (folder / "in").native());
    std::error_code reason;
    EXPECT_TRUE(MakeBackupCopy(folder / "in/sub/20240229.zip", reason)) << reason.message();
    DeleteProfileValue({"Option", "Backup"});
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_TRUE(fs::exists(folder / "in/20240229.zip.bak"));
    EXPECT_EQ(printed.find("20240229.zip.bak"), std::string::npos) << printed;
    // Under its new name the copy no longer belongs to an archive of the job, so it is packed like
    // other files.
    fs::rename(folder / "in/20240229.zip.bak", folder / "in/before the move.zip.bak");
    EXPECT_EQ(run("-r:1"), 0) << printed;
    EXPECT_NE(printed.find("before the move.zip.bak"), std::string::npos) << "kept by the user: " << printed;
    DeleteProfileValue({"Folders", "Backup"});

    job.arcName = folder / "in/sub/whole.zip";
    // `stick/` does not exist yet, so each run fails and leaves numbered archives beside the
    // job's. They lie inside the packed folder and would be packed night after night. The one with
    // the number 7 has the same kind of name but was made by hand, and has to stay in.
    job.files = {"in/", "stick/"};
    store({job});
    tool({"bsdtar", "caf", folder / "in/sub/whole (7).zip", "-C", folder / "in", "a.txt"});
    for (int night = 0; night < 3; ++night) EXPECT_EQ(run("-r:1-create"), 1);
    EXPECT_TRUE(fs::exists(folder / "in/sub/whole (2).zip"));
    write(folder / "stick/s.txt", "s");
    for (int night = 0; night < 2; ++night) EXPECT_EQ(run("-r:1-create"), 0) << printed;
    EXPECT_EQ(printed.find("whole (1).zip"), std::string::npos) << printed;
    EXPECT_NE(printed.find("whole (7).zip"), std::string::npos) << "the user's own: " << printed;

    // The archives now lie directly in the base folder, so they have no folder name in front by
    // which to recognise them. `lost.txt` is missing and makes the runs fail again.
    job.baseFolder = folder / "in/sub/";  // which has no name in the archive
    job.files = {"*", "lost.txt"};
    store({job});
    for (int night = 0; night < 2; ++night) EXPECT_EQ(run("-r:1-create"), 1);
    EXPECT_EQ(printed.find("whole (3).zip"), std::string::npos) << printed;
    EXPECT_NE(printed.find("whole (7).zip"), std::string::npos) << printed;
}

TEST_F(Presets, JobsThatPackEachOthersArchivesLeaveThemOut) {
    LiveByDay();
    std::vector<PresetJobOptions> jobs = jobsFor({"in/one %today%.zip", "in/sub/two.zip", "three.zip"});
    jobs[1].files = {"in/sub/", "in/"};
    store(jobs);
    // Jobs 1 and 2 run twice, so that each also runs when the other's archive exists. Job 3 comes
    // last because the checks below read its output: nobody packs its archive, so it may pack
    // those of the other two.
    for (const char* request : {"-r:1", "-r:2", "-r:1", "-r:2", "-r:3"}) EXPECT_EQ(run(request), 0) << printed;
    EXPECT_NE(printed.find("in/one "), std::string::npos) << "its own archive lies elsewhere: " << printed;
    EXPECT_NE(printed.find("in/sub/two.zip"), std::string::npos) << printed;
    for (const size_t at : {0, 1}) {
        job.arcName = ExpandNameMacros(jobs[at].arcName, std::time(nullptr));
        EXPECT_EQ(entries().find(".zip"), std::string::npos) << printed;
    }
}

TEST_F(Presets, OnlyTheOtherFormatsExtensionIsReplaced) {
    // An extension of the other format is replaced, and the right one stays in whatever case it
    // was typed. `.2024` and `.%today%` are parts of the name: cutting them off would give
    // archives of several years or days the same name.
    const std::pair<const char*, const char*> cases[] = {{"a", "a.zip"},
                                                         {"a.lzh", "a.zip"},
                                                         {"a.ZIP", "a.ZIP"},
                                                         {"home.%today%", "home.%today%.zip"},
                                                         {"photos.2024", "photos.2024.zip"}};
    for (const auto& [typed, name] : cases) EXPECT_EQ(job.withExtension(typed), name);
}

TEST_F(Presets, TheEditorWritesANewJob) {
    WriteProfileString({"Folders", "SaveDir"}, folder.string());
    CTeikeiList editor(nullptr, std::nullopt);
    EXPECT_EQ(SharedAccessLetters(&editor), "");
    // Plays a drag from a file manager and returns how many messages came up. The scripted user
    // has to live until the waiting events are handled, since questions may come up only then.
    const auto drop = [&](const fs::path& path, Answers answers) {
        QMimeData data;
        data.setUrls({FileUrl(path)});
        QDragEnterEvent enter({}, Qt::CopyAction, &data, {}, {});
        QDropEvent event({}, Qt::CopyAction, &data, {}, {});
        const ScriptedUser user(std::move(answers));
        QCoreApplication::sendEvent(&editor, &enter);
        QCoreApplication::sendEvent(&editor, &event);
        QCoreApplication::processEvents();
        return user.said.size();
    };
    drop(folder / "in/sub", {});
    EXPECT_EQ(drop(folder / "in/sub", {{Button::Ok}}), 1u) << "twice";
    // The user says no to giving up the base folder, and a second message follows. The ini below
    // lists one file, so the refused one was not added.
    EXPECT_EQ(drop("/etc/passwd", {{Button::No}, {Button::Ok}}), 2u) << "outside the base folder";
    for (const int control : {CTeikeiList::Zip, CTeikeiList::Encrypt, CTeikeiList::Recurse, CTeikeiList::Update})
        Press(&editor, control);
    const std::string base = folder;
    // Comparing the whole text fixes the key names, their order and the line ends. The base folder
    // is the one above the first item that was dropped.
    EXPECT_EQ(FromWideText(WideTextFromBytes(read(PresetIniPath()))),
              "[Compress1]\r\nArcName=" + base + "/backup.zip\r\nArcFormat=2\r\ndefaultdir=" + base +
                  "/in/\r\nMode=lh5\r\nCompLevel=6\r\nUseXOption=1\r\nUseROption=0\r\nCrypt=1\r\nfile1=" + base +
                  "/in/sub/\r\n");

    // With yes the base folder is given up, and the file outside it is taken. Both items then
    // stand in job 1, so the button has changed the saved job and not added another.
    drop("/etc/passwd", {{Button::Yes}});
    Press(&editor, Button::Ok);
    const PresetJobOptions saved = ReadPresetJob(*LoadPresetIni(nullptr), 1);
    EXPECT_EQ(saved.baseFolder, "");
    EXPECT_EQ(saved.files.size(), 2u);
    CTeikeiList next(nullptr, std::nullopt);
    Press(&next, CTeikeiList::Zip);
    // Nothing has been packed in this test, so `backup.zip` is taken just by the stored job. A
    // second job with that name would write into the same archive.
    EXPECT_EQ(Control<QLineEdit>(&next, CTeikeiList::Name)->text(), "backup (1).zip") << "an archive of its own";
    DeleteProfileValue({"Folders", "SaveDir"});
}

TEST_F(Presets, TheListRunsAndDeletesTheSelectedJobs) {
    const std::vector<PresetJobOptions> jobs = jobsFor({"1.zip", "2.zip", "3.zip", "4.zip", "5.zip"});
    store(jobs);
    CTeikei dialog(nullptr);
    auto* list = Control<QTreeWidget>(&dialog, CTeikei::List);
    // Making a row current selects it, and the next line adds another: 2.zip and 4.zip are
    // selected. The editor can show one job, so its button is off.
    list->setCurrentItem(list->topLevelItem(1));
    list->topLevelItem(3)->setSelected(true);
    EXPECT_FALSE(Control(&dialog, CTeikei::Edit)->isEnabled());
    {
        const ScriptedUser user(Answers{{Button::Yes}});
        Press(&dialog, CTeikei::Delete);
        // The question has to mention the request, because numbers move up: 3.zip was `-r:3` and
        // becomes `-r:2`, which matters to scripts that use it.
        EXPECT_TRUE(user.said.front().contains("-r:")) << "others get new numbers";
    }
    EXPECT_EQ(storedArchives(), (Names{"1.zip", "3.zip", "5.zip"}));

    // Row 1 now shows 3.zip, which is `jobs[2]`.
    list->setCurrentItem(list->topLevelItem(1));
    // Has to be set up before the button is pressed, as the question opens while `Press` is still
    // at work.
    WhenDialogOpens([](QWidget* question) { Press(question, Button::Ok); });
    Press(&dialog, CTeikei::CloseAfter);
    Press(&dialog, CTeikei::Run);
    EXPECT_TRUE(fs::exists(jobs[2].arcName));
    EXPECT_FALSE(fs::exists(jobs[0].arcName));
    EXPECT_TRUE(WaitFor([&] { return dialog.result() == QDialog::Accepted; }));
    DeleteProfileValue({"Option", "tei_exit"});
}

TEST_F(Presets, TwoWindowsWithTheListLoseNoJobAndRunTheChosenOne) {
    store(jobsFor({"1.zip", "2.zip", "3.zip"}));
    const auto select = [](CTeikei& window, int row) {
        auto* list = Control<QTreeWidget>(&window, CTeikei::List);
        list->setCurrentItem(list->topLevelItem(row));
    };
    const auto press = [](CTeikei& window, int button, Answers answers) {
        const ScriptedUser user(std::move(answers));
        Press(&window, button);
        return user.said.size();
    };
    // Both windows and the editors are opened before anything changes, so each of them knows a
    // list that is out of date later on.
    CTeikei first(nullptr), second(nullptr);
    CTeikeiList added(nullptr, std::nullopt), edited(nullptr, jobsFor({"2.zip"}).front());
    select(first, 0);
    press(first, CTeikei::Delete, {{Button::Yes}});
    Control<QLineEdit>(&edited, CTeikeiList::Name)->setText("changed.zip");
    // The edited job was number 2 and is number 1 since the other window deleted 1.zip. Saving by
    // the old number would overwrite 3.zip.
    Press(&edited, CTeikeiList::Update);
    EXPECT_EQ(storedArchives(), (Names{"changed.zip", "3.zip"}));

    // Row 2 of the second window was 3.zip when it opened, while the ini now has it as job 2. The
    // chosen job must run, not the one with the old number.
    select(second, 2);
    WhenDialogOpens([](QWidget* question) { Press(question, Button::Ok); });
    Press(&second, CTeikei::CloseAfter);
    Press(&second, CTeikei::Run);
    EXPECT_TRUE(fs::exists(folder / "3.zip"));
    DeleteProfileValue({"Option", "tei_exit"});

    CTeikei third(nullptr);
    select(third, 0);
    // Another program changes the ini behind the open window: the job selected in row 0 is gone,
    // and 3.zip has its number. Deleting by number would remove the wrong one, so the user gets a
    // message instead, and the list is read again.
    store(jobsFor({"3.zip", "new.zip"}));
    EXPECT_EQ(press(third, CTeikei::Delete, {{Button::Yes}, {Button::Ok}}), 2u) << "the chosen job is gone";
    EXPECT_EQ(storedArchives(), (Names{"3.zip", "new.zip"}));
    EXPECT_EQ(Control<QTreeWidget>(&third, CTeikei::List)->topLevelItem(1)->text(1), ToQString(folder / "new.zip"));
    {
        // The editor's job no longer exists either. After one message it is stored as a new job at
        // the end and overwrites none of the others.
        const ScriptedUser user(Answers{{Button::Ok}});
        Press(&edited, CTeikeiList::Update);
        EXPECT_EQ(user.said.size(), 1u);
    }
    EXPECT_EQ(storedArchives(), (Names{"3.zip", "new.zip", "changed.zip"}));
}

TEST_F(Presets, AnUnreadableFileIsSetAsideAndTold) {
    const std::string damaged = std::string(512, '\0') + "[Compress1]";
    write(PresetIniPath(), damaged);
    // The answers must be ready before the dialog is made, since its constructor reads the ini and
    // shows the message.
    const ScriptedUser user(Answers{{Button::Ok}});
    const CTeikei dialog(nullptr);
    ASSERT_EQ(user.said.size(), 1u);
    // `+=` appends to the file name itself, where `/=` would begin a new part of the path.
    const fs::path aside = PresetIniPath() += ".damaged";
    EXPECT_TRUE(user.said.front().endsWith(ToQString(aside)));
    // The bytes must be unchanged, so that whatever jobs are still in the file can be saved by
    // hand.
    EXPECT_EQ(read(aside), damaged);
    fs::remove(aside);
}
