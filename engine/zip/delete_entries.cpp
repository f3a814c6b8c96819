#include "common/text/texts.h"
#include "engine/frontend/selection.h"
#include "engine/zip/write_entries.h"

int DeleteZipEntries(EngineRun& run) {
    if (run.command.names.empty()) return ArcNothingToDo;
    NewZip zip(run);
    if (!zip.open()) return ArcFailed;
    ZipNames names;
    std::vector<std::string> paths;
    for (uint32_t index = 0; index < zip.oldCount(); ++index) paths.emplace_back(names.path(zip.oldEntry(index)));
    const std::vector<std::string_view> all(paths.begin(), paths.end());
    Selection selection(run.command.names);
    selection.settle(all);
    std::vector<bool> unwanted(all.size());
    uint64_t bytes = 0;
    uint32_t count = 0;
    for (uint32_t index = 0; index < all.size(); ++index) {
        unwanted[index] = selection.wants(all[index], index);
        count += unwanted[index];
        if (!unwanted[index]) bytes += zip.oldLength(index);
    }
    for (const std::string& name : selection.notFound()) run.failed(name, FormatText(Str::NamedItemNotFound, name));
    if (count == 0) return run.outcome() == ArcDone ? ArcNothingToDo : ArcFailed;

    run.log("Deleting archive : " + run.command.archive + "\n");
    run.start(bytes, count);
    for (uint32_t index = 0; index < all.size(); ++index) {
        if (!unwanted[index]) {
            if (!zip.keep(index)) return run.outcome() == ArcDone ? ArcFailed : run.outcome();
            continue;
        }
        run.log("Deleting: " + std::string(all[index]));
        run.count(all[index].ends_with('/'), 0);
    }
    return zip.commit();
}
