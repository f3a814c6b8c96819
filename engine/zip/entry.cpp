/*
 * Turns the records of the central directory into ZipEntry values and answers what they mean:
 * kind, mode, time and name. ParseCentralHeader reads the fixed numbers and then lets the extra
 * fields replace or refine them; the texts remain views of the caller's bytes. ZipTimes and
 * ZipNames work on such an entry afterwards. Both keep state between calls, a table of hours and a
 * text buffer, so one object cannot serve two threads at once.
 */
#include "engine/zip/entry.h"

#include <sys/stat.h>

#include <algorithm>
#include <climits>

#include "common/archives/bytes.h"
#include "common/settings/profile.h"
#include "common/text/coding.h"
#include "common/text/names.h"
#include "engine/codecs/inflate.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/tidy_path.h"
#include "engine/frontend/zone_shift.h"

namespace {

// Of the strong encryption: DES, RC2, 3DES in two lengths, AES, the corrected RC2 and RC4.
constexpr uint16_t algorithms[] = {0x6601,          0x6602,          0x6603, 0x6609, ZipStrongAes128,
                                   ZipStrongAes192, ZipStrongAes256, 0x6702, 0x6801};

// Decides whether the upper half of the external attributes is taken as a mode, and whether a
// backslash in a name is an ordinary character.
bool isUnix(uint8_t host) {
    constexpr uint8_t unixHost = 3, beOs = 16, macOs = 19;
    return host == unixHost || host == beOs || host == macOs;
}

// Each number is taken only if its short form is all ones, so the place of a number in the field
// depends on those before it. With size 5 and a packed size of all ones, the first 8 bytes are the
// packed size.
void readZip64(ByteReader field, ZipEntry& entry) {
    if (entry.size == UINT32_MAX && field.left() >= 8) entry.size = field.u64();
    if (entry.packedSize == UINT32_MAX && field.left() >= 8) entry.packedSize = field.u64();
    if (entry.headerAt == UINT32_MAX && field.left() >= 8) entry.headerAt = field.u64();
    if (entry.disk == UINT16_MAX && field.left() >= 4) entry.disk = field.u32();
}

void readWindowsTimes(ByteReader field, ZipEntry& entry) {
    field.skip(4);
    while (field.left() >= 4) {
        const uint16_t tag = field.u16(), size = field.u16();
        // Taking the value out of the field first moves past it, so that unknown tags are skipped
        // whole.
        ByteReader value(field.text(size));
        if (tag != 1 || size != 24) continue;
        const FileTime written = FromWindowsTime(value.u64());
        value.skip(8);
        // Without a write time the whole block is passed over, and a time from another field stays
        // in force.
        if (written == NoTime) continue;
        entry.written = written;
        entry.created = FromWindowsTime(value.u64());
        entry.timeKind = TimeWindows;
    }
}

// 32 bits reach to 2038, or without a sign to 2106. The DOS date tells which of them is meant.
FileTime readUnixTime(ByteReader& field, const ZipEntry& entry) {
    // The top 7 bits of the DOS time count years from 1980, so 58 is 2038. The seconds 0x80000000
    // then mean January 2038; with 57 in the date they are negative and mean December 1901.
    constexpr uint32_t yearAt = 25, firstYear = 1980, lastSignedYear = 2038;
    const bool isLate = (entry.dosTime >> yearAt) + firstYear >= lastSignedYear;
    const uint32_t seconds = field.u32();
    return FromUnixTime(isLate ? int64_t{seconds} : static_cast<int32_t>(seconds));
}

// The central directory's field has all flags but only the write time.
void readUnixTimes(ByteReader field, ZipEntry& entry) {
    const uint8_t flags = field.u8();
    // Windows times win in either order: found earlier they end this call, found later they
    // overwrite what it stored.
    if (entry.timeKind == TimeWindows || !(flags & 1) || field.left() < 4) return;
    entry.written = readUnixTime(field, entry);
    entry.timeKind = TimeUnix;
    if (flags & 2) field.skip(4);
    // The flags can promise times that are not there, so the length is asked again before this one
    // is read.
    if (flags & 4 && field.left() >= 4) entry.created = readUnixTime(field, entry);
}

// Macs wrote no other exact time for many years. It begins with the time of the last reading.
void readOldUnixTimes(ByteReader field, ZipEntry& entry) {
    // The weakest of the three sources: it fills in only while nothing but the DOS time is known,
    // and a later UnixTime field still replaces it.
    if (entry.timeKind != TimeDos || field.left() < 8) return;
    field.skip(4);
    entry.written = readUnixTime(field, entry);
    entry.timeKind = TimeUnix;
}

void readUnicodeName(ByteReader field, ZipEntry& entry) {
    const uint8_t version = field.u8();
    const uint32_t crc = field.u32();
    const std::string_view name = field.text(field.left());
    // The checksum ties this name to the raw one. If a tool renamed the entry and left the field
    // alone, they no longer agree and the raw name counts.
    if (version <= 1 && !name.empty() && crc == Crc32(0, entry.rawName) && IsValidUtf8(name)) entry.unicodeName = name;
}

void readExtra(ZipEntry& entry) {
    ByteReader extra(entry.extra);
    while (extra.left() >= 4) {
        const uint16_t id = extra.u16(), size = extra.u16();
        // A field that claims more than is left ends the reading; what earlier fields gave is
        // kept.
        if (size > extra.left()) return;
        ByteReader field(extra.text(size));
        switch (id) {
            case ZipField::Zip64:
                readZip64(field, entry);
                break;
            case ZipField::WindowsTimes:
                readWindowsTimes(field, entry);
                break;
            case ZipField::UnixTime:
                readUnixTimes(field, entry);
                break;
            case ZipField::OldUnix:
                readOldUnixTimes(field, entry);
                break;
            case ZipField::UnicodeName:
                readUnicodeName(field, entry);
                break;
            case ZipField::StrongEncryption: {
                field.skip(2);
                const uint16_t algorithm = field.u16();
                // None of the listed numbers is 1 to 3, so hasAes() cannot take a strong
                // encryption for an AES strength. Other numbers leave the algorithm as it was.
                if (std::ranges::count(algorithms, algorithm)) entry.algorithm = algorithm;
                break;
            }
            case ZipField::Aes:
                entry.aesVersion = field.u16();
                field.skip(2);
                entry.algorithm = field.u8();
                // Replaces the 99 of the header, so from here on the entry has the method its data
                // was packed with.
                entry.method = field.u16();
                break;
        }
    }
}

}  // namespace

