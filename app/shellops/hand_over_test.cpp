/*
 * Checks how given paths are sorted into archives and files, and when a start leaves its archive
 * to a running window. The first test feeds a table of paths, settings and scripted answers to the
 * sorting. The other two play the running windows themselves, with entries in the runtime folder
 * and handlers that answer requests. Folder and settings are shared, so each test clears away what
 * the next one must not find.
 */
#include "app/shellops/hand_over.h"

#include <gtest/gtest.h>

#include <unistd.h>

#include <QCborArray>
#include <QCborMap>
#include <QEventLoop>
#include <QThread>
#include <filesystem>
#include <fstream>
#include <set>

#include "app/core/scripted_user.h"
#include "common/base/places.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

// Whether a start with that archive leaves it to another window. This program plays that one meanwhile.
bool isTaken(const std::string& archive) {
    StartWishes wishes{.archives = {archive}};
    bool taken = false;
    // HandOverArchives blocks until it has its answers, so it runs on a thread of its own while
    // this loop lets the handlers reply.
    QEventLoop loop;
    const std::unique_ptr<QThread> start(QThread::create([&] { taken = HandOverArchives(wishes); }));
    QObject::connect(start.get(), &QThread::finished, &loop, &QEventLoop::quit);
    start->start();
    loop.exec();
    return taken;
}

}  // namespace

TEST(HandOver, SortsGivenPathsIntoArchivesAndFilesForANewOne) {
    const fs::path folder = fs::temp_directory_path() / "given";
    fs::create_directories(folder / "docs");
    for (const char* name : {"a.zip", "b.zip"})  // the second volume of each
        std::ofstream(folder / name, std::ios::binary) << "PK\5\6\1" + std::string(17, '\0');
    // None of these has an archive's content: broken.zip counts as one by its name alone, a.z01
    // and set.7z.002 by the archive they belong to.
    for (const char* name : {"text.txt", "broken.zip", "a.z01", "set.7z.001", "set.7z.002"})
        std::ofstream(folder / name) << "hello";
    const QString tabsQuestion = Tr(Str::OpenAllInTabsQuestion), packQuestion = Tr(Str::NotAnArchiveCompressQuestion);
    constexpr int oneWindow = 0, tabs = 2;
    const struct {
        std::vector<const char*> given;
        int mode;
        std::vector<QString> asked;
        int answer;
        size_t archives, files;
    } cases[] = {
        {{"a.zip"}, tabs, {}, 0, 1, 0},
        {{"broken.zip"}, tabs, {}, 0, 1, 0},
        {{"a.z01"}, tabs, {}, 0, 1, 0},
        {{"set.7z.002"}, tabs, {}, 0, 1, 0},
        {{"a.zip", "b.zip"}, tabs, {tabsQuestion}, Button::Yes, 2, 0},
        {{"a.zip", "b.zip"}, tabs, {tabsQuestion}, Button::No, 0, 2},
        {{"a.zip", "b.zip"}, tabs, {tabsQuestion}, Button::Closed, 2, 0},  // the program ends
        {{"a.zip", "b.zip"}, oneWindow, {}, 0, 0, 2},
        {{"a.zip", "text.txt"}, tabs, {}, 0, 0, 2},
        {{"text.txt"}, tabs, {packQuestion}, Button::Yes, 0, 1},
        {{"text.txt"}, tabs, {packQuestion}, Button::No, 1, 0},  // the program ends
        {{"docs"}, tabs, {}, 0, 0, 1},
    };
    for (const auto& one : cases) {
        WriteProfileInt({"Option", "ManyInstance"}, one.mode);
        StartWishes wishes;
        for (const char* name : one.given) wishes.archives.push_back(folder / name);
        ScriptedUser user(std::deque<ScriptedUser::Answer>{{one.answer}});
        const bool goesOn = SortGivenPaths(wishes);
        EXPECT_EQ(user.said, one.asked) << testing::PrintToString(one.given);
        // No to the question about tabs means packing, so the start goes on; No to packing a
        // single file ends it.
        EXPECT_EQ(goesOn, one.answer != Button::Closed && (one.answer != Button::No || one.given.size() > 1));
        EXPECT_EQ(wishes.archives.size(), one.archives) << testing::PrintToString(one.given);
        EXPECT_EQ(wishes.files.size(), one.files) << testing::PrintToString(one.given);
    }
    DeleteProfileValue({"Option", "ManyInstance"});
}

// An hour's extraction in the only window would keep the user from all other archives.
TEST(HandOver, AnArchiveGetsAWindowOfItsOwnWhenTheOtherOneWorksForLong) {
    const fs::path runtime = UserFolder(UserPlace::Runtime);
    fs::create_symlink(runtime / std::to_string(getpid()), runtime / "1");  // this program plays the other one
    const std::string archive = fs::temp_directory_path() / "next.zip";
    int looks = 0, endsAfter = 0;
    std::set<int> slowLooks;
    std::string shows;
    InstanceChannel channel;
    ASSERT_TRUE(channel.listen([&](const QCborMap& request) -> QCborMap {
        if (request[QLatin1String("request")].toString() != "state") return {{"answer", "opened"}};
        // Longer than the 1000 ms that windowsFor waits for a state, so such a look gets no answer
        // in time.
        if (slowLooks.contains(looks)) QThread::msleep(1500);  // as on a busy machine
        return {{"state", ++looks > endsAfter ? "idle" : "working"},
                {"archives", QCborArray{QByteArray::fromStdString(shows)}}};
    }));
    // Looks 1 and 2 find work, look 3 finds none, and the archive is handed over.
    endsAfter = 2;
    EXPECT_TRUE(isTaken(archive)) << "short work is waited for";
    endsAfter = INT_MAX;
    // looks is 3 here, so the first and third look of this start go unanswered. One silence is
    // forgiven, the second look finds work, and from then on silence counts as work. Were the
    // window taken for free, it would answer "opened" and the check would fail.
    slowLooks = {looks, looks + 2};
    EXPECT_FALSE(isTaken(archive));
    // Still at work, but a window that already shows the archive is offered it at once.
    shows = archive;
    EXPECT_TRUE(isTaken(archive));
    fs::remove(runtime / "1");
}

// Of several starts that wait for such a window only the first one opens another.
TEST(HandOver, AWindowThatOpensMeanwhileTakesTheArchive) {
    const fs::path runtime = UserFolder(UserPlace::Runtime);
    const std::string own = std::to_string(getpid());
    InstanceChannel atWork, opened;
    ASSERT_TRUE(atWork.listen([&](const QCborMap&) -> QCborMap {
        if (!fs::exists(runtime / "2")) fs::create_symlink(runtime / own, runtime / "2");
        return {{"state", "working"}};
    }));
    // listen has made its entry under this process's number. Moving it away frees that name for
    // the second channel, to which the link "2" then leads.
    fs::rename(runtime / own, runtime / "1");
    // One map answers both the question for the state and the request to open. atWork never says
    // "opened", so only this window can take the archive.
    ASSERT_TRUE(opened.listen([](const QCborMap&) -> QCborMap { return {{"state", "idle"}, {"answer", "opened"}}; }));
    EXPECT_TRUE(isTaken(fs::temp_directory_path() / "next.zip"));
    fs::remove(runtime / "1");
    fs::remove(runtime / "2");
}
