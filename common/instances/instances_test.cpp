/*
 * Checks the channel between running programs within a single process. The fixture listens on this
 * process's own socket, and two links to it under the names "1" and "2" pass for two other
 * programs. Calls that block for an answer run on a worker thread, while an event loop on the
 * test's thread serves the handler; on one thread they would wait for themselves. Sockets that
 * hang or are dead are made by hand under the name "3", beside the two links.
 */
#include "common/instances/instances.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <poll.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <QEventLoop>
#include <QLocalSocket>
#include <QThread>
#include <filesystem>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/look/text.h"

namespace fs = std::filesystem;

namespace {

constexpr int longest = 60'000;  // milliseconds, which only a failure reaches

// Does blocking work while this thread answers.
void onWorker(const std::function<void()>& work) {
    QEventLoop loop;
    const std::unique_ptr<QThread> worker(QThread::create(work));
    // The loop belongs to this thread and the signal comes from the worker, so the quit is queued:
    // even work that ends before exec() cannot be missed.
    QObject::connect(worker.get(), &QThread::finished, &loop, &QEventLoop::quit);
    worker->start();
    loop.exec();
}

fs::path place(const std::string& name) {
    return UserFolder(UserPlace::Runtime) / name;
}

// Another program, played by this one under further names.
class Instances : public testing::Test {
protected:
    void SetUp() override {
        // Sends the request's name back and keeps the whole request. Tests read it after onWorker
        // has returned, when no request of theirs is under way.
        ASSERT_TRUE(channel.listen([this](const QCborMap& request) {
            last = request;
            return QCborMap{{"answer", request.value("request")}};
        }));
        fs::create_symlink(place(std::to_string(getpid())), place("1"));
        fs::create_symlink(place(std::to_string(getpid())), place("2"));
    }
    // Removes the links, not the socket behind them. A link left over would make create_symlink
    // throw in the next SetUp.
    void TearDown() override {
        for (const char* name : {"1", "2"}) fs::remove(place(name));
    }
    InstanceChannel channel;
    QCborMap last;
};

}  // namespace

TEST_F(Instances, HandOverKeepsEveryByteOfAName) {
    // The first two bytes after the slash are no valid UTF-8, so the name would not survive a
    // detour through QString.
    const std::string name = "/tmp/\x93\xFA'\n.zip";
    std::optional<QCborMap> answer;
    onWorker([&] { answer = HandOver(OtherInstances().at(0), name, "a/b", HandOverMode::Tab); });
    ASSERT_TRUE(answer);
    EXPECT_EQ(answer->value("answer").toString(), "open");
    EXPECT_EQ(last.value("archive").toByteArray().toStdString(), name);
    EXPECT_EQ(last.value("mode").toString(), "tab");
    EXPECT_FALSE(SenderHasGivenUp(last));
}

TEST(Displays, OfOneUserAreToldApart) {
    // An unset variable gives a null array, an empty one does not; the end of the test needs the
    // difference to restore either.
    const QByteArray before = qgetenv("DISPLAY"), waylandBefore = qgetenv("WAYLAND_DISPLAY");
    struct Case {
        const char *own, *ownWayland, *display, *wayland;
        bool isOther;
    };
    // ":0" and ":0.0" are one display with its screen left out or named. A shared Wayland display
    // outweighs different X11 ones, and where either side names no display at all, nobody counts
    // as elsewhere.
    for (const Case& one :
         {Case{":0", "", ":0.0", "", false}, Case{":0", "", ":1", "", true}, Case{":0", "", "localhost:10.0", "", true},
          Case{":0", "wayland-0", ":0", "", false}, Case{":0", "wayland-0", ":1", "wayland-0", false},
          Case{":0", "wayland-0", "localhost:10.0", "", true}, Case{":0", "", "", "", false},
          Case{"", "", ":0", "", false}}) {
        qputenv("DISPLAY", one.own);
        qputenv("WAYLAND_DISPLAY", one.ownWayland);
        const QCborMap request = {{"display", QByteArray(one.display)}, {"wayland", QByteArray(one.wayland)}};
        EXPECT_EQ(ComesFromOtherDisplay(request), one.isOther) << one.own << " and " << one.display;
    }
    before.isNull() ? qunsetenv("DISPLAY") : qputenv("DISPLAY", before);
    waylandBefore.isNull() ? qunsetenv("WAYLAND_DISPLAY") : qputenv("WAYLAND_DISPLAY", waylandBefore);
}

