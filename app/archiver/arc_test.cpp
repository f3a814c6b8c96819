/*
 * Tests the archive functions on small archives made with the zip and 7z programs, and the
 * OperationHost on its own. ScriptedUser stands in for the person: it answers boxes from a
 * prepared list and collects their texts in said, so a test can check both the result and what was
 * told. Host callbacks are mostly called through RunOnWorker, as the engine's work runs on a
 * worker too. Display flag, remembered passwords and time limit are shared by the whole process,
 * so tests that change them put them back or clear them.
 */
#include "app/archiver/arc.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <QApplication>
#include <QClipboard>
#include <QDialog>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <utility>

#include "app/archiver/host.h"
#include "app/archiver/locked_rar.h"
#include "app/archiver/messages.h"
#include "app/core/scripted_user.h"
#include "app/security/arc_passwords.h"
#include "common/archives/volumes.h"
#include "common/base/places.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/look/worker.h"
#include "common/modules/modules.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "engine/dialogs/progress.h"

namespace fs = std::filesystem;

namespace {
// Gives each test a fresh sample.zip with three files in nested folders, an untouched operation
// and no table.
class ArcTest : public FolderTest {
protected:
    void SetUp() override {
        write(folder / "in/docs/read me.txt", "hello");
        write(folder / "in/docs/deep/numbers", std::string(100'000, '7'));
        write(folder / "in/top.txt", "top");
        archive = folder / "sample.zip";
        const std::string make = "cd '" + (folder / "in").string() + "' && zip -qr ../sample.zip docs top.txt";
        ASSERT_EQ(std::system(make.c_str()), 0);
    }

    // Probes anew at each call, for tests that start from a known type and not from a bare path.
    ArcFile probed() {
        std::error_code trouble;
        const ArcFile file = GetArc().GetArcType(archive, trouble);
        EXPECT_FALSE(trouble);
        return file;
    }

    std::string archive;
    ArcOperation operation;
    std::shared_ptr<ArcEntryMap> entries;
};
}  // namespace

TEST_F(ArcTest, ListsAndAnswersQuestions) {
    ArcFile file{.path = archive};
    EXPECT_EQ(GetArc().ReadArchiveList(file, operation, entries), ArcDone);
    EXPECT_EQ(file.type, ArchiveTypeCode::Zip);
    ASSERT_TRUE(entries);
    // Three files and the two folders docs and docs/deep, which zip -r stores as entries of their
    // own.
    EXPECT_EQ(entries->size(), 5u);
    EXPECT_EQ((*entries)[entries->find("docs/deep/numbers")].size, 100'000);
    // 5 bytes of "hello", 100'000 sevens and 3 of "top"; folders add nothing.
    EXPECT_EQ(entries->totals(ArcEntryMap::None).size, 100'008u);

    EXPECT_EQ(GetArc().CheckArchive(file), 1);
    EXPECT_EQ(GetArc().IsEncrypted(file), 0);
    EXPECT_NE(GetArc().RunListCommand(file, operation).find("numbers"), std::string::npos);
}

TEST_F(ArcTest, KeepsTheOldTableWhenNothingCanBeRead) {
    ScriptedUser user;
    // The same pointer in both, so the later comparisons show that the table was not even
    // exchanged for an equal one.
    const auto old = entries = std::make_shared<ArcEntryMap>();
    // Cancelled before it begins: the call must come back without a word to the user.
    operation.cancel = true;
    ArcFile file{.path = archive};
    EXPECT_EQ(GetArc().ReadArchiveList(file, operation, entries), ArcCancelled);
    EXPECT_EQ(entries, old);
    EXPECT_TRUE(user.said.empty());

    operation.cancel = false;
    write(folder / "text.zip", "no archive at all");
    file = {.path = folder / "text.zip"};
    EXPECT_EQ(GetArc().ReadArchiveList(file, operation, entries), ArcFailed);
    file = {.path = folder / "missing.zip"};
    EXPECT_EQ(GetArc().ReadArchiveList(file, operation, entries), ArcFailed);
    EXPECT_EQ(entries, old);
    // One message for each of the two failures, and none from the cancelled call.
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_EQ(user.said[0], Tr(Str::UnsupportedOrBrokenArchive, (folder / "text.zip").string()));
    EXPECT_TRUE(user.said[1].contains("missing.zip"));
}

TEST_F(ArcTest, OnlyPiecesOfASplitFileAreToBeJoined) {
    // Takes the last byte off and puts an x there, so the size stays right and only the content is
    // wrong. The end of a 7z set is where its header lies.
    const std::string damage = "truncate -s -1 set.7z.002 && printf x >> set.7z.002";  // the set stays whole
    const std::string make = "cd '" + folder.string() + "' && 7z a -mx=0 -v60k set.7z in >/dev/null && " + damage +
                             " && split -b 300 sample.zip sample.zip.";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ScriptedUser user;
    for (const char* name : {"set.7z.001", "sample.zip.aa"}) {
        ArcFile file{.path = folder / name};
        EXPECT_NE(GetArc().ReadArchiveList(file, operation, entries), ArcDone) << name;
    }
    // Both files are pieces, but just the plain split of sample.zip gets the advice to join them;
    // the 7z volumes are told as broken.
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_EQ(user.said[0], Tr(Str::UnsupportedOrBrokenArchive, (folder / "set.7z.001").string()));
    EXPECT_TRUE(user.said[1].endsWith(SplitPieceText)) << user.said[1].toStdString();
}

TEST_F(ArcTest, ShowsWhatABrokenArchiveStillHas) {
    ScriptedUser user;
    // The end record of a zip without a comment has 22 bytes, so cutting 60 also takes 38 bytes
    // from the last directory entry. The entries before it stay readable.
    fs::resize_file(archive, fs::file_size(archive) - 60);  // the directory breaks off
    ArcFile file{.path = archive};
    EXPECT_EQ(GetArc().ReadArchiveList(file, operation, entries), ArcDamaged);
    ASSERT_TRUE(entries);
    EXPECT_NE(entries->find("docs/read me.txt"), ArcEntryMap::None);
    // One box about the damage. With ExtractAll as the operation's kind, ReadArchiveList would
    // have left it out.
    EXPECT_EQ(user.said.size(), 1u);
}

TEST_F(ArcTest, TestsAndExtractsWithQuestions) {
    write(folder / "out/top.txt", "mine");
    const ArcFile file = probed();
    EXPECT_EQ(GetArc().Command(GetArc().MakeCommand(OperationKind::Test, file), operation).code, ArcDone);

    operation.kind = OperationKind::ExtractAll;
    int reports = 0;
    operation.changed = [&] { ++reports; };
    ArcCommand command = GetArc().MakeCommand(operation.kind, file);
    command.outputFolder = folder / "out";
    {
        // Has no answers prepared, so the question about the existing top.txt is closed, which
        // counts as a cancel. The block ends this user before the next command runs.
        ScriptedUser closesTheQuestion;
        EXPECT_EQ(GetArc().Command(command, operation).code, ArcCancelled);
        EXPECT_EQ(closesTheQuestion.said.size(), 1u);
    }
    EXPECT_EQ(read(folder / "out/top.txt"), "mine");

    // With the answer already in the operation, the same command overwrites top.txt and no
    // ScriptedUser is needed.
    operation.overwriteAnswer = ZelborAll;  // from an earlier archive of the batch
    EXPECT_EQ(GetArc().Command(command, operation).code, ArcDone);
    EXPECT_EQ(read(folder / "out/top.txt"), "top");
    EXPECT_EQ(read(folder / "out/docs/deep/numbers"), std::string(100'000, '7'));
    EXPECT_GT(reports, 0);
    // Progress has to arrive at exactly the announced total, not just near it.
    EXPECT_EQ(operation.total.bytes, operation.done.bytes);

    operation.cancel = true;
    EXPECT_EQ(GetArc().Command(command, operation).code, ArcCancelled);
}

TEST_F(ArcTest, NamesWhatFailed) {
    ScriptedUser user;
    ArcCommand command = GetArc().MakeCommand(OperationKind::Extract, probed());
    command.outputFolder = folder / "out";
    // One name that exists and one that does not: the first must still be extracted, and the
    // single box names the second.
    command.names = {{.path = "docs/read me.txt"}, {.path = "not there"}};
    EXPECT_EQ(GetArc().Command(command, operation).code, ArcSomeFailed);
    EXPECT_EQ(read(folder / "out/docs/read me.txt"), "hello");
    ASSERT_EQ(user.said.size(), 1u);
    EXPECT_TRUE(user.said[0].contains("not there"));
}

TEST_F(ArcTest, SaysThatMoreIsMissingThanItNames) {
    ScriptedUser user;
    const ArcCommand command = GetArc().MakeCommand(OperationKind::Extract, probed());
    const std::vector<ArcFailure> stoppedAt = {{"docs/deep/numbers", "the disk is full"}};
    // The same failure twice, told apart by the code: ArcFailed means the work stopped there, so
    // the text adds that the rest was not extracted. After ArcSomeFailed the others went on, and
    // that sentence must be missing.
    TellFailures(command, {.code = ArcFailed, .failures = stoppedAt, .files = 1});
    TellFailures(command, {.code = ArcSomeFailed, .failures = stoppedAt, .files = 2});
    ASSERT_EQ(user.said.size(), 2u);
    EXPECT_TRUE(user.said[0].contains("残りの項目は解凍されていません")) << user.said[0].toStdString();
    EXPECT_FALSE(user.said[1].contains("残りの項目")) << user.said[1].toStdString();
}

TEST_F(ArcTest, TellsHowToInstallWhatAnEncryptedRarNeeds) {
    // The message under test appears just where the library is missing.
    if (FindArcLibrary("UnRAR64.dll")) GTEST_SKIP() << "the library is installed";
    archive = folder / "locked.rar";
    write(archive, QByteArray::fromBase64(LockedRar).toStdString());
    ArcCommand command = GetArc().MakeCommand(OperationKind::ExtractAll, probed());
    command.outputFolder = folder / "out";
    // The number of the button whose press should put the install command on the clipboard.
    constexpr int copyButton = 1001;
    ScriptedUser user(std::deque<ScriptedUser::Answer>{{copyButton}});
    EXPECT_EQ(GetArc().Command(command, operation).code, ArcSomeFailed);
    // The entry that needs no password comes out although the locked one fails.
    EXPECT_EQ(read(folder / "out/open"), "x");
    ASSERT_FALSE(user.said.empty());
    EXPECT_TRUE(user.said[0].contains("secret")) << user.said[0].toStdString();
    EXPECT_EQ(QApplication::clipboard()->text(), "sudo apt install libunrar5");
}

// Runs through the cases with and without a folder for each archive. sample.zip gives the folder
// name sample; if the entries already lie in a folder of that name, the user decides whether it is
// nested.
TEST_F(ArcTest, FindsTheFolderOfAWholeArchive) {
    const auto resolve = [&](std::vector<const char*> paths, int answer, std::string& target) {
        ArcEntryMap table;
        for (const char* path : paths) table.add(path, ArcEntry{});
        table.finish();
        ScriptedUser user(std::deque<ScriptedUser::Answer>{{answer}});
        target = folder / "out";
        // Both are emptied so that the answer from one case does not serve the next.
        operation.received.clear();
        operation.folderAnswers.clear();
        return GetArc().ResolveExtractFolder({.path = archive}, &table, target, operation);
    };
    std::string target;
    EXPECT_TRUE(resolve({"a", "b"}, 0, target));
    EXPECT_EQ(target, folder / "out");  // no folder wanted
    operation.choices.folderPerArchive = true;
    EXPECT_TRUE(resolve({"a", "b"}, 0, target));
    EXPECT_EQ(target, folder / "out/sample");
    EXPECT_TRUE(resolve({"sample/a", "sample/b"}, Button::Yes, target));
    // Yes keeps out as the target, since the archive brings its own sample folder.
    EXPECT_EQ(target, folder / "out");  // no folder of that name in itself
    EXPECT_TRUE(resolve({"sample/a", "sample/b"}, Button::No, target));
    EXPECT_EQ(target, folder / "out/sample");
    EXPECT_FALSE(resolve({"sample/a"}, Button::Cancel, target));
}

TEST(OperationHost, AsksForAPasswordOnlyWhenNoneIsKnown) {
    ArcOperation operation;
    operation.password.emplace("of the batch");
    ArcPasswords().RememberArcPassword("/a.zip", "remembered");
    // One answer for four questions in the loop: the first two passwords are found without asking,
    // the third is typed here, and the fourth question finds the script empty.
    ScriptedUser user(std::deque<ScriptedUser::Answer>{{Button::Ok, "が"}});
    OperationHost host(operation, "of the command");
    const ZelborHost& record = *host.record();
    std::vector<std::string> given;
    const int last = RunOnWorker([&] {
        char answer[64];
        int code = ZelborYes;
        while (code == ZelborYes) {
            // The flag is 0 at the first call and 1 afterwards, when a password has already been
            // given.
            code = record.password(record.owner, "/a.zip", "x", !given.empty(), answer, sizeof answer);
            if (code == ZelborYes) given.push_back(answer);
        }
        // The accepted spelling differs from the typed one in its bytes. It is the accepted one
        // that must be remembered and handed to the operation.
        record.passwordAccepted(record.owner, "/b.zip", "か\u3099");  // the same letter, as a Mac writes it
        return code;
    });
    EXPECT_EQ(given, (std::vector<std::string>{"of the batch", "remembered", "が"}));
    EXPECT_EQ(last, ZelborCancel);
    EXPECT_EQ(ArcPasswords().FindArcPassword("/b.zip"), "か\u3099");
    // The checks on the operation's password come after this call.
    host.finish();
    EXPECT_EQ(operation.password, "か\u3099");  // the next archive of a batch tries it first
}

// Imported passwords have the paths of another computer.
TEST(OperationHost, WithoutADisplayAnUnlockedWindowGivesTheKeyToAllPasswords) {
    // Plays the unlocked password window within this process and answers requests over the
    // channel.
    CMemArcPassData window;
    ASSERT_TRUE(window.SetMasterPassword("master", Authentication::MasterPassword));
    ASSERT_TRUE(window.addRecords({{"/elsewhere/imported.zip", {"generated"}}}));
    InstanceChannel channel;
    ASSERT_TRUE(channel.listen([&](const QCborMap& request) { return window.answer(request); }));
    const fs::path sockets = UserFolder(UserPlace::Runtime);
    // Gives this process's socket a second name beside its process number, so that a different
    // number also leads to the window.
    fs::create_symlink(sockets / std::to_string(getpid()), sockets / "1");

    SetHasDisplay(false);
    // The old limit is kept for the end of the test, because the variable is shared.
    const int usualTimeLimit = std::exchange(passwordTimeLimit, 60'000);
    ArcOperation operation;
    OperationHost host(operation, {});
    const ZelborHost& record = *host.record();
    char answer[64] = {};
    // Same file name, different folder: the password recorded for /elsewhere must be found for
    // /here.
    RunOnWorker([&] { record.password(record.owner, "/here/imported.zip", "x", 0, answer, sizeof answer); });
    EXPECT_STREQ(answer, "generated");
    passwordTimeLimit = usualTimeLimit;
    SetHasDisplay(true);
    fs::remove(sockets / "1");
    EXPECT_TRUE(ArcPasswords().reset());
}

// The program for DGCA archives may want a key file, and fails with any password.
TEST_F(ArcTest, APasswordOfAnotherArchiveTakesNoKeyFilesPlace) {
    ArcPasswords().RememberArcPassword("/keys.zip", "of another");
    // Both files have the same content and differ in name. For keys.old.zip the password of
    // /keys.zip is used without a question, while keys.dgc must lead to one.
    for (const auto& [name, asks] : {std::pair("keys.old.zip", false), {"keys.dgc", true}}) {
        const std::string path = folder / name;
        write(path, "DGCA 1");
        ArcOperation operation;
        const ScriptedUser user;
        OperationHost host(operation, {});
        const ZelborHost& record = *host.record();
        char answer[64];
        RunOnWorker([&] { record.password(record.owner, path.c_str(), "", 0, answer, sizeof answer); });
        EXPECT_EQ(!user.said.empty(), asks) << name;
    }
    // Removed again, as later tests use the same store.
    ArcPasswords().ForgetArcPassword("/keys.zip");
}

TEST(OperationHost, ProgressBlocksNoBoxThatOpenedMeanwhile) {
    QWidget window;
    window.show();
    QDialog box(&window);
    ArcOperation operation;
    operation.kind = OperationKind::Extract;
    OperationHost host(operation, {});
    const auto begin = [&](uint32_t items) {
        host.record()->started(host.record()->owner, 'x', 0, items);
        // The report reaches the operation later through the window's thread. Waiting for the new
        // number of items ensures that it was handled before the test looks for a dialog.
        return WaitFor([&] { return operation.total.items == items; });
    };
    box.open();
    EXPECT_TRUE(begin(1));
    // While the box is open, no progress dialog may be attached to it.
    EXPECT_FALSE(box.findChild<ProgressDialog*>());
    box.close();
    EXPECT_TRUE(begin(2));
    ASSERT_TRUE(window.findChild<ProgressDialog*>());
    EXPECT_EQ(window.findChild<ProgressDialog*>()->windowModality(), Qt::WindowModal);
    // Ends the first host before the next one opens its dialog in the same window.
    host.finish();

    operation.blocksWindow = false;
    OperationHost next(operation, {});
    next.record()->started(next.record()->owner, 'x', 0, 3);
    ASSERT_TRUE(WaitFor([&] { return window.findChild<ProgressDialog*>() != nullptr; }));
    EXPECT_EQ(window.findChild<ProgressDialog*>()->windowModality(), Qt::NonModal);
}

// A damaged entry is told that way, and the mark of another computer. Only what asks nothing may wait for the end.
TEST(OperationHost, AQuestionMarkedAsInformationIsAsked) {
    ArcOperation operation;
    OperationHost host(operation, {});
    const ZelborHost& record = *host.record();
    ScriptedUser user({ScriptedUser::Answer{Button::No}});
    // The information icon alone must not turn this into a notice for later: the Yes and No
    // buttons make it a question, so the answer comes back and notice stays empty.
    EXPECT_EQ(record.message(record.owner, Box::Information | Box::YesNo, "go on?", nullptr, nullptr, nullptr),
              Button::No);
    EXPECT_EQ(host.notice(), "");
}

TEST(OperationHost, WhoLacksAVolumeMayGoOnWithTheOthers) {
    ArcOperation operation;
    OperationHost host(operation, {});
    const ZelborHost& record = *host.record();
    // The question is whether to go on without the volume. Yes gives ZelborNo, meaning no volume
    // but carry on; No gives ZelborCancel, which stops.
    for (const auto& [button, answer] : {std::pair(Button::Yes, ZelborNo), {Button::No, ZelborCancel}}) {
        ScriptedUser user({{}, {button}});  // the first closes the file dialog
        char path[64];
        EXPECT_EQ(record.nextVolume(record.owner, "/tmp/a.z02", path, sizeof path), answer);
        ASSERT_EQ(user.said.size(), 2u);
        EXPECT_TRUE(user.said[1].startsWith("/tmp/a.z02"));
    }
}

TEST(OperationHost, GivesHarmlessAnswersWithoutADisplay) {
    // Holds for the whole process, so it is switched back at the end; otherwise the following
    // tests would get no boxes.
    SetHasDisplay(false);
    ArcOperation operation;
    OperationHost host(operation, {});
    const ZelborHost& record = *host.record();
    const ZelborItem item{"x", 1, 0};
    char answer[64];
    // Without anyone to ask, an existing file is kept and a missing volume is given up.
    EXPECT_EQ(record.overwrite(record.owner, &item, &item, answer, sizeof answer), ZelborNo);
    EXPECT_EQ(record.nextVolume(record.owner, "x.002", answer, sizeof answer), ZelborNo);
    testing::internal::CaptureStderr();
    EXPECT_EQ(record.codePage(record.owner, "\x83", 1), 0);
    // The undecided name goes to the error output with its raw byte, so the user can still see
    // which one it was.
    EXPECT_TRUE(testing::internal::GetCapturedStderr().starts_with("\x83: "));
    SetHasDisplay(true);
}
