/*
 * Each test lets a forked child work on files and end in some way, then cleans up in the parent as
 * the next start would, and looks at what is left. The child must be a process of its own, because
 * its notes count as left behind only once it is dead. waitpid therefore comes before each
 * cleaning. The last test needs no child: it looks at how a part file gets its name.
 */
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <algorithm>
#include <atomic>
#include <csignal>

#include "common/files/clean_work_folders.h"
#include "common/files/nearby_folder.h"
#include "common/files/safe_file.h"
#include "common/files/work_folders.h"
#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

using Unfinished = FolderTest;

TEST_F(Unfinished, TheNextStartRemovesWhatAKilledRunLeftBesideTheUsersFiles) {
    const pid_t writer = fork();
    if (writer == 0) {
        std::error_code reason;
        SafeFile(folder / "finished", reason).commit(reason);
        SafeFile file(folder / "file", reason);
        file.write("half", reason);
        const NearbyFolder nearby(folder / "archive.zip", reason);
        write(nearby.path / "part.1", "half");
        // No destructor runs after this signal, so the part file, the nearby folder and their
        // notes all stay.
        raise(SIGKILL);
    }
    waitpid(writer, nullptr, 0);
    const auto count = [&] { return std::distance(fs::directory_iterator(folder), {}); };
    ASSERT_EQ(count(), 3);
    std::error_code reason;
    const SafeFile busy(folder / "file", reason);  // somebody has begun anew
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_TRUE(IsThere(busy.path()));
    // The finished file and the busy part file are left; the killed run's part file and its nearby
    // folder are gone.
    EXPECT_EQ(count(), 2);
}

TEST_F(Unfinished, WhoeverDoesNotWaitLeavesTheRestForTheNextTime) {
    // RemoveUnfinished takes one helper for each 100 names, so three of them work beside the
    // calling thread.
    constexpr int many = 300;  // several threads share them
    const pid_t writer = fork();
    if (writer == 0) {
        std::error_code reason;
        write(CreateTempWorkFolder("stage", reason) / "entry", "text");
        for (int i = 0; i < many; ++i) {
            const fs::path part = PartPath(folder / std::to_string(i));
            // As a plain variable the note would be finished at the end of each round, and nothing
            // would be left to find.
            new UnfinishedNote(part);
            write(part, "half");
        }
        raise(SIGKILL);
    }
    waitpid(writer, nullptr, 0);
    std::error_code reason;
    const fs::path runs = CreateTempWorkFolder("test", reason).parent_path().parent_path();
    const auto count = [&] { return std::distance(fs::directory_iterator(folder), {}); };
    const auto isStaged = [&] {
        return std::any_of(fs::recursive_directory_iterator(runs), {},
                           [](const fs::directory_entry& one) { return one.path().filename() == "entry"; });
    };
    const std::atomic<bool> stop = true;
    CleanTempWorkFolders({.unsaved = Unsaved::Stays, .stop = &stop});
    // With `stop` set from the beginning no thread takes a name. RemoveUnfinished returns false,
    // and the notes must stay for the second cleaning.
    EXPECT_EQ(count(), many);
    EXPECT_TRUE(isStaged());
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_EQ(count(), 0);
    EXPECT_FALSE(isStaged());
}

TEST_F(Unfinished, AProgramThatExitsInTheMiddleOfItsWorkLeavesItsNotes) {
    const pid_t writer = fork();
    if (writer == 0) {
        std::error_code reason;
        auto* const busy = new SafeFile(folder / "file", reason);  // as one on another thread, which never comes back
        busy->write("half", reason);
        // Unlike a signal, exit() runs the destructors of static objects, so ~Notes is called. It
        // leaves its folder because a name is still unfinished.
        exit(1);  // what libraries do when the display is gone
    }
    waitpid(writer, nullptr, 0);
    ASSERT_FALSE(fs::is_empty(folder));
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_TRUE(fs::is_empty(folder));
}

