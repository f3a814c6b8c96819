/*
 * Exercises work folders from their making through lending, closing, handing over and cleaning to
 * the rescue of edits. Runs that ended by force are made by forked children that kill themselves,
 * after which the parent cleans up and compares what was rescued. Replacements for some system
 * functions let the tests pretend another disk, another host name or a failing look. Those
 * pretences are global variables, and the folders on the disk are shared, too, so a test that
 * changes them has to put them back for the next one.
 */
#include "common/files/work_folders.h"
#include "common/files/awaited_edits.h"
#include "common/files/clean_work_folders.h"
#include "common/files/copy_origin.h"
#include "common/files/opened_folders.h"

#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <sys/inotify.h>
#include <sys/prctl.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <fstream>
#include <iterator>
#include <set>
#include <utility>

#include "common/base/descriptor.h"
#include "common/base/home.h"
#include "common/base/places.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/previews.h"
#include "common/files/run_folders.h"
#include "common/files/sqlite_files.h"
#include "common/files/told_entries.h"
#include "common/files/whole_file.h"
#include "common/settings/profile.h"
#include "common/testing/eventually.h"
#include "common/testing/pretended_disk.h"

namespace fs = std::filesystem;
using namespace std::string_literals;

// Takes the place of the system's function.
extern "C" int statfs(const char* path, struct statfs* status) noexcept {
    // Asks the kernel directly, as a call of statfs() would end up in this function again. Just
    // the type is replaced, and only while pretendedDisk is not 0.
    const int result = static_cast<int>(syscall(SYS_statfs, path, status));
    if (pretendedDisk) status->f_type = pretendedDisk;
    return result;
}

// So does this one.
static std::string hostName = "node1";
extern "C" int gethostname(char* name, size_t length) noexcept {
    // copy() writes no terminator and returns how many characters it wrote, which is where the
    // terminator goes. One byte is kept free for it, so length must be at least 1.
    name[hostName.copy(name, length - 1)] = '\0';
    return 0;
}

// So many looks of std::filesystem go well before one fails; negative: all do.
static int soundLooks = -1;
static bool failsToLook() {
    // With 2, two looks succeed, the third finds 0 and fails, and the decrement leaves -1, so that
    // later ones succeed again. Exactly one look fails, and a negative value afterwards shows that
    // it did.
    const bool fails = soundLooks >= 0 && soundLooks-- == 0;
    if (fails) errno = EIO;
    return fails;
}

// They take the place of the functions by which it looks.
extern "C" [[gnu::visibility("default")]] dirent* lookInto(DIR* folder) asm("readdir");
// The asm name makes these the program's readdir and lstat, and default visibility lets a shared
// standard library find them, too.
extern "C" [[gnu::visibility("default")]] int lookAt(const char* path, struct stat* status) asm("lstat");
dirent* lookInto(DIR* folder) {
    // RTLD_NEXT finds the definition behind this one; the plain name would lead back here. The
    // null pointer of a failure also means the end of a folder, so errno alone tells them apart.
    static const auto system = reinterpret_cast<dirent* (*)(DIR*)>(dlsym(RTLD_NEXT, "readdir"));
    return failsToLook() ? nullptr : system(folder);
}
int lookAt(const char* path, struct stat* status) {
    // fstatat without following links does the work of lstat, whose own name is taken by this
    // function.
    return failsToLook() ? -1 : fstatat(AT_FDCWD, path, status, AT_SYMLINK_NOFOLLOW);
}

