#include "common/base/users_trash.h"

#include <fcntl.h>
#include <sys/fsuid.h>
#include <sys/stat.h>
#include <unistd.h>

#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "common/base/descriptor.h"
#include "common/base/home.h"

namespace fs = std::filesystem;

namespace {

// The user may have moved another file of root's to the notes, and must not get that.
bool isRootsTrashNote(int file) {
    constexpr std::string_view title = "[Trash Info]\n";
    std::string begin(title.size(), '\0');
    struct stat status = {};
    return fstat(file, &status) == 0 && S_ISREG(status.st_mode) && status.st_uid == 0 &&
           read(file, begin.data(), begin.size()) == static_cast<ssize_t>(begin.size()) && begin == title;
}

}  // namespace

void MakeUsersTrash() {
    const std::optional<struct stat> home = UsersHomeOfRoot();
    if (!home) return;
    const fs::path data = BaseFolder("XDG_DATA_HOME", ".local/share");
    // Made in the user's name they are his, and no link of his leads root elsewhere.
    const int group = setfsgid(home->st_gid), user = setfsuid(home->st_uid);
    for (const char* part : {"Trash", "Trash/files", "Trash/info"}) MakeOwnFolder(data / part);
    MakeOwnFolder(BaseFolder("XDG_CACHE_HOME", ".cache"));  // GLib makes it on the way
    setfsuid(user);
    setfsgid(group);
}

void GiveTrashNotesToUser() {
    const std::optional<struct stat> home = UsersHomeOfRoot();
    if (!home) return;
    std::error_code reason;
    fs::directory_iterator at(BaseFolder("XDG_DATA_HOME", ".local/share") / "Trash/info", reason);
    for (; !reason && at != fs::directory_iterator(); at.increment(reason)) {
        const Descriptor note(open(at->path().c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC));
        if (note && isRootsTrashNote(note.get())) fchown(note.get(), home->st_uid, home->st_gid);
    }
}
