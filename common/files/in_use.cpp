#include "common/files/in_use.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <poll.h>
#include <sys/inotify.h>
#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <map>
#include <sstream>
#include <utility>

#include "common/base/descriptor.h"
#include "common/base/home.h"
#include "common/base/places.h"
#include "common/files/own_disk.h"
#include "common/files/whole_file.h"
#include "common/files/windows_share.h"

namespace fs = std::filesystem;

namespace {

// Errors are those of programs that end meanwhile, or belong to somebody else.
std::string targetOf(const fs::path& link) {
    std::error_code ignored;
    return fs::read_symlink(link, ignored).native() + "/";
}

// A process may end while its folder is read.
std::vector<fs::path> entriesOf(const fs::path& folder) {
    std::vector<fs::path> entries;
    std::error_code reason;
    for (fs::directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason))
        entries.push_back(at->path());
    return entries;
}

using FileNumber = std::pair<unsigned long, unsigned long>;  // its inode and its disk, as the kernel lists watches

FileNumber numberOf(const struct stat& status) {
    return {status.st_ino, static_cast<unsigned long>(major(status.st_dev)) << 20 | minor(status.st_dev)};
}

bool isKritaAutosave(const fs::path& file) {
    return file.native().ends_with("-autosave.kra");
}

// What editors watch: the files that they show, or the folders of these.
struct Watchable {
    std::set<FileNumber> files, folders;
    FileNumber above;  // the folder around all that
    bool holdsAutosaves = false;
};

Watchable watchableIn(const fs::path& folder) {
    Watchable all;
    struct stat status {};
    if (lstat(folder.parent_path().c_str(), &status) == 0) all.above = numberOf(status);
    const auto add = [&](const fs::path& path) {
        if (lstat(path.c_str(), &status) != 0) return;
        if (S_ISREG(status.st_mode)) all.files.insert(numberOf(status));
        if (S_ISDIR(status.st_mode)) all.folders.insert(numberOf(status));
        all.holdsAutosaves |= isKritaAutosave(path);
    };
    add(folder);
    std::error_code reason;
    for (fs::recursive_directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason))
        add(at->path());
    return all;
}

std::set<FileNumber> watchedBy(const fs::path& watcher) {
    std::set<FileNumber> watched;
    std::istringstream lines(ReadWhatIsThere(watcher));
    for (std::string line; std::getline(lines, line);) {
        FileNumber file;
        if (sscanf(line.c_str(), "inotify wd:%*x ino:%lx sdev:%lx", &file.first, &file.second) == 2)
            watched.insert(file);
    }
    return watched;
}

bool watchesOneOf(const Watchable& all, const fs::path& watcher) {
    const std::set<FileNumber> watched = watchedBy(watcher);
    const auto isWatched = [&](const FileNumber& file) { return watched.contains(file); };
    if (std::ranges::any_of(all.files, isWatched)) return true;
    // Who watches the folder above, too, looks after the whole disk, as a search or a backup does.
    return !isWatched(all.above) && std::ranges::any_of(all.folders, isWatched);
}

std::string nameOf(const fs::path& process) {
    std::string name = ReadWhatIsThere(process / "comm");
    if (name.ends_with('\n')) name.pop_back();
    return name;
}

bool isOwn(const fs::path& process, const std::string& name) {
    struct stat status {};
    return nameOf(process) == name && stat(process.c_str(), &status) == 0 && status.st_uid == geteuid();
}

bool isOwnKrita(const fs::path& process) {
    return isOwn(process, "krita");
}

// KeePassXC hides from other programs which files it has open, but notes for its user what it has opened, the newest
// first. It begins with all that was open at the end of its last run, so what stands behind that has been closed.
bool hasOpenedPasswords(const fs::path& process, const std::string& mark) {
    if (!isOwn(process, "keepassxc")) return false;
    const std::string notes = ReadWhatIsThere(BaseFolder("XDG_CACHE_HOME", ".cache") / "keepassxc/keepassxc.ini");
    const auto listed = [&](const std::string& key) {
        const size_t line = notes.find("\n" + key);
        const size_t begin = line == notes.npos ? notes.size() : line + 1 + key.size();
        return notes.substr(begin, notes.find('\n', begin) - begin);
    };
    const std::string all = listed("LastDatabases="), reopened = listed("LastOpenedDatabases=");
    if (reopened.find(mark) != std::string::npos) return true;
    const std::string first = reopened.substr(0, reopened.find(", "));
    return all.find(mark) < (first.empty() ? std::string::npos : all.find(first));
}

