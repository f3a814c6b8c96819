/*
 * Gathers in a RockRidge what the fields behind a directory record say. ReadRockRidge reads the
 * record's own area, then follows its CE field to another area, and so on. One Fields object goes
 * through all of them, because a name or a link's target may be split over several fields and
 * areas and is put together by appending. Fields that are too short for their kind are passed
 * over, while a field with an impossible length ends its area.
 */
#include "engine/formats/disc/rock_ridge.h"

#include <charconv>

#include "common/archives/bytes.h"

namespace {

// A continuation can point back to itself; this count ends such a ring.
constexpr int mostContinuations = 64;

// Gives -1 when no number begins there. The caller sees to it that the text reaches to at +
// length.
int digits(std::string_view text, size_t at, size_t length) {
    int number = -1;
    std::from_chars(text.data() + at, text.data() + at + length, number);
    return number;
}

// In minutes. For times from 2038 on genisoimage goes a day too far west.
int zoneOf(char quarterHours) {
    // Nine hours east is 36 quarters. Written a day too far west it is -60, which lies below -48,
    // so 96 is added and 36 * 15 = 540 minutes come out. A correct -28 stays and gives -420.
    constexpr int westmost = -48, day = 96;
    const int zone = static_cast<int8_t>(quarterHours);
    return (zone < westmost ? zone + day : zone) * 15;
}

FileTime readLongTime(std::string_view text) {  // "2026010203040500" and the zone
    return DiscTime{digits(text, 0, 4),  digits(text, 4, 2),  digits(text, 6, 2), digits(text, 8, 2),
                    digits(text, 10, 2), digits(text, 12, 2), zoneOf(text[16])}
        .time();
}

class Fields {
public:
    explicit Fields(RockRidge& found) : m_found(found) {}

    // Reads one area; answers where the next one stands.
    struct Place {
        uint64_t at = 0, length = 0;
    };
    // A field's length counts its own four bytes, so a smaller one would never let the loop
    // advance. When an area has several CE fields, the last one counts.
    Place read(std::string_view area) {
        Place next;
        while (area.size() >= 4) {
            const size_t length = static_cast<uint8_t>(area[2]);
            const std::string_view kind = area.substr(0, 2);
            if (length < 4 || length > area.size() || kind == "ST") break;
            const std::string_view data = area.substr(4, length - 4);
            if (kind == "CE" && data.size() >= 24)
                next = {number(data, 0) * SectorSize + number(data, 8), number(data, 16)};
            else
                take(kind, data);
            area.remove_prefix(length);
        }
        return next;
    }

private:
    static uint64_t number(std::string_view data, size_t at) { return ByteReader(data.substr(at)).u32(); }

    void take(std::string_view kind, std::string_view data) {
        constexpr uint8_t here = 2, above = 4;
        // With either flag the name is the folder itself or the one above, and there is no text to
        // take.
        if (kind == "NM" && data.size() > 1 && !(data[0] & (here | above)))
            m_found.name += data.substr(1);
        else if (kind == "PX" && data.size() >= 8)
            m_found.mode = static_cast<uint32_t>(number(data, 0));
        else if (kind == "TF" && !data.empty())
            takeTime(data);
        else if (kind == "SL" && !data.empty())
            takeLink(data.substr(1));
        else if (kind == "CL" && data.size() >= 8)
            m_found.movedTo = static_cast<uint32_t>(number(data, 0));
        else if (kind == "RE")
            m_found.isMoved = true;
        else if (kind == "ZF")
            m_found.isPacked = true;
    }

    void takeTime(std::string_view data) {
        constexpr uint8_t created = 1, written = 2, isLong = 0x80;
        const auto flags = static_cast<uint8_t>(data[0]);
        // The times stand in the order of their flags, so the creation time, if there is one, must
        // be skipped. With flags 3 and short times the wanted one begins at 1 + 7 = 8.
        const size_t size = flags & isLong ? 17 : 7, at = 1 + (flags & created ? size : 0);
        if (!(flags & written) || data.size() < at + size) return;
        m_found.writeTime = flags & isLong ? readLongTime(data.substr(at)) : ReadIsoTime(data.substr(at));
    }

    // Parts with a flag for one that goes on in the next field.
    void takeLink(std::string_view parts) {
        constexpr uint8_t goesOn = 1, here = 2, above = 4, root = 8;
        while (parts.size() >= 2) {
            const auto flags = static_cast<uint8_t>(parts[0]);
            const size_t length = static_cast<uint8_t>(parts[1]);
            if (length > parts.size() - 2) return;
            // No slash goes in front of the first part, behind the root or inside a part that goes
            // on. The root, "usr", "li" with goesOn and "b" give "/usr/lib".
            if (!m_found.link.empty() && !m_inPart && m_found.link != "/") m_found.link += '/';
            if (flags & root)
                m_found.link = "/";
            else
                m_found.link += flags & here ? "." : flags & above ? ".." : parts.substr(2, length);
            m_inPart = flags & goesOn;
            parts.remove_prefix(2 + length);
        }
    }

    RockRidge& m_found;
    bool m_inPart = false;
};

}  // namespace

FileTime ReadIsoTime(std::string_view bytes) {
    const auto at = [&](size_t place) { return static_cast<int>(static_cast<uint8_t>(bytes[place])); };
    return DiscTime{at(0) + 1900, at(1), at(2), at(3), at(4), at(5), zoneOf(bytes[6])}.time();
}

size_t RockRidgeBegin(std::string_view field) {
    for (const size_t begin : {size_t{0}, size_t{14}}) {  // discs for CD-ROM XA have their own 14 bytes first
        // The field needs seven bytes, as the count stands in the last of them.
        if (field.size() >= begin + 7 && field.substr(begin, 2) == "SP" && field.substr(begin + 4, 2) == "\xBE\xEF")
            return static_cast<uint8_t>(field[begin + 6]);
    }
    return 0;
}

RockRidge ReadRockRidge(const DiscFile& file, std::string_view field) {
    RockRidge found;
    Fields fields(found);
    Fields::Place next = fields.read(field);
    std::string area;
    for (int count = 0; next.length > 0 && count < mostContinuations; ++count) {
        // A first byte of zero cannot begin a field; it is what a lost sector looks like in a
        // copy. What was found before the cut is kept.
        found.isCut = next.length > SectorSize || !file.read(next.at, next.length, area) || area[0] == 0;
        if (found.isCut) break;
        next = fields.read(area);
    }
    return found;
}
