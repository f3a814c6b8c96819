#include "common/archives/backup_copy.h"

#include <sys/xattr.h>

#include "common/settings/profile.h"
#include "common/testing/folder_test.h"

namespace {

class BackupCopies : public FolderTest {
protected:
    BackupCopies() {
        WriteProfileInt({"Option", "Backup"}, 1);
        WriteProfileString({"Folders", "Backup"}, (folder / "backups").native());
    }
    ~BackupCopies() override {
        for (const char* section : {"Option", "Folders"}) DeleteProfileSection(section);
    }
    void change(const std::filesystem::path& archive, const std::string& before) {
        write(archive, before);
        std::error_code reason;
        EXPECT_TRUE(MakeBackupCopy(archive, reason)) << reason.message();
    }
};

}  // namespace

TEST_F(BackupCopies, ArchivesOfOneNameKeepABackupEach) {
    write(folder / "probe", "");
    if (setxattr((folder / "probe").c_str(), "user.note", "x", 1, 0) != 0)
        GTEST_SKIP() << "this disk has no attributes";
    for (const char* state : {"1", "2"}) {
        change(folder / "here/data.zip", std::string("here ") + state);
        change(folder / "there/data.zip", std::string("there ") + state);
    }
    EXPECT_EQ(read(folder / "backups/data.zip.bak"), "here 2");
    EXPECT_EQ(read(folder / "backups/data (1).zip.bak"), "there 2");
}

TEST_F(BackupCopies, WhatLiesInsideAnotherArchiveOrIsNotSavedYetTakesNobodysPlace) {
    change(folder / "data.zip", "the user's");
    for (const char* purpose : {"opened", "new"}) {
        std::error_code reason;
        const std::filesystem::path copy = GetUniqueTempPath(purpose, "data.zip", reason);
        change(copy, "a copy");
        std::filesystem::remove_all(copy.parent_path());
    }
    EXPECT_EQ(std::distance(std::filesystem::directory_iterator(folder / "backups"), {}), 1);
    EXPECT_EQ(read(folder / "backups/data.zip.bak"), "the user's");
}
