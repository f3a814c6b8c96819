#pragma once

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/wait.h>

#include <csignal>
#include <fstream>
#include <thread>

#include "common/base/places.h"
#include "common/process/launch.h"
#include "common/secrets/keyring.h"

// A real keyring on a session bus of the test's own, which can start nothing by itself. Make it before anything in the
// test has used the bus.
class TestKeyring {
public:
    TestKeyring() {
        const std::string address = getenv("DBUS_SESSION_BUS_ADDRESS");
        const auto configuration = UserFolder(UserPlace::Runtime) / "bus.conf";
        std::ofstream(configuration) << "<busconfig><type>session</type><listen>" << address
                                     << "</listen><policy context='default'><allow send_destination='*'/>"
                                        "<allow receive_sender='*'/><allow own='*'/></policy></busconfig>";
        m_bus = run({"dbus-daemon", "--nofork", "--config-file=" + configuration.string()}, "");
        waitFor([&] { return std::filesystem::exists(address.substr(address.find('=') + 1)); });
        start();
    }
    ~TestKeyring() {
        end(m_daemon);
        end(m_bus);
    }

    // A locked keyring stays locked, since nothing on this bus can show its question.
    void start(bool unlocked = true) {
        std::vector<std::string> arguments = {"gnome-keyring-daemon", "--foreground", "--components=secrets"};
        if (unlocked) arguments.push_back("--unlock");
        m_daemon = run(arguments, "login password");
        waitFor(HasKeyring);
    }
    void stop() {
        end(m_daemon);
        waitFor([] { return !HasKeyring(); });
    }

private:
    static pid_t run(std::vector<std::string> arguments, const std::string& input) {
        arguments.insert(arguments.begin(), {"setpriv", "--pdeathsig", "TERM"});  // ends with a test that is killed
        int ends[2];
        EXPECT_EQ(pipe2(ends, O_CLOEXEC), 0);
        EXPECT_EQ(write(ends[1], input.data(), input.size()), static_cast<ssize_t>(input.size()));
        close(ends[1]);
        std::error_code reason;
        const pid_t process = StartProcess({.arguments = arguments, .input = ends[0]}, reason);
        close(ends[0]);
        EXPECT_GT(process, 0) << reason.message();
        return process;
    }
    static void end(pid_t& process) {
        if (process > 0 && kill(process, SIGTERM) == 0) waitpid(process, nullptr, 0);
        process = 0;
    }
    template <typename Condition>
    static void waitFor(Condition holds) {
        for (int tries = 0; !holds(); ++tries) {
            ASSERT_LT(tries, 3000);
            std::this_thread::sleep_for(std::chrono::milliseconds(10));
        }
    }

    pid_t m_bus = 0, m_daemon = 0;
};
