/*
 * Finds the filter category of an entry for one column, and collects the categories that occur in
 * a set of rows. Names, sizes, ratios and ages are compared with fixed limits, while type, method
 * and attributes use the column's own text. among asks of for each row, drops repeats and empties
 * and sorts what is left; title then takes off the mark that the sort needed.
 */
#include "app/views/column_filter.h"

#include <algorithm>
#include <iterator>
#include <unordered_set>

#include "common/look/controls.h"
#include "common/look/text.h"
#include "common/text/coding.h"
#include "common/text/names.h"

namespace {

constexpr int64_t kilo = 1024, mega = kilo * 1024;
constexpr int64_t day = 86400;
constexpr int shiftJis = 932;

struct Step {
    int64_t below;
    const char* category;
};

// Picks the first step whose bound lies above the value, so the steps must rise. With a bound of
// 10 KB, 10239 bytes fall below it and 10240 go on to the next step. A value that no bound exceeds
// has no category.
template <size_t count>
QString stepOf(const Step (&steps)[count], int64_t value) {
    const auto found =
        std::find_if(std::begin(steps), std::end(steps), [&](const Step& step) { return value < step.below; });
    return found == std::end(steps) ? QString() : QString::fromUtf8(found->category);
}

QString sizeCategory(int64_t bytes) {
    static constexpr Step steps[] = {
        {0, "????"},
        {10 * kilo, "*00 - 10 KB"},
        {100 * kilo, "*110 - 100 KB"},
        {mega, "*2100 KB - 1 MB"},
        {16 * mega, "*31 - 16 MB"},
        {128 * mega, "*416 MB - 128 MB"},
        {256 * mega, "*5128 - 256 MB"},
        {512 * mega, "*6256 - 500 MB"},
        {1024 * mega, "*7512 MB - 1 GB"},
        {INT64_MAX, "*81 GB -"},
    };
    return stepOf(steps, bytes);
}

QString ratioCategory(int64_t thousandths) {
    static constexpr Step steps[] = {{200, "*00% - 19.9%"},
                                     {400, "*120% - 39.9%"},
                                     {600, "*240% - 59.9%"},
                                     {800, "*360% - 79.9%"},
                                     {1000, "*480% - 99.9%"}};
    // PackedRatio gives -1 where there is no ratio. 1000 to 1009, that is 100.0 to 100.9 percent,
    // still count as 100; from 1010 up there is no category.
    if (thousandths < 0 || thousandths >= 1010) return {};
    if (thousandths < 1000) return stepOf(steps, thousandths);
    return GetUiLanguage() ? "*5100% [非圧縮]" : "*5100% [NoCompression]";
}

// By the first character as the old Japanese code page writes it; nothing when it is of no such kind.
QString nameCategory(std::string_view name) {
    bool isForeign = false;
    // One character that the code page lacks is enough: "a한국" is filed under Unicode and not under
    // A.
    const std::string old = IsAscii(name) ? std::string(name) : EncodeText(name, shiftJis, &isForeign);
    if (isForeign) return NfdToNfcName(name, true) == name ? "*8Unicode [NFC]" : "*9Unicode [NFD]";
    const auto byte = [&](size_t place) { return place < old.size() ? static_cast<unsigned char>(old[place]) : 0; };
    // The bit 0x20 makes a small letter of a capital: Q, 0x51, becomes 0x71. Past the end byte
    // gives 0, so an empty name matches nothing below.
    const int first = byte(0), letter = first | 0x20;
    if (letter >= 'a' && letter <= 'z') return letter <= 'h' ? "*0A - H" : letter <= 'p' ? "*1I - P" : "*2Q - Z";
    if (first >= '0' && first <= '9') return "*30 - 9";
    // Half-width kana take one byte, so the low byte of the code is whatever follows, and the
    // range covers it whole: 0xB1 and then 0xB2 make 0xB1B2. That range lies inside the one of the
    // kanji and has to be tested first.
    static constexpr struct {
        int first, last;  // codes of two bytes
        const char* category;
    } scripts[] = {{0xA100, 0xDFFF, "*4半角カナ"},
                   {0x829F, 0x82F1, "*5かな"},
                   {0x8340, 0x8396, "*6カナ"},
                   {0x889F, 0xFC4B, "*7漢字"}};
    const int code = first << 8 | byte(1);
    for (const auto& script : scripts) {
        if (code >= script.first && code <= script.last) return script.category;
    }
    return {};
}

int dayOfMonth(time_t time) {
    struct tm parts {};
    localtime_r(&time, &parts);
    return parts.tm_mday;
}

}  // namespace

