/*
 * Runs extractions into a scratch folder and checks what then lies on the disk, what the result
 * reports and what the host was asked. Several system calls are defined here anew, so the calls of
 * the code under test land here first, and static flags turn them into the behaviour of another
 * disk. A typical test fills the command, makes an EngineRun and an Extraction on it, announces
 * paths with expect, stores files and links and calls finish before it looks, because links,
 * waiting files and the modes of folders are settled there. Flags, umask and limits belong to the
 * whole process, so a test that changes them for its own case puts them back before the next one
 * relies on them.
 */
#include "engine/frontend/extraction.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <linux/magic.h>
#include <linux/posix_acl.h>
#include <linux/posix_acl_xattr.h>
#include <sys/inotify.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/syscall.h>
#include <sys/vfs.h>
#include <sys/wait.h>
#include <sys/xattr.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <csignal>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <optional>
#include <set>
#include <thread>
#include <tuple>

#include "common/files/clean_work_folders.h"
#include "common/files/safe_file.h"
#include "common/files/written_at.h"
#include "common/settings/profile.h"
#include "common/testing/refused_call.h"
#include "common/text/texts.h"
#include "engine/api/commands.h"
#include "engine/frontend/link_targets.h"

namespace fs = std::filesystem;

// While this is false, symlinkat passes through to the kernel. A test that sets it must keep it
// set until finish has returned, because links are made there and not when they are announced.
static bool isDiskWithoutLinks = false;

// A disk as of Windows tells that it takes no links only where the name is free.
extern "C" int symlinkat(const char* target, int folder, const char* name) noexcept {
    // The kernel is called by number, since a call by name would come back into this function and
    // recurse without end. The other replacements below do the same where they want the real
    // result.
    if (!isDiskWithoutLinks) return static_cast<int>(syscall(SYS_symlinkat, target, folder, name));
    // AT_SYMLINK_NOFOLLOW makes a link that leads nowhere count as a taken name. With "copy" on
    // the disk the caller gets EEXIST, which says nothing about links, and only with the free name
    // EPERM.
    errno = faccessat(folder, name, F_OK, AT_SYMLINK_NOFOLLOW) == 0 ? EEXIST : EPERM;
    return -1;
}

// Each of the first two is switched on by hand around the calls that need it and off again before
// the checks. The third is switched on by syncfs and decides how much room fstatfs then tells.
static bool isOverSftp = false, isOnBtrfs = false, isDeletionOnDisk = false;
// Zero leaves the real type of the disk. Any other value is the magic number that fstatfs reports,
// and it makes close slow as well.
static uint32_t cardType = 0;
// Atomic because files are closed by several threads. mostClosing holds the peak: set to 0 before
// a run, it measures whether closes overlap, and set to 2, it switches the waiting in close off.
static std::atomic<int> closing = 0, mostClosing = 0;  // files at once

// The kernel fills the structure first, so fields that no flag touches stay true. The assignments
// follow in order and the last one wins: Btrfs over a card, a card over SFTP.
extern "C" int fstatfs(int file, struct statfs* disk) noexcept {
    const int result = static_cast<int>(syscall(SYS_fstatfs, file, disk));
    if (isOverSftp) disk->f_type = FUSE_SUPER_MAGIC;
    if (cardType) disk->f_type = cardType;
    // Until syncfs has been called the disk tells that nothing is free, and afterwards that
    // everything is. A caller gets room here only if it syncs and then looks a second time.
    if (isOnBtrfs) disk->f_type = BTRFS_SUPER_MAGIC, disk->f_bavail = isDeletionOnDisk ? UINT64_MAX : 0;
    return result;
}

// On cards that a desktop has mounted this takes a tenth of a second.
extern "C" int close(int file) {
    // The peak counts the calls that are in here at the same moment, this one included. It is
    // taken before the wait, so that a second thread that comes in meanwhile can be seen.
    if (cardType) {
        mostClosing = std::max<int>(mostClosing, ++closing);
        // A close that stays alone waits 100 rounds of a millisecond, which is the tenth of a
        // second. As soon as two have met, mostClosing is 2 and no later one waits, so the test
        // stays quick when files are closed side by side.
        for (int waited = 0; waited < 100 && mostClosing < 2; ++waited)
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        --closing;
    }
    return static_cast<int>(syscall(SYS_close, file));
}

// Nothing is synced. The call just notes that deleted files have given their room back, which the
// next fstatfs then reports.
extern "C" int syncfs(int) noexcept {
    isDeletionOnDisk = true;
    return 0;
}

// An empty name with AT_EMPTY_PATH asks about the open file itself, so this is the usual fstat
// made from another call. Over SFTP the device number is blanked, and a caller cannot find a disk
// by it.
extern "C" int fstat(int file, struct stat* status) noexcept {
    const int result = fstatat(file, "", status, AT_EMPTY_PATH);
    if (isOverSftp) status->st_dev = 0;
    return result;
}

// SFTP has no times and no owners for links: the server follows them.
extern "C" int utimensat(int folder, const char* name, const timespec* times, int flags) noexcept {
    // Without its flags the call loses AT_SYMLINK_NOFOLLOW, so a time meant for a link lands on
    // the file to which it leads.
    return static_cast<int>(syscall(SYS_utimensat, folder, name, times, isOverSftp ? 0 : flags));
}

// Over SFTP the path of the link is read back from its open descriptor and given to chown, which
// follows links. The owner of the target changes, and the link keeps its own, just as the server
// would do it.
extern "C" int fchownat(int link, const char* name, uid_t owner, gid_t group, int flags) noexcept {
    if (!isOverSftp) return static_cast<int>(syscall(SYS_fchownat, link, name, owner, group, flags));
    return chown(fs::read_symlink("/proc/self/fd/" + std::to_string(link)).c_str(), owner, group);
}

namespace {

// What the host answers, and what it has been asked. The callback reaches it through the host's
// owner pointer. Assigning a new value as a whole also sets the counter back to 0 and drops the
// hook, which tests with several rounds use.
struct Answers {
    int answer = ZelborNo;
    std::string newName;
    int asked = 0;
    std::function<void()> meanwhile;  // what happens before the first answer
};

// Appends the number of the question to the proposed name: with "../other" the first question
// offers "../other1" and the second "../other2". That keeps two renamed files from getting one
// name.
int answerOverwrite(void* owner, const ZelborItem*, const ZelborItem*, char* newName, size_t room) {
    auto& answers = *static_cast<Answers*>(owner);
    // The hook runs while the question is still open, so a file can change between the question
    // and its answer. Since the counter goes up first, a second question about the same file does
    // not run it again.
    if (answers.asked++ == 0 && answers.meanwhile) answers.meanwhile();
    (answers.newName + std::to_string(answers.asked)).copy(newName, room - 1);
    return answers.answer;
}

// The fixture. Every test gets a new object and with it an empty destination, a plain command for
// extraction and a host that answers No until the test says otherwise.
class ExtractionTest : public testing::Test {
protected:
    ExtractionTest() {
        fs::create_directories(folder);
        command.letter = 'x';
        command.outputFolder = folder;
    }
    ~ExtractionTest() override {
        // The overload with an error code does not throw. An exception that left this destructor
        // would end the whole program instead of failing one test.
        std::error_code ignored;
        fs::remove_all(world, ignored);
    }

    // Extracts entries with their paths as contents, behind `mark`.
    int extract(const std::vector<std::string>& paths, const std::string& mark = "") {
        // Counts and failures add up in the result, so without this a test that extracts several
        // times would still see those of the round before.
        result = {};
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        uint32_t index = 0;
        // Each entry holds its own path, so contents tells later which entry has got a place.
        // Entries are stored without expect and with rising indexes, in the order of the list.
        for (const std::string& path : paths) extraction.store({.path = path, .index = index++}, mark + path);
        extraction.finish();
        return run.outcome();
    }

    // A file that is not there gives an empty text, just as an empty one does. Where the
    // difference matters, the tests also count files or ask whether the name exists.
    std::string contents(const std::string& name) const {
        std::ifstream file(folder / name, std::ios::binary);
        return {std::istreambuf_iterator<char>(file), {}};
    }

    // An existing file is emptied and written again, not replaced: owner, mode and second names
    // stay, and a link is followed. Its write time becomes the present, so a test that needs
    // another time must set it afterwards.
    void put(const std::string& name, const std::string& text) const { std::ofstream(folder / name) << text; }
    // Whether the item comes in the place of a file with that text and time, by the command's rule.
    bool replaces(const std::string& old, FileTime time, const OutputItem& item, const std::string& coming) {
        put(item.path, old);
        std::error_code reason;
        EXPECT_TRUE(SetFileTimes(folder / item.path, time, NoTime, reason));
        EngineRun run(command, &host, result);
        // The Extraction lives just for this statement, so its destructor has run before the
        // caller looks at the disk.
        return Extraction(run).store(item, coming);
    }

    // Counts entries at any depth, folders and hidden files included, without going through links.
    // A hundred folders with one file each make 200, and a forgotten part file shows as one too
    // many.
    size_t filesBelow(const fs::path& place) const {
        return static_cast<size_t>(
            std::distance(fs::recursive_directory_iterator(place), fs::recursive_directory_iterator()));
    }

    // The order matters, because members are initialised in the order of their declaration: folder
    // is built from world.
    const fs::path world = fs::temp_directory_path() / "extraction", folder = world / "out";
    ArcCommand command;
    Answers answers;
    // The host keeps the address of the answers beside it, so a test changes what the host will
    // say by assigning to answers, even in the middle of a run.
    ZelborHost host{.size = sizeof(ZelborHost), .owner = &answers, .overwrite = answerOverwrite};
    ArcResult result;
};

}  // namespace

// A family that reads with one thread leaves the writing to others.
TEST_F(ExtractionTest, ExpectsEntriesWhileEarlierOnesAreWritten) {
    // The two numbers make sure that many entries are announced while the other thread still
    // writes, so both threads go through the bookkeeping of the same Extraction at once.
    constexpr uint32_t written = 2000, expected = 200'000;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    std::thread writer([&] {
        for (uint32_t i = 0; i < written; ++i) extraction.store({.path = "w" + std::to_string(i), .index = i}, "x");
    });
    bool isFree = true;
    // expect returns true for a path whose place an earlier entry has. No name here comes twice
    // and none begins like the written ones, so a single true would mean that the threads have
    // disturbed each other.
    for (uint32_t i = 0; i < expected; ++i) isFree &= !extraction.expect("e" + std::to_string(i));
    // The thread has to end before finish, which settles what was stored, and before the
    // Extraction that it refers to goes.
    writer.join();
    extraction.finish();
    EXPECT_TRUE(isFree);
    EXPECT_EQ(result.files, written);
}

