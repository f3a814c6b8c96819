// Setup programs, scanners and Send To targets are scripts here, which note how they were called.
#include <gtest/gtest.h>

#include <QMenu>
#include <QMimeDatabase>
#include <QStandardPaths>

#include "app/core/desktop.h"
#include "app/core/scripted_user.h"
#include "app/document/document.h"
#include "app/operations/hand_archive.h"
#include "app/operations/hand_entries.h"
#include "app/operations/open_entry.h"
#include "app/operations/release_tab.h"
#include "app/operations/run_setup.h"
#include "app/operations/virus_check.h"
#include "app/operations/work_copies.h"
#include "app/operations/write_back.h"
#include "app/tools/send_to/send_to.h"
#include "app/widgets/long_text.h"
#include "common/base/places.h"
#include "common/files/clean_work_folders.h"
#include "common/look/message_box.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "common/testing/window_tests.h"

namespace fs = std::filesystem;

namespace {

// Runs the operations that hand files to other programs against small shell scripts, and checks
// what those programs received. SetUp packs a little tree into a.tar and a.zip and opens a.zip in
// the document. A test then names a script in the settings or in a desktop entry and starts the
// operation, and the script writes its arguments or its findings into one shared file. The test
// compares that whole file with the expected text, waiting for it where the program runs on its
// own.
class OutsidePrograms : public FolderTest {
protected:
    void SetUp() override {
        // The leading dash, the space and the quotes show up any step that takes the name for an
        // option, splits it or quotes it badly.
        write(folder / "in/docs/-a \"1\".txt", "first");
        write(folder / "in/docs/b.txt", "second");
        // The script itself ends at once and leaves a subshell behind, which starts the helper 0.3
        // seconds later. Both ./helper and the helper's ../docs/b.txt are relative, so they work
        // only while the extracted tree still exists and bin is the working directory.
        script(folder / "in/bin/install.sh", "(sleep 0.3; ./helper >'" + called.string() + "') &");
        script(folder / "in/bin/helper", "cat ../docs/b.txt; pwd");
        fs::create_symlink("/bin/true", folder / "in/link.sh");
        // The star takes in link.sh, so the tar holds the symbolic link, while the zip gets docs
        // and bin alone. Files that a test adds under in/ later are in neither archive and need
        // one of their own.
        const std::string make = "cd '" + folder.string() + "/in' && tar cf ../a.tar * && zip -qr ../a.zip docs bin";
        ASSERT_EQ(std::system(make.c_str()), 0);
        ASSERT_TRUE(document.openArchive(folder / "a.zip"));
    }
    static void script(const fs::path& path, const std::string& body) {
        write(path, "#!/bin/sh\n" + body + "\n");
        // Without the execute bit the scripts could not be started directly. The same permissions
        // are looked for again after packing and sending.
        fs::permissions(path, fs::perms::owner_all);
    }
    // Notes each argument on a line, a file by its contents.
    fs::path noter(const fs::path& path) const {
        // The redirection appends, so several calls add up in one file: after a call with -p and a
        // file holding "first" it reads "-p\nfirst\n", and the next call continues below. A test
        // that wants a fresh start has to remove the file first.
        script(path, "for a; do if [ -f \"$a\" ]; then cat \"$a\"; else printf %s \"$a\"; fi; echo; done >>'" +
                         called.string() + "'");
        return path;
    }

    // The desktop opens files of the first type by this program from now on.
    static void openBy(const std::string& id, const std::string& types, const fs::path& program,
                       const std::string& categories = "") {
        // The applications folder lies beside this program's own data folder, hence the step up to
        // the parent.
        const fs::path applications = UserFolder(UserPlace::Data).parent_path() / "applications";
        // Without a semicolon find gives npos and substr takes the whole text. From
        // "image/svg+xml-compressed;inode/directory" it takes "image/svg+xml-compressed", and just
        // that type gets a default program below.
        const std::string type = types.substr(0, types.find(';'));
        write(applications / id, "[Desktop Entry]\nType=Application\nName=Program\nMimeType=" + types +
                                     ";\nCategories=" + categories + "\nExec=\"" + program.string() + "\" %f\n");
        write(applications / "mimeapps.list", "[Default Applications]\n" + type + "=" + id + ";\n");
        // A failed assertion here leaves this helper but not the test that called it, which then
        // goes on with the old default program.
        ASSERT_TRUE(WaitFor([&] {  // GIO hears of the files a little later
            const auto programs = FindAssociatedProgram(type);
            return !programs.empty() && programs.front().id == id;
        }));
    }

