/*
 * Checks CreateArchives and CreateByDialog on real files in a temporary folder, by what lies there
 * afterwards, how large it is and what the user was told. Tests change one shared plan between
 * runs, so what an earlier run set still holds for the next. Where something must happen in the
 * middle of a run, the steps begins and collect write files or start a second run. ScriptedUser
 * answers message boxes and keeps their texts, while WhenDialogOpens acts on the window itself.
 */
#include "app/operations/create_archive.h"

#include <gtest/gtest.h>
#include <sys/mount.h>

#include <QTextEdit>
#include <deque>
#include <filesystem>
#include <fstream>
#include <map>
#include <optional>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "app/dialogs/control_numbers.h"
#include "app/security/arc_passwords.h"
#include "app/security/control_numbers.h"
#include "app/tools/split/control_numbers.h"
#include "common/files/change_lock.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

// Gives each test a fresh folder with the source folder "in" and a plan that packs it. Sources,
// archives and whatever else a test needs lie in that one folder.
class Creations : public testing::Test {
protected:
    void SetUp() override {
        std::error_code reason;
        plan.folder = CreateTempWorkFolder("stage", reason);
        write("in/noise", 200'000);
        write("in/note.txt", noteSize);
        plan.sources = {path("in")};
        plan.name = "made";
        // With 0 here, mayRemoveSources agrees without a question, so tests that delete their
        // sources need no answer for it.
        WriteProfileInt({"ShellExt", "AskDelMsg"}, 0);
    }
    // Only the folder goes. Tests that write other profile values delete these themselves, or the
    // next test would run with them.
    void TearDown() override {
        std::error_code reason;
        RemoveFolderTree(plan.folder, reason);
    }

    std::string path(const std::string& name) const { return plan.folder + "/" + name; }
    void write(const std::string& name, size_t size) const {
        fs::create_directories(fs::path(path(name)).parent_path());
        std::ofstream file(path(name), std::ios::binary);
        // The top byte of a 32-bit generator that starts at 1 each time: the bytes hardly
        // compress, so sizes of archives can be predicted, and the same size gives the same
        // content. 200,000 bytes of it make an archive of about that size.
        for (uint32_t state = 1; size > 0; --size)
            file.put(static_cast<char>((state = state * 1664525 + 1013904223) >> 24));
    }
    // Leaves format and name in the plan, where isDoneWhileOthersWrite and direct calls of
    // CreateArchives find them. Without an owner, a plan with oneEach runs through TellAtEnd.
    CreatedArchives create(CompressFormat format, const std::string& name) {
        plan.choices.format = format;
        plan.name = name;
        ArcOperation operation;
        return CreateArchives(nullptr, plan, operation);
    }
    // They do so once the archives that are to be replaced have been looked at.
    bool isDoneWhileOthersWrite(const char* file) {
        // The collect step is called from store, after makeNew has taken its place and before the
        // engine writes. A file that is written here therefore changes behind the back of the run.
        // The real collecting follows, so that the archive still gets its sources.
        CreationSteps steps;
        steps.collect = [&](const ArcFile& archive) {
            write(file, 10);
            ArcOperation collecting;
            return GetArc().CollectFiles(plan.sources, archive, collecting);
        };
        ArcOperation operation;
        return CreateArchives(nullptr, plan, operation, steps).done;
    }

    static constexpr int64_t noteSize = 10;
    CompressPlan plan;
};

}  // namespace

