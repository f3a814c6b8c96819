#include "common/files/work_folders.h"

#include <gtest/gtest.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <csignal>
#include <ctime>
#include <fstream>
#include <iterator>

#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/times.h"
#include "common/settings/profile.h"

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
    std::ofstream(opened / "ahead.txt") << "packed today, where the clocks are nine hours ahead";
    SetFileTimes(opened / "ahead.txt", FromUnixTime(time(nullptr) + 9 * 3600), NoTime, reason);
    std::ofstream(opened / ".~lock.untouched.txt#") << "an office program has it open";
    fs::create_symlink("/etc/passwd", opened / "link");
    std::ofstream(CreateTempWorkFolder("new", reason) / "$NEWARCHIVE$.TMP") << "archive";
    std::ofstream(CreateTempWorkFolder("stage", reason) / "half") << "half";
}

fs::path workPlace() {
    return UserFolder(UserPlace::Cache) / "work";
}

size_t countRuns() {
    return std::count_if(fs::directory_iterator(workPlace()), {},
                         [](const auto& entry) { return entry.is_directory(); });
}

std::vector<std::string> rescuedNow() {
    std::vector<std::string> names;
    for (const fs::path& file : CleanTempWorkFolders()) {
        EXPECT_EQ(file.parent_path(), UserFolder(UserPlace::Data) / "rescued");
        names.push_back(file.filename());
    }
    std::sort(names.begin(), names.end());
    return names;
}

// Does the work in another process, which ends without tidying up.
void inKilledRun(void (*work)()) {
    const pid_t child = fork();
    if (child == 0) {
        work();
        raise(SIGKILL);
    }
    waitpid(child, nullptr, 0);
}

TEST(WorkFolders, DeadRunsAreCleanedAndEditsRescued) {
    std::error_code reason;
    std::ofstream(CreateTempWorkFolder("opened", reason) / "mine") << "mine";
    inKilledRun(leaveWork);
    EXPECT_TRUE(CleanTempWorkFolders(Unsaved::Stays).empty());
    EXPECT_EQ(countRuns(), 2u) << "what nobody would be told of waits";
    EXPECT_EQ(rescuedNow(), (std::vector<std::string>{"$NEWARCHIVE$.TMP", "edited.txt"}));
    EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "once is enough";

    RemoveOwnWorkFolders();
    inKilledRun([] {
        std::error_code ignored;
        CreateTempWorkFolder("stage", ignored);
    });
    CleanTempWorkFolders(Unsaved::Stays);
    EXPECT_EQ(countRuns(), 1u) << "only the killed one's opened files stay";
    fs::remove_all(workPlace());
    EXPECT_TRUE(fs::is_directory(CreateTempWorkFolder("opened", reason))) << "somebody tidied the cache";
    RemoveOwnWorkFolders();
}

TEST(WorkFolders, LentFilesOutliveTheirArchiveForADay) {
    std::error_code reason;
    const fs::path folder = CreateTempWorkFolder("opened", reason), lent = folder / "item/docs/lent.txt";
    fs::create_directories(lent.parent_path());
    for (const fs::path& file : {lent, folder / "item/docs/other.txt", folder / "inner.zip"}) {
        std::ofstream(file) << "asked about";
    }
    CloseOpenedFolder(folder, {lent}, std::chrono::system_clock::now());
    EXPECT_EQ(std::distance(fs::recursive_directory_iterator(folder), {}), 4) << "two folders, the file and its mark";
    RemoveOwnWorkFolders();
    EXPECT_EQ(rescuedNow(), std::vector<std::string>());
    for (const char* name : {"lent.txt", "lent (1).txt"}) {
        std::ofstream(lent) << "saved late";
        EXPECT_EQ(rescuedNow(), std::vector<std::string>{name});
        EXPECT_TRUE(fs::exists(lent)) << "it may be saved again";
    }
    fs::last_write_time(lent, fs::file_time_type::clock::now() - std::chrono::hours(72));
    CloseOpenedFolder(folder, {lent}, std::chrono::system_clock::now() - std::chrono::hours(48));
    EXPECT_EQ(rescuedNow(), std::vector<std::string>());
    EXPECT_FALSE(IsThere(folder));
}

TEST(WorkFolders, NobodyElseHasMadeThem) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's folder";
    const fs::path shared = fs::temp_directory_path(), planted = shared / "kavoro-work-0";
    fs::create_directory(planted);
    EXPECT_EQ(chown(planted.c_str(), 12345, 12345), 0);
    WriteProfileInt({"Unlha32", "UseTemp"}, 1);
    WriteProfileString({"Unlha32", "LhaTempDir"}, shared.native());
    std::error_code reason;
    CreateTempWorkFolder("stage", reason);
    EXPECT_EQ(reason, std::errc::permission_denied);
    EXPECT_TRUE(fs::is_empty(planted));
    DeleteProfileValue({"Unlha32", "UseTemp"});
    DeleteProfileValue({"Unlha32", "LhaTempDir"});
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