    // The position is the number stored in the settings: 0 hands over the archive, 1 its extracted
    // contents.
    enum ScanMode { ScansArchive, ScansContents };
    void scanWith(const std::string& commands, ScanMode mode) {
        script(folder / "scanner", commands);
        WriteProfileString({"Editor", "ScanProgram"}, (folder / "scanner").string());
        WriteProfileInt({"Editor", "ScanMode"}, mode);
    }

    // Compares the whole file, so after several calls of an appending script the expected text
    // must hold the lines of the earlier calls too. Waiting is needed because the started program
    // may still be running when the operation has returned.
    bool wasCalled(const std::string& lines) const {
        return WaitFor([&] { return read(called) == lines; });
    }

    // It lies outside in/, so it is not packed along with the tree.
    const fs::path called = folder / "called";
    CKAVORODoc document{AskBeforeRelease};
};

}  // namespace

TEST_F(OutsidePrograms, ASetupKeepsItsFilesUntilAllThatItStartedHasEnded) {
    ArcOperation operation;
    // The first answer closes the message that no setup was found, the second agrees to the run
    // further down.
    ScriptedUser user({{Button::Ok}, {Button::Ok}});
    // Nothing in a.zip ends in .msi, so the search has to fail although install.sh is there.
    WriteProfileString({"Editor", "SetupFileName"}, "*.msi");
    EXPECT_FALSE(ExtractAndRunSetup(nullptr, document.current(), SetupWait::ToItsEnd, operation));
    EXPECT_EQ(user.said.at(0), Tr(Str::NoSetupFileInArchive));

    DeleteProfileValue({"Editor", "SetupFileName"});  // the usual patterns know a shell script
    // The script is over long before its helper starts. Were the wait for the script alone, the
    // extracted files would be removed too early and the helper could note nothing.
    ASSERT_TRUE(ExtractAndRunSetup(nullptr, document.current(), SetupWait::ToItsEnd, operation));
    // Read without waiting, since the call may return only when the helper has finished writing.
    const std::string noted = read(called);
    // b.txt has no line end, so the path from pwd follows it directly, as in "second/t/bin\n".
    ASSERT_TRUE(noted.starts_with("second/") && noted.ends_with("/bin\n")) << noted;
    // Cuts out the folder from the first slash up to the final line end: "second/t/bin\n" has 13
    // characters and the slash at 6, so 13 - 6 - 1 = 6 characters remain, "/t/bin". By now that
    // folder must be gone.
    EXPECT_FALSE(fs::exists(noted.substr(noted.find('/'), noted.size() - noted.find('/') - 1)));
}

TEST_F(OutsidePrograms, WhatASetupMakesBesideItselfIsRescued) {
    // The relative name puts made.txt into the script's working directory, among the extracted
    // files. It did not come out of the archive, so deleting it with them would lose the one copy.
    script(folder / "in/bin/unpack.sh", "echo made >made.txt");
    ASSERT_EQ(std::system(("cd '" + folder.string() + "/in' && zip -q ../b.zip bin/unpack.sh").c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "b.zip"));
    WriteProfileString({"Editor", "SetupFileName"}, "unpack.sh");
    ArcOperation operation;
    ScriptedUser user({ScriptedUser::Answer{Button::Ok}});
    ASSERT_TRUE(ExtractAndRunSetup(nullptr, document.current(), SetupWait::ToItsEnd, operation));
    const std::vector<fs::path> rescued = CleanTempWorkFolders();
    // Exactly one file: the unpacked script can be had from the archive again and must not be
    // rescued as well.
    ASSERT_EQ(rescued.size(), 1u);
    EXPECT_EQ(rescued[0].filename(), "made.txt");
}

