/*
 * Tests the profile functions and SettingsStore with real files below the user's configuration
 * folder. The first tests go through the one store of SettingsStore::get(), later ones open their
 * own on a path from freshFile(). Other programs are forked children that give their result as the
 * exit code, which succeeded() collects. Where the order matters, pipes or stop signals let parent
 * and child take turns. System calls of SQLite and pretendedDisk are changed in children only, so
 * the change ends with them.
 */
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sqlite3.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <future>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/settings/history.h"
#include "common/settings/profile.h"
#include "common/settings/store.h"
#include "common/testing/pretended_disk.h"

namespace fs = std::filesystem;

namespace {

// The whole folder goes, because a "-wal" or "-shm" that a killed program left there would
// otherwise count for the new file. The returned path names a file that does not exist yet.
std::string freshFile(const char* name) {
    const fs::path folder = UserFolder(UserPlace::Config) / name;
    fs::remove_all(folder);
    fs::create_directories(folder);
    return folder / "settings.sqlite";
}

// The work of another program: false when it failed or crashed.
template <typename Work>
pid_t otherProgram(Work work) {
    const pid_t child = fork();
    // Stores that are local to the work are closed when it returns. _exit then leaves out the exit
    // handlers and static destructors, which the child has as copies of the test program's own.
    if (child == 0) _exit(work() ? 0 : 1);
    return child;
}

// Waits for the end, so it can be asked once for a program. The status is 0 only after an exit
// with code 0; a signal leaves its number there, so a crash counts as a failure.
bool succeeded(pid_t program) {
    int status = -1;
    return waitpid(program, &status, 0) == program && status == 0;
}

}  // namespace

TEST(Settings, ValuesOfEveryKind) {
    // The length is given because a text taken from the pointer alone would end at the zero byte
    // behind the a. The last of the six bytes is not valid UTF-8.
    const std::string odd("a\0'\"\n\xff", 6);
    EXPECT_TRUE(WriteProfileString({"Editor", "ScanProgram"}, odd));
    EXPECT_EQ(GetProfileString({"Editor", "ScanProgram"}), odd);
    EXPECT_EQ(std::get<std::string>(SettingsStore::get().read("editor", "SCANPROGRAM").value()), odd);
    EXPECT_TRUE(WriteProfileInt({"Option", "NewerTime"}, INT64_MIN));
    EXPECT_EQ(GetProfileInt({"Option", "NewerTime"}), INT64_MIN);
    EXPECT_TRUE(WriteProfileBinary({"BarState", "ToolBar"}, odd));
    EXPECT_EQ(GetProfileBinary({"BarState", "ToolBar"}), odd);

    // The value is there but of the wrong kind: HasProfileValue() says yes, while GetProfileInt()
    // falls back to the default 32.
    WriteProfileString({"Option", "MaxTab"}, "text in place of a number");
    EXPECT_TRUE(HasProfileValue({"Option", "MaxTab"}));
    EXPECT_EQ(GetProfileInt({"Option", "MaxTab"}), 32);
    SettingsStore::get().removeValue("Option", "MAXTAB");
    EXPECT_FALSE(HasProfileValue({"Option", "MaxTab"}));

    struct stat info {};
    ASSERT_EQ(stat((UserFolder(UserPlace::Config) / "settings.sqlite").c_str(), &info), 0);
    EXPECT_EQ(info.st_mode & 0777, 0600u);
}

TEST(Settings, Defaults) {
    EXPECT_EQ(GetProfileInt({"Option", "OldCodePage"}), 932);
    EXPECT_EQ(GetProfileInt({"Settings", "AscendingColor"}), 0xF0F4F0);
    EXPECT_EQ(GetProfileString({"Option", "ExceptFile3"}), "-jx*.gid -jx__MACOSX\\* -jx.DS_Store");
    EXPECT_EQ(GetProfileInt({"Zelbor\\Settings", "NTFSZoneId"}), 1);
    EXPECT_EQ(GetProfileString(Setting("FtpSite\\%s", "UploadDir").of("日本 site")), "/");
    EXPECT_EQ(GetProfileString({"CompressDirHistory", ""}), "");

    EXPECT_EQ(GetProfileString({"Folders", "ExtractDir"}), UserFolder(UserPlace::Desktop).string());
    EXPECT_EQ(GetProfileString({"Option", "DayForm"}), "yyyyMMdd");
    EXPECT_GE(GetProfileInt({"7z", "CpuThread"}), 1);
    EXPECT_EQ(GetProfileInt(Setting("FtpSite\\%s", "TimeZone").of("x")), 9);
    EXPECT_EQ(GetProfileInt({"Old", "AfterOpenArc"}), 0);
    // One default follows another value: AfterOpenArc is not stored here, yet goes from 0 to 1
    // once SaveArcName is stored as 0.
    WriteProfileInt({"Option", "SaveArcName"}, 0);
    EXPECT_EQ(GetProfileInt({"Old", "AfterOpenArc"}), 1);

    // An empty text does not count alike everywhere: for Method it gives the default, for
    // BackupFilter it stays an empty text.
    WriteProfileString({"Zip32", "Method"}, "");
    EXPECT_EQ(GetProfileString({"Zip32", "Method"}), "Deflate");
    WriteProfileString({"Folders", "BackupFilter"}, "");
    EXPECT_EQ(GetProfileString({"Folders", "BackupFilter"}), "");
}

