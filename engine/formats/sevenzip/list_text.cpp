/*
 * Writes the list of an archive as lines of text to the run's log: a head, one line for each
 * listed item and a line of totals. It opens the archive first and returns that code if it fails,
 * before anything is logged. Both sums grow while the columns of an item are made, so the totals
 * cover just the lines above them.
 */
#include <cstdio>

#include "engine/formats/sevenzip/archive.h"
#include "engine/formats/sevenzip/handler.h"
#include "engine/frontend/opened_archive.h"

namespace sz {

int listText(EngineRun& run) {
    constexpr const char* rule = "------------------- ----- ------------ ------------  ------------------------";
    Archive archive;
    const int code = archive.open(run);
    if (code != ArcDone) return code;
    run.log("Processing archive: " + run.command.archive + "\n");
    run.log("   Date      Time    Attr    File size  Stored size  Name");
    run.log(rule);
    uint64_t size = 0, packed = 0, files = 0, folders = 0;
    for (uint32_t index = 0; index < archive.count() && !run.cancelled(); ++index) {
        const std::string path = archive.path(index);
        if (!archive.isListed(index, path)) continue;
        const ArcEntry facts = archive.facts(index);
        // An unknown size, which is negative as for folders, leaves its column blank and the sum
        // as it was. Sizes of 100, -1 and 50 show "100", "" and "50" and add up to 150.
        const auto column = [](int64_t bytes, uint64_t& sum) {
            if (bytes < 0) return std::string();
            sum += static_cast<uint64_t>(bytes);
            return std::to_string(bytes);
        };
        const std::string time =
            facts.writeTime == NoTime ? std::string(19, ' ') : FormatDateTimeText(facts.writeTime, "%Y-%m-%d %H:%M:%S");
        char columns[120];
        snprintf(columns, sizeof columns, "%s  %s %12s %12s  ", time.c_str(), attributeText(facts).c_str(),
                 column(facts.size, size).c_str(), column(facts.packedSize, packed).c_str());
        // The path joins outside the fixed buffer, so a long one is not cut off.
        run.log(columns + path);
        ++(facts.kind & EntryFolder ? folders : files);
    }
    run.log(rule);
    char total[160];
    snprintf(total, sizeof total, "%38s %12s  %llu files, %llu folders", std::to_string(size).c_str(),
             std::to_string(packed).c_str(), static_cast<unsigned long long>(files),
             static_cast<unsigned long long>(folders));
    run.log(total);
    return archive.isDamaged() ? ArcDamaged : ArcDone;
}

}  // namespace sz
