/*
 * Runs the add-on against real servers started for each test, through its text commands, its flat
 * functions and the calls that take records. Dialogs block the call that opens them, so a test
 * registers its handler with WhenDialogOpens first and then makes the call. The results are
 * checked on both sides: in the codes and logs that come back, and in the files that the server's
 * folder holds afterwards.
 */
#include <QApplication>
#include <QCheckBox>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QTimer>
#include <QWindow>
#include <climits>

#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"
#include "ftp/dialogs/properties.h"
#include "ftp/dialogs/questions.h"
#include "ftp/kavftp.h"
#include "ftp/testing/test_request.h"

namespace fs = std::filesystem;

namespace {

// The session belongs to the process and outlives a test. It is disconnected when the fixture
// goes, after the server of the test body has gone, so that the next test does not meet a
// connection to a server that has ended.
class AddOn : public FolderTest {
protected:
    ~AddOn() override { DisConnectSession(); }

    static int command(TestRequest& request, std::string text, std::string* log = nullptr) {
        // The one buffer carries the command in and the log out. Growing it to 4096 fills it up
        // with zeros, and zeros inside the command text survive because the string knows its
        // length.
        text.resize(4096);
        const int code = RetFtp(nullptr, &request, text.data(), static_cast<uint32_t>(text.size()));
        if (log) *log = text.c_str();
        return code;
    }
};

}  // namespace