TEST(Settings, EnvironmentInTexts) {
    // The value has a name between percent signs itself. That %HOME% is left in the results shows
    // that replaced text is not searched again.
    setenv("KAVORO_PLACE", "/place %HOME%", 1);
    // Unknown names, single signs and empty names stay as written. In the second case the sign
    // behind 100 must not use up the next one, or KAVORO_PLACE would not be found. In the last
    // case only the first of two names without a gap is replaced.
    const std::pair<const char*, const char*> cases[] = {
        {"%KAVORO_PLACE%/x", "/place %HOME%/x"},
        {"100% %KAVORO_PLACE%", "100% /place %HOME%"},
        {"%NOT_SET_ANYWHERE%/x", "%NOT_SET_ANYWHERE%/x"},
        {"50%", "50%"},
        {"%%", "%%"},
        {"%KAVORO_PLACE%%KAVORO_PLACE%", "/place %HOME%%KAVORO_PLACE%"},
    };
    for (const auto& [stored, wanted] : cases) {
        WriteProfileString({"Folders", "Backup"}, stored);
        EXPECT_EQ(GetProfileString({"Folders", "Backup"}), wanted);
    }
}

TEST(Settings, ListsInTheOrderOfWriting) {
    for (const char* site : {"zeta", "Alpha", "日本"})
        WriteProfileString(Setting("FtpSite\\%s", "HostName").of(site), site);
    WriteProfileString(Setting("FtpSite\\SFTP\\PrivateKeyFiles", "%s").of("me@host"), "/key");
    WriteProfileInt({"FtpSite", "TimeOut"}, 5);
    // ALPHA is the section Alpha in other letters, so it gets a second value there and no entry of
    // its own in the list.
    WriteProfileInt(Setting("FtpSite\\%s", "nPort").of("ALPHA"), 22);
    WriteProfileString(Setting("FtpSite\\%s", "HostName").of("zeta"), "again");
    // SFTP is listed without the part behind it, though only FtpSite\SFTP\PrivateKeyFiles was
    // written. TimeOut lies in FtpSite itself and adds no section. Writing zeta again has not
    // moved it to the end.
    EXPECT_EQ(ListProfileSections("ftpsite"), (std::vector<std::string>{"zeta", "Alpha", "日本", "SFTP"}));
    EXPECT_EQ(ListProfileValues("FtpSite\\alpha"), (std::vector<std::string>{"HostName", "nPort"}));

    DeleteProfileSection("FTPSITE\\sftp");
    DeleteProfileSection("FtpSite\\zet");  // no section, though one begins so
    EXPECT_EQ(ListProfileSections("FtpSite"), (std::vector<std::string>{"zeta", "Alpha", "日本"}));
    DeleteProfileSection("FtpSite");
    EXPECT_TRUE(ListProfileSections("FtpSite").empty());
    EXPECT_FALSE(HasProfileValue({"FtpSite", "TimeOut"}));
}

TEST(Settings, Histories) {
    // The empty entry and the second /c are left out, which leaves five of seven. /Docs and /docs
    // both stay, as they can be two folders.
    EXPECT_TRUE(WriteHistory({"DirHistory", "File%d"}, {"/c", "", "/b", "/c", "/a", "/Docs", "/docs"}));
    EXPECT_EQ(ReadHistory({"DirHistory", "File%d"}), (std::vector<std::string>{"/c", "/b", "/a", "/Docs", "/docs"}));
    // With a limit of two the former entries behind the second must go too, or the section would
    // still have five values.
    EXPECT_TRUE(WriteHistory({"DirHistory", "File%d"}, {"/x", "/y", "/z"}, 2));
    EXPECT_EQ(ReadHistory({"DirHistory", "File%d"}), (std::vector<std::string>{"/x", "/y"}));
    EXPECT_EQ(ListProfileValues("DirHistory").size(), 2u);
}

