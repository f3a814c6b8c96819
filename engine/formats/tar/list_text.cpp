/*
 * Writes a tar listing to the run's log as a text table with a heading, rows and totals. ListTar
 * fills an EntryBatch, which passes its items in groups to addRows; that logs the rows and adds
 * their sizes and counts to the Table that the closing line reads. The flush has to come before
 * the second rule, or entries still waiting in the batch would be missing from the rows and the
 * sums.
 */
#include <cstdio>

#include "common/settings/profile.h"
#include "engine/formats/tar/tar_handler.h"
#include "engine/frontend/attributes.h"

namespace {

constexpr const char* rule = "------------------- ----- ------------ ------------  ------------------------";

struct Table {
    EngineRun& run;
    uint64_t size = 0, packed = 0, files = 0, folders = 0;
};

std::string number(int64_t size) {
    // A negative size means unknown and leaves its column blank.
    return size < 0 ? "" : std::to_string(size);
}

int addRows(void* owner, const ArcListItem* items, uint32_t count) {
    Table& table = *static_cast<Table*>(owner);
    for (uint32_t i = 0; i < count; ++i) {
        const ArcEntry& facts = items[i].facts;
        char sizes[64];
        snprintf(sizes, sizeof sizes, "%12s %12s  ", number(facts.size).c_str(), number(facts.packedSize).c_str());
        const std::string time =
            facts.writeTime == NoTime ? std::string(4, ' ') : FormatDateTimeText(facts.writeTime, "%Y/%m/%d %H:%M:%S");
        table.run.log((time + "  " + attributeText(facts) + " " + sizes).append(items[i].path));
        ++(facts.kind & EntryFolder ? table.folders : table.files);
        // Unknown sizes add nothing; cast to unsigned, a -1 would wrap the sum.
        table.size += facts.size > 0 ? static_cast<uint64_t>(facts.size) : 0;
        table.packed += facts.packedSize > 0 ? static_cast<uint64_t>(facts.packedSize) : 0;
    }
    return 0;
}

}  // namespace

int ListTarText(EngineRun& run) {
    run.log("Processing archive: " + run.command.archive + "\n");
    run.log(GetProfileInt({"Tar32", "ExtractTarInOneStep"})
                ? "   Date      Time    Attr    File size  Stored size  Name"
                : "   Date      Time    Attr    File size    Comp size  Name");
    run.log(rule);
    Table table{run};
    EntryBatch batch(run, &table, addRows);
    const int code = ListTar(run, batch, TarSizes::Stored);
    batch.flush();
    run.log(rule);
    char sizes[64];
    // 38 is the rule's width up to the end of its first size column, 19 + 1 + 5 + 1 + 12, so the
    // total ends there.
    snprintf(sizes, sizeof sizes, "%38llu %12llu  ", static_cast<unsigned long long>(table.size),
             static_cast<unsigned long long>(table.packed));
    run.log(sizes + std::to_string(table.files) + " files, " + std::to_string(table.folders) + " folders");
    return code;
}
