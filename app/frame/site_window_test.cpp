/*
 * Drives a whole main window against a real test server, once with pyftpdlib and once with sshd,
 * and compares what the tab shows with what lies in the server's folder. The fixture saves a site
 * whose login is sealed with the master password. Dialogs are answered from the button numbers
 * queued in answers.left, while answers.fill can read a dialog, fill it in or change the server
 * during it. Many tests list a folder, let "somebody else" change it through server.put, then act;
 * an emptied queue proves that the expected questions came.
 */
#include <QApplication>
#include <QClipboard>
#include <QDropEvent>
#include <QLabel>
#include <QLineEdit>
#include <QMimeData>
#include <QTextEdit>
#include <QTimer>
#include <atomic>
#include <thread>

#include "app/archiver/site_commands.h"
#include "app/core/application.h"
#include "app/core/file_urls.h"
#include "app/document/running.h"
#include "app/frame/address_bar.h"
#include "app/frame/archive_transfers.h"
#include "app/frame/change_commands.h"
#include "app/frame/main_frame.h"
#include "app/frame/menu_checks.h"
#include "app/operations/clipboard_entries.h"
#include "app/operations/delete_entries.h"
#include "app/operations/move_entries.h"
#include "app/operations/new_item.h"
#include "app/operations/open_entry.h"
#include "app/operations/store_files.h"
#include "app/operations/take_transfer.h"
#include "app/operations/transfer_data.h"
#include "app/operations/work_copies.h"
#include "app/operations/write_back.h"
#include "app/security/arc_passwords.h"
#include "app/security/master_password_form.h"
#include "app/shellops/upload_request.h"
#include "app/sites/host_page.h"
#include "app/sites/open_sites.h"
#include "app/views/entry_view.h"
#include "app/views/folder_tree.h"
#include "common/files/laid_folder.h"
#include "common/look/message_box.h"
#include "common/secrets/cipher.h"
#include "common/settings/profile.h"
#include "common/testing/button_presser.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"
#include "engine/dialogs/control_numbers.h"
#include "ftp/testing/test_server.h"

namespace fs = std::filesystem;
using Names = std::vector<std::string>;

