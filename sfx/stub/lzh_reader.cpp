// LZH: headers of the levels 0 to 3, which are drawn in engine/formats/lzh/header.h; the engine's decoder knows the
// methods.

#include <algorithm>
#include <numeric>
#include <optional>

#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "engine/formats/lzh/decoder.h"
#include "engine/formats/lzh/extended.h"
#include "sfx/stub/archive.h"
#include "sfx/stub/text.h"

namespace {

// Two bytes, five for the method, three numbers of four bytes, the attributes and the level: 2 + 5
// + 12 + 2 = 21. The levels share this part.
constexpr size_t fixedSize = 21;
constexpr uint32_t longestHeader = 1 << 20;

// Filled by Header with dataAt counted from the start of the header; readHeaders() then turns it
// into an offset in the archive.
struct Member {
    LzhMethod method = LzhMethod::Unknown;
    uint64_t dataAt = 0, packedSize = 0;
    uint16_t crc = 0;
    bool hasCrc = true;
};

// Takes one header apart.
class Header {
public:
    Header(const Stretch& bytes, Member& member, StubEntry& entry) : m_bytes(bytes), m_member(member), m_entry(entry) {}

    // Reads the part common to the levels, then leaves the rest to readOld() or readNew().
    // reader.ok() is asked before fixed[0] is used, as the bytes may have run out.
    bool read() {
        const std::string fixed = m_bytes.read(0, fixedSize);
        ByteReader reader(fixed);
        reader.skip(2);
        m_member.method = LzhMethodOf(reader.text(5));
        m_member.packedSize = reader.u32();
        m_entry.size = reader.u32();
        const uint32_t time = reader.u32();
        m_entry.facts.attributes = reader.u8();
        m_level = reader.u8();
        m_entry.facts.written = m_level >= 2 ? time : SecondsOfDosTime(time);
        if (!reader.ok() || m_level > 3 || !(m_level >= 2 ? readNew() : readOld(static_cast<uint8_t>(fixed[0]))))
            return false;
        makePath();
        return true;
    }

private:
    // The size counts the bytes behind the first two, so 25 means a header of 27 bytes. The second
    // byte is the sum of those 25, cut to eight bits.
    bool readOld(size_t size) {
        const std::string header = m_bytes.read(0, size + 2);
        if (header.size() != size + 2 || header.size() <= fixedSize) return false;
        if (static_cast<char>(std::accumulate(header.begin() + 2, header.end(), 0)) != header[1]) return false;
        ByteReader reader(std::string_view(header).substr(fixedSize));
        m_name = reader.text(reader.u8());
        std::ranges::replace(m_name, '\xFF', '/');
        // Has to be asked before u16() uses up the two bytes. Without a stored CRC, unpack()
        // relies on the decoder's verdict alone.
        m_member.hasCrc = reader.left() >= 2;
        m_member.crc = reader.u16();
        m_system = static_cast<char>(reader.u8());
        m_member.dataAt = header.size();
        if (m_level == 0) {
            if (m_system != 'U' || reader.left() < 11) return true;
            reader.skip(1);
            m_entry.facts.written = reader.u32();
            m_entry.facts.mode = reader.u16();
            return true;
        }
        // The extended headers of level 1 count as packed data.
        const uint64_t stated = m_member.packedSize;
        // The last two bytes of the header, at `size`, hold the first extended size, and the chain
        // moves dataAt to its end. With 100 bytes stated and 30 bytes of extended headers, 70 are
        // data. The stated number was kept because a header of long sizes may replace packedSize,
        // which then needs no subtraction.
        if (!readChain(m_bytes, size, m_member.dataAt) || m_member.dataAt - header.size() > stated) return false;
        if (!m_hasLongSizes) m_member.packedSize -= m_member.dataAt - header.size();
        return true;
    }

