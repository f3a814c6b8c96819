/*
 * Prints a cabinet's files to the log as a table and turns the cabinet's state into a result code.
 * A cancelled run still gets its closing line, with the number of files in the cabinet, and a
 * damaged or cut cabinet is reported only after its rows.
 */
#include <cstdio>

#include "common/text/texts.h"
#include "engine/formats/cab/cab_handler.h"
#include "engine/frontend/attributes.h"
#include "engine/frontend/log_name.h"

int ListCabText(EngineRun& run) {
    Cabinet cabinet;
    if (!OpenCabinet(run, cabinet)) return ArcFailed;
    constexpr const char* rule = "---------- ---------- --------  ----  ----------------";
    run.log("Listing of archive : " + run.command.archive + "\n");
    run.log("Original   Date       Time      Attr  Name");
    run.log(rule);
    uint64_t size = 0;
    // Room for the widest number printed here: a 64-bit sum has up to 20 digits, and the end mark
    // follows.
    char number[24];
    for (uint32_t index = 0; index < cabinet.files().size() && !run.cancelled(); ++index) {
        const CabFile& file = cabinet.files()[index];
        const ArcEntry facts = CabFacts(file, index);
        const std::string time =
            facts.writeTime == NoTime ? std::string(19, ' ') : FormatDateTimeText(facts.writeTime, "%Y/%m/%d %H:%M:%S");
        snprintf(number, sizeof number, "%10u ", file.size);
        run.log(number + time + "  " + attributeText(facts) + "  " + LogName(file.path));
        size += file.size;
    }
    run.log(rule);
    snprintf(number, sizeof number, "%10llu", static_cast<unsigned long long>(size));
    // 28 blanks put the count under the names, as the rule has 28 characters between sizes and
    // names.
    run.log(number + std::string(28, ' ') + std::to_string(cabinet.files().size()) + " files");
    if (run.cancelled()) return ArcCancelled;
    if (!cabinet.isDamaged() && !cabinet.isCut()) return ArcDone;
    run.failed(run.command.archive, FormatText(Str::CabinetBrokenSizeMismatch, run.command.archive));
    return ArcDamaged;
}
