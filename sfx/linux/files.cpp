#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/auxv.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <cstdio>
#include <cstdlib>
#include <cstring>

#include "common/archives/disk_mode.h"
#include "common/base/descriptor.h"
#include "sfx/stub/own_file.h"
#include "sfx/stub/system.h"
#include "sfx/stub/text.h"

namespace {

class FileInput : public Input {
public:
    FileInput(Descriptor file, uint64_t length) : m_file(std::move(file)), m_length(length) {}
    uint64_t size() const override { return m_length; }
    bool readAt(uint64_t at, char* buffer, size_t wanted) const override {
        for (size_t done = 0; done < wanted;) {
            const ssize_t got = pread(m_file.get(), buffer + done, wanted - done, static_cast<off_t>(at + done));
            if (got <= 0) return false;
            done += static_cast<size_t>(got);
        }
        return true;
    }

private:
    Descriptor m_file;
    uint64_t m_length;
};

std::string variable(const char* name) {
    const char* const value = getenv(name);
    return value && *value == '/' ? value : "";
}

// A line of user-dirs.dirs is XDG_DESKTOP_DIR="$HOME/デスクトップ".
std::string userFolder(const std::string& key, const std::string& home) {
    const std::string config = variable("XDG_CONFIG_HOME");
    const auto file = OpenInput((config.empty() ? home + "/.config" : config) + "/user-dirs.dirs");
    const std::string text = file ? "\n" + Stretch{*file, 0, file->size()}.read(0, 65536) : "";
    const size_t line = text.find("\n" + key + "=\"");
    if (line == text.npos) return {};
    const size_t begin = text.find('"', line) + 1;
    const std::string value = text.substr(begin, text.find('"', begin) - begin);
    return value.starts_with("$HOME") ? home + value.substr(5) : value.starts_with('/') ? value : "";
}

bool giveName(intptr_t file, const std::string& path) {
    const std::string open = "/proc/self/fd/" + std::to_string(file);
    return linkat(AT_FDCWD, open.c_str(), AT_FDCWD, path.c_str(), AT_SYMLINK_FOLLOW) == 0;
}

// Some disks have files without a name, but give them none afterwards: a share whose server knows no second names.
bool canNameLater(const std::string& folder) {
    const Descriptor file(open((folder + ".").c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, S_IRUSR | S_IWUSR));
    const std::string name = folder + ".extracting-" + std::to_string(getpid());
    return file && giveName(file.get(), name) && unlink(name.c_str()) == 0;
}

bool renameToFreeName(const std::string& from, const std::string& to) {
    if (renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
    if (errno != EINVAL && errno != ENOSYS) return false;
    if (KindOfPath(to) == PathKind::Nothing) return rename(from.c_str(), to.c_str()) == 0;  // the disk lacks the flag
    errno = EEXIST;
    return false;
}

}  // namespace

const bool OnWindows = false;

std::string LastSystemError() {
    switch (errno) {
        case ENOSPC:
        case EDQUOT:
        case EFBIG:
            return "ディスクの空き容量が足りません。";
        case EACCES:
        case EPERM:
        case EROFS:
            return "アクセスが拒否されました。";
        case EEXIST:
        case ENOTDIR:
            return "同じ名前のファイルがあります。";
        case ENAMETOOLONG:
            return "名前が長すぎます。";
        default:
            return strerror(errno);
    }
}

// The driver for exFAT outside the kernel misses a file whose name it cannot have.
bool LastErrorIsAboutName() {
    return errno == EINVAL || errno == EILSEQ || errno == ENAMETOOLONG || errno == ENOENT;
}

std::string InSmallLetters(const std::string& name) {
    return LowerAscii(name);
}

std::unique_ptr<Input> OpenInput(const std::string& path) {
    Descriptor file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0) return nullptr;
    return std::make_unique<FileInput>(std::move(file), status.st_size);
}

// Set-id bits are dropped, and the user's mask holds.
NewFile::NewFile(const std::string& path, const FileFacts& facts) : m_path(path), m_facts(facts) {
    const mode_t mode = FileModeOnDisk(facts.mode, facts.attributes & DosReadOnly);
    const std::string folder = path.substr(0, path.rfind('/') + 1);
    static const bool canBeNamed = canNameLater(folder);
    if (canBeNamed) m_handle = open((folder + ".").c_str(), O_TMPFILE | O_WRONLY | O_CLOEXEC, mode);
    // Not every disk has files without a name.
    for (int number = 1; !*this && (number == 1 || errno == EEXIST); ++number) {
        m_unfinished = folder + ".extracting-" + std::to_string(getpid()) + "-" + std::to_string(number);
        m_handle = open(m_unfinished.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, mode);
    }
    if (!*this) m_unfinished.clear();
}

NewFile::~NewFile() {
    if (*this) close(static_cast<int>(m_handle));
    if (!m_unfinished.empty()) unlink(m_unfinished.c_str());
}

bool NewFile::write(std::string_view bytes) {
    while (!bytes.empty()) {
        const ssize_t done = ::write(static_cast<int>(m_handle), bytes.data(), bytes.size());
        if (done < 0 && errno != EINTR) return false;
        if (done > 0) bytes.remove_prefix(static_cast<size_t>(done));
    }
    return true;
}

