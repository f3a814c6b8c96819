/*
 * Checks on a real disk that a file of mode 0444 takes an attribute and has the same mode
 * afterwards. A child process sets it as an ordinary user, and the parent looks at the result
 * through its own descriptor.
 */
#include "common/files/file_attribute.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include "common/base/descriptor.h"
#include "common/testing/folder_test.h"

namespace {

class FileAttributes : public FolderTest {};

TEST_F(FileAttributes, AReadOnlyFileTakesThem) {
    constexpr uid_t nobody = 65534;
    if (setxattr(folder.c_str(), "user.test", "x", 1, 0) != 0) GTEST_SKIP() << "this disk keeps no attributes";
    // The mode counts only for later opens, so this one may still write.
    const Descriptor file(open((folder / "a").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0444));
    const pid_t owner = fork();  // root may write everywhere
    if (owner == 0) {
        // The file changes hands first, since after setuid the child could not give it away.
        if (getuid() == 0 && (fchown(file.get(), nobody, nobody) != 0 || setuid(nobody) != 0)) _exit(2);
        _exit(!SetFileAttribute(file.get(), "user.note", "text"));
    }
    int state = 0;
    waitpid(owner, &state, 0);
    EXPECT_EQ(state, 0);
    char text[8];
    EXPECT_EQ(fgetxattr(file.get(), "user.note", text, sizeof text), 4);
    struct stat status = {};
    ASSERT_EQ(fstat(file.get(), &status), 0);
    EXPECT_EQ(status.st_mode & 07777, 0444u);
}

}  // namespace
