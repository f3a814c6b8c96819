#include "engine/formats/tar/tar_reader.h"

#include <sys/stat.h>

#include <algorithm>
#include <charconv>

#include "engine/frontend/tidy_path.h"

namespace {

constexpr int64_t longestName = 1 << 20;  // no file system knows longer ones
// Records may hold the names of all files in a folder, or the map of a sparse file.
constexpr int64_t longestRecords = 1 << 28;
constexpr size_t mostStretches = 1 << 22;
constexpr size_t nameWidth = 100;

// What Solaris keeps beside a file: its access list, and files of attributes, which have all the same name.
constexpr char accessList = 'A', attributeRecord = 'E';
constexpr std::string_view attributeName = "/dev/null";
constexpr std::string_view macMark("\0\5\x16\7", 4);  // the beginning of what macOS keeps beside a file
// pixz packs a list of the entries behind the archive's end, so that it finds single ones sooner.
constexpr std::string_view pixzListMark("\xA6L2.\xD6\x14\xAE\xDB", 8);

std::optional<int64_t> decimal(std::string_view text) {
    int64_t value = 0;
    const auto [end, trouble] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (trouble != std::errc() || end != text.data() + text.size() || value < 0) return std::nullopt;
    return value;
}

bool isZero(std::string_view block) {
    return block.find_first_not_of('\0') == block.npos;
}

std::string_view fieldOf(std::string_view header, size_t at, size_t width) {
    return header.substr(at, width);
}

bool isBlank(std::string_view field) {
    return field.find_first_not_of(std::string_view("\0 ", 2)) == field.npos;
}

// The archiver star ends its headers like this.
bool isOfStar(std::string_view header) {
    return header.substr(508, 4) == std::string_view("tar\0", 4);
}

FileTime timeIn(std::string_view field) {
    if (isBlank(field)) return NoTime;
    const std::optional<int64_t> seconds = TarNumber(field);
    return seconds ? FromUnixTime(*seconds) : NoTime;
}

FileTime creationTimeIn(std::string_view header) {
    const FileTime time = timeIn(header.substr(357, 12));
    return time == 0 ? NoTime : time;
}

}  // namespace

bool TarReader::skipRest() {
    if (m_left) m_dataEndInZeros = false;
    const auto length = static_cast<uint64_t>(m_left + m_padding);
    m_left = m_padding = 0;
    return m_stream.skip(length) || cut();
}

std::string_view TarReader::contents() {
    if (m_left == 0) return {};
    const std::string_view part = m_stream.some(static_cast<uint64_t>(m_left));
    m_left -= static_cast<int64_t>(part.size());
    const std::string_view end = part.substr(part.size() - std::min(part.size(), TarBlockSize));
    m_dataEndInZeros = isZero(end) && (end.size() == TarBlockSize || m_dataEndInZeros);
    return part;
}

// All data of an extra header.
bool TarReader::readText(int64_t size, int64_t longest, std::string& text) {
    text.clear();
    if (size > longest) return fail();
    m_left = size;
    m_padding = TarPadded(size) - size;
    while (m_left) {
        const std::string_view part = contents();
        if (part.empty()) return cut();
        text += part;
    }
    return skipRest();
}

void TarReader::readRecords(std::string_view records, Known& known) {
    std::string_view key, value;
    const size_t length = records.size();
    const auto addNumber = [&](std::string_view number) {  // more than too many need no room
        if (known.sparseNumbers.size() <= 2 * mostStretches)
            known.sparseNumbers.push_back(decimal(number).value_or(-1));
    };
    while (NextPaxRecord(records, key, value)) {
        if (key == "path")
            known.path = value;
        else if (key == "linkpath")
            known.target = value;
        else if (key == "size")
            known.size = decimal(value);
        else if (key == "mtime")
            known.writeTime = PaxTime(value);
        else if (key == "ctime")
            known.changeTime = PaxTime(value);
        else if (key == "LIBARCHIVE.creationtime")
            known.createTime = PaxTime(value);
        else if (key == "GNU.sparse.name")
            known.sparseName = value;
        else if (key == "GNU.sparse.major")
            known.sparse = known.sparseMapAhead = value == "1";
        else if (key == "GNU.sparse.size" || key == "GNU.sparse.realsize")
            known.realSize = decimal(value);
        else if (key == "GNU.sparse.numblocks")
            known.sparse = true;
        else if (key == "GNU.sparse.offset" || key == "GNU.sparse.numbytes")
            addNumber(value);
        else if (key == "GNU.sparse.map") {
            known.sparseNumbers.clear();
            while (!value.empty()) {
                const size_t comma = std::min(value.find(','), value.size());
                addNumber(value.substr(0, comma));
                value.remove_prefix(std::min(comma + 1, value.size()));
            }
        }
    }
    // Only zeros may follow the last record, and nothing but zeros is a block that was lost.
    if (!records.empty() && (records.size() == length || !isZero(records))) m_broken = true;
}

