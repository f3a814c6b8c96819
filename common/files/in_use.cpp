#include "common/files/in_use.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <csignal>
#include <vector>

#include "common/base/descriptor.h"
#include "common/base/places.h"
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

bool isUsing(const fs::path& process, const std::string& mark) {
    const auto leadsThere = [&](const fs::path& link) { return targetOf(link).find(mark) != std::string::npos; };
    if (ReadWhatIsThere(process / "cmdline").find(mark) != std::string::npos) return true;
    if (leadsThere(process / "cwd") || leadsThere(process / "exe")) return true;
    return std::ranges::any_of(entriesOf(process / "fd"), leadsThere);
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

std::set<std::string> ProgramsUsing(const fs::path& workFolder) {
    // The name of a run is unique, while the path before it may be written in several ways, as in a URL.
    const fs::path all = UserFolder(UserPlace::Cache) / "work";
    const std::string mark = "/" + workFolder.lexically_relative(all).native() + "/";
    std::set<std::string> names;
    for (const fs::path& process : entriesOf("/proc")) {
        const std::string number = process.filename();
        if (number.find_first_not_of("0123456789") != number.npos || number == std::to_string(getpid())) continue;
        if (!isUsing(process, mark)) continue;
        std::string name = ReadWhatIsThere(process / "comm");
        if (name.ends_with('\n')) name.pop_back();
        names.insert(name);
    }
    return names;
}