TEST(Settings, TransactionsStoreAllOrNothing) {
    WriteProfileInt({"Option", "Thumbs"}, 32);
    {
        ProfileTransaction dropped;
        WriteProfileInt({"Option", "Thumbs"}, 48);
        WriteHistory({"FindDirHist", "Str%d"}, {"nested"});
        // The thread of the transaction already reads its own change, because
        // SettingsStore::read() asks the writing connection for it. Other threads get the reading
        // one.
        EXPECT_EQ(GetProfileInt({"Option", "Thumbs"}), 48);
        // Another thread reads on at once, and does not see what may never be stored.
        EXPECT_EQ(std::async(std::launch::async, [] { return GetProfileInt({"Option", "Thumbs"}); }).get(), 32);
    }
    EXPECT_EQ(GetProfileInt({"Option", "Thumbs"}), 32);
    EXPECT_TRUE(ReadHistory({"FindDirHist", "Str%d"}).empty());

    ProfileTransaction kept;
    WriteProfileInt({"Option", "Thumbs"}, 64);
    {
        // Left without commit(), the inner one takes back only its own write: MaxTab is 32 again,
        // while the outer commit stores 64 for Thumbs.
        ProfileTransaction inner;
        WriteProfileInt({"Option", "MaxTab"}, 8);
    }
    EXPECT_TRUE(kept.commit());
    EXPECT_EQ(GetProfileInt({"Option", "Thumbs"}), 64);
    EXPECT_EQ(GetProfileInt({"Option", "MaxTab"}), 32);
}

TEST(Settings, ThatBelongTogetherAreNotStoredByHalvesAfterAnotherProgramHeldTheFileTooLong) {
    WriteProfileInt({"Option", "Thumbs"}, 32);
    sqlite3* other = nullptr;
    sqlite3_open((UserFolder(UserPlace::Config) / "settings.sqlite").c_str(), &other);
    // Takes the write lock of the file at once, so the transaction below waits for it and then
    // cannot begin.
    ASSERT_EQ(sqlite3_exec(other, "BEGIN IMMEDIATE", nullptr, nullptr, nullptr), SQLITE_OK);
    {
        ProfileTransaction together;
        // Closing gives up the lock. What fails from here on fails because the transaction never
        // began, not because the file is busy.
        sqlite3_close(other);
        // Stored now, this value could be there without others that belong to it, so writes are
        // refused until the block is left.
        EXPECT_FALSE(WriteProfileInt({"Option", "Thumbs"}, 48));
        EXPECT_FALSE(together.commit());
    }
    EXPECT_EQ(GetProfileInt({"Option", "Thumbs"}), 32);
    EXPECT_TRUE(WriteProfileInt({"Option", "Thumbs"}, 64));
}

TEST(Settings, SeveralProgramsWriteAtOnce) {
    const std::string file = freshFile("shared");
    constexpr int programs = 6, rounds = 50;
    std::vector<pid_t> running;
    for (int program = 0; program < programs; ++program) {
        running.push_back(otherProgram([&] {
            SettingsStore store(file);  // all of them find no file and make it
            bool good = !store.inMemory();
            for (int round = 0; round < rounds; ++round) {
                // The count needs begin() before it is read: two programs that both read 7 and
                // then both write 8 would lose a round.
                good = good && store.write("own", std::to_string(program), int64_t{round}) && store.begin();
                const auto count = store.read("shared", "count");
                good = good && store.write("shared", "count", (count ? std::get<int64_t>(*count) : 0) + 1) &&
                       store.end(true);
            }
            return good;
        }));
    }
    for (const pid_t program : running) EXPECT_TRUE(succeeded(program));
    SettingsStore store(file);
    // 6 programs with 50 rounds each make 300 if no round was lost.
    EXPECT_EQ(store.read("shared", "count"), StoredValue(int64_t{programs * rounds}));
    EXPECT_EQ(store.values("own").size(), size_t{programs});
}

// As one that has waited for a slow disk.
TEST(Settings, AThreadMayReadWhileTheProgramEnds) {
    // Runs the program anew for this test alone. In a mere fork the store could exist from earlier
    // tests, with its closing registered before aMoment.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    const auto end = [] {
        const auto aMoment = [] { std::this_thread::sleep_for(std::chrono::milliseconds(50)); };
        // Exit handlers run in reverse order, so after the closing the thread still has 50 ms in
        // which it reads from a closed store.
        std::atexit(aMoment);  // what is registered before the first reading comes after the settings
        std::thread([] {
            while (true) SettingsStore::get().read("Option", "Thumbs");
        }).detach();
        aMoment();
        std::exit(0);
    };
    EXPECT_EXIT(end(), testing::ExitedWithCode(0), "");
}

