/*
 * Runs MakeBackupCopy on files in a test folder and then reads what lies in the backup folder. Two
 * functions of the system, fsetxattr and lstat, are replaced here, and two static variables steer
 * them: one makes the disk refuse attributes, the other makes a single look at one path fail. The
 * fixture turns backups on in the profile, and change() writes an archive's old state before it
 * asks for the copy, so the text in a backup tells which archive and which state it came from.
 */
#include "common/archives/backup_copy.h"
#include "common/files/work_folders.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>

#include "common/settings/profile.h"
#include "common/testing/folder_test.h"

static bool diskKeepsAttributes = true;

// Takes the place of the system's function.
extern "C" int fsetxattr(int file, const char* name, const void* value, size_t size, int flags) noexcept {
    // By system call, since the function's own name would lead back here without end.
    if (diskKeepsAttributes) return static_cast<int>(syscall(SYS_fsetxattr, file, name, value, size, flags));
    errno = ENOTSUP;
    return -1;
}

static std::string unseen;  // the next look at it fails

extern "C" int lstat(const char* path, struct stat* status) noexcept {
    if (unseen != path) return static_cast<int>(syscall(SYS_newfstatat, AT_FDCWD, path, status, AT_SYMLINK_NOFOLLOW));
    // Cleared before the answer, so that just one look fails and the next one finds the file.
    unseen.clear();
    errno = ESTALE;
    return -1;
}

namespace {

class BackupCopies : public FolderTest {
protected:
    BackupCopies() {
        WriteProfileInt({"Option", "Backup"}, 1);
        WriteProfileString({"Folders", "Backup"}, (folder / "backups").native());
    }
    ~BackupCopies() override {
        // The settings outlive a test, so sections that only one test writes are removed here too.
        for (const char* section : {"Option", "Folders", "Unlha32"}) DeleteProfileSection(section);
    }
    void change(const std::filesystem::path& archive, const std::string& before) {
        write(archive, before);
        std::error_code reason;
        EXPECT_TRUE(MakeBackupCopy(archive, reason)) << reason.message();
    }
};

}  // namespace

TEST_F(BackupCopies, ArchivesOfOneNameKeepABackupEach) {
    for (const bool keepsAttributes : {true, false}) {
        diskKeepsAttributes = keepsAttributes;
        // The second state must replace the archive's own copy instead of taking a further number.
        for (const char* state : {"1", "2"}) {
            change(folder / "here/data.zip", std::string("here ") + state);
            change(folder / "there/data.zip", std::string("there ") + state);
        }
        // The variable is shared by the tests, so it must not stay false behind a round.
        diskKeepsAttributes = true;
        EXPECT_EQ(read(folder / "backups/data.zip.bak"), "here 2") << keepsAttributes;
        EXPECT_EQ(read(folder / "backups/data (1).zip.bak"), "there 2") << keepsAttributes;
        std::filesystem::remove_all(folder / "backups");
    }
}

TEST_F(BackupCopies, ACopyThatTheUserHasMadeHimselfStays) {
    std::filesystem::create_directories(folder / "backups");
    write(folder / "backups/data.zip.bak", "the user's");
    for (const char* state : {"1", "2"}) change(folder / "data.zip", state);
    EXPECT_EQ(read(folder / "backups/data.zip.bak"), "the user's");
    EXPECT_EQ(read(folder / "backups/data (1).zip.bak"), "2");
    // The user's copy and one numbered copy; a new number for state 2 would make it 3.
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "backups"), {}), 2);
}

// As a share may tell it that has just come back.
TEST_F(BackupCopies, ACopyOfTheUsersStaysThatIsNotSeenForAMoment) {
    std::filesystem::create_directories(folder / "backups");
    write(folder / "backups/data.zip.bak", "the user's");
    write(folder / "data.zip", "1");
    // Compared as text, so this must be spelled just as the path that is looked at.
    unseen = folder / "backups/data.zip.bak";
    std::error_code reason;
    EXPECT_FALSE(MakeBackupCopy(folder / "data.zip", reason));
    EXPECT_EQ(reason, std::errc::file_exists);
    EXPECT_EQ(read(folder / "backups/data.zip.bak"), "the user's");
}

TEST_F(BackupCopies, WhatLiesInsideAnotherArchiveOrIsNotSavedYetTakesNobodysPlace) {
    change(folder / "data.zip", "the user's");
    std::filesystem::create_directories(folder / "work");
    WriteProfileInt({"Unlha32", "UseTemp"}, 1);
    WriteProfileString({"Unlha32", "LhaTempDir"}, (folder / "work").native());
    for (const char* purpose : {"opened", "new", "convert"}) {
        std::error_code reason;
        const std::filesystem::path copy = GetUniqueTempPath(purpose, "data.zip", reason);
        // change() also expects success here: an archive that has no backup of its own is no
        // failure.
        change(copy, "a copy");
        std::filesystem::remove_all(copy.parent_path());
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "backups"), {}), 1);
    EXPECT_EQ(read(folder / "backups/data.zip.bak"), "the user's");
}