    // The first extended size stands where the reader stops: at 24 in level 2, at 28 in level 3,
    // whose header size takes four more bytes.
    bool readNew() {
        const std::string start = m_bytes.read(0, 28);
        ByteReader reader(start);
        m_member.dataAt = reader.u16();
        reader.skip(fixedSize - 2);
        m_member.crc = reader.u16();
        m_system = static_cast<char>(reader.u8());
        if (m_level == 3) m_member.dataAt = reader.u32();
        uint64_t end = 0;
        if (!reader.ok() || m_member.dataAt > longestHeader) return false;
        if (!readChain(m_bytes.part(0, m_member.dataAt), reader.position(), end)) return false;
        if (m_crcAt == 0) return true;
        // An odd byte that only fills up the header is left out by some writers.
        std::string header = m_bytes.read(0, m_member.dataAt);
        if (header.size() < m_crcAt + 2) return false;
        // The CRC covers the header with its own two bytes as zeros, so it is taken out before
        // they are cleared.
        const uint16_t crc = ByteReader(std::string_view(header).substr(m_crcAt)).u16();
        header[m_crcAt] = header[m_crcAt + 1] = 0;
        return Crc16(0, header) == crc || Crc16(0, std::string_view(header).substr(0, header.size() - 1)) == crc;
    }

    // Each extended header ends with the size of the next one; the first size stands at `at`.
    bool readChain(const Stretch& within, uint64_t at, uint64_t& end) {
        const size_t width = m_level == 3 ? 4 : 2;
        std::string piece = within.read(at, width);
        for (end = at + width; piece.size() >= width;) {
            ByteReader next(std::string_view(piece).substr(piece.size() - width));
            const size_t size = width == 4 ? next.u32() : next.u16();
            if (size == 0) return true;
            // A size counts the type byte, the data and the next size: 8 with a width of 2 leaves
            // 5 bytes of data. One that is not above the width has no room for a type. As each
            // pass moves `end` on, the limit also ends the loop.
            if (size <= width || end + size > longestHeader) return false;
            piece = within.read(end, size);
            if (piece.size() != size) return false;
            const auto type = static_cast<uint8_t>(piece[0]);
            if (type == LzhExtended::HeaderCrc) m_crcAt = end + 1;
            readExtended(type, std::string_view(piece).substr(1, size - width - 1));
            end += size;
        }
        return false;
    }

    // Gets the data without the type and the next size. Types that are not listed are passed over,
    // and a later header replaces what an earlier one of its type set.
    void readExtended(uint8_t type, std::string_view data) {
        ByteReader reader(data);
        if (type == LzhExtended::Name) {
            m_name = data;
        } else if (type == LzhExtended::Folder) {
            m_folder = data;
            std::ranges::replace(m_folder, '\xFF', '/');
        } else if (type == LzhExtended::WideName || type == LzhExtended::WideFolder) {
            ByteWriter units;
            for (uint16_t unit = 0; (unit = reader.u16()) >= ' ';) units.u16(unit == 0xFFFF ? '/' : unit);
            (type == LzhExtended::WideName ? m_wideName : m_wideFolder) = FromUtf16(units.bytes);
        } else if (type == LzhExtended::CodePage) {
            m_codePage = reader.u32();
        } else if (type == LzhExtended::Attributes) {
            m_entry.facts.attributes = reader.u16();
        } else if (type == LzhExtended::WindowsTimes && data.size() == 24) {
            reader.skip(8);
            // The second of three times. Zero keeps the one from the fixed part.
            if (const uint64_t written = reader.u64()) m_entry.facts.written = SecondsOfWindowsTime(written);
        } else if (type == LzhExtended::LongSizes && data.size() == 16) {
            m_member.packedSize = reader.u64();
            m_entry.size = reader.u64();
            m_hasLongSizes = true;
        } else if (type == LzhExtended::UnixMode) {
            m_entry.facts.mode = reader.u16();
        } else if (type == LzhExtended::UnixTime && m_level == 1) {
            m_entry.facts.written = reader.u32();
        }
    }

    // A marked code page counts before any guess: half-width Katakana can look like UTF-8.
    std::string textOf(const std::string& stored, const std::string& wide) const {
        const std::string text = wide.empty() && m_codePage == 932 ? DecodeCp932(stored) : wide;
        return text.empty() ? FromStoredName(stored) : text;
    }