// A set takes a name only if none of its volumes is in the way; else the number goes before that
// of the volume, as in "made (1)001.CAB".
TEST_F(Creations, VolumesNeverReplaceOthers) {
    WriteProfileString({"Cab32", "VolumeSize"}, "100");
    plan.sourcesGo = CompressPlan::Delete;
    const CreatedArchives created = create(CompressFormat::CabVolumes, "made.cab");
    EXPECT_TRUE(created.done);
    EXPECT_EQ(created.made, std::vector{path("made001.CAB")});
    EXPECT_TRUE(IsThere(path("made002.CAB")));
    EXPECT_FALSE(IsThere(path("in"))) << "found whole in the volumes";

    // The first run has deleted the folder "in", so this creates it again with a single small
    // file.
    write("in/other", 10);
    const auto size = fs::file_size(path("made001.CAB"));
    EXPECT_EQ(create(CompressFormat::CabVolumes, "made.cab").made, std::vector{path("made (1)001.CAB")});
    EXPECT_EQ(fs::file_size(path("made001.CAB")), size);

    write("in/third", 10);
    // Now made002.CAB of the first set and made (1)001.CAB of the second are left. The plain name
    // and number 1 are both blocked, and 2 is the first free one.
    fs::remove(path("made001.CAB"));
    EXPECT_EQ(create(CompressFormat::CabVolumes, "made.cab").made, std::vector{path("made (2)001.CAB")})
        << "what is left of the set is in the way";
    DeleteProfileValue({"Cab32", "VolumeSize"});
}

// Two scripts may move the same files at once.
TEST_F(Creations, WhatAnotherRunHasStoredMeanwhileGoes) {
    plan.choices.format = CompressFormat::Zip;
    plan.name = "made.zip";
    // Copied before the lines below, so the other run makes a plain new archive and keeps the
    // sources. Otherwise it would delete them before the first run could compare anything.
    CompressPlan others = plan;
    plan.existing = CompressPlan::Add;
    plan.sourcesGo = CompressPlan::Delete;
    plan.choices.overwrite = Overwrite::Newer;
    CreationSteps steps;
    // Called when the first run has already found no archive to add to and has gone into makeNew.
    // The other run then stores the same files, and with Overwrite::Newer nothing is left to
    // store. mayRemoveOld accepts that as done, so the sources may go.
    steps.begins = [&](const std::string&) {
        ArcOperation operation;
        EXPECT_TRUE(CreateArchives(nullptr, others, operation).done);
    };
    ArcOperation operation;
    EXPECT_TRUE(CreateArchives(nullptr, plan, operation, steps).done);
    EXPECT_FALSE(IsThere(path("in")));
}

