#include "engine/formats/disc/disc_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "engine/codecs/file_part.h"

bool DiscFile::open(const std::string& path, std::error_code& reason) {
    file.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    struct stat status {};
    if (!file || fstat(file.get(), &status) != 0) {
        reason = {errno, std::generic_category()};
        return false;
    }
    total = static_cast<uint64_t>(status.st_size);
    return true;
}

bool DiscFile::read(uint64_t at, uint64_t length, std::string& bytes) const {
    bytes.clear();
    if (!holds(at, length)) return false;
    bytes.resize(length);
    return ReadAt(file.get(), at, bytes.data(), bytes.size());
}
