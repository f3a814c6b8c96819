/*
 * Prints the table of an archive's members to the run's log. ListLzhText reads header after
 * header, gives each one that has a path a line made by columns and attributeLetters, and ends
 * with a line of sums. When the archive has an end text, what could be read is still listed before
 * the run reports it as damaged.
 */
#include <algorithm>
#include <cstdio>

#include "common/text/texts.h"
#include "engine/formats/lzh/lzh_handler.h"
#include "engine/frontend/log_name.h"

namespace {

constexpr const char* rule = "---------- ---------- ------ ---------- -------- ----- ----- ---- ----------------";

std::string columns(uint64_t size, uint64_t packed, FileTime time) {
    // In tenths of a percent: 1000 of 3000 bytes give 333, printed as 33.3%. A size of 0 gives 0
    // instead of a division by zero.
    const double share = size ? static_cast<double>(packed) * 1000 / static_cast<double>(size) : 0;
    const auto ratio = static_cast<unsigned>(std::min(share, 1e9));  // a damaged archive may say anything
    const std::string written = time == NoTime ? std::string(19, ' ') : FormatDateTimeText(time, "%Y/%m/%d %H:%M:%S");
    char text[120];
    snprintf(text, sizeof text, "%10llu %10llu %3u.%u%% %s ", static_cast<unsigned long long>(size),
             static_cast<unsigned long long>(packed), ratio / 10, ratio % 10, written.c_str());
    return text;
}

std::string attributeLetters(const LzhHeader& header) {
    const auto has = [&](uint16_t bit) { return (header.attributes & bit) != 0; };
    std::string letters = !header.link.empty() ? "L" : header.isFolder() ? "D" : has(0x20) ? "A" : "-";
    letters += has(0x04) ? 'S' : '-';
    letters += has(0x02) ? 'H' : '-';
    letters += has(0x01) ? 'R' : 'W';
    return letters;
}

}  // namespace

int ListLzhText(EngineRun& run) {
    LzhArchive archive;
    if (!OpenLzh(run, archive)) return ArcFailed;
    run.log("Listing of archive : " + run.command.archive + "\n");
    run.log("Original   Packed     Ratio  Date       Time     Attr  Type  CRC  Name");
    run.log(rule);
    uint64_t files = 0, size = 0, packed = 0;
    LzhHeader header;
    while (archive.next(header) && !run.cancelled()) {
        if (header.path.empty()) continue;  // a folder that is the archive's own top
        char facts[40];
        snprintf(facts, sizeof facts, "%-5s %s %04X ", attributeLetters(header).c_str(), header.method.c_str(),
                 header.crc);
        std::string line = columns(header.size, header.packedSize, header.writeTime) + facts + LogName(header.path);
        // Falls on a blank as long as the size has fewer than ten digits.
        if (header.isFolder()) line[0] = '+';
        run.log(line);
        ++files;
        size += header.size;
        packed += header.packedSize;
    }
    run.log(rule);
    // The 17 blanks are as wide as `facts`: 5 for the attributes, 5 for the method, 4 for the CRC
    // and a blank behind each.
    if (files)
        run.log(columns(size, packed, archive.writeTime()) + std::string(17, ' ') + std::to_string(files) + " file(s)");
    if (run.cancelled()) return ArcCancelled;
    if (archive.endText().empty()) return ArcDone;
    run.failed(run.command.archive, archive.endText());
    return ArcDamaged;
}
