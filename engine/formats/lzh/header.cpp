/*
 * Takes one LZH header apart into an LzhHeader. ParseLzhHeader reads the fields that all levels
 * share, then parseOld (levels 0 and 1) or parseNew (from 2 on) checks the sum or CRC and reads
 * the rest, with readChain for the extended headers. What these say about the name gathers in a
 * NameParts, as its pieces and the code page may come in any order; makePath decodes and joins
 * them when the chain is through. All take from one ByteReader, so the calls must keep the order
 * of the bytes.
 */
#include "engine/formats/lzh/header.h"

#include <sys/stat.h>

#include <algorithm>
#include <array>

#include "common/archives/bytes.h"
#include "common/archives/crc16.h"
#include "common/archives/entry.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/formats/lzh/extended.h"

namespace {

// What the extended headers of one member say about its name.
struct NameParts {
    std::string name, folder;  // in an old code page or UTF-8
    std::u16string wideName, wideFolder;
    int codePage = 0;
    // UINT32_MAX says that no CRC was found: it lies above all 16-bit sums, so 0 and 0xFFFF stay
    // real values. Only when it is replaced does crcAt hold a place.
    uint32_t crc = UINT32_MAX;  // of the whole header
    size_t crcAt = 0;
};

// Stops at the first control character and leaves an odd last byte unread: 中文, a tab and "x" give
// 中文.
std::u16string wideText(std::string_view bytes) {
    std::u16string text;
    ByteReader reader(bytes);
    while (reader.left() >= 2) {
        const uint16_t unit = reader.u16();
        if (unit < 32) break;  // the name ends there
        text += unit == 0xFFFF ? u'/' : static_cast<char16_t>(unit);
    }
    return text;
}

// Behind the name may stand a note on the file, from an Amiga.
void takeName(std::string_view bytes, LzhHeader& header, NameParts& parts) {
    const size_t end = std::min(bytes.find('\0'), bytes.size());
    parts.name = bytes.substr(0, end);
    if (end < bytes.size()) header.comment = bytes.substr(end + 1);
}

// header.system and header.level must be set before, as the Unix types ask for them. Attributes,
// times and long sizes of an unfit length are passed over, so what the base header said stays.
void readExtended(uint8_t type, std::string_view data, LzhHeader& header, NameParts& parts) {
    ByteReader reader(data);
    switch (type) {
        case LzhExtended::Name:
            takeName(data, header, parts);
            return;
        case LzhExtended::Folder:
            parts.folder = data;
            std::ranges::replace(parts.folder, '\xFF', '/');
            return;
        case LzhExtended::Comment:
            header.comment = data;
            return;
        case LzhExtended::Attributes:
            if (data.size() >= 2) header.attributes = reader.u16();
            return;
        case LzhExtended::WindowsTimes:
            if (data.size() != 24) return;
            header.createTime = FromWindowsTime(reader.u64());
            if (const FileTime written = FromWindowsTime(reader.u64()); written != NoTime) {
                header.writeTime = written;
                header.timeKind = TimeWindows;
            }
            header.readTime = FromWindowsTime(reader.u64());
            return;
        case LzhExtended::LongSizes:
            if (data.size() != 16) return;
            header.packedSize = reader.u64();
            header.size = reader.u64();
            return;
        case LzhExtended::WideName:
            parts.wideName = wideText(data);
            return;
        case LzhExtended::WideFolder:
            parts.wideFolder = wideText(data);
            return;
        case LzhExtended::CodePage:
            parts.codePage = static_cast<int>(reader.u32());
            return;
        case LzhExtended::UnixMode:
            if (data.size() >= 2 && header.system != 'K' && header.system != '9')  // OS-9 has other bits
                header.mode = reader.u16();
            else
                header.further.emplace_back(type, data);
            return;
        case LzhExtended::UnixTime:
            // Level 1 has only a DOS time in front, in steps of two seconds; levels 2 and 3 begin
            // with seconds since 1970 and need no second source.
            if (data.size() >= 4 && header.level == 1) {
                header.writeTime = FromUnixTime(reader.u32());
                header.timeKind = TimeUnix;
            }
            header.further.emplace_back(type, data);
            return;
        case LzhExtended::ModeAndTimes:
            return;  // made anew from what else is known
        default:
            header.further.emplace_back(type, data);
    }
}

// Walks the chain that begins with the size at `at`. False when a size leads out of the header.
bool readChain(std::string_view bytes, size_t at, size_t width, LzhHeader& header, NameParts& parts) {
    while (true) {
        ByteReader reader(bytes.substr(std::min(at, bytes.size())));
        const uint64_t size = width == 4 ? reader.u32() : reader.u16();
        if (!reader.ok()) return false;
        // 1 and 2 end the chain like 0, being too small for a type and a next size.
        if (size <= 2) break;
        at += width;
        // `at` has just passed a size field that could be read, so it is not beyond the end and
        // the subtraction cannot wrap.
        if (size < width + 1 || size > bytes.size() - at) return false;
        const auto type = static_cast<uint8_t>(bytes[at]);
        // The size counts the type, the data and the next size field. With a width of 2 a size of
        // 5 leaves 5 - 2 - 1 = 2 bytes of data.
        const std::string_view data = bytes.substr(at + 1, size - width - 1);
        if (type != LzhExtended::HeaderCrc) {
            readExtended(type, data, header, parts);
        } else if (parts.crc == UINT32_MAX && data.size() >= 2) {
            // The first CRC counts, later ones are ignored. Its place is kept because crcFits must
            // blank these bytes.
            parts.crc = ByteReader(data).u16();
            parts.crcAt = at + 1;
        }
        at += size - width;
    }
    return true;
}

// The sum covers all bytes; an odd byte that only fills up the header is left out by some writers.
bool crcFits(std::string_view bytes, const NameParts& parts) {
    if (parts.crc == UINT32_MAX) return true;
    std::string zeroed(bytes);
    zeroed[parts.crcAt] = zeroed[parts.crcAt + 1] = 0;
    if (Crc16(0, zeroed) == parts.crc) return true;
    zeroed.pop_back();
    return Crc16(0, zeroed) == parts.crc;
}

bool isUnixLike(uint8_t system) {
    return system == 'U' || system == 'm' || system == 'X';
}

// On old Macintosh disks "/" is a letter and ":" the separator.
void swapMacSeparators(std::string& name) {
    // One pass for both, since two replacements in a row would make the signs one: "a/b:c" becomes
    // "a:b/c".
    for (char& c : name) c = c == '/' ? ':' : c == ':' ? '/' : c;
}

// Without empty and "." parts, as everybody else knows the entry.
void makePlain(std::string& path) {
    if (!path.starts_with('/') && !path.starts_with("./") && path.find("//") == path.npos &&
        path.find("/./") == path.npos)
        return;
    // The parts move forward within the same string. `to` never passes `from`, so nothing unread
    // is overwritten.
    size_t to = 0;
    for (size_t from = 0; from < path.size();) {
        // A part keeps its "/"; the last may have none and ends with the path. "./sub//b.txt"
        // falls into "./", "sub/", "/" and "b.txt" and leaves "sub/b.txt".
        const size_t end = std::min(path.find('/', from), path.size() - 1) + 1;
        const std::string_view part = std::string_view(path).substr(from, end - from);
        if (part != "/" && part != "./") {
            std::copy(path.begin() + from, path.begin() + end, path.begin() + to);
            to += end - from;
        }
        from = end;
    }
    path.resize(to);
}

bool makePath(const LzhNames& names, NameParts& parts, LzhHeader& header) {
    if (parts.folder.find('\0') != std::string::npos) return false;  // a sector was lost
    if (header.system == 'm') swapMacSeparators(parts.name);
    // Amiga's archivers leave the folder's last separator out.
    if (!parts.folder.empty() && !parts.folder.ends_with('/')) parts.folder += '/';
    if (!parts.wideFolder.empty() && !parts.wideFolder.ends_with(u'/')) parts.wideFolder += u'/';
    const std::string stored = parts.folder + parts.name;
    if (!parts.codePage && !IsAscii(stored)) header.unmarked = stored;
    std::string path = names.text(stored, parts.codePage);
    const int page = parts.codePage        ? parts.codePage
                     : IsValidUtf8(stored) ? LzhExtended::Utf8
                                           : names.coding.codePage();
    header.oldPage = page == LzhExtended::Utf8 || IsAscii(stored) ? 0 : page;
    // Some writers give in UTF-16 only the part that needs it.
    if (!parts.wideName.empty() || !parts.wideFolder.empty()) {
        // Each half is chosen by itself: a narrow folder "sub/" and a wide name 가 give "sub/가".
        const auto best = [&](const std::u16string& wide, const std::string& narrow) {
            return wide.empty() ? names.text(narrow, parts.codePage) : Utf16ToUtf8(wide);
        };
        path = best(parts.wideFolder, parts.folder) + best(parts.wideName, parts.name);
    }
    const bool isFolder = LzhMethodOf(header.method) == LzhMethod::Folder;
    if (path.empty()) return isFolder;  // some old archivers lost the names of folders
    // Must follow the decoding: in code page 932 the second byte of 表 is 0x5C, a backslash, and
    // replacing it in the raw bytes would tear the letter apart.
    if (header.level == 0 || !isUnixLike(header.system)) std::ranges::replace(path, '\\', '/');
    header.comment = names.text(header.comment, parts.codePage);
    path = names.composed(std::move(path));
    const bool isLink = S_ISLNK(header.mode);
    // A link is stored as its name, "|" and its target. It gets no "/" at the end, even with the
    // folder method.
    if (const size_t bar = path.find('|'); isLink && bar != std::string::npos) {
        header.link = path.substr(bar + 1);
        path.resize(bar);
    } else if (isFolder && !path.ends_with('/')) {
        path += '/';
    }
    makePlain(path);
    header.path = std::move(path);
    return true;
}

uint8_t sumOf(std::string_view bytes) {
    uint8_t sum = 0;
    for (const char byte : bytes) sum = static_cast<uint8_t>(sum + static_cast<uint8_t>(byte));
    return sum;
}

// What follows the CRC of a level-0 header. Unix writers leave time and mode there.
void readOldExtension(ByteReader& reader, LzhHeader& header) {
    header.system = 0;
    if (reader.left() == 0) return;
    const uint8_t system = reader.u8();
    // Behind the letter come 1 skipped byte, 4 of time, 2 of mode and 4 that are not read, 11 in
    // all. With fewer, nothing is taken and the system stays 0.
    if (system != 'U' || reader.left() < 11) return;
    header.system = system;
    reader.skip(1);
    header.writeTime = FromUnixTime(reader.u32());
    header.timeKind = TimeUnix;
    header.mode = reader.u16();
}

LzhHeaderState parseOld(std::string_view bytes, ByteReader& reader, LzhHeader& header, NameParts& parts) {
    const size_t size = static_cast<uint8_t>(bytes[0]);
    if (bytes.size() < size + 2 || sumOf(bytes.substr(2, size)) != static_cast<uint8_t>(bytes[1]))
        return LzhHeaderState::Damaged;
    const size_t nameLength = reader.u8();
    takeName(reader.text(nameLength), header, parts);
    // A backslash will do, as makePath turns it into "/" in level 0 whatever the system.
    if (header.level == 0) std::ranges::replace(parts.name, '\xFF', '\\');
    // The name's length ends the first 22 bytes, 2 of which the size does not count: 20 plus the
    // name leaves no room for a CRC.
    header.hasCrc = header.level == 1 || size != nameLength + 20;
    if (!header.hasCrc) {
        header.system = 0;
        return reader.ok() ? LzhHeaderState::Good : LzhHeaderState::Damaged;
    }
    header.crc = reader.u16();
    if (!reader.ok()) return header.level == 0 ? LzhHeaderState::Unsupported : LzhHeaderState::Damaged;
    if (header.level == 0) {
        readOldExtension(reader, header);
        return LzhHeaderState::Good;
    }
    std::ranges::replace(parts.name, '\xFF', '/');
    header.system = reader.u8();
    // 25 is the 20 from above with the CRC, the system's letter and the first extended size. The
    // base header is size + 2 bytes long, so that last field lies at `size`.
    if (!reader.ok() || size < nameLength + 25 || !readChain(bytes, size, 2, header, parts))
        return LzhHeaderState::Damaged;
    const uint64_t chain = bytes.size() - size - 2;  // counts as packed data in the header
    if (chain > header.packedSize) return LzhHeaderState::Damaged;
    // A header of 40 bytes whose first byte says 30 has 8 bytes of chain; a packed size of 108
    // becomes 100.
    header.packedSize -= chain;
    return LzhHeaderState::Good;
}

LzhHeaderState parseNew(std::string_view bytes, ByteReader& reader, LzhHeader& header, NameParts& parts) {
    header.crc = reader.u16();
    header.system = reader.u8();
    const bool isLevel3 = header.level == 3;
    // Level 3 has its whole size in 4 bytes at 24, which pushes the chain to 28. The system's
    // letter is read before, as readExtended asks for it.
    if (!reader.ok() || !readChain(bytes, isLevel3 ? 28 : 24, isLevel3 ? 4 : 2, header, parts) ||
        !crcFits(bytes, parts))
        return LzhHeaderState::Damaged;
    return LzhHeaderState::Good;
}

}  // namespace

