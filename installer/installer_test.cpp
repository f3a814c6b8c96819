#include <fcntl.h>
#include <sys/syscall.h>

#include "common/base/descriptor.h"
#include "common/desktop/default_programs.h"
#include "common/files/laid_folder.h"
#include "common/testing/refused_call.h"
#include "installer/command_line.h"
#include "installer/core/installation.h"
#include "installer/core/product_files.h"
#include "installer/testing/home_test.h"

namespace fs = std::filesystem;

namespace {

constexpr char install[] = "\"$PACKAGE\"/install /silent";
// The first y agrees to the removal, the second to deleting the user data. The path is relative to
// the home folder, in which the scripts run.
constexpr char uninstall[] = "printf 'y\\ny\\n' | .local/lib/kavoro/install /d";

class InstallerRun : public HomeTest {
protected:
    InstallerRun() { makeSmallPackage(); }

    // Prints the script and its whole output if the words are missing, since the assertion itself
    // would show only a false.
    bool says(const std::string& script, const std::string& words) const {
        const std::string output = shell(script).output;
        if (output.find(words) == output.npos) std::cerr << script << ": " << output;
        return output.find(words) != output.npos;
    }
    // The first line of gio ends in the name of the launcher, and what follows the last space is
    // returned with its line break. That is why the expected values end in one. The C locale keeps
    // the wording of the line fixed.
    std::string defaultOf(const std::string& type) const {
        const std::string line = shell("LC_ALL=C gio mime " + type + " | head -1").output;
        return line.substr(line.rfind(' ') + 1);
    }
    // Sets up a rival program that is already the default for zip. The list has comments, spaces
    // around an equals sign and no final line break, all of which must survive an installation and
    // its removal.
    void addForeignProgram() const {
        write(home / ".local/share/applications/other.desktop",
              "[Desktop Entry]\nType=Application\nName=Other\nExec=true "
              "%f\nMimeType=application/zip;application/x-cd-image;\n");
        write(home / "dotfiles/mimeapps.list",
              "# mine\n[Added Associations]\napplication/zip=other.desktop;\n\n[Default Applications]\n"
              "# the other one is faster\napplication/zip = other.desktop\ntext/plain=other.desktop;");
        // The list is reached through a relative link, as with a managed collection of settings.
        // Replacing the link by a plain file would show in the snapshot.
        fs::create_directories(home / ".config");
        fs::create_symlink("../dotfiles/mimeapps.list", home / ".config/mimeapps.list");
    }
};

TEST(InstallerCommandLine, TheFirstSwitchThatMatchesDecides) {
    using enum InstallerJob;
    // The fields are job, on, silent and openExtract. /q counts only after /silent, so the reverse
    // order leaves openExtract false; after the colon of /shext a 1 switches on even with more
    // behind it, and nothing at all switches off. Capitals are accepted for the one-letter
    // switches, not for the long ones.
    const std::pair<std::vector<std::string>, InstallerRequest> cases[] = {
        {{}, {Install}},
        {{"/S"}, {Associations}},
        {{"/C"}, {ShellSettings}},
        {{"/D"}, {Uninstall}},
        {{"/shext:1x", "/silent"}, {ShellExt, true, true}},
        {{"/shext:"}, {ShellExt, false, true}},
        {{"/commands:1"}, {FixedCommands, true, true}},
        {{"/silent", "/q"}, {Install, false, true, true}},
        {{"/q", "/silent"}, {Install, false, true, false}},
        {{"--help"}, {Help}},
        {{"/d", "/silent"}, {Unknown}},
        {{"/silent", "/D"}, {Unknown}},
        {{"/SILENT"}, {Unknown}},
        {{"/SHEXT:1"}, {Unknown}},
        {{"/s", "more"}, {Unknown}},
    };
    for (const auto& [arguments, request] : cases)
        EXPECT_EQ(ReadInstallerArguments(arguments), request) << testing::PrintToString(arguments);
    // The mark of an update package may be in capitals and on a folder further up, but a last
    // folder with a tilde name of its own is refused.
    EXPECT_TRUE(IsUpdatePackageFolder("/c/~KAVx12/bin"));
    EXPECT_FALSE(IsUpdatePackageFolder("/c/~kavo12/~other"));
}

TEST(ProductFiles, TheTableNamesEverythingThatIsBuilt) {
    std::set<fs::path> built;
    for (const auto& entry : fs::recursive_directory_iterator(KAVORO_BIN)) {
        if (!entry.is_directory()) built.insert(entry.path().lexically_relative(KAVORO_BIN));
    }
    // Erasing a name that was not built does nothing, so this finds built files that the table
    // lacks, not table entries that were never built.
    for (const fs::path& name : ProductFilesIn(KAVORO_BIN)) built.erase(name);
    EXPECT_EQ(built, std::set<fs::path>());
}

TEST_F(InstallerRun, TerminalsAndScriptsOfNautilusFindTheInstalledPrograms) {
    // The small package's kavoro notes its arguments in "started", one per line. With a copy of it
    // as kavshell, the test can see what the Nautilus script passes on.
    fs::remove(package / "kavshell");
    fs::copy(package / "kavoro", package / "kavshell");
    ASSERT_TRUE(says(install, "完了"));
    // With the package gone, only the installed copies can answer.
    fs::remove_all(package);
    shell(".local/bin/kavoro 'a b'");
    EXPECT_EQ(read(folder / "started"), "a b\n");
    shell(".local/share/nautilus/scripts/Kavoro/即時解凍 'a b'");
    EXPECT_EQ(read(folder / "started"), "command\nQ\n--\na b\n");
}

// Who double-clicks sees nothing of what the loader writes.
TEST_F(InstallerRun, SetupShowsWhyTheInstallerCannotStart) {
    fs::copy(fs::path(KAVORO_BIN) / "setup", package);
    write(package / "zenity", "#!/bin/sh\necho \"$@\" >shown\n");
    fs::permissions(package / "zenity", fs::perms::owner_all);
    // With SIGCHLD ignored, the kernel discards the exit status of children. Setup has to obtain
    // the installer's code even when it is started in that state.
    const std::string start = "PATH=\"$PACKAGE:$PATH\" env --ignore-signal=CHLD \"$PACKAGE\"/setup --help";
    EXPECT_EQ(shell(start).exitCode, 0);
    EXPECT_FALSE(fs::exists(home / "shown"));
    // 127 is the code with which the loader gives up when a library is missing. Setup must pass it
    // on and show a message that names kavoro.txt.
    write(package / "install", "#!/bin/sh\nexit 127\n");
    EXPECT_EQ(shell(start).exitCode, 127);
    EXPECT_NE(read(home / "shown").find("kavoro.txt"), std::string::npos);
}

TEST_F(InstallerRun, ArchivesOpenWithKavoroAndRemovalGivesEverythingBack) {
    addForeignProgram();
    fs::create_directory(home / "Desktop");
    const auto before = snapshot();
    ASSERT_TRUE(says(install, "インストールを完了しました。"));

    EXPECT_EQ(defaultOf("application/zip"), "kavoro.desktop\n");
    EXPECT_EQ(defaultOf("application/x-compressed-tar"), "kavoro.desktop\n");
    // Disc images are not taken by default: the other program stays their default, and Kavoro is
    // only offered beside it.
    EXPECT_EQ(defaultOf("application/x-cd-image"), "other.desktop\n");
    EXPECT_TRUE(says("gio mime application/x-cd-image", "kavoro.desktop")) << "open with";
    const ConsoleResult validated =
        shell("desktop-file-validate .local/share/{applications,Thunar/sendto}/*.desktop Desktop/*.desktop");
    EXPECT_EQ(validated.exitCode, 0) << validated.output;
    EXPECT_TRUE(says("cat .local/share/mime/application/x-7z-compressed.xml", "<comment xml:lang=\"ja\">"));
    // The type is known only through the description that the installation adds, so opening this
    // file tests that description and the launcher together.
    write(home / "a b.dgc", "a type that the system does not know");
    shell("gio open 'a b.dgc'");
    // gio returns without waiting for the program, hence the polling.
    ASSERT_TRUE(eventually([&] { return fs::exists(folder / "started"); }));
    EXPECT_EQ(read(folder / "started"), (home / "a b.dgc\n").native());
    // These two come from the test and the desktop library, not from the installer, and would make
    // the snapshots differ.
    fs::remove(home / "a b.dgc");
    fs::remove(home / ".local/share/recently-used.xbel");

    ASSERT_TRUE(says(uninstall, "アンインストールしました"));
    EXPECT_EQ(snapshot(), before);
}

TEST_F(InstallerRun, AHomeFolderThatMovedCanBeGivenANewInstallationAndBeRidOfIt) {
    const auto before = snapshot();
    ASSERT_TRUE(says(install, "完了"));
    // The absolute paths of the first installation now lead nowhere. The second silent run must
    // not be refused as already installed, and the removal must clear away what both runs wrote.
    fs::rename(home, folder / "moved");
    home = folder / "moved";
    ASSERT_TRUE(says(install, "完了"));
    shell(".local/bin/kavoro 'a b'");
    EXPECT_EQ(read(folder / "started"), "a b\n");
    ASSERT_TRUE(says(uninstall, "アンインストールしました"));
    EXPECT_EQ(snapshot(), before);
}

TEST_F(InstallerRun, TheExitCodeTellsScriptsWhatCameOfIt) {
    // The calls build on each other: the same install gives 1 while writing fails, then 0, then 1
    // because it is already installed. With XFSZ ignored, exceeding the limit makes a write fail
    // instead of killing the process, so the installer lives to report it. /c gives 1 because
    // there is no display.
    const std::pair<std::string, int> calls[] = {
        {"ulimit -f 1; trap '' XFSZ; " + std::string(install), 1},
        {"\"$PACKAGE\"/install /shext:1", 1},
        {install, 0},
        {install, 1},
        {"\"$PACKAGE\"/install /other", 2},
        {"\"$PACKAGE\"/install /c", 1},
        {".local/lib/kavoro/install /shext:0", 0},
        {"echo n | .local/lib/kavoro/install /d", 1},
        {uninstall, 0},
    };
    for (const auto& [script, code] : calls) EXPECT_EQ(shell(script).exitCode, code) << script;
}

TEST_F(InstallerRun, RemovalKeepsWhatIsNotOursOrNotAskedFor) {
    // The foreign type is already built into the MIME database, so removal has to renew that
    // database and not delete it.
    write(home / ".local/share/mime/packages/other.xml",
          "<mime-info xmlns='http://www.freedesktop.org/standards/shared-mime-info'>"
          "<mime-type type='text/x-other'><glob pattern='*.other'/></mime-type></mime-info>");
    shell("update-mime-database .local/share/mime");
    // This stands exactly where the installation puts its own link, and has to be left alone.
    write(home / ".local/bin/kavoro", "the user's own script");
    const auto before = snapshot();
    ASSERT_TRUE(says(install, "完了"));
    write(installed / "notes.txt", "mine");
    write(home / ".local/share/kavoro/password.dat", "kept");
    // After a no, the listing must still show a product file.
    ASSERT_TRUE(says("printf 'n\\n' | .local/lib/kavoro/install /d; ls .local/lib/kavoro", "zelbor.so"));
    ASSERT_TRUE(says("printf 'y\\nn\\n' | .local/lib/kavoro/install /d", "アンインストールしました"));

    // Lists what is left under each folder's heading on one line. The side files of SQLite are
    // ignored, because whether they exist depends on when the database was last closed.
    EXPECT_EQ(shell("ls -I '*-shm' -I '*-wal' .local/lib/kavoro .local/share/kavoro .config/kavoro |"
                    " grep -v ^$ | tr '\\n' ' '")
                  .output,
              ".config/kavoro: settings.sqlite .local/lib/kavoro: notes.txt .local/share/kavoro: password.dat ");
    // Takes away what was rightly kept, so that anything else left behind shows in the comparison.
    shell("rm -r .local/lib .local/share/kavoro .config");
    EXPECT_EQ(snapshot(), before);
}

TEST_F(InstallerRun, RemovalTellsOfAProgramThatItDoesNotKnow) {
    // The record of this installation lies in another data folder. A removal with the usual one
    // finds no record and must leave the program and say so; with the same variable set, it
    // removes it.
    ASSERT_TRUE(says("XDG_DATA_HOME=$HOME/elsewhere " + std::string(install), "完了"));
    EXPECT_TRUE(says(uninstall, "記録にないため残しました。\n" + installed.native()));
    EXPECT_FALSE(says("export XDG_DATA_HOME=$HOME/elsewhere; " + std::string(uninstall), "残しました"));
    EXPECT_FALSE(fs::exists(installed));
}

TEST_F(InstallerRun, RemovalBringsUnsavedWorkToSafety) {
    ASSERT_TRUE(says(install, "完了"));
    const fs::path left = home / ".cache/kavoro/work/gone", rescued = home / ".local/share/kavoro/rescued";
    const LaidFolder opened(left / "opened-1/item1");
    write(opened.path / "report.txt", "as in the archive");
    std::error_code trouble;
    // Notes the state of the file as extracted. The write that follows makes it differ from the
    // note, which marks it as unsaved work.
    opened.note({}, LaidFolder::Contents::Plain, trouble);
    write(opened.path / "report.txt", "saved by an editor after the end of the program");
    write(left / "new-2/new.zip", "an archive without a place");
    // A plain file where the rescue folder should be makes the rescue impossible. The removal must
    // then fail and leave the work in its place.
    write(home / ".local/share/kavoro/rescued", "no folder");
    const fs::path script = home / ".local/share/kavoro/SendTo/to the server.sh";
    write(script, "the user's own");
    const fs::path exported = home / ".local/share/kavoro/password20261228.txt.zip";
    write(exported, "all that opens the user's archives");
    EXPECT_EQ(shell(uninstall).exitCode, 1) << "there is no safe place";
    EXPECT_TRUE(fs::exists(left / "new-2/new.zip"));
    fs::remove(rescued);

    // The same removal succeeds once the obstacle is gone. The user's script and the exported
    // passwords stay although deletion of the user data was agreed to.
    EXPECT_TRUE(says(uninstall, rescued));
    EXPECT_EQ(read(rescued / "report.txt"), "saved by an editor after the end of the program");
    EXPECT_EQ(read(rescued / "new.zip"), "an archive without a place");
    EXPECT_EQ(read(script), "the user's own");
    EXPECT_TRUE(fs::exists(exported));
    EXPECT_FALSE(fs::exists(home / ".cache/kavoro"));
    EXPECT_FALSE(fs::exists(home / ".config/kavoro"));
}

// While the desktop's databases are renewed, which takes some seconds with many programs.
TEST_F(InstallerRun, RemovalAlsoRescuesWhatIsSavedMeanwhile) {
    write(home / ".local/share/applications/mimeinfo.cache", "[MIME Cache]\n");
    ASSERT_TRUE(says(install, "完了"));
    const LaidFolder opened(home / ".cache/kavoro/work/gone/opened-1/item1");
    write(opened.path / "report.txt", "as in the archive");
    std::error_code trouble;
    opened.note({}, LaidFolder::Contents::Plain, trouble);
    // Stands in for the desktop's tool and saves into the opened entry in the middle of the
    // removal. A rescue done only before that call would keep the older text.
    write(folder / "tools/update-desktop-database",
          "#!/bin/sh\necho saved >~/.cache/kavoro/work/gone/opened-1/item1/report.txt\n");
    fs::permissions(folder / "tools/update-desktop-database", fs::perms::owner_all);
    const fs::path rescued = home / ".local/share/kavoro/rescued";
    EXPECT_TRUE(says("export PATH=$PWD/../tools:$PATH; " + std::string(uninstall), rescued));
    EXPECT_EQ(read(rescued / "report.txt"), "saved\n");
}

// What it saves would lie in the cache, and nobody would bring it back into the archive.
TEST_F(InstallerRun, RemovalTellsWhichProgramsStillShowEntries) {
    ASSERT_TRUE(says(install, "完了"));
    write(home / ".cache/kavoro/work/stillshown/opened-1/item1/report.txt", "as in the archive");
    // The pattern keeps the path out of the shell's own command line, by which that would be found, too.
    const std::string editor = "tail -f .cache/kavoro/work/stillshown/*/item1/report.txt >/dev/null & ";
    // Waits until tail has the file open; otherwise the removal could look for users of the entry
    // too early and find none.
    const std::string isOpen = "until ls -l /proc/$!/fd | grep -q report; do sleep 0.1; done; ";
    EXPECT_TRUE(says(editor + isOpen + uninstall + "; kill $!", "別の場所に保存してください。\ntail"));
}

TEST_F(InstallerRun, AFullHomeCanBeRidOfTheProgram) {
    // Needs a user and mount namespace of its own, which some systems and containers forbid.
    if (shell("unshare -rm true").exitCode != 0) GTEST_SKIP() << "no disk can be mounted here";
    // Mounts a small file system over the home, installs, and fills the rest until cat fails; the
    // exclamation mark turns that expected failure into success. The removal then has to manage
    // without free space.
    write(home / "../full.sh", "mount -t tmpfs -o size=20m none ~ && cd ~ && " + std::string(install) +
                                   " && ! cat /dev/zero >full 2>&1; " + uninstall + "; ls .local/lib");
    const std::string output = shell("unshare -rm bash ../full.sh").output;
    EXPECT_NE(output.find("アンインストールしました"), output.npos) << output;
    // The message alone would not prove it: the listing of .local/lib must no longer name the
    // folder.
    EXPECT_EQ(output.find("\nkavoro\n"), output.npos) << output;
}

TEST_F(InstallerRun, OnlyAnUpdatePackageReplacesAnInstallation) {
    fs::create_directory(home / "Desktop");
    ASSERT_TRUE(says(install, "完了"));
    write(package / "zelbor.so", "new");
    fs::remove(package / "help/index.htm");
    EXPECT_TRUE(says(install, "既にKavoroがインストールされています。"));
    // Files of the small package contain their own name, so the name as content means the former
    // version and "new" the later one.
    EXPECT_EQ(read(installed / "zelbor.so"), "zelbor.so");

    const fs::path edited = home / ".local/share/Thunar/sendto/kavoro.desktop";
    // An edited entry and a deleted shortcut are decisions of the user, which an update must
    // neither overwrite nor undo.
    write(edited, "edited");
    fs::remove(home / "Desktop/kavoro.desktop");
    // The new folder name is what turns the same package into an update package.
    fs::rename(package, folder / "~kavo123456");
    package = folder / "~kavo123456";
    // A program that runs cannot be overwritten, only replaced.
    EXPECT_TRUE(
        says("cp /bin/sleep .local/lib/kavoro/kavshell; chmod +x .local/lib/kavoro/kavshell; "
             ".local/lib/kavoro/kavshell 100 & " +
                 std::string(install) + "; kill $!",
             "アップデート成功！"));
    EXPECT_EQ(read(installed / "zelbor.so"), "new");
    EXPECT_EQ(read(installed / "kavshell"), "kavshell");
    // Its only file was taken out of the package, so the update has to remove the file and the
    // folder that it leaves empty.
    EXPECT_FALSE(fs::exists(installed / "help"));
    EXPECT_EQ(read(edited), "edited");
    EXPECT_FALSE(fs::exists(home / "Desktop/kavoro.desktop"));
    EXPECT_EQ(defaultOf("application/zip"), "kavoro.desktop\n");
}

// A limit on the size of files kills it while it copies; a tool that it waits for, between its files and the defaults.
TEST_F(InstallerRun, ARunThatWasKilledIsFinishedByTheNextOne) {
    addForeignProgram();
    const auto before = snapshot();
    // The parent of this script is the installer, which is thus killed without a chance to tidy
    // up.
    write(folder / "tools/update-desktop-database", "#!/bin/sh\nkill -9 $PPID\n");
    fs::permissions(folder / "tools/update-desktop-database", fs::perms::owner_all);
    // XFSZ keeps its default action here, so crossing the limit kills the installer during the
    // copy. No core file is wanted, as it would disturb the snapshot.
    for (const std::string killer : {"ulimit -c 0 -f 200; ", "PATH=$PWD/../tools:$PATH; "}) {
        ASSERT_NE(shell(killer + install).exitCode, 0) << killer;
        // The half-finished run must not count as an installation, or this silent one would be
        // refused.
        ASSERT_TRUE(says(install, "完了")) << killer;
        EXPECT_EQ(defaultOf("application/zip"), "kavoro.desktop\n");
        ASSERT_TRUE(says(uninstall, "アンインストールしました"));
        EXPECT_EQ(snapshot(), before) << killer;
    }
}

TEST_F(InstallerRun, ACopyThatFailsLeavesTheFormerProgramWhole) {
    ASSERT_TRUE(says(install, "完了"));
    write(package / "zelbor.so", "new");
    fs::rename(package, folder / "~kavo123456");
    package = folder / "~kavo123456";
    // Here XFSZ is ignored, so the copy fails with an error that the installer can handle. The old
    // file must keep its content, and no hidden temporary file may remain.
    EXPECT_TRUE(says("trap '' XFSZ; ulimit -f 200; " + std::string(install), "コピーできません"));
    EXPECT_EQ(read(installed / "zelbor.so"), "zelbor.so");
    EXPECT_EQ(shell("find .local/lib -name '.*'").output, "");
}

TEST(Installation, AListOfProgramsThatCannotBeReadStays) {
    constexpr unsigned large = 8191;
    const std::string list = "[Default Applications]\ntext/plain=other.desktop;\n#" + std::string(large, '-');
    const std::string path = DefaultProgramsPath();
    std::ofstream(path) << list;
    Installation installation;
    InstallChoices choices = LoadInstallerState();
    choices.kinds = {"zip"};
    // If a failed read were taken for an empty list, the user's other defaults would be lost when
    // the list is written back. The call has to report trouble, and the file must stay the same
    // byte for byte.
    RunWithRefusedCall(
        SYS_read, EIO, [&] { EXPECT_TRUE(installation.ApplyAssociations(choices)) << "no word of it"; }, large);
    // Compared inside EXPECT_TRUE, so that a failure does not print thousands of characters.
    EXPECT_TRUE(ContentsOf(path) == list);
}

TEST_F(InstallerRun, MenusAndFixedCommandsAreSwitchedApart) {
    // With /q the launcher that extracts at once becomes the default in place of the ordinary one.
    ASSERT_TRUE(says(std::string(install) + " /q", "完了"));
    EXPECT_EQ(defaultOf("application/zip"), "kavoro-extract.desktop\n");
    // Dolphin's files, and those on Plasma's desktop.
    EXPECT_EQ(shell("grep -h X-KDE-Protocols= .local/share/kio/servicemenus/* | uniq").output,
              "X-KDE-Protocols=file,desktop\n");
    // Makes one request, then lists the names of the menu entries in a fixed order. The state
    // carries over from one request to the next.
    const auto menus = [&](const std::string& request) {
        return shell(".local/lib/kavoro/install " + request +
                     "; ls .local/share/{kio/servicemenus,Thunar/sendto} | "
                     "grep -o 'kavoro-[a-z]*\\|Kavoro[A-Z]' | LC_ALL=C sort | tr '\\n' ' '")
            .output;
    };
    // Switching off the menus leaves the fixed commands, and switching those off leaves only the
    // search entry. Switching the menus on again must not bring the fixed commands back.
    EXPECT_EQ(menus("/shext:0"), "kavoro-commands kavoro-find ");
    EXPECT_EQ(menus("/commands:0"), "kavoro-find ");
    EXPECT_EQ(menus("/shext:1"), "KavoroC KavoroD KavoroE kavoro-find kavoro-menu ");
    // None of these switches may touch the associations.
    EXPECT_EQ(defaultOf("application/zip"), "kavoro-extract.desktop\n");
}

TEST_F(InstallerRun, TellsWhatItCannotDo) {
    {
        fs::create_directory(runtime / "kavoro");
        // Holds the lock from the test's own process. The block ends before the next script, which
        // closes the descriptor and frees the lock.
        const Descriptor lock(open((runtime / "kavoro/install.lock").c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        ASSERT_EQ(lockf(lock.get(), F_TLOCK, 0), 0);
        EXPECT_TRUE(says(install, "インストーラは起動中です。"));
    }
    // In the Exec line of a launcher a percent sign introduces a field code, so a program folder
    // below such a home is refused.
    EXPECT_TRUE(says("mkdir ../100% && HOME=$PWD/../100% " + std::string(install), "名前に % や"));
    if (shell("unshare -rm true").exitCode == 0) {
        // On a file system mounted with noexec the files could be copied but never started, and
        // the installer has to notice that.
        const std::string noPrograms = "mount -t tmpfs -o noexec none ~ && exec \"$PACKAGE/install\" /silent";
        EXPECT_TRUE(says("unshare -rm bash -c '" + noPrograms + "'", "実行できない設定"));
    }
    // Only root can give a folder to another user, which the refusal needs. An installation into
    // root's own home goes through with a note, and is removed again for the steps below.
    if (getuid() == 0) {
        const std::string inHomeOfUser = "mkdir ../user && chown 1 ../user && HOME=$PWD/../user ";
        EXPECT_TRUE(says(inHomeOfUser + install, "sudo を付けず"));
        EXPECT_TRUE(says(install, "root 用に"));
        EXPECT_EQ(shell(uninstall).exitCode, 0);
    }
    // A file of the same name that the installer did not put there must stop the installation
    // instead of being overwritten.
    write(installed / "install", "another program");
    EXPECT_TRUE(says(install, "同じ名前の別のファイル"));
    fs::remove_all(installed);

    addForeignProgram();
    // A list named after the desktop takes precedence over the general one. The installation
    // succeeds, but zip still opens with the other program, and the closing message has to say so.
    write(home / ".config/gnome-mimeapps.list", "[Default Applications]\napplication/zip=other.desktop\n");
    EXPECT_TRUE(says("XDG_CURRENT_DESKTOP=GNOME " + std::string(install), "別のプログラムで開かれます: zip\n"));
}

}  // namespace
