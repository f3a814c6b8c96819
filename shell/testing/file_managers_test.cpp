#include "shell/testing/desktop_session.h"

using namespace std::chrono_literals;

namespace {

// Prints the windows that can be seen, menus among them.
constexpr char windows[] = "xdotool search --onlyvisible --maxdepth 1 --name '' | sort";

class FileManagers : public DesktopSession {
protected:
    void open(const std::string& program) {
        shell("echo inside >packed.txt; zip -qm 'files/a b.zip' packed.txt");
        start(program + " ~/files");
        ASSERT_TRUE(waitFor("xdotool search --onlyvisible --name '^files'"));
    }

    // Each step but the last opens a menu. A file manager does not tell when it is ready for input, so all steps are
    // taken again until they have their result.
    bool tryUntil(const std::vector<std::string>& steps, const std::string& result) const {
        const auto attempt = [&] {
            shell("xdotool key Escape Escape search --onlyvisible --name '^files' windowactivate --sync");
            for (const std::string& step : steps) {
                shell(std::string(windows) + " >../windows; xdotool search --onlyvisible --name '^files' " + step);
                if (&step != &steps.back() && !waitFor(std::string(windows) + " | grep -qvxFf ../windows", 8s))
                    return false;
            }
            return waitFor(result, 15s);
        };
        return eventually([&] { return succeeds(result) || attempt(); }, 3min);
    }

    const std::string extracted = "grep -q inside 'files/a b/packed.txt'";
    // "--window 0" sends real key events, not made-up ones to the window that was found.
    const std::string key = "key --window 0 --delay 100 ";
};

TEST_F(FileManagers, ThunarExtractsAndRemovalLeavesNoTraceOfIt) {
    startBus();
    open("thunar");
    EXPECT_TRUE(tryUntil({key + "ctrl+a Menu", key + "k"}, extracted));
    ASSERT_TRUE(waitFor("! ls -l /proc/*/exe 2>/dev/null | grep -qF \"$HOME\""));
    shell("printf 'y\\ny\\n' | DISPLAY= .local/lib/kavoro/install /d");
    EXPECT_EQ(shell("find . -iname '*kavoro*' -o -name '*-python'").output, "");
}

TEST_F(FileManagers, ThunarExtractsWhereARightDragEnds) {
    startBus();
    shell("mkdir files/target");
    open("thunar");
    const auto to = [](int x) { return "mousemove --window %1 " + std::to_string(x) + " 110 "; };
    const std::string drag = to(285) + "mousedown 3 " + to(275) + to(260) + "sleep 0.3 " + to(230) + "sleep 0.3 " +
                             to(210) + "sleep 0.5 mouseup 3";
    EXPECT_TRUE(tryUntil({drag, key + "k"}, "grep -q inside 'files/target/a b/packed.txt'"));
}

TEST_F(FileManagers, NemoExtracts) {
    startBus();
    open("nemo");
    EXPECT_TRUE(tryUntil({key + "ctrl+a sleep 0.5 " + key + "Menu", key + "k"}, extracted));
}

// Its menus have no access keys. From their end: properties, five tools, formats, create, into a new folder.
TEST_F(FileManagers, NautilusExtracts) {
    startBus();
    open("nautilus");
    EXPECT_TRUE(tryUntil({"mousemove --window %1 340 120 click 1 sleep 0.5 click 3",
                          "mousemove 0 0 sleep 0.5 " + key + "Up Up Up Up Up Up Up Up Up Return"},
                         extracted));
}

// Where the portal for documents runs, as on every GNOME desktop, GTK first asks for a format that Kavoro does not
// have.
TEST_F(FileManagers, NautilusTakesAnEntryThatIsDragged) {
    startBus();
    start(
        "python3 -c \"from gi.repository import Gio, GLib; "
        "Gio.bus_own_name(Gio.BusType.SESSION, 'org.freedesktop.portal.Documents', 0, None, None, None); "
        "GLib.MainLoop().run()\"");
    open("nautilus");
    start(".local/lib/kavoro/kavoro 'files/a b.zip'");
    const std::string kavoro = "xdotool search --onlyvisible --name 'a b.zip.*Kavoro' ";
    ASSERT_TRUE(waitFor(kavoro + "windowsize 900 500 windowmove 50 650"));
    const std::string from = "mousemove --window %1 350 180 ", step = "sleep 0.1 mousemove_relative -- 10 ";
    EXPECT_TRUE(eventually([&] {
        shell("xdotool search --onlyvisible --name '^files' windowmove 0 0 windowactivate --sync; " + kavoro +
              "windowactivate --sync " + from + "mousedown 1 " + step + "-10 " + step + "-10 mousemove 500 350 " +
              step + "10 " + step + "10 sleep 0.5 mouseup 1");
        return waitFor("grep -q inside files/packed.txt", 8s);
    }));
}

TEST_F(FileManagers, PcManFmShowsTheMenuAsAPopUp) {
    startBus();
    shell(".local/lib/kavoro/install /commands:0");
    open("pcmanfm");
    EXPECT_TRUE(tryUntil({key + "ctrl+a Menu", key + "Up Up Return", key + "k"}, extracted));
}

TEST_F(FileManagers, ADoubleClickOpensKavoroAndAnUpdateBringsItsArchiveBack) {
    startBus();
    open("thunar");
    const std::string window = "xdotool search --onlyvisible --name 'a b.zip.*Kavoro|Kavoro.*a b.zip'";
    ASSERT_TRUE(tryUntil({"mousemove --window %1 210 110 click --repeat 2 --delay 80 1"}, window));
    const std::string before = shell(window + " getwindowpid").output;

    EXPECT_TRUE(
        succeeds("mv ../gone ../~kavo1; echo new >../~kavo1/kavoro.txt; ../~kavo1/install /silent; "
                 "grep -qx new .local/lib/kavoro/kavoro.txt"));
    ASSERT_TRUE(waitFor(window));
    EXPECT_NE(shell(window + " getwindowpid").output, before);
}

// Nemo writes back the cell of its grid that it chose.
TEST_F(FileManagers, ALinkOnTheDesktopAppearsAtThePoint) {
    startBus(true);
    shell(
        "mkdir -p Desktop .config/nemo; echo 'XDG_DESKTOP_DIR=\"$HOME/Desktop\"' >.config/user-dirs.dirs; "
        "printf '[desktop-monitor-0]\\nnemo-icon-view-auto-layout=false\\n' >.config/nemo/desktop-metadata");
    start("nemo-desktop");
    const auto placeOf = [](const std::string& item) {
        return "gio info -n -a 'metadata::*' Desktop/" + item + " | grep 'nemo-icon-position: '";
    };
    ASSERT_TRUE(waitFor("touch Desktop/first; " + placeOf("first")));  // now it watches the folder
    ASSERT_TRUE(succeeds(".local/lib/kavoro/symtie /point:601:503 Desktop/link files"));
    int x = 0, y = 0;
    EXPECT_TRUE(eventually([&] {
        const std::string place = shell(placeOf("link")).output;
        return std::sscanf(place.c_str(), " metadata::nemo-icon-position: %d,%d", &x, &y) == 2 &&
               (x != 601 || y != 503);
    }));
    EXPECT_NEAR(x, 601, 150);
    EXPECT_NEAR(y, 503, 150);
}

}  // namespace