TEST(Settings, ChangesOfOthersCountAtOnce) {
    const std::string file = freshFile("watched");
    int question[2], answer[2];
    ASSERT_EQ(pipe(question) | pipe(answer), 0);
    const pid_t other = otherProgram([&] {
        SettingsStore store(file);
        for (int64_t number; read(question[0], &number, sizeof number) == sizeof number && number >= 0;) {
            const bool written = store.write("a", "b", number);
            if (write(answer[1], &written, sizeof written) != sizeof written) return false;
        }
        return true;
    });
    // Opened after the fork, because an SQLite connection must not be carried over into a child.
    SettingsStore store(file);
    for (int64_t number = 0; number < 2000; ++number) {
        bool written = false;
        ASSERT_EQ(write(question[1], &number, sizeof number), ssize_t{sizeof number});
        ASSERT_EQ(read(answer[0], &written, sizeof written), ssize_t{sizeof written});
        ASSERT_TRUE(written);
        // The former number is remembered from the last turn, and has to be forgotten as soon as
        // the other program has stored the next.
        ASSERT_EQ(store.read("a", "b"), StoredValue(number));
        ASSERT_EQ(store.read("A", "B"), StoredValue(number));
    }
    // The child has a copy of the writing end too, so closing ours would not end its loop. The
    // negative number does.
    const int64_t end = -1;
    ASSERT_EQ(write(question[1], &end, sizeof end), ssize_t{sizeof end});
    EXPECT_TRUE(succeeded(other));
    for (const int descriptor : {question[0], question[1], answer[0], answer[1]}) close(descriptor);
}

TEST(Settings, AFileThatTakesTheFormerOnesPlaceCountsForAllPrograms) {
    for (const bool isInPlace : {false, true}) {
        const std::string file = freshFile("replaced"), saved = file + ".saved";
        // The store closes at the end of the block, which brings its journal into the file before
        // the file is renamed or used by others.
        const auto fill = [&](int from, int to) {
            SettingsStore store(file);
            store.begin();
            store.removeSection("sites");
            for (int number = from; number < to; ++number)
                store.write("sites", std::to_string(number), std::string(100, 'x'));
            store.end(true);
        };
        // The saved file gets 2000 sites and its successor 100, named 2000 to 2099, so their
        // number tells which of the two a store reads.
        fill(0, 2000);
        fs::rename(file, saved);
        fill(2000, 2100);
        int question[2], answer[2];
        ASSERT_EQ(pipe(question) | pipe(answer), 0);
        const pid_t running = otherProgram([&] {
            SettingsStore store(file), ofALibrary(file);
            char turn = 0;
            const bool isStored = store.write("window", "first", int64_t{1});
            return isStored && write(answer[1], &turn, 1) == 1 && read(question[0], &turn, 1) == 1 &&
                   store.write("window", "last", int64_t{1}) && ofALibrary.write("library", "last", int64_t{1});
        });
        char turn = 0;
        ASSERT_EQ(read(answer[0], &turn, 1), 1);
        // Copying keeps the file and changes its bytes. Renaming puts another file under the name,
        // while open descriptors still lead to the former one.
        if (isInPlace)
            fs::copy_file(saved, file, fs::copy_options::overwrite_existing);
        else
            fs::rename(saved, file);
        // A program that starts now must see the saved sites, though another still has the former
        // state open.
        EXPECT_TRUE(succeeded(otherProgram([&] { return SettingsStore(file).values("sites").size() == 2000; })));
        ASSERT_EQ(write(question[1], &turn, 1), 1);
        EXPECT_TRUE(succeeded(running));

        SettingsStore store(file);
        EXPECT_EQ(store.values("sites").size(), 2000u) << isInPlace;
        EXPECT_TRUE(store.read("window", "last") && store.read("library", "last")) << isInPlace;
        EXPECT_EQ(store.takeDamagedFile(), "");
        for (const int descriptor : {question[0], question[1], answer[0], answer[1]}) close(descriptor);
    }
}

TEST(Settings, AFileThatTakesTheFormerOnesPlaceCountsAlsoWhenBothAreMuchAlike) {
    for (const bool isInPlace : {false, true}) {
        const std::string file = freshFile("alike"), saved = file + ".saved";
        const auto restore = [&] {
            // A child does the copying, because closing any descriptor of the file drops the locks
            // that the process has on it, also those of both stores. rename() opens nothing.
            return isInPlace ? succeeded(otherProgram(
                                   [&] { return fs::copy_file(saved, file, fs::copy_options::overwrite_existing); }))
                             : rename(saved.c_str(), file.c_str()) == 0;
        };
        // The temporary store is closed at the end of the statement, so the file is complete
        // without a journal when it is copied.
        EXPECT_TRUE(SettingsStore(file).write("a", "b", std::string("saved")));
        fs::copy_file(file, saved);
        EXPECT_TRUE(SettingsStore(file).write("a", "b", std::string("newer")));
        {
            SettingsStore store(file), ofALibrary(file);
            EXPECT_TRUE(store.write("a", "b", std::string("newest")));
            EXPECT_TRUE(restore());
            // The first call after the exchange is a write. It has to go into the restored file
            // without bringing newest back, and the same holds for the second store.
            EXPECT_TRUE(store.write("a", "c", int64_t{1}) && ofALibrary.write("a", "d", int64_t{1}));
            for (SettingsStore* each : {&store, &ofALibrary}) {
                EXPECT_EQ(each->read("a", "b"), StoredValue(std::string("saved"))) << isInPlace;
                EXPECT_EQ(each->values("a"), (std::vector<std::string>{"b", "c", "d"})) << isInPlace;
            }
            EXPECT_TRUE(store.wasRestored());
        }
        EXPECT_EQ(SettingsStore(file).read("a", "b"), StoredValue(std::string("saved"))) << isInPlace;
    }
}