TEST_F(Instances, AsksAllAndWithoutWaiting) {
    std::vector<QCborMap> answers;
    onWorker([&] { answers = ExchangePasswordData({{"x", QByteArray(500000, 'x')}}, longest); });
    EXPECT_EQ(answers.size(), 2u);

    QEventLoop loop;
    std::vector<std::optional<QCborMap>> given;
    // Runs in the loop below, once for an answer and once for a failure; the second call ends the
    // loop.
    const auto answer = [&](std::optional<QCborMap> one) {
        given.push_back(std::move(one));
        if (given.size() == 2) loop.quit();
    };
    AskInstance({place("1"), 1}, {{"request", "state"}}, answer);
    AskInstance({place("gone"), 3}, {{"request", "state"}}, answer);
    // Even the socket that does not exist reports its failure later, not from within the call.
    EXPECT_TRUE(given.empty());
    loop.exec();
    // Either may come first, so this asks only that exactly one of them succeeded.
    EXPECT_NE(given[0].has_value(), given[1].has_value());
}

// Nobody answers at this one's socket, as when a window hangs.
TEST_F(Instances, AFrozenProgramDelaysOnlyTheFirstQuestionAboutPasswords) {
    // The kernel completes connections to a listening socket by itself, up to its backlog, so
    // callers get through and then wait in vain.
    const Descriptor frozen(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    sockaddr_un address{.sun_family = AF_UNIX};
    strncpy(address.sun_path, place("3").c_str(), sizeof address.sun_path - 1);
    ASSERT_EQ(bind(frozen.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    ASSERT_EQ(listen(frozen.get(), 8), 0);
    onWorker([&] {
        constexpr int untilItCountsAsFrozen = 5000;  // milliseconds, in which the others surely answer
        for (const int timeLimit : {untilItCountsAsFrozen, longest, longest})
            EXPECT_EQ(ExchangePasswordData({}, timeLimit).size(), 2u);
    });
    // A connection that carried a message adds 1, one closed without a byte adds 0. If the later
    // rounds had asked again, the sum would be 3, though each still got its two answers.
    ssize_t asked = 0;
    for (pollfd waiting = {frozen.get(), POLLIN, 0}; poll(&waiting, 1, 0) == 1;) {
        char begin = 0;  // others only see whether somebody listens
        asked += recv(Descriptor(accept(frozen.get(), nullptr, nullptr)).get(), &begin, 1, MSG_DONTWAIT);
    }
    EXPECT_EQ(asked, 1);
    fs::remove(place("3"));
}

TEST_F(Instances, RefusesWhatIsTooLongOrNoMessage) {
    // The first announces 0x7FFFFFFF bytes, about 2 GB; the second has a fitting length of 2, but
    // no CBOR map. The sizes are given because the zero bytes would otherwise end the second at
    // once.
    for (const QByteArray& junk : {QByteArray("\x7F\xFF\xFF\xFFxxxx", 8), QByteArray("\0\0\0\2\xFF\xFF", 6)}) {
        bool closed = false;
        onWorker([&] {
            QLocalSocket socket;
            socket.connectToServer(ToQString(place("1")));
            socket.waitForConnected();
            socket.write(junk);
            // The wait also returns false when the other side has hung up before it began, hence
            // the look at the state.
            closed = socket.waitForDisconnected(longest) || socket.state() == QLocalSocket::UnconnectedState;
        });
        EXPECT_TRUE(closed);
    }
    EXPECT_TRUE(last.isEmpty());
    onWorker([&] { EXPECT_FALSE(AskInstance(OtherInstances().at(0), {{"x", QByteArray(2 << 20, 'x')}})); });
}

TEST_F(Instances, RemovesDeadSockets) {
    const fs::path dead = place("3");
    {
        // Closing a bound socket leaves its file behind, at which nobody listens any more.
        const Descriptor socket(::socket(AF_UNIX, SOCK_STREAM, 0));
        sockaddr_un address{.sun_family = AF_UNIX};
        strncpy(address.sun_path, dead.c_str(), sizeof address.sun_path - 1);
        ASSERT_EQ(bind(socket.get(), reinterpret_cast<sockaddr*>(&address), sizeof address), 0);
    }
    // Making the list is what removes the file, so this has to come before the next check.
    EXPECT_EQ(OtherInstances().size(), 2u);
    EXPECT_FALSE(IsThere(dead));
}

TEST(Installer, IsSeenByItsLock) {
    EXPECT_FALSE(InstallerRunning());
    const Descriptor file(open(place("install.lock").c_str(), O_RDWR | O_CREAT, 0600));
    EXPECT_FALSE(InstallerRunning());
    // All zero means from the start to the end of the file. The lock belongs to the open file, not
    // to the process, so it is in the way even of a query from this same process, which an
    // ordinary fcntl lock would not be.
    struct flock lock {};
    lock.l_type = F_WRLCK;
    ASSERT_EQ(fcntl(file.get(), F_OFD_SETLK, &lock), 0);
    EXPECT_TRUE(InstallerRunning());
}