namespace {

// Two entries that another program gets.
LaidFolder layFiles(const fs::path& opened, const char* name = "item") {
    std::error_code reason;
    const LaidFolder laid(opened / name);
    fs::create_directories(laid.path / "sub");
    std::ofstream(laid.path / "untouched.txt") << "packed";
    std::ofstream(laid.path / "sub/edited.txt") << "packed";
    // The note comes after the files are written, so that they count as unchanged and what is
    // written later as an edit.
    laid.note({}, LaidFolder::Contents::Plain, reason);
    return laid;
}

// What a run leaves that was ended by force: an entry as it was extracted, one that the user edited, one that was about
// to be extracted, a new archive and other work.
void leaveWork() {
    std::error_code reason;
    const fs::path opened = CreateTempWorkFolder("opened", reason);
    // Appending gives "packed and edited", the text by which a later test finds this edit again
    // wherever it went.
    std::ofstream(layFiles(opened).path / "sub/edited.txt", std::ios::app) << " and edited";
    // Without a note() this is an extraction that was cut off, so half.txt is not rescued. Of all
    // that is left here, two files are: the edit and the new archive.
    fs::create_directory(opened / "item (1)");
    std::ofstream(opened / "item (1)/half.txt") << "half";
    std::ofstream(CreateTempWorkFolder("new", reason) / "$NEWARCHIVE$.TMP") << "archive";
    std::ofstream(CreateTempWorkFolder("stage", reason) / "half") << "half";
}

// Spelled out here rather than asked of the code under test, so that tests can look at the disk
// for themselves.
fs::path workPlace() {
    return UserFolder(UserPlace::Cache) / "work";
}

// Counts folders alone, as plain files may lie beside them.
size_t countRuns() {
    return std::count_if(fs::directory_iterator(workPlace()), {},
                         [](const auto& entry) { return entry.is_directory(); });
}

// This does clean up: a second call tells whether something would be reported twice. The names are
// sorted because a listing of a folder has no fixed order.
std::vector<std::string> rescuedNow() {
    std::vector<std::string> names;
    for (const fs::path& file : CleanTempWorkFolders()) {
        EXPECT_EQ(file.parent_path(), UserFolder(UserPlace::Data) / "rescued");
        names.push_back(file.filename());
    }
    std::sort(names.begin(), names.end());
    return names;
}

// Does the work in another process, which ends without tidying up.
void inKilledRun(void (*work)()) {
    // SIGKILL lets no destructor or exit handler run, as in a crash. The wait makes sure that the
    // child's locks are gone before the parent looks. What the work changes in memory, such as
    // hostName, stays in the child. A plain function pointer allows no captures, so work uses
    // static variables or fetches its paths anew.
    const pid_t child = fork();
    if (child == 0) {
        work();
        raise(SIGKILL);
    }
    waitpid(child, nullptr, 0);
}

TEST(WorkFolders, RescuedFilesTellFromWhichArchiveAndFolderTheyAre) {
    // 252 bytes, where common disks allow 255 for a name: adding " (mail.zip)" would need 263. It
    // is static so that the lambda can use it without a capture.
    static const std::string longName = "1." + std::string(250, 'x');
    inKilledRun([] {
        std::error_code reason;
        const fs::path opened = CreateTempWorkFolder("opened", reason);
        NameArchiveOf(opened, "mail.zip");
        const fs::path laid = layFiles(opened).path;
        std::ofstream(laid / "sub/edited.txt", std::ios::app) << " and edited";
        // The first has a double ending, the second a name too long to add to, the third the same
        // file name as the edited entry, and the fourth a folder whose name is too long to be
        // told.
        for (const std::string& name : {"inner.tar.gz"s, longName, "other/edited.txt"s, longName + "x/letter.txt"}) {
            fs::create_directories((laid / name).parent_path());
            std::ofstream(laid / name) << "made there";
        }
    });
    const std::vector<std::string> rescued = rescuedNow();
    // The edited entry and the four new files; untouched.txt is as it was noted and does not
    // count.
    ASSERT_EQ(rescued.size(), 5u);
    EXPECT_EQ(rescued[0], longName) << "there is no room for both";
    // Without attributes the archive is unknown, so the two files named edited.txt are told apart
    // by a number. "edited (1).txt" sorts before "edited.txt" and thus comes second.
    if (rescued[1] == "edited (1).txt") GTEST_SKIP() << "this disk keeps no attributes";
    EXPECT_EQ(rescued[1], "edited (mail.zip - other).txt");
    EXPECT_EQ(rescued[2], "edited (mail.zip - sub).txt");
    EXPECT_EQ(rescued[3], "inner (mail.zip).tar.gz");
    EXPECT_EQ(rescued[4], "letter (mail.zip).txt") << "nor for all three here";
}

// Shows the difference between a cleaning that may report edits and one that may not: with
// Unsaved::Stays nothing is rescued and the dead run stays whole, and the next plain cleaning
// rescues it.
TEST(WorkFolders, DeadRunsAreCleanedAndEditsRescued) {
    std::error_code reason;
    const LaidFolder own = layFiles(CreateTempWorkFolder("opened", reason));
    inKilledRun(leaveWork);
    EXPECT_TRUE(CleanTempWorkFolders({.unsaved = Unsaved::Stays}).empty());
    // The folder of this run and that of the killed one.
    EXPECT_EQ(countRuns(), 2u) << "what nobody would be told of waits";
    EXPECT_EQ(rescuedNow(), (std::vector<std::string>{"$NEWARCHIVE$.TMP", "edited.txt"}));
    EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "once is enough";
    EXPECT_TRUE(IsThere(own.path));

    RemoveOwnWorkFolders();
    inKilledRun([] {
        std::error_code ignored;
        CreateTempWorkFolder("stage", ignored);
    });
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_EQ(countRuns(), 1u) << "only the killed one's opened files stay";
    // The run goes on although its folder has vanished, so the next request has to make the folder
    // anew instead of relying on what it made before.
    fs::remove_all(workPlace());
    EXPECT_TRUE(fs::is_directory(CreateTempWorkFolder("opened", reason))) << "somebody tidied the cache";
    RemoveOwnWorkFolders();
}

// Its program writes the last changes beside it and has put none of them into the database itself.
TEST(WorkFolders, TheJournalOfADatabaseIsRescuedWithIt) {
    for (const std::string name : {"x.db", "x (1).db"}) {  // an older journal belongs to an older database
        inKilledRun([] {
            std::error_code reason;
            const LaidFolder laid(CreateTempWorkFolder("opened", reason) / "item");
            fs::create_directories(laid.path);
            // The beginning marks the file as a SQLite database. It is noted before the journal
            // appears, so the database itself counts as unchanged and the journal alone makes it
            // an edit.
            std::ofstream(laid.path / "x.db") << SqliteBeginning << "packed";
            laid.note({}, LaidFolder::Contents::Plain, reason);
            for (const char* ending : {"-wal", "-shm"}) std::ofstream(laid.path / ("x.db"s + ending)) << "edited";
        });
        // Two files are rescued, but the user is told of the database alone.
        EXPECT_EQ(rescuedNow(), std::vector{name});
        const fs::path rescued = UserFolder(UserPlace::Data) / "rescued" / name;
        EXPECT_TRUE(IsThere(rescued) && IsThere(rescued.native() + "-wal")) << name;
        EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "once is enough";
        // Removes the database but leaves its -wal file. In the second round the name x.db would
        // therefore be free, yet the old journal would join the new database; hence the expected
        // name "x (1).db".
        fs::remove(rescued);
    }
}

TEST(WorkFolders, AFileThatIsStillBeingWrittenIsNotRescuedInPart) {
    // Made by hand instead of by a run, so it has no lock and counts as left behind. The name
    // new-1 makes its contents an archive that nobody has saved.
    const fs::path folder = workPlace() / "ended/new-1";
    fs::create_directories(folder);
    std::ofstream file(folder / "export.zip");
    // The flush puts the bytes on the disk while the stream still has the file open, so there is
    // something that could be rescued too early.
    file << "first half" << std::flush;
    EXPECT_EQ(rescuedNow(), std::vector<std::string>());
    file.close();
    EXPECT_EQ(rescuedNow(), std::vector<std::string>{"export.zip"});
}

TEST(WorkFolders, AnEditIsRescuedWhileItsProgramKeepsTheFileOpen) {
    inKilledRun([] {
        std::error_code reason;
        layFiles(CreateTempWorkFolder("opened", reason));
    });
    fs::path edited;
    // The child's path is unknown here, as its folder names were chosen in another process, so the
    // entry is searched for.
    for (const fs::directory_entry& file : fs::recursive_directory_iterator(workPlace())) {
        if (file.path().filename() == "edited.txt") edited = file.path();
    }
    std::ofstream file(edited, std::ios::app);
    file << " and edited" << std::flush;
    EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "more may come";
    // The file is as open as before; just its time differs. Ten seconds without a write are enough
    // to take the edit for finished, while one made this instant has to wait.
    fs::last_write_time(edited, fs::file_time_type::clock::now() - std::chrono::seconds(10));
    EXPECT_EQ(rescuedNow(), std::vector<std::string>{"edited.txt"});
    EXPECT_TRUE(IsThere(edited)) << "its program may save it once more";
    EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "once is enough";
    file.close();
    fs::remove_all(workPlace());
}

// Editors with several tabs have neither the file open nor its name in their command line.
TEST(WorkFolders, AFileIsInUseWhileAnEditorWatchesIt) {
    std::error_code reason;
    const LaidFolder laid = layFiles(CreateTempWorkFolder("opened", reason));
    // IN_CLOEXEC closes it at an exec, not at a fork, so the child has the same watcher. Watches
    // that the parent adds later therefore belong to the child as well, which is the one program
    // that is counted.
    const Descriptor watcher(inotify_init1(IN_CLOEXEC));  // the editor shares it
    const auto watch = [&](const fs::path& path) { return inotify_add_watch(watcher.get(), path.c_str(), IN_MODIFY); };
    const pid_t editor = fork();
    while (editor == 0) pause();
    // Once it has saved a file by renaming, some watch only the folder.
    for (const char* watched : {"sub/edited.txt", "sub"}) {
        // Both kinds of watch count: one on the file itself and one on the folder in which it
        // lies.
        const int tab = watch(laid.path / watched);
        EXPECT_EQ(ProgramsUsing(laid.path).size(), 1u) << watched;
        inotify_rm_watch(watcher.get(), tab);
        EXPECT_TRUE(ProgramsUsing(laid.path).empty()) << "it has closed the tab";
    }
    // The same watch on "sub" counted a moment ago. With another on the folder above the laid one,
    // the watcher passes for a search, and neither counts.
    watch(laid.path / "sub");
    watch(laid.path.parent_path());
    EXPECT_TRUE(ProgramsUsing(laid.path).empty()) << "a search watches all folders";
    kill(editor, SIGKILL);
    waitpid(editor, nullptr, 0);
    RemoveOwnWorkFolders();
}

// Starts a process that bears the given name and then stops itself. WUNTRACED lets the wait end at
// that stop, so the name is set by the time this returns. The caller has to end it with SIGKILL,
// which works on a stopped process, too, and to wait for it.
static pid_t startNamed(const char* name) {
    const pid_t program = fork();
    if (program == 0) {
        prctl(PR_SET_NAME, name);
        raise(SIGSTOP);
        _exit(0);
    }
    waitpid(program, nullptr, WUNTRACED);
    return program;
}

// The stand-in has neither the database open nor its name in its command line, as a real one that hides them.
TEST(WorkFolders, APasswordDatabaseIsInUseWhileItsProgramRuns) {
    std::error_code reason;
    const fs::path opened = CreateTempWorkFolder("opened", reason);
    const LaidFolder laid = layFiles(opened), other = layFiles(opened, "other");
    // Lies where the program keeps its own notes on databases, which the look at programs in use
    // reads.
    const fs::path notes = BaseFolder("XDG_CACHE_HOME", ".cache") / "keepassxc/keepassxc.ini";
    fs::create_directories(notes.parent_path());
    const std::string shown = laid.path / "sub/edited.txt", before = "[General]\nLastDatabases=";
    std::ofstream(notes) << before << shown << "\n";
    // The note alone is not enough: the program has to run as well. The same check after the kill
    // shows the other half.
    EXPECT_TRUE(ProgramsUsing(laid.path).empty());
    const pid_t program = startNamed("keepassxc");
    EXPECT_EQ(ProgramsUsing(laid.path), std::set<std::string>{"keepassxc"});
    EXPECT_TRUE(ProgramsUsing(other.path).empty());
    const std::string own = "/own.kdbx", reopened = "\nLastOpenedDatabases=";
    // Each begins with the rest of LastDatabases and goes on with LastOpenedDatabases. The entry
    // counts as open when the second list has it, or when it comes first in the first list.
    const std::pair<std::string, bool> laterNotes[] = {
        {own + ", " + shown + reopened + own, false},  // an earlier run has opened it, and closed it before its end
        {own + ", " + shown + reopened + shown + ", " + own, true},
        {shown + ", " + own + reopened + own, true},
    };
    for (const auto& [later, isOpen] : laterNotes) {
        // Opening the stream empties the file, so each round sees just its own notes.
        std::ofstream(notes) << before << later << "\n";
        EXPECT_EQ(ProgramsUsing(laid.path).size(), isOpen ? 1u : 0u) << later;
    }
    kill(program, SIGKILL);
    waitpid(program, nullptr, 0);
    EXPECT_TRUE(ProgramsUsing(laid.path).empty());
    fs::remove(notes);
    RemoveOwnWorkFolders();
}

// Taken into the archive, it would be offered in place of the painting wherever that is extracted.
TEST(WorkFolders, WhatKritaSavesByItselfIsWorkOnlyAfterACrash) {
    std::error_code reason;
    const fs::path opened = CreateTempWorkFolder("opened", reason);
    const LaidFolder laid = layFiles(opened), other = layFiles(opened, "other");
    // Compared with later instead of a fixed number, so that the test depends on the autosave file
    // alone.
    const size_t before = laid.work().size();
    const fs::path autosave = laid.path / "sub/edited.txt-autosave.kra";
    std::ofstream(autosave) << "painted since";
    // Asked before the test starts its own process of that name; otherwise the two could not be
    // told apart.
    if (!ProgramsUsing(laid.path).empty()) GTEST_SKIP() << "a real one runs";
    const pid_t krita = startNamed("krita");
    // The autosave file is new since the note and would count as work, were its program not
    // running.
    EXPECT_EQ(laid.work().size(), before);
    EXPECT_EQ(ProgramsUsing(laid.path), std::set<std::string>{"krita"}) << "it will save there";
    // Its folder has no autosave file, so the running program does not concern it.
    EXPECT_TRUE(ProgramsUsing(other.path).empty());
    kill(krita, SIGKILL);
    waitpid(krita, nullptr, 0);
    // Another run of the tests may have its own for a moment.
    EXPECT_TRUE(eventually([&] { return std::ranges::count(laid.work(), autosave) == 1; }));
    RemoveOwnWorkFolders();
}

// Takes the run of another machine through four states: unlocked on a local disk, locked by
// somebody, on a network disk and young, and there but old. The second and third have to leave it
// alone.
TEST(WorkFolders, AnotherMachineLooksAfterItsOwn) {
    const fs::path others = workPlace() / "run-anothermachine";
    // Empties the work place first, so that the one run found there is the child's. Its new name
    // then belongs to no run of this machine.
    const auto leaveThere = [&] {
        fs::remove_all(workPlace());
        inKilledRun(leaveWork);
        for (const auto& entry : fs::directory_iterator(workPlace())) {
            if (entry.is_directory()) fs::rename(entry.path(), others);
        }
    };
    leaveThere();
    EXPECT_EQ(rescuedNow().size(), 2u) << "nobody else has this disk: the system was installed anew";

    leaveThere();
    const fs::path lock = others / ".lock";
    ASSERT_TRUE(IsThere(lock));
    const pid_t server = fork();  // holds what a machine has locked that gets this disk from here
    if (server == 0) {
        // With start and length 0 the lock covers the whole file. It needs a process of its own,
        // since the locks of a process do not hinder that process itself.
        struct flock whole = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
        fcntl(open(lock.c_str(), O_RDWR), F_SETLK, &whole);
        // Stops with the lock held, and the parent waits for that stop. The later SIGKILL makes
        // the kernel release it.
        raise(SIGSTOP);
        _exit(0);
    }
    waitpid(server, nullptr, WUNTRACED);
    EXPECT_EQ(rescuedNow(), std::vector<std::string>());
    EXPECT_TRUE(IsThere(others));
    kill(server, SIGKILL);
    waitpid(server, nullptr, 0);
    EXPECT_EQ(rescuedNow().size(), 2u);

    leaveThere();
    // Nobody holds the lock now, but on a network disk that proves nothing about another machine,
    // so the run's age decides.
    pretendedDisk = NFS_SUPER_MAGIC;
    EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "it may be at work there";
    EXPECT_TRUE(IsThere(others));
    fs::last_write_time(others, fs::file_time_type::clock::now() - std::chrono::hours(31 * 24));
    EXPECT_EQ(rescuedNow().size(), 2u) << "it may be gone for good";
    // Put back, or the following tests would find themselves on a network disk.
    pretendedDisk = 0;
}

TEST(WorkFolders, MachinesFromOneImageAreToldApartByTheirNames) {
    inKilledRun([] {
        // Changes the child's copy alone; this process goes on as node1.
        hostName = "node2";
        leaveWork();
    });
    pretendedDisk = NFS_SUPER_MAGIC;
    EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "it may be at work there";
    // Forked after pretendedDisk was set, so this child sees a network disk, too, but has this
    // machine's name.
    inKilledRun(leaveWork);
    // Two and not four: what node2 left still waits.
    EXPECT_EQ(rescuedNow().size(), 2u) << "this machine's own";
    pretendedDisk = 0;
}

TEST(WorkFolders, WorkThatCannotBeRescuedIsNamedWhereItLies) {
    const fs::path rescued = UserFolder(UserPlace::Data) / "rescued";
    fs::remove_all(rescued);
    // A plain file has the name of the folder, so the folder cannot be made and no file can be
    // moved into it.
    std::ofstream(rescued) << "in the way, as a full disk is";
    inKilledRun(leaveWork);
    // Goes through it twice, since a file that could not be rescued has to be named again at the
    // next start, not forgotten.
    for (int start = 0; start < 2; ++start) {
        const std::vector<fs::path> left = CleanTempWorkFolders();
        EXPECT_EQ(left.size(), 2u);
        for (const fs::path& file : left) EXPECT_TRUE(IsThere(file) && file.native().starts_with(workPlace().native()));
    }
    fs::remove(rescued);
    EXPECT_EQ(rescuedNow(), (std::vector<std::string>{"$NEWARCHIVE$.TMP", "edited.txt"}));
}

// As if the archive had been closed that long ago.
void closeEarlier(const fs::path& folder, int hours) {
    CloseOpenedFolder(folder);
    // The time of .closed tells when the archive was closed, so setting it back ages the folder.
    // It throws when the file does not exist, so this suits only folders that outlast their
    // closing.
    fs::last_write_time(folder / ".closed", fs::file_time_type::clock::now() - std::chrono::hours(hours));
}

// Follows five laid folders through the closing of their archive: one lent, one that nobody got,
// one with a late file, one lent with just an empty folder in it, and one lent whose files were
// taken. Then it checks what can still keep a lent one after its day: the clipboard, a clipboard
// that cannot be read, and a program that has a file open.
TEST(WorkFolders, LentFilesOutliveTheirArchiveForADay) {
    std::error_code reason;
    const fs::path folder = CreateTempWorkFolder("opened", reason);
    const LaidFolder lent = layFiles(folder), own = layFiles(folder, "own"), edited = layFiles(folder, "edited");
    const LaidFolder bare(folder / "bare"), taken(folder / "taken");
    fs::create_directories(bare.path / "an empty folder");
    fs::create_directories(taken.path);
    for (const LaidFolder& one : {bare, taken}) one.note({}, LaidFolder::Contents::Plain, reason);
    for (const LaidFolder& one : {lent, bare, taken}) one.lend();
    // This folder was not lent. The new file alone keeps it from being removed at the closing.
    std::ofstream(edited.path / "late.txt") << "made after the question";
    closeEarlier(folder, 0);
    EXPECT_FALSE(IsThere(own.path)) << "nobody got it";
    EXPECT_FALSE(IsThere(taken.path)) << "its files were moved away";
    EXPECT_TRUE(IsThere(bare.path / "an empty folder")) << "it can still be pasted";
    EXPECT_TRUE(CleanTempWorkFolders({.onlyEnded = true}).empty()) << "this run asks itself";
    // From here on the folder counts as left behind, so that cleaning may rescue from it.
    RemoveOwnWorkFolders();
    EXPECT_EQ(rescuedNow(), std::vector<std::string>{"late.txt"});
    const fs::path file = lent.path / "untouched.txt";
    // The same file is saved twice. The second rescue finds the name taken by the first and adds a
    // number, so the earlier version is not overwritten.
    for (const char* name : {"untouched.txt", "untouched (1).txt"}) {
        std::ofstream(file) << "saved late as " << name;
        EXPECT_EQ(rescuedNow(), std::vector<std::string>{name});
        EXPECT_TRUE(fs::exists(file)) << "it may be saved again";
    }

    // Two days, well past the one that a lent file is kept. From here on something else has to
    // keep it.
    closeEarlier(folder, 48);
    EXPECT_TRUE(CleanTempWorkFolders({.clipboard = std::vector<std::string>{file}}).empty());
    EXPECT_TRUE(IsThere(file)) << "it can still be pasted";
    // No value means that the clipboard is unknown, which is not the same as empty.
    CleanTempWorkFolders({.clipboard = std::nullopt});
    EXPECT_TRUE(IsThere(file)) << "perhaps";
    const Descriptor user(open(file.c_str(), O_RDONLY));  // which the program itself does not count as
    // The child inherits the open descriptor and so becomes the other program that has the file
    // open.
    const pid_t child = fork();
    if (child == 0) pause();
    CleanTempWorkFolders();
    EXPECT_TRUE(IsThere(file)) << "a program has it open";
    kill(child, SIGKILL);
    waitpid(child, nullptr, 0);
    EXPECT_EQ(rescuedNow(), std::vector<std::string>());
    // The child has gone and nothing else keeps the folder. The descriptor that this process still
    // has does not count.
    EXPECT_FALSE(IsThere(folder));
}

TEST(WorkFolders, WhileTheDiskDoesNotAnswerNothingIsForgotten) {
    std::error_code reason;
    const fs::path opened = CreateTempWorkFolder("opened", reason), away = workPlace().string() + ".away";
    const LaidFolder laid = layFiles(opened);
    std::ofstream(laid.path / "sub/edited.txt", std::ios::app) << " and edited";
    fs::rename(workPlace(), away);
    // A link to itself fails with ELOOP, which is not "no such file": the folder is unreachable,
    // not gone. Code that mixes up the two would take the work for deleted.
    fs::create_symlink("work", workPlace());  // leads to itself, so that every look fails
    CreateTempWorkFolder("opened", reason);
    EXPECT_TRUE(reason);
    EXPECT_FALSE(laid.work().empty() || WorkIn(opened).empty());
    // Removes the link itself, so that the real folder can have its name back.
    fs::remove(workPlace());
    fs::rename(away, workPlace());
    // The same folder of the run is used again, although a request failed in between.
    EXPECT_EQ(CreateTempWorkFolder("opened", reason).parent_path(), opened.parent_path()) << "which stays locked";
    RemoveFolderTree(opened, reason);
}

// Lets the first look of a cleaning fail, then the second, and so on, and checks after each that
// both the edit and the archive still exist somewhere.
TEST(WorkFolders, ALookThatFailsMakesNobodyTakeThemForEmpty) {
    const fs::path rescued = UserFolder(UserPlace::Data) / "rescued";
    // Searches by contents, because a failure decides whether a file was moved and under which
    // name.
    const auto isKept = [&](const std::string& contents) {
        for (const fs::path& place : {workPlace(), rescued}) {
            for (const auto& entry : fs::recursive_directory_iterator(place)) {
                if (entry.is_regular_file() && ReadWhatIsThere(entry.path()) == contents) return true;
            }
        }
        return false;
    };
    // The iterator in isKept throws for a folder that does not exist, which is so when nothing has
    // been rescued yet.
    fs::create_directories(rescued);
    bool hasFailed = true;
    for (int before = 0; hasFailed; ++before) {
        std::error_code reason;
        inKilledRun(leaveWork);
        soundLooks = before;
        CleanTempWorkFolders();
        // Still 0 or more means that the cleaning needed no further look, so each one has failed
        // once and the loop ends. Setting it to -1 here keeps the checks below from failing
        // themselves.
        hasFailed = std::exchange(soundLooks, -1) < 0;
        EXPECT_TRUE(isKept("packed and edited")) << before;
        EXPECT_TRUE(isKept("archive")) << before;
        // Clears both places, or the next round would find the files of this one and pass without
        // reason.
        RemoveFolderTree(workPlace(), reason);
        RemoveFolderTree(rescued, true, reason);
    }
}

// Some make the folders for it.
TEST(WorkFolders, WhatAnEditorSavesWhereAnEntryLayIsFoundAlsoWhenItsFolderHasGone) {
    std::error_code reason;
    const fs::path folder = CreateTempWorkFolder("opened", reason);
    const LaidFolder lent = layFiles(folder);
    lent.lend();
    closeEarlier(folder, 48);
    RemoveOwnWorkFolders();
    EXPECT_EQ(rescuedNow(), std::vector<std::string>());
    // Without this the test would prove nothing: the folder of the run must be gone, with its lock
    // and its records.
    ASSERT_FALSE(IsThere(folder.parent_path()));
    // Makes the whole path again, as an editor does that still knows it. No note goes with it, so
    // the file has to be found by its place alone.
    fs::create_directories(lent.path);
    std::ofstream(lent.path / "untouched.txt") << "saved late";
    EXPECT_EQ(rescuedNow(), std::vector<std::string>{"untouched.txt"});
    EXPECT_TRUE(IsThere(lent.path / "untouched.txt")) << "it may be saved again";
}

// Others propose the nearest folder that is still there.
TEST(WorkFolders, WhatAnEditorSavesAboveAnEntrysFolderIsFound) {
    std::error_code reason;
    const fs::path folder = CreateTempWorkFolder("opened", reason), run = folder.parent_path();
    // Lending makes the folder outlast its closing, so that there is a place for a.txt.
    layFiles(folder).lend();
    closeEarlier(folder, 0);
    const fs::path emptied = CreateTempWorkFolder("opened", reason);
    // Lies directly in the opened folder, beside no laid one, so closing has to keep a folder in
    // which no entry was ever laid.
    std::ofstream(emptied / "d.txt") << "saved before the archive was closed";
    CloseOpenedFolder(emptied);
    RemoveOwnWorkFolders();
    // One file on each level above the entry: the opened folder, the run and the work place. The
    // backup is left out of what is rescued.
    std::ofstream(folder / "a.txt") << "saved late";
    std::ofstream(run / "b.txt") << "saved late";
    std::ofstream(workPlace() / "c.txt") << "saved late";
    std::ofstream(workPlace() / "c.txt~") << "a backup";
    EXPECT_TRUE(CleanTempWorkFolders({.unsaved = Unsaved::Stays}).empty());
    EXPECT_TRUE(IsThere(run / "b.txt")) << "what nobody would be told of waits";
    EXPECT_EQ(rescuedNow(), (std::vector<std::string>{"a.txt", "b.txt", "c.txt", "d.txt"}));
    EXPECT_EQ(rescuedNow(), std::vector<std::string>());
}

// Hands a folder over without a moment in which it belongs to nobody: the descriptor from
// LeaveOpenedFolder holds it until AdoptOpenedFolder has taken it. This process plays both
// windows.
TEST(WorkFolders, AnotherWindowGoesOnWithThem) {
    std::error_code reason;
    const fs::path folder = CreateTempWorkFolder("opened", reason);
    const fs::path file = layFiles(folder).path / "untouched.txt";
    Descriptor left = LeaveOpenedFolder(folder);
    EXPECT_TRUE(IsThere(file)) << "though nobody else has got it";
    std::ofstream(file) << "edited before";
    EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "the other window is still starting, and tidies up";
    ASSERT_TRUE(AdoptOpenedFolder(folder));
    // Released after the adoption. In the other order, a cleaning in between could take the folder
    // for abandoned.
    left.reset();
    // An old closing time must not count for a folder that has been adopted since.
    fs::last_write_time(folder / ".closed", fs::file_time_type::clock::now() - std::chrono::hours(48));
    RemoveOwnWorkFolders();
    std::ofstream(file) << "edited";
    EXPECT_EQ(rescuedNow(), std::vector<std::string>()) << "that window will ask";
    EXPECT_TRUE(IsThere(file));
    // Now nobody will ask about the edit any more, so the next cleaning rescues it.
    CloseOpenedFolder(folder);
    EXPECT_EQ(rescuedNow(), std::vector<std::string>{"untouched.txt"});
    EXPECT_FALSE(AdoptOpenedFolder(folder / "gone"));
}

// Follows one secret folder from a dead run to a window that takes it over, and on to its end, and
// checks in which lists it appears on the way.
TEST(WorkFolders, SecretsOfDeadRunsAreFound) {
    inKilledRun([] {
        std::error_code reason;
        const fs::path folder = CreateTempWorkFolder("opened", reason);
        const LaidFolder laid = layFiles(folder), secret = layFiles(folder, "secret");
        // A second note on the same folder, this time as Secret; the other one stays Plain and
        // must not be listed.
        secret.note({}, LaidFolder::Contents::Secret, reason);
    });
    std::error_code reason;
    const LaidFolder own = layFiles(CreateTempWorkFolder("opened", reason));
    own.note({}, LaidFolder::Contents::Secret, reason);
    ASSERT_EQ(SecretFolders(Runs::Dead).size(), 1u);
    EXPECT_EQ(SecretFolders(Runs::Dead).front().filename(), "secret");
    // The one of the dead run and this run's own.
    EXPECT_EQ(SecretFolders(Runs::DeadAndOwn).size(), 2u);
    LaidFolder(SecretFolders(Runs::Dead).front()).lend();
    const fs::path left = SecretFolders(Runs::Dead).front().parent_path();
    // Held for another window, it belongs neither to the dead nor to this run, so just this run's
    // own is left.
    Descriptor held = LeaveOpenedFolder(left);
    EXPECT_EQ(SecretFolders(Runs::DeadAndOwn).size(), 1u) << "another window goes on with it";
    ASSERT_TRUE(AdoptOpenedFolder(left));
    EXPECT_TRUE(SecretFolders(Runs::Dead).empty());
    EXPECT_EQ(SecretFolders(Runs::DeadAndOwn).size(), 2u) << "what this run has taken over ends with it";
    held.reset();
    CloseOpenedFolder(left);
    RemoveOwnWorkFolders();

    const fs::path secret = SecretFolders(Runs::Dead).front();
    // The place where desktops keep previews, named after the file that they show. It lies outside
    // the work folders, so removing those would not reach it.
    const fs::path preview = UserFolder(UserPlace::Cache).parent_path() / "thumbnails/large" /
                             (PreviewNamesOf(secret / "untouched.txt").front() + ".png");
    fs::create_directories(preview.parent_path());
    std::ofstream(preview) << "what a viewer keeps";
    // Lent, it outlasts the closing; closed 48 hours ago, it goes at the next cleaning, which has
    // to take the preview along.
    LaidFolder(secret).lend();
    closeEarlier(secret.parent_path(), 48);
    ASSERT_TRUE(IsThere(preview));
    CleanTempWorkFolders();
    EXPECT_FALSE(IsThere(preview)) << "it shows the secret";
}

TEST(WorkFolders, BecomeSecretWithTheirArchive) {
    const fs::path folder = fs::temp_directory_path() / "protected";
    // Two archives with the same name in different folders, so that the name alone cannot decide.
    fs::create_directories(folder / "other");
    for (const char* name : {"mail.zip", "other/mail.zip"}) std::ofstream(folder / name) << name;
    // Leads to its own folder, so link/mail.zip is the same archive by another path.
    fs::create_symlink(".", folder / "link");
    std::error_code reason;
    const fs::path any = CreateTempWorkFolder("opened", reason);
    NameArchiveOf(any, "any.zip");
    if (NamedArchiveOf(any).empty()) GTEST_SKIP() << "this disk keeps no attributes";
    inKilledRun([] {
        const auto open = [](const char* name, const fs::path& archive) {
            std::error_code ignored;
            const fs::path opened = CreateTempWorkFolder("opened", ignored);
            // An absolute archive replaces what stands before it, so the same line serves for the
            // nested archive below.
            NameArchiveOf(opened, archive.filename(), fs::temp_directory_path() / "protected" / archive);
            return layFiles(opened, name).path;
        };
        open("other", "other/mail.zip");
        // The inner archive is itself an entry of mail.zip. What was opened from it has to become
        // secret along with the outer one, through two steps.
        open("inner", open("entry", "link/mail.zip") / "untouched.txt");
    });
    MakeCopiesSecret(folder / "mail.zip");
    std::set<std::string> secret;
    for (const fs::path& laid : SecretFolders(Runs::Dead)) secret.insert(laid.filename());
    EXPECT_EQ(secret, (std::set<std::string>{"entry", "inner"}));
    // One that was saved beside its own entries.
    const LaidFolder beside = layFiles(any, "beside");
    const fs::path own = beside.path / "untouched.txt";
    // Now the archive of this folder lies in the folder itself, among its own entries.
    NameArchiveOf(any, "own.zip", own);
    MakeCopiesSecret(own);
    EXPECT_TRUE(beside.isSecret());
}

// Moves the same edits through the hands of a dead run, a living window, a handover, this window,
// a closing and a rescue, and asks at each stage which archives are named.
TEST(WorkFolders, TellWhichEditsOtherWindowsHaveStillToPutBack) {
    const fs::path year = fs::temp_directory_path() / "year";
    fs::create_directory(year);
    std::ofstream(year / "mail.zip") << "mail";
    inKilledRun([] {
        const auto open = [](const fs::path& archive) {
            std::error_code ignored;
            const fs::path opened = CreateTempWorkFolder("opened", ignored);
            NameArchiveOf(opened, archive.filename(), archive);
            return layFiles(opened).path;
        };
        const fs::path archives = fs::temp_directory_path() / "year";
        const fs::path inner = open(archives / "mail.zip") / "untouched.txt";
        // Edited in an archive that is an entry of mail.zip, so the archive told is mail.zip, the
        // outermost.
        std::ofstream(open(inner) / "sub/edited.txt") << "edited";
        const fs::path own = open(archives / "own.zip");
        NameArchiveOf(own.parent_path(), "own.zip", own / "untouched.txt");  // saved there since
        std::ofstream(own / "sub/edited.txt") << "edited";
        const fs::path other = open(archives / "other.zip"), moved = other / "sub/edited.txt";
        // None of these makes other.zip wait: a file that is no entry, one saved with the same
        // contents, and an edited entry that has moved to late.zip. Renaming that entry afterwards
        // does not change its archive.
        std::ofstream(other / "beside.txt") << "no entry";
        std::ofstream(moved) << "edited";
        fs::last_write_time(other / "untouched.txt", fs::file_time_type::clock::now());  // saved as it was
        NameEntryOf(moved, "edited.txt", fs::temp_directory_path() / "late.zip");
        NameEntryOf(moved, "renamed.txt");
    });
    const auto isAwaiting = [&](const fs::path& item) {
        return ArchivesAwaitingEdits({item}) == std::vector{year / "mail.zip"};
    };
    const std::string late = fs::temp_directory_path() / "late.zip";
    EXPECT_FALSE(isAwaiting(year)) << "it is rescued: nobody will put it back";
    EXPECT_TRUE(ArchivesEditedSinceClosing({year, late}).empty());
    Descriptor window;
    std::vector<fs::path> opened;
    for (const fs::path& run : RunsIn(WorkPlace())) {
        Descriptor lock;
        // Taking the lock of the dead run and keeping it makes that run look alive, as if its
        // window were still open.
        if (!HasLockFile(run) || IsOwnRun(run) || !IsRunOver(run, lock)) continue;
        window = std::move(lock);
        opened = FoldersIn(run);
    }
    if (!window || !isAwaiting(year)) GTEST_SKIP() << "this disk keeps no attributes or no locks";
    // With a slash at its end the folder has to be recognized as well as the archive itself.
    for (const fs::path& item : {year / "", year / "mail.zip"}) EXPECT_TRUE(isAwaiting(item)) << item;
    EXPECT_EQ(ArchivesAwaitingEdits({late}), std::vector<fs::path>{late}) << "the entry has moved there";
    // "yea" begins "year" and "mail" begins "mail.zip": comparing text instead of whole parts of a
    // path would match them. The last has the right name one folder too high.
    for (const fs::path& item : {year / "mail", year.parent_path() / "yea", year.parent_path() / "mail.zip"})
        EXPECT_EQ(ArchivesAwaitingEdits({item}), std::vector<fs::path>()) << item;

    window.reset();
    std::vector<Descriptor> next;
    // Each folder is held separately now that the lock of the run is gone.
    for (const fs::path& folder : opened) next.push_back(LeaveOpenedFolder(folder));
    EXPECT_TRUE(isAwaiting(year)) << "the next window goes on with them";
    for (const fs::path& folder : opened) EXPECT_TRUE(AdoptOpenedFolder(folder));
    EXPECT_FALSE(isAwaiting(year)) << "which is this one";
    EXPECT_TRUE(ArchivesEditedSinceClosing({late}).empty()) << "and it asks";
    // Released before the closing, since a held folder would still count as another window's.
    next.clear();
    for (const fs::path& folder : opened) CloseOpenedFolder(folder);
    EXPECT_EQ(ArchivesEditedSinceClosing({late}), std::vector<fs::path>{late});
    EXPECT_TRUE(ArchivesOfRescuedEdits({year, late}).empty());
    CleanTempWorkFolders();
    // The archive other.zip is asked for but not named, since the edit that lay in its folder
    // belongs to late.zip.
    EXPECT_EQ(ArchivesOfRescuedEdits({late, year / "other.zip"}), std::vector<fs::path>{late});
    EXPECT_TRUE(ArchivesEditedSinceClosing({late}).empty()) << "the user hears of it";
    for (const fs::path& folder : opened) next.push_back(LeaveOpenedFolder(folder));
    EXPECT_EQ(ArchivesAwaitingEdits({late}), std::vector<fs::path>{late}) << "another window offers it";
}

TEST(WorkFolders, NobodyElseHasMadeThem) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's folder";
    const fs::path shared = fs::temp_directory_path(), planted = shared / "kavoro-work-0";
    fs::create_directory(planted);
    // The folder now belongs to another user, who could read or replace what is put there.
    EXPECT_EQ(chown(planted.c_str(), 12345, 12345), 0);
    WriteProfileInt({"Unlha32", "UseTemp"}, 1);
    WriteProfileString({"Unlha32", "LhaTempDir"}, shared.native());
    std::error_code reason;
    CreateTempWorkFolder("stage", reason);
    EXPECT_EQ(reason, std::errc::permission_denied);
    // The refusal has to come before anything is written into it.
    EXPECT_TRUE(fs::is_empty(planted));
    // The settings outlive this test and would lead the following ones to the same folder.
    DeleteProfileValue({"Unlha32", "UseTemp"});
    DeleteProfileValue({"Unlha32", "LhaTempDir"});
}