TEST(Settings, AFileThatRootFollowsStaysItsOwners) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can";
    constexpr uid_t user = 65001;
    const std::string file = freshFile("of-a-user"), saved = file + ".saved";
    EXPECT_TRUE(SettingsStore(file).write("a", "b", std::string("saved")));
    fs::copy_file(file, saved);
    ASSERT_EQ(chown(saved.c_str(), user, user), 0);
    SettingsStore store(file);
    EXPECT_TRUE(store.write("a", "b", std::string("newer")));
    fs::rename(saved, file);
    store.follow();
    EXPECT_EQ(store.read("a", "b"), StoredValue(std::string("saved")));
    struct stat status = {};
    ASSERT_EQ(stat(file.c_str(), &status), 0);
    // A file that passed to root would shut its user out when only the owner may read it.
    EXPECT_EQ(status.st_uid, user);
}

TEST(Settings, AFileThatIsCopiedOntoTheOpenOneStaysWhenTheProgramEnds) {
    const std::string file = freshFile("ends"), saved = file + ".saved";
    EXPECT_TRUE(SettingsStore(file).write("a", "b", std::string("saved")));
    fs::copy_file(file, saved);
    EXPECT_TRUE(SettingsStore(file).write("a", "b", std::string("newer")));
    {
        // No call comes between the copying and the closing, so only close() can notice the
        // exchange. Otherwise the journal with newest could be written over the restored file.
        SettingsStore store(file);
        EXPECT_TRUE(store.write("a", "b", std::string("newest")));
        EXPECT_TRUE(
            succeeded(otherProgram([&] { return fs::copy_file(saved, file, fs::copy_options::overwrite_existing); })));
    }
    EXPECT_EQ(SettingsStore(file).read("a", "b"), StoredValue(std::string("saved")));
}

// As from a slow disk. What is there of it is neither a file without settings nor a damaged one.
TEST(Settings, AFileThatIsJustBeingCopiedCountsWhenItIsWhole) {
    for (const bool isInPlace : {true, false}) {
        const std::string file = freshFile("slowly"), saved = file + ".saved";
        EXPECT_TRUE(SettingsStore(file).write("a", "b", std::string("saved")));
        fs::copy_file(file, saved);
        // Shows the file as it is after that many bytes: copied whole, then cut.
        const auto copied = [&](size_t bytes) {
            return succeeded(otherProgram([&] {
                return fs::copy_file(saved, file, fs::copy_options::overwrite_existing) &&
                       truncate(file.c_str(), static_cast<off_t>(bytes)) == 0;
            }));
        };
        EXPECT_TRUE(SettingsStore(file).write("a", "b", std::string("newer")));
        SettingsStore store(file);
        if (!isInPlace) fs::remove(file);
        const size_t size = fs::file_size(saved);
        // follow() meets an empty file, then half of one, then the whole, and only the last may be
        // taken over.
        for (const size_t bytes : {size_t{0}, size / 2, size}) {
            ASSERT_TRUE(copied(bytes));
            store.follow();
        }
        EXPECT_EQ(store.read("a", "b"), StoredValue(std::string("saved"))) << isInPlace;
    }
}

TEST(Settings, AFileThatIsCopiedOntoTheOpenOneCountsAlsoAfterAnotherProgramWasKilled) {
    const std::string file = freshFile("after-a-kill"), saved = file + ".saved";
    EXPECT_TRUE(SettingsStore(file).write("a", "b", std::string("saved")));
    fs::copy_file(file, saved);
    EXPECT_TRUE(succeeded(otherProgram([&] {  // which ends without closing the file
        return (new SettingsStore(file))->write("a", "b", std::string("newer"));
    })));
    SettingsStore store(file);
    EXPECT_EQ(store.read("a", "b"), StoredValue(std::string("newer")));
    EXPECT_TRUE(
        succeeded(otherProgram([&] { return fs::copy_file(saved, file, fs::copy_options::overwrite_existing); })));
    // The journal left behind belongs to the former file. Laid over the copy, it would bring newer
    // back or mix the two.
    store.follow();
    EXPECT_EQ(store.read("a", "b"), StoredValue(std::string("saved")));
}

