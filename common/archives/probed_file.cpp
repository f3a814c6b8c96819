/*
 * Takes in the start of an open file once and reads further ranges on demand. The constructor
 * settles the length and the first bytes, and read then cuts its requests to that length. Both go
 * through readAt, which names the place with each call, so the descriptor's own position does not
 * move.
 */
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "common/archives/probe_parts.h"
#include "common/files/readable_length.h"

namespace {
constexpr size_t HeadSize = 4096;

// Goes on after short reads; -1 only when nothing was read.
ssize_t readAt(int descriptor, char* room, size_t count, uint64_t offset) {
    size_t done = 0;
    while (done < count) {
        const ssize_t got = ::pread(descriptor, room + done, count - done, static_cast<off_t>(offset + done));
        if (got < 0 && errno == EINTR) continue;
        if (got < 0 && done == 0) return -1;
        if (got <= 0) break;
        done += static_cast<size_t>(got);
    }
    return static_cast<ssize_t>(done);
}
}  // namespace

ProbedFile::ProbedFile(int descriptor, std::string_view path, ProbeDepth depth)
    : m_descriptor(descriptor), m_name(path), m_reach(depth), m_first(HeadSize, '\0') {
    m_length = ReadableLength(descriptor, m_reason).value_or(0);
    const ssize_t got = readAt(descriptor, m_first.data(), m_first.size(), 0);
    // errno has to be picked up before another call can change it.
    if (got < 0) m_reason.assign(errno, std::generic_category());
    m_first.resize(got < 0 ? 0 : static_cast<size_t>(got));
}

std::string ProbedFile::read(uint64_t offset, size_t count) const {
    // Without this the subtraction below would wrap. With a length of 100, asking for 20 bytes at
    // 90 gives 10.
    if (offset >= m_length) return {};
    std::string bytes(std::min<uint64_t>(count, m_length - offset), '\0');
    const ssize_t got = readAt(m_descriptor, bytes.data(), bytes.size(), offset);
    bytes.resize(got < 0 ? 0 : static_cast<size_t>(got));
    return bytes;
}
