/*
 * Hands out the bytes of an archive as views into the current piece, which comes from a file or
 * from a decoder. some() fetches a new piece with more() only when the last is used up, so a view
 * must not be kept beyond that. skip() first drops what is in memory and then lets jump() pass
 * over the rest unread where it can. m_at counts what was handed out or skipped, while m_next, in
 * the file, is where the next read begins.
 */
#include "engine/formats/tar/tar_stream.h"

#include <algorithm>

#include "engine/codecs/file_part.h"
#include "engine/formats/tar/tar_header.h"

std::string_view TarStream::ahead() {
    if (m_rest.empty()) m_rest = more();
    return m_rest;
}

std::string_view TarStream::some(uint64_t most) {
    // ahead() comes first and may fetch a piece, so the size is that of the new one. The part can
    // be shorter than asked for, as two pieces are never joined.
    const std::string_view part = ahead().substr(0, std::min<uint64_t>(most, m_rest.size()));
    m_rest.remove_prefix(part.size());
    m_at += part.size();
    return part;
}

std::string_view TarStream::block() {
    return some(TarBlockSize);
}

bool TarStream::skip(uint64_t length) {
    const uint64_t here = std::min<uint64_t>(length, m_rest.size());
    m_rest.remove_prefix(here);
    length -= here;
    m_at += here;
    // Any length still left means that m_rest is empty, so the jump begins right behind the bytes
    // in memory.
    const uint64_t unread = jump(length);
    m_at += unread;
    length -= unread;
    while (length) {
        const std::string_view part = some(length);
        if (part.empty()) return false;
        length -= part.size();
    }
    return true;
}

namespace {

constexpr size_t least = 4 * 1024, mostAtOnce = 1024 * 1024;
constexpr size_t recordSize = 20 * TarBlockSize;

// How much of its record stands behind a place; 0 when that cannot repeat an earlier one.
size_t restOfRecord(uint64_t at) {
    // With blocks of 512 bytes a record has 10240: at 10752 there are 9728 left, at 10240 none.
    return at < recordSize || at % recordSize == 0 ? 0 : recordSize - at % recordSize;
}

}  // namespace

TarFileStream::TarFileStream(std::shared_ptr<const Descriptor> file, uint64_t size)
    : m_file(std::move(file)),
      m_buffer(std::make_unique_for_overwrite<char[]>(mostAtOnce)),
      m_wanted(least),
      m_size(size) {}

std::string_view TarFileStream::more() {
    const size_t length = std::min<uint64_t>(m_wanted, m_size - m_next);
    if (length == 0) return {};
    FilePart part(m_file->get(), m_next, length);
    size_t done = 0;
    while (done < length) {
        const ptrdiff_t got = part.read(m_buffer.get() + done, length - done);
        if (got <= 0) break;
        done += static_cast<size_t>(got);
    }
    // If 1300 of 4096 bytes came, 1024 are kept, so that no block is split between two pieces.
    if (done < length) done -= done % TarBlockSize;  // the next call begins with what cannot be read
    if (done == 0) {
        if (!m_reason) m_reason = part.trouble();
        return {};
    }
    m_next += done;
    // The next unreadable place begins with a short step again.
    m_unreadable = 0;
    m_wanted = std::min(2 * m_wanted, mostAtOnce);
    return {m_buffer.get(), done};
}

bool TarFileStream::repeatsRecord(uint64_t at) const {
    const size_t length = restOfRecord(at);
    if (length == 0 || at + length != m_size) return false;
    std::string rest(length, 0), earlier(length, 0);
    return ReadAt(m_file->get(), at, rest.data(), length) &&
           ReadAt(m_file->get(), at - recordSize, earlier.data(), length) && rest == earlier;
}

// Twice as far each time: a disk that is gone must not be asked for every sector.
bool TarFileStream::passUnreadable() {
    constexpr uint64_t sector = 4096;
    if (!m_reason || m_next >= m_size) return false;
    const uint64_t from = m_next;
    // From 0, failures in a row lead to 4096, 12288 and 28672: steps of 4096, 8192 and 16384
    // bytes.
    m_next = std::min((m_next / sector + 1) * sector + m_unreadable, m_size);
    m_unreadable += m_next - from;
    return m_next < m_size;
}

uint64_t TarFileStream::jump(uint64_t length) {
    const uint64_t unread = std::min(length, m_size - m_next);
    // Behind a jump often only a header is wanted, so reads shrink, from 1 MiB to 256 KiB, and
    // grow again when reading goes on.
    if (unread) m_wanted = std::max(m_wanted / 4, least);
    m_next += unread;
    return unread;
}

std::string_view TarDecodedStream::more() {
    // Kept because the last piece may be too short to hold the earlier record as well.
    m_before = m_piece.substr(m_piece.size() - std::min(m_piece.size(), recordSize));
    m_piece = m_ahead.next();
    m_pieceEnd += m_piece.size();
    return m_piece;
}

bool TarDecodedStream::repeatsRecord(uint64_t at) const {
    const size_t length = restOfRecord(at);
    // Only a piece that is not full shows that the data end here; behind a full one the answer is
    // no.
    const bool isLast = m_piece.size() < ReadAhead::PieceSize;
    if (length == 0 || !isLast || at + length != m_pieceEnd) return false;
    const std::string known = m_before + std::string(m_piece);
    // For a rest of 9728 bytes, 19968 must be at hand: the rest and the whole record before it.
    if (known.size() < length + recordSize) return false;
    const std::string_view rest = std::string_view(known).substr(known.size() - length);
    return rest == std::string_view(known).substr(known.size() - length - recordSize, length);
}
