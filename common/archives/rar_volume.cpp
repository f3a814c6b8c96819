/*
 * Tells from the first header of a RAR archive whether it is a volume, a later one or whole, with
 * one branch for each of two signatures.
 */
#include "common/archives/rar_volume.h"

RarVolume ReadRarVolume(Bytes bytes) {
    if (bytes.starts("Rar!\x1A\x07\x01")) {
        size_t place = 12;  // behind signature and checksum: numbers that end with a byte below 128
        // Seven bits a byte, lowest first: 0x85 0x01 gives 5 + 128 = 133. Each call moves place
        // on, so the calls below must keep the order of the fields.
        const auto number = [&] {
            uint64_t value = 0;
            for (unsigned shift = 0; shift < 63; shift += 7) {
                value |= uint64_t{bytes.at(place) & 127u} << shift;
                if (bytes.at(place++) < 128) break;
            }
            return value;
        };
        number();  // the header's size
        constexpr uint64_t mainHeader = 1, hasMore = 1, volume = 1, hasNumber = 2;
        if (number() != mainHeader) return {};
        if (number() & hasMore) number();
        const uint64_t flags = number();
        return {(flags & volume) != 0, (flags & hasNumber) != 0, (flags & volume) == 0};
    }
    constexpr uint8_t mainHeader = 0x73, volume = 1, first = 1;
    if (!bytes.starts("Rar!\x1A\x07") || bytes.at(9) != mainHeader) return {};
    if (!(bytes.at(10) & volume)) return {.isWhole = true};
    return {true, !(bytes.at(11) & first)};
}
