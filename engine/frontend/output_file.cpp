#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "common/files/safe_file.h"
#include "engine/frontend/disk_places.h"
#include "engine/frontend/extraction.h"

OutputFile::~OutputFile() {
    if (!file) return;
    if (!partName.empty()) {
        if (!isNameless) unlinkat(folder->get(), partName.c_str(), 0);
        return;
    }
    // Somebody else may have taken the name meanwhile.
    struct stat own {};
    struct stat there {};
    if (fstat(file.get(), &own) == 0 && fstatat(folder->get(), name.c_str(), &there, AT_SYMLINK_NOFOLLOW) == 0 &&
        own.st_ino == there.st_ino && own.st_dev == there.st_dev) {
        unlinkat(folder->get(), name.c_str(), 0);
    }
}

bool OutputFile::write(std::string_view bytes, std::error_code& reason) {
    if (reader) {
        reader->write(bytes);
    } else if (!WriteAll(file.get(), bytes, reason)) {
        if (isDiskFull(reason)) extraction->report(path, reason);
        return false;
    }
    written += bytes.size();
    return true;
}

bool OutputFile::hole(uint64_t length, std::error_code& reason) {
    const auto end = static_cast<off_t>(written + length);
    if (reader && end >= 0) {
        reader->hole(length);
    } else if (end < 0 || ftruncate(file.get(), end) != 0 || lseek(file.get(), end, SEEK_SET) != end) {
        reason = end < 0 ? std::make_error_code(std::errc::file_too_large) : lastError();
        return false;
    }
    written += length;
    return true;
}

bool OutputFile::keep(std::error_code& reason) {
    if (reader) {
        reader->complete();
        extraction->run.count(false, written);
        return true;
    }
    if (!extraction->isGenuine(*this)) return false;
    extraction->origin.put(file.get());
    if (item.writeTime != NoTime) {
        const timespec times[2] = {ToTimespec(NoTime), ToTimespec(item.writeTime)};
        futimens(file.get(), times);  // a time that the disk cannot keep is no reason to lose the file
    }
    if (item.comesAgain) return extraction->wait(*this, reason);
    if (!partName.empty() && !extraction->moveIntoPlace(*this)) {
        reason = lastError();
        return false;
    }
    partName.clear();
    if (::close(file.release()) != 0 && errno != EINTR) {  // some disks tell only now that they are full
        reason = lastError();
        unlinkat(folder->get(), name.c_str(), 0);
        return false;
    }
    extraction->arrived(item, planned, path, written);
    return true;
}