TEST(Settings, StayWhenOnlyTheTimeOfTheirFileChanges) {
    const std::string file = freshFile("touched");
    SettingsStore store(file);
    EXPECT_TRUE(store.write("a", "b", std::string("newest")));
    // One hour ahead is surely not the time the store knows, while the bytes are the same. Taking
    // this for another file could lose newest, which may still be in the journal alone.
    fs::last_write_time(file, fs::file_time_type::clock::now() + std::chrono::hours(1));
    EXPECT_TRUE(store.write("a", "c", int64_t{1}));
    EXPECT_EQ(store.read("a", "b"), StoredValue(std::string("newest")));
}

// The system then drops all locks that the program has on the file, and others take themselves for alone.
TEST(Settings, AWindowThatPacksItsOwnSettingsLosesNoLaterOnes) {
    constexpr int turns = 4, valuesEach = 5;
    const std::string file = freshFile("packed");
    const auto fill = [](SettingsStore& store, const char* section, int turn) {
        bool isStored = true;
        // Turn 1 writes the names 5 to 9, so no turn replaces values of another and a lost write
        // shows in the count.
        for (int number = turn * valuesEach; number < (turn + 1) * valuesEach; ++number)
            isStored = isStored && store.write(section, std::to_string(number), std::string(300, 'x'));
        return isStored;
    };
    const pid_t window = otherProgram([&] {
        SettingsStore store(file);
        for (int turn = 0; turn < turns; ++turn) {
            if (!fill(store, "window", turn)) return false;
            // Such locks belong to process and file, not to a descriptor, so closing this stream
            // also ends those that SQLite took through its own.
            std::ifstream(file).get();
            // Stands still with the store open and its locks gone until the parent sends SIGCONT.
            raise(SIGSTOP);
        }
        return true;
    });
    for (int turn = 0, state = 0; turn < turns; ++turn) {
        waitpid(window, &state, WUNTRACED);
        // Opens, writes and closes in the meantime. Closing as the supposed last user could remove
        // a journal that the window goes on using.
        EXPECT_TRUE(succeeded(otherProgram([&] {
            SettingsStore store(file);
            return fill(store, "other", turn);
        })));
        kill(window, SIGCONT);
    }
    EXPECT_TRUE(succeeded(window));
    SettingsStore store(file);
    EXPECT_EQ(store.values("window").size(), size_t{turns * valuesEach});
    EXPECT_EQ(store.values("other").size(), size_t{turns * valuesEach});
}

TEST(Settings, ADiskThatDoesNotAnswerForAMomentLosesNothing) {
    const std::string file = freshFile("away");
    const fs::path folder = fs::path(file).parent_path(), away = folder.string() + ".away";
    SettingsStore store(file);
    EXPECT_TRUE(store.write("a", "before", int64_t{1}));
    fs::rename(folder, away);
    // The result is not looked at. What counts is that the value is in the list at the end,
    // between the two others.
    store.write("a", "during", int64_t{1});
    fs::rename(away, folder);
    EXPECT_TRUE(store.write("a", "after", int64_t{1}));
    EXPECT_FALSE(store.inMemory());
    EXPECT_EQ(store.values("a"), (std::vector<std::string>{"before", "during", "after"}));
}

TEST(Settings, AFileThatCannotBeOpened) {
    const std::string folder = freshFile("folder");
    fs::create_directory(folder);
    for (const std::string& file : {folder, std::string("/no/such/folder/settings.sqlite")}) {
        SettingsStore store(file);
        // For a folder in place of the file as for a missing folder, the store goes over to
        // memory, where writing and reading work as usual.
        EXPECT_TRUE(store.inMemory()) << file;
        EXPECT_TRUE(store.write("a", "b", std::string("kept")));
        EXPECT_EQ(store.read("A", "b"), StoredValue(std::string("kept")));
    }
}

TEST(Settings, WhatWasStoredCountsAlsoWhereNothingCanBeWritten) {
    const std::string file = freshFile("full");
    ASSERT_TRUE(SettingsStore(file).write("a", "b", std::string("chosen")));
    EXPECT_TRUE(succeeded(otherProgram([&] {
        sqlite3_vfs* disk = sqlite3_vfs_find(nullptr);
        // Lets SQLite open files for reading only and refuses the rest as a read-only disk does.
        // It must be in place before the store opens its file.
        int (*readOnly)(const char*, int, int) = [](const char* path, int flags, int mode) {
            if ((flags & O_ACCMODE) == O_RDONLY) return open(path, flags, mode);
            errno = EROFS;
            return -1;
        };
        disk->xSetSystemCall(disk, "open", reinterpret_cast<sqlite3_syscall_ptr>(readOnly));
        SettingsStore store(file);
        // The store works in memory with the contents of the file. So a write succeeds, and taking
        // them over does not count as a restoration.
        return store.inMemory() && store.read("a", "b") == StoredValue(std::string("chosen")) &&
               store.write("a", "b", std::string("newer")) && !store.wasRestored();
    })));
    EXPECT_EQ(SettingsStore(file).read("a", "b"), StoredValue(std::string("chosen")));
}

