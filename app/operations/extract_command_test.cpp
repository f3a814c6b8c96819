#include "app/operations/extract_command.h"

#include <dlfcn.h>
#include <gtest/gtest.h>
#include <sys/statvfs.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>
#include <sstream>
#include <string_view>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "app/dialogs/extract_dialog.h"
#include "app/document/document.h"
#include "app/operations/release_tab.h"
#include "common/look/message_box.h"
#include "common/look/text.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "engine/dialogs/control_numbers.h"

namespace fs = std::filesystem;

// Compared with the end of the path, so the folder itself has to be the one that is asked about,
// not something in it.
constexpr std::string_view nameOfSmallDisk = "small disk";
constexpr size_t roomOnSmallDisk = 1000;

// Takes the place of the system's function, also for the standard library: a folder of this name is nearly full.
extern "C" [[gnu::visibility("default")]] int lookAtDisk(const char* path, struct statvfs* status) asm("statvfs");
int lookAtDisk(const char* path, struct statvfs* status) {
    // RTLD_NEXT finds the function behind this one. An ordinary call of statvfs would come back
    // here without end.
    static const auto system = reinterpret_cast<int (*)(const char*, struct statvfs*)>(dlsym(RTLD_NEXT, "statvfs"));
    const int result = system(path, status);
    // Errors and all other folders get the system's own answer.
    if (result != 0 || !std::string_view(path).ends_with(nameOfSmallDisk)) return result;
    // With a unit of one byte, the free blocks below are bytes. The total number of blocks stays
    // as it is, so the capacity is not zero and haveRoomInPlaceOfOthers does not take the disk for
    // one that tells no size.
    status->f_frsize = 1;
    status->f_bavail = roomOnSmallDisk;
    return 0;
}

namespace {

void write(const fs::path& path, const std::string& text) {
    fs::create_directories(path.parent_path());
    std::ofstream(path) << text;
}

std::string textOf(const fs::path& path) {
    std::ostringstream text;
    text << std::ifstream(path).rdbuf();
    return text.str();
}

// Everything below the folder, relative to it.
std::vector<std::string> below(const fs::path& folder) {
    std::vector<std::string> paths;
    for (const auto& item : fs::recursive_directory_iterator(folder))
        paths.push_back(item.path().lexically_relative(folder));
    // A folder is listed in no fixed order, so the paths are sorted to be compared with a written
    // list.
    std::ranges::sort(paths);
    return paths;
}

// Gives each test a fresh tree, an opened data.zip with two items at its top, "a" and "top.txt",
// and settings under which ExtractFiles asks no dialog of its own accord.
class Extract : public testing::Test {
protected:
    void SetUp() override {
        // A run that was broken off may have left its files here.
        fs::remove_all(folder);
        write(folder / "in/a/b/deep/one.txt", "one");
        write(folder / "in/a/b/deep/more/two.txt", "two");
        write(folder / "in/a/b/deeper.txt", "no");
        write(folder / "in/top.txt", "new");
        pack("data.zip", {"a", "top.txt"});
        WriteProfileInt({"Option", "Exploler"}, 0);
        // Switches the large dialog off: `ask` goes on without it when this is set.
        WriteProfileInt({"Option", "ExtractMsg"}, 1);
        ASSERT_TRUE(document.openArchive(folder / "data.zip"));
    }
    void TearDown() override {
        // MKFolder goes too, which some of the tests set, so that the next one starts without it.
        for (SettingName name : std::vector<SettingName>{"Exploler", "ExtractMsg", "MKFolder"})
            DeleteProfileValue({"Option", name});
        fs::remove_all(folder);
    }
    // Packs items of the "in" folder with zip, whose options in `more` have to come before the
    // name of the archive.
    void pack(const std::string& name, const std::vector<std::string>& items,
              const std::vector<std::string>& more = {}) {
        std::vector<std::string> arguments = {"zip", "-qr"};
        arguments.insert(arguments.end(), more.begin(), more.end());
        arguments.push_back(folder / name);
        arguments.insert(arguments.end(), items.begin(), items.end());
        ConsoleOptions options;
        // Run from there, zip stores the paths relative to "in", as the tests expect them in the
        // archive.
        options.folder = folder / "in";
        std::error_code trouble;
        ASSERT_EQ(RunConsoleTool(arguments, options, trouble).exitCode, 0) << trouble.message();
    }
    // Builds the selection as ExtractFiles takes it, from paths in the archive that is open now.
    // After another openArchive the same call looks in the new one.
    ArcSelection select(std::initializer_list<const char*> paths) {
        std::vector<uint32_t> entries;
        for (const char* path : paths) entries.push_back(document.current().entries->find(path));
        return MakeExtractList(*document.current().entries, entries);
    }

