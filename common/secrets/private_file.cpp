#include "common/secrets/private_file.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "common/files/safe_file.h"

namespace fs = std::filesystem;

// After "sudo -E" root is at work in a user's folder, and the user could not open what belongs to root. A link there
// may lead to a file of the system, which no user gets.
static void giveToUser(int file, const fs::path& path) {
    struct stat folder = {};
    if (geteuid() == 0 && stat(BehindLinks(path).parent_path().c_str(), &folder) == 0 && folder.st_uid != 0)
        fchown(file, folder.st_uid, folder.st_gid);
}

bool WritePrivateFile(const fs::path& path, std::string_view bytes, std::error_code& reason) {
    SafeFile file(path, reason);
    if (!file) return false;
    file.keepAttributes();
    giveToUser(file.descriptor(), path);
    fchmod(file.descriptor(), 0600);  // fails only on disks that keep no modes
    return file.write(bytes, reason) && file.commit(reason);
}

Descriptor WaitForLockFile(const fs::path& path, std::error_code& reason) {
    Descriptor file(open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600));
    if (file) giveToUser(file.get(), path);
    while (file && flock(file.get(), LOCK_EX) != 0) {
        if (errno != EINTR) file.reset();
    }
    if (!file) reason = {errno, std::generic_category()};
    return file;
}
