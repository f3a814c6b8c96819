#pragma once

#include <map>
#include <thread>

#include "common/process/process.h"
#include "common/testing/eventually.h"
#include "common/testing/folder_test.h"

// For tests that run the real programs as a user with an empty home would.
class HomeTest : public FolderTest {
protected:
    HomeTest() {
        for (const auto& made : {home, runtime}) std::filesystem::create_directory(made);
        std::filesystem::permissions(runtime, std::filesystem::perms::owner_all);
    }

    // Runs the script in the home folder, without a display; $PACKAGE is the folder to install from.
    ConsoleResult shell(const std::string& script) const {
        ConsoleOptions options;
        options.folder = home;
        options.environment = {{"HOME", home}, {"XDG_RUNTIME_DIR", runtime}, {"PACKAGE", package}};
        std::error_code reason;
        const std::string start = "unset XDG_DATA_HOME XDG_CONFIG_HOME XDG_CACHE_HOME DISPLAY WAYLAND_DISPLAY; ";
        return RunConsoleTool({"bash", "-c", start + script}, options, reason);
    }

    // The real installer and icons beside a main program that only writes down its arguments.
    void makeSmallPackage() const {
        const std::filesystem::path bin = KAVORO_BIN;
        write(package / "kavoro",
              "#!/bin/sh\nprintf '%s\\n' \"$@\" >~/../started.part; mv ~/../started.part ~/../started\n");
        std::filesystem::permissions(package / "kavoro", std::filesystem::perms::owner_all);
        for (const char* name :
             {"zelbor.so", "kavshell", "shkavoro.so", "shkavoro11.so", "kavoro_menu.py", "help/index.htm"})
            write(package / name, name);
        std::filesystem::copy(bin / "install", package);
        std::filesystem::copy(bin / "icons", package / "icons");
    }

    // Every name in the home with what it holds.
    std::map<std::string, std::string> snapshot() const {
        std::map<std::string, std::string> found;
        for (const auto& entry : std::filesystem::recursive_directory_iterator(home)) {
            found[entry.path().lexically_relative(home)] = entry.is_symlink()     ? read_symlink(entry.path()).native()
                                                           : entry.is_directory() ? "folder"
                                                                                  : read(entry.path());
        }
        return found;
    }

    std::filesystem::path home = folder / "the user's $home", runtime = folder / "run", package = folder / "package";
    std::filesystem::path installed = home / ".local/lib/kavoro";
};
