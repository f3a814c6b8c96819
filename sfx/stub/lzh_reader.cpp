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

constexpr size_t fixedSize = 21;
constexpr uint32_t longestHeader = 1 << 20;

struct Member {
    LzhMethod method = LzhMethod::Unknown;
    uint64_t dataAt = 0, packedSize = 0;
    uint16_t crc = 0;
    bool hasCrc = true;
};

// Takes one header apart.
class Header {
public:
    Header(const Stretch& bytes, Member& member, StubEntry& entry) : bytes(bytes), member(member), entry(entry) {}

    bool read() {
        const std::string fixed = bytes.read(0, fixedSize);
        ByteReader reader(fixed);
        reader.skip(2);
        member.method = LzhMethodOf(reader.text(5));
        member.packedSize = reader.u32();
        entry.size = reader.u32();
        const uint32_t time = reader.u32();
        entry.facts.attributes = reader.u8();
        level = reader.u8();
        entry.facts.written = level >= 2 ? time : SecondsOfDosTime(time);
        if (!reader.ok() || level > 3 || !(level >= 2 ? readNew() : readOld(static_cast<uint8_t>(fixed[0]))))
            return false;
        makePath();
        return true;
    }

private:
    bool readOld(size_t size) {
        const std::string header = bytes.read(0, size + 2);
        if (header.size() != size + 2 || header.size() <= fixedSize) return false;
        if (static_cast<char>(std::accumulate(header.begin() + 2, header.end(), 0)) != header[1]) return false;
        ByteReader reader(std::string_view(header).substr(fixedSize));
        name = reader.text(reader.u8());
        std::ranges::replace(name, '\xFF', '/');
        member.hasCrc = reader.left() >= 2;
        member.crc = reader.u16();
        system = static_cast<char>(reader.u8());
        member.dataAt = header.size();
        if (level == 0) {
            if (system != 'U' || reader.left() < 11) return true;
            reader.skip(1);
            entry.facts.written = reader.u32();
            entry.facts.mode = reader.u16();
            return true;
        }
        // The extended headers of level 1 count as packed data.
        const uint64_t stated = member.packedSize;
        if (!readChain(bytes, size, member.dataAt) || member.dataAt - header.size() > stated) return false;
        if (!hasLongSizes) member.packedSize -= member.dataAt - header.size();
        return true;
    }

    bool readNew() {
        const std::string start = bytes.read(0, 28);
        ByteReader reader(start);
        member.dataAt = reader.u16();
        reader.skip(fixedSize - 2);
        member.crc = reader.u16();
        system = static_cast<char>(reader.u8());
        if (level == 3) member.dataAt = reader.u32();
        uint64_t end = 0;
        if (!reader.ok() || member.dataAt > longestHeader) return false;
        if (!readChain(bytes.part(0, member.dataAt), reader.position(), end)) return false;
        if (crcAt == 0) return true;
        // An odd byte that only fills up the header is left out by some writers.
        std::string header = bytes.read(0, member.dataAt);
        if (header.size() < crcAt + 2) return false;
        const uint16_t crc = ByteReader(std::string_view(header).substr(crcAt)).u16();
        header[crcAt] = header[crcAt + 1] = 0;
        return Crc16(0, header) == crc || Crc16(0, std::string_view(header).substr(0, header.size() - 1)) == crc;
    }

    // Each extended header ends with the size of the next one; the first size stands at `at`.
    bool readChain(const Stretch& within, uint64_t at, uint64_t& end) {
        const size_t width = level == 3 ? 4 : 2;
        std::string piece = within.read(at, width);
        for (end = at + width; piece.size() >= width;) {
            ByteReader next(std::string_view(piece).substr(piece.size() - width));
            const size_t size = width == 4 ? next.u32() : next.u16();
            if (size == 0) return true;
            if (size <= width || end + size > longestHeader) return false;
            piece = within.read(end, size);
            if (piece.size() != size) return false;
            const auto type = static_cast<uint8_t>(piece[0]);
            if (type == LzhExtended::HeaderCrc) crcAt = end + 1;
            readExtended(type, std::string_view(piece).substr(1, size - width - 1));
            end += size;
        }
        return false;
    }