// An empty field gives an empty view, a missing one gives nothing; callers that treat both alike
// must say so.
std::optional<std::string_view> FindZipField(std::string_view extra, uint16_t id) {
    ByteReader fields(extra);
    while (fields.left() >= 4) {
        const uint16_t found = fields.u16(), size = fields.u16();
        const std::string_view field = fields.text(size);
        if (found == id) return field;
    }
    return std::nullopt;
}

uint32_t ZipEntry::mode() const {
    // For other systems these bits are no mode, though isLink() may still find a link, which then
    // gets full permissions.
    const uint32_t stored = isUnix(host()) ? external >> 16 : 0;
    if (stored == 0) return isLink() ? S_IFLNK | 0777 : 0;
    if ((stored & S_IFMT) == S_IFLNK) return stored;
    if (IsDeviceOrPipe(stored)) return 0;  // from which the data came, and which tells nothing about a file
    // Some writers store only the permissions.
    return (stored & 07777) | (isFolder() ? S_IFDIR : S_IFREG);
}

bool ZipEntry::isLink() const {
    constexpr uint32_t reparsePoint = 0x400, dosBits = 0xFF;
    const bool hasLinkMode = (external >> 16 & S_IFMT) == S_IFLNK;
    if (isUnix(host())) return hasLinkMode;
    // Apart from the lowest byte the attributes must be exactly the reparse bit: 0x420 passes,
    // 0x2420 does not. The target is the entry's data, so its size must be that of a possible
    // path.
    return (hasLinkMode || (external & ~dosBits) == reparsePoint) && size > 0 && size < PATH_MAX;
}

bool ZipEntry::hasUnmarkedName() const {
    // The UTF-8 flag counts only if the bytes bear it out; a flag on invalid bytes leaves the name
    // unmarked.
    return !IsAscii(rawName) && unicodeName.empty() && !(flags & ZipFlagUtf8 && IsValidUtf8(rawName));
}

bool ZipEntry::isFolder() const {
    if (rawName.ends_with('/') || unicodeName.ends_with('/')) return true;
    // A slash at the end settles it whatever the size, but the weaker signs below count only for
    // entries without data, so that a file with contents is not lost to a wrong attribute.
    if (size != 0 || isLink()) return false;
    if (external & ZipFolderBit || (isUnix(host()) && (external >> 16 & S_IFMT) == S_IFDIR)) return true;
    const bool isUtf8 = IsAscii(rawName) || (flags & ZipFlagUtf8 && IsValidUtf8(rawName));
    return !isUnix(host()) && rawName.ends_with('\\') && isUtf8;  // in old code pages a letter can end like that
}

// On failure `bytes` stays where it was, but `entry` may already be reset or partly filled and
// must not be used.
bool ParseCentralHeader(std::string_view& bytes, ZipEntry& entry) {
    ByteReader header(bytes);
    if (header.u32() != ZipCentralMark || bytes.size() < ZipCentralSize) return false;
    entry = {};
    entry.madeBy = header.u16();
    entry.neededBy = header.u16();
    entry.flags = header.u16();
    entry.method = header.u16();
    entry.dosTime = header.u32();
    entry.crc = header.u32();
    entry.packedSize = header.u32();
    entry.size = header.u32();
    const uint16_t nameLength = header.u16(), extraLength = header.u16(), commentLength = header.u16();
    entry.disk = header.u16();
    header.skip(2);
    entry.external = header.u32();
    entry.headerAt = header.u32();
    entry.rawName = header.text(nameLength);
    entry.extra = header.text(extraLength);
    header.skip(commentLength);
    if (!header.ok()) return false;
    // Has to come after all fixed numbers: ZIP64 looks for all ones in them, Unix times need the
    // DOS date, and the Unicode name is checked against the raw one.
    if (!entry.extra.empty()) readExtra(entry);
    bytes.remove_prefix(header.position());
    return true;
}