// The filter may have been set weeks ago.
TEST_F(Creations, AnArchiveOfWhichAFilterLeavesOnlyFoldersIsAskedAbout) {
    // This limit lets none of the test's files through, so only the folder would be packed.
    WriteProfileInt({"Option", "NewerTime"}, 4'000'000'000);
    plan.choices.filter.newerSlot = 1;
    // Cancel leaves no archive, Ok makes one with just the folder, and either way there is exactly
    // one message.
    for (const bool isWanted : {false, true}) {
        ScriptedUser user({ScriptedUser::Answer{isWanted ? Button::Ok : Button::Cancel}});
        EXPECT_EQ(create(CompressFormat::Zip, "made.zip").done, isWanted);
        ASSERT_EQ(user.said.size(), 1u);
        EXPECT_TRUE(user.said[0].contains("除外フィルタ")) << user.said[0].toStdString();
        EXPECT_EQ(IsThere(path("made.zip")), isWanted);
    }
    SetHasDisplay(false);  // a script is only told
    EXPECT_TRUE(create(CompressFormat::Zip, "script.zip").done);
    SetHasDisplay(true);
    // A part of them may be missed as much.
    WriteProfileInt({"Option", "NewerTime"}, 1'000'000'000);
    // Stays in place to the end of the test, so the counts below add up: 0 after all.zip, 1 after
    // part.zip, 2 after the run with two archives.
    ScriptedUser user;
    EXPECT_TRUE(create(CompressFormat::Zip, "all.zip").done);
    EXPECT_TRUE(user.said.empty());
    constexpr std::chrono::hours longAgo(400'000);
    // 400,000 hours are about 45 years, which puts the note before the lower limit while the noise
    // stays after it. One file of two is left out.
    fs::last_write_time(path("in/note.txt"), fs::last_write_time(path("in/note.txt")) - longAgo);
    EXPECT_TRUE(create(CompressFormat::Zip, "part.zip").done);
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].startsWith("1 個のファイルは、除外フィルタ")) << user.said[0].toStdString();
    // One message for all archives: the others would wait for its answer.
    write("in2/new.txt", 1);
    write("in2/old.txt", 1);
    fs::last_write_time(path("in2/old.txt"), fs::last_write_time(path("in/note.txt")));
    plan.sources.push_back(path("in2"));
    plan.oneEach = true;
    // With an owner, CreateArchives calls makeOneEach directly and not through TellAtEnd. The
    // single message thus comes from noteStayedOut, which adds up the archives: one old file in
    // each folder makes 2.
    QWidget window;
    ArcOperation operation;
    EXPECT_TRUE(CreateArchives(&window, plan, operation).done);
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_TRUE(user.said[1].startsWith("2 個のファイルは、除外フィルタ")) << user.said[1].toStdString();
    DeleteProfileValue({"Option", "NewerTime"});
}

// Three separate archives bear the very names that the volumes of a set would get. Replace may
// overwrite an older set, but these do not belong together, so the new set moves on to the next
// free name.
TEST_F(Creations, ASetReplacesNoArchiveOfItsOwnKind) {
    std::vector<std::string> others;
    for (const char* name : {"made001.CAB", "made002.CAB", "made003.CAB"}) {
        plan.sources = {path("in/note.txt")};
        ASSERT_TRUE(create(CompressFormat::Cab, name).done);
        others.push_back(path(name));
    }
    // Compares stamps and not just sizes, so that an archive written anew with the same content
    // would be noticed too.
    const auto stamps = [&] { return std::vector{fileStamp(others[0]), fileStamp(others[1]), fileStamp(others[2])}; };
    const std::vector<FileStamp> before = stamps();
    plan.choices.volumeKiB = 100;
    plan.existing = CompressPlan::Replace;
    plan.sources = {path("in")};
    EXPECT_EQ(create(CompressFormat::CabVolumes, "made.cab").made, std::vector{path("made (1)001.CAB")});
    EXPECT_EQ(stamps(), before);
}

TEST_F(Creations, AnArchiveAmongTheSourcesIsReplacedOnlyAfterAQuestion) {
    ASSERT_TRUE(create(CompressFormat::Zip, "made.zip").done);
    const FileStamp before = fileStamp(path("made.zip"));
    plan.existing = CompressPlan::Replace;
    // The note goes along because the old archive is left out of the new one, which would
    // otherwise have nothing to hold.
    plan.sources = {path("made.zip"), path("in/note.txt")};
    // The first answer ends the run in mayReplaceSource, before anything is written; the second
    // lets the same plan through.
    ScriptedUser user({{Button::Cancel}, {Button::Ok}});
    EXPECT_FALSE(create(CompressFormat::Zip, "made.zip").done);
    EXPECT_EQ(fileStamp(path("made.zip")), before);
    EXPECT_TRUE(create(CompressFormat::Zip, "made.zip").done);
    EXPECT_EQ(user.said.size(), 2u);
}

// Its owner keeps it on another disk.
TEST_F(Creations, ALinkStaysALinkToTheReplacedArchive) {
    fs::create_directory(path("disk"));
    write("disk/real.zip", 10);
    // The target is relative to the link, so both names lead to the one file below "disk".
    fs::create_symlink("disk/real.zip", path("made.zip"));
    plan.existing = CompressPlan::Replace;
    EXPECT_TRUE(create(CompressFormat::Zip, "made.zip").done);
    EXPECT_TRUE(fs::is_symlink(path("made.zip")));
    // The file had 10 bytes before. More than 1000 show that the new archive went through the link
    // into its target.
    EXPECT_GT(fs::file_size(path("disk/real.zip")), 1000u);

    // Created only now, so it counts the messages of the two runs that fail: one for the changed
    // archive, one for the disk that is gone.
    const ScriptedUser user;
    CreationSteps steps;
    steps.collect = [&](const ArcFile& archive) {
        // The new archive is built beside the target of the link. Beside the link it could lie on
        // another disk, and the last step would not be a mere move.
        EXPECT_TRUE(archive.path.starts_with(path("disk/"))) << archive.path << " may lack the room";
        write("disk/real.zip", 20);
        ArcOperation collecting;
        return GetArc().CollectFiles(plan.sources, archive, collecting);
    };
    ArcOperation operation;
    EXPECT_FALSE(CreateArchives(nullptr, plan, operation, steps).done) << "another program has changed the old one";
    EXPECT_EQ(fs::file_size(path("disk/real.zip")), 20u);
    // The new archive is whole but may not take the place of a file that has changed, so it stays
    // beside it under a free name.
    EXPECT_GT(fs::file_size(path("disk/real (1).zip")), 1000u);

    // The link now points nowhere. It must neither be replaced by an archive nor removed.
    fs::remove_all(path("disk"));
    EXPECT_FALSE(create(CompressFormat::Zip, "made.zip").done) << "the disk is not there";
    EXPECT_TRUE(fs::is_symlink(path("made.zip")));
    EXPECT_EQ(user.said.size(), 2u);
}

TEST_F(Creations, AnArchiveThatIsChangedMeanwhileStays) {
    ASSERT_TRUE(create(CompressFormat::Zip, "made.zip").done);
    plan.existing = CompressPlan::Replace;
    plan.sourcesGo = CompressPlan::Delete;
    bool isFree = false;
    // Runs while the message is open and tries to take the lock on the old archive. If the run
    // still held it, other programs would have to wait until the user has read the text. Closing
    // the message lets the run go on.
    WhenDialogOpens([&](QWidget* message) {
        ChangeLock other;
        isFree = other.take(path("made.zip"), [] { return false; });
        message->close();
    });
    // Backups are switched on to show that none is made when the replacement does not take place.
    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, path("backups"));
    EXPECT_FALSE(isDoneWhileOthersWrite("made.zip"));
    DeleteProfileValue({"Folders", "Backup"});
    DeleteProfileValue({"Option", "Backup"});
    EXPECT_FALSE(IsThere(path("backups"))) << "the last backup is of what the others have replaced";
    EXPECT_TRUE(isFree) << "others can change it while the user reads";
    EXPECT_EQ(fs::file_size(path("made.zip")), 10u);
    EXPECT_GT(fs::file_size(path("made (1).zip")), 200'000u);
    // The plan wanted the sources deleted, but makeNew returns false when the new archive lies
    // elsewhere, and make then skips finish, where sources are removed.
    EXPECT_TRUE(IsThere(path("in/note.txt")));
}

TEST_F(Creations, ASetThatCannotTakeItsPlaceLeavesAllOfTheOldOne) {
    plan.choices.volumeKiB = 100;
    plan.existing = CompressPlan::Replace;
    ASSERT_TRUE(create(CompressFormat::CabVolumes, "made.cab").done);
    // Name and stamp of each file directly in the folder, so a lost, changed or left-over volume
    // shows as a difference.
    const auto files = [&] {
        std::map<std::string, FileStamp> found;
        for (const auto& file : fs::directory_iterator(path(""))) found[file.path()] = fileStamp(file.path());
        return found;
    };
    const auto before = files();
    const std::string second = path("made002.CAB");
    // A file that is mounted on itself is a mount point, which the system refuses to rename or
    // delete. The exchange of the sets thus fails at the second volume, and what was done for the
    // first must be undone.
    if (mount(second.c_str(), second.c_str(), nullptr, MS_BIND, nullptr) != 0)
        GTEST_SKIP() << "only root can make a file that cannot be moved";
    {
        const ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
        EXPECT_FALSE(create(CompressFormat::CabVolumes, "made.cab").done);
    }
    // Must come before the next run, which could not replace the second volume either, and before
    // TearDown, which could not delete it.
    umount(second.c_str());
    EXPECT_EQ(files(), before);
    // Sources and volume size are the same as before, so the new set has as many files as the old
    // one.
    EXPECT_TRUE(create(CompressFormat::CabVolumes, "made.cab").done);
    EXPECT_EQ(files().size(), before.size()) << "nothing is left of the old one";
}

// Volumes find one another by name, so the new set cannot evade with changed names once it is
// made. It keeps them and goes into a folder "made" beside the old set.
TEST_F(Creations, ASetWhosePredecessorIsChangedMeanwhileGetsAFolder) {
    plan.choices.volumeKiB = 100;
    plan.existing = CompressPlan::Replace;
    ASSERT_TRUE(create(CompressFormat::CabVolumes, "made.cab").done);
    const ScriptedUser user;
    EXPECT_FALSE(isDoneWhileOthersWrite("made002.CAB"));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains(QString::fromStdString(path("made/made001.CAB"))));
    EXPECT_EQ(fs::file_size(path("made002.CAB")), 10u);
    std::error_code trouble;
    const ArcFile kept = GetArc().GetArcType(path("made/made001.CAB"), trouble);
    ArcOperation operation;
    // Testing the first volume reads the whole set, which shows that the volumes still fit
    // together in their new folder.
    EXPECT_EQ(GetArc().Command(GetArc().MakeCommand(OperationKind::Test, kept), operation).code, ArcDone);
}

