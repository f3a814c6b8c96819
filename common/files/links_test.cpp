#include "common/files/links.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/syscall.h>
#include <unistd.h>

#include "common/testing/folder_test.h"

namespace fs = std::filesystem;

// A disk that makes links and shows them as what they lead to, as a file manager's SFTP folders do.
static bool showsTargets = false;

extern "C" int symlinkat(const char* target, int folder, const char* name) noexcept {
    if (!showsTargets) return static_cast<int>(syscall(SYS_symlinkat, target, folder, name));
    // A taken name gets EEXIST before anything is made, and a missing folder keeps the errno of
    // openat. EIO therefore always comes with a file that is there.
    if (faccessat(folder, name, F_OK, 0) == 0)
        errno = EEXIST;
    else if (const int file = openat(folder, name, O_CREAT | O_CLOEXEC, 0600); file >= 0 && close(file) == 0)
        errno = EIO;
    return -1;
}

using LinksTest = FolderTest;

TEST_F(LinksTest, ALinkThatIsShownAsItsTargetIsMade) {
    std::error_code reason;
    for (const bool shows : {false, true}) {
        showsTargets = shows;
        const std::string name = shows ? "shown" : "link";
        EXPECT_TRUE(MakeLinkAt(AT_FDCWD, folder / name, "target", reason)) << reason.message();
        EXPECT_FALSE(MakeLinkAt(AT_FDCWD, folder / name, "target", reason));
        EXPECT_EQ(reason, std::errc::file_exists);
        EXPECT_FALSE(MakeLinkAt(AT_FDCWD, folder / "none/link", "target", reason));
        EXPECT_TRUE(reason);
    }
    // Other tests in the same program would otherwise get files for links.
    showsTargets = false;
}