bool NewFile::finish() {
    // Many disks outside the kernel pass over a time that comes alone.
    const timespec times[2] = {{0, UTIME_NOW}, {m_facts.written, 0}};
    if (m_facts.written != NoSeconds) futimens(static_cast<int>(m_handle), times);
    const bool wasNameless = m_unfinished.empty();
    if (wasNameless) {
        if (!giveName(m_handle, m_path)) return false;
        m_unfinished = m_path;
    }
    if (close(static_cast<int>(std::exchange(m_handle, -1))) != 0) return false;  // some disks tell only now: full
    if (!wasNameless && !renameToFreeName(m_unfinished, m_path)) return false;
    m_unfinished.clear();
    // Programs that watch a folder for finished files hear of one when it is closed, under the name that it was opened
    // with.
    if (wasNameless) Descriptor(open(m_path.c_str(), O_WRONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC)).reset();
    return true;
}

PathKind KindOfPath(const std::string& path) {
    struct stat status {};
    if (lstat(path.c_str(), &status) != 0) return PathKind::Nothing;
    return S_ISLNK(status.st_mode) ? PathKind::Link : S_ISDIR(status.st_mode) ? PathKind::Folder : PathKind::File;
}

bool HasExactName(const std::string& path) {
    const size_t name = path.rfind('/') + 1;
    const std::unique_ptr<DIR, int (*)(DIR*)> folder(opendir(path.substr(0, name).c_str()), closedir);
    const dirent* found = nullptr;
    while (folder && (found = readdir(folder.get())) && path.substr(name) != found->d_name) continue;
    return found;
}

bool LeadsToFolder(const std::string& path) {
    struct stat status {};
    return stat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

int64_t WrittenAt(const std::string& path) {
    struct stat status {};
    constexpr int64_t perSecond = 1'000'000'000;
    return stat(path.c_str(), &status) == 0 ? status.st_mtim.tv_sec * perSecond + status.st_mtim.tv_nsec : NoSeconds;
}

bool CreateFolder(const std::string& path, const FileFacts& facts) {
    return mkdir(path.c_str(), FolderModeOnDisk(facts.mode) | S_IRWXU) == 0;
}

void SetFolderFacts(const std::string& path, const FileFacts& facts) {
    const Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    const timespec times[2] = {{0, UTIME_NOW}, {facts.written, 0}};
    struct stat status {};
    if (fstat(folder.get(), &status) != 0) return;
    if (facts.written != NoSeconds) futimens(folder.get(), times);
    constexpr mode_t special = 07000;
    const mode_t mode = status.st_mode & (S_IFMT | special | FolderModeOnDisk(facts.mode));
    if (mode != status.st_mode) fchmod(folder.get(), mode);
}

bool CreateLink(const std::string& path, const std::string& target) {
    return symlink(target.c_str(), path.c_str()) == 0;
}

// On a Windows share nothing takes the place of a file that a program of this computer has open: the call fails, and
// the old file goes all the same. There it steps aside first.
bool RenameOver(const std::string& from, const std::string& to) {
    struct statfs disk {};
    const bool isKnown = statfs(from.c_str(), &disk) == 0;
    const auto type = static_cast<uint32_t>(disk.f_type);
    const bool isShare = isKnown && (type == CIFS_SUPER_MAGIC || type == SMB2_SUPER_MAGIC);
    const PathKind old = isShare ? KindOfPath(to) : PathKind::Nothing;
    if (old == PathKind::Nothing || old == PathKind::Folder) return rename(from.c_str(), to.c_str()) == 0;

    const std::string stem = to.substr(0, to.rfind('/') + 1) + ".replaced";  // a long name has no room for more
    std::string aside = stem;
    for (int number = 1; KindOfPath(aside) != PathKind::Nothing; ++number) aside = stem + std::to_string(number);
    if (rename(to.c_str(), aside.c_str()) != 0) return false;
    if (rename(from.c_str(), to.c_str()) == 0) {
        unlink(aside.c_str());  // at the latest when the last program closes it
        return true;
    }
    const int reason = errno;
    rename(aside.c_str(), to.c_str());
    errno = reason;
    return false;
}

void RemoveEntry(const std::string& path) {
    remove(path.c_str());
}

std::string OwnProgramPath() {
    // Where there is no /proc, the kernel still tells by which path the program was started.
    static const std::string own = [] {
        char path[PATH_MAX];
        const ssize_t length = readlink("/proc/self/exe", path, sizeof path);
        return length > 0 ? std::string(path, length) : AbsolutePath(reinterpret_cast<char*>(getauxval(AT_EXECFN)));
    }();
    return own;
}

std::string AbsolutePath(const std::string& path) {
    if (path == "~" || path.starts_with("~/")) return variable("HOME") + path.substr(1);
    char room[PATH_MAX];
    if (path.starts_with('/') || !getcwd(room, sizeof room)) return path;
    const std::string current = room;
    return path == "." ? current : current + (current.ends_with('/') ? "" : "/") + path;
}

std::optional<std::string> SpecialFolder(std::string_view name) {
    const std::string home = variable("HOME");
    if (home.empty() || (name != "desktop" && name != "mydocuments")) return std::nullopt;
    const std::string named = userFolder(name == "desktop" ? "XDG_DESKTOP_DIR" : "XDG_DOCUMENTS_DIR", home);
    return !named.empty() ? named : name == "desktop" ? home + "/Desktop" : home;
}

// Programs start from there, which many administrators forbid among the temporary files.
std::optional<std::string> CreatePrivateFolder() {
    const std::string given = variable("TMPDIR"), usual = given.empty() ? "/tmp" : given, home = variable("HOME");
    struct statvfs disk {};
    const bool runsNothing = statvfs(usual.c_str(), &disk) == 0 && disk.f_flag & ST_NOEXEC;
    std::string path = usual + "/sfx-XXXXXX", inHome = home + "/.sfx-XXXXXX";
    if (runsNothing && !home.empty() && mkdtemp(inHome.data())) return inHome;
    return mkdtemp(path.data()) ? std::optional(path) : std::nullopt;
}
