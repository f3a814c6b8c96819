/*
 * Opens the real dialogs and works them as a user would. ShowFileDialog returns only when its
 * dialog has closed, so a test first registers what is to happen, with WhenDialogOpens or
 * ChooseInSaveDialog, and makes the call afterwards. Checks on the open dialog run inside that
 * callback; the chosen paths and `request.choice` are checked after the return. Path checks,
 * format choices and histories are tested without a file dialog. Files, the application's font and
 * stored histories outlast a test, so the tests put them back or remove them.
 */
#include "app/core/file_dialogs.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QComboBox>
#include <QDialogButtonBox>
#include <QFileDialog>
#include <QFileIconProvider>
#include <QLineEdit>
#include <QListView>
#include <QPushButton>
#include <filesystem>

#include "app/core/scripted_user.h"
#include "common/files/folders.h"
#include "common/files/work_folders.h"
#include "common/look/text.h"
#include "common/settings/history.h"
#include "common/testing/window_tests.h"

TEST(FileDialogs, ASavedNameGetsTheChosenEndingUnlessItHasOne) {
    std::error_code reason;
    const std::filesystem::path folder = CreateTempWorkFolder("stage", reason);
    WriteFileOrFolder(folder / "there.zip", "older", reason);
    // A null `typed` keeps the proposed name. there.zip exists, so ZIP gives "there (1).zip",
    // while there.tar.gz is free and needs no number. The ".2" of "plan-v1.2" is no ending, so
    // ".zip" is added; ".TAR.GZ" counts in either case, and ".jar" because `hasEnding` says so. A
    // typed "new/" becomes the folder for the proposed name.
    const struct {
        const char *proposed, *typed, *type, *expected;
    } cases[] = {{"data.zip", nullptr, "TAR-GZ", "data.tar.gz"},
                 {"there.zip", nullptr, "ZIP", "there (1).zip"},
                 {"there.zip", nullptr, "TAR-GZ", "there.tar.gz"},
                 {"there.7z", nullptr, "ZIP", "there (1).zip"},
                 {"data.tar.xz", nullptr, "ZIP", "data.zip"},
                 {"plan-v1.2.zip", nullptr, "TAR-GZ", "plan-v1.2.tar.gz"},
                 {"a.zip", "plan-v1.2", "ZIP", "plan-v1.2.zip"},
                 {"a.zip", "b.TAR.GZ", "ZIP", "b.TAR.GZ"},
                 {"a.zip", "b.jar", "ZIP", "b.jar"},
                 {"data.tar.xz", "new/", "ZIP", "new/data.zip"}};
    for (const auto& one : cases) {
        FileRequest request;
        request.mode = FileRequest::Save;
        request.start = folder;
        request.name = one.proposed;
        request.choices = {{"7Z", "7z", 22}, {"ZIP", "zip", 2}, {"TAR-GZ", "tar.gz", 5}};
        request.hasEnding = [](const std::string& name) { return name.ends_with(".jar"); };
        ChooseInSaveDialog(one.type, one.typed);
        const std::vector<std::string> chosen = ShowFileDialog(request);
        ASSERT_EQ(chosen.size(), 1u);
        EXPECT_EQ(chosen.front(), folder / one.expected);
        // `choice` is a place in `choices`, not the caller's value: for ZIP it is 1, though the
        // value is 2.
        EXPECT_EQ(request.choices[static_cast<size_t>(request.choice)].description, one.type);
    }
    RemoveFolderTree(folder, reason);
}