TEST_F(OutsidePrograms, ASetupIsFoundBehindEncryptedNames) {
    // With -mhe the list of names is encrypted too, so no setup program can be looked for until
    // the password is known.
    ASSERT_EQ(std::system(("cd '" + folder.string() + "/in' && 7z a -bso0 -pword -mhe ../a.7z bin docs").c_str()), 0);
    WriteProfileString({"Editor", "SetupFileName"}, "helper");
    std::error_code trouble;
    // Probed without a password and passed on directly, so the operation itself has to ask for it.
    const ArcFile archive = probeArchive(folder / "a.7z", ProbeDepth::Full, trouble);
    ArcOperation operation;
    // The single answer is spent on the password. The question whether to run the setup then finds
    // none, and the run is not made.
    ScriptedUser user({{Button::Ok, "word"}});
    EXPECT_FALSE(ExtractAndRunSetup(nullptr, archive, SetupWait::ToItsEnd, operation));
    // Reaching this question proves that the names were read with the password and that the helper
    // was found among them.
    EXPECT_EQ(user.said.back(), "セットアップ実行");
}

TEST_F(OutsidePrograms, ALinkIsNoSetupProgram) {
    // The link points to /bin/true, which would run and succeed. A false result therefore comes
    // from refusing the link and not from a failing program.
    WriteProfileString({"Editor", "SetupFileName"}, "link.sh");
    ASSERT_TRUE(document.openArchive(folder / "a.tar"));
    ArcOperation operation;
    ScriptedUser user({{Button::Ok}, {Button::Yes}});  // the link may be made
    EXPECT_FALSE(ExtractAndRunSetup(nullptr, document.current(), SetupWait::ToItsEnd, operation));
    EXPECT_EQ(user.said.back(), Tr(Str::CouldNotRun)) << FromQString(user.said.at(1));
}

TEST_F(OutsidePrograms, ASetupThatWasChangedAfterItsSigningDoesNotRun) {
    // Stands in for the signing tool and reports a digest that does not match, together with a
    // failing exit code.
    script(folder / "tool", "echo 'Calculated message digest : 53 MISMATCH!!!'; exit 1");
    WriteProfileString({"DigitalSign", "SignToolPath2"}, (folder / "tool").string());
    // If this ran, it would leave the noted file behind, so the absence of that file at the end
    // shows that the setup was not started.
    script(folder / "in/setup.exe", "touch '" + called.string() + "'");
    ASSERT_EQ(std::system(("cd '" + folder.string() + "/in' && zip -q ../b.zip setup.exe").c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "b.zip"));
    ArcOperation operation;
    // One answer agrees to the run, the other closes the message about the signature.
    ScriptedUser user({{Button::Ok}, {Button::Ok}});
    EXPECT_FALSE(ExtractAndRunSetup(nullptr, document.current(), SetupWait::ToItsEnd, operation));
    EXPECT_TRUE(user.said.back().startsWith("デジタル署名の後で")) << FromQString(user.said.back());
    EXPECT_FALSE(fs::exists(called));
}

TEST_F(OutsidePrograms, TheScannerGetsTheContentsOrTheArchiveAndIsHeard) {
    // Prints its first argument, then b.txt if the second is a folder, or else the second argument
    // itself. The exit code 1 must not keep this output from being shown.
    script(folder / "my scanner",
           "echo \"$1\"; if [ -d \"$2\" ]; then cat \"$2/docs/b.txt\"; else echo \"$2\"; fi; exit 1");
    // The quotes belong to the setting: without them the space would end the program's name at
    // "my".
    WriteProfileString({"Editor", "ScanProgram"}, "\"" + (folder / "my scanner").string() + "\"");
    WriteProfileString({"Editor", "ScanOption"}, " --all ");
    QWidget window;
    // Mode 1 must lead to the contents of b.txt, mode 0 to the path of the archive.
    for (const auto& [mode, target] : {std::pair(1, fs::path("second")), {0, folder / "a.zip"}}) {
        WriteProfileInt({"Editor", "ScanMode"}, mode);
        CheckForVirus(document, &window);
        QString log;
        // The handler can be set after the call because the scan goes on in the background, and
        // its dialog opens during the wait below.
        WhenDialogOpens([&](QWidget* dialog) {
            log = dialog->findChild<LongText*>()->text().trimmed();
            dialog->close();
        });
        ASSERT_TRUE(WaitFor([&] { return !log.isEmpty(); }));
        // For mode 1 this is "--all\nsecond". The option has lost the blanks it has in the
        // setting, and the last line end went with trimmed().
        EXPECT_EQ(log, "--all\n" + ToQString(target));
    }
    WriteProfileString({"Editor", "ScanProgram"}, "no-such-scanner");
    ScriptedUser user;
    CheckForVirus(document, &window);
    // The missing scanner is named first, then an online check is offered, which stays unanswered
    // here.
    EXPECT_EQ(user.said,
              (std::vector{Tr(Str::NamedItemNotFound, "no-such-scanner"), Tr(Str::ConnectToVirusTotalQuestion)}));
}