bool isUsing(const fs::path& process, const std::string& mark, const Watchable& files) {
    const auto leadsThere = [&](const fs::path& link) { return targetOf(link).find(mark) != std::string::npos; };
    if (ReadWhatIsThere(process / "cmdline").find(mark) != std::string::npos) return true;
    if (leadsThere(process / "cwd") || leadsThere(process / "exe") || hasOpenedPasswords(process, mark)) return true;
    if (files.holdsAutosaves && isOwnKrita(process)) return true;
    return std::ranges::any_of(entriesOf(process / "fd"), [&](const fs::path& link) {
        if (targetOf(link) == "anon_inode:inotify/") return watchesOneOf(files, process / "fdinfo" / link.filename());
        return leadsThere(link);
    });
}

std::vector<fs::path> withFoldersBelow(const fs::path& folder) {
    std::vector<fs::path> all = {folder};
    std::error_code reason;
    for (fs::recursive_directory_iterator at(folder, reason), end; !reason && at != end; at.increment(reason)) {
        std::error_code ignored;  // one that has just gone is none
        if (at->symlink_status(ignored).type() == fs::file_type::directory) all.push_back(at->path());
    }
    return all;
}

// The numbers of the watches that have something to tell.
std::set<int> watchesIn(int watcher) {
    std::set<int> numbers;
    char events[16 * 1024];
    for (ssize_t length; (length = read(watcher, events, sizeof(events))) > 0;) {
        for (ssize_t at = 0; at < length;) {
            inotify_event event{};
            memcpy(&event, events + at, sizeof(event));
            numbers.insert(event.wd);
            at += static_cast<ssize_t>(sizeof(event) + event.len);
        }
    }
    return numbers;
}

// Shares refuse every lease, and with the same error.
bool isOnShare(const fs::path& path) {
    struct statfs disk = {};
    return statfs(path.c_str(), &disk) != 0 || disk.f_type == NFS_SUPER_MAGIC || IsOnWindowsShare(path);
}

}  // namespace

// The kernel then refuses a lease.
bool IsBeingWritten(const fs::path& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (!file) return false;
    fcntl(file.get(), F_SETSIG, SIGURG);  // the usual signal would end this program when another opens the file now
    return fcntl(file.get(), F_SETLEASE, F_RDLCK) != 0 && errno == EAGAIN && !isOnShare(path);
}

bool MayBeWrittenUnseen(const fs::path& path) {
    struct stat status {};
    if (stat(path.c_str(), &status) != 0) return false;
    const bool isOthers = geteuid() != 0 && status.st_uid != geteuid();
    const bool isDevice = major(status.st_dev) != 0;  // a stick or disk of Windows, which no other computer writes
    return isOthers || isOnShare(path) || (!isDevice && IsOutsideKernel(path));
}

std::set<fs::path> FoldersBeingRead(const std::vector<fs::path>& folders, std::chrono::milliseconds wait) {
    using std::chrono::steady_clock;
    std::set<fs::path> found;
    const Descriptor watcher(folders.empty() ? -1 : inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
    if (!watcher) return found;
    // Looking for the folders opens them, so that all are known before the first is watched.
    std::map<fs::path, fs::path> inside;
    for (const fs::path& folder : folders) {
        for (const fs::path& one : withFoldersBelow(folder)) inside.emplace(one, folder);
    }
    std::map<int, fs::path> watched;
    for (const auto& [one, folder] : inside)
        watched[inotify_add_watch(watcher.get(), one.c_str(), IN_OPEN | IN_CLOSE | IN_ONLYDIR)] = folder;
    watched.erase(-1);
    const auto end = steady_clock::now() + wait;
    for (auto now = steady_clock::now(); now < end && found.size() < folders.size(); now = steady_clock::now()) {
        pollfd waiting = {watcher.get(), POLLIN, 0};
        const auto left = std::chrono::ceil<std::chrono::milliseconds>(end - now);
        if (poll(&waiting, 1, static_cast<int>(left.count())) <= 0) continue;
        for (const int number : watchesIn(watcher.get())) {
            if (const auto folder = watched.find(number); folder != watched.end()) found.insert(folder->second);
        }
    }
    return found;
}

bool IsKeptByKrita(const fs::path& file) {
    return isKritaAutosave(file) && std::ranges::any_of(entriesOf("/proc"), isOwnKrita);
}

std::set<std::string> ProgramsUsing(const fs::path& workFolder) {
    // The name of a run is unique, while the path before it may be written in several ways, as in a URL.
    const fs::path all = UserFolder(UserPlace::Cache) / "work";
    const std::string mark = "/" + workFolder.lexically_relative(all).native() + "/";
    const Watchable files = watchableIn(workFolder);
    std::set<std::string> names;
    for (const fs::path& process : entriesOf("/proc")) {
        const std::string number = process.filename();
        if (number.find_first_not_of("0123456789") != number.npos || number == std::to_string(getpid())) continue;
        if (isUsing(process, mark, files)) names.insert(nameOf(process));
    }
    return names;
}