    const fs::path folder = fs::temp_directory_path() / "extract command";
    const fs::path out = folder / "out";
    CKAVORODoc document{AskBeforeRelease};
};

}  // namespace

// The folders above the selected one are left out: "a/b/deep" arrives as "deep". With MKFolder in
// force there would be one named after the archive in between.
TEST_F(Extract, ASelectedFolderArrivesUnderItsOwnName) {
    WriteProfileInt({"Option", "MKFolder"}, 1);  // not for a selection that goes to a folder used before
    EXPECT_TRUE(ExtractFiles(document, nullptr, select({"a/b/deep"}), out, ExtractWay::AtOnce).done);
    EXPECT_EQ(below(out), (std::vector<std::string>{"deep", "deep/more", "deep/more/two.txt", "deep/one.txt"}));
}

// Two items at the top get a folder "data" around them. An archive with one folder at its top can
// do without, as the user confirms, and the folder to show is then that one.
TEST_F(Extract, EverythingGoesIntoAFolderOfItsNameWhenThatHelps) {
    WriteProfileInt({"Option", "MKFolder"}, 1);
    EXPECT_TRUE(ExtractFiles(document, nullptr, {}, out, ExtractWay::AtOnce).done);
    EXPECT_EQ(textOf(out / "data/top.txt"), "new");

    // The tree is packed anew with its folder renamed, so that the archive has a single item at
    // its top and no file beside it.
    fs::rename(folder / "in/a", folder / "in/alone");
    pack("alone.zip", {"alone"});
    ASSERT_TRUE(document.openArchive(folder / "alone.zip"));
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});  // without the doubled folder
    const ExtractOutcome outcome = ExtractFiles(document, nullptr, {}, out, ExtractWay::AtOnce);
    EXPECT_TRUE(outcome.done);
    // The files went straight into `out`, so this checks that folderToShow finds the archive's own
    // folder in there.
    EXPECT_EQ(outcome.shown, out / "alone");
    EXPECT_TRUE(fs::exists(out / "alone/b/deeper.txt"));
}

// Two files are in the way. First one is declined and the rest stopped, which has to leave both as
// they were. Then one answer for all has to do for both.
TEST_F(Extract, ExistingFilesAreAskedAboutOnce) {
    write(out / "top.txt", "old");
    write(out / "a/b/deeper.txt", "old");
    {
        ScriptedUser user(
            {ScriptedUser::Answer{Button::No}, ScriptedUser::Answer{OverwriteControl::Cancel}});  // not this one; stop
        const ExtractOutcome outcome = ExtractFiles(document, nullptr, {}, out, ExtractWay::AtOnce);
        // A stop during the questions counts as not done, even though nothing went wrong.
        EXPECT_FALSE(outcome.done);
        EXPECT_EQ(textOf(out / "top.txt"), "old");
        EXPECT_EQ(textOf(out / "a/b/deeper.txt"), "old");
    }
    ScriptedUser user({ScriptedUser::Answer{OverwriteControl::All}});  // all
    EXPECT_TRUE(ExtractFiles(document, nullptr, {}, out, ExtractWay::AtOnce).done);
    // One question for two existing files: the answer for all must hold for the second as well.
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_EQ(textOf(out / "top.txt"), "new");
    EXPECT_EQ(textOf(out / "a/b/deeper.txt"), "no");
}

