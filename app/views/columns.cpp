/*
 * Turns the facts about an archive's entries into column titles and texts, and sorts rows by them.
 * Texts and sort keys share their helpers, so a folder's size is the sum of its contents in both.
 * SortByName puts folders first and gives a full order; SortByColumn then sorts folders and files
 * apart by a number for each row and leaves equal keys as they stood. Unknown sizes and ratios are
 * negative, which shows as a blank and sorts before the known ones.
 */
#include "app/views/columns.h"

#include <sys/stat.h>

#include <algorithm>
#include <cmath>
#include <map>

#include "app/views/entry_texts.h"
#include "app/widgets/file_types.h"
#include "common/look/text.h"
#include "common/text/names.h"
#include "common/text/sizes.h"

namespace {

int64_t packedSize(const ArcEntryMap& entries, uint32_t entry) {
    const ArcEntry& facts = entries[entry];
    return IsFolder(facts) ? static_cast<int64_t>(entries.totals(entry).packedSize) : facts.packedSize;
}

int64_t plainSize(const ArcEntryMap& entries, uint32_t entry) {
    const ArcEntry& facts = entries[entry];
    return IsFolder(facts) ? static_cast<int64_t>(entries.totals(entry).size) : facts.size;
}

// The link kinds are tested first, so a link that is also a folder shows its link letter and not
// D. The archive bit counts only for what is neither link nor folder.
char kindLetter(const ArcEntry& entry) {
    if (entry.kind & EntryHardLink) return 'H';
    if (entry.kind & EntryFolderLink) return 'J';
    if (IsLink(entry)) return 'L';
    return IsFolder(entry) ? 'D' : entry.attributes & AttributeArchive ? 'A' : '-';
}

// Four letters, and a fifth for encrypted entries. A hidden read-only file with the archive bit
// gives "A-HR", a plain folder "D--W".
std::string attributeLetters(const ArcEntry& entry) {
    std::string letters(1, kindLetter(entry));
    letters += entry.attributes & AttributeSystem ? 'S' : '-';
    letters += entry.attributes & AttributeHidden ? 'H' : '-';
    letters += entry.attributes & AttributeReadOnly ? 'R' : 'W';
    if (entry.encryption != EncryptState::None) letters += 'G';
    return letters;
}

QString crcText(uint32_t crc, int digits) {
    // 0 is taken as no checksum. Short values are filled up: 0x1A2B with 8 digits becomes
    // 00001A2B.
    return crc ? QString("%1").arg(crc, digits, 16, QChar('0')).toUpper() : QString();
}

QString sizeText(int64_t bytes) {
    return bytes < 0 ? QString() : ToQString(FormatSizeText(static_cast<uint64_t>(bytes), SizeForm::Column));
}

// "-rwxr-xr-x  [755]", as sites show it.
QString permissionText(const ArcEntry& entry) {
    QString text(S_ISLNK(entry.mode) ? "l" : IsFolder(entry) ? "d" : "-");
    // The bits run from 8 down to 0, and the remainder by 3 picks the letter: bit 8 gives 2 and r,
    // bit 7 gives 1 and w, bit 6 gives 0 and x. In 0755 bits 4 and 1 are clear, which are the w of
    // the group and of the others.
    for (int bit = 8; bit >= 0; --bit) text += entry.mode >> bit & 1 ? "xwr"[bit % 3] : '-';
    return text + QString("  [%1]").arg(entry.mode & 0777, 3, 8, QChar('0'));
}

QString typeText(const ArcEntryMap& entries, uint32_t entry) {
    if (entries[entry].kind & EntryFolderLink) return "Junction";
    if (IsLink(entries[entry])) return Tr(Str::SymbolicLink);
    if (entries[entry].kind & EntryHardLink) return "Hardlink";
    return IsFolder(entries[entry]) ? Tr(Str::FolderTypeName) : FileTypeText(entries.name(entry));
}

// Texts of which a list has few different ones are compared by their place among them.
template <typename Text>
std::vector<int64_t> textKeys(const std::vector<uint32_t>& rows, Text text) {
    using Value = decltype(text(0));
    // The map first collects the different texts and keeps them sorted; numbering it afterwards
    // makes the numbers rise with the texts. Deflate, Store, Deflate becomes 0, 1, 0. text runs
    // twice for each row and must give the same both times, or find would miss.
    std::map<Value, int64_t> places;
    for (uint32_t row : rows) places.try_emplace(text(row));
    int64_t next = 0;
    for (auto& [value, place] : places) place = next++;
    std::vector<int64_t> keys;
    keys.reserve(rows.size());
    for (uint32_t row : rows) keys.push_back(places.find(text(row))->second);
    return keys;
}

template <typename Number>
std::vector<int64_t> numberKeys(const std::vector<uint32_t>& rows, Number number) {
    std::vector<int64_t> keys;
    keys.reserve(rows.size());
    for (uint32_t row : rows) keys.push_back(number(row));
    return keys;
}

std::vector<int64_t> sortKeys(const ArcEntryMap& entries, const std::vector<uint32_t>& rows, Column column,
                              ArchiveTypeCode type) {
    switch (column) {
        case Column::Name:
            // Empty keys tell SortByColumn to leave the rows in the order they came in.
            return {};
        case Column::Size:
            return numberKeys(rows, [&](uint32_t row) { return plainSize(entries, row); });
        case Column::PackedSize:
            return numberKeys(rows, [&](uint32_t row) { return packedSize(entries, row); });
        case Column::Modified:
            return numberKeys(rows, [&](uint32_t row) { return entries[row].writeTime; });
        case Column::Created:
            return numberKeys(rows, [&](uint32_t row) { return entries[row].createTime; });
        case Column::Ratio:
            return numberKeys(rows, [&](uint32_t row) { return PackedRatio(entries[row]); });
        case Column::Crc:
            return numberKeys(rows, [&](uint32_t row) { return int64_t(entries[row].crc); });
        case Column::Type:
            return textKeys(rows, [&](uint32_t row) { return typeText(entries, row); });
        case Column::Method:
            return textKeys(rows, [&](uint32_t row) { return entries.method(row); });
        case Column::Attributes:
            // Here the column shows permissions, so the mode itself is the key.
            if (type == ArchiveTypeCode::Ftp)
                return numberKeys(rows, [&](uint32_t row) { return int64_t(entries[row].mode); });
            return textKeys(rows, [&](uint32_t row) { return attributeLetters(entries[row]); });
    }
    return {};
}

struct NamedRow {
    uint64_t start;  // of the key, so that most comparisons need not touch the text
    std::string key;
    uint32_t row;
};

}  // namespace