// Where a player goes by that order, the tracks of an album would come mixed.
TEST_F(ExtractionTest, FilesOnACardAreMadeInTheArchivesOrder) {
    // Files 5, 45, 85 and 125 have 2,000,000 bytes, and the others shrink from 30,000 to 200.
    // Later ones are thus mostly written sooner, and an order by completion would differ from that
    // of the archive.
    constexpr size_t files = 150;
    std::vector<std::string> names;
    ArcCommand packing{.tarKind = TarArchiveKind::Tar, .letter = 'a', .baseFolder = folder};
    for (size_t number = 0; number < files; ++number) {
        names.push_back(std::to_string(1000 + number));
        put(names.back(), std::string(number % 40 == 5 ? 2'000'000 : (files - number) * 200, 'x'));
        packing.names.push_back({names.back()});
    }
    command.outputFolder = world / "card";
    const std::tuple<ArchiveTypeCode, const char*, uint32_t> families[] = {
        {ArchiveTypeCode::Zip, "a.zip", MSDOS_SUPER_MAGIC},
        {ArchiveTypeCode::Lzh, "a.lzh", MSDOS_SUPER_MAGIC},
        {ArchiveTypeCode::Cab, "a.cab", MSDOS_SUPER_MAGIC},
        {ArchiveTypeCode::Tar, "a.tar", EXFAT_SUPER_MAGIC},
        {ArchiveTypeCode::SevenZip, "a.7z", EXFAT_SUPER_MAGIC}};
    for (const auto& [type, name, disk] : families) {
        packing.type = command.type = type;
        packing.archive = command.archive = world / name;
        ASSERT_EQ(runCommand(packing, &host, result), ArcDone) << name;
        // The folder is emptied and made again before it is watched, since inotify needs a folder
        // that exists, and what the previous family left would mix into this one's events.
        fs::remove_all(command.outputFolder);
        fs::create_directory(command.outputFolder);
        const Descriptor events(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
        ASSERT_GE(inotify_add_watch(events.get(), command.outputFolder.c_str(), IN_CREATE | IN_MOVED_TO), 0);
        // The flag goes on only around the extraction. Packing and the closes after it run at full
        // speed, and the peak belongs to this one archive.
        mostClosing = 0;
        cardType = disk;
        EXPECT_EQ(runCommand(command, &host, result), ArcDone) << name;
        cardType = 0;
        // The order is worth something only if the files were closed side by side. Writing one
        // after the other would give it for nothing, but take a tenth of a second for every file.
        EXPECT_GT(mostClosing, 1) << name;
        std::vector<std::string> made;
        std::string hidden;
        // The kernel writes whole structures into the buffer, so it needs their alignment. A
        // single read fetches everything, and a failed read gives -1, which leaves the list empty
        // and fails the comparison below.
        alignas(inotify_event) char told[64 * 1024];
        const ssize_t length = read(events.get(), told, sizeof told);
        // Each event is a fixed head followed by a name of len bytes, padding included, so the
        // next one begins after both. A fixed step would land inside a name.
        for (ssize_t at = 0; at < length;) {
            const auto* event = reinterpret_cast<const inotify_event*>(told + at);
            const std::string file = event->name;
            if (!file.starts_with('.'))
                made.push_back(file);
            else if (file.size() > hidden.size())
                hidden = file;
            at += static_cast<ssize_t>(sizeof *event + event->len);
        }
        // The names have equal length and rise from 1000 to 1149, and they were packed in that
        // order. Names with a dot in front are the temporary ones and are kept out of the
        // comparison.
        EXPECT_EQ(made, names) << name;
        EXPECT_TRUE(IsPartFile(hidden)) << "the next start would leave it there";
        // On exFAT a file loses its place in the folder when its next name is longer.
        if (disk == EXFAT_SUPER_MAGIC) {
            // A hidden name of the greatest length cannot be shorter than the final one, so the
            // renaming never has to look for a larger place in the folder.
            EXPECT_EQ(hidden.size(), NAME_MAX) << name;
        }
    }
}

// The contents are the stored paths, so each file proves from which entry it came. Parts that lead
// upwards are dropped and not resolved: "a/../../b" becomes "a/b", where resolving it would end
// beside the destination.
TEST_F(ExtractionTest, NamesArriveAsStoredAndNeverOutside) {
    const std::pair<std::string, std::string> cases[] = {{"../../evil", "evil"},
                                                         {"/abs/olute", "abs/olute"},
                                                         {"a/../../b", "a/b"},
                                                         {"line\nbreak", "line\nbreak"},
                                                         {"\"quo'te\"", "\"quo'te\""},
                                                         {"*?:<>|", "*?:<>|"},
                                                         {"-rf", "-rf"},
                                                         {"bytes\xFF\x83", "bytes\xFF\x83"},
                                                         {". /. //x", ". /. /x"},
                                                         {"back\\slash", "back\\slash"}};
    std::vector<std::string> paths;
    for (const auto& [path, arrives] : cases) paths.push_back(path);
    EXPECT_EQ(extract(paths), ArcDone);
    for (const auto& [path, arrives] : cases) EXPECT_EQ(contents(arrives), path) << arrives;
    EXPECT_EQ(result.files, std::size(cases));
    // The parent of the destination still holds one entry, the destination itself. An "evil" that
    // had climbed out one level would be the second.
    EXPECT_EQ(std::distance(fs::directory_iterator(world), fs::directory_iterator()), 1);
    // Nothing remains of ".." that could name a file, so this entry fails by itself and the one
    // after it still arrives.
    EXPECT_EQ(extract({"..", "fine"}), ArcSomeFailed);
    EXPECT_EQ(result.failures.at(0).path, "..");
}

TEST_F(ExtractionTest, NamesThatTheDiskCannotHoldAreTold) {
    std::string name;  // Windows holds 255 characters, Linux 255 bytes
    // The letter takes three bytes in UTF-8, so the name has 100 characters but 300 bytes, more
    // than the 255 that Linux allows.
    for (int letter = 0; letter < 100; ++letter) name += "表";
    EXPECT_EQ(extract({"../a/../same", "a/" + name + ".txt", name + "/b"}), ArcDone);
    // Only the two paths with the long name are told as renamed. The first entry lost its upward
    // parts as well, but that is not counted as a new name.
    ASSERT_EQ(result.renamed.size(), 2u);
    EXPECT_EQ(result.renamed[0].source, "a/" + name + ".txt");
    for (const ArcRenamed& renamed : result.renamed) EXPECT_EQ(contents(renamed.path), renamed.source);

    // Each syllable comes as three code points of three bytes, so 60 of them need 540 bytes.
    // Composed they are one code point each and need 180, which fits.
    std::string apart, composed;  // as a Mac stores Korean, and what fits of it
    for (int letter = 0; letter < 60; ++letter) {
        apart += "\u1112\u1161\u11AB";
        composed += "한";
    }
    EXPECT_EQ(extract({"\u1100\u1161/" + apart}), ArcDone);
    // The short folder name keeps the form in which it was stored. Composing is left to names that
    // are too long otherwise, and it is not reported, since the name still reads the same.
    EXPECT_EQ(contents("\u1100\u1161/" + composed), "\u1100\u1161/" + apart);
    EXPECT_TRUE(result.renamed.empty());
}

TEST_F(ExtractionTest, FoldersWithoutEndAreRefused) {
    std::string path;
    // The path of the folders is about 60,000 bytes long. openFolder refuses what is longer than
    // four times PATH_MAX before it calls itself for the folder above, which would otherwise
    // happen 30,000 times on the stack.
    for (int depth = 0; depth < 30'000; ++depth) path += "a/";
    EXPECT_EQ(extract({path + "f", "other"}), ArcSomeFailed);
    EXPECT_EQ(contents("other"), "other");
}

TEST_F(ExtractionTest, MoreFoldersThanAProgramMayHaveFilesOpen) {
    std::vector<std::string> paths;
    for (int number = 0; number < 100; ++number) paths.push_back(std::to_string(number) + "/file");
    rlimit usual{};
    getrlimit(RLIMIT_NOFILE, &usual);
    // Just the soft limit goes down, because a process without special rights could not raise the
    // hard one again. With 64 files openFolders gives 64 / 5 = 12, so the folders that are kept
    // open are dropped several times during these 100.
    const rlimit few = {64, usual.rlim_max};
    setrlimit(RLIMIT_NOFILE, &few);
    EXPECT_EQ(extract(paths), ArcDone);
    // The usual limit comes back before anything else opens files, as it holds for all later tests
    // in this process.
    setrlimit(RLIMIT_NOFILE, &usual);
    EXPECT_EQ(filesBelow(folder), 2 * paths.size());
}

// Five spellings lead to one place once empty parts, "." and ".." are gone, and expect tells for
// each that the place is taken. Upper and lower case make two places here.
TEST_F(ExtractionTest, KnowsWhichEntriesHaveOnePlace) {
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    EXPECT_FALSE(extraction.expect("a/q"));
    for (const char* path : {"../a/q", "./a/q", "/a/q", "a//q", "a/q"}) EXPECT_TRUE(extraction.expect(path)) << path;
    EXPECT_FALSE(extraction.expect("a/Q"));
}

TEST_F(ExtractionTest, NothingIsWrittenOverTheArchiveItself) {
    // The archive lies in the destination and holds an entry with its own name. The second round
    // names the archive through a link, so comparing paths as text would not be enough.
    put("own.zip", "the archive");
    fs::create_symlink("own.zip", folder / "link.zip");
    // Yes would allow the overwriting, so a question about the archive would do harm here. The
    // counter at the end proves that none was asked.
    answers.answer = ZelborYes;
    for (const Overwrite rule : {Overwrite::All, Overwrite::Ask, Overwrite::Newer, Overwrite::Skip}) {
        command.overwrite = rule;
        for (const char* name : {"own", "link"}) {
            const std::string file = std::string(name) + ".zip", other = std::string(name) + " (1).zip";
            command.archive = folder / file;
            EXPECT_EQ(extract({file}), ArcDone);
            EXPECT_EQ(contents(file), "the archive");
            // Under every rule but Skip the entry arrives under a free name. The removal returns
            // whether that file was there and clears it away for the next rule, which expects the
            // same name.
            EXPECT_EQ(fs::remove(folder / other), rule != Overwrite::Skip);
        }
    }
    EXPECT_EQ(answers.asked, 0);
}

TEST_F(ExtractionTest, AnEntryGivesWayOnlyToASoundOne) {
    command.overwrite = Overwrite::All;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    // Both entries want one place and are open at the same time, so the outcome hangs on how they
    // end, not on when they were begun.
    std::vector<OutputItem> items{{.path = "same", .index = 0, .size = 9 << 20},
                                  {.path = "same", .index = 1, .size = 9 << 20}};
    for (OutputItem& item : items) item.comesAgain = extraction.expect(item.path);
    std::optional<OutputFile> sound = extraction.create(items[0]), damaged = extraction.create(items[1]);
    ASSERT_TRUE(sound && damaged);
    std::error_code reason;
    // Only the first is kept. The second has been written but gets no keep, as happens when its
    // checksum turns out wrong.
    EXPECT_TRUE(sound->write("sound", reason) && damaged->write("damaged", reason) && sound->keep(reason));
    // Dropping an output without keep discards it. Were its place granted already because it is
    // the later entry, finish would leave neither of the two.
    damaged.reset();
    extraction.finish();
    EXPECT_EQ(contents("same"), "sound");
    EXPECT_EQ(filesBelow(folder), 1u);
}

TEST_F(ExtractionTest, ADiskThatGivesNoNameToAFileWithoutOne) {
    // A file made without a name gets one through linkat. Here that call fails, so the data have
    // to reach the name another way, and the count of one shows that no temporary file is left
    // from it.
    RunWithRefusedCall(SYS_linkat, EOPNOTSUPP, [&] {
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        EXPECT_TRUE(extraction.store({.path = "new"}, "contents"));
        extraction.finish();
    });
    EXPECT_EQ(contents("new"), "contents");
    EXPECT_EQ(filesBelow(folder), 1u);
}

// As the disk of a NAS behind SSHFS: nothing here tells that it has the rules of Windows.
TEST_F(ExtractionTest, ADiskThatTellsItsRulesForNamesOnlyByRefusingThem) {
    const std::string image = "'" + (world / "disk").string() + "'", mounted = "'" + folder.string() + "'";
    // An image of 8 MB gets a file system and is mounted over the destination. With windows_names
    // the driver refuses characters that Windows does not allow, which is all that the extraction
    // can notice. The paths are quoted for the shell.
    const std::string mount = "exec >/dev/null 2>&1; truncate -s 8M " + image + " && mkfs.ntfs -FQq " + image +
                              " && ntfs-3g -o windows_names " + image + " " + mounted;
    if (std::system(mount.c_str()) != 0) GTEST_SKIP() << "only root can mount a disk";
    EXPECT_EQ(extract({"Was?/Chat\n(1).txt", "\"Best of\".jpg", "plain"}), ArcDone);
    EXPECT_EQ(contents("Was_/Chat_(1).txt"), "Was?/Chat\n(1).txt");
    EXPECT_EQ(contents("_Best of_.jpg"), "\"Best of\".jpg");
    // The folder "Was_" and three files: no half made file and no second folder remain from the
    // attempts with the names as stored.
    EXPECT_EQ(filesBelow(folder), 4u);
    // The disk has to be unmounted before the fixture removes its folders, since the image lies in
    // them and the destination is still in use as a mount point.
    EXPECT_EQ(std::system(("umount " + mounted).c_str()), 0);
}

// As on a damaged stick: the folder names the file, and nothing more is known of it.
TEST_F(ExtractionTest, AnOlderFileThatCannotBeLookedAtStaysAndIsNamed) {
    put("broken", "old");
    command.overwrite = Overwrite::All;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    // All looks at a file by this call fail with EIO while the lambda runs. The older file then
    // can neither be compared nor taken for absent, so its entry fails and the file is left alone.
    RunWithRefusedCall(SYS_newfstatat, EIO, [&] {
        // If store looked again and again for a name that it may use, it would not come back. The
        // signal ends the program after 20 seconds, and alarm(0) calls it off once the store has
        // returned.
        alarm(20);
        EXPECT_FALSE(extraction.store({.path = "broken"}, "new"));
        alarm(0);
        // A name that nobody has can still be written although looking fails, so one broken file
        // does not cost the remaining ones.
        EXPECT_TRUE(extraction.store({.path = "other"}, "contents"));
    });
    extraction.finish();
    EXPECT_EQ(run.outcome(), ArcSomeFailed);
    EXPECT_EQ(result.failures.at(0).path, "broken");
    EXPECT_EQ(contents("broken"), "old");
    EXPECT_EQ(filesBelow(folder), 2u);
}

// As a full WebDAV share of a file manager, whose server refuses the file once it is closed.
TEST_F(ExtractionTest, AShareThatDoesNotTakeAFileIsNoMissingOne) {
    std::error_code reason;
    // With linkat refused the new file has a temporary name and needs a rename at the end. That is
    // the call which fails inside.
    RunWithRefusedCall(SYS_linkat, EOPNOTSUPP, [&] {
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        std::optional<OutputFile> file = extraction.create({.path = "new"});
        ASSERT_TRUE(file && file->write("contents", reason));
        RunWithRefusedCall(SYS_renameat2, ENOENT, [&] { EXPECT_FALSE(file->keep(reason)); });
    });
    // The rename says ENOENT although the file was just written. Passed on as it is, the user
    // would read of a missing file, so keep tells an input or output error instead.
    EXPECT_EQ(reason, std::errc::io_error);
    EXPECT_EQ(filesBelow(folder), 0u);
}

// Two extractions into one folder over SSHFS or NFS, where no rename spares what is there.
TEST_F(ExtractionTest, WhatAnotherOneHasJustPutThereStays) {
    command.overwrite = Overwrite::Rename;
    EngineRun run(command, &host, result);
    std::optional<Extraction> extraction;
    // Whether the disk has files without a name is found out when the Extraction is made, so the
    // refusal is needed just here. The optional lets the object outlive the lambda.
    RunWithRefusedCall(SYS_linkat, EOPNOTSUPP, [&] { extraction.emplace(run); });  // no files without a name
    std::optional<OutputFile> file = extraction->create({.path = "new"});
    std::error_code reason;
    ASSERT_TRUE(file && file->write("ours", reason));
    // The other file appears after ours was begun and before it is kept, in the gap that a look
    // beforehand cannot cover.
    put("new", "theirs");
    const auto keepAfterLook = [&] {  // which had found nothing there
        // The look for an existing file is made to find nothing, although "new" is there by now.
        // keep therefore goes on as if the name were free.
        RunWithRefusedCall(SYS_faccessat2, ENOENT, [&] { EXPECT_TRUE(file->keep(reason)) << reason.message(); });
    };
    // A rename that would refuse to replace is not available either, so keep has to notice the
    // other file by some other step. By the rule Rename ours then goes to "new (1)" and both
    // survive.
    RunWithRefusedCall(SYS_renameat2, EINVAL, keepAfterLook);
    EXPECT_EQ(contents("new"), "theirs");
    EXPECT_EQ(contents("new (1)"), "ours");
    EXPECT_EQ(filesBelow(folder), 2u);
}

TEST_F(ExtractionTest, FilesThatAreThereMayNeedNoFurtherRoom) {
    // No disk has this much room, so the answer depends on whether files that are there could give
    // way.
    constexpr uint64_t tooMuch = UINT64_MAX;
    constexpr int yes = 6, no = 7;
    command.overwrite = Overwrite::All;
    // Counts each question and returns what the current round has put into the answers. The host's
    // own overwrite question is not involved.
    host.message = [](void* owner, int, const char*, const char*, const char*, const char*) {
        return ++static_cast<Answers*>(owner)->asked, static_cast<Answers*>(owner)->answer;
    };
    const auto hasRoom = [&](int answer) {
        answers = {.answer = answer};
        EngineRun run(command, &host, result);
        return Extraction(run).hasRoom(tooMuch);
    };
    // In an empty destination nothing could be replaced, so the answer is no without a question.
    EXPECT_FALSE(hasRoom(yes)) << "nothing is there yet";
    EXPECT_EQ(answers.asked, 0);
    put("old", "old");
    EXPECT_TRUE(hasRoom(yes));
    EXPECT_FALSE(hasRoom(no));
    command.overwrite = Overwrite::Skip;
    EXPECT_TRUE(hasRoom(yes)) << "an extraction that was stopped begins again";
    command.overwrite = Overwrite::Rename;
    // With Rename the older files stay beside the new ones and save no room, so even a yes would
    // not help.
    EXPECT_FALSE(hasRoom(yes));
}

TEST_F(ExtractionTest, RoomOfFilesThatWereJustDeletedOnBtrfsCounts) {
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    isOnBtrfs = true;
    // The first look finds 0 bytes free. Only after syncfs has been called does the disk report
    // enough for these 2^60 bytes, so a true proves that the room was looked up again.
    EXPECT_TRUE(extraction.hasRoom(uint64_t{1} << 60));
    isOnBtrfs = false;
}

// Shares in a network may tell only when a file is closed that they are full.
TEST_F(ExtractionTest, AnOlderFileStaysWhenTheDiskHasNoRoomForTheNewOne) {
    command.overwrite = Overwrite::All;
    put("old", "old");
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    uint32_t index = 0;
    for (const char* name : {"old", "new", "twice"}) {
        OutputItem item{.path = name, .index = index++};
        // The three names take three ways: one replaces an older file, one is new, and one is
        // marked as coming again and so waits for its turn. None of them may leave anything
        // behind.
        item.comesAgain = extraction.expect(item.path) || item.path == "twice";
        std::optional<OutputFile> file = extraction.create(item);
        std::error_code reason;
        ASSERT_TRUE(file && file->write("changed", reason));
        // The write has succeeded and only the close reports the full disk. keep therefore has to
        // check the result of closing before it lets the older file go.
        RunWithRefusedCall(SYS_close, ENOSPC, [&] { EXPECT_FALSE(file->keep(reason)); });
        EXPECT_EQ(reason, std::errc::no_space_on_device) << name;
    }
    extraction.finish();
    EXPECT_EQ(contents("old"), "old");
    EXPECT_EQ(filesBelow(folder), 1u);
}

TEST_F(ExtractionTest, OlderFilesStayUntilTheNewDataHaveProvedSound) {
    command.overwrite = Overwrite::All;
    // The bad verdict comes first. It leaves the older files as they were, so the second round
    // starts from the same state once "new" is removed.
    for (const bool isSound : {false, true}) {
        for (const char* name : {"old", "link", "twice"}) put(name, "old");
        fs::remove(folder / "new");
        result = {};
        int asked = 0;
        EngineRun run(command, &host, result);
        Extraction extraction(run, {}, SamePath::NewerState);
        // The verdict stands for the check of a whole archive. The counter shows when it is asked
        // for and how often.
        extraction.replaceWhenSound([&] { return ++asked, isSound; });
        EXPECT_TRUE(extraction.store({.path = "old", .index = 0}, "changed"));
        EXPECT_TRUE(extraction.store({.path = "new", .index = 1}, "new"));
        extraction.link({.path = "link", .index = 2}, "new");
        // A file without an older one is put in its place at once, since it can harm nothing. One
        // that would replace something waits, though store has already returned true for it.
        EXPECT_EQ(contents("old") + contents("new"), "oldnew");
        EXPECT_EQ(asked, 0) << "it may cost time";
        // Waiting needs room for the old and the new data together. For 2^60 bytes there is none.
        EXPECT_TRUE(extraction.lacksRoomToWait(uint64_t{1} << 60));
        for (uint32_t index : {3, 4}) {
            const bool comesAgain = extraction.expect("twice");
            extraction.store({.path = "twice", .index = index, .comesAgain = comesAgain}, std::to_string(index));
        }
        extraction.finish();
        EXPECT_EQ(asked, 1);
        // Of the two entries "twice" the later one, with the index 4, counts. With a bad verdict
        // both old files stay.
        EXPECT_EQ(contents("old") + contents("twice"), isSound ? "changed4" : "oldold");
        EXPECT_EQ(fs::is_symlink(folder / "link"), isSound);
        EXPECT_EQ(filesBelow(folder), 4u);
        // Sound: old, new, link and twice are four files and nobody has failed. Otherwise only
        // "new" counts, and old, link and both entries of "twice" make four failures.
        EXPECT_EQ(result.files, isSound ? 4u : 1u);
        EXPECT_EQ(result.failures.size(), isSound ? 0u : 4u);
    }
}

TEST_F(ExtractionTest, ManyThatHaveWaitedReplaceTheirOlderFilesSideBySide) {
    constexpr uint32_t many = 1000;
    for (uint32_t index = 0; index < many; ++index) put(std::to_string(index), "old");
    command.overwrite = Overwrite::All;
    EngineRun run(command, &host, result);
    Extraction extraction(run, {}, SamePath::NewerState);
    int asked = 0;
    extraction.replaceWhenSound([&] { return ++asked, true; });
    for (uint32_t index = 0; index < many; ++index)
        extraction.store({.path = std::to_string(index), .index = index}, std::to_string(index));
    // The link names a file that is still waiting, and "999" on the disk is the older one. Had the
    // link been made before the replacements, it would keep the older file alive.
    extraction.hardLink({.path = "link", .index = many}, "999");
    extraction.finish();
    // One verdict covers all thousand files and the link. Asking per file would repeat a check
    // that may take long.
    EXPECT_EQ(asked, 1);
    for (uint32_t index = 0; index < many; ++index) EXPECT_EQ(contents(std::to_string(index)), std::to_string(index));
    EXPECT_TRUE(fs::equivalent(folder / "link", folder / "999"));
    // A waiting file that did not take its place would remain under a temporary name and show
    // here.
    EXPECT_EQ(filesBelow(folder), many + 1);
    EXPECT_EQ(result.files, many + 1);
}

TEST_F(ExtractionTest, WhatIsSavedWhileItsReplacementWaitsIsJudgedAnew) {
    constexpr FileTime second = 1'000'000'000;
    for (const Overwrite rule : {Overwrite::Newer, Overwrite::Ask}) {
        command.overwrite = rule;
        answers.answer = ZelborYes;
        answers.asked = 0;
        for (const char* name : {"same", "saved"}) {
            put(name, "old");
            fs::last_write_time(folder / name, fs::file_time_type::clock::now() - std::chrono::hours(48));
        }
        // The entries are a day newer than the files, which are two days old, and a day older than
        // the present. They may replace the old files but not what is saved during the test.
        const FileTime yesterday = fileStamp(folder / "same").writeTime + 24 * 3600 * second;
        result = {};
        EngineRun run(command, &host, result);
        Extraction extraction(run, {}, SamePath::NewerState);
        extraction.replaceWhenSound([] { return true; });
        extraction.store({.path = "same", .index = 0, .writeTime = yesterday}, "new");
        extraction.store({.path = "saved", .index = 1, .writeTime = yesterday}, "new");
        // The entry has been accepted by now and waits. The file gets the present as its time, and
        // finish must find that it is no longer the one that was judged.
        put("saved", "work of the last minute");
        answers.answer = ZelborNo;
        extraction.finish();
        EXPECT_EQ(contents("same") + contents("saved"), "newwork of the last minute");
        // With Ask there is one question for each file when it is stored and a third for "saved"
        // at the end, which gets a No. With Newer the second look at the times suffices.
        EXPECT_EQ(answers.asked, rule == Overwrite::Ask ? 3 : 0);
        EXPECT_EQ(filesBelow(folder), 2u);
    }
}

// On disks of Windows "A" is "a", and on some others, so there two entries may have one place that would have two
// elsewhere. Mounted without a device, the disk is not known as one of Windows.
class FoldingDisks : public ExtractionTest, public testing::WithParamInterface<bool> {
protected:
    // Makes an image of 8 MB with NTFS on it and mounts it by the given program over the
    // destination. With the parameter true it goes through a loop device, with false the image
    // itself is given to the driver.
    bool mount(const std::string& program) const {
        const std::string image = "'" + (world / "disk").string() + "'";
        const std::string device = GetParam() ? "$(losetup -f --show " + image + ")" : image;
        // The state of the mount is kept before the loop device is let go and is what the shell
        // returns, so a failed mount is reported even if the clearing up succeeds. Without a
        // device the losetup at the end fails, which does not matter.
        const std::string steps = "exec >/dev/null 2>&1; truncate -s 8M " + image + "; disk=" + device +
                                  " || exit; mkfs.ntfs -FQq $disk && " + program + " $disk " + mounted +
                                  "; state=$?; losetup -d $disk; exit $state";  // stays as long as it is mounted
        return std::system(steps.c_str()) == 0;
    }
    // Each test calls this last, when its Extraction and files are closed, because a disk with
    // open files stays busy.
    bool unmount() const { return std::system(("umount " + mounted).c_str()) == 0; }

private:
    const std::string mounted = "'" + folder.string() + "'";
};
INSTANTIATE_TEST_SUITE_P(, FoldingDisks, testing::Bool());

// The driver gives an open file that goes another name first. In a folder of just this size that needs more room.
TEST_P(FoldingDisks, HalfFilesGoAlsoWhenTheDiskIsFull) {
    if (!mount("ntfs-3g")) GTEST_SKIP() << "only root can mount a disk";
    {
        // The inner block ends the extraction, and with it the open file and folders, before the
        // disk is counted and unmounted.
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        for (const char* path : {"in/f0", "in/f1", "in/f2"}) EXPECT_TRUE(extraction.store({.path = path}, "x"));
        auto large = extraction.create({.path = "in/large"});
        ASSERT_TRUE(large);
        // Pieces of 64 KB fill the disk of 8 MB until a write fails. The unfinished file then has
        // to go although nothing is free.
        const std::string piece(1 << 16, 'x');
        std::error_code reason;
        while (large->write(piece, reason)) continue;
        EXPECT_EQ(reason, std::errc::no_space_on_device);
    }
    // The three small files are left and the large one has gone, under its own name and under any
    // temporary one.
    EXPECT_EQ(filesBelow(folder / "in"), 3u);
    EXPECT_TRUE(unmount());
}

TEST_P(FoldingDisks, NamesThatDifferOnlyInCase) {
    if (!mount("lowntfs-3g -o ignore_case")) GTEST_SKIP() << "only root can mount a disk";

    command.overwrite = Overwrite::All;
    {
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        std::vector<OutputItem> items;
        // To this disk the first, third and fourth path are one file. Their text differs, so it is
        // the disk and not the spelling that brings them together.
        for (const char* path : {"Makefile", "b", "makefile", "MAKEFILE"}) {
            items.push_back({.path = path, .index = static_cast<uint32_t>(items.size())});
            items.back().comesAgain = extraction.expect(path);
        }
        // Stored from the last to the first, so the entry that should win is written first. The
        // count runs down to 0 without ever comparing below it, which an unsigned number could not
        // do.
        for (size_t last = items.size(); last-- > 0;) extraction.store(items[last], items[last].path);
        // "B" is the same name as "b" here. Clearing the place for the link would delete the very
        // file to which it leads.
        extraction.hardLink({.path = "B", .index = 4}, "b");
        extraction.finish();
    }
    // The place belongs to the last entry of the archive, whatever the order of writing was. The
    // file still answers to "Makefile" since the disk ignores case.
    EXPECT_EQ(contents("Makefile") + contents("b"), "MAKEFILEb");
    EXPECT_EQ(result.files, 2u);
    EXPECT_EQ(result.failures.size(), 2u) << "each that gave way is named";
    EXPECT_TRUE(unmount());
}

TEST_P(FoldingDisks, TheUsualDriverKeepsSuchNamesApart) {
    if (!mount("ntfs-3g")) GTEST_SKIP() << "only root can mount a disk";
    // All comes twice: first into an empty folder, then over what is there. In no round may one of
    // the two names count as the older file of the other.
    for (const Overwrite rule : {Overwrite::All, Overwrite::All, Overwrite::Newer, Overwrite::Skip}) {
        command.overwrite = rule;
        EXPECT_EQ(extract({"Makefile", "makefile"}), ArcDone) << static_cast<int>(rule);
    }
    EXPECT_EQ(contents("Makefile") + contents("makefile"), "Makefilemakefile");
    EXPECT_TRUE(unmount());
}

TEST_F(ExtractionTest, NothingIsWrittenThroughLinks) {
    fs::create_directories(world / "victim");
    put("../victim/file", "old");
    // One link stands for a folder on the way and one for the file itself. The first is refused,
    // since openFolder opens part by part with O_NOFOLLOW; the second gives way like any older
    // file.
    fs::create_symlink(world / "victim", folder / "way");
    fs::create_symlink(world / "victim/file", folder / "file");
    command.overwrite = Overwrite::All;
    EXPECT_EQ(extract({"way/new", "file"}), ArcSomeFailed);
    // openFolder reports ELOOP where a part is a link even if the system said that it is no
    // folder. The user then reads of a link, which the word in this message shows.
    EXPECT_NE(result.failures.at(0).reason.find("リンク"), std::string::npos) << result.failures.at(0).reason;
    EXPECT_EQ(contents("../victim/file"), "old");
    EXPECT_EQ(filesBelow(world / "victim"), 1u);
    // The new file took the place of the link and did not go through it. The file outside still
    // has its old text.
    EXPECT_EQ(contents("file"), "file");
    EXPECT_FALSE(fs::is_symlink(folder / "file"));
}

TEST_F(ExtractionTest, LinksAreMadeLastAndStayInside) {
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    // Links are announced before the file to which they lead, which is stored last. They can be
    // made and judged only in finish, when everything is in place.
    extraction.link({.path = "sub/good"}, "../data/file");
    extraction.link({.path = "data"}, "/etc");
    extraction.link({.path = "up"}, "..");
    extraction.link({.path = "sub/around"}, "good/../../x");
    extraction.hardLink({.path = "twin"}, "data/file");
    extraction.hardLink({.path = "stranger"}, "not/extracted");
    EXPECT_TRUE(extraction.store({.path = "data/file"}, "text"));
    extraction.finish();
    EXPECT_EQ(contents("sub/good"), "text");
    EXPECT_EQ(fs::hard_link_count(folder / "data/file"), 2u);
    EXPECT_EQ(run.outcome(), ArcSomeFailed);
    std::vector<std::string> refused;
    for (const ArcFailure& failure : result.failures) refused.push_back(failure.path);
    // Hard links are handled before symbolic ones, so "stranger" comes first though it was
    // announced last. The others follow in the order of their entries.
    EXPECT_EQ(refused, (std::vector<std::string>{"stranger", "data", "up", "sub/around"}));
    EXPECT_NE(result.failures.at(0).reason.find("not/extracted"), std::string::npos);
}

TEST_F(ExtractionTest, AFileGivesWayOnlyToALinkThatCanBeMade) {
    command.overwrite = Overwrite::All;
    for (const bool takesLinks : {false, true}) {
        // The first round leaves a plain file "copy" with its old text, so the second begins with
        // the same situation on a disk that takes links.
        put("copy", "old");
        isDiskWithoutLinks = !takesLinks;
        result = {};
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        EXPECT_TRUE(extraction.store({.path = "file"}, "new"));
        extraction.link({.path = "copy"}, "file");
        extraction.finish();
        isDiskWithoutLinks = false;
        EXPECT_EQ(run.outcome(), takesLinks ? ArcDone : ArcSomeFailed);
        // The older file may go only once the link exists. On the disk without links it therefore
        // still has its text, and the count of two shows that no link waits under another name.
        EXPECT_EQ(contents("copy"), takesLinks ? "new" : "old");
        EXPECT_EQ(filesBelow(folder), 2u);
    }
}

TEST_F(ExtractionTest, AFileKeepsItsTimeAndOwnerWhenALinkToItArrivesOverSftp) {
    const FileTime ofFile = FromUnixTime(1'000'000'000), ofLink = FromUnixTime(1'500'000'000);
    // A different owner is what would have to be carried over to the new link. Without root nobody
    // can be given a file, so the user's own number stands in.
    const uid_t other = geteuid() == 0 ? 65534 : geteuid();  // only root can make another user's link
    fs::create_symlink("older", folder / "newest");
    ASSERT_EQ(lchown((folder / "newest").c_str(), other, -1), 0);
    command.overwrite = Overwrite::All;
    // From here on a time or an owner set on a link falls on its target. The target "file" has an
    // earlier time than the link and belongs to the user, so either mistake would be seen.
    isOverSftp = true;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    EXPECT_TRUE(extraction.store({.path = "file", .writeTime = ofFile}, "text"));
    extraction.link({.path = "newest", .index = 1, .writeTime = ofLink}, "file");
    extraction.finish();
    isOverSftp = false;
    EXPECT_EQ(run.outcome(), ArcDone);
    EXPECT_EQ(fs::read_symlink(folder / "newest"), "file");
    struct stat status = {};
    // Looks at the file itself, which must still have the time of its own entry and the user who
    // runs the test.
    ASSERT_EQ(stat((folder / "file").c_str(), &status), 0);
    EXPECT_EQ(WriteTimeOf(status), ofFile);
    EXPECT_EQ(status.st_uid, geteuid());
}

TEST_F(ExtractionTest, NamesOfOneFileThatStayAreNoFailures) {
    for (const Overwrite rule : {Overwrite::Newer, Overwrite::Skip}) {
        // Both names are on the disk and have just been written, so entries with the time 0 are
        // older and do not replace them under either rule.
        put("file", "edited");
        put("twin", "edited");
        command.overwrite = rule;
        result = {};
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        for (const char* path : {"file", "twin", "gone"}) extraction.expect(path);
        extraction.store({.path = "file", .index = 0, .writeTime = 0}, "old");
        extraction.hardLink({.path = "twin", .index = 1, .writeTime = 0}, "file");
        extraction.hardLink({.path = "gone", .index = 2, .writeTime = 0}, "file");
        extraction.finish();
        EXPECT_EQ(contents("twin"), "edited");
        // "file" and "twin" are skipped, which is no failure. "gone" has no older file to keep,
        // and the file it should share was not extracted, so this one is told.
        EXPECT_EQ(result.skipped, 2u);
        ASSERT_EQ(result.failures.size(), 1u);
        EXPECT_EQ(result.failures[0].path, "gone");
    }
}

TEST_F(ExtractionTest, ADeletedNameOfAFileThatStaysComesBack) {
    // The entry has a fraction of 887,554,600 nanoseconds. A disk that keeps whole seconds would
    // show a file that seems older than its own entry.
    const FileTime whole = FromUnixTime(1'000'000'000), entry = whole + 887'554'600;
    for (const FileTime onDisk : {entry, whole}) {  // some keep whole seconds
        for (const Overwrite rule : {Overwrite::All, Overwrite::Newer, Overwrite::Skip}) {
            command.overwrite = rule;
            // The second name is missing at the start of each round. Under Newer and Skip the
            // first one stays on the disk and has to serve for the link, which it may since size
            // and time match the entry.
            fs::remove(folder / "twin");
            result = {};
            EngineRun run(command, &host, result);
            Extraction extraction(run);
            for (const char* path : {"file", "twin"}) extraction.expect(path);
            extraction.store({.path = "file", .index = 0, .size = 4, .writeTime = entry}, "text");
            extraction.hardLink({.path = "twin", .index = 1, .writeTime = entry}, "file");
            extraction.finish();
            EXPECT_TRUE(result.failures.empty());
            EXPECT_TRUE(fs::equivalent(folder / "file", folder / "twin"));
            std::error_code reason;
            // Prepares the file for the next round, with the exact or the shortened time. Both
            // names are one file, so this changes the time of both.
            EXPECT_TRUE(SetFileTimes(folder / "file", onDisk, NoTime, reason));
        }
    }
}

// Where a disk knows no second names of a file, each takes as long as the file itself.
TEST_F(ExtractionTest, EscStopsTheCopiesOfAFile) {
    // The answer -1 asks to stop at the first report of progress. The small file before it is
    // already in place when the copy begins.
    host.position = [](void*, uint64_t) { return -1; };
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    extraction.store({.path = "file", .index = 0}, "text");
    // isCopy asks for the data again and not for a second name, so there is something that takes
    // time and can be stopped. What exists of the copy must go, and stopping is not listed as a
    // failure.
    extraction.hardLink({.path = "copy", .index = 1, .isCopy = true}, "file");
    extraction.finish();
    EXPECT_EQ(run.outcome(), ArcCancelled);
    EXPECT_FALSE(fs::exists(folder / "copy"));
    EXPECT_TRUE(result.failures.empty());
}

TEST_F(ExtractionTest, LinksAreJudgedByWhereTheyReallyLead) {
    // Each row is a link, its target and whether it may stay. Those that lead outside, or through
    // something that is not there, have to go. For a hard link the target is another link of this
    // list.
    const struct {
        const char *path, *target;
        bool stays, isHard = false;
    } links[] = {
        {"d/link", "../d/./a/b/../../g", true},
        {"early", "deep/../../g", true},  // through a link that comes later
        {"deep", "d/a/b", true},
        {"d/a/b/top", "../../..", true},
        {"beyond", "d/a/b/top/..", false},
        {"unknown", "missing/../g", false},
        {"d/a/far", "../../outside", true},
        {"near", "d/a/far", false, true},  // the same text leads outside from here
        {"d/a/twin", "d/a/far", true, true},
        {"swapped", "d/a", true},
        {"cheated", "swapped/../..", false},
        {"swapped", ".", true},
        {"off.service", "/dev/null", true},
        {"disk", "/dev/sda", false},
    };
    // With All the second "swapped" replaces the first. "cheated" goes two up from it: from "d/a"
    // that would still be the top, but from "." it is outside, so the last state has to be the
    // measure.
    command.overwrite = Overwrite::All;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    uint32_t index = 0;
    for (const char* file : {"d/g", "d/a/b/file"}) extraction.store({.path = file, .index = index++}, "text");
    // A hard link to its own path must not remove the file in order to make room for itself. It
    // adds no failure to the count below.
    extraction.hardLink({.path = "d/g", .index = index++}, "d/g");
    for (const auto& link : links) {
        const OutputItem item{.path = link.path, .index = index++};
        link.isHard ? extraction.hardLink(item, link.target) : extraction.link(item, link.target);
    }
    extraction.finish();
    // A second name of a symbolic link is a symbolic link, too, so this also holds for "d/a/twin".
    // "near" shares its text with "d/a/far", but from the top "../../outside" climbs out.
    for (const auto& link : links) EXPECT_EQ(fs::is_symlink(folder / link.path), link.stays) << link.path;
    // The five are beyond, unknown, near, cheated and disk.
    EXPECT_EQ(result.failures.size(), 5u + 1) << "the first of the two called 'swapped' is named, too";
    // "early" goes through "deep" to "d/a/b", then two up to "d" and on to "g". Taken as text,
    // without the link, it would have ended outside.
    EXPECT_EQ(contents("d/link") + contents("early"), "texttext");
}

// As in a backup that is restored where it was made.
TEST_F(ExtractionTest, FullPathsIntoTheDestinationStayInside) {
    // The path is made free of links, since the targets below are full paths that have to name the
    // same place as the open folder.
    const std::string top = fs::canonical(folder);
    fs::create_directory(folder / "sub");
    fs::create_symlink(top + "/sub", folder / "way");
    fs::create_symlink("/etc", folder / "off");
    const std::string other = top + "-link";  // as /srv on a larger disk
    fs::create_symlink(top, other);
    // The link is thought to be at "d/link", so a relative target starts in "d". "../way/../x"
    // goes up to the top, through the link into "sub", back to the top and to "x", which is
    // inside, and one more step up is not.
    const struct {
        std::string destination, target;
        bool stays;
    } links[] = {
        {top, top + "/new/file", true},  {top, top, true},
        {top, top + "/../x", false},     {top, top + "-old/file", false},
        {top, "/etc/x", false},          {top, "../way/../x", true},
        {top, "../way/../../x", false},  {top, "../off/x", false},
        {top, top + "/off/x", false},    {"/", "/usr/share/zoneinfo", true},
        {"/", "../../lib", true},        {other, other + "/way/x", true},
        {other + "/", top + "/x", true}, {other, other + "/../x", false},
        {top, other + "/x", false},
    };
    for (const auto& link : links) {
        // O_PATH gives a descriptor that just marks the place, which is enough to look things up
        // from it. The text of the destination is given as well, because a full target through
        // "-link" counts only where the destination was named so.
        const Descriptor destination(open(link.destination.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC));
        EXPECT_EQ(LinkStaysInside(destination.get(), link.destination, "d/link", link.target), link.stays)
            << link.target;
    }
}

// As a game that saves while the question waits.
TEST_F(ExtractionTest, AnAnswerIsOnlyForTheFileThatWasAskedAbout) {
    command.overwrite = Overwrite::Ask;
    // Writes beside the file and renames over it, as careful programs save. The name then leads to
    // another file, and an answer about the former one no longer fits it.
    const auto saveAgain = [&] {
        put("new", "played on");
        fs::rename(folder / "new", folder / "save");
    };
    // "Newer" is a rule and can be applied again without asking: the saved file is newer than the
    // entry and stays. "Yes" was meant for the old file, so there is a second question, and its
    // Yes lets the entry in.
    for (const auto& [answer, asked, left] : {std::tuple(ZelborNewer, 1, "played on"), {ZelborYes, 2, "save"}}) {
        put("save", "old");
        fs::last_write_time(folder / "save", fs::file_time_type::clock::now() - std::chrono::hours(48));
        answers = {answer, "", 0, saveAgain};
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        // A day old: newer than the file of two days ago, older than what the hook saves.
        extraction.store({.path = "save", .writeTime = FromUnixTime(time(nullptr) - 24 * 3600)}, "save");
        extraction.finish();
        EXPECT_EQ(contents("save"), left);
        EXPECT_EQ(answers.asked, asked);
    }
}

TEST_F(ExtractionTest, OverwriteRules) {
    // One row: the rule, the button, what the two older files hold afterwards, the number of
    // questions, and a file that must also be there.
    struct Case {
        Overwrite rule;
        int answer;
        const char *first, *second;  // what stands in the two files afterwards
        int asked;
        const char* extra = nullptr;
        int autoRename = 0;  // the setting
    };
    // Buttons for all end the questions after the first one. With Rename each file gets a name of
    // its own, and "../other" with the number 2 arrives as "other2" inside the destination. The
    // entries have no time, so Newer leaves the files. With the setting on, Ask renames without a
    // question.
    const Case cases[] = {
        {Overwrite::All, 0, "1", "2", 0},
        {Overwrite::Skip, 0, "old", "old", 0},
        {Overwrite::Rename, 0, "old", "old", 0, "1 (1)"},
        {Overwrite::Newer, 0, "old", "old", 0},
        {Overwrite::Ask, ZelborYes, "1", "2", 2},
        {Overwrite::Ask, ZelborNo, "old", "old", 2},
        {Overwrite::Ask, ZelborAll, "1", "2", 1},
        {Overwrite::Ask, ZelborNewer, "old", "old", 1},
        {Overwrite::Ask, ZelborRename, "old", "old", 2, "other2"},
        {Overwrite::Ask, ZelborRenameAll, "old", "old", 1, "2 (1)"},
        {Overwrite::Ask, ZelborCancel, "old", "old", 1},
        {Overwrite::Ask, 0, "old", "old", 0, "1 (1)", 1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(testing::Message() << "rule " << static_cast<int>(c.rule) << ", answer " << c.answer);
        // Renamed files from the round before would take the names that this one expects, so each
        // round begins with an empty folder.
        fs::remove_all(folder);
        fs::create_directories(folder);
        put("1", "old");
        put("2", "old");
        command.overwrite = c.rule;
        WriteProfileInt({"Zelbor\\Settings", "AutoRename"}, c.autoRename);
        answers = {c.answer, "../other"};
        // The third path has no older file, so it needs no answer under any rule. A cancelled
        // question is the only thing that changes the outcome.
        EXPECT_EQ(extract({"1", "2", "new"}), c.answer == ZelborCancel ? ArcCancelled : ArcDone);
        EXPECT_EQ(contents("1"), c.first);
        EXPECT_EQ(contents("2"), c.second);
        EXPECT_EQ(answers.asked, c.asked);
        EXPECT_TRUE(!c.extra || fs::exists(folder / c.extra));
    }
    // The setting is stored outside the process's memory and would change how later tests are
    // asked.
    DeleteProfileValue({"Zelbor\\Settings", "AutoRename"});
}

// SQLite would put the changes of an older database into the one that is there.
TEST_F(ExtractionTest, AJournalFollowsItsDatabase) {
    // The length is given because the mark ends with a zero byte, at which a plain text would
    // stop. These 16 bytes begin every SQLite 3 database.
    const std::string mark("SQLite format 3\0", 16);
    const struct {
        Overwrite rule;
        std::string_view isThere;
    } cases[] = {{Overwrite::Skip, "a.db a.db-journal note note-wal"},
                 {Overwrite::All, "a.db a.db-wal note note-wal"},
                 {Overwrite::Rename, "a (1).db a (1).db-wal a.db a.db-journal note note (1) note-wal"}};
    for (const auto& [rule, isThere] : cases) {
        for (const bool comesFirst : {false, true}) {
            fs::remove_all(folder);
            fs::create_directories(folder);
            put("a.db", mark + "newer");
            put("a.db-journal", "left by a killed program");
            put("note", "no database");
            command.overwrite = rule;
            std::vector<std::string> paths = {"a.db", "a.db-wal", "note", "note-wal"};
            // Archives may have the journal in front of its database. It can be judged only when
            // the fate of the database is known, so both orders have to end alike.
            if (comesFirst) std::ranges::reverse(paths);
            EXPECT_EQ(extract(paths, mark), ArcDone);
            std::set<std::string> names;
            for (const auto& file : fs::directory_iterator(folder)) names.insert(file.path().filename());
            std::string list;
            for (const std::string& name : names) list += (list.empty() ? "" : " ") + name;
            EXPECT_EQ(list, isThere) << comesFirst;
            // With Skip these are a.db, its a.db-wal and note. "note-wal" is not among them, as
            // nothing of that name was there.
            EXPECT_EQ(result.skipped, rule == Overwrite::Skip ? 3u : 0u);
            EXPECT_EQ(contents("a.db"), mark + (rule == Overwrite::All ? "a.db" : "newer"));
        }
    }
}

TEST_F(ExtractionTest, TheJournalOfADeletedDatabaseGoesWhenThatIsRestored) {
    put("a.db-wal", "of the deleted one");
    put("note-wal", "no journal");
    // The restored file is a database, and the journal on the disk belonged to another one. Left
    // there, it would be applied to the restored data at the next opening.
    EXPECT_EQ(extract({"a.db"}, std::string("SQLite format 3\0", 16)), ArcDone);
    EXPECT_EQ(extract({"note"}), ArcDone);
    EXPECT_FALSE(fs::exists(folder / "a.db-wal"));
    // "note" has arrived as ordinary text, so the file that looks like its journal is nobody's
    // leftover and stays.
    EXPECT_EQ(contents("note-wal"), "no journal");
}

TEST_F(ExtractionTest, AJournalStaysOutWhenItsDatabaseIsDamagedInTheArchive) {
    const std::string mark("SQLite format 3\0", 16);
    command.overwrite = Overwrite::All;
    // In the first round the database is announced but does not arrive, so its journal would meet
    // the older database on the disk and is held back. In the second only the journal was asked
    // for, and it comes.
    for (const bool isDatabaseWanted : {true, false}) {
        put("a.db", mark + "older");
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        if (isDatabaseWanted) extraction.expect("a.db");
        extraction.expect("a.db-wal");
        extraction.store({.path = "a.db-wal"}, "of the archive's database");
        extraction.finish();
        EXPECT_NE(fs::exists(folder / "a.db-wal"), isDatabaseWanted);
    }
}

TEST_F(ExtractionTest, NewerComparesAsExactlyAsTheCoarserTime) {
    // The quarter of a second makes sure that the comparison has to deal with fractions on the
    // side of the file.
    constexpr FileTime second = 1'000'000'000, stored = 1'600'000'000 * second + second / 4;
    command.overwrite = Overwrite::Newer;
    // The difference counts only when it is larger than the kind of time can blur. DOS times go in
    // steps of two seconds, so 2 later is no proof and 4 is. Windows times are fine enough for
    // half a second.
    const std::tuple<FileTime, uint8_t, bool> cases[] = {
        {0, TimeUnix, false},        {second, TimeUnix, true},       {2 * second, TimeDos, false},
        {4 * second, TimeDos, true}, {-9 * second, TimeUnix, false}, {second / 2, TimeWindows, true}};
    for (const auto& [later, kind, isReplaced] : cases) {
        const OutputItem item{.path = "file", .writeTime = stored + later, .timeKind = kind};
        EXPECT_EQ(replaces("old", stored, item, "new"), isReplaced) << later;
        EXPECT_EQ(contents("file"), isReplaced ? "new" : "old");
    }
}

TEST_F(ExtractionTest, NewerKnowsTheRoundedTimesOfCards) {
    // The entry lies 1.2345678 seconds after an even second, so each kind of disk rounds it
    // differently.
    constexpr FileTime second = 1'000'000'000, whole = 1'600'000'000 * second, entry = whole + 1'234'567'800;
    const std::string coming = "as long";
    command.overwrite = Overwrite::Newer;
    // A card makes every close wait for a second one, and here files come singly. With the peak
    // already at 2 the wait is skipped.
    mostClosing = 2;  // no file waits for another one
    // FAT keeps steps of two seconds and shows the entry as the whole second, exFAT keeps
    // hundredths and shows 1.23. A file with just that time and the same length is the entry
    // itself and stays. On ext4 nothing is rounded, so the same time means an older file.
    const std::tuple<uint32_t, FileTime, const char*, bool> cases[] = {
        {MSDOS_SUPER_MAGIC, whole, "as LONG", false},
        {MSDOS_SUPER_MAGIC, whole, "shorter or not", true},
        {MSDOS_SUPER_MAGIC, whole - 2 * second, "as LONG", true},
        {EXFAT_SUPER_MAGIC, whole + 1'230'000'000, "as LONG", false},
        {EXFAT_SUPER_MAGIC, whole, "as LONG", true},
        {EXT4_SUPER_MAGIC, whole, "as LONG", true}};
    const OutputItem item = {
        .path = "file", .size = static_cast<int64_t>(coming.size()), .writeTime = entry, .timeKind = TimeWindows};
    for (const auto& [disk, time, old, isReplaced] : cases) {
        // The type is set before the file is written and looked at, and taken back before the next
        // file is opened for reading.
        cardType = disk;
        EXPECT_EQ(replaces(old, time, item, coming), isReplaced) << disk << " " << time;
        cardType = 0;
        EXPECT_EQ(contents("file"), isReplaced ? coming : old);
    }
}

// As exiftool and many scripts do. The entry only looks newer than what was changed.
TEST_F(ExtractionTest, NewerSparesWhatChangedAndGotItsTimeBackRounded) {
    const FileTime whole = FromUnixTime(1'600'000'000), entry = whole + 887'554'600;
    command.overwrite = Overwrite::Newer;
    // The full second and a difference of 200 nanoseconds can come from rounding the entry's own
    // time, so a text of another length was changed by somebody. An empty file is no such work,
    // and a full second or a tenth less is simply older.
    const std::tuple<FileTime, const char*, bool> cases[] = {{whole, "changed", false},
                                                             {entry - 200, "changed", false},
                                                             {whole, "", true},
                                                             {whole - 1'000'000'000, "older", true},
                                                             {entry - 100'000'000, "older", true}};
    const OutputItem item{.path = "file", .size = 6, .writeTime = entry, .timeKind = TimeWindows};
    for (const auto& [time, old, isReplaced] : cases) {
        EXPECT_EQ(replaces(old, time, item, "stored"), isReplaced) << time;
        EXPECT_EQ(contents("file"), isReplaced ? "stored" : old);
    }
}

TEST_F(ExtractionTest, NewerReplacesWhatAPowerCutHasEmptied) {
    const FileTime stored = FromUnixTime(1'500'000'000), later = stored + 1'000'000'000;
    // The old text of 4096 bytes is the true beginning of the 4099 that come, which makes it the
    // closest case to a file that was cut off.
    const std::string page(4096, 'p'), whole = page + "end";
    command.overwrite = Overwrite::Newer;
    // Only an empty file with exactly the entry's time is replaced. With a later time somebody may
    // have emptied it on purpose, and a text of any other length may be somebody's work.
    const struct {
        std::string old;
        FileTime time;
        bool isReplaced;
    } cases[] = {{"", stored, true},
                 {page, stored, false},
                 {"", later, false},
                 {"another version", stored, false},
                 {page + page, stored, false}};
    const OutputItem item{.path = "file", .size = static_cast<int64_t>(whole.size()), .writeTime = stored};
    for (const auto& [old, time, isReplaced] : cases) {
        EXPECT_EQ(replaces(old, time, item, whole), isReplaced) << old.size();
    }
}

// As tar has it, which tells the size only with the first name.
TEST_F(ExtractionTest, NewerReplacesAllNamesOfAFileThatAPowerCutHasEmptied) {
    const FileTime stored = FromUnixTime(1'500'000'000);
    command.overwrite = Overwrite::Newer;
    for (const std::string first :
         {"", "whole"}) {  // both names, or what an extraction of the first one alone has left
        for (const auto& [name, text] : {std::pair("file", first), std::pair("twin", std::string())}) {
            // After the first round both names are one file. Without the removal, writing to the
            // second would also empty the first.
            fs::remove(folder / name);
            put(name, text);
            std::error_code reason;
            SetFileTimes(folder / name, stored, NoTime, reason);
        }
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        extraction.store({.path = "file", .index = 0, .size = 5, .writeTime = stored}, "whole");
        // The second name comes with the size 0, so this entry does not tell that the empty file
        // on the disk lacks something. That has to be taken from the first name.
        extraction.hardLink({.path = "twin", .index = 1, .size = 0, .writeTime = stored}, "file");
        extraction.finish();
        // In the second round "file" is whole and stays as it is, yet "twin" is a separate empty
        // file and must become its second name.
        EXPECT_EQ(contents("twin"), "whole");
    }
}

// As "current.txt -> v3.txt" beside a ZIP archive, which has the text of that day in place of the link.
TEST_F(ExtractionTest, NewerSparesALinkWhoseFileIsNoOlder) {
    // The link itself is older than the entry in all cases. Only the time of the file behind it
    // differs from one to the next.
    const FileTime ofLink = FromUnixTime(1'000'000'000), stored = FromUnixTime(1'500'000'000);
    command.overwrite = Overwrite::Newer;
    put("v3", "today's");
    // When text comes, the file behind the link is what the user sees, so its time decides: equal
    // stays, a second older gives way. When a link comes, it is compared with the link, which is
    // older.
    const struct {
        FileTime ofFile;
        bool comesAsLink, stays;
    } cases[] = {{stored, false, true}, {stored - 1'000'000'000, false, false}, {stored, true, false}};
    for (const auto& [ofFile, comesAsLink, stays] : cases) {
        for (const char* name : {"current", "latest"}) {
            fs::remove(folder / name);
            fs::create_symlink("v3", folder / name);
            // AT_SYMLINK_NOFOLLOW gives the link its own time. Without it, the file would be
            // changed, and the link would keep the present as its time.
            utimensat(AT_FDCWD, (folder / name).c_str(), WrittenAt(ofLink).data(), AT_SYMLINK_NOFOLLOW);
        }
        std::error_code reason;
        SetFileTimes(folder / "v3", ofFile, NoTime, reason);
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        const OutputItem item{.path = "current", .index = 0, .writeTime = stored};
        if (comesAsLink) {
            extraction.link(item, "v4");
            extraction.hardLink({.path = "latest", .index = 1, .writeTime = stored}, "current");
        } else {
            extraction.store(item, "that day's");
        }
        extraction.finish();
        EXPECT_EQ(fs::read_symlink(folder / "latest"), comesAsLink ? "v4" : "v3") << "a second name of the link";
        // Where "current" gave way it is either a plain file or a link to "v4". In no case was
        // anything written through the old link, as the text of "v3" shows.
        EXPECT_EQ(fs::is_symlink(folder / "current") && fs::read_symlink(folder / "current") == "v3", stays);
        EXPECT_EQ(contents("v3"), "today's");
    }
}

TEST_F(ExtractionTest, NewerSparesADatabaseThatAProgramHasChangedSince) {
    constexpr FileTime second = 1'000'000'000, stored = 1'600'000'000 * second;
    command.overwrite = Overwrite::Newer;
    // A journal with contents holds changes that are not in the database file yet. The file is a
    // second older than the entry and would be replaced by its time alone, while an empty journal
    // does not hold that up.
    for (const bool isInUse : {false, true}) {
        put("notes.db", "older");
        put("notes.db-wal", isInUse ? "today's" : "");
        std::error_code reason;
        SetFileTimes(folder / "notes.db", stored - second, NoTime, reason);
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        EXPECT_EQ(extraction.store({.path = "notes.db", .writeTime = stored}, "stored"), !isInUse);
    }
}

TEST_F(ExtractionTest, NewerSparesWhatWasEditedAfterAFlightToTheWest) {
    constexpr FileTime hour = 3600 * int64_t{1'000'000'000};
    command.overwrite = Overwrite::Newer;
    put("edited", "edited");
    put("extracted", "extracted");
    const FileTime now = fileStamp(folder / "edited").writeTime;
    std::error_code reason;
    // "edited" was written just now, after the time of the archive. "extracted" has a time that is
    // still an hour ahead, which is not the time of an edit on this clock.
    SetFileTimes(folder / "extracted", now + hour, NoTime, reason);
    // The stamp puts the archive an hour before the edit. A DOS time has no zone, so an entry that
    // seems eight hours ahead may have been packed before the file was changed.
    EngineRun run(command, &host, result, {.stamp = {.writeTime = now - hour}});
    Extraction extraction(run);
    for (const char* name : {"edited", "extracted"})
        extraction.store({.path = name, .writeTime = now + 8 * hour, .timeKind = TimeDos}, "packed");
    put("older", "older");
    // Eighty hours are more than zones can explain, so here the times are compared as they stand
    // and the file is replaced.
    extraction.store({.path = "older", .writeTime = now + 80 * hour, .timeKind = TimeDos}, "packed");
    EXPECT_EQ(contents("older"), "packed") << "no zone is that far away: the archive has kept a former time";
    EXPECT_EQ(contents("edited"), "edited");
    EXPECT_EQ(contents("extracted"), "packed");
}

TEST_F(ExtractionTest, UnfinishedFilesLeaveNothing) {
    put("large", "old");
    command.overwrite = Overwrite::All;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    {
        std::error_code reason;
        // Three ways to write: a small file, one with a large size announced and one that replaces
        // an older file without telling its size. All have data in them and none gets a keep.
        auto small = extraction.create({.path = "small", .size = 3}),
             fresh = extraction.create({.path = "fresh", .size = 9 << 20}),
             large = extraction.create({.path = "large"});
        ASSERT_TRUE(small && fresh && large);
        EXPECT_TRUE(small->write("new", reason) && fresh->write("new", reason) && large->write("new", reason));
        // A program that dies now leaves nothing either, where the disk has files without a name.
        const Descriptor nameless(::open(folder.c_str(), O_TMPFILE | O_RDWR, 0600));
        // Where the disk has files without a name, the folder shows just the older "large".
        // Elsewhere the three need temporary names, which makes four.
        EXPECT_EQ(filesBelow(folder), nameless ? 1u : 4u);
        run.cancel();
        // After the cancel no further file is begun. At the end of the block the three outputs are
        // dropped, each of which has to clear away what it made.
        EXPECT_FALSE(extraction.create({.path = "after"}));
    }
    extraction.finish();
    EXPECT_EQ(contents("large"), "old");
    EXPECT_EQ(filesBelow(folder), 1u);
    EXPECT_EQ(run.outcome(), ArcCancelled);
}

// Whoever has started twice by mistake ends one of both.
TEST_F(ExtractionTest, ACancelledRunLeavesTheFoldersIntoWhichAnotherOneWrites) {
    std::error_code reason;
    ArcResult others;
    // Two runs in one process stand for two programs. They share the command and the host but have
    // their own results, so cancelling one does not touch the other.
    EngineRun run(command, &host, result), otherRun(command, &host, others);
    std::optional<Extraction> first(run);
    ASSERT_TRUE(first->store({.path = "alone/a"}, "text"));
    // The folder "alone" is now empty and was made by the first run, so that run may remove it.
    fs::remove(folder / "alone/a");
    std::optional<OutputFile> unfinished = first->create({.path = "film/large"});
    Extraction other(otherRun);
    // The second run has opened "film" and thereby marked it as in use. It may still be empty, as
    // the file might have no name yet.
    std::optional<OutputFile> file = other.create({.path = "film/large"});
    ASSERT_TRUE(unfinished && file && file->write("text", reason));
    run.cancel();
    // The file belongs to the first extraction and goes before it. Its end then removes the empty
    // folders of its own, from the inside out, and leaves those that somebody else has marked.
    unfinished.reset();
    first.reset();
    EXPECT_FALSE(fs::exists(folder / "alone"));
    // Without the folder there would be no place in which the finished file could get its name.
    EXPECT_TRUE(file->keep(reason)) << reason.message();
    EXPECT_EQ(contents("film/large"), "text");
}

// Scripts and servers take a file from such a folder when one of these two events names it.
TEST_F(ExtractionTest, WhoWatchesAFolderHearsOfEachFinishedFile) {
    put("replaced", "old");
    const Descriptor events(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    // The watch begins after the older file was written, so that writing gives no event of its
    // own.
    ASSERT_GE(inotify_add_watch(events.get(), folder.c_str(), IN_CLOSE_WRITE | IN_MOVED_TO), 0);
    command.overwrite = Overwrite::All;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    // A file that nobody may write and one that replaces another could each take a different way
    // to their name, and both have to be announced by one of the two events.
    for (const auto& [name, mode] : {std::pair{"new", 0644u}, {"read-only", 0444u}, {"replaced", 0644u}})
        extraction.store({.path = name, .mode = S_IFREG | mode}, "whole");
    extraction.finish();
    std::multiset<std::string> told;
    alignas(inotify_event) char bytes[4096];
    const ssize_t length = read(events.get(), bytes, sizeof bytes);
    for (ssize_t at = 0; at < length;) {
        const auto* event = reinterpret_cast<const inotify_event*>(bytes + at);
        // Temporary names have gone by now and are left out. The multiset would show a finished
        // file that was announced twice.
        if (fs::exists(folder / event->name)) told.insert(event->name);
        at += static_cast<ssize_t>(sizeof *event + event->len);
    }
    EXPECT_EQ(told, (std::multiset<std::string>{"new", "read-only", "replaced"}));
}

TEST_F(ExtractionTest, TheNextStartRemovesWhatAKilledRunLeft) {
    const pid_t writer = fork();
    // The child process gets a copy of the fixture and writes into the same folder. It must not
    // return from here, or it would go on with the tests.
    if (writer == 0) {
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        extraction.store({.path = "a", .index = 0}, "first");
        extraction.store({.path = "a", .index = 1, .comesAgain = true}, "second");  // waits under a hidden name
        // SIGKILL leaves no time for destructors, so the second file remains under its hidden
        // name.
        raise(SIGKILL);
    }
    waitpid(writer, nullptr, 0);
    ASSERT_EQ(filesBelow(folder), 2u);
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_EQ(filesBelow(folder), 1u);
    // The waiting file had not taken the place yet, so the first one is whole and the cleaning
    // leaves it alone.
    EXPECT_EQ(contents("a"), "first");
}

TEST_F(ExtractionTest, TheNextStartRemovesAHalfCopyOfAFile) {
    const pid_t writer = fork();
    if (writer == 0) {
        static int calls =
            0;  // the first one comes before the copy, and the next no sooner than the host wants to hear
        // A lambda without captures can become a plain function pointer, so the counter is static.
        // The first call returns 0 after 0.3 seconds, which makes the next report due in the
        // middle of the copy, and there the process ends.
        host.position = [](void*, uint64_t) {
            if (++calls == 2) raise(SIGKILL);
            return usleep(300'000);
        };
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        extraction.store({.path = "docs/a", .index = 0}, "text");
        extraction.hardLink({.path = "docs/copy", .index = 1, .isCopy = true}, "docs/a");
        extraction.finish();
        // If the copy ended without a second report, the child leaves here without running the
        // clearing up of the test program. The parent then sees that no signal ended it and skips.
        _exit(0);
    }
    int end = 0;
    waitpid(writer, &end, 0);
    if (!WIFSIGNALED(end)) GTEST_SKIP() << "this disk copies a file in one step";
    // The folder "docs", the file in it and the half copy. After the cleaning the first two are
    // left.
    ASSERT_EQ(filesBelow(folder), 3u);
    CleanTempWorkFolders({.unsaved = Unsaved::Stays});
    EXPECT_EQ(filesBelow(folder), 2u);
}

// As a film that was copied from a disc: after Ctrl+C or a wrong password, the next run could write nothing there.
TEST_F(ExtractionTest, AFolderIsReadOnlyOnlyWhenAllHasArrived) {
    umask(022);
    // The middle column is what befalls the run between the file and finish. finishFolder adds the
    // owner's rights unless the outcome is ArcDone: 0555 with 0700 gives 0755.
    const std::tuple<const char*, void (*)(EngineRun&), fs::perms> cases[] = {
        {"whole", [](EngineRun&) {}, fs::perms(0555)},
        {"cancelled", [](EngineRun& run) { run.cancel(); }, fs::perms(0755)},
        {"failed", [](EngineRun& run) { run.failed("failed/second", "wrong password"); }, fs::perms(0755)}};
    for (const auto& [name, happens, mode] : cases) {
        ArcResult outcome;
        EngineRun run(command, &host, outcome);
        Extraction extraction(run);
        // The folder is made with the owner's rights added, so the file below can be stored. Its
        // mode of 0555 comes at the end.
        extraction.folder({.path = name, .mode = S_IFDIR | 0555});
        EXPECT_TRUE(extraction.store({.path = std::string(name) + "/first"}, "text"));
        // It has to happen before finish, which reads the outcome when it settles the folder.
        happens(run);
        extraction.finish();
        EXPECT_EQ(fs::status(folder / name).permissions(), mode) << name;
    }
}

TEST_F(ExtractionTest, ModesTimesAndFolders) {
    constexpr FileTime stored = 1'500'000'000'000'000'000;
    // The base folder is taken off the front of the paths. "top/mid/locked" arrives as "locked",
    // but "top/middle" only begins with the same letters and keeps its whole path.
    command.baseFolder = "top/mid";
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    extraction.folder({.path = "top/mid/locked/", .writeTime = stored, .mode = S_IFDIR | 0500});
    // The mode has a type and no permissions. Taken literally, nobody could open the folder.
    extraction.folder({.path = "top/mid/typed", .mode = S_IFDIR});
    EXPECT_TRUE(
        extraction.store({.path = "top/mid/locked/run.sh", .writeTime = stored, .mode = S_IFREG | 04755}, "#!"));
    EXPECT_TRUE(extraction.store({.path = "top/middle", .attributes = AttributeReadOnly}, ""));
    extraction.finish();
    struct stat status {};
    ASSERT_EQ(stat((folder / "typed").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0700, 0700u) << "the archive knew only that it is a folder";
    ASSERT_EQ(stat((folder / "locked/run.sh").c_str(), &status), 0);
    // The bit 04000 is gone, with which the program would run with its owner's rights. The
    // ordinary permissions are as stored.
    EXPECT_EQ(status.st_mode & 07777, 0755u);
    EXPECT_EQ(WriteTimeOf(status), stored);
    ASSERT_EQ(stat((folder / "locked").c_str(), &status), 0);
    // The file was stored into this folder after its entry. Both its mode, which forbids writing,
    // and its time, which every new file changes, therefore have to be set at the end.
    EXPECT_EQ(status.st_mode & 0777, 0500u);
    EXPECT_EQ(WriteTimeOf(status), stored);
    ASSERT_EQ(stat((folder / "top/middle").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0444u);
    // Gives the owner the right to write again, without which the fixture could not remove the
    // file in it.
    fs::permissions(folder / "locked", fs::perms::owner_all);

    // With these switches the second extraction drops the folders, so neither the entry "deep" nor
    // the path of the script makes one. The script also loses its right to be run.
    command.switches = {"-j", "-g"};
    EngineRun flat(command, &host, result);
    Extraction side(flat);
    side.folder({.path = "deep"});
    EXPECT_TRUE(side.store({.path = "deep/er/script", .mode = 0755}, ""));
    ASSERT_EQ(stat((folder / "script").c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0111, 0u);
    EXPECT_FALSE(fs::exists(folder / "deep"));
}

TEST_F(ExtractionTest, WhoMayReadWhatArrives) {
    umask(022);
    // What is stored, and what a file and a folder get from it. S_IFMT marks a row whose mode
    // comes with a type. Without a type 0 means that nothing is known, with one it means that
    // nobody had rights, and then just the owner gets them.
    const struct {
        uint32_t stored, file, folder;
    } cases[] = {{0, 0644, 0755},
                 {0640, 0640, 0740},
                 {S_IFMT, 0600, 0700},  // nobody had any rights
                 {S_IFMT | 0644, 0644, 0744},
                 {S_IFMT | 0600, 0600, 0700},
                 {S_IFMT | 0111, 0511, 0511},  // a program that nobody may copy
                 {S_IFMT | 0555, 0555, 0555},
                 {S_IFMT | 0777, 0755, 0755}};
    // Folders made below inherit this bit, by which files go to the group of the folder. Setting a
    // mode without it would remove it, so each comparison asks for it.
    fs::permissions(folder, fs::perms::set_gid, fs::perm_options::add);
    const auto modeOf = [&](const std::string& name) {
        struct stat status {};
        EXPECT_EQ(stat((folder / name).c_str(), &status), 0) << name;
        return status.st_mode & 07777;
    };
    for (const auto& [stored, file, inner] : cases) {
        SCOPED_TRACE(stored);
        const bool hasType = stored & S_IFMT;
        const uint32_t permissions = stored & 0777;
        // The marker in the table is exchanged for the real type, because one row serves for a
        // file and for a folder.
        const uint32_t ofFile = hasType ? S_IFREG | permissions : stored;
        const uint32_t ofFolder = hasType ? S_IFDIR | permissions : stored;
        const std::string name = std::to_string(stored);
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        // Announced in advance, the folder is made with its own mode as soon as a file needs it.
        // "late" is not announced, so it begins with the usual permissions and is narrowed when
        // its entry comes.
        extraction.expectFolder(name + "/known", 1, ofFolder);
        for (const char* below : {"/known/file", "/late/file"})
            EXPECT_TRUE(extraction.store({.path = name + below, .index = 2, .mode = ofFile}, ""));
        // The owner keeps all rights until finish, since more files may follow. Group and others
        // have no more than their due even during this time.
        EXPECT_EQ(modeOf(name + "/known"), S_ISGID | inner | 0700) << "from the moment it is made";
        extraction.folder({.path = name + "/late", .index = 3, .mode = ofFolder});
        EXPECT_EQ(modeOf(name + "/late"), S_ISGID | inner | 0700);
        extraction.folder({.path = name + "/known", .index = 1, .mode = ofFolder});
        extraction.finish();
        EXPECT_EQ(modeOf(name + "/known"), S_ISGID | inner);
        EXPECT_EQ(modeOf(name + "/late"), S_ISGID | inner);
        EXPECT_EQ(modeOf(name + "/known/file"), file);
    }
    EngineRun run(command, &host, result);
    Extraction extraction(run, {}, SamePath::NewerState);
    // The mode serves as the index, so 0755 is the later entry of the two. It allows more than
    // 0700, with which the folder was made, and widening is left to finishFolder, which first
    // looks what a new folder would get here.
    for (const uint32_t mode : {0700, 0755})
        extraction.folder({.path = "opened", .index = mode, .mode = S_IFDIR | mode});
    extraction.finish();
    EXPECT_EQ(modeOf("opened"), S_ISGID | 0755u);
}

// The user's mask is for files on the disk. In the other archive a group could no longer write what it shares.
TEST_F(ExtractionTest, WhatGoesOnIntoAnotherArchiveKeepsItsMode) {
    // The strictest mask: whatever follows it loses all rights of the group and the others. That
    // the first two keep theirs cannot come from the mask.
    const mode_t before = umask(077);
    command.switches = {"-ol"};
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    extraction.folder({.path = "group", .mode = S_IFDIR | 02775});
    EXPECT_TRUE(extraction.store({.path = "group/shared", .mode = S_IFREG | 0664}, ""));
    extraction.folder({.path = "plain"});
    EXPECT_TRUE(extraction.store({.path = "plain/file"}, ""));
    extraction.finish();
    // The mask goes back before the checks, since a failed assertion leaves the test at once.
    umask(before);
    // Entries with a mode keep all of it, the group bit of the folder included. Those without one
    // have nothing to pass on and follow the mask: 0777 without 077 is 0700.
    const std::pair<const char*, mode_t> wanted[] = {
        {"group", 02775}, {"group/shared", 0664}, {"plain", 0700}, {"plain/file", 0600}};
    for (const auto& [name, mode] : wanted) {
        struct stat status {};
        ASSERT_EQ(stat((folder / name).c_str(), &status), 0) << name;
        EXPECT_EQ(status.st_mode & 07777, mode) << name << std::oct << " " << status.st_mode;
    }
}

// Who restores a file of a shared folder has a mask, by which the others could no longer write it.
TEST_F(ExtractionTest, WhatReplacesASharedFileStaysShared) {
    const mode_t before = umask(027);
    command.overwrite = Overwrite::All;
    // A stored bit survives if the mask allows it or the older file had it. With the mask 027,
    // 0664 over 0664 stays 0664, but 0666 over 0640 becomes 0640. Without a stored mode the older
    // one is taken, with the right to write for the owner: 0444 gives 0644. With -g the older mode
    // stays.
    const struct {
        mode_t old, entry, after;
        std::vector<std::string> switches = {};
    } cases[] = {
        {0664, 0664, 0664},        {0664, 0, 0664}, {0664, 0644, 0644}, {0640, 0666, 0640}, {0600, 0755, 0750},
        {0755, 0644, 0644},        {0755, 0, 0755}, {0600, 0, 0600},    {0444, 0, 0644},    {0755, 0644, 0755, {"-g"}},
        {0600, 0644, 0600, {"-g"}}};
    for (const auto& [old, entry, after, switches] : cases) {
        command.switches = switches;
        put("shared", "old");
        // chmod does not look at the mask, so the older file has exactly the mode of the row.
        ASSERT_EQ(chmod((folder / "shared").c_str(), old), 0);
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        EXPECT_TRUE(extraction.store({.path = "shared", .mode = entry}, "new"));
        extraction.finish();
        struct stat status {};
        ASSERT_EQ(stat((folder / "shared").c_str(), &status), 0);
        EXPECT_EQ(status.st_mode & 0777, after) << std::oct << old << " " << entry;
    }
    umask(before);
}

// Nobody whom the access list of a file lets in is shut out by an older version of it, and its group not let in.
TEST_F(ExtractionTest, WhatReplacesAFileKeepsItsAccessList) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's file";
    constexpr uid_t owner = 65533, colleague = 65534;
    constexpr const char* attribute = "system.posix_acl_access";
    constexpr posix_acl_xattr_header header = {POSIX_ACL_XATTR_VERSION};
    constexpr auto nobody = static_cast<__le32>(ACL_UNDEFINED_ID);
    // Builds the list in the binary form in which the kernel keeps it: a head, then the owner, the
    // named users, the group, the mask and the others. The kernel takes the entries in this order
    // only, so named ones go in the middle.
    const auto listWith = [&](std::vector<posix_acl_xattr_entry> named) {
        named.insert(named.begin(), {ACL_USER_OBJ, 6, nobody});
        named.insert(named.end(), {{ACL_GROUP_OBJ, 0, nobody}, {ACL_MASK, 6, nobody}, {ACL_OTHER, 0, nobody}});
        return std::string(reinterpret_cast<const char*>(&header), sizeof header)
            .append(reinterpret_cast<const char*>(named.data()), named.size() * sizeof named[0]);
    };
    const std::string shared = folder / "shared", list = listWith({{ACL_USER, 6, colleague}});
    command.overwrite = Overwrite::All;
    ASSERT_EQ(chown(folder.c_str(), 0, owner), 0);
    const auto restore = [&](uint32_t mode = 0660) {
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        EXPECT_TRUE(extraction.store({.path = "shared", .mode = mode}, "new"));
        extraction.finish();
    };
    const auto listNow = [&] {
        std::string now(4096, '\0');
        // Without a list the call gives -1, which becomes the length 0. An empty text then differs
        // from every list that is expected here.
        now.resize(std::max<ssize_t>(getxattr(shared.c_str(), attribute, now.data(), now.size()), 0));
        return now;
    };
    // The new file belongs to root at first. If it can be given to the former owner, the list
    // stays as it was. If not, the former owner is added by name and so can still read and write
    // the file.
    for (const auto& [mayGiveAway, groupOfFolder] : {std::pair(true, S_ISGID), {false, S_ISGID}, {false, 0}}) {
        ASSERT_EQ(chmod(folder.c_str(), groupOfFolder | 0755), 0);
        put("shared", "old");
        ASSERT_EQ(chown(shared.c_str(), owner, owner), 0);
        if (setxattr(shared.c_str(), attribute, list.data(), list.size(), 0) != 0) GTEST_SKIP() << "none on this disk";
        mayGiveAway ? restore() : RunWithRefusedCall(SYS_fchown, EPERM, restore);
        EXPECT_EQ(listNow(), mayGiveAway ? list : listWith({{ACL_USER, 6, colleague}, {ACL_USER, 6, owner}}));
    }
    ASSERT_EQ(chmod(folder.c_str(), S_ISGID | 0755), 0);
    fs::remove(shared);
    put("shared", "old");
    ASSERT_EQ(chown(shared.c_str(), owner, owner), 0);
    // A private file without a list. The owner would be shut out when root's file takes its place,
    // so a list is made that lets in this one user and not the group.
    ASSERT_EQ(chmod(shared.c_str(), 0600), 0);
    RunWithRefusedCall(SYS_fchown, EPERM, [&] { restore(0); });
    EXPECT_EQ(listNow(), listWith({{ACL_USER, 6, owner}})) << "a private file, whose archive tells no permissions";

    // From now on the folder hands its list to each new file in it, the replacement included.
    ASSERT_EQ(setxattr(folder.c_str(), "system.posix_acl_default", list.data(), list.size(), 0), 0);
    for (const bool mayGiveAway : {true, false}) {
        fs::remove(shared);
        put("shared", "old");
        ASSERT_EQ(chown(shared.c_str(), owner, owner), 0);
        // The older file has inherited the list as well, and it is taken away. What the new file
        // has afterwards can come only from the folder and from the care for the former owner.
        ASSERT_EQ(removexattr(shared.c_str(), attribute), 0);
        mayGiveAway ? restore() : RunWithRefusedCall(SYS_fchown, EPERM, restore);
        EXPECT_EQ(listNow(), mayGiveAway ? list : listWith({{ACL_USER, 6, colleague}, {ACL_USER, 6, owner}}))
            << "the folder's own, which keeps the group out";
    }
}

// To the kernel, a file on a Windows share has the time at which it was opened here last, until it asks the server
// again. It would count as saved meanwhile, and as newer than its entry.
TEST_F(ExtractionTest, NobodyOpensWhatIsReplaced) {
    put("old", "old");
    // A watch belongs to the file and not to its name. Through the second name it outlasts the
    // replacement and tells of each opening of the old file, by whatever name.
    fs::create_hard_link(folder / "old", folder / "watched");
    fs::last_write_time(folder / "old", fs::file_time_type::clock::now() - std::chrono::hours(48));
    const Descriptor events(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    ASSERT_GE(inotify_add_watch(events.get(), (folder / "watched").c_str(), IN_OPEN), 0);
    command.overwrite = Overwrite::Newer;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    EXPECT_TRUE(extraction.store({.path = "old", .writeTime = FromUnixTime(time(nullptr)), .mode = 0644}, "new"));
    extraction.finish();
    alignas(inotify_event) char told[4096];
    // The descriptor does not wait, so a read without events fails. This comes before the contents
    // are read, because that opens the watched file.
    EXPECT_LT(read(events.get(), told, sizeof told), 0);
    EXPECT_EQ(contents("old"), "new");
    EXPECT_EQ(contents("watched"), "old");
}

// Root restores single files of a home or a service, whose owner must still be able to read them.
TEST_F(ExtractionTest, WhatReplacesAFileStaysWithItsOwner) {
    if (geteuid() != 0) GTEST_SKIP() << "only root can make another user's file";
    constexpr uid_t user = 65534;
    command.overwrite = Overwrite::All;
    // A folder that only its owner may write, one with the sticky bit and one that all may write.
    // Just in the first does the owner of an older file say who is meant to have the new one.
    for (const mode_t openness : {0, S_ISVTX, S_IWOTH}) {
        SCOPED_TRACE(openness);
        put("old", "old");
        ASSERT_EQ(chown((folder / "old").c_str(), user, user), 0);
        ASSERT_EQ(chmod(folder.c_str(), 0755 | openness), 0);
        // Looks without following, so for a link it is the owner of the link itself that is
        // compared.
        const auto look = [&](const char* name, uid_t owner) {
            struct stat status {};
            ASSERT_EQ(lstat((folder / name).c_str(), &status), 0);
            EXPECT_EQ(status.st_uid, owner) << "where all may write, anybody may have put it there";
            EXPECT_EQ(status.st_gid, owner);
        };
        const std::string database("SQLite format 3\0", 16);
        // All three begin like a database. "old-wal" has no older file, but it has to go to the
        // owner of its database, who could not open it otherwise.
        EXPECT_EQ(extract({"old", "old-wal", "new"}, database), ArcDone);
        EXPECT_EQ(contents("old"), database + "old");
        look("old", openness ? 0 : user);
        look("old-wal", openness ? 0 : user);
        look("new", 0);
        EngineRun run(command, &host, result);
        // A second extraction replaces what the first has just written. The owner has to be
        // carried over once more, not only from the user's original.
        Extraction appended(run, {}, SamePath::NewerState);
        EXPECT_TRUE(appended.store({.path = "old", .index = 2, .comesAgain = true}, "newer"));
        EXPECT_EQ(contents("old"), "newer");
        look("old", openness ? 0 : user);
        fs::remove(folder / "link");
        fs::create_symlink("old", folder / "link");
        ASSERT_EQ(lchown((folder / "link").c_str(), user, user), 0);
        appended.link({.path = "link"}, "new");
        appended.link({.path = "free"}, "new");
        appended.finish();
        EXPECT_EQ(fs::read_symlink(folder / "link"), "new");
        look("link", openness ? 0 : user);  // a web server may follow a link only to its owner's files
        look("free", 0);
        // "free" would be an older file in the next round, and the check is about a link that had
        // none.
        fs::remove(folder / "free");
    }
}

TEST_F(ExtractionTest, ManyThreadsAndTheLastOfOnePath) {
    command.overwrite = Overwrite::All;
    EngineRun run(command, &host, result);
    Extraction extraction(run);
    std::vector<OutputItem> items;
    // The indexes 0, 500, 1000 and 1500 go to one path and all others into 300 folders, so the
    // threads meet both in the folders and at one file.
    for (uint32_t index = 0; index < 2000; ++index) {
        const std::string own = "d" + std::to_string(index % 300) + "/" + std::to_string(index);
        items.push_back({.path = index % 500 ? own : "same", .index = index});
        items.back().comesAgain = extraction.expect(items.back().path);
    }
    std::vector<std::thread> workers;
    for (size_t worker = 0; worker < 8; ++worker) {
        workers.emplace_back([&, worker] {
            // Each thread takes every eighth entry. Two of them hold the four for one path, so the
            // order in which these are written changes from run to run, while the result must not.
            for (size_t i = worker; i < items.size(); i += 8) extraction.store(items[i], std::to_string(i));
        });
    }
    for (std::thread& worker : workers) worker.join();
    extraction.finish();
    EXPECT_EQ(run.outcome(), ArcSomeFailed);
    EXPECT_EQ(result.failures.size(), 3u) << "whose place the last one has";
    EXPECT_EQ(result.files, 1997u);
    // Of the four the one with the highest index wins. The three before it are told as failures,
    // which leaves 1997 of 2000 files.
    EXPECT_EQ(contents("same"), "1500");
    EXPECT_EQ(contents("d7/1807"), "1807");
    EXPECT_EQ(filesBelow(folder), 1997u + 300);
}

TEST_F(ExtractionTest, AFileGivesWayToAFolderOnlyWhenThatIsItsNewerState) {
    EngineRun run(command, &host, result);
    {
        Extraction extraction(run, {}, SamePath::NewerState);
        // The link waits until finish and then needs a folder where the later entry has put a
        // file. That file is the newer state and stays, so the link fails.
        extraction.link({.path = "once a folder/link", .index = 0}, "target");
        extraction.store({.path = "once a folder", .index = 1}, "newest");
        put("taken", "of the user");
        // The user's answer turns "taken" into "other1". The next entry wants a folder of that
        // name, but removeEarlierFile spares a file that was renamed by the user, as it is another
        // one.
        answers = {.answer = ZelborRename, .newName = "other"};
        extraction.store({.path = "taken", .index = 2}, "renamed");
        extraction.store({.path = "other1/file", .index = 3}, "x");
        extraction.finish();
    }
    EXPECT_EQ(contents("once a folder"), "newest");
    EXPECT_EQ(contents("other1"), "renamed");
    EXPECT_EQ(result.failures.size(), 2u) << "for what has no folder";
    EXPECT_EQ(result.files, 2u);
}

TEST_F(ExtractionTest, SameNamesFromSeveralFoldersAreNotLostSilently) {
    command.switches = {"-j"};
    command.overwrite = Overwrite::Rename;
    // Without their folders both entries have the place "photo.jpg". The second is treated as if
    // the first were an older file and goes to "photo (1).jpg".
    EXPECT_EQ(extract({"2019/photo.jpg", "2020/photo.jpg"}), ArcDone);
    EXPECT_EQ(contents("photo.jpg"), "2019/photo.jpg");
    EXPECT_EQ(contents("photo (1).jpg"), "2020/photo.jpg");
}

// As when each evening's archive goes onto a stick that takes "A" and "a" for one name.
TEST_F(ExtractionTest, WhoSharesAPlaceWithAnotherEntryIsNamedInEachRun) {
    constexpr FileTime monday = 1'791'000'000'000'000'000, day = 86'400'000'000'000;
    // Extracts the paths once more with a chosen meaning of equal places and returns how many were
    // told as failures. The times of the entries differ by the step, and each holds its index as
    // one digit.
    const auto extractAgain = [&](SamePath meaning, const std::vector<std::string>& paths, FileTime step) {
        result = {};
        EngineRun run(command, &host, result);
        Extraction extraction(run, {}, meaning);
        std::vector<OutputItem> items;
        for (const std::string& path : paths) {
            const auto index = static_cast<uint32_t>(items.size());
            items.push_back({.path = path, .index = index, .size = 1, .writeTime = monday + index * step});
            items.back().comesAgain = extraction.expect(path);
        }
        for (const OutputItem& item : items) extraction.store(item, std::to_string(item.index));
        extraction.finish();
        return result.failures.size();
    };
    command.switches = {"-j"};
    for (const Overwrite rule : {Overwrite::Newer, Overwrite::Skip}) {
        SCOPED_TRACE(static_cast<int>(rule));
        command.overwrite = rule;
        fs::remove(folder / "today");
        // The file is there before the two share the place. In the runs that follow, neither entry
        // may pass for an older file that was merely skipped.
        EXPECT_EQ(extractAgain(SamePath::Rivals, {"roof/today"}, day), 0u);
        for (int evening = 0; evening < 2; ++evening)
            EXPECT_EQ(extractAgain(SamePath::Rivals, {"roof/today", "garden/today"}, day), 1u);
        // Newer lets the later entry win, and Skip keeps the first one. In both cases one of them
        // is missing from the disk and is named each evening.
        EXPECT_EQ(contents("today"), rule == Overwrite::Newer ? "1" : "0");
        EXPECT_EQ(extractAgain(SamePath::NewerState, {"roof/today", "roof/today"}, day), 0u) << "states of one file";
        fs::remove(folder / "today");
        EXPECT_EQ(extractAgain(SamePath::Rivals, {"roof/today"}, day), 0u);
        // Equal path, size and time mean one file that was packed twice, so nothing is lost. With
        // a day between them they are two.
        EXPECT_EQ(extractAgain(SamePath::Rivals, {"roof/today", "roof/today"}, 0), 0u) << "the same file twice";
        EXPECT_EQ(extractAgain(SamePath::Rivals, {"roof/today", "roof/today"}, day), 1u) << "two files of one name";
    }
}

TEST_F(ExtractionTest, AFileThatAppearsMeanwhileIsJudgedLikeAnOlderOne) {
    for (const Overwrite rule : {Overwrite::Ask, Overwrite::Skip, Overwrite::Rename}) {
        command.overwrite = rule;
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        auto output = extraction.create({.path = "large"});
        ASSERT_TRUE(output);
        // The name was free when the output was begun. It is taken now, so keep has to judge again
        // and may not rely on the first look.
        put("large", "of the user");
        std::error_code reason;
        EXPECT_EQ(output->keep(reason), rule == Overwrite::Rename);
        // A file that stays by the rule or by the user's answer is no error, so keep returns false
        // and leaves the reason empty.
        EXPECT_FALSE(reason);
        output.reset();
        EXPECT_EQ(contents("large"), "of the user");
        EXPECT_EQ(fs::remove(folder / "large (1)"), rule == Overwrite::Rename);
        EXPECT_EQ(filesBelow(folder), 1u);
        fs::remove(folder / "large");
    }
    // Of the three rules only Ask puts a question, and it is put once, when the file is to take
    // its name.
    EXPECT_EQ(answers.asked, 1);
}

// A large one takes minutes.
TEST_F(ExtractionTest, WhatIsSavedWhileItsReplacementIsWrittenIsJudgedAnew) {
    for (const Overwrite rule : {Overwrite::Newer, Overwrite::Ask, Overwrite::All}) {
        put("large", "old");
        fs::last_write_time(folder / "large", fs::file_time_type::clock::now() - std::chrono::hours(48));
        command.overwrite = rule;
        answers = {ZelborYes};
        EngineRun run(command, &host, result);
        Extraction extraction(run);
        // The entry is a day old, so it is newer than the first file and older than what is saved
        // next.
        auto output = extraction.create({.path = "large", .writeTime = FromUnixTime(time(nullptr) - 24 * 3600)});
        ASSERT_TRUE(output);
        put("large", "work of the last minute");
        answers.answer = ZelborNo;
        std::error_code reason;
        EXPECT_EQ(output->keep(reason), rule == Overwrite::All);
        EXPECT_FALSE(reason);
        output.reset();
        // Nothing was written into the output, so with All the file is empty afterwards. All is
        // the one rule that does not look at what is there.
        EXPECT_EQ(contents("large"), rule == Overwrite::All ? "" : "work of the last minute");
        // The first question comes before the writing and is answered with Yes. The second one,
        // about the saved file, gets the No.
        EXPECT_EQ(answers.asked, rule == Overwrite::Ask ? 2 : 0);
        EXPECT_EQ(filesBelow(folder), 1u);
    }
}

TEST_F(ExtractionTest, WarnsOnceOfDisguisedExtensions) {
    static int answer, asked;
    host.message = [](void*, int, const char*, const char*, const char*, const char*) { return ++asked, answer; };
    // The character U+202E turns the writing direction, so "a", it and "gpj.exe" look like
    // "aexe.jpg". Button 7 goes on and all three files arrive, 6 stops after "plain". Two such
    // names lead to one question.
    for (const auto& [button, code, files] : {std::tuple{7, ArcDone, 3u}, {6, ArcCancelled, 1u}}) {
        answer = button;
        asked = 0;
        command.outputFolder = folder / std::to_string(button);
        EXPECT_EQ(extract({"plain", "a\u202Egpj.exe", "b\u202Egpj.exe"}), code);
        EXPECT_EQ(asked, 1);
        EXPECT_EQ(result.files, files);
    }
}

TEST_F(ExtractionTest, WarnsOfAnUnsignedProgramWithAListedName) {
    WriteProfileInt(Setting("WindowsApps", "%s").of("notepad"), 0);
    // Expects the program's name in each warning. "other.exe" comes first and would fail here if
    // it caused one. Yes stops the extraction, so that file is the only one on the disk.
    host.message = [](void*, int, const char* text, const char*, const char*, const char*) {
        constexpr int yes = 6;
        EXPECT_NE(std::string(text).find("Notepad.exe"), std::string::npos);
        return yes;
    };
    EXPECT_EQ(extract({"other.exe", "Notepad.exe"}), ArcCancelled);
    EXPECT_EQ(filesBelow(folder), 1u);
}

TEST_F(ExtractionTest, ADestinationThatCannotBeMadeIsToldOnce) {
    put("file", "");
    // "file" is no folder, so nothing can be made below it. The run fails as a whole and names the
    // destination once, not every entry.
    command.outputFolder = folder / "file/below";
    EXPECT_EQ(extract({"a", "b"}), ArcFailed);
    EXPECT_EQ(result.failures.size(), 1u);
}

TEST_F(ExtractionTest, FilesFromElsewhereStayMarked) {
    constexpr const char* attribute = "user.xdg.origin.url";
    const std::string origin = "https://example.org/a.zip";
    command.archive = world / "a.zip";
    std::ofstream(command.archive) << "x";
    // The mark is an extended attribute that programs put on files they have fetched. Not every
    // disk stores these, and without it on the archive there is nothing to pass on.
    if (setxattr(command.archive.c_str(), attribute, origin.data(), origin.size(), 0) != 0)
        GTEST_SKIP() << "this disk keeps no such marks";
    // A missing mark gives an empty text, so one comparison serves for files with and without it.
    const auto markOf = [&](const std::string& name) {
        char room[100];
        const ssize_t length = getxattr((folder / name).c_str(), attribute, room, sizeof room);
        return length < 0 ? std::string() : std::string(room, static_cast<size_t>(length));
    };
    // The host has no function for messages yet, so nobody can be asked, and the mark is passed on
    // as the cautious choice.
    extract({"nobody asked"});
    EXPECT_EQ(markOf("nobody asked"), origin);
    command.switches = {"--ZoneID"};
    extract({"not wanted"});
    EXPECT_EQ(markOf("not wanted"), "");
    command.switches = {};
    static int asked = 0;
    // The buttons are given by name here, to block and to unblock. The answer 7 is the second, so
    // the files come without a mark.
    host.message = [](void*, int, const char*, const char*, const char* yes, const char* no) {
        EXPECT_EQ(std::string(yes) + no, GetText(Str::BlockButton) + GetText(Str::UnblockButton));
        return ++asked, 7;
    };
    extract({"refused"});
    extract({"refused again"});
    EXPECT_EQ(markOf("refused") + markOf("refused again"), "");
    // The second extraction is a new run on the same archive, and the earlier answer still holds
    // for it.
    EXPECT_EQ(asked, 1);
}