namespace {

class SiteWindow : public FolderTest, public testing::WithParamInterface<std::string> {
protected:
    SiteWindow() {
        server.trustHostKey();
        server.put("docs/a.bin", "remote");
        server.put("docs/inner/b.bin", "deep");
        // A relative link target is read from the folder in which the link lies, so this leads to
        // docs/inner below the server's folder.
        fs::create_directory_symlink("docs/inner", server.folder / "link");
        const SiteLogin& login = server.login;
        // A login may come with a key file and no password, and an empty password is stored as
        // empty, not sealed.
        SaveFtpSite({.name = "my site",
                     .host = login.host,
                     .user = login.user,
                     .sealedUser = *CryptAesBuffer("master", login.user),
                     .sealedPassword = login.password.empty() ? "" : *CryptAesBuffer("master", login.password),
                     .keyFile = login.keyFile,
                     .port = login.port,
                     .sftp = login.sftp,
                     .uploadDir = server.path(),
                     .webUrl = "example.org",
                     .baseDir = server.path(),
                     .localDir = folder,
                     .browser = false});
        WriteProfileInt({"FtpSite", "TimeOut"}, 60'000);
        WriteProfileInt({"Option", "ExtractMsg"}, 1);
        WriteProfileInt({"Option", "Exploler"}, 0);
        // This types the master password wherever a dialog asks for it. Tests that put in a
        // function of their own do so after connect(), when the login has been unsealed already.
        answers.fill = [](QWidget* dialog) {
            if (auto* field = dialog->findChild<QLineEdit*>(QString::number(MasterPasswordControl::Password)))
                field->setText("master");
        };
        window.show();
    }

    TabData& tab() { return window.document().current(); }
    // Entry paths have no leading slash, so "/x/docs" becomes "x/docs". With an empty name this
    // gives the site's upload folder itself, which some tests use as a target.
    std::string inner(const std::string& name) { return server.path(name).substr(1); }
    uint32_t entry(const std::string& name) { return tab().entries->find(inner(name)); }
    // The commands are updated first, so that the check for "enabled" sees the present state.
    // Every queued button must be used up by the end. A failed ASSERT leaves this helper alone,
    // and the test goes on.
    void run(Cmd command, std::vector<int> buttons = {}) {
        answers.left = std::move(buttons);
        window.commands().update();
        ASSERT_TRUE(window.commands().action(command)->isEnabled());
        window.commands().action(command)->trigger();
        EXPECT_TRUE(answers.left.empty());
    }
    // The second button answers the master password. It is asked for once: tests that connect
    // again after closing the tab queue Connect alone.
    void connect() { run(Cmd::FtpUpload, {HostControl::Connect, Button::Ok}); }
    // Listing begins later, when the document is idle, so a test must wait for an entry that lies
    // in the folder, and also until the operation has ended. The name "expected" should therefore
    // be one that was not listed before, or the wait proves less.
    void enter(const std::string& name, const std::string& expected) {
        window.openFolder(entry(name));
        ASSERT_TRUE(WaitFor([&] { return entry(expected) != ArcEntryMap::None && !window.document().operation(); }));
    }
    // In a tab of its own, for moves between the two.
    void openArchiveOf(const std::string& name) {
        write(folder / name, "first");
        ArcOperation operation;
        const ArcFile archive{.path = fs::temp_directory_path() / "a.zip", .type = ArchiveTypeCode::Zip};
        ASSERT_TRUE(StoreFiles(archive, {folder / name}, {}, operation).done());
        WriteProfileInt({"Option", "CompressMsg"}, 1);
        // From here on tab() means the archive. A test that still needs the site must take a
        // reference to its tab before this call.
        window.openArchives({archive.path});
    }
    Names shown() {
        Names names;
        for (int row = 0; row < window.list().rows().rowCount(); ++row)
            names.emplace_back(tab().entries->name(window.list().rows().entry(row)));
        // Sorted, so that the tests compare what is listed and do not depend on the order of rows.
        std::sort(names.begin(), names.end());
        return names;
    }

    QString hint() {  // over an empty list
        for (const auto* label : window.list().findChildren<QLabel*>()) {
            if (label->isVisible() && !label->text().isEmpty()) return label->text();
        }
        return {};
    }

    // By FTP it takes one connection at a time, and texts have CR LF.
    TestServer server{GetParam(), GetParam() == "sshd" ? Names() : Names{"single", "windows"}};
    ButtonPresser answers;
    CKAVOROApp application;
    // Members are destroyed in reverse order, so the window goes first, while the application, the
    // button presser and the server are still there.
    CMainFrame window{application};
};
INSTANTIATE_TEST_SUITE_P(Sites, SiteWindow, testing::Values("pyftpdlib", "sshd"));

}  // namespace

// Takes one site through a chain of changes, each building on the state that the one before has
// left: browsing, download, upload, new folder, rename, moves, deletion and closing.
TEST_P(SiteWindow, ASiteIsBrowsedAndChangedLikeAnArchive) {
    connect();
    EXPECT_EQ(tab().path, "ftp://my site");
    EXPECT_EQ(shown(), (Names{"docs", "link"}));
    {
        // As long as this operation is held the document is not idle, so the wish for "docs" waits
        // and the list has to say that it is still opening.
        const RunningOperation upload(window.document(), OperationKind::Add);
        window.openFolder(entry("docs"));
        EXPECT_EQ(hint(), Tr(Str::TabOpening)) << "nobody knows yet what is in it";
    }
    enter("link", "docs/inner/b.bin");
    // Entering the link shows its target: the current folder is docs/inner and not "link".
    EXPECT_EQ(tab().currentFolder, inner("docs/inner"));
    enter("docs", "docs/a.bin");
    ExpectOwnLetters(window);

    window.list().selectEntry(entry("docs/a.bin"));
    run(Cmd::CopyWebAddress);
    EXPECT_EQ(QApplication::clipboard()->text(), "https://example.org/docs/a.bin");
    run(Cmd::Extract);
    // The local folder stands for the base folder, so the file lands in the matching subfolder
    // "docs".
    EXPECT_EQ(read(folder / "docs/a.bin"), "remote");

    write(folder / "up/日本語.bin", "local");
    // An empty folder holds no file that would bring it along, so it has to be uploaded for its
    // own sake.
    fs::create_directory(folder / "up/empty");
    EXPECT_TRUE(AddFiles(window, {folder / "up"}));
    EXPECT_EQ(server.names("docs/up"), (Names{"empty", "日本語.bin"}));
    EXPECT_TRUE(CreateNewItem(window.document(), tab(), true, "new"));
    EXPECT_TRUE(RenameEntry(window.document(), tab(), {inner("docs/a.bin")}, "c.bin"));
    // These files come behind the window's back, into folders that the tab has not listed. The
    // moves below must still find them in the way.
    server.put("docs/up/c.bin", "in the way");
    server.put("docs/inner/deep/same.bin", "coming");
    server.put("docs/up/inner/deep/same.bin", "there");
    answers.left = {Button::No};
    EXPECT_FALSE(MoveEntries(window.document(), &window, tab(), {{inner("docs/c.bin")}}, inner("docs/up"), false));
    EXPECT_TRUE(answers.left.empty()) << "asked also about a folder that was never shown";
    // The same file now goes to a folder where nothing has its name, so no button is queued.
    EXPECT_TRUE(MoveEntries(window.document(), &window, tab(), {{inner("docs/c.bin")}}, inner("docs/inner"), false));
    EXPECT_EQ(shown(), (Names{"inner", "new", "up"}));
    EXPECT_NE(entry("docs/inner/c.bin"), ArcEntryMap::None);

    // Yes lets the folder join the one of the same name, and Cancel then stops at deep/same.bin.
    // The move must fail and leave the file at the target as it was.
    answers.left = {Button::Yes, OverwriteControl::Cancel};
    EXPECT_FALSE(MoveEntries(window.document(), &window, tab(), {{inner("docs/inner"), ArcName::Tree}},
                             inner("docs/up"), false));
    EXPECT_TRUE(answers.left.empty()) << "asked about the folder, then about the file deep in it";
    EXPECT_EQ(read(server.folder / "docs/up/inner/deep/same.bin"), "there");

    window.list().selectEntry(entry("docs/inner"));
    run(Cmd::DeleteEntries, {Button::Yes});
    EXPECT_EQ(server.names("docs"), (Names{"new", "up"}));
    EXPECT_EQ(shown(), (Names{"new", "up"}));

    EXPECT_TRUE(RenameEntry(window.document(), tab(), {inner("docs"), ArcName::Tree}, "papers"));
    // The renamed folder is the one being shown, so the tab has to follow it to the new name.
    EXPECT_EQ(tab().currentFolder, inner("papers"));
    EXPECT_EQ(shown(), (Names{"new", "up"}));
    // The shown folder vanishes on the server. The refresh has to fall back to the top, where the
    // link is all that is left.
    fs::remove_all(server.folder / "papers");
    run(Cmd::Refresh);
    EXPECT_EQ(shown(), Names{"link"});

    WriteProfileInt({"FtpSite", "SaveUpDir"}, 1);
    run(Cmd::CloseArchive);
    // Dividing by an empty path adds a trailing slash. The tab stands at the top when it is
    // closed, so that folder is what gets saved.
    EXPECT_EQ(LoadFtpSites().at(0).uploadDir, (fs::path(server.path()) / "").string());
}

// The address bar proposes a local folder for each folder of the site. The test follows that
// proposal through entering, refreshing, typing, changing tabs and closing.
TEST_P(SiteWindow, EachFolderIsDownloadedIntoTheOneThatStandsForIt) {
    const CMyDlgBar& bar = window.addressBar();
    window.addressBar().keepFolder(folder / "for archives");
    server.put("slow/c.bin", "");
    connect();
    for (const char* file : {"docs/a.bin", "docs/inner/b.bin"}) {
        enter(fs::path(file).parent_path(), file);
        window.list().selectEntry(entry(file));
        run(Cmd::Extract);
        EXPECT_TRUE(fs::exists(folder / file)) << bar.folder();
    }
    // A folder chosen by the user outlasts a refresh, but gives way when another folder is
    // entered: "docs" then brings back the local "docs".
    window.addressBar().keepFolder(folder / "chosen");
    run(Cmd::Refresh);
    EXPECT_EQ(bar.folder(), folder / "chosen") << "until another folder is shown";
    window.addressBar().keepFolder(folder / "for archives");
    enter("docs", "docs/a.bin");
    EXPECT_EQ(bar.folder(), folder / "docs");

    QApplication::setActiveWindow(&window);
    auto* field = bar.findChild<QLineEdit*>();
    // The listing only starts from the event loop, so the keys below are sent while it is still to
    // come.
    window.openFolder(entry("slow"));
    field->setFocus();
    // With the old text selected, the first typed letter replaces it, and the field ends up as
    // exactly "/typed".
    field->selectAll();
    for (const QChar letter : QString("/typed")) {
        QKeyEvent press(QEvent::KeyPress, 0, Qt::NoModifier, letter);
        QCoreApplication::sendEvent(field, &press);
    }
    ASSERT_TRUE(WaitFor([&] { return entry("slow/c.bin") != ArcEntryMap::None && !window.document().operation(); }));
    EXPECT_EQ(bar.folder(), "/typed") << "it was for the folder that was still to come";
    window.list().setFocus();
    window.addressBar().keepFolder(folder / "for archives");

    enter("docs", "docs/a.bin");
    window.list().selectEntry(entry("docs/a.bin"));
    CKAVORODoc& document = window.document();
    // The declarators are evaluated in order, so "site" is bound before the new tab is added.
    TabData &site = tab(), &other = document.addTab();
    const auto showOther = [&] { document.selectTab(other); };
    // The document becomes busy when the download starts, and that moment is used to select the
    // other tab. The connection serves once, or the end of the download would select it again.
    QObject::connect(&document, &CKAVORODoc::busyChanged, &window, showOther, Qt::SingleShotConnection);
    // The file is there from the first loop. Without removing it the check after the download
    // would prove nothing.
    fs::remove(folder / "docs/a.bin");
    run(Cmd::Extract);
    EXPECT_TRUE(fs::exists(folder / "docs/a.bin"));
    EXPECT_EQ(bar.folder(), folder / "for archives") << "shown while the download ran";
    document.selectTab(site);
    run(Cmd::CloseArchive);
    EXPECT_EQ(bar.folder(), folder / "for archives");
}

// Three local files lie below docs, but "never sent.bin" has no counterpart on the site. Both
// others have the same content there, and docs/inner has not been entered.
TEST_P(SiteWindow, AComparisonClaimsNothingOfFilesThatTheSiteLacks) {
    write(folder / "docs/a.bin", "remote");
    write(folder / "docs/inner/b.bin", "deep");
    write(folder / "docs/never sent.bin", "local");
    connect();
    enter("docs", "docs/a.bin");
    QString verdict;
    // The verdict is read while its dialog is open, before the queued Ok closes it.
    answers.fill = [&verdict](QWidget* dialog) {
        if (const auto* pane = dialog->findChild<QTextEdit*>("verdict")) verdict = pane->toPlainText();
    };
    run(Cmd::CompareWithLocalFiles, {Button::Ok});
    // By FTP the verdict must speak of 2 files and not of 3. With sshd the same text must not
    // appear.
    EXPECT_EQ(verdict.contains("2 個"), GetParam() != "sshd") << verdict.toStdString();
}

// The upload folder "www" is relative to where the login lands, here home/me. The tab must resolve
// it to home/me/www, so that paths agree with the entries listed below the root.
TEST_P(SiteWindow, AFolderThatIsNamedAsSeenAfterTheLoginOpens) {
    const TestServer host("pyftpdlib", {"no-root"});
    host.put("home/me/www/page.html", "");
    SaveFtpSite({.name = "a site",
                 .host = host.login.host,
                 .sealedUser = *CryptAesBuffer("master", host.login.user),
                 .sealedPassword = *CryptAesBuffer("master", host.login.password),
                 .port = host.login.port,
                 .uploadDir = "www"});
    // No site is picked by name here. That page.html shows up proves that the dialog offered the
    // site saved last.
    connect();
    EXPECT_EQ(tab().currentFolder, "home/me/www");
    EXPECT_EQ(shown(), Names{"page.html"});
}

// Checks that a download that breaks off is taken for a failure as a whole, first on the way to
// the clipboard, then on the way into an archive.
TEST_P(SiteWindow, WhatALostLineHasCutShortIsNeitherOnTheClipboardNorInAnArchive) {
    const TestServer host("pyftpdlib", {"leaves"});
    for (const char* name : {"first", "last"}) host.put(name, name);
    SaveFtpSite({.name = "a site",
                 .host = host.login.host,
                 .sealedUser = *CryptAesBuffer("master", host.login.user),
                 .sealedPassword = *CryptAesBuffer("master", host.login.password),
                 .port = host.login.port});
    connect();
    // A known text goes in first, so that an untouched clipboard can be told from one that was
    // emptied.
    QApplication::clipboard()->setText("before");
    window.list().selectEntry(tab().entries->find("first"));
    run(Cmd::SelectAll);
    run(Cmd::CopyEntries, {Button::Ok, Button::Ok});
    EXPECT_EQ(QApplication::clipboard()->text(), "before");

    write(folder / "there", "");
    ArcOperation operation;
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ASSERT_TRUE(StoreFiles(archive, {folder / "there"}, {}, operation).done());
    WriteProfileInt({"Option", "CompressMsg"}, 1);
    Transfer transfer;
    transfer.archive = tab().path;
    // The names are given without inner(), because that helper knows the paths of the fixture's
    // server and not of this host.
    transfer.entries = {{"first"}, {"last"}};
    window.openArchives({archive.path});
    transfer.target = {Transfer::Target::InArchive, &tab(), {}};
    answers.left = {Button::Ok, Button::Ok};
    EXPECT_FALSE(TakeTransfer(window.document(), &window, transfer));
    EXPECT_TRUE(answers.left.empty());
    // Even if one of the two files had come through, the archive must hold its former entry alone.
    EXPECT_EQ(shown(), Names{"there"});
}

// The target folder is entered first, so the tab believes to know its content. Then b.bin arrives
// there unseen, and a move that trusted the old listing would replace it without a word.
TEST_P(SiteWindow, AMoveAsksAboutWhatOthersHavePutThereSinceTheFolderWasShown) {
    for (const char* name : {"docs/b.bin", "there/a.bin"}) server.put(name, name);
    connect();
    enter("there", "there/a.bin");
    enter("docs", "docs/a.bin");
    server.put("there/b.bin", "somebody's work");
    // Yes replaces there/a.bin and No spares there/b.bin. The joined contents, "remote" and
    // "somebody's work", show both results in one comparison.
    answers.left = {Button::Yes, Button::No};
    MoveEntries(window.document(), &window, tab(), {{inner("docs/a.bin")}, {inner("docs/b.bin")}}, inner("there"),
                false);
    EXPECT_TRUE(answers.left.empty());
    EXPECT_EQ(read(server.folder / "there/a.bin") + read(server.folder / "there/b.bin"), "remotesomebody's work");
}

// Here b.bin appears in the target folder while the first question is still on the screen. What
// was checked before that question is outdated once it is answered, so a third question has to
// come.
TEST_P(SiteWindow, AMoveAsksOnceMoreWhenOthersPutSomethingThereDuringItsQuestion) {
    for (const char* name : {"docs/b.bin", "there/a.bin"}) server.put(name, name);
    connect();
    enter("there", "there/a.bin");
    enter("docs", "docs/a.bin");
    answers.left = {Button::Yes, Button::Yes, Button::No};
    bool hasCome = false;
    answers.fill = [&](QWidget*) {
        // The exchange lets the file be written during the first dialog only; the later ones leave
        // the server alone.
        if (!std::exchange(hasCome, true)) server.put("there/b.bin", "somebody's work");
    };
    MoveEntries(window.document(), &window, tab(), {{inner("docs/a.bin")}, {inner("docs/b.bin")}}, inner("there"),
                false);
    EXPECT_TRUE(answers.left.empty());
    EXPECT_EQ(read(server.folder / "there/a.bin") + read(server.folder / "there/b.bin"), "remotesomebody's work");
}

// The file in the way grows by one line during every dialog, so it never matches what the last
// question was about. The answer for all files must end the questions after two dialogs.
TEST_P(SiteWindow, WhoReplacesAllFilesIsNotAskedForEverAboutOneThatGrows) {
    server.put("there/a.bin", "log");
    connect();
    enter("there", "there/a.bin");
    enter("docs", "docs/a.bin");
    answers.left = {Button::Yes, OverwriteControl::All};
    std::string log;
    // The string is enlarged inside the call, so each dialog writes a longer file than the one
    // before.
    answers.fill = [&](QWidget*) { server.put("there/a.bin", log += "line\n"); };
    MoveEntries(window.document(), &window, tab(), {{inner("docs/a.bin")}}, inner("there"), false);
    EXPECT_TRUE(answers.left.empty());
    EXPECT_EQ(read(server.folder / "there/a.bin"), "remote");
}

// Dropping a tab from another window on a site folder must upload the whole set and not just the
// file that the tab names.
TEST_P(SiteWindow, ATabOfAnotherWindowPutsAllVolumesOfItsArchiveOnTheSite) {
    // Random bytes do not compress, so 150000 bytes in parts of 64k (65536) need three files: two
    // full ones hold 131072, and set.zip holds the rest.
    const std::string make = "head -c 150000 /dev/urandom >file && zip -qs 64k set.zip file && rm file";
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && " + make).c_str()), 0);
    connect();
    QMimeData data;  // as that window fills it
    data.setData(tabFormat, "1");
    data.setUrls({FileUrl(folder / "set.zip"), FileUrl(folder / "set.z01"), FileUrl(folder / "set.z02")});
    QDropEvent event({}, Qt::CopyAction, &data, Qt::LeftButton, {});
    answers.left = {Button::Yes};
    window.transfers().take(event, entry("docs"));
    // take() may return before the upload has run, so the test waits both for the answer to be
    // used and for the operation to end.
    EXPECT_TRUE(WaitFor([&] { return answers.left.empty() && !window.document().operation(); }));
    EXPECT_EQ(server.names("docs"), (Names{"a.bin", "inner", "set.z01", "set.z02", "set.zip"}));
}

// Covers the two directions in which something could get lost: edits of opened copies that go back
// to the site, and local sources that are deleted after a moving upload.
TEST_P(SiteWindow, EditsGoBackAndSourcesGoOnlyWhenTheyHaveArrived) {
    connect();
    enter("docs", "docs/a.bin");
    write(OpenedCopies(window.document(), {entry("docs/a.bin")}).at(0), "edited");
    answers.left = {Button::Yes};
    WriteBackOpenedItems(window.document(), tab());
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "edited");

