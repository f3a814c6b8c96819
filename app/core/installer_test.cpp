/*
 * Checks StartInstaller first without an installer, then with a small shell script in its place.
 */
#include "app/core/installer.h"

#include <gtest/gtest.h>

#include <QTimer>
#include <filesystem>
#include <fstream>

#include "common/base/places.h"
#include "common/modules/modules.h"

namespace fs = std::filesystem;

TEST(Installer, RunsBesideTheProgramWhileTheWindowLives) {
    const fs::path installer = GetProgramFolder() / "install";
    std::error_code reason;
    if (fs::exists(installer)) fs::remove(installer);
    EXPECT_EQ(StartInstaller({"/c"}, reason), -1);  // never the system's program of that name
    EXPECT_EQ(reason, std::errc::no_such_file_or_directory);

    // Exit code 5 proves that both the switch and the working directory arrived; otherwise the
    // script ends with 1.
    std::ofstream(installer)
        << "#!/bin/sh\nsleep 0.2\n[ \"$1\" = /shext:1 ] && [ \"$PWD\" = \"$(dirname \"$0\")\" ] && exit 5\n";
    fs::permissions(installer, fs::perms::owner_all);
    bool alive = false;
    // Fires only if events are handled during the wait.
    QTimer::singleShot(0, [&] { alive = true; });
    EXPECT_EQ(StartInstaller({"/shext:1"}, reason), 5);
    EXPECT_FALSE(reason);
    EXPECT_TRUE(alive);
    fs::remove(installer);
}
