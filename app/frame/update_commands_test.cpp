/*
 * Plays the update through against a test site: checking, downloading, verifying, installing, and
 * what is said when something does not fit. publish() puts signed packages and their pages into
 * the web folder, the tests alter these or the settings, and check() runs the same function as the
 * menu command. Questions block while they are open, so Answering presses their buttons from a
 * timer and hands back the last text. Effects outside the process are read from files, such as the
 * mark of the small installer or the site's log.
 */
#include "app/frame/update_commands.h"

#include <QApplication>
#include <QClipboard>
#include <QDesktopServices>
#include <QRegularExpression>
#include <QTextBrowser>
#include <QTimer>
#include <deque>

#include "app/core/application.h"

#include "app/frame/main_frame.h"
#include "app/options/about_dialog.h"
#include "app/options/update_pages.h"
#include "app/tools/update/library_info.h"
#include "app/tools/update/update_check.h"
#include "app/tools/update/update_questions.h"
#include "app/widgets/settings_page.h"
#include "common/base/places.h"
#include "common/instances/instances.h"
#include "common/look/look.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/window_tests.h"
#include "update/testing/site_test.h"

namespace fs = std::filesystem;

namespace {

// Presses these buttons in the questions that open during the work, OK in those that follow, and leaves progress
// dialogs alone. Gives the last text that was shown.
QString Answering(std::deque<int> buttons, const std::function<void()>& work) {
    QString said;
    // The questions run event loops of their own inside work(), and a timer still fires in those.
    QTimer timer;
    QObject::connect(&timer, &QTimer::timeout, [&] {
        QWidget* dialog = QApplication::activeModalWidget();
        // The description is what tells a question from a progress dialog, and it is also the text
        // to return.
        if (!dialog || !dialog->isVisible() || dialog->accessibleDescription().isEmpty()) return;
        said = dialog->accessibleDescription();
        // With {Ok, Cancel} the first question gets Ok, the second Cancel and a third Ok again.
        const int button = buttons.empty() ? Button::Ok : buttons.front();
        if (!buttons.empty()) buttons.pop_front();
        // Buttons bear their number as object name. A dialog without the wanted one is closed, and
        // the number is used up all the same.
        if (auto* found = dialog->findChild<QAbstractButton*>(QString::number(button)))
            found->click();
        else
            dialog->close();
    });
    timer.start(1);
    work();
    return said;
}

// Gives the tests a parent window and a tiny package whose installer can be seen to have run by
// the file "started".
class Updates : public SiteTest {
protected:
    void SetUp() override {
        SiteTest::SetUp();
        // Programs started from here inherit this environment and find no desktop to open windows
        // on.
        unsetenv("DISPLAY");
        unsetenv("WAYLAND_DISPLAY");
        // A small program package, whose installer only leaves a mark.
        write(folder / "small/install", "#!/bin/sh\ntouch '" + (folder / "started").string() + "'\n");
        // Without the right to execute, the mark would be missing even when the installer was
        // wrongly started.
        fs::permissions(folder / "small/install", fs::perms::owner_all);
        window.show();
    }

    QString check(bool expected, std::deque<int> buttons = {}) {
        // The expected value is what the check returns; the text given back is that of the last
        // question.
        return Answering(buttons, [&] { EXPECT_EQ(CheckLatestVersionOnline(&window), expected); });
    }
    static bool cacheHoldsDownloads() {
        // Downloads are known by this prefix, so other files in the cache do not matter.
        return std::ranges::any_of(fs::directory_iterator(UserFolder(UserPlace::Cache)),
                                   [](const fs::path& path) { return path.filename().string().starts_with("~kavo"); });
    }

