/*
 * Checks how packed files are read when they cannot be read at any place, and how a database under
 * a running transaction is told from one at rest. The tests work on real files in the folder of
 * FolderTest. The first makes the kernel call refuse positioned reads, so that a cancelled run and
 * a running one can be compared. The second moves file times and journal contents around the
 * moment that start() recorded.
 */
#include "engine/frontend/read_source.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/syscall.h>

#include <cerrno>
#include <chrono>
#include <thread>

#include "common/base/descriptor.h"
#include "common/testing/folder_test.h"
#include "common/testing/refused_call.h"

namespace {

// As the files of FTP sites are that a file manager shows.
TEST_F(FolderTest, AFileWithoutPlacesIsFetchedOnceUnlessTheUserCancels) {
    const ArcCommand command;
    ArcResult result;
    write(folder / "far", "text");
    const Descriptor file(open((folder / "far").c_str(), O_RDONLY | O_CLOEXEC));
    struct stat before {
    }, now{};
    ASSERT_EQ(fstat(file.get(), &before), 0);
    char bytes[4] = {};
    // The cancelled run has to come first: the fetch puts another file behind the descriptor, and
    // from then on its inode differs from `before` for good.
    for (const bool isCancelled : {true, false}) {
        EngineRun run(command, nullptr, result);
        if (isCancelled) run.cancel();
        RunWithRefusedCall(SYS_pread64, ESPIPE, [&] {
            // Even the run that fetches ends with -1 here, because reading the copy is refused as
            // well.
            EXPECT_EQ(ReadSource(run, file.get(), 0, bytes, sizeof bytes), -1);
            EXPECT_EQ(errno, isCancelled ? ECANCELED : ESPIPE);
        });
        ASSERT_EQ(fstat(file.get(), &now), 0);
        EXPECT_EQ(now.st_ino == before.st_ino, isCancelled);
        EXPECT_EQ(now.st_mtim.tv_nsec, before.st_mtim.tv_nsec) << "it would count as changed";
    }
    // With the call allowed again, the same descriptor gives the text from the copy.
    EngineRun run(command, nullptr, result);
    EXPECT_EQ(ReadSource(run, file.get(), 0, bytes, sizeof bytes), 4);
    EXPECT_EQ(std::string_view(bytes, sizeof bytes), "text");
}

// A long transaction writes into the database before its end.
TEST_F(FolderTest, ADatabaseIsHalfWrittenWhileItHasANewJournal) {
    const ArcCommand command;
    ArcResult result;
    EngineRun run(command, nullptr, result);
    const std::filesystem::path path = folder / "a.db", journal = folder / "a.db-journal";
    const Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    std::error_code reason;
    const auto change = [&](FileTime time) { EXPECT_TRUE(SetFileTimes(path, time, NoTime, reason)); };
    const FileTime later = Now() + 3'600'000'000'000;
    write(path, "SQLite format 3" + std::string(1, '\0'));
    write(journal, "left by a killed program, and so packed with it");
    std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the clock of disks ticks each ten at most
    // The journal must be older than this moment, and the change below newer.
    run.start(0, 0);
    change(later);
    EXPECT_FALSE(IsHalfWritten(run, file.get()));
    std::filesystem::remove(journal);
    EXPECT_FALSE(IsHalfWritten(run, file.get()));
    write(journal, "of now");
    EXPECT_TRUE(IsHalfWritten(run, file.get()));
    // An empty journal and one whose beginning is zeroed both count as done.
    for (const std::string& done : {std::string(), std::string(512, '\0')}) {
        write(journal, done);
        EXPECT_FALSE(IsHalfWritten(run, file.get())) << "some programs keep a journal that they are done with";
    }
    write(journal, "of now");
    // A time equal to the start is not yet a change; only a later one is.
    change(run.started());
    EXPECT_FALSE(IsHalfWritten(run, file.get())) << "nothing is changed yet";
    change(later);
    write(path, "no database at all");
    EXPECT_FALSE(IsHalfWritten(run, file.get()));
}

}  // namespace