bool TarReader::setStretches(const std::vector<int64_t>& numbers, TarEntry& entry) {
    int64_t at = 0, stored = 0;
    entry.stretches.clear();
    if (numbers.size() % 2 || numbers.size() > 2 * mostStretches) return fail();
    for (size_t i = 0; i < numbers.size(); i += 2) {
        const int64_t offset = numbers[i], length = numbers[i + 1];
        if (offset < at || length < 0 || offset > entry.size || length > entry.size - offset) return fail();
        if (length) entry.stretches.push_back({offset, length});
        at = offset + length;
        stored += length;
    }
    entry.sparse = true;
    return stored <= m_left || fail();
}

// The map stands in the header and, when it is long, in the blocks behind it. The archiver star has another header, may
// leave the map out of it, and counts those blocks as data.
bool TarReader::readOldSparse(const std::string& header, TarEntry& entry) {
    struct Places {
        size_t pair, more, size;
    };
    constexpr Places gnu = {386, 482, 483}, star = {356, 355, 452};
    constexpr size_t pairs = 4, blockPairs = 21, blockMoreAt = 504, prefixAt = 345;
    const bool isStar = isOfStar(header);
    const Places& places = isStar ? star : gnu;
    std::vector<int64_t> numbers;
    const auto take = [&numbers](std::string_view block, size_t at, size_t count) {
        for (size_t i = 0; i < count && !isZero(fieldOf(block, at + 24 * i, 24)); ++i) {
            numbers.push_back(TarNumber(fieldOf(block, at + 24 * i, 12)).value_or(-1));
            numbers.push_back(TarNumber(fieldOf(block, at + 24 * i + 12, 12)).value_or(-1));
        }
    };
    const bool isMapInHeader = !isStar || (!header[prefixAt] && !isZero(fieldOf(header, places.pair, 24)));
    if (isMapInHeader) take(header, places.pair, pairs);
    entry.size = std::max<int64_t>(TarNumber(fieldOf(header, places.size, 12)).value_or(0), 0);
    for (bool more = !isMapInHeader || header[places.more]; more;) {
        if (isStar && m_left < static_cast<int64_t>(TarBlockSize)) return fail();
        const std::string_view block = m_stream.block();
        if (block.size() < TarBlockSize || numbers.size() > mostStretches) return fail();
        if (isStar) m_left -= static_cast<int64_t>(TarBlockSize);
        take(block, 0, blockPairs);
        more = block[blockMoreAt];
    }
    if (!setStretches(numbers, entry)) return false;
    int64_t stored = 0;
    for (const TarEntry::Stretch& stretch : entry.stretches) stored += stretch.length;
    return stored == m_left || fail();  // a form that is not known here would give the file wrong contents
}

// The data begin with the map: lines of decimal numbers, filled up to whole blocks.
bool TarReader::readSparseMapAhead(TarEntry& entry) {
    std::string line;
    std::vector<int64_t> numbers;
    int64_t wanted = -1;
    while (wanted < 0 || static_cast<int64_t>(numbers.size()) < wanted) {
        if (m_left < static_cast<int64_t>(TarBlockSize)) return fail();
        const std::string_view block = m_stream.block();
        if (block.size() < TarBlockSize) return fail();
        m_left -= static_cast<int64_t>(TarBlockSize);
        for (const char letter : block) {
            if (letter != '\n') {
                line += letter;
                continue;
            }
            const std::optional<int64_t> number = decimal(line);
            line.clear();
            if (!number) return fail();
            if (wanted >= 0)
                numbers.push_back(*number);
            else if (*number > static_cast<int64_t>(mostStretches))
                return fail();
            else
                wanted = 2 * *number;
            if (static_cast<int64_t>(numbers.size()) == wanted) break;
        }
        if (line.size() > TarBlockSize) return fail();
    }
    return setStretches(numbers, entry);
}