// Without these it calls clean what it has not looked at.
TEST_F(OutsidePrograms, ClamAvLooksAtEverything) {
    // Notes just the arguments that begin with two dashes, so the path to scan, which differs
    // between the modes, stays out of the comparison.
    script(folder / "clamscan", "for a; do case \"$a\" in --*) echo \"$a\";; esac; done >'" + called.string() + "'");
    WriteProfileString({"Editor", "ScanProgram"}, (folder / "clamscan").string());
    WriteProfileString({"Editor", "ScanOption"}, "--max-filesize=1M");
    const ScriptedUser user;
    QWidget window;
    for (const int mode : {0, 1}) {
        WriteProfileInt({"Editor", "ScanMode"}, mode);
        // Both modes expect the same text, so the notes of the first round would otherwise pass
        // for those of the second.
        fs::remove(called);
        CheckForVirus(document, &window);
        // The user's option comes after the added ones, so --max-filesize appears twice, first
        // with 2047M and then with 1M.
        EXPECT_TRUE(
            wasCalled("--recursive\n--max-dir-recursion=9999\n--max-filesize=2047M\n--max-scansize=0\n--max-files=0\n"
                      "--max-scantime=0\n--alert-exceeds-max=yes\n--alert-encrypted-archive=yes\n--max-filesize=1M\n"))
            << mode << read(called);
    }
}

TEST_F(OutsidePrograms, TheScannerGetsAllEntriesOfOneName) {
    // Python can write two entries of the same name into one zip, and -W ignore silences its
    // warning about that. The line break is needed because a for statement cannot follow a
    // semicolon.
    const std::string make = "cd '" + folder.string() +
                             "' && python3 -W ignore -c \"import zipfile; z = zipfile.ZipFile('same.zip', 'w')\n"
                             "for text in 'bad', 'good': z.writestr('docs/b.txt', text)\"";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "same.zip"));
    // The star stands outside the quotes so that the shell expands it, in sorted order.
    scanWith("cat \"$1\"/docs/b* >'" + called.string() + "'", ScansContents);
    const ScriptedUser user;
    QWidget window;
    CheckForVirus(document, &window);
    // Both words must be there. If one entry overwrote the other on extraction, one word would be
    // missing and the scanner would not have seen that entry.
    EXPECT_TRUE(wasCalled("goodbad"));
}

TEST_F(OutsidePrograms, TheScannerGetsAProgramAsAWholeToo) {
    // a.run is a program with a zip appended, as self-extracting archives are built, while program
    // has no archive in it.
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && cp /bin/true program && cat program a.zip >a.run").c_str()),
              0);
    // Writes the number of arguments followed by the second one: "1" if the folder of contents
    // came alone, "2" and a path if the whole file came too.
    scanWith("echo \"$#$2\" >'" + called.string() + "'", ScansContents);
    const ScriptedUser user;
    QWidget window;
    // The expected text differs from round to round, so notes left by the round before cannot
    // satisfy the next.
    for (const auto& [name, second] :
         {std::pair("a.zip", fs::path()), {"a.run", folder / "a.run"}, {"program", folder / "program"}}) {
        ASSERT_TRUE(document.openArchive(folder / name));
        CheckForVirus(document, &window);
        EXPECT_TRUE(wasCalled((second.empty() ? "1" : "2" + second.string()) + "\n")) << name << " " << read(called);
    }
}

TEST_F(OutsidePrograms, OfASplitArchiveTheScannerAlwaysGetsTheContents) {
    // Cuts the zip into pieces of 300 bytes named parts.zip.001, parts.zip.002 and so on.
    const std::string split = "cd '" + folder.string() + "' && split -b 300 -a 3 --numeric-suffixes=1 a.zip parts.zip.";
    ASSERT_EQ(std::system(split.c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "parts.zip.001"));
    // The setting asks for the archive, yet the script reads its first argument as a folder. It
    // would find no docs/b.txt if it were given the first piece.
    scanWith("cat \"$1/docs/b.txt\" >'" + called.string() + "'", ScansArchive);
    const ScriptedUser user;
    QWidget window;
    CheckForVirus(document, &window);
    EXPECT_TRUE(wasCalled("second"));
}

