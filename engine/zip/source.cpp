/*
 * Prepares one source for the archive: its kind, mode, size and times, then its contents.
 * ZipSourceFile::open settles these and comes first; read takes bytes from the descriptor that it
 * leaves, and isChanged later compares the file with the time taken then. Links have no
 * descriptor, only their target. DosTimes stands apart and turns file times into DOS ones through
 * a small cache.
 */
#include "engine/zip/source.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>

#include "common/base/last_error.h"
#include "common/files/open_below.h"
#include "engine/codecs/file_part.h"
#include "engine/frontend/read_source.h"

bool ZipSourceFile::takeFacts(int descriptor, const char* path, int flags, std::error_code& reason) {
    struct statx facts {};
    if (statx(descriptor, path, flags, STATX_BASIC_STATS | STATX_BTIME, &facts) != 0) {
        reason = lastError();
        return false;
    }
    mode = facts.stx_mode;
    size = facts.stx_size;
    written = FromStatxTime(facts.stx_mtime);
    lastRead = FromStatxTime(facts.stx_atime);
    created = BirthTimeOf(facts);
    return true;
}

bool ZipSourceFile::takeLink(const ZipSource& source, std::error_code& reason) {
    if (!takeFacts(AT_FDCWD, source.path.c_str(), AT_SYMLINK_NOFOLLOW, reason)) return false;
    char text[4097];
    const ssize_t length = readlink(source.path.c_str(), text, sizeof text);
    if (length < 0) {
        reason = lastError();
        return false;
    }
    target.assign(text, static_cast<size_t>(length));
    size = target.size();
    kind = Link;
    return true;
}

bool ZipSourceFile::open(const ZipSource& source, bool links, std::error_code& reason) {
    target.clear();
    if (source.kind == ArcName::NewFile || source.kind == ArcName::NewFolder) {
        const bool folder = source.kind == ArcName::NewFolder;
        kind = folder ? Folder : File;
        mode = folder ? S_IFDIR | 0755 : S_IFREG | 0644;
        size = 0;
        timespec now{};
        clock_gettime(CLOCK_REALTIME, &now);
        written = lastRead = created = FromUnixTime(now.tv_sec, now.tv_nsec);
        return true;
    }
    links |= source.isLink;
    if (links && source.followed != std::string::npos) {
        m_file = OpenFoundFile(source.path, source.followed, reason);
    } else {
        const int follow = links ? O_NOFOLLOW : 0;
        // O_NONBLOCK keeps a pipe without a writer from hanging the open. With O_NOFOLLOW a link
        // fails with ELOOP, which is recognised below.
        m_file.reset(::open(source.path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY | follow));
        if (!m_file) reason = lastError();
    }
    if (!m_file) {
        const bool isLink = reason == std::errc::too_many_symbolic_link_levels;
        // Without `links`, a missing file may be a link that leads nowhere; takeLink finds out. If
        // it fails too, `reason` keeps the error of the open, since its own goes into `none`.
        const bool mayBeLink = isLink || (!links && reason == std::errc::no_such_file_or_directory);
        std::error_code none;
        if (!mayBeLink || !takeLink(source, none)) return false;
        reason.clear();
        return true;
    }
    // Asks the descriptor, not the path, so that the facts belong to the file that will be read
    // even if the path is replaced meanwhile.
    if (!takeFacts(m_file.get(), "", AT_EMPTY_PATH, reason)) return false;
    kind = S_ISDIR(mode) ? Folder : File;
    if (kind == Folder) size = 0;
    if (S_ISDIR(mode) || S_ISREG(mode)) return true;
    reason = std::make_error_code(std::errc::not_supported);
    return false;
}

bool ZipSourceFile::read(uint64_t at, char* buffer, size_t room, size_t& got, std::error_code& reason) const {
    got = 0;
    while (m_file && got < room) {
        const ptrdiff_t count = ReadSource(m_run, m_file.get(), at + got, buffer + got, room - got);
        if (count < 0) {
            reason = lastError();
            return false;
        }
        got += static_cast<size_t>(count);
        // Files that the system makes up say 0, and only their end shows where they end.
        if (count == 0 || (size && at + got >= size)) break;
    }
    return true;
}

bool ZipSourceFile::isChanged(uint64_t stored) const {
    return m_file && (IsChanged(m_file.get(), stored, written) || IsHalfWritten(m_run, m_file.get()));
}

uint32_t DosTimes::of(FileTime time) {
    // Every zone differs from the world's time by whole quarters of an hour.
    constexpr int64_t second = 1'000'000'000, quarterLength = 15 * 60;
    constexpr int64_t first = 315'619'200, last = 4'354'732'800;  // 1980 to 2107, a day off the limits
    const int64_t seconds = time / second, number = seconds / quarterLength;
    if (seconds < first || seconds > last) return ToDosTime(time);
    Quarter& quarter = m_quarters[static_cast<size_t>(number) % m_quarters.size()];
    // Quarters 256 apart, or 64 hours, share a slot, so the number tells whether it holds this
    // one. The -1 of a fresh slot never matches, as the range check lets no negative number
    // through.
    if (quarter.number != number) quarter = {number, ToDosTime(number * quarterLength * second)};
    const auto rest = static_cast<uint32_t>(seconds % quarterLength);
    // A quarter begins at minute 0, 15, 30 or 45, so up to 14 more cannot overflow the minutes.
    // 754 seconds into it are 12 minutes and 34 seconds: (12 << 5) + 17 = 401, as DOS counts
    // seconds in twos.
    return quarter.start + ((rest / 60) << 5) + rest % 60 / 2;
}