bool IsFolder(const ArcEntry& entry) {
    return entry.kind & EntryFolder;
}
bool IsLink(const ArcEntry& entry) {
    // The kind rules out hard links even when linkAt is set, so callers test for those separately.
    return (entry.linkAt != 0 || S_ISLNK(entry.mode)) && !(entry.kind & EntryHardLink);
}

// True when the packed size is more than about twice the size plus 2 KB. For a size of 1000, 4049
// halves to 2024 and leaves 1000, which is not above the size; 4050 leaves 1001 and is.
bool IsSizeOfBlock(int64_t packedSize, int64_t size) {
    constexpr int64_t mostOverhead = 1024;
    return packedSize / 2 - mostOverhead > size;
}

// Counts in thousandths: 599 packed bytes of 1000 give 599, shown as 59.9%. -1 means no ratio, and
// turning away a size of 0 also keeps it out of the division.
int64_t PackedRatio(const ArcEntry& entry) {
    if (IsFolder(entry) || entry.size <= 0 || entry.packedSize < 0) return -1;
    if (IsSizeOfBlock(entry.packedSize, entry.size)) return -1;
    return std::llround(static_cast<double>(entry.packedSize) * 1000 / static_cast<double>(entry.size));
}

QString TimeText(FileTime time) {
    return time == NoTime ? QString() : ToQString(FormatDateTimeText(time, "%Y/%m/%d %H:%M:%S"));
}

QString ColumnTitle(Column column, const ArcFile& archive) {
    const bool isSite = archive.type == ArchiveTypeCode::Ftp;
    if (column == Column::Crc && archive.type == ArchiveTypeCode::Lzh) return "CRC16";
    if (column == Column::Attributes && isSite) return Tr(Str::ColumnPermissions);
    if (column == Column::Method && isSite) return Tr(Str::ColumnOwner);
    if (column == Column::Method && archive.headerKind == SevenZipFormatId::Pe) return Tr(Str::ColumnCpuArchitecture);
    // Indexed by the value of Column, so the order here must follow that type.
    static constexpr Str titles[columnCount] = {
        Str::ColumnName,  Str::ColumnSize,   Str::ColumnFileType,   Str::ColumnModified, Str::ColumnPackedSize,
        Str::ColumnRatio, Str::ColumnMethod, Str::ColumnAttributes, Str::ColumnCrc32,    Str::ColumnCreated};
    return Tr(titles[static_cast<int>(column)]);
}