TEST_F(OutsidePrograms, TheDiscWriterGetsTheImageOrIsMissed) {
    write(folder / "a b.iso", "image");
    // The option stands in the same setting as the program and must arrive as an argument of its
    // own, while the image's name, which has a space, must stay in one piece.
    WriteProfileString({"Option", "DvdWrittingApp"}, noter(folder / "burn").string() + " --image");
    WriteDiscImage(nullptr, folder / "a b.iso");
    EXPECT_TRUE(wasCalled("--image\nimage\n"));
    WriteProfileString({"Option", "DvdWrittingApp"}, "no-such-burner");
    ScriptedUser user;
    WriteDiscImage(nullptr, folder / "a b.iso");
    EXPECT_EQ(user.said, std::vector{Tr(Str::DiscImageWriterNotFound)});
}

TEST_F(OutsidePrograms, SendToOffersTheUsersTargetsAndTheDesktops) {
    const fs::path home = UserFolder(UserPlace::Home), data = UserFolder(UserPlace::Data).parent_path();
    // Moves the documents folder to a name that cannot be guessed, so the menu has to read this
    // file to find it.
    write(UserFolder(UserPlace::Config).parent_path() / "user-dirs.dirs", "XDG_DOCUMENTS_DIR=\"$HOME/papers\"\n");
    fs::create_directories(home / "papers");
    write(data / "Thunar/sendto/thunar-sendto-email.desktop",
          "[Desktop Entry]\nType=Application\nName=Post\nExec=true %F\n");
    // Its program does not exist, so this entry must be left out of the menu.
    write(data / "Thunar/sendto/gone.desktop",
          "[Desktop Entry]\nType=Application\nName=Gone\nExec=no-such-program %F\n");
    const fs::path targets = GetSendToFolder();
    fs::create_directories(folder / "box");
    fs::create_directory_symlink(folder / "box", targets / "a box");
    write(targets / ".hidden", "");
    // The menu shows the Name of a launcher and not its file name, hence "B" below. Its program
    // lies in a subfolder, which becomes a submenu.
    write(targets / "b.desktop", "[Desktop Entry]\nType=Application\nName=B\nExec=\"" +
                                     noter(targets / "more/program.sh").string() + "\" --desktop %F\n");
    const std::string file = folder / "in/docs/-a \"1\".txt";
    QMenu menu;
    // Runs at each trigger below, so the clicks test the sending as well as the menu.
    FillSendToMenu(menu, [&](const fs::path& target) { EXPECT_TRUE(SendFilesTo(nullptr, target, {file})); });
    const QList<QAction*> items = menu.actions();
    QStringList texts;
    for (const QAction* item : items) texts += item->text();
    // The fourth text is empty because a separator has none. The subfolder comes first, and
    // .hidden does not appear.
    EXPECT_EQ(texts.first(4).join('|'), "more|a box|B|") << "a line behind the user's own";
    EXPECT_EQ(texts.count("ドキュメント"), 1);
    EXPECT_EQ(texts.count("Post"), 1) << "and not the system's launcher of that name";
    EXPECT_FALSE(texts.contains("Gone"));
    EXPECT_TRUE(texts.last().startsWith("「送る」フォルダを開く"));
    items[texts.indexOf("ドキュメント")]->trigger();
    EXPECT_EQ(read(home / "papers/-a \"1\".txt"), "first");

    // The target is a link to a folder, and the file must land in the folder behind it.
    items[1]->trigger();
    EXPECT_EQ(read(folder / "box/-a \"1\".txt"), "first");
    items[0]->menu()->actions().at(0)->trigger();
    EXPECT_TRUE(wasCalled("first\n"));
    items[2]->trigger();
    // The lines of the submenu's program are still there, and those of the launcher follow them.
    EXPECT_TRUE(wasCalled("first\n--desktop\nfirst\n"));
}