// Text for the status bar. Two items are selected, of which the folder counts as one however much
// it holds, and the declined "top.txt" is the one file left out.
TEST_F(Extract, TheOutcomeTellsWhatIsLeftOut) {
    write(out / "top.txt", "old");
    ScriptedUser user({ScriptedUser::Answer{Button::No}});
    const QString text = ExtractFiles(document, nullptr, select({"top.txt", "a"}), out, ExtractWay::AtOnce).text;
    EXPECT_TRUE(text.contains("2 個の項目だけ") && text.contains("1 個のファイルは展開していません"))
        << text.toStdString();
    // Everything, into a folder where nothing is in the way, gives the bare sentence. The exact
    // comparison shows that no remark is added.
    EXPECT_EQ(ExtractFiles(document, nullptr, {}, folder / "all", ExtractWay::AtOnce).text,
              Tr(Str::ExtractedTo, (folder / "all").string()));
}

// "photos.db" brings its "-wal" file without being asked, but not the empty journal. Nothing comes
// for "other.db", which was not selected, and "travel-journal" stays out because "travel" is no
// database.
TEST_F(Extract, ADatabaseBringsItsJournalAlong) {
    const std::string page(512, 'x');
    for (const char* name : {"photos.db", "photos.db-wal", "other.db", "other.db-wal", "travel-journal"})
        write(folder / "in/data" / name, page);
    write(folder / "in/data/photos.db-journal", "");
    write(folder / "in/data/travel", "no database");
    pack("databases.zip", {"data"});
    // The fixture has opened data.zip, and `select` looks in the current archive, so this one has
    // to be opened first.
    ASSERT_TRUE(document.openArchive(folder / "databases.zip"));
    EXPECT_TRUE(
        ExtractFiles(document, nullptr, select({"data/photos.db", "data/travel"}), out, ExtractWay::AtOnce).done);
    EXPECT_EQ(below(out), (std::vector<std::string>{"photos.db", "photos.db-wal", "travel"}));
}

TEST_F(Extract, WithoutThePasswordItIsCancelledAndNotFailed) {
    pack("locked.zip", {"top.txt"}, {"-P", "secret"});
    ASSERT_TRUE(document.openArchive(folder / "locked.zip"));
    // Has no answers ready, so the question for the password ends without one. The text must speak
    // of a stop and not of a failure.
    ScriptedUser user;
    const ExtractOutcome outcome = ExtractFiles(document, nullptr, {}, out, ExtractWay::AtOnce);
    EXPECT_FALSE(outcome.done);
    EXPECT_EQ(outcome.text, "解凍を中止しました。");
}

// The folder "locked" inside `out` may be made before the password is asked for. After the cancel
// it has to be gone again, while `out` was there before and stays.
TEST_F(Extract, CancellingThePasswordLeavesNoFolders) {
    WriteProfileInt({"Option", "MKFolder"}, 1);
    // Two items at the top, so that the archive does get a folder of its own and there is
    // something to clean up.
    pack("locked.zip", {"a", "top.txt"}, {"-P", "secret"});
    ASSERT_TRUE(document.openArchive(folder / "locked.zip"));
    fs::create_directory(out);
    ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
    EXPECT_FALSE(ExtractFiles(document, nullptr, {}, out, ExtractWay::AtOnce).done);
    EXPECT_EQ(user.said.size(), 1u);
    EXPECT_EQ(below(out), std::vector<std::string>());
}

