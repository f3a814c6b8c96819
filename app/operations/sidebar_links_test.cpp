/*
 * Checks for two desktop names that links to dragged items become real copies, while a link to
 * another file stays a link. The test bookmarks a folder with three such links, starts the search
 * and waits for each replacement.
 */
#include "app/operations/sidebar_links.h"

#include <gtest/gtest.h>

#include <QStandardPaths>
#include <QUrl>
#include <QWidget>
#include <cstdlib>

#include "app/core/file_urls.h"
#include "common/base/places.h"
#include "common/look/text.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

class SidebarLinks : public FolderTest, public testing::WithParamInterface<const char*> {};

INSTANTIATE_TEST_SUITE_P(Desktops, SidebarLinks, testing::Values("ubuntu:GNOME", "KDE"));

TEST_P(SidebarLinks, GiveWayToWhatTheyLeadTo) {
    const fs::path dragged = folder / "dragged", place = folder / "旅行 2026";
    const fs::path other = UserFolder(UserPlace::Home) / "the user's own";
    write(dragged / "sofa.jpg", "picture");
    write(dragged / "recipes" / "cake", "flour");
    write(other, "other");
    fs::create_directory(place);
    fs::create_symlink(dragged / "sofa.jpg", place / "Link to sofa.jpg");
    fs::create_symlink(dragged / "recipes", place / "recipes");
    fs::create_symlink(other, place / "older link");
    const fs::path settings = FromQString(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation));
    // The space in the folder's name is encoded in the URL, so the first plain space is the one
    // before "holiday".
    write(settings / "gtk-3.0" / "bookmarks", FileUrl(place).toEncoded().toStdString() + " holiday\n");
    setenv("XDG_CURRENT_DESKTOP", GetParam(), 1);

    QWidget owner;
    ReplaceSidebarLinks(&owner);
    // symlink_status doesn't follow links, so this stays false until a real folder has replaced
    // the link.
    EXPECT_TRUE(WaitFor([&] { return fs::is_directory(fs::symlink_status(place / "recipes")); }));
    EXPECT_TRUE(WaitFor([&] { return fs::is_regular_file(fs::symlink_status(place / "Link to sofa.jpg")); }));
    EXPECT_EQ(read(place / "Link to sofa.jpg"), "picture");
    EXPECT_EQ(read(place / "recipes" / "cake"), "flour");
    // Means something only after the waits above: by then a search has been through this folder.
    EXPECT_TRUE(fs::is_symlink(place / "older link"));
    unsetenv("XDG_CURRENT_DESKTOP");
    fs::remove_all(settings / "gtk-3.0");
    fs::remove(other);
}
