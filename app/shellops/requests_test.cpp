// The requests as a file manager sends them, with a user before the windows, and as a script does.

#include "app/shellops/requests.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <QComboBox>
#include <algorithm>
#include <fstream>
#include <random>
#include <thread>

#include "app/archiver/arc.h"
#include "app/core/scripted_user.h"
#include "app/dialogs/archive_name.h"
#include "app/operations/zip_encryption.h"
#include "app/widgets/long_text.h"
#include "common/archives/stored_source.h"
#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/copy_origin.h"
#include "common/files/laid_folder.h"
#include "common/files/list_file.h"
#include "common/files/opened_folders.h"
#include "common/files/run_folders.h"
#include "common/files/sqlite_files.h"
#include "common/files/wide_text.h"
#include "common/files/work_folders.h"
#include "common/instances/instances.h"
#include "common/look/message_box.h"
#include "common/process/process.h"
#include "common/settings/profile.h"
#include "common/testing/folder_test.h"
#include "engine/dialogs/control_numbers.h"

namespace fs = std::filesystem;

namespace {

using Names = std::vector<std::string>;
using Answers = std::deque<ScriptedUser::Answer>;

// Each test begins with four files and the empty folder "out" in a folder that is also the current
// one, so relative names mean the same in requests and in checks. withWindows and logOf run a
// request inside this process, where a scripted user can answer; asScript starts the real program
// without a display.
class Requests : public FolderTest {
protected:
    Requests() {
        // Each file contains its own name, so that a test can see from the contents which one was
        // stored or extracted.
        for (const char* name : {"notes.txt", "README.TXT", "x.doc", "pics/a.png"}) write(folder / name, name);
        fs::create_directory(folder / "out");
        fs::current_path(folder);
        WriteProfileInt({"Option", "ExplorfromExt"}, 0);
        // Sources of -m are deleted for good, so that the tests leave nothing in the trash. The
        // tests about the trash set it to 1.
        WriteProfileInt({"ShellExt", "MoveToRecycled"}, 0);
    }
    ~Requests() override {
        // The current folder is left first, because the base class is destroyed after this. The
        // sections are emptied so that no test sees the settings of another.
        fs::current_path(fs::temp_directory_path());
        for (const char* section : {"Option", "ShellExt", "Folders", "Tar32"}) DeleteProfileSection(section);
    }

    // The user must live as long as the request runs. What he was told and the archives left for
    // the main window are copied out before he goes; the exit code is all that is returned.
    int withWindows(const Names& arguments, Answers answers = {}) {
        const ScriptedUser user(std::move(answers));
        const RequestAnswer answer = RunRequests(arguments);
        said = user.said;
        opened = answer.start.archives;
        return answer.exitCode;
    }
    // Closes every question, and gives the text of the log that comes last.
    QString logOf(const Names& arguments) {
        // Modal dialogs run event loops of their own, so the timer looks into them every
        // millisecond. The text is overwritten by each log that appears, and so the last one
        // remains.
        QString text;
        QTimer reader;
        QObject::connect(&reader, &QTimer::timeout, [&] {
            QWidget* window = QApplication::activeModalWidget();
            if (const auto* log = window ? window->findChild<LongText*>() : nullptr) text = log->text();
            // The progress window is no question, and stays open so that the work can go on.
            if (window && !window->inherits("ProgressDialog")) window->close();
        });
        reader.start(1);
        // Only for requests that must fail; one that succeeds fails the test here.
        EXPECT_EQ(RunRequests(arguments).exitCode, exitFailed);
        return text;
    }
    int asScript(Names arguments, const std::string& input = {}) {
        // The working folder is set by tool, so names are relative to `folder` here, too.
        arguments.insert(arguments.begin(), GetProgramFolder() / "kavoro");
        return tool(arguments, input);
    }
    int tool(const Names& arguments, const std::string& input = {}) {
        std::error_code trouble;
        // Empty display variables make the program find no display. The output includes standard
        // error: the tests find in `printed` what refuse writes there.
        const ConsoleResult result = RunConsoleTool(
            arguments, {.folder = folder, .input = input, .environment = {{"DISPLAY", ""}, {"WAYLAND_DISPLAY", ""}}},
            trouble);
        printed = result.output;
        return result.exitCode;
    }
    // A folder is listed in no fixed order, so the names are sorted. They are compared by bytes,
    // which puts "README.TXT" before "notes.txt".
    static Names namesIn(const fs::path& place) {
        Names names;
        for (const fs::directory_entry& item : fs::directory_iterator(place)) names.push_back(item.path().filename());
        std::ranges::sort(names);
        return names;
    }
    // Reads the archive with another program, so that an error in writing is not hidden by the
    // same error in reading. It overwrites `printed`: messages of a request must be checked before
    // this is called.
    std::string entriesOf(const std::string& archive) {
        tool({"bsdtar", "tf", archive});
        return printed;
    }

    // What the last call of withWindows left; `printed` belongs to the last call of tool.
    std::vector<QString> said;
    Names opened;
    std::string printed;
};

}  // namespace

// CharLower decides the case of the ending: 0 gives "LZH", 1 gives "7z" even for README.TXT, and
// -1 follows the item, so that README.TXT gives ".ZIP" and notes.txt gives ".zip". An ending that
// is not replaced stays in the name, as in "x.doc.zip", and /ext keeps it for "notes.txt.gz", too.
TEST_F(Requests, NewArchivesAreNamedAfterTheirItems) {
    const struct {
        Names arguments;
        int charLower;
        Names made;
    } cases[] = {
        {{"-c-", "out", "notes.txt", "x.doc", "pics/", "README.TXT"},
         -1,
         {"README.ZIP", "notes.zip", "pics.zip", "x.doc.zip"}},
        {{"-c-", "/A:8", "out", "notes.txt", "pics", "/ext"}, -1, {"notes.txt.gz", "pics.tgz"}},
        {{"-a", "/h", "out", "notes.txt", "pics"}, -1, {"notes.tgz"}},  // the format of the run before
        {{"-a", "/h", "/A:22", "/point:5:5", "--", "out", "README.TXT"}, 1, {"README.7z"}},
        {{"/a", "/A:0", "/h", "out", "pics"}, 0, {"pics.LZH"}},
        {{"-a", "/h", "/A:15", "out", "pics"}, -1, {}},
        {{"-a", "/h", "/A:7", "/P", "out", "pics"}, -1, {}},  // it would not be encrypted
    };
    // The order of the cases matters, since the third one names no format. It takes that of the
    // second, where /A:8 made a .tgz of a folder.
    for (const auto& one : cases) {
        WriteProfileInt({"ShellExt", "CharLower"}, one.charLower);
        // A case that lists no archives must fail, tell the user exactly once and leave nothing
        // behind.
        EXPECT_EQ(withWindows(one.arguments) == exitDone, !one.made.empty()) << testing::PrintToString(one.arguments);
        EXPECT_EQ(namesIn("out"), one.made);
        EXPECT_EQ(said.size(), one.made.empty() ? 1u : 0u);
        std::error_code ignored;
        RemoveFolderTree("out", true, ignored);
    }
}

// The dialog is accepted as it stands. The name comes from the first item, notes.txt, although a
// folder is packed with it, and the ending from /A:2.
TEST_F(Requests, TheDialogProposesTheNameThatTheMenuHasPromised) {
    EXPECT_EQ(withWindows({"-a", "/h", "/ct", "/A:2", "out", "notes.txt", "pics"}, {{Button::Ok}}), exitDone);
    EXPECT_EQ(namesIn("out"), Names{"notes.zip"});
}

