#include "engine/formats/tar/tar_stream.h"

#include <algorithm>

#include "engine/codecs/file_part.h"
#include "engine/formats/tar/tar_header.h"

std::string_view TarStream::ahead() {
    if (rest.empty()) rest = more();
    return rest;
}

std::string_view TarStream::some(uint64_t most) {
    const std::string_view part = ahead().substr(0, std::min<uint64_t>(most, rest.size()));
    rest.remove_prefix(part.size());
    at += part.size();
    return part;
}

std::string_view TarStream::block() {
    return some(TarBlockSize);
}

bool TarStream::skip(uint64_t length) {
    const uint64_t here = std::min<uint64_t>(length, rest.size());
    rest.remove_prefix(here);
    length -= here;
    at += here;
    const uint64_t unread = jump(length);
    at += unread;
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

}  // namespace

TarFileStream::TarFileStream(std::shared_ptr<const Descriptor> file, uint64_t size)
    : file(std::move(file)), buffer(std::make_unique_for_overwrite<char[]>(mostAtOnce)), wanted(least), size(size) {}

std::string_view TarFileStream::more() {
    const size_t length = std::min<uint64_t>(wanted, size - next);
    if (length == 0) return {};
    FilePart part(file->get(), next, length);
    size_t done = 0;
    while (done < length) {
        const ptrdiff_t got = part.read(buffer.get() + done, length - done);
        if (got <= 0) break;
        done += static_cast<size_t>(got);
    }
    if (done < length) done -= done % TarBlockSize;  // the next call begins with what cannot be read
    if (done == 0) {
        if (!reason) reason = part.trouble();
        return {};
    }
    next += done;
    unreadable = 0;
    wanted = std::min(2 * wanted, mostAtOnce);
    return {buffer.get(), done};
}

// Twice as far each time: a disk that is gone must not be asked for every sector.
bool TarFileStream::passUnreadable() {
    constexpr uint64_t sector = 4096;
    if (!reason || next >= size) return false;
    const uint64_t from = next;
    next = std::min((next / sector + 1) * sector + unreadable, size);
    unreadable += next - from;
    return next < size;
}

uint64_t TarFileStream::jump(uint64_t length) {
    const uint64_t unread = std::min(length, size - next);
    if (unread) wanted = std::max(wanted / 4, least);
    next += unread;
    return unread;
}
