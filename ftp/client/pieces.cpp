#include "ftp/client/pieces.h"

#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <limits>

// A disk that does not even tell the size may have more: no end that it tells of counts.
static off_t sizeOf(int file) {
    struct stat status = {};
    return fstat(file, &status) == 0 ? status.st_size : std::numeric_limits<off_t>::max();
}

SiteError LastLocalError() {
    return LocalError({errno, std::generic_category()});
}

Pieces::Pieces(int file) : m_file(file), m_size(sizeOf(file)) {}

std::optional<std::string_view> Pieces::next() {
    constexpr size_t size = 1 << 18;
    if (!m_room) m_room = std::make_unique_for_overwrite<char[]>(size);
    const ssize_t count = pread(m_file, m_room.get(), size, m_place);
    if (count < 0) {
        error = LastLocalError();
        return std::nullopt;
    }
    // One that was cut short meanwhile ends where it says.
    if (count == 0 && m_place < m_size && m_place < sizeOf(m_file)) {
        error = LocalError(std::make_error_code(std::errc::io_error));
        return std::nullopt;
    }
    m_place += count;
    return std::string_view(m_room.get(), static_cast<size_t>(count));
}

// The whole file is looked at: UTF-16 and many documents begin like plain text.
bool IsText(int file) {
    Pieces pieces(file);
    while (true) {
        const std::optional<std::string_view> piece = pieces.next();
        if (!piece || piece->find('\0') != piece->npos) return false;
        if (piece->empty()) return true;
        if (piece->starts_with("\xFF\xFE") || piece->starts_with("\xFE\xFF")) return false;
    }
}