TEST_F(Extract, WhoDoesNotGiveThePasswordForTheNamesIsAskedOnce) {
    std::error_code trouble;
    // With -mhe=on the names are encrypted too, so even listing the archive needs the password.
    const std::vector<std::string> arguments = {"7z", "a", "-mhe=on", "-psecret", folder / "locked.7z", folder / "in"};
    ASSERT_EQ(RunConsoleTool(arguments, {}, trouble).exitCode, 0) << trouble.message();
    ArcFile archive = GetArc().GetArcType(folder / "locked.7z", trouble);
    ArcOperation operation;
    operation.kind = OperationKind::ExtractAll;
    // One answer more than needed: a second question would get its answer too and show in the
    // count instead of blocking the test.
    ScriptedUser user({ScriptedUser::Answer{Button::Cancel}, ScriptedUser::Answer{Button::Cancel}});
    EXPECT_FALSE(
        ExtractByPlan(nullptr, archive, nullptr, {}, {.folder = out, .folderPerArchive = true}, operation).done);
    EXPECT_EQ(user.said.size(), 1u);
}

// One damaged file makes the whole extraction count as failed and is named to the user. It leaves
// nothing behind, while the undamaged ones remain.
TEST_F(Extract, SomeFailedMeansFailedAndNamesThem) {
    // Stored without compression, so the contents can be found in the archive as plain text.
    pack("stored.zip", {"a", "top.txt"}, {"-0"});
    std::string bytes = textOf(folder / "stored.zip");
    // Searches backwards from the start of the central directory. The data of an entry lies behind
    // its name, so the last "two" before that point is the data. Its "t" becomes "u", and the
    // checksum no longer fits.
    bytes[bytes.rfind("two", bytes.find("PK\1\2"))] ^= 1;  // its data, not its name
    std::ofstream(folder / "stored.zip", std::ios::binary) << bytes;
    ASSERT_TRUE(document.openArchive(folder / "stored.zip"));
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    const ExtractOutcome outcome = ExtractFiles(document, nullptr, {}, out, ExtractWay::AtOnce);
    EXPECT_FALSE(outcome.done);
    EXPECT_EQ(outcome.text, Tr(Str::CouldNotExtract));
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said.front().contains("two.txt")) << user.said.front().toStdString();
    EXPECT_FALSE(fs::exists(out / "a/b/deep/more/two.txt"));
    EXPECT_EQ(textOf(out / "a/b/deep/one.txt"), "one");
    EXPECT_EQ(textOf(out / "top.txt"), "new");
}

TEST_F(Extract, TheSmallDialogAsksAndRemembers) {
    // Empties the first place of the history, so that what is found there later can come from this
    // test alone.
    WriteProfileString(Setting("DirHistory", "File%d").of(1), "");
    {
        ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
        // A cancelled dialog must leave no trace: no folder made and nothing remembered.
        EXPECT_FALSE(ExtractFiles(document, nullptr, {}, out, ExtractWay::Quick).done);
        EXPECT_FALSE(fs::exists(out));
        EXPECT_EQ(GetProfileString(Setting("DirHistory", "File%d").of(1)), "");
    }
    constexpr int openAfterwards = 1461;
    // The first answer presses the box for opening the folder, which the fixture had off; the
    // second confirms. So the setting has to be 1 afterwards.
    ScriptedUser user({{openAfterwards}, {Button::Ok}});
    EXPECT_TRUE(ExtractFiles(document, nullptr, {}, out, ExtractWay::Quick).done);
    EXPECT_EQ(GetProfileInt({"Option", "Exploler"}), 1);
    // The chosen folder is remembered with a slash at its end.
    EXPECT_EQ(GetProfileString(Setting("DirHistory", "File%d").of(1)), out.string() + "/");
    EXPECT_TRUE(fs::exists(out / "top.txt"));
}

