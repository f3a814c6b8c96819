/*
 * Builds ZIP archives in memory from a list of entries, with fields that can be made to contradict
 * the data. makeZip walks the entries once and fills the local part and the central directory side
 * by side, then writes the end record from the sizes both have reached. The three parts come back
 * separately, so a test can alter or drop one before joining them.
 */
#pragma once

#include <libdeflate.h>

#include <optional>
#include <string>
#include <vector>

#include "common/archives/bytes.h"
#include "engine/codecs/inflate.h"
#include "engine/zip/entry.h"

// For tests: ZIP archives byte by byte, with any lie that a stranger's file could tell.
struct MadeEntry {
    std::string name, contents;
    uint16_t method = 0, flags = 0, madeBy = 3 << 8 | 20;
    // The upper half of external holds the Unix mode, here a plain file with 0644. In dosTime the
    // date is the upper half: 0x58A6 is year 44 after 1980, month 5, day 6, and 0x6800 is hour 13.
    uint32_t external = 0100644u << 16, dosTime = 0x58A66800;  // 2024-05-06 13:00:00
    std::string extra = {};
    // A value set here replaces the true one in the headers; the data itself stays as it is.
    std::optional<uint32_t> size = {}, crc = {}, headerAt = {};
    bool sizesFollow = false;
    bool isPacked = false;  // the contents go in as they are, whatever the method
    std::string comment = {};
};

inline std::string deflated(const std::string& contents) {
    libdeflate_compressor* packer = libdeflate_alloc_compressor(6);
    std::string packed(libdeflate_deflate_compress_bound(packer, contents.size()), 0);
    // The room was sized by the bound, so the result fits; the second resize cuts it to the bytes
    // really written.
    packed.resize(libdeflate_deflate_compress(packer, contents.data(), contents.size(), packed.data(), packed.size()));
    libdeflate_free_compressor(packer);
    return packed;
}

struct MadeZip {
    std::string local, central, end;
    std::string all() const { return local + central + end; }
};

// `before` counts into the offsets: what stands in front of an archive that knows of it.
inline MadeZip makeZip(const std::vector<MadeEntry>& entries, const std::string& comment = {},
                       const std::string& before = {}) {
    ByteWriter local, central, end;
    local.text(before);
    for (const MadeEntry& entry : entries) {
        const auto at = static_cast<uint32_t>(local.bytes.size());
        const std::string packed = entry.method == 8 && !entry.isPacked ? deflated(entry.contents) : entry.contents;
        const auto packedSize = static_cast<uint32_t>(packed.size());
        const uint32_t size = entry.size.value_or(static_cast<uint32_t>(entry.contents.size()));
        // Size and checksum are taken from contents as given. For an entry that is packed already
        // they describe the packed bytes, unless size and crc are set.
        const uint32_t crc = entry.crc.value_or(Crc32(0, entry.contents));
        const uint16_t flags = entry.flags | (entry.sizesFollow ? ZipFlagDescriptor : 0);
        const auto nameLength = static_cast<uint16_t>(entry.name.size()),
                   extraLength = static_cast<uint16_t>(entry.extra.size());
        // Both headers share this run of fields. With known false the checksum and sizes are zero,
        // and the descriptor after the data carries them.
        const auto facts = [&](ByteWriter& out, bool known) {
            out.u16(20).u16(flags).u16(entry.method).u32(entry.dosTime);
            out.u32(known ? crc : 0).u32(known ? packedSize : 0).u32(known ? size : 0).u16(nameLength).u16(extraLength);
        };
        facts(local.u32(ZipLocalMark), !entry.sizesFollow);
        local.text(entry.name).text(entry.extra).text(packed);
        if (entry.sizesFollow) local.u32(ZipDescriptorMark).u32(crc).u32(packedSize).u32(size);
        facts(central.u32(ZipCentralMark).u16(entry.madeBy), true);
        central.u16(static_cast<uint16_t>(entry.comment.size()))
            .u16(0)
            .u16(0)
            .u32(entry.external)
            .u32(entry.headerAt.value_or(at))
            .text(entry.name)
            .text(entry.extra)
            .text(entry.comment);
    }
    const auto count = static_cast<uint16_t>(entries.size());
    end.u32(ZipEndMark).u16(0).u16(0).u16(count).u16(count);
    // The directory starts where the local part ends, so its offset includes the text in front.
    end.u32(static_cast<uint32_t>(central.bytes.size())).u32(static_cast<uint32_t>(local.bytes.size()));
    end.u16(static_cast<uint16_t>(comment.size())).text(comment);
    return {local.bytes, central.bytes, end.bytes};
}