TEST(Settings, ADamagedFileIsSetAsideOnceByTheFirstOfSeveralPrograms) {
    const std::string file = freshFile("damaged"), aside = file + ".damaged";
    const auto contents = [](const std::string& path) {
        std::ifstream stream(path, std::ios::binary);
        return std::string(std::istreambuf_iterator<char>(stream), {});
    };
    for (const bool isDatabase : {true, false}) {
        if (isDatabase) {
            SettingsStore store(file);
            store.begin();
            for (int at = 0; at < 2000; ++at) store.write("a", std::to_string(at), std::string("value"));
            store.end(true);
        }
        // The first turn leaves 8192 bytes, so the file still begins like a database; the second
        // overwrites the beginning. Opening for reading as well keeps the rest of the file.
        std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).seekp(isDatabase ? 8192 : 0)
            << std::string(30000, 'x');
        const std::string damaged = contents(file);
        std::vector<pid_t> running;
        for (int program = 0; program < 4; ++program) {
            // Four programs meet the damage at about the same time. One sets the file aside, and
            // the others must use the new file instead of moving that away as well.
            running.push_back(otherProgram([&] {
                SettingsStore store(file);
                return !store.inMemory() && store.write("own", std::to_string(program), int64_t{1});
            }));
        }
        for (const pid_t program : running) EXPECT_TRUE(succeeded(program));
        // In the second turn the first name is already taken, so a 2 is added.
        const std::string name = isDatabase ? aside : aside + "2";
        EXPECT_TRUE(contents(name) == damaged) << "its owner may want to save what is in it";
        SettingsStore store(file);
        EXPECT_EQ(store.values("own").size(), 4u);
        // The programs that met the damage have ended, yet this store still learns the name, and
        // gives it out once.
        EXPECT_EQ(store.takeDamagedFile(), name);
        EXPECT_EQ(store.takeDamagedFile(), "");
    }
    EXPECT_FALSE(fs::exists(aside + "3"));
}

TEST(Settings, ARestoredCopyCountsAlsoForProgramsThatHoldTheFile) {
    const std::string file = freshFile("restored");
    SettingsStore store(file), other(file);
    ASSERT_TRUE(store.write("site", "host", std::string("saved")));
    const std::string copy = store.snapshot().value();
    ASSERT_TRUE(other.write("site", "host", std::string("newer")) && other.write("site", "port", int64_t{21}));
    // An empty copy, one that is no database and half of a real one are refused and leave the file
    // as it was.
    for (const std::string& bytes : {std::string(), std::string(5000, 'x'), copy.substr(0, copy.size() / 2)})
        EXPECT_FALSE(store.restore(bytes)) << bytes.size();
    EXPECT_EQ(other.read("site", "host"), StoredValue(std::string("newer")));
    EXPECT_FALSE(other.wasRestored());

    EXPECT_TRUE(store.restore(copy));
    // The second store must forget what it has read before. The port was not in the copy, so it is
    // gone.
    EXPECT_EQ(other.read("site", "host"), StoredValue(std::string("saved")));
    EXPECT_FALSE(other.read("site", "port"));
    EXPECT_TRUE(other.wasRestored());
    // A store that is opened later takes the mark of the restoration as its starting point, so for
    // it nothing was restored.
    EXPECT_FALSE(SettingsStore(file).wasRestored());
}

TEST(Settings, AreStoredWhereProgramsCannotShareMemory) {
    for (const bool isNetwork : {false, true}) {
        const std::string local = freshFile("local"), file = freshFile("network");
        const pid_t killed = otherProgram([&] {
            SettingsStore store(local);
            return store.write("own", "before", std::string("on another disk")) && raise(SIGKILL);
        });
        EXPECT_FALSE(succeeded(killed));
        // The program was killed before its store closed, so the value may be in the journal alone
        // and the three parts must move together.
        for (const char* part : {"", "-wal", "-shm"}) fs::rename(local + part, file + part);
        const auto program = [&](const std::string& name) {
            return otherProgram([&, name] {
                sqlite3_vfs* disk = sqlite3_vfs_find(nullptr);
                void* (*refuse)(void*, size_t, int, int, int, off_t) = [](auto...) { return MAP_FAILED; };
                // One turn gives the file the magic number of NFS, the other lets mmap fail for
                // SQLite, before the store is opened.
                pretendedDisk = isNetwork ? NFS_SUPER_MAGIC : 0;
                if (!isNetwork) disk->xSetSystemCall(disk, "mmap", reinterpret_cast<sqlite3_syscall_ptr>(refuse));
                SettingsStore store(file);
                // The value from the journal has to be kept when the store goes on without one: no
                // "-wal" may remain.
                bool good = !store.inMemory() && store.read("own", "before") && !fs::exists(file + "-wal");
                for (int64_t round = 0; round < 20; ++round)
                    good = good && store.write("own", name, round) && store.read("own", name) == StoredValue(round);
                return good;
            });
        };
        EXPECT_TRUE(succeeded(program("first"))) << isNetwork;
        // Two at once, with no shared memory to tell of changes: each must still read its own
        // rounds back.
        const pid_t second = program("second"), third = program("third");
        EXPECT_TRUE(succeeded(second)) << isNetwork;
        EXPECT_TRUE(succeeded(third)) << isNetwork;
        EXPECT_EQ(SettingsStore(file).values("own").size(), 4u);
    }
}

