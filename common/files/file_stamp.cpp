/*
 * Turns what stat tells of a file into the values by which two states of it are compared.
 */
#include "common/files/file_stamp.h"

FileStamp StampOf(const struct stat& status) {
    return {status.st_dev, status.st_ino, static_cast<uint64_t>(status.st_size), WriteTimeOf(status)};
}

FileStamp fileStamp(const std::string& path) {
    struct stat status {};
    return ::stat(path.c_str(), &status) == 0 ? StampOf(status) : FileStamp{};
}