FileTime ZipTimes::fromDos(uint32_t value) {
    if (value == 0) return NoTime;
    constexpr uint32_t spread = 0x9E3779B1;  // so that hours of different months do not share a place
    // Drops 5 bits of double seconds and 6 of minutes, which leaves date and hour. For 10:30:20
    // the table gives 10:00:00, and 30 * 60 + 10 * 2 = 1820 seconds are added.
    const uint32_t key = value >> 11;
    Hour& hour = m_hours[(key * spread >> 16) % m_hours.size()];
    // An unused place has key 0, which values below 2048 share, so the start is asked as well.
    if (hour.key != key || hour.start == NoTime) hour = {key, FromDosTime(key << 11)};
    if (hour.start == NoTime) return FromDosTime(value);
    return hour.start + ((value >> 5 & 63) * 60 + (value & 31) * 2) * 1'000'000'000LL;
}

FileTime ZipTimes::written(const ZipEntry& entry, uint8_t& kind) {
    kind = entry.timeKind;
    if (kind == TimeWindows || (kind == TimeUnix && isUnix(entry.host()))) return entry.written;
    const FileTime local = fromDos(entry.dosTime);
    // Tools that change only the old time leave the exact one behind; then the old one holds. But an archive that was
    // made in another zone, as by a server, has the same time in both.
    const auto [earlier, later] = std::minmax(local, entry.written);
    constexpr uint32_t firstDosTime = 0x00210000;  // 1980-01-01, which stands for all days before it, too
    const bool isOlder = entry.dosTime == firstDosTime && entry.written < local;
    // DOS times go in steps of two seconds, so 10:30:21.7 beside a DOS time of 10:30:20 is no
    // change, and the exact time is kept. A larger gap needs one of the other reasons, or the DOS
    // time is returned.
    if (kind == TimeUnix && (local == NoTime || isOlder || later / 1'000'000'000 - earlier / 1'000'000'000 <= 2 ||
                             IsZoneShift(later, earlier))) {
        return entry.written;
    }
    kind = TimeDos;
    return local;
}

ZipNames::ZipNames()
    : m_compose(GetProfileInt({"Option", "NfdToNfc"})), m_skipMac(GetProfileInt({"Option", "SkipMacRes"})) {}

std::string ZipNames::text(const ZipEntry& entry, std::string_view bytes) const {
    if (entry.flags & ZipFlagUtf8 && IsValidUtf8(bytes)) return std::string(bytes);
    return (entry.coding ? *entry.coding : m_usual).text(bytes);
}

std::optional<std::string> ZipNames::linkTarget(const ZipEntry& entry, std::string_view contents) const {
    if (!entry.isLink()) return std::nullopt;
    std::string target = text(entry, contents);
    if (m_compose) target = NfdToNfcName(target, true);  // as the names of the files are
    if (isUnix(entry.host())) return target;
    // The letter must be unsigned: where char has a sign, the bytes of UTF-8 beyond ASCII would be
    // negative and pass for control characters.
    if (std::ranges::any_of(target, [](unsigned char letter) { return letter < ' '; })) return std::nullopt;
    std::ranges::replace(target, '\\', '/');
    return target;
}

// The result views either the entry's own bytes or m_room. Each step that changes the text writes
// to m_room and points `name` there again, since the buffer may have moved.
std::string_view ZipNames::path(const ZipEntry& entry) {
    std::string_view name = entry.unicodeName.empty() ? entry.rawName : entry.unicodeName;
    const bool ascii = IsAscii(name);
    if (!ascii) {
        m_room = entry.unicodeName.empty() ? text(entry, name) : std::string(name);
        if (m_compose) m_room = NfdToNfcName(m_room, true);
        name = m_room;
    }
    // Works on decoded text, because in old code pages the byte of a backslash can be half of a
    // letter. A name that also has a slash is left alone: "a\\b" becomes "a/b", but "a/b\\c"
    // stays.
    if (!isUnix(entry.host()) && name.find('\\') != name.npos && name.find('/') == name.npos) {
        if (ascii) m_room = name;
        std::ranges::replace(m_room, '\\', '/');
        name = m_room;
    }
    if (std::string tidy = IsTidyPath(name) ? std::string() : TidyPath(name); !tidy.empty())
        name = m_room = std::move(tidy);
    if (entry.isFolder() && !name.ends_with('/')) {
        // Copies only if the name is not in m_room yet; otherwise it would be assigned from
        // itself.
        if (name.data() != m_room.data()) m_room = name;
        m_room += '/';
        name = m_room;
    }
    return name;
}

bool ZipNames::keepsDecomposed(std::string_view path) const {
    // When composing is on, path() has already done it, so the answer is no without a look at the
    // text.
    return !m_compose && !IsAscii(path) && NfdToNfcName(path, true) != path;
}

bool ZipNames::isLeftOut(std::string_view path) const {
    return m_skipMac && (path.starts_with("__MACOSX/") || path.ends_with(".DS_Store"));
}
