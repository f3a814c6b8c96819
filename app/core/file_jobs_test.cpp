/*
 * Runs whole jobs through CopyFileWithProgress on real files in a folder of the fixture, then
 * looks at the disk and at the result's flags. Disks with limits are played by replacing two
 * system functions, which static flags switch on; a test that sets one has to clear it again, as
 * they are shared. Questions are answered by handlers that are registered before the job starts.
 * Further tests look at the progress window itself, at the trash with its notes and its message to
 * the desktop, and at the joining of two files.
 */
#include "app/core/file_jobs.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/un.h>
#include <unistd.h>

#include <QApplication>
#include <QDBusConnection>
#include <QDialog>
#include <QElapsedTimer>
#include <QLabel>
#include <QTimer>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <filesystem>
#include <fstream>
#include <thread>

#include "common/base/descriptor.h"
#include "common/files/folders.h"
#include "common/look/message_box.h"
#include "common/testing/folder_test.h"
#include "common/testing/own_session_bus.h"
#include "common/testing/refused_call.h"
#include "common/testing/window_tests.h"
#include "engine/dialogs/control_numbers.h"

namespace fs = std::filesystem;

static bool isDiskWithoutLinks = false;

// A disk as of Windows tells that it takes no links only where the name is free.
extern "C" int symlinkat(const char* target, int at, const char* name) noexcept {
    // The program's own definition is taken in place of the C library's. It goes to the kernel
    // directly, since a call by name would end up here again.
    if (!isDiskWithoutLinks) return static_cast<int>(syscall(SYS_symlinkat, target, at, name));
    errno = faccessat(at, name, F_OK, AT_SYMLINK_NOFOLLOW) == 0 ? EEXIST : EPERM;
    return -1;
}

// A disk that takes its time for each file.
static std::atomic<bool> isDiskSlow = false;

// At 20 ms for each entry, a folder of 1000 takes at least 20 seconds, long enough to be stopped
// halfway.
extern "C" int unlinkat(int at, const char* name, int flags) noexcept {
    if (isDiskSlow) std::this_thread::sleep_for(std::chrono::milliseconds(20));
    return static_cast<int>(syscall(SYS_unlinkat, at, name, flags));
}

namespace {

class FileJobs : public FolderTest {};

}  // namespace

TEST_F(FileJobs, FoldersAreMergedAndLinksStayLinks) {
    write(folder / "from/a/one", "1");
    write(folder / "from/a/b/two", "22");
    fs::create_symlink("one", folder / "from/a/link");
    write(folder / "to/a/old", "old");
    // Differs from the source's mode on purpose. The folder was there before, so keepFolderFacts
    // must not touch it, and the check at the end would show if it did.
    chmod((folder / "to/a").c_str(), 0770);  // for colleagues
    const FileJobResult result = CopyFileWithProgress(nullptr, {folder / "from/a"}, folder / "to/", FileJob::Copy);
    EXPECT_TRUE(result.isWhole);
    EXPECT_EQ(read(folder / "to/a/b/two"), "22");
    EXPECT_EQ(read(folder / "to/a/old"), "old");
    // The link's text is compared. It is relative and has to arrive unchanged, not as a copy of
    // the file that it leads to.
    EXPECT_EQ(fs::read_symlink(folder / "to/a/link"), "one");
    EXPECT_EQ(fs::status(folder / "to/a").permissions(), fs::perms(0770));
    EXPECT_TRUE(fs::exists(folder / "from/a/one"));
}

TEST_F(FileJobs, NamesBecomeWhatAStickFromWindowsTakes) {
    write(folder / "from/16:9?/10:30.txt", "half past ten");
    const FileJobResult moved =
        CopyFileWithProgress(nullptr, {folder / "from/16:9?"}, folder / "stick/", FileJob::Move);
    EXPECT_TRUE(moved.isWhole);
    // Cleaning is done for the folder's name and for the file's name in it: the colons and the
    // question mark each become an underscore.
    EXPECT_EQ(read(folder / "stick/16_9_/10_30.txt"), "half past ten");
    // The emptied source folder goes, too, as all that was in it has arrived.
    EXPECT_FALSE(fs::exists(folder / "from/16:9?"));
}

