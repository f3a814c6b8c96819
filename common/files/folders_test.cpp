/*
 * Tries the folder functions on real trees in temporary work folders: removal, typed paths, the
 * user's own folders and the question whether an archive may be changed. Checks that root would
 * always pass run in a forked child, which gives up root for good and answers with its exit code.
 * The test of typed paths moves the current folder of the whole process and goes back at its end.
 */
#include "common/files/folders.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>

#include <fstream>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/work_folders.h"

namespace fs = std::filesystem;

namespace {

TEST(Folders, RemovalNeverFollowsLinks) {
    std::error_code reason;
    const fs::path top = CreateTempWorkFolder("stage", reason), tree = top / "tree", precious = top / "precious";
    fs::create_directories(tree / "locked/below");
    fs::create_directory(precious);
    std::ofstream(precious / "file") << "x";
    fs::create_symlink(precious, tree / "link");
    fs::create_symlink(precious, top / "link");
    // An ordinary user can't remove "below" from this folder unless the removal gives the write
    // bit back first.
    chmod((tree / "locked").c_str(), 0500);
    EXPECT_TRUE(RemoveFolderTree(tree, true, reason)) << reason.message();
    EXPECT_TRUE(fs::is_empty(tree));
    // With the slash the path would mean the folder behind the link. Only the link may go, and the
    // file in "precious" must outlive it.
    EXPECT_TRUE(RemoveFolderTree(top / "link/", reason)) << reason.message();
    EXPECT_FALSE(IsThere(top / "link"));
    EXPECT_TRUE(fs::exists(precious / "file"));
    EXPECT_TRUE(RemoveFolderTree(top / "missing", reason));
}

TEST(Folders, RemovesTreesDeeperThanDescriptorsReach) {
    std::error_code reason;
    const fs::path top = CreateTempWorkFolder("stage", reason);
    Descriptor at(open(top.c_str(), O_PATH | O_DIRECTORY));
    // More levels than the usual limit of 1024 descriptors, and than the 200 that the removal goes
    // down at once. It moves level 201 to the top, then 401 and so on up to 1401: seven moves.
    // Making the tree needs few descriptors, since each reset closes the level above.
    for (int depth = 0; depth < 1500; ++depth) {
        ASSERT_EQ(mkdirat(at.get(), "d", 0700), 0);
        at.reset(openat(at.get(), "d", O_PATH | O_DIRECTORY));
    }
    EXPECT_TRUE(RemoveFolderTree(top, reason)) << reason.message();
    EXPECT_FALSE(IsThere(top));
}

TEST(Folders, AFolderThatIsMissingDependsOnTheNearestOneAbove) {
    std::error_code reason;
    const fs::path top = CreateTempWorkFolder("stage", reason);
    std::ofstream(top / "file") << "x";
    // All four lead back to the top: "file" is there but is no folder, so the search goes on above
    // it. The empty part added on both sides makes the paths end in "/" alike.
    for (const char* below : {"", "new", "new/docs/", "file/docs"})
        EXPECT_EQ((FolderThatIsThere(top / below) / "").lexically_normal(), top / "") << below;
    EXPECT_EQ(FolderThatIsThere("/no such folder/docs"), "/");
}

TEST(Folders, TypedPathsBecomeWhole) {
    std::error_code reason;
    // The temporary folder may itself lie behind a link, which resolved results would no longer
    // show.
    const fs::path before = fs::current_path(), top = fs::canonical(CreateTempWorkFolder("stage", reason));
    fs::create_directories(top / "a/b");
    fs::create_directory_symlink("a/b", top / "link");
    // This link points to itself, so a path through it can't be resolved.
    fs::create_symlink("loop", top / "a/loop");
    fs::current_path(top / "a");
    // "link" leads to a/b, so the ".." behind it means a, and "../link/../x" is a/x. Going by the
    // names alone it would be x in the top folder.
    const std::pair<const char*, fs::path> cases[] = {{"x.zip", top / "a/x.zip"},
                                                      {"./b//x", top / "a/b/x"},
                                                      {"../link", top / "link"},
                                                      {"../link/../x", top / "a/x"},
                                                      {"..", top},
                                                      {"loop/../x", top / "a/loop/../x"},  // nobody can say where
                                                      {"/x/./y", "/x/y"},
                                                      {"b/", top / "a/b/"}};
    for (const auto& [typed, full] : cases) EXPECT_EQ(FullPath(typed), full) << typed;
    fs::create_directory("gone");
    fs::current_path("gone");
    // The process now stands in a folder that no longer exists. There is no start to count from,
    // and the typed path comes back unchanged.
    fs::remove(top / "a/gone");
    EXPECT_EQ(FullPath("x.zip"), "x.zip");
    fs::current_path(top);
    LeaveStartFolder();
    EXPECT_EQ(fs::current_path(), fs::canonical(UserFolder(UserPlace::Home)));
    // The process has moved to the home folder, but typed paths still count from where it was
    // before.
    EXPECT_EQ(FullPath("x.zip"), top / "x.zip");
    fs::current_path(before);
}

TEST(Folders, DesktopFoldersFollowTheUsersFile) {
    const fs::path home = UserFolder(UserPlace::Home);
    fs::create_directories(home / "Desktop");
    EXPECT_EQ(UserFolder(UserPlace::Desktop), home / "Desktop");  // not every desktop writes the file
    // Both desktop folders exist now, so only the entry in the file can decide between them.
    fs::create_directories(home / "デスクトップ");
    std::ofstream(UserFolder(UserPlace::Config).parent_path() / "user-dirs.dirs")
        << "# "
           "comment\nXDG_DESKTOP_DIR=\"$HOME/デスクトップ\"\nXDG_PICTURES_DIR=\"$HOME/missing\"\nXDG_DOCUMENTS_DIR=\"/"
           "\"\n";
    EXPECT_EQ(UserFolder(UserPlace::Desktop), home / "デスクトップ");
    // The file names a folder that doesn't exist, and the home folder takes its place.
    EXPECT_EQ(UserFolder(UserPlace::Pictures), home);
    EXPECT_EQ(UserFolder(UserPlace::Documents), "/");
}

TEST(Folders, WhatMayBeChanged) {
    std::error_code reason;
    const fs::path folder = CreateTempWorkFolder("stage", reason);
    std::ofstream(folder / "a.zip") << "x";
    EXPECT_EQ(CheckFileWritable(folder / "a.zip", reason), Access::Changeable);
    EXPECT_EQ(CheckFileWritable(folder / "new.zip", reason), Access::Changeable);
    EXPECT_EQ(CheckFileWritable("ftp://host/a.zip", reason), Access::Changeable);
    for (const char* program : {"dnd_file-XXXXXX", "mozilla_userXXXXXX", "pid-XXXXXX", "evolution-user-XXXXXX"}) {
        std::string lent = fs::temp_directory_path() / program;
        // mkdtemp writes the random letters over the X's in the string itself, so "lent" is the
        // real path afterwards.
        ASSERT_NE(mkdtemp(lent.data()), nullptr);
        std::ofstream(lent + "/a.zip") << "x";
        EXPECT_EQ(CheckFileWritable(lent + "/a.zip", reason), Access::ReadOnly);  // the program deletes it soon
        EXPECT_TRUE(reason);
        fs::remove_all(lent);
    }
    // The note "forms.trashinfo" belongs to the folder "forms", and the archive inside it counts
    // as trash too. "talks/Trash" has no "info" folder beside "files".
    for (const char* part : {"Trash/files/forms", "Trash/info", "talks/Trash/files"})
        fs::create_directories(folder / part);
    for (const char* file : {"Trash/files/forms/a.zip", "Trash/info/forms.trashinfo", "talks/Trash/files/a.zip"})
        std::ofstream(folder / file) << "x";
    EXPECT_EQ(CheckFileWritable(folder / "Trash/files/forms/a.zip", reason), Access::ReadOnly);
    EXPECT_TRUE(reason);
    // Without notes it is a folder like any other.
    EXPECT_EQ(CheckFileWritable(folder / "talks/Trash/files/a.zip", reason), Access::Changeable);
    const pid_t stranger = fork();  // root may write everywhere
    if (stranger == 0) {
        if (getuid() == 0 && setuid(65534) != 0) _exit(2);
        // 0 means that the file was found read-only and a reason was given; 2 means that the child
        // could not stop being root.
        _exit(CheckFileWritable("/etc/passwd", reason) != Access::ReadOnly || !reason);
    }
    int status = 0;
    waitpid(stranger, &status, 0);
    EXPECT_EQ(status, 0);
}

TEST(Folders, InAStickyFolderOnlyTheOwnersChangeAnArchive) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's file";
    constexpr uid_t user = 65534;
    std::error_code reason;
    const fs::path top = CreateTempWorkFolder("stage", reason);
    // The child must be able to enter as another user.
    fs::permissions(top, fs::perms::all);
    for (const char* name : {"open", "sticky", "own"}) {
        const fs::path folder = top / name;
        fs::create_directory(folder);
        for (const char* file : {"theirs.zip", "mine.zip"}) {
            std::ofstream(folder / file) << "x";
            // Everybody may write to each file, so only the folders and the owners make a
            // difference. Setting the mode afterwards keeps the umask out of it.
            fs::permissions(folder / file, fs::perms(0666));
        }
        EXPECT_EQ(chown((folder / "mine.zip").c_str(), user, user), 0);
    }
    // In "own" the user has the folder but not "theirs.zip", which is enough to replace that file
    // despite the sticky bit.
    EXPECT_EQ(chown((top / "own").c_str(), user, user), 0);
    fs::permissions(top / "open", fs::perms::all);
    for (const char* name : {"sticky", "own"}) fs::permissions(top / name, fs::perms::all | fs::perms::sticky_bit);
    const pid_t child = fork();
    if (child == 0) {
        // Going there while still root lets the relative paths below work without passing the
        // folders above again.
        if (chdir(top.c_str()) != 0 || setuid(user) != 0) _exit(100);  // the folders above are closed to him
        int place = 1;
        // The exit code tells which answer was wrong: 1 to 3 for these paths, 4 for
        // "sticky/theirs.zip" below, where neither file nor folder is the user's, and 100 when the
        // child could not be set up.
        for (const char* path : {"open/theirs.zip", "sticky/mine.zip", "own/theirs.zip"}) {
            if (CheckFileWritable(path, reason) != Access::Changeable) _exit(place);
            ++place;
        }
        _exit(CheckFileWritable("sticky/theirs.zip", reason) == Access::ReadOnly && reason ? 0 : place);
    }
    int status = 0;
    waitpid(child, &status, 0);
    EXPECT_EQ(status, 0) << "wrong answer number " << WEXITSTATUS(status);
}

}  // namespace
