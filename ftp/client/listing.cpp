/*
 * Turns the text of a server's folder listing into RemoteItem entries. ParseListing cuts the text
 * into lines for ParseListingLine, which tells the DOS style from the Unix one by the first three
 * characters. Both parsers cut words with takeWord and gather the date in a Calendar, whose time()
 * applies the server's zone. The words are views into the line, and their places in it tell where
 * the name begins. ParseFacts is a separate way in for one MLST reply, and the permission
 * functions turn mode bits into letters and back.
 */
#include "ftp/client/listing.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <ctime>

#include "common/text/names.h"

namespace {

constexpr size_t permissionLetters = 10;
constexpr int secondsPerMinute = 60;

// The text must be a number from end to end: "12a", "+5", an empty word, a negative number and one
// too large for Number give nothing. Callers rely on this to tell a column of digits from a name.
template <typename Number = int>
std::optional<Number> numberOf(std::string_view text) {
    Number number = 0;
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    if (error != std::errc() || end != text.data() + text.size() || number < 0) return std::nullopt;
    return number;
}

// Cuts the next word off the front of `text`; at the end of the line the word is empty. Words are
// views of the line, whose addresses readIsoTime and parseUnixLine compare.
std::string_view takeWord(std::string_view& text) {
    text.remove_prefix(std::min(text.find_first_not_of(' '), text.size()));
    const std::string_view word = text.substr(0, text.find(' '));
    text.remove_prefix(word.size());
    return word;
}

int fullYear(int year) {
    constexpr int firstOfLastCentury = 60;
    // 99 gives 1999, 60 gives 1960 and 05 gives 2005.
    return year >= 100 ? year : year < firstOfLastCentury ? 2000 + year : 1900 + year;
}

// "Jan", and "1月" where a Japanese server's own "ls" makes the listing.
std::optional<int> monthOf(std::string_view word) {
    for (const std::string_view sign : {"\xE6\x9C\x88", "\xB7\xEE", "\x8C\x8E"}) {  // in UTF-8, EUC-JP, Shift_JIS
        // The range is not checked here: "13月" gives 13, which Calendar::time turns into NoTime.
        if (word.ends_with(sign)) return numberOf(word.substr(0, word.size() - sign.size()));
    }
    constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    // "Mar" is found at 6 and gives 6 / 3 + 1 = 3, while "anF" is found at 1, no multiple of
    // three, and is refused.
    const size_t place = word.size() == 3 ? months.find(word) : months.npos;
    if (place == months.npos || place % 3) return std::nullopt;
    return static_cast<int>(place / 3) + 1;
}

struct Calendar {
    int year = 0, month = 1, day = 1, hour = 0, minute = 0;
    bool hasClock = false;