TEST_F(OutsidePrograms, AMailHasItsAttachmentsInEveryMailProgram) {
    const fs::path applications = UserFolder(UserPlace::Data).parent_path() / "applications";
    // Makes the given program the default for mailto links, sends two files through xdg-email and
    // compares the notes. The mail program and xdg-email write into the same file, so the
    // arguments tell which way was taken. Neither attachment exists, so the script notes their
    // paths instead of contents.
    const auto isSent = [&](const std::string& mailer, const std::string& lines) {
        write(applications / (mailer + ".desktop"),
              "[Desktop Entry]\nType=Application\nName=Mail\nExec=\"" + noter(folder / mailer).string() + "\" %u\n");
        write(applications / "mimeapps.list",
              "[Default Applications]\nx-scheme-handler/mailto=" + mailer + ".desktop;\n");
        fs::remove(called);
        return WaitFor([&] {  // GIO hears of the files a little later
                   const auto programs = FindAssociatedProgram("x-scheme-handler/mailto");
                   return !programs.empty() && programs.front().id == mailer + ".desktop";
               }) &&
               SendFilesTo(nullptr, noter(folder / "xdg-email"), {"/a b.zip", "/c, it's %1.zip"}) && wasCalled(lines);
    };
    // The names must arrive unchanged, including the %1, which QString::arg would take for a place
    // to fill.
    EXPECT_TRUE(isSent("post", "--utf8\n--attach\n/a b.zip\n--attach\n/c, it's %1.zip\n"));
    // Commas part the attachments and apostrophes enclose the list, so both have to be encoded
    // inside a name: "c, it's %1.zip" becomes "c%2C%20it%27s%20%251.zip".
    EXPECT_TRUE(isSent("thunderbird", "-compose\nattachment='file:///a%20b.zip,file:///c%2C%20it%27s%20%251.zip'\n"));

    const fs::path launcher = folder / "thunar-sendto-email.desktop";
    write(launcher,
          "[Desktop Entry]\nType=Application\nName=Post\nExec=\"" + noter(folder / "thunar").string() + "\" %F\n");
    fs::remove(called);
    // Thunderbird is still the default from the call before, so the file must go to it directly
    // and not to the launcher's own program.
    EXPECT_TRUE(SendFilesTo(nullptr, launcher, {"/list (1).pdf"}));
    EXPECT_TRUE(wasCalled("-compose\nattachment='file:///list%20%281%29.pdf'\n")) << "the launcher would lose it";

    // As Xfce's own settings leave it.
    const QByteArray usual = qgetenv("PATH");
    // Puts the test folder first, so that a program looked up by its bare name is the script here
    // and not an installed one.
    qputenv("PATH", folder.c_str() + (":" + usual));
    const fs::path choice = ToPath(QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation)) / "xfce4";
    fs::create_directories(choice);
    // The default for mailto will be exo-open, which itself just passes on to the program named
    // here. The arguments must therefore be those for Thunderbird.
    write(choice / "helpers.rc", "# Preferred Applications\nMailReader=thunderbird\n");
    EXPECT_TRUE(isSent("exo-open", "-compose\nattachment='file:///a%20b.zip,file:///c%2C%20it%27s%20%251.zip'\n"));
    // The variable belongs to the whole process and would otherwise reach the tests that follow.
    // The expectation above does not leave the test when it fails, so this line is still reached.
    qputenv("PATH", usual);
}

// KDE's viewer also shows folders, and a packed drawing could be opened as an archive, too.
TEST_F(OutsidePrograms, APackedDrawingOpensInItsViewer) {
    const fs::path applications = UserFolder(UserPlace::Data).parent_path() / "applications";
    script(folder / "viewer", "basename \"$1\" >'" + called.string() + "'");
    write(applications / "mimeinfo.cache",
          "[MIME Cache]\ninode/directory=viewer.desktop;\nimage/svg+xml-compressed=viewer.desktop;\n");
    openBy("viewer.desktop", "image/svg+xml-compressed;inode/directory", folder / "viewer", "Graphics;Viewer;");
    const std::string make =
        "cd '" + folder.string() + "' && echo '<svg/>' | gzip >box.svgz && zip -q cut.zip box.svgz";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "cut.zip"));
    RunItem(document, nullptr, document.current().entries->find("box.svgz"));
    EXPECT_TRUE(wasCalled("box.svgz\n"));
}

