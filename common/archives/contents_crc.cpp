/*
 * Carries the CRC-32 of an entry along as its pieces arrive and tells it only at complete(), so an
 * entry that breaks off gives none.
 */
#include "common/archives/contents_crc.h"

#include <zlib.h>

#include <algorithm>
#include <string>
#include <utility>

ContentsCrc::ContentsCrc(std::function<void(uint32_t)> tell) : m_tell(std::move(tell)) {}

void ContentsCrc::write(std::string_view bytes) {
    m_crc = static_cast<uint32_t>(crc32_z(m_crc, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()));
}

void ContentsCrc::hole(uint64_t length) {
    // One block of at most 1 MiB is used again and again, however long the hole.
    const std::string zeros(std::min<uint64_t>(length, 1 << 20), '\0');
    for (; length > 0; length -= std::min<uint64_t>(length, zeros.size()))
        write(std::string_view(zeros).substr(0, length));
}

void ContentsCrc::complete() {
    m_tell(m_crc);
}