// Keeps a reference to the entries, which must outlive this object. The time is read once, so the
// rows are judged from the same moment.
EntryCategories::EntryCategories(const ArcEntryMap& entries, Column column, ArchiveTypeCode type)
    : m_entries(entries),
      m_column(column),
      m_type(type),
      m_now(time(nullptr)),
      m_ages(Tr(Str::FilterAgeList).split(';')),
      m_otherNames(Tr(Str::FilterOther)) {}

QString EntryCategories::of(uint32_t entry) const {
    const ArcEntry& facts = m_entries[entry];
    const bool isAboutPacking = m_column == Column::PackedSize || m_column == Column::Ratio;
    if (IsFolder(facts) || (isAboutPacking && m_type == ArchiveTypeCode::Ftp)) return {};
    switch (m_column) {
        case Column::Name: {
            const QString category = nameCategory(m_entries.name(entry));
            return category.isEmpty() ? m_otherNames : category;
        }
        case Column::Size:
            return sizeCategory(facts.size);
        case Column::PackedSize:
            return sizeCategory(facts.packedSize);
        case Column::Ratio:
            return ratioCategory(PackedRatio(facts));
        case Column::Modified:
            return ageOf(facts.writeTime);
        case Column::Created:
            return ageOf(facts.createTime);
        case Column::Type:
        case Column::Method:
        case Column::Attributes:
            return ColumnText(m_entries, entry, m_column, m_type);
        case Column::Crc:
            return {};
    }
    return {};
}

QString EntryCategories::ageOf(FileTime time) const {
    if (time == NoTime) return {};
    static constexpr int64_t limits[] = {day,       7 * day,   30 * day,   90 * day,
                                         183 * day, 365 * day, 1095 * day, 1825 * day};
    const time_t written = ToTimespec(time).tv_sec;
    const int64_t age = m_now - written;
    // Finds the first limit not below the age: 8 days pass 1 and 7 and stop at 30, place 2. An age
    // beyond the last limit gives place 8, so the list needs nine texts; a missing one yields an
    // empty category. A time in the future has a negative age and starts at place 0.
    const auto* limit = std::lower_bound(std::begin(limits), std::end(limits), age);
    auto place = static_cast<qsizetype>(limit - std::begin(limits));
    // A file from 23:00 is ten hours old at 09:00 and would otherwise count as today's.
    if (place == 0 && dayOfMonth(written) != dayOfMonth(m_now)) place = 1;  // yesterday
    return m_ages.value(place);
}

std::vector<QString> EntryCategories::among(const std::vector<uint32_t>& rows) const {
    std::unordered_set<QString> found;
    for (uint32_t row : rows) found.insert(of(row));
    found.erase(QString());
    std::vector<QString> categories(found.begin(), found.end());
    // Read as one number with the digit in front, "*2100 KB - 1 MB" would be 2100 and come after
    // "*31 - 16 MB" with 31, though its place is 2 and the other's is 3.
    std::sort(categories.begin(), categories.end(), [](const QString& a, const QString& b) {
        // The digit of the place must not run together with the digits of the title.
        if (a.startsWith('*') && b.startsWith('*') && a[1] != b[1]) return a[1] < b[1];
        return ComparePathsLogical(FromQString(a), FromQString(b)) < 0;
    });
    return categories;
}

QString EntryCategories::title(const QString& category) {
    return category.startsWith('*') ? category.mid(2) : category;
}
