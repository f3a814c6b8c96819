#include "engine/formats/disc/disc_file.h"

#include <fcntl.h>

#include <cerrno>

#include "common/files/readable_length.h"
#include "engine/codecs/file_part.h"

bool DiscFile::open(const std::string& path, std::error_code& reason) {
    m_file.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!m_file) {
        reason = {errno, std::generic_category()};
        return false;
    }
    const std::optional<uint64_t> length = ReadableLength(m_file.get(), reason);
    m_total = length.value_or(0);
    return length.has_value();
}

bool DiscFile::read(uint64_t at, uint64_t length, std::string& bytes) const {
    bytes.clear();
    if (!holds(at, length)) return false;
    bytes.resize(length);
    return ReadAt(m_file.get(), at, bytes.data(), bytes.size());
}
