// Gives every test program a world of its own: an empty home, no desktop, no running instance.

#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <string>

#include "common/testing/test_main.h"

__attribute__((weak)) int runTestsWithWindows(int&, char**) {
    return RUN_ALL_TESTS();
}

// The machine's types and icons without its programs, and an xdg-open that does nothing: whatever a test opens, no
// window of the developer's desktop appears.
static void hideDesktopPrograms(const std::string& world) {
    namespace fs = std::filesystem;
    for (const char* folder : {"/share", "/bin"}) fs::create_directories(world + folder);
    for (const std::string name : {"mime", "icons", "glib-2.0"})
        fs::create_symlink("/usr/share/" + name, world + "/share/" + name);
    fs::create_symlink("/bin/true", world + "/bin/xdg-open");
    const char* path = getenv("PATH");
    setenv("PATH", (world + "/bin:" + (path ? path : "/usr/bin:/bin")).c_str(), 1);
    setenv("XDG_DATA_DIRS", (world + "/share").c_str(), 1);
}

// Whoever runs the tests, from a desktop or from a bare shell, they see the same language, screen and network.
static void forgetSession() {
    for (const char* name : {"LANGUAGE", "LC_ALL", "LC_COLLATE", "LC_CTYPE", "LC_MESSAGES", "LC_NUMERIC", "LC_TIME",
                             "DISPLAY", "WAYLAND_DISPLAY", "XDG_CURRENT_DESKTOP", "XDG_SESSION_TYPE",
                             "QT_QPA_PLATFORMTHEME", "QT_SCALE_FACTOR", "SSH_AUTH_SOCK", "http_proxy", "https_proxy"}) {
        unsetenv(name);
    }
    setenv("LANG", "C.UTF-8", 1);
}

int main(int count, char** arguments) {
    testing::InitGoogleTest(&count, arguments);
    std::string world = (std::filesystem::temp_directory_path() / "kavoro-test-XXXXXX").string();
    if (!mkdtemp(world.data())) return 1;
    const auto set = [&](const char* name, const char* folder) {
        std::filesystem::create_directories(world + folder);
        setenv(name, (world + folder).c_str(), 1);
    };
    set("HOME", "/home");
    set("XDG_CONFIG_HOME", "/config");
    set("XDG_DATA_HOME", "/data");
    set("XDG_CACHE_HOME", "/cache");
    set("XDG_RUNTIME_DIR", "/run");
    set("TMPDIR", "/tmp");
    std::filesystem::permissions(world + "/run", std::filesystem::perms::owner_all);
    setenv("QT_QPA_PLATFORM", "offscreen", 1);
    setenv("TZ", "Asia/Tokyo", 1);
    // Without an address, D-Bus would start a session of its own, and with it the machine's file manager or keyring.
    setenv("DBUS_SESSION_BUS_ADDRESS", ("unix:path=" + world + "/no-bus").c_str(), 1);
    hideDesktopPrograms(world);
    forgetSession();
    if (!freopen("/dev/null", "r", stdin)) return 1;  // no question waits for the developer

    const int result = runTestsWithWindows(count, arguments);
    std::error_code ignored;
    std::filesystem::remove_all(world, ignored);
    return result;
}
