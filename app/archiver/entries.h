#pragma once

#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "common/archives/entry.h"
#include "common/archives/kinds.h"

struct ListTotals { uint64_t size, packedSize; uint32_t files, folders; ArchiveTypeCode type; };

class ArcEntryMap {
public:
    static constexpr uint32_t None = UINT32_MAX, MadeUp = UINT32_MAX - 1;

    uint32_t         size() const;
    const ArcEntry&  operator[](uint32_t entry) const;
    uint32_t         find(std::string_view path) const;      // first entry with exactly this path
    uint32_t         findNext(uint32_t entry) const;         // the next one with the same path
    std::string      path(uint32_t entry) const;             // "docs/readme.txt", folders without '/'
    std::string_view name(uint32_t entry) const;
    std::string_view linkTarget(uint32_t entry) const;
    std::string_view method(uint32_t entry) const;
    std::span<const uint32_t> children(uint32_t folder) const;   // None: the top level
    ListTotals       totals(uint32_t folder) const;          // everything below it
    uint32_t         add(std::string_view path, const ArcEntry& facts);
    void             finish();                               // children, totals; after the last add

    std::vector<uint8_t> marks;                              // the views' own byte per entry
};