TEST_F(Unfinished, WhatADiskKeptWhenItWasLostGoesOnceItIsBack) {
    const fs::path memory = "/dev/shm/kavoro-test-" + std::to_string(getpid());  // not on the disk of the notes
    const fs::path disk = memory / "disk", away = memory / "away";
    // lookAtPlaces knows each of these by another sign: the folder cannot be opened, it is empty,
    // or it lies on another disk than the notes and lacks the part that was noted last.
    enum InItsPlace { Nothing, EmptyFolder, OtherDisk };
    for (const InItsPlace next : {Nothing, EmptyFolder, OtherDisk}) {
        fs::create_directories(disk);
        const pid_t writer = fork();
        if (writer == 0) {
            std::error_code reason;
            {
                SafeFile file(disk / "backup.zip", reason);
                file.write("half", reason);
                // The part file leaves its noted path while it is still open, as when a stick is
                // pulled out.
                fs::rename(disk, away);
            }
            RemoveOwnWorkFolders();  // as each program ends
            CleanTempWorkFolders({.unsaved = Unsaved::Stays});
            exit(1);
        }
        waitpid(writer, nullptr, 0);
        if (next != Nothing) fs::create_directory(disk);
        if (next == OtherDisk) write(disk / "last week.zip", "whole");
        // The notes are only moments old, far from the 30 days after which nobody waits, so they
        // have to outlast this cleaning.
        CleanTempWorkFolders({.unsaved = Unsaved::Stays});  // the next start comes too early
        // The folder must come back under its old name, and rename does not replace one that holds
        // something.
        fs::remove_all(disk);
        fs::rename(away, disk);
        ASSERT_FALSE(fs::is_empty(disk));
        CleanTempWorkFolders({.unsaved = Unsaved::Stays});
        EXPECT_TRUE(fs::is_empty(disk)) << next;
    }
    fs::remove_all(memory);
}

TEST_F(Unfinished, TheNotesOfAWindowThatWasKilledAfterItsWorkGoWithTheNextStart) {
    const fs::path runs = folder.parent_path().parent_path();
    // What earlier runs have left goes first, or the later cleaning would remove it, too, and the
    // numbers would differ.
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    const auto before = std::distance(fs::directory_iterator(runs), {});
    const pid_t writer = fork();
    if (writer == 0) {
        std::error_code reason;
        SafeFile(folder / "finished", reason).commit(reason);
        // Nothing is unfinished now, but ~Notes does not run. The noted part file is missing from
        // a folder that still holds \"finished\", which must not be taken for a disk that is away.
        raise(SIGKILL);
    }
    waitpid(writer, nullptr, 0);
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_EQ(std::distance(fs::directory_iterator(runs), {}), before);
}

TEST_F(Unfinished, TheNotesStayShortWhileWorkGoesOn) {
    const pid_t writer = fork();
    if (writer == 0) {
        std::error_code reason;
        SafeFile file(folder / "file", reason);
        // Each note is finished at the end of its statement, while that of `file` stays open. Once
        // 65536 bytes are written, finish() shortens the notes, and the open name has to be
        // carried over each time.
        for (int i = 0; i < 5000; ++i) UnfinishedNote(folder / PartPath(std::to_string(i)));
        size_t longest = 0;
        const fs::path own = CreateTempWorkFolder("test", reason).parent_path();
        for (const auto& place : fs::recursive_directory_iterator(own))
            if (place.is_regular_file()) longest = std::max<size_t>(longest, place.file_size());
        // The signal tells the parent that the length was right, and also leaves the notes and the
        // part file for the cleaning below.
        if (longest > 0 && longest < 100'000) raise(SIGKILL);
        _exit(0);
    }
    int status = 0;
    waitpid(writer, &status, 0);
    EXPECT_TRUE(WIFSIGNALED(status)) << "the notes grew";
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_TRUE(fs::is_empty(folder)) << "what was unfinished all the time is still known";
}

TEST_F(Unfinished, AnotherUsersFileBlocksNoName) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's file";
    fs::permissions(folder, fs::perms::all | fs::perms::sticky_bit);  // as /tmp is
    const fs::path planted = PartPath(folder / "file");
    write(planted, "planted");
    EXPECT_EQ(chown(planted.c_str(), 12345, 12345), 0);
    std::error_code reason;
    SafeFile file(folder / "file", reason);
    // The other name must still be one of a part file, since RemoveUnfinished passes over all
    // others in the notes.
    EXPECT_TRUE(IsPartFile(file.path().native()));
    EXPECT_NE(file.path(), planted);
    EXPECT_TRUE(file.write("text", reason) && file.commit(reason)) << reason.message();
    EXPECT_EQ(read(planted), "planted");
}
