#include "common/files/work_folders.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <iterator>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/times.h"

namespace fs = std::filesystem;

namespace {

// What a run leaves that was ended by force: an entry as it was extracted, one that the user edited, a new archive and
// other work.
void leaveWork() {
    std::error_code reason;
    const fs::path opened = CreateTempWorkFolder("opened", reason);
    fs::create_directory(opened / "sub");
    for (const char* name : {"untouched.txt", "sub/edited.txt"}) {
        std::ofstream(opened / name) << "packed";
        SetFileTimes(opened / name, FromUnixTime(1'000'000'000), NoTime, reason);
    }
    std::ofstream(opened / "sub/edited.txt", std::ios::app) << " and edited";
    std::ofstream(opened / ".~lock.untouched.txt#") << "an office program has it open";
    fs::create_symlink("/etc/passwd", opened / "link");
    std::ofstream(CreateTempWorkFolder("new", reason) / "$NEWARCHIVE$.TMP") << "archive";
    std::ofstream(CreateTempWorkFolder("stage", reason) / "half") << "half";
}

TEST(WorkFolders, DeadRunsAreCleanedAndEditsRescued) {
    int done[2], go[2];
    ASSERT_TRUE(pipe(done) == 0 && pipe(go) == 0);
    const pid_t child = fork();
    if (child == 0) {
        close(go[1]);  // so that it ends when its parent does
        leaveWork();
        char byte = 0;
        if (write(done[1], "x", 1) != 1 || read(go[0], &byte, 1) != 1) _exit(1);
        _exit(0);
    }
    char byte = 0;
    ASSERT_EQ(read(done[0], &byte, 1), 1);
    std::error_code reason;
    const fs::path own = CreateTempWorkFolder("opened", reason), work = own.parent_path().parent_path();
    const auto runs = [&] {
        return std::count_if(fs::directory_iterator(work), {}, [](const auto& entry) { return entry.is_directory(); });
    };
    std::ofstream(own / "mine") << "mine";
    EXPECT_TRUE(CleanTempWorkFolders().empty());
    EXPECT_EQ(runs(), 2) << "a run that lives keeps its folder";

    ASSERT_EQ(write(go[1], "x", 1), 1);
    waitpid(child, nullptr, 0);
    std::vector<std::string> rescued;
    for (const fs::path& file : CleanTempWorkFolders()) {
        EXPECT_EQ(file.parent_path(), UserFolder(UserPlace::Data) / "rescued");
        rescued.push_back(file.filename());
    }
    std::sort(rescued.begin(), rescued.end());
    EXPECT_EQ(rescued, (std::vector<std::string>{"$NEWARCHIVE$.TMP", "edited.txt"}));
    EXPECT_EQ(runs(), 1);
    EXPECT_TRUE(fs::exists(own / "mine"));

    RemoveOwnWorkFolders();
    EXPECT_EQ(runs(), 0);
    EXPECT_TRUE(fs::is_directory(CreateTempWorkFolder("opened", reason)));
    fs::remove_all(work);
    EXPECT_TRUE(fs::is_directory(CreateTempWorkFolder("opened", reason))) << "somebody tidied the cache";
}

TEST(WorkFolders, ArePrivateAndNeverShared) {
    std::error_code reason;
    const fs::path first = GetUniqueTempPath("decode", "a", reason), second = GetUniqueTempPath("decode", "a", reason);
    EXPECT_NE(first, second);
    EXPECT_FALSE(IsThere(first));
    struct stat status = {};
    ASSERT_EQ(stat(first.parent_path().c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0700u);
}

}  // namespace