bool TarReader::fill(const std::string& header, const Known& known, TarEntry& entry) {
    constexpr size_t prefixAt = 345, prefixWidth = 155, shortPrefixWidth = 131, sparsePrefixWidth = 107;
    const char flag = header[156];
    const bool isPosix = header.compare(257, 6, "ustar", 6) == 0;
    const bool isGnu = header.compare(257, 8, "ustar  ", 8) == 0;

    entry.name = known.sparseName ? *known.sparseName : known.path ? *known.path : "";
    if (entry.name.empty()) {
        entry.name = TarText(fieldOf(header, 0, nameWidth));
        // The archiver star has two times in the last 24 bytes of this field, and for a sparse file its map and size.
        const size_t width = !isOfStar(header) ? prefixWidth : flag == 'S' ? sparsePrefixWidth : shortPrefixWidth;
        const std::string_view prefix = TarText(fieldOf(header, prefixAt, width));
        if (isPosix && !prefix.empty()) {
            entry.name = std::string(prefix).append(prefix.ends_with('/') ? "" : "/").append(entry.name);
        }
    }
    entry.target = known.target ? *known.target : std::string(TarText(fieldOf(header, 157, nameWidth)));

    // The oldest archives tell a folder only by its name. Incremental ones of GNU have type 'D' for folders, with a
    // list of what was in them as contents.
    const bool namesFolder = entry.name.ends_with('/');
    entry.type = flag == '1'                                                        ? TarEntry::HardLink
                 : flag == '2'                                                      ? TarEntry::Link
                 : flag == '5' || flag == 'D' || (namesFolder && !known.sparseName) ? TarEntry::Folder
                                                                                    : TarEntry::File;
    const std::string_view mode = fieldOf(header, 100, 8);
    const int64_t usual = entry.type == TarEntry::Folder ? 0755 : 0644;
    const auto permissions = static_cast<uint32_t>(isBlank(mode) ? usual : TarNumber(mode).value_or(usual)) & 07777;
    entry.mode = permissions | (entry.type == TarEntry::Folder ? S_IFDIR
                                : entry.type == TarEntry::Link ? S_IFLNK
                                                               : S_IFREG);
    entry.writeTime = known.writeTime.value_or(timeIn(fieldOf(header, 136, 12)));
    entry.createTime = known.createTime   ? *known.createTime
                       : known.changeTime ? *known.changeTime
                       : isGnu            ? creationTimeIn(header)
                                          : NoTime;
    entry.stored = entry.size = entry.type == TarEntry::File ? m_left : 0;
    entry.sparse = false;
    entry.stretches.clear();
    if (flag == 'S') return readOldSparse(header, entry);
    if (!known.sparse || entry.type != TarEntry::File) return true;
    entry.size = known.realSize.value_or(0);
    return known.sparseMapAhead ? readSparseMapAhead(entry) : setStretches(known.sparseNumbers, entry);
}

bool TarReader::next(TarEntry& entry) {
    m_passedDamage = false;
    while (!m_ended) {
        const Found found = find(entry);
        if (found == Found::Entry) return true;
        m_passedDamage |= found == Found::Damage;
        m_mayLackEntries |= m_passedDamage;
        m_broken |= m_passedDamage;
        m_ended = found == Found::Nothing;
    }
    return false;
}

// One of the headers that describe the entry behind them. False: it is damaged.
bool TarReader::readExtra(char flag, int64_t size, bool isFirst, Known& known, bool& hasRecords) {
    const bool isName = flag == 'L' || flag == 'N' || flag == 'K';
    std::string text;
    if (!readText(size, isName ? longestName : longestRecords, text)) return false;
    if (flag == 'g') {
        readRecords(text, m_global);
        if (isFirst) known = m_global;
    } else if (isName) {
        (flag == 'K' ? known.target : known.path) = TarText(text);
        m_broken |= TarText(text).empty();
    } else {
        known.sparseNumbers.clear();
        readRecords(text, known);
        hasRecords = true;
    }
    return true;
}