TEST(FileDialogs, SavingAsksForTheWholeNameWhereTheUserHasGone) {
    std::error_code reason;
    const std::filesystem::path folder = CreateTempWorkFolder("stage", reason), below = folder / "below";
    // The trailing slash together with no content makes a folder.
    WriteFileOrFolder(below / "", std::nullopt, reason);
    WriteFileOrFolder(below / "report.zip", "precious", reason);
    FileRequest request;
    request.mode = FileRequest::Save;
    request.start = folder;
    request.choices = {{"7Z", "7z", 22}, {"ZIP", "zip", 2}};
    WhenDialogOpens([&](QWidget* window) {
        auto* dialog = qobject_cast<QFileDialog*>(window);
        ASSERT_TRUE(dialog);
        dialog->setDirectory(ToQString(below));
        // Only "report" is typed. The question can come only if the ending is added and the name
        // is looked up in `below`; the folder where the dialog began has no report.zip.
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText("report");
        ChooseFileType(*dialog, "ZIP");
        bool isAsked = false;
        // Registered before the click, because the click does not return until the question is
        // answered.
        WhenDialogOpens([&](QWidget* question) {
            isAsked = true;
            question->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::No)->click();
        });
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
        EXPECT_TRUE(isAsked);
        // A No leads back to the dialog, where another name can be given. "other.zip" is free, so
        // the second click closes it.
        EXPECT_TRUE(dialog->isVisible());
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText("other");
        dialog->findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Save)->click();
    });
    EXPECT_EQ(ShowFileDialog(request), std::vector<std::string>{below / "other.zip"});
    RemoveFolderTree(folder, reason);
}

TEST(FileDialogs, AFolderOfAnotherSystemOrServerIsNotMadeUnderThatName) {
    const std::filesystem::path folder = std::filesystem::temp_directory_path() / "typed";
    for (const char* name : {R"(D:\backup)", R"(\\nas\backup)", "D:/backup", "D:", "smb:/nas/backup"}) {
        // A new one for each name, so `said` holds the boxes of this call alone. A single entry
        // also shows that the question whether to make the folder was not put.
        ScriptedUser user;
        EXPECT_FALSE(OfferToMakeFolder(nullptr, folder / name));
        ASSERT_EQ(user.said.size(), 1u);
        EXPECT_EQ(user.said[0], Tr(Str::InvalidPathName));
    }
    // The "b:" follows a backslash, not a slash or the start, and has a blank behind it, so it is
    // not taken for a drive.
    EXPECT_FALSE(IsForeignPath(R"(/photos/a\b: c)")) << "an odd name, but no other place";
    std::error_code reason;
    // Only the part below the nearest existing folder is judged. Once these two are there,
    // "c:/photos" leaves "/photos" and the last name leaves "/new", neither of them foreign.
    ASSERT_TRUE(MakeFolderTree(folder / R"(c:/D:\old)", reason));
    for (const char* name : {"c:", "c:/photos", R"(c:/D:\old/new)"}) EXPECT_FALSE(IsForeignPath(folder / name)) << name;
    RemoveFolderTree(folder, reason);
}

TEST(FileDialogs, ALargerFontCutsNoPlaces) {
    const QFont usual = QApplication::font();
    for (const int factor : {1, 2}) {  // Qt keeps the width of the first
        QFont font = usual;
        font.setPointSizeF(usual.pointSizeF() * factor);
        QApplication::setFont(font);
        WhenDialogOpens([](QWidget* dialog) {
            const auto* places = dialog->findChild<QListView*>("sidebar");
            ASSERT_TRUE(places);
            // The viewport is what remains inside the frame; narrower than the widest entry, it
            // would cut names off.
            EXPECT_GE(places->viewport()->width(), places->sizeHintForColumn(0));
            dialog->close();
        });
        FileRequest request;
        EXPECT_TRUE(ShowFileDialog(request).empty());
    }
    QApplication::setFont(usual);
}