// A slicer brings a type of its own for .stl, for which no program is known.
TEST_F(OutsidePrograms, APartOpensInTheProgramOfAnyTypeThatItsEndingHas) {
    const fs::path data = UserFolder(UserPlace::Data).parent_path();
    // Two types claim *.stl. By the ending alone application/sla wins, but the program is
    // registered for model/stl, and only application/sla can also be told by its contents.
    write(data / "mime/packages/slicer.xml",
          "<mime-info xmlns='http://www.freedesktop.org/standards/shared-mime-info'>"
          "<mime-type type='application/sla'><glob pattern='*.stl'/>"
          "<magic><match type='string' value='SLA!' offset='0'/></magic></mime-type>"
          "<mime-type type='model/stl'><glob pattern='*.stl'/></mime-type></mime-info>");
    openBy("slicer.desktop", "model/stl", noter(folder / "slicer"));
    ASSERT_TRUE(WaitFor([] {  // so does Qt of the types
        return QMimeDatabase().mimeTypeForFile("a.stl", QMimeDatabase::MatchExtension).name() == "application/sla";
    }));
    // The contents do not begin with SLA!, so nothing speaks against the type that has a program.
    // The length is passed along because a plain literal would end at the first zero byte.
    write(folder / "hinge.stl", std::string(84, '\0') + "part");
    write(folder / "own.stl", "SLA!");
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && zip -q parts.zip hinge.stl own.stl").c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "parts.zip"));
    ScriptedUser user({ScriptedUser::Answer{Button::Cancel}});
    RunItem(document, nullptr, document.current().entries->find("hinge.stl"));
    // The text after << is evaluated only on failure, when the list has a first element.
    EXPECT_TRUE(user.said.empty()) << FromQString(user.said.front());
    EXPECT_TRUE(wasCalled(std::string(84, '\0') + "part\n"));
    RunItem(document, nullptr, document.current().entries->find("own.stl"));
    // The count covers both files: hinge.stl opened without a question, so the one message belongs
    // to own.stl.
    EXPECT_EQ(user.said.size(), 1U) << "its contents tell that it is of the other type";
}

// Mounted, a stranger's image would lie open to the whole desktop.
TEST_F(OutsidePrograms, ADiscImageIsLookedIntoHereAndNeitherBurntNorMounted) {
    const std::string make =
        "cd '" + folder.string() + "' && genisoimage -quiet -o disc.iso in && zip -q box.zip disc.iso";
    ASSERT_EQ(std::system(make.c_str()), 0);
    ASSERT_TRUE(document.openArchive(folder / "box.zip"));
    std::string opened;
    // The wish to open an image arrives as this signal, and the path is kept for the comparison
    // below.
    QObject::connect(&document, &CKAVORODoc::openWanted, [&](const std::string& path) { opened = path; });
    for (const std::string id : {"burner.desktop", "gnome-disk-image-mounter.desktop"}) {
        // The first program is marked as a burner by its category, while the second has no
        // category and can be told by its id alone.
        openBy(id, "application/x-cd-image", noter(folder / "drive"), id == "burner.desktop" ? "DiscBurning;" : "");
        // Otherwise the path from the first program would let the second round pass.
        opened.clear();
        RunItem(document, nullptr, document.current().entries->find("disc.iso"));
        EXPECT_EQ(fs::path(opened).filename(), "disc.iso") << id;
    }
}

TEST_F(OutsidePrograms, ViewerAndEditorGetEachFileAndEditsComeBack) {
    // Looks in the entries as they are at the time of the call, so nothing found before the
    // write-back is used after it.
    const auto find = [this](const char* path) { return document.current().entries->find(path); };
    WriteProfileString({"Option", "ViewApp"}, "\"" + noter(folder / "my viewer").string() + "\" -p");
    OpenInViewer(document, nullptr, {find("docs/-a \"1\".txt")});
    EXPECT_TRUE(wasCalled("-p\nfirst\n"));

    script(folder / "editor", "echo edited >\"$1\"");
    WriteProfileString({"Editor", "Editor"}, (folder / "editor").native());
    OpenInEditor(document, nullptr, {find("bin"), find("docs/b.txt")});
    TabData& tab = document.current();
    // The editor runs on its own, and writing back before it has saved would find nothing changed.
    ASSERT_TRUE(WaitFor([&] { return read(tab.openedItems.back().file) == "edited\n"; }));
    ScriptedUser user({ScriptedUser::Answer{Button::Yes}});
    WriteBackOpenedItems(document, tab);
    // The edited entry is to be selected once the archive has been loaded again.
    EXPECT_EQ(tab.selectAfterLoad.path, "docs/b.txt");

    fs::create_directories(folder / "box");
    for (const char* entry : {"docs", "bin"}) SendToTarget(document, nullptr, {find(entry)}, folder / "box");
    // The permissions set when the script was written have to survive packing, the write-back and
    // the extraction.
    EXPECT_EQ(fs::status(folder / "box/bin/helper").permissions(), fs::perms::owner_all);
    // An empty list of entries stands for the archive itself, which arrives as box/a.zip.
    SendToTarget(document, nullptr, {}, folder / "box");
    // This copy came out of the archive after the write-back, so it proves that the edit was
    // really packed.
    EXPECT_EQ(read(folder / "box/docs/b.txt"), "edited\n");
    EXPECT_EQ(read(folder / "box/a.zip"), read(folder / "a.zip"));
}

