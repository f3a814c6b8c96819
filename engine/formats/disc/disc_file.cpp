/*
 * Reads a disc image or a drive through places that count from the disc's first sector. open()
 * must come first: it finds where the disc begins in the file and which session to read, and the
 * other methods all rely on these offsets.
 */
#include "engine/formats/disc/disc_file.h"

#include <fcntl.h>
#include <linux/cdrom.h>
#include <sys/ioctl.h>

#include <algorithm>
#include <cerrno>

#include "common/files/readable_length.h"
#include "engine/codecs/file_part.h"
#include "engine/formats/disc/sessions.h"

namespace {

// Nothing when this is no drive.
std::optional<uint64_t> lastSessionInDrive(int descriptor) {
    cdrom_multisession last{};
    last.addr_format = CDROM_LBA;
    if (ioctl(descriptor, CDROMMULTISESSION, &last) != 0) return std::nullopt;
    // The sector is valid only when the flag is set. Otherwise the disc counts as having one
    // session, which begins at 0.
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
    if (session) {
        m_session = *session;
    } else {
        // The first session must be set before the last is searched for, since holds() uses it as
        // the lower limit.
        m_session = m_firstSession = FindFirstSector(*this);
        // If a copy begins with sector 1000, the offset falls by 2048000 and wraps around below
        // zero. Adding a place of at least 2048000 wraps it back into the file, and the total
        // grows by as much.
        m_begin -= m_firstSession * SectorSize;
        m_total += m_firstSession * SectorSize;
        m_session = FindLastSession(*this);
    }
    return length.has_value();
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
    // Number 15 is sector 31 and may be all zeros; from number 16, sector 32, on, an empty or
    // unreadable sector ends the descriptors.
    return first + number < lastLost || sector.find_first_not_of('\0') != sector.npos;
}