// While the first is made, another run wants the same name, and another program takes it.
TEST_F(Creations, ANewOneNeverJoinsWhatAppearsMeanwhile) {
    plan.choices.format = CompressFormat::Zip;
    plan.name = "made.zip";
    CreationSteps steps;
    steps.collect = [&](const ArcFile& archive) {
        // The first run already holds the name made.zip although it has not finished, so the
        // second one has to take number 1.
        EXPECT_EQ(create(CompressFormat::Zip, "made.zip").made, std::vector{path("made (1).zip")});
        write("made.zip", 10);
        ArcOperation collecting;
        return GetArc().CollectFiles(plan.sources, archive, collecting);
    };
    ArcOperation operation;
    // By now a foreign file has made.zip and the inner run has made (1).zip, so the first run ends
    // at number 2 and leaves both alone.
    EXPECT_EQ(CreateArchives(nullptr, plan, operation, steps).made, std::vector{path("made (2).zip")});
    EXPECT_EQ(fs::file_size(path("made.zip")), 10u);
}

// A single file goes into gz and its kin as it is, unless the name promises a tar.
TEST_F(Creations, TheNameDecidesBetweenAStreamAndATar) {
    plan.sources = {path("in/note.txt")};
    const std::pair<const char*, TarArchiveKind> cases[] = {{"note.txt.xz", TarArchiveKind::Xz},
                                                            {"note.txz", TarArchiveKind::TarXz},
                                                            {"note.tar.xz", TarArchiveKind::TarXz}};
    // The format is TarXz each time and only the name differs: "note.txt.xz" gives a bare stream,
    // the other two a tar.
    for (const auto& [name, kind] : cases) {
        EXPECT_TRUE(create(CompressFormat::TarXz, name).done);
        std::error_code reason;
        EXPECT_EQ(GetArc().GetArcType(path(name), reason).tarKind, kind) << name;
    }
}