TEST_F(FileJobs, NamesThatBecomeOneOnAStickReplaceNoFile) {
    write(folder / "stick/10_30.txt", "old");
    const std::vector<std::string> names = {"10:30.txt", "10?30.txt", "10_30.txt"};
    std::vector<std::string> files;
    // Each file holds its own name, so the contents tell later which source went where.
    for (const std::string& name : names) write(files.emplace_back(folder / "from" / name), name);
    // With All each file would replace the one before, if ownPlace didn't send it elsewhere. The
    // file that was on the stick does give way, to the first source.
    const FileJobOptions options{.existing = FileJobOptions::All};
    EXPECT_TRUE(CopyFileWithProgress(nullptr, files, folder / "stick/", FileJob::Move, options).isWhole);
    EXPECT_EQ(read(folder / "stick/10_30.txt"), names[0]);
    EXPECT_EQ(read(folder / "stick/10_30 (1).txt"), names[1]);
    // This name needs no cleaning, yet its place has been taken by "10:30.txt" in the same job, so
    // it moves on to the next free number.
    EXPECT_EQ(read(folder / "stick/10_30 (2).txt"), names[2]);
}

TEST_F(FileJobs, AFileGivesWayOnlyToALinkThatCanBeMade) {
    fs::create_directory(folder / "from");
    fs::create_symlink("one", folder / "from/name");
    write(folder / "to/name", "old");
    FileJobOptions options;
    options.existing = FileJobOptions::All;
    isDiskWithoutLinks = true;
    // The target is in the way and may be replaced, but the link can't be made. The old file has
    // to survive that, as the next check shows.
    EXPECT_FALSE(CopyFileWithProgress(nullptr, {folder / "from/name"}, folder / "to/", FileJob::Copy, options).isWhole);
    isDiskWithoutLinks = false;
    EXPECT_EQ(read(folder / "to/name"), "old");
    // The same job on a disk that takes links: now the file gives way.
    EXPECT_TRUE(CopyFileWithProgress(nullptr, {folder / "from/name"}, folder / "to/", FileJob::Copy, options).isWhole);
    EXPECT_EQ(fs::read_symlink(folder / "to/name"), "one");
}

TEST_F(FileJobs, MovingKeepsWhatCouldNotArrive) {
    write(folder / "from/a/new", "new");
    write(folder / "from/a/same", "young");
    write(folder / "to/a/same", "old");
    FileJobOptions options;
    // Nothing is asked and nothing in the way is replaced, so "same" stays on both sides.
    options.existing = FileJobOptions::None;
    // "to" has no slash at its end, but is a folder already, so "a" is merged into the one there.
    EXPECT_FALSE(CopyFileWithProgress(nullptr, {folder / "from/a"}, folder / "to", FileJob::Move, options).isWhole);
    EXPECT_EQ(read(folder / "to/a/new"), "new");
    EXPECT_EQ(read(folder / "to/a/same"), "old");
    EXPECT_EQ(read(folder / "from/a/same"), "young");
    // What has arrived is gone from the source, although the folder as a whole is incomplete and
    // has to stay for "same".
    EXPECT_FALSE(fs::exists(folder / "from/a/new"));
}

TEST_F(FileJobs, ProgressNeverCoversAQuestion) {
    write(folder / "from/same", "young");
    write(folder / "to/same", "old");
    WhenDialogOpens([](QWidget* question) {
        QElapsedTimer thinking;
        // A second is longer than the half second after which the progress would show itself.
        const auto longer = [&] { return thinking.hasExpired(1000); };
        for (thinking.start(); !longer();) QApplication::processEvents(QEventLoop::AllEvents, 20);
        EXPECT_EQ(QApplication::activeModalWidget(), question);
        // Closing the question counts as a cancel, so the job below is not done. A No would have
        // left it done.
        question->close();
    });
    EXPECT_FALSE(CopyFileWithProgress(nullptr, {folder / "from/same"}, folder / "to/", FileJob::Copy).done);
    EXPECT_EQ(read(folder / "to/same"), "old");
}

TEST_F(FileJobs, AnAnswerIsOnlyForTheFileThatWasAskedAbout) {
    // Both answers would let the source win if nothing changed, because it is the newer one. They
    // differ in what happens once the target has changed.
    for (const int button : {OverwriteControl::NewerOnly, int{Button::Yes}}) {
        write(folder / "from/report", "edited");
        write(folder / "to/report", "old");
        // The target is 48 hours old and the source 24, so at the time of the question the source
        // is newer by a day.
        fs::last_write_time(folder / "to/report", fs::file_time_type::clock::now() - std::chrono::hours(48));
        fs::last_write_time(folder / "from/report", fs::file_time_type::clock::now() - std::chrono::hours(24));
        WhenDialogOpens([&](QWidget* question) {
            // Saved while the question is open: size and time are no longer those that the user
            // was shown.
            write(folder / "to/report", "work of the last minute");
            // After a Yes a second question has to come, and this handler closes it. After the
            // other answer none comes, since the times decide and the target is now the newer one.
            if (button == Button::Yes) WhenDialogOpens([](QWidget* again) { again->close(); });
            Press(question, button);
        });
        EXPECT_FALSE(CopyFileWithProgress(nullptr, {folder / "from/report"}, folder / "to/", FileJob::Copy).isWhole);
        EXPECT_EQ(read(folder / "to/report"), "work of the last minute");
    }
}

