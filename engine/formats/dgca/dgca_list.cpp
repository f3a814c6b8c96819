/*
 * Turns the printed listing of a DGCA archive into entries, one for each line that has the right
 * shape; headings and other lines drop out because they do not parse. A line is taken apart from
 * its right end, since the path stands first and may contain blanks. The checksum and the
 * attributes have fixed widths, then the sizes, the time and the date are taken off word by word,
 * and what remains is the path.
 */
#include "engine/formats/dgca/dgca_list.h"

#include <algorithm>
#include <array>
#include <charconv>

#include "common/text/path_words.h"

namespace {

template <typename Number>
bool parse(std::string_view text, Number& number, int base = 10) {
    // The whole text must be the number: "12x" and an empty text both fail.
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number, base);
    return error == std::errc{} && end == text.data() + text.size();
}

// Takes the last word off, with the blanks around it.
std::string_view lastWord(std::string_view& line) {
    line = line.substr(0, line.find_last_not_of(' ') + 1);
    const size_t blank = line.rfind(' ');
    const std::string_view word = line.substr(blank == line.npos ? 0 : blank + 1);
    line = line.substr(0, line.size() - word.size());
    line = line.substr(0, line.find_last_not_of(' ') + 1);
    return word;
}

// "2006/01/02" or "15:04:05"
bool parseThree(std::string_view text, char separator, std::array<uint32_t, 3>& numbers) {
    // The last number takes all that is left, so a fourth part as in "15:04:05:06" makes it fail.
    for (size_t at = 0; at < numbers.size(); ++at) {
        const size_t end = at + 1 < numbers.size() ? text.find(separator) : text.size();
        if (end == text.npos || !parse(text.substr(0, end), numbers[at])) return false;
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return true;
}

FileTime localTime(const std::array<uint32_t, 3>& date, const std::array<uint32_t, 3>& time) {
    constexpr uint32_t firstYear = 1980, lastYear = 2107;
    // The numbers are unsigned, so a month or day of 0 wraps to a huge value and is refused by the
    // same test as 13 or 32.
    if (date[0] < firstYear || date[0] > lastYear || date[1] - 1 > 11 || date[2] - 1 > 30) return NoTime;
    if (time[0] > 23 || time[1] > 59 || time[2] > 59) return NoTime;
    const uint32_t day = (date[0] - firstYear) << 9 | date[1] << 5 | date[2];
    // DOS time counts in steps of two seconds, so the odd one is added afterwards: 15:04:05 is
    // stored as 2 steps, which is 15:04:04, and gets one second more.
    const FileTime even = FromDosTime(day << 16 | time[0] << 11 | time[1] << 5 | time[2] / 2);
    constexpr FileTime second = 1'000'000'000;
    return even == NoTime ? NoTime : even + (time[2] % 2) * second;
}

}  // namespace

// After false the entry may be partly filled and is not to be used.
bool ParseDgcaLine(std::string_view line, DgcaEntry& entry) {
    constexpr size_t crcSize = 8, attributesSize = 9, gap = 2;
    while (line.ends_with('\r') || line.ends_with('\n')) line.remove_suffix(1);
    // The slash is that of the date. The least length is 8 + 1 + 9 + 2 = 20 bytes, without which
    // the cuts below would reach before the line's beginning.
    if (line.find('/') == line.npos || line.size() < crcSize + 1 + attributesSize + gap) return false;
    entry = {};
    ArcEntry& facts = entry.facts;
    if (!parse(line.substr(line.size() - crcSize), facts.crc, 16)) return false;
    line.remove_suffix(crcSize + 1);
    const std::string_view letters = line.substr(line.size() - attributesSize);
    line.remove_suffix(attributesSize + gap);

    std::array<uint32_t, 3> time{}, date{};
    // The order of these calls is the order of the columns from the right, as each lastWord
    // shortens the line.
    if (!parse(lastWord(line), facts.packedSize) || !parse(lastWord(line), facts.size) ||
        !parseThree(lastWord(line), ':', time) || !parseThree(lastWord(line), '/', date) || line.empty())
        return false;
    entry.path = line;
    std::replace(entry.path.begin(), entry.path.end(), '\\', '/');
    entry.path = WithoutSlash(entry.path);
    const auto has = [&](char letter) { return letters.find(letter) != letters.npos; };
    facts.attributes = static_cast<uint16_t>((has('A') ? AttributeArchive : 0) | (has('S') ? AttributeSystem : 0) |
                                             (has('H') ? AttributeHidden : 0) | (has('R') ? AttributeReadOnly : 0));
    if (has('D')) {
        facts.kind = EntryFolder | EntryOwnFolder;
        // Folders get -1 for both sizes, whatever numbers the line has.
        facts.size = facts.packedSize = -1;
    }
    facts.writeTime = localTime(date, time);
    facts.createTime = NoTime;
    facts.timeKind = TimeUnix;
    facts.parent = UINT32_MAX;
    facts.osType = 0xFF;
    return !entry.path.empty();
}

std::vector<DgcaEntry> ParseDgcaListing(std::string_view listing) {
    std::vector<DgcaEntry> entries;
    while (!listing.empty()) {
        const size_t end = std::min(listing.find('\n'), listing.size());
        DgcaEntry entry;
        if (ParseDgcaLine(listing.substr(0, end), entry)) {
            // Counts accepted lines only, so it equals the entry's place in the result.
            entry.facts.archiveIndex = static_cast<uint32_t>(entries.size());
            entries.push_back(std::move(entry));
        }
        // The last line may lack its line break; the limit keeps the cut within the text.
        listing.remove_prefix(std::min(end + 1, listing.size()));
    }
    return entries;
}