// The theme has no picture of its own for many types of photos, and each search for one takes milliseconds.
TEST(FileDialogs, ThePictureOfATypeIsLookedUpOnce) {
    WhenDialogOpens([](QWidget* window) {
        auto* dialog = qobject_cast<QFileDialog*>(window);
        ASSERT_TRUE(dialog);
        // The type is told by the name's ending, so these files need not exist.
        const auto icon = [&](const char* name) { return dialog->iconProvider()->icon(QFileInfo(QString(name))); };
        const auto picture = [&](const char* name) { return icon(name).pixmap(64).toImage(); };
        // Equal keys mean that both icons share the same data, that is, the one stored for the
        // type.
        EXPECT_EQ(icon("/a.heic").cacheKey(), icon("/b.heic").cacheKey());
        EXPECT_NE(icon("/a.heic").cacheKey(), icon("/a.zip").cacheKey());
        // Folders get a new icon at each call, so their keys differ even when they look alike; the
        // pixels are compared instead.
        EXPECT_EQ(picture("/usr"), picture("/etc"));
        EXPECT_NE(picture("/usr"), picture("/proc/self/cwd")) << "a link to a folder has a picture of its own";
        dialog->close();
    });
    FileRequest request;
    EXPECT_TRUE(ShowFileDialog(request).empty());
}

// Reading a file takes long on a share, and the dialog asks for each one of a folder while the window stands still.
TEST(FileDialogs, AFileIsNotReadForItsTypeAndPicture) {
    std::error_code reason;
    const std::filesystem::path folder = CreateTempWorkFolder("stage", reason);
    // Both files begin like a PDF, but neither name says so. If the content were read, the words
    // and pictures below would be those of a PDF.
    WriteFileOrFolder(folder / "scan", "%PDF-1.4", reason);
    WriteFileOrFolder(folder / "page.flob", "%PDF-1.4", reason);
    WhenDialogOpens([&](QWidget* window) {
        auto* dialog = qobject_cast<QFileDialog*>(window);
        ASSERT_TRUE(dialog);
        const QAbstractFileIconProvider& look = *dialog->iconProvider();
        const QFileInfo scan(ToQString(folder / "scan")), page(ToQString(folder / "page.flob"));
        EXPECT_EQ(look.type(scan), "ファイル");
        EXPECT_EQ(look.type(page), "flob ファイル");
        EXPECT_NE(look.icon(scan).cacheKey(), look.icon(QFileInfo("/a.pdf")).cacheKey());
        // Neither name belongs to a known type, so both fall to the default type and share its one
        // picture.
        EXPECT_EQ(look.icon(scan).cacheKey(), look.icon(page).cacheKey());
        dialog->close();
    });
    FileRequest request;
    EXPECT_TRUE(ShowFileDialog(request).empty());
    RemoveFolderTree(folder, reason);
}

TEST(FileDialogs, FormatsLeaveOutTheArchivesOwn) {
    const std::vector<FormatChoice> choices = ArchiveFormatChoices(ArchiveTypeCode::Zip, TarArchiveKind::NotTar, "zip");
    EXPECT_EQ(choices.front().value, KeepFormat);
    // ZIP is already offered as KeepFormat, so its own value must not turn up a second time.
    for (const FormatChoice& choice : choices) EXPECT_NE(choice.value, FormatValue(ArchiveTypeCode::Zip));
}

TEST(FileDialogs, HistoriesKeepNewestFirstWithoutTwins) {
    // "/a" and "/A" differ in case and both stay, which makes three entries.
    WriteHistory({"DirHistory", "File%d"}, {"/a", "/b/", "/A"});
    QComboBox box;
    LoadHistoryCombo(&box, {"DirHistory", "File%d"}, true);
    ASSERT_EQ(box.count(), 3);
    // "/b" becomes "/b/", whose twin is taken out before it goes to the front: /b/, /a/, /A/. The
    // limit of 2 then drops "/A/".
    SaveHistoryCombo(&box, "/b", {"DirHistory", "File%d"}, 2, true);
    EXPECT_EQ(ReadHistory({"DirHistory", "File%d"}), (std::vector<std::string>{"/b/", "/a/"}));
    // The stored history outlives the box, so it is emptied for whoever reads it next.
    WriteHistory({"DirHistory", "File%d"}, {});
}
