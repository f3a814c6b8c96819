#include "engine/formats/disc/disc_file.h"

#include <fcntl.h>
#include <linux/cdrom.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/placed_bytes.h"
#include "common/files/readable_length.h"
#include "engine/codecs/file_part.h"

namespace {

// A drive knows.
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
    if (!session && m_session == 0) m_session = lastSessionOfImage();
    return length.has_value();
}

// A copy of a whole disc has its sessions one behind another, with a gap that depends on the kind of disc. On a CD the
// next one may begin with any sector. Their places count from the disc's beginning; those of another image that only
// stands there do not.
uint64_t DiscFile::lastSessionOfImage() const {
    constexpr uint64_t step = 16, descriptor = 16, widestGapOfCd = 12'000, widestGap = 1 << 16;
    constexpr size_t lengthAt = 80, topFolderAt = 158;
    uint64_t last = 0, end = 0, at = 0;
    std::string bytes;
    while (at <= end + widestGap && read((at + descriptor) * SectorSize, SectorSize, bytes)) {
        const Bytes volume(bytes);
        if (volume.has(0, "\1CD001") && volume.u32(topFolderAt) >= at) {
            last = at;
            const uint64_t length = volume.u32(lengthAt);  // for some writers this is where it ends
            end = std::max(length > at ? length : at + length, at + 1);
            at = end;
        } else if (at == 0) {
            break;
        } else {
            at = at < end + widestGapOfCd ? at + 1 : (at / step + 1) * step;
        }
    }
    return last;
}

bool DiscFile::read(uint64_t at, uint64_t length, std::string& bytes) const {
    bytes.clear();
    if (!holds(at, length)) return false;
    bytes.resize(length);
    return ReadAt(m_file.get(), at, bytes.data(), bytes.size());
}