    // The colon alone makes a word a time, and digits that can't be read count as 0. Two
    // characters are taken for the minute, so "15:04:05" and "03:04PM" both give 4.
    bool readClock(std::string_view word) {
        const size_t colon = word.find(':');
        if (colon == word.npos) return false;
        hasClock = true;
        hour = numberOf(word.substr(0, colon)).value_or(0) % 24;
        minute = numberOf(word.substr(colon + 1, 2)).value_or(0);
        return true;
    }
    FileTime time(const ListingClock& clock) const {
        if (year > 9999 || month < 1 || month > 12 || day < 1 || day > 31) return NoTime;
        tm parts{.tm_min = minute, .tm_hour = hour, .tm_mday = day, .tm_mon = month - 1, .tm_year = year - 1900};
        parts.tm_isdst = -1;
        // A clock time is the server's: timegm takes it as UTC and the zone is subtracted, so
        // 12:00 at 540 minutes is 03:00 UTC. A day alone becomes midnight in this computer's own
        // zone.
        return FromUnixTime(hasClock ? timegm(&parts) - int64_t{clock.zone} * secondsPerMinute : mktime(&parts));
    }
};

// Where a line has none. Months to come are those of last year, but for their first days: a server's clock may be a day
// ahead, and it may lie farther east.
int yearOf(int month, int day, const tm& now) {
    constexpr int mostAhead = 2;
    if (month == now.tm_mon + 1) return now.tm_year + 1900;
    tm soon = now;
    // timegm carries the days over, so December 31 and two days give January 2 of the next year.
    // January 1 then gets the new year, while November 30 comes after January 2 in the calendar
    // and gets the old one.
    soon.tm_mday += mostAhead;
    timegm(&soon);
    return soon.tm_year + 1900 - (std::pair(month, day) > std::pair(soon.tm_mon + 1, soon.tm_mday));
}

// The words of a line that tell when its file was written, from the first that is given on.
struct WrittenTime {
    Calendar date;
    size_t words = 3;
};

// "Jan 31 15:04", "Jan 31 2024"
WrittenTime readUsualTime(const std::string_view* words, const tm& now) {
    WrittenTime time{{now.tm_year + 1900, monthOf(words[0]).value_or(1), numberOf(words[1]).value_or(1)}};
    Calendar& date = time.date;
    if (date.readClock(words[2])) {
        date.year = yearOf(date.month, date.day, now);
    } else if (words[2].size() == 2 || words[2].size() == 4) {
        date.year = fullYear(numberOf(words[2]).value_or(date.year));
    }
    return time;
}

// "2024-01-31 15:04", "2024-01-31 15:04:05.123456789 +0900", "01-31 15:04" or "2024-01-31", where a server's own "ls"
// is told to write one of them.
std::optional<WrittenTime> readIsoTime(const std::string_view* words, const tm& now) {
    constexpr size_t dayLength = 5, fullLength = 10;
    std::string_view day = words[0];
    std::optional<int> year = now.tm_year + 1900;
    const bool hasYear = day.size() == fullLength && day[4] == '-';
    if (hasYear) {
        year = numberOf(day.substr(0, 4));
        day.remove_prefix(fullLength - dayLength);
    }
    if (day.size() != dayLength || day[2] != '-') return std::nullopt;
    const std::optional<int> month = numberOf(day.substr(0, 2)), inMonth = numberOf(day.substr(3));
    if (!year || !month || !inMonth) return std::nullopt;
    WrittenTime time{{*year, *month, *inMonth}, 1};
    // After the day alone a second blank stands in front of the name.
    const bool hasClock = words[1].data() == words[0].data() + words[0].size() + 1 && time.date.readClock(words[1]);
    if (!hasClock) return hasYear ? std::optional(time) : std::nullopt;
    if (!hasYear) time.date.year = yearOf(*month, *inMonth, now);
    // A fraction of a second is followed by the zone as a word of its own, which is counted so
    // that the name begins behind it.
    time.words = words[1].find('.') == words[1].npos ? 2 : 3;
    return time;
}

// "drwxr-xr-x 2 owner group 4096 Jan  1 12:00 name". Some servers leave out the group, and a device has two numbers for
// a size, so the columns are counted from the month. NetWare writes "d [RWCEAFMS] owner 512 Jan  1 12:00  name".
std::optional<RemoteItem> parseUnixLine(std::string_view line, const ListingClock& clock) {
    constexpr size_t usualMonth = 5, firstMonth = 3, lastMonth = 7;
    std::array<std::string_view, lastMonth + 3> words;
    // Shifted by the zone first, so that gmtime_r gives the server's own calendar day for yearOf.
    const time_t seconds = ToTimespec(clock.now).tv_sec + int64_t{clock.zone} * secondsPerMinute;
    tm now{};
    gmtime_r(&seconds, &now);
    std::string_view rest = line;
    for (std::string_view& word : words) word = takeWord(rest);
    const bool isNetWare = words[0].size() == 1 && words[1].starts_with('[');
    if ((words[0].size() < permissionLetters && !isNetWare) ||
        std::string_view("-dlbcps").find(words[0][0]) == line.npos)
        return std::nullopt;
    size_t month = firstMonth;
    std::optional<WrittenTime> written;
    // The month is looked for behind a number, the size. In "1 Jan May 7 Feb  3 99" the owner Jan
    // stands before word 3, where the search starts, and May follows no number, so Feb is found.
    // The first match ends the search, and a date within the name is not reached.
    for (; month <= lastMonth && !written; ++month) {
        if (!numberOf<int64_t>(words[month - 1])) continue;
        written = readIsoTime(&words[month], now);
        if (!written && monthOf(words[month]) && numberOf(words[month + 1]))
            written = readUsualTime(&words[month], now);
    }
    // The loop steps once more after a match, hence the one less. Without a match the usual place
    // is read, where an unreadable month or day counts as 1.
    month = written ? month - 1 : usualMonth;
    if (!written) written = readUsualTime(&words[month], now);
    const std::string_view last = words[month + written->words - 1];
    if (last.empty()) return std::nullopt;
    const size_t start = static_cast<size_t>(last.data() - line.data());
    std::string_view name = line.substr(std::min(start + last.size() + 1, line.size()));
    // A year is narrower than a time. Where it was not padded in front, the padding is no part of the name.
    const bool isYear = last.size() == 4 && numberOf(last) && line[start - 2] != ' ';
    // "Jan  2  1999  blank first" has a padded year, and the name keeps its second blank; in "Jan
    // 2 1999  padded" that blank is cut off.
    if ((isYear || written->words == 1) && name.starts_with(' ')) name.remove_prefix(1);
    if (isNetWare) name.remove_prefix(std::min(name.find_first_not_of(' '), name.size()));

    RemoteItem item;
    // Cuts off a "+" or a count of links behind the ten letters. NetWare's single letter is too
    // short for mode(), which gives 0 for it.
    item.permissions = words[0].substr(0, permissionLetters);
    item.kind = line[line.find_first_not_of(' ')] == 'd' ? RemoteItem::Folder
                : item.permissions[0] == 'l'             ? RemoteItem::Link
                                                         : RemoteItem::File;
    // A long count of links may have grown together with the permissions.
    const size_t owner = words[0].size() > permissionLetters + 1 ? 1 : 2;
    item.owner = words[owner];
    // With the owner at 2, a month at 5 leaves word 3 for the group, while a month at 4 leaves
    // room for the size alone.
    if (owner + 2 < month) item.group = words[owner + 1];
    item.size = numberOf<int64_t>(words[month - 1]).value_or(-1);
    item.time = written->date.time(clock);
    item.tellsDayAlone = !written->date.hasClock;
    constexpr std::string_view arrow = " -> ";
    // Links alone are split, at the first arrow, as a file may be named "a -> b".
    if (const size_t place = name.find(arrow); item.kind == RemoteItem::Link && place != name.npos) {
        item.linkTarget = name.substr(place + arrow.size());
        name = name.substr(0, place);
    }
    item.name = name;
    return item;
}

// "01-31-24  03:04PM  <DIR>  name"
std::optional<RemoteItem> parseDosLine(std::string_view line, const ListingClock& clock) {
    // The order matters: `columns` is taken behind the time and before the size, so the places
    // below count from the end of the time.
    const std::string_view day = takeWord(line), time = takeWord(line), columns = line, size = takeWord(line);
    constexpr size_t yearAt = 6;
    if (day.size() <= yearAt) return std::nullopt;
    Calendar date{fullYear(numberOf(day.substr(yearAt)).value_or(0)), numberOf(day.substr(0, 2)).value_or(0),
                  numberOf(day.substr(3, 2)).value_or(0)};
    if (!date.readClock(time)) return std::nullopt;
    // 12:04AM gives 12 % 12 = 0 and 03:04PM gives 3 + 12 = 15. Without AM or PM the hour stays as
    // it is.
    if (time.ends_with('M')) date.hour = date.hour % 12 + (time.ends_with("PM") ? 12 : 0);
    RemoteItem item;
    item.kind = size == "<DIR>" ? RemoteItem::Folder : size.starts_with('<') ? RemoteItem::Link : RemoteItem::File;
    item.permissions = item.kind == RemoteItem::Folder ? "D--W" : "---W";
    item.size = numberOf<int64_t>(size).value_or(-1);
    item.time = date.time(clock);
    // Behind the columns of Windows itself further blanks belong to the name. Other servers align in their own ways.
    constexpr size_t sizeEnd = 21, folderMarkEnd = 12, nameAt = 22;
    const size_t end = columns.size() - line.size();
    size_t name = std::min(columns.find_first_not_of(' ', end), columns.size());
    // With <DIR> ending at 12 and the first letter at 23, the name begins at 22 and keeps one
    // blank.
    if (end == (item.kind == RemoteItem::Folder ? folderMarkEnd : sizeEnd)) name = std::min(name, nameAt);
    item.name = columns.substr(name);
    return item;
}

}  // namespace

