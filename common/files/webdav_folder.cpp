#include "common/files/webdav_folder.h"

#include <dlfcn.h>
#include <fcntl.h>
#include <gio/gio.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/vfs.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdio>
#include <string>

#include "common/base/last_error.h"

namespace fs = std::filesystem;

namespace {

// Loaded only for such a folder: most programs do without it, and whoever has the folder has the library.
struct Gio {
    void* const library = dlopen("libgio-2.0.so.0", RTLD_NOW | RTLD_LOCAL | RTLD_NODELETE);
    template <typename Function>
    Function find(const char* name) const {
        return library ? reinterpret_cast<Function>(dlsym(library, name)) : nullptr;
    }
    decltype(&g_file_new_for_path) const fileOf = find<decltype(&g_file_new_for_path)>("g_file_new_for_path");
    decltype(&g_file_set_display_name) const setName =
        find<decltype(&g_file_set_display_name)>("g_file_set_display_name");
    decltype(&g_file_copy) const copy = find<decltype(&g_file_copy)>("g_file_copy");
    decltype(&g_file_delete) const remove = find<decltype(&g_file_delete)>("g_file_delete");
    decltype(&g_object_unref) const release = find<decltype(&g_object_unref)>("g_object_unref");
    decltype(&g_error_free) const freeError = find<decltype(&g_error_free)>("g_error_free");
    decltype(&g_file_query_info) const ask = find<decltype(&g_file_query_info)>("g_file_query_info");
    decltype(&g_file_info_get_size) const sizeIn = find<decltype(&g_file_info_get_size)>("g_file_info_get_size");
    decltype(&g_file_is_native) const isNative = find<decltype(&g_file_is_native)>("g_file_is_native");
    bool isComplete() const {
        return fileOf && setName && copy && remove && release && freeError && ask && sizeIn && isNative;
    }
};

const Gio& gio() {
    static const Gio loaded;
    return loaded;
}

int errnoOf(int trouble) {
    switch (trouble) {
        case G_IO_ERROR_EXISTS:
            return EEXIST;
        case G_IO_ERROR_NOT_FOUND:
            return ENOENT;
        case G_IO_ERROR_PERMISSION_DENIED:
            return EACCES;
        case G_IO_ERROR_NO_SPACE:
            return ENOSPC;
        case G_IO_ERROR_WOULD_RECURSE:
            return EISDIR;
        default:
            return EIO;
    }
}

// GIO knows the folder by the path at which it is mounted.
fs::path mountedPath(const fs::path& path) {
    std::error_code ignored;
    const fs::path folder = fs::canonical(path.has_parent_path() ? path.parent_path() : ".", ignored);
    return ignored ? path : folder / path.filename();
}

// While a file is open, the mount itself tells the size that it had before. Without a session bus, as in a job of cron,
// GIO knows only the mount, too.
bool isEmptyOnServer(const fs::path& path) {
    if (!gio().isComplete()) return true;
    GFile* const file = gio().fileOf(mountedPath(path).c_str());
    GFileInfo* const told = gio().ask(file, G_FILE_ATTRIBUTE_STANDARD_SIZE, G_FILE_QUERY_INFO_NONE, nullptr, nullptr);
    const bool isEmpty = gio().isNative(file) || (told && gio().sizeIn(told) == 0);
    if (told) gio().release(told);
    gio().release(file);
    return isEmpty;
}

bool areOnOneMount(const fs::path& folder, const fs::path& other) {
    struct stat first = {}, second = {};
    return stat(folder.c_str(), &first) == 0 && stat(other.c_str(), &second) == 0 && first.st_dev == second.st_dev;
}

// A file is sent, too, before it is read, and reading tells whether the server has it. Only a direct read gets that
// far. There is nothing to read in an empty file, so that one is sent with a byte.
bool sendNow(int file, bool isEmpty) {
    char byte = 0;
    return (!isEmpty || pwrite(file, &byte, 1, 0) == 1) && fcntl(file, F_SETFL, fcntl(file, F_GETFL) | O_DIRECT) == 0 &&
           pread(file, &byte, 1, 0) == 1;
}

}  // namespace

// Asked for each file that is replaced. The path is known here, while a disk in a network would ask its server.
fs::path MountsAboveWebDav(const fs::path& folder) {
    std::error_code unknown;
    const std::string place = fs::canonical(folder.empty() ? "." : folder, unknown);
    const size_t mount = std::min(place.find("/dav:host="), place.find("/dav+sd:host="));
    struct statfs disk = {};
    const bool isMounted = mount != place.npos && statfs(place.c_str(), &disk) == 0 && disk.f_type == FUSE_SUPER_MAGIC;
    return isMounted ? fs::path(place.substr(0, mount)) : fs::path();
}

bool IsWebDavFolder(const fs::path& folder) {
    return !MountsAboveWebDav(folder).empty();
}

// An empty file has got a byte, and is emptied by its name.
bool SendToWebDav(int file, const fs::path& path, std::error_code& reason) {
    struct stat written = {};
    errno = 0;
    const bool isKnown = fstat(file, &written) == 0;
    const bool isEmpty = written.st_size == 0;
    const bool isSent =
        isKnown && sendNow(file, isEmpty) && (!isEmpty || (truncate(path.c_str(), 0) == 0 && isEmptyOnServer(path)));
    if (isSent) return true;
    reason = lastError();
    // The server has no such file: it did not take it.
    if (!reason || reason == std::errc::no_such_file_or_directory) reason = std::make_error_code(std::errc::io_error);
    return false;
}

int RenameInWebDav(const fs::path& from, const fs::path& to) {
    if (!gio().isComplete()) return renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE);
    const fs::path source = mountedPath(from), target = mountedPath(to);
    if (!areOnOneMount(source.parent_path(), target.parent_path())) {
        errno = EXDEV;
        return -1;
    }
    const bool staysInFolder = source.parent_path() == target.parent_path();
    GError* trouble = nullptr;
    GFile* const file = gio().fileOf(source.c_str());
    GFile* const wanted = gio().fileOf(target.c_str());
    if (staysInFolder) {
        GFile* const renamed = gio().setName(file, target.filename().c_str(), nullptr, &trouble);
        if (renamed) gio().release(renamed);
    } else {
        gio().copy(file, wanted, G_FILE_COPY_NOFOLLOW_SYMLINKS, nullptr, nullptr, nullptr, &trouble);
    }
    gio().release(file);
    gio().release(wanted);
    const int error = trouble ? errnoOf(trouble->code) : 0;
    if (trouble) gio().freeError(trouble);
    if (error == EISDIR) return rename(from.c_str(), to.c_str());  // the server copies no folders for GIO
    // The kernel keeps for a second what it knew of a name, and learns of this change only when it asks.
    struct statx now = {};
    statx(AT_FDCWD, to.c_str(), AT_SYMLINK_NOFOLLOW | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &now);
    errno = error;
    if (error != 0) return -1;
    return staysInFolder ? 0 : unlink(from.c_str());
}

// What the server does not have yet would be sent when the file is closed, and be there again.
int UnlinkInWebDav(int file, const fs::path& path) {
    if (!gio().isComplete() || !sendNow(file, true)) return unlink(path.c_str());
    GFile* const sent = gio().fileOf(mountedPath(path).c_str());
    const bool isGone = gio().remove(sent, nullptr, nullptr);
    gio().release(sent);
    return isGone ? 0 : -1;
}
