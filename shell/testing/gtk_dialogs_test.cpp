/*
 * Drives the installed program with xdotool inside a test desktop and judges it by window titles,
 * files and window properties. The constants are shell commands that succeed once such a window is
 * visible, so they serve as conditions for waitFor and also supply window ids to further commands.
 */
#include "shell/testing/desktop_session.h"

namespace {

constexpr char saving[] = "xdotool search --onlyvisible --name '^名前を付けて'";
constexpr char opening[] = "xdotool search --onlyvisible --name '^書庫ファイルを開く'";
constexpr char mainWindow[] = "xdotool search --onlyvisible --name '/a.zip .ZIP. - Kavoro'";

// Where Debian's GNOME, Xfce and MATE give Qt programs the file dialogs of GTK.
class GtkDialogs : public DesktopSession {
protected:
    // A window does not tell when it is ready for keys.
    bool press(const std::string& key, const std::string& result) const {
        // Sends the key again in each round until the result shows within five seconds, since a
        // key that comes too early is lost.
        return eventually([&] {
            shell(std::string(mainWindow) + " windowactivate --sync key " + key);
            return waitFor(result, std::chrono::seconds(5));
        });
    }
};

}  // namespace

TEST_F(GtkDialogs, SavingAsksBeforeItReplacesAFileAndTheProgramEndsWhenItIsTold) {
    startBus();
    shell(
        "echo inside >packed.txt; zip -qm files/a.zip packed.txt; mkdir -p Desktop; echo precious >Desktop/report.zip");
    start("env XDG_CURRENT_DESKTOP=XFCE .local/lib/kavoro/kavoro ~/files/a.zip");
    ASSERT_TRUE(waitFor(mainWindow));
    ASSERT_TRUE(press("ctrl+s", saving));
    // The typed name has no ending, yet the question must come for report.zip.
    shell("xdotool key --delay 50 ctrl+a r e p o r t Return");
    EXPECT_TRUE(waitFor("test $(" + std::string(saving) + " | wc -l) = 2")) << "the question has the same title";
    // The first Escape is for the question and the second for the file dialog, with a pause so
    // that each window gets its own.
    shell("xdotool key --delay 500 Escape Escape");
    EXPECT_TRUE(succeeds("grep -q precious Desktop/report.zip"));

    ASSERT_TRUE(press("ctrl+o", opening));
    shell("kill $(" + std::string(mainWindow) + " getwindowpid)");
    EXPECT_TRUE(waitFor(std::string("! ") + mainWindow));
}

TEST_F(GtkDialogs, TheProgramIsAsDarkAsTheThemeOfGtk) {
    for (const std::string theme : {"HighContrast", "HighContrastInverse"}) {
        start("env XDG_CURRENT_DESKTOP=MATE GTK_THEME=" + theme + " .local/lib/kavoro/kavoro");
        const std::string window = "xdotool search --onlyvisible --name '^Kavoro$'";
        ASSERT_TRUE(waitFor(window));
        const std::string look = shell("xprop -id $(" + window + " | head -1) _GTK_THEME_VARIANT").output;
        EXPECT_EQ(look.find("dark") != std::string::npos, theme == "HighContrastInverse") << look;
        shell("kill $(" + window + " getwindowpid)");
        // Without this wait the second round could find the window of the first and read its
        // theme.
        ASSERT_TRUE(waitFor("! " + window));
    }
}