    // The next edit meets what somebody else has saved.
    write(tab().openedItems.at(0).file, "edited again");
    server.put("docs/a.bin", "by another");
    QString told;
    answers.fill = [&](QWidget* dialog) { told = dialog->accessibleDescription(); };
    // One edit that meets a foreign change takes three dialogs: Yes to send it, No to replacing
    // the other's file, Ok for the report. As "told" is overwritten each time, it ends with the
    // report.
    run(Cmd::Refresh, {Button::Yes, Button::No, Button::Ok});
    EXPECT_FALSE(told.contains(Tr(Str::UploadFailed))) << "the user's own No is no failure";
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "by another");
    // A refused edit stays pending, so the user can decide otherwise the next time.
    EXPECT_TRUE(tab().openedItems.at(0).isEdited());
    // This time the second Yes agrees to replace what the other has saved.
    answers.left = {Button::Yes, Button::Yes};
    write(tab().openedItems.at(0).file, "edited last");
    WriteBackOpenedItems(window.document(), tab());
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "edited last");
    EXPECT_TRUE(answers.left.empty());

    write(folder / "a.bin", "other!");
    write(folder / "fresh.bin", "fresh");
    answers.left = {Button::No, Button::Ok};  // what differs on the site and therefore stays here
    // The last argument asks for a move. The local a.bin was refused by No and must survive, while
    // fresh.bin has arrived and is deleted here.
    AddFiles(window, {folder / "a.bin", folder / "fresh.bin"}, true);
    EXPECT_TRUE(fs::exists(folder / "a.bin"));
    EXPECT_FALSE(fs::exists(folder / "fresh.bin"));
    EXPECT_EQ(shown(), (Names{"a.bin", "fresh.bin", "inner"}));

    fs::remove_all(server.folder / "docs/inner");
    answers.left = {Button::Ok};
    window.openFolder(entry("docs/inner"));
    // Listing fails because the folder is gone, and SiteBrowsing takes the window back to the
    // folder shown before.
    EXPECT_TRUE(WaitFor([&] { return tab().currentFolder == inner("docs"); }));
    EXPECT_TRUE(answers.left.empty()) << "a folder that cannot be listed is told";
}

