/*
 * Checks how a work dialog reacts to Escape, and the mode, size line and default button of the
 * download dialog, without any network.
 */
#include <gtest/gtest.h>

#include "common/look/text.h"
#include "common/testing/window_tests.h"
#include "update/dialogs/check_dialog.h"
#include "update/dialogs/download_dialog.h"

TEST(WorkDialogs, EscapeAsksTheWorkToStopAndLeavesTheDialogOpen) {
    CheckDialog dialog(nullptr, CheckDialog::WithSiteHint);
    dialog.start();
    PressKey(&dialog, Qt::Key_Escape);
    EXPECT_TRUE(dialog.stopped() && dialog.isVisible());
    EXPECT_EQ(Control<QLabel>(&dialog, WorkControl::State)->text(), Tr(Str::Stopping));
    EXPECT_EQ(Control<QLabel>(&dialog, WorkControl::EscapeHint)->text(), "");
}

TEST(WorkDialogs, ADownloadTakesAnUnknownModeForInstalling) {
    DownloadDialog dialog(nullptr, static_cast<AfterDownloadMode>(7));
    EXPECT_EQ(dialog.mode(), AfterDownloadMode::Install);
    Press(&dialog, WorkControl::SaveOnly);
    EXPECT_EQ(dialog.mode(), AfterDownloadMode::SaveOnly);
    dialog.showItem("a.zip", 1234567, 1, 1);
    // Kilobytes are rounded up: 1025 bytes give 2KB, and 1234567 / 1024 = 1205.6 gives 1,206KB.
    // setReceived changes no label, so start has to show the news.
    dialog.setReceived(1025);
    dialog.start();
    EXPECT_EQ(Control<QLabel>(&dialog, WorkControl::Size)->text(), "2KB / 1,206KB");
    EXPECT_FALSE(Control<QPushButton>(&dialog, WorkControl::Stop)->isDefault()) << "an Enter from before would stop it";
}