// As while it still arrives, or after a download that has ended too early.
TEST_F(Extract, ATarThatWasCutBetweenTwoEntriesStays) {
    const fs::path tar = folder / "data.tar", done = folder / "done";
    std::error_code trouble;
    const std::vector<std::string> arguments = {"tar", "-C", folder / "in", "-cf", tar, "top.txt", "a/b/deeper.txt"};
    ASSERT_EQ(RunConsoleTool(arguments, {}, trouble).exitCode, 0) << trouble.message();
    // A tar entry is a header of 512 bytes and its data, filled up to blocks of 512. Both files
    // are smaller than a block, so the first entry ends at 1024.
    constexpr uintmax_t oneEntry = 1024;
    // The second length is that of the whole file, whose copy must go away. This shows that the
    // missing mark alone keeps the other one.
    for (const uintmax_t length : {oneEntry, fs::file_size(tar)}) {
        const fs::path copy = folder / (std::to_string(length) + ".tar");
        fs::copy_file(tar, copy);
        fs::resize_file(copy, length);
        const ArcFile archive = GetArc().GetArcType(copy, trouble);
        const ExtractPlan plan{.folder = out / copy.stem(), .archiveGoesTo = done};
        ArcOperation operation;
        operation.kind = OperationKind::ExtractAll;
        const ExtractOutcome outcome = ExtractByPlan(nullptr, archive, nullptr, {}, plan, operation);
        // True for the cut one as well: nothing in it fails, and the mark is missing just in the
        // log. So `whole`, and not `done`, has to keep it in place.
        EXPECT_TRUE(outcome.done);
        FinishExtraction(nullptr, archive, plan, outcome);
        EXPECT_EQ(fs::exists(copy), length == oneEntry);
        EXPECT_EQ(outcome.text.contains(Tr(Str::EndMarkMissing)), length == oneEntry) << "or nobody knows why it stays";
    }
}

// Goes through the reasons for which the archive has to stay: a file left out, a change during the
// extraction, a destination whose disk is missing, and an extraction that never began. At the end
// nothing speaks against it, and it moves.
TEST_F(Extract, TheArchiveGoesAwayOnlyWhenAllOfItIsThere) {
    ExtractPlan plan;
    plan.folder = out;
    plan.archiveGoesTo = folder / "done";
    const ArcFile archive = document.current();
    // Both halves in a row with an operation of its own each time, so that no result or cancel is
    // carried over. The plan is taken by reference, so changes to it below take effect.
    const auto extract = [&] {
        ArcOperation operation;
        operation.kind = OperationKind::ExtractAll;
        FinishExtraction(nullptr, archive, plan, ExtractByPlan(nullptr, archive, nullptr, {}, plan, operation));
    };
    write(out / "top.txt", "old");
    {
        // The extraction itself succeeds here. One skipped file is enough to make it not whole.
        ScriptedUser user({ScriptedUser::Answer{Button::No}});  // the old one stays
        extract();
        EXPECT_TRUE(fs::exists(archive.path));
    }
    // Cleared between the steps, or the files of the last one would raise questions in the next.
    fs::remove_all(out);
    {
        ArcOperation operation;
        operation.kind = OperationKind::ExtractAll;
        // Called during the extraction and so after the first stamp was taken. One byte more is
        // enough for the stamps to differ.
        operation.changed = [&] { fs::resize_file(archive.path, archive.size + 1); };  // somebody saves it meanwhile
        FinishExtraction(nullptr, archive, plan, ExtractByPlan(nullptr, archive, nullptr, {}, plan, operation));
        EXPECT_TRUE(fs::exists(archive.path));
        // Back to its old length, as the steps below need the archive as it was packed.
        fs::resize_file(archive.path, archive.size);
    }
    fs::remove_all(out);
    {
        ScriptedUser user;
        plan.archiveGoesTo = "/media/kavoro-stick/done";  // chosen weeks ago
        extract();
        // The one thing said: the extraction went well, and the missing disk is noticed before any
        // file is moved.
        EXPECT_EQ(user.said, std::vector{"/media/kavoro-stick/done\n\n" + Tr(Str::DeviceNotReady)});
        ASSERT_TRUE(fs::exists(archive.path));
        plan.folder = "/media/kavoro-stick/new";
        extract();
        // Now the folder for the files is missing instead. ExtractByPlan returns before making it,
        // and FinishExtraction does nothing more, as the outcome is not done.
        EXPECT_EQ(user.said.back(), "/media/kavoro-stick/new\n\n" + Tr(Str::DeviceNotReady));
        EXPECT_FALSE(fs::exists("/media/kavoro-stick"));
        // In a folder that is there, the archive's own is new. Only root may make it, and it goes again.
        plan.folder = "/media";
        // Laid flat, the files get the archive's own folder without a look at what is at its top.
        // So it is settled at once and lies in a folder that exists.
        plan.choices.withoutFolders = plan.folderPerArchive = true;
        ArcOperation stopped;
        stopped.kind = OperationKind::ExtractAll;
        // Cancelled before it starts, so nothing is extracted where the folder can be made.
        stopped.cancel = true;
        const size_t told = user.said.size();
        ExtractByPlan(nullptr, archive, nullptr, {}, plan, stopped);
        // Root can make the folder, and nothing need be said. Others are told that it cannot be
        // made, but not that the device is missing, since "/media" itself is there.
        EXPECT_TRUE(user.said.size() == told || !user.said.back().contains(Tr(Str::DeviceNotReady)));
        plan.choices.withoutFolders = plan.folderPerArchive = false;
        plan.folder = out;
        plan.archiveGoesTo = folder / "done";
    }
    fs::remove_all(out);
    extract();
    EXPECT_FALSE(fs::exists(archive.path));
    EXPECT_TRUE(fs::exists(folder / "done/data.zip"));
}