// One refused file must not end the round for those after it.
TEST_P(SiteWindow, WhoLeavesAnothersChangeOnTheSiteStillSendsHisOtherEdits) {
    const Names pages = {"docs/a.bin", "docs/b.bin", "docs/c.bin"};
    for (const std::string& page : pages) server.put(page, "remote");
    connect();
    enter("docs", "docs/a.bin");
    for (const std::string& page : pages) write(OpenedCopies(window.document(), {entry(page)}).at(0), "edited");
    server.put("docs/b.bin", "by another");
    // The queue reads as Yes for a.bin, then Yes, No and Ok for b.bin, where the foreign change is
    // met, then Yes for c.bin.
    answers.left = {Button::Yes, Button::Yes, Button::No, Button::Ok, Button::Yes};
    EXPECT_TRUE(WriteBackOpenedItems(window.document(), tab()));
    EXPECT_TRUE(answers.left.empty());
    for (const std::string& page : pages)
        EXPECT_EQ(read(server.folder / page), page == "docs/b.bin" ? "by another" : "edited") << page;
}

// Two things could pass for somebody else's change though nobody touched the page: CR LF line
// ends, and a time that the listing gives only as a day. Each page is allowed the single question
// whether to send it.
TEST_P(SiteWindow, AnEditMeetsNobodyElsesChangeWhereThereWasNone) {
    server.put("docs/new.html", "one\r\ntwo\r\n");
    server.put("docs/old.html", "one\r\ntwo\r\n");  // FTP lists the day alone
    // 400 days and one hour back, so more than a year, whatever the day of the test.
    const auto lastYears = fs::last_write_time(server.folder / "docs/old.html") - std::chrono::hours(400 * 24 + 1);
    fs::last_write_time(server.folder / "docs/old.html", lastYears);
    connect();
    enter("docs", "docs/old.html");
    for (const char* page : {"docs/new.html", "docs/old.html"}) {
        write(OpenedCopies(window.document(), {entry(page)}).at(0), "edited");
        answers.left = {Button::Yes};
        EXPECT_TRUE(WriteBackOpenedItems(window.document(), tab()));
        EXPECT_EQ(read(server.folder / page), "edited");
    }
}

// The tab's listing is older than the file at the moment of opening. An edit has to be compared
// with what was opened and not with what was listed, or the user would be asked about a change
// that he has already seen.
TEST_P(SiteWindow, AnEditOfWhatOthersHadChangedBeforeItWasOpenedGoesBackWithoutAQuestion) {
    constexpr std::chrono::hours hour(1);
    // Cut to the full minute, so that page.html is listed at that minute and then replaced 10
    // seconds later within the same one. Its time alone may look unchanged where seconds are not
    // listed; its size goes from 5 to 17 bytes.
    const auto minute = std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now());
    // Of last year's page FTP lists the day alone.
    const std::pair<std::string, fs::file_time_type> pages[] = {
        {"docs/a.bin", minute - 2 * hour}, {"docs/page.html", minute}, {"docs/old.html", minute - 400 * 24 * hour}};
    for (const auto& [page, time] : pages) {
        server.put(page, "one\r\n");
        fs::last_write_time(server.folder / page, time);
    }
    connect();
    enter("docs", "docs/old.html");
    for (const auto& [page, time] : pages) {
        server.put(page, "one\r\ntwo\r\nthree\r\n");
        fs::last_write_time(server.folder / page, minute + std::chrono::seconds(10));
        const Names copy = OpenedCopies(window.document(), {entry(page)});
        // Opening twice has to give the same copy, although the listing still describes the file
        // before the change.
        EXPECT_EQ(OpenedCopies(window.document(), {entry(page)}), copy) << page;
        write(copy.at(0), "edited");
        answers.left = {Button::Yes};
        EXPECT_TRUE(WriteBackOpenedItems(window.document(), tab())) << page;
        EXPECT_EQ(read(server.folder / page), "edited") << page;
        EXPECT_TRUE(answers.left.empty()) << page;
    }
}

// Sending an edit back normally leads to a new listing. For a tab that is about to close this
// would be wasted work, even if an archive taken from the site is still open elsewhere.
TEST_P(SiteWindow, AClosingSiteIsNotListedAgainForAnArchiveFromInsideIt) {
    ASSERT_EQ(std::system(("cd '" + server.folder.string() + "/docs' && zip -q inner.zip a.bin").c_str()), 0);
    connect();
    enter("docs", "docs/a.bin");
    CKAVORODoc& document = window.document();
    const TabData& site = tab();
    const std::string copy = OpenedCopies(document, {entry("docs/a.bin")}).at(0);
    ASSERT_TRUE(document.openArchive(OpenedCopies(document, {entry("docs/inner.zip")}).at(0), document.addTab()));
    write(copy, "edited");
    bool isListed = false;
    // Once set, the flag stays set, so a listing at any moment of the closing is noticed.
    QObject::connect(&document, &CKAVORODoc::listingChanged, [&](const TabData* one) { isListed |= one == &site; });
    answers.left = {Button::Yes};
    EXPECT_TRUE(document.closeTab(tab()));
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "edited");
    EXPECT_FALSE(isListed);
}