TEST_F(FileJobs, ProgressDoesNotFlashUpBetweenTwoQuestions) {
    QWidget owner;
    owner.show();
    CMyAnimate progress(&owner);
    const auto* dialog = owner.findChild<QDialog*>();
    // The label is found by its object name, which is the number of its control.
    const auto* phase = dialog->findChild<QLabel*>(QString::number(ProgressControl::Phase));
    QElapsedTimer sinceQuestion;
    {
        // The question lives in a block of its own, so that it is gone when the wait for the
        // progress begins.
        QDialog question(&owner);
        question.setModal(true);
        question.show();
        QElapsedTimer thinking;
        const auto longer = [&] { return thinking.hasExpired(1000); };
        for (thinking.start(); !longer();) QApplication::processEvents(QEventLoop::AllEvents, 20);
        // Started before the question closes, so the time measured is never shorter than what has
        // passed since then.
        sinceQuestion.start();
        progress.setStatus("asking");
        // The new text in the label shows that the progress has had its turn while the question
        // was still open.
        ASSERT_TRUE(WaitFor([&] { return phase->text() == "asking"; }));  // it has seen the question once more
    }
    EXPECT_TRUE(WaitFor([&] { return dialog->isVisible(); }));
    // The half second starts anew after a question. Had it run on during the second of thinking,
    // the progress would be there at once.
    EXPECT_GE(sinceQuestion.elapsed(), 500);
}

TEST_F(FileJobs, ProgressTakesNoKeyboardFromAnotherProgram) {
    QWidget owner;  // nothing is shown yet: another program has the keyboard
    const CMyAnimate progress(&owner);
    const auto* dialog = owner.findChild<QDialog*>();
    // It does show itself, but without being modal and without asking for the keyboard.
    ASSERT_TRUE(WaitFor([&] { return dialog->isVisible(); }));
    EXPECT_FALSE(dialog->isModal());
    EXPECT_TRUE(dialog->testAttribute(Qt::WA_ShowWithoutActivating));
    owner.show();  // the user comes back
    // With its owner on the screen it becomes modal, as it would have been from the start.
    EXPECT_TRUE(WaitFor([&] { return dialog->isVisible() && dialog->isModal(); }));
}

TEST_F(FileJobs, AFolderDoesNotGoIntoItself) {
    write(folder / "a/one", "1");
    // The place would be "a/inner/a". Seen from the source that is "inner/a", which lies inside,
    // so transferFolder gives its one failure and reads no children.
    const FileJobResult result = CopyFileWithProgress(nullptr, {folder / "a"}, folder / "a/inner/", FileJob::Copy);
    EXPECT_FALSE(result.done);
    EXPECT_EQ(result.failures.size(), 1u);
}

TEST_F(FileJobs, OneSourceTakesTheTargetsName) {
    write(folder / "one", "1");
    // The folder "deep" isn't there yet and is made on the way, while "two" is taken as the file's
    // name because no slash follows it.
    EXPECT_TRUE(CopyFileWithProgress(nullptr, {folder / "one"}, folder / "deep/two", FileJob::Copy).done);
    EXPECT_EQ(read(folder / "deep/two"), "1");
    EXPECT_FALSE(CopyFileWithProgress(nullptr, {folder / "missing"}, folder / "three", FileJob::Copy).done);
}

TEST_F(FileJobs, AnArchiveSavedUnderALinkReplacesTheFileBehindIt) {
    write(folder / "disk/old.zip", "old");
    fs::create_symlink("disk/old.zip", folder / "a.zip");
    // Without a question the file may be replaced, and with followLinks it is the one behind the
    // link that is meant.
    const FileJobOptions asArchives{.existing = FileJobOptions::All, .followLinks = true};
    // Copy and move take different ways in put, so both are tried on the same link.
    for (const FileJob job : {FileJob::Copy, FileJob::Move}) {
        // Written anew for each job, because the move takes it away, and with other contents, so
        // that the second job can't pass on what the first has left.
        write(folder / "new", job == FileJob::Copy ? "copied" : "moved");
        EXPECT_TRUE(CopyFileWithProgress(nullptr, {folder / "new"}, folder / "a.zip", job, asArchives).done);
        EXPECT_TRUE(fs::is_symlink(folder / "a.zip"));
        EXPECT_EQ(read(folder / "disk/old.zip"), job == FileJob::Copy ? "copied" : "moved");
    }
}

