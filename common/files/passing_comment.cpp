/*
 * Keeps a comment in an extended attribute of the file, and reads it from the path itself, not
 * through a link.
 */
#include "common/files/passing_comment.h"

#include <sys/xattr.h>

#include "common/files/file_attribute.h"

static constexpr const char* attribute = "user.kavoro.comment";

void PutPassingComment(int file, const std::string& comment) {
    SetFileAttribute(file, attribute, comment);
}

std::string PassingComment(const std::string& path) {
    const ssize_t length = lgetxattr(path.c_str(), attribute, nullptr, 0);
    if (length <= 0) return {};
    std::string comment(static_cast<size_t>(length), 0);
    // A comment that changed length between the two calls counts as none.
    return lgetxattr(path.c_str(), attribute, comment.data(), comment.size()) == length ? comment : std::string();
}