// A copy is reused while the site's file is the same, and fetched anew once it has changed, though
// the tab has not been refreshed in between.
TEST_P(SiteWindow, AFileIsOpenedAgainAsTheSiteHasItNow) {
    connect();
    enter("docs", "docs/a.bin");
    const auto open = [&] { return OpenedCopies(window.document(), {entry("docs/a.bin")}).at(0); };
    const std::string first = open();
    EXPECT_EQ(open(), first);
    server.put("docs/a.bin", "remote and grown");
    EXPECT_EQ(read(open()), "remote and grown");

    // This copy stems from the first content, so its edit meets the grown file as a foreign change
    // and No keeps that file.
    write(first, "edited");  // in an editor that is still open
    answers.left = {Button::Yes, Button::No, Button::Ok};
    WriteBackOpenedItems(window.document(), tab());
    EXPECT_TRUE(answers.left.empty());
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "remote and grown");
}

// The tab shows the archive from the copy's path. Opening it again must give that same path, so
// that the tab can be found, and a refresh of the site must not break the link.
TEST_P(SiteWindow, AnArchiveThatATabShowsOpensThereAgainAfterARefresh) {
    ASSERT_EQ(std::system(("cd '" + server.folder.string() + "/docs' && zip -q inner.zip a.bin").c_str()), 0);
    connect();
    enter("docs", "docs/inner.zip");
    CKAVORODoc& document = window.document();
    const TabData& site = tab();
    const std::string copy = OpenedCopies(document, {entry("docs/inner.zip")}).at(0);
    ASSERT_TRUE(document.openArchive(copy, document.addTab()));
    document.selectTab(*document.findTab(site.path));
    run(Cmd::Refresh);
    EXPECT_EQ(OpenedCopies(document, {entry("docs/inner.zip")}).at(0), copy);

    server.put("docs/inner.zip", "changed by others");
    // With new content on the site another path is due, because the old file is still in use by
    // the tab.
    EXPECT_NE(OpenedCopies(document, {entry("docs/inner.zip")}).at(0), copy);
}

// The edit sent at closing makes the copy equal to the site's file for a while. After "hers by
// now" the copy is outdated, and neither opening nor writing back may take it for current.
TEST_P(SiteWindow, WhatWentBackAsItsTabClosedHidesNobodyElsesLaterChange) {
    server.put("docs/other.bin", "other");
    const auto open = [&](const char* name) {
        return TakeOutForOpening(window.document(), &window, {entry(name)}, OpenFor::Showing).at(0);
    };
    connect();
    enter("docs", "docs/a.bin");
    const std::string copy = open("docs/a.bin");
    write(copy, "mine");
    answers.left = {Button::Yes};
    EXPECT_TRUE(window.document().closeTab(tab()));
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "mine");
    server.put("docs/a.bin", "hers by now");

    // The master password is known by now, so Connect is the only button.
    run(Cmd::FtpUpload, {HostControl::Connect});
    enter("docs", "docs/a.bin");
    write(open("docs/other.bin"), "edited");  // the site is listed anew after that
    answers.left = {Button::Yes};
    EXPECT_TRUE(WriteBackOpenedItems(window.document(), tab()));
    EXPECT_EQ(read(open("docs/a.bin")), "hers by now");

    write(copy, "mine again");  // in an editor that is still open
    // The editor's file outlived the tab that it came from. Its next edit is still recognized and
    // meets the foreign change with a question.
    answers.left = {Button::Yes, Button::No, Button::Ok};
    WriteBackOpenedItems(window.document(), tab());
    EXPECT_TRUE(answers.left.empty());
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "hers by now");
}

// After connecting again the tab lists the top alone, so nothing in it tells the state of
// docs/a.bin. The program has to ask the server before it replaces the file.
TEST_P(SiteWindow, AnEditorReplacesNobodyElsesChangeInAFolderThatTheTabDoesNotList) {
    connect();
    enter("docs", "docs/a.bin");
    const std::string copy =
        TakeOutForOpening(window.document(), &window, {entry("docs/a.bin")}, OpenFor::Showing).at(0);
    EXPECT_TRUE(window.document().closeTab(tab()));
    run(Cmd::FtpUpload, {HostControl::Connect});  // shows the top
    write(copy, "mine");
    // Nobody has changed the file yet, so one Yes is enough and no second question may come.
    answers.left = {Button::Yes};
    EXPECT_TRUE(WriteBackOpenedItems(window.document(), tab()));
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "mine");

    server.put("docs/a.bin", "hers by now");
    write(copy, "mine again");
    // Now the same situation does hold a foreign change: the second question has to come, and No
    // leaves the other's text.
    answers.left = {Button::Yes, Button::No, Button::Ok};
    WriteBackOpenedItems(window.document(), tab());
    EXPECT_TRUE(answers.left.empty());
    EXPECT_EQ(read(server.folder / "docs/a.bin"), "hers by now");
}

// The tab sends the page while it closes, and what is remembered of the page must be its state
// after that. The second half does the same with a closing that the user breaks off.
TEST_P(SiteWindow, AnEditorReplacesNobodyElsesChangeOfThePageThatItsClosingTabSent) {
    const fs::path page = server.folder / "docs/a.bin";
    server.put("docs/other.bin", "other");
    connect();
    enter("docs", "docs/a.bin");
    const std::vector<std::string> copies =
        TakeOutForOpening(window.document(), &window, {entry("docs/a.bin"), entry("docs/other.bin")}, OpenFor::Showing);
    // Saves a foreign change, edits the copy and refuses to replace. "price 29" and "price 18"
    // both have 8 characters, so the size tells nothing and the time has to.
    const auto staysHers = [&](std::chrono::minutes later) {
        server.put("docs/a.bin", "price 29");
        // The time is set minutes ahead, so it differs from that of the last upload even in a
        // listing without seconds.
        fs::last_write_time(page, fs::file_time_type::clock::now() + later);
        write(copies.at(0), "price 18");
        answers.left = {Button::Yes, Button::No, Button::Ok};
        WriteBackOpenedItems(window.document(), tab());
        return answers.left.empty() && read(page) == "price 29";
    };
    write(copies.at(0), "price 19");
    answers.left = {Button::Yes};
    EXPECT_TRUE(window.document().closeTab(tab()));
    EXPECT_EQ(read(page), "price 19");
    run(Cmd::FtpUpload, {HostControl::Connect});
    enter("docs", "docs/a.bin");
    EXPECT_TRUE(staysHers(std::chrono::minutes(5)));

    write(copies.at(1), "edited");
    // The copy of a.bin still holds the refused "price 18". The first Yes sends it, the second
    // replaces "price 29", and Cancel at other.bin stops the closing.
    answers.left = {Button::Yes, Button::Yes, Button::Cancel};
    EXPECT_FALSE(window.document().closeTab(tab()));
    EXPECT_EQ(read(page), "price 18");
    // 10 minutes, where the round before used 5, so that this foreign change also bears a new
    // time.
    EXPECT_TRUE(staysHers(std::chrono::minutes(10))) << "the user has kept the tab";
}