// A letter is sent, and a disc written, when the archive may have been closed already.
TEST_F(OutsidePrograms, AnArchiveFromInsideAnotherOutlivesItsTabWhereAProgramHasGotIt) {
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && zip -q outer.zip a.zip").c_str()), 0);
    WriteProfileString({"Option", "DvdWrittingApp"}, noter(folder / "burn").string());
    // Pairs a way of handing on the inner archive with whether its extracted copy must survive.
    // The first case hands it to nobody and shows that the copy is normally removed.
    const std::pair<std::function<void(const std::string&)>, bool> cases[] = {
        {[](const std::string&) {}, false},
        {[](const std::string& inner) { WriteDiscImage(nullptr, inner); }, true},
        {[&](const std::string&) { SendToTarget(document, nullptr, {}, folder / "burn"); }, true},
    };
    for (const auto& [hand, stays] : cases) {
        ASSERT_TRUE(document.openArchive(folder / "outer.zip"));
        // Extracts a.zip to a temporary copy that belongs to the outer archive's tab and is then
        // opened in a tab of its own.
        const std::string inner = OpenedCopies(document, {document.current().entries->find("a.zip")}).at(0);
        TabData& tab = document.addTab();
        document.selectTab(tab);
        ASSERT_TRUE(document.openArchive(inner));
        hand(inner);
        EXPECT_TRUE(document.closeOtherTabs(nullptr));
        EXPECT_EQ(fs::exists(inner), stays);
    }
}

TEST_F(OutsidePrograms, AnArchiveThatAProgramHasGotOutlivesTheOneAroundIt) {
    ASSERT_EQ(std::system(("cd '" + folder.string() + "' && zip -q outer.zip a.zip").c_str()), 0);
    WriteProfileString({"Option", "DvdWrittingApp"}, noter(folder / "burn").string());
    ASSERT_TRUE(document.openArchive(folder / "outer.zip"));
    // This reference is used again after addTab, so adding a tab must not move the existing ones
    // in memory.
    TabData& outer = document.current();
    const std::string inner = OpenedCopies(document, {outer.entries->find("a.zip")}).at(0);
    TabData& tab = document.addTab();
    document.selectTab(tab);
    ASSERT_TRUE(document.openArchive(inner));
    WriteDiscImage(nullptr, inner);
    // Closing the outer tab would normally remove the files extracted from it, but here one is
    // open in another tab and has also been given to the disc writer.
    EXPECT_TRUE(document.closeTab(outer));
    EXPECT_TRUE(fs::exists(inner));
    // The tab goes on with another copy, so later changes cannot alter the file that the writer
    // may still be reading.
    EXPECT_NE(tab.path, inner) << "what is changed from now on waits to be saved";
    EXPECT_EQ(read(tab.path), read(folder / "a.zip"));
}

TEST_F(OutsidePrograms, ALinkedArchiveIsSentAsAFile) {
    // The target is relative. Copied as a link into box, it would point to box/a.zip, which does
    // not exist.
    fs::create_symlink("a.zip", folder / "link.zip");
    fs::create_directories(folder / "box");
    ASSERT_TRUE(document.openArchive(folder / "link.zip"));
    SendToTarget(document, nullptr, {}, folder / "box");
    EXPECT_FALSE(fs::is_symlink(folder / "box/link.zip"));
    EXPECT_TRUE(read(folder / "box/link.zip") == read(folder / "a.zip"));
}
