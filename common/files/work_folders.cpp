#include "common/files/work_folders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/random.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <sys/xattr.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <chrono>
#include <climits>
#include <functional>
#include <iterator>
#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <utility>

#include "common/base/descriptor.h"
#include "common/base/places.h"
#include "common/files/disk_names.h"
#include "common/files/file_attribute.h"
#include "common/files/folders.h"
#include "common/files/in_use.h"
#include "common/files/laid_folder.h"
#include "common/files/own_disk.h"
#include "common/files/safe_file.h"
#include "common/files/sqlite_files.h"
#include "common/files/times.h"
#include "common/files/unfinished.h"
#include "common/files/was_encrypted.h"
#include "common/files/whole_file.h"
#include "common/settings/profile.h"

namespace fs = std::filesystem;

namespace {

using SystemClock = std::chrono::system_clock;

constexpr const char* lockName = ".lock";
constexpr const char* cleaningName = ".cleaning";
constexpr const char* closedName =
    ".closed";  // in an "opened" folder whose archive is closed; its time is the closing's

// One run of one copy of this library: a folder with a locked file in it for as long as the process lives.
struct Run {
    fs::path place, folder;
    Descriptor lock;
};

struct OwnRuns {
    std::mutex guard;
    std::vector<Run> all;
    pid_t process = getpid();

    // What a forked process does at its end is no concern of its parent's folders.
    ~OwnRuns() {
        if (getpid() == process) end(false);
    }

