/*
 * Joins the files of a split archive into one run of bytes. `m_files` and `m_ends` go in parallel,
 * each end being the joined offset just behind that file, so a read can search for its file.
 * `open` comes first and leaves one file; `openPieces` appends behind it, while `openOthers` puts
 * volumes in front and keeps the opened one at the back, where `file` and `size` look.
 */
#include "engine/zip/volumes.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <filesystem>
#include <utility>

#include "common/archives/numbered_files.h"
#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/text/names.h"
#include "engine/codecs/file_part.h"

namespace {

constexpr uint64_t unknownSize = uint64_t{1} << 32;  // of a missing volume; no other can be larger
constexpr size_t mostOpen = 200;  // pieces; a program may have some thousand files open, and has others

// O_NONBLOCK keeps the open from waiting on a pipe without a writer; the check for a regular file
// then refuses it. `size` is set on success alone.
Descriptor openFile(const std::string& path, uint64_t& size, std::error_code& reason) {
    struct stat status {};
    Descriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file || fstat(file.get(), &status) != 0) {
        reason = {errno, std::generic_category()};
        return {};
    }
    if (!S_ISREG(status.st_mode)) {
        reason = std::make_error_code(std::errc::invalid_argument);
        return {};
    }
    size = static_cast<uint64_t>(status.st_size);
    return file;
}

}  // namespace

bool ZipVolumes::open(const std::string& archive, std::error_code& reason) {
    uint64_t size = 0;
    Descriptor file = openFile(archive, size, reason);
    m_path = archive;
    m_files.clear();
    m_ends = {size};
    m_files.push_back(std::move(file));
    m_missingPiece.clear();
    m_missingVolume.clear();
    return static_cast<bool>(m_files.back());
}

void ZipVolumes::close() {
    for (Descriptor& file : m_files) file.reset();
}

void ZipVolumes::openPieces() {
    // Ends at the first name that does not open, which becomes the next piece. As that stays set,
    // a second call adds nothing.
    for (size_t number = 2; m_path.ends_with(".001") && m_missingPiece.empty(); ++number) {
        const std::string piece = SplitPiecePath(m_path, number);
        std::error_code noMore;
        uint64_t size = 0;
        Descriptor next = openFile(piece, size, noMore);
        if (!next) {
            m_missingPiece = piece;
        } else {
            // Measured but closed again; `readUpTo` opens such a piece anew for each read.
            if (number > mostOpen) next.reset();
            m_files.push_back(std::move(next));
            m_ends.push_back(m_ends.back() + size);
        }
    }
}

bool ZipVolumes::openOthers(uint32_t count, const Ask& ask) {
    std::vector<Descriptor> opened;
    std::vector<uint64_t> sizes;
    const std::string stem = std::filesystem::path(m_path).replace_extension();
    for (uint32_t volume = 1; volume <= count; ++volume) {
        const std::string number = (volume < 10 ? "0" : "") + std::to_string(volume);
        std::error_code reason;
        uint64_t size = 0;
        Descriptor file;
        for (const std::string& name : {stem + ".z" + number, stem + ".Z" + number, m_path + ".z" + number}) {
            if (!file) file = openFile(name, size, reason);
        }
        // Asks until a file opens or the answer is nothing. Once one volume is given up, later
        // ones are not asked for.
        while (!file && ask && m_missingVolume.empty()) {
            const std::optional<std::string> other = ask(stem + ".z" + number);
            if (!other) break;
            file = openFile(*other, size, reason);
        }
        if (!file && !ask) return false;
        if (!file && m_missingVolume.empty()) m_missingVolume = stem + ".z" + number;
        if (!file) size = unknownSize;
        opened.push_back(std::move(file));
        sizes.push_back(size);
    }
    opened.push_back(std::move(m_files.back()));
    sizes.push_back(m_ends.back());
    uint64_t end = 0;
    // Turns sizes into ends: 100, 100, 40 become 100, 200, 240.
    for (uint64_t& size : sizes) size = end += size;
    m_files = std::move(opened);
    m_ends = std::move(sizes);
    return true;
}

void ZipVolumes::openFound() {
    const std::string stem = std::filesystem::path(m_path).replace_extension(), kind = m_path.substr(stem.size());
    const bool lacksLast = kind == ".z01" || kind == ".Z01";
    if (!lacksLast && !EqualNoCase(kind, ".zip")) return;
    const auto pathOf = [&](uint32_t volume) {
        const std::string number = (volume < 10 ? "0" : "") + std::to_string(volume);
        return IsThere(stem + ".Z" + number) ? stem + ".Z" + number : stem + ".z" + number;
    };
    uint32_t others = 0;
    while (IsThere(pathOf(others + 1))) ++others;
    if (others == 0) return;
    std::error_code ignored;
    if (IsZipOfItsOwn(pathOf(lacksLast ? 2 : 1))) return;  // former backups may be numbered like volumes
    // The last volume is no larger than the first. Others are left of an older archive with that name.
    if (!lacksLast && size() > std::filesystem::file_size(pathOf(1), ignored)) return;
    // With .z01 to .z03 this opens .z03 and leaves 2 for `openOthers`. The missing name is set
    // afterwards because `open` clears it.
    if (lacksLast && open(pathOf(others--), ignored)) m_missingPiece = stem + (kind[1] == 'z' ? ".zip" : ".ZIP");
    openOthers(others, nullptr);
}

size_t ZipVolumes::readUpTo(uint64_t at, char* buffer, size_t length) const {
    if (m_files.size() == 1) return ReadUpTo(file(), at, buffer, length);
    size_t done = 0;
    // The first end greater than `at` belongs to the file holding that byte: with ends 100, 200,
    // 240, offset 100 is the start of the second file.
    for (auto volume = static_cast<size_t>(std::ranges::upper_bound(m_ends, at) - m_ends.begin());
         done < length && volume < m_files.size(); ++volume) {
        const uint64_t start = volume ? m_ends[volume - 1] : 0;
        const size_t part = std::min<uint64_t>(length - done, m_ends[volume] - (at + done));
        Descriptor again;
        // An empty descriptor is a piece closed to save descriptors, unless a volume is missing;
        // then there is nothing to reopen.
        if (!m_files[volume] && m_missingVolume.empty())
            again.reset(::open(SplitPiecePath(m_path, volume + 1).c_str(), O_RDONLY | O_CLOEXEC));
        const Descriptor& from = again ? again : m_files[volume];
        const size_t got = from ? ReadUpTo(from.get(), at + done - start, buffer + done, part) : 0;
        done += got;
        // Going on after a short read would leave a gap in the buffer.
        if (got < part) break;
    }
    return done;
}

bool ZipVolumes::readAt(uint64_t at, char* buffer, size_t length) const {
    return readUpTo(at, buffer, length) == length;
}
