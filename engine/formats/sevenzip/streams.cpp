/*
 * Presents files, text and output files as the seekable streams that the 7-Zip code reads and
 * writes. FileReader lines up the volumes of a split archive as one range of bytes: the first is
 * added on opening, addVolumes appends the rest, and Read finds the part that holds the current
 * place. After a disk error it may hand out zeros for a growing gap instead of failing, while a
 * reader with an outcome records the trouble there and acts as if at its end. Positions that
 * callers see count from m_begin, not from the start of the file.
 */
#include "engine/formats/sevenzip/streams.h"

#include <fcntl.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/volumes.h"
#include "common/files/folders.h"
#include "common/files/readable_length.h"
#include "engine/frontend/disk_places.h"

namespace sz {

// A failed seek gives an empty string, and an error or the end midway gives the bytes read so far,
// so callers must check the size.
std::string BytesAt(InStream& stream, uint64_t place, size_t length) {
    std::string bytes(length, 0);
    size_t done = 0;
    uint32_t got = 0;
    if (stream.Seek(static_cast<int64_t>(place), SEEK_SET, nullptr) != Ok) length = 0;
    for (; done < length; done += got) {
        if (stream.Read(bytes.data() + done, static_cast<uint32_t>(length - done), &got) != Ok || got == 0) break;
    }
    bytes.resize(done);
    return bytes;
}

bool FileReader::add(const std::string& path, std::error_code& reason) {
    // O_NONBLOCK keeps the open from hanging on a pipe that nobody writes to.
    Descriptor file(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    if (!file) {
        reason = lastError();
        return false;
    }
    return add(path, std::move(file), reason);
}

bool FileReader::add(const std::string& path, Descriptor file, std::error_code& reason) {
    const std::optional<uint64_t> length = ReadableLength(file.get(), reason);
    if (!length) return false;
    constexpr size_t mostOpen = 500;  // of the 1024 that a program usually may have
    // Later parts keep only their path, and fileOf opens them again when they are read. The first
    // part always keeps its descriptor, so the empty path that of() passes is never opened.
    if (m_parts.size() >= mostOpen) file.reset();
    // Parts adjoin without holes: lengths 100 and 50 give 0 to 100 and 100 to 150, so place 120 is
    // byte 20 of the second.
    const uint64_t end = m_whole + *length;
    m_parts.push_back({path, std::move(file), m_whole, end});
    m_whole = end;
    return true;
}

Ref<FileReader> FileReader::open(const std::string& path, std::error_code& reason, uint64_t begin) {
    auto reader = make<FileReader>(begin);
    if (!reader->add(path, reason)) return {};
    return reader;
}

Ref<FileReader> FileReader::of(Descriptor file, std::error_code& reason) {
    auto reader = make<FileReader>(0);
    if (!reader->add({}, std::move(file), reason)) return {};
    return reader;
}

void FileReader::close() {
    m_parts.clear();
    m_other.reset();
    m_whole = 0;
}

// The first volume must have been added already. Returns the path of the first piece that could
// not be added, so with pieces 1 to 3 present that of piece 4, or nothing if the name or the check
// below rules out a split archive.
std::string FileReader::addVolumes(const std::string& first) {
    if (!first.ends_with(".001")) return {};
    const bool areApart = IsThere(SplitPiecePath(first, 2)) && !hasMoreParts(first);  // archives of their own
    if (areApart) return {};
    std::error_code noMore;
    for (size_t next = 2;; ++next) {
        const std::string volume = SplitPiecePath(first, next);
        if (!add(volume, noMore)) return volume;
    }
}

int FileReader::fileOf(const Part& part) {
    if (part.file) return part.file.get();
    // One descriptor serves all parts beyond the limit, so moving to another such part closes the
    // last one.
    if (m_otherStart != part.start) m_other.reset(::open(part.path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC));
    m_otherStart = part.start;
    return m_other.get();
}

// A bad place, or a share that does not answer, can take many seconds at each try. So what is given up doubles as long
// as there is nothing but loss.
bool FileReader::mayGoOnBehind(uint64_t place, const Part& part) {
    constexpr uint64_t mostLost = 4096 * DiskPage;  // of a disk that has gone nothing is to be had
    if (!m_readsOn || m_failure != std::errc::io_error || m_lost >= mostLost) return false;
    // A failure right at the end of the last gap extends it; one anywhere else starts a new gap,
    // and the doubling begins again.
    if (place != m_gapEnd) m_gapStart = place;
    const uint64_t toNextPage = DiskPage - (place - part.start) % DiskPage;
    // With failures from the start of a part on, the steps are 1, 1, 2, 4 and 8 pages. A gap stops
    // at the end of its part, since the next volume may be readable.
    m_gapEnd = std::min(place + std::max(toNextPage, place - m_gapStart), part.end);
    m_lost += m_gapEnd - place;
    return true;
}

void FileReader::noteRead(bool isEnd) {
    constexpr uint64_t largeFile = 1 << 20;  // a small one is read at once
    m_outcome->bytes = std::max(m_outcome->bytes, m_at);
    if (isEnd && m_outcome->bytes > largeFile)
        m_outcome->isChanged |= IsChanged(m_parts[0].file.get(), m_begun.size, m_begun.writeTime);
    // The callback is taken out before it runs, so further reads at the end do not call it again.
    if (isEnd && m_atEnd) std::exchange(m_atEnd, {})();
}

Result FileReader::Read(void* data, uint32_t size, uint32_t* processed) {
    if (processed) *processed = 0;
    const uint64_t place = m_begin + m_at;
    // Parts are in order, so the first that ends behind the place holds it; empty ones are passed
    // over.
    const auto part = std::find_if(m_parts.begin(), m_parts.end(), [&](const Part& p) { return place < p.end; });
    if (part == m_parts.end() || size == 0 || (m_outcome && m_outcome->trouble)) return Ok;
    const uint64_t room = std::min<uint64_t>(size, part->end - place);
    // Places inside the gap are answered with zeros without touching the disk again.
    const bool isGivenUp = m_gapStart <= place && place < m_gapEnd;
    const auto read = m_outcome ? ReadBeforeEnd : ReadSome;  // a file that is packed must not end too early unnoticed
    ptrdiff_t got = isGivenUp ? 0 : read(fileOf(*part), place - part->start, static_cast<char*>(data), room);
    if (got < 0) {
        m_failure = lastError();
        if (m_outcome) m_outcome->trouble = m_failure;
        // Looks like the end to the caller, who has to look at the outcome to tell the two apart.
        if (m_outcome) return Ok;
        if (!mayGoOnBehind(place, *part)) return Failed;
    }
    if (got < 0 || isGivenUp) {
        got = static_cast<ptrdiff_t>(std::min(room, m_gapEnd - place));
        std::fill_n(static_cast<char*>(data), got, '\0');
    }
    m_at += static_cast<uint64_t>(got);
    if (m_outcome) noteRead(got == 0 || place + static_cast<uint64_t>(got) == m_whole);
    if (processed) *processed = static_cast<uint32_t>(got);
    return Ok;
}

Result FileReader::Seek(int64_t offset, uint32_t origin, uint64_t* position) {
    // The inner minimum keeps the length at 0, instead of wrapping round, when m_begin lies behind
    // the end.
    return seek(offset, origin, m_whole - std::min(m_begin, m_whole), m_at, position);
}

Result FileReader::GetSize(uint64_t* size) {
    *size = m_whole - std::min(m_begin, m_whole);
    return Ok;
}

// Moves the stream's own position. Unlike BytesAt, it drops what it has read if a later read
// fails.
std::string FileReader::bytesAt(uint64_t place, size_t length) {
    std::string bytes(length, 0);
    size_t done = 0;
    uint32_t got = 0;
    if (Seek(static_cast<int64_t>(place), SEEK_SET, nullptr) != Ok) return {};
    do {  // one call reads no further than to the end of a volume
        if (Read(bytes.data() + done, static_cast<uint32_t>(length - done), &got) != Ok) return {};
        done += got;
    } while (got > 0 && done < length);
    bytes.resize(done);
    return bytes;
}

bool FileReader::hasOnlyZerosFrom(uint64_t place) {
    constexpr size_t piece = 64 * 1024;
    for (std::string bytes; !(bytes = bytesAt(place, piece)).empty(); place += bytes.size()) {
        if (bytes.find_first_not_of('\0') != bytes.npos) return false;
    }
    return true;
}

Result TextReader::Read(void* data, uint32_t size, uint32_t* processed) {
    // copy throws if it starts behind the end of the text, so the position is tested first.
    const size_t count = m_at < m_text.size() ? m_text.copy(static_cast<char*>(data), size, m_at) : 0;
    m_at += count;
    if (processed) *processed = static_cast<uint32_t>(count);
    return Ok;
}

Result TextReader::Seek(int64_t offset, uint32_t origin, uint64_t* position) {
    return seek(offset, origin, m_text.size(), m_at, position);
}

Result TextReader::GetSize(uint64_t* size) {
    *size = m_text.size();
    return Ok;
}

Result FileWriter::Write(const void* data, uint32_t size, uint32_t* processed) {
    uint32_t done = 0;
    while (done < size) {
        const ssize_t count =
            pwrite(m_file, static_cast<const char*>(data) + done, size - done, static_cast<off_t>(m_begin + m_at));
        // A signal came before anything was written, so the same bytes are tried again.
        if (count < 0 && errno == EINTR) continue;
        if (count <= 0) {
            m_reason = lastError();
            return Failed;
        }
        done += static_cast<uint32_t>(count);
        m_at += static_cast<uint64_t>(count);
    }
    // Writing over earlier bytes leaves the end alone: after 100 bytes, going back to 0 and
    // writing 32 keeps it at 100.
    m_end = std::max(m_end, m_at);
    if (processed) *processed = done;
    return Ok;
}

Result FileWriter::Seek(int64_t offset, uint32_t origin, uint64_t* position) {
    return seek(offset, origin, m_end, m_at, position);
}

Result FileWriter::SetSize(uint64_t size) {
    // The size counts from m_begin: with m_begin 1000, size 50 makes the file 1050 bytes long. The
    // position stays where it was.
    if (ftruncate(m_file, static_cast<off_t>(m_begin + size)) != 0) {
        m_reason = lastError();
        return Failed;
    }
    m_end = size;
    return Ok;
}

}  // namespace sz
