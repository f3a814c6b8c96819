/*
 * Sets extended attributes through open descriptors and copies them from one file to another.
 * Copying hands each value to the setter, so a read-only target is made writable for a moment
 * there too.
 */
#include "common/files/file_attribute.h"

#include <sys/stat.h>
#include <sys/xattr.h>

#include <algorithm>
#include <cerrno>
#include <vector>

bool SetFileAttribute(int file, const char* name, std::string_view value) {
    const auto set = [&] { return fsetxattr(file, name, value.data(), value.size(), 0) == 0; };
    if (set()) return true;
    struct stat status = {};
    // A second try makes sense only when the owner's write bit is what is missing.
    if (errno != EACCES || fstat(file, &status) != 0 || status.st_mode & S_IWUSR) return false;
    if (fchmod(file, (status.st_mode & 07777) | S_IWUSR) != 0) return false;
    const bool isSet = set();
    // The old mode returns even when the second try failed: 0444, 0644, then 0444 again.
    fchmod(file, status.st_mode & 07777);
    return isSet;
}

void CopyAttributes(int from, int to, std::string_view begin) {
    // The list holds names one behind the other, each ending in a zero byte.
    std::vector<char> names(flistxattr(from, nullptr, 0) > 0 ? 65536 : 0);
    const ssize_t length = names.empty() ? 0 : flistxattr(from, names.data(), names.size());
    for (const char* name = names.data(); name < names.data() + std::max<ssize_t>(length, 0);
         name += std::string_view(name).size() + 1) {
        if (!std::string_view(name).starts_with(begin)) continue;
        std::vector<char> value(65536);
        const ssize_t size = fgetxattr(from, name, value.data(), value.size());
        if (size >= 0) SetFileAttribute(to, name, {value.data(), static_cast<size_t>(size)});
    }
}
