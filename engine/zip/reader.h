#pragma once

#include <functional>
#include <string>
#include <string_view>

#include "engine/codecs/inflate.h"
#include "engine/zip/directory.h"

enum class ZipState { Good, Encrypted, UnknownMethod, OnOtherVolume, BadHeader, Overlapping, Cut, BadData, Stopped };

// Why an entry could not be read, in the user's words.
std::string ZipStateText(ZipState state, const ZipEntry& entry);

// Gives the contents of entries, checked. One for each thread; the directory is shared.
class ZipReader {
public:
    explicit ZipReader(const ZipDirectory& directory) : directory(directory) {}

    // The entries of this stretch are read next: one read for all of them.
    void prepare(uint64_t from, uint64_t to);

    // For entries up to this size, packed and unpacked. `limit` is where the next entry begins: data that goes beyond
    // it is refused. The contents are valid until the next call.
    static constexpr uint64_t Small = 4 * 1024 * 1024;
    ZipState contents(const ZipEntry& entry, uint64_t limit, std::string_view& contents);

    // For entries of any size. The sink is called on another thread and answers false to stop; what it got counts only
    // when the result is Good.
    using Sink = std::function<bool(std::string_view)>;
    ZipState stream(const ZipEntry& entry, uint64_t limit, const Sink& sink);

private:
    ZipState locate(const ZipEntry& entry, uint64_t limit, uint64_t& dataAt);
    bool bytesAt(uint64_t at, size_t length, std::string_view& bytes);

    const ZipDirectory& directory;
    MemoryInflater inflater;
    std::string room, single, unpacked;  // they only grow
    std::string_view block;              // what prepare() read
    uint64_t blockAt = 0;
};