// Sticks and shares may have no trash, as this disk has none: the user is asked.
TEST_F(Extract, AnArchiveStaysThatIsSavedOrLeftAloneDuringTheQuestionAboutItsDeletion) {
    // The process number keeps test runs at the same time from using the same file.
    const fs::path archive = "/dev/shm/kavoro-" + std::to_string(getpid()) + ".zip";
    // Three courses of the same question: the archive is saved meanwhile, the folder with the
    // extracted files is gone so that its disk cannot be flushed, and nothing has changed. Only in
    // the last may the Yes delete it.
    const struct {
        const char* contents;
        fs::path extracted;
        bool stays;
    } cases[] = {{"with new entries", folder, true},
                 {"extracted", folder / "a stick that was taken out", true},
                 {"extracted", folder, false}};
    for (const auto& [contents, extracted, stays] : cases) {
        write(archive, "extracted");
        // Runs while the question is open. FinishExtraction has taken its stamp by then, so
        // writing here is a save during the question.
        WhenDialogOpens([&, contents = contents, stays = stays](QWidget* question) {
            if (contents != std::string("extracted")) write(archive, contents);
            // When the archive stays, a second box tells why. Its handler has to be in place
            // before Yes is pressed, or nobody would close that box.
            if (stays) WhenDialogOpens([](QWidget* reason) { reason->close(); });
            Press(question, Button::Yes);
        });
        // No extraction takes place. The outcome says that all went well, so what keeps the
        // archive can only be the check before its deletion.
        FinishExtraction(nullptr, {.path = archive, .type = ArchiveTypeCode::Zip}, {.archiveGoesTo = ToTrash},
                         {.done = true, .whole = true, .folder = extracted});
        EXPECT_EQ(fs::exists(archive), stays) << contents << extracted;
    }
    fs::remove(archive);
}

TEST_F(Extract, ASetOfWhichOneVolumeCannotGoStaysTogether) {
    const std::vector<std::string> volumes = {"set.7z.001", "set.7z.002", "set.7z.003"};
    for (const std::string& volume : volumes) write(folder / volume, volume);
    // A folder that is not empty lies where the second volume should go, so that one cannot be
    // moved there. It is not among the files to replace either, so the single answer is for the
    // message about the failure.
    fs::create_directories(folder / "done/set.7z.002/in the way");
    ExtractPlan plan;
    plan.archiveGoesTo = folder / "done";
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    FinishExtraction(nullptr, {.path = folder / volumes[0], .type = ArchiveTypeCode::SevenZip}, plan,
                     {.done = true, .whole = true});
    // The first volume may have arrived already and must have come back, or the set would be torn
    // apart.
    for (const std::string& volume : volumes) EXPECT_TRUE(fs::exists(folder / volume)) << volume;
}

