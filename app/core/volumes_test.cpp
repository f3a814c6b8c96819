/*
 * Checks LacksItsDisk() and TextOfMissingDisks() against a small table in the form of fstab: a
 * folder that the table names as a mount point counts as lacking its disk while it is empty, also
 * when it is reached through a link.
 */
#include "app/core/volumes.h"

#include "common/testing/folder_test.h"

class Volumes : public FolderTest {};

TEST_F(Volumes, AnEmptyFolderOfTheTableWaitsForItsDisk) {
    const std::string disk = folder / "my disk", other = folder / "other";
    std::filesystem::create_directories(disk);
    std::filesystem::create_directories(other);
    std::filesystem::create_directory_symlink(disk, folder / "link");
    const std::string table = folder / "fstab";
    // In fstab "\040" stands for a blank. The slash behind the folder must not spoil the match
    // with `disk`.
    write(table,
          "# backups\nLABEL=backup\t" + (folder / "my\\040disk").string() + "/ ext4 nofail 0 2\n/dev/sda1 /proc x\n");
    EXPECT_TRUE(LacksItsDisk(disk, table.c_str()));
    EXPECT_TRUE(LacksItsDisk(folder / "link/home/today", table.c_str()));
    EXPECT_FALSE(LacksItsDisk(other, table.c_str()));
    // Named in the table, but not empty.
    EXPECT_FALSE(LacksItsDisk("/proc", table.c_str()));
    write(disk + "/a", "a");
    EXPECT_FALSE(LacksItsDisk(disk, table.c_str())) << "used without it";
    EXPECT_TRUE(TextOfMissingDisks({folder, folder / "link/home/today"}, table.c_str()).starts_with(disk + ": "));
    EXPECT_EQ(TextOfMissingDisks({folder, other, "/proc/self"}, table.c_str()), "");
}
