#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "common/files/times.h"

// For hosts that want to look into entries without having them on disk. The engine calls from several threads at once,
// but for one entry from one thread at a time. Nothing here may throw.

struct ArcContentsItem {
    std::string_view path;  // valid during the call
    uint32_t index;         // place in the archive
    int64_t size;           // -1: not known before it is read
    FileTime writeTime;
};

// Gets the bytes of one entry in their order. When it ends without complete(), they were damaged or cut off.
class ArcContentsReader {
public:
    virtual ~ArcContentsReader() = default;
    virtual void write(std::string_view bytes) = 0;
    virtual void hole(uint64_t length) = 0;  // so many zeros
    virtual void complete() = 0;
};

class ArcContentsTaker {
public:
    virtual std::unique_ptr<ArcContentsReader> open(const ArcContentsItem& item) = 0;  // null: it is not wanted
    // An entry with the contents of another one, which may not be complete yet.
    virtual void hardLink(const ArcContentsItem& item, std::string_view otherEntry) = 0;
    // A symbolic link, which has no contents of its own.
    virtual void link(const ArcContentsItem& /*item*/, std::string_view /*target*/) {}

protected:
    ~ArcContentsTaker() = default;
};
