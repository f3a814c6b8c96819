#include "engine/zip/strong_data.h"

#include <string>

ZipStrongData::State ZipStrongData::begin(std::string_view password, uint64_t& at, uint64_t& size) {
    constexpr size_t blockSize = ZipStrong::BlockSize;
    std::string header(ZipStrong::StartSize, 0);
    if (size < header.size() || !directory.readAt(at, header.data(), header.size())) return State::Damaged;
    const std::optional<size_t> headerSize = ZipStrong::headerSize(header);
    if (!headerSize) return State::UnknownKind;
    header.resize(*headerSize);
    if (size < header.size() || !directory.readAt(at, header.data(), header.size())) return State::Damaged;
    const ZipStrong::Opened opened = cipher.begin(header, password);
    if (opened == ZipStrong::Opened::UnknownKind) return State::UnknownKind;
    if (opened == ZipStrong::Opened::WrongPassword) return State::WrongPassword;

    nextBlockAt = at += header.size();
    size -= header.size();
    unused = {};
    if (size == 0) return State::Open;
    ZipStrong::Block before, last;
    if (size % blockSize || !directory.readAt(at + size - 2 * blockSize, before.data(), blockSize) ||
        !directory.readAt(at + size - blockSize, last.data(), blockSize))
        return State::Damaged;
    const std::optional<size_t> padding = cipher.padding(before, last);
    size -= padding.value_or(0);
    return padding ? State::Open : State::Damaged;
}

// A piece may end within a block; then the whole block is fetched. When that fails, the entry's CRC tells.
void ZipStrongData::run(char* bytes, size_t length) {
    const size_t known = unused.copy(bytes, length), whole = (length - known) / block.size() * block.size();
    unused.remove_prefix(known);
    cipher.decrypt(bytes + known, whole);
    nextBlockAt += whole;
    const size_t done = known + whole;
    if (done == length) return;
    directory.readAt(nextBlockAt, block.data(), block.size());
    cipher.decrypt(block.data(), block.size());
    nextBlockAt += block.size();
    unused = {block.data(), block.size()};
    unused.remove_prefix(unused.copy(bytes + done, length - done));
}