    QWidget window;
    // Links are resolved, so this is the folder where the program really lies.
    const fs::path bin = fs::canonical(GetProgramFolder() / "kavoro").parent_path();
    // Where publish() puts version 99.0, and thus the file that the tests spoil.
    const fs::path package = web / "kavoro/kavoro-99.0.zip";
};

// The line without a version gives no entry. Of the other, the time is dropped, the file name
// turns to small letters and 2,491,129 is read as 2491129.
TEST(VersionLines, AreTakenApart) {
    const auto lines = ReadVersionLines(
        "no version\n<meta name=\"WWWC\" content=\"2026/05/01 12:00 "
        "[File:Kavoro10.ZIP][Size:2,491,129][Ver:10.0.1.0]\">\n");
    ASSERT_EQ(lines.size(), 1u);
    EXPECT_EQ(std::tie(lines[0].date, lines[0].file, lines[0].size, lines[0].version),
              std::tuple("2026/05/01", "kavoro10.zip", 2491129u, "10.0.1.0"));
}

TEST(LibraryInfo, MarksWhatIsOlder) {
    const std::tuple<const char*, const char*, int> cases[] = {
        {"2.42", "2.42", 0},           {"9.20", "9.22", -1}, {"4.39b", "4.39a", 1}, {"2.42.0.7", "2.42.0.10", -1},
        {"1.00.1.5", "1.00.01.05", 0}, {"10.00", "9.22", 1}, {"1.00", "", 0}};
    for (const auto& [installed, listed, order] : cases)
        EXPECT_EQ(
            CompareLibraryVersion(std::string("X 9.99\r\nTAR64.DLL  ") + listed + "\r\nY 9.99", installed, "TAR64.DLL"),
            order)
            << installed;
}

TEST_F(Updates, ARealInstallationIsUpdatedThroughAProxy) {
    // The program as built is installed first, so that there is something to replace.
    run({bin / "install", "/silent"});
    const fs::path installed = UserFolder(UserPlace::Home) / ".local/lib/kavoro";
    fs::copy(bin, folder / "bin", fs::copy_options::recursive);
    // A changed text file is enough to tell the new installation from the old.
    write(folder / "bin/kavoro.txt", "the new one");
    publish("program", {"bin", "--version", "99.0"});

    const std::unique_ptr<SettingsPage> page(MakeProxyPage());
    Press(page.get(), ProxyControl::Use);
    Control<QLineEdit>(page.get(), ProxyControl::Host)->insert("127.0.0.1");
    Control<QSpinBox>(page.get(), ProxyControl::Port)->setValue(std::stoi(proxyPort));
    // A save that succeeds gives a false value.
    ASSERT_FALSE(page->save());
    // The proxy wants a name and password, which are not set yet, and its refusal must reach the
    // user.
    EXPECT_TRUE(check(false).contains("407"));
    Control<QLineEdit>(page.get(), ProxyControl::User)->insert("me");
    Control<QLineEdit>(page.get(), ProxyControl::Password)->insert("secret");
    ASSERT_FALSE(page->save());

    EXPECT_EQ(check(true), Tr(Str::NewVersionQuestion, "", RunningVersion(), "99.0"));
    // The installer works on after the check has returned. Waiting for its end as well keeps the
    // next steps from meeting it halfway.
    EXPECT_TRUE(eventually([&] { return read(installed / "kavoro.txt") == "the new one" && !InstallerRunning(); }));
    // CONNECT is how a client asks a proxy for a tunnel, so the log proves the way taken.
    EXPECT_TRUE(read(folder / "log").starts_with("CONNECT"));
    // The replaced program must still start.
    run({installed / "kavoro", "-t", package});
    RemoveOldDownloads();
    EXPECT_FALSE(cacheHoldsDownloads());
}

TEST_F(Updates, WhatDoesNotFitIsRefusedInWords) {
    const auto republish = [&](std::vector<std::string> arguments, const char* key = "key.pem") {
        // The usual arguments go in front, and a case adds just what makes it differ.
        arguments.insert(arguments.begin(), {"small", "--version", "99.0"});
        publish("program", arguments, key);
    };
    const auto change = [&](const std::function<void(std::string&)>& edit) {
        std::string bytes = read(package);
        edit(bytes);
        write(package, bytes);
    };
    const auto announceAnOlderOne = [&] {
        publish("program", {"small", "--version", "1.0"});
        const fs::path page = web / "kavoro/kavoroarm64.htm";
        // The package says 1.0 of itself while the page promises 99.0, so the contradiction shows
        // only after the download.
        write(page, FromQString(ToQString(read(page)).replace("Ver:1.0", "Ver:99.0")));
    };
    // Makes the second key, with which a case below signs.
    run({source / "make_site.py", "key", "foreign.pem"});
    // Signed by us, and newer than what is installed, but not what the page offers.
    const auto exchange = [&](const char* what, std::vector<std::string> arguments, const char* made) {
        // Read before publish() runs, because that may write the page anew, and the old offer has
        // to stay.
        const std::string page = read(web / "kavoro/kavoroarm64.htm");
        publish(what, std::move(arguments));
        fs::rename(web / made, package);
        fs::rename((web / made).string() + ".sig", package.string() + ".sig");
        // The size on the page is made to fit the exchanged file. Otherwise the check of the size
        // would refuse it first and the one meant here would not be reached.
        const std::string size = std::to_string(fs::file_size(package));
        write(web / "kavoro/kavoroarm64.htm",
              FromQString(ToQString(page).replace(QRegularExpression("Size:[\\d,]+"), "Size:" + ToQString(size))));
    };
    const std::pair<std::function<void()>, const char*> cases[] = {
        {[&] { change([](std::string& bytes) { bytes[100] ^= 1; }); }, "署名が一致しません"},
        {[&] { republish({}, "foreign.pem"); }, "署名が一致しません"},
        {[&] { fs::remove(package.string() + ".sig"); }, "署名が見つかりません"},
        {[&] { change([](std::string& bytes) { bytes.pop_back(); }); }, "サイズが違います"},
        {[&] { write(package, "<html>" + std::string(5000, ' ') + "</html>"); }, "サイズが違います"},
        {[&] { fs::remove(package); }, "サーバに kavoro-99.0.zip が見つかりません"},
        {[&] {
             republish({"--processor", "vax"});
         },
         "別のプロセッサ"},
        {announceAnOlderOne, "古いバージョン"},
        {[&] {
             exchange("program", {"small", "--version", "99.0", "--beta"}, "kavoro/beta/kavoro-99.0.zip");
         },
         "案内にあったもの"},
        {[&] {
             exchange("program", {"small", "--version", "98.0"}, "kavoro/kavoro-98.0.zip");
         },
         "案内にあったもの"},
        {[&] {
             exchange("module", {"engine", bin, "--version", "99.0"}, "others/zelborarm64.exe");
         },
         "案内にあったもの"},
        {[&] { unsetenv("KAVORO_TEST_CERTIFICATES"); }, "証明書を確認できません"},
    };
    republish({});
    fs::copy(web, folder / "sound", fs::copy_options::recursive);
    for (const auto& [spoil, words] : cases) {
        // Brings back files that the case before has changed, moved or removed.
        fs::copy(folder / "sound", web, fs::copy_options::recursive | fs::copy_options::overwrite_existing);
        spoil();
        const QString said = check(false);
        EXPECT_TRUE(said.contains(words)) << words << " in " << FromQString(said);
        EXPECT_FALSE(cacheHoldsDownloads()) << words;
    }
    // None of the refused packages got as far as running its installer.
    EXPECT_FALSE(fs::exists(folder / "started"));
}

TEST_F(Updates, WithoutAKeyADownloadIsOnlySaved) {
    publish("program", {"small", "--version", "99.0"});
    // Two days back, so that the time of the original can be told from the time of the download.
    fs::last_write_time(package, fs::last_write_time(package) - std::chrono::hours(48));
    unsetenv("KAVORO_TEST_KEY");
    setenv("https_proxy", "127.0.0.1:1", 1);  // not obeyed unless the settings say so
    WriteProfileString({"Freshkit", "DownLoadFolder"}, (folder / "saved").string());
    check(true);
    const fs::path saved = folder / "saved" / package.filename();
    EXPECT_EQ(read(saved), read(package));
    // Dates in HTTP have whole seconds. The saved file may therefore be a fraction of a second
    // older than the original, but not newer.
    EXPECT_LT(fs::last_write_time(package) - fs::last_write_time(saved), std::chrono::seconds(1));
    EXPECT_LE(fs::last_write_time(saved), fs::last_write_time(package));
    EXPECT_FALSE(fs::exists(folder / "started") || cacheHoldsDownloads());
    unsetenv("https_proxy");
}

TEST_F(Updates, BetasAndModulesAreOfferedInTheirTurn) {
    // Ok agrees to connect to the site, Cancel turns down what is offered then.
    const auto offered = [&] { return check(true, {Button::Ok, Button::Cancel}); };
    publish("program", {"small", "--version", RunningVersion()});
    publish("program", {"small", "--version", "99.1", "--beta"});
    publish("module", {"engine", bin});
    // The beta 99.1 is there but not asked for, and the module is no newer, so there is nothing to
    // offer.
    EXPECT_EQ(offered(), Tr(Str::NewestVersionInstalled, RunningVersion()));
    publish("module", {"engine", bin, "--version", "10.0.0.0"});
    // With the program up to date, the newer module has its turn.
    EXPECT_EQ(offered(), Tr(Str::UpdateZelborQuestion));

    // From here on betas count, and the beta of the program goes before the module.
    WriteProfileInt({"Freshkit", "CheckSubVersion"}, 1);
    WriteProfileInt({"Freshkit", "UseProxy"}, 1);
    WriteProfileString({"Freshkit", "ProxyURL"}, "127.0.0.1");
    WriteProfileString({"Freshkit", "ProxyPORT"}, proxyPort);
    WriteProfileString({"Freshkit", "Authentication"}, "dGVyY2VzOmVt");  // the older form
    EXPECT_TRUE(check(true).contains("(BETA)"));
    // All questions got Ok this time, so the package was really installed.
    EXPECT_TRUE(eventually([&] { return fs::exists(folder / "started"); }));
    // The entry has been rewritten from the older form in passing.
    EXPECT_TRUE(GetProfileString({"Freshkit", "Authentication"}).starts_with("0x"));
}

TEST_F(Updates, ALibraryTravelsIntoTheAboutBox) {
    const auto publishVersion = [&](int number, const char* version) {
        // The number is compiled into the library, so 241 goes with the published 2.41, and what
        // the about box shows can come from the file itself.
        write(folder / "tar.c", "unsigned short TarGetVersion(void) { return " + std::to_string(number) + "; }\n");
        run({"cc", "-shared", "-fPIC", "-o", "tar64.so", "tar.c"});
        publish("library", {"tar64.so", "--version", version});
    };
    const auto update = [&] { return Answering({Button::Yes}, [&] { UpdateOneLibrary(&window, TarLibrary); }); };
    const auto copied = [&] {
        // Prepared beforehand, since ShowAboutDialog comes back only when the dialog is closed.
        WhenDialogOpens([](QWidget* about) {
            Press(about, AboutControl::CopyInfo);
            about->close();
        });
        ShowAboutDialog(&window);
        return QApplication::clipboard()->text();
    };
    publishVersion(241, "2.41");
    update();
    UpdateLibraryInfoFile(ReadVersionLines("TAR64.DLL [Ver:2.43]"));
    // The list now names 2.43 while 2.41 is installed, which gives the star. After the update
    // below the star must be gone.
    EXPECT_TRUE(copied().contains("\n~*tar64.so     2.41       2")) << FromQString(copied());

    publishVersion(243, "2.43");
    WriteProfileInt({"Freshkit", "UpdateData"}, 0);
    update();
    EXPECT_TRUE(copied().contains("\n~ tar64.so     2.43       2"));
    EXPECT_TRUE(copied().contains("\n  zelbor.so 4."));
    publishVersion(240, "2.40");
    // 2.43 is installed by now, so 2.40 would be a step back and is refused.
    EXPECT_TRUE(update().contains("古いバージョン"));
}

TEST_F(Updates, HelpComesFromTheSiteOnlyWhenThatHasThePage) {
    QTextBrowser browser;
    // Addresses of these schemes go to the text browser instead of a real one, and its source
    // tells which was chosen.
    for (const char* scheme : {"file", "https"}) QDesktopServices::setUrlHandler(scheme, &browser, "setSource");
    const auto schemeOfHelp = [&] {
        ShowOnlineHelp("index.htm");
        return browser.source().scheme();
    };
    EXPECT_EQ(schemeOfHelp(), "file");
    write(folder / "small/help/index.htm", "help");
    publish("program", {"small", "--version", "99.0"});
    // The first answer may still be the local page, so the help is opened again until the site's
    // page is taken.
    EXPECT_TRUE(eventually([&] { return schemeOfHelp() == "https"; }));
    // The handlers hold for the whole process, but the browser lives in this test alone.
    for (const char* scheme : {"file", "https"}) QDesktopServices::unsetUrlHandler(scheme);
}

TEST_F(Updates, ASiteThatHangsHoldsUpNothing) {
    write(folder / "hang", "");
    // The log has one line for a request, and counting them shows how far a check has come.
    const auto requests = [&] { return std::ranges::count(read(folder / "log"), '\n'); };
    {
        CKAVOROApp application;
        CMainFrame frame(application);
        StartUpdateCheck(frame);
        // The window is closed while the request hangs. Its destructor has to stop the worker for
        // the test to go on.
        ASSERT_TRUE(eventually([&] { return requests() == 1; }));
    }
    QTimer escape;
    QObject::connect(&escape, &QTimer::timeout, [&] {
        // The second request belongs to the check below. Waiting for it makes Escape hit the
        // progress dialog and not the question that comes before.
        if (QWidget* dialog = QApplication::activeModalWidget(); dialog && requests() == 2)
            PressKey(dialog, Qt::Key_Escape);
    });
    escape.start(10);
    // The question about connecting is still the last text, so no error was shown after Escape.
    EXPECT_EQ(check(false), Tr(Str::ConnectToWebSiteQuestion)) << "stopping is no failure to tell";
    WriteProfileInt({"Freshkit", "TimeOut"}, 1000);
    // Now nobody presses Escape, and the time limit has to end the wait.
    escape.stop();
    EXPECT_TRUE(check(false).contains(Tr(Str::ErrorTimeout)));
}

TEST_F(Updates, TheCheckAtTheStartAsksWhereThereIsNoNotificationArea) {
    publish("program", {"small", "--version", "99.0"});
    CKAVOROApp application;
    CMainFrame frame(application);
    frame.show();
    // The finding is told only while the window is active.
    frame.activateWindow();
    frame.commands().update();
    EXPECT_TRUE(frame.commands().action(Cmd::CheckForUpdate)->isEnabled());
    // The first click turns the check off and leaves the question open, so the next tick can press
    // Cancel.
    Answering({UpdateQuestionControl::NoCheckAtStart, Button::Cancel}, [&] {
        StartUpdateCheck(frame);
        EXPECT_TRUE(eventually([] {
            // The poll timer and the question need an event loop, which this wait provides.
            QApplication::processEvents();
            return GetProfileInt({"Option", "CheckLatestVersion"}) == 0;
        }));
    });
}

}  // namespace