// Once a copy has been handed out, opening the entry again must lead to the same file, whatever
// tab or folder is shown by then.
TEST_P(SiteWindow, AnOpenCopyIsGivenAgainWhereverTheUserGoesAndWhenTheSiteDoesNotAnswer) {
    connect();
    enter("docs", "docs/a.bin");
    TabData& site = tab();
    const auto open = [&] { return OpenedCopies(window.document(), {entry("docs/a.bin")}).at(0); };
    const std::string copy = open();
    // The timer fires from the event loop while open() is at work, so the current tab changes in
    // the middle of the opening.
    QTimer::singleShot(0, &window, [&] { window.document().selectTab(window.document().addTab()); });
    EXPECT_EQ(open(), copy);
    // Makes sure that the change of tabs really took place during the call.
    ASSERT_NE(&site, &tab());
    window.document().selectTab(site);

    write(copy, "edited");
    answers.left = {Button::Yes};
    EXPECT_TRUE(WriteBackOpenedItems(window.document(), site));
    enter("docs/inner", "docs/inner/b.bin");
    EXPECT_EQ(open(), copy) << "it is in an editor already";

    // No server is expected at this port, so the connection fails. The copy is given all the same,
    // and the dialog says that it holds what was there at the earlier opening.
    FindOpenSite(site.path)->port = 1;
    QString told;
    answers.fill = [&](QWidget* dialog) { told = dialog->accessibleDescription(); };
    answers.left = {Button::Ok};
    EXPECT_EQ(open(), copy);
    EXPECT_TRUE(told.contains("前に開いたときの内容")) << told.toStdString();
}

// A folder marked as changed stays marked when the refresh that should list it fails. Otherwise
// the old content would be shown as current once the line is back.
TEST_P(SiteWindow, AfterALostLineNoFolderIsShownAsItWasBeforeAChange) {
    connect();
    enter("docs", "docs/a.bin");
    enter("docs/inner", "docs/inner/b.bin");
    MarkSiteFolder(tab().path, inner("docs"));  // as a change does
    // The working port is kept aside while the site is made unreachable for one refresh.
    const int port = std::exchange(FindOpenSite(tab().path)->port, 1);
    run(Cmd::Refresh, {Button::Ok});
    FindOpenSite(tab().path)->port = port;
    server.put("docs/moved.bin", "");
    // moved.bin came after the first listing. If "docs" still counted as listed, it would not be
    // fetched again and the wait would end in failure.
    enter("docs", "docs/moved.bin");
}

// Renaming runs into a file that has come since the listing. The change must fail without touching
// that file, and the tab must then show it, so that the user sees the reason.
TEST_P(SiteWindow, WhatStoodInAChangesWayIsShown) {
    connect();
    enter("docs", "docs/a.bin");
    server.put("docs/taken.bin", "somebody's work");
    answers.left = {Button::Ok};
    EXPECT_FALSE(RenameEntry(window.document(), tab(), {inner("docs/a.bin")}, "taken.bin"));
    EXPECT_EQ(read(server.folder / "docs/taken.bin"), "somebody's work");
    EXPECT_NE(entry("docs/taken.bin"), ArcEntryMap::None);
}

// Deletion covers the entries that were listed when the user decided. A file that arrived later
// survives, and with it the folders on the way to it.
TEST_P(SiteWindow, WhoDeletesAFolderDeletesWhatHeHasSeenInIt) {
    connect();
    enter("docs", "docs/a.bin");
    enter("docs/inner", "docs/inner/b.bin");
    window.openFolder(entry("docs"));
    // The path without its leading slash is the top folder of the site, where "docs" can be
    // selected.
    window.openFolder(tab().entries->find(server.path().substr(1)));
    server.put("docs/inner/theirs.bin", "1");
    window.list().selectEntry(entry("docs"));
    run(Cmd::DeleteEntries, {Button::Yes, Button::Ok});
    // a.bin and b.bin had been seen and are gone. theirs.bin had not, so "inner" and "docs" must
    // stay.
    EXPECT_EQ(server.names("docs"), Names{"inner"});
    EXPECT_EQ(server.names("docs/inner"), Names{"theirs.bin"});
    EXPECT_NE(entry("docs/inner/theirs.bin"), ArcEntryMap::None);

    window.list().selectEntry(entry("docs"));
    // The listing now includes theirs.bin, so the same command with a single Yes removes the whole
    // folder.
    run(Cmd::DeleteEntries, {Button::Yes});
    EXPECT_EQ(server.names(), Names{"link"}) << "he has been told of it";
}

// Moves a folder from the site into an archive and back. The CR LF of dos.txt must come through
// both transfers, and each source must lose the folder once it has arrived.
TEST_P(SiteWindow, EntriesTravelUnchangedBetweenSiteAndArchive) {
    server.put("docs/dos.txt", "line\r\n");
    connect();
    TabData& site = tab();
    openArchiveOf("first");
    // The archive has to be in a tab of its own, since the transfer runs between the two.
    ASSERT_NE(&site, &tab());

    Transfer transfer;
    transfer.archive = site.path;
    transfer.entries = {{inner("docs"), ArcName::Tree}};
    transfer.move = true;
    transfer.target = {Transfer::Target::InArchive, &tab(), {}};
    EXPECT_TRUE(TakeTransfer(window.document(), &window, transfer));
    EXPECT_EQ(server.names(), Names{"link"});
    EXPECT_EQ(site.entries->find(inner("docs")), ArcEntryMap::None);

    transfer.archive = tab().path;
    transfer.entries = {{"docs", ArcName::Tree}};
    // The target is the site's tab although the archive's tab is the current one.
    transfer.target = {Transfer::Target::InArchive, &site, inner("")};
    EXPECT_TRUE(TakeTransfer(window.document(), &window, transfer));
    EXPECT_EQ(read(server.folder / "docs/dos.txt"), "line\r\n");
    EXPECT_EQ(tab().entries->find("docs"), ArcEntryMap::None);
}

// The archive holds the page as of second 10 and the site has it as of second 40 of the same
// minute. A comparison by minutes would call them equally old, and "newer only" would then leave
// the backup outdated.
TEST_P(SiteWindow, ABackupGetsThePageThatWasCorrectedInTheMinuteOfTheLastOne) {
    const auto minute =
        std::chrono::floor<std::chrono::minutes>(fs::file_time_type::clock::now()) - std::chrono::hours(2);
    server.put("docs/page.html", "corrected\r\n");
    fs::last_write_time(server.folder / "docs/page.html", minute + std::chrono::seconds(40));
    connect();
    const TabData& site = tab();
    openArchiveOf("first");
    write(folder / "docs/page.html", "former");
    fs::last_write_time(folder / "docs/page.html", minute + std::chrono::seconds(10));
    ArcOperation operation;
    ASSERT_TRUE(StoreFiles(tab(), {folder / "docs"}, {}, operation).done());
    // StoreFiles() has changed the archive behind its tab, so the tab must read it again before
    // the transfer.
    ASSERT_TRUE(window.document().refresh(tab()));

    Transfer transfer;
    transfer.archive = site.path;
    transfer.entries = {{inner("docs"), ArcName::Tree}};
    transfer.target = {Transfer::Target::InArchive, &tab(), {}};
    answers.left = {OverwriteControl::NewerOnly};
    EXPECT_TRUE(TakeTransfer(window.document(), &window, transfer));
    const uint32_t page = tab().entries->find("docs/page.html");
    ASSERT_NE(page, ArcEntryMap::None);
    // "corrected" with CR LF makes 11 bytes, while the former page had 6, so the size tells which
    // one is in the archive.
    EXPECT_EQ((*tab().entries)[page].size, 11) << "unchanged";
}

