/*
 * Turns the entries that a family lists into a text table in the log. The batch hands entries to
 * addRows, which gathers lines and sums in a Rows, and nothing is logged until the listing has
 * ended. So a failed listing leaves no half table behind.
 */
#include "engine/frontend/list_text.h"

#include <cstdio>

#include "engine/frontend/attributes.h"
#include "engine/frontend/log_name.h"

namespace {

struct Rows {
    std::string text;
    uint64_t size = 0, packed = 0, files = 0, folders = 0;
};

std::string column(int64_t bytes, uint64_t& sum) {
    // A negative size is an unknown one: its column stays blank and the sum leaves it out.
    if (bytes < 0) return {};
    sum += static_cast<uint64_t>(bytes);
    return std::to_string(bytes);
}

int addRows(void* owner, const ArcListItem* items, uint32_t count) {
    Rows& rows = *static_cast<Rows*>(owner);
    for (uint32_t i = 0; i < count; ++i) {
        const ArcEntry& facts = items[i].facts;
        const std::string time =
            facts.writeTime == NoTime ? std::string(19, ' ') : FormatDateTimeText(facts.writeTime, "%Y-%m-%d %H:%M:%S");
        char columns[120];
        snprintf(columns, sizeof columns, "%s  %s %12s %12s  ", time.c_str(), attributeText(facts).c_str(),
                 column(facts.size, rows.size).c_str(), column(facts.packedSize, rows.packed).c_str());
        // The name is appended outside the fixed buffer, so a long path is not cut.
        rows.text.append(columns).append(LogName(items[i].path)) += '\n';
        ++(facts.kind & EntryFolder ? rows.folders : rows.files);
    }
    return 0;
}

}  // namespace

int ListAsText(EngineRun& run, int (*list)(EngineRun&, EntryBatch&), const std::string& packedTitle) {
    constexpr const char* rule = "------------------- ----- ------------ ------------  ------------------------";
    Rows rows;
    EntryBatch batch(run, &rows, addRows);
    const int code = list(run, batch);
    // Entries still in the batch must reach the rows before the sums are read.
    batch.flush();
    // A damaged archive still shows what could be listed.
    if (code != ArcDone && code != ArcDamaged) return code;
    run.log("Processing archive: " + run.command.archive + "\n");
    run.log("   Date      Time    Attr    File size  " + packedTitle + "  Name");
    run.log(rows.text.insert(0, std::string(rule) + "\n") + rule);
    char total[160];
    // 38 is 19 + 1 + 5 + 1 + 12, where the rule's size column ends.
    snprintf(total, sizeof total, "%38s %12s  %llu files, %llu folders", std::to_string(rows.size).c_str(),
             std::to_string(rows.packed).c_str(), static_cast<unsigned long long>(rows.files),
             static_cast<unsigned long long>(rows.folders));
    run.log(total);
    return code;
}