TEST_F(AddOn, ListsAFolderEntryByEntryAfterAskingForTheLogin) {
    const TestServer server("vsftpd");
    server.put(EncodeText("pub/日本語.txt", TextCoding::EucJp), "");
    // The size is more than 32 bits can hold (at most 4'294'967'295), so a cut-off value would
    // show. The file is merely stretched, with no data written.
    fs::resize_file(server.folder / EncodeText("pub/日本語.txt", TextCoding::EucJp), 5'000'000'000);
    fs::create_directory_symlink(server.folder, server.folder / "pub/top");
    TestRequest request(server);
    // Without a user name the login dialog appears; the name typed there must come back in the
    // request.
    request.user[0] = '\0';
    WhenDialogOpens([](QWidget* dialog) {
        Control<QLineEdit>(dialog, LoginControl::User)->setText("anonymous");
        Press(dialog, Button::Ok);
    });
    void* listing = FtpOpenFindFile(nullptr, &request);
    ASSERT_TRUE(listing);
    EXPECT_STREQ(request.user, "anonymous");
    EXPECT_STREQ(request.host, "127.0.0.1");
    // No entry has been fetched yet, so there is no mode to tell.
    EXPECT_EQ(FtpGetAttribute(listing), -1);
    FtpFindEntry entry;
    ASSERT_EQ(FtpFindFirst(listing, (server.path("pub") + "/*").c_str(), &entry), 0);
    // A link's name is followed by a mark and its target, all in one text.
    EXPECT_EQ(entry.name, server.path("pub/top") + "/**" + server.path());
    ASSERT_EQ(FtpFindNext(listing, &entry), 0);
    EXPECT_EQ(entry.name, server.path("pub/日本語.txt"));
    EXPECT_EQ(std::string(entry.coding, 2), "EU");
    uint64_t size = 0;
    EXPECT_EQ(FtpGetFileSizeEx(listing, &size), 1);
    EXPECT_EQ(size, 5'000'000'000u);
    // The octal digits of the mode come back as hexadecimal digits: 0644 is given as 0x644.
    EXPECT_EQ(FtpGetAttribute(listing), 0x644);
    EXPECT_EQ(FtpGetOSType(listing), -1);
    EXPECT_EQ(FtpFindNext(listing, &entry), -1);
    FtpCloseFindFile(listing);
}

TEST_F(AddOn, CarriesOutCommandTexts) {
    const TestServer server("pyftpdlib");
    TestRequest request(server);
    server.put("my docs/a*b", "text");
    server.put("my docs/a", "other");
    EXPECT_EQ(command(request, "-m made/"), 0);
    EXPECT_EQ(command(request, "-s made/empty"), 0);
    EXPECT_EQ(command(request, "-n made/empty made/void"), 0);
    EXPECT_EQ(command(request, "-a x"), -1);
    write(folder / "list", "\"my docs/a*b\"\r\nmade/*\r\n\r\n");
    const std::string list = " \"@" + (folder / "list").string() + "\"", out = folder / "out";
    std::string log;
    EXPECT_EQ(command(request, "-x -i ftp://site " + out + list, &log), 0);
    EXPECT_EQ(log, "host name: 127.0.0.1\r\n\r\nRETR /my docs/a*b\tok.\r\nRETR /made/void\tok.\r\n");
    // The zeros are added as single characters, since a literal would end at them. They part the
    // command from the two folders that follow it.
    EXPECT_EQ(command(request, "-t " + out + list + '\0' + "/" + '\0' + out, &log), 0);
    EXPECT_TRUE(log.ends_with("2 files was compared.\r\n")) << log;
    EXPECT_EQ(command(request, "-d" + list), 0);
    EXPECT_EQ(server.names(), std::vector<std::string>{"my docs"});

    // The names are writable arrays because the function changes them: the one that could not be
    // moved comes back empty. The call still returns 0, and the second pair is carried out
    // although the first failed.
    char there[] = "/my docs/a", missing[] = "/gone", first[] = "/a", second[] = "/b";
    char *oldNames[] = {missing, there}, *newNames[] = {second, first};
    EXPECT_EQ(FtpMoveFile(nullptr, &request, oldNames, newNames, 2), 0);
    EXPECT_STREQ(missing, "");
    EXPECT_EQ(read(server.folder / "a"), "other");
}

TEST(SiteQuestions, ASecondPressOfEnterReplacesNoPage) {
    const int usual = QApplication::doubleClickInterval();
    // A thousand seconds, so the key press below is sure to fall within the double-click time
    // after the question has opened. The setting holds for the whole application and is put back
    // at the end.
    QApplication::setDoubleClickInterval(1'000'000);
    WhenDialogOpens([](QWidget* question) {
        PressKey(question->windowHandle(), Qt::Key_Return);
        EXPECT_TRUE(question->isVisible()) << "nobody can have read it";
        // Closing the window without an answer must count as a cancel, which the comparison below
        // expects.
        question->close();
    });
    const ZelborItem page{"index.html", 5, NoTime};
    EXPECT_EQ(AskSiteOverwrite(nullptr, TransferWay::Upload, page, page), ZelborCancel);
    QApplication::setDoubleClickInterval(usual);
}

TEST_F(AddOn, ThePropertiesChangePermissions) {
    const TestServer server("pyftpdlib");
    TestRequest request(server);
    server.put("docs/日本語", "");
    FtpCallerEntry docs{"docs/"};
    // The list of entries has no count; the null pointer ends it.
    FtpCallerEntry* entries[] = {&docs, nullptr};
    request.entries = entries;
    WhenDialogOpens([](QWidget* sheet) {
        EXPECT_TRUE(Control<QPlainTextEdit>(sheet, PropertyControl::Listing)->toPlainText().contains("日本語"));
        auto* octal = Control<QLineEdit>(sheet, PropertyControl::Octal);
        octal->selectAll();
        // An 8 is no octal digit, so the field must refuse it and keep 755 even though the whole
        // text was selected.
        octal->insert("8");
        EXPECT_EQ(octal->text(), "755");
        octal->selectAll();
        octal->insert("750");
        // The boxes follow the octal field: the last one stands for execution by others, which 755
        // has and 750 lacks. Box 4 is writing by the group, so pressing it turns 0750 into the
        // 0770 expected at the end.
        EXPECT_FALSE(Control<QCheckBox>(sheet, PropertyControl::Permissions[8])->isChecked());
        Press(sheet, PropertyControl::Permissions[4]);
        Press(sheet, Button::Ok);
    });
    EXPECT_EQ(command(request, "-p"), 0);
    EXPECT_EQ(fs::status(server.folder / "docs").permissions(), fs::perms(0770));
}

TEST_F(AddOn, PermissionsOfSeveralFilesStayDifferentWhereTheUserDoesNotSetThem) {
    const TestServer server("pyftpdlib");
    TestRequest request(server);
    const auto setModes = [&] {
        // Reading by others is set in 0644 and 0755 but not in 0600, so box 6 starts out
        // undecided.
        for (const auto& [name, mode] : {std::pair{"page", 0644}, {"private", 0600}, {"run", 0755}}) {
            server.put(name, "");
            fs::permissions(server.folder / name, fs::perms(mode));
        }
    };
    const auto modeOf = [&](const char* name) { return fs::status(server.folder / name).permissions(); };
    FtpCallerEntry page{"page"}, hidden{"private"}, run{"run"};
    FtpCallerEntry* entries[] = {&page, &hidden, &run, nullptr};
    request.entries = entries;
    setModes();
    WhenDialogOpens([](QWidget* sheet) {
        const auto* read = Control<QCheckBox>(sheet, PropertyControl::Permissions[6]);
        EXPECT_EQ(read->checkState(), Qt::PartiallyChecked);
        Press(sheet, PropertyControl::Permissions[4]);
        EXPECT_EQ(read->checkState(), Qt::PartiallyChecked);
        // Three different modes have no common number, so the octal field stays empty.
        EXPECT_EQ(Control<QLineEdit>(sheet, PropertyControl::Octal)->text(), "");
        Press(sheet, Button::Ok);
    });
    EXPECT_EQ(command(request, "-p"), 0);
    // Just the group's write bit, 0020, was decided, and each file keeps the rest of its mode:
    // 0644 becomes 0664, 0600 becomes 0620 and 0755 becomes 0775.
    EXPECT_EQ(modeOf("page"), fs::perms(0664));
    EXPECT_EQ(modeOf("private"), fs::perms(0620));
    EXPECT_EQ(modeOf("run"), fs::perms(0775));
    setModes();
    WhenDialogOpens([](QWidget* sheet) {
        // The first press on the undecided box sets it, the second clears it. Clearing is a
        // decision too: 0004 is taken from 0644 and 0755, which leaves 0640 and 0751.
        for (const bool isSet : {true, false}) {
            Press(sheet, PropertyControl::Permissions[6]);
            EXPECT_EQ(Control<QCheckBox>(sheet, PropertyControl::Permissions[6])->isChecked(), isSet);
        }
        Press(sheet, Button::Ok);
    });
    EXPECT_EQ(command(request, "-p"), 0);
    EXPECT_EQ(modeOf("page"), fs::perms(0640));
    EXPECT_EQ(modeOf("run"), fs::perms(0751));
}

TEST_F(AddOn, EscapeEndsADownloadThatHangs) {
    const TestServer server("pyftpdlib", {"hang"});
    FtpSite site{server.login};
    server.put("a", "text");
    // Set high so that it is the Escape key that ends the wait, not the time-out.
    WriteProfileInt({"FtpSite", "TimeOut"}, 600'000);
    const ZelborHost host{.size = sizeof host};
    const ArcCommand download{.letter = 'x', .outputFolder = folder, .names = {{"a"}}};
    WhenDialogOpens([](QWidget* progress) { PressKey(progress, Qt::Key_Escape); });
    ArcResult result;
    EXPECT_EQ(RunFtpCommand(&download, &site, &host, &result), ArcCancelled);
    // A cancelled download must leave no partial file behind.
    EXPECT_TRUE(fs::is_empty(folder));
}

TEST_F(AddOn, AReplacedFileThatNobodyMayDeleteIsNamed) {
    const TestServer server(
        "proftpd", {"<Directory /*>", "AllowOverwrite off", "<Limit DELE>", "DenyAll", "</Limit>", "</Directory>"});
    FtpSite site{server.login};
    for (const char* name : {"page", "draft"}) server.put(name, "old");
    write(folder / "page", "new");
    const ArcCommand upload{.letter = 'a',
                            .baseFolder = folder,
                            .outputFolder = server.path(),
                            .names = {{"page"}},
                            .overwrite = Overwrite::All},
        move{.letter = 'n',
             .names = {{server.path("draft")}},
             .targets = {server.path("page")},
             .overwrite = Overwrite::All};
    // The order counts. The upload puts "new" in place of "old", and the move then puts the draft
    // over that, so the file left behind holds "old" the first time and "new" the second. The code
    // is ArcDone in both rounds.
    for (const ArcCommand& command : {upload, move}) {
        ArcResult result;
        EXPECT_EQ(RunFtpCommand(&command, &site, nullptr, &result), ArcDone);
        ASSERT_FALSE(result.failures.empty()) << command.letter;
        EXPECT_EQ(read(result.failures.back().path), command.letter == 'a' ? "old" : "new");
    }
    EXPECT_EQ(read(server.folder / "page"), "old");
}

TEST_F(AddOn, AKeyLogsInHoweverLongItsPassphraseIs) {
    TestServer server("sshd");
    server.trustHostKey();
    server.put("a", "text");
    const std::string phrase(150, 'p'), locked = folder / "locked";
    // The tool reads the new passphrase from a file, and writes a locked copy of the key so that
    // the server's own one stays as it is.
    write(folder / "phrase", phrase + "\n");
    std::error_code reason;
    RunConsoleTool(
        {"puttygen", server.login.keyFile, "-O", "private", "-P", "--new-passphrase", folder / "phrase", "-o", locked},
        {}, reason);
    FtpSite site{server.login};
    site.login.keyFile = locked;
    site.login.password = phrase;
    const ArcCommand download{.letter = 'x', .outputFolder = folder / "out", .names = {{server.path("a")}}};
    fs::create_directory(folder / "out");
    ArcResult result;
    EXPECT_EQ(RunFtpCommand(&download, &site, nullptr, &result), ArcDone);
    // The download keeps the whole server path below the output folder. Its leading slash is cut
    // off, because joining a path with an absolute one would drop the folder in front.
    EXPECT_EQ(read(folder / "out" / server.path("a").substr(1)), "text");
}

TEST_F(AddOn, ServesTheFlatSftpFunctions) {
    const TestServer server("sshd");
    const TestRequest request(server);
    EXPECT_GE(SftpGetVersion(), 140);
    // The host key was not trusted beforehand as in the test above, so connecting opens a
    // question, and Yes lets it go on.
    WhenDialogOpens([](QWidget* question) { Press(question, Button::Yes); });
    const std::string host = "127.0.0.1@" + std::to_string(server.login.port);
    ASSERT_EQ(SftpConnect(nullptr, host.c_str(), request.user, request.password), 0);
    // The folder calls return 1 on success, while connecting and sending a file return 0. Entering
    // fails until the folder has been made.
    EXPECT_EQ(SftpSetCurrentDirectory(server.path("new").c_str()), SftpCalls::CannotEnter);
    EXPECT_EQ(SftpCreateDirectory(server.path("new").c_str()), 1);
    EXPECT_EQ(SftpSetCurrentDirectory(server.path("new").c_str()), 1);
    char current[PATH_MAX] = {};
    // One byte has no room for the path, so the call must report failure instead of cutting the
    // text.
    EXPECT_EQ(SftpGetCurrentDirectory(1, current), 0);
    EXPECT_EQ(SftpGetCurrentDirectory(sizeof current, current), 1);
    EXPECT_EQ(current, server.path("new"));
    write(folder / "a.txt", "text");
    SftpProgressBlock block{};
    // With an empty target name the file goes to the current folder under its own name.
    EXPECT_EQ(SftpPutFile(&block, (folder / "a.txt").c_str(), ""), 0);
    EXPECT_EQ(int64_t{block.done}, 4);
    EXPECT_EQ(read(server.folder / "new/a.txt"), "text");
}
