/*
 * Drives FtpUpload and FtpDirDialog end to end against local test servers, and checks the return
 * value, the log and what ends up on the server. Both calls block while a dialog is open, so the
 * answers must be ready before the call: a ButtonPresser holds them for the message boxes, and a
 * timer works the folder browser.
 */
#include <QApplication>
#include <QTimer>
#include <QTreeWidget>
#include <cstring>

#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/button_presser.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"
#include "ftp/dialogs/questions.h"
#include "ftp/testing/test_request.h"
#include "update/upload/folder_browser.h"

namespace fs = std::filesystem;
using Names = std::vector<std::string>;

namespace {

class Uploads : public FolderTest {
protected:
    // Passes the names the listed way: one quoted full path to a line, in a file that the request
    // points to.
    int upload(TestRequest& request, const Names& names) {
        std::string lines;
        for (const std::string& name : names) lines += '"' + (folder / name).string() + "\"\r\n";
        write(folder / "list", lines);
        // FtpUpload expects two strings in one buffer, as in "/t/list", a null, "/t". c_str()
        // supplies the last null.
        const std::string items = (folder / "list").string() + '\0' + folder.string();
        char room[4096];
        request.uploads = items.c_str();
        request.uploadsAreListed = 1;
        request.log = room;
        request.logSize = sizeof room;
        const int result = FtpUpload(nullptr, &request);
        // The request points at `items` and `room`, which end with this call, so the log is copied
        // out here.
        log = room;
        return result;
    }

    std::string log;
};

}  // namespace

TEST_F(Uploads, MakeTheirFoldersAndAskBeforeReplacing) {
    const TestServer server("pyftpdlib");
    TestRequest request(server);
    std::strcpy(request.remoteFolder, "new/place/");
    write(folder / "docs/deep/a.bin", "first");
    write(folder / "b.bin", "first");
    ButtonPresser answers;
    // Yes lets the missing new/place be made. Naming docs only makes that folder, so the file
    // within is named as well, and the log counts 2 files for 3 names.
    answers.left = {Button::Yes};
    EXPECT_EQ(upload(request, {"docs", "docs/deep/a.bin", "b.bin"}), 1);
    EXPECT_EQ(
        log,
        "host name: 127.0.0.1\r\n\r\nmkdir     /new/place/docs/\tok.\r\nuploading /new/place/docs/deep/a.bin\tok.\r\n"
        "uploading /new/place/b.bin\tok.\r\n\r\n2 個のファイルをアップロードしました。\r\n");

    write(folder / "docs/deep/a.bin", "second");
    write(folder / "b.bin", "second");
    // No keeps a.bin, All replaces b.bin, and Ok closes the box that reports the failure. Hence
    // "first" and "second" below.
    answers.left = {Button::No, OverwriteControl::All, Button::Ok};
    EXPECT_EQ(upload(request, {"docs/deep/a.bin", "missing", "b.bin"}), 0);  // though the last one went
    EXPECT_TRUE(answers.left.empty());
    EXPECT_EQ(read(server.folder / "new/place/docs/deep/a.bin") + read(server.folder / "new/place/b.bin"),
              "firstsecond");

    // b.bin is absent from this server's listing but must still raise the question. Declining it
    // counts as success, so the result is 1.
    const TestServer cut("pyftpdlib", {"cut"});
    for (const char* name : {"a.bin", "b.bin"}) cut.put(name, "there");
    TestRequest other(cut);
    answers.left = {Button::No};
    EXPECT_EQ(upload(other, {"b.bin"}), 1);
    EXPECT_EQ(read(cut.folder / "b.bin"), "there") << "the server lists only the first file";
}

TEST_F(Uploads, GoHomeWhereTheRootIsClosedAndNameFilesInTheSitesCoding) {
    write(folder / "データ", "");
    const TestServer closed("pyftpdlib", {"no-root"});
    closed.put("home/me/x", "");
    TestRequest home(closed);
    EXPECT_EQ(upload(home, {"データ"}), 1);
    EXPECT_EQ(closed.names("home/me"), (Names{"x", "データ"}));

    const TestServer server("vsftpd");
    TestRequest request(server);
    std::strcpy(request.remoteFolder, server.path().c_str());
    request.nameCoding = static_cast<uint8_t>(TextCoding::EucJp);
    EXPECT_EQ(upload(request, {"データ"}), 1);
    EXPECT_EQ(server.names(), Names{EncodeText("データ", TextCoding::EucJp)});
    EXPECT_NE(log.find("ok.  [filename encoded EUC-JP]"), log.npos);
}

TEST(RemoteFolderBrowser, OpensDownToTheFolderAndGivesTheChosenOne) {
    // The leading slash is cut for put(), so the second round makes home/me/pub/file and the like.
    for (const std::string home : {"/", "/home/me/"}) {
        const TestServer server("pyftpdlib", home == "/" ? Names{} : Names{"no-root"});
        for (const char* file : {"pub/data/inner/x", "pub/.hidden/x", "pub/file"})
            server.put(home.substr(1) + file, "");
        TestRequest request(server);
        std::strcpy(request.remoteFolder, "pub/data/");
        QObject watcher;
        auto* timer = new QTimer(&watcher);
        // Ticks until the dialog is up with Ok enabled. One tick then finds "data" selected and
        // moves to its child, and the next finds another item and presses Ok.
        QObject::connect(timer, &QTimer::timeout, [] {
            QWidget* dialog = QApplication::activeModalWidget();
            if (!dialog || !Control(dialog, Button::Ok)->isEnabled()) return;
            auto* tree = Control<QTreeWidget>(dialog, BrowserControl::Tree);
            const QTreeWidgetItem* item = tree->currentItem();
            if (!item || item->text(0) != "data") return Press(dialog, Button::Ok);
            // pub shows data alone: neither .hidden nor the plain file may appear.
            EXPECT_EQ(item->parent()->childCount(), 1);
            tree->setCurrentItem(item->child(0));
        });
        timer->start(1);
        EXPECT_EQ(FtpDirDialog(nullptr, &request), FtpFolderChosen);
        EXPECT_EQ(request.remoteFolder, home + "pub/data/inner");
    }
}