// A moved file is deleted at its source after it has been stored. If it grows in between, the
// archive holds just a part, and deleting it would lose the rest. The loop tries this with a
// listed file and with one in a folder that was never listed.
TEST_P(SiteWindow, AFileThatIsStillArrivingOnTheSiteStaysThereWhenItIsMoved) {
    server.put("song", "first part");
    connect();
    Transfer transfer;
    transfer.archive = tab().path;
    transfer.move = true;
    openArchiveOf("first");
    transfer.target = {Transfer::Target::InArchive, &tab(), {}};
    for (const ArcName& moved : {ArcName{inner("song")}, ArcName{inner("docs"), ArcName::Tree}}) {
        const bool isInFolder = moved.kind == ArcName::Tree;  // of which nobody has seen what lies in it
        const std::string song = isInFolder ? "docs/song" : "song";
        // The single file was listed with 10 characters and is longer now, while docs/song is new
        // to the tab.
        server.put(song, "first part, second part");
        // A server's clock may be slow. What was listed before is known to have grown.
        if (!isInFolder)
            fs::last_write_time(server.folder / song, fs::file_time_type::clock::now() - std::chrono::hours(1));
        std::atomic<bool> isOver = false;
        // The stamp is captured while the thread is being created, before the transfer starts, so
        // no change can be missed. The thread waits until the archive's file has changed, that is
        // until something has been stored, and then lets the source grow.
        std::thread sender([&, archive = tab().path, before = fileStamp(tab().path)] {
            while (fileStamp(archive) == before && !isOver) std::this_thread::sleep_for(std::chrono::milliseconds(10));
            std::this_thread::sleep_for(std::chrono::seconds(2));  // as on a slow line
            // Without the check for existence this would bring back a file that had been deleted,
            // and the test would pass in spite of the loss.
            if (fs::exists(server.folder / song)) server.put(song, "first part, second part, third part");
        });
        transfer.entries = {moved};
        answers.left = {Button::Ok};
        TakeTransfer(window.document(), &window, transfer);
        // Lets the thread leave its loop if the archive never changed; join() would wait for ever
        // otherwise.
        isOver = true;
        sender.join();
        EXPECT_TRUE(answers.left.empty()) << "the user hears that it stays";
        EXPECT_EQ(read(server.folder / song), "first part, second part, third part");
    }
}

// The rights of the copied file must travel with it. By the time of pasting, its tab has closed,
// the new tab does not list its folder, and another deletion has run in between.
TEST_P(SiteWindow, ACopiedFileStaysPrivateWhenSomethingElseIsDeletedBeforeItIsPasted) {
    server.put("docs/private", "mine");
    server.put("other", "");
    fs::permissions(server.folder / "docs/private", fs::perms(0600));
    connect();
    enter("docs", "docs/private");
    ASSERT_TRUE(EntriesToClipboard(window.document(), {entry("docs/private")}, ClipboardUse::Copy));
    ASSERT_TRUE(window.document().closeTab(tab()));
    run(Cmd::FtpUpload, {HostControl::Connect});  // lists the top alone
    answers.left = {Button::Yes, Button::Ok};
    ASSERT_TRUE(DeleteEntries(window.document(), &window, tab(), {{.path = inner("other")}}));
    EXPECT_TRUE(PasteFromClipboard(window.document(), &window));
    EXPECT_EQ(fs::status(server.folder / "private").permissions(), fs::perms(0600));
    // The clipboard belongs to the whole process, so it is emptied for the tests that follow.
    QGuiApplication::clipboard()->clear();
}

// Copied files wait in a local folder for pasting. Pasting them into an encrypted archive should
// make that folder secret, but not while the clipboard still offers its files.
TEST_P(SiteWindow, WhatWasCopiedIntoAnEncryptedArchiveStaysReadableOnlyWhileItCanBePasted) {
    server.put("letter", "for nobody else");
    connect();
    ASSERT_TRUE(EntriesToClipboard(window.document(), {entry("letter")}, ClipboardUse::Copy));
    const LaidFolder copies = LaidFolder::around(FilesOnClipboard().value().at(0));
    ArcOperation operation;
    operation.choices.encrypt = true;
    operation.password = "pass";
    const ArcFile archive{.path = fs::temp_directory_path() / "secret.zip", .type = ArchiveTypeCode::Zip};
    write(folder / "own", "own");
    ASSERT_TRUE(StoreFiles(archive, {folder / "own"}, {}, operation).done());
    // Remembered beforehand, so that no question for the password gets in the way.
    ArcPasswords().RememberArcPassword(archive.path, "pass");
    WriteProfileInt({"Option", "CompressMsg"}, 1);
    window.openArchives({archive.path});
    ASSERT_TRUE(PasteFromClipboard(window.document(), &window));
    EXPECT_FALSE(copies.isSecret());
    QGuiApplication::clipboard()->clear();
    // Emptying the clipboard ends the last use of the files, and the folder turns secret at that
    // moment.
    EXPECT_TRUE(copies.isSecret()) << "it goes with the last window";
}

// The page is opened from an archive and then moved to the site while its copy is in an editor.
// The copy has to belong to the site's entry from then on, though the folder "docs" has not been
// listed.
TEST_P(SiteWindow, AnEditFollowsItsEntryIntoAFolderThatNobodyHasEntered) {
    connect();
    TabData& site = tab();
    openArchiveOf("page");
    const std::string copy =
        TakeOutForOpening(window.document(), &window, {tab().entries->find("page")}, OpenFor::Showing).at(0);
    Transfer transfer;
    transfer.archive = tab().path;
    transfer.entries = {{"page"}};
    transfer.move = true;
    transfer.target = {Transfer::Target::InArchive, &site, inner("docs")};
    EXPECT_TRUE(TakeTransfer(window.document(), &window, transfer));
    EXPECT_EQ(read(server.folder / "docs/page"), "first");

    write(copy, "edited");
    answers.left = {Button::Yes};
    // The site's tab is asked to write back and not the archive's, from which the copy was taken.
    EXPECT_TRUE(WriteBackOpenedItems(window.document(), site));
    EXPECT_EQ(read(server.folder / "docs/page"), "edited");
}

// A new file that an editor saves beside an opened copy is uploaded too. As the site has got a
// new.bin of its own, the upload takes the name "new (1).bin".
TEST_P(SiteWindow, ANewPageThatGaveWayToSomebodyElsesNeverReplacesIt) {
    connect();
    enter("docs", "docs/a.bin");
    const std::string copy =
        TakeOutForOpening(window.document(), &window, {entry("docs/a.bin")}, OpenFor::Showing).at(0);
    const fs::path beside = fs::path(copy).replace_filename("new.bin");
    write(beside, "mine");
    server.put("docs/new.bin", "hers");
    answers.left = {Button::Yes};
    EXPECT_TRUE(window.document().closeTab(tab()));
    EXPECT_EQ(read(server.folder / "docs/new (1).bin"), "mine");

    run(Cmd::FtpUpload, {HostControl::Connect});
    // The local file is still called new.bin. Its next edit has to go to "new (1).bin", as
    // remembered from the first upload, and must leave hers alone.
    write(beside, "mine again");
    answers.left = {Button::Yes};
    EXPECT_TRUE(WriteBackOpenedItems(window.document(), tab()));
    EXPECT_EQ(read(server.folder / "docs/new.bin"), "hers");
    EXPECT_EQ(read(server.folder / "docs/new (1).bin"), "mine again");
    EXPECT_TRUE(window.document().closeTab(tab()));
}