TEST_F(FileJobs, DeletingAFolderStopsWhenItIsTold) {
    constexpr int count = 1000;
    write(folder / "file", "");
    fs::create_directory(folder / "many");
    for (int number = 0; number < count; ++number)
        fs::create_hard_link(folder / "file", folder / "many" / std::to_string(number));
    QTimer begun;
    QObject::connect(&begun, &QTimer::timeout, [&] {
        // Becomes true with the first entry deleted, so the job is stopped when it has surely
        // begun and is far from its end.
        if (fs::hard_link_count(folder / "file") <= count) QApplication::exit();  // as at the end of the program
    });
    begun.start(0);
    isDiskSlow = true;
    const FileJobResult result = CopyFileWithProgress(nullptr, {folder / "many"}, {}, FileJob::Delete);
    isDiskSlow = false;
    EXPECT_TRUE(result.cancelled && !result.done);
    // More than the one link outside the folder is left, so the deleting did stop halfway.
    EXPECT_GT(fs::hard_link_count(folder / "file"), 1u);
    QTimer::singleShot(0, [] { QApplication::exit(); });
    QApplication::exec();  // after it loops start again
}

TEST_F(FileJobs, WhatIsSavedWhileOthersGoStays) {
    // The function lets go of "one" and of nothing else. With guardsTrash it is asked for the
    // trash as well, so both jobs have to end alike.
    const FileJobOptions options{.mayStillGo = [&](const std::string& path) { return path == folder / "one"; },
                                 .guardsTrash = true};
    for (const FileJob job : {FileJob::Delete, FileJob::Trash}) {
        // Both are written again for the second job, as "one" went with the first.
        for (const char* name : {"one", "two"}) write(folder / name, name);
        // "two" is noted as a failure, which makes the job not done, but it doesn't keep "one"
        // from going.
        EXPECT_FALSE(CopyFileWithProgress(nullptr, {folder / "one", folder / "two"}, {}, job, options).done);
        EXPECT_FALSE(IsThere(folder / "one"));
        EXPECT_TRUE(IsThere(folder / "two"));
    }
}

TEST_F(FileJobs, WhatIsSavedIntoAFolderWhileItIsDeletedStays) {
    const fs::path project = folder / "project";
    for (const char* name : {"a/one", "b/two"}) {
        fs::create_directories((project / name).parent_path());
        write(project / name, name);
    }
    // An empty folder, to show that what may go does go, even while its neighbours stay.
    fs::create_directory(project / "c");
    const FileJobOptions options{.mayStillGo = [&](const std::string& path) {
        // Plays somebody who saves a file next to "a/one" at the moment when that one is about to
        // go.
        if (path == project / "a/one") write(project / "a/new", "new");
        return path != project / "b/two";
    }};
    EXPECT_FALSE(CopyFileWithProgress(nullptr, {project}, {}, FileJob::Delete, options).done);
    for (const char* name : {"a/one", "c"}) EXPECT_FALSE(IsThere(project / name)) << name;
    // "a/new" came too late to be asked about, "b/two" was refused. Their folders have to stay for
    // them.
    for (const char* name : {"a/new", "b/two"}) EXPECT_TRUE(IsThere(project / name)) << name;
}

TEST_F(FileJobs, TheTrashKnowsWhereEverythingBelongs) {
    const fs::path trash = fs::path(getenv("XDG_DATA_HOME")) / "Trash";
    // Each name stands with the form that the note has to hold: a space becomes %20, a percent
    // sign %25 and a line break %0A. The third isn't valid UTF-8, and its byte 0x83 is written as
    // %83 all the same.
    const std::pair<std::string, std::string> names[] = {
        {"old", "old"}, {"50% off\n1", "50%25%20off%0A1"}, {"\x83\x65", "%83e"}, {"leads nowhere", "leads%20nowhere"}};
    for (const auto& [name, noted] : names) {
        // This one is a link without a target. The link itself has to go to the trash, though
        // nothing can be found behind it.
        if (noted.starts_with("leads"))
            fs::create_symlink("nowhere", folder / name);
        else
            write(folder / name, name);
        // The second time it stays as it is.
        for (const fs::path& item : {folder / name, trash / "files" / name})
            EXPECT_TRUE(CopyFileWithProgress(nullptr, {item}, {}, FileJob::Trash).done);
        EXPECT_TRUE(IsThere(trash / "files" / name));
        const std::string note = read(trash / "info" / (name + ".trashinfo"));
        // The line break at the end belongs to the search, so that a longer path doesn't pass for
        // the right one.
        EXPECT_NE(note.find("Path=" + folder.string() + "/" + noted + "\n"), note.npos) << note;
    }
    // Nothing is left behind, also no copies from the second round.
    EXPECT_TRUE(fs::is_empty(folder));
}

