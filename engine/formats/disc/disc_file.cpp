#include "engine/formats/disc/disc_file.h"

#include <fcntl.h>
#include <linux/cdrom.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/placed_bytes.h"
#include "common/files/readable_length.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/disc/udf.h"

namespace {

// Nothing when this is no drive.
std::optional<uint64_t> lastSessionInDrive(int descriptor) {
    cdrom_multisession last{};
    last.addr_format = CDROM_LBA;
    if (ioctl(descriptor, CDROMMULTISESSION, &last) != 0) return std::nullopt;
    return last.xa_flag && last.addr.lba > 0 ? static_cast<uint64_t>(last.addr.lba) : 0;
}

}  // namespace

bool DiscFile::open(const std::string& path, std::error_code& reason, std::optional<uint64_t> session, uint64_t begin) {
    m_file.reset(::open(path.c_str(), O_RDONLY | O_CLOEXEC));
    if (!m_file) {
        reason = {errno, std::generic_category()};
        return false;
    }
    const std::optional<uint64_t> length = ReadableLength(m_file.get(), reason);
    m_begin = std::min(begin, length.value_or(0));
    m_total = length.value_or(0) - m_begin;
    if (!session) session = lastSessionInDrive(m_file.get());
    m_session = session ? *session : lastSessionOfImage();
    return length.has_value();
}

// A copy of a whole disc has its sessions one behind another, with a gap that depends on the kind of disc. On a CD the
// next one may begin with any sector. Their places count from the disc's beginning; those of another image that only
// stands there do not. With UDF the first descriptors may speak of a small part of the session, and the search through
// the rest would take long.
uint64_t DiscFile::lastSessionOfImage() const {
    constexpr uint64_t step = 16, descriptor = 16, widestGapOfCd = 12'000, widestGap = 1 << 16;
    constexpr size_t lengthAt = 80, topFolderAt = 158;
    const uint64_t udfEnd = IsUdf(*this) ? UdfEnd(*this) : 1;
    if (udfEnd == 0) return 0;
    uint64_t last = 0, end = 0, at = 0;
    std::string bytes;
    while (at <= end + widestGap && read((at + descriptor) * SectorSize, SectorSize, bytes)) {
        const Bytes volume(bytes);
        if (volume.has(0, "\1CD001") && volume.u32(topFolderAt) >= at) {
            last = at;
            const uint64_t length = volume.u32(lengthAt);  // for some writers this is where it ends
            end = std::max({length > at ? length : at + length, at + 1, udfEnd});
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
    return ReadAt(m_file.get(), m_begin + at, bytes.data(), bytes.size());
}

bool DiscFile::readDescriptor(uint64_t number, std::string& sector) const {
    constexpr uint64_t first = 16, end = 80, lastLost = 32;  // files may begin behind that, and hold other images
    const uint64_t at = (m_session + first + number) * SectorSize;
    if (first + number >= end || !holds(at, SectorSize)) return false;
    if (!read(at, SectorSize, sector)) sector.assign(SectorSize, '\0');
    return first + number < lastLost || sector.find_first_not_of('\0') != sector.npos;
}