// Two links that lead nowhere are listed but cannot be read. The readable files have to arrive all
// the same, while the transfer as a whole counts as failed and a move deletes nothing.
TEST_P(SiteWindow, WhatNobodyCanReadKeepsNothingElseOutOfAnArchive) {
    for (const char* name : {"dead", "docs/dead"}) fs::create_symlink("nowhere", server.folder / name);
    write(folder / "first", "");
    ArcOperation operation;
    const ArcFile archive{.path = folder / "a.zip", .type = ArchiveTypeCode::Zip};
    ASSERT_TRUE(StoreFiles(archive, {folder / "first"}, {}, operation).done());
    WriteProfileInt({"Option", "CompressMsg"}, 1);
    connect();
    Transfer transfer;
    transfer.archive = tab().path;
    transfer.entries = {{inner("dead")}, {inner("docs"), ArcName::Tree}};
    window.openArchives({archive.path});
    QStringList told;
    answers.fill = [&](QWidget* dialog) { told << dialog->accessibleDescription(); };
    for (const bool isMove : {false, true}) {
        transfer.move = isMove;
        transfer.target = {Transfer::Target::InArchive, &tab(), isMove ? "moved" : "copied"};
        // The copy ends with one message and the move with two, which makes the three texts
        // counted below: told[0] is from the copy and told[2] is the last one of the move.
        answers.left.assign(isMove ? 2 : 1, Button::Ok);
        EXPECT_FALSE(TakeTransfer(window.document(), &window, transfer)) << "nobody may take it for complete";
        EXPECT_TRUE(answers.left.empty());
        // Each pass has its own target folder, "copied" or "moved", so the second cannot pass on
        // what the first has stored.
        for (const char* name : {"/docs/a.bin", "/docs/inner/b.bin"})
            EXPECT_NE(tab().entries->find(transfer.target.folder + name), ArcEntryMap::None) << name;
    }
    ASSERT_EQ(told.size(), 3);
    for (const char* name : {"dead", "docs/dead"}) EXPECT_TRUE(told[0].contains(ToQString(server.path(name)))) << name;
    EXPECT_TRUE(told[2].contains("一つも削除していません"));
    EXPECT_EQ(server.names("docs"), (Names{"a.bin", "dead", "inner"}));
}

// Closing a tab in the middle of its own listing must not destroy it under the running code. The
// tab stays until the operation has ended and goes after that.
TEST_P(SiteWindow, ASiteThatIsClosedDuringTheListingBehindAMoveGoesAfterIt) {
    connect();
    CKAVORODoc& document = window.document();
    TabData& site = tab();
    // The path is copied, because the reference to the tab is no longer valid after the closing.
    const std::string path = site.path;
    {
        RunningOperation running(document, OperationKind::Add);
        // The operation belongs to another tab, as in a move whose source gets listed again at the
        // end.
        running.tab = &document.addTab();
        QTimer::singleShot(0, &window, [&] { EXPECT_TRUE(document.closeTab(site)); });
        document.refresh(site, running);
        ASSERT_TRUE(document.findTab(path));
    }
    EXPECT_TRUE(WaitFor([&] { return !document.findTab(path); }));
}

// Two saved sites lead to the same server. A move between them that stores the file and then
// deletes the source would delete the only one there is.
TEST_P(SiteWindow, AFileThatIsMovedToItsOwnPlaceThroughAnotherTabStays) {
    connect();
    const std::string first = tab().path;
    CMyFtp other = LoadFtpSites().at(0);
    other.name = "the same site";
    other.host = server.login.host = "127.1";  // nothing tells that this is the same server
    // The host key has to be trusted again, as the login now names another host.
    server.trustHostKey();
    other.user = server.login.user;
    other.keyFile = server.login.keyFile;
    SaveFtpSite(other);
    window.openArchives({other.path()});
    ASSERT_EQ(tab().path, other.path());
    fs::last_write_time(server.folder / "docs/a.bin", fs::file_time_type::clock::now() - std::chrono::hours(1));
    // Whether the user refuses to replace the file or agrees, it must still be there afterwards
    // with its content.
    for (const std::vector<int>& buttons : {std::vector{Button::No, Button::Ok}, {Button::Yes, Button::Ok}}) {
        Transfer transfer;
        transfer.archive = first;
        transfer.entries = {{inner("docs/a.bin")}};
        transfer.move = true;
        transfer.gesture = Transfer::Clipboard;
        transfer.target = {Transfer::Target::InArchive, &tab(), inner("docs")};
        answers.left = buttons;
        TakeTransfer(window.document(), &window, transfer);
        EXPECT_TRUE(answers.left.empty());
        EXPECT_EQ(read(server.folder / "docs/a.bin"), "remote") << buttons[0];
    }
    // From here on both sites name the same host, and the program can tell that source and target
    // are on one server.
    FindOpenSite(tab().path)->host = FindOpenSite(first)->host;
    fs::create_directories(server.folder / "docs/empty/deep");
    for (const bool isClosed : {false, true}) {
        if (isClosed) window.document().closeTab(*window.document().findTab(first));  // what was cut there stays so
        // The first target is the folder in which "empty" lies already, the second lies inside
        // "empty" itself. Both moves must be refused with one message and leave the folders as
        // they were.
        for (const char* target : {"docs", "docs/empty/deep"}) {
            Transfer whole;
            whole.archive = first;
            whole.entries = {{inner("docs/empty"), ArcName::Tree}};
            whole.move = true;
            whole.target = {Transfer::Target::InArchive, &tab(), inner(target)};
            answers.left = {Button::Ok};
            EXPECT_FALSE(TakeTransfer(window.document(), &window, whole));
            EXPECT_TRUE(answers.left.empty());
            EXPECT_EQ(server.names("docs/empty"), Names{"deep"}) << target;
            EXPECT_EQ(server.names("docs/empty/deep"), Names{}) << target;
        }
    }

    // A copy elsewhere is as private as the first one.
    constexpr fs::perms own = fs::perms::owner_read | fs::perms::owner_write;
    // Reading and writing for the owner alone; the copy at the top must not be open to more people
    // than that.
    fs::permissions(server.folder / "docs/a.bin", own);
    Transfer transfer;
    transfer.archive = first;
    transfer.entries = {{inner("docs/a.bin")}};
    transfer.target = {Transfer::Target::InArchive, &tab(), inner("")};
    EXPECT_TRUE(TakeTransfer(window.document(), &window, transfer));
    EXPECT_EQ(fs::status(server.folder / "a.bin").permissions(), own);
}

// The archive's tab is the current one during the upload, while the site's tab lists the upload
// folder already. It must therefore get the new entry without a refresh by the user.
TEST_P(SiteWindow, AnUploadedArchiveShowsInTheSitesTab) {
    connect();
    const TabData& site = tab();
    openArchiveOf("page");
    run(Cmd::FtpUpload, {HostControl::Upload});
    EXPECT_EQ(server.names(), (Names{"a.zip", "docs", "link"}));
    EXPECT_NE(site.entries->find(inner("a.zip")), ArcEntryMap::None);
}

// A folder named alone is uploaded together with its own name, so its files arrive below "a".
TEST_P(SiteWindow, TheCommandLineUploads) {
    write(folder / "a/one", "1");
    write(folder / "a/two", "2");
    answers.left = {HostControl::Upload, Button::Ok};
    EXPECT_EQ(UploadFromShell({folder / "a/"}), 0);
    EXPECT_EQ(server.names("a"), (Names{"one", "two"}));
    fs::remove_all(server.folder / "a");
    answers.left = {HostControl::Upload};
    // With a further path behind it, the first folder is not uploaded itself but gives the base:
    // "a/two" keeps its subfolder, and "a/one" stays behind. The master password is not asked for
    // again.
    EXPECT_EQ(UploadFromShell({folder / "", folder / "a/two"}), 0);
    EXPECT_EQ(server.names("a"), Names{"two"});
}
