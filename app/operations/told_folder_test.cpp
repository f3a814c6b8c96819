/*
 * Checks both halves of the told folder: the offer with its answer over a bus of the test's own,
 * and the message when files cannot be brought to the place. The first test plays the desktop
 * itself, through a second connection, in the order of a real drag.
 */
#include "app/operations/told_folder.h"

#include <gtest/gtest.h>

#include <QDBusConnection>
#include <QDBusMessage>
#include <QUrl>
#include <filesystem>
#include <fstream>

#include "app/archiver/tab.h"
#include "app/core/scripted_user.h"
#include "app/operations/transfer_data.h"
#include "common/testing/folder_test.h"
#include "common/testing/own_session_bus.h"

namespace fs = std::filesystem;

using ToldFolderTest = FolderTest;

// Plasma's desktop tells the folder when the drag is over already.
TEST_F(ToldFolderTest, GetsTheFilesOfTheDrag) {
    // Has to exist before ToldFolder, whose constructor offers nothing without a session bus.
    const OwnSessionBus session;
    TabData tab;
    std::error_code reason;
    const auto made = std::make_shared<TransferFolder>(tab, reason);
    made->files = {made->path + "/a letter"};
    std::ofstream(made->files.front()) << "dear";
    TransferData data({}, made->files, made);
    ToldFolder told(data);
    ASSERT_TRUE(data.hasUrls());
    // hasUrls() doesn't ask for the path format, so this returns at once instead of after five
    // seconds.
    EXPECT_EQ(told.place(), "") << "nobody has accepted the offer";

    QDBusConnection desktop = QDBusConnection::connectToBus(session.address, "desktop");
    // Reading "path" through this is what accepts the offer; without it place() would not wait for
    // the call.
    const auto read = [&](const char* what) {
        return QString(data.data(QString("application/x-kde-ark-dndextract-%1").arg(what)));
    };
    QDBusMessage call = QDBusMessage::createMethodCall(read("service"), read("path"), "org.kde.ark.DndExtract",
                                                       "extractSelectedFilesTo");
    // send() doesn't wait for a reply, so the call may still be under way when place() begins. The
    // "/." at the end also tries the tidying of the path in BringToPlace().
    desktop.send(call << QString::fromStdString(folder / "."));
    const QString place = told.place();
    BringToPlace(nullptr, place, *made);
    EXPECT_TRUE(fs::exists(folder / "a letter")) << place.toStdString();
    // Gone from the drag's folder, as the files were moved and not copied.
    EXPECT_FALSE(fs::exists(made->files.front()));
}

TEST_F(ToldFolderTest, OneMessageNamesAllThatCouldNotArriveByThePlaceOfTheDrop) {
    TabData tab;
    std::error_code reason;
    TransferFolder made(tab, reason);
    for (const char* name : {"/one", "/two"}) std::ofstream(made.files.emplace_back(made.path + name)) << "dear";
    ScriptedUser user;
    BringToPlace(nullptr, "/proc", made);  // refuses new files from root, too
    // Two files fail, but one box tells of both.
    ASSERT_EQ(user.said.size(), 1u);
    const std::string said = user.said.front().toStdString();
    EXPECT_NE(said.find("/proc/one: "), said.npos) << said;
    EXPECT_NE(said.find("/proc/two: "), said.npos) << said;
}
