/*
 * Checks that a file stays open to those who could use it, and closed to the rest, after another
 * user has replaced it; copies and the lock on changes are tried as well. The tests run as root
 * and hand a user's part to a child process that takes on his id and brings back the answer in its
 * exit code. They start from archive.zip, owned by anna with mode 0640, in a folder where
 * everybody may write.
 */
#include "common/files/access_list.h"

#include <fcntl.h>
#include <grp.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include <functional>
#include <string>

#include "common/base/descriptor.h"
#include "common/files/change_lock.h"
#include "common/files/move_file.h"
#include "common/files/safe_file.h"
#include "common/testing/folder_test.h"

namespace {

// Bare numbers suffice, as the kernel needs no account for an id; each serves as user and group
// alike.
constexpr uid_t anna = 65001, bert = 65002, carl = 65003;

// A folder in which several users replace each other's files.
class SharedFolders : public FolderTest {
protected:
    void SetUp() override {
        if (geteuid() != 0) GTEST_SKIP() << "only root can become other users";
        chmod(folder.c_str(), 0777);
        write(target, "old");
        ASSERT_EQ(chown(target.c_str(), anna, anna), 0);
        chmod(target.c_str(), 0640);
    }

    // What `setfacl -m u:bert:rw` does.
    static bool shareWithBert(const std::filesystem::path& path, const char* list) {
        constexpr posix_acl_xattr_header header = {POSIX_ACL_XATTR_VERSION};
        constexpr auto nobody = static_cast<__le32>(ACL_UNDEFINED_ID);
        // The owning group and others get nothing, so that bert's 6 comes from his own entry
        // alone. The tags rise as the kernel demands.
        constexpr posix_acl_xattr_entry entries[] = {{ACL_USER_OBJ, 7, nobody},
                                                     {ACL_USER, 6, bert},
                                                     {ACL_GROUP_OBJ, 0, nobody},
                                                     {ACL_MASK, 7, nobody},
                                                     {ACL_OTHER, 0, nobody}};
        std::string bytes(reinterpret_cast<const char*>(&header), sizeof header);
        bytes.append(reinterpret_cast<const char*>(entries), sizeof entries);
        return setxattr(path.c_str(), list, bytes.data(), bytes.size(), 0) == 0;
    }

    bool as(uid_t user, const std::function<bool()>& work) const {
        const pid_t child = fork();
        if (child == 0) {
            // The folder is entered and the groups are set while still root, because after setuid
            // neither is sure to work. The work can then use bare file names.
            const bool isReady =
                chdir(folder.c_str()) == 0 && setgroups(0, nullptr) == 0 && setgid(user) == 0 && setuid(user) == 0;
            _exit(isReady && work() ? 0 : 1);
        }
        int state = 0;
        // The state is zero only for a normal exit with 0, so a crash counts as a failure too.
        return waitpid(child, &state, 0) == child && state == 0;
    }
    bool replaces(uid_t user) const {
        return as(user, [] {
            std::error_code reason;
            SafeFile file("archive.zip", reason);
            return file.write("new", reason) && file.commit(reason);
        });
    }
    bool mayOpen(uid_t user, int how) const {
        return as(user, [how] { return static_cast<bool>(Descriptor(open("archive.zip", how | O_CLOEXEC))); });
    }

    std::filesystem::path target = folder / "archive.zip";
};

TEST_F(SharedFolders, WhoseFileAnotherUserReplacesKeepsItsUse) {
    if (!shareWithBert(target, "system.posix_acl_access")) GTEST_SKIP() << "this disk keeps no lists";
    ASSERT_TRUE(replaces(bert));
    EXPECT_EQ(read(target), "new");
    // Anna no longer owns the file, since bert cannot give files away, and must get in by name.
    EXPECT_TRUE(mayOpen(anna, O_RDWR));
    EXPECT_TRUE(mayOpen(bert, O_RDWR));
    EXPECT_FALSE(mayOpen(carl, O_RDONLY));
}

// In it may be everybody.
TEST_F(SharedFolders, TheWritersOwnGroupReadsNothingMeanwhile) {
    EXPECT_TRUE(as(bert, [] {
        std::error_code reason;
        const SafeFile file("archive.zip", reason);
        struct stat status = {};
        return stat(file.path().c_str(), &status) == 0 && (status.st_mode & 070) == 0;
    }));
}

// As in another department's folder, which gives its group to all that is put there.
TEST_F(SharedFolders, AGuestOfTheGroupCanStillOpenHisFile) {
    constexpr uid_t guest = 1, member = 2;  // users that every system knows, each only in a group of his own
    if (!shareWithBert(target, "system.posix_acl_access")) GTEST_SKIP() << "this disk keeps no lists";
    // The list was only a trial of the disk; this case needs a plain mode.
    removexattr(target.c_str(), "system.posix_acl_access");
    ASSERT_EQ(chown(target.c_str(), guest, member), 0);
    // Owner and group both have 6, so the group would cover the guest, were he in it. He is not,
    // and needs an entry of his own.
    chmod(target.c_str(), 0660);
    ASSERT_TRUE(replaces(member));
    EXPECT_EQ(read(target), "new");
    EXPECT_TRUE(mayOpen(guest, O_RDWR));
    EXPECT_FALSE(mayOpen(carl, O_RDONLY));
}

TEST_F(SharedFolders, WhatAFolderHandsDownOpensNoPrivateFile) {
    if (!shareWithBert(folder, "system.posix_acl_default")) GTEST_SKIP() << "this disk keeps no lists";
    // The folder hands new files an entry that gives bert 6, but the old mode 0640 let him read
    // nothing.
    ASSERT_TRUE(replaces(anna));
    EXPECT_EQ(read(target), "new");
    EXPECT_FALSE(mayOpen(bert, O_RDONLY));
}

TEST_F(SharedFolders, ACopyWithTheRightsOfItsPlaceTakesNoListAlong) {
    if (!shareWithBert(target, "system.posix_acl_access")) GTEST_SKIP() << "this disk keeps no lists";
    ASSERT_EQ(setxattr(target.c_str(), "user.note", "x", 1, 0), 0);
    std::error_code reason;
    const std::filesystem::path copy = folder / "copy.zip";
    ASSERT_TRUE(CopyFile(target, copy, true, reason, {}, CopyRights::OfPlace)) << reason.message();
    EXPECT_FALSE(HasAccessList(Descriptor(open(copy.c_str(), O_RDONLY | O_CLOEXEC)).get()));
    // The note of one byte does come along, unlike the list.
    EXPECT_EQ(getxattr(copy.c_str(), "user.note", nullptr, 0), 1);
}

TEST_F(SharedFolders, AChangeWaitsForThatOfAnotherUserWhoHidesHisFiles) {
    const mode_t usual = umask(077);
    ChangeLock held;
    EXPECT_TRUE(held.take(target, [] { return false; }));
    // Set back before bert's turn, as the child inherits it; the lock stays held until the test
    // ends.
    umask(usual);
    EXPECT_TRUE(as(bert, [] { return !ChangeLock().take("archive.zip", [] { return false; }); }));
}

}  // namespace