    // A folder that is empty goes; one with something in it waits for CleanTempWorkFolders. When nobody has tidied it,
    // its lock file stays, too, and tells that half made files may lie there.
    void end(bool isTidied) {
        for (const Run& run : all) {
            const fs::path file = run.folder / lockName;
            unlink(file.c_str());
            if (rmdir(run.folder.c_str()) != 0 && !isTidied)
                Descriptor(open(file.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, 0600));
        }
        all.clear();
    }
};

OwnRuns& ownRuns() {
    static OwnRuns runs;
    return runs;
}

FileTime now() {
    return std::chrono::duration_cast<std::chrono::nanoseconds>(SystemClock::now().time_since_epoch()).count();
}

std::string randomName() {
    unsigned char bytes[12];
    if (getrandom(bytes, sizeof bytes, 0) != static_cast<ssize_t>(sizeof bytes)) return std::to_string(getpid());
    std::string name;
    for (const unsigned char byte : bytes) name += "abcdefghijklmnopqrstuvwxyz012345"[byte & 31];
    return name;
}

// The end of a run folder's name; empty where the machine has no id.
std::string machineMark() {
    constexpr size_t length = 12, longestId = 100;
    std::error_code missing;
    const std::string id = ReadWholeFile("/etc/machine-id", longestId, missing).value_or("");
    return id.size() < length ? "" : "-" + id.substr(0, length);
}

bool hasOthersMark(const fs::path& run) {
    const std::string name = run.filename();
    const size_t mark = name.find('-');
    return mark != name.npos && name.substr(mark) != machineMark();
}

// A disk of this machine: whoever else has an id of his own, as a container or the system before, has the same locks.
bool isOnOwnDisk(const fs::path& folder) {
    struct statfs disk = {};
    return statfs(folder.c_str(), &disk) == 0 && IsOwnDisk(disk.f_type);
}

// Machines may share a home folder on a disk that locks for each of them alone. A run of another one cannot be seen to
// be over then. What it has left is looked at when nothing has come for a month: that machine may be gone.
bool isOfOtherMachine(const fs::path& run) {
    constexpr FileTime month = 30 * 24 * 3600 * 1'000'000'000LL;
    struct stat status = {};
    return hasOthersMark(run) && !isOnOwnDisk(run) && lstat(run.c_str(), &status) == 0 &&
           now() - WriteTimeOf(status) < month;
}

// Held while a run folder is made or looked at, so that a fresh one is never taken for a dead one.
Descriptor lockFolder(const fs::path& folder) {
    Descriptor lock(open((folder / lockName).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (lock) flock(lock.get(), LOCK_EX);
    return lock;
}

// In a folder such as /tmp somebody else may have made ours first, to read what will lie in it. Some disks know no
// modes: there it is as private as the disk.
bool makePrivate(const fs::path& folder, std::error_code& reason) {
    if (!MakeFolderTree(folder, reason)) return false;
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    struct stat status = {};
    const bool isOurs = opened && fstat(opened.get(), &status) == 0 && status.st_uid == geteuid();
    if (isOurs)
        fchmod(opened.get(), 0700);
    else
        reason = std::make_error_code(std::errc::permission_denied);
    return isOurs;
}

Run makeRun(const fs::path& work, std::error_code& reason) {
    Run run{work};
    if (!makePrivate(work, reason)) return run;
    const Descriptor guard = lockFolder(work);
    run.folder = work / (randomName() + machineMark());
    if (mkdir(run.folder.c_str(), 0700) == 0) {
        run.lock.reset(open((run.folder / lockName).c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600));
    }
    // Some disks know no locks. There no run counts as over, and what a killed one leaves stays.
    if (!run.lock || (flock(run.lock.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK))
        reason = {errno, std::generic_category()};
    return run;
}

fs::path defaultPlace() {
    return UserFolder(UserPlace::Cache) / "work";
}

// What is packed may need more room than the home folder's disk has. On a disk of Windows, entries that go on into
// another archive would lose their names, links and rights.
fs::path placeFor(std::string_view purpose) {
    const bool holdsEntries = purpose == "stage" || purpose == "convert";
    if ((!holdsEntries && purpose != "sfx") || GetProfileInt({"Unlha32", "UseTemp"}) != 1) return defaultPlace();
    const std::string chosen = GetProfileString({"Unlha32", "LhaTempDir"});
    if (chosen.empty() || (holdsEntries && DiskRulesOf(chosen) == DiskRules::Windows)) return defaultPlace();
    return fs::path(chosen) / ("kavoro-work-" + std::to_string(getuid()));
}

// `isAll` becomes false when the disk fails before it has told everything. Then nobody knows what else is there.
std::vector<fs::path> entriesIn(const fs::path& folder, fs::file_type type, bool& isAll) {
    const auto hasTold = [](const std::error_code& reason) {
        return !reason || reason == std::errc::no_such_file_or_directory;
    };
    std::vector<fs::path> found;
    std::error_code reason, unseen;
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        if (at->symlink_status(unseen).type() == type) found.push_back(at->path());
        isAll &= hasTold(unseen);
    }
    isAll &= hasTold(reason);
    return found;
}

std::vector<fs::path> foldersIn(const fs::path& folder, bool& isAll) {
    return entriesIn(folder, fs::file_type::directory, isAll);
}
std::vector<fs::path> foldersIn(const fs::path& folder) {
    bool ignored = true;
    return foldersIn(folder, ignored);
}

// Those that this machine may look after.
std::vector<fs::path> runsIn(const fs::path& place) {
    std::vector<fs::path> runs = foldersIn(place);
    std::erase_if(runs, isOfOtherMachine);
    return runs;
}

fs::path runFolder(const fs::path& place, std::error_code& reason) {
    OwnRuns& runs = ownRuns();
    const std::lock_guard guard(runs.guard);
    if (std::exchange(runs.process, getpid()) != getpid()) runs.all.clear();  // a forked process has runs of its own
    // Somebody may have tidied the cache. It may also be the disk that has a bad moment: the lock of a run that seems
    // to be gone is kept, or another program would take what lies there for left behind.
    for (const Run& run : runs.all) {
        if (run.place == place && IsThere(run.folder)) return run.folder;
    }
    Run run = makeRun(place, reason);
    if (reason) return {};
    return runs.all.emplace_back(std::move(run)).folder;
}

bool isFor(const char* purpose, const fs::path& folder) {
    return folder.filename().native().starts_with(std::string(purpose) + "-");
}

bool holdsLaidFolders(const fs::path& folder) {
    return isFor("opened", folder) || isFor("copy", folder);
}

// Nothing for a folder whose archive is open.
std::optional<FileTime> closedAt(const fs::path& folder) {
    struct stat status = {};
    if (lstat((folder / closedName).c_str(), &status) != 0) return std::nullopt;
    return WriteTimeOf(status);
}

void markClosed(const fs::path& folder) {
    std::error_code ignored;  // without the mark it goes with its run
    const fs::path mark = folder / closedName;
    if (WriteFileOrFolder(mark, std::nullopt, ignored)) SetFileTimes(mark, now(), NoTime, ignored);
}

// Closed folders in which this process goes on, each with a lock on its mark.
struct Adopted {
    std::mutex guard;
    std::map<fs::path, Descriptor> all;
};

Adopted& adopted() {
    static Adopted folders;
    return folders;
}

// For this program alone. What a machine has locked that gets this disk over the network shows here only as a lock of
// the other kind.
bool lockAlone(int file) {
    struct flock others = {.l_type = F_WRLCK, .l_whence = SEEK_SET};
    if (fcntl(file, F_GETLK, &others) == 0 && others.l_type != F_UNLCK) return false;
    return flock(file, LOCK_EX | LOCK_NB) == 0;
}

Descriptor holdClosed(const fs::path& folder) {
    Descriptor mark(open((folder / closedName).c_str(), O_RDONLY | O_CLOEXEC));
    if (mark && flock(mark.get(), LOCK_SH) != 0) mark.reset();
    return mark;
}

bool isAdopted(const fs::path& folder) {
    // On a network disk only a file that is open for writing can be locked for one program alone.
    const Descriptor mark(open((folder / closedName).c_str(), O_RDWR | O_CLOEXEC));
    return mark && !lockAlone(mark.get());
}

bool holdsFiles(const fs::path& folder) {
    std::error_code reason, ignored;
    for (fs::recursive_directory_iterator at(folder, fs::directory_options::skip_permission_denied, reason), end;
         !reason && at != end; at.increment(reason)) {
        if (at->symlink_status(ignored).type() == fs::file_type::regular) return true;
    }
    return reason && reason != std::errc::no_such_file_or_directory;  // nobody can say that it holds none
}

// Not those in folders below it.
std::vector<fs::path> filesIn(const fs::path& folder, bool& isAll) {
    std::vector<fs::path> files = entriesIn(folder, fs::file_type::regular, isAll);
    std::error_code ignored;
    std::erase_if(files, [&](const fs::path& file) { return fs::file_size(file, ignored) == 0; });
    return files;
}

// When an entry's folder has gone, an editor that still has the entry proposes the nearest one above as the place to
// save it. The program itself keeps only records of laid folders there, and empty files.
std::vector<fs::path> savedAbove(const fs::path& folder, bool& isAll) {
    std::vector<fs::path> files = filesIn(folder, isAll);
    std::erase_if(files, [](const fs::path& file) {
        return LaidFolder::isRecord(file) || IsLeftByEditors(file.filename().native());
    });
    return files;
}

constexpr const char* archiveAttribute = "user.kavoro.opened-from";
constexpr const char* pathAttribute = "user.kavoro.archive";

// An attribute of the copy's folder, since many editors replace the file that they save. Its name may be no longer than
// that of a file, which would leave no room for a long one.
std::string entryAttribute(const fs::path& copy) {
    return "user.kavoro.entry." + std::to_string(std::hash<std::string>()(copy.filename()));
}

std::string attributeOf(const fs::path& folder, const std::string& attribute) {
    char value[PATH_MAX];
    const ssize_t length = getxattr(folder.c_str(), attribute.c_str(), value, sizeof value);
    return length > 0 ? std::string(value, static_cast<size_t>(length)) : std::string();
}

// Where the copy's entry is by now.
struct EntryPlace {
    std::string archive;  // its name; empty: not known
    fs::path entry;       // with the folders in which it lies there, unless it may have got others
};

EntryPlace placeOf(const fs::path& copy) {
    const fs::path known = attributeOf(copy.parent_path(), entryAttribute(copy));
    if (known.has_parent_path()) return {known.parent_path(), known.filename()};
    const fs::path laid = LaidFolder::around(copy).path;
    const fs::path entry = !known.empty() ? known : laid.empty() ? copy.filename() : copy.lexically_relative(laid);
    for (fs::path folder = copy.parent_path(); folder.has_relative_path(); folder = folder.parent_path()) {
        const std::string archive = NamedArchiveOf(folder);
        if (!archive.empty()) return {archive, entry};
    }
    return {"", entry};
}

// "letter (mail.zip).txt" for one that was opened from that archive, "letter (mail.zip - Smith).txt" for one from a
// folder there: each may have its own letter.
std::string rescuedName(const fs::path& file) {
    const EntryPlace place = placeOf(file);
    const fs::path entry = place.entry.filename();
    if (place.archive.empty()) return entry;
    std::string name = entry, folders;
    for (const fs::path& folder : place.entry.parent_path()) folders += " - " + folder.string();
    std::string from = " (" + place.archive + folders + ")";
    if (name.size() + from.size() > NAME_MAX) from = " (" + place.archive + ")";
    if (name.size() + from.size() > NAME_MAX) return name;  // its own name tells more
    const std::string beforeLast = entry.stem().extension() == ".tar" ? ".tar" : "";
    return name.insert(name.size() - entry.extension().native().size() - beforeLast.size(), from);
}

// What is added to the file's name for all that is rescued with it. The last changes of an SQLite database lie in its
// journal for long, and neither is worth anything without the other.
std::vector<std::string> endingsOfParts(const fs::path& file) {
    std::vector<std::string> endings = {""};
    for (const std::string_view ending : SqliteChangesEndings) {
        const std::string journal = file.native() + std::string(ending);
        if (IsThere(journal) && DatabaseBeside(journal) == file) endings.emplace_back(ending);
    }
    return endings;
}

// A database must not get the place beside an older journal: SQLite would put foreign changes into it.
fs::path freePlaceFor(const fs::path& file, const fs::path& folder) {
    return folder / MakeUniqueName(rescuedName(file), [&](const std::string& name) {
               const auto isThere = [&](std::string_view ending) {
                   return IsThere(folder / (name + std::string(ending)));
               };
               return isThere("") || std::ranges::any_of(SqliteJournalEndings, isThere);
           });
}

// Gives where the file is safe now, or nothing. What another program has may be saved once more, so it stays there,
// too.
std::optional<fs::path> rescue(const fs::path& file) {
    std::error_code reason;
    const fs::path folder = UserFolder(UserPlace::Data) / "rescued";
    if (!MakeFolderTree(folder, reason)) return std::nullopt;
    const fs::path target = freePlaceFor(file, folder);
    const LaidFolder laid = LaidFolder::around(file);
    const bool isLaid = laid.isNoted();
    for (const std::string& ending : endingsOfParts(file)) {
        const fs::path from = file.native() + ending, to = target.native() + ending;
        const LaidState state = isLaid ? StateNow(from) : LaidState();
        if (!(isLaid ? CopyFile(from, to, false, reason) : MoveFile(from, to, false, reason))) return std::nullopt;
        if (isLaid) laid.settle(from, state);
        if (laid.isSecret()) NoteWasEncrypted(to);
    }
    return target;
}

// A part of it would be no rescue. LibreOffice keeps a document open for writing as long as it shows it: what it has
// saved is whole after a moment, and the copy leaves the document where it is.
bool isBeingSaved(const fs::path& file) {
    constexpr FileTime moment = 2'000'000'000;
    if (!IsBeingWritten(file)) return false;
    struct stat status = {};
    const bool rests = lstat(file.c_str(), &status) == 0 && now() - WriteTimeOf(status) > moment;
    return !rests || !LaidFolder::around(file).isNoted();
}

// False: some of it must stay where it is for now.
bool rescueAll(const std::vector<fs::path>& files, const Cleaning& cleaning, std::vector<fs::path>& rescued) {
    if (!files.empty() && cleaning.unsaved == Unsaved::Stays) return false;
    bool isSafe = true;
    std::set<fs::path> known;
    for (const fs::path& work : files) {
        const fs::path database = DatabaseBeside(work), file = database.empty() ? work : database;
        if (!known.insert(file).second) continue;
        if (isBeingSaved(work) || isBeingSaved(file)) {
            isSafe = false;
            continue;
        }
        const std::optional<fs::path> place = rescue(file);
        rescued.push_back(place.value_or(file));
        isSafe &= place.has_value();
    }
    return isSafe;
}

bool isPasteable(const fs::path& folder, const Cleaning& cleaning) {
    const std::string inside = folder.native() + "/";
    return cleaning.clipboard &&
           std::ranges::any_of(*cleaning.clipboard, [&](const std::string& file) { return file.starts_with(inside); });
}

// An editor that still has an entry may make the folders for it anew when these have gone. Files without a record are
// otherwise left only by a run that did not end in the usual way, and that leaves its lock file, too.
void noteForeignFiles(const fs::path& folder) {
    if (!holdsLaidFolders(folder) || IsThere(folder.parent_path() / lockName)) return;
    for (const fs::path& laid : foldersIn(folder)) LaidFolder(laid).noteForeign();
}

// Looks after a folder that nobody works with any more. False: it must stay for now.
bool mayGo(const fs::path& folder, const Cleaning& cleaning, std::vector<fs::path>& rescued) {
    constexpr FileTime day = 24 * 3600 * 1'000'000'000LL;
    if (isFor("unfinished", folder) && !RemoveUnfinished(folder, cleaning.stop)) return false;
    noteForeignFiles(folder);
    const std::vector<fs::path> files = WorkIn(folder);
    if (!rescueAll(files, cleaning, rescued)) return false;
    if (!holdsLaidFolders(folder)) return true;
    bool isAll = true;
    if (!rescueAll(savedAbove(folder, isAll), cleaning, rescued)) return false;
    const bool isEmpty = foldersIn(folder, isAll).empty();
    if (isEmpty || !isAll) return isAll;
    const std::optional<FileTime> closed = closedAt(folder);
    if (closed && files.empty()) {
        const bool isDue = now() - *closed > (cleaning.clipboard ? day : 7 * day);
        return isDue && !isPasteable(folder, cleaning) && ProgramsUsing(folder).empty();
    }
    markClosed(folder);
    return false;
}

// What is left of a folder whose records have gone would pass for work, so laid ones go as a whole.
bool removeFolder(const fs::path& folder, const Cleaning& cleaning) {
    std::error_code ignored;
    if (holdsLaidFolders(folder)) {
        for (const fs::path& laid : foldersIn(folder)) LaidFolder(laid).removePreviews();
    }
    const bool mayStop = cleaning.stop && !holdsLaidFolders(folder);
    return mayStop ? RemoveFolderTree(folder, ignored, *cleaning.stop) : RemoveFolderTree(folder, ignored);
}

bool isOwn(const fs::path& run) {
    OwnRuns& runs = ownRuns();
    const std::lock_guard guard(runs.guard);
    return std::ranges::find(runs.all, run, &Run::folder) != runs.all.end();
}

// Whether the run's program is gone. Then nobody else gets the lock. Its lock file may be missing when it ended in the
// middle of making or removing it.
bool isOver(const fs::path& run, Descriptor& lock) {
    const Descriptor guard = lockFolder(run.parent_path());
    lock.reset(open((run / lockName).c_str(), O_RDWR | O_CLOEXEC));
    return lock ? lockAlone(lock.get()) : errno == ENOENT;
}

}  // namespace

fs::path CreateTempWorkFolder(std::string_view purpose, std::error_code& reason) {
    static std::atomic<unsigned> next = 1;
    reason.clear();
    const fs::path run = runFolder(placeFor(purpose), reason);
    if (reason) return {};
    const fs::path folder = run / (std::string(purpose) + "-" + std::to_string(next++));
    if (mkdir(folder.c_str(), 0700) != 0) reason = {errno, std::generic_category()};
    return reason ? fs::path() : folder;
}

fs::path GetUniqueTempPath(std::string_view purpose, const std::string& name, std::error_code& reason) {
    const fs::path folder = CreateTempWorkFolder(purpose, reason);
    return reason ? fs::path() : folder / name;
}

void NameArchiveOf(const fs::path& folder, const std::string& archive, const std::string& path) {
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (!opened) return;
    SetFileAttribute(opened.get(), archiveAttribute, fs::path(archive).filename().native());
    if (!path.empty()) SetFileAttribute(opened.get(), pathAttribute, path);
}

std::string NamedArchiveOf(const fs::path& folder) {
    return attributeOf(folder, archiveAttribute);
}

void NameEntryOf(const fs::path& copy, const std::string& name, const std::string& archive) {
    const fs::path folder = copy.parent_path();
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    const fs::path known = SanitizeExtractPath(name, folder).value_or(copy.filename());
    const fs::path place = fs::path(archive).filename() / known;
    if (opened) SetFileAttribute(opened.get(), entryAttribute(copy).c_str(), place.native());
}

std::string EntryPathOf(const fs::path& copy) {
    return placeOf(copy).entry;
}

bool LiesInWorkFolder(std::string_view purpose, const fs::path& file) {
    const fs::path inside = file.lexically_relative(placeFor(purpose));
    if (inside.empty() || *inside.begin() == "..") return false;
    const auto folder = std::next(inside.begin());  // below the folder of the run
    return folder != inside.end() && folder->native().starts_with(std::string(purpose) + "-");
}

bool MayBeOtherMachines(const fs::path& file) {
    const fs::path run = file.parent_path().parent_path();
    return isOfOtherMachine(run) || (hasOthersMark(run) && !IsThere(run));
}

std::vector<fs::path> WorkIn(const fs::path& folder) {
    const bool holdsArchive = isFor("new", folder);
    if (!holdsArchive && !holdsLaidFolders(folder)) return {};
    std::vector<fs::path> work;
    bool isAll = true;
    if (holdsArchive) work = filesIn(folder, isAll);  // each lies alone in a folder of its own
    for (const fs::path& laid : foldersIn(folder, isAll))
        std::ranges::move(LaidFolder(laid).work(), std::back_inserter(work));
    if (work.empty() && !isAll) work.push_back(folder);  // all of it may be
    return work;
}

void DisownTakenFiles(const fs::path& folder, const std::unordered_set<std::string>& kept) {
    for (const fs::path& laid : foldersIn(folder)) LaidFolder(laid).disownTaken(kept);
}

Descriptor LeaveOpenedFolder(const fs::path& folder) {
    markClosed(folder);
    Descriptor mark = holdClosed(folder);
    const std::lock_guard guard(adopted().guard);
    adopted().all.erase(folder);
    return mark;
}

void CloseOpenedFolder(const fs::path& folder) {
    {
        const std::lock_guard guard(adopted().guard);
        adopted().all.erase(folder);
    }
    bool isAll = true;
    bool isNeeded = !savedAbove(folder, isAll).empty();
    for (const fs::path& one : foldersIn(folder, isAll)) {
        const LaidFolder laid(one);
        const bool stays = laid.isLent() ? holdsFiles(one) : !laid.work().empty();
        if (!stays) laid.remove();
        isNeeded |= stays;
    }
    std::error_code ignored;  // what is left goes with the run's folder
    if (isNeeded || !isAll)
        markClosed(folder);
    else
        RemoveFolderTree(folder, ignored);
}

bool AdoptOpenedFolder(const fs::path& folder) {
    Descriptor mark = holdClosed(folder);
    if (!mark) return false;
    const std::lock_guard guard(adopted().guard);
    adopted().all.insert_or_assign(folder, std::move(mark));
    return true;
}

std::vector<fs::path> CleanTempWorkFolders(const Cleaning& cleaning) {
    std::vector<fs::path> rescued;
    for (const fs::path& place : std::set{defaultPlace(), placeFor("sfx")}) {
        if (!IsThere(place)) continue;
        // One at a time. Who only tidies up does not wait for somebody who rescues large files.
        const Descriptor turn(open((place / cleaningName).c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
        const bool waits = cleaning.unsaved == Unsaved::IsRescued;
        if (turn && flock(turn.get(), waits ? LOCK_EX : LOCK_EX | LOCK_NB) != 0) continue;
        bool isAll = true;
        rescueAll(savedAbove(place, isAll), cleaning, rescued);
        for (const fs::path& run : runsIn(place)) {
            Descriptor lock;
            const bool isDead = isOver(run, lock);
            isAll = true;
            bool isNeeded = !isDead || !rescueAll(savedAbove(run, isAll), cleaning, rescued);
            for (const fs::path& folder : foldersIn(run, isAll)) {
                if (!isDead && (cleaning.onlyEnded || !closedAt(folder))) continue;
                if (isAdopted(folder) || !mayGo(folder, cleaning, rescued) || !removeFolder(folder, cleaning))
                    isNeeded = true;
            }
            std::error_code ignored;
            if (!isNeeded && isAll) RemoveFolderTree(run, ignored);
        }
    }
    return rescued;
}

void RemoveOwnWorkFolders() {
    OwnRuns& runs = ownRuns();
    const std::lock_guard guard(runs.guard);
    for (const Run& run : runs.all) {
        std::error_code ignored;
        for (const fs::path& folder : foldersIn(run.folder)) {
            const bool isForNextStart = isFor("unfinished", folder) && UnfinishedNote::isAnyLeft();
            if (isForNextStart || closedAt(folder)) continue;
            if (holdsLaidFolders(folder))
                CloseOpenedFolder(folder);
            else if (WorkIn(folder).empty())
                RemoveFolderTree(folder, ignored);
        }
    }
    runs.end(true);
}

void MakeCopiesSecret(const fs::path& archive) {
    std::vector<std::pair<fs::path, fs::path>> opened;  // folders, and their archives
    for (const fs::path& run : runsIn(defaultPlace())) {
        for (const fs::path& folder : foldersIn(run)) opened.emplace_back(folder, attributeOf(folder, pathAttribute));
    }
    std::vector<fs::path> secret = {archive};
    for (size_t next = 0; next < secret.size(); ++next) {
        const fs::path from = secret[next];
        for (const auto& [folder, source] : opened) {
            // The name first: another archive may lie on a disk that does not answer.
            const bool isSame = source.filename() == from.filename() && IsSameFile(source, from);
            if (!isSame && !source.native().starts_with(from.native() + "/")) continue;
            for (const fs::path& laid : foldersIn(folder)) {
                LaidFolder(laid).makeSecret();
                secret.push_back(laid);
            }
        }
    }
}

std::vector<fs::path> SecretFolders(Runs runs) {
    std::vector<fs::path> secret;
    for (const fs::path& run : runsIn(defaultPlace())) {
        Descriptor lock;
        if (!isOver(run, lock) && (runs == Runs::Dead || !isOwn(run))) continue;
        for (const fs::path& folder : foldersIn(run)) {
            if (!holdsLaidFolders(folder) || isAdopted(folder)) continue;
            std::ranges::copy_if(foldersIn(folder), std::back_inserter(secret),
                                 [](const fs::path& one) { return LaidFolder(one).isSecret(); });
        }
    }
    return secret;
}
