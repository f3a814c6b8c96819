/*
 * Checks that the tool bar follows a theme folder while its pictures are complete and goes back to
 * the program's own pictures when one is missing.
 */
#include "app/frame/tool_bar.h"

#include <gtest/gtest.h>

#include <QImage>
#include <QMainWindow>
#include <filesystem>

#include "app/frame/theme_pictures.h"
#include "common/look/text.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

TEST(ToolBar, AThemeCountsOnlyWhenItIsComplete) {
    const fs::path folder = fs::temp_directory_path() / "theme";
    fs::create_directories(folder);
    QImage picture(32, 32, QImage::Format_RGB32);
    picture.fill(Qt::red);
    for (const char* name : ThemePictureNames) {
        // The table of names may hold nulls, which have no file.
        if (name) picture.save(ToQString(folder / name));
    }
    WriteProfileString({"Themes", "CustToolBar"}, folder.string());
    WriteProfileInt({"Settings", "ToolBarButton"}, ToolPicturesFromTheme);
    QMainWindow window;
    CommandTable commands(&window);
    CMainToolBar bar(commands, &window);
    EXPECT_EQ(bar.iconSize(), QSize(28, 28));
    EXPECT_EQ(commands.action(Cmd::OpenArchive)->icon().pixmap(32).toImage().pixelColor(5, 5), QColor(Qt::red));

    // One missing file turns the whole theme down: the size becomes the large edge of 32, and the
    // red is gone from a command too.
    fs::remove(folder / "reflesh.bmp");
    bar.takePictures();
    EXPECT_EQ(bar.iconSize(), QSize(32, 32));
    EXPECT_NE(commands.action(Cmd::OpenArchive)->icon().pixmap(32).toImage().pixelColor(5, 5), QColor(Qt::red));
    // The profile would keep these values after the test.
    DeleteProfileValue({"Themes", "CustToolBar"});
    DeleteProfileValue({"Settings", "ToolBarButton"});
}
