/*
 * Writes a ZIP archive's listing into the run's log: a row for each entry that the names do not
 * leave out, then a row of totals. ListZipText walks the directory once and reuses a single Row,
 * whose begin() must come first because the other calls append. Headings wait for the first listed
 * entry, so without one neither headings nor totals appear.
 */
#include <algorithm>
#include <charconv>

#include "engine/frontend/attributes.h"
#include "engine/frontend/log_name.h"
#include "engine/zip/zip_handler.h"

namespace {

constexpr const char* rule =
    "---------- ---------- ------ ---------- -------- ----- -------- -------- --------------  ";

// A row is put together by hand: printf would take longer than all the rest of a listing.
class Row {
public:
    Row& begin() { return text.clear(), *this; }
    // Pads on the left, so columns end in line. Words longer than the width stay whole and push
    // the rest of the row to the right.
    Row& add(std::string_view words, size_t width = 0, char fill = ' ') {
        if (words.size() < width) text.append(width - words.size(), fill);
        text += words;
        return *this;
    }
    Row& number(uint64_t value, size_t width, int base = 10) {
        // Enough for 18446744073709551615, the largest 64-bit number in decimal. to_chars writes
        // no terminating zero, so its end pointer closes the view.
        char digits[20];
        return add({digits, std::to_chars(digits, std::end(digits), value, base).ptr}, width, base == 10 ? ' ' : '0');
    }
    Row& sizes(uint64_t size, uint64_t packed) {
        // In tenths of a percent: 1000 bytes packed from 3000 give 333, shown as " 33.3%". Empty
        // entries show 0 instead of dividing by zero.
        const double share = size ? static_cast<double>(packed) * 1000 / static_cast<double>(size) : 0;
        const auto ratio = static_cast<unsigned>(std::min(share, 1e9));  // a damaged archive may say anything
        number(size, 10).add(" ").number(packed, 10).add(" ");
        return number(ratio / 10, 3).add(".").number(ratio % 10, 1).add("% ");
    }

    std::string text;
};

std::string attributeLetters(const ZipEntry& entry, const ArcEntry& facts) {
    std::string letters = attributeText(facts);
    if (entry.encrypted()) letters += 'G';
    if (entry.encrypted() && entry.algorithm) letters += '*';
    if (entry.hasStrongAes()) letters += 'p';
    return letters;
}

// For encrypted entries this starts at the plus, so "AES:256+Stored" becomes "+Stored". Otherwise
// it ends before the first colon: "Deflate:Maximum" becomes "Deflate".
std::string methodColumn(const ZipEntry& entry) {
    const std::string text = ZipMethodText(entry);
    const size_t plus = text.find('+');
    return plus != text.npos ? text.substr(plus) : text.substr(0, text.find(':'));
}

}  // namespace

int ListZipText(EngineRun& run) {
    ZipDirectory directory;
    if (!OpenZip(run, directory)) return run.cancelled() ? ArcCancelled : ArcFailed;
    run.log("Listing of archive : " + run.command.archive + "\n");
    ZipNames names;
    ZipTimes times;
    std::string_view rest = directory.headers();
    run.expectLog(2 * rest.size());
    const std::string timeFormat = "%Y/%m/%d %H:%M:%S";
    Row row;
    ZipEntry entry;
    uint64_t found = 0, files = 0, size = 0, packed = 0;
    // Entries that are left out count in `found` too, since complete() below is asked about all
    // records that were read.
    for (; directory.next(rest, entry) && !run.cancelled(); ++found) {
        const std::string_view path = names.path(entry);
        if (names.isLeftOut(path)) continue;
        if (files == 0) {
            run.log("Original   Packed     Ratio  Date       Time     Attr  Method   CRC-32   Name");
            run.log(rule);
        }
        const ArcEntry about = ZipFacts(entry, times);
        row.begin().sizes(entry.size, entry.packedSize);
        row.add(FormatDateTimeText(about.writeTime, timeFormat), 19).add(" ");
        row.add(attributeLetters(entry, about)).add(" ").add(methodColumn(entry), 8).add("  ");
        run.log(row.number(entry.crc, 8, 16).add(" ").add(LogName(path)).text);
        ++files;
        size += entry.size;
        packed += entry.packedSize;
    }
    if (files) {
        run.log(rule);
        run.log(row.begin().sizes(size, packed).number(files, 4).add(" files").text);
    }
    if (run.cancelled()) return ArcCancelled;
    return directory.complete(found) ? ArcDone : ArcDamaged;
}