// One question stands for all three volumes. After a No both sets are as before, and after a Yes
// the new one has taken the place of the old one completely.
TEST_F(Extract, ASetReplacesAllOfAnotherOneOrNothing) {
    const std::vector<std::string> volumes = {"set.7z.001", "set.7z.002", "set.7z.003"};
    for (const std::string& volume : volumes) write(folder / volume, "new");
    for (const std::string& volume : volumes) write(folder / "done" / volume, "old");
    const ArcFile archive{.path = folder / volumes[0], .type = ArchiveTypeCode::SevenZip};
    ExtractPlan plan;
    plan.archiveGoesTo = folder / "done";
    // No comes first, because it has to leave everything in place for the second round.
    for (const int answer : {Button::No, Button::Yes}) {
        // The second answer should not be needed. If the volumes were asked about one by one, this
        // No would keep an old one, and the comparison below would fail.
        ScriptedUser user({ScriptedUser::Answer{answer}, ScriptedUser::Answer{Button::No}});
        FinishExtraction(nullptr, archive, plan, {.done = true, .whole = true});
        const bool isReplaced = answer == Button::Yes;
        for (const std::string& volume : volumes) {
            EXPECT_EQ(textOf(folder / "done" / volume), isReplaced ? "new" : "old") << volume;
            EXPECT_NE(fs::exists(folder / volume), isReplaced) << volume;
        }
    }
}

// The set goes to another disk, one that claims 1000 bytes free. One byte too many in the second
// volume must stop the move before the first volume has replaced anything.
TEST_F(Extract, ASetForWhichThereIsNoRoomReplacesNoPartOfAnotherOne) {
    const std::vector<std::string> volumes = {"set.7z.001", "set.7z.002", "set.7z.003"};
    const fs::path disk = "/dev/shm/kavoro-" + std::to_string(getpid()), done = disk / nameOfSmallDisk;
    for (const std::string& volume : volumes) write(done / volume, "old");
    const ArcFile archive{.path = folder / volumes[0], .type = ArchiveTypeCode::SevenZip};
    ExtractPlan plan;
    plan.archiveGoesTo = done;
    // The first volume and the old one that it replaces have 3 bytes each, so 1000 are free for
    // the second: 1001 are too many, 1000 just fit. Then the old second one goes and leaves 3 for
    // the third. The size that fails comes first, as it changes nothing.
    for (const size_t size : {roomOnSmallDisk + 1, roomOnSmallDisk}) {
        for (const std::string& volume : volumes)
            write(folder / volume, volume == volumes[1] ? std::string(size, 'n') : "new");
        ScriptedUser user({ScriptedUser::Answer{Button::Yes}, ScriptedUser::Answer{Button::Ok}});
        FinishExtraction(nullptr, archive, plan, {.done = true, .whole = true});
        const bool fits = size == roomOnSmallDisk;
        // The question about replacing comes both times. When there is no room, the message about
        // that follows, which takes the second answer.
        EXPECT_EQ(user.said.size(), fits ? 1u : 2u);
        for (const std::string& volume : volumes) {
            EXPECT_EQ(textOf(done / volume) != "old", fits) << volume;
            EXPECT_NE(fs::exists(folder / volume), fits) << volume;
        }
    }
    fs::remove_all(disk);
}

TEST_F(Extract, WhenTheShownFolderIsGoneTheOneAboveItIsShown) {
    // Two levels of this path vanish below, "more" and "deep" with it, so going up a single one
    // would not be enough.
    document.current().currentFolder = "a/b/deep/more";
    fs::remove_all(folder / "in/a/b/deep");
    // Has to go first: zip adds to an archive that exists and would keep the old entries in it.
    fs::remove(folder / "data.zip");
    pack("data.zip", {"a"});
    ASSERT_TRUE(document.refresh(document.current()));
    // "a/b" still holds "deeper.txt" and is the nearest folder above that is left.
    EXPECT_EQ(document.current().currentFolder, "a/b");
}
