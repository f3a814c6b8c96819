#include <algorithm>
#include <cstdio>

#include "engine/frontend/opened_archive.h"
#include "engine/zip/zip_handler.h"

namespace {

constexpr const char* rule =
    "---------- ---------- ------ ---------- -------- ----- -------- -------- --------------  ";

std::string sizeColumns(uint64_t size, uint64_t packed) {
    const double share = size ? static_cast<double>(packed) * 1000 / static_cast<double>(size) : 0;
    const auto ratio = static_cast<unsigned>(std::min(share, 1e9));  // a damaged archive may say anything
    char text[80];
    snprintf(text, sizeof text, "%10llu %10llu %3u.%u%% ", static_cast<unsigned long long>(size),
             static_cast<unsigned long long>(packed), ratio / 10, ratio % 10);
    return text;
}

std::string attributeLetters(const ZipEntry& entry, const ArcEntry& facts) {
    std::string letters = attributeText(facts);
    if (entry.encrypted()) letters += 'G';
    if (entry.encrypted() && entry.algorithm) letters += '*';
    if (entry.encrypted() && entry.algorithm >= 0x660E && entry.algorithm <= 0x6610) letters += 'p';
    return letters;
}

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
    ZipEntry entry;
    uint64_t found = 0, files = 0, size = 0, packed = 0;
    for (; directory.next(rest, entry) && !run.cancelled(); ++found) {
        const std::string_view path = names.path(entry);
        if (names.isLeftOut(path)) continue;
        if (files == 0) {
            run.log("Original   Packed     Ratio  Date       Time     Attr  Method   CRC-32   Name");
            run.log(rule);
        }
        const ArcEntry about = ZipFacts(entry, times);
        const std::string time =
            about.writeTime == NoTime ? std::string(19, ' ') : FormatDateTimeText(about.writeTime, "%Y/%m/%d %H:%M:%S");
        char facts[120];
        snprintf(facts, sizeof facts, "%s %s %8s  %08x ", time.c_str(), attributeLetters(entry, about).c_str(),
                 methodColumn(entry).c_str(), entry.crc);
        run.log(sizeColumns(entry.size, entry.packedSize).append(facts).append(path));
        ++files;
        size += entry.size;
        packed += entry.packedSize;
    }
    if (files) {
        run.log(rule);
        char total[40];
        snprintf(total, sizeof total, "%4llu files", static_cast<unsigned long long>(files));
        run.log(sizeColumns(size, packed) + total);
    }
    if (run.cancelled()) return ArcCancelled;
    return directory.complete(found) ? ArcDone : ArcDamaged;
}