    void makePath() {
        m_name.resize(std::min(m_name.find('\0'), m_name.size()));  // behind that stands a note, from an Amiga
        std::string& path = m_entry.path = textOf(m_folder, m_wideFolder);
        if (!path.empty() && !path.ends_with('/')) path += '/';
        path += textOf(m_name, m_wideName);
        // Done after decoding, because in code page 932 the second byte of a character can equal a
        // backslash. On Unix a backslash may belong to the name.
        if (m_level == 0 || m_system != 'U') std::ranges::replace(path, '\\', '/');
        // A link is stored as name and target: `a/b|c` becomes the path `a/b` and the target `c`.
        // This is tested first, so that a link with the method of a folder stays a link.
        if (const size_t bar = path.find('|'); (m_entry.facts.mode & ModeType) == ModeLink && bar != path.npos) {
            m_entry.kind = StubEntry::Link;
            m_entry.target = path.substr(bar + 1);
            path.resize(bar);
        } else if (m_member.method == LzhMethod::Folder) {
            m_entry.kind = StubEntry::Folder;
        }
    }

    const Stretch m_bytes;
    Member& m_member;
    StubEntry& m_entry;
    std::string m_name, m_folder, m_wideName, m_wideFolder;
    uint64_t m_crcAt = 0;
    uint32_t m_codePage = 0;
    uint8_t m_level = 0;
    char m_system = 0;
    bool m_hasLongSizes = false;
};

class LzhArchive : public StubArchive {
public:
    explicit LzhArchive(const Stretch& bytes) : m_bytes(bytes) {}

    // A zero byte ends the archive; without it the file is cut. Where more than a filled-up block follows, it is
    // damage.
    bool readHeaders() {
        for (uint64_t at = 0;;) {
            const std::string start = m_bytes.read(at, fixedSize);
            if (start.empty()) return false;
            // The low byte of a level 2 header's size can be zero too, as with 256 bytes. Then the
            // method, which starts with a hyphen, follows at offset 2 and tells it from the end.
            if (start[0] == 0 && (start.size() < fixedSize || start[2] != '-')) {
                constexpr uint64_t mostFilling = 4096;
                return m_bytes.size() - at <= mostFilling &&
                       m_bytes.read(at, mostFilling).find_first_not_of('\0') == std::string::npos;
            }
            Member& member = m_members.emplace_back();
            // Both lists grow together, so that an index means the same entry in each. Header
            // writes through references, which the next emplace_back may invalidate.
            if (!Header(m_bytes.part(at), member, entries.emplace_back()).read()) return false;
            member.dataAt += at;
            // Subtracting instead of adding keeps a packed size of 64 bits from overflowing; the
            // first test keeps the subtraction from wrapping.
            if (member.dataAt > m_bytes.size() || member.packedSize > m_bytes.size() - member.dataAt) return false;
            at = member.dataAt + member.packedSize;
        }
    }

    Unpacked unpack(size_t index, std::string_view, const StubSink& sink) override {
        const Member& member = m_members[index];
        if (member.method == LzhMethod::Unknown || member.method == LzhMethod::Folder) return Unpacked::Unsupported;
        StretchSource packed(m_bytes.part(member.dataAt, member.packedSize));
        uint64_t left = entries[index].size;
        const auto upToSize = [&](std::string_view piece) {
            piece = piece.substr(0, left);
            left -= piece.size();
            return sink(piece);
        };
        uint16_t crc = 0;
        if (!m_decoder) m_decoder.emplace();
        const LzhDataState state = m_decoder->run(member.method, packed, entries[index].size, upToSize, crc);
        if (state == LzhDataState::Stopped) return Unpacked::Stopped;
        return state == LzhDataState::Good && (!member.hasCrc || crc == member.crc) ? Unpacked::Good
                                                                                    : Unpacked::Damaged;
    }

private:
    Stretch m_bytes;
    std::vector<Member> m_members;
    std::optional<LzhDecoder> m_decoder;  // its window is large, and a damaged archive needs none
};

}  // namespace

// One header that can't be read rejects the whole archive, so the caller gets either a complete
// list of entries or null.
std::unique_ptr<StubArchive> OpenStubLzh(const Stretch& bytes) {
    auto archive = std::make_unique<LzhArchive>(bytes);
    return archive->readHeaders() ? std::move(archive) : nullptr;
}
