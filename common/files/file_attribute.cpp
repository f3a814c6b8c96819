#include "common/files/file_attribute.h"

#include <sys/stat.h>
#include <sys/xattr.h>

#include <cerrno>

bool SetFileAttribute(int file, const char* name, std::string_view value) {
    const auto set = [&] { return fsetxattr(file, name, value.data(), value.size(), 0) == 0; };
    if (set()) return true;
    struct stat status = {};
    if (errno != EACCES || fstat(file, &status) != 0 || status.st_mode & S_IWUSR) return false;
    if (fchmod(file, (status.st_mode & 07777) | S_IWUSR) != 0) return false;
    const bool isSet = set();
    fchmod(file, status.st_mode & 07777);
    return isSet;
}