uint32_t RemoteItem::mode() const {
    if (permissions.size() != permissionLetters) return 0;
    uint32_t bits = 0;
    // "S" and "T" tell of a special bit without the right to execute, so they shift in a 0 here
    // and are added below.
    for (const char letter : permissions.substr(1))
        bits = bits << 1 | (letter != '-' && letter != 'S' && letter != 'T');
    const auto isSpecial = [this](size_t place) { return permissions[place] != '-' && permissions[place] != 'x'; };
    bits |= (isSpecial(3) ? S_ISUID : 0) | (isSpecial(6) ? S_ISGID : 0) | (isSpecial(9) ? S_ISVTX : 0);
    return bits | (kind == Folder ? S_IFDIR : kind == Link ? S_IFLNK : S_IFREG);
}

std::optional<RemoteItem> ParseListingLine(std::string_view line, const ListingClock& clock) {
    if (line.ends_with('\r')) line.remove_suffix(1);
    // parseUnixLine refuses a line that begins with a digit, so the two styles can't be confused.
    const bool isDos = line.size() > 2 && numberOf(line.substr(0, 2)) && line[2] == '-';
    std::optional<RemoteItem> item = isDos ? parseDosLine(line, clock) : parseUnixLine(line, clock);
    return item && !item->name.empty() ? item : std::nullopt;
}