TEST_F(Creations, TestsAreToldInOneWindowForAllArchives) {
    plan.sources = {path("in/noise"), path("in/note.txt")};
    plan.oneEach = plan.test = true;
    ScriptedUser user;
    // The empty name does not matter: with oneEach, makeOneEach names each archive after its
    // source, so note.txt becomes note.zip.
    const CreatedArchives created = create(CompressFormat::Zip, "");
    EXPECT_TRUE(created.done);
    EXPECT_EQ(created.made, (std::vector{path("noise.zip"), path("note.zip")}));
    EXPECT_EQ(user.said.size(), 1u);
}

TEST_F(Creations, TheNewArchiveIsOfferedForSplittingUnlessItHasVolumes) {
    WriteProfileString({"Folders", "ExtractDir"}, plan.folder);
    WriteProfileString({"Cab32", "VolumeSize"}, "150");
    plan.split = true;
    // The split runs while its dialog is open, and the ScriptedUser inside takes the messages that
    // it brings.
    WhenDialogOpens([](QWidget* dialog) {
        const ScriptedUser user;
        Press(dialog, SplitControl::Split);
    });
    EXPECT_TRUE(create(CompressFormat::Zip, "made.zip").done);
    // The parts together are as long as the archive, which itself stays where it is.
    EXPECT_EQ(fs::file_size(path("made.001")) + fs::file_size(path("made.002")), fs::file_size(path("made.zip")));

    const ScriptedUser user;
    // finish skips the split dialog for a set of volumes.
    EXPECT_TRUE(create(CompressFormat::CabVolumes, "set.cab").done);
    EXPECT_TRUE(user.said.empty());
    DeleteProfileValue({"Cab32", "VolumeSize"});
    DeleteProfileValue({"Folders", "ExtractDir"});
}