TEST(Settings, WhatAnotherMachineHasStoredStaysWhereOnlyAnOpenShowsIt) {
    static const std::string file = freshFile("here"), there = freshFile("there");
    const pid_t window = otherProgram([] {
        pretendedDisk = NFS_SUPER_MAGIC;
        SettingsStore store(file);
        const bool isStored = store.write("own", "before", int64_t{1}) && fs::copy_file(file, there) &&
                              SettingsStore(there).write("own", "theirs", int64_t{2});
        int (*openAndShow)(const char*, int, int) = [](const char* path, int flags, int mode) {
            // NFS looks for changes of other machines when a file is opened, so the other state
            // appears only here. Removing it makes this happen once.
            if (path == file && fs::exists(there)) {
                fs::copy_file(there, file, fs::copy_options::overwrite_existing);
                fs::remove(there);
            }
            return open(path, flags, mode);
        };
        sqlite3_vfs* disk = sqlite3_vfs_find(nullptr);
        disk->xSetSystemCall(disk, "open", reinterpret_cast<sqlite3_syscall_ptr>(openAndShow));
        // The three are before, theirs and ours. Writing on top of what the store knew already
        // would lose theirs.
        return isStored && store.write("own", "ours", int64_t{3}) && store.values("own").size() == 3;
    });
    EXPECT_TRUE(succeeded(window));
}

// Each question to the file goes over the network, and a window reads hundreds of settings when it opens.
TEST(Settings, AreReadTogetherFromANetworkDisk) {
    const std::string file = freshFile("together");
    static int questions = 0;
    const pid_t program = otherProgram([&] {
        pretendedDisk = NFS_SUPER_MAGIC;
        SettingsStore store(file);
        bool good = store.write("own", "Known", int64_t{1});
        int (*ask)(int, struct stat*) = [](int opened, struct stat* status) {
            return ++questions, fstat(opened, status);
        };
        sqlite3_vfs* disk = sqlite3_vfs_find(nullptr);
        disk->xSetSystemCall(disk, "fstat", reinterpret_cast<sqlite3_syscall_ptr>(ask));
        constexpr int settings = 300;
        // These are 600 reads, half of them for names that are not stored. Missing ones must be
        // remembered too, or they alone could ask 300 times.
        for (int at = 0; at < settings; ++at)
            good =
                good && store.read("OWN", "known") == StoredValue(int64_t{1}) && !store.read("own", std::to_string(at));
        // More than 0 shows that the calls are counted at all, fewer than 150 that one question
        // serves many settings.
        return good && questions > 0 && questions < settings / 2;
    });
    EXPECT_TRUE(succeeded(program));
}

// On a network disk the journal that one machine writes reaches the others later than the list of its pages.
TEST(Settings, AJournalThatHasNotArrivedYetIsNoDamage) {
    const std::string file = freshFile("writing"), there = freshFile("reading");
    const StoredValue former = std::string("former"), newest = std::string("newest");
    const pid_t window = otherProgram([&] {
        SettingsStore store(file);
        bool isStored = store.write("a", "b", former);
        // Brings former into the file itself, so that newest is afterwards in the journal alone.
        store.flush();
        isStored = isStored && store.write("a", "b", newest);
        raise(SIGSTOP);
        return isStored && store.read("a", "b") == newest;
    });
    int state = 0;
    waitpid(window, &state, WUNTRACED);
    // Through the hard links both sides have the same file and the same list of journal pages, but
    // the journal on this side is empty. The list then names pages that cannot be read here.
    for (const char* part : {"", "-shm"}) fs::create_hard_link(file + part, there + part);
    std::ofstream(there + "-wal").flush();
    EXPECT_EQ(SettingsStore(there).read("a", "b"), former);
    EXPECT_TRUE(fs::equivalent(file, there) && fs::exists(there + "-wal")) << "the other machine still uses them";
    kill(window, SIGCONT);
    EXPECT_TRUE(succeeded(window));
    EXPECT_EQ(SettingsStore(file).read("a", "b"), newest);
}
