/*
 * Turns the ciphertext of a strongly encrypted entry into clear bytes. A successful `begin` must
 * come first: it sets up the cipher and moves `at` and `size` past header and padding. `run` then
 * deciphers in place what the caller has read, piece after piece in file order, because cipher,
 * next block position and left-over bytes carry over.
 */
#include "engine/zip/strong_data.h"

#include <string>

ZipStrongData::State ZipStrongData::begin(std::string_view password, uint64_t& at, uint64_t& size) {
    constexpr size_t blockSize = ZipStrong::BlockSize;
    std::string header(ZipStrong::StartSize, 0);
    if (size < header.size() || !m_directory.readAt(at, header.data(), header.size())) return State::Damaged;
    const std::optional<size_t> headerSize = ZipStrong::headerSize(header);
    if (!headerSize) return State::UnknownKind;
    header.resize(*headerSize);
    if (size < header.size() || !m_directory.readAt(at, header.data(), header.size())) return State::Damaged;
    const ZipStrong::Opened opened = m_cipher.begin(header, password);
    if (opened == ZipStrong::Opened::UnknownKind) return State::UnknownKind;
    if (opened == ZipStrong::Opened::WrongPassword) return State::WrongPassword;

    m_nextBlockAt = at += header.size();
    size -= header.size();
    m_unused = {};
    if (size == 0) return State::Open;
    // A remainder of one block still works: `before` is then read from the bytes directly in front
    // of the data, the end of the header.
    ZipStrong::Block before, last;
    if (size % blockSize || !m_directory.readAt(at + size - 2 * blockSize, before.data(), blockSize) ||
        !m_directory.readAt(at + size - blockSize, last.data(), blockSize))
        return State::Damaged;
    const std::optional<size_t> padding = m_cipher.padding(before, last);
    size -= padding.value_or(0);
    return padding ? State::Open : State::Damaged;
}

// A piece may end within a block; then the whole block is fetched. When that fails, the entry's CRC tells.
void ZipStrongData::run(char* bytes, size_t length) {
    // With 16-byte blocks, 5 bytes left over and a piece of 40, 5 are copied, 32 deciphered in
    // place, and 3 come from a newly fetched block whose other 13 wait.
    const size_t known = m_unused.copy(bytes, length), whole = (length - known) / m_block.size() * m_block.size();
    m_unused.remove_prefix(known);
    m_cipher.decrypt(bytes + known, whole);
    m_nextBlockAt += whole;
    const size_t done = known + whole;
    if (done == length) return;
    m_directory.readAt(m_nextBlockAt, m_block.data(), m_block.size());
    m_cipher.decrypt(m_block.data(), m_block.size());
    m_nextBlockAt += m_block.size();
    m_unused = {m_block.data(), m_block.size()};
    m_unused.remove_prefix(m_unused.copy(bytes + done, length - done));
}