// 20,000 letters are no database, so the settings begin anew and the old file is put aside as
// "settings.sqlite.damaged". Both runs tell of it, as long as that file lies there; once it is
// removed the third run is silent. The line break behind the path shows that it ends its line,
// ready to be copied.
TEST_F(Requests, AScriptHearsThatTheUsersPatternsAreGone) {
    const fs::path config = folder / "config/kavoro", damaged = config / "settings.sqlite.damaged";
    write(config / "settings.sqlite", std::string(20'000, 'x'));
    const std::string run = "XDG_CONFIG_HOME=$PWD/config '" + (GetProgramFolder() / "kavoro").string() + "' -a a.zip ";
    for (const char* file : {"notes.txt", "x.doc"}) {
        EXPECT_EQ(tool({"sh", "-c", run + file}), exitDone);
        EXPECT_NE(printed.find(damaged.string() + "\n"), printed.npos) << printed;
    }
    fs::remove(damaged);
    EXPECT_EQ(tool({"sh", "-c", run + "README.TXT"}), exitDone);
    EXPECT_EQ(printed.find("settings"), printed.npos) << printed;
}

// With no request word, a folder and a list count as "-a /new". SAddress 0 puts the archive into
// SaveDir, 1 beside the items.
TEST_F(Requests, AListAloneIsPackedWhereTheSettingsSay) {
    WriteProfileInt({"ShellExt", "ShowCompDlg"}, 0);
    WriteProfileInt({"Option", "SaveArcName"}, 0);
    WriteProfileString({"Folders", "SaveDir"}, (folder / "out").string());
    for (const bool beside : {false, true}) {
        WriteProfileInt({"Folders", "SAddress"}, beside);
        std::error_code reason;
        const std::string list = WriteSelectionListFile({"pics", "x.doc"}, reason);
        // The empty part adds a slash to the folder, which stands in front of the list as the
        // place of its relative names.
        EXPECT_EQ(withWindows({folder / "", "?" + list}), exitDone);
        // The new archive is handed on to be opened by the main window, so it appears in the
        // answer's archives.
        EXPECT_EQ(opened, Names{folder / (beside ? "pics.zip" : "out/pics.zip")});
        EXPECT_EQ(entriesOf(opened.at(0)), "pics/\npics/a.png\nx.doc\n");
        // The list was made for this one request, which removes it.
        EXPECT_FALSE(fs::exists(list));
    }
}

// Entries are dragged onto the desktop's items for packing and extracting, too, and so are attachments of letters. Both
// also stand in the lists of recent files, where a menu's "here" is the folder of the copy.
TEST_F(Requests, WhatIsMadeOfCopiesDoesNotLieBesideThem) {
    std::error_code reason;
    // The four places that hold copies: the work folder of opened entries, a temporary folder of a
    // mail program, the trash, and the cache for files fetched from a network.
    const fs::path entry = CreateTempWorkFolder("opened", reason) / "item1";
    fs::create_directory(entry);
    std::string attachment = fs::temp_directory_path() / "dnd_file-XXXXXX";  // as mail programs call it
    ASSERT_NE(mkdtemp(attachment.data()), nullptr);
    const fs::path thrown = folder / "Trash/files";
    const fs::path fetched = UserFolder(UserPlace::Cache).parent_path() / "kioexec/krun/1_0";  // by Plasma, from a NAS
    fs::create_directories(fetched);
    // A folder of the name is enough as a .trashinfo here; it makes the folder beside it a real
    // trash.
    for (const char* name : {"Trash/files", "Trash/info/inner.zip.trashinfo"}) fs::create_directories(folder / name);
    WriteProfileInt({"ShellExt", "ShowCompDlg"}, 0);
    WriteProfileInt({"Option", "BrowseFolder"}, 0);
    WriteProfileInt({"Option", "MkDirfromExt"}, 0);
    // Both addresses say "beside the archive", which is what must not be followed for a copy.
    WriteProfileInt({"Folders", "SAddress"}, 1);
    WriteProfileInt({"Folders", "EAddress"}, 1);
    WriteProfileString({"Folders", "SaveDir"}, (folder / "out").string());
    WriteProfileString({"Folders", "ExtractDir"}, (folder / "out").string());
    for (const fs::path& copy : {entry, fs::path(attachment), thrown, fetched}) {
        ASSERT_EQ(asScript({"-a", "/h", "/A:2", "out", "notes.txt"}), exitDone);
        // Moving the archive leaves "out" empty, so that everything found there later comes from
        // the ways below.
        fs::rename("out/notes.zip", copy / "inner.zip");
        const std::string inner = copy / "inner.zip";
        // Each way extracts inner.zip and then packs it, and names a place at the copy. Both
        // results must end up in "out": the first way gives notes.txt from the extraction and a
        // new inner.zip from the packing, the third a folder "new" that was asked for below the
        // copy.
        const struct {
            Names extract, pack, made;
        } ways[] = {
            {{"-e", inner}, {"-a", "/new", inner}, {"inner.zip", "notes.txt"}},
            {{"-e", copy, inner}, {"-a", "/h", copy, inner}, {"inner.zip", "notes.txt"}},
            {{"-e", "/m", copy / "new", inner}, {"-c-", copy, inner}, {"inner.zip", "new"}},
            {{"-weh", "/beside", inner}, {"-c-", "/beside", inner}, {"inner", "inner.zip"}},
        };
        for (const auto& way : ways) {
            EXPECT_EQ(withWindows(way.extract), exitDone);
            EXPECT_EQ(withWindows(way.pack), exitDone);
            EXPECT_EQ(namesIn("out"), way.made) << copy;
            EXPECT_EQ(namesIn(copy), Names{"inner.zip"});
            RemoveFolderTree("out", true, reason);
        }
    }
    // This folder lies in the common temporary folder and not in that of the test.
    fs::remove_all(attachment);
}

TEST_F(Requests, TheNameDialogAddsReplacesOrCancels) {
    WriteProfileInt({"ShellExt", "InputArcName"}, 1);
    WriteProfileInt({"ShellExt", "CharLower"}, 1);
    // Types a name, presses OK, and has an answer ready for the question that comes when the
    // archive exists already. For the first call that is 0, as nothing is there yet.
    const auto pack = [&](const char* item, int answer, const char* typed = "typed.tar.gz") {
        WhenDialogOpens([=](QWidget* dialog) {
            constexpr int nameField = 1333;
            Control<QComboBox>(dialog, nameField)->setEditText(typed);
            const ScriptedUser user(Answers{{answer}});
            Press(dialog, Button::Ok);
        });
        return RunRequests({"-a", "/h", "/A:2", "out", item}).exitCode;
    };
    // /A:2 decides the format, so "typed.tar.gz" becomes typed.zip. Yes adds to it, Cancel leaves
    // it as it is and fails, No replaces it: the three calls lead from two entries to README.TXT
    // alone.
    EXPECT_EQ(pack("notes.txt", 0), exitDone);
    EXPECT_EQ(pack("x.doc", Button::Yes), exitDone);
    EXPECT_EQ(pack("README.TXT", Button::Cancel), exitFailed);
    EXPECT_EQ(entriesOf("out/typed.zip"), "notes.txt\nx.doc\n");
    EXPECT_EQ(pack("README.TXT", Button::No), exitDone);
    EXPECT_EQ(entriesOf("out/typed.zip"), "README.TXT\n");
    // What follows these dots is no ending of an archive and must stay. If ".5" and ".6" were cut
    // off, both versions would be called v1.zip, and the Yes would put them into one archive.
    const std::pair<const char*, const char*> versions[] = {
        {"v1.5", "x.doc"}, {"v1.6", "notes.txt"}, {"1.15会議", "x.doc"}, {"1.22会議", "notes.txt"}};
    for (const auto& [version, item] : versions) EXPECT_EQ(pack(item, Button::Yes, version), exitDone);
    EXPECT_EQ(namesIn("out"), (Names{"1.15会議.zip", "1.22会議.zip", "typed.zip", "v1.5.zip", "v1.6.zip"}));
    for (const auto& [version, item] : versions) fs::remove("out/" + std::string(version) + ".zip");

    WriteProfileInt({"ShellExt", "ArcnameMenu"}, static_cast<int>(NameMenu::NameAndDate));
    // The second name is cancelled. The request fails, but the archive of the first item stays;
    // the date goes in front of its ending.
    EXPECT_EQ(withWindows({"-c-", "/A:11", "out", "notes.txt", "pics"}, {{Button::Ok}, {Button::Cancel}}), exitFailed);
    EXPECT_EQ(namesIn("out"), (Names{"notes_" + DateForNames() + ".txt.xz", "typed.zip"}));
}

TEST_F(Requests, SourcesGoOnlyWithTheUsersConsent) {
    // No means only that the sources stay. The archives are made, and so the request succeeds.
    EXPECT_EQ(withWindows({"-c-", "/del", "out", "notes.txt", "pics"}, {{Button::No}}), exitDone);
    EXPECT_EQ(said.size(), 1u) << "one question for all";
    // Here No leaves the archive without x.doc, and the request fails.
    EXPECT_EQ(withWindows({"-m", "out/notes.zip", "x.doc"}, {{Button::No}}), exitFailed);
    EXPECT_EQ(entriesOf("out/notes.zip"), "notes.txt\n");
    EXPECT_EQ(namesIn("."), (Names{"README.TXT", "notes.txt", "out", "pics", "x.doc"}));

    WriteProfileInt({"Option", "AppendMsg"}, 1);
    WriteProfileInt({"ShellExt", "AskDelMsg"}, 0);
    // x.doc is given twice, in two spellings, and must neither be stored twice nor be missed when
    // it is deleted.
    EXPECT_EQ(withWindows({"-m", "out/notes.zip", "x.doc", "pics/a.png", "./x.doc"}, {{Button::Yes}, {Button::Yes}}),
              exitDone);
    EXPECT_EQ(said.front(), Tr(Str::AddFilesQuestion));
    EXPECT_EQ(namesIn("."), (Names{"README.TXT", "notes.txt", "out", "pics"})) << "not the folder of a source";

    write(folder / "notes.txt", "changed");
    // notes.txt differs from its entry and is skipped, so it is not in the archive and must not be
    // deleted. README.TXT goes, and the exit code tells that something stayed.
    EXPECT_EQ(asScript({"-m", "/O:skip", "out/notes.zip", "notes.txt", "README.TXT"}), exitFailed);
    EXPECT_EQ(read("notes.txt"), "changed") << "the older entry stays, and so does the file";
    EXPECT_FALSE(fs::exists("README.TXT"));
    EXPECT_EQ(asScript({"-m", "/O:rename", "out/notes.zip", "notes.txt"}), exitDone) << printed;
    EXPECT_FALSE(fs::exists("notes.txt")) << "it is there as 'notes (1).txt'";
    // On the first night -a stores "log", and on the other one "log (1)", as the text has changed.
    // Each -m then finds its state stored already, but fails as the file is open for writing. The
    // last -m, after the writer has closed, only deletes: a third entry would mean that /O:rename
    // had stored the same state again.
    for (const char* archive : {"out/states.zip", "out/states.7z"}) {
        for (const char* night : {"first", "other"}) {
            write(folder / "log", night);
            ASSERT_EQ(asScript({"-a", "/O:rename", archive, "log"}), exitDone) << printed;  // ended before the log went
            std::ofstream writer("log", std::ios::app);
            EXPECT_EQ(asScript({"-m", "/O:rename", archive, "log"}), exitFailed) << "it is still open";
        }
        EXPECT_EQ(asScript({"-m", "/O:rename", archive, "log"}), exitDone) << printed;
        EXPECT_FALSE(fs::exists("log"));
        EXPECT_EQ(entriesOf(archive), "log\nlog (1)\n") << "each state once";
        fs::remove(archive);
    }
    write(folder / "known", "known");
    // The second request has nothing to store, but still has to look into the archive and delete
    // the source.
    ASSERT_EQ(asScript({"-a", "out/notes.zip", "known"}), exitDone) << printed;
    EXPECT_EQ(asScript({"-m", "out/notes.zip", "known"}), exitDone) << printed;
    EXPECT_FALSE(fs::exists("known")) << "it was there already";
    write(folder / "runs/1/log", "log");
    // The folder goes first and takes the other two with it. That they are gone then must not
    // count as a failure.
    EXPECT_EQ(asScript({"-m", "out/runs.zip", "runs", "runs/1", "runs/1/log"}), exitDone) << "as find names them";
    EXPECT_FALSE(fs::exists("runs"));
    write(folder / "out/log", "next night");
    // The archive is among its own items. It must be neither packed into itself nor deleted as a
    // source.
    EXPECT_EQ(asScript({"-m", "out/runs.zip", "out/log", "out/runs.zip"}), exitDone)
        << "as \"out/*\" names them" << printed;
    EXPECT_FALSE(fs::exists("out/log"));
    EXPECT_TRUE(fs::exists("out/runs.zip"));
    // The archive is reached by a link now, and both of its names are among the items; both must
    // stay.
    fs::create_symlink("runs.zip", "out/latest.zip");
    write(folder / "out/log", "by the link");
    EXPECT_EQ(asScript({"-m", "out/latest.zip", "out/log", "out/runs.zip", "out/latest.zip"}), exitDone) << printed;
    EXPECT_TRUE(fs::exists("out/latest.zip"));

    WriteProfileInt({"Option", "Backup"}, 1);
    WriteProfileString({"Folders", "Backup"}, (folder / "out").native());
    write(folder / "out/log", "a night later");
    ASSERT_EQ(asScript({"-a", "out/runs.zip", "out/log"}), exitDone) << printed;
    EXPECT_EQ(asScript({"-m", "out/runs.zip", "out/log", "out/runs.zip", "out/runs.zip.bak"}), exitDone) << printed;
    EXPECT_TRUE(fs::exists("out/runs.zip.bak"));
    DeleteProfileValue({"Option", "Backup"});
    DeleteProfileValue({"Folders", "Backup"});
}

TEST_F(Requests, ASignalEndsTheWaitForAPassword) {
    ASSERT_EQ(asScript({"-a", "/P", "a.zip", "notes.txt"}, "secret\n"), exitDone) << printed;
    // The pipe's writer stays, so that nothing else ends the wait; one that does not end is killed (137).
    constexpr const char* script = "mkfifo pipe && exec 3<>pipe && exec timeout -k 9 1 \"$0\" -t a.zip <pipe";
    // The shell gets the path of the program as $0. timeout sends its first signal after 1 second
    // and returns 124 when it had to; -k 9 would kill the program 9 seconds later.
    EXPECT_EQ(tool({"sh", "-c", script, GetProgramFolder() / "kavoro"}), 124) << printed;
}

TEST_F(Requests, ASignalWhileFilesAreCollectedIsTold) {
    // So many names take long enough that the request handles events while it collects them. The
    // files may be empty, as nothing is read at that point.
    for (int number = 0; number < 3000; ++number) write(folder / "many" / std::to_string(number), "");
    const auto endSoon = [] {
        // Queued, so that it does not run here but as soon as the request first lets events
        // through.
        QMetaObject::invokeMethod(
            qApp, [] { QCoreApplication::exit(1); }, Qt::QueuedConnection);
    };
    endSoon();
    testing::internal::CaptureStderr();
    // Runs in this process, where the queued call can reach it; that is why standard error is
    // captured instead of read from `printed`.
    EXPECT_EQ(RunRequests({"-a", "made.zip", "many"}).exitCode, exitFailed);
    EXPECT_NE(testing::internal::GetCapturedStderr().find("処理を中止しました。"), std::string::npos);
    EXPECT_FALSE(fs::exists(folder / "made.zip"));
    endSoon();  // once more, in the main loop: only there Qt forgets it, and lets others run again
    QCoreApplication::exec();
}

TEST_F(Requests, ScriptsSayWhatHappensToThingsThatAreThere) {
    const fs::path source = folder / "notes.txt", extracted = folder / "out/notes.txt";
    ASSERT_EQ(asScript({"-a", "a.zip", "notes.txt"}), exitDone) << printed;
    // The comma runs unzip first and then gives what it printed, which is the contents of the only
    // entry.
    const auto entry = [&] { return tool({"unzip", "-p", "a.zip"}), printed; };
    // The age is subtracted from now: minus one hour makes a file that is newer than its entry,
    // plus one hour an older one. Without a rule only the newer one replaces the entry; /O:all
    // takes the older one as well, and /O:skip not even the newer one.
    const struct {
        const char* rule;
        std::chrono::hours age;  // of the file that is added
        std::string stored;
    } adding[] = {{"", -std::chrono::hours(1), "changed"},
                  {"", std::chrono::hours(1), "notes.txt"},
                  {"/O:all", std::chrono::hours(1), "changed"},
                  {"/O:skip", -std::chrono::hours(1), "notes.txt"}};
    for (const auto& [rule, age, stored] : adding) {
        write(source, "notes.txt");
        // Brings the entry back to its first state, whatever the case before has left there.
        ASSERT_EQ(asScript({"-a", "/O:all", "a.zip", "notes.txt"}), exitDone) << printed;
        write(source, "changed");
        fs::last_write_time(source, fs::file_time_type::clock::now() - age);
        Names call = {"-a", "a.zip", "notes.txt"};
        if (*rule) call.insert(call.begin() + 1, rule);
        EXPECT_EQ(asScript(call), exitDone) << printed;
        EXPECT_EQ(entry(), stored) << rule << " " << age.count();
    }

    ASSERT_EQ(asScript({"-a", "/O:all", "a.zip", "notes.txt"}), exitDone);
    write(extracted, "old");
    // Without a rule nobody can be asked and the extraction fails. With /O:skip leaving the file
    // alone is what was wanted, so the same result is a success.
    EXPECT_EQ(asScript({"-x", "a.zip", "out"}), exitFailed);
    EXPECT_EQ(asScript({"-x", "/O:skip", "a.zip", "out"}), exitDone);
    EXPECT_EQ(read(extracted), "old");
    EXPECT_EQ(asScript({"-x", "/O:all", "a.zip", "out"}), exitDone);
    EXPECT_EQ(read(extracted), "changed");
    EXPECT_EQ(asScript({"-x", "/O:other", "a.zip", "out"}), exitWrongCall);
    EXPECT_EQ(asScript({"-m", "a.zip", "a.txt", ""}), exitWrongCall) << "a variable without a value";

    write(extracted, "newer");
    // Only the byte order mark of UTF-16LE, that is a list without any line.
    write(folder / "empty", "\xff\xfe");
    EXPECT_EQ(asScript({"-x", "/O:all", "a.zip", "out", "?empty"}), exitWrongCall);
    EXPECT_EQ(read(extracted), "newer") << "an empty list does not mean every entry";
    EXPECT_EQ(asScript({"-a", "b.zip", "?empty"}), exitWrongCall);
    EXPECT_NE(printed.find("一覧に項目がありません"), printed.npos) << printed;
    // This list does hold a name, but -a needs an archive and an item. The message must speak of
    // the count and not of an empty list.
    write(folder / "one", WideTextToBytes(u"notes.txt\r\n"));
    EXPECT_EQ(asScript({"-a", "?one"}), exitWrongCall);
    EXPECT_EQ(printed.find("一覧に項目がありません"), printed.npos) << "the archive's name is missing: " << printed;
    // There is no list file "types". The message names the word and points to "--", since a scoped
    // name in a package begins with "@" as well.
    EXPECT_EQ(asScript({"-x", "a.zip", "out", "@types"}), exitFailed);
    EXPECT_NE(printed.find("@types: "), printed.npos) << printed;
    EXPECT_NE(printed.find("-- の後"), printed.npos) << "it may be an entry: " << printed;
    // The leading "./" does not belong to the name in the archive and must not keep it from being
    // found.
    EXPECT_EQ(asScript({"-x", "/O:all", "a.zip", "out", "./notes.txt"}), exitDone) << printed;
    EXPECT_EQ(read(extracted), "changed");
}

// Where wrong data stand in the midst, what comes out of them is wrong, too.
TEST_F(Requests, OfAPackedFileThatBreaksOffTheBeginningComesOut) {
    // cut.txt.gz ends after 9,000 bytes, while log.txt.gz has four wrong bytes at that place and
    // goes on. An older out/cut.txt waits to see whether /O:all sacrifices it for an incomplete
    // file.
    ASSERT_EQ(
        tool({"sh", "-c",
              "seq 9999 > log && gzip -nc log > log.txt.gz && head -c 9000 log.txt.gz > cut.txt.gz && mkdir -p out"
              " && printf xxxx | dd of=log.txt.gz bs=1 seek=9000 conv=notrunc && echo older > out/cut.txt"}),
        0);
    EXPECT_EQ(asScript({"-x", "/O:all", "cut.txt.gz", "out"}), exitFailed);
    // The measure is what gzip itself can still unpack; the partial file must have exactly those
    // bytes.
    EXPECT_EQ(tool({"sh", "-c", "gzip -dc cut.txt.gz | cmp - out/cut_partial.txt"}), 0) << printed;
    EXPECT_EQ(asScript({"-x", "/O:all", "log.txt.gz", "out"}), exitFailed);
    // There is no log_partial.txt or log.txt: nothing is kept of the file with wrong data inside.
    EXPECT_EQ(namesIn(folder / "out"), (Names{"cut.txt", "cut_partial.txt"}));
    EXPECT_EQ(read(folder / "out/cut.txt"), "older\n");
}

TEST_F(Requests, TheBeginningOfAPackedFileNeedsNoMoreRoomThanThat) {
    // Random bytes do not shrink, so the file needs 3 MB on either side. Cutting off 9 bytes takes
    // the 8 bytes of checksum and length and one byte of the data before them.
    ASSERT_EQ(
        tool({"sh", "-c", "head -c 3000000 /dev/urandom | gzip -1 > log.gz && truncate -s -9 log.gz && mkdir small"}),
        0);
    // 5 MB hold the beginning once but not twice, so a second copy on the same disk would fail.
    if (tool({"mount", "-t", "tmpfs", "-o", "size=5m", "none", "small"}) != 0) GTEST_SKIP() << "no disk of our own";
    EXPECT_EQ(asScript({"-x", "log.gz", "small"}), exitFailed);
    // Read before the disk is unmounted, as the folder is empty afterwards.
    const Names names = namesIn(folder / "small");
    EXPECT_EQ(tool({"umount", "small"}), 0);
    EXPECT_EQ(names, Names{"log_partial"}) << printed;
}

// Who restores a part of a user's folder over ssh would else learn it from him, the next day.
TEST_F(Requests, RootIsToldWhatItsOwnerCannotUse) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's folder";
    ASSERT_EQ(asScript({"-a", "a.zip", "notes.txt", "pics"}), exitDone) << printed;
    // Extracts into "out" and tells whether the output names the command that would give the files
    // to their owner. The extraction itself must succeed each time.
    const auto isTold = [&](const char* entry, const char* rule = "/O:all") {
        Names call = {"-x", rule, "a.zip", "out"};
        if (*entry) call.push_back(entry);
        EXPECT_EQ(asScript(call), exitDone);
        return printed.find("chown") != printed.npos;
    };
    EXPECT_FALSE(isTold("notes.txt")) << "all is root's";
    // 65534 stands for any user who is not root. The folder and the file in it are his now, while
    // whatever root creates beside them is root's.
    for (const char* users : {"out", "out/notes.txt"}) ASSERT_EQ(chown(users, 65534, 65534), 0);
    EXPECT_FALSE(isTold("notes.txt")) << "it stays the user's";
    EXPECT_TRUE(isTold("pics"));
    ASSERT_EQ(chown("out/pics", 65534, 65534), 0);
    EXPECT_TRUE(isTold("pics")) << "the file in it is still root's";
    ASSERT_EQ(chown("out/pics/a.png", 65534, 65534), 0);
    write(folder / "out/pics/cron.log", "older");
    // The pause puts the log clearly before the extraction that follows, so it cannot pass for a
    // file that this one has made.
    std::this_thread::sleep_for(std::chrono::seconds(1));
    EXPECT_FALSE(isTold("pics")) << "the log has been root's before";
    // The same must hold for the whole archive, for one entry and for a pattern. In each round the
    // folder is missing first, so root makes it and must be told; then everything is the user's,
    // and there is nothing to tell.
    for (const char* entry : {"", "pics/a.png", "*.png"}) {  // all of it, too, as a teacher hands out a work folder
        fs::remove_all("out/pics");
        EXPECT_TRUE(isTold(entry)) << entry << " needed a folder";
        ASSERT_EQ(chown("out/pics", 65534, 65534), 0);
        ASSERT_EQ(chown("out/pics/a.png", 65534, 65534), 0);
        EXPECT_FALSE(isTold(entry)) << entry;
    }
    // Replacing a file keeps its owner, but /O:rename makes a new one, which is root's.
    EXPECT_TRUE(isTold("notes.txt", "/O:rename")) << "the older version beside the user's";
    EXPECT_EQ(asScript({"-x", "a.zip", "out/new/folder"}), exitDone);
    EXPECT_NE(printed.find("chown"), printed.npos) << "a new folder in the user's";
    // What counts is the folder that the link leads to, not the one that the link lies in.
    fs::create_directory("plain");
    fs::create_symlink("plain", "link");
    EXPECT_EQ(asScript({"-x", "a.zip", "link"}), exitDone);
    EXPECT_EQ(printed.find("chown"), printed.npos) << "the folder behind the link is root's";
    fs::create_directories("home/taro");
    write(folder / "home/taro/a.txt", "text");
    ASSERT_EQ(chown("home/taro", 65534, 65534), 0);
    ASSERT_EQ(asScript({"-a", "homes.zip", "home"}), exitDone);
    // Root extracts into his own folder, but the missing file belongs two levels below, in a
    // folder of the user. It is removed each time so that it is made anew.
    for (const Names& entries : {Names{"home"}, {}}) {
        fs::remove(folder / "home/taro/a.txt");
        Names call = {"-x", "/O:all", "homes.zip", "."};
        call.insert(call.end(), entries.begin(), entries.end());
        EXPECT_EQ(asScript(call), exitDone);
        EXPECT_NE(printed.find("chown"), printed.npos) << "a user's folder in one of root's";
    }
    // A name without its folder does not match "pics/a.png". The message names the request that
    // lists the entries, so that the full path can be found.
    EXPECT_EQ(asScript({"-x", "a.zip", "out", "a.png"}), exitFailed);
    EXPECT_NE(printed.find("kavoro -clp"), printed.npos) << "the archive has it in a folder";
}

// The contents are no databases, so here the names alone decide. "in/a.db" must bring its -wal
// file and nothing of b.db; the pattern "*.db" brings both kinds of companions, though it matches
// neither, and c.txt stays out.
TEST_F(Requests, ANamedDatabaseBringsItsJournalAlong) {
    for (const char* name : {"a.db", "a.db-wal", "b.db", "b.db-journal", "c.txt"})
        write(folder / "in" / name, std::string(512, 'x'));
    ASSERT_EQ(asScript({"-a", "a.7z", "in"}), exitDone) << printed;
    EXPECT_EQ(asScript({"-x", "a.7z", "one", "in/a.db"}), exitDone) << printed;
    EXPECT_EQ(namesIn("one/in"), (Names{"a.db", "a.db-wal"}));
    EXPECT_EQ(asScript({"-x", "a.7z", "two", "*.db"}), exitDone) << printed;
    EXPECT_EQ(namesIn("two/in"), (Names{"a.db", "a.db-wal", "b.db", "b.db-journal"}));
}

TEST_F(Requests, WhoPacksADatabaseWithoutItsJournalIsToldSo) {
    // The beginning makes this a real database. "travel" has a neighbour called like a journal but
    // not this beginning, so nothing may be said about it.
    write(folder / "a.db", std::string(SqliteBeginning) + "and more");
    write(folder / "a.db-wal", "changes");
    write(folder / "travel", "no database");
    write(folder / "travel-journal", "nor a journal");
    const auto isTold = [&] { return printed.find("最近の変更は a.db-wal") != printed.npos; };
    EXPECT_EQ(asScript({"-a", "one.zip", "a.db", "travel"}), exitDone) << printed;
    EXPECT_TRUE(isTold() && printed.find("travel-journal") == printed.npos) << printed;
    // With the -wal file packed as well there is nothing left to warn of.
    EXPECT_EQ(asScript({"-a", "both.zip", "a.db", "a.db-wal"}), exitDone) << printed;
    EXPECT_FALSE(isTold()) << printed;
}

// SQLite deletes a journal that has lost its database.
TEST_F(Requests, ADatabaseAndItsLastChangesMoveTogetherOrStay) {
    write(folder / "in/a.db", std::string(SqliteBeginning) + "and more");
    write(folder / "in/a.db-wal", "changes");
    write(folder / "in/b.db", std::string(SqliteBeginning) + "and more");
    // SQLite can end a transaction by filling the 28 bytes of the journal's header with zeros.
    // Such a journal holds nothing that is still needed, so b.db may go without it.
    write(folder / "in/b.db-journal", std::string(28, '\0') + "done with");
    // b.db goes alone, but a.db has changes in its -wal file that were not named, so both of them
    // stay and the request fails.
    EXPECT_EQ(asScript({"-m", "a.zip", "in/a.db", "in/b.db"}), exitFailed) << printed;
    EXPECT_EQ(namesIn("in"), (Names{"a.db", "a.db-wal", "b.db-journal"}));
    // The changes without their database would be as useless as the other way round; only the two
    // together may go, as the next call shows.
    EXPECT_EQ(asScript({"-m", "a.zip", "in/a.db-wal"}), exitFailed) << printed;
    EXPECT_EQ(asScript({"-m", "a.zip", "in/a.db", "in/a.db-wal"}), exitDone) << printed;
    EXPECT_EQ(namesIn("in"), Names{"b.db-journal"});
}

TEST_F(Requests, SourcesAreFoundWholeInEveryFormat) {
    WriteProfileInt({"ShellExt", "AskDelMsg"}, 0);
    // Each format stores and lists names in its own way, and after packing every source must be
    // recognised in the archive. One that is not found would stay, and the folder "in" would not
    // be empty.
    for (const char* format : {"/A:0", "/A:2", "/A:4", "/A:7", "/A:9", "/A:12", "/A:22"}) {
        write(folder / "in/tree/leaf", "leaf");
        // It is packed although listings hide it. If it were looked for only among the shown
        // entries, it would seem missing and the folder would stay.
        write(folder / "in/tree/.DS_Store", "hidden in listings");
        write(folder / "in/single", "single");
        EXPECT_EQ(withWindows({"-c-", format, "/del", "out", "in/tree", "in/single"}), exitDone) << format;
        EXPECT_EQ(namesIn("in"), Names()) << format;
    }
    // Now a pattern keeps the file out of the archive. It must survive together with its folder,
    // and the request still succeeds, as the user wanted it so.
    WriteProfileInt({"Option", "UseExcept"}, 2);
    write(folder / "in/tree/leaf", "leaf");
    write(folder / "in/tree/.leaf.swp", "left out by the user's rule");
    EXPECT_EQ(asScript({"-m", "tree.zip", "in/tree"}), exitDone) << printed;
    EXPECT_EQ(namesIn("in/tree"), Names{".leaf.swp"});
}

// It writes on into the file that it has opened, also when that is no longer in its folder.
TEST_F(Requests, AFileStaysWhileAProgramWritesIt) {
    for (const char* archive : {"log.zip", "log.lzh", "log.tar"}) {
        write(folder / "in/done", "done");
        // The stream keeps the file open for writing, and the flush puts the first word on the
        // disk. The finished neighbour goes in the same run, which shows that one busy file does
        // not hold up the others.
        std::ofstream instrument(folder / "in/log");
        instrument << "first" << std::flush;
        EXPECT_EQ(asScript({"-m", archive, "in/log", "in/done"}), exitFailed) << archive;
        EXPECT_NE(printed.find(InUseText), printed.npos) << printed;
        EXPECT_EQ(namesIn("in"), Names{"log"}) << archive;
        // As soon as nobody writes any more, the same request moves it.
        instrument.close();
        EXPECT_EQ(asScript({"-m", archive, "in/log"}), exitDone) << archive << printed;
        EXPECT_EQ(namesIn("in"), Names()) << archive;
    }
}

// Its window asks about the edit when the user comes back there, and he may be on his way.
TEST_F(Requests, AnArchiveDoesNotLeaveUnawaresWithoutWhatWasEditedInIt) {
    write(folder / "in/notes", "notes");
    ASSERT_EQ(asScript({"-a", "in/case.zip", "notes.txt"}), exitDone) << printed;
    // Laid out like the work folder of another running program, with a copy of notes.txt that was
    // opened from in/case.zip.
    const fs::path run = WorkPlace() / "other", opened = run / "opened-1", copy = opened / "item/notes.txt";
    const std::string missing = "編集した内容がまだ入っていません";
    write(copy, "notes.txt");
    write(run / ".lock", "");
    Descriptor window(::open((run / ".lock").c_str(), O_RDWR | O_CLOEXEC));
    // The held lock says that the program with this folder still runs. Releasing it further down
    // stands for its end.
    ASSERT_EQ(flock(window.get(), LOCK_EX), 0);
    // The archive's path is kept as an attribute of the folder, which some disks cannot store; the
    // test makes no sense there.
    NameArchiveOf(opened, "case.zip", folder / "in/case.zip");
    if (NamedArchiveOf(opened).empty()) GTEST_SKIP() << "this disk keeps no attributes";
    std::error_code trouble;
    const LaidFolder laid(copy.parent_path());
    // Notes the state in which the copy was laid down. Later edits are measured against it.
    laid.note({}, LaidFolder::Contents::Plain, trouble);
    // In nanoseconds: 3,600 seconds times 1,000,000,000. The time is changed but not the text,
    // which must not count as an edit.
    constexpr FileTime hour = 3'600'000'000'000;
    ASSERT_TRUE(SetFileTimes(copy, Now() + hour, NoTime, trouble)) << "as an editor that writes the same once more";
    // Reading the archive as an item, inside a folder, and extracting from it would all leave the
    // edit behind unnoticed.
    const Names ways[] = {
        {"-a", "year.zip", "in/case.zip"}, {"-a", "year.zip", "in"}, {"-x", "/O:all", "in/case.zip", "out"}};
    for (const Names& arguments : ways) {
        EXPECT_EQ(asScript(arguments), exitDone) << printed;
        EXPECT_EQ(printed.find(missing), printed.npos) << "it is as it was" << printed;
    }

    write(copy, "edited");
    // A script cannot be asked, so it is warned and the work is done. A user is asked, and his
    // Cancel ends the request before anything is made.
    for (const Names& arguments : ways) {
        EXPECT_EQ(asScript(arguments), exitDone) << printed;
        EXPECT_NE(printed.find(missing), printed.npos) << arguments.back() << printed;
        EXPECT_EQ(withWindows(arguments, {{Button::Cancel}}), exitFailed);
        EXPECT_TRUE(said.size() == 1 && said.front().contains(ToQString(missing))) << arguments.back();
    }
    // Deleting the archive would leave the edit with nowhere to go back to, so moving is refused
    // where copying was only warned about.
    EXPECT_EQ(asScript({"-m", "year.zip", "in"}), exitFailed) << printed;
    EXPECT_EQ(namesIn("in"), Names{"case.zip"}) << "the edit goes there";

    // Plays the window that has the archive open and is asked what it knows. Returns how many
    // questions the user got for a given answer.
    const auto questionsWhileWindowSays = [&](const char* known) {
        InstanceChannel channel;
        EXPECT_TRUE(channel.listen([&](const QCborMap& request) -> QCborMap {
            EXPECT_EQ(request[QLatin1String("archive")].toByteArray().toStdString(), folder / "in/case.zip");
            return {{"answer", known}};
        }));
        const fs::path sockets = UserFolder(UserPlace::Runtime);
        // Request and window share one process here. The link shows the socket under another
        // process number, so that the request finds it as that of somebody else.
        fs::create_symlink(sockets / std::to_string(getpid()), sockets / "1");
        EXPECT_EQ(withWindows({"-a", "/O:all", "year.zip", "in"}, {{Button::Ok}}), exitDone);
        fs::remove(sockets / "1");
        return said.size();
    };
    // The window knows of no edit that waits, so its word counts more than the difference between
    // copy and archive.
    EXPECT_EQ(questionsWhileWindowSays("nothing"), 0u) << "the user may not want the edit there";
    EXPECT_EQ(questionsWhileWindowSays("refused"), 1u);
    EXPECT_TRUE(!said.empty() && said.front().contains("変更できません"));
    // The first round has the window still running without the tab, the second one finds the lock
    // released as well. In both, nobody will ask about the edit by himself any more, so the words
    // tell the user to open the archive.
    MarkClosed(opened);
    for (const char* closed : {"the tab", "the program"}) {
        EXPECT_EQ(withWindows({"-a", "/O:all", "year.zip", "in"}, {{Button::Cancel}}), exitFailed) << closed;
        EXPECT_TRUE(said.size() == 1 && said.front().contains("書庫を開いて")) << closed;
        window.reset();
    }
    // Records the edited state as one that the user has been told about. From then on only a
    // window that still reports edits, or still offers those of a closed tab, leads to a question.
    LaidState told = StateNow(copy);
    told.isRescued = true;
    laid.settle(copy, told);
    EXPECT_EQ(questionsWhileWindowSays("nothing"), 0u);
    EXPECT_EQ(questionsWhileWindowSays("edits"), 1u) << "the user has put off what he was told of";
    EXPECT_EQ(questionsWhileWindowSays("closed"), 1u) << "it still offers that";
    EXPECT_TRUE(!said.empty() && said.front().contains("書庫を開いて"));
    EXPECT_EQ(asScript({"-m", "year.zip", "in"}), exitDone) << printed;
    EXPECT_FALSE(IsThere("in"));
    // The folder lies in the program's work place and not in that of the test.
    fs::remove_all(run);
}

// It is packed as it is, so that its archive lists what is in the tar.
TEST_F(Requests, ATarGoesWhenItHasBecomeAPackedTar) {
    // The setting decides whether a packed tar is opened in one step down to its entries. The
    // source a.tar has to be recognised in a.tar.gz either way, or it would stay.
    for (const int oneStep : {1, 0}) {
        WriteProfileInt({"Tar32", "ExtractTarInOneStep"}, oneStep);
        EXPECT_EQ(asScript({"-a", "in/a.tar", "notes.txt"}), exitDone) << printed;
        EXPECT_EQ(asScript({"-m", "a.tar.gz", "in/a.tar"}), exitDone) << printed;
        EXPECT_EQ(namesIn("in"), Names()) << oneStep;
        fs::remove(folder / "a.tar.gz");
    }
}

TEST_F(Requests, FilesWithSeveralNamesGoToTheTrash) {
    WriteProfileInt({"ShellExt", "MoveToRecycled"}, 1);
    // Both are names of one file, and a tar stores the second as a link to the first. Moving one
    // name to the trash must not make the other look changed.
    fs::create_hard_link("notes.txt", "other");
    EXPECT_EQ(asScript({"-m", "a.tar", "notes.txt", "other"}), exitDone) << printed;
    EXPECT_FALSE(fs::exists("other"));
}

TEST_F(Requests, WhatIsMovedIntoAnArchiveFromTheTrashStaysThere) {
    WriteProfileInt({"ShellExt", "MoveToRecycled"}, 1);
    // The .trashinfo beside it makes this a trash. Its contents may be packed, but "moving" them
    // to the trash would only move them from the trash into itself, so both the folder and a file
    // inside it stay.
    write(folder / "Trash/files/box/thrown", "text");
    write(folder / "Trash/info/box.trashinfo", "[Trash Info]\nPath=/home/box\n");
    for (const char* item : {"Trash/files/box/thrown", "Trash/files/box"}) {
        EXPECT_EQ(asScript({"-m", "a.zip", item}), exitDone) << printed;
        EXPECT_TRUE(fs::exists("Trash/files/box/thrown"));
    }
}

// As a run leaves it that is killed between the two.
TEST_F(Requests, MovingIntoAFinishedTarOnlyRemovesTheSources) {
    for (const char* archive : {"a.tar", "a.tar.gz"}) {
        write(folder / "in/tree/leaf", "leaf");
        // The archive is finished while the sources are still there. Nothing can be added to it
        // afterwards, so -m may only succeed if everything is inside already.
        EXPECT_EQ(asScript({"-a", archive, "in/tree"}), exitDone) << printed;
        write(folder / "in/tree/new", "not in the archive");
        // One file is not in the archive, and the format takes no more. The whole move is refused,
        // and the file that is inside stays as well: both are still there.
        EXPECT_EQ(asScript({"-m", archive, "in/tree"}), exitFailed);
        EXPECT_NE(printed.find(GetText(Str::CannotAddToFormat)), printed.npos) << printed;
        EXPECT_EQ(namesIn("in/tree").size(), 2u);
        fs::remove(folder / "in/tree/new");
        EXPECT_EQ(asScript({"-m", archive, "in/tree"}), exitDone) << printed;
        EXPECT_EQ(namesIn("in"), Names());
    }
}

// A power cut soon after an archive was made leaves a file of 0 bytes.
TEST_F(Requests, APackedTarThatThePowerHasEmptiedIsMadeAnew) {
    for (const char* archive : {"a.tar.gz", "a.tzs", "notes.xz"}) {
        // An archive of this size has no contents that could be lost, so it may be replaced,
        // though a test of it fails. Once it holds something, the second -a is refused again.
        write(folder / archive, "");
        EXPECT_EQ(asScript({"-t", archive}), exitFailed) << archive;
        EXPECT_EQ(asScript({"-a", archive, "notes.txt"}), exitDone) << archive << printed;
        EXPECT_EQ(asScript({"-a", archive, "notes.txt"}), exitFailed) << archive;
        EXPECT_EQ(asScript({"-t", archive}), exitDone) << archive << printed;
    }
}

// These formats keep no name of the file that they pack.
TEST_F(Requests, AFileMovesIntoAPackedFileOfAnotherName) {
    ASSERT_EQ(asScript({"-a", "in/a.tar", "notes.txt"}), exitDone) << printed;
    write(folder / "in/text", "text");
    // The source cannot be found by its name, because the archive would give its own, "other".
    // Still it has to be recognised before it is deleted, both when it is a tar and when it is
    // plain text.
    for (const char* archive : {"other.bz2", "other.xz", "other.zst", "other.lzma"}) {
        for (const char* name : {"a.tar", "text"}) {
            fs::copy(folder / "in" / name, folder / name);
            EXPECT_EQ(asScript({"-m", archive, name}), exitDone) << archive << printed;
            EXPECT_FALSE(fs::exists(folder / name)) << archive;
            fs::remove(folder / archive);
        }
    }
}

TEST_F(Requests, ANamedEntryComesOutOfADamagedArchive) {
    // The generator starts from the same number each time, so the bytes are always the same. They
    // hardly shrink, and half of the archive therefore ends inside "b", behind the whole of "a".
    std::string noise(100'000, '\0');
    std::ranges::generate(noise, std::minstd_rand());
    write(folder / "in/a", "sound");
    write(folder / "in/b", noise);
    for (const char* archive : {"a.tar", "a.tar.gz", "a.zip", "a.lzh"}) {
        ASSERT_EQ(asScript({"-a", archive, "in/a", "in/b"}), exitDone) << printed;
        const std::string bytes = read(archive);
        write(folder / archive, bytes.substr(0, bytes.size() / 2));
        // The exit code speaks of the damage, but the entry that was asked for is whole and must
        // come out, and no piece of "b" with it.
        EXPECT_EQ(asScript({"-x", archive, "out", "a"}), exitFailed) << archive;
        EXPECT_EQ(namesIn("out"), Names{"a"}) << archive << printed;
        fs::remove_all(folder / "out");
    }
}

// The tar gets "a" first as a file and then, appended, as a folder with "b" in it. The later state
// counts: asking for "a" must give the folder and its file, and the older file must not stand in
// its way.
TEST_F(Requests, ANamedFolderBringsItsFilesWhereItWasAFileBefore) {
    write(folder / "in/a", "file");
    ASSERT_EQ(std::system("tar -cf a.tar -C in a && rm in/a"), 0);
    write(folder / "in/a/b", "in a folder");
    ASSERT_EQ(std::system("tar -rf a.tar -C in a"), 0);
    EXPECT_EQ(asScript({"-x", "a.tar", "out", "a"}), exitDone) << printed;
    EXPECT_EQ(namesIn("out/a"), Names{"b"});
}

// Its checksums are right whatever has become of the data.
TEST_F(Requests, WhatADamagedArchiveHadIsNotRemoved) {
    std::string noise(10'000, '\0');
    std::ranges::generate(noise, std::minstd_rand());
    for (const char* archive : {"a.gz", "a.tar.gz", "a.zip", "a.7z", "a.lzh"}) {
        const std::string name = archive == std::string("a.tar.gz") ? "in/a.tar" : "in/a";
        write(folder / name, noise);
        EXPECT_EQ(asScript({"-a", archive, name}), exitDone) << printed;
        std::string bytes = read(archive);
        // One changed bit in the middle hits the packed data and leaves names, sizes and stored
        // checksums as they were. Only reading the data shows that the source is the last good
        // copy.
        bytes[bytes.size() / 2] ^= 1;
        write(folder / archive, bytes);
        EXPECT_EQ(asScript({"-m", archive, name}), exitFailed) << archive << printed;
        write(folder / "in/new", "new");
        // A new item beside it makes the request change the archive first. That must not make the
        // damaged entry pass for a stored one.
        EXPECT_EQ(asScript({"-m", archive, name, "in/new"}), exitFailed) << archive << printed;
        EXPECT_TRUE(fs::exists(folder / name)) << archive;
    }
}

TEST_F(Requests, OfSeveralItemsTheMissingOneIsNamed) {
    // The missing item costs the exit code but not the others, which are stored.
    EXPECT_EQ(asScript({"-a", "a.zip", "notes.txt", "gone", "x.doc"}), exitFailed);
    EXPECT_NE(printed.find("/gone: "), printed.npos) << printed;
    EXPECT_EQ(entriesOf("a.zip"), "notes.txt\nx.doc\n");
    // The file is an hour older now than its entry, so it is not added without a rule. A script
    // that believes it stored has to hear that, with the name.
    write(folder / "x.doc", "a former version");
    fs::last_write_time(folder / "x.doc", fs::file_time_type::clock::now() - std::chrono::hours(1));
    EXPECT_EQ(asScript({"-a", "a.zip", "notes.txt", "gone", "x.doc"}), exitFailed);
    EXPECT_NE(printed.find("1 個のファイルは、書庫のものと日時かサイズが違います"), printed.npos) << printed;
    EXPECT_NE(printed.find("(x.doc)"), printed.npos) << printed;
    // If nothing is left to pack, no empty archive may appear.
    EXPECT_EQ(asScript({"-a", "b.zip", "gone", "lost"}), exitFailed);
    EXPECT_FALSE(fs::exists("b.zip"));
}

TEST_F(Requests, NoOpenArchiveIsMadeForAPasswordOfAnotherForm) {
    // Forms in which other programs take a password. Taken as names they would lead to an archive
    // without encryption, so the call is refused, and the refusal must not repeat the password in
    // a log.
    for (const char* word : {"-psecret", "-P", "--password=secret", "/p", "/P:secret", "/Password"}) {
        EXPECT_EQ(asScript({"-a", "a.zip", word, "notes.txt"}), exitWrongCall) << word;
        EXPECT_EQ(printed.find("secret"), printed.npos) << printed;
        EXPECT_FALSE(fs::exists("a.zip")) << word;
    }
    // A word that begins like an option but is the name of an existing file is that file.
    write(folder / "-plan.txt", "a file");
    EXPECT_EQ(asScript({"-a", "a.zip", "-plan.txt", "notes.txt"}), exitDone) << printed;
    EXPECT_EQ(asScript({"-a", "b.zip", "--", "-past.txt", "notes.txt"}), exitFailed);
    EXPECT_TRUE(fs::exists("b.zip")) << "behind -- it is a missing file";
}

// Taken as names, these words would be made, and the script would be told a success.
TEST_F(Requests, WordsOfOtherProgramsAreNoNames) {
    ASSERT_EQ(asScript({"-a", "a.zip", "pics", "notes.txt"}), exitDone) << printed;
    // Removed so that its return would show that a refused call had extracted something after all.
    fs::remove("notes.txt");
    const Names before = namesIn(".");
    // None of these may do anything: options of other programs, paths that a shell has not
    // expanded, separators and drives of Windows, a line end from a Windows script, an archive
    // without a name, and switches that belong to another row of the table.
    const Names refused[] = {
        {"-x", "a.zip", "-d", "pics"},
        {"-x", "a.zip", "-oout"},
        {"-weh", "-oout", "a.zip"},
        {"-x", "a.zip", "~/new"},
        {"-x", "a.zip", "out\\new"},
        {"-x", "a.zip", "new\r"},
        {"-e", "a.zip", "out"},
        {"-e", "a.zip", "new"},
        {"-a", "-ob.zip", "pics"},
        {"-a", "--output=b.zip", "pics"},
        {"-a", "$HOME/b.zip", "pics"},
        {"-a", "C:\\backup\\b.zip", "pics"},
        {"-a", "smb://nas/backup/b.zip", "pics"},
        {"-c-", "-psecret", "out", "pics"},
        {"-a", "--", "pics/.zip", "pics/"},  // as "$folder.zip" in a loop that deletes the folder afterwards
        {"-m", ".tar.gz", "pics"},
        {"-m", "/A:2", "/h", "pics", "a.zip"},  // what "-a /h" knows
        {"-a", "/A:2", "/ext", "pics", "a.zip"},
        {"-c-", "/new", "pics"},
    };
    for (const Names& call : refused) {
        EXPECT_EQ(asScript(call), exitWrongCall) << testing::PrintToString(call) << printed;
        EXPECT_EQ(namesIn("."), before) << testing::PrintToString(call);
        EXPECT_EQ(namesIn("pics"), Names{"a.png"}) << testing::PrintToString(call);
    }
    // The same kind of words where they are clearly names: with "./" in front, behind "--", or
    // because the thing is there. The second call depends on the first, which has made the folder
    // "-oout".
    const Names meant[] = {
        {"-x", "a.zip", "./-oout"},          {"-x", "/O:all", "a.zip", "-oout"},  // it is there
        {"-x", "--", "a.zip", "-d", "pics"}, {"-x", "a.zip", "v1.2"},
        {"-x", "a.zip", "notes.txt"},        {"-weh", "photos.zip", "a.zip"},
        {"-a", "./~/$b.zip", "pics"},        {"-a", "$b 100%.zip", "pics"},
        {"-a", "out\\b/c.zip", "pics"},
    };
    // Makes "out\b" an existing folder, so that the backslash is part of a name and not a
    // separator.
    fs::create_directory("out\\b");
    for (const Names& call : meant) EXPECT_EQ(asScript(call), exitDone) << testing::PrintToString(call) << printed;
    // Behind the archive's name such a word is a missing item like any other, so the rest is
    // stored and the request fails.
    EXPECT_EQ(asScript({"-a", "c.zip", "pics", "-gone.txt"}), exitFailed);
    EXPECT_TRUE(fs::exists("c.zip")) << "what is there is stored, as beside any missing item";
}

// A loop packs each file beside itself, and another one extracts each archive into a folder of its name.
TEST_F(Requests, LoopsGiveArchivesAndFoldersTheNamesOfTheirFiles) {
    fs::create_directory("docs");
    fs::create_directory("in");
    // Names that look like options, variables, a home folder, a drive or a Windows path. The file
    // exists when it is packed, and its archive when it is extracted, which tells the program that
    // the odd name is meant.
    for (const std::string name : {"a.txt", "a.tar", "-1.txt", "$a", "~", "C:", "docs\\a.txt", "a\r"}) {
        write(folder / name, "a file");
        EXPECT_EQ(asScript({"-a", name + ".zip", name}), exitDone) << name << printed;
        fs::remove(name);
        // The archive is put elsewhere and the file is gone, so that the name is free for the
        // folder that the extraction makes.
        fs::rename(name + ".zip", "in/" + name + ".zip");
        EXPECT_EQ(asScript({"-x", "in/" + name + ".zip", name}), exitDone) << name << printed;
        EXPECT_TRUE(fs::exists(fs::path(name) / name)) << name;
    }
}

TEST_F(Requests, AFileThatGoesInAboveItsFolderIsTold) {
    // The archive has "pics/a.png". Given alone, the same file is stored as "a.png" beside it, and
    // the older copy in the folder stays as it was; the message tells that. notes.txt has no such
    // twin, so nothing is said.
    ASSERT_EQ(asScript({"-a", "a.zip", "pics"}), exitDone) << printed;
    EXPECT_EQ(asScript({"-a", "a.zip", "notes.txt"}), exitDone);
    EXPECT_EQ(printed.find("元のまま"), printed.npos) << printed;
    EXPECT_EQ(asScript({"-a", "a.zip", "pics/a.png"}), exitDone);
    EXPECT_NE(printed.find("「pics/a.png」は元のまま"), printed.npos) << printed;
    write(folder / "pics/a.png", "corrected");
    // Packing the folder gives the name "pics/a.png" again and really replaces the entry.
    EXPECT_EQ(asScript({"-a", "a.zip", "pics"}), exitDone);
    EXPECT_EQ(printed.find("元のまま"), printed.npos) << printed;
    EXPECT_EQ(tool({"unzip", "-p", "a.zip", "pics/a.png"}), 0);
    EXPECT_EQ(printed, "corrected") << "what the words advise";
}

TEST_F(Requests, AnExtractionTellsThatATarArchiveMayHaveBeenCutBetweenItsEntries) {
    ASSERT_EQ(tool({"tar", "-cf", "a.tar", "notes.txt", "notes.txt"}), 0);
    const auto isTold = [&] {
        EXPECT_EQ(asScript({"-x", "a.tar", "out", "/O:all"}), exitDone);
        return printed.find(GetText(Str::EndMarkMissing)) != printed.npos;
    };
    EXPECT_FALSE(isTold());
    // Each part of a tar fills blocks of 512 bytes: one for the header and one for the 9 bytes of
    // notes.txt. So the cut falls exactly between two whole entries, and only the missing end mark
    // shows it.
    fs::resize_file("a.tar", 1024);  // a header and its file
    EXPECT_TRUE(isTold());
}

TEST_F(Requests, ANewFileThatGoesInAboveItsFolderIsToldAlsoWhenItIsMoved) {
    for (const char* name : {"north/01.csv", "south/01.csv", "north/02.csv", "south/03.csv"})
        write(folder / name, name);
    // Two files from different folders are named from their common folder, so they go in as
    // "north/01.csv" and "south/01.csv".
    ASSERT_EQ(asScript({"-m", "day.zip", "north/01.csv", "south/01.csv"}), exitDone) << printed;
    EXPECT_EQ(printed.find("「north/」"), printed.npos) << printed;
    // Alone, the file loses its folder and lands at the top, although the archive has "north/".
    // After the move nothing on the disk would show that any more, so it must be told.
    EXPECT_EQ(asScript({"-m", "day.zip", "north/02.csv"}), exitDone);
    EXPECT_NE(printed.find("「north/」の中ではない"), printed.npos) << printed;
    EXPECT_EQ(asScript({"-a", "day.zip", "south/03.csv"}), exitDone);
    EXPECT_NE(printed.find("「south/」の中ではない"), printed.npos) << printed;
    EXPECT_EQ(asScript({"-a", "day.zip", "south"}), exitDone);
    EXPECT_EQ(printed.find("の中ではない"), printed.npos) << printed;

    for (const char* name : {"site/site/settings", "site/blog/page", "site/manage"}) write(folder / name, name);
    // The archive has "site/" from site/site and "blog/". "manage" lay beside these two, so the
    // top is its right place, although a folder "site" exists in the archive and on its path.
    ASSERT_EQ(asScript({"-a", "site.zip", "site/site", "site/blog"}), exitDone) << printed;
    EXPECT_EQ(asScript({"-a", "site.zip", "site/manage"}), exitDone);
    EXPECT_EQ(printed.find("の中ではない"), printed.npos) << "the folder lies beside the file: " << printed;
}

// Late files of another machine for the same day would take their place.
TEST_F(Requests, ANewFolderThatGoesInAboveItsFolderIsToldAlsoWhenItIsMoved) {
    const auto isTold = [&](std::vector<std::string> call) {
        EXPECT_EQ(asScript(std::move(call)), exitDone) << printed;
        return printed.find("の中ではない") != printed.npos;
    };
    const auto deliver = [&](const std::string& day) { write(folder / day / "raw/01.csv", day); };
    for (const std::string archive : {"days.zip", "days.7z"}) {
        for (const char* day : {"north/1204", "south/1204", "north/1205", "south/1206"}) deliver(day);
        // Packed together, the two days keep "north/" and "south/" in front. A later day given
        // alone goes in as plain "1205", and the same day of the other machine would then meet it
        // there.
        EXPECT_FALSE(isTold({"-m", archive, "north/1204", "south/1204"}));
        EXPECT_TRUE(isTold({"-m", archive, "north/1205"})) << archive << printed;
        EXPECT_TRUE(isTold({"-a", archive, "south/1206"})) << archive << printed;
        EXPECT_FALSE(isTold({"-a", archive, "north", "south"})) << printed;
    }
    for (const char* day : {"east/1204", "west/1204"}) deliver(day);
    // Whole folders keep their names, so there is nothing to tell. Their sources are gone
    // afterwards, and the next check has to work from the names in the archive alone.
    EXPECT_FALSE(isTold({"-m", "moved.zip", "east", "west"}));
    deliver("east/1205");
    EXPECT_TRUE(isTold({"-m", "moved.zip", "east/1205"})) << "the other folder went into the archive: " << printed;

    for (const char* day : {"north/1204", "north/1205"}) deliver(day);
    // This archive was begun with one day alone and has no folder "north", so the second day at
    // the top is in line with the first.
    EXPECT_FALSE(isTold({"-m", "north.zip", "north/1204"}));
    EXPECT_FALSE(isTold({"-m", "north.zip", "north/1205"})) << "it has no folders of others: " << printed;

    for (const char* name : {"site/site/a", "site/docs/a", "docs/a"}) write(folder / name, name);
    EXPECT_FALSE(isTold({"-a", "site.zip", "site/site", "site/docs"}));
    write(folder / "site/docs/b", "new");
    EXPECT_FALSE(isTold({"-a", "site.zip", "site/site", "site/docs"}))
        << "a project in a folder of its name: " << printed;
}

TEST_F(Requests, ListedFilesKeepTheirPathsBelowTheFolderOfTheList) {
    const auto listOf = [](const std::string& file) {
        std::error_code reason;
        return "?" + WriteSelectionListFile({file}, reason).string();
    };
    // Each list holds a single file, which would lose its folders if it were named on the command
    // line. The folder in front of the list keeps them: the entries are "lab/laser/1.csv" and
    // "lab/oven/1.csv", and not "1.csv" twice.
    for (const char* device : {"laser", "oven"}) {  // each hour only one of them has delivered anything
        const std::string file = std::string("lab/") + device + "/1.csv";
        write(folder / file, device);
        EXPECT_EQ(asScript({"-m", "out/lab.zip", folder / "", listOf(file)}), exitDone);
        EXPECT_FALSE(fs::exists(folder / file));
    }
    EXPECT_EQ(entriesOf("out/lab.zip"), "lab/laser/1.csv\nlab/oven/1.csv\n");
    EXPECT_EQ(asScript({"-m", "a.png.gz", folder / "", listOf("pics/a.png")}), exitDone)
        << "has no folders: " << printed;

    write(folder / "lab/oven/1.csv", "oven");
    ASSERT_EQ(asScript({"-a", "all.zip", "lab"}), exitDone);
    // With "lab/" in front the file is stored as "oven/1.csv", beside the "lab/oven/1.csv" from
    // before. The message names the one that stays unchanged.
    EXPECT_EQ(asScript({"-a", "all.zip", "lab/", listOf(folder / "lab/oven/1.csv")}), exitDone);
    EXPECT_NE(printed.find("「lab/oven/1.csv」は元のまま"), printed.npos) << printed;
    fs::create_directory_symlink("lab", "link");
    // The list reaches the file through a link. Compared as text its path does not lie below
    // "lab/", so the real folders have to be compared.
    EXPECT_EQ(asScript({"-a", "link.zip", "lab/", listOf(folder / "link/oven/1.csv")}), exitDone);
    EXPECT_EQ(entriesOf("link.zip"), "oven/1.csv\n");
}

TEST_F(Requests, WhoAddsAFolderBesideItsContentsIsToldSo) {
    for (const char* name : {"home/a/1", "home/2", "other/2", "other/3", "other/4"}) write(folder / name, name);
    // Packs what is in the folder without the folder itself, so the entries are "a/1" and "2". The
    // folder "other" shares just the one name "2" with them.
    ASSERT_EQ(tool({"sh", "-c", "cd home && 7z a ../a.zip ."}), 0) << printed;
    EXPECT_EQ(asScript({"-a", "a.zip", "other"}), exitDone);
    EXPECT_EQ(printed.find("元のまま"), printed.npos) << "one equal name means nothing" << printed;
    // This gives "home/a/1" and "home/2" beside the entries without "home/", so the contents stand
    // there twice and the old ones are not updated.
    EXPECT_EQ(asScript({"-a", "a.zip", "home"}), exitDone);
    EXPECT_NE(printed.find("などは元のまま"), printed.npos) << printed;
    ASSERT_EQ(tool({"sh", "-c", "rm a.zip && cd home && 7z a ../a.zip ."}), 0) << printed;
    // Given as items, the contents are named from their common folder "home" and meet the existing
    // entries.
    EXPECT_EQ(asScript({"-a", "a.zip", "home/a", "home/2"}), exitDone);
    EXPECT_EQ(printed.find("元のまま"), printed.npos) << "what the words advise" << printed;
}

TEST_F(Requests, ASlashBehindALinkMeansItsFolder) {
    fs::create_symlink("pics", "album");
    for (const char* archive : {"a.7z", "a.tar.gz", "a.zip"}) {
        // The slash asks for what the link leads to: the files go in under the name of the link.
        // "out/" shows that an empty folder with a slash is stored, too.
        EXPECT_EQ(asScript({"-a", archive, "album/", "out/"}), exitDone) << printed;
        const std::string entries = entriesOf(archive);
        EXPECT_NE(entries.find("album/a.png\n"), entries.npos) << entries;
        EXPECT_NE(entries.find("out/\n"), entries.npos) << entries;
    }
    // Without the slash the link itself is stored, as one entry with nothing below it.
    EXPECT_EQ(asScript({"-a", "link.7z", "album"}), exitDone) << printed;
    EXPECT_EQ(entriesOf("link.7z"), "album\n");
    // Moving takes the link away, and what it leads to stays.
    EXPECT_EQ(asScript({"-m", "moved.7z", "album/"}), exitDone) << printed;
    EXPECT_FALSE(fs::is_symlink("album"));
    EXPECT_TRUE(fs::exists("pics/a.png"));
}

TEST_F(Requests, NoFolderTakesThePlaceOfAMissingDisk) {
    // Folders for a new archive are otherwise made on the way. Below a place for disks that would
    // fill the system's own disk instead of the missing one, so it has to fail. The last line
    // tidies up in case it did not.
    const fs::path disk = "/mnt/no such disk";
    EXPECT_EQ(asScript({"-a", disk / "backup.zip", "notes.txt"}), exitFailed);
    EXPECT_FALSE(fs::exists(disk));
    fs::remove_all(disk);
}

TEST_F(Requests, QuestionsTakeALineOfInput) {
    const std::string text(100, 'x');  // mscompress garbles very short ones
    write(folder / "notes.txt", text);
    ASSERT_EQ(tool({"sh", "-c", "zip -qP secret locked.zip notes.txt x.doc && mscompress notes.txt"}), 0) << printed;
    std::string answers;
    for (int line = 0; line < 100; ++line) answers += "y\n";
    // Every "y" is taken as a password. The 100 lines would allow 100 tries, and few lines of
    // output show that it gives up early.
    EXPECT_EQ(asScript({"-x", "locked.zip", "out"}, answers), exitFailed);
    EXPECT_LT(std::ranges::count(printed, '\n'), 10) << "three wrong passwords are enough";

    write(folder / "notes.txt", "newer");
    // No input means no answer, and no answer must not be taken as consent: the newer file stays.
    // With a "y" the same request replaces it.
    EXPECT_EQ(asScript({"-exp", "notes.txt_"}), exitFailed);
    EXPECT_NE(printed.find("回答がないため"), printed.npos) << printed;
    EXPECT_EQ(read("notes.txt"), "newer");
    EXPECT_EQ(asScript({"-exp", "notes.txt_"}, "y\n"), exitDone) << printed;
    EXPECT_EQ(read("notes.txt"), text);
}

TEST_F(Requests, NamesAreData) {
    // All of these exist as files, and look like a request, lists, a quoted word, two lines and a
    // pattern. Behind "--" they must be taken as they are.
    const Names odd = {"-x", "?a b", "@\"q\"", "line\nfeed", "st*r"};
    for (const std::string& name : odd) write(folder / "odd" / name, name);
    write(folder / "odd/star", "no wildcard takes it");
    // asScript starts the program in `folder`, so this moves it to the odd names. It is set back
    // at the end, because the base class uses it after the test.
    folder /= "odd";
    Names call = {"-a", "/del", "--", "-*\n.$$$.zip"};
    call.insert(call.end(), odd.begin(), odd.end());
    EXPECT_EQ(asScript(call), exitDone) << printed;
    EXPECT_EQ(asScript({"-weh", "/n", "--", "-back", "-*\n.$$$.zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn(folder / "-back"), odd);
    // /del has removed exactly the sources. "star" is still there, which shows that "st*r" was not
    // used as a pattern.
    EXPECT_EQ(namesIn(folder), (Names{"-*\n.$$$.zip", "-back", "star"}));
    folder = folder.parent_path();
}

TEST_F(Requests, ANamedPipeIsNotWaitedFor) {
    // Opening a pipe to read it waits until somebody writes, and here nobody does. A program that
    // opened it plainly would hang, and the test with it.
    ASSERT_EQ(mkfifo("pipe.exe", 0600), 0);
    EXPECT_EQ(asScript({"-sign", "pipe.exe"}), exitFailed);
    EXPECT_EQ(asScript({"-x", "pipe.exe", "out"}), exitFailed);
    EXPECT_NE(printed.find("先にファイルに保存してください"), printed.npos) << printed;
}

TEST_F(Requests, SeveralArchivesEndWithASummary) {
    ASSERT_EQ(withWindows({"-c-", "/A:2", ".", "notes.txt", "README.TXT"}), exitDone);
    write(folder / "cut.zip", "no archive");
    WriteProfileInt({"Option", "LogOut"}, 1);
    // "pics" is a folder and gets no line in the summary, while the file that is no archive gets
    // one with an error. The archives behind it are still extracted.
    const QString summary = logOf({"-weh", "out", "notes.zip", "pics", "cut.zip", "README.ZIP"});
    EXPECT_EQ(summary.trimmed(), "'notes.zip'  ==> No error.\n'cut.zip'  ==> Error !\n'README.ZIP'  ==> No error.");
    EXPECT_EQ(read("out/README/README.TXT"), "README.TXT");

    WriteProfileInt({"Option", "LogOut"}, 0);
    // Asks whether to make the folder that is not there; after a No nothing is made. With /m the
    // folder is asked for by the request itself, so there is no question.
    EXPECT_EQ(withWindows({"-e", "new", "notes.zip"}, {{Button::No}}), exitFailed);
    EXPECT_FALSE(fs::exists("new"));
    EXPECT_EQ(withWindows({"-e", "/m", "own", "notes.zip"}), exitDone);
    EXPECT_EQ(namesIn("own"), Names{"notes.txt"});
    fs::rename("notes.zip", "notes");
    // The folder cannot be made where the archive lies, so it gets the next free name instead.
    EXPECT_EQ(withWindows({"-e", "/m", "notes", "notes"}), exitDone);  // the archive itself has that name
    EXPECT_EQ(namesIn("notes (1)"), Names{"notes.txt"});
    fs::rename("notes", "notes.zip");
    // ManyArc decides whether one destination is asked for both archives or one for each. No
    // answers are prepared, so the request fails and only the number of questions counts.
    for (const bool asksOnce : {true, false}) {
        WriteProfileInt({"Option", "ManyArc"}, asksOnce);
        EXPECT_EQ(withWindows({"-we", "notes.zip", "README.ZIP"}), exitFailed);
        EXPECT_EQ(said.size(), asksOnce ? 1u : 2u);
    }
}

TEST_F(Requests, DocumentsAndProgramsBesideArchivesStayAsTheyAre) {
    for (const char* name : {"a.zip", "letter.docx"}) ASSERT_EQ(tool({"zip", "-q", name, "notes.txt"}), 0);
    fs::copy_file("/bin/true", "program");
    // A .docx is a ZIP inside, and programs can contain archives, but next to a real archive they
    // were only selected along with it. Only "a" is made, and no question comes.
    EXPECT_EQ(withWindows({"-weh", "out", "a.zip", "letter.docx", "program"}), exitDone);
    EXPECT_EQ(namesIn("out"), Names{"a"});
    EXPECT_EQ(withWindows({"-weh", "out", "letter.docx"}), exitDone);
    EXPECT_EQ(namesIn("out"), (Names{"a", "letter"})) << "alone it was meant";
    write(folder / "OLD.ZOO", "ZOO 2.10 Archive.");
    // The beginning marks a known kind of archive that cannot be read here. Unlike the document it
    // must not be passed over in silence.
    EXPECT_EQ(withWindows({"-weh", "new", "a.zip", "OLD.ZOO"}, {{Button::Ok}}), exitFailed);
    ASSERT_EQ(said.size(), 1u) << "an archive that cannot be read is told";
    EXPECT_TRUE(said.front().contains("OLD.ZOO")) << said.front().toStdString();
    // A small tar is filled up to 10,240 bytes, so pieces of 4,000 make three: aa, ab and ac. All
    // three are named, and must give one folder "c".
    EXPECT_EQ(tool({"sh", "-c", "tar cf - letter.docx | split -b 4000 - c.tar."}), exitDone);
    EXPECT_EQ(withWindows({"-weh", "joined", "c.tar.aa", "c.tar.ab", "c.tar.ac"}), exitDone);
    EXPECT_EQ(namesIn("joined/c"), Names{"letter.docx"});
    for (const char* name : {"b.zip.002", "b.zip.003", "report.002"}) write(folder / name, "1234");
    // Two later parts without the first one: that is told once and not for each part. report.002
    // only has a similar ending.
    EXPECT_EQ(withWindows({"-weh", "last", "a.zip", "b.zip.002", "b.zip.003", "report.002"}, {{Button::Ok}}),
              exitFailed);
    ASSERT_EQ(said.size(), 1u) << "the first part is missing";
    EXPECT_TRUE(said.front().contains("b.zip.002")) << said.front().toStdString();
}

TEST_F(Requests, ACancelledQuestionAsksAboutTheOtherArchives) {
    ASSERT_EQ(tool({"zip", "-q", "a.zip", "notes.txt"}) + tool({"zip", "-q", "b.zip", "x.doc"}), 0);
    for (const auto& [name, item] : {std::pair("c.zip", "notes.txt"), {"d.zip", "x.doc"}})
        ASSERT_EQ(tool({"zip", "-qP", "secret", name, item}), 0);
    write(folder / "out/notes.txt", "old");
    const QString stops = Tr(Str::StopRemainingQuestion);
    // Asks about the old file, or for a password.
    for (const auto& [first, next] : {std::pair("a.zip", "b.zip"), {"c.zip", "d.zip"}}) {
        // The Cancel concerns the first archive; the next question is whether to stop the rest as
        // well. Yes leaves x.doc unextracted, and No further down goes on with it, though the
        // request still counts as failed.
        EXPECT_EQ(withWindows({"-weh", "/n", "out", first, next}, {{Button::Cancel}, {Button::Yes}}), exitFailed);
        ASSERT_EQ(said.size(), 2u) << first;
        EXPECT_EQ(said.back(), stops);
        EXPECT_FALSE(fs::exists("out/x.doc"));
    }
    EXPECT_EQ(withWindows({"-weh", "/n", "out", "a.zip", "b.zip"}, {{Button::Cancel}, {Button::No}}), exitFailed);
    EXPECT_TRUE(fs::exists("out/x.doc"));
    EXPECT_EQ(read("out/notes.txt"), "old");
}

TEST_F(Requests, AllOlderFilesAreNotThoseThatTheBatchHasJustBrought) {
    // All three archives hold the same two names, and each file contains the name of its archive,
    // so the contents tell which one won.
    for (const char* archive : {"1.zip", "2.zip", "3.zip"}) {
        for (const char* name : {"cover", "notes"}) write(folder / name, archive);
        ASSERT_EQ(tool({"zip", "-q", archive, "cover", "notes"}), 0);
    }
    constexpr int all = 1002;
    // The first "all" replaces the two files from before the batch. It does not cover those that
    // 1.zip has just brought: in the first case 2 files in 2 further archives give 4 questions,
    // each answered No, and in the second case another "all" settles them at once.
    const struct {
        Answers answers;
        const char* left;
    } cases[] = {{{{all}, {Button::No}, {Button::No}, {Button::No}, {Button::No}}, "1.zip"}, {{{all}, {all}}, "3.zip"}};
    for (const auto& [answers, left] : cases) {
        for (const char* name : {"cover", "notes"}) write(folder / "out" / name, "old");
        // Waits until the disk's clock has moved on. The old files would otherwise have the same
        // change time as those of the batch, and could not be told apart from them.
        do write(folder / "later", "");
        while (ChangeTimeOf(folder / "later") == ChangeTimeOf(folder / "out/notes"));
        EXPECT_EQ(withWindows({"-weh", "/n", "out", "1.zip", "2.zip", "3.zip"}, answers), exitDone);
        EXPECT_EQ(said.size(), answers.size());
        for (const char* name : {"cover", "notes"}) EXPECT_EQ(read(folder / "out" / name), left);
    }
}

TEST_F(Requests, WhatFailsInABatchIsNamedWithItsArchive) {
    ASSERT_EQ(tool({"zip", "-q0", "a.zip", "notes.txt"}) + tool({"zip", "-q", "b.zip", "notes.txt"}), 0);
    std::string bytes = read("a.zip");
    // Searches backwards from the central directory. With -0 the data is stored as it is and
    // follows the name in the local header, so the last "notes" before that point is the data.
    bytes[bytes.rfind("notes", bytes.find("PK\1\2"))] ^= 1;  // its data, not its name
    for (const char* name : {"a.zip", "c.zip"}) write(folder / name, bytes);
    EXPECT_EQ(withWindows({"-weh", "out", "a.zip", "b.zip", "c.zip"}, {{Button::Ok}}), exitFailed);
    ASSERT_EQ(said.size(), 1u) << "nobody need be there to close a box for each";
    for (const char* name : {"a.zip", "c.zip", "notes.txt"})
        EXPECT_TRUE(said.front().contains(name)) << said.front().toStdString();
}

TEST_F(Requests, WhatADamagedArchiveLacksIsToldInOneBox) {
    ASSERT_EQ(tool({"zip", "-q0", "a.zip", "notes.txt"}), 0);
    const std::string bytes = read("a.zip");
    // Cuts off the central directory and one byte more. So the entries have to be found by their
    // local headers, and the only file is one byte short: two things to tell, in a single box.
    write(folder / "a.zip", bytes.substr(0, bytes.find("PK\1\2") - 1));
    EXPECT_EQ(withWindows({"-weh", "out", "a.zip"}, {{Button::Ok}}), exitFailed);
    ASSERT_EQ(said.size(), 1u);
    EXPECT_TRUE(said.front().contains(Tr(Str::UsingLocalHeaders))) << said.front().toStdString();
    EXPECT_TRUE(said.front().contains("notes.txt: ")) << said.front().toStdString();
}

TEST_F(Requests, APasswordIsAskedForOnceAndKeepsNoOtherArchiveWaiting) {
    for (const auto& [name, password] : {std::pair("a.zip", "one"), {"b.zip", "two"}, {"c.zip", "one"}})
        ASSERT_EQ(tool({"zip", "-qP", password, name, "notes.txt"}), 0);
    ASSERT_EQ(tool({"zip", "-q", "open.zip", "notes.txt"}), 0);
    // a.zip is named first but needs a password, so open.zip is done before it. The Cancel then
    // costs only the locked archive.
    EXPECT_EQ(withWindows({"-weh", "out", "a.zip", "open.zip"}, {{Button::Cancel}}), exitFailed);
    EXPECT_EQ(namesIn("out"), Names{"open"});
    fs::remove_all("out/open");
    const Names all = {"-weh", "out", "a.zip", "b.zip", "c.zip", "open.zip"};
    // "one" opens a.zip and c.zip, "two" opens b.zip: two questions for three locked archives.
    EXPECT_EQ(withWindows(all, {{Button::Ok, "one"}, {Button::Ok, "two"}}), exitDone);
    EXPECT_EQ(said.size(), 2u);
    EXPECT_EQ(namesIn("out"), (Names{"a", "b", "c", "open"}));
}

TEST_F(Requests, ResultsGoToStandardOutput) {
    ASSERT_EQ(tool({"sh", "-c", "zip -q a.zip x.doc && mscompress notes.txt && mv notes.txt_ out/"}), 0) << printed;
    const std::string program = "'" + (GetProgramFolder() / "kavoro").string() + "' ";
    for (const auto& [request, words] :
         {std::pair("-FF a.zip", "ヘッダエラーはありません"), std::pair("-exp out/notes.txt_", "/out/notes.txt\n")}) {
        // Standard error is thrown away, so what is found must have come by standard output, where
        // a script can pick it up.
        EXPECT_EQ(tool({"sh", "-c", program + request + " 2>/dev/null"}), exitDone) << request;
        EXPECT_NE(printed.find(words), printed.npos) << request << ": " << printed;
    }
}

TEST_F(Requests, TerminalsObeyNoNameInAnArchive) {
    // The name holds an escape sequence that would turn the text of a terminal red. No request
    // that prints the name may pass the escape character on.
    write(folder / "pics/\x1B[31m", "");
    EXPECT_EQ(asScript({"-a", "a.7z", "pics"}), exitDone) << printed;
    for (const char* request : {"-x", "-x", "-clp"}) {  // the second time it is there already, which is told
        asScript(std::string_view(request) == "-x" ? Names{request, "a.7z", "out"} : Names{request, "a.7z"});
        EXPECT_EQ(printed.find('\x1B'), printed.npos) << request;
    }
}

TEST_F(Requests, AllVolumesOfASetMeanOneArchive) {
    // Volumes of 100 bytes each. If both names counted as archives, the second extraction would
    // meet the notes.txt of the first and fail for lack of an answer.
    ASSERT_EQ(tool({"7z", "a", "-v100b", "set.7z", "notes.txt"}), 0);
    EXPECT_EQ(asScript({"-weh", "/n", "out", "set.7z.002", "set.7z.001"}), exitDone) << printed;
    EXPECT_EQ(namesIn("out"), Names{"notes.txt"});
}

TEST_F(Requests, WhatIsMadeOfEachItemCanLieBesideIt) {
    std::filesystem::create_directories(folder / "one");
    std::filesystem::create_directories(folder / "two");
    // Two archives of one name in different folders: "beside" must use the folder of each archive
    // and not the one of the first.
    ASSERT_EQ(tool({"zip", "-q", "one/a.zip", "notes.txt"}) + tool({"zip", "-q", "two/a.zip", "x.doc"}), 0);
    EXPECT_EQ(asScript({"-weh", "/beside", "--", "one/a.zip", "two/a.zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn("one/a"), Names{"notes.txt"});
    EXPECT_EQ(namesIn("two/a"), Names{"x.doc"});
    // With /n the contents go directly into the archive's folder. This is why "one" and "two" hold
    // both the folder "a" from before and the single files.
    EXPECT_EQ(asScript({"-weh", "/beside", "/n", "--", "one/a.zip", "two/a.zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn("two"), (Names{"a", "a.zip", "x.doc"}));
    // Only the name of the new archive depends on the item: the ending of "a.zip" is replaced,
    // that of "x.doc" is kept.
    EXPECT_EQ(asScript({"-c-", "/beside", "/A:22", "--", "one/a.zip", "two/x.doc"}), exitDone) << printed;
    EXPECT_EQ(namesIn("one"), (Names{"a", "a.7z", "a.zip", "notes.txt"}));
    EXPECT_EQ(namesIn("two"), (Names{"a", "a.zip", "x.doc", "x.doc.7z"}));
}

TEST_F(Requests, ArchivesThatDifferOnlyInCaseDoNotMeetOnADiskThatFoldsIt) {
    // The last two bring such folders of their own.
    const std::string make =
        "for place in Roof roof; do mkdir $place; echo $place >$place/today; zip -qj $place.zip $place/today; "
        "zip -qr from-$place.zip $place; done";
    ASSERT_EQ(tool({"sh", "-c", make}), 0) << printed;
    // Makes a small NTFS disk in a file and mounts it so that upper and lower case are the same
    // there. Its output is thrown away, since a failure only skips the test.
    const std::string mount =
        "exec >/dev/null 2>&1; mkdir -p out; truncate -s 8M disk; mkfs.ntfs -FQq disk && "
        "lowntfs-3g -o ignore_case disk out";
    if (tool({"sh", "-c", mount}) != 0) GTEST_SKIP() << "only root can mount a disk";
    // "Roof" and "roof" are different names for the program, but one folder on this disk. Without
    // noticing that, /O:all would let the second archive overwrite the file of the first.
    EXPECT_EQ(asScript({"-weh", "/O:all", "out", "Roof.zip", "roof.zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn("out"), (Names{"roof", "roof (1)"}));
    EXPECT_EQ(tool({"sh", "-c", "rm -r out/*"}), 0);
    WriteProfileInt({"Option", "NotMakeDoubleDir"}, 2);  // no folder for a single entry
    // The first archive brings its single folder directly, as "roof". The second would land in the
    // same one, so it gets a folder with its own name.
    EXPECT_EQ(asScript({"-weh", "/O:all", "out", "from-Roof.zip", "from-roof.zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn("out"), (Names{"from-roof", "roof"}));
    EXPECT_EQ(tool({"umount", "out"}), 0);
}

TEST_F(Requests, ArchivesThatDifferInTheirEndingsDoNotMeet) {
    ASSERT_EQ(tool({"7z", "a", "a.7z", "notes.txt"}) + tool({"7z", "a", "a.zip", "notes.txt"}), 0);
    // Both would give the folder "a". Within one batch the second gets a free name.
    EXPECT_EQ(asScript({"-weh", "out", "a.7z", "a.zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn("out"), (Names{"a", "a (1)"}));
    // This time the folder comes from an earlier run. It is used as it is, and the file in it
    // needs an answer that nobody gives.
    EXPECT_EQ(asScript({"-weh", "out", "a.7z"}), exitFailed) << "the folder is there from before";
    // A browser calls the second download of a name so.
    ASSERT_EQ(tool({"zip", "-q", "a (1).zip", "x.doc"}), 0);
    // "a (1)" belongs to the archive of that name, even though it comes last. So a.zip must look
    // further and gets "a (2)".
    EXPECT_EQ(asScript({"-weh", "each", "a.7z", "a.zip", "a (1).zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn("each"), (Names{"a", "a (1)", "a (2)"}));
    EXPECT_EQ(namesIn("each/a (1)"), Names{"x.doc"});
}

TEST_F(Requests, WhetherADoubledFolderIsLeftOutIsAskedOnce) {
    for (const char* name : {"a", "b", "c"}) {
        write(folder / name / "inside.txt", name);
        ASSERT_EQ(tool({"zip", "-qr", std::string(name) + ".zip", name}), 0);
    }
    const Names all = {"-weh", "out", "a.zip", "b.zip", "c.zip"};
    // Who stops the first one and goes on is asked again.
    EXPECT_EQ(withWindows(all, {{Button::Cancel}, {Button::No}, {Button::Yes}}), exitFailed);
    EXPECT_EQ(said.size(), 3u);
    EXPECT_EQ(namesIn("out"), (Names{"b", "c"}));
    EXPECT_EQ(namesIn("out/c"), Names{"inside.txt"});
}

TEST_F(Requests, AFolderFromAMacIsNotDoubledEither) {
    // Two spellings of the same letter: the plain one with the voice mark as a character of its
    // own, and the single character. On most Linux disks they are different names that look alike.
    const std::string apart = "か\u3099", composed = "が";
    write(folder / apart / "notes.txt", "text");
    ASSERT_EQ(tool({"zip", "-qr", composed + ".zip", apart}), 0);
    EXPECT_EQ(asScript({"-weh", "out", composed + ".zip"}), exitDone) << printed;
    // The folder in the archive and the archive's name differ only in spelling, so no further
    // folder is put around it.
    EXPECT_EQ(namesIn("out/" + apart), Names{"notes.txt"});
    write(folder / "there" / composed / "own.txt", "text");
    // Now the other spelling is there already. The files must go into that folder instead of
    // making one beside it.
    EXPECT_EQ(asScript({"-weh", "there", composed + ".zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn("there"), Names{composed}) << "two folders that look the same";
}

// Macs write voice marks as characters of their own: a shared folder may hold both spellings.
TEST_F(Requests, ANamedEntryOfATarDoesNotBringTheOneThatLooksTheSame) {
    const std::string apart = "か\u3099", composed = "が";
    for (const std::string& name : {apart, composed}) write(folder / "in" / name / "notes.txt", name);
    ASSERT_EQ(tool({"tar", "-cf", "both.tar", "-C", "in", apart, composed}), 0);
    // Here both spellings are real entries, so the comparison that forgives the spelling must
    // stand back when one matches exactly. This holds for a named file and for a named folder.
    EXPECT_EQ(asScript({"-x", "both.tar", "file", composed + "/notes.txt"}), exitDone) << printed;
    EXPECT_EQ(asScript({"-x", "both.tar", "folder", composed}), exitDone) << printed;
    EXPECT_EQ(namesIn("file"), Names{composed});
    EXPECT_EQ(namesIn("folder"), Names{composed});
}

TEST_F(Requests, NothingDecodedStaysOfTheTarsOfABatch) {
    ASSERT_EQ(tool({"tar", "czf", "a.tgz", "notes.txt", "x.doc"}) + tool({"tar", "czf", "b.tgz", "pics"}), 0);
    EXPECT_EQ(withWindows({"-weh", "out", "a.tgz", "b.tgz"}), exitDone);
    EXPECT_EQ(namesIn("out"), (Names{"a", "b"}));
    // An unpacked tar can be kept as a file that is deleted but still open, and it takes up room
    // until it is closed. The links of the open files show whether one is left after the batch.
    for (const fs::directory_entry& open : fs::directory_iterator("/proc/self/fd")) {
        std::error_code closed;
        const std::string file = fs::read_symlink(open, closed);
        EXPECT_FALSE(file.ends_with("/tar (deleted)")) << file;
    }
}

TEST_F(Requests, SingleItemsOfOneNameDoNotMeet) {
    WriteProfileInt({"Option", "NotMakeDoubleDir"}, 2);           // no folder for a single item
    WriteProfileString({"Option", "UserExtractOption"}, "-a1 ");  // replaces without a question
    ASSERT_EQ(tool({"zip", "-q", "a.zip", "notes.txt"}) + tool({"zip", "-qr", "c.zip", "pics"}), 0);
    ASSERT_EQ(tool({"zip", "-q", "pics.zip", "notes.txt", "x.doc"}), 0);
    write(folder / "notes.txt", "of another month");
    ASSERT_EQ(tool({"zip", "-q", "b.zip", "notes.txt"}), 0);
    // a.zip puts its single notes.txt directly into "out". The one of b.zip would replace it, so
    // it gets the folder "b". c.zip brings "pics" itself, and pics.zip, which has two items and
    // needs a folder, must take "pics (1)".
    EXPECT_EQ(asScript({"-weh", "out", "a.zip", "b.zip", "c.zip", "pics.zip"}), exitDone) << printed;
    EXPECT_EQ(namesIn("out"), (Names{"b", "notes.txt", "pics", "pics (1)"}));
    EXPECT_EQ(read("out/notes.txt"), "notes.txt");
    // In a batch of its own there is nothing to protect, and the setting to replace applies again.
    EXPECT_EQ(asScript({"-weh", "out", "b.zip"}), exitDone) << printed;
    EXPECT_EQ(read("out/notes.txt"), "of another month") << "what is there from before gives way, as the settings say";
}

TEST_F(Requests, ASecondSetOfVolumesGetsAFreeName) {
    // The first volume is pics001.CAB. A look for "pics.CAB" would find the name free, and the
    // second run would overwrite the volumes of the first.
    for (int run = 0; run < 2; ++run) EXPECT_EQ(withWindows({"-a", "/h", "/A:6", "out", "pics"}), exitDone);
    EXPECT_EQ(namesIn("out"), (Names{"pics (1)001.CAB", "pics001.CAB"}));
}

TEST_F(Requests, OnePasswordServesAllAndAChangeNeverLeavesThemOpen) {
    // Asks another program. An archive without encryption opens with whatever password, so a
    // success with "any" means that it is open.
    const auto opensWith = [&](const char* archive, const char* password) {
        return tool({"7z", "t", std::string("-p") + password, archive}) == 0;
    };
    // The quotation mark in the password would end it early if it were passed on in a quoted
    // command line.
    ASSERT_EQ(asScript({"-c-", "/A:2", "/P", ".", "notes.txt", "pics"}, "o\"ld\n"), exitDone) << printed;
    // The new password is read first and the present one second. The latter is missing here and
    // wrong in the next call; both times the archive must keep its old one.
    EXPECT_EQ(asScript({"-E", "notes.zip"}, "new\n"), exitFailed);
    EXPECT_NE(printed.find("今のパスワード"), printed.npos) << printed;
    EXPECT_EQ(asScript({"-E", "notes.zip"}, "new\nwrong\n"), exitFailed);
    EXPECT_NE(printed.find(GetText(Str::WrongPassword)), printed.npos) << printed;
    EXPECT_TRUE(opensWith("notes.zip", "o\"ld"));
    EXPECT_FALSE(opensWith("notes.zip", "new"));
    EXPECT_EQ(asScript({"-E", "notes.zip", "pics.zip"}, "new\no\"ld\n"), exitDone) << printed;
    EXPECT_TRUE(opensWith("pics.zip", "new"));
    EXPECT_FALSE(opensWith("pics.zip", "any"));
    // x.doc fails the request but does not keep the ZIP behind it from being decrypted.
    EXPECT_EQ(asScript({"-ED", "notes.zip", "x.doc", "pics.zip"}, "new\n"), exitFailed) << "one is no ZIP";
    EXPECT_TRUE(opensWith("pics.zip", "any"));
    fs::copy_file("notes.zip", "talk.odp");
    // Both are open already. Only notes.zip is named, and the document is not mentioned as an
    // archive.
    EXPECT_EQ(withWindows({"-ED", "notes.zip", "talk.odp"}), exitFailed) << "the other one is no archive to its user";
    EXPECT_EQ(said, std::vector{Tr(Str::NotEncrypted, (folder / "notes.zip").string())});
}

TEST_F(Requests, ArchivesThatDidNotGetTheNewPasswordAreNamedAtTheEnd) {
    ASSERT_EQ(tool({"7z", "a", "other.7z", "notes.txt"}) + tool({"zip", "-q", "plain", "notes.txt"}), 0);
    // Bytes of a program in front of an archive, as self-extracting archives have them. They are
    // archives whose password did not change, so both must appear in the list at the end.
    write(folder / "7z.exe", "MZ" + std::string(100, ' ') + read("other.7z"));  // as a program for DOS
    write(folder / "zip.exe", "MZ" + std::string(100, ' ') + read("plain.zip"));
    for (const char* archive : {"a.zip", "b.zip", "c.zip", "d.zip"})
        ASSERT_EQ(tool({"7z", "a", "-pold", archive, "notes.txt"}), 0);
    WriteProfileInt({"Unzip32", "NotUsePasswordMask"}, 1);  // typed once
    const Answers answers = {{Button::Ok, "new"}, {Button::No}, {Button::Yes}, {Button::Ok, "old"}, {Button::Cancel}};
    const Names request = {"-E", "a.zip", "b.zip", "c.zip", "d.zip", "other.7z", "x.doc", "7z.exe", "zip.exe"};
    // Only b.zip gets the new password. The last box counts it and names every other archive, so
    // that the user does not believe them changed; x.doc is no archive and is not named.
    EXPECT_EQ(withWindows(request, answers), exitFailed);
    DeleteProfileValue({"Unzip32", "NotUsePasswordMask"});
    ASSERT_FALSE(said.empty());
    EXPECT_EQ(said.back(), Tr(Str::ZipsEncryptedCount, 1) +
                               "\n\n変更していない書庫: 'other.7z', 'a.zip', 'c.zip', 'd.zip', '7z.exe', 'zip.exe'");
}

TEST_F(Requests, WhatIsSaidOfAChangedPasswordIsSo) {
    // One archive with two passwords. The first entry is decrypted and the second skipped, and the
    // result must be called partial and not a success.
    ASSERT_EQ(tool({"7z", "a", "-pold", "a.zip", "notes.txt"}) + tool({"7z", "a", "-pother", "a.zip", "x.doc"}), 0);
    const Answers skipsOne = {{Button::Ok, "old"}, {AskPasswordControl::Skip}};
    EXPECT_EQ(withWindows({"-ED", "a.zip"}, skipsOne), exitFailed);
    ASSERT_FALSE(said.empty());
    EXPECT_TRUE(said.back().contains("一部の項目だけ、暗号化を解除しました。")) << said.back().toStdString();

    ASSERT_EQ(tool({"7z", "a", "-pold", "b.zip", "notes.txt"}), 0);
    // Here the new password is the same as the old one, and the words say that it was kept. After
    // a real change they must not appear.
    EXPECT_EQ(asScript({"-E", "b.zip"}, "old\nold\n"), exitDone);
    EXPECT_NE(printed.find(PasswordKeptText), printed.npos) << printed;
    EXPECT_EQ(asScript({"-E", "b.zip"}, "new\nold\n"), exitDone);
    EXPECT_EQ(printed.find(PasswordKeptText), printed.npos) << printed;
}

TEST_F(Requests, WhoAddsWithAPasswordIsToldWhatStaysOpen) {
    const auto isTold = [&] { return printed.find("1 個の項目は暗号化されていません") != printed.npos; };
    for (const char* archive : {"a.zip", "a.7z"}) {
        ASSERT_EQ(asScript({"-a", archive, "notes.txt"}), exitDone) << printed;
        // Encrypts only what is added now: notes.txt from before stays readable, and that one
        // entry is told. When it is stored again with /O:all, none is left open.
        EXPECT_EQ(asScript({"-a", "/P", archive, "x.doc"}, "secret\n"), exitDone) << printed;
        EXPECT_TRUE(isTold()) << printed;
        EXPECT_EQ(asScript({"-a", "/P", "/O:all", archive, "notes.txt"}, "secret\n"), exitDone) << printed;
        EXPECT_FALSE(isTold()) << printed;
    }
}

TEST_F(Requests, EachOldPasswordIsAskedForOnce) {
    const Names archives = {"a.zip", "b.zip", "c.zip", "d.zip"};
    // Two passwords take turns over four archives. The input has one line for each, and one more
    // for the new password when encrypting, so a second question for the same password would find
    // no line and fail.
    for (const bool encrypts : {true, false}) {
        for (size_t i = 0; i < archives.size(); ++i) {
            fs::remove(archives[i]);
            ASSERT_EQ(tool({"7z", "a", i % 2 ? "-psecond" : "-pfirst", archives[i], "notes.txt"}), 0);
        }
        Names arguments = archives;
        arguments.insert(arguments.begin(), encrypts ? "-E" : "-ED");
        EXPECT_EQ(asScript(arguments, encrypts ? "new\nfirst\nsecond\n" : "first\nsecond\n"), exitDone) << printed;
    }
}

TEST_F(Requests, APasswordThatDoesNotFitTheFirstArchiveIsTriedOnTheOthers) {
    ASSERT_EQ(tool({"7z", "a", "-plast year", "a.zip", "notes.txt"}), 0);
    ASSERT_EQ(tool({"7z", "a", "-pold", "b.zip", "notes.txt"}), 0);
    // "old" does not open a.zip, so the next line is read. b.zip must then be tried with the "old"
    // that failed before, as there is no third line.
    EXPECT_EQ(asScript({"-t", "a.zip", "b.zip"}, "old\nlast year\n"), exitDone) << printed;
    // No password for a.zip is given, so it keeps its own, and b.zip gets the new one all the
    // same. The request fails for the first one.
    EXPECT_EQ(asScript({"-E", "a.zip", "b.zip"}, "new\nold\n"), exitFailed);
    EXPECT_EQ(tool({"7z", "t", "-plast year", "a.zip"}), 0);
    EXPECT_EQ(tool({"7z", "t", "-pnew", "b.zip"}), 0) << printed;
    EXPECT_EQ(asScript({"-ED", "a.zip", "b.zip"}, "new\n"), exitFailed);
    EXPECT_EQ(tool({"7z", "t", "-pany", "b.zip"}), 0) << printed;
}

TEST_F(Requests, ANewPasswordReachesTheArchivesThatABrokenOffRunHasLeft) {
    ASSERT_EQ(tool({"7z", "a", "-pnew", "a.zip", "notes.txt"}), 0);
    for (const char* left : {"b.zip", "c.zip"}) ASSERT_EQ(tool({"7z", "a", "-pold", left, "notes.txt"}), 0);
    // a.zip already has the new password, as after a run that was broken off. It must not ask for
    // an old one, since the only line left is needed for the other two.
    EXPECT_EQ(asScript({"-E", "a.zip", "b.zip", "c.zip"}, "new\nold\n"), exitDone) << printed;
    for (const char* archive : {"a.zip", "b.zip", "c.zip"}) EXPECT_EQ(tool({"7z", "t", "-pnew", archive}), 0);
}

TEST_F(Requests, WhereOneEntryIsDamagedThePasswordStillOpensTheOthers) {
    ASSERT_EQ(tool({"7z", "a", "-psecret", "-mem=AES256", "a.zip", "notes.txt", "README.TXT", "x.doc"}), 0);
    std::string bytes = read("a.zip");
    constexpr size_t localHeader = 30, salt = 16;
    // The local header has 30 bytes, then come the name and the extra field, whose lengths stand
    // at 26 and 28, and then the salt of 16 bytes. The next byte belongs to the value that checks
    // the password, so the right password looks wrong for this one entry.
    bytes[localHeader + static_cast<uint8_t>(bytes[26]) + static_cast<uint8_t>(bytes[28]) + salt] ^= 1;
    write(folder / "a.zip", bytes);
    // The password must still be accepted on account of the other two entries, which come out.
    EXPECT_EQ(asScript({"-x", "a.zip", "out"}, "secret\n"), exitFailed);
    EXPECT_EQ(namesIn("out").size(), 2u) << printed;
}

TEST_F(Requests, ATestReadsTheDataAndGivesEachArchiveALine) {
    ASSERT_EQ(tool({"zip", "-q0", "good.zip", "notes.txt"}), 0);
    std::string bytes = read("good.zip");
    // The byte before the central directory is the last one of the stored data, so the checksum no
    // longer fits.
    bytes[bytes.find("PK\1\2") - 1] ^= 1;
    write(folder / "bad.zip", bytes);
    bytes = read("good.zip");
    // The last "notes.txt" of the archive is the name in the central directory. It now differs
    // from the local one, while the data is sound: the test passes with a remark.
    bytes[bytes.rfind("notes.txt")] ^= 1;
    write(folder / "headers.zip", bytes);
    ASSERT_EQ(tool({"zip", "-qP", "secret", "locked.zip", "notes.txt"}), 0);
    // locked.zip is named first but tested last, so that the results of the others do not wait for
    // a password.
    const QString log = logOf({"--window", "-t", "locked.zip", "good.zip", "bad.zip", "headers.zip"});
    EXPECT_TRUE(log.startsWith("'good.zip'  ==> check ok!\n'bad.zip'  ==> crc error!\n")) << log.toStdString();
    EXPECT_TRUE(log.contains("'headers.zip'  ==> check ok!\n    ヘッダの情報が一部破損しています。\n"))
        << log.toStdString();
    EXPECT_TRUE(log.contains("'locked.zip'  ==> パスワードが入力されていないか")) << log.toStdString();
    EXPECT_EQ(asScript({"-FF", "good.zip"}), exitDone) << printed;
    EXPECT_EQ(asScript({"-FF", "bad.zip"}), exitFailed);
    EXPECT_NE(printed.find("notes.txt: "), printed.npos) << printed;
}

TEST_F(Requests, NothingInABatchWaitsForAnAnswerThatItCanDoWithout) {
    for (const char* name : {"a.zip", "b.zip"}) {
        ASSERT_EQ(tool({"zip", "-q0", name, "notes.txt"}), 0);
        std::string bytes = read(name);
        constexpr size_t sumInLocalHeader = 14;
        // Spoils the checksum in the local header, while the one in the central directory stays
        // right. The data can be read, and there is only something to tell.
        bytes[sumInLocalHeader] ^= 1;
        write(folder / name, bytes);
    }
    // More than 64k, and hardly compressible, so that zip needs a second volume; the first one,
    // set.z01, is then removed.
    std::string noise(70'000, '\0');
    std::ranges::generate(noise, std::minstd_rand());
    write(folder / "noise", noise);
    ASSERT_EQ(tool({"zip", "-q", "-s", "64k", "set.zip", "noise"}), 0);
    fs::remove("set.z01");
    write(folder / "\xFF\xFF", "in no known code");
    ASSERT_EQ(tool({"zip", "-q", "strange.zip", "\xFF\xFF"}), 0);
    // Four archives with something to say lead to one box and the log. A box for each would stop
    // the batch until somebody closes it.
    EXPECT_EQ(withWindows({"--window", "-t", "set.zip", "a.zip", "strange.zip", "b.zip"}), exitFailed);
    ASSERT_EQ(said.size(), 2u) << "one box, and the log";
    EXPECT_TRUE(said[0].contains("'a.zip'") && said[0].contains("'b.zip'")) << said[0].toStdString();
    // The missing volume is told, and a.zip is extracted nevertheless.
    EXPECT_EQ(withWindows({"-weh", "out", "set.zip", "a.zip"}), exitFailed);
    ASSERT_EQ(said.size(), 1u);
    EXPECT_TRUE(said[0].contains("set.z01")) << said[0].toStdString();
    EXPECT_TRUE(fs::exists("out/a/notes.txt"));
}

TEST(RequestForms, SayWhereTheyAnswer) {
    // Without rows that depend on who started the program, as the result would change with the
    // place where the test runs. --window counts on either side of the request, but behind "--" it
    // is a name. Help and unknown requests answer on the terminal even for a request with windows,
    // and a preset run only when its words hide it.
    const std::pair<Names, bool> cases[] = {
        {{"-t", "a"}, true},
        {{"--window", "-t", "a"}, false},
        {{"-t", "a", "--window"}, false},
        {{"-t", "--", "--window"}, true},
        {{"-we", "--help"}, true},
        {{"-t", "-a", "a"}, false},
        {{"-t", "--", "-a"}, true},
        {{"/clp", "/d", "a"}, false},
        {{"-r"}, false},
        {{"/r:1-hide"}, true},
        {{"-rn:2", "-IDLE"}, true},
        {{"--window", "-FF", "a"}, false},
        {{"--window", "-no"}, true},
        {{"--", "-t"}, false},
        {{"-a", "/h", "/ct", "folder", "a"}, false},
    };
    for (const auto& [arguments, onTerminal] : cases)
        EXPECT_EQ(AnswersOnTerminal(arguments), onTerminal) << testing::PrintToString(arguments);
}
