#include "sfx/linux/cp932.h"

#include <algorithm>

#include "common/archives/bytes.h"
#include "sfx/stub/system.h"
#include "sfx/stub/text.h"

std::string DecodeCp932(std::string_view bytes) {
    ByteWriter units;
    for (ByteReader reader(bytes); reader.left() > 0;) {
        size_t place = reader.u8();
        if (IsCp932Lead(place)) {
            const unsigned trail = reader.u8();
            if (trail - Cp932FirstTrail >= Cp932Trails) return {};
            place = Cp932Place(place, trail);
        }
        if (Cp932Table[place] == 0) return {};
        units.u16(Cp932Table[place]);
    }
    return FromUtf16(units.bytes);
}

// Only passwords come this way, so each character is simply searched for.
std::string EncodeCp932(std::string_view text) {
    std::string bytes;
    while (!text.empty()) {
        std::string character;
        const char16_t* const found = std::ranges::find_if(Cp932Table, [&](char16_t unit) {
            character = FromUtf16(ByteWriter().u16(unit).bytes);
            return text.starts_with(character);
        });
        if (found == std::end(Cp932Table)) return {};
        const unsigned code = Cp932BytesAt(found - Cp932Table);
        if (code > 0xFF) bytes += static_cast<char>(code >> 8);
        bytes += static_cast<char>(code);
        text.remove_prefix(character.size());
    }
    return bytes;
}