LzhNames::LzhNames() : m_compose(GetProfileInt({"Option", "NfdToNfc"})) {}

// A marked page counts before any guess.
std::string LzhNames::text(std::string_view bytes, int markedPage) const {
    if (IsAscii(bytes) || markedPage == LzhExtended::Utf8) return std::string(bytes);
    if (markedPage) {
        bool lossy = false;
        std::string decoded = DecodeText(bytes, markedPage, &lossy);
        // A page that cannot read all the bytes is taken for a wrong mark, and the text goes on to
        // the guess.
        if (!lossy) return decoded;
    }
    if (unmarked) unmarked(bytes);
    return coding.text(bytes);
}

std::string LzhNames::composed(std::string text) const {
    return m_compose && !IsAscii(text) ? NfdToNfcName(text, true) : text;
}

LzhHeaderState ParseLzhHeader(std::string_view bytes, const LzhNames& names, LzhHeader& header) {
    // The caller may use one header for many members; nothing of the last one stays.
    header = {};
    if (bytes.size() < 22) return LzhHeaderState::Damaged;
    ByteReader reader(bytes);
    reader.skip(2);
    header.method = reader.text(5);
    header.packedSize = reader.u32();
    header.size = reader.u32();
    const uint32_t time = reader.u32();
    header.attributes = reader.u8();
    header.level = reader.u8();
    const bool isNew = header.level >= 2;
    header.writeTime = isNew ? FromUnixTime(time) : FromDosTime(time);
    header.timeKind = isNew ? TimeUnix : TimeDos;

    NameParts parts;
    const LzhHeaderState state =
        isNew ? parseNew(bytes, reader, header, parts) : parseOld(bytes, reader, header, parts);
    if (state != LzhHeaderState::Good) return state;
    return makePath(names, parts, header) ? LzhHeaderState::Good : LzhHeaderState::Suspicious;
}
