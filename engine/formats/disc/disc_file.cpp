#include "engine/formats/disc/disc_file.h"

#include <fcntl.h>
#include <linux/cdrom.h>
#include <sys/ioctl.h>

#include <cerrno>

#include "common/files/readable_length.h"
#include "engine/codecs/file_part.h"

namespace {

// Only the drive knows.
uint64_t lastSession(int descriptor) {
    cdrom_multisession last{};
    last.addr_format = CDROM_LBA;
    const bool isKnown = ioctl(descriptor, CDROMMULTISESSION, &last) == 0 && last.xa_flag && last.addr.lba > 0;
    return isKnown ? static_cast<uint64_t>(last.addr.lba) : 0;
}

}  // namespace

bool DiscFile::open(const std::string& path, std::error_code& reason, std::optional<uint64_t> session) {
    m_file.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!m_file) {
        reason = {errno, std::generic_category()};
        return false;
    }
    const std::optional<uint64_t> length = ReadableLength(m_file.get(), reason);
    m_total = length.value_or(0);
    m_session = session ? *session : lastSession(m_file.get());
    return length.has_value();
}

bool DiscFile::read(uint64_t at, uint64_t length, std::string& bytes) const {
    bytes.clear();
    if (!holds(at, length)) return false;
    bytes.resize(length);
    return ReadAt(m_file.get(), at, bytes.data(), bytes.size());
}
