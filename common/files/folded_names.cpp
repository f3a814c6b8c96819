#include "common/files/folded_names.h"

#include <fcntl.h>
#include <linux/fs.h>
#include <linux/magic.h>
#include <sys/ioctl.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cctype>
#include <optional>
#include <string>

#include "common/base/descriptor.h"
#include "common/files/folders.h"
#include "common/files/safe_file.h"
#include "common/files/unfinished.h"

namespace fs = std::filesystem;

namespace {

// What Linux's own disks tell of a folder. Nothing on all others.
std::optional<int> flagsOf(const fs::path& folder) {
    const Descriptor opened(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    struct statfs disk = {};
    int flags = 0;
    if (fstatfs(opened.get(), &disk) != 0 || disk.f_type == FUSE_SUPER_MAGIC) return std::nullopt;
    return ioctl(opened.get(), FS_IOC_GETFLAGS, &flags) == 0 ? std::optional(flags) : std::nullopt;
}

}  // namespace

// Disks that don't tell it are tried with a folder that is there for a moment: of those of Windows, too, the usual
// driver for NTFS keeps "A" and "a" apart.
bool FoldsCase(const fs::path& folder) {
    const bool isWindows = DiskRulesOf(folder) == DiskRules::Windows;
    if (const std::optional<int> flags = isWindows ? std::nullopt : flagsOf(folder)) return *flags & FS_CASEFOLD_FL;
    const fs::path part = PartPath(folder / ("case-" + std::to_string(getpid())));
    std::string inCapitals = part.filename();
    std::ranges::transform(inCapitals, inCapitals.begin(), [](unsigned char c) { return std::toupper(c); });
    const UnfinishedNote note(part);
    if (mkdir(part.c_str(), S_IRWXU) != 0) return isWindows;
    const bool folds = IsThere(folder / inCapitals);
    rmdir(part.c_str());
    return folds;
}

DiskRules TriedDiskRules(const fs::path& folder) {
    const DiskRules known = DiskRulesOf(folder);
    if (known == DiskRules::Windows || flagsOf(folder)) return known;
    const fs::path part = PartPath(folder / ("rules-" + std::to_string(gettid())));
    const auto takes = [&part](const char* name) {
        return mkdir((part / name).c_str(), S_IRWXU) == 0 && rmdir((part / name).c_str()) == 0;
    };
    const UnfinishedNote note(part);
    if (mkdir(part.c_str(), S_IRWXU) != 0) return known;
    const bool refusesName = !takes("?") && takes("_");  // and not every folder, as a full disk does
    rmdir(part.c_str());
    return refusesName ? DiskRules::Windows : DiskRules::Unix;
}
