#pragma once

#include <fcntl.h>
#include <sys/stat.h>

#include <string>

#include "common/base/descriptor.h"
#include "common/files/file_stamp.h"

// fileStamp() of a file that another machine may have changed a moment ago. A share asks its server when a file is
// opened, and the kernel asks the share when it is told to; otherwise both give what they knew seconds before.
inline FileStamp FreshFileStamp(const std::string& path) {
    const Descriptor file(open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    struct statx ignored {};
    if (file) statx(file.get(), "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &ignored);
    return fileStamp(path);
}

// Whether nobody has written to the file since `then`, a fresh stamp, was taken.
bool IsFileUnchanged(const std::string& path, const FileStamp& then);