    void readExtended(uint8_t type, std::string_view data) {
        ByteReader reader(data);
        if (type == LzhExtended::Name) {
            name = data;
        } else if (type == LzhExtended::Folder) {
            folder = data;
            std::ranges::replace(folder, '\xFF', '/');
        } else if (type == LzhExtended::WideName || type == LzhExtended::WideFolder) {
            ByteWriter units;
            for (uint16_t unit = 0; (unit = reader.u16()) >= ' ';) units.u16(unit == 0xFFFF ? '/' : unit);
            (type == LzhExtended::WideName ? wideName : wideFolder) = FromUtf16(units.bytes);
        } else if (type == LzhExtended::CodePage) {
            codePage = reader.u32();
        } else if (type == LzhExtended::Attributes) {
            entry.facts.attributes = reader.u16();
        } else if (type == LzhExtended::WindowsTimes && data.size() == 24) {
            reader.skip(8);
            if (const uint64_t written = reader.u64()) entry.facts.written = SecondsOfWindowsTime(written);
        } else if (type == LzhExtended::LongSizes && data.size() == 16) {
            member.packedSize = reader.u64();
            entry.size = reader.u64();
            hasLongSizes = true;
        } else if (type == LzhExtended::UnixMode) {
            entry.facts.mode = reader.u16();
        } else if (type == LzhExtended::UnixTime && level == 1) {
            entry.facts.written = reader.u32();
        }
    }

    // A marked code page counts before any guess: half-width Katakana can look like UTF-8.
    std::string textOf(const std::string& stored, const std::string& wide) const {
        const std::string text = wide.empty() && codePage == 932 ? DecodeCp932(stored) : wide;
        return text.empty() ? FromStoredName(stored) : text;
    }

    void makePath() {
        std::string& path = entry.path = textOf(folder, wideFolder);
        if (!path.empty() && !path.ends_with('/')) path += '/';
        path += textOf(name, wideName);
        if (level == 0 || system != 'U') std::ranges::replace(path, '\\', '/');
        if (const size_t bar = path.find('|'); (entry.facts.mode & ModeType) == ModeLink && bar != path.npos) {
            entry.kind = StubEntry::Link;
            entry.target = path.substr(bar + 1);
            path.resize(bar);
        } else if (member.method == LzhMethod::Folder) {
            entry.kind = StubEntry::Folder;
        }
    }

    const Stretch bytes;
    Member& member;
    StubEntry& entry;
    std::string name, folder, wideName, wideFolder;
    uint64_t crcAt = 0;
    uint32_t codePage = 0;
    uint8_t level = 0;
    char system = 0;
    bool hasLongSizes = false;
};

class LzhArchive : public StubArchive {
public:
    explicit LzhArchive(const Stretch& bytes) : bytes(bytes) {}

    // A zero byte ends the archive; without it the file is cut. Where more than a filled-up block follows, it is
    // damage.
    bool readHeaders() {
        for (uint64_t at = 0;;) {
            const std::string start = bytes.read(at, fixedSize);
            if (start.empty()) return false;
            if (start[0] == 0 && (start.size() < fixedSize || start[2] != '-')) {
                constexpr uint64_t mostFilling = 4096;
                return bytes.size() - at <= mostFilling &&
                       bytes.read(at, mostFilling).find_first_not_of('\0') == std::string::npos;
            }
            Member& member = members.emplace_back();
            if (!Header(bytes.part(at), member, entries.emplace_back()).read()) return false;
            member.dataAt += at;
            if (member.dataAt > bytes.size() || member.packedSize > bytes.size() - member.dataAt) return false;
            at = member.dataAt + member.packedSize;
        }
    }

    Unpacked unpack(size_t index, std::string_view, const StubSink& sink) override {
        const Member& member = members[index];
        if (member.method == LzhMethod::Unknown || member.method == LzhMethod::Folder) return Unpacked::Unsupported;
        StretchSource packed(bytes.part(member.dataAt, member.packedSize));
        uint64_t left = entries[index].size;
        const auto upToSize = [&](std::string_view piece) {
            piece = piece.substr(0, left);
            left -= piece.size();
            return sink(piece);
        };
        uint16_t crc = 0;
        if (!decoder) decoder.emplace();
        const LzhDataState state = decoder->run(member.method, packed, entries[index].size, upToSize, crc);
        if (state == LzhDataState::Stopped) return Unpacked::Stopped;
        return state == LzhDataState::Good && (!member.hasCrc || crc == member.crc) ? Unpacked::Good
                                                                                    : Unpacked::Damaged;
    }

private:
    Stretch bytes;
    std::vector<Member> members;
    std::optional<LzhDecoder> decoder;  // its window is large, and a damaged archive needs none
};

}  // namespace

std::unique_ptr<StubArchive> OpenStubLzh(const Stretch& bytes) {
    auto archive = std::make_unique<LzhArchive>(bytes);
    return archive->readHeaders() ? std::move(archive) : nullptr;
}