QString ColumnText(const ArcEntryMap& entries, uint32_t entry, Column column, ArchiveTypeCode type) {
    const ArcEntry& facts = entries[entry];
    if (type == ArchiveTypeCode::Ftp) {  // nobody has counted what is in its folders
        if (column == Column::PackedSize || column == Column::Ratio) return {};
        if (column == Column::Size && IsFolder(facts)) return {};
        if (column == Column::Method) return ToQString(entries.method(entry));  // the owner, of a folder too
        // A mode of 0 falls through to the attribute letters below.
        if (column == Column::Attributes && facts.mode) return permissionText(facts);
    }
    switch (column) {
        case Column::Name:
            return OneLine(ToQString(entries.name(entry)));
        case Column::Size:
            return sizeText(plainSize(entries, entry));
        case Column::Type:
            return typeText(entries, entry);
        case Column::Modified:
            return TimeText(facts.writeTime);
        case Column::PackedSize: {
            // Formats that pack all files as one stream tell no packed sizes, and their sum is no 0.
            const int64_t packed = packedSize(entries, entry);
            // A folder with 5000 bytes in it and a packed sum of 0 gets a blank, but in a 7z
            // archive the 0 is shown.
            const bool isUnknown = IsFolder(facts) && packed == 0 && plainSize(entries, entry) > 0;
            return isUnknown && type != ArchiveTypeCode::SevenZip ? QString() : sizeText(packed);
        }
        case Column::Ratio: {
            const int64_t thousandths = PackedRatio(facts);
            return thousandths < 0 ? QString() : QString::number(static_cast<double>(thousandths) / 10, 'f', 1) + "%";
        }
        case Column::Method:
            return IsFolder(facts) ? QString() : ToQString(entries.method(entry));
        case Column::Attributes:
            return ToQString(attributeLetters(facts));
        case Column::Crc:
            // Lzh checksums have 16 bits, hence four digits.
            return crcText(facts.crc, type == ArchiveTypeCode::Lzh ? 4 : 8);
        case Column::Created:
            return TimeText(facts.createTime);
    }
    return {};
}

void SortByName(const ArcEntryMap& entries, std::vector<uint32_t>& rows) {
    std::vector<NamedRow> named;
    named.reserve(rows.size());
    for (uint32_t row : rows) {
        std::string key = LogicalSortKey(entries.name(row));
        uint64_t start = 0;
        // Packs the first eight bytes with the first one highest, so comparing two numbers orders
        // them as comparing the bytes would. "ab" becomes 0x6162000000000000. Without the cast a
        // byte above 0x7F could turn negative and overwrite the bits above it.
        for (size_t i = 0; i < 8; ++i) start = start << 8 | (i < key.size() ? static_cast<unsigned char>(key[i]) : 0);
        named.push_back({start, std::move(key), row});
    }
    const auto folders = std::stable_partition(named.begin(), named.end(),
                                               [&](const NamedRow& row) { return IsFolder(entries[row.row]); });
    const auto before = [](const NamedRow& a, const NamedRow& b) {
        if (a.start != b.start) return a.start < b.start;
        // Equal starts still leave the rest of the key open. Equal keys fall back to the row
        // number, because std::sort promises no order among equals and the list could otherwise
        // change between sorts.
        const int order = a.key.compare(b.key);
        return order != 0 ? order < 0 : a.row < b.row;
    };
    std::sort(named.begin(), folders, before);
    std::sort(folders, named.end(), before);
    std::transform(named.begin(), named.end(), rows.begin(), [](const NamedRow& row) { return row.row; });
}

void SortByColumn(const ArcEntryMap& entries, std::vector<uint32_t>& rows, Column column, ArchiveTypeCode type) {
    const std::vector<int64_t> keys = sortKeys(entries, rows, column, type);
    if (keys.empty()) return;
    struct KeyedRow {
        int64_t key;
        uint32_t row;
    };
    std::vector<KeyedRow> keyed;
    keyed.reserve(rows.size());
    for (size_t i = 0; i < rows.size(); ++i) keyed.push_back({keys[i], rows[i]});
    // Finds the border but does not make it: the rows must come with the folders in front, as
    // SortByName leaves them. A folder behind the first file would be sorted among the files.
    const auto folders =
        std::find_if(keyed.begin(), keyed.end(), [&](const KeyedRow& row) { return !IsFolder(entries[row.row]); });
    const auto before = [](const KeyedRow& a, const KeyedRow& b) { return a.key < b.key; };
    // Stable, so rows with equal keys keep the order they had: after SortByName, files of one size
    // stay sorted by name.
    std::stable_sort(keyed.begin(), folders, before);
    std::stable_sort(folders, keyed.end(), before);
    std::transform(keyed.begin(), keyed.end(), rows.begin(), [](const KeyedRow& row) { return row.row; });
}