TEST_F(FileJobs, RootMakesAUsersTrashForTheUser) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's folder";
    constexpr uid_t user = 12345;
    const fs::path home = getenv("HOME"), data = getenv("XDG_DATA_HOME"), log = home / "play.log";
    fs::create_directories(data);
    write(log, "log");
    // The home, its data folder and the file belong to the user, while the job runs as root. What
    // the job makes new has to end up with him, too.
    for (const fs::path& his : {home, data, log}) ASSERT_EQ(chown(his.c_str(), user, user), 0);
    // Others may pass through the folder above, so that the user can get to his home.
    fs::permissions(home.parent_path(), fs::perms::others_exec, fs::perm_options::add);
    EXPECT_TRUE(CopyFileWithProgress(nullptr, {log}, {}, FileJob::Trash).done);
    EXPECT_TRUE(IsThere(data / "Trash/files/play.log"));
    for (const char* part : {"Trash", "Trash/files", "Trash/info", "Trash/info/play.log.trashinfo"}) {
        struct stat status = {};
        EXPECT_EQ(stat((data / part).c_str(), &status), 0);
        EXPECT_EQ(status.st_uid, user) << part;
        // Folders have to be closed to others with 0700, and the note with 0600.
        EXPECT_EQ(status.st_mode & 0777, S_ISDIR(status.st_mode) ? 0700U : 0600U) << part;
    }
}

TEST_F(FileJobs, KdeIsToldOfWhatCameIntoTheTrash) {
    const OwnSessionBus session;
    // A label serves as the receiver: its setText takes the signal's one argument, so the text
    // shows what has come.
    QLabel dolphin;
    QDBusConnection bus = QDBusConnection::connectToBus(session.address, "dolphin");
    // Has to stand before the job, since a signal on the bus isn't kept for those who connect
    // later.
    ASSERT_TRUE(bus.connect({}, {}, "org.kde.KDirNotify", "FilesAdded", &dolphin, SLOT(setText(QString))));
    write(folder / "picture", "picture");
    EXPECT_TRUE(CopyFileWithProgress(nullptr, {folder / "picture"}, {}, FileJob::Trash).done);
    EXPECT_TRUE(WaitFor([&] { return dolphin.text() == "trash:/"; }));
}

TEST_F(FileJobs, ASessionBusThatDoesNotAnswerHoldsUpNoWork) {
    const Descriptor bus(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    // The path starts as zeros and the copy leaves the last byte alone, so it ends with a zero
    // even if it has to be cut.
    sockaddr_un place{.sun_family = AF_UNIX, .sun_path = {}};
    (folder / "bus").native().copy(place.sun_path, sizeof place.sun_path - 1);
    ASSERT_EQ(bind(bus.get(), reinterpret_cast<const sockaddr*>(&place), sizeof place), 0);
    // The socket listens, but nobody accepts or answers. A client can connect and then waits for a
    // reply that doesn't come.
    ASSERT_EQ(listen(bus.get(), 1), 0);
    qputenv("DBUS_SESSION_BUS_ADDRESS", "unix:path=" + QByteArray(place.sun_path));
    write(folder / "picture", "picture");
    // The job succeeds all the same: connectToDesktop gives up after its five seconds, and the
    // file goes to the trash without a message.
    EXPECT_TRUE(CopyFileWithProgress(nullptr, {folder / "picture"}, {}, FileJob::Trash).done);
}

TEST_F(FileJobs, JoinedFilesStandOneBehindTheOther) {
    write(folder / "head", "head ");
    write(folder / "tail", "tail");
    std::error_code reason;
    EXPECT_EQ(read(CopyToTempFile(folder / "head", folder / "tail", reason)), "head tail");
    // The first file is copied by then, yet the result is empty: half a joined file is not handed
    // out.
    EXPECT_EQ(CopyToTempFile(folder / "head", folder / "missing", reason), "");
    EXPECT_TRUE(reason);
    // Each read gives 0 here, like the end of a file. CopyToTempFile has 0 of 4 bytes by then and
    // has to call that an error, not an empty second file.
    RunWithRefusedCall(SYS_read, 0, [&] {
        EXPECT_EQ(CopyToTempFile(folder / "head", folder / "tail", reason), "")
            << "a disk that has lost its connection";
    });
    EXPECT_EQ(reason, std::errc::io_error);
}