// The chosen folder is a source as a whole, also when only what lies in it is packed.
TEST_F(Creations, AFolderGoesWithItsContents) {
    plan.belowFolder = true;
    plan.sourcesGo = CompressPlan::Delete;
    EXPECT_TRUE(create(CompressFormat::Zip, "below.zip").done);
    EXPECT_FALSE(IsThere(path("in")));
}

// The archive lies in the folder that is packed: neither the old one nor its volumes are sources of the new one.
TEST_F(Creations, WhatIsReplacedIsNotPacked) {
    WriteProfileString({"Cab32", "VolumeSize"}, "100");
    plan.existing = CompressPlan::Replace;
    for (const CompressFormat format : {CompressFormat::Zip, CompressFormat::CabVolumes}) {
        const std::string name = "in/made" + archiveExtension(format, false);
        EXPECT_TRUE(create(format, name).done);
        // The second run finds the archive of the first one in the folder that it packs.
        EXPECT_TRUE(create(format, name).done);
        uint64_t bytes = 0;
        for (const fs::directory_entry& file : fs::directory_iterator(path("in"))) {
            if (!file.path().filename().string().starts_with("made")) continue;
            bytes += file.file_size();
            // Clears the way for the next format, which would otherwise pack these files as
            // ordinary sources.
            fs::remove(file.path());
        }
        EXPECT_GT(bytes, 200'000u) << name;
        // The noise counts once: about 200,000 bytes. With the old archive packed as well it would
        // be about 400,000.
        EXPECT_LT(bytes, 300'000u) << name;
    }
    DeleteProfileValue({"Cab32", "VolumeSize"});
}

// Each format, and each of the two writers of ZIP archives, has settings of its own for folders and links.
TEST_F(Creations, FoldersAndLinksFollowTheSettingsOfTheirWriter) {
    fs::create_directory(path("in/empty"));
    fs::create_symlink("note.txt", path("in/link"));
    write("in/below/file", 1);
    fs::create_symlink("below", path("in/linked"));
    // hasFolder tells whether the empty folder gets an entry, hasLink whether links stay links.
    // Rows with the same setting differ by writer: DirHeader 0 in Zip32 drops the folder from an
    // ordinary ZIP but has no effect on one by 7-Zip, which follows the section 7-Zip.
    const struct {
        CompressFormat format;
        bool bySevenZip;
        SettingSection section;
        SettingName name;
        int value;
        bool hasFolder, hasLink;
    } cases[] = {
        {CompressFormat::Zip, false, "Zip32", "DirHeader", 0, false, false},
        {CompressFormat::Zip, false, "Zip32", "Symlnk", 1, true, true},
        {CompressFormat::Zip, true, "Zip32", "DirHeader", 0, true, false},
        {CompressFormat::Zip, true, "Zip32", "Symlnk", 1, true, false},
        {CompressFormat::Zip, true, "7-Zip", "DirHeader", 0, false, false},
        {CompressFormat::SevenZip, false, "7-Zip", "DirHeader", 0, false, true},
        {CompressFormat::SevenZipSfx, false, "7-Zip", "DirHeader", 0, false, false},
        {CompressFormat::Tar, false, "Tar32", "SymLnk", 0, true, false},
        {CompressFormat::Lzh, false, "Option", "DirHeader", 0, false, false},
    };
    plan.existing = CompressPlan::Replace;
    for (const auto& one : cases) {
        WriteProfileInt({one.section, one.name}, one.value);
        plan.choices.zipBySevenZip = one.bySevenZip;
        EXPECT_TRUE(create(one.format, "made").done);
        // Deleted at once, so each case differs from the defaults in one setting only.
        DeleteProfileValue({one.section, one.name});
        std::error_code trouble;
        ArcFile made = GetArc().GetArcType(path("made"), trouble);
        ArcOperation listing;
        std::shared_ptr<ArcEntryMap> entries;
        ASSERT_EQ(GetArc().ReadArchiveList(made, listing, entries), ArcDone);
        const uint32_t link = entries->find("in/link");
        ASSERT_NE(link, ArcEntryMap::None);
        const std::string what =
            std::string(one.section.text) + " " + one.name.text + (one.bySevenZip ? " by 7-Zip" : "");
        EXPECT_EQ(entries->find("in/empty") != ArcEntryMap::None, one.hasFolder) << what;
        // A link that was followed has the 10 bytes of note.txt. One that stayed a link has
        // another size, whether the format counts the 8 letters of its target or nothing.
        EXPECT_EQ((*entries)[link].size != noteSize, one.hasLink) << what;
        // The file shows up below the linked folder only if that link was followed.
        EXPECT_EQ(entries->find("in/linked/file") == ArcEntryMap::None, one.hasLink) << what;
    }
}

TEST_F(Creations, TheDialogComesAgainAsItWasLeft) {
    ASSERT_TRUE(create(CompressFormat::Zip, "made.zip").done);
    plan.choices.encrypt = true;
    // Lives outside the callback, because the question for the password and the one about going
    // back come after the dialog has been accepted.
    std::optional<ScriptedUser> user;
    std::vector<QString> names;  // at each end of the dialog
    WhenDialogOpens([&](QWidget* window) {
        auto* dialog = qobject_cast<QDialog*>(window);
        auto* name = Control<QComboBox>(dialog, CompressControl::Name);
        QObject::connect(dialog, &QDialog::finished, [&names, name] { names.push_back(name->currentText()); });
        name->setEditText("made.zip");
        // Qt sends textEdited only for typing, not for setEditText, so the test sends it to make
        // the name count as the user's own.
        emit name->lineEdit()->textEdited("made.zip");
        // Adds to that archive, gives no password, and goes back.
        user.emplace(std::deque<ScriptedUser::Answer>{{Button::Yes}, {Button::Cancel}, {Button::Yes}});
        Press(dialog, Button::Ok);
    });
    ArcOperation operation;
    EXPECT_FALSE(CreateByDialog(nullptr, plan, operation).done);
    // Two entries mean that the dialog was shown twice, and the second time it still had the name
    // that was typed into the first.
    EXPECT_EQ(names, std::vector<QString>(2, "made.zip"));
}

// Who packs the pay slips of each firm must not wait for the question of the second one.
TEST_F(Creations, TheQuestionForACommonPasswordTellsHowManyArchivesGetIt) {
    plan.sources = {path("in/noise"), path("in/note.txt")};
    plan.oneEach = true;
    plan.choices.encrypt = true;
    QString question;
    std::optional<ScriptedUser> user;
    // Password for the first of two archives: makeOneEach has counted archivesAhead down from 2 to
    // 1, and that is the number the prompt must show. Cancel then ends the run for both.
    WhenDialogOpens([&](QWidget* dialog) {
        user.emplace();
        question = Control<QTextEdit>(dialog, PasswordControl::Prompt)->toPlainText();
        Press(dialog, Button::Cancel);
    });
    EXPECT_FALSE(create(CompressFormat::Zip, "").done);
    EXPECT_TRUE(question.startsWith("'noise.zip' ほか 1 個の書庫")) << question.toStdString();
}

TEST_F(Creations, WhatALinkOrADatabaseDoesNotBringAlongIsTold) {
    fs::create_symlink(path("in"), path("link"));
    // The length 16 is given so that the zero byte at the end of the header is written too;
    // without it the text would end at 15 and not be a SQLite header.
    std::ofstream(path("till.db"), std::ios::binary) << std::string("SQLite format 3\0", 16) << std::string(100, '1');
    write("till.db-wal", 100);
    // A ZIP follows the link by default and so has the files, while a tar holds the bare link.
    // That is told unless the folder it leads to is packed as well. A database is told of when its
    // -wal file lies beside it but is not among the sources.
    const struct {
        std::vector<std::string> items;
        CompressFormat format;
        bool isTold;
    } cases[] = {{{"link"}, CompressFormat::Zip, false},
                 {{"link"}, CompressFormat::TarGz, true},
                 {{"link", "in"}, CompressFormat::TarGz, false},
                 {{"till.db"}, CompressFormat::Zip, true},
                 {{"till.db", "till.db-wal"}, CompressFormat::Zip, false}};
    for (const auto& c : cases) {
        plan.sources.clear();
        for (const std::string& item : c.items) plan.sources.push_back(path(item));
        const ScriptedUser user;
        EXPECT_TRUE(create(c.format, "made.tgz").done);
        EXPECT_EQ(user.said.size(), c.isTold ? 1u : 0u) << c.items.front() << ' ' << c.items.size();
    }
}

// Who made an archive without a password makes it again under its name, with one, and sends it.
TEST_F(Creations, WhoAddsWithAPasswordIsToldWhatStaysOpen) {
    ASSERT_TRUE(create(CompressFormat::Zip, "made.zip").done);
    plan.existing = CompressPlan::Add;
    plan.choices.encrypt = true;
    // With Newer, the two unchanged files are not stored again and stay without encryption. With
    // All, both are written anew with the password, and no such message may come.
    for (const Overwrite rule : {Overwrite::Newer, Overwrite::All}) {
        plan.choices.overwrite = rule;
        const ScriptedUser user;
        ArcOperation operation;
        operation.password = "secret";
        CreateArchives(nullptr, plan, operation);
        const bool isTold = std::ranges::any_of(user.said, [](const QString& text) {
            return text.contains("前から書庫にある 2 個の項目は暗号化されていません");
        });
        EXPECT_EQ(isTold, rule == Overwrite::Newer);
    }
}

TEST_F(Creations, ThePasswordIsKeptUnderTheNameThatTheUserKnows) {
    plan.existing = CompressPlan::Replace;
    plan.choices.format = CompressFormat::Zip;
    plan.choices.encrypt = true;
    plan.name = "made.zip";
    // The second round replaces the archive of the first, so the record under the same name must
    // change to the new password.
    for (const char* password : {"first", "second"}) {
        ArcOperation operation;
        operation.password = password;
        ASSERT_TRUE(CreateArchives(nullptr, plan, operation).done);
    }
    const PasswordRecords records = ArcPasswords().records();
    EXPECT_EQ(records.at(fs::canonical(path("made.zip"))).password, "second");
    // The archive is built under another path and then moved. A record with the new password for a
    // path that does not exist would mean that followMove left the old one behind.
    for (const auto& [archive, record] : records)
        EXPECT_FALSE(record.password == "second" && !IsThere(archive)) << archive;

    // Nothing tells ArcPasswords of this rename, and a new archive without a password takes the
    // old name. The password must still be found for the file that was moved away.
    fs::rename(path("made.zip"), path("away.zip"));
    plan.choices.encrypt = false;
    ASSERT_TRUE(create(CompressFormat::Zip, "made.zip").done);
    EXPECT_EQ(ArcPasswords().FindArcPassword(path("away.zip")), "second");
}
