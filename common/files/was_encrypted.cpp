/*
 * Keeps one mark on a file as an extended attribute, written through an open descriptor and later
 * looked up by path.
 */
#include "common/files/was_encrypted.h"

#include <fcntl.h>
#include <sys/xattr.h>

#include "common/base/descriptor.h"
#include "common/files/file_attribute.h"

constexpr const char* attributeName = "user.kavoro.was-encrypted";

void NoteWasEncrypted(const std::filesystem::path& file) {
    const Descriptor opened(open(file.c_str(), O_RDONLY | O_CLOEXEC));
    if (opened) SetFileAttribute(opened.get(), attributeName, "1");
}

bool WasEncrypted(const std::filesystem::path& file) {
    // With a size of 0 getxattr tells just the value's length: 1 after a note, -1 without the
    // attribute.
    return getxattr(file.c_str(), attributeName, nullptr, 0) > 0;
}