std::vector<RemoteItem> ParseListing(std::string_view text, const ListingClock& clock) {
    std::vector<RemoteItem> items;
    while (!text.empty() && items.size() < MostListed) {
        const size_t end = std::min(text.find('\n'), text.size());
        std::optional<RemoteItem> item = ParseListingLine(text.substr(0, end), clock);
        if (item && IsPlainName(item->name)) items.push_back(std::move(*item));
        text.remove_prefix(std::min(end + 1, text.size()));
    }
    return items;
}

std::optional<RemoteItem> ParseFacts(std::string_view line) {
    // The facts end at "; ", so that a name which looks like a fact is not read as one.
    const std::string facts = FoldCase(std::string(line.substr(0, line.find("; "))));
    const auto valueOf = [&](std::string_view name) {
        const size_t at = facts.find(name);
        return at == facts.npos ? "" : facts.substr(at + name.size(), facts.find(';', at) - at - name.size());
    };
    const std::string type = valueOf("type="), mode = valueOf("unix.mode=");
    if (type.empty()) return std::nullopt;
    RemoteItem item{.size = numberOf<int64_t>(valueOf("size=")).value_or(-1)};
    item.kind = type.ends_with("dir") ? RemoteItem::Folder : type == "file" ? RemoteItem::File : RemoteItem::Link;
    tm parts{};
    // The time is in UTC and needs no ListingClock. A fraction such as ".123" is left unread, and
    // a missing fact makes strptime fail, which leaves NoTime.
    if (strptime(valueOf("modify=").c_str(), "%Y%m%d%H%M%S", &parts)) item.time = FromUnixTime(timegm(&parts));
    if (!mode.empty()) {
        // Indexed by RemoteItem::Kind, so both must keep the same order.
        constexpr uint32_t types[] = {S_IFREG, S_IFDIR, S_IFLNK};
        item.permissions =
            PermissionText(types[item.kind] | static_cast<uint32_t>(std::strtoul(mode.c_str(), nullptr, 8)));
    }
    return item;
}

bool IsPlainName(std::string_view name) {
    // The length is given because the text would otherwise end before its zero byte.
    return !name.empty() && name != "." && name != ".." && name.find_first_of(std::string_view("/\0", 2)) == name.npos;
}

std::string PermissionText(uint32_t mode) {
    std::string text(1, S_ISDIR(mode) ? 'd' : S_ISLNK(mode) ? 'l' : '-');
    // Bit 8 gives "r", 7 gives "w" and 6 gives "x", and so on for the other classes.
    for (int bit = 8; bit >= 0; --bit) text += mode >> bit & 1 ? "xwr"[bit % 3] : '-';
    if (mode & S_ISUID) text[3] = text[3] == 'x' ? 's' : 'S';
    if (mode & S_ISGID) text[6] = text[6] == 'x' ? 's' : 'S';
    if (mode & S_ISVTX) text[9] = text[9] == 'x' ? 't' : 'T';
    return text;
}

int PermissionTextToBits(std::string_view letters) {
    int bits = 0;
    for (size_t at = 0; at < permissionLetters - 1; ++at) {
        // Each class takes four bits, the highest of them unused: place 0 gives 0x400, place 3
        // gives 0x400 >> 4 = 0x40 and place 8 gives 0x400 >> 10 = 1.
        if (at >= letters.size() || letters[at] != '-') bits |= 0x400 >> (at / 3 * 4 + at % 3);
    }
    return bits;
}