TarReader::Found TarReader::find(TarEntry& entry) {
    constexpr uint64_t endMark = 2 * TarBlockSize, longestRecord = 1 << 20;  // that programs fill up with zeros
    constexpr uint64_t recordSize = 20 * TarBlockSize;                       // the usual one: all of an empty archive
    if (!skipRest()) return Found::Nothing;
    Known known = m_global;
    bool hasRecords = false, afterExtra = false, isAttribute = false;
    uint64_t zeros = 0;  // bytes of the end
    while (true) {
        const std::string_view block = m_stream.block();
        if (block.empty() && m_stream.passUnreadable()) return Found::Damage;
        if (!block.empty() && isZero(block)) {
            zeros += block.size();
            continue;
        }
        if (zeros && block.starts_with(pixzListMark)) {
            m_stream.skip(UINT64_MAX);
            return Found::Nothing;
        }
        // A crash has taken all contents, or there were none: tar had failed in front of the compressor.
        const bool isLost = zeros > recordSize || m_stream.position() == 0;
        if (block.empty() && isLost && zeros == m_stream.position()) cut();
        m_isSoundToEnd |= zeros >= endMark && zeros <= longestRecord && !m_broken;
        if (block.size() < TarBlockSize) {
            if (!block.empty() || afterExtra) cut();
            m_lacksEnd = zeros == 0 || zeros > longestRecord;
            m_endsInZeros = zeros >= endMark;
            // Longer records and disks end at whole mebibytes. There the last file may be an image that is sound.
            m_breaksOffInZeros = zeros > longestRecord && m_dataEndInZeros && m_stream.position() % longestRecord != 0;
            return Found::Nothing;
        }
        if (zeros && m_stream.repeatsRecord(m_stream.position() - TarBlockSize)) {
            m_stream.skip(UINT64_MAX);
            return Found::Nothing;
        }
        m_broken |= zeros != 0;
        if (!TarChecksumIsRight(block)) return Found::Damage;
        m_dataEndInZeros = false;
        const std::string header(block);
        const std::optional<int64_t> size = TarNumber(fieldOf(header, 124, 12));
        if (!size || *size < 0 || *size > INT64_MAX / 2) return Found::Damage;
        const char flag = header[156];
        if (flag == 'L' || flag == 'N' || flag == 'K' || flag == 'x' || flag == 'X' || flag == 'g') {
            if (!readExtra(flag, *size, !afterExtra, known, hasRecords)) return Found::Damage;
            afterExtra |= flag != 'g';
            continue;
        }
        // They stand before what they describe, lists of AIX behind it.
        if (flag == accessList || flag == attributeRecord) {
            m_left = *size;
            m_padding = TarPadded(m_left) - m_left;
            if (!skipRest()) return Found::Nothing;
            isAttribute = flag == attributeRecord;
            continue;
        }
        m_left = known.size.value_or(*size);
        if (m_left > INT64_MAX / 2) {
            m_left = 0;
            return Found::Damage;
        }
        // Links and folders have no data, whatever size stands there; only pax means it.
        const bool dataless = flag == '2' || flag == '5' || (flag == '1' && !hasRecords);
        if (dataless) m_left = 0;
        m_padding = TarPadded(m_left) - m_left;
        // Devices and pipes; 'V' is the label of a volume.
        const bool isSpecial = flag == '3' || flag == '4' || flag == '6';
        const bool passedOver = isSpecial || flag == 'V' || flag == TarVolumeGoesOn ||
                                (isAttribute && TarText(fieldOf(header, 0, nameWidth)) == attributeName);
        m_broken |= flag == TarVolumeGoesOn;
        if (!passedOver) {
            entry.form = hasRecords ? TarForm::Pax : TarIsPosixMagic(header) ? TarForm::Posix : TarForm::Gnu;
            entry.index = m_count++;
            if (!fill(header, known, entry)) return Found::Damage;
            entry.isMacCompanion = MayBeMacCompanion(entry.name) && m_left > 0 && m_stream.ahead().starts_with(macMark);
            return Found::Entry;
        }
        if (TarEntry special; isSpecial && fill(header, known, special))
            m_specialFiles.push_back(std::move(special.name));
        if (!skipRest()) return Found::Nothing;
        known = m_global;
        hasRecords = afterExtra = isAttribute = false;
    }
}
