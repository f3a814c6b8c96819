#pragma once

#include <signal.h>
#include <sys/wait.h>

#include "common/process/launch.h"
#include "installer/testing/home_test.h"

// A desktop of its own: Xvfb, a session bus, openbox and an empty home, in which Kavoro is installed from a package
// that is then deleted. Under root all of it runs as "nobody".
class DesktopSession : public testing::Test {
protected:
    using Words = std::vector<std::string>;

    void SetUp() override {
        // Not below the test's own folders, which "nobody" cannot enter.
        std::string name = "/tmp/kavoro-desktop-XXXXXX";
        ASSERT_TRUE(mkdtemp(name.data()));
        root = name;
        home = root / "the home";
        for (const char* folder : {"the home/files", "run"}) std::filesystem::create_directories(root / folder);
        std::filesystem::permissions(root / "run", std::filesystem::perms::owner_all);
        std::filesystem::copy(KAVORO_BIN, root / "package", std::filesystem::copy_options::recursive);
        std::error_code reason;
        if (geteuid() == 0) RunConsoleTool({"chown", "-R", "nobody:nogroup", root}, {}, reason);

        start("Xvfb -displayfd 3 -screen 0 1280x1200x24 -nolisten tcp -noreset 3>../display");
        ASSERT_TRUE(waitFor("read -r _ <../display"));
        m_display = ':' + std::to_string(std::stoi(shell("cat ../display").output));
        start("openbox --startup 'touch ../managed'");
        ASSERT_TRUE(waitFor("test -e ../managed"));
        ASSERT_TRUE(succeeds("../package/install /silent; mv ../package ../gone; test -x .local/lib/kavoro/kavoro"));
    }

    void TearDown() override {
        if (HasFailure()) std::cerr << shell("tail -40 ../log; ls -lR files").output;
        // Kavoro's programs have sessions of their own; they end with the display.
        for (const pid_t group : m_started) kill(-group, group == m_started.front() ? SIGTERM : SIGKILL);
        for (const pid_t child : m_started) waitpid(child, nullptr, 0);
        std::error_code ignored;
        if (!root.empty()) std::filesystem::remove_all(root, ignored);
    }

    // Without `services` nothing starts by itself, which spares the machine an indexer for each test.
    void startBus(bool services = false) {
        const std::string rules =
            "<busconfig><type>session</type><listen>unix:tmpdir=/tmp</listen><policy context='default'>"
            "<allow send_destination='*'/><allow receive_sender='*'/><allow own='*'/></policy></busconfig>";
        shell("echo \"" + rules + "\" >../bus.conf");
        start(std::string("dbus-daemon --nofork --address=$DBUS_SESSION_BUS_ADDRESS ") +
              (services ? "--session" : "--config-file=../bus.conf"));
        ASSERT_TRUE(waitFor("test -S ../run/bus"));
    }

    // Scripts run in the home folder.
    ConsoleResult shell(const std::string& script) const {
        ConsoleOptions options;
        options.folder = home;
        options.timeLimit = std::chrono::minutes(1);
        std::error_code reason;
        return RunConsoleTool(asUser(script), options, reason);
    }
    bool succeeds(const std::string& script) const { return shell(script).exitCode == 0; }
    bool waitFor(const std::string& script, std::chrono::seconds limit = std::chrono::minutes(1)) const {
        return eventually([&] { return succeeds(script); }, limit);
    }
    void start(const std::string& script) {
        std::error_code reason;
        const pid_t child = StartProcess({asUser("exec >>../log 2>&1; exec " + script), home}, reason);
        ASSERT_GT(child, 0) << reason.message();
        m_started.push_back(child);
    }

    std::filesystem::path root, home;

private:
    Words asUser(const std::string& script) const {
        Words words = {"env",
                       "-i",
                       "PATH=/usr/bin:/bin",
                       "LANG=C.UTF-8",
                       "HOME=" + home.native(),
                       "DISPLAY=" + m_display,
                       "XDG_RUNTIME_DIR=" + (root / "run").native(),
                       "DBUS_SESSION_BUS_ADDRESS=unix:path=" + (root / "run/bus").native(),
                       "NO_AT_BRIDGE=1",
                       "GTK_A11Y=none",
                       "GSK_RENDERER=cairo",
                       "GVFS_DISABLE_FUSE=1",
                       "bash",
                       "-c",
                       script};
        if (geteuid() == 0)
            words.insert(words.begin(), {"setpriv", "--reuid=nobody", "--regid=nogroup", "--clear-groups"});
        return words;
    }

    std::string m_display;
    std::vector<pid_t> m_started;  // Xvfb is the first
};