// Their names, links and rights would not come back from there.
TEST(WorkFolders, EntriesPassThroughNoDiskOfWindows) {
    std::error_code reason;
    // Made before the settings change, so the image does not lie on the disk that it holds.
    const fs::path place = CreateTempWorkFolder("test", reason), disk = place / "disk";
    fs::create_directory(disk);
    const std::string image = "'" + (place / "image").native() + "'", mounted = "'" + disk.native() + "'";
    // The state of the mount is kept in a variable because losetup comes after it and would
    // otherwise decide the exit code. A loop device that is in use is detached once it is
    // unmounted.
    const std::string mount = "exec >/dev/null 2>&1; truncate -s 8M " + image + "; disk=$(losetup -f --show " + image +
                              ") || exit; mkfs.ntfs -FQq $disk && ntfs-3g $disk " + mounted +
                              "; state=$?; losetup -d $disk; exit $state";  // the disk keeps it as long as it is there
    if (std::system(mount.c_str()) != 0) GTEST_SKIP() << "only root can mount a disk";
    EXPECT_FALSE(MayBeWrittenUnseen(disk)) << "it is no share, though its driver is outside the kernel, too";
    WriteProfileInt({"Unlha32", "UseTemp"}, 1);
    WriteProfileString({"Unlha32", "LhaTempDir"}, disk.native());
    for (const char* purpose : {"stage", "convert", "sfx"}) {
        const bool isThere = CreateTempWorkFolder(purpose, reason).native().starts_with(disk.native());
        // Names, links and rights matter for "stage" and "convert", which therefore have to lie
        // elsewhere; "sfx" may follow the setting.
        EXPECT_EQ(isThere, std::string_view(purpose) == "sfx") << purpose << ": " << reason.message();
    }
    DeleteProfileValue({"Unlha32", "UseTemp"});
    DeleteProfileValue({"Unlha32", "LhaTempDir"});
    RemoveOwnWorkFolders();
    // A lazy unmount succeeds although a file there is still open.
    EXPECT_EQ(std::system(("umount -l " + mounted).c_str()), 0);  // the run's lock is still open there
}

TEST(WorkFolders, ArePrivateAndNeverShared) {
    std::error_code reason;
    // The same purpose and the same name twice: what differs is the folder, which is new for each
    // call.
    const fs::path first = GetUniqueTempPath("decode", "a", reason), second = GetUniqueTempPath("decode", "a", reason);
    EXPECT_NE(first, second);
    // The folder exists already, the file does not: its maker is to create it.
    EXPECT_FALSE(IsThere(first));
    struct stat status = {};
    ASSERT_EQ(stat(first.parent_path().c_str(), &status), 0);
    // The mask drops the bits beyond the rights of user, group and others, such as a set-group-ID
    // bit that a parent folder passes on.
    EXPECT_EQ(status.st_mode & 0777, 0700u);
}

}  // namespace
